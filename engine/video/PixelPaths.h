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
bool HasTenBits(eZFCC format);

// S_OK, or why pixels of the one format can't become pixels of the other.
HRESULT CheckConversion(eZFCC from, eZFCC to);

// What the bytes of a picture mean.
struct PixelKind {
    eZFCC format;
    YuvMatrix matrix;    // of YUV samples
};
inline PixelKind KindOf(const ImageView& image) { return {image.format, image.matrix}; }

// What each sample of a plane takes: bytes, or the words of PixelRows.h for 10 bits.
enum class SampleSize { Byte = 1, Word = 2 };

// The steps of one row. Between them it stays in the processor's first cache. Two formats of 10 bits lose none on the
// way, all others have 8 there.
class RowPath {
public:
    // Each is empty when there is no such way.
    static RowPath Between(const PixelKind& from, const PixelKind& to);
    // Planes are Y, Cb and Cr in 4:2:2, in that matrix, or B, G, R and A, or grey. Words are for formats of 10 bits
    // alone, and have neither alpha nor grey.
    static RowPath ToPlanes(const PixelKind& from, PixelFamily planes, const YuvMatrix& matrix,
                            SampleSize size = SampleSize::Byte);
    static RowPath FromPlanes(PixelFamily planes, const YuvMatrix& matrix, const PixelKind& to,
                              SampleSize size = SampleSize::Byte);

    static RowPath None() { return {}; }

    explicit operator bool() const { return count_ > 0; }
    void Run(const RowPointers& from, const RowPointers& to, int width) const;

private:
    using PlaneBytes = uint8_t[4];    // of six pixels in each plane

    RowPath() = default;
    void Add(RowFn step) { steps_[count_++] = step; }
    bool AddFormats(const PixelKind& from, const PixelKind& to);
    void AddWordColours(const PixelKind& from, const PixelKind& to);
    RowPath WithBytes(const PlaneBytes& in, const PlaneBytes& out) const;

    RowFn steps_[4] = {};
    int count_ = 0;
    PlaneBytes in_ = {}, out_ = {};
};

}    // namespace nolvaret
