// Names of pixel formats: four characters, or a name for the codes that have none.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace nolvaret {

uint32_t ParsePixelFormatName(std::string_view name);    // 0 for an unknown one
std::string FormatPixelFormatCode(uint32_t code);        // "YUY2", "RGB24", "0x12345678"
std::string FourCCToText(uint32_t code);                 // empty when it isn't four printable characters

}    // namespace nolvaret
