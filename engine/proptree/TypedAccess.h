// Attributes as counters and as words from a list. For plain values see Node.h.
#pragma once
#include <cstdint>
#include <string_view>

#include "proptree/Node.h"

namespace nolvaret {

// Adds to the number at the path in one step, so that no thread's count is lost, and gives the new one. A missing
// counter is made if `create` is set, else the result is -1; a missing node is never made, and then the result is
// `delta`. With a modulus above 0 the counter runs from 0 to modulus - 1.
int32_t IncrementNodeAttribute(const XMLParse::XMLNodePtr& root, std::string_view path, int32_t delta = 1,
                               bool create = true, int32_t modulus = 0);
double IncrementNodeAttribute(const XMLParse::XMLNodePtr& root, std::string_view path, double delta,
                              bool create = true);

// A number, or a word for 0 and 1 ("yes", "off"); -1 for any other text.
int32_t PropsGetIntByName(const XMLParse::XMLNodePtr& root, std::string_view path, int32_t fallback,
                          bool* found = nullptr);

// The place of the attribute's text in the list, in any case; -1 when it is missing or another word.
int GetOptionIndex(const XMLParse::XMLNodePtr& root, std::string_view path, Names words, bool* found = nullptr);
template <class Enum>
Enum PropsGetEnum(const XMLParse::XMLNodePtr& root, std::string_view path, Names words, Enum fallback) {
    int index = GetOptionIndex(root, path, words);
    return index < 0 ? fallback : static_cast<Enum>(index);
}

}    // namespace nolvaret
