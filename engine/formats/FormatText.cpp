/*
 * Builds one-line texts from video, audio, stream and frame records, appending one field after
 * another to a string. VideoFormatText works on a normalized copy and can name the format, while
 * VideoPropsText prints the fields as they stand. Numbers become names through small tables or
 * switches with an entry for unknown values, so odd input still gives a text. The functions share
 * no state and leave the records they read unchanged.
 */
#include "formats/FormatText.h"

#include <nolvaret/Text.h>

#include <charconv>
#include <cstdio>
#include <cstdlib>
#include <iterator>

#include "formats/AudioProps.h"
#include "formats/FormatCompare.h"
#include "formats/VideoFormats.h"
#include "foundation/PixelFormatText.h"
#include "foundation/RefTime.h"
#include "foundation/Timecode.h"

namespace nolvaret {
namespace {

// Indexed by the number in eInterlace, so the order must follow that enum; "ER" has to stay last
// because NameOf uses it for unknown values.
constexpr std::string_view kInterlaceLetters[] = {"A", "iT", "iB", "p", "INV", "OF", "ER"};
constexpr std::string_view kScaleType[] = {"", "I", "L", "C", "N"};

// The last name also stands for all values beyond it.
template <size_t N>
std::string_view NameOf(const std::string_view (&names)[N], int32_t value) {
    // Going through unsigned turns a negative value into a huge index: -1 becomes 4294967295 and
    // ends at the last name, like any number that is too large.
    size_t index = static_cast<uint32_t>(value);
    return names[index < N ? index : N - 1];
}

// printf would write the process's decimal sign.
std::string Fixed(double value, int decimals) {
    // A double can have 309 digits before the point, which fit here with sign and decimals.
    // to_chars writes no terminator, so the string is built from the start and the returned end.
    char text[400];
    return std::string(text, std::to_chars(text, std::end(text), value, std::chars_format::fixed, decimals).ptr);
}

std::string Ratio(int32_t x, int32_t y) { return std::to_string(x) + ":" + std::to_string(y); }

// Never between the bytes of a character.
std::string Cut(std::string text, size_t length) {
    // Returning here also keeps text[length] inside the string. The loop then steps back over
    // UTF-8 continuation bytes: cutting "aé" (61 C3 A9) to 2 meets A9, goes back to 1 and leaves
    // "a".
    if (text.size() <= length) return text;
    while (length > 0 && (text[length] & 0xC0) == 0x80) --length;
    text.resize(length);
    return text;
}

std::string_view MediaTypeName(eZFMediaType type) {
    switch (type) {
        case eZFMT_Empty:
            return "Empty";
        case eZFMT_Video:
            return "Video";
        case eZFMT_Audio:
            return "Audio";
        case eZFMT_Subtitles:
            return "Subtitles";
        case eZFMT_Data:
            return "Data";
        default:
            return "###Err###(eZFMediaType)";
    }
}

// "UYVY 720(1440)x576@25.000iT 4:3"
std::string VerboseText(const Z_VID_PROPS& props, std::string_view interlace, const std::string& aspect) {
    std::string text = props.fccType != eZFCC_Default ? FormatPixelFormatCode(props.fccType) : "DEF";
    text += " " + std::to_string(props.nWidth) + "(" + std::to_string(props.nRowBytes) + ")x" +
            std::to_string(props.nHeight) + "@" + Fixed(props.dblRate, 3);
    return text.append(interlace) + aspect;
}

}    // namespace

// Bits outside the mask don't matter. The full-size layouts are cases of their own, and a
// combination that matches none of the four gives an empty text.
std::string_view Get3DFormatName(eZ3DFormat format) {
    switch (format & (eZ3D_FullFlag | eZ3D_SideBySide | eZ3D_TopAndBottom)) {
        case eZ3D_SideBySide:
            return "3D-HSbS";
        case eZ3D_TopAndBottom:
            return "3D-HTnB";
        case eZ3D_FullSideBySide:
            return "3D-SbS";
        case eZ3D_FullTopAndBottom:
            return "3D-TnB";
        default:
            return "";
    }
}

std::string VideoFormatText(const Z_VID_PROPS* given, bool verbose) {
    if (!given) return "";
    // Normalizing changes the record, so it gets a copy; the given one is still needed for the
    // interlace letter.
    Z_VID_PROPS props = *given;
    NormalizeVideoProps(&props);
    // Asked before the test for a defined format, so that a disabled video reads "<None>" and not
    // like one that was never set. The verbose form shows "-" for both.
    if (props.eVideoFormat == eZVF_Disabled) return verbose ? "-" : "<None>";
    if (!IsVideoPropsDefined(&props)) return verbose ? "-" : "<Auto/Not Specified>";

    std::string aspect = HasAspect(props) ? " " + Ratio(props.nAspectX, props.nAspectY) : "";
    std::string_view interlace =
        NameOf(kInterlaceLetters, given->eInterlace);    // as given: "A" when the format decides
    if (verbose) return VerboseText(props, interlace, aspect);

    std::string text;
    if (props.e3DFormat & (eZ3D_SideBySide | eZ3D_TopAndBottom)) text.append(Get3DFormatName(props.e3DFormat)) += " ";
    if (props.eVideoFormat != eZVF_Custom) {
        if (const VideoFormatEntry* row = GetVideoFormatEntry(props.eVideoFormat)) text += row->name;
        text += " ";
    }
    if (props.fccType != eZFCC_Default) text += FormatPixelFormatCode(props.fccType) + " ";
    text += std::to_string(props.nWidth) + "x" + std::to_string(props.nHeight) + "@" + Fixed(props.dblRate, 2);
    // The normalized value decides whether a letter appears, the given value decides which one.
    if (props.eInterlace != eZI_Default) text += interlace;
    return text + aspect;
}

std::string VideoPropsText(const Z_VID_PROPS* props) {
    // The undefined branch can be reached with null, hence the pointer test before eVideoFormat is
    // read.
    if (!IsVideoPropsDefined(props)) return props && props->eVideoFormat == eZVF_Disabled ? "disabled" : "";
    std::string text = std::to_string(props->nWidth) + "(" + std::to_string(props->nRowBytes) + ")x" +
                       std::to_string(props->nHeight) + "(" + FormatPixelFormatCode(props->fccType) + ")@" +
                       Fixed(props->dblRate, 3);
    text += NameOf(kInterlaceLetters, props->eInterlace);
    if (!HasAspect(*props)) return text;
    // The scale letter follows the aspect within the same brackets: 4:3 with scale type 1 gives "
    // (4:3I)", with type 0 just " (4:3)".
    text += " (" + Ratio(props->nAspectX, props->nAspectY);
    return text.append(NameOf(kScaleType, props->eScaleType)) + ")";
}

std::string AudioPropsText(const Z_AUD_PROPS* props) {
    // A negative channel count means that sound is switched off. It must be caught before the
    // validity test, which would report it as not specified.
    if (props && props->nChannels < 0) return "<None>";
    if (!AudioPropsIsValid(props)) return "<Auto/Not Specified>";
    // The sign of nBitsPerSample carries the sample type: -32 reads "32-bit (float)", 16 reads
    // "16-bit".
    return std::to_string(props->nSamplesPerSec) + " Hz, " + std::to_string(props->nChannels) + " Ch, " +
           std::to_string(std::abs(props->nBitsPerSample)) + (props->nBitsPerSample < 0 ? "-bit (float)" : "-bit");
}

std::string StreamInfoText(const Z_STREAM_INFO* info) {
    if (!info) return "Z_STREAM_INFO(NULL)";
    std::string text(MediaTypeName(info->eMediaType));
    text += " tag:" + ToUtf8(info->bsCodecNameOrTag) + " cbExt:" + std::to_string(info->cbCodecData) +
            " time_base:" + std::to_string(info->raTimeBase.nNum) + "/" + std::to_string(info->raTimeBase.nDen) +
            " bits:" + std::to_string(info->nBitsPerCodedSample) + " bitrate:" + std::to_string(info->nBitrate);
    // The codec name can have any length. Cutting the common part at 128 bytes leaves room for the
    // size or sound details, which are added afterwards.
    text = Cut(std::move(text), 128);
    if (info->eMediaType == eZFMT_Video)
        text += " " + std::to_string(info->nWidth) + "x" + std::to_string(info->nHeight) + "@" +
                Fixed(info->dblRate, 3) + " (" + Ratio(info->nAspectX, info->nAspectY) + ")";
    else if (info->eMediaType == eZFMT_Audio)
        text += " " + std::to_string(info->nChannels) + "ch " + std::to_string(info->nSampleRate) +
                "Hz block:" + std::to_string(info->nBlockAlign);
    return Cut(std::move(text), 512);
}

std::string FormatFrameLabel(const Z_TIME& time) {
    char flags[16];
    // Starts with the bracket that closes the timecode. The flags get at least five hex digits, so
    // 0x12 gives ")F00012"; eight digits still fit the buffer.
    std::snprintf(flags, sizeof flags, ")F%05X", time.eFFlags);
    return FormatRefTime(time.rtStartTime) + ".." + FormatRefTime(time.rtEndTime) + "(" + FormatTimecode(time.tcFrame) +
           flags;
}

}    // namespace nolvaret
