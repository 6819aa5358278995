// Names that ignore case: the letters A to Z only, whatever the process's locale.
#pragma once
#include <algorithm>
#include <string_view>

namespace nolvaret {

constexpr char FoldCase(char c) { return c >= 'A' && c <= 'Z' ? static_cast<char>(c + ('a' - 'A')) : c; }

inline bool EqualNoCase(std::string_view a, std::string_view b) {
    return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                      [](char x, char y) { return FoldCase(x) == FoldCase(y); });
}

// Orders names for std::map and std::set: std::map<std::string, Value, LessNoCase>.
struct LessNoCase {
    using is_transparent = void;
    bool operator()(std::string_view a, std::string_view b) const {
        return std::lexicographical_compare(a.begin(), a.end(), b.begin(), b.end(),
                                            [](char x, char y) { return FoldCase(x) < FoldCase(y); });
    }
};

}    // namespace nolvaret
