// Which pictures are shown and which are to come, as cameras and programs are chosen, lost and found again.
#include <gtest/gtest.h>

#include "family/decoder/PictureChoice.h"

namespace nolvaret {
namespace {

using Way = PictureChoice::Way;

// Only a film can be seeked. Segments differ from a feed just in having bringsSegments set.
enum class Kind { Film, Feed, Segments };

// Program 0 has two cameras, the others one each: beside the first, silent, and shared with program 0.
std::shared_ptr<const MediaInfo> MakeInfo(Kind kind) {
    auto info = std::make_shared<MediaInfo>();
    info->canSeek = kind == Kind::Film;
    info->bringsSegments = kind == Kind::Segments;
    // The place in the outer list is the program number, the place in an inner one the camera
    // number, and the values are stream indices: the wish {1, 0} means stream 2, and {3, 0} means
    // stream 0 again.
    for (const std::vector<int>& cameras : {std::vector{0, 1}, {2}, {3}, {0}})
        info->programs.emplace_back().pictures = cameras;
    return info;
}

// Stream 3 ends nine seconds before stream 0, streams 1 and 2 within two milliseconds of it. This
// gap sets the wish {2, 0}, which must open anew, apart from {1, 0}, which can await its pictures.
int64_t EndOf(int streamIndex) { return streamIndex == 3 ? kSecond : 10 * kSecond + streamIndex * kMillisecond; }

TEST(PictureChoice, AnotherWishCutsOffNoMoreThanItMust) {
    constexpr int kNone = -1;
    struct {
        Kind kind;
        // The same wish may get another answer: {0, 1} on a feed is taken at once after Begin, but
        // opened anew without it.
        bool hasBegun, isLost;
        PictureChoice::Wish wish;
        Way way;
    } cases[] = {
        {Kind::Film, true, false, {0, 1}, Way::OpenAnew},     {Kind::Feed, true, false, {0, 1}, Way::TakeAtOnce},
        {Kind::Feed, true, false, {0, kNone}, Way::OpenAnew}, {Kind::Feed, true, false, {1, 0}, Way::AwaitPictures},
        {Kind::Feed, true, false, {2, 0}, Way::OpenAnew},      // they may never come
        {Kind::Feed, true, false, {3, 0}, Way::TakeAtOnce},    // the same pictures with other sound
        {Kind::Feed, true, true, {0, 0}, Way::TakeAtOnce},    {Kind::Feed, true, true, {1, 0}, Way::OpenAnew},
        {Kind::Feed, false, false, {0, 1}, Way::OpenAnew},    {Kind::Segments, true, false, {0, 1}, Way::TakeAtOnce},
        {Kind::Segments, true, false, {1, 0}, Way::Reconnect}};
    for (const auto& c : cases) {
        PictureChoice choice;
        choice.Open(MakeInfo(c.kind), {});
        if (c.hasBegun) choice.Begin();
        if (c.isLost) choice.Lose();
        // The row number comes from the address of c, so c must stay a reference into the array.
        EXPECT_EQ(choice.WayTo(c.wish, EndOf), c.way) << &c - cases;
    }
}

TEST(PictureChoice, PicturesOfAFeedComeAndGo) {
    const auto info = MakeInfo(Kind::Feed);
    PictureChoice feed;
    struct {
        const char* event;
        std::function<void()> happens;
        // Stream indices expected after the step, with -1 for none.
        int shown, coming;
    } steps[] = {{"opened", [&] { feed.Open(info, {}); }, 0, -1},
                 {"another camera is chosen", [&] { feed.Await({0, 1}); }, 0, 1},
                 {"the first one is chosen again", [&] { feed.Await({0, 0}); }, 0, -1},
                 {"lost", [&] { feed.Lose(); }, -1, 0},
                 {"they come back", [&] { feed.Join(); }, 0, -1},
                 {"there is no such camera: the last one", [&] { feed.Take(info, {0, 7}); }, 0, 1},
                 {"lost before that has come", [&] { feed.Lose(); }, -1, 1},
                 {"the lost one is chosen", [&] { feed.Await({0, 0}); }, -1, 0},
                 {"its decoder fails", [&] { feed.GiveUp(0); }, -1, -1},
                 {"another program comes up", [&] { feed.TakeLate(MakeInfo(Kind::Feed), {1, 0}); }, -1, 2},
                 {"its pictures come", [&] { feed.Join(); }, 2, -1},
                 {"what comes up later changes nothing", [&] { feed.TakeLate(info, {1, 0}); }, 2, -1}};
    // The rows share one object and build on each other, so their order matters. Lose leaves
    // stream 0 coming when nothing else was, but keeps stream 1 if that was already awaited.
    for (const auto& step : steps) {
        SCOPED_TRACE(step.event);
        step.happens();
        EXPECT_EQ(feed.Shown(), step.shown);
        EXPECT_EQ(feed.Coming(), step.coming);
    }
}

}    // namespace
}    // namespace nolvaret
