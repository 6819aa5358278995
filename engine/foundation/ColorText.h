// Colours as texts. A colour is 0xAABBGGRR: red in the low byte, alpha 255 opaque.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace nolvaret {

// "Red", "#FF8000", "#F80", "#80FF0000" (alpha first), "Red(128)", "Red(0.5)". The default stands for "Default" and for
// every text that names no colour, so a text is a colour when two defaults give the same.
uint32_t ParseColorText(std::string_view text, uint32_t otherwise);
std::string FormatColor(uint32_t color);

constexpr uint32_t SwapRedBlue(uint32_t color) {
    return (color & 0xFF00FF00) | (color & 0xFF) << 16 | (color >> 16 & 0xFF);
}

}    // namespace nolvaret
