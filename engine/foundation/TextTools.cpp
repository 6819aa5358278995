/*
 * Searches, trims, replaces and formats short texts for the other parsers and formatters.
 * Comparisons go through the case folding of single characters, so a match has the length of what
 * was sought, and positions and lengths can be used on the original text. Functions that return a
 * view point into the caller's text, which must outlive the result.
 */
#include "foundation/TextTools.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

namespace nolvaret {

std::string FoldCase(std::string_view text) {
    std::string folded(text);
    for (char& c : folded) c = FoldCase(c);
    return folded;
}

size_t FindNoCase(std::string_view text, std::string_view what, size_t start) {
    if (start > text.size()) return std::string_view::npos;
    auto found = std::search(text.begin() + start, text.end(), what.begin(), what.end(),
                             [](char x, char y) { return FoldCase(x) == FoldCase(y); });
    // An empty `what` is found at `start`, even at the very end of the text, where the place found
    // equals end().
    return found == text.end() && !what.empty() ? std::string_view::npos : found - text.begin();
}

bool StartsWithNoCase(std::string_view text, std::string_view prefix, std::string_view* rest) {
    if (!EqualNoCase(text.substr(0, prefix.size()), prefix)) return false;
    // Written on a match alone. The text is a copy of the view, so `rest` may point to the very
    // variable that was passed as text.
    if (rest) *rest = text.substr(prefix.size());
    return true;
}

std::string_view TrimText(std::string_view text, std::string_view characters) {
    size_t first = text.find_first_not_of(characters);
    // Nothing but trimmed characters: substr would throw for npos.
    if (first == std::string_view::npos) return {};
    return text.substr(first, text.find_last_not_of(characters) - first + 1);
}

std::string StrReplace(std::string_view text, std::string_view find, std::string_view replacement) {
    std::string result;
    size_t from = 0;
    // An empty `find` would match at the same place for ever. The search goes on behind each match
    // in the source, so a replacement that contains `find` is not replaced again.
    if (!find.empty()) {
        for (size_t at; (at = FindNoCase(text, find, from)) != std::string_view::npos; from = at + find.size())
            result.append(text.substr(from, at - from)).append(replacement);
    }
    return result.append(text.substr(from));
}

int FindNameIndex(std::initializer_list<std::string_view> names, std::string_view name) {
    int index = 0;
    for (std::string_view candidate : names) {
        if (EqualNoCase(candidate, name)) return index;
        ++index;
    }
    return -1;
}

std::string FormatText(const char* format, ...) {
    va_list arguments, again;
    va_start(arguments, format);
    // The first pass only measures and uses up its argument list, so the second pass needs its own
    // copy.
    va_copy(again, arguments);
    std::string text(std::vsnprintf(nullptr, 0, format, arguments), '\0');
    // The added 1 makes room for the terminating zero, which lands on the one that the string
    // keeps behind its end.
    std::vsnprintf(text.data(), text.size() + 1, format, again);
    va_end(again);
    va_end(arguments);
    return text;
}

std::string FormatIndexedName(std::string_view name, int index, char separator, std::string_view suffix) {
    std::string result(name);
    if (index < 0 || (index == 0 && suffix.empty())) return result;
    std::string number = std::to_string(index);
    // With a suffix the separator stands on both sides of the number, as in "name_2_x"; the form
    // with brackets is for names without one.
    if (!suffix.empty()) return result.append(1, separator).append(number).append(1, separator).append(suffix);
    if (separator == '(') return result.append(" (").append(number).append(")");
    return result.append(1, separator).append(number);
}

}    // namespace nolvaret
