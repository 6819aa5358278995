// The texts of values, as clients write options and stored files keep them. Nothing is refused: a text without a value
// gives 0, false or the default. Numbers outside a type's range give the nearest value, unless it says otherwise.
#pragma once
#include <nolvaret/Com.h>

#include <cstdint>
#include <string>
#include <string_view>

namespace nolvaret {

// "1", "true", "yes", "on" or a number above 0.
bool ParseBoolText(std::string_view text);
// The words of ParseBoolText as 0 and 1, else a number; the default for a text without a value, and for "00".
int32_t ParseIntOrBool(std::string_view text, int32_t otherwise);

// "0x1F" is hexadecimal, "010" octal, and K, M and G (and T for 64 bits) right behind the digits multiply by 1000
// and so on. ParseInt keeps the low 32 bits: "5G" is 705032704.
int32_t ParseInt(std::string_view text);
int64_t ParseInt64(std::string_view text);

// "50%" is 0.5.
double ParseDouble(std::string_view text);
// No number of decimals means six. With six, or three and more, zeros at the end go, but one decimal stays: "3.0".
std::string FormatDouble(double value, int decimals = -1);
std::string FormatFixed(double value, int decimals);    // keeps its zeros

enum class SizeUnit { None, Percent, Pixels, Points };
struct SizeWithUnit {
    double value = 0;    // 50% is 50
    SizeUnit unit = SizeUnit::None;
};
SizeWithUnit ParseSizeWithUnit(std::string_view text);    // "12.5%", "10px", "8pt"

// Takes any text with 32 hexadecimal digits in pairs; all zero when there are fewer.
GUID ParseGuidText(std::string_view text);

int HexDigitValue(char digit);    // -1 when it is none

// The number at the start of a text, which then begins behind it; leading white space is passed over. Without a number
// the result is 0 and the text stays. Base 0 takes "0x" for hexadecimal and a leading 0 for octal.
int64_t ReadInteger(std::string_view& text, int base = 0);
int32_t ReadInt(std::string_view& text, int base = 0);
double ReadDouble(std::string_view& text);

}    // namespace nolvaret
