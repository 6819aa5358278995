/*
 * Turns a format record and an address into plane pointers that pixel loops can walk from the top
 * row down, and narrows such views to a field or a rectangle. A table of formats tells how pixels
 * are grouped and where chroma lies; the row sizes, checks and edges are derived from it. A record
 * that fails a check gives an empty view, so callers test the view instead of an error code.
 * Narrowing only moves pointers and changes sizes; no pixel is copied.
 */
#include "video/ImageView.h"

#include <algorithm>
#include <cstdlib>

#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"

namespace nolvaret {
namespace {

enum class Chroma : uint8_t { Packed, CbCrPlanes, CrCbPlanes, Pairs };

struct Layout {
    eZFCC format;
    uint8_t pixels, bytes;    // a group of so many pixels takes so many bytes of the first plane
    Chroma chroma;            // 4:2:0 unless packed
};
// A format that isn't listed here gets no view at all. A new one also needs its place in the code
// that handles each format by name, such as the mirroring.
constexpr Layout kLayouts[] = {
    {eZFCC_UYVY, 2, 4, Chroma::Packed},     {eZFCC_HDYC, 2, 4, Chroma::Packed},     {eZFCC_YUY2, 2, 4, Chroma::Packed},
    {eZFCC_YVYU, 2, 4, Chroma::Packed},     {eZFCC_v210, 6, 16, Chroma::Packed},    {eZFCC_r210, 1, 4, Chroma::Packed},
    {eZFCC_RGB32, 1, 4, Chroma::Packed},    {eZFCC_ARGB32, 1, 4, Chroma::Packed},   {eZFCC_RGB24, 1, 3, Chroma::Packed},
    {eZFCC_RGB8, 1, 1, Chroma::Packed},     {kFccRGB565, 1, 2, Chroma::Packed},     {kFccRGB555, 1, 2, Chroma::Packed},
    {eZFCC_I420, 1, 1, Chroma::CbCrPlanes}, {eZFCC_YV12, 1, 1, Chroma::CrCbPlanes}, {eZFCC_NV12, 1, 1, Chroma::Pairs},
};

const Layout* FindLayout(eZFCC format) {
    for (const Layout& layout : kLayouts)
        if (layout.format == format) return &layout;
    return nullptr;
}

int64_t GroupBytes(const Layout& layout, int32_t width) {
    // An unfinished group still takes its full bytes: 1280 pixels of v210 are 214 groups of 6, or
    // 3424 bytes.
    return (int64_t{width} + layout.pixels - 1) / layout.pixels * layout.bytes;
}

int64_t CompactPitch(eZFCC format, int32_t width) {
    // 0 means that the first lookup has no answer, so the pixel format table is asked; 0 from both
    // makes the view empty.
    if (int32_t bytes = GetFourCCRowBytes(format, width)) return bytes;
    const int row = FindPixelFormatRow(format);
    return row < 0 ? 0 : RowBytesForWidth(PixelFormatAt(row), width);
}

// What one group of pixels covers; edges of parts lie between groups.
struct GroupSize {
    int32_t width, height;
};
GroupSize PixelGroup(const ImageView& image) {
    const Layout* layout = FindLayout(image.format);
    const bool planar = layout && layout->chroma != Chroma::Packed;
    const int32_t rows = planar ? 2 : 1;
    // In 4:2:0 two rows share one chroma row, and interlacing doubles that, so a part of
    // interlaced NV12 moves in steps of 2 x 4 and one of interlaced UYVY in steps of 2 x 2.
    return {planar ? 2 : layout ? layout->pixels : 1, image.fieldOrder != 0 ? 2 * rows : rows};
}

int32_t RoundUp(int32_t value, int32_t step) { return (value + step - 1) / step * step; }

// The picture's own edge ends its last group, full or not.
int32_t RoundDown(int32_t value, int32_t step, int32_t end) { return value == end ? end : value / step * step; }

// A record may describe a window of a larger picture, such as one of its fields. The distance of the rows tells.
bool IsHd(const Z_VID_PROPS& props, int64_t pitch, int64_t compact) {
    constexpr int kHdLines = 720, kHdWidth = 1280;
    const int lines = std::abs(props.nHeight);
    // Twice the compact pitch is taken for one field: 540 lines count as 1080 and are HD, 288
    // count as 576 and are not.
    if (pitch == 2 * compact) return 2 * lines >= kHdLines;
    // The pitch reveals the width of the surrounding picture: a UYVY window of 640 columns with a
    // pitch of 3840 lies in one of 3840 * 640 / 1280 = 1920 columns. `compact` is the divisor and
    // must not be 0.
    return lines >= kHdLines || (pitch > compact && pitch * props.nWidth / compact >= kHdWidth);
}

void AddChroma(const Layout& layout, ImageView* image) {
    const ImagePlane& luma = image->planes[0];
    // Chroma follows the last luma row directly, padding included: at 1920 x 1080 with compact
    // rows the first plane begins at 2073600 and a second one 518400 bytes later.
    uint8_t* chroma = luma.data + luma.pitch * luma.height;
    if (layout.chroma == Chroma::Pairs) {
        image->planes[1] = {chroma, luma.pitch, image->width / 2 * 2, image->height / 2};
        return;
    }
    const ImagePlane first{chroma, luma.pitch / 2, image->width / 2, image->height / 2};
    ImagePlane second = first;
    second.data += first.pitch * first.height;
    // Only the order in memory differs. Plane 1 is Cb and plane 2 is Cr for the loops, whichever
    // comes first.
    const bool crFirst = layout.chroma == Chroma::CrCbPlanes;
    image->planes[1] = crFirst ? second : first;
    image->planes[2] = crFirst ? first : second;
}

}    // namespace

ImageView MakeImageView(const Z_VID_PROPS& props, const void* pixels) {
    const Layout* layout = FindLayout(props.fccType);
    // INT32_MIN is refused because its absolute value doesn't fit 32 bits.
    if (!pixels || !layout || props.nWidth < 1 || props.nHeight == 0 || props.nHeight == INT32_MIN) return {};

    const int64_t compact = CompactPitch(props.fccType, props.nWidth);
    const int64_t pitch = props.nRowBytes != 0 ? props.nRowBytes : compact, bytes = std::abs(pitch);
    ImageView image;
    image.format = props.fccType;
    image.width = props.nWidth;
    image.height = std::abs(props.nHeight);
    image.fieldOrder = GetFieldOrder(&props);
    image.matrix = MatrixOf(image.format, compact > 0 && IsHd(props, bytes, compact));
    // A row without room for the second half of its last pair ends before it.
    if (layout->pixels == 2 && bytes < GroupBytes(*layout, image.width)) image.width &= ~1;
    const bool planar = layout->chroma != Chroma::Packed;
    // Rows must hold all their groups, and the whole plane must stay below 2 GB, or offsets would
    // leave the picture.
    if (compact == 0 || image.width < 1 || bytes < GroupBytes(*layout, image.width) || bytes * image.height > INT32_MAX)
        return {};
    // Below 2 x 2 there is no chroma sample, and the chroma address is computed from a positive
    // pitch.
    if (planar && (pitch < 0 || image.width < 2 || image.height < 2)) return {};

    uint8_t* data = static_cast<uint8_t*>(const_cast<void*>(pixels));
    image.planes[0] = {data, pitch, static_cast<int32_t>(GroupBytes(*layout, image.width)), image.height};
    if (planar) {
        AddChroma(*layout, &image);
    } else if (IsRGBFourCC(props.fccType) && props.nHeight > 0 && pitch > 0) {
        // Bottom-up RGB starts at the last row in memory and walks back, so row 0 is the top one
        // for every reader.
        image.planes[0].data += pitch * (image.height - 1);
        image.planes[0].pitch = -pitch;
    }
    return image;
}

ImageView FieldView(const ImageView& image, int field) {
    ImageView view = image;
    // The even rows get the extra one: 5 rows split into 3 and 2. `field` must be 0 or 1.
    view.height = (image.height + 1 - field) / 2;
    view.fieldOrder = 0;
    view.field = field;
    for (ImagePlane& plane : view.planes) {
        const bool isOnlyChroma = &plane != view.planes && plane.height == 1;    // both fields have it
        if (!plane.data || isOnlyChroma) continue;
        // Has to come before the pitch is doubled, or field 1 would start two rows down.
        plane.data += plane.pitch * field;
        plane.pitch *= 2;
        plane.height = (plane.height + 1 - field) / 2;
    }
    return view;
}

Z_RECT ClipToPicture(const ImageView& image, const Z_RECT& rect) {
    const GroupSize group = PixelGroup(image);
    // Left and top move up, right and bottom move down: in UYVY, columns 3 to 101 become 4 to 100.
    // A part smaller than a group ends up with crossed edges and is caught below.
    Z_RECT clipped{RoundUp(std::clamp(rect.nLeft, 0, image.width), group.width),
                   RoundUp(std::clamp(rect.nTop, 0, image.height), group.height),
                   RoundDown(std::clamp(rect.nRight, 0, image.width), group.width, image.width),
                   RoundDown(std::clamp(rect.nBottom, 0, image.height), group.height, image.height)};
    if (clipped.nLeft >= clipped.nRight || clipped.nTop >= clipped.nBottom) return {};
    return clipped;
}

ImageView RegionView(const ImageView& image, const Z_RECT& rect) {
    const Layout* layout = FindLayout(image.format);
    const Z_RECT part = ClipToPicture(image, rect);
    // A part that isn't empty has its right edge above 0, so 0 can stand for nothing left.
    if (!layout || part.nRight == 0) return {};

    ImageView view = image;
    view.width = part.nRight - part.nLeft;
    view.height = part.nBottom - part.nTop;
    ImagePlane& first = view.planes[0];
    // The left edge lies between groups, so this offset is exact: column 12 of v210 is byte 32. A
    // negative pitch works too, since `data` is the top row.
    first.data += first.pitch * part.nTop + GroupBytes(*layout, part.nLeft);
    first.rowBytes = GroupBytes(*layout, view.width);
    first.height = view.height;
    for (int i = 1; i < 3; ++i) {
        ImagePlane& plane = view.planes[i];
        if (!plane.data) continue;
        const int samples = layout->chroma == Chroma::Pairs ? 2 : 1;
        // Column 100 is chroma sample 50: byte 50 in a plane of its own, byte 100 where Cb and Cr
        // take turns.
        plane.data += plane.pitch * (part.nTop / 2) + part.nLeft / 2 * samples;
        plane.rowBytes = view.width / 2 * samples;
        plane.height = view.height / 2;
    }
    return view;
}

}    // namespace nolvaret
