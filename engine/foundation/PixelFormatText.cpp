/*
 * Translates between pixel format codes and their names. Parsing tries the named codes, the known
 * four-character codes, hexadecimal and last any four characters; formatting tries readable
 * characters first, then the table, then hexadecimal.
 */
#include "foundation/PixelFormatText.h"

#include "foundation/TextTools.h"
#include "foundation/ValueText.h"

namespace nolvaret {
namespace {

// The first character ends up in the lowest byte: "YUY2" becomes 0x32595559. The text must have at
// least four characters.
constexpr uint32_t MakeFourCC(std::string_view text) {
    uint32_t code = 0;
    for (int i = 3; i >= 0; --i) code = code << 8 | static_cast<unsigned char>(text[i]);
    return code;
}

struct PixelFormatName {
    std::string_view name;
    uint32_t code;
};

// Codes that are no four characters.
constexpr PixelFormatName kNames[] = {
    {"BI_RGB", 0},
    {"BI_RLE8", 1},
    {"BI_RLE4", 2},
    {"BI_BITFIELDS", 3},
    {"RGB1", 0xE436EB78},
    {"RGB4", 0xE436EB79},
    {"RGB8", 0xE436EB7A},
    {"RGB565", 0xE436EB7B},
    {"RGB555", 0xE436EB7C},
    {"RGB24", 0xE436EB7D},
    {"RGB32", 0xE436EB7E},
    {"ARGB1555", 0x297C55AF},
    {"ARGB4444", 0x6E6415E6},
    {"ARGB32", 0x773C9AC0},
};

// These are found in any case; other four characters are taken as they stand.
constexpr std::string_view kFourCCs[] = {"YUY2", "YVYU", "UYVY", "YV12", "HDYC", "I420",
                                         "Y422", "NV12", "Y444", "v210", "r210", "MJPG"};

}    // namespace

uint32_t ParsePixelFormatName(std::string_view name) {
    // Goes first because "RGB1", "RGB4" and "RGB8" have four characters as well and would
    // otherwise become codes made of their letters.
    for (const PixelFormatName& format : kNames)
        if (EqualNoCase(format.name, name)) return format.code;
    for (std::string_view fourCC : kFourCCs)
        if (EqualNoCase(fourCC, name)) return MakeFourCC(fourCC);
    std::string_view rest = name;
    // Ten characters are "0x" and eight digits, as much as 32 bits hold. If anything is left
    // unread, the text may still pass as four characters below.
    if (StartsWithNoCase(name, "0x") && name.size() <= 10) {
        auto code = static_cast<uint32_t>(ReadInteger(rest));
        if (rest.empty()) return code;
    }
    // 0 is also the code of "BI_RGB", so the result alone doesn't tell that name from an unknown
    // one.
    return name.size() == 4 ? MakeFourCC(name) : 0;
}

std::string FourCCToText(uint32_t code) {
    std::string text;
    // Lowest byte first, the reverse of MakeFourCC. One unprintable byte makes the whole result
    // empty.
    for (int i = 0; i < 4; ++i, code >>= 8) {
        if ((code & 0xFF) < 0x20 || (code & 0xFF) > 0x7E) return {};
        text += static_cast<char>(code);
    }
    return text;
}

std::string FormatPixelFormatCode(uint32_t code) {
    // No code in kNames consists of four printable characters, so this order hides none of the
    // names.
    if (std::string text = FourCCToText(code); !text.empty()) return text;
    for (const PixelFormatName& format : kNames)
        if (format.code == code) return std::string(format.name);
    return FormatText("0x%X", code);
}

}    // namespace nolvaret
