/*
 * Reads numbers, words, sizes and GUIDs from texts and writes numbers back, independent of the
 * locale. The Read functions take a number off the front of a view and leave the rest, in which
 * the Parse functions then look for a multiplier, a percent sign or a unit. Since a missing number
 * reads as 0, the word "true" is looked for only after a result of 0.
 */
#include "foundation/ValueText.h"

#include <algorithm>
#include <charconv>
#include <cmath>
#include <limits>

#include "foundation/RefTime.h"
#include "foundation/TextTools.h"

namespace nolvaret {
namespace {

std::string_view SkipWhiteSpace(std::string_view text) {
    // With nothing but blanks the search gives npos, for which substr would throw; the minimum
    // makes it an empty view.
    return text.substr(std::min(text.find_first_not_of(" \t\n\v\f\r"), text.size()));
}

bool IsDigit(std::string_view text, size_t at) { return at < text.size() && text[at] >= '0' && text[at] <= '9'; }

// The letter right behind a number.
uint64_t Multiplier(std::string_view rest, bool tera) {
    uint64_t factor = 1;
    for (char letter : {'K', 'M', 'G', 'T'}) {
        factor *= 1000;
        if (rest.starts_with(letter) && (letter != 'T' || tera)) return factor;
    }
    return 1;
}

// "true" reads as 1 where a number is wanted; other words don't, nor does it with blanks.
uint64_t ScaledOrTrue(uint64_t value, std::string_view text, std::string_view rest, bool tera) {
    if (value == 0) return EqualNoCase(text, "true") ? 1 : 0;
    // Unsigned, so a negative number scales by wrapping round: "-2K" ends as -2000 once the caller
    // casts it back, and an overflow is well defined.
    return value * Multiplier(rest, tera);
}

// 0 and 1 for the words, -1 for any other text.
int BoolWord(std::string_view text) {
    // Words for no and yes alternate, so the index modulo 2 is the value: "off" at 4 gives 0,
    // "yes" at 5 gives 1. A new word has to keep to that order.
    int word = FindNameIndex({"0", "1", "false", "true", "off", "yes", "no", "on"}, text);
    return word < 0 ? -1 : word % 2;
}

// What std::from_chars finds too large or too small for a double.
double NearestDouble(std::string_view number) {
    size_t exponent = number.find_first_of("eE");
    bool tiny = exponent == std::string_view::npos ? number.find_first_of(".0") <= 1 : number[exponent + 1] == '-';
    if (tiny) return 0;
    // lowest() and not min(), which is the smallest positive normal number. "-1e999" ends here.
    return number[0] == '-' ? std::numeric_limits<double>::lowest() : std::numeric_limits<double>::max();
}

}    // namespace

int64_t ReadInteger(std::string_view& text, int base) {
    std::string_view rest = SkipWhiteSpace(text);
    bool negative = rest.starts_with('-');
    if (negative || rest.starts_with('+')) rest.remove_prefix(1);
    if (base == 0) {
        base = rest.starts_with('0') ? 8 : 10;
        // Without a digit behind the x, "0x" reads as an octal 0 and the rest begins at the x.
        if (base == 8 && rest.size() > 2 && FoldCase(rest[1]) == 'x' && HexDigitValue(rest[2]) >= 0) {
            base = 16;
            rest.remove_prefix(2);
        }
    }
    uint64_t digits = 0;
    auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), digits, base);
    // The caller's view hasn't been touched yet, so blanks and a sign without digits stay in it.
    if (error == std::errc::invalid_argument) return 0;
    text = rest.substr(end - rest.data());
    constexpr uint64_t kLimit = uint64_t{1} << 63;
    // The digits of the lowest value, 2^63, don't fit an int64_t before the sign is applied. They
    // take this branch too, which gives exactly that value without negating it.
    if (error == std::errc::result_out_of_range || digits >= kLimit)
        return negative ? std::numeric_limits<int64_t>::min() : std::numeric_limits<int64_t>::max();
    return negative ? -static_cast<int64_t>(digits) : static_cast<int64_t>(digits);
}

int32_t ReadInt(std::string_view& text, int base) {
    return static_cast<int32_t>(std::clamp<int64_t>(ReadInteger(text, base), INT32_MIN, INT32_MAX));
}

