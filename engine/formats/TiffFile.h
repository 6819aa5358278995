// What FFmpeg's decoder leaves out of TIFF.
#pragma once
#include <string_view>

namespace nolvaret {

// Tiles, and compression by JPEG: the decoder makes them black, and tells of no error.
bool IsTiffWithoutDecoder(std::string_view file);

}    // namespace nolvaret
