/*
 * Cuts option texts into words and numbers, and joins numbers back into text. The splitters come
 * in two kinds: a set of separator characters, where a run counts as one, and a separator string,
 * where each occurrence counts. The number parsers build on the first kind, except for the integer
 * list, which walks the text itself. Edge lists go through a parser and then through one table
 * that spreads up to four values over the four sides.
 */
#include "foundation/TextLists.h"

#include <algorithm>

#include "foundation/TextTools.h"
#include "foundation/ValueText.h"

namespace nolvaret {
namespace {

constexpr std::string_view kWordSeparators = " \n\r\t;,";

// Each round takes the text up to the next separator and then drops the whole run behind it, so
// ";a, b;" gives "", "a" and "b".
std::vector<std::string> SplitAtAny(std::string_view text, std::string_view separators) {
    std::vector<std::string> words;
    while (!text.empty()) {
        size_t end = std::min(text.find_first_of(separators), text.size());
        words.emplace_back(text.substr(0, end));
        text.remove_prefix(std::min(text.find_first_not_of(separators, end), text.size()));
    }
    return words;
}

// One to four numbers on left, top, right and bottom.
template <class T>
std::array<T, 4> FillEdges(const std::vector<T>& values) {
    constexpr int kTaken[4][4] = {{0, 0, 0, 0}, {0, 1, 0, 1}, {0, 1, 0, 2}, {0, 1, 2, 3}};
    const int(&taken)[4] = kTaken[std::min<size_t>(values.size(), 4) - 1];
    return {values[taken[0]], values[taken[1]], values[taken[2]], values[taken[3]]};
}

}    // namespace

std::vector<std::string> SplitWordList(std::string_view text) { return SplitAtAny(text, kWordSeparators); }

std::vector<std::string> SplitByChar(std::string_view text, char separator) {
    return SplitAtAny(text, std::string_view(&separator, 1));
}

std::vector<std::string> SplitByString(std::string_view text, std::string_view separator) {
    std::vector<std::string> words = SplitByStringEx(text, separator);
    // SplitByStringEx returns at least one word, so back() has something to look at. Just one
    // empty word goes: "a::::" split at "::" leaves "a" and "".
    if (words.back().empty()) words.pop_back();
    return words;
}

std::vector<std::string> SplitByStringEx(std::string_view text, std::string_view separator, bool ignoreCase) {
    std::vector<std::string> words;
    // An empty separator would match in front of each character without moving on, so the text
    // then stays one word.
    while (!separator.empty()) {
        size_t end = ignoreCase ? FindNoCase(text, separator) : text.find(separator);
        if (end == std::string_view::npos) break;
        words.emplace_back(text.substr(0, end));
        text.remove_prefix(end + separator.size());
    }
    words.emplace_back(text);
    return words;
}

std::vector<double> ParseDoubleList(std::string_view text) {
    // Blanks in front would otherwise give an empty first word and with it a number too many.
    text.remove_prefix(std::min(text.find_first_not_of(kWhiteSpace), text.size()));
    std::vector<double> values;
    for (const std::string& word : SplitWordList(text)) {
        std::string_view number = word;
        values.push_back(ReadDouble(number));
    }
    return values;
}

std::vector<int> ParseIntList(std::string_view text, std::vector<std::string>* labels, bool unique) {
    std::vector<int> values;
    while (!text.empty()) {
        std::string_view rest = text;
        int value = ReadInt(rest);
        // A minus without a number behind it. The search below then starts behind it, since it
        // would find the same minus again and the loop would not end.
        bool minusOnly = rest.size() == text.size() && text[0] == '-';
        size_t next = std::min(rest.find_first_of("-0123456789", minusOnly), rest.size());
        std::string_view label = TrimText(rest.substr(0, next));
        text = rest.substr(next);
        // A repeated value is dropped together with its label.
        if (minusOnly || (unique && std::find(values.begin(), values.end(), value) != values.end())) continue;
        values.push_back(value);
        // A number that directly meets the next one, as in "5-3", or the end of the text gets no
        // label, so there may be fewer labels than values.
        if (labels && next > 0) labels->emplace_back(label);
    }
    return values;
}

std::string FormatIntList(std::span<const int> values) {
    std::string text;
    for (int value : values) text += (text.empty() ? "" : ", ") + std::to_string(value);
    return text;
}

std::string FormatDoubleList(std::span<const double> values) {
    std::string text;
    for (double value : values) text += (text.empty() ? "" : ", ") + FormatDouble(value, 3);
    return text;
}

std::optional<std::array<int, 4>> ParseEdgeList(std::string_view text) {
    std::vector<int> values = ParseIntList(text);
    if (values.empty()) return std::nullopt;
    return FillEdges(values);
}

std::optional<std::array<double, 4>> ParseEdgeListScaled(std::string_view text, const Extent* extent) {
    std::vector<SizeWithUnit> sizes;
    for (const std::string& word : SplitWordList(text)) sizes.push_back(ParseSizeWithUnit(word));
    if (sizes.empty()) return std::nullopt;
    // Filled before scaling, so that a single "10%" of 640 x 480 becomes 64 for left and right but
    // 48 for top and bottom.
    std::array<SizeWithUnit, 4> edges = FillEdges(sizes);
    std::array<double, 4> result;
    for (int i = 0; i < 4; ++i) {
        // A percentage of nothing known comes out negative, which tells the caller that it is one.
        double whole = !extent ? -100 : i % 2 ? extent->height : extent->width;
        // Without an extent 25% becomes -25. Where the extent's side is 0, the bare number of the
        // percentage is kept.
        bool scale = edges[i].unit == SizeUnit::Percent && whole != 0;
        result[i] = scale ? edges[i].value * whole / 100 : edges[i].value;
    }
    return result;
}

NumberPair ParseNumberPair(std::string_view text, NumberPair otherwise) {
    if (text.find_first_of("0123456789") == std::string_view::npos) return otherwise;
    NumberPair pair = otherwise;
    pair.first = ReadInt(text);
    // ReadInt has moved the text past the first number. What remains must be a separator and at
    // least one more character: of "16:9" that is ":9", while "16:" keeps the default second
    // number.
    if (text.size() < 2) return pair;
    text.remove_prefix(1);
    pair.second = ReadInt(text);
    return pair;
}

}    // namespace nolvaret
