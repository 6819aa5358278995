// The way of a row from any pixel format to any other: into UYVY or BGRA, across when colours have to change, and on.
#pragma once
#include <nolvaret/Enums.h>
#include <nolvaret/Results.h>

#include "video/ImageView.h"
#include "video/PixelRows.h"

namespace nolvaret {

enum class PixelFamily : uint8_t { None, Yuv, Rgb, Grey };

PixelFamily FamilyOf(eZFCC format);    // None: the format can't be converted
bool SameBytes(eZFCC a, eZFCC b);      // only the names differ, or the order of the planes in memory

// S_OK, or why pixels of the one format can't become pixels of the other.
HRESULT CheckConversion(eZFCC from, eZFCC to);

// What the bytes of a picture mean.
struct PixelKind {
    eZFCC format;
    YuvMatrix matrix;    // of YUV samples
};
inline PixelKind KindOf(const ImageView& image) { return {image.format, image.matrix}; }

// The steps of one row. Between them it stays in the processor's first cache.
class RowPath {
public:
    // Each is empty when there is no such way.
    static RowPath Between(const PixelKind& from, const PixelKind& to);
    // Planes have one byte per sample: Y, Cb and Cr in 4:2:2, in that matrix, or B, G, R and A, or grey.
    static RowPath ToPlanes(const PixelKind& from, PixelFamily planes, const YuvMatrix& matrix);
    static RowPath FromPlanes(PixelFamily planes, const YuvMatrix& matrix, const PixelKind& to);

    static RowPath None() { return {}; }

    explicit operator bool() const { return count_ > 0; }
    void Run(const RowPointers& from, const RowPointers& to, int width) const;

private:
    using PlaneBytes = uint8_t[4];    // of six pixels in each plane

    RowPath() = default;
    void Add(RowFn step) { steps_[count_++] = step; }
    bool AddFormats(const PixelKind& from, const PixelKind& to);
    RowPath WithBytes(const PlaneBytes& in, const PlaneBytes& out) const;

    RowFn steps_[4] = {};
    int count_ = 0;
    PlaneBytes in_ = {}, out_ = {};
};

}    // namespace nolvaret
