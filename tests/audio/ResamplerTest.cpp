/*
 * Feeds sines and steps through the resampler and compares the result with what the new rate
 * should give. A Resampler is configured once, then keeps its place and its past input between
 * calls to Process, and Drain hands out what is still held at the end. Below it, RunFilter does
 * the work for a pair of channels and has a plain twin that it must follow in samples and in
 * position.
 */
#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <numbers>
#include <vector>

#include "audio/Resampler.h"

namespace nolvaret {
namespace {

double Sine(double frequency, double rate, size_t i) {
    return std::sin(2 * std::numbers::pi * frequency * double(i) / rate);
}

// A stream in uneven blocks must equal the sine that was sampled at the new rate: no seam, no delay, no drift.
TEST(Resampler, BlocksJoinWithoutASeam) {
    const struct {
        int32_t from, to;
        double frequency, tolerance;
    } cases[] = {
        {44100, 48000, 997, 3e-5}, {48000, 44100, 997, 3e-5}, {44100, 48000, 15000, 1e-4}, {48000, 96000, 997, 3e-5},
        {32000, 48000, 997, 3e-5}, {47999, 48000, 997, 3e-5}, {48000, 8000, 997, 1e-4},    {44100, 48001, 10000, 1e-4},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.from << " to " << c.to << ", " << c.frequency << " Hz");
        Resampler resampler;
        resampler.Configure(c.from, c.to, SampleType::Float);
        std::vector<float> left, right;
        size_t read = 0;
        // The blocks add up to 24872 samples. Sizes 1, 0 and 7 are shorter than the filter's
        // reach, so those calls have to work from input that was kept earlier.
        for (size_t block : {1764u, 1u, 0u, 100u, 7u, 3000u, 20000u}) {
            std::vector<float> in(block), inverse(block);
            for (size_t i = 0; i < block; ++i, ++read)
                in[i] = float(Sine(c.frequency, c.from, read)), inverse[i] = -in[i];
            // One place more than OutputRoom promises, so that the check below can tell a full
            // buffer from one that was overrun.
            std::vector<float> out(resampler.OutputRoom(block) + 1), other(out.size());
            const void* input[] = {in.data(), inverse.data()};
            void* output[] = {out.data(), other.data()};
            const size_t done = resampler.Process(input, block, output, 2);
            ASSERT_LT(done, out.size());
            left.insert(left.end(), out.begin(), out.begin() + ptrdiff_t(done));
            right.insert(right.end(), other.begin(), other.begin() + ptrdiff_t(done));
        }
        std::vector<float> rest(resampler.OutputRoom(0)), other(rest.size());
        void* output[] = {rest.data(), other.data()};
        const size_t all = left.size() + resampler.Drain(output, 2);
        // Process and Drain together must give the input's length at the new rate: 24872 samples
        // from 48000 to 96000 make 49744.
        EXPECT_NEAR(double(all), double(read) * c.to / c.from, 0.5);

        // The first outputs are left out of the comparison, as the filter still reaches back
        // before the start of the stream there. That is 64 samples, or 128 when the rate doubles.
        const size_t edge = size_t(64.0 * std::max(1.0, double(c.to) / c.from));
        double worst = 0;
        for (size_t i = edge; i < left.size(); ++i) {
            // The resampler puts out 0.98 of the input level. Output i is compared with the sine
            // at i / c.to seconds, so a delay would show as an error.
            worst = std::max(worst, std::abs(left[i] - 0.98 * Sine(c.frequency, c.to, i)));
            // The second channel got the negated input and must be the exact mirror, which also
            // shows up mixed channels.
            ASSERT_EQ(left[i], -right[i]);
        }
        EXPECT_LT(worst, c.tolerance);
    }
}

TEST(Resampler, FastLoopEqualsPlainLoop) {
    // 147 to 160 is 44100 to 48000 in lowest terms, 47999 to 48000 can't be reduced, and 6 to 1
    // lowers the rate.
    for (auto [from, to] : {std::pair(147u, 160u), std::pair(47999u, 48000u), std::pair(6u, 1u)}) {
        const PolyphaseFilter filter(from, to);
        std::vector<float> a(1000), b(1000);
        for (size_t i = 0; i < a.size(); ++i) a[i] = float(Sine(3000, 48000, i)), b[i] = float(i % 7) / 7 - 0.5f;
        for (size_t held : {63u, 64u, 65u, 1000u}) {
            std::vector<float> fast[2], plain[2];
            // The division rounds down, so two places are added to leave room for the last
            // outputs.
            for (auto* out : {&fast[0], &fast[1], &plain[0], &plain[1]}) out->resize(held * to / from + 2);
            FilterPosition atFast, atPlain;
            const size_t count = RunFilter(filter, atFast, held, a.data(), b.data(), fast[0].data(), fast[1].data());
            ASSERT_EQ(count,
                      RunFilterPlain(filter, atPlain, held, a.data(), b.data(), plain[0].data(), plain[1].data()));
            // The next block starts from this position, so a difference would shift all later
            // sound even if these samples agree.
            EXPECT_EQ(atFast.start, atPlain.start);
            EXPECT_EQ(atFast.phase, atPlain.phase);
            for (size_t i = 0; i < count; ++i)
                for (int c : {0, 1}) ASSERT_NEAR(fast[c][i], plain[c][i], 2e-6) << from << " to " << to << ", " << i;
        }
    }
}

TEST(Resampler, SixteenBitsSaturate) {
    Resampler resampler;
    resampler.Configure(24000, 48000, SampleType::Int16);
    std::vector<int16_t> in(1000, 10000), out(resampler.OutputRoom(1000));
    // The plateau itself would fit, as 0.98 * 32767 is about 32112. The filter overshoots at the
    // jumps, though, and that is what drives the output past both limits.
    std::fill(in.begin() + 500, in.end(), int16_t(32767));
    std::fill(in.begin() + 600, in.end(), int16_t(-32768));
    const void* input[] = {in.data()};
    void* output[] = {out.data()};
    // The rate doubles, so 1000 samples make about 2000; the last ones need input that hasn't come
    // yet.
    ASSERT_GT(resampler.Process(input, in.size(), output, 1), 1900u);
    // Output 500 belongs to input 250, far from the jumps: 0.98 * 10000.
    EXPECT_NEAR(out[500], 9800, 1);
    EXPECT_EQ(*std::max_element(out.begin(), out.end()), 32767);
    EXPECT_EQ(*std::min_element(out.begin(), out.end()), -32768);
}

}    // namespace
}    // namespace nolvaret
