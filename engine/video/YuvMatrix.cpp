/*
 * Turns a change of YUV matrix into integer gains: one step of Cb and one of Cr go to RGB by the
 * old matrix and back by the new one, and what they gain on the way is rounded to 512ths.
 */
#include "video/YuvMatrix.h"

#include <cmath>

namespace nolvaret {
namespace {

struct Ycc {
    double y, cb, cr;
};

// A colour without luma, by way of RGB.
Ycc Translate(double cb, double cr, const YuvMatrix& from, const YuvMatrix& to) {
    const double red = 2 * (1 - from.red) * cr, blue = 2 * (1 - from.blue) * cb;
    // With a luma of zero the three weighted colours add up to zero, which leaves this for green.
    const double green = -(from.red * red + from.blue * blue) / (1 - from.red - from.blue);
    const double y = to.red * red + (1 - to.red - to.blue) * green + to.blue * blue;
    return {y, (blue - y) / (2 * (1 - to.blue)), (red - y) / (2 * (1 - to.red))};
}

MatrixChange::Gain ToGain(double ofCb, double ofCr) {
    return {static_cast<int16_t>(std::lround(ofCb * 512)), static_cast<int16_t>(std::lround(ofCr * 512))};
}

}    // namespace

MatrixChange MakeMatrixChange(const YuvMatrix& from, const YuvMatrix& to) {
    constexpr double kLumaSteps = 219.0 / 224;    // for each step of chroma, in video range
    const Ycc cb = Translate(1, 0, from, to), cr = Translate(0, 1, from, to);
    // Gains are added to the sample, so its own share of 1 comes off. From 601 to 709 a Cr of 1
    // becomes 1.0253, a gain of 13.
    return {ToGain(cb.y * kLumaSteps, cr.y * kLumaSteps), ToGain(cb.cb - 1, cr.cb), ToGain(cb.cr, cr.cr - 1)};
}

}    // namespace nolvaret
