/*
 * Draws two caption bytes as a luma waveform in one UYVY line and reads them back from such a
 * line. The encoder keeps a template with the run-in and start bits and redraws only the data
 * behind it for each call. The decoder finds the run-in by its first rising edge, checks its
 * rhythm and the start bits, then samples each data bit near its middle. Both sides count 27
 * pixels to a bit.
 */
#include "video/Line21Codec.h"

#include <algorithm>

#include "video/PixelRows.h"

namespace nolvaret {
namespace {

constexpr uint8_t kLow = 16, kHigh = 126, kNoColour = 128;
constexpr uint8_t kEdgeLevel = 71, kBitLevel = 72;
// A bit is a slope of 3 pixels and 24 steady ones. The longest lead-in puts the data at pixel 286,
// and 16 bits with the closing slope then end exactly at 720.
constexpr int kCell = 27, kSteady = 24, kCycles = 7;
constexpr uint32_t kUsualLeadIn = 7, kLongestLeadIn = 16;

constexpr uint8_t kRunIn[kCell] = {16,  17,  22,  29,  38, 49, 61, 74, 86, 98, 108, 116, 122, 125,
                                   125, 122, 116, 108, 98, 86, 74, 61, 49, 38, 29,  22,  17};
// From one bit to the next.
constexpr uint8_t kSlopes[2][2][3] = {{{kLow, kLow, kLow}, {36, 71, 106}}, {{106, 71, 36}, {kHigh, kHigh, kHigh}}};

// The first edge is looked for in 20 samples from `firstEdge` on, so no sample behind 712 is read.
template <class Sample>
Line21Bytes Decode(Sample sample, int firstEdge) {
    auto isHigh = [&](int at) { return sample(at) >= kEdgeLevel; };
    auto findEdge = [&](int from, int end) {
        while (from < end && (isHigh(from) || !isHigh(from + 1))) ++from;
        return from;
    };
    const int edge = findEdge(firstEdge, firstEdge + 20);
    if (edge == firstEdge + 20) return {};
    // Each cycle must be high 7 samples after the edge and low 20 after it, which rejects ordinary
    // picture content.
    for (int cycle = 0; cycle < kCycles; ++cycle)
        if (!isHigh(edge + kCell * cycle + 7) || isHigh(edge + kCell * cycle + 20)) return {};

    // Searches around the last cycle's rise at 162. Its edge sets the timing for the bits, as it
    // is nearest to them.
    const int lastEdge = findEdge(edge + 155, edge + 169) + 1;
    if (isHigh(lastEdge + kCell) || isHigh(lastEdge + 2 * kCell) || !isHigh(lastEdge + 3 * kCell)) return {};
    unsigned bits = 0;
    // The lowest bit comes first, and the first byte fills the lower eight bits.
    for (int bit = 0; bit < 16; ++bit) bits |= unsigned{sample(lastEdge + (4 + bit) * kCell) >= kBitLevel} << bit;
    return {true, static_cast<uint8_t>(bits), static_cast<uint8_t>(bits >> 8)};
}

}    // namespace

void Line21Codec::Write(std::span<const uint8_t> luma) {
    for (uint8_t sample : luma) Write(sample, 1);
}

void Line21Codec::Write(uint8_t luma, int count) {
    // Nothing checks the end of the line here, so callers must keep `next_` plus `count` within
    // 720.
    for (; count > 0; --count, ++next_) {
        line_[2 * next_] = kNoColour;
        line_[2 * next_ + 1] = luma;
    }
}

void Line21Codec::Line21BuildTemplate(uint32_t leadIn) {
    next_ = 0;
    Write(kLow, static_cast<int>(std::min(leadIn, kLongestLeadIn)) + 7);
    for (int cycle = 0; cycle < kCycles; ++cycle) Write(kRunIn);
    Write(kLow, 45);    // the start bits: 0, 0, 1
    Write(kSlopes[0][1]);
    Write(kHigh, 26);
    dataStart_ = next_;
    // Also wipes the data of an earlier line.
    Write(kLow, kLine21Pixels - next_);
}

const Line21Codec::Line& Line21Codec::Line21Encode(uint8_t first, uint8_t second) {
    if (dataStart_ == 0) Line21BuildTemplate(kUsualLeadIn);
    // The first slope replaces the template's last high pixel. `last` starts as 1 because the
    // start bit before it is high.
    next_ = dataStart_ - 1;
    int last = 1;
    for (int bit = 0; bit < 16; ++bit) {
        const int value = (first | second << 8) >> bit & 1;
        Write(kSlopes[last][value]);
        Write(value ? kHigh : kLow, kSteady);
        last = value;
    }
    // Brings the line back to low after a final 1.
    Write(kSlopes[last][0]);
    return line_;
}

Line21Bytes Line21Decode(std::span<const uint8_t> uyvy) {
    if (uyvy.size() < kLine21LineBytes) return {};
    // Luma is the second byte of each UYVY pair.
    return Decode([&](int at) { return uyvy[2 * at + 1]; }, 10);
}

Line21Bytes Line21DecodeLuma(std::span<const uint8_t> luma) {
    if (luma.size() < kLine21Pixels) return {};
    return Decode([&](int at) { return luma[at]; }, 2);
}

void Line21PackV210(const uint8_t* uyvy, uint8_t* v210, int pixels) {
    FastRows().uyvyToV210({{const_cast<uint8_t*>(uyvy)}}, {{v210}}, pixels);
}

void Line21UnpackV210(const uint8_t* v210, uint8_t* uyvy, int pixels) {
    FastRows().v210ToUyvy({{const_cast<uint8_t*>(v210)}}, {{uyvy}}, pixels);
}

}    // namespace nolvaret
