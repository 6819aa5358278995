// Any picture as planes of samples, which is what resizing and turning work on.
#pragma once
#include "video/ImageView.h"
#include "video/PixelPaths.h"

namespace nolvaret {

// Y, Cb, Cr, or B, G, R, A, or grey; each plane of a size of its own, whose rowBytes counts samples.
struct SamplePlanes {
    PixelFamily family = PixelFamily::None;
    SampleSize size = SampleSize::Byte;
    YuvMatrix matrix = kMatrix601;
    ImagePlane planes[4];
    int field = -1;          // as in ImageView
    int columnField = -1;    // the same for the columns, when a field was turned
};

// The size that a plane of a picture has once each sample stands by itself.
ImagePlane PlaneShape(const ImageView& image, PixelFamily family, int plane);

class SampleReader {
public:
    // Not usable (false) when the format has no way into such planes. RGB becomes YUV in `matrix`.
    SampleReader(const ImageView& image, PixelFamily family, const YuvMatrix& matrix = kMatrix601,
                 SampleSize size = SampleSize::Byte);
    explicit SampleReader(const SamplePlanes& planes) : planes_(planes) {}
    explicit operator bool() const { return planes_.planes[0].data || path_; }

    // Planes that the picture has as they are come with their address. The others have to be read.
    const SamplePlanes& Planes() const { return planes_; }
    bool ReadsAllPlanes() const { return static_cast<bool>(path_); }

    // Those others, of these rows. `out` has the place of the first row for each plane that has to be read.
    void Read(int32_t begin, int32_t end, RowPointers out, ptrdiff_t pitch) const;

private:
    ImageView image_;
    SamplePlanes planes_;
    RowPath path_ = RowPath::None();
};

}    // namespace nolvaret
