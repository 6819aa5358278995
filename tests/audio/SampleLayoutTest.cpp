/*
 * Takes interleaved samples apart into one plane per channel, puts them together again and checks
 * the conversions on the way. Pack and Unpack write and read the bytes on their own, so the
 * expected values don't depend on the code under test. A table fixes the exact numbers, round
 * trips show that nothing is lost, and ConvertRow is compared with itself in long rows and single
 * samples. Null planes mark channels that both directions must pass over.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "audio/SampleLayout.h"
#include "audio/SampleRows.h"

namespace nolvaret {
namespace {

// A negative bit count means float, here as in the helpers below.
constexpr Z_AUD_PROPS Format(int32_t channels, int32_t bits) { return {channels, 48000, bits, 0}; }

std::vector<uint8_t> Pack(int32_t bits, const std::vector<double>& values) {
    std::vector<uint8_t> bytes;
    for (double value : values) {
        // Going through int64_t lets negative values wrap to their two's complement bits. For
        // floats the word is then replaced by the bits of the float.
        uint32_t word = uint32_t(int64_t(value));
        if (const float f = float(value); bits < 0) std::memcpy(&word, &f, 4);
        // The lowest byte comes first, and widths are rounded up to whole bytes: 20 bits take 3.
        for (int i = 0; i < (std::abs(bits) + 7) / 8; ++i) bytes.push_back(uint8_t(word >> (8 * i)));
    }
    return bytes;
}

double Unpack(int32_t bits, const uint8_t* bytes) {
    uint32_t word = 0;
    const int width = (std::abs(bits) + 7) / 8;
    // The bytes go to the top of the word, so that the shift back spreads the sign: three bytes of
    // FF give 0xFFFFFF00, and shifted right by 8 that is -1.
    for (int i = 0; i < width; ++i) word |= uint32_t(bytes[i]) << (8 * i + 32 - 8 * width);
    float f;
    std::memcpy(&f, &word, 4);
    return bits < 0 ? double(f) : int32_t(word) >> (32 - 8 * width);
}

// One sample through the public operations, the interleaved ones with a neighbour on both sides.
struct Way {
    // One row holds the input and what three operations make of it: Deinterleave, Interleave and
    // InterleaveToPlanes.
    int32_t from, to;
    double in, deinterleaved, interleaved, planar;
};
// Marks an operation that a row leaves out. No expected value may be equal to it.
constexpr double kNone = 1e9;

TEST(SampleLayout, EveryWidthMeetsPlanesByTheTables) {
    // The scales differ by path. Deinterleave stretches 16 bits so that both ends reach full
    // scale, (2x + 1) / 65535, and 0 becomes 1/65535; Interleave divides by 32768. Float 0.5
    // becomes 16383 when interleaved but 16384 in planes. 20 bits use the scale of 24, so -8388608
    // is -1. Halves go to the even number: 384 / 256 = 1.5 and 640 / 256 = 2.5 both give 2.
    const Way cases[] = {
        {16, -32, -32768, -1.0, kNone, kNone},
        {16, -32, 32767, 1.0, kNone, kNone},
        {16, -32, 0, float(1.0 / 65535), kNone, kNone},
        {24, -32, 8388607, 1.0, kNone, kNone},
        {20, -32, -8388608, -1.0, kNone, kNone},
        {32, -32, 0x40000000, 0.5, kNone, kNone},
        {24, 16, 8388607, 32767, kNone, kNone},
        {24, 16, 384, 2, kNone, kNone},    // 1.5 goes to the even number
        {24, 16, 640, 2, kNone, kNone},
        {32, 16, 2147483647, 32767, kNone, kNone},
        {32, 16, -98304, -2, kNone, kNone},
        {-32, 16, 0.5, 16384, 16383, 16384},
        {-32, 16, 1.5, 32767, 32767, 32767},
        {-32, 16, -1.5, -32768, -32768, -32768},
        {-32, 24, 1.0, kNone, 8388607, 8388607},
        {-32, 24, -1.0, kNone, -8388608, -8388608},
        {-32, 20, 0.5, kNone, 4194303, 4194304},
        {-32, 32, 0.5, kNone, 1073741824, 1073741824},
        {-32, 32, 2.0, kNone, 2147483647, 2147483647},
        {16, 24, 1000, kNone, 256000, 256000},
        {16, 32, -1000, kNone, -65536000, -65536000},
        {16, -32, 1000, kNone, 1000.0f / 32768, 1000.0f / 32768},
    };
    for (const Way& c : cases) {
        SCOPED_TRACE(testing::Message() << c.from << " to " << c.to << ": " << c.in);
        const Z_AUD_PROPS from = Format(3, c.from), to = Format(3, c.to);
        // The value sits in the middle of three channels, so a read from the wrong place finds a
        // zero.
        const std::vector<uint8_t> packed = Pack(c.from, {0, c.in, 0});
        if (c.deinterleaved != kNone) {
            uint8_t out[3][4] = {};
            void* planes[] = {out[0], out[1], out[2]};
            Deinterleave(from, packed.data(), 1, planes, &to);
            // The planes hold 16-bit integers if that is the target, and floats in the other rows.
            EXPECT_EQ(Unpack(c.to == 16 ? 16 : -32, out[1]), c.deinterleaved);
        }
        if (c.interleaved != kNone) {
            const std::vector<uint8_t> plane = Pack(c.from, {c.in});
            const void* planes[] = {plane.data(), plane.data(), plane.data()};
            std::vector<uint8_t> out(12);
            const size_t width = SampleBytes(InterleavedType(to));
            Interleave(from, planes, 1, out.data(), &to);
            EXPECT_EQ(Unpack(c.to, out.data() + width), c.interleaved);
            InterleaveToPlanes(from, planes, 1, out.data(), &to);
            // With one sample per channel the second plane also starts after one width, so both
            // layouts are read at the same place.
            EXPECT_EQ(Unpack(c.to, out.data() + width), c.planar);
        }
    }
}

// Sound that is only carried through planes must come back bit for bit, at every channel count and length.
TEST(SampleLayout, PlanesGiveBackWhatTheyTook) {
    // The lengths lie around 16 and include one long odd one, so that full blocks and leftovers
    // both occur.
    for (int32_t bits : {16, 20, 24, 32, -32})
        for (int32_t channels : {1, 2, 3, 4, 6, 8, 16, 32})
            for (size_t samples : {1, 15, 16, 17, 1601}) {
                SCOPED_TRACE(testing::Message() << bits << " bits, " << channels << " channels, " << samples);
                const Z_AUD_PROPS format = Format(channels, bits);
                const size_t width = SampleBytes(InterleavedType(format)), values = samples * size_t(channels);
                std::vector<uint8_t> source(values * width), back(values * width);
                uint32_t random = 1;
                for (size_t i = 0; i < values; ++i) {
                    // The sequence wraps at 32 bits and is the same in each run. For floats its
                    // top 23 bits fill the fraction above the exponent of 0.5, which gives values
                    // from 0.5 to just below 1 and never a NaN.
                    random = random * 1664525 + 1013904223;
                    // 32-bit integers keep the 24 bits that a float holds.
                    const uint32_t word = bits == 32 ? random & 0x7FFFFF80u
                                          : bits < 0 ? 0x3F000000 + (random >> 9)
                                                     : random;
                    std::memcpy(&source[i * width], &word, width);
                }
                // Four bytes per value are enough whether the planes hold 16-bit integers or
                // floats.
                std::vector<float> memory(values);
                std::vector<void*> planes(static_cast<size_t>(channels));
                for (size_t c = 0; c < planes.size(); ++c) planes[c] = &memory[c * samples];
                Deinterleave(format, source.data(), samples, planes.data());
                Interleave(format, planes.data(), samples, back.data());
                ASSERT_EQ(source, back);
            }
}

// A long row passes the vector loops, single samples the plain ones.
TEST(SampleRows, LongRowEqualsSingleSamples) {
    // All sixteen pairs of types are tried in both scales, and the results must agree byte for
    // byte, not just closely.
    constexpr SampleType kTypes[] = {SampleType::Int16, SampleType::Int24, SampleType::Int32, SampleType::Float};
    std::vector<uint32_t> words(3000);
    uint32_t random = 1;
    for (size_t i = 0; i < words.size(); ++i) words[i] = random = random * 1664525 + 1013904223;
    std::vector<float> floats(words.size());
    // Dividing by 2e9 instead of 2^31 lets some values reach about 1.07, so that clipping is
    // compared as well.
    for (size_t i = 0; i < floats.size(); ++i) floats[i] = float(int32_t(words[i])) / 2e9f;
    for (SampleType from : kTypes)
        for (SampleType to : kTypes)
            for (FullScale scale : {FullScale::Symmetric, FullScale::PowerOfTwo})
                for (size_t count : {5u, 6u, 33u, 1025u, 2049u}) {
                    // Integer types read the same random words at their own width, so 3-byte
                    // samples start at odd addresses too.
                    const auto* in = from == SampleType::Float ? reinterpret_cast<const uint8_t*>(floats.data())
                                                               : reinterpret_cast<const uint8_t*>(words.data());
                    std::vector<uint8_t> row(count * SampleBytes(to)), single(row.size());
                    ConvertRow(from, in, to, row.data(), count, scale);
                    for (size_t i = 0; i < count; ++i)
                        ConvertRow(from, in + i * SampleBytes(from), to, &single[i * SampleBytes(to)], 1, scale);
                    ASSERT_EQ(row, single) << int(from) << " to " << int(to) << ", " << count;
                }
}

TEST(SampleLayout, LeftOutChannelsKeepTheirBits) {
    const Z_AUD_PROPS format = Format(3, 24);
    const std::vector<uint8_t> source = Pack(24, {1, 2, 3, 4, 5, 6});
    // The output starts as a copy of the source, so the outer channels, whose planes are null,
    // show whether they were written to.
    std::vector<uint8_t> out = source;
    float middle[2];
    void* planes[] = {nullptr, middle, nullptr};
    Deinterleave(format, source.data(), 2, planes);
    // Full scale in the middle plane becomes 8388607, the largest 24-bit value, which marks what
    // Interleave did write.
    middle[0] = middle[1] = 1.0f;
    Interleave(format, planes, 2, out.data());
    EXPECT_EQ(out, Pack(24, {1, 8388607, 3, 4, 8388607, 6}));
}

// Any one channel, in rows long enough for the vector loops.
TEST(SampleLayout, OneChannelIsTakenAlone) {
    for (int32_t bits : {16, 24, 32, -32})
        for (int32_t channels : {2, 4, 5})
            for (int32_t wanted = 0; wanted < channels; ++wanted) {
                SCOPED_TRACE(testing::Message() << bits << " bits, channel " << wanted << " of " << channels);
                constexpr size_t kSamples = 100;
                const Z_AUD_PROPS format = Format(channels, bits);
                std::vector<double> values;
                // Floats are multiples of 1/1024 below 0.5, which a float holds exactly.
                for (size_t i = 0; i < kSamples * size_t(channels); ++i)
                    values.push_back(bits < 0 ? double(i) / 1024 : double(i));
                const std::vector<uint8_t> source = Pack(bits, values);
                std::vector<float> memory(kSamples);
                std::vector<void*> planes(size_t(channels), nullptr);
                planes[size_t(wanted)] = memory.data();
                Deinterleave(format, source.data(), kSamples, planes.data());
                // Starts at zero, and the channels without a plane must leave it so.
                std::vector<uint8_t> back(source.size());
                Interleave(format, planes.data(), kSamples, back.data());
                const size_t width = SampleBytes(InterleavedType(format));
                // i / width is the number of the value, and its remainder by the channel count is
                // its channel.
                for (size_t i = 0; i < source.size(); ++i)
                    ASSERT_EQ(back[i], i / width % size_t(channels) == size_t(wanted) ? source[i] : 0) << i;
            }
}

TEST(SampleLayout, PlanarOutputKeepsItsStride) {
    const int16_t left[100] = {7}, right[100] = {8};
    const void* planes[] = {left, right};
    std::vector<int16_t> out(300, -1);
    // Without a stride the planes follow each other directly, so the right one starts at value
    // 100.
    InterleaveToPlanes(Format(2, 16), planes, 100, out.data());
    EXPECT_EQ(out[100], 8);
    // The stride counts bytes: 400 of them are 200 values. The right plane then ends at value 299,
    // the last of out.
    InterleaveToPlanes(Format(2, 16), planes, 100, out.data(), nullptr, 400);
    EXPECT_EQ(out[0], 7);
    EXPECT_EQ(out[200], 8);
}

TEST(SampleLayout, Transposes) {
    const int32_t left[] = {1, 2, 3}, right[] = {4, 5, 6};
    const void* planes[] = {left, right};
    int32_t out[6];
    // Two rows of three become three pairs; the 32-bit words are moved without conversion.
    Interleave32(planes, 2, 3, out);
    EXPECT_EQ(std::vector<int32_t>(out, out + 6), (std::vector<int32_t>{1, 4, 2, 5, 3, 6}));
}

}    // namespace
}    // namespace nolvaret
