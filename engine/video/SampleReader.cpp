/*
 * Presents a picture as separate planes: those that stand alone already are handed on by address,
 * the others are made row by row in the caller's memory. The constructor settles which case
 * applies, and Read follows it by whether there is a path.
 */
#include "video/SampleReader.h"

namespace nolvaret {
ImagePlane PlaneShape(const ImageView& image, PixelFamily family, int plane) {
    ImagePlane shape;
    shape.rowBytes = image.width;
    shape.height = image.height;
    if (family != PixelFamily::Yuv || plane == 0) return shape;
    // A width of 5 has 2 chroma samples in a planar picture and 3 in a packed one.
    shape.rowBytes = IsPlanar(image) ? image.width / 2 : (image.width + 1) / 2;
    if (IsPlanar(image)) shape.height = image.planes[1].height;
    return shape;
}

SampleReader::SampleReader(const ImageView& image, PixelFamily family, const YuvMatrix& matrix, SampleSize size)
    : image_(image) {
    planes_.family = family;
    planes_.size = size;
    planes_.matrix = FamilyOf(image.format) == PixelFamily::Yuv ? image.matrix : matrix;
    planes_.field = image.field;
    for (int i = 0; i < 4; ++i) planes_.planes[i] = PlaneShape(image, family, i);
    if (!IsPlanar(image) || family != PixelFamily::Yuv) {
        if (family != PixelFamily::None) path_ = RowPath::ToPlanes(KindOf(image), family, planes_.matrix, size);
        return;
    }
    // Without a third plane the second one holds Cb and Cr in turn, so only luma has an address.
    const bool hasPairs = !image.planes[2].data;
    for (int i = 0; i < (hasPairs ? 1 : 3); ++i) planes_.planes[i] = image.planes[i];
}

void SampleReader::Read(int32_t begin, int32_t end, RowPointers out, ptrdiff_t pitch) const {
    // Without a path, `begin` and `end` count chroma rows.
    const ImagePlane& from = image_.planes[path_ ? 0 : 1];
    for (int32_t row = begin; row < end; ++row) {
        uint8_t* in = from.data + from.pitch * row;
        if (path_)
            path_.Run({{in}}, out, image_.width);
        else if (out.planes[1])
            FastRows().splitPairs({{in}}, {{out.planes[1], out.planes[2]}}, from.rowBytes / 2);
        for (uint8_t*& plane : out.planes)
            if (plane) plane += pitch;
    }
}

}    // namespace nolvaret
