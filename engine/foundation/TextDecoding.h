// The text of a file, whatever it was saved as.
#pragma once
#include <string>
#include <string_view>

namespace nolvaret {

inline constexpr std::string_view kUtf8Mark = "\xEF\xBB\xBF";

// Whether all of it is. Halves of surrogate pairs pass (nolvaret/Text.h).
bool IsUtf8(std::string_view bytes);

// UTF-8, UTF-16 with or without a mark, UTF-7, else an old 8-bit file as Windows-1252: never fails. The result has no
// mark, and is UTF-8 but for stray bytes in a text that is otherwise; with a mark, every byte counts as it stands.
std::string DecodeTextBytes(std::string_view bytes);

}    // namespace nolvaret
