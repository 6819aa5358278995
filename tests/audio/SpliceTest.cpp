#include <gtest/gtest.h>

#include <cmath>
#include <utility>
#include <vector>

#include "audio/Splice.h"

namespace nolvaret {
namespace {

// A tone of 130 Hz, which changes by 170 at most from one sample to the next.
TEST(SpliceSound, LeavesNoJumpInATone) {
    const Z_AUD_PROPS format{1, 48000, 16, 0};
    auto tone = [](int i) { return static_cast<int16_t>(10000 * std::cos(i * 0.017)); };
    const struct { int skipped, gap; } cases[] = {{0, 320}, {550, 0}, {100, 1920}};
    for (const auto& c : cases) {
        std::vector<int16_t> samples(c.skipped + 800);
        for (int i = 0; i < c.skipped + 800; ++i) samples[i] = tone(i);
        ZAudioBuffer2 buffer;
        buffer.PutInterleaved(&format, samples.data(), 2 * std::ssize(samples), false, false);
        SpliceSound(buffer, c.skipped, c.gap);
        buffer.Remove(c.skipped);
        samples.resize(c.gap + 800);
        buffer.ReadSamples(nullptr, samples.data());

        int last = tone(-1), largest = 0;
        for (int sample : samples) largest = std::max(largest, std::abs(sample - std::exchange(last, sample)));
        EXPECT_LE(largest, 260) << c.skipped << ' ' << c.gap;
        EXPECT_EQ(samples.back(), tone(c.skipped + 799));
    }
}

}    // namespace
}    // namespace nolvaret
