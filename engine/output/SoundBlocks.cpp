/*
 * Puts sound into a buffer and hands it out in blocks of one frame, each with its own start and
 * end. Put finds where the input lies in output time and, from what still waits, where the next
 * frame begins. Take fills a frame but leaves its samples at the buffer's front, counted by
 * heard_. A Put must precede the first Take, since it gives next_ its value.
 */
#include "output/SoundBlocks.h"

#include <algorithm>
#include <cmath>

#include "audio/Splice.h"
#include "formats/AudioProps.h"
#include "foundation/FrameFlags.h"
#include "output/FrameTimes.h"

namespace nolvaret {

void SoundBlocks::Put(const FrameContent& input, const Z_AUD_PROPS& output, double speed) {
    const int64_t start = input.time.rtStartTime;
    const int64_t length = AudioPropsBytesToTime(&input.props.audProps, input.audioBytes);
    const bool begins = StartsStretch(input.time.eFFlags) || !next_;
    if (begins) {
        buffer_.Reset(false);
        heard_ = 0;
        mediaEnd_ = inputEnd_ = start;
        next_ = static_cast<double>(start);
    }
    // heard_ counts samples at the old rate, so they have to go before the rate changes.
    if (output.nSamplesPerSec != buffer_.Format().nSamplesPerSec) DropHeard();
    buffer_.SetFormat(&output);
    buffer_.SetFloatWidth(output.nBitsPerSample);
    const bool isReverse = input.time.eFFlags & eZFF_Reverse;
    // At speed 2, an input of 40 ms moves inputEnd_ by 20 ms. Its start is then no output time,
    // and just the gap since mediaEnd_ is added.
    if (speed == 1 && !isReverse)
        inputEnd_ = start;    // also behind another speed
    else if (!isReverse || IsPauseRepeat(input.time.eFFlags))
        inputEnd_ += start - mediaEnd_;
    // In a pause all frames begin where it holds.
    const int32_t waiting = IsPauseRepeat(input.time.eFFlags) ? 0 : Waiting() + buffer_.Delay();
    const auto next = static_cast<double>(inputEnd_ - AudioPropsSamplesToTime(&output, waiting));
    if (!begins && std::abs(next - *next_) >= kMillisecond) next_ = next;    // else only rounded differently
    mediaEnd_ = start + length;
    inputEnd_ += RoundToInt64(static_cast<double>(length) / speed);

    const Z_AUD_PROPS source = frame_times::AtSpeed(input.props.audProps, speed);
    buffer_.PutInterleaved(&source, input.audio, input.audioBytes, false, true, input.sides);
}

bool SoundBlocks::Take(int32_t samples, double length, IZFFrame_I* frame, Z_TIME* time) {
    const auto bytes = static_cast<int32_t>(AudioPropsSamplesToBytes(&buffer_.Format(), samples));
    if (FAILED(frame->FrameAudioSet_I(bytes, nullptr))) return false;
    uint8_t* block = nullptr;
    frame->FrameAudioGetBytes(nullptr, &block);
    // With 1920 samples wanted and 1500 waiting, 420 are asked for. DropHeard must come later, as
    // they may be made from the last frame.
    ExtendSound(buffer_, 0, samples - Waiting());
    DropHeard();
    buffer_.ReadSamples(nullptr, block, samples);
    heard_ = std::min(samples, buffer_.GetLengthSamples());
    // next_ keeps its fraction, so rounding errors don't add up over many frames.
    time->rtStartTime = RoundToInt64(*next_);
    time->rtEndTime = RoundToInt64(*next_ + length);
    if (!IsPauseRepeat(time->eFFlags)) *next_ += length;
    return true;
}

}    // namespace nolvaret
