// The text of a file, whatever it was saved as.
#pragma once
#include <string>
#include <string_view>

namespace nolvaret {

// UTF-8, UTF-16 with or without a mark, UTF-7, else an old 8-bit file as Windows-1252: never fails. The result is UTF-8
// without a mark.
std::string DecodeTextBytes(std::string_view bytes);

}    // namespace nolvaret
