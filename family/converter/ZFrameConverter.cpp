/*
 * Brings the picture of one frame into the format a target asks for and hands the result back in
 * the same call. Convert checks its arguments and passes on to FitFrame, which lets FormatFor
 * merge source and target, draws into a new picture frame and joins that to the source through
 * ReplacePicture. The scaling quality is read from the settings when a picture really has to be
 * drawn.
 */
#include "family/converter/ZFrameConverter.h"

#include <nolvaret/Text.h>

#include <cstdlib>

#include "formats/FormatCompare.h"
#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"
#include "proptree/XmlReader.h"
#include "video/FrameContent.h"
#include "video/PictureOptions.h"
#include "video/ReplacePicture.h"

namespace nolvaret {
namespace {

// The source's format, with the size, aspect and pixel format that the target asks for.
Z_VID_PROPS FormatFor(const Z_VID_PROPS& source, Z_VID_PROPS target) {
    if (IsVideoPropsDefined(&target)) NormalizeVideoProps(&target);
    Z_VID_PROPS format = source;
    if (target.fccType != eZFCC_Default) format.fccType = target.fccType;
    // Width and height count together: 1280 x 0 leaves the source's size. A negative height
    // passes, since RGB pictures may be stored bottom up.
    if (target.nWidth > 0 && target.nHeight != 0) {
        format.nWidth = target.nWidth;
        format.nHeight = target.nHeight;
    }
    if (target.nAspectX > 0 && target.nAspectY > 0) {
        format.nAspectX = target.nAspectX;
        format.nAspectY = target.nAspectY;
    }
    // Other formats have no such order of rows, so for them 1280 x -720 becomes 1280 x 720.
    if (!IsRGBFourCC(format.fccType)) format.nHeight = std::abs(format.nHeight);
    // Here the source goes first, unlike above: the target's scale type just fills a gap.
    if (format.eScaleType == eZST_Default) format.eScaleType = target.eScaleType;
    // Needs the final pixel format and width, so it comes after both are settled.
    format.nRowBytes = GetFourCCRowBytes(format.fccType, format.nWidth);
    // DetectVideoFormat gets this same struct, which still names the source's format. Custom
    // replaces that name before it looks.
    format.eVideoFormat = eZVF_Custom;
    format.eVideoFormat = DetectVideoFormat(&format, true);
    return format;
}

int QualityOf(const char16_t* settings) {
    const XMLParse::XMLNodePtr options = XMLParse::CreateNode("settings");
    ParseAttributes(options, ToUtf8(settings));
    return ReadPictureOptions(options).scalingQuality;
}

HRESULT FitFrame(IZFFrame_I* source, const Z_VID_PROPS& target, const char16_t* settings, ComPtr<IZFFrame_I>* result) {
    FrameContent content;
    if (HRESULT hr = content.Read(source); FAILED(hr)) return hr;
    Z_AV_PROPS props{};
    props.vidProps = FormatFor(content.props.vidProps, target);
    // Without a picture, or when the merged format equals the source's, the result is the source
    // frame itself and not a copy.
    if (!content.video || VideoPropsEqual(&props.vidProps, &content.props.vidProps)) {
        *result = source;
        return S_OK;
    }
    ComPtr<IZFFrame_I> picture;
    uint8_t* pixels = nullptr;
    if (HRESULT hr = MakePictureFrame(content.time, props, &picture, &pixels); FAILED(hr)) return hr;
    const HRESULT hr =
        FitPicture(content.props.vidProps, content.video, props.vidProps, pixels, {.quality = QualityOf(settings)});
    return FAILED(hr) ? hr : ReplacePicture(source, picture.Get(), result);
}

}    // namespace

HRESULT ZFrameConverter::Convert(int32_t, IZFFrame* source, const Z_AV_PROPS* target, IZFFrame** result,
                                 int32_t* stillToCome, const char16_t* settings) {
    // Checked ahead of the source, so a missing target is an error even when there is no frame.
    // Behind this check, failures leave the caller a null result.
    if (!target || !result) return E_POINTER;
    *result = nullptr;
    if (stillToCome) *stillToCome = 0;
    if (!source) return S_FALSE;
    return ComCall([&] {
        const ComPtr<IZFFrame_I> frame = QueryFor<IZFFrame_I>(source);
        if (!frame) return E_NOINTERFACE;
        ComPtr<IZFFrame_I> fitted;
        if (HRESULT hr = FitFrame(frame.Get(), target->vidProps, settings, &fitted); FAILED(hr)) return hr;
        *result = fitted.As<IZFFrame>().Detach();
        return S_OK;
    });
}

}    // namespace nolvaret
