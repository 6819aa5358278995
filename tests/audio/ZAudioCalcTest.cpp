/*
 * Checks how many samples and bytes of sound belong to a frame when its length isn't a whole
 * number of samples. A calculator's answer depends on the frames it was given before, so they go
 * in by order of time and a new one starts each case. Times are in units of 100 ns: 400000 is 40
 * ms, or 1920 samples at 48000.
 */
#include <gtest/gtest.h>

#include <cmath>
#include <vector>

#include "audio/ZAudioCalc.h"

namespace nolvaret {
namespace {

constexpr Z_AUD_PROPS Stereo(int32_t rate) { return {2, rate, 16, 0}; }

Z_TIME Span(int64_t start, int64_t end, uint32_t flags = 0) { return {start, end, {}, flags}; }

TEST(ZAudioCalc, CarriesTheFractionOfASample) {
    // The wanted counts are the steps between whole parts of a running total: 1601.6 samples a
    // frame add up to 1601, 3203, 4804, 6406 and 8008, hence 1601, 1602, 1601, 1602, 1602.
    const struct {
        int32_t rate;
        double duration;
        std::vector<int32_t> want;
    } cases[] = {
        {48000, 1e7 * 1001 / 30000, {1601, 1602, 1601, 1602, 1602, 1601, 1602, 1601, 1602, 1602}},
        {44100, 1e7 * 1001 / 30000, {1471, 1471, 1472, 1471, 1472, 1471, 1472, 1471, 1472, 1471}},
        {48000, 400000, {1920, 1920, 1920}},
        {48000, 1e7 / 24, {2000, 2000, 2000, 2000}},
        {48000, 1e7 / 30, {1600, 1600, 1600, 1600}},
        {48000, 1e7 / 48, {1000, 1000, 1000, 1000}},
        {48000, 1e7 / 60, {800, 800, 800, 800}},
    };
    for (const auto& c : cases) {
        ZAudioCalc calc;
        const Z_AUD_PROPS format = Stereo(c.rate);
        for (size_t i = 0; i < c.want.size(); ++i) {
            int32_t samples = 0;
            EXPECT_EQ(calc.BytesForDuration(&format, c.duration, &samples), 4 * c.want[i]);
            EXPECT_EQ(samples, c.want[i]) << c.rate << ", frame " << i;
        }
    }
    // Without a sample rate the answer is 0, and the caller's number isn't written.
    const Z_AUD_PROPS none{};
    int32_t untouched = 7;
    EXPECT_EQ(ZAudioCalc().BytesForDuration(&none, 400000, &untouched), 0);
    EXPECT_EQ(untouched, 7);
}

TEST(ZAudioCalc, StaysWithTheClockForThreeHours) {
    for (int32_t rate : {44100, 48000}) {
        ZAudioCalc calc;
        const Z_AUD_PROPS format = Stereo(rate);
        int64_t sum = 0, start = 0;
        for (int frame = 1; frame <= 3 * 3600 * 30000 / 1001; ++frame) {
            // Worked out from the frame's number, not added up, so that rounding errors don't pile
            // up over three hours.
            const auto end = int64_t(std::llround(frame * 1e7 * 1001 / 30000));
            int32_t samples = 0;
            calc.BytesForFrame(&format, Span(start, end), &samples, 100000);
            sum += samples;
            start = end;
            ASSERT_LE(std::abs(double(sum) - double(end) * rate / 1e7), 1.0) << rate << ", frame " << frame;
        }
    }
}

TEST(ZAudioCalc, FillsSmallGapsAndStartsAnewAfterLargeOnes) {
    // Each case follows a frame that ended at 400000. A gap within maxGap is counted in: 5000 +
    // 395000 units are 24 + 1896 samples. Beyond it, or after a break, only the frame's own length
    // counts. A maxGap of 0 sets no limit: 1920 + 1920.
    const struct {
        const char* name;
        Z_TIME time;
        int64_t maxGap;
        int32_t want;
    } cases[] = {
        {"next frame", Span(400000, 800000), 100000, 1920},
        {"gap that is filled", Span(405000, 800000), 100000, 1920},
        {"gap that is too large", Span(405000, 805000), 1000, 1920},
        {"any gap", Span(800000, 1200000), 0, 3840},
        {"overlap", Span(200000, 600000), 100000, 1920},
        {"break", Span(405000, 805000, eZFF_Break), 100000, 1920},
        {"no usable end", Span(400000, 400000), 100000, 1601},
    };
    const Z_AUD_PROPS format = Stereo(48000);
    for (const auto& c : cases) {
        ZAudioCalc calc;
        int32_t samples = 0;
        calc.BytesForFrame(&format, Span(0, 400000), &samples, 0);
        EXPECT_EQ(samples, 1920);
        calc.BytesForFrame(&format, c.time, &samples, c.maxGap);
        EXPECT_EQ(samples, c.want) << c.name;
    }
}

}    // namespace
}    // namespace nolvaret
