/*
 * Reads the first directory of a TIFF file in memory, in either byte order, and looks for tags
 * that stand for tiles or JPEG compression.
 */
#include "formats/TiffFile.h"

#include <cstdint>

namespace nolvaret {

using namespace std::string_view_literals;

bool IsTiffWithoutDecoder(std::string_view file) {
    enum Tag { Compression = 259, TileWidth = 322, RawVersion = 50706 };
    constexpr uint32_t kOldJpeg = 6, kJpeg = 7;
    const bool isBigEndian = file.starts_with("MM\0*"sv);
    if (!isBigEndian && !file.starts_with("II*\0"sv)) return false;
    // Bytes behind the end count as 0, so a directory offset outside the file gives no entries.
    const auto number = [&](size_t at, size_t bytes) {
        uint32_t value = 0;
        for (size_t i = 0; i < bytes && at + i < file.size(); ++i)
            value |= uint32_t{static_cast<uint8_t>(file[at + i])} << 8 * (isBigEndian ? bytes - 1 - i : i);
        return value;
    };
    const size_t table = number(4, 4), first = table + 2;
    bool isFound = false;
    for (size_t i = 0; i < number(table, 2); ++i) {
        const size_t entry = first + 12 * i;
        const uint32_t tag = number(entry, 2), value = number(entry + 8, 2);
        if (tag == RawVersion) return false;    // a camera's, which it knows
        // No early return here: a RawVersion tag further on still makes the answer false.
        isFound |= tag == TileWidth || (tag == Compression && (value == kOldJpeg || value == kJpeg));
    }
    return isFound;
}

}    // namespace nolvaret
