/*
 * Shares the queue's sound out to output frames. Plan counts the frame's samples on a clock that
 * carries the fractions, then sets them against the queue's length and first mark without removing
 * anything. Take removes those same shares in queue order, so nothing may change the queue between
 * the two.
 */
#include "audio/AudioFeeder.h"

#include <algorithm>
#include <cstring>

#include "formats/AudioProps.h"

namespace nolvaret {
namespace {

constexpr int32_t kShortage = 32;    // samples

// Which of so many samples follows at that place, when they are played to and fro.
int32_t Mirrored(int32_t place, int32_t samples) {
    // With 3 samples, places 0 to 6 give 0, 1, 2, 2, 1, 0, 0. samples must be above 0.
    place %= 2 * samples;
    return place < samples ? place : 2 * samples - 1 - place;
}

}    // namespace

int32_t AudioFeeder::Next(const Z_AUD_PROPS& format, double duration) const {
    // Works on a copy of the clock, so asking doesn't move it.
    int32_t samples = 0;
    ZAudioCalc(clock_).BytesForDuration(&format, duration, &samples);
    return samples;
}

int32_t AudioFeeder::Count(const Z_AUD_PROPS& format, double duration) {
    // Only one step is kept: a second PutBack in a row changes nothing.
    before_ = clock_;
    int32_t samples = 0;
    clock_.BytesForDuration(&format, duration, &samples);
    return samples;
}

AudioShare AudioFeeder::Plan(ZAudioBuffer2& buffer, double duration, bool isBreak, int32_t lead) {
    const Z_AUD_PROPS& format = buffer.Format();
    if (!AudioPropsIsValid(&format)) return {};
    const int32_t need = Count(format, duration), mark = buffer.GetFirstMark();
    int32_t available = buffer.GetLengthSamples();

    AudioShare share;
    share.bytes = AudioPropsSamplesToBytes(&format, need);
    // With need 1600, mark 500 and lead 200, the old sound gives a tail of 200 and loses 300; up
    // to 1400 samples come from behind the mark.
    if (mark >= 0 && isBreak) {
        share.lead = std::min(lead, need);
        share.tail = std::min(share.lead, mark);
        share.dropped = mark - share.tail;
        available -= mark;
    } else if (mark >= 0) {
        available = std::min(available, mark);
    }
    share.samples = std::min(need - share.lead, available);
    share.missing = need - share.lead - share.samples;
    share.notEnough = share.missing >= kShortage;
    return share;
}

void AudioFeeder::Take(ZAudioBuffer2& buffer, const AudioShare& share, uint8_t* block) {
    const auto stride = static_cast<size_t>(AudioBlockAlign(&buffer.Format()));
    auto move = [&](int32_t samples, int32_t to) {
        if (samples <= 0) return;
        // Without a block the samples still leave the queue.
        if (block) buffer.ReadSamples(nullptr, block + static_cast<size_t>(to) * stride, samples);
        buffer.Remove(samples);
    };
    move(share.tail, 0);
    if (share.dropped > 0) buffer.Remove(share.dropped);
    move(share.samples, share.lead);
    if (!block || share.samples <= 0) return;
    auto copy = [&](int32_t from, int32_t to) {
        std::memcpy(block + static_cast<size_t>(to) * stride, block + static_cast<size_t>(from) * stride, stride);
    };
    // Copies the first sample of the new sound, so it has to come after the second move.
    for (int32_t i = share.tail; i < share.lead; ++i) copy(share.lead, i);    // most sounds begin in silence
    const int32_t end = share.lead + share.samples;
    for (int32_t i = 0; i < share.missing; ++i) copy(end - 1 - Mirrored(i, end), end + i);
}

}    // namespace nolvaret
