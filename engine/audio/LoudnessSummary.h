// What a frame's record says about loudness.
#pragma once
#include <nolvaret/Records.h>

#include <array>

namespace nolvaret {

// One value for all channels, and the highest sample of each.
struct LoudnessSummary {
    float momentary = 0, shortTerm = 0, integrated = -70;    // LUFS
    float range = 0;                                         // LU
    std::array<float, 32> peaks{};                           // dB; silence is minus infinity
};

// Between a summary and one of the two records of a frame with so many channels. The record's other values stay.
LoudnessSummary LoudnessSummaryGet(const Z_AUDIO_LOUDNESS& record, int32_t channels);
void LoudnessSummarySet(const LoudnessSummary& summary, int32_t channels, Z_AUDIO_LOUDNESS& record);

}    // namespace nolvaret
