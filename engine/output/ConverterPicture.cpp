/*
 * Turns one or two input frames into the picture of an output frame, together with the format to
 * declare for it. MakeOutputPicture first settles the colours, then weaves two interlaced frames
 * of equal format into one. After that it takes the cheapest way that fits: the frame itself, a
 * cut field, or a full conversion. The declared format is read back from the result, since a crop
 * or a cut may have left another size than was asked for. MakeStill works apart from this and
 * keeps no state either.
 */
#include "output/ConverterPicture.h"

#include <cstdlib>

#include "formats/FormatCompare.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameRuntime.h"
#include "video/Convert.h"
#include "video/FlipConvert.h"
#include "video/FrameContent.h"

namespace nolvaret {
namespace {

using Picture = FramePlanner::Picture;

constexpr int kFieldsAsTheyAre = -1;    // "scaling_quality": fields go out with half the rows

// UYVY and HDYC differ in name only, so no pixel has to move between them. Which colours the
// samples stand for is left to MatchColours.
bool HaveSameBytes(eZFCC a, eZFCC b) {
    const auto isUyvy = [](eZFCC format) { return format == eZFCC_UYVY || format == eZFCC_HDYC; };
    return a == b || (isUyvy(a) && isUyvy(b));
}

bool HasGeometry(const PictureOptions& options) { return !options.crop.empty() || options.mirror || options.rotate; }

// Whether the pixels can stay. Rate and names don't matter for that, and a progressive picture suits fields as well.
bool HasOutputPixels(const Z_VID_PROPS& source, Z_VID_PROPS output) {
    if (source.eInterlace == eZI_Progressive) {
        output.eInterlace = eZI_Progressive;
        output.eVideoFormat = eZVF_Custom;
    }
    // Safe to level out here because MakeOutputPicture has run MatchColours before. So a UYVY
    // source at 25 fps fits an HDYC output at 50 if they differ in nothing else.
    if (HaveSameBytes(source.fccType, output.fccType)) output.fccType = source.fccType;
    output.dblRate = source.dblRate;
    output.eScaleType = source.eScaleType;
    return VideoPropsEqual(&source, &output);
}

// Where only the name of the pixel format would change, that may stand for other colours, as "HDYC" does at SD size.
// The list's output has one meaning: then the frame is replaced by one with the right samples.
HRESULT MatchColours(const Z_VID_PROPS& output, ComPtr<IZFFrame_I>* frame) {
    FrameContent content;
    // A job without a second frame comes here with an empty pointer, which is no error.
    if (!*frame || FAILED(content.Read(frame->Get()))) return S_OK;
    const Z_VID_PROPS& source = content.props.vidProps;
    if (source.fccType == output.fccType || !HaveSameBytes(source.fccType, output.fccType)) return S_OK;
    // A picture of another size gets converted anyway. Heights are compared without their sign,
    // which only tells the order of the rows.
    if (source.nWidth != output.nWidth || std::abs(source.nHeight) != std::abs(output.nHeight)) return S_OK;
    Z_VID_PROPS named = source;
    named.fccType = output.fccType;
    const YuvMatrix from = MakeImageView(source, content.video).matrix, to = MakeImageView(named, content.video).matrix;
    if (from == to) return S_OK;
    ComPtr<IZFFrame_I> own;
    // The samples are changed in place below, so this must be a full copy: the source frame may be
    // in use elsewhere.
    if (HRESULT hr = CloneFrame(frame->Get(), own.Put(), eZFC_Full, output.fccType); FAILED(hr)) return hr;
    // Read again, so that the view made below points to the copy's samples and not to the
    // source's.
    if (HRESULT hr = content.Read(own.Get()); FAILED(hr)) return hr;
    *frame = own;
    return ChangeImageMatrix(MakeImageView(content.props.vidProps, content.video), from, to);
}

// The output format, with the size and row layout that the picture really has.
Z_VID_PROPS DescribeAs(const Z_VID_PROPS& output, const Z_VID_PROPS& picture) {
    Z_VID_PROPS format = output;
    // For example, a field cut from a 1080-row picture has 540 rows: it is declared with its own
    // size as a custom format, but with the output's pixel format, rate and scale type.
    if (picture.nWidth != output.nWidth || std::abs(picture.nHeight) != std::abs(output.nHeight)) {
        format = picture;
        format.eVideoFormat = eZVF_Custom;
        format.fccType = output.fccType;
        format.dblRate = output.dblRate;
        format.eScaleType = output.eScaleType;
    }
    format.nHeight = picture.nHeight;
    format.nRowBytes = picture.nRowBytes;
    return format;
}

HRESULT CutField(const PictureJob& job, const Z_VID_PROPS* target, eZFCC pixelFormat, const PictureOptions& options,
                 ComPtr<IZFFrame_I>* field) {
    ComPtr<IZFFrame_I> whole;
    // Crop, mirror and rotation work on the whole picture, so they come before the cut. A null
    // target keeps the format.
    if (HRESULT hr = TransformFrameGeometry(job.frame.Get(), target, options, whole.Put()); FAILED(hr)) return hr;
    ComPtr<IZFrame> cut;
    if (HRESULT hr = whole->FrameCut(cut.Put(), job.kind == Picture::FirstField ? 1 : 2, nullptr); FAILED(hr))
        return hr;
    *field = cut.As<IZFFrame_I>();
    Z_AV_PROPS props{};
    (*field)->FrameAVPropsGet(&props);
    if (HaveSameBytes(props.vidProps.fccType, pixelFormat)) return S_OK;
    ComPtr<IZFFrame_I> converted;
    HRESULT hr = CloneFrame(field->Get(), converted.Put(), eZFC_VideoRef, pixelFormat);
    *field = converted;
    return hr;
}

}    // namespace

HRESULT MakeOutputPicture(const PictureJob& wanted, const Z_VID_PROPS& output, bool scale,
                          const PictureOptions& options, OutputPicture* picture) {
    PictureJob job = wanted;
    for (ComPtr<IZFFrame_I>* frame : {&job.frame, &job.second})
        if (HRESULT hr = MatchColours(output, frame); FAILED(hr)) return hr;
    Z_AV_PROPS source{};
    if (HRESULT hr = job.frame->FrameAVPropsGet(&source); FAILED(hr)) return hr;
    // Progressive pairs, and interlaced ones whose formats differ, keep their second frame and are
    // joined by FlipConvert.
    if (job.second && GetFieldOrder(&source.vidProps) != 0) {
        Z_AV_PROPS second{};
        job.second->FrameAVPropsGet(&second);
        ComPtr<IZFFrame_I> woven;
        if (VideoPropsEqual(&source.vidProps, &second.vidProps)) {
            if (HRESULT hr =
                    WeaveFrames(job.frame.Get(), job.second.Get(), nullptr, woven.Put(), job.ofFirst, job.ofSecond);
                FAILED(hr))
                return hr;
            // From here on the woven frame counts as a single source, so it can go out unconverted
            // if it fits.
            job = {Picture::Whole, woven, {}};
        }
    }
    const bool fits = HasOutputPixels(source.vidProps, output);
    const bool isField = job.kind == Picture::FirstField || job.kind == Picture::SecondField;

    ComPtr<IZFFrame_I> made;
    HRESULT hr = S_OK;
    if (isField && options.scalingQuality == kFieldsAsTheyAre) {
        hr = CutField(job, fits ? nullptr : &output, output.fccType, options, &made);
    } else if (fits && !isField && !job.second && !HasGeometry(options)) {
        made = job.frame;
    } else {
        // Without a target, FlipConvert leaves a cropped picture at its new size. A field or a
        // joined pair needs the target even where the format fits.
        const bool keepsSize = fits && !isField && !job.second && !scale;
        const int field = isField ? static_cast<int>(job.kind) : -1;
        hr = FlipConvert(job.frame.Get(), job.second.Get(), keepsSize ? nullptr : &output, field, options, made.Put());
    }
    if (FAILED(hr)) return hr;
    if (!made) return E_UNEXPECTED;
    if (made != job.frame) made->FrameDataTake_I(job.frame.Get());    // a scaled picture has lost the ancillary data

    Z_AV_PROPS result{};
    if (hr = made->FrameAVPropsGet(&result); FAILED(hr)) return hr;
    *picture = {made, DescribeAs(output, result.vidProps)};
    return S_OK;
}

ComPtr<IZFFrame_I> MakeStill(const ComPtr<IZFFrame_I>& frame, const Z_VID_PROPS& format, eZInterlace field) {
    ComPtr<IZFFrame_I> still;
    Z_AV_PROPS props{};
    // Works on a copy, as the new interlace mode must not show in the caller's frame. If the copy
    // can't be made, the frame itself is returned, with both fields.
    if (GetFieldOrder(&format) == 0 || FAILED(CloneFrame(frame.Get(), still.Put(), eZFC_Full)) ||
        FAILED(still->FrameAVPropsGet(&props)))
        return frame;
    props.vidProps.eInterlace = field;    // makes the frame one picture of that field
    still->FrameAVPropsSet(&props);
    return still;
}

}    // namespace nolvaret