double ReadDouble(std::string_view& text) {
    std::string_view rest = SkipWhiteSpace(text);
    // Becomes 0 or 1, the index of the first character behind an optional sign.
    size_t sign = !rest.empty() && (rest[0] == '-' || rest[0] == '+');
    if (!IsDigit(rest, sign) && !(rest.substr(sign, 1) == "." && IsDigit(rest, sign + 1)))
        return 0;    // also for "inf" and "nan", which are words here
    // std::from_chars accepts a minus but no plus.
    if (rest[0] == '+') rest.remove_prefix(1);
    double value = 0;
    auto [end, error] = std::from_chars(rest.data(), rest.data() + rest.size(), value);
    // On this error std::from_chars leaves value alone, but end is already behind the number.
    if (error == std::errc::result_out_of_range) value = NearestDouble(rest.substr(0, end - rest.data()));
    text = rest.substr(end - rest.data());
    return value;
}

bool ParseBoolText(std::string_view text) {
    text = TrimText(text);
    int word = BoolWord(text);
    return word < 0 ? ReadInteger(text, 10) > 0 : word == 1;
}

int32_t ParseIntOrBool(std::string_view text, int32_t otherwise) {
    text = TrimText(text);
    if (int word = BoolWord(text); word >= 0) return word;
    int32_t number = ReadInt(text, 10);
    return number ? number : otherwise;
}

int32_t ParseInt(std::string_view text) {
    std::string_view rest = text;
    auto number = static_cast<uint64_t>(ReadInteger(rest));
    // Goes by ReadInteger and not ReadInt, which would clamp: "0xFFFFFFFF" has to give -1 here,
    // not 2147483647.
    return static_cast<int32_t>(static_cast<uint32_t>(ScaledOrTrue(number, text, rest, false)));
}

int64_t ParseInt64(std::string_view text) {
    std::string_view rest = text;
    auto number = static_cast<uint64_t>(ReadInteger(rest));
    return static_cast<int64_t>(ScaledOrTrue(number, text, rest, true));
}

double ParseDouble(std::string_view text) {
    std::string_view rest = text;
    double value = ReadDouble(rest);
    if (value == 0) return EqualNoCase(text, "true") ? 1 : 0;
    return rest.substr(0, 1) == "%" ? value / 100 : value;
}

std::string FormatFixed(double value, int decimals) {
    // Room for the longest double: a sign, 309 digits before the point, the point and the decimals
    // make 311 + decimals, and there are 313 + decimals.
    std::string text(std::numeric_limits<double>::max_exponent10 + 5 + decimals, '\0');
    auto written = std::to_chars(text.data(), text.data() + text.size(), value, std::chars_format::fixed, decimals);
    text.resize(written.ptr - text.data());
    return text;
}

std::string FormatDouble(double value, int decimals) {
    std::string text = FormatFixed(value, decimals < 0 ? 6 : decimals);
    if (decimals < 0 || decimals > 2) {
        // "3.000000" has its point at 1, so 3 characters are kept: "3.0". "12.340000" stops at the
        // 4.
        size_t keep = text.find('.') + 2;    // the first decimal stays
        while (text.size() > keep && text.back() == '0') text.pop_back();
    }
    return text;
}

SizeWithUnit ParseSizeWithUnit(std::string_view text) {
    SizeWithUnit size;
    // Moves the text behind the number, so the unit has to follow at once: "10 px" has none.
    size.value = ReadDouble(text);
    if (text.starts_with('%')) size.unit = SizeUnit::Percent;
    if (text.starts_with("px")) size.unit = SizeUnit::Pixels;
    if (text.starts_with("pt")) size.unit = SizeUnit::Points;
    return size;
}

int HexDigitValue(char digit) {
    if (digit >= '0' && digit <= '9') return digit - '0';
    char folded = FoldCase(digit);
    return folded >= 'a' && folded <= 'f' ? folded - 'a' + 10 : -1;
}

GUID ParseGuidText(std::string_view text) {
    uint8_t bytes[16];
    int count = 0;
    for (size_t at = 0; at + 1 < text.size() && count < 16; ++at) {
        int high = HexDigitValue(text[at]), low = HexDigitValue(text[at + 1]);
        // Moves on by a single character, which passes over braces and hyphens; a pair that fits
        // moves on by two.
        if (high < 0 || low < 0) continue;
        bytes[count++] = static_cast<uint8_t>(high << 4 | low);
        ++at;
    }
    GUID id{};
    if (count < 16) return id;
    // The digits stand with the highest byte first. Shifting puts the first three fields together
    // alike on any byte order, and the last eight bytes are copied as they come.
    id.Data1 = uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
    id.Data2 = static_cast<uint16_t>(bytes[4] << 8 | bytes[5]);
    id.Data3 = static_cast<uint16_t>(bytes[6] << 8 | bytes[7]);
    std::copy(bytes + 8, bytes + 16, id.Data4);
    return id;
}

}    // namespace nolvaret
