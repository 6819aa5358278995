/*
 * Buffers sound between the caller that puts it in and the one that attaches it to frames.
 * PutAudio appends, AttachAudio takes out as many samples as a frame's time needs, and the two
 * share the buffer under lock_ and wake each other through changed_. isReady_ tells the reader
 * that the minimum was reached; hasRoom_ tells the writer that it need not wait. Both waits are
 * short: they may end in dropped sound or a frame without it, but not in a standstill.
 */
#include "sink/SinkSound.h"

#include <chrono>

#include "formats/AudioProps.h"
#include "formats/FrameProps.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {
namespace {

constexpr int64_t kRoomWait = 10 * kMillisecond, kSoundWait = kMillisecond;
constexpr int64_t kLongestGap = 10 * kMillisecond;    // between two frames, which the second one's sound fills

constexpr std::string_view kNotEnough = "packer.audio_not_enough";
constexpr std::string_view kOverflows = "packer.audio_overflow", kOverflowMs = "packer.audio_overflow_msec";
constexpr std::string_view kFlushes = "packer.audio_flush", kFlushMs = "packer.audio_flush_msec";

double ToMs(double time) { return time / kMillisecond; }

auto After(int64_t time) { return std::chrono::steady_clock::now() + ToDuration(time); }

// The levels in a frame are those of the sound that it had before. The record holds nothing else, so all of it goes.
void FrameAudioLevelsReset(IZFFrame& frame) {
    Z_AV_PROPS props = FrameAVPropsGet(&frame);
    props.ancData = {};
    frame.ZFAVPropsSet(&props, nullptr);
    frame.ZFAudioGain(nullptr, 0.0, 0.0);    // measures
}

}    // namespace

void SinkSound::SetLimits(int64_t minimum, int64_t maximum) {
    Hold hold(lock_);
    limits_ = AudioLimits(minimum, maximum);
    const int64_t buffered = buffer_ ? buffer_->GetDuration() : -1;
    // The flags are only raised here: new limits don't take readiness from a reader or room from a
    // writer.
    if (limits_.IsEnough(buffered)) isReady_ = true;
    if (limits_.HasRoom(buffered)) hasRoom_ = true;
    changed_.notify_all();
    SetNodeAttribute(Stats(), "packer.audio_min", ToMs(minimum));
    SetNodeAttribute(Stats(), "packer.audio_max", ToMs(limits_.Maximum()));
}

void SinkSound::ResetAudio() {
    Hold hold(lock_);
    // A waiting reader finds no buffer and gives up; a waiting writer is let through and makes a
    // new one.
    buffer_.reset();
    isReady_ = false;
    hasRoom_ = true;
    changed_.notify_all();
    rate_.Reset();
    clockDifferenceMs_.Reset();
    const XMLParse::XMLNodePtr stats = tree_.FindPropsNode("stat");
    for (std::string_view counter : {kNotEnough, kOverflows, kOverflowMs, kFlushes, kFlushMs})
        RemoveNodeAttribute(stats, counter);
}

// ---- In ----

HRESULT SinkSound::PutAudio(const Z_AUD_PROPS& format, const void* data, int32_t bytes) {
    if (!data) return E_INVALIDARG;
    Hold hold(lock_);
    MeasureInput(format, bytes);
    // One deadline holds for all wakings, so they can't lengthen the wait. After a timeout the
    // sound is put in all the same, and DropOverflow makes the room.
    for (const auto until = After(kRoomWait); !hasRoom_;)
        if (changed_.wait_until(hold, until) == std::cv_status::timeout) break;

    if (!buffer_) buffer_.emplace();
    // Comes before the new sound is added, so that older sound goes and the new is kept.
    DropOverflow();
    SetNodeAttribute(Stats(), "packer.audio_msec", ToMs(buffer_->GetDurationExact()));
    if (!AudioPropsMatch(&format, &buffer_->Format())) buffer_->SetFormat(&format);
    const HRESULT hr = buffer_->PutInterleaved(&format, data, bytes, true, false);

    const int64_t buffered = buffer_->GetDuration();
    if (buffered >= limits_.Minimum()) isReady_ = true;
    if (buffered >= limits_.Maximum()) hasRoom_ = false;
    changed_.notify_all();
    return hr;
}

