/*
 * Sound is appended to channels_, one plane per channel, and read from the front without being
 * consumed. A put that needs neither another rate nor folding can go straight there; others pass
 * through incoming_, are folded if asked, and are resampled onto the end. The resampler keeps
 * state between puts, so a change of source rate, own rate or plane type must end or reset its
 * stream first. Conversions and folding reads also use incoming_, so its content can't be relied
 * on between calls. Marks count samples from the front and shift as sound is removed.
 */
#include "audio/ZAudioBuffer2.h"

#include <algorithm>
#include <cstring>

#include "audio/SampleLayout.h"
#include "formats/AudioProps.h"
#include "platform/system/ComCall.h"

namespace nolvaret {

bool ZAudioBuffer2::IsReady() const { return AudioPropsIsValid(&format_) && channels_.GetChannels() > 0; }

size_t ZAudioBuffer2::SampleBytes() const { return nolvaret::SampleBytes(Type()); }

int32_t ZAudioBuffer2::GetLengthSamples() const { return int32_t(channels_.GetLength() / SampleBytes()); }

int64_t ZAudioBuffer2::SetFormat(const Z_AUD_PROPS* format) {
    if (!format) return -1;
    if (format->nChannels < 0) {
        Reset(false);
        format_ = *format;
        return 0;
    }
    // With nothing held there is nothing to convert, so the format is taken whole. Fields of 0 are
    // not filled in from the old format here, unlike below.
    if (!IsReady() || GetLengthSamples() == 0) {
        const HRESULT hr = Prepare(format, 0);
        return FAILED(hr) ? hr : GetLengthSamples();
    }
    const Z_AUD_PROPS wanted = AudioPropsResolve(format, &format_);
    if (!AudioPropsIsValid(&wanted)) return E_INVALIDARG;
    const HRESULT hr = ComCall([&] {
        // The stream ends before anything is converted: its last samples come out in the old width
        // and rate, and must lie in channels_ to be converted with the rest. If only the channels
        // change, it runs on.
        if (PlaneType(wanted) != Type() || wanted.nSamplesPerSec != format_.nSamplesPerSec) EndStream();
        if (PlaneType(wanted) != Type()) ConvertWidth(wanted);
        if (wanted.nSamplesPerSec != format_.nSamplesPerSec) ConvertRate(wanted);
        channels_.SetChannels(wanted.nChannels);
        format_.nChannels = wanted.nChannels;
        format_.nTrackSplitBits = wanted.nTrackSplitBits;
        return S_OK;
    });
    return FAILED(hr) ? hr : GetLengthSamples();
}

// Only the label changes, no sample does. Both the old and the new width must use float planes, or
// the planes would no longer match format_.
void ZAudioBuffer2::SetFloatWidth(int32_t bits) {
    Z_AUD_PROPS wanted = format_;
    wanted.nBitsPerSample = bits;
    if (AudioPropsIsValid(&wanted) && PlaneType(wanted) == SampleType::Float && Type() == SampleType::Float)
        format_ = wanted;
}

void ZAudioBuffer2::ConvertWidth(const Z_AUD_PROPS& wanted) {
    if (Type() == SampleType::Int16)
        channels_.CopyConvert16To32f(incoming_);
    else
        channels_.CopyConvert32fTo16(incoming_);
    std::swap(channels_, incoming_);
    format_.nBitsPerSample = wanted.nBitsPerSample;
}

// A stream of its own, run to its end: no sample of what is held gets lost.
void ZAudioBuffer2::ConvertRate(const Z_AUD_PROPS& wanted) {
    Resampler resampler;
    resampler.Configure(format_.nSamplesPerSec, wanted.nSamplesPerSec, Type());
    const auto samples = size_t(GetLengthSamples()), channels = size_t(channels_.GetChannels());
    incoming_.Allocate(resampler.OutputRoom(samples) * SampleBytes(), int(channels), false);
    size_t done =
        resampler.Process(channels_.FillChannelPointers(), samples, incoming_.FillChannelPointers(), channels);
    // The tail goes right behind the `done` samples that Process delivered. SetLength then cuts
    // the room that neither of them filled.
    done += resampler.Drain(incoming_.FillChannelPointers(done * SampleBytes()), channels);
    incoming_.SetLength(done * SampleBytes(), -1, false);
    std::swap(channels_, incoming_);
    format_.nSamplesPerSec = wanted.nSamplesPerSec;
}

HRESULT ZAudioBuffer2::Prepare(const Z_AUD_PROPS* format, int32_t samples) {
    if (!format || samples < 0) return E_POINTER;
    if (!AudioPropsIsValid(format)) return E_INVALIDARG;
    return ComCall([&] {
        const SampleType before = Type();
        // What the old stream holds back is dropped here, not appended. format_ is set before the
        // length is worked out because SampleBytes depends on it: 480 samples of float need 1920
        // bytes in each plane.
        if (PlaneType(*format) != before || format->nSamplesPerSec != format_.nSamplesPerSec) resampler_.Reset();
        format_ = *format;
        const size_t length = size_t(samples) * SampleBytes();
        // Planes of the same number and type that hold enough are left alone, so a call with 0
        // samples keeps their sound.
        if (channels_.GetChannels() != format_.nChannels || before != Type() || channels_.GetLength() < length)
            channels_.Allocate(length, format_.nChannels, true);
        return S_OK;
    });
}

HRESULT ZAudioBuffer2::Accept(const Z_AUD_PROPS* source, bool adopt) {
    if (!AudioPropsIsValid(source)) return E_INVALIDARG;
    // This has to come before the test of IsReady: Prepare would take the source's format and
    // thereby enable the buffer again.
    if (IsDisabled()) return AUDIO_E_DISABLED;
    if (!IsReady() || (adopt && GetLengthSamples() == 0)) return Prepare(source, 0);
    return S_OK;
}

HRESULT ZAudioBuffer2::PutInterleaved(const Z_AUD_PROPS* source, const void* data, int64_t bytes, bool adopt,
                                      bool mixDown, const ChannelSides& sides) {
    if (HRESULT hr = Accept(source, adopt); FAILED(hr)) return hr;
    return ComCall([&] {
        const auto samples = size_t(std::max<int64_t>(AudioPropsBytesToSamples(source, bytes), 0));
        const size_t length = samples * SampleBytes();
        const int channels = channels_.GetChannels();
        if (source->nSamplesPerSec == format_.nSamplesPerSec && (source->nChannels <= channels || !mixDown)) {
            // Needed even at equal rates: an earlier source may have had another one, and its tail
            // belongs ahead of this sound. That may lengthen the planes, so the end is read only
            // afterwards.
            UseRate(source->nSamplesPerSec);
            const size_t end = channels_.GetLength();
            channels_.SetLength(end + length, -1, !data || source->nChannels < channels);
            if (data) Deinterleave(*source, data, samples, channels_.FillChannelPointers(end), &format_);
            return S_OK;
        }
        // The planes are laid out for the source's channels but in our width, as AppendIncoming
        // expects them.
        incoming_.Allocate(length, source->nChannels, !data);
        if (data) Deinterleave(*source, data, samples, incoming_.FillChannelPointers(), &format_);
        AppendIncoming(source->nSamplesPerSec, mixDown, sides);
        return S_OK;
    });
}

HRESULT ZAudioBuffer2::PutPlanar(const Z_AUD_PROPS* source, const void* const* planes, size_t bytesPerPlane, bool adopt,
                                 bool mixDown) {
    if (!planes) return E_INVALIDARG;
    if (HRESULT hr = Accept(source, adopt); FAILED(hr)) return hr;
    // The bits themselves are compared, not the plane type, so planes labelled 24 bits are refused
    // by a buffer of 32.
    if (source->nBitsPerSample != format_.nBitsPerSample) return E_NOTIMPL;
    return ComCall([&] {
        ZChannelsBuffer& target = AudioPropsMatch(source, &format_) ? channels_ : incoming_;
        if (&target == &incoming_) incoming_.Allocate(0, source->nChannels, false);
        target.AppendPlanar(source->nChannels, planes, bytesPerPlane);
        if (&target == &incoming_) AppendIncoming(source->nSamplesPerSec, mixDown);
        return S_OK;
    });
}

// Sound of another rate goes on where the one before ends.
void ZAudioBuffer2::UseRate(int32_t sourceRate) {
    // A stream with the same rates and type runs on across puts, so consecutive pieces join
    // without a seam. Otherwise the old tail is appended before Configure sets up the new stream.
    if (resampler_.Has(sourceRate, format_.nSamplesPerSec, Type())) return;
    EndStream();
    resampler_.Configure(sourceRate, format_.nSamplesPerSec, Type());
}

// Moves incoming_, whose planes have our width already, to the end of our channels.
void ZAudioBuffer2::AppendIncoming(int32_t sourceRate, bool mixDown, const ChannelSides& sides) {
    const int channels = channels_.GetChannels();
    // Folding comes before resampling, so fewer channels have to be resampled. Without `mixDown`,
    // `used` below leaves out the surplus ones.
    if (mixDown && incoming_.GetChannels() > channels) incoming_.MixDown(channels, Type() == SampleType::Float, sides);
    UseRate(sourceRate);
    const size_t samples = incoming_.GetLength() / SampleBytes(), end = channels_.GetLength();
    const int used = std::min(incoming_.GetChannels(), channels);
    // The planes first grow by the room that the resampler may need, and are cut to what it
    // delivered afterwards. If mono goes into a stereo buffer, `used` is 1 and the second plane
    // gets silence for this stretch.
    channels_.SetLength(end + resampler_.OutputRoom(samples) * SampleBytes(), -1, used < channels);
    const size_t done =
        resampler_.Process(incoming_.FillChannelPointers(), samples, channels_.FillChannelPointers(end), size_t(used));
    channels_.SetLength(end + done * SampleBytes(), -1, false);
}

void ZAudioBuffer2::EndStream() {
    const size_t end = channels_.GetLength();
    channels_.SetLength(end + resampler_.OutputRoom(0) * SampleBytes(), -1, false);
    const size_t done = resampler_.Drain(channels_.FillChannelPointers(end), size_t(channels_.GetChannels()));
    channels_.SetLength(end + done * SampleBytes(), -1, false);
}

int32_t ZAudioBuffer2::ReadSamples(const Z_AUD_PROPS* request, void* output, int32_t count, int first, int channels,
                                   size_t stride) {
    if (!AudioPropsIsValid(&format_)) return 0;
    const Z_AUD_PROPS wanted = AudioPropsResolve(request, &format_);
    if (wanted.nSamplesPerSec != format_.nSamplesPerSec) return -1;
    const int32_t held = GetLengthSamples(), n = count < 0 ? held : std::min(count, held);
    if (n == 0 || !output || !AudioPropsIsValid(&wanted)) return 0;

    ZChannelsBuffer* source = &channels_;
    // Folding works on a copy, since a read must not change what is held. For 6 channels from 2 on
    // and a request for stereo, planes 2 to 7 are copied and folded into two, which then count
    // from 0.
    if (channels > wanted.nChannels) {
        channels_.CopyConvert(incoming_, channels, first);
        incoming_.MixDown(wanted.nChannels, Type() == SampleType::Float);
        source = &incoming_;
        first = 0;
    }
    void* const* planes = source->FillChannelPointers(0, first, wanted.nChannels);
    auto* out = static_cast<uint8_t*>(output);
    // If 1000 samples are asked for and 800 held, n is 800 and 200 are filled with silence. A
    // negative count gives 0 here.
    const size_t missing = size_t(std::max(count, n) - n);
    if (stride == 0) {
        Interleave(format_, planes, size_t(n), out, &wanted);
        std::memset(out + AudioPropsSamplesToBytes(&wanted, n), 0, missing * size_t(AudioBlockAlign(&wanted)));
        return n;
    }
    const size_t width = size_t(AudioBytesPerSample(wanted.nBitsPerSample)), length = size_t(n) * width;
    // The silence is written before the sound: with a stride shorter than a padded plane, it
    // reaches into the next one, where the sound must win.
    for (int c = 0; c < wanted.nChannels; ++c)
        std::memset(out + size_t(c) * std::max(length, stride) + length, 0, missing * width);
    InterleaveToPlanes(format_, planes, size_t(n), out, &wanted, stride);
    return n;
}

int32_t ZAudioBuffer2::ReadToScratch(const Z_AUD_PROPS* request, void** data, int32_t count, int first, int channels,
                                     size_t stride) {
    if (IsDisabled()) return 0;
    const auto bytes = size_t(GetBytesFor(request, count));
    // The block never shrinks here. Growing may move it, so pointers from earlier calls don't stay
    // valid. The strides are added to the interleaved size to leave room for planes that lie
    // apart.
    scratch_.resize(std::max(scratch_.size(), bytes + stride * size_t(AudioPropsResolve(request, &format_).nChannels)));
    *data = scratch_.empty() ? nullptr : scratch_.data();
    return ReadSamples(request, *data, count, first, channels, stride);
}

int64_t ZAudioBuffer2::GetBytesFor(const Z_AUD_PROPS* request, int32_t samples) const {
    if (IsDisabled()) return 0;
    const Z_AUD_PROPS wanted = AudioPropsResolve(request, &format_);
    if (wanted.nSamplesPerSec != format_.nSamplesPerSec) return 0;
    return AudioPropsSamplesToBytes(&wanted, samples >= 1 ? samples : GetLengthSamples());
}

int32_t ZAudioBuffer2::Remove(int32_t samples, int32_t* left) {
    if (IsDisabled()) return 0;
    const int32_t held = GetLengthSamples(), n = samples < 0 ? held : std::min(samples, held);
    channels_.Remove(int64_t(n) * int64_t(SampleBytes()));
    if (left) *left = held - n;
    if (samples < 0) marks_.clear();
    // A mark exactly at the cut stays and becomes 0. With marks at 0, 480 and 960, removing 480
    // leaves 0 and 480.
    std::erase_if(marks_, [=](int32_t mark) { return mark < samples; });
    for (int32_t& mark : marks_) mark -= samples;
    return n;
}

void ZAudioBuffer2::Reset(bool clearFormat) {
    channels_.Empty();
    resampler_.Reset();
    marks_.clear();
    if (!clearFormat) return;
    channels_.SetChannels(0);
    format_ = {};
}

void ZAudioBuffer2::ResetAndRelease(bool clearFormat) {
    Reset(clearFormat);
    channels_.Clear();
    incoming_.Clear();
    resampler_ = {};
    scratch_ = {};
    // Sets the count from format_ again, because IsReady also asks channels_ for it and a kept
    // format should remain usable.
    channels_.SetChannels(format_.nChannels);
}

int64_t ZAudioBuffer2::GetDuration(int32_t samples) const {
    return IsReady() ? AudioPropsSamplesToTime(&format_, samples < 1 ? GetLengthSamples() : samples) : 0;
}

double ZAudioBuffer2::GetDurationExact(int32_t samples) const {
    // One sample at 48000 Hz lasts 208.33 units, a fraction that this result keeps. The test of
    // IsReady also keeps an unset rate out of the division.
    return IsReady() ? (samples < 1 ? GetLengthSamples() : samples) * 1e7 / format_.nSamplesPerSec : 0;
}

int32_t ZAudioBuffer2::SetBreakMark(bool clear) {
    if (clear) marks_.clear();
    // Without new sound in between, a second call adds an equal mark. The list can't be empty when
    // its front is returned.
    marks_.push_back(GetLengthSamples());
    return marks_.front();
}

int32_t ZAudioBuffer2::GetFirstMark() const { return marks_.empty() ? -1 : marks_.front(); }

bool ZAudioBuffer2::PassFirstMark() {
    if (marks_.size() < 2) return false;
    // Remove keeps the mark at the cut as 0, so it is still the first and is erased next. Marks at
    // 480 and 960 thus end as a single one at 480.
    Remove(marks_.front());
    marks_.erase(marks_.begin());
    return true;
}

uint8_t* ZAudioBuffer2::GetChannelPtrAt(int channel, int32_t samples) {
    return samples < 0 ? nullptr : channels_.GetChannelPtr(channel, size_t(samples) * SampleBytes());
}

int32_t ZAudioBufferTime::Remove(int32_t samples, int32_t* left) {
    const int32_t n = ZAudioBuffer2::Remove(samples, left);
    // Counts what was really removed, not what was asked for: 480 samples at 48000 Hz add 100000.
    if (startTime && AudioPropsIsValid(&Format())) *startTime += n * 1e7 / Format().nSamplesPerSec;
    return n;
}

}    // namespace nolvaret
