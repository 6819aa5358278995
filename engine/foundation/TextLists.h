// Lists in option texts. Words are separated by runs of blanks, tabs, line ends, ";" and ",".
#pragma once
#include <array>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace nolvaret {

// A run of separators counts as one, and one at the end adds nothing; a text that begins with one has an empty first
// word. An empty text has no words.
std::vector<std::string> SplitWordList(std::string_view text);
std::vector<std::string> SplitByChar(std::string_view text, char separator);

// Every separator counts, so words may be empty; only behind the last one nothing is added: "a::" is one word.
std::vector<std::string> SplitByString(std::string_view text, std::string_view separator);
// The same with the empty word behind the last separator; an empty text is one empty word.
std::vector<std::string> SplitByStringEx(std::string_view text, std::string_view separator, bool ignoreCase = false);

// One number for each word, 0 for a word that is none.
std::vector<double> ParseDoubleList(std::string_view text);

// The integers of a text, whatever stands between them. `labels` gets what follows each number, as in "1ms 20ms".
std::vector<int> ParseIntList(std::string_view text, std::vector<std::string>* labels = nullptr, bool unique = false);

// Joined by ", "; real numbers with one to three decimals.
std::string FormatIntList(std::span<const int> values);
std::string FormatDoubleList(std::span<const double> values);

// Left, top, right, bottom from one to four numbers; one stands for all, two for both axes, three are left, top and
// bottom. Nothing for an empty text.
std::optional<std::array<int, 4>> ParseEdgeList(std::string_view text);

// The same with units. A percentage is taken of the width (left, right) or height (top, bottom).
struct Extent {
    double width, height;
};
std::optional<std::array<double, 4>> ParseEdgeListScaled(std::string_view text, const Extent* extent = nullptr);

// "16:9" or "4x3"; a half that isn't there keeps its default.
struct NumberPair {
    int first, second;
};
NumberPair ParseNumberPair(std::string_view text, NumberPair otherwise = {0, 0});

}    // namespace nolvaret
