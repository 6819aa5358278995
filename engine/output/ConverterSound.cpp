#include "output/ConverterSound.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "audio/Splice.h"
#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "foundation/FrameFlags.h"
#include "output/FrameTimes.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {
namespace {

constexpr int32_t kLeastBytes = 4;    // fewer count as no sound
constexpr int64_t kMaxGap = 10 * kMillisecond;
constexpr const char* kLengthStatistic = "audio.buffer_msec";

bool HasSound(const FrameContent& frame) {
    return AudioPropsIsValid(&frame.props.audProps) && frame.audio && frame.audioBytes >= kLeastBytes;
}

}    // namespace

void ConverterSound::Restart() {
    Hold hold(lock_);
    buffer_.Reset(false);
    feeder_.Reset();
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
        SetNodeAttribute(statistics, kLengthStatistic, 0.0);
        return;
    }
    SetFormat(wanted);
    LimitDelay(input.props, output, speed, statistics);
    const uint32_t flags = input.time.eFFlags;
    if (LeavesTimeline(flags) && !(flags & eZFF_Live)) {
        if (!splices) buffer_.EndStream();
        buffer_.SetBreakMark(true);
        goesOn_ = splices || IsPauseRepeat(flags);
        ahead_ = 0;
    }
    const Z_AUD_PROPS source = frame_times::AtSpeed(input.props.audProps, speed);
    buffer_.PutInterleaved(&source, input.audio, input.audioBytes, false, true);
    if (flags & eZFF_Last) buffer_.EndStream();
    WriteLengthStatistic(statistics);
}

// Drops a backlog that the output frames did not take: it would delay the sound against the picture for good.
void ConverterSound::LimitDelay(const Z_AV_PROPS& input, const Z_AV_PROPS& output, double speed,
                                const Statistics& statistics) {
    const double from = static_cast<double>(FpsToFrameDuration(input.vidProps.dblRate, 0)) / speed,
                 to = static_cast<double>(FpsToFrameDuration(output.vidProps.dblRate, 0));
    // While one frame waits to be sent, the inputs of the next one come.
    const auto longest = static_cast<int64_t>(std::max(3 * from, 2 * to + from));
    const int64_t limit = AudioPropsTimeToSamples(&buffer_.Format(), longest) + 32;
    const int32_t beforeBreak = std::max(buffer_.GetFirstMark(), 0);    // the Break frame drops these anyway
    if (buffer_.GetLengthSamples() - beforeBreak <= limit) return;
    buffer_.Remove(-1);
    IncrementNodeAttribute(statistics, "audio.overflow");
}

HRESULT ConverterSound::Take(const Z_TIME& time, IZFFrame_I* frame, Z_AV_PROPS* props, const Statistics& statistics) {
    Hold hold(lock_);
    const int32_t mark = buffer_.GetFirstMark();
    const bool isBreak = LeavesTimeline(time.eFFlags), playsAhead = mark >= 0 && !isBreak && goesOn_;
    if (mark >= 0 && isBreak && std::exchange(goesOn_, false)) SpliceSound(buffer_, std::exchange(ahead_, 0), mark);
    AudioShare share = feeder_.Plan(buffer_, time);
    // A change of the sample rate holds a little back at the beginning. Any other shortage is the end of the sound.
    if (!isBreak || share.offset > AudioPropsTimeToBytes(&buffer_.Format(), kMaxGap / 2)) share.offset = 0;
    props->audProps = buffer_.Format();
    uint8_t* block = nullptr;
    if (HRESULT hr = frame->FrameAudioSet_I(static_cast<int32_t>(share.bytes), nullptr); FAILED(hr)) return hr;
    if (HRESULT hr = frame->FrameAudioGetBytes(nullptr, &block); FAILED(hr)) return hr;
    AudioFeeder::Take(buffer_, share, block);
    if (!AudioPropsIsValid(&props->audProps)) return S_OK;
    if (playsAhead)
        PlayAhead(share, block);
    else if (share.notEnough)
        IncrementNodeAttribute(statistics, "audio.not_enougth");
    WriteLengthStatistic(statistics);
    return S_OK;
}

// The last frame before a pause or a transition ends with the sound of the first one in it, rather than with silence.
void ConverterSound::PlayAhead(const AudioShare& share, uint8_t* block) {
    const int64_t heard = AudioPropsSamplesToBytes(&buffer_.Format(), share.samples);
    const int64_t missing = AudioPropsBytesToSamples(&buffer_.Format(), share.bytes - heard);
    ahead_ = static_cast<int32_t>(std::min<int64_t>(missing, buffer_.GetLengthSamples()));
    if (block && ahead_ > 0) buffer_.ReadSamples(nullptr, block + heard, ahead_);
}

void ConverterSound::Convert(const FrameContent& input, IZFFrame_I* frame, Z_AV_PROPS* output,
                             const Statistics& statistics) {
    Hold hold(lock_);
    const Z_AUD_PROPS& wanted = output->audProps;
    const bool splices = std::exchange(splicesInput_, false);
    if (AudioPropsIsValid(&wanted) && input.audioBytes > 0) {
        passThroughClock_.Reset();
        if (!splices && AudioPropsMatch(&wanted, &input.props.audProps)) return;
        SetFormat(wanted);
        const int32_t skipped = buffer_.GetLengthSamples();
        buffer_.PutInterleaved(&input.props.audProps, input.audio, input.audioBytes, false, true);
        SpliceSound(buffer_, 0, skipped);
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
