/*
 * Holds the table of standard video formats and translates between a format and a video record.
 * MakeVideoProps fills a record from a format; DetectVideoFormat goes the other way and tries SD
 * sizes, then the larger families, then 3D pictures with a whole image for each eye.
 * NormalizeVideoProps joins both: it detects the format of a custom record, or builds a named one
 * from the table and merges the record's values into it, then aligns the size. A format value
 * carries the table row in its low byte and the 3D packing in other bits.
 */
#include "formats/VideoFormats.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <iterator>

#include "formats/PixelFormats.h"

namespace nolvaret {
namespace {

constexpr eZInterlace kNone = eZI_Default, kTop = eZI_Field1First, kBottom = eZI_Field2First, kProg = eZI_Progressive;
// Values for the isSd column, so that the table shows a word instead of true or false.
constexpr bool kSd = true, kHd = false;

// clang-format off
constexpr VideoFormatEntry kVideoFormats[] = {
//   format              enum name            name          rate         interlace width height aspect       blanking
    {eZVF_Custom,       "eZVF_Custom",       "Custom",         0,    1, kNone,      0,    0,   0,   0, kHd,  0},
    {eZVF_NTSC,         "eZVF_NTSC",         "NTSC",       30000, 1001, kBottom,  720,  486,   4,   3, kSd, 39},
    {eZVF_NTSC_2398,    "eZVF_NTSC_2398p",   "NTSC-23p",   24000, 1001, kProg,    720,  486,   4,   3, kSd, 39},
    {eZVF_NTSC_16x9,    "eZVF_NTSC_16x9",    "NTSC-16x9",  30000, 1001, kBottom,  720,  486,  16,   9, kSd, 39},
    {eZVF_PAL,          "eZVF_PAL",          "PAL",           25,    1, kTop,     720,  576,   4,   3, kSd, 49},
    {eZVF_PAL_16x9,     "eZVF_PAL_16x9",     "PAL-16x9",      25,    1, kTop,     720,  576,  16,   9, kSd, 49},
    {eZVF_HD720_50p,    "eZVF_HD720_50p",    "HD720-50p",     50,    1, kProg,   1280,  720,  16,   9, kHd, 30},
    {eZVF_HD720_5994p,  "eZVF_HD720_5994p",  "HD720-59p",  60000, 1001, kProg,   1280,  720,  16,   9, kHd, 30},
    {eZVF_HD720_60p,    "eZVF_HD720_60p",    "HD720-60p",     60,    1, kProg,   1280,  720,  16,   9, kHd, 30},
    {eZVF_HD1080_2398p, "eZVF_HD1080_2398p", "HD1080-23p", 24000, 1001, kProg,   1920, 1080,  16,   9, kHd, 45},
    {eZVF_HD1080_24p,   "eZVF_HD1080_24p",   "HD1080-24p",    24,    1, kProg,   1920, 1080,  16,   9, kHd, 45},
    {eZVF_HD1080_25p,   "eZVF_HD1080_25p",   "HD1080-25p",    25,    1, kProg,   1920, 1080,  16,   9, kHd, 45},
    {eZVF_HD1080_2997p, "eZVF_HD1080_2997p", "HD1080-29p", 30000, 1001, kProg,   1920, 1080,  16,   9, kHd, 45},
    {eZVF_HD1080_30p,   "eZVF_HD1080_30p",   "HD1080-30p",    30,    1, kProg,   1920, 1080,  16,   9, kHd, 45},
    {eZVF_HD1080_50i,   "eZVF_HD1080_50i",   "HD1080-50i",    25,    1, kTop,    1920, 1080,  16,   9, kHd, 45},
    {eZVF_HD1080_5994i, "eZVF_HD1080_5994i", "HD1080-59i", 30000, 1001, kTop,    1920, 1080,  16,   9, kHd, 45},
    {eZVF_HD1080_60i,   "eZVF_HD1080_60i",   "HD1080-60i",    30,    1, kTop,    1920, 1080,  16,   9, kHd, 45},
    {eZVF_HD1080_50p,   "eZVF_HD1080_50p",   "HD1080-50p",    50,    1, kProg,   1920, 1080,  16,   9, kHd, 45},
    {eZVF_HD1080_5994p, "eZVF_HD1080_5994p", "HD1080-59p", 60000, 1001, kProg,   1920, 1080,  16,   9, kHd, 45},
    {eZVF_HD1080_60p,   "eZVF_HD1080_60p",   "HD1080-60p",    60,    1, kProg,   1920, 1080,  16,   9, kHd, 45},
    {eZVF_2K_DCI_2398p, "eZVF_2K_DCI_2398p", "2K-DCI-23p", 24000, 1001, kProg,   2048, 1080, 256, 135, kHd,  0},
    {eZVF_2K_DCI_24p,   "eZVF_2K_DCI_24p",   "2K-DCI-24p",    24,    1, kProg,   2048, 1080, 256, 135, kHd,  0},
    {eZVF_2K_DCI_25p,   "eZVF_2K_DCI_25p",   "2K-DCI-25p",    25,    1, kProg,   2048, 1080, 256, 135, kHd,  0},
    {eZVF_2K_DCI_50p,   "eZVF_2K_DCI_50p",   "2K-DCI-50p",    50,    1, kProg,   2048, 1080, 256, 135, kHd,  0},
    {eZVF_2K_DCI_5994p, "eZVF_2K_DCI_5994p", "2K-DCI-59p", 60000, 1001, kProg,   2048, 1080, 256, 135, kHd,  0},
    {eZVF_2K_DCI_60p,   "eZVF_2K_DCI_60p",   "2K-DCI-60p",    60,    1, kProg,   2048, 1080, 256, 135, kHd,  0},
    {eZVF_2K_2398p,     "eZVF_2K_2398p",     "2K-23p",     24000, 1001, kProg,   2048, 1556, 239, 100, kHd,  0},
    {eZVF_2K_24p,       "eZVF_2K_24p",       "2K-24p",        24,    1, kProg,   2048, 1556, 239, 100, kHd,  0},
    {eZVF_2K_25p,       "eZVF_2K_25p",       "2K-25p",        25,    1, kProg,   2048, 1556, 239, 100, kHd,  0},
    {eZVF_4K_UHD_50i,   "eZVF_4K_UHD_50i",   "4K-UHD-50i",    25,    1, kTop,    3840, 2160,  16,   9, kHd,  0},
    {eZVF_4K_UHD_5994i, "eZVF_4K_UHD_5994i", "4K-UHD-59i", 30000, 1001, kTop,    3840, 2160,  16,   9, kHd,  0},
    {eZVF_4K_UHD_60i,   "eZVF_4K_UHD_60i",   "4K-UHD-60i",    30,    1, kTop,    3840, 2160,  16,   9, kHd,  0},
    {eZVF_4K_UHD_2398p, "eZVF_4K_UHD_2398p", "4K-UHD-23p", 24000, 1001, kProg,   3840, 2160,  16,   9, kHd,  0},
    {eZVF_4K_UHD_24p,   "eZVF_4K_UHD_24p",   "4K-UHD-24p",    24,    1, kProg,   3840, 2160,  16,   9, kHd,  0},
    {eZVF_4K_UHD_25p,   "eZVF_4K_UHD_25p",   "4K-UHD-25p",    25,    1, kProg,   3840, 2160,  16,   9, kHd,  0},
    {eZVF_4K_UHD_2997p, "eZVF_4K_UHD_2997p", "4K-UHD-29p", 30000, 1001, kProg,   3840, 2160,  16,   9, kHd,  0},
    {eZVF_4K_UHD_30p,   "eZVF_4K_UHD_30p",   "4K-UHD-30p",    30,    1, kProg,   3840, 2160,  16,   9, kHd,  0},
    {eZVF_4K_DCI_2398p, "eZVF_4K_DCI_2398p", "4K-DCI-23p", 24000, 1001, kProg,   4096, 2160, 256, 135, kHd,  0},
    {eZVF_4K_DCI_24p,   "eZVF_4K_DCI_24p",   "4K-DCI-24p",    24,    1, kProg,   4096, 2160, 256, 135, kHd,  0},
    {eZVF_4K_DCI_25p,   "eZVF_4K_DCI_25p",   "4K-DCI-25p",    25,    1, kProg,   4096, 2160, 256, 135, kHd,  0},
    {eZVF_4K_UHD_50p,   "eZVF_4K_UHD_50p",   "4K-UHD-50p",    50,    1, kProg,   3840, 2160,  16,   9, kHd,  0},
    {eZVF_4K_UHD_5994p, "eZVF_4K_UHD_5994p", "4K-UHD-59p", 60000, 1001, kProg,   3840, 2160,  16,   9, kHd,  0},
    {eZVF_4K_UHD_60p,   "eZVF_4K_UHD_60p",   "4K-UHD-60p",    60,    1, kProg,   3840, 2160,  16,   9, kHd,  0},
    {eZVF_4K_DCI_50p,   "eZVF_4K_DCI_50p",   "4K-DCI-50p",    50,    1, kProg,   4096, 2160, 256, 135, kHd,  0},
    {eZVF_4K_DCI_5994p, "eZVF_4K_DCI_5994p", "4K-DCI-59p", 60000, 1001, kProg,   4096, 2160, 256, 135, kHd,  0},
    {eZVF_4K_DCI_60p,   "eZVF_4K_DCI_60p",   "4K-DCI-60p",    60,    1, kProg,   4096, 2160, 256, 135, kHd,  0},
    {eZVF_Disabled,     "eZVF_Disabled",     "Disabled",       0,    1, kNone,      0,    0,   0,   0, kHd,  0},
};
// clang-format on

constexpr bool RowsFollowTheirValues() {
    // The look-ups use a format's value as index into the table. A new row must therefore stand at
    // the position of its enum value, with eZVF_Disabled as the last one.
    for (size_t i = 0; i < std::size(kVideoFormats); ++i)
        if (kVideoFormats[i].format != static_cast<int32_t>(i)) return false;
    return std::size(kVideoFormats) == eZVF_Disabled + 1;
}
static_assert(RowsFollowTheirValues());

// The halves say how the two eyes are arranged; k3DBits adds the flag for a whole picture per eye.
constexpr int32_t k3DHalves = eZ3D_SideBySide | eZ3D_TopAndBottom;
constexpr int32_t k3DBits = k3DHalves | eZ3D_FullFlag;

// From this height on, pictures are HD for the choice of a pixel format.
constexpr int64_t kFirstHdHeight = 626;

bool IsRate(double rate, eZVideoFormat format) { return std::abs(rate - GetVideoFormatRate(format)) < 0.01; }

// The bits must lie outside the low byte, which GetVideoFormatEntry uses as the row.
eZVideoFormat Add3D(eZVideoFormat format, int32_t bits) { return static_cast<eZVideoFormat>(format | bits); }

// Of formats with the same rate, the first one is taken when a record leaves the interlace mode open.
constexpr eZVideoFormat k720[] = {eZVF_HD720_5994p, eZVF_HD720_60p, eZVF_HD720_50p};
// The order counts: 25 frames with an open interlace mode become 50i, because it stands before
// 25p. In kUhd the progressive format comes first, so the same record at 3840 x 2160 becomes 25p.
constexpr eZVideoFormat k1080[] = {eZVF_HD1080_2398p, eZVF_HD1080_24p,   eZVF_HD1080_50i, eZVF_HD1080_25p,
                                   eZVF_HD1080_5994i, eZVF_HD1080_2997p, eZVF_HD1080_60i, eZVF_HD1080_30p,
                                   eZVF_HD1080_50p,   eZVF_HD1080_5994p, eZVF_HD1080_60p};
constexpr eZVideoFormat k2KDci[] = {eZVF_2K_DCI_2398p, eZVF_2K_DCI_24p,   eZVF_2K_DCI_25p,
                                    eZVF_2K_DCI_50p,   eZVF_2K_DCI_5994p, eZVF_2K_DCI_60p};
constexpr eZVideoFormat k2K[] = {eZVF_2K_2398p, eZVF_2K_24p, eZVF_2K_25p};
constexpr eZVideoFormat kUhd[] = {eZVF_4K_UHD_2398p, eZVF_4K_UHD_24p,   eZVF_4K_UHD_25p,   eZVF_4K_UHD_2997p,
                                  eZVF_4K_UHD_30p,   eZVF_4K_UHD_50i,   eZVF_4K_UHD_5994i, eZVF_4K_UHD_60i,
                                  eZVF_4K_UHD_50p,   eZVF_4K_UHD_5994p, eZVF_4K_UHD_60p};
constexpr eZVideoFormat k4KDci[] = {eZVF_4K_DCI_2398p, eZVF_4K_DCI_24p,   eZVF_4K_DCI_25p,
                                    eZVF_4K_DCI_50p,   eZVF_4K_DCI_5994p, eZVF_4K_DCI_60p};

// All formats of a family must have the same size and blanking, since DetectFamily reads these
// from the first one only.
struct SizeFamily {
    std::span<const eZVideoFormat> formats;
    bool has3D;    // a record's 3D packing becomes part of the format
};
constexpr SizeFamily kFamilies[] = {{k720, true}, {k1080, true}, {k2KDci, false},
                                    {k2K, false}, {kUhd, false}, {k4KDci, false}};

// PAL and NTSC can't be confused: their heights don't overlap even with blanking, and the rates
// differ as well.
eZVideoFormat DetectSd(const Z_VID_PROPS& props, bool exact) {
    // `from` is the lowest height that is accepted. The highest is the row's own, plus blanking
    // unless `exact`: PAL ends at 576 or 576 + 49 = 625, NTSC at 486 or 486 + 39 = 525.
    auto fits = [&](eZVideoFormat format, int64_t from) {
        const VideoFormatEntry& row = kVideoFormats[format];
        int64_t lines = LineCount(props.nHeight);
        return lines >= from && lines <= row.height + (exact ? 0 : row.blankingLines);
    };
    if (props.nWidth != 720) return eZVF_Custom;
    // The limit lies between 4:3, which is 1.33, and 16:9, which is 1.78.
    bool wide = GetVideoAspectRatio(&props) > 1.4;
    if (fits(eZVF_PAL, 576) && IsRate(props.dblRate, eZVF_PAL)) return wide ? eZVF_PAL_16x9 : eZVF_PAL;
    if (!fits(eZVF_NTSC, 480)) return eZVF_Custom;    // files often hold 480 of the 486 lines
    if (IsRate(props.dblRate, eZVF_NTSC)) return wide ? eZVF_NTSC_16x9 : eZVF_NTSC;
    return IsRate(props.dblRate, eZVF_NTSC_2398) ? eZVF_NTSC_2398 : eZVF_Custom;
}

// The width must match exactly, while the height may reach into the blanking lines unless `exact`.
// So 1920 x 1088 is found as a 1080 format only in the loose form, where up to 1080 + 45 = 1125
// lines pass.
eZVideoFormat DetectFamily(const Z_VID_PROPS& props, bool exact) {
    for (const SizeFamily& family : kFamilies) {
        const VideoFormatEntry& size = kVideoFormats[family.formats[0]];
        int64_t tallest = size.height + (exact ? 0 : size.blankingLines);
        if (props.nWidth != size.width || LineCount(props.nHeight) < size.height || LineCount(props.nHeight) > tallest)
            continue;
        eZVideoFormat found = FindVideoFormatByRate(&props, family.formats);
        // Only the arrangement is added, not the full flag: a 3D picture of the plain size holds a
        // reduced image for each eye.
        if (found != eZVF_Custom) return family.has3D ? Add3D(found, props.e3DFormat & k3DHalves) : found;
    }
    return eZVF_Custom;
}

// A 3D picture may hold a whole one for each eye. Its size alone doesn't tell: a video wall has the same.
eZVideoFormat DetectWholeEyes(const Z_VID_PROPS& props, bool exact) {
    // One eye is measured as an ordinary picture: 3840 x 1080 side by side is looked up as 1920 x
    // 1080. The copy's 3D format is cleared so that DetectFamily adds no bits of its own; the
    // record's bits, with the full flag if set, are added to the result.
    Z_VID_PROPS eye = props;
    eye.e3DFormat = eZ3D_None;
    if (props.e3DFormat & eZ3D_SideBySide)
        eye.nWidth /= 2;
    else if (props.e3DFormat & eZ3D_TopAndBottom)
        eye.nHeight /= 2;
    else
        return eZVF_Custom;
    const eZVideoFormat found = DetectFamily(eye, exact);
    return found == eZVF_Custom ? eZVF_Custom : Add3D(found, props.e3DFormat & k3DBits);
}

// The standard format `table` with everything that the record itself says.
void KeepOwnValues(const Z_VID_PROPS& props, Z_VID_PROPS* table) {
    // Must come first, because the detection below reads the 3D format back from `table`.
    if (props.e3DFormat != eZ3D_None) table->e3DFormat = props.e3DFormat;
    // With a rate and a size of its own, the record is detected anew, and the result replaces the
    // named format. It may be eZVF_Custom when nothing fits.
    if (props.dblRate != 0 && props.nWidth != 0 && props.nHeight != 0) {
        Z_VID_PROPS whole = props;
        whole.e3DFormat = table->e3DFormat;
        table->eVideoFormat = DetectVideoFormat(&whole, false);
    }
    if (props.nWidth != 0) {
        table->nWidth = props.nWidth;
        // Computed for the new width first; a row size given by the record then overrides it.
        table->nRowBytes = GetFourCCRowBytes(table->fccType, props.nWidth);
    }
    if (props.nRowBytes != 0) table->nRowBytes = props.nRowBytes;
    if (props.nAspectX != 0) {
        table->nAspectX = props.nAspectX;
        table->nAspectY = props.nAspectY;
    }
    // A height of 1 or -1 is a sign and no size: -1 with a table of 1080 lines gives -1080.
    if (LineCount(props.nHeight) > 1)
        table->nHeight = props.nHeight;
    else if (props.nHeight != 0)    // only says which way the rows go
        table->nHeight = props.nHeight * std::abs(table->nHeight);
    if (props.eInterlace != eZI_Default) table->eInterlace = props.eInterlace;
}

// The standard format `table`, with the record's height when it only adds blanking lines, and its row order.
void KeepHeight(const Z_VID_PROPS& props, Z_VID_PROPS* table) {
    // Without a height in the record, the table's stays, along with the row order that
    // MakeVideoProps chose.
    if (props.nHeight == 0) return;
    int64_t lines = LineCount(props.nHeight), standard = std::abs(table->nHeight);
    // Relies on the three NTSC formats having consecutive values, as their rows in the table do.
    bool isNtsc = table->eVideoFormat >= eZVF_NTSC && table->eVideoFormat <= eZVF_NTSC_16x9;
    // The entry exists because the caller has already refused formats without a rate. For PAL, 600
    // lines are kept as they are, while 500 or 700 become 576 with the record's sign.
    bool blanking = lines >= standard && lines <= standard + GetVideoFormatEntry(table->eVideoFormat)->blankingLines;
    if (blanking || (isNtsc && lines == 480))
        table->nHeight = props.nHeight;
    else
        table->nHeight = static_cast<int32_t>(props.nHeight < 0 ? -standard : standard);
}

void SetDefaults(Z_VID_PROPS* props) {
    // Without a size there is no picture to choose defaults for, so the record stays as it is.
    if (props->nWidth <= 0 || props->nHeight == 0) return;
    if (props->eInterlace < eZI_Field1First || props->eInterlace > eZI_Progressive) props->eInterlace = eZI_Progressive;
    // The limit of 626 is one above PAL with its blanking, 576 + 49 = 625, so such a picture still
    // gets the SD choice.
    if (props->fccType == eZFCC_Default)
        props->fccType = LineCount(props->nHeight) < kFirstHdHeight ? eZFCC_UYVY : eZFCC_HDYC;
}

// Sizes that such a picture can have.
void AlignSize(Z_VID_PROPS* props) {
    // INT32_MIN has no positive counterpart in 32 bits, so std::abs below would overflow on it.
    props->nHeight = std::max(props->nHeight, -INT32_MAX);    // a sign that can be changed
    // Formats other than RGB get an even width and a positive height. That includes codes that
    // aren't in the pixel format table, as IsRGBFourCC is false for them.
    if (!IsRGBFourCC(props->fccType)) {
        props->nWidth &= ~1;
        props->nHeight = std::abs(props->nHeight);
    }
    // Two fields need the same number of lines. The division rounds towards 0 for both signs: 487
    // becomes 486, and -487 becomes -486.
    if (GetFieldOrder(props) != 0) props->nHeight = props->nHeight / 2 * 2;
    // Comes after the width is final. A larger row size from the record is kept; one that is too
    // small for the width is raised.
    props->nRowBytes = std::max(props->nRowBytes, GetFourCCRowBytes(props->fccType, props->nWidth));
}

}    // namespace

// The mask drops the 3D bits, so a 3D format has the row of its plain one. A low byte behind the
// table gives null.
const VideoFormatEntry* GetVideoFormatEntry(eZVideoFormat format) {
    size_t row = format & 0xFF;
    return row < std::size(kVideoFormats) ? &kVideoFormats[row] : nullptr;
}

// Takes both spellings, "PAL" as well as "eZVF_PAL", and compares upper and lower case.
eZVideoFormat ParseVideoFormatName(std::string_view name, eZVideoFormat fallback) {
    for (const VideoFormatEntry& row : kVideoFormats)
        if (name == row.name || name == row.enumName) return row.format;
    return fallback;
}

// Counts frames, not fields: HD1080-50i gives 25. eZVF_Custom and eZVF_Disabled give 0, as do
// values without a row.
double GetVideoFormatRate(eZVideoFormat format) {
    const VideoFormatEntry* row = GetVideoFormatEntry(format);
    return row ? static_cast<double>(row->rateNumerator) / row->rateDenominator : 0.0;
}

VideoSize GetVideoFormatSize(eZVideoFormat format) {
    const VideoFormatEntry* row = GetVideoFormatEntry(format);
    if (!row) return {0, 0};
    // All bits of a full packing must be set before a side doubles. HD1080 with full side by side
    // is 3840 x 1080; with the plain arrangement it stays 1920 x 1080.
    auto has = [&](int32_t packing) { return (format & packing) == packing; };
    return {has(eZ3D_FullSideBySide) ? row->width * 2 : row->width,
            has(eZ3D_FullTopAndBottom) ? row->height * 2 : row->height};
}

bool IsSDVideoFormat(eZVideoFormat format) {
    const VideoFormatEntry* row = GetVideoFormatEntry(format);
    return row && row->isSd;
}

// Compares rate and interlace mode only; the caller has to make sure that the candidates have the
// right size.
eZVideoFormat FindVideoFormatByRate(const Z_VID_PROPS* props, std::span<const eZVideoFormat> candidates) {
    if (!props) return eZVF_Custom;
    for (eZVideoFormat format : candidates) {
        const VideoFormatEntry* row = GetVideoFormatEntry(format);
        if (row && IsRate(props->dblRate, format) &&
            (props->eInterlace == eZI_Default || props->eInterlace == row->interlace))
            return format;
    }
    return eZVF_Custom;
}

// eZVF_Custom gives a cleared record. A value without a usable row still gets a record, but with a
// rate of 0, which NormalizeVideoProps takes as the sign that it can't be used.
Z_VID_PROPS MakeVideoProps(eZVideoFormat format, eZFCC fcc) {
    Z_VID_PROPS props{};
    if (format == eZVF_Custom) return props;
    VideoSize size = GetVideoFormatSize(format);
    props.eVideoFormat = format;
    props.fccType = fcc != eZFCC_Default ? fcc : IsSDVideoFormat(format) ? eZFCC_UYVY : eZFCC_HDYC;
    props.nWidth = size.width;
    // RGB is described with its rows from the top down, which a negative height says.
    props.nHeight = IsRGBFourCC(props.fccType) ? -size.height : size.height;
    props.nRowBytes = GetFourCCRowBytes(props.fccType, size.width);
    props.dblRate = GetVideoFormatRate(format);
    props.e3DFormat = static_cast<eZ3DFormat>(format & k3DBits);
    if (const VideoFormatEntry* row = GetVideoFormatEntry(format)) {
        props.eInterlace = row->interlace;
        props.nAspectX = row->aspectX;
        props.nAspectY = row->aspectY;
    }
    return props;
}

// Each step may end the search because eZVF_Custom is 0 and counts as not found. Whole eyes come
// last, so a picture that fits a standard size as it stands is taken for that.
eZVideoFormat DetectVideoFormat(const Z_VID_PROPS* props, bool exact) {
    if (!props) return eZVF_Custom;
    if (eZVideoFormat found = DetectSd(*props, exact)) return found;
    if (eZVideoFormat found = DetectFamily(*props, exact)) return found;
    return DetectWholeEyes(*props, exact);
}

// With `force`, the standard format wins over the record's values and gaps get defaults; without
// it, the record's own values win. The result is the format that the record then has.
eZVideoFormat NormalizeVideoProps(Z_VID_PROPS* props, bool force) {
    if (!props) return eZVF_Custom;
    if (props->eVideoFormat == eZVF_Disabled) return eZVF_Disabled;
    // Half an aspect ratio is none: 16 to 0 is cleared as a pair, so later code can test nAspectX
    // alone.
    if (props->nAspectX == 0 || props->nAspectY == 0) props->nAspectX = props->nAspectY = 0;

    if (props->eVideoFormat == eZVF_Custom) {
        // A forced detection also accepts heights with blanking lines, an unforced one only the
        // standard heights.
        props->eVideoFormat = DetectVideoFormat(props, !force);
    } else {
        Z_VID_PROPS table = MakeVideoProps(props->eVideoFormat, props->fccType);
        // No such row, or one without a rate: the record is left without the table's values.
        if (table.dblRate == 0.0) return eZVF_Custom;
        // `table` replaces the whole record below, so what a standard format doesn't define has to
        // be carried over.
        table.eScaleType = props->eScaleType;
        if (force)
            KeepHeight(*props, &table);
        else
            KeepOwnValues(*props, &table);
        *props = table;
    }
    // The format found may hold fewer 3D bits than the record, so the record follows it. A format
    // without 3D bits leaves the field alone.
    if (props->eVideoFormat & k3DHalves) props->e3DFormat = static_cast<eZ3DFormat>(props->eVideoFormat & k3DBits);
    // The defaults go first, since AlignSize depends on the pixel format and the field order.
    if (force) SetDefaults(props);
    AlignSize(props);
    return props->eVideoFormat;
}

bool IsVideoPropsDefined(const Z_VID_PROPS* props, bool strict) {
    if (!props) return false;
    bool hasSize = props->nWidth > 0 && props->nHeight != 0;
    // The loose test is content with one useful value; the strict one wants a standard format, or
    // a size together with a pixel format.
    if (!strict)
        return props->dblRate > 0 || props->fccType != eZFCC_Default || (props->nAspectX > 0 && props->nAspectY > 0) ||
               hasSize || props->eInterlace != eZI_Default;
    if (props->eVideoFormat == eZVF_Disabled) return false;
    return props->eVideoFormat > eZVF_Custom || (hasSize && props->fccType != eZFCC_Default);
}

// From one frame a minute up to 1000 a second. A NaN fails both comparisons and is refused.
bool IsFrameRate(double rate) { return rate >= 1.0 / 60 && rate <= 1000; }

bool IsSDVideo(const Z_VID_PROPS* props) {
    if (!props) return false;
    int64_t lines = LineCount(props->nHeight);
    // The size decides first, whatever the format says; 480 lines are listed beside the 486 of the
    // NTSC rows.
    if (props->nWidth == 720 && (lines == 480 || lines == 486 || lines == 576)) return true;
    return IsSDVideoFormat(props->eVideoFormat);
}

// 1 when the first field leads, -1 when the second does, 0 for progressive or unknown. A mode left
// open comes from the format's row: PAL gives 1, NTSC -1.
int GetFieldOrder(const Z_VID_PROPS* props) {
    if (!props) return 0;
    eZInterlace interlace = props->eInterlace;
    if (interlace == eZI_Default)
        if (const VideoFormatEntry* row = GetVideoFormatEntry(props->eVideoFormat)) interlace = row->interlace;
    return interlace == eZI_Field1First ? 1 : interlace == eZI_Field2First ? -1 : 0;
}

double GetVideoAspectRatio(const Z_VID_PROPS* props) {
    if (!props) return 1.0;
    if (props->nAspectX > 0 && props->nAspectY > 0) return static_cast<double>(props->nAspectX) / props->nAspectY;
    // Without a stated ratio the pixels count as square, so 1920 x 1080 gives 1.78; with no height
    // either, 16:9 is assumed.
    return props->nHeight != 0 ? props->nWidth / static_cast<double>(LineCount(props->nHeight)) : 16.0 / 9.0;
}

}    // namespace nolvaret
