/*
 * Cuts a low tone at awkward places and measures the largest step between neighbouring samples,
 * the kind that is heard as a click. SpliceSound works on the buffer before the skipped part is
 * removed. SoundEnd has to note the sound before its removal and fades afterwards, from what it
 * remembers. Both tests start from the last sample already played, so the joint itself is measured
 * too.
 */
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
    const struct {
        // Sound was played up to from and goes on at to: a step back by 320, a jump ahead by 550
        // and a step back by 550.
        int from, to;
    } cases[] = {{320, 0}, {0, 550}, {550, 0}};
    for (const auto& c : cases) {
        std::vector<int16_t> samples(1200);
        for (int i = 0; i < 1200; ++i) samples[i] = tone(i);
        ZAudioBuffer2 buffer;
        buffer.PutInterleaved(&format, samples.data(), 2 * std::ssize(samples), false, false);
        SpliceSound(buffer, c.from, c.to);
        buffer.Remove(c.to);
        samples.resize(1200 - c.to);
        buffer.ReadSamples(nullptr, samples.data());

        int last = tone(c.from - 1), largest = 0;
        // std::exchange stores the new sample and returns the one before it, so one expression
        // gives the difference.
        for (int sample : samples) largest = std::max(largest, std::abs(sample - std::exchange(last, sample)));
        // The tone itself moves by 170 at most, which leaves 90 for the splice.
        EXPECT_LE(largest, 260) << c.from << ' ' << c.to;
        // The far end must still be the plain tone: the splice works near the joint alone.
        EXPECT_EQ(samples.back(), tone(1199));
    }
}

TEST(SoundEnd, FadesOutWhereverATonesBufferEnds) {
    const Z_AUD_PROPS format{1, 48000, 16, 0};
    std::vector<int16_t> tone(3000);
    for (int i = 0; i < 3000; ++i) tone[i] = static_cast<int16_t>(10000 * std::cos(i * 0.017));
    const int fade = SoundEnd::FadeSamples(format);
    for (int left : {0, 100, 1000})
        for (int removed : {1000, 1100, 1200, 1300}) {
            ZAudioBuffer2 buffer;
            buffer.PutInterleaved(&format, tone.data(), 2 * (removed + left), false, false);
            SoundEnd end;
            // Note must come before Remove, while the samples that lead up to the cut are still in
            // the buffer.
            end.Note(buffer, removed);
            buffer.Remove(removed);
            end.FadeOut(buffer, left);

            std::vector<int16_t> rest(buffer.GetLengthSamples());
            buffer.ReadSamples(nullptr, rest.data());
            // If less sound is left than a fade needs, even none, the buffer grows to the length
            // of the fade.
            ASSERT_EQ(std::ssize(rest), std::max(left, fade));
            int last = tone[removed - 1], largest = 0;
            for (int sample : rest) largest = std::max(largest, std::abs(sample - std::exchange(last, sample)));
            EXPECT_LE(largest, 260) << removed << ' ' << left;
            EXPECT_NEAR(rest.back(), 0, 50) << removed << ' ' << left;
        }
}

}    // namespace
}    // namespace nolvaret
