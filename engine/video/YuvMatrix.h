// What the samples of a YUV picture mean, and how one meaning becomes another.
#pragma once
#include <nolvaret/Enums.h>

#include <cstdint>

namespace nolvaret {

// The shares of red and blue in the luma.
struct YuvMatrix {
    double red, blue;
    friend constexpr bool operator==(const YuvMatrix&, const YuvMatrix&) = default;
};
inline constexpr YuvMatrix kMatrix601{0.299, 0.114}, kMatrix709{0.2126, 0.0722}, kMatrix2020{0.2627, 0.0593};

// "HDYC" is BT.709. The other formats don't tell: there it is the size of the whole picture.
constexpr YuvMatrix MatrixOf(eZFCC format, bool isHd) { return format == eZFCC_HDYC || isHd ? kMatrix709 : kMatrix601; }

// What each sample gains, in 512ths of Cb - 128 and of Cr - 128. Grey stays as it is.
struct MatrixChange {
    struct Gain {
        int16_t ofCb, ofCr;
    };
    Gain y, cb, cr;
};

MatrixChange MakeMatrixChange(const YuvMatrix& from, const YuvMatrix& to);

}    // namespace nolvaret
