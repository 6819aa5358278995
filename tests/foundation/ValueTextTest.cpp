/*
 * Checks the readers and writers for numbers, yes-or-no words, sizes, identifiers, colours and
 * pixel formats. The tables fix what becomes of malformed text: depending on the function it gives
 * zero, the caller's default or the part that could be read. Where a writer exists, its text is
 * read back, so the two must agree. One test switches the process to a locale with a decimal comma
 * and has to switch it back for those that follow.
 */
#include <gtest/gtest.h>
#include <unistd.h>

#include <cfloat>
#include <clocale>
#include <filesystem>
#include <fstream>

#include "foundation/ColorText.h"
#include "foundation/PixelFormatText.h"
#include "foundation/ValueText.h"

namespace nolvaret {
namespace {

TEST(ValueText, ReadsIntegersAsClientsWriteThem) {
    // Reading stops at the first character that does not fit, so 08 is an octal 0 followed by a
    // stray 8. A capital K multiplies by a thousand, a small one does not. The 32-bit result may
    // be the low half of the 64-bit one: 5G is 5,000,000,000 less 4,294,967,296, and the largest
    // 64-bit value turns into -1. T counts for 64 bits only.
    struct {
        const char* text;
        int32_t as32;
        int64_t as64;
    } cases[] = {
        {"12", 12, 12},
        {" -7 dB", -7, -7},
        {"0x1F", 31, 31},
        {"010", 8, 8},
        {"08", 0, 0},
        {"0x", 0, 0},
        {"10K", 10'000, 10'000},
        {"10k", 10, 10},
        {"5G", 705'032'704, 5'000'000'000},
        {"3T", 3, 3'000'000'000'000},
        {"99999999999999999999", -1, INT64_MAX},
        {"-99999999999999999999", 0, INT64_MIN},
        {"TRUE", 1, 1},
        {" true", 0, 0},
        {"yes", 0, 0},
        {"-", 0, 0},
        {"", 0, 0},
    };
    for (auto& c : cases) {
        EXPECT_EQ(ParseInt(c.text), c.as32) << c.text;
        EXPECT_EQ(ParseInt64(c.text), c.as64) << c.text;
    }
}

TEST(ValueText, ReadsDoubles) {
    // A percent sign divides by 100. Words and hexadecimal forms that strtod would accept give 0,
    // and values out of range stop at the largest finite double.
    struct {
        const char* text;
        double want;
    } cases[] = {
        {"50%", 0.5},     {" +1.5e2x", 150}, {"-.5", -0.5},      {"true", 1},   {"inf", 0},
        {"nan", 0},       {"0x10", 0},       {"1e999", DBL_MAX}, {"1e-999", 0}, {"-1e999", -DBL_MAX},
        {"12.5 s", 12.5}, {"", 0},           {"+-5", 0},         {"1,5", 1},
    };
    for (auto& c : cases) EXPECT_EQ(ParseDouble(c.text), c.want) << c.text;
}

TEST(ValueText, WritesDoublesWithoutNeedlessZeros) {
    // With -1 decimals the value decides: 3 becomes 3.0, while 1e-9 is too small to show. Three
    // decimals shorten 100 to 100.0, but two keep 0.10 whole.
    struct {
        double value;
        int decimals;
        const char* want;
    } cases[] = {
        {0.1, -1, "0.1"}, {3, -1, "3.0"}, {100, 3, "100.0"}, {-6.0206, 3, "-6.021"}, {1.26, 1, "1.3"},
        {0.1, 2, "0.10"}, {7, 0, "7"},    {1e-9, -1, "0.0"}, {2.5, -1, "2.5"},
    };
    for (auto& c : cases) EXPECT_EQ(FormatDouble(c.value, c.decimals), c.want);
    EXPECT_EQ(ParseDouble(FormatDouble(1e300)), 1e300);
}

TEST(ValueText, IgnoresTheLocale) {
    // The smallest locale with a decimal comma that the C library loads; a bare system has none.
    constexpr char kNumbers[] =
        "\x14\x11\x03\x20\6\0\0\0\x20\0\0\0\x22\0\0\0\x24\0\0\0\x28\0\0\0\x2C\0\0\0\x30\0\0\0"
        ",\0.\0\3\3\0\0,\0\0\0.\0\0\0UTF-8";
    // The process id keeps test processes that run side by side out of each other's folder.
    const std::string folder = testing::TempDir() + "nolvaret-locale-" + std::to_string(getpid());
    std::filesystem::create_directories(folder + "/comma");
    // The stream is a temporary, so the file is written and closed at the end of this statement,
    // before the locale is loaded.
    std::ofstream(folder + "/comma/LC_NUMERIC").write(kNumbers, sizeof kNumbers);
    // glibc looks for locale folders here.
    setenv("LOCPATH", folder.c_str(), 1);
    ASSERT_TRUE(std::setlocale(LC_NUMERIC, "comma"));
    std::filesystem::remove_all(folder);
    // Without a comma in force the checks below would pass and prove nothing.
    ASSERT_STREQ(std::localeconv()->decimal_point, ",");

    EXPECT_EQ(FormatDouble(0.5), "0.5");
    EXPECT_EQ(ParseDouble("0.5"), 0.5);
    // The locale belongs to the process and would otherwise reach the other tests.
    std::setlocale(LC_NUMERIC, "C");
}

TEST(ValueText, ReadsWordsForYesAndNo) {
    for (const char* text : {"1", "true", "YES", " on\r\n", "2"}) EXPECT_TRUE(ParseBoolText(text)) << text;
    for (const char* text : {"0", "False", "off", "no", "-3", "0x1", "abc", ""})
        EXPECT_FALSE(ParseBoolText(text)) << text;
    // 7 is the default. A single 0 is a valid number, but 00 is not accepted and gives the
    // default.
    struct {
        const char* text;
        int want;
    } cases[] = {{"off", 0}, {" on ", 1}, {"0", 0}, {"00", 7}, {"abc", 7}, {"", 7}, {"12", 12}, {"-1", -1}};
    for (auto& c : cases) EXPECT_EQ(ParseIntOrBool(c.text, 7), c.want) << c.text;
}

TEST(ValueText, KeepsTheUnitOfSizes) {
    // The number stays as written: 50% is 50 with a unit here, whereas ParseDouble makes 0.5 of
    // it.
    struct {
        const char* text;
        double value;
        SizeUnit unit;
    } cases[] = {{"50%", 50, SizeUnit::Percent},
                 {"12.6px", 12.6, SizeUnit::Pixels},
                 {"-12.5pt", -12.5, SizeUnit::Points},
                 {"4", 4, SizeUnit::None}};
    for (auto& c : cases) {
        SizeWithUnit size = ParseSizeWithUnit(c.text);
        EXPECT_EQ(std::pair(size.value, size.unit), std::pair(c.value, c.unit)) << c.text;
    }
}

TEST(ValueText, ReadsIdentifiersInAnyForm) {
    constexpr GUID kId = Guid("00112233-4455-6677-8899-AABBCCDDEEFF");
    for (const char* text : {"{00112233-4455-6677-8899-AABBCCDDEEFF}", "00112233445566778899aabbccddeeff"})
        EXPECT_EQ(ParseGuidText(text), kId);
    // One digit is missing: the result is empty and not a partly filled identifier.
    EXPECT_EQ(ParseGuidText("{00112233-4455-6677-8899-AABBCCDDEEF}"), GUID{});
}

TEST(ColorText, ReadsEveryForm) {
    constexpr uint32_t kDefault = 0x11223344;
    // The value holds alpha, blue, green and red from the top byte down, so #FF8000 becomes
    // 0xFF0080FF, and eight digits begin with alpha. In brackets a number with a point is a
    // fraction and one without counts to 255: (1.0) is opaque, (1) almost invisible. Values out of
    // range are limited. Brackets alone change the alpha of the default.
    struct {
        const char* text;
        uint32_t want;
    } cases[] = {
        {"red", 0xFF0000FF},          {"Red(128)", 0x800000FF},     {"Red(0.5)", 0x800000FF},
        {"Red(1)", 0x010000FF},       {"Red(1.0)", 0xFF0000FF},     {"Red(300)", 0xFF0000FF},
        {"Red(-5)", 0x000000FF},      {"Red;Blue", 0xFF0000FF},     {"brimlecore-light(128)", 0x80B29000},
        {"Transparent(255)", 0},      {"#FF8000", 0xFF0080FF},      {"#FF8000 ", 0xFF0080FF},
        {"#FF0000 (64)", 0x400000FF}, {"#F80", 0xFF0088FF},         {"#80FF0000", 0x800000FF},
        {"FF8000", 0xFF0080FF},       {"0xFF8000", 0xFF0080FF},     {"ff8000", kDefault},
        {"Default", kDefault},        {"Default(255)", 0xFF223344}, {"(128)", 0x80223344},
        {"no colour", kDefault},      {"/media/red.png", kDefault}, {"", kDefault},
        {"#12G", kDefault},           {"#GGGGGG", kDefault},        {"12.mov", kDefault},
    };
    for (auto& c : cases) EXPECT_EQ(ParseColorText(c.text, kDefault), c.want) << c.text;
}

TEST(ColorText, ReadsBackWhatItWrites) {
    // Alpha is written only when it is not 255, and a colour without a name as hexadecimal digits.
    struct {
        uint32_t color;
        const char* text;
    } cases[] = {{0xFF0000FF, "Red"},          {0, "Black(0)"},    {0xFF563412, "#123456"},
                 {0x80563412, "#123456(128)"}, {0xFF8A5406, "BC"}, {0x01FFFF00, "Aqua(1)"}};
    for (auto& c : cases) {
        EXPECT_EQ(FormatColor(c.color), c.text);
        // The default equals none of the colours in the table, so a text that fails to parse
        // cannot pass unnoticed.
        EXPECT_EQ(ParseColorText(c.text, 0x12345678), c.color) << c.text;
    }
}

TEST(PixelFormatText, ReadsBackWhatItWrites) {
    // A code can be four characters, lowest byte first: 59 55 59 32 spells YUY2. Where a byte is
    // not printable and no name is known, the code is written in hexadecimal.
    struct {
        uint32_t code;
        const char* text;
    } cases[] = {{0x32595559, "YUY2"},     {0, "BI_RGB"},  {0xE436EB78, "RGB1"}, {0xE436EB7B, "RGB565"},
                 {0x297C55AF, "ARGB1555"}, {0x12, "0x12"}, {0x30313276, "v210"}, {0x12345678, "0x12345678"},
                 {0x64636261, "abcd"}};
    for (auto& c : cases) {
        EXPECT_EQ(FormatPixelFormatCode(c.code), c.text);
        EXPECT_EQ(ParsePixelFormatName(c.text), c.code) << c.text;
    }
    EXPECT_EQ(ParsePixelFormatName("V210"), 0x30313276u);
    EXPECT_EQ(ParsePixelFormatName("unknown"), 0u);
}

}    // namespace
}    // namespace nolvaret
