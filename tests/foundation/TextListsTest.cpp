/*
 * Here the functions that split texts and read lists of numbers are tested, along with the small
 * helpers for names. The readers don't report an error for odd input but give a defined result, so
 * many cases fix what comes out of empty, incomplete or unreadable texts. Similar functions differ
 * mainly in how they treat empty parts.
 */
#include <gmock/gmock.h>

#include "foundation/TextLists.h"
#include "foundation/TextTools.h"

namespace nolvaret {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::Optional;

TEST(TextLists, SplitsWordsAtRuns) {
    EXPECT_THAT(SplitWordList("a, b;;c "), ElementsAre("a", "b", "c"));
    // Separators at the end add nothing, but one at the start gives an empty first part.
    EXPECT_THAT(SplitWordList(",x"), ElementsAre("", "x"));
    EXPECT_THAT(SplitWordList(""), IsEmpty());
    EXPECT_THAT(SplitByChar("a|b c||d", '|'), ElementsAre("a", "b c", "d"));
}

TEST(TextLists, SplitsAtEachSeparator) {
    EXPECT_THAT(SplitByString("::file::info::", "::"), ElementsAre("", "file", "info"));
    EXPECT_THAT(SplitByString("", "::"), IsEmpty());
    // Unlike SplitByString, this one keeps the empty part behind the last separator.
    EXPECT_THAT(SplitByStringEx("a:b:", ":"), ElementsAre("a", "b", ""));
    EXPECT_THAT(SplitByStringEx("aXbxc", "x", true), ElementsAre("a", "b", "c"));
}

TEST(TextLists, ReadsNumbers) {
    EXPECT_THAT(ParseDoubleList(" 6"), ElementsAre(6));
    EXPECT_THAT(ParseDoubleList(",6"), ElementsAre(0, 6));
    EXPECT_THAT(ParseDoubleList("1.5, 2;3 x"), ElementsAre(1.5, 2, 3, 0));

    // A minus is a sign only right before a digit, so "1-2" gives 1 and -2, but "5 - 3" gives 5
    // and 3. A leading 0 means octal: "08" ends after the 0, as 8 is no octal digit, and the 8
    // starts a new number. Too large a number stops at the limit.
    struct {
        const char* text;
        std::vector<int> want;
    } cases[] = {{"5 - 3", {5, 3}}, {"08", {0, 8}},   {"0x10", {16}},
                 {"1.5", {1, 5}},   {"1-2", {1, -2}}, {"abc", {0}},
                 {"--", {}},        {"", {}},         {"99999999999", {INT32_MAX}}};
    for (auto& c : cases) EXPECT_EQ(ParseIntList(c.text), c.want) << c.text;
    EXPECT_THAT(ParseIntList("3 3 4", nullptr, true), ElementsAre(3, 4));

    std::vector<std::string> labels;
    EXPECT_THAT(ParseIntList("1ms 20 s", &labels), ElementsAre(1, 20));
    EXPECT_THAT(labels, ElementsAre("ms", "s"));
}

TEST(TextLists, FillsFourEdges) {
    EXPECT_THAT(ParseEdgeList("10"), Optional(ElementsAre(10, 10, 10, 10)));
    EXPECT_THAT(ParseEdgeList("10 20"), Optional(ElementsAre(10, 20, 10, 20)));
    // The third number goes to the fourth edge, while the third edge repeats the first.
    EXPECT_THAT(ParseEdgeList("10 20 30"), Optional(ElementsAre(10, 20, 10, 30)));
    EXPECT_THAT(ParseEdgeList("1 2 3 4 5"), Optional(ElementsAre(1, 2, 3, 4)));
    EXPECT_EQ(ParseEdgeList(""), std::nullopt);

    Extent hd{1920, 1080};
    // The first and third edges are shares of the width, the others of the height: 10% of 1920 is
    // 192, of 1080 it is 108.
    EXPECT_THAT(ParseEdgeListScaled("10%", &hd), Optional(ElementsAre(192, 108, 192, 108)));
    EXPECT_THAT(ParseEdgeListScaled("10% 5px", &hd), Optional(ElementsAre(192, 5, 192, 5)));
    // With no size to scale by, a percentage comes back as a negative number for the caller to
    // scale later.
    EXPECT_THAT(ParseEdgeListScaled("10%"), Optional(ElementsAre(-10, -10, -10, -10)));
}

TEST(TextLists, ReadsPairs) {
    struct {
        const char* text;
        int first, second;
    } cases[] = {{"16:9", 16, 9}, {"4x3", 4, 3}, {"16", 16, 2}, {"16:", 16, 2}, {"auto", 1, 2}, {"08:09", 0, 0}};
    for (auto& c : cases) {
        // A number that is missing keeps its fallback, so "16:" gives 16 and 2.
        NumberPair pair = ParseNumberPair(c.text, {1, 2});
        EXPECT_EQ(std::pair(pair.first, pair.second), std::pair(c.first, c.second)) << c.text;
    }
}

TEST(TextTools, IgnoresTheCaseOfLatinLettersOnly) {
    std::string_view rest;
    EXPECT_TRUE(StartsWithNoCase("FILE::stat::x", "file::STAT", &rest));
    EXPECT_EQ(rest, "::x");
    EXPECT_FALSE(StartsWithNoCase("fil", "file"));
    // Only ASCII letters are folded, so these two count as different.
    EXPECT_FALSE(EqualNoCase("\u00C4", "\u00E4"));
    EXPECT_EQ(FindNameIndex({"ffmpeg", "dshow", "AUTO"}, "auto"), 2);
    EXPECT_EQ(FindNameIndex({"ffmpeg"}, ""), -1);
    EXPECT_EQ(StrReplace("x.y.z", ".", "::"), "x::y::z");
    EXPECT_EQ(StrReplace("aXbx", "x", "-"), "a-b-");
}

TEST(TextTools, NumbersNames) {
    EXPECT_EQ(FormatIndexedName("Speakers", 2, '('), "Speakers (2)");
    EXPECT_EQ(FormatIndexedName("name", 3, '.'), "name.3");
    EXPECT_EQ(FormatIndexedName("name", 0, '.'), "name");
    // An index of 0 is normally left out, but it is written when a suffix follows.
    EXPECT_EQ(FormatIndexedName("name", 0, '_', "x"), "name_0_x");
}

}    // namespace
}    // namespace nolvaret
