// Small things with texts. Comparisons that ignore case fold the letters A to Z only.
#pragma once
#include <cstdint>
#include <initializer_list>
#include <string>
#include <string_view>

#include "platform/system/NoCase.h"

namespace nolvaret {

inline constexpr std::string_view kWhiteSpace = " \t\r\n";

std::string FoldCase(std::string_view text);

// The place of `what` in the text, from `start` on; npos when it isn't there.
size_t FindNoCase(std::string_view text, std::string_view what, size_t start = 0);

// Whether the text begins with the prefix; `rest` is then what follows it.
bool StartsWithNoCase(std::string_view text, std::string_view prefix, std::string_view* rest = nullptr);

// The text without the given characters at both ends.
std::string_view TrimText(std::string_view text, std::string_view characters = kWhiteSpace);

// Every `find`, in any case, replaced.
std::string StrReplace(std::string_view text, std::string_view find, std::string_view replacement);

// The index of the name in the table, in any case; -1 when it isn't there.
int FindNameIndex(std::initializer_list<std::string_view> names, std::string_view name);

// printf into a string. For numbers without decimals, which would follow the locale.
[[gnu::format(printf, 1, 2)]] std::string FormatText(const char* format, ...);

// A numbered name: "Speakers (2)" with '(' as separator, "name.3" with '.', "name_2_x" with a suffix. Below 1 the name
// stays as it is; 0 is a number only with a suffix.
std::string FormatIndexedName(std::string_view name, int index, char separator, std::string_view suffix = {});

}    // namespace nolvaret
