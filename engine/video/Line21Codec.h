// Two bytes of CEA-608 captions as the waveform in line 21 of a standard-definition picture, and back.
#pragma once
#include <array>
#include <cstdint>
#include <span>

namespace nolvaret {

inline constexpr int kLine21Pixels = 720, kLine21LineBytes = 2 * kLine21Pixels;    // in UYVY

// The bytes go as they are, with the parity that the caller chose. One thread at a time.
class Line21Codec {
public:
    using Line = std::array<uint8_t, kLine21LineBytes>;

    // The run-in and the start bits, `leadIn` pixels later. Limited to what leaves the data inside the line.
    void Line21BuildTemplate(uint32_t leadIn);
    // The line stays as it is until the next call.
    const Line& Line21Encode(uint8_t first, uint8_t second);

private:
    void Write(std::span<const uint8_t> luma);
    void Write(uint8_t luma, int count);

    Line line_{};
    int dataStart_ = 0;    // pixel; 0: no template yet
    int next_ = 0;         // the pixel that Write sets next
};

struct Line21Bytes {
    bool found = false;
    uint8_t first = 255, second = 255;
};
// Nothing is found in a line of fewer than 720 pixels.
Line21Bytes Line21Decode(std::span<const uint8_t> uyvy);
Line21Bytes Line21DecodeLuma(std::span<const uint8_t> luma);

void Line21PackV210(const uint8_t* uyvy, uint8_t* v210, int pixels);
void Line21UnpackV210(const uint8_t* v210, uint8_t* uyvy, int pixels);

}    // namespace nolvaret
