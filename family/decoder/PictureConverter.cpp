/*
 * Writes a decoded picture into a target of another pixel format, in one step where it can and
 * else in two, by way of between_. A step first tries the picture's own bytes as a view, then rows
 * read from its planes, then libswscale; YUV in UYVY order or v210 is moved to the target's matrix
 * afterwards. VIDEO_E_NO_CONVERSION means that another way may still work, while other results end
 * the attempt. Buffer and scalers are kept from call to call, so a converter can do one picture at
 * a time.
 */
#include "family/decoder/PictureConverter.h"

#include <algorithm>

#include "family/FrameMarks.h"
#include "family/RowStripes.h"
#include "family/decoder/MediaResults.h"
#include "family/decoder/PlanarRows.h"
#include "formats/PixelFormats.h"
#include "platform/system/ParallelFor.h"
#include "video/Convert.h"
#include "video/PixelPaths.h"
#include "video/Scratch.h"

extern "C" {
#include <libavutil/pixdesc.h>
}

namespace nolvaret {
namespace {

// So 576 rows get kMatrix601 and UYVY, and 720 rows kMatrix709 and HDYC, unless tags or alpha say
// otherwise.
constexpr int kLastSdRow = 625;    // pictures with more rows are HD

bool IsHd(int rows) { return rows > kLastSdRow; }

bool HasAlpha(const AVFrame& picture) {
    const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(AVPixelFormat(picture.format));
    return format && (format->flags & AV_PIX_FMT_FLAG_ALPHA);
}

bool HasMoreThanEightBits(const AVFrame& picture) {
    const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(AVPixelFormat(picture.format));
    return format && format->comp[0].depth > 8;
}

// Grey pictures come from cameras and scanners, which use all values, and few say so.
bool IsFullRange(const AVFrame& picture) {
    // A tag decides. Without one, formats of one or two components, grey with or without alpha,
    // count as full range.
    if (picture.color_range != AVCOL_RANGE_UNSPECIFIED) return picture.color_range == AVCOL_RANGE_JPEG;
    const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(AVPixelFormat(picture.format));
    return format && format->nb_components <= 2;
}

YuvMatrix MatrixOfSize(int rows) { return IsHd(rows) ? kMatrix709 : kMatrix601; }

// What the file says, else what is usual at that size. RGB becomes YUV in the latter.
YuvMatrix SourceMatrix(const AVFrame& picture) {
    const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(AVPixelFormat(picture.format));
    if (!format || (format->flags & (AV_PIX_FMT_FLAG_RGB | AV_PIX_FMT_FLAG_PAL))) return MatrixOfSize(picture.height);
    switch (picture.colorspace) {
        case AVCOL_SPC_BT709:
            return kMatrix709;
        case AVCOL_SPC_BT470BG:
        case AVCOL_SPC_SMPTE170M:
            return kMatrix601;
        case AVCOL_SPC_BT2020_NCL:
        case AVCOL_SPC_BT2020_CL:
            return kMatrix2020;
        default:
            return MatrixOfSize(picture.height);
    }
}

const int* ScalerCoefficients(const YuvMatrix& matrix) {
    if (matrix == kMatrix2020) return sws_getCoefficients(SWS_CS_BT2020);
    return sws_getCoefficients(matrix == kMatrix709 ? SWS_CS_ITU709 : SWS_CS_ITU601);
}

// bytesPerPixel is that of the first plane; ViewOf works out the others.
struct SameLayout {
    AVPixelFormat theirs;
    eZFCC ours;
    int planes, bytesPerPixel;
};
constexpr SameLayout kSameLayouts[] = {
    {AV_PIX_FMT_YUV420P, eZFCC_I420, 3, 1}, {AV_PIX_FMT_NV12, eZFCC_NV12, 2, 1},
    {AV_PIX_FMT_UYVY422, eZFCC_UYVY, 1, 2}, {AV_PIX_FMT_YUYV422, eZFCC_YUY2, 1, 2},
    {AV_PIX_FMT_BGR0, eZFCC_RGB32, 1, 4},   {AV_PIX_FMT_BGR24, eZFCC_RGB24, 1, 3},
};

// The decoder's picture, where it has a format that we know too.
ImageView ViewOf(const AVFrame& picture) {
    for (const SameLayout& layout : kSameLayouts) {
        if (layout.theirs != picture.format) continue;
        // Full-range YUV has the same layout but other values. The empty view sends it on to the
        // other ways in ConvertLayout.
        if (!IsRGBFourCC(layout.ours) && IsFullRange(picture)) return {};
        // The view borrows the frame's planes and copies nothing, so it must not outlive the
        // picture.
        ImageView view;
        view.format = layout.ours;
        view.width = picture.width;
        view.height = picture.height;
        for (int i = 0; i < layout.planes; ++i) {
            // At a width of 1920, I420 has rows of 1920, 960 and 960 bytes, NV12 of 1920 and 1920,
            // and UYVY one of 3840.
            const int rowBytes =
                i == 0 ? picture.width * layout.bytesPerPixel : picture.width / 2 * (layout.ours == eZFCC_NV12 ? 2 : 1);
            view.planes[i] = {picture.data[i], picture.linesize[i], rowBytes,
                              i == 0 ? picture.height : picture.height / 2};
        }
        return view;
    }
    return {};
}

// Adding 127 rounds to the nearest value: 200 at alpha 128 gives 25727 / 255 = 100. Alpha 255
// changes nothing, and alpha 0 gives black.
void Premultiply(uint8_t* row, int width) {
    for (int x = 0; x < width; ++x, row += 4)
        for (int i = 0; i < 3; ++i) row[i] = static_cast<uint8_t>((row[i] * row[3] + 127) / 255);
}

void ConvertPlanes(const PlanarRows& rows, const ImageView& target) {
    const RowPath path = RowPath::FromPlanes(PixelFamily::Yuv, target.matrix, KindOf(target));
    ForStripes(target.height, [&](int begin, int end) {
        // Taken inside the stripe, because stripes may run at the same time and must not share it.
        uint8_t* scratch = ThreadScratch(rows.ScratchBytes());
        for (int row = begin; row < end; ++row) {
            RowPointers from, to;
            to.planes[0] = target.planes[0].data + target.planes[0].pitch * row;
            if (target.format == eZFCC_v210) {
                rows.ReadRowV210(row, scratch, to.planes[0]);
                continue;
            }
            rows.ReadRow(row, scratch, &from);
            path.Run(from, to, target.width);
        }
    });
}

// A plane for each of R, G and B, in more than 8 bits.
bool HasWideRgbPlanes(const AVFrame& picture) {
    const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(AVPixelFormat(picture.format));
    constexpr uint64_t kKind = AV_PIX_FMT_FLAG_RGB | AV_PIX_FMT_FLAG_PLANAR;
    // The flags must match exactly, which leaves out alpha, big-endian and float formats. Step 2
    // and shift 0 mean that a sample lies in the low bits of a 16-bit word of its own.
    return format && format->flags == kKind && format->comp[0].step == 2 && format->comp[0].shift == 0;
}

// For formats of ten bits.
HRESULT ConvertWideRgb(const AVFrame& picture, const ImageView& target) {
    const AVComponentDescriptor* parts = av_pix_fmt_desc_get(AVPixelFormat(picture.format))->comp;
    constexpr uint32_t kWhite = 4 * 255 << kWordFraction;    // as in 8 bits, and not 1023
    // A factor with 16 fraction bits. With ten bits, 1023 comes out as 1020 << kWordFraction. As
    // long as samples keep to their depth, their product with it is at most kWhite << 16.
    const uint32_t scale = (kWhite << 16) / ((1U << parts[0].depth) - 1);
    const RowPath path = RowPath::FromPlanes(PixelFamily::Rgb, target.matrix, KindOf(target), SampleSize::Word);
    return ForStripes(target.height, [&](int begin, int end) {
        const size_t room = size_t(target.width) + 64;
        auto* words = reinterpret_cast<uint16_t*>(ThreadScratch(3 * room * sizeof(uint16_t)));
        for (int row = begin; row < end; ++row) {
            RowPointers from;
            for (int i = 0; i < 3; ++i) {    // B, G, R
                // libavutil lists the components as R, G, B, wherever their planes are. In its GBR
                // formats these are planes 2, 0 and 1, so i = 0 reads plane 1, the blue one.
                const int plane = parts[2 - i].plane;
                const auto* in =
                    reinterpret_cast<const uint16_t*>(picture.data[plane] + ptrdiff_t{picture.linesize[plane]} * row);
                uint16_t* out = words + i * room;
                for (int x = 0; x < target.width; ++x)
                    out[x] = static_cast<uint16_t>((in[x] * scale + (1 << 15)) >> 16);
                from.planes[i] = reinterpret_cast<uint8_t*>(out);
            }
            path.Run(from, {{target.planes[0].data + target.planes[0].pitch * row}}, target.width);
        }
    });
}

eZFCC NaturalFormat(const AVFrame& picture) {
    // Alpha alone makes a picture RGB here. An opaque one, such as BGR24, counts as YUV, and
    // Convert relies on that for isRgb too.
    return HasAlpha(picture) ? eZFCC_ARGB32 : IsHd(picture.height) ? eZFCC_HDYC : eZFCC_UYVY;
}

}    // namespace

Z_VID_PROPS PictureConverter::Describe(const AVFrame& picture, eZFCC wanted) {
    Z_VID_PROPS format{};
    format.fccType = NaturalFormat(picture);
    // Size chooses between UYVY and HDYC, whichever is wanted: UYVY at 1080 rows gives HDYC. A
    // picture with alpha stays ARGB32 even then.
    const bool isUsual = wanted == eZFCC_Default || wanted == eZFCC_UYVY || wanted == eZFCC_HDYC;
    if (!isUsual && IsSupportedFourCC(wanted) && wanted != eZFCC_RGB8) format.fccType = wanted;
    format.nWidth = picture.width;
    format.nHeight = picture.height;
    if (IsRGBFourCC(format.fccType)) {
        format.nHeight = -picture.height;    // top-down
    } else {
        // Two pixels share their colour, in many files two rows too.
        format.nWidth &= ~1;
        format.nHeight &= ~1;
    }
    return format;
}

HRESULT PictureConverter::Convert(const AVFrame& picture, ImageView target) {
    if (!target) return E_INVALIDARG;
    target.fieldOrder = IsInterlaced(picture) ? 1 : 0;    // how its colours lie, whatever the film around it says
    if (HasTenBits(target.format) && HasWideRgbPlanes(picture)) return ConvertWideRgb(picture, target);
    const bool toRgb = IsRGBFourCC(target.format), isRgb = IsRGBFourCC(NaturalFormat(picture));
    const bool keepsTenBits = HasTenBits(target.format) && !isRgb && HasMoreThanEightBits(picture);
    // ConvertNatural changes the matrix only in UYVY order and v210. So a YUY2 target of
    // kMatrix709 gets a kMatrix601 picture in two steps.
    const bool isNear =
        SameBytes(target.format, eZFCC_UYVY) || (keepsTenBits && !toRgb) || SourceMatrix(picture) == target.matrix;
    // Planar targets take two steps, since ConvertPlanes and ScaleFormat write to planes[0] only.
    if (toRgb == isRgb && (toRgb || isNear) && !IsPlanarFourCC(target.format))
        if (HRESULT hr = ConvertNatural(picture, target); hr != VIDEO_E_NO_CONVERSION) return hr;

    // By way of the usual format. YUV and RGB meet there in the colours of the picture's size.
    HRESULT hr = VIDEO_E_NO_CONVERSION;
    // Where ten bits are to be kept, v210 is tried first and the eight-bit format after it.
    // Otherwise both tries are the same, and the second one only repeats the refusal.
    for (eZFCC way : {keepsTenBits ? eZFCC_v210 : eZFCC_Default, eZFCC_Default}) {
        Z_VID_PROPS usual = Describe(picture, way);
        usual.nRowBytes = GetFourCCRowBytes(usual.fccType, usual.nWidth);
        // The height is negative where the picture has alpha, because RGB is described top-down.
        between_.resize(size_t(usual.nRowBytes) * std::abs(usual.nHeight) + 64);
        ImageView between = MakeImageView(usual, between_.data());
        between.fieldOrder = target.fieldOrder;
        if (hr = ConvertNatural(picture, between); hr == VIDEO_E_NO_CONVERSION) continue;
        return FAILED(hr) ? hr : ConvertImage(between, target);
    }
    return hr;
}

HRESULT PictureConverter::ConvertNatural(const AVFrame& picture, const ImageView& target) {
    const HRESULT hr = ConvertLayout(picture, target);
    const bool isYuv = SameBytes(target.format, eZFCC_UYVY) || target.format == eZFCC_v210;
    if (FAILED(hr) || !isYuv) return hr;
    // ConvertLayout leaves YUV pictures in the matrix of the file. A picture of 1080 rows tagged
    // BT.601 goes from kMatrix601 to kMatrix709 here, in place, if the target has the latter.
    return ChangeImageMatrix(target, SourceMatrix(picture), target.matrix);
}

HRESULT PictureConverter::ConvertLayout(const AVFrame& picture, const ImageView& target) {
    if (ImageView source = ViewOf(picture)) {
        source.fieldOrder = target.fieldOrder;
        // With the picture's real matrix, ConvertImage could change the colours, and
        // ConvertNatural would then change them once more.
        source.matrix = target.matrix;    // the caller's concern
        return ConvertImage(source, target);
    }
    PlanarRows rows;
    if (rows.Open(picture)) {
        ConvertPlanes(rows, target);
        return S_OK;
    }
    return ScaleFormat(picture, target);
}

// Whatever else there is, in stripes of its own.
HRESULT PictureConverter::ScaleFormat(const AVFrame& picture, const ImageView& target) {
    const bool toRgb = IsRGBFourCC(target.format), toYuy2 = target.format == eZFCC_YUY2;
    // v210 is refused too, so a ten-bit picture that gets this far is left to the eight-bit try in
    // Convert.
    if (!toRgb && !toYuy2 && !SameBytes(target.format, eZFCC_UYVY)) return VIDEO_E_NO_CONVERSION;
    if (toRgb && target.format != eZFCC_ARGB32 && target.format != eZFCC_RGB32) return VIDEO_E_NO_CONVERSION;
    const AVPixFmtDescriptor* from = av_pix_fmt_desc_get(AVPixelFormat(picture.format));
    const int stripes = (target.height + kRowsAtOnce - 1) / kRowsAtOnce;
    // Matrix and range are set only when a scaler is made, so a change of tags alone must discard
    // the old ones too.
    const bool isSame = scaledFormat_ == picture.format && scaledWidth_ == target.width &&
                        scaledRows_ == target.height && scaledTo_ == target.format &&
                        scaledRange_ == picture.color_range && scaledMatrix_ == picture.colorspace;
    if (!isSame) {
        scalers_.clear();
        scalers_.resize(stripes);
        scaledFormat_ = picture.format;
        scaledWidth_ = target.width;
        scaledRows_ = target.height;
        scaledTo_ = target.format;
        scaledRange_ = picture.color_range;
        scaledMatrix_ = picture.colorspace;
    }
    const AVPixelFormat to = toRgb ? AV_PIX_FMT_BGRA : toYuy2 ? AV_PIX_FMT_YUYV422 : AV_PIX_FMT_UYVY422;
    const int* matrix = ScalerCoefficients(SourceMatrix(picture));
    return ParallelFor(stripes, [&](int part) {
        const int begin = part * kRowsAtOnce, count = std::min(kRowsAtOnce, target.height - begin);
        // A part touches only its own element, and the vector has its size before the parts start,
        // so no lock is needed.
        ScalerPtr& scaler = scalers_[part];
        if (!scaler) {
            // Both sides have the target's size: an odd last column or row of the picture is cut
            // off, not squeezed in.
            scaler.reset(sws_getContext(target.width, count, AVPixelFormat(picture.format), target.width, count, to,
                                        SWS_BILINEAR | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT, nullptr, nullptr,
                                        nullptr));
            if (!scaler) return VIDEO_E_NO_CONVERSION;
            // The same matrix on both sides keeps YUV as it is for ConvertNatural to change. RGB
            // comes out in full range, YUV in video range; brightness, contrast and saturation are
            // neutral.
            sws_setColorspaceDetails(scaler.get(), matrix, IsFullRange(picture), matrix, toRgb, 0, 1 << 16, 1 << 16);
        }
        const uint8_t* source[4] = {};
        for (int i = 0; i < 4 && picture.data[i]; ++i) {
            const bool isPalette = i == 1 && (from->flags & AV_PIX_FMT_FLAG_PAL);
            const bool isChroma = (i == 1 || i == 2) && !(from->flags & AV_PIX_FMT_FLAG_RGB);
            // A palette belongs to the whole picture. In 4:2:0 a stripe from row 64 begins at
            // chroma row 32, while alpha and RGB planes have all rows. A stripe must begin on a
            // whole chroma row, so kRowsAtOnce has to be a multiple of the vertical subsampling.
            const int row = isPalette ? 0 : isChroma ? begin >> from->log2_chroma_h : begin;
            source[i] = picture.data[i] + ptrdiff_t{picture.linesize[i]} * row;
        }
        uint8_t* output[4] = {target.planes[0].data + target.planes[0].pitch * begin};
        const int pitch[4] = {static_cast<int>(target.planes[0].pitch)};
        // To its scaler a stripe is a whole picture, so it starts at row 0 and the pointers carry
        // the offset.
        if (sws_scale(scaler.get(), source, picture.linesize, 0, count, output, pitch) <= 0)
            return VIDEO_E_NO_CONVERSION;
        // libswscale doesn't multiply colours by alpha. Without alpha in the picture it writes
        // 255, and the step would change nothing.
        if (target.format == eZFCC_ARGB32 && HasAlpha(picture))
            for (int row = 0; row < count; ++row) Premultiply(output[0] + ptrdiff_t{pitch[0]} * row, target.width);
        return S_OK;
    });
}

}    // namespace nolvaret
