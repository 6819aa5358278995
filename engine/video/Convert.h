// Pixel work on pictures in memory: no frames, no COM, no state. Any thread may call; large pictures are split over the
// cores. The source is never written and must not overlap the target. What can't be converted fails with
// VIDEO_E_NO_CONVERSION before the target is touched.
#pragma once
#include "video/ImageView.h"
#include "video/YuvMatrix.h"

namespace nolvaret {

// How missing samples are found. The values are those that "scaling_quality" stands for.
enum class Resampling {
    Nearest = 1,
    Linear = 2,
    Cubic = 4,
    SoftCubic = 5,
    CatmullRom = 6,
    SharpCubic = 7,
    Average = 8,    // of all source pixels that fall onto a target pixel; only for smaller pictures, else Cubic
    Lanczos = 16,
};

// ---- From one picture into another, whole onto whole ----

// Another pixel format, or the same: a copy. Takes the part that both sizes share, from the top left corner. Pictures
// of opposite field order are shifted by one row, so that the fields stay in time order. Colours stay the same in
// another matrix, here and everywhere below; only between UYVY and HDYC the samples do.
HRESULT ConvertImage(const ImageView& source, const ImageView& target);

// Another size, and another pixel format if they differ. Interlaced pictures are scaled field by field; a progressive
// target gets the source's first field. A FieldView as the source gives a whole picture with the missing rows
// interpolated at their place. From UYVY to HDYC and back the matrix is changed.
HRESULT ScaleImage(const ImageView& source, const ImageView& target, Resampling how = Resampling::Cubic);

// A quarter turn, scaled to the target if that has another size. Both have the same pixel format; E_NOTIMPL when that
// can't be turned, such as v210. Interlaced pictures are turned field by field.
HRESULT RotateImage(const ImageView& source, const ImageView& target, bool left);
bool CanRotate(eZFCC format);

// Two pictures become the fields of one: the first is shown first. Each gives the rows of its own field, or an
// interlaced one those that are shown first (0) or second: they are interpolated where the target's lie between them.
HRESULT WeaveImages(const ImageView& first, const ImageView& second, const ImageView& target, int ofFirst = 0,
                    int ofSecond = 1);

// ---- In place ----

// A colour is 0xAABBGGRR. Opacity below 1 blends it over the picture, alpha included.
// S_FALSE: too transparent to change anything.
HRESULT FillImage(const ImageView& image, uint32_t colour, double opacity = 1.0);
inline constexpr uint32_t kOpaqueBlack = 0xFF000000;

// The same colours in another matrix. For UYVY, HDYC and v210.
HRESULT ChangeImageMatrix(const ImageView& image, const YuvMatrix& from, const YuvMatrix& to);

enum class Mirror { LeftRight = 1, UpsideDown = 2, Both = 3 };
// An interlaced picture that was turned upside down moves up by a row, which keeps its field order. E_NOTIMPL for
// planar formats, and for v210 unless upside down.
HRESULT MirrorImage(const ImageView& image, Mirror how);

// ---- As format records say ----

struct FitOptions {
    int field = -1;         // 0, 1: only the field shown first, second. Else the whole picture
    int quality = 0;        // "scaling_quality"; below 1: chosen by the formats
    bool isPart = false;    // the source is a window of a larger picture
};

// Fits a picture into a target of any size, pixel format and interlacing: by the scale type of the source, else of the
// target, on black. Every pixel of the target is written. UYVY and HDYC of the same size differ by their label alone,
// else the matrix is changed. E_INVALIDARG when a record describes no picture.
HRESULT FitPicture(const Z_VID_PROPS& source, const void* sourcePixels, const Z_VID_PROPS& target, void* targetPixels,
                   const FitOptions& options = {});

// The same after a quarter turn, for a target of the same pixel format, or UYVY for HDYC and back. Letter-boxed unless
// a record says otherwise.
HRESULT RotatePicture(const Z_VID_PROPS& source, const void* sourcePixels, const Z_VID_PROPS& target,
                      void* targetPixels, bool left);

}    // namespace nolvaret
