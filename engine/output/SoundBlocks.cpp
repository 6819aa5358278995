#include "output/SoundBlocks.h"

#include <cmath>
#include <utility>

#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "foundation/FrameFlags.h"
#include "output/FrameTimes.h"

namespace nolvaret {

void SoundBlocks::Put(const FrameContent& input, const Z_AUD_PROPS& output, double frameRate, double speed) {
    const int64_t start = input.time.rtStartTime;
    const int64_t length = AudioPropsBytesToTime(&input.props.audProps, input.audioBytes);
    if (StartsStretch(input.time.eFFlags) || next_ == kNoTime) {
        buffer_.Reset(false);
        mediaEnd_ = inputEnd_ = next_ = start;
    }
    buffer_.SetFormat(&output);
    buffer_.SetFloatWidth(output.nBitsPerSample);
    if (!(input.time.eFFlags & eZFF_Reverse)) inputEnd_ += start - mediaEnd_;
    const int64_t next = inputEnd_ - buffer_.GetDuration();
    if (std::abs(next - next_) >= kMillisecond) next_ = next;    // else only rounded differently
    mediaEnd_ = start + length;
    inputEnd_ += RoundToInt64(static_cast<double>(length) / speed);

    const Z_AUD_PROPS source = frame_times::AtSpeed(input.props.audProps, speed);
    buffer_.PutInterleaved(&source, input.audio, input.audioBytes, false, true);
    frameBytes_ = clock_.BytesForDuration(&output, FrameDurationFromRate(frameRate, frame_times::kFallbackDuration));
}

void SoundBlocks::Fill() {
    buffer_.EndStream();
    const int32_t before = buffer_.GetLengthSamples();
    const int64_t rest = before > 0 && frameBytes_ > 0 ? buffer_.GetBytesFor(nullptr, 0) % frameBytes_ : 0;
    if (rest == 0) return;
    const Z_AUD_PROPS format = buffer_.Format();
    buffer_.PutInterleaved(&format, nullptr, frameBytes_ - rest, false, false);
    inputEnd_ += AudioPropsSamplesToTime(&format, buffer_.GetLengthSamples() - before);
}

bool SoundBlocks::Take(IZFFrame_I* frame, Z_TIME* time) {
    if (!HasFrame() || FAILED(frame->FrameAudioSet_I(static_cast<int32_t>(frameBytes_), nullptr))) return false;
    const auto samples = static_cast<int32_t>(AudioPropsBytesToSamples(&buffer_.Format(), frameBytes_));
    uint8_t* block = nullptr;
    frame->FrameAudioGetBytes(nullptr, &block);
    buffer_.ReadSamples(nullptr, block, samples);
    buffer_.Remove(samples);
    time->rtStartTime = std::exchange(next_, inputEnd_ - buffer_.GetDuration());
    time->rtEndTime = next_;
    return true;
}

}    // namespace nolvaret
