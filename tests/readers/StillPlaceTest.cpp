/*
 * A place in a still picture's time range is stepped through frame by frame, and the frames it
 * offers are written down as a short string for comparison. Play takes a frame, lets a client
 * interfere during the third, and hands the receiver's answer back through TakeBack, followed by
 * Show where TakeBack returns false. The place has to be opened before it is played.
 */
#include <gtest/gtest.h>

#include <functional>
#include <string>

#include "foundation/RefTime.h"
#include "readers/StillPlace.h"

namespace nolvaret {
namespace {

constexpr StillRange kRange{.duration = 0.2, .frame = 0.04 * kSecond};    // five frames
using Next = StillPlace::Next;
using Answer = ReceiverAnswer;

// Offers one frame after the other, until it rests. What a client does in the third one: B marks a Break frame, L the
// last one.
std::string Play(StillPlace& place, const std::function<void()>& client = [] {}, Answer answer = Answer::Taken) {
    std::string shown;
    // The limit of 20 offers lets a place that never rests fail by its string instead of looping
    // for ever.
    for (int offered = 1; !place.Rests() && offered < 20; ++offered) {
        const StillPlace::Frame frame = place.Take(kRange, std::nullopt);
        // A start of 80 ms becomes 80 / 40 = 2.
        shown += (shown.empty() ? "" : " ") + std::to_string(frame.time.rtStartTime / (40 * kMillisecond)) +
                 (frame.time.eFFlags & eZFF_Break ? "B" : "") + (frame.isLast ? "L" : "");
        if (offered == 3) client();
        const Answer given = offered == 3 ? answer : Answer::Taken;
        if (!place.TakeBack(frame, given)) place.Show(frame, given, kRange);
    }
    return shown;
}

TEST(StillPlace, GoesOnFromTheAnswerAndFromWhatClientsDoMeanwhile) {
    StillPlace place;
    const std::function<void()> nothing = [] {}, turn = [&] { place.SetRate(-1); }, wake = [&] { place.WakeUp(); },
                                seek = [&] { place.GoTo(0.04, kRange); };
    const struct {
        const char* name;
        std::function<void()> client;
        Answer answer;
        const char* shown;
    } cases[] = {
        {"taken", nothing, Answer::Taken, "0B 1 2 3 4L"},
        {"lost", nothing, Answer::Lost, "0B 1 2 3 4L"},
        {"refused", nothing, Answer::NotTaken, "0B 1 2 2 3 4L"},
        {"ended by its receiver", nothing, Answer::HandledEnd, "0B 1 2"},
        {"ended, and started again", wake, Answer::HandledEnd, "0B 1 2 2 3 4L"},
        {"turned", turn, Answer::Taken, "0B 1 2 1B 0L"},
        {"turned before it was shown", turn, Answer::NotTaken, "0B 1 2 2B 1 0L"},
        {"sent elsewhere", seek, Answer::Taken, "0B 1 2 1B 2 3 4L"},
        {"sent elsewhere before it was shown", seek, Answer::NotTaken, "0B 1 2 1B 2 3 4L"},
        {"sent elsewhere as it ended", seek, Answer::HandledEnd, "0B 1 2 1B 2 3 4L"},
    };
    // A fresh place for each case, since a turned rate or a sought position would carry over.
    for (const auto& c : cases) {
        place = {};
        place.Open();
        EXPECT_EQ(Play(place, c.client, c.answer), c.shown) << c.name;
    }
}

TEST(StillPlace, BeginsBackwardsAtTheLastFrame) {
    StillPlace place;
    place.Open();
    place.SetRate(-1);
    // Both positions lie outside the 0.2 seconds and lead to frame 4. The second round also shows
    // that GoTo wakes a place that has come to rest.
    for (const double position : {-1.0, 5.0}) {
        place.GoTo(position, kRange);
        EXPECT_EQ(Play(place), "4B 3 2 1 0L");
    }
}

// In a pause that shows an earlier frame in place of the one that comes.
TEST(StillPlace, TurnsRoundWhereAPauseStands) {
    StillPlace place;
    place.Open();
    place.GoTo(0.12, kRange);
    const StillPlace::Frame frame = place.Take(kRange, std::nullopt);
    place.SetRate(-1);
    // Position 0.12 is frame 3, and the pause shows the picture 40 ms before it, frame 2.
    // Backwards it therefore goes on with 1, not with 2 again.
    EXPECT_EQ(place.GoBack(frame, 40 * kMillisecond, false, kRange), Next::Frame);
    EXPECT_EQ(Play(place), "1B 0L");
    EXPECT_EQ(place.GoBack(frame, 40 * kMillisecond, true, kRange), Next::End);
}

}    // namespace
}    // namespace nolvaret
