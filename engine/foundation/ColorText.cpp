/*
 * Turns texts into colours and back. Parsing cuts the text at the first separator, splits off an
 * alpha in brackets, then tries the special words, the table of names and at last a number. The
 * table and the numbers have red in the high byte, so both directions swap red and blue. What is
 * written reads back as the same colour.
 */
#include "foundation/ColorText.h"

#include <algorithm>

#include "foundation/RefTime.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"

namespace nolvaret {
namespace {

struct NamedColor {
    std::string_view name;
    uint32_t rgb;    // 0xRRGGBB
};

// A colour is written with its first name.
constexpr NamedColor kColors[] = {
    {"Black", 0x000000},      {"White", 0xFFFFFF},
    {"Red", 0xFF0000},        {"Lime", 0x00FF00},
    {"Blue", 0x0000FF},       {"Yellow", 0xFFFF00},
    {"Aqua", 0x00FFFF},       {"Cyan", 0x00FFFF},
    {"Magenta", 0xFF00FF},    {"Orange", 0xFFA500},
    {"OrangeRed", 0xFF4500},  {"Grey", 0x808080},
    {"Silver", 0xC0C0C0},     {"Green", 0x008000},
    {"Maroon", 0x800000},     {"Navy", 0x000080},
    {"Olive", 0x808000},      {"Purple", 0x800080},
    {"Teal", 0x008080},       {"Brown", 0x8B4513},
    {"Pink", 0xFF8080},       {"BC", 0x06548A},
    {"Brimlecore", 0x06548A}, {"BCL", 0x0090B2},
    {"BCLight", 0x0090B2},    {"Brimlecore-light", 0x0090B2},
};

constexpr uint32_t kOpaque = 255;

constexpr uint32_t WithAlpha(uint32_t color, uint32_t alpha) { return (color & 0xFFFFFF) | alpha << 24; }

// "128", or "0.5" and "1.0" as a part of 1. A plain 1 is one step of 255, because that is how it is written.
uint32_t ReadAlpha(std::string_view text) {
    bool part = text.find('.') != std::string_view::npos;
    double alpha = ReadDouble(text);
    // So "0.2" gives 51, "1.0" gives 255, and "300" is held to 255 below.
    if (part || alpha < 1) alpha *= 255;
    return static_cast<uint32_t>(std::clamp<int64_t>(RoundToInt64(alpha), 0, 255));
}

// Three digits stand for six: 0xF80 is 0xFF8800.
constexpr uint32_t ExpandShortColor(uint32_t color) {
    return (color >> 8 & 0xF) * 0x110000 | (color >> 4 & 0xF) * 0x1100 | (color & 0xF) * 0x11;
}

uint32_t ParseColorNumber(std::string_view name, uint32_t alpha, uint32_t otherwise) {
    auto isUpperHex = [](char c) { return (c >= '0' && c <= '9') || (c >= 'A' && c <= 'F'); };
    bool marked = name.starts_with('#');
    std::string number(name.substr(marked));
    // Without a mark, hex digits count only when the first two are digits or capitals: "FF8000"
    // becomes "0xFF8000", but "ff8000" needs its "#".
    if (marked || (number.size() > 1 && isUpperHex(number[0]) && isUpperHex(number[1]))) number.insert(0, "0x");
    std::string_view rest = number;
    auto color = static_cast<uint32_t>(std::clamp<int64_t>(ReadInteger(rest), 0, UINT32_MAX));
    size_t length = number.size() - rest.size();
    if (length == 0 || !rest.empty()) return otherwise;    // "#12G" is a slip, and "12.mov" a film
    // The lengths include "0x", so 5 means three digits and 8 means six. "#F80" becomes 0xFF8800,
    // swapped 0x0088FF, and with an opaque alpha 0xFF0088FF.
    if (length <= 5) color = ExpandShortColor(color);
    color = SwapRedBlue(color);
    return number.size() <= 8 ? WithAlpha(color, alpha) : color;    // eight digits bring their own alpha
}

}    // namespace

uint32_t ParseColorText(std::string_view text, uint32_t otherwise) {
    constexpr std::string_view kHyphened = "Brimlecore-light";    // where its hyphen ends no name
    size_t named = StartsWithNoCase(text, kHyphened) ? kHyphened.size() : 0;
    // "Red,Blue" is read as Red. The search starts behind the one name that has a hyphen of its
    // own.
    text = text.substr(0, text.find_first_of("~!@$%^&*-+=|\\/,;`", named));
    size_t bracket = text.find('(');
    bool hasAlpha = bracket != std::string_view::npos;
    uint32_t alpha = hasAlpha ? ReadAlpha(text.substr(bracket + 1)) : kOpaque;
    std::string_view name = TrimText(text.substr(0, bracket));

    // "(128)" alone changes just the alpha of the default, while "Default" without a bracket
    // returns it whole.
    if (EqualNoCase(name, "Default") || (name.empty() && hasAlpha))
        return hasAlpha ? WithAlpha(otherwise, alpha) : otherwise;
    if (EqualNoCase(name, "Transparent")) return 0;
    for (const NamedColor& color : kColors)
        if (EqualNoCase(color.name, name)) return WithAlpha(SwapRedBlue(color.rgb), alpha);
    // An empty text also gets here, has no digits and so gives the default.
    return ParseColorNumber(name, alpha, otherwise);
}

std::string FormatColor(uint32_t color) {
    uint32_t rgb = SwapRedBlue(color) & 0xFFFFFF, alpha = color >> 24;
    auto named =
        std::find_if(std::begin(kColors), std::end(kColors), [rgb](const NamedColor& c) { return c.rgb == rgb; });
    // The leading zeros matter: 0x000F80 written as "#F80" would be read as 0xFF8800.
    std::string text = named == std::end(kColors) ? FormatText("#%06X", rgb) : std::string(named->name);
    // Colour 0 becomes "Black(0)", which reads as 0 again.
    return alpha == kOpaque ? text : text + "(" + std::to_string(alpha) + ")";
}

}    // namespace nolvaret
