/*
 * Sends a frame's sound through a graph of FFmpeg filters and returns as many samples as came in.
 * RunGraph splits the samples into planes, runs them and joins the outputs in sound_, with format_
 * beside it; Filter puts both into a clone of the frame, also when the same frame is offered
 * again. Heard keeps recent input, which Hear plays to a new graph before the current sound. A
 * later stream may read it from another thread, hence the lock.
 */
#include "family/effects/SampleStream.h"

#include <algorithm>

#include "audio/SampleLayout.h"
#include "formats/AudioProps.h"
#include "foundation/FrameRuntime.h"
#include "foundation/TextTools.h"

namespace nolvaret {
namespace {

// The form that the engine's planes have.
AVSampleFormat PlanesOf(const Z_AUD_PROPS& format) {
    return format.nBitsPerSample == 16 ? AV_SAMPLE_FMT_S16P : AV_SAMPLE_FMT_FLTP;
}

EffectGraph::Recipe RecipeFor(const std::string& chain, const Z_AUD_PROPS& format) {
    AVChannelLayout layout{};
    av_channel_layout_default(&layout, format.nChannels);
    char channels[256] = "";
    av_channel_layout_describe(&layout, channels, sizeof channels);
    const char* samples = av_get_sample_fmt_name(PlanesOf(format));
    const int rate = format.nSamplesPerSec;
    // The input is fixed completely, the output only in sample form and rate, so a chain may
    // change the channels. Times count samples: at 48000 Hz the time base is 1/48000.
    return {FilterMedium::Sound, chain,
            FormatText("sample_fmt=%s:sample_rate=%d:time_base=1/%d:channel_layout=%s", samples, rate, rate, channels),
            FormatText("sample_fmts=%s:sample_rates=%d", samples, rate)};
}

}    // namespace

HRESULT SampleStream::Filter(const std::string& chain, IZFFrame_I* frame, Frames* results) {
    FrameContent input;
    if (HRESULT hr = input.Read(frame); FAILED(hr)) return hr;
    const int64_t samples = AudioPropsBytesToSamples(&input.props.audProps, input.audioBytes);
    if (!input.audio || samples <= 0) return S_FALSE;
    const bool isOfferedAgain = NoteFrame(frame, input.time) && !sound_.empty();

    const HRESULT prepared = graph_.Prepare(RecipeFor(chain, input.props.audProps));
    if (FAILED(prepared)) return prepared;
    if (prepared == S_OK || !isOfferedAgain)
        if (HRESULT hr = RunGraph(input, static_cast<int>(samples), prepared == S_OK); FAILED(hr)) return hr;

    ComPtr<IZFFrame_I>& result = results->emplace_back();
    if (HRESULT hr = CloneFrame(frame, result.Put(), eZFC_Reference); FAILED(hr)) return hr;
    input.props.audProps = format_;
    if (HRESULT hr = result->FrameAVPropsSet(&input.props); FAILED(hr)) return hr;
    return result->FrameAudioSet_I(static_cast<int32_t>(sound_.size()), sound_.data());
}

// Streams of one plugin come from the same MakeStream, so the cast holds. Shared ownership keeps
// the sound readable after the plugin has dropped the earlier stream.
void SampleStream::GoOnBehind(FilterStream& before) { before_ = static_cast<SampleStream&>(before).heard_; }

void SampleStream::Heard::Add(const AVFrame& frame) {
    FilterFramePtr own(av_frame_clone(&frame));
    if (!own) throw std::bad_alloc();
    Hold hold(lock_);
    frames_.push_back(std::move(own));
    int64_t length = 0;
    for (const FilterFramePtr& one : frames_) length += one->nb_samples;
    // Drops the oldest until at most one second is left: at 48000 Hz and 1920 samples a frame, 25
    // frames stay and the 26th pushes one out. The length is lowered first, since it is read from
    // the frame that goes.
    for (; length > frame.sample_rate; frames_.pop_front()) length -= frames_.front()->nb_samples;
}

std::vector<FilterFramePtr> SampleStream::Heard::Get(const AVFrame& like) const {
    std::vector<FilterFramePtr> copies;
    Hold hold(lock_);
    for (const FilterFramePtr& one : frames_) {
        const bool isSame = one->format == like.format && one->sample_rate == like.sample_rate &&
                            one->ch_layout.nb_channels == like.ch_layout.nb_channels;
        if (!isSame) return {};
        // Clones share the samples but have a time of their own, which Hear can set without
        // touching the stored frames.
        if (!copies.emplace_back(av_frame_clone(one.get()))) throw std::bad_alloc();
    }
    return copies;
}

HRESULT SampleStream::Hear(const AVFrame& next) {
    std::vector<FilterFramePtr> last = heard_->Get(next), dropped;
    // A stream's own sound comes first. That of the stream before can serve only the first graph,
    // since before_ is given up right after.
    if (last.empty() && before_) last = before_->Get(next);
    before_.reset();
    for (const FilterFramePtr& frame : last) {
        // The old sound gets new times that go on from count_, so the frame behind it follows
        // without a gap and time doesn't run backwards.
        frame->pts = std::exchange(count_, count_ + frame->nb_samples);
        if (HRESULT hr = graph_.Run(*frame, &dropped); FAILED(hr)) return hr;
    }
    return S_OK;
}

HRESULT SampleStream::RunGraph(const FrameContent& input, int samples, bool isNew) {
    sound_.clear();
    format_ = input.props.audProps;
    const FilterFramePtr planes = NewFilterFrame();
    planes->format = PlanesOf(format_);
    planes->sample_rate = format_.nSamplesPerSec;
    planes->nb_samples = samples;
    av_channel_layout_default(&planes->ch_layout, format_.nChannels);
    if (av_frame_get_buffer(planes.get(), 0) < 0) return E_OUTOFMEMORY;
    Deinterleave(format_, input.audio, samples, reinterpret_cast<void* const*>(planes->extended_data));

    // Comes before Add, or the first frame of a stream would be part of its own past and reach the
    // graph twice.
    if (isNew)
        if (HRESULT hr = Hear(*planes); FAILED(hr)) return hr;
    planes->pts = std::exchange(count_, count_ + samples);
    heard_->Add(*planes);
    std::vector<FilterFramePtr> outputs;
    if (HRESULT hr = graph_.Run(*planes, &outputs); FAILED(hr)) return hr;
    // A filter that is still collecting gives silence, and not the sound unfiltered.
    const int channels = outputs.empty() ? format_.nChannels : outputs[0]->ch_layout.nb_channels;
    if (channels > kMaxAudioChannels) return AUDIO_E_NO_ROOM;
    if (channels != format_.nChannels) format_ = {channels, format_.nSamplesPerSec, format_.nBitsPerSample, 0};

    // sound_ was cleared above, so resize fills it with zeros, and what the filters don't deliver
    // stays silent: with 1920 samples in and 1024 out, the last 896 are zeros.
    sound_.resize(AudioPropsSamplesToBytes(&format_, samples));
    int filled = 0;
    for (const FilterFramePtr& output : outputs) {
        const int count = std::min(output->nb_samples, samples - filled);
        Interleave(format_, reinterpret_cast<const void* const*>(output->extended_data), count,
                   sound_.data() + AudioPropsSamplesToBytes(&format_, filled));
        filled += count;
    }
    return S_OK;
}

}    // namespace nolvaret
