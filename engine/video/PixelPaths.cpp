/*
 * Plans the conversion of a row of pixels as a short chain of row functions and runs it. A table
 * gives the steps from a format into its hub, UYVY or BGRA, and out again; Between, ToPlanes and
 * FromPlanes string them together, with a step between the hubs when colours change. Between two
 * formats of 10 bits the row goes through planes of 16-bit words instead. Run then sends the row
 * through the finished path in chunks, with two buffers in turn.
 */
#include "video/PixelPaths.h"

#include <algorithm>
#include <cstring>
#include <iterator>

#include "formats/PixelFormats.h"

namespace nolvaret {
namespace {

using Step = RowFn RowFunctions::*;

// toGrey starts from the hub, so RGB24 first becomes BGRA and then grey. Sizes are given for six
// pixels because v210 can't be cut finer: six pixels are 16 bytes there.
struct FormatSteps {
    eZFCC format;
    PixelFamily family;
    Step toHub, fromHub;                            // UYVY or BGRA; null when the format is just that
    Step toGrey;                                    // null when no grey picture is made from it
    uint8_t sixPixels[4];                           // bytes in each plane
    Step toWords = nullptr, fromWords = nullptr;    // of 10 bits
};
using Rows = RowFunctions;
constexpr PixelFamily kYuv = PixelFamily::Yuv, kRgb = PixelFamily::Rgb, kGrey = PixelFamily::Grey;
// clang-format off
constexpr FormatSteps kFormats[] = {
    {eZFCC_UYVY,   kYuv,  nullptr,             nullptr,             &Rows::uyvyToGrey,  {12}},
    {eZFCC_HDYC,   kYuv,  nullptr,             nullptr,             &Rows::uyvyToGrey,  {12}},
    {eZFCC_YUY2,   kYuv,  &Rows::swapBytes,    &Rows::swapBytes,    &Rows::uyvyToGrey,  {12}},
    {eZFCC_YVYU,   kYuv,  &Rows::yvyuToUyvy,   &Rows::uyvyToYvyu,   nullptr,            {12}},
    {eZFCC_v210,   kYuv,  &Rows::v210ToUyvy,   &Rows::uyvyToV210,   nullptr,            {16},
     &Rows::v210ToWords, &Rows::wordsToV210},
    {eZFCC_I420,   kYuv,  &Rows::planesToUyvy, &Rows::uyvyToPlanes, nullptr,            {6, 3, 3}},
    {eZFCC_YV12,   kYuv,  &Rows::planesToUyvy, &Rows::uyvyToPlanes, nullptr,            {6, 3, 3}},
    {eZFCC_NV12,   kYuv,  &Rows::nv12ToUyvy,   &Rows::uyvyToNv12,   nullptr,            {6, 6}},
    {eZFCC_ARGB32, kRgb,  nullptr,             nullptr,             &Rows::alphaToGrey, {24}},
    {eZFCC_RGB32,  kRgb,  nullptr,             nullptr,             &Rows::bgraToGrey,  {24}},
    {eZFCC_RGB24,  kRgb,  &Rows::bgr24ToBgra,  &Rows::bgraToBgr24,  &Rows::bgraToGrey,  {18}},
    {eZFCC_r210,   kRgb,  &Rows::r210ToBgra,   &Rows::bgraToR210,   nullptr,            {24},
     &Rows::r210ToWords, &Rows::wordsToR210},
    {eZFCC_RGB8,   kGrey, nullptr,             nullptr,             nullptr,            {6}},
};
// clang-format on

const FormatSteps* Find(eZFCC format) {
    for (const FormatSteps& entry : kFormats)
        if (entry.format == format) return &entry;
    return nullptr;
}

// What planes look like, and the format that a row passes on its way there.
struct PlaneSteps {
    eZFCC hub;
    Step toPlanes, fromPlanes;
    uint8_t sixPixels[4];
    // The grey entry has no real format here, which is why ToPlanes and FromPlanes turn down words
    // of grey before they look.
    eZFCC tenBits;                  // the format that planes of words are made of
    uint8_t wordsOfSixPixels[4];    // in bytes
};
constexpr PlaneSteps kYuvPlanes{eZFCC_UYVY, &Rows::uyvyToPlanes, &Rows::planesToUyvy,
                                {6, 3, 3},  eZFCC_v210,          {12, 6, 6}},
    kRgbPlanes{eZFCC_ARGB32, &Rows::bgraToPlanes, &Rows::planesToBgra, {6, 6, 6, 6}, eZFCC_r210, {12, 12, 12}},
    kGreyPlane{eZFCC_RGB8, &Rows::copyBytes, &Rows::copyBytes, {6}, eZFCC_Default, {}};

const PlaneSteps& StepsOf(PixelFamily family) {
    return family == kYuv ? kYuvPlanes : family == kRgb ? kRgbPlanes : kGreyPlane;
}

// The direction is a template argument because a RowFn takes no matrix. Each instance computes its
// change once, on first use.
template <bool to709>
void ChangeUyvy(const RowPointers& from, const RowPointers& to, int width) {
    static const MatrixChange change =
        MakeMatrixChange(to709 ? kMatrix601 : kMatrix709, to709 ? kMatrix709 : kMatrix601);
    // changeMatrix works in place, so the row is copied first, in whole pairs: a width of 5 takes
    // 3 pairs, 12 bytes.
    std::memcpy(to.planes[0], from.planes[0], size_t(width + 1) / 2 * 4);
    FastRows().changeMatrix(to.planes[0], width, change);
}

template <bool to709>
void ChangeWords(const RowPointers& from, const RowPointers& to, int width) {
    static const MatrixChange change =
        MakeMatrixChange(to709 ? kMatrix601 : kMatrix709, to709 ? kMatrix709 : kMatrix601);
    // Bytes of one chroma plane, with a word for every two pixels: a width of 5 gives 3 words, 6
    // bytes.
    const size_t chroma = size_t(width + 1) / 2 * 2;
    std::memcpy(to.planes[0], from.planes[0], size_t(width) * 2);
    for (int i = 1; i < 3; ++i) std::memcpy(to.planes[i], from.planes[i], chroma);
    FastRows().changeWords(to, width, change);
}

// Whole groups of every format.
constexpr int kChunk = 960;
// A chunk of UYVY fills one plane with 1920 bytes, BGRA takes two with 3840. The buffers need no
// fourth plane, as separate alpha occurs only at the ends of a path, in the caller's memory.
constexpr int kPlaneBytes = 2 * kChunk;    // of words; packed formats take up to two planes

// x has to be a multiple of 6: for v210, 960 pixels are 960 / 6 * 16 = 2560 bytes. Absent planes
// stay null.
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

bool HasTenBits(eZFCC format) {
    const FormatSteps* entry = Find(format);
    return entry && entry->toWords;
}

HRESULT CheckConversion(eZFCC from, eZFCC to) {
    // SameBytes is asked first because Between also gives an empty path when nothing has to be
    // done. Both sides get the same matrix, so the answer depends on the formats alone.
    if (SameBytes(from, to) || RowPath::Between({from, kMatrix601}, {to, kMatrix601})) return S_OK;
    return FamilyOf(to) == kGrey && !IsPlanarFourCC(from) ? VIDEO_E_NO_GREY : VIDEO_E_NO_CONVERSION;
}

void RowPath::Run(const RowPointers& from, const RowPointers& to, int width) const {
    // A single step goes straight from source to target over the whole width, without offsets or
    // buffers.
    if (count_ == 1) return steps_[0](from, to, width);
    alignas(64) uint8_t buffers[2][3 * kPlaneBytes];
    for (int x = 0; x < width; x += kChunk) {
        const int part = std::min(kChunk, width - x);
        RowPointers in = Offset(from, in_, x);
        for (int i = 0; i < count_; ++i) {
            const bool last = i == count_ - 1;
            // Three steps go from the source to buffer 0, buffer 1 and the target, so no step
            // writes into the buffer it reads.
            uint8_t* buffer = buffers[i % 2];
            const RowPointers out =
                last ? Offset(to, out_, x) : RowPointers{{buffer, buffer + kPlaneBytes, buffer + 2 * kPlaneBytes}};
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
    // FromPlanes has already added a step by now, so the test for an empty way below compares with
    // this count and not with zero.
    const int before = count_;
    if (in->toHub) Add(rows.*in->toHub);
    if (out->family == kGrey) {
        // Steps may already have been added when the answer is false; the callers then drop the
        // whole path.
        if (in->toGrey) Add(rows.*in->toGrey);
        return in->toGrey;
    }
    if (in->family == kGrey) return false;

    // The matrix of the YUV side counts; one given for RGB is ignored.
    const bool is709 = (in->family == kYuv ? from : to).matrix == kMatrix709;
    // At most one of these three steps applies. From v210 to RGB24 the path is v210ToUyvy,
    // uyvyToBgra and bgraToBgr24, three of the four places in steps_.
    if (changesMatrix) Add(to.matrix == kMatrix709 ? ChangeUyvy<true> : ChangeUyvy<false>);
    if (in->family == kYuv && out->family == kRgb) Add(is709 ? rows.uyvyToBgra709 : rows.uyvyToBgra601);
    if (in->family == kRgb && out->family == kYuv) Add(is709 ? rows.bgraToUyvy709 : rows.bgraToUyvy601);
    if (out->fromHub) Add(rows.*out->fromHub);
    if (count_ == before) Add(rows.setOpaque);    // between ARGB32 and RGB32
    return true;
}

// Adds nothing from RGB to RGB or when the matrix stays, since the words then mean the same
// already.
void RowPath::AddWordColours(const PixelKind& from, const PixelKind& to) {
    const RowFunctions& rows = FastRows();
    const bool isYuv = FamilyOf(from.format) == kYuv, toYuv = FamilyOf(to.format) == kYuv;
    const bool is709 = (isYuv ? from : to).matrix == kMatrix709;
    if (isYuv && toYuv && from.matrix != to.matrix)
        Add(to.matrix == kMatrix709 ? ChangeWords<true> : ChangeWords<false>);
    if (isYuv && !toYuv) Add(is709 ? rows.yuvToRgbWords709 : rows.yuvToRgbWords601);
    if (!isYuv && toYuv) Add(is709 ? rows.rgbToYuvWords709 : rows.rgbToYuvWords601);
}

RowPath RowPath::WithBytes(const PlaneBytes& in, const PlaneBytes& out) const {
    RowPath path = *this;
    std::copy_n(in, 4, path.in_);
    std::copy_n(out, 4, path.out_);
    return path;
}

RowPath RowPath::Between(const PixelKind& from, const PixelKind& to) {
    RowPath path;
    const FormatSteps *in = Find(from.format), *out = Find(to.format);
    // This comes before the way through the hubs, which would cut the samples to 8 bits.
    if (HasTenBits(from.format) && HasTenBits(to.format)) {
        path.Add(FastRows().*in->toWords);
        path.AddWordColours(from, to);
        path.Add(FastRows().*out->fromWords);
    } else if (!path.AddFormats(from, to)) {
        return {};
    }
    // Both entries exist here, because HasTenBits and AddFormats fail for a format that isn't in
    // the table.
    return path.WithBytes(in->sixPixels, out->sixPixels);
}

RowPath RowPath::ToPlanes(const PixelKind& from, PixelFamily planes, const YuvMatrix& matrix, SampleSize size) {
    const PlaneSteps& steps = StepsOf(planes);
    RowPath path;
    if (size == SampleSize::Word) {
        if (!HasTenBits(from.format) || planes == kGrey) return {};
        path.Add(FastRows().*Find(from.format)->toWords);
        path.AddWordColours(from, {steps.tenBits, matrix});
        return path.WithBytes(Find(from.format)->sixPixels, steps.wordsOfSixPixels);
    }
    // The hub stands in as the target: v210 takes v210ToUyvy here and uyvyToPlanes after it, while
    // UYVY in the same matrix needs only the latter.
    if (!path.AddFormats(from, {steps.hub, matrix})) return {};
    path.Add(FastRows().*steps.toPlanes);
    return path.WithBytes(Find(from.format)->sixPixels, steps.sixPixels);
}

RowPath RowPath::FromPlanes(PixelFamily planes, const YuvMatrix& matrix, const PixelKind& to, SampleSize size) {
    const PlaneSteps& steps = StepsOf(planes);
    RowPath path;
    if (size == SampleSize::Word) {
        if (!HasTenBits(to.format) || planes == kGrey) return {};
        path.AddWordColours({steps.tenBits, matrix}, to);
        path.Add(FastRows().*Find(to.format)->fromWords);
        return path.WithBytes(steps.wordsOfSixPixels, Find(to.format)->sixPixels);
    }
    // The reverse order of ToPlanes: the planes are joined into the hub first, and AddFormats goes
    // on from there.
    path.Add(FastRows().*steps.fromPlanes);
    if (!path.AddFormats({steps.hub, matrix}, to)) return {};
    return path.WithBytes(steps.sixPixels, Find(to.format)->sixPixels);
}

}    // namespace nolvaret
