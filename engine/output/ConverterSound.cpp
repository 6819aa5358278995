#include "output/ConverterSound.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "audio/Splice.h"
#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "packer/FrameFlags.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {
namespace {

constexpr int32_t kLeastBytes = 4;    // fewer count as no sound
constexpr double kFieldRate = 35;     // above this, rates are those of fields
constexpr int64_t kMaxGap = 10 * kMillisecond;
constexpr const char* kLengthStatistic = "audio.buffer_msec";

bool HasSound(const FrameContent& frame) {
    return AudioPropsIsValid(&frame.props.audProps) && frame.audio && frame.audioBytes >= kLeastBytes;
}

// How much sound output frames may need ahead of what the input has brought. Where neither rate is a multiple of the
// other that changes from frame to frame: a frame is sent as soon as there is a picture for it.
int64_t LeadTime(const Z_VID_PROPS& input, const Z_VID_PROPS& output) {
    int64_t from = FpsToFrameDuration(input.dblRate, 0);
    const int64_t to = FpsToFrameDuration(output.dblRate, 0);
    if (from <= 0 || to <= 0) return 0;
    const double ratio = static_cast<double>(std::max(from, to)) / static_cast<double>(std::min(from, to));
    if (std::abs(ratio - std::round(ratio)) > 0.0001) return from < to ? to : to / 3;
    if (input.dblRate > kFieldRate && output.dblRate < kFieldRate) from *= 2;    // two inputs make one output frame
    return from < to ? to / 2 : 0;
}

}    // namespace

void ConverterSound::Restart() {
    Hold hold(lock_);
    buffer_.Reset(false);
    feeder_.Reset();
    afterGap_ = true;
}

void ConverterSound::Reset() {
    Hold hold(lock_);
    if (!splicesInput_) buffer_.Reset(false);
}

void ConverterSound::SpliceNext() {
    Hold hold(lock_);
    splicesInput_ = true;
}

// Sets the width too while sound is buffered, so that output frames declare exactly the wanted format.
void ConverterSound::SetFormat(const Z_AUD_PROPS& wanted) {
    buffer_.SetFormat(&wanted);
    buffer_.SetFloatWidth(wanted.nBitsPerSample);
}

void ConverterSound::WriteLengthStatistic(const Statistics& statistics) {
    SetNodeAttribute(statistics, kLengthStatistic, buffer_.GetDurationExact() / kMillisecond);
}

void ConverterSound::Put(const FrameContent& input, const Z_AV_PROPS& output, double speed,
                         const Statistics& statistics) {
    Hold hold(lock_);
    const Z_AUD_PROPS& wanted = output.audProps;
    const bool splices = std::exchange(splicesInput_, false);
    if (wanted.nChannels < 0 || !HasSound(input)) {
        if (AudioPropsIsValid(&wanted) || wanted.nChannels < 0)
            SetFormat(wanted);
        else
            buffer_.Reset(false);
        afterGap_ = true;
        SetNodeAttribute(statistics, kLengthStatistic, 0.0);
        return;
    }
    SetFormat(wanted);
    LimitDelay(input.props, output, speed, statistics);
    const uint32_t flags = input.time.eFFlags;
    if (LeavesTimeline(flags) && !(flags & eZFF_Live)) buffer_.SetBreakMark(true);
    const int32_t before = buffer_.GetLengthSamples();
    // A repeat in a pause has as much sound as an output frame needs.
    if (!splices && (afterGap_ || StartsStretch(flags))) InsertLeadIn(input.props, output, statistics);
    afterGap_ = false;

    Z_AUD_PROPS source = input.props.audProps;
    source.nSamplesPerSec = static_cast<int32_t>(std::lround(source.nSamplesPerSec * speed));
    buffer_.PutInterleaved(&source, input.audio, input.audioBytes, false, true);
    if (splices) {
        const int64_t lead =
            AudioPropsTimeToSamples(&buffer_.Format(), LeadTime(input.props.vidProps, output.vidProps));
        SpliceSound(buffer_, before, static_cast<int32_t>(lead));
        splicesOutput_ = true;
    }
    WriteLengthStatistic(statistics);
}

// Drops a backlog that the output frames did not take: it would delay the sound against the picture for good.
void ConverterSound::LimitDelay(const Z_AV_PROPS& input, const Z_AV_PROPS& output, double speed,
                                const Statistics& statistics) {
    const double from = static_cast<double>(FpsToFrameDuration(input.vidProps.dblRate, 0)) / speed,
                 to = static_cast<double>(FpsToFrameDuration(output.vidProps.dblRate, 0));
    // While one frame waits to be sent, the inputs of the next one come.
    const int64_t longest =
        static_cast<int64_t>(std::max(3 * from, 2 * to + from)) + LeadTime(input.vidProps, output.vidProps);
    const int64_t limit = AudioPropsTimeToSamples(&buffer_.Format(), longest) + 32;
    const int32_t beforeBreak = std::max(buffer_.GetFirstMark(), 0);    // the Break frame drops these anyway
    if (buffer_.GetLengthSamples() - beforeBreak <= limit) return;
    buffer_.Remove(-1);
    IncrementNodeAttribute(statistics, "audio.overflow");
}

// Silence before the first sound, instead of gaps in it later.
void ConverterSound::InsertLeadIn(const Z_AV_PROPS& input, const Z_AV_PROPS& output, const Statistics& statistics) {
    const int64_t silence = LeadTime(input.vidProps, output.vidProps);
    if (silence == 0) return;
    const Z_AUD_PROPS& format = buffer_.Format();
    buffer_.PutInterleaved(&format, nullptr, AudioPropsTimeToBytes(&format, silence), false, false);
    IncrementNodeAttribute(statistics, "audio.drop_correction");
}

