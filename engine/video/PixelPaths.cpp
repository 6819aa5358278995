#include "video/PixelPaths.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "formats/PixelFormats.h"

namespace nolvaret {
namespace {

using Step = RowFn RowFunctions::*;

struct FormatSteps {
    eZFCC format;
    PixelFamily family;
    Step toHub, fromHub;     // UYVY or BGRA; null when the format is just that
    Step toGrey;             // null when no grey picture is made from it
    uint8_t sixPixels[4];    // bytes in each plane
};
using Rows = RowFunctions;
constexpr PixelFamily kYuv = PixelFamily::Yuv, kRgb = PixelFamily::Rgb, kGrey = PixelFamily::Grey;
// clang-format off
constexpr FormatSteps kFormats[] = {
    {eZFCC_UYVY,   kYuv,  nullptr,             nullptr,             &Rows::uyvyToGrey,  {12}},
    {eZFCC_HDYC,   kYuv,  nullptr,             nullptr,             &Rows::uyvyToGrey,  {12}},
    {eZFCC_YUY2,   kYuv,  &Rows::swapBytes,    &Rows::swapBytes,    &Rows::uyvyToGrey,  {12}},
    {eZFCC_YVYU,   kYuv,  &Rows::yvyuToUyvy,   &Rows::uyvyToYvyu,   nullptr,            {12}},
    {eZFCC_v210,   kYuv,  &Rows::v210ToUyvy,   &Rows::uyvyToV210,   nullptr,            {16}},
    {eZFCC_I420,   kYuv,  &Rows::planesToUyvy, &Rows::uyvyToPlanes, nullptr,            {6, 3, 3}},
    {eZFCC_YV12,   kYuv,  &Rows::planesToUyvy, &Rows::uyvyToPlanes, nullptr,            {6, 3, 3}},
    {eZFCC_NV12,   kYuv,  &Rows::nv12ToUyvy,   &Rows::uyvyToNv12,   nullptr,            {6, 6}},
    {eZFCC_ARGB32, kRgb,  nullptr,             nullptr,             &Rows::alphaToGrey, {24}},
    {eZFCC_RGB32,  kRgb,  nullptr,             nullptr,             &Rows::bgraToGrey,  {24}},
    {eZFCC_RGB24,  kRgb,  &Rows::bgr24ToBgra,  &Rows::bgraToBgr24,  &Rows::bgraToGrey,  {18}},
    {eZFCC_r210,   kRgb,  &Rows::r210ToBgra,   &Rows::bgraToR210,   nullptr,            {24}},
    {eZFCC_RGB8,   kGrey, nullptr,             nullptr,             nullptr,            {6}},
};
// clang-format on

const FormatSteps* Find(eZFCC format) {
    for (const FormatSteps& entry : kFormats)
        if (entry.format == format) return &entry;
    return nullptr;
}

// What planes of one byte per sample look like, and the format that a row passes on its way there.
struct PlaneSteps {
    eZFCC hub;
    Step toPlanes, fromPlanes;
    uint8_t sixPixels[4];
};
constexpr PlaneSteps kYuvPlanes{eZFCC_UYVY, &Rows::uyvyToPlanes, &Rows::planesToUyvy, {6, 3, 3}},
    kRgbPlanes{eZFCC_ARGB32, &Rows::bgraToPlanes, &Rows::planesToBgra, {6, 6, 6, 6}},
    kGreyPlane{eZFCC_RGB8, &Rows::copyBytes, &Rows::copyBytes, {6}};

const PlaneSteps& StepsOf(PixelFamily family) {
    return family == kYuv ? kYuvPlanes : family == kRgb ? kRgbPlanes : kGreyPlane;
}

template <bool to709>
void ChangeUyvy(const RowPointers& from, const RowPointers& to, int width) {
    static const MatrixChange change =
        MakeMatrixChange(to709 ? kMatrix601 : kMatrix709, to709 ? kMatrix709 : kMatrix601);
    std::memcpy(to.planes[0], from.planes[0], size_t(width + 1) / 2 * 4);
    FastRows().changeMatrix(to.planes[0], width, change);
}

// Whole groups of every format.
constexpr int kChunk = 960;

RowPointers Offset(const RowPointers& row, const uint8_t (&sixPixels)[4], int x) {
    RowPointers moved = row;
    for (int p = 0; p < 4; ++p)
        if (moved.planes[p]) moved.planes[p] += x / 6 * sixPixels[p];
    return moved;
}

}    // namespace

PixelFamily FamilyOf(eZFCC format) {
    const FormatSteps* entry = Find(format);
    return entry ? entry->family : PixelFamily::None;
}

bool SameBytes(eZFCC a, eZFCC b) {
    auto plain = [](eZFCC format) {
        return format == eZFCC_HDYC ? eZFCC_UYVY : format == eZFCC_YV12 ? eZFCC_I420 : format;
    };
    return plain(a) == plain(b);
}

HRESULT CheckConversion(eZFCC from, eZFCC to) {
    if (SameBytes(from, to) || RowPath::Between({from, kMatrix601}, {to, kMatrix601})) return S_OK;
    return FamilyOf(to) == kGrey && !IsPlanarFourCC(from) ? VIDEO_E_NO_GREY : VIDEO_E_NO_CONVERSION;
}

void RowPath::Run(const RowPointers& from, const RowPointers& to, int width) const {
    if (count_ == 1) return steps_[0](from, to, width);
    alignas(64) uint8_t buffers[2][kChunk * 4];
    for (int x = 0; x < width; x += kChunk) {
        const int part = std::min(kChunk, width - x);
        RowPointers in = Offset(from, in_, x);
        for (int i = 0; i < count_; ++i) {
            const bool last = i == count_ - 1;
            const RowPointers out = last ? Offset(to, out_, x) : RowPointers{{buffers[i % 2]}};
            steps_[i](in, out, part);
            in = out;
        }
    }
}

// False when there is no way. What means the same needs no step.
bool RowPath::AddFormats(const PixelKind& from, const PixelKind& to) {
    const FormatSteps *in = Find(from.format), *out = Find(to.format);
    if (!in || !out) return false;
    const bool changesMatrix = in->family == kYuv && out->family == kYuv && from.matrix != to.matrix;
    if (SameBytes(from.format, to.format) && !changesMatrix) return true;
    const RowFunctions& rows = FastRows();
    const int before = count_;
    if (in->toHub) Add(rows.*in->toHub);
    if (out->family == kGrey) {
        if (in->toGrey) Add(rows.*in->toGrey);
        return in->toGrey;
    }
    if (in->family == kGrey) return false;

    const bool is709 = (in->family == kYuv ? from : to).matrix == kMatrix709;
    if (changesMatrix) Add(to.matrix == kMatrix709 ? ChangeUyvy<true> : ChangeUyvy<false>);
    if (in->family == kYuv && out->family == kRgb) Add(is709 ? rows.uyvyToBgra709 : rows.uyvyToBgra601);
    if (in->family == kRgb && out->family == kYuv) Add(is709 ? rows.bgraToUyvy709 : rows.bgraToUyvy601);
    if (out->fromHub) Add(rows.*out->fromHub);
    if (count_ == before) Add(rows.setOpaque);    // between ARGB32 and RGB32
    return true;
}

RowPath RowPath::WithBytes(const PlaneBytes& in, const PlaneBytes& out) const {
    RowPath path = *this;
    std::copy_n(in, 4, path.in_);
    std::copy_n(out, 4, path.out_);
    return path;
}

RowPath RowPath::Between(const PixelKind& from, const PixelKind& to) {
    RowPath path;
    if (!path.AddFormats(from, to)) return {};
    return path.WithBytes(Find(from.format)->sixPixels, Find(to.format)->sixPixels);
}

RowPath RowPath::ToPlanes(const PixelKind& from, PixelFamily planes, const YuvMatrix& matrix) {
    const PlaneSteps& steps = StepsOf(planes);
    RowPath path;
    if (!path.AddFormats(from, {steps.hub, matrix})) return {};
    path.Add(FastRows().*steps.toPlanes);
    return path.WithBytes(Find(from.format)->sixPixels, steps.sixPixels);
}

RowPath RowPath::FromPlanes(PixelFamily planes, const YuvMatrix& matrix, const PixelKind& to) {
    const PlaneSteps& steps = StepsOf(planes);
    RowPath path;
    path.Add(FastRows().*steps.fromPlanes);
    if (!path.AddFormats({steps.hub, matrix}, to)) return {};
    return path.WithBytes(steps.sixPixels, Find(to.format)->sixPixels);
}

}    // namespace nolvaret
