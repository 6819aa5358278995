/*
 * Checks when a HeardSender may be followed by another sender, and how the mark of its told end
 * comes and goes. The first test plays a list of steps with invented times into a fresh object and
 * then asks MayLook; the second works with the numbers that TellEnd returns and TellAgain takes.
 */
#include <gtest/gtest.h>

#include <functional>
#include <vector>

#include "exchange/HeardSender.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;

TEST(HeardSender, MayHaveASuccessorWhereItHasntJustPlayed) {
    const HeardSender::Time start{1h};
    using Step = std::function<void(HeardSender&)>;
    const auto frame = [&](auto begun, auto length, bool wasOnAir) -> Step {
        return [=](HeardSender& heard) {
            heard.Begin(start + begun);
            heard.Took(start + begun, start + begun + length, wasOnAir);
        };
    };
    // The steps join up: plays fills 0 to 40 ms, stands lasts until 1040 ms, and goesOn starts
    // there. playsLong begins at 1800 ms, 760 ms after the pause, and that already counts as long.
    const Step plays = frame(0ms, 40ms, true), stands = frame(40ms, 1s, true), goesOn = frame(1040ms, 40ms, true),
               playsLong = frame(1800ms, 40ms, true), isDropped = frame(0ms, 0ms, false);
    const Step awaitsTurn = [&](HeardSender& heard) { heard.AwaitsTurn(start + 2s); };
    const Step tellsEnd = [&](HeardSender& heard) { heard.TellEnd(); };
    // This look comes 100 ms before the one that each case is judged by, at 3 s.
    const Step looks = [&](HeardSender& heard) { heard.MayLook(true, start + 2900ms); };
    const struct {
        const char* name;
        std::vector<Step> before;
        bool may;
    } cases[] = {
        {"nothing has come", {}, true},
        {"it has looked", {looks}, false},
        {"off air", {isDropped}, true},
        {"on air", {plays}, false},
        {"in a pause", {plays, stands}, true},
        {"just behind a pause", {plays, stands, goesOn}, true},
        {"long behind a pause", {plays, stands, goesOn, playsLong}, false},
        {"off air again", {plays, awaitsTurn}, true},
        {"its end was told", {plays, tellsEnd}, true},
        {"the same, and it has just looked", {plays, tellsEnd, looks}, false},
    };
    for (const auto& c : cases) {
        HeardSender heard;
        for (const Step& happens : c.before) happens(heard);
        EXPECT_EQ(heard.MayLook(true, start + 3s), c.may) << c.name;
    }
}

TEST(HeardSender, EndsOnceUnlessThatIsRefused) {
    HeardSender heard;
    heard.Begin({});
    const uint64_t first = heard.TellEnd();
    // Refusing the end that was told last takes its mark away.
    heard.TellAgain(first);
    EXPECT_FALSE(heard.IsEndTold());
    heard.TellEnd();
    heard.Begin({});
    EXPECT_FALSE(heard.IsEndTold());
    heard.TellEnd();
    heard.TellAgain(first);    // is over
    EXPECT_TRUE(heard.IsEndTold());
}

}    // namespace
}    // namespace nolvaret
