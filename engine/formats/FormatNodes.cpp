/*
 * Reads and writes audio and video formats as node attributes. Reading starts from the values that
 * the record already holds, so attributes that are absent or not understood mostly leave them
 * alone. For video the order counts: a named format fills the record first, single attributes then
 * change it, and normalising comes last. Names of interlace modes and scale types are found by
 * their position in a table, which must therefore match the enum values. Writing leaves out fields
 * at their default, so that reading them back doesn't override anything.
 */
#include "formats/FormatNodes.h"

#include <algorithm>
#include <iterator>

#include "formats/VideoFormats.h"
#include "foundation/PixelFormatText.h"
#include "foundation/TextLists.h"
#include "foundation/TextTools.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

// At the places of their values. "none" is an old name.
constexpr std::string_view kInterlace[] = {"auto", "top", "bottom", "progressive", "inverse", "field"};
// The last name lies beyond the enum's values. ReadScaleType turns it into a valid one.
constexpr std::string_view kScaleTypes[] = {"default", "ignore-ar", "letter-box", "crop", "no-scale", "none"};

struct Format3DName {
    std::string_view name;
    eZ3DFormat format;
};
// Searched from the top in both directions: eZ3D_None is written as the empty name, and "none" is
// only understood when reading.
constexpr Format3DName k3DFormats[] = {
    {"", eZ3D_None},
    {"3D-HSbS", eZ3D_SideBySide},
    {"3D-HTnB", eZ3D_TopAndBottom},
    {"3D-SbS", eZ3D_FullSideBySide},
    {"3D-TnB", eZ3D_FullTopAndBottom},
    {"3D-Auto", eZ3D_Auto},
    {"3D-Tile", eZ3D_Tile},
    {"none", eZ3D_None},
};

std::string_view NameOf3D(eZ3DFormat format) {
    constexpr int32_t kPacking = eZ3D_FullFlag | eZ3D_SideBySide | eZ3D_TopAndBottom;
    // The exact value is tried first, then its packing bits alone, so a format with further flags
    // still finds the name of its packing.
    for (int32_t wanted : {int32_t{format}, format & kPacking})
        for (const Format3DName& row : k3DFormats)
            if (row.format == wanted) return row.name;
    return "";
}

bool ReadText(const XMLNodePtr& node, std::string_view name, std::string* text) {
    // The flag tells an attribute with empty text from one that isn't there.
    bool found = false;
    *text = GetNodeAttribute(node, name, std::string_view(), &found);
    return found;
}

// The place of the attribute's text among the names.
template <class Enum>
bool ReadName(const XMLNodePtr& node, std::string_view attribute, Names names, Enum* value) {
    std::string text;
    if (!ReadText(node, attribute, &text)) return false;
    int place = names.Find(text);
    // An unknown name leaves the value untouched and counts as not found, so a caller can try
    // another attribute.
    if (place >= 0) *value = static_cast<Enum>(place);
    return place >= 0;
}

template <class Number>
void ReadNumber(const XMLNodePtr& node, std::string_view attribute, Number* value) {
    *value = GetNodeAttribute(node, attribute, *value);
}

void Read3DFormat(const XMLNodePtr& node, Z_VID_PROPS* props) {
    std::string text;
    if (!ReadText(node, "format_3d", &text)) return;
    // An unknown name changes nothing, while an empty one matches the first row and so resets the
    // format to eZ3D_None.
    for (const Format3DName& row : k3DFormats)
        if (EqualNoCase(row.name, text)) {
            props->e3DFormat = row.format;
            return;
        }
}

}    // namespace

HRESULT AudioPropsFromNode(const XMLNodePtr& node, Z_AUD_PROPS* props) {
    if (!node || !props) return E_POINTER;
    ReadNumber(node, "channels", &props->nChannels);
    ReadNumber(node, "rate", &props->nSamplesPerSec);
    ReadNumber(node, "bits", &props->nBitsPerSample);
    return S_OK;
}

HRESULT AudioPropsToNode(const XMLNodePtr& node, const Z_AUD_PROPS* props) {
    if (!node || !props) return E_POINTER;
    // "No sound" has negative channels and is stored too, as only 0 means that nothing was said.
    if (props->nChannels != 0) SetNodeAttribute(node, "channels", props->nChannels);
    if (props->nSamplesPerSec != 0) SetNodeAttribute(node, "rate", props->nSamplesPerSec);
    if (props->nBitsPerSample > 0) SetNodeAttribute(node, "bits", props->nBitsPerSample);
    return S_OK;
}