void SinkSound::MeasureInput(const Z_AUD_PROPS& format, int32_t bytes) {
    intervals_.TimeStatsAddInterval();
    const ZRateCalculator::Reading reading = rate_.Add(AudioPropsBytesToSamples(&format, bytes));
    clockDifferenceMs_.Add(ToMs(AudioPropsSamplesToTime(&format, reading.total) - reading.stamp));
    const XMLParse::XMLNodePtr stats = Stats();
    SetNodeAttribute(stats, "packer.audio_clock_diff", FormatTimingStats(clockDifferenceMs_, false));
    SetNodeAttribute(stats, "packer.audio_input", FormatTimingStats(intervals_, true));
    SetNodeAttribute(stats, "packer.audio_rate", FormatTimingStats(rate_, false));
}

void SinkSound::DropOverflow() {
    const int64_t buffered = buffer_->GetDuration();
    if (limits_.HasRoom(buffered)) return;
    // Down to the minimum, not just below the maximum, so that the next sound doesn't overflow at
    // once: with 130 ms buffered and a minimum of 20, 110 go.
    const int64_t excess = buffered - limits_.Minimum();
    buffer_->Remove(static_cast<int32_t>(AudioPropsTimeToSamples(&buffer_->Format(), excess)));
    IncrementNodeAttribute(Stats(), kOverflows);
    IncrementNodeAttribute(Stats(), kOverflowMs, ToMs(excess));
}

// ---- Out ----

bool SinkSound::AttachAudio(bool first, IZFFrame& frame) {
    Z_AUD_PROPS format = FrameAVPropsGet(&frame).audProps;
    Hold hold(lock_);
    if (!buffer_) return false;
    if (!AudioPropsIsValid(&format)) format = buffer_->Format();
    if (!AudioPropsIsValid(&format)) return false;

    int32_t samples = 0;
    calculator_.BytesForFrame(&format, FrameTimeGet(&frame), &samples, kLongestGap);
    // Old sound would delay the start. With 200 ms buffered, a minimum of 50 and a frame of 40,
    // 110 are removed, and 50 remain after the frame.
    if (first) FlushAudio(AudioPropsSamplesToTime(&format, samples));
    const bool isThere = WaitForSamples(hold, samples);
    if (isThere) {
        ReadIntoFrame(frame, format, samples);
    } else {    // what is buffered stays for the next frame
        IncrementNodeAttribute(Stats(), kNotEnough);
        frame.ZFAudioAlloc(&format, samples);
    }
    // Measuring the levels needs only the frame, so PutAudio isn't kept waiting for it.
    hold.unlock();
    FrameAudioLevelsReset(frame);
    return isThere;
}

void SinkSound::FlushAudio(int64_t keep) {
    const Z_AUD_PROPS format = buffer_->Format();
    const int64_t samples = AudioPropsTimeToSamples(&format, buffer_->GetDuration() - limits_.Minimum() - keep);
    if (samples > 0) {
        IncrementNodeAttribute(Stats(), kFlushes);
        IncrementNodeAttribute(Stats(), kFlushMs, ToMs(AudioPropsSamplesToTime(&format, samples)));
        Remove(static_cast<int32_t>(samples));
    }
    rate_.Reset();
    clockDifferenceMs_.Reset();
}

bool SinkSound::WaitForSamples(Hold& hold, int32_t samples) {
    const auto until = After(kSoundWait);
    // The wait lets go of the lock, so buffer_ is tested anew on each round. Once too little is
    // found, isReady_ falls, and sound for this frame alone is no longer enough: the minimum must
    // be reached again. After the timeout the buffer is looked at one last time.
    for (bool isLate = false; buffer_;) {
        if (isReady_ && buffer_->GetLengthSamples() >= samples) return true;
        isReady_ = false;
        if (isLate) break;
        isLate = changed_.wait_until(hold, until) == std::cv_status::timeout;
    }
    return false;
}

void SinkSound::ReadIntoFrame(IZFFrame& frame, const Z_AUD_PROPS& format, int32_t samples) {
    buffer_->SetFormat(&format);
    uint8_t* sound = nullptr;
    if (SUCCEEDED(frame.ZFAudioAlloc(&format, samples))) frame.ZFAudioGetBytes(nullptr, &sound);
    if (sound) buffer_->ReadSamples(&format, sound, samples);
    // Also when the frame gave no memory for them, so that the sound doesn't fall behind the
    // pictures.
    Remove(samples);
}

void SinkSound::Remove(int32_t samples) {
    buffer_->Remove(samples);
    const int64_t buffered = buffer_->GetDuration();
    // A fall below the minimum doesn't end readiness here, only an empty buffer does, so small
    // dips don't silence frames.
    if (buffered < 1) isReady_ = false;
    if (buffered <= limits_.Maximum()) hasRoom_ = true;
    changed_.notify_all();
}

}    // namespace nolvaret
