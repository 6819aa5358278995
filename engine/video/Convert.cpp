/*
 * Pictures are converted between pixel formats and matrices, and two are woven into one.
 * ConvertImage cuts both to their common part, then copies bytes or calls ConvertFormat, which
 * splits the rows into parts; ConvertRow reads the chroma, runs the RowPath and stores the chroma.
 * When an interlaced picture goes between planar and packed, its fields are converted separately.
 * An even row's chroma waits in scratch memory for the odd row after it, so the rows of a part
 * must run in order from an even one.
 */
#include "video/Convert.h"

#include <algorithm>
#include <cstring>

#include "platform/system/ParallelFor.h"
#include "video/FieldChroma.h"
#include "video/PixelPaths.h"
#include "video/RowCopies.h"
#include "video/Scratch.h"

namespace nolvaret {
namespace {

struct Conversion {
    ImageView source, target;    // both whole pictures, or both the same field
    RowPath path;
};

uint8_t* RowAt(const ImagePlane& plane, int row) { return plane.data + plane.pitch * row; }

// The chroma of this row, in the buffer if it isn't in the plane as it is.
uint8_t* ReadChroma(const Conversion& c, int plane, int row, uint8_t* buffer) {
    const ImagePlane& from = c.source.planes[plane];
    // Two rows share one of chroma. The minimum covers a last row that has none of its own: row 4
    // with 2 chroma rows takes row 1.
    uint8_t* nearest = RowAt(from, std::min(row / 2, from.height - 1));
    // Mixing is only for a field that goes from planar to packed. A whole picture of even width
    // gets the pointer into the plane, without a copy.
    const bool isMixed = c.source.field >= 0 && !IsPlanar(c.target), isOdd = c.target.width % 2;
    if (!isMixed && !isOdd) return nearest;
    if (isMixed) {
        const ChromaOfRow chroma = FindChroma(c.source.field, row, from.height);
        // In field 0, row 1 is 5/8 of chroma row 0 and 3/8 of row 1. At the edges `next` is
        // clamped, so the same row may come in twice.
        FastRows().mix(nearest, RowAt(from, chroma.next), chroma.eighthsOfNext, buffer, from.rowBytes);
    } else {
        std::memcpy(buffer, nearest, from.rowBytes);
    }
    // The last pixel of an odd width has no chroma of its own: it takes that of its neighbour.
    const int sampleBytes = c.source.planes[2].data ? 1 : 2;
    // This writes past the row's own bytes, which is why an odd width needs the buffer. With three
    // planes one byte is repeated, with two a pair of U and V.
    if (isOdd) std::memcpy(buffer + from.rowBytes, buffer + from.rowBytes - sampleBytes, sampleBytes);
    return buffer;
}

// Rows come in their order: the spare memory keeps the first one's chroma for the second.
void ConvertRow(const Conversion& c, int row, uint8_t* spare) {
    const int width = c.target.width, chromaRow = row / 2;
    // The other direction from ReadChroma: packed into a planar field, where two rows make one of
    // chroma.
    const bool isFirst = row % 2 == 0, isMixed = c.target.field >= 0 && !IsPlanar(c.source);
    // Six slots, two for each set: 0 holds the source's chroma, 1 that of the even row, 2 that of
    // the odd row. ConvertFormat allocates just as many.
    const auto buffer = [&](int set, int plane) { return spare + (2 * set + plane - 1) * (width + 64); };
    RowPointers from{{RowAt(c.source.planes[0], row)}}, to{{RowAt(c.target.planes[0], row)}};
    for (int i = 1; i < 3; ++i) {
        if (c.source.planes[i].data) from.planes[i] = ReadChroma(c, i, row, buffer(0, i));
        const ImagePlane& plane = c.target.planes[i];
        if (!plane.data) continue;
        // The path may write straight into the plane only if nothing has to be mixed in later and
        // an odd width can't make it write one sample too many.
        const bool fits = isFirst && !isMixed && width % 2 == 0 && chromaRow < plane.height;
        // Without mixing, the odd row's chroma ends in set 2 and is dropped: the even row's
        // counts.
        to.planes[i] = fits ? RowAt(plane, chromaRow) : buffer(isFirst ? 1 : 2, i);
    }
    c.path.Run(from, to, width);
    for (int i = 1; i < 3; ++i) {
        const ImagePlane& plane = c.target.planes[i];
        // The last row of an odd height may have no chroma row to go to.
        if (!plane.data || chromaRow >= plane.height) continue;
        uint8_t* out = RowAt(plane, chromaRow);
        // When mixing, the even row's chroma is stored here too and replaced once the odd row is
        // there. Field 0 then takes 2/8 from the second row, field 1 takes 6/8.
        if (isFirst && to.planes[i] != out)
            std::memcpy(out, to.planes[i], plane.rowBytes);
        else if (!isFirst && isMixed)
            FastRows().mix(buffer(1, i), buffer(2, i), EighthsOfSecondRow(c.target.field), out, plane.rowBytes);
    }
}

// A multiple of four, so no part separates two rows that share chroma. A width of 1920 gives 34,
// cut to 32.
int RowsAtOnce(const ImageView& image) { return std::max(8, 65536 / image.width / 4 * 4); }

// Fields share chroma rows in fours, so up to three rows are left at the end; they repeat the last whole ones.
void RepeatLastRows(const ImageView& image, int converted) {
    // With 1082 rows 1080 are converted, and rows 1080 and 1081 repeat row 1079. Chroma goes back
    // by two rows, 540 from 538, to stay in its field. At least four converted rows are needed, or
    // that index would be negative.
    for (int row = converted; row < image.height; ++row) CopyRow(image.planes[0], converted - 1, row);
    for (int i = 1; i < 3; ++i)
        for (int row = converted / 2; row < image.planes[i].height; ++row)
            CopyRow(image.planes[i], converted / 2 - 2, row);
}

// The planar side decides about fields, because its chroma rows are what belongs to one field or
// the other.
HRESULT ConvertFormat(const ImageView& source, const ImageView& target) {
    // Between two pictures in 4:2:0 the rows of chroma stay what they are.
    const bool byFields = IsPlanar(source) != IsPlanar(target) && target.height >= 4 &&
                          (IsPlanar(source) ? source : target).fieldOrder != 0;
    const RowPath path = RowPath::Between(KindOf(source), KindOf(target));
    const Conversion whole{source, target, path}, fields[] = {{FieldView(source, 0), FieldView(target, 0), path},
                                                              {FieldView(source, 1), FieldView(target, 1), path}};
    // Even for each field, so that its rows pair up over the chroma: 1082 rows give 540.
    const int rows = byFields ? target.height / 4 * 2 : target.height;    // of each
    const int rowsAtOnce = RowsAtOnce(target), parts = (rows + rowsAtOnce - 1) / rowsAtOnce;
    // By fields, even parts are field 0 and odd ones field 1: part 5 is the third band of field 1.
    HRESULT hr = ParallelFor(byFields ? 2 * parts : parts, [&](int part) {
        // Fetched inside the part, because each thread has its own.
        uint8_t* spare = ThreadScratch(6 * (target.width + 64));
        const Conversion& conversion = byFields ? fields[part % 2] : whole;
        const int begin = (byFields ? part / 2 : part) * rowsAtOnce;
        for (int row = begin; row < std::min(rows, begin + rowsAtOnce); ++row) ConvertRow(conversion, row, spare);
        return S_OK;
    });
    // Only now, as these rows copy what the parts have written.
    if (byFields) RepeatLastRows(target, 2 * rows);
    return hr;
}

void CopyPlanes(const ImageView& source, const ImageView& target) {
    for (int i = 0; i < 3; ++i) {
        const ImagePlane &from = source.planes[i], &to = target.planes[i];
        const int bytes = std::min(from.rowBytes, to.rowBytes);
        for (int row = 0; row < std::min(from.height, to.height); ++row)
            std::memcpy(RowAt(to, row), RowAt(from, row), bytes);
    }
}

// Unpacks the row into 16-bit words, changes them and packs them again. The row is read completely
// before it is written, so this works in place.
void ChangeV210(uint8_t* row, int width, const MatrixChange& change) {
    // In bytes, two for each word, with 32 words of room beyond the width. A width of 1920 takes
    // 3904 for luma and 1952 for each chroma.
    const size_t luma = 2 * (size_t(width) + 32), chroma = luma / 2;    // words
    uint8_t* scratch = ThreadScratch(luma + 2 * chroma);
    const RowPointers words{{scratch, scratch + luma, scratch + luma + chroma}};
    FastRows().v210ToWords({{row}}, words, width);
    FastRows().changeWords(words, width, change);
    FastRows().wordsToV210(words, {{row}}, width);
}

}    // namespace

HRESULT ConvertImage(const ImageView& source, const ImageView& target) {
    if (!source || !target) return E_INVALIDARG;
    if (HRESULT hr = CheckConversion(source.format, target.format); FAILED(hr)) return hr;
    const Z_RECT common{0, 0, std::min(source.width, target.width), std::min(source.height, target.height)};
    ImageView from = RegionView(source, common), to = RegionView(target, common);
    if (!from || !to) return E_INVALIDARG;
    // Both get one size, since the conversion takes width and height from the target alone.
    to.width = from.width = std::min(from.width, to.width);
    to.height = from.height = std::min(from.height, to.height);

    // The matrix matters only for a YUV target. UYVY and HDYC are left out, so between them the
    // bytes are copied even if the matrices differ.
    const bool mayDiffer = FamilyOf(to.format) == PixelFamily::Yuv && !SameBytes(to.format, eZFCC_UYVY);
    if (SameBytes(from.format, to.format) && (from.matrix == to.matrix || !mayDiffer))
        CopyPlanes(from, to);
    else if (HRESULT hr = ConvertFormat(from, to); FAILED(hr))
        return hr;
    // Last, because it moves rows of the finished target.
    MoveFieldsFrom(from.fieldOrder, to);
    return S_OK;
}

HRESULT ChangeImageMatrix(const ImageView& image, const YuvMatrix& from, const YuvMatrix& to) {
    const bool isV210 = image.format == eZFCC_v210;
    if (!image || (!isV210 && !SameBytes(image.format, eZFCC_UYVY))) return E_INVALIDARG;
    // Equal matrices leave the picture as it is, but only after its format has been checked.
    if (from == to) return S_OK;
    const MatrixChange change = MakeMatrixChange(from, to);
    const int rowsAtOnce = RowsAtOnce(image);
    return ParallelFor((image.height + rowsAtOnce - 1) / rowsAtOnce, [&](int part) {
        for (int row = part * rowsAtOnce; row < std::min(image.height, (part + 1) * rowsAtOnce); ++row)
            (isV210 ? ChangeV210 : FastRows().changeMatrix)(RowAt(image.planes[0], row), image.width, change);
        return S_OK;
    });
}

HRESULT WeaveImages(const ImageView& first, const ImageView& second, const ImageView& target, int ofFirst,
                    int ofSecond) {
    if (!first || !second || !target) return E_INVALIDARG;
    // Turns the order of showing into the parity of rows: with a negative field order the odd rows
    // are shown first.
    const auto rowsOf = [](const ImageView& image, int field) { return image.fieldOrder < 0 ? 1 - field : field; };
    auto put = [&](const ImageView& from, int shown, int field) {
        // A progressive source has all rows, so it gives those the target needs. An interlaced one
        // is bound to the rows of the field asked for.
        const int rows = rowsOf(target, field), own = from.fieldOrder == 0 ? rows : rowsOf(from, shown);
        const ImageView source = FieldView(from, own), place = FieldView(target, rows);
        // Rows of the same parity fit as they are. If the source's field has the odd rows and the
        // target needs the even ones, ScaleImage interpolates between them.
        return own == rows ? ConvertImage(source, place) : ScaleImage(source, place);
    };
    if (HRESULT hr = put(first, ofFirst, 0); FAILED(hr)) return hr;
    return put(second, ofSecond, 1);
}

}    // namespace nolvaret
