// One row of pixels from one layout into another, as fast as the processor allows. YUV formats meet in UYVY, RGB
// formats in BGRA, so each format needs one way there and one way back.
#pragma once
#include <cstdint>

#include "video/YuvMatrix.h"

namespace nolvaret {

// The planes of one row, as in ImageView.
struct RowPointers {
    uint8_t* planes[4] = {};
};

// Reads and writes exactly the bytes of `width` pixels, whole pixel groups in 4:2:2 and v210. The rows must not
// overlap.
using RowFn = void (*)(const RowPointers& from, const RowPointers& to, int width);

struct RowFunctions {
    // 8 bits, 4:2:2
    RowFn swapBytes;    // UYVY from YUY2, and back
    RowFn yvyuToUyvy, uyvyToYvyu;
    RowFn planesToUyvy, uyvyToPlanes;    // Y, Cb, Cr
    RowFn nv12ToUyvy, uyvyToNv12;        // Y, Cb with Cr
    RowFn splitPairs, mergePairs;        // Cb with Cr, and each by itself; the width counts samples of one of them
    // 10 bits: the upper 8 of them
    RowFn v210ToUyvy, uyvyToV210;
    RowFn r210ToBgra, bgraToR210;
    // 10 bits: all of them, as planes of words. V210 gets no values that serial links keep for themselves.
    RowFn v210ToWords, wordsToV210;    // Y, Cb, Cr
    RowFn r210ToWords, wordsToR210;    // B, G, R
    RowFn yuvToRgbWords601, rgbToYuvWords601, yuvToRgbWords709, rgbToYuvWords709;
    // Colours. The alpha of BGRA made from another format is 255.
    RowFn uyvyToBgra601, bgraToUyvy601;
    RowFn uyvyToBgra709, bgraToUyvy709;
    RowFn bgr24ToBgra, bgraToBgr24;
    RowFn setOpaque;                     // BGRA with alpha 255
    RowFn bgraToPlanes, planesToBgra;    // B, G, R, A
    // Grey in full range
    RowFn uyvyToGrey, bgraToGrey, alphaToGrey;
    RowFn copyBytes;    // of the first plane, one for each pixel
    // Bytes of two rows, of which the second one has so many eighths. They may not overlap the result.
    void (*mix)(const uint8_t* first, const uint8_t* second, int eighths, uint8_t* out, int bytes);
    // UYVY in place. Never gives 0 or 255, which serial links keep for themselves.
    void (*changeMatrix)(uint8_t* row, int width, const MatrixChange& change);
    void (*changeWords)(const RowPointers& planes, int width, const MatrixChange& change);    // Y, Cb, Cr in place
};

// A plane of words has 16 bits for each sample of 10 bits, which counts in 32nds there: what is scaled twice is rounded
// once.
inline constexpr int kWordFraction = 5;

const RowFunctions& FastRows();
RowFunctions ChooseRows();          // what FastRows chooses, once
const RowFunctions& PlainRows();    // the same in plain C++, which the fast ones are tested against

}    // namespace nolvaret
