#include "video/Convert.h"

#include <algorithm>
#include <cstring>

#include "platform/system/ParallelFor.h"
#include "video/PixelPaths.h"
#include "video/RowCopies.h"
#include "video/Scratch.h"

namespace nolvaret {
namespace {

bool IsPlanar(const ImageView& image) { return image.planes[1].data; }

// In 4:2:0 two rows share one row of chroma: neighbours, or in interlaced pictures neighbours of the same field.
struct ChromaRows {
    bool byFields;
    int Of(int row) const { return byFields ? row / 4 * 2 + row % 2 : row / 2; }
    bool BeginsAt(int row) const { return byFields ? row % 4 < 2 : row % 2 == 0; }
};

struct Conversion {
    ImageView source, target;
    RowPath path;
    ChromaRows chroma;
};

// The last pixel of an odd width has no chroma of its own in 4:2:0: it takes that of its neighbour.
uint8_t* WithLastChromaTwice(const uint8_t* row, int bytes, int sampleBytes, uint8_t* buffer) {
    std::memcpy(buffer, row, bytes);
    std::memcpy(buffer + bytes, row + bytes - sampleBytes, sampleBytes);
    return buffer;
}

void ConvertRow(const Conversion& c, int row, uint8_t* spare) {
    RowPointers from, to;
    from.planes[0] = c.source.planes[0].data + c.source.planes[0].pitch * row;
    to.planes[0] = c.target.planes[0].data + c.target.planes[0].pitch * row;
    const int width = c.target.width, chromaRow = c.chroma.Of(row), spareBytes = width + 64;
    const bool isOdd = width % 2;

    for (int i = 1; i < 3; ++i) {
        const ImagePlane& plane = c.source.planes[i];
        if (!plane.data) continue;
        from.planes[i] = plane.data + plane.pitch * std::min(chromaRow, plane.height - 1);
        if (isOdd)
            from.planes[i] = WithLastChromaTwice(from.planes[i], plane.rowBytes, c.source.planes[2].data ? 1 : 2,
                                                 spare + i * spareBytes);
    }
    uint8_t* chroma[3] = {};
    for (int i = 1; i < 3; ++i) {
        const ImagePlane& plane = c.target.planes[i];
        if (!plane.data) continue;
        if (c.chroma.BeginsAt(row) && chromaRow < plane.height) chroma[i] = plane.data + plane.pitch * chromaRow;
        to.planes[i] = chroma[i] && !isOdd ? chroma[i] : spare + (2 + i) * spareBytes;
    }
    c.path.Run(from, to, width);
    for (int i = 1; i < 3; ++i)
        if (chroma[i] && isOdd) std::memcpy(chroma[i], to.planes[i], c.target.planes[i].rowBytes);
}

uint8_t* RowAt(const ImagePlane& plane, int row) { return plane.data + plane.pitch * row; }

int RowsAtOnce(const ImageView& image) { return std::max(8, 65536 / image.width / 4 * 4); }

// Fields share chroma rows in fours, so up to three rows are left at the end; they repeat the last whole ones.
void RepeatLastRows(const ImageView& image, int converted) {
    for (int row = converted; row < image.height; ++row) CopyRow(image.planes[0], converted - 1, row);
    for (int i = 1; i < 3; ++i)
        for (int row = converted / 2; row < image.planes[i].height; ++row)
            CopyRow(image.planes[i], converted / 2 - 2, row);
}

HRESULT ConvertFormat(const ImageView& source, const ImageView& target) {
    // Between two pictures in 4:2:0 the rows of chroma stay what they are.
    const bool byFields = IsPlanar(source) != IsPlanar(target) && target.height >= 4 &&
                          (IsPlanar(source) ? source : target).fieldOrder != 0;
    const Conversion conversion{source, target, RowPath::Between(KindOf(source), KindOf(target)), {byFields}};
    const int rows = byFields ? target.height & ~3 : target.height;
    const int rowsAtOnce = RowsAtOnce(target);
    HRESULT hr = ParallelFor((rows + rowsAtOnce - 1) / rowsAtOnce, [&](int part) {
        uint8_t* spare = ThreadScratch(5 * (target.width + 64));
        const int begin = part * rowsAtOnce;
        for (int row = begin; row < std::min(rows, begin + rowsAtOnce); ++row) ConvertRow(conversion, row, spare);
        return S_OK;
    });
    if (byFields) RepeatLastRows(target, rows);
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

void ChangeV210(uint8_t* row, int width, const MatrixChange& change) {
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
    to.width = from.width = std::min(from.width, to.width);
    to.height = from.height = std::min(from.height, to.height);

    const bool mayDiffer = FamilyOf(to.format) == PixelFamily::Yuv && !SameBytes(to.format, eZFCC_UYVY);
    if (SameBytes(from.format, to.format) && (from.matrix == to.matrix || !mayDiffer))
        CopyPlanes(from, to);
    else if (HRESULT hr = ConvertFormat(from, to); FAILED(hr))
        return hr;
    MoveFieldsFrom(from.fieldOrder, to);
    return S_OK;
}

HRESULT ChangeImageMatrix(const ImageView& image, const YuvMatrix& from, const YuvMatrix& to) {
    const bool isV210 = image.format == eZFCC_v210;
    if (!image || (!isV210 && !SameBytes(image.format, eZFCC_UYVY))) return E_INVALIDARG;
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
    const auto rowsOf = [](const ImageView& image, int field) { return image.fieldOrder < 0 ? 1 - field : field; };
    auto put = [&](const ImageView& from, int shown, int field) {
        const int rows = rowsOf(target, field), own = from.fieldOrder == 0 ? rows : rowsOf(from, shown);
        const ImageView source = FieldView(from, own), place = FieldView(target, rows);
        return own == rows ? ConvertImage(source, place) : ScaleImage(source, place);
    };
    if (HRESULT hr = put(first, ofFirst, 0); FAILED(hr)) return hr;
    return put(second, ofSecond, 1);
}

}    // namespace nolvaret