HRESULT ConverterSound::Take(const Z_TIME& time, IZFFrame_I* frame, Z_AV_PROPS* props, const Statistics& statistics) {
    Hold hold(lock_);
    AudioShare share = feeder_.Plan(buffer_, time);
    // The first frame of a stretch may go out before all its sound has come.
    if (StartsStretch(time.eFFlags) && std::exchange(splicesOutput_, false) && share.offset > 0) {
        const int64_t missing = AudioPropsBytesToSamples(&buffer_.Format(), std::exchange(share.offset, 0));
        SpliceSound(buffer_, 0, static_cast<int32_t>(missing));
        share.samples = static_cast<int32_t>(std::min<int64_t>(share.samples + missing, buffer_.GetLengthSamples()));
    }
    props->audProps = buffer_.Format();
    uint8_t* block = nullptr;
    if (HRESULT hr = frame->FrameAudioSet_I(static_cast<int32_t>(share.bytes), nullptr); FAILED(hr)) return hr;
    if (HRESULT hr = frame->FrameAudioGetBytes(nullptr, &block); FAILED(hr)) return hr;
    AudioFeeder::Take(buffer_, share, block);
    if (!AudioPropsIsValid(&props->audProps)) return S_OK;
    if (share.notEnough) IncrementNodeAttribute(statistics, "audio.not_enougth");
    WriteLengthStatistic(statistics);
    return S_OK;
}

int64_t ConverterSound::PutSoundOnly(const FrameContent& input, const Z_AV_PROPS& output, Z_TIME* time) {
    Hold hold(lock_);
    SetFormat(output.audProps);
    time->rtStartTime -= buffer_.GetDuration();
    if (blockEnd_ != kNoTime && std::abs(time->rtStartTime - blockEnd_) < kMillisecond)
        time->rtStartTime = blockEnd_;    // only rounded differently
    inputEnd_ = input.time.rtStartTime + AudioPropsBytesToTime(&input.props.audProps, input.audioBytes);
    buffer_.PutInterleaved(&input.props.audProps, input.audio, input.audioBytes, false, true);
    const double rate = output.vidProps.dblRate == 0 ? 30000.0 / 1001 : output.vidProps.dblRate;
    return passThroughClock_.BytesForDuration(&output.audProps, FrameDurationFromRate(rate, 0));
}

bool ConverterSound::HasBlock(int64_t bytes) {
    Hold hold(lock_);
    return bytes > 0 && buffer_.GetBytesFor(nullptr, 0) >= bytes;
}

bool ConverterSound::TakeBlock(int64_t bytes, IZFFrame_I* frame, Z_TIME* time, const Statistics& statistics) {
    Hold hold(lock_);
    if (buffer_.GetBytesFor(nullptr, 0) < bytes) return false;
    const Z_AUD_PROPS& format = buffer_.Format();
    const auto samples = static_cast<int32_t>(AudioPropsBytesToSamples(&format, bytes));
    uint8_t* block = nullptr;
    if (FAILED(frame->FrameAudioSet_I(static_cast<int32_t>(bytes), nullptr))) return false;
    frame->FrameAudioGetBytes(nullptr, &block);
    buffer_.ReadSamples(nullptr, block, samples);
    buffer_.Remove(samples);
    time->rtEndTime = blockEnd_ = inputEnd_ - buffer_.GetDuration();
    WriteLengthStatistic(statistics);
    return true;
}

void ConverterSound::Convert(const FrameContent& input, IZFFrame_I* frame, Z_AV_PROPS* output,
                             const Statistics& statistics) {
    Hold hold(lock_);
    const Z_AUD_PROPS& wanted = output->audProps;
    const bool splices = std::exchange(splicesInput_, false);
    if (AudioPropsIsValid(&wanted) && input.audioBytes > 0) {
        passThroughClock_.Reset();
        if (!splices && AudioPropsMatch(&wanted, &input.props.audProps)) return;
        if (!splices) buffer_.Remove(-1);    // the rest of sound-only input, too short for a frame
        SetFormat(wanted);
        const int32_t skipped = buffer_.GetLengthSamples();
        buffer_.PutInterleaved(&input.props.audProps, input.audio, input.audioBytes, false, true);
        SpliceSound(buffer_, skipped, 0);
        buffer_.Remove(skipped);
        WriteLengthStatistic(statistics);
        void* samples = nullptr;
        const int32_t count = buffer_.ReadToScratch(nullptr, &samples);
        if (count > 0) frame->FrameAudioSet_I(int32_t(AudioPropsSamplesToBytes(&wanted, count)), samples);
        buffer_.Remove(count);
        return;
    }
    if (!AudioPropsIsValid(&wanted) && wanted.nChannels >= 0) {
        passThroughClock_.Reset();
        output->audProps = input.props.audProps;
        return;
    }
    int64_t silence = 0;
    if (wanted.nChannels < 0)
        passThroughClock_.Reset();
    else
        silence = passThroughClock_.BytesForFrame(&wanted, input.time, nullptr, kMaxGap);
    frame->FrameAudioSet_I(static_cast<int32_t>(silence), nullptr);
    buffer_.Reset(false);
    output->ancData = {};
    XMLParse::RemoveNodeAttribute(statistics, kLengthStatistic);
}

}    // namespace nolvaret
