// What the reader, the writer and paths must agree on.
#pragma once
#include <cstddef>
#include <string_view>

namespace nolvaret::XMLParse {

// Levels that paths may make below a root. One short text must not make a tree whose end takes all of the stack.
inline constexpr int kMaxTreeDepth = 512;

// A saved name holds the characters that would end it as codes: "_x0020_" is a blank. The code at the start of a text,
// or -1; 0 is no character.
int NameCode(std::string_view name);
inline constexpr size_t kNameCodeLength = 7;

}    // namespace nolvaret::XMLParse