HRESULT VideoPropsFromNode(const XMLNodePtr& node, Z_VID_PROPS* props, bool skipFormat) {
    if (!node || !props) return E_POINTER;
    std::string text;
    if (!skipFormat && ReadText(node, "video_format", &text)) {
        // A name that isn't known makes the format custom, and the remaining attributes then have
        // to describe it.
        props->eVideoFormat = ParseVideoFormatName(text, eZVF_Custom);
        NormalizeVideoProps(props, true);
    }
    ReadNumber(node, "width", &props->nWidth);
    ReadNumber(node, "height", &props->nHeight);
    const double rate = GetNodeAttribute(node, "rate", props->dblRate);
    // A rate that can't be one is dropped and the earlier one stays. 0 is accepted, as it leaves
    // the rate open.
    if (rate == 0 || IsFrameRate(rate)) props->dblRate = rate;
    // "colorspace" is read only if there is no "pixel_format".
    if (ReadText(node, "pixel_format", &text) || ReadText(node, "colorspace", &text))
        props->fccType = static_cast<eZFCC>(ParsePixelFormatName(text));
    VideoPropsFromNodeFull(node, props);
    Read3DFormat(node, props);
    // Row bytes from before may belong to another width or pixel format, so they are cleared
    // before normalising.
    props->nRowBytes = 0;
    NormalizeVideoProps(props);
    return S_OK;
}

std::optional<eZScaleType> ReadScaleType(const XMLNodePtr& node, std::string_view attribute) {
    eZScaleType type{};
    if (!ReadName(node, attribute, kScaleTypes, &type)) return std::nullopt;
    // "none" has place 5, after "no-scale", and is taken as "ignore-ar".
    return type > eZST_NoScale ? eZST_IgnoreAR : type;
}

HRESULT VideoPropsFromNodeFull(const XMLNodePtr& node, Z_VID_PROPS* props) {
    if (!node || !props) return E_POINTER;
    std::optional<eZScaleType> scaleType = ReadScaleType(node, "scale_type");
    // The second attribute counts only if the first is absent or has an unknown name.
    if (!scaleType) scaleType = ReadScaleType(node, "keep-aspect");
    if (scaleType) props->eScaleType = *scaleType;
    bool found = scaleType.has_value();
    std::string aspect;
    // An empty text leaves the ratio as it is. Any other sets both halves, so "16:9" gives 16 and
    // 9, and counts as found.
    if (ReadText(node, "aspect_ratio", &aspect) && !aspect.empty()) {
        NumberPair pair = ParseNumberPair(aspect);
        props->nAspectX = static_cast<int16_t>(pair.first);
        props->nAspectY = static_cast<int16_t>(pair.second);
        found = true;
    }
    // |= evaluates its right side in any case, so the interlace mode is read even when something
    // was found before.
    found |= ReadName(node, "interlace", kInterlace, &props->eInterlace);
    return found ? S_OK : S_FALSE;
}

HRESULT VideoPropsToNode(const XMLNodePtr& node, const Z_VID_PROPS* props, bool skipFormat) {
    if (!node || !props) return E_POINTER;
    if (!skipFormat && props->eVideoFormat != eZVF_Custom) {
        const VideoFormatEntry* row = GetVideoFormatEntry(props->eVideoFormat);
        // A format without a table row is written as an empty name.
        SetNodeAttribute(node, "video_format", row ? row->name : "");
    }
    if (props->nWidth != 0) SetNodeAttribute(node, "width", props->nWidth);
    if (props->nHeight != 0) SetNodeAttribute(node, "height", props->nHeight);
    if (props->dblRate > 0) SetNodeAttribute(node, "rate", props->dblRate);
    if (props->fccType != eZFCC_Default) SetNodeAttribute(node, "pixel_format", FormatPixelFormatCode(props->fccType));
    // Half a ratio says nothing, so both parts must be set.
    if (props->nAspectX > 0 && props->nAspectY > 0)
        SetNodeAttribute(node, "aspect_ratio", std::to_string(props->nAspectX) + ":" + std::to_string(props->nAspectY));
    if (props->eInterlace != eZI_Default) SetNodeAttributeFromList(node, "interlace", kInterlace, props->eInterlace);
    if (props->eScaleType != eZST_Default) SetNodeAttributeFromList(node, "scale_type", kScaleTypes, props->eScaleType);
    if (props->e3DFormat != eZ3D_None) SetNodeAttribute(node, "format_3d", NameOf3D(props->e3DFormat));
    return S_OK;
}

}    // namespace nolvaret
