/*
 * Checks the conversion between UTF-8 and UTF-16 and the counted string type built on it. Valid
 * text is compared with known pairs, while malformed bytes and lone surrogates only have to
 * survive the way there and back.
 */
#include <gtest/gtest.h>
#include <nolvaret/BStr.h>

#include <random>

namespace nolvaret {
namespace {

// The pairs sit at the edges of each encoded length, such as 7F and C2 80, or EF BF BF and F0 90
// 80 80, and on both sides of the surrogates. The last one holds a zero, so lengths must not come
// from a terminator.
TEST(Text, ConvertsWhatIsUtf8) {
    struct {
        std::string_view utf8;
        std::u16string_view utf16;
    } cases[] = {{"", u""},
                 {"plain", u"plain"},
                 {"\x7F\xC2\x80\xDF\xBF", u"\u007F\u0080\u07FF"},
                 {"\xE0\xA0\x80\xED\x9F\xBF\xEE\x80\x80\xEF\xBF\xBF", u"\u0800\uD7FF\uE000\uFFFF"},
                 {"\xF0\x90\x80\x80\xF4\x8F\xBF\xBF", u"\U00010000\U0010FFFF"},
                 {std::string_view("a\0b", 3), std::u16string_view(u"a\0b", 3)}};
    for (auto& c : cases) {
        EXPECT_EQ(ToUtf16(c.utf8), c.utf16) << c.utf8;
        EXPECT_EQ(ToUtf8(c.utf16), c.utf8) << c.utf8;
    }
    EXPECT_EQ(ToUtf8(static_cast<const char16_t*>(nullptr)), "");
}

// Bytes that are no UTF-8 come back too: a lone byte, an overlong form, a surrogate, a code beyond the last, a cut end.
TEST(Text, EveryByteSequenceComesBack) {
    auto comesBack = [](const std::string& bytes) { return ToUtf8(ToUtf16(bytes)) == bytes; };
    // Lead bytes from each class, with the edges of the valid ranges. Together with the bytes
    // below they give all combinations of four, each also tried at lengths 1 to 3.
    const int lead[] = {0x00, 0x41, 0x7F, 0x80, 0xBF, 0xC0, 0xC1, 0xC2, 0xDF,
                        0xE0, 0xE1, 0xED, 0xEF, 0xF0, 0xF3, 0xF4, 0xF5, 0xFF};
    const int next[] = {0x00, 0x41, 0x7F, 0x80, 0x8F, 0x90, 0x9F, 0xA0, 0xB2, 0xBF, 0xC0, 0xED, 0xF0, 0xFF};
    for (int a : lead)
        for (int b : next)
            for (int c : next)
                for (int d : next) {
                    std::string bytes{char(a), char(b), char(c), char(d)};
                    for (size_t length = 1; length <= 4; ++length)
                        ASSERT_TRUE(comesBack(bytes.substr(0, length)))
                            << std::hex << a << ' ' << b << ' ' << c << ' ' << d;
                }
    // A fixed seed, so a failing round can be repeated.
    std::mt19937 random(1);
    for (int round = 0; round < 20000; ++round) {
        std::string bytes(random() % 12, ' ');
        // Two bytes in three have the high bit set, which makes broken sequences frequent.
        for (char& byte : bytes) byte = char(random() % 3 ? 0x80 + random() % 0x80 : random());
        ASSERT_TRUE(comesBack(bytes)) << round;
    }
}

// Surrogates without their partner, in wrong order or beside a whole pair, turn into bytes and
// back without loss.
TEST(Text, HalfACharacterComesBack) {
    for (std::u16string text :
         {u"a\xD83D", u"\xD83D\xD83D b", u"\xDE00\xD83D\xDE00", u"\xDC00 \xDC7F\xDD00", u"\xD800\xDBFF\xE000"})
        EXPECT_EQ(ToUtf16(ToUtf8(text)), text);
}

TEST(BStr, KeepsItsLengthAndZeros) {
    BStr text(std::u16string_view(u"a\0b", 3));
    EXPECT_EQ(SysStringLen(text.Get()), 3u);
    // The length stands in the four bytes before the text and counts bytes: three units make 6. A
    // terminating zero follows that it doesn't include.
    EXPECT_EQ(reinterpret_cast<uint32_t*>(text.Get())[-1], 6u);
    EXPECT_EQ(text.Get()[3], u'\0');
    EXPECT_EQ(BStr(text).View(), text.View());
    EXPECT_EQ(BStr("\xC3\xA4").View(), u"\u00E4");

    EXPECT_EQ(SysAllocString(nullptr), nullptr);
    EXPECT_EQ(SysStringLen(nullptr), 0u);
    // Allocating without a source gives four units, all zero here, and the object takes over the
    // string through Put.
    BStr zeros;
    *zeros.Put() = SysAllocStringLen(nullptr, 4);
    EXPECT_EQ(zeros.View(), std::u16string(4, u'\0'));
}

}    // namespace
}    // namespace nolvaret
