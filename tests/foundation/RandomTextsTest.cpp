// Random texts for every reader, to be run under the address sanitizer. NOLVARET_ROUNDS=10000000 runs it for long, each
// time with other texts.
#include <gtest/gtest.h>

#include <cstdlib>
#include <random>

#include "foundation/ColorText.h"
#include "foundation/DateTime.h"
#include "foundation/Paths.h"
#include "foundation/PixelFormatText.h"
#include "foundation/RefTime.h"
#include "foundation/TextDecoding.h"
#include "foundation/TextLists.h"
#include "foundation/TextTools.h"
#include "foundation/Timecode.h"
#include "foundation/ValueText.h"

namespace nolvaret {
namespace {

// Holds the number of rounds and the random source that the tests share. Each test gets a fixture
// of its own, so without the environment variable both start from the same default seed and a
// failure can be repeated by running again.
class RandomTexts : public testing::Test {
protected:
    RandomTexts() {
        if (const char* rounds = std::getenv("NOLVARET_ROUNDS")) {
            rounds_ = std::atoll(rounds);
            // Only long runs are seeded anew. Their failures don't come back by themselves, so the
            // text shown with the failure is what to keep.
            random_.seed(std::random_device()());
        }
    }

    // Mostly what the readers look for.
    std::string Text() {
        // Purely random bytes would be turned down at the first character. Pieces of valid input,
        // such as signs, units, separators and byte order marks, get much further into the
        // readers.
        constexpr std::string_view kParts[] = {"0",
                                               "1",
                                               "9",
                                               "00",
                                               "0x",
                                               "99999999999",
                                               "e",
                                               ".",
                                               ":",
                                               ";",
                                               ",",
                                               "-",
                                               "+",
                                               "%",
                                               "(",
                                               ")",
                                               "#",
                                               "F8",
                                               "ff",
                                               "K",
                                               "G",
                                               "T",
                                               "h",
                                               "m",
                                               "s",
                                               "px",
                                               "/",
                                               "\\",
                                               "..",
                                               "../",
                                               "://",
                                               " ",
                                               "\t",
                                               "|",
                                               "true",
                                               "Red",
                                               "Default",
                                               "utf-7",
                                               "?>",
                                               "+/v8",
                                               "\xEF\xBB\xBF",
                                               "\xFF\xFE",
                                               "\xC3",
                                               "\xA9"};
        std::string text;
        // Between 0 and 11 pieces, so about one text in twelve is empty.
        for (uint64_t count = random_() % 12; count > 0; --count) {
            // One piece in sixteen is a single random byte, which can be a zero or break a UTF-8
            // sequence.
            if (random_() % 16 == 0) {
                text += static_cast<char>(random_());
            } else {
                text += kParts[random_() % std::size(kParts)];
            }
        }
        return text;
    }

    int64_t rounds_ = 20'000;
    std::mt19937_64 random_;
};

TEST_F(RandomTexts, BreakNoReader) {
    // 0, 1e300 and -1 are no usable rates, and the functions for timecodes have to get through
    // them too.
    constexpr double kRates[] = {0, 24, 25, 29.97, 50, 59.94, 100, 1e300, -1};
    for (int64_t round = 0; round < rounds_; ++round) {
        std::string text = Text(), other = Text();
        // Shows the text with each failed check in this round, with unprintable bytes escaped.
        SCOPED_TRACE(testing::PrintToString(text));
        double fps = kRates[random_() % std::size(kRates)];

        // The results of these calls are dropped. They pass if they return without a crash or a
        // report from the sanitizer.
        ParseBoolText(text), ParseIntOrBool(text, 1), ParseInt(text), ParseInt64(text), ParseDouble(text);
        ParseSizeWithUnit(text), ParseGuidText(text);
        // The second text is the separator here and may be empty, which must not lead to an
        // endless loop.
        SplitWordList(text), SplitByStringEx(text, other), StrReplace(text, other, "x");
        ParseDoubleList(text), ParseIntList(text), ParseEdgeListScaled(text), ParseNumberPair(text);
        // The prefix keeps the base absolute, so that the path is really resolved against it.
        ParsePixelFormatName(text), FindFileExtension(text), MakeAbsolutePathText("/a/" + other, text);
        DecodeTextBytes(text);

        uint32_t color = ParseColorText(text, 0);
        // Whatever color was read, its written form has to give it again. The fallback is 1 here
        // and 0 above, so a form that can't be read back doesn't pass as the color 0.
        EXPECT_EQ(ParseColorText(FormatColor(color), 1), color);
        Z_DATETIME time = ParseTimeValueText(text, true);
        // Compares the written forms, not the times: what the text doesn't hold is lost at the
        // first writing, but from then on nothing may change.
        EXPECT_EQ(FormatTimeValueText(ParseTimeValueText(FormatTimeValueText(time))), FormatTimeValueText(time));
        if (auto time = ParseDateTimeText(text)) FormatSystemTime(*time);

        Z_TIMECODE timecode = ParseTimeText(text, fps);
        FormatTimecode(timecode), TimecodeTextToSeconds(text, fps), TimecodeToFrames(timecode, fps);
        // The timecode comes from a random text, so its fields may be far outside what the rate
        // allows.
        TimeToTimecodeAtRate(TimecodeToTime(timecode, fps), fps, true);
    }
}

TEST_F(RandomTexts, ReadBackAsWritten) {
    for (int64_t round = 0; round < rounds_; ++round) {
        uint64_t bits = random_();
        auto low = static_cast<uint32_t>(bits >> random_() % 32);
        // The fallback is the complement, which can't equal the color, so a failed reading always
        // shows.
        EXPECT_EQ(ParseColorText(FormatColor(low), ~low), low);
        EXPECT_EQ(ParsePixelFormatName(FormatPixelFormatCode(low)), low) << low;
        EXPECT_EQ(ParseInt64(std::to_string(static_cast<int64_t>(bits))), static_cast<int64_t>(bits));
        double real = static_cast<double>(static_cast<int64_t>(bits)) / 1'000'000;
        // 5e-7 is half a step of the sixth decimal. The other part grows with the number, as a
        // double has fewer decimals left for large ones: near 9e12 it allows about 0.009.
        EXPECT_NEAR(ParseDouble(FormatDouble(real)), real, 5e-7 + std::abs(real) * 1e-15);

        // At most 28 bits, which at 24 frames per second is about 129 days.
        int64_t frame = low >> 4;
        constexpr double kRates[] = {24, 25, 30, 30000 / 1001.0, 50, 60, 60000 / 1001.0};
        double fps = kRates[random_() % std::size(kRates)];
        std::string text = FormatTimecode(FpsTimeToTimecode(frame, fps, true));
        // Above 45 frames per second two frames share one number in the text, so an odd frame
        // comes back as the even one before it: 101 at 50 gives 100.
        EXPECT_EQ(TimecodeToFrames(ParseTimeText(text, fps), fps), fps > 45 ? frame & ~1 : frame) << text;
    }
}

}    // namespace
}    // namespace nolvaret
