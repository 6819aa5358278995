// Items whose frames come from a network, or from another list by its name.
#include <filesystem>
#include <future>
#include <latch>
#include <map>
#include <semaphore>
#include <set>

#include "exchange/Relay.h"
#include "foundation/Clock.h"
#include "tests/decoder/StreamServer.h"
#include "tests/playlist/Impatience.h"
#include "tests/playlist/LateFeed.h"
#include "tests/playlist/PictureRuns.h"
#include "tests/playlist/ScheduleTools.h"
#include "tests/server/Processes.h"

using namespace nolvaret;

namespace {

// The whole mask is compared, not just tested for a bit, so an entry that carries a part of
// eZFF_Pause doesn't count. The tests below use it to tell a new picture from the last one shown
// again.
bool IsRepeat(const Record::Entry& frame) { return (frame.flags & eZFF_Pause) == eZFF_Pause; }

}    // namespace

// The three ranges have to come to the same second, both in the length that the list reports and
// in what it shows: 25 pictures at 25 a second. For "in=1 duration=2" that means one second and
// not two, so the tests take the duration as counted from the beginning of the stream.
TEST(RemoteItem, PlaysTheRangeThatItIsGiven) {
    // With false the sender keeps the connection open behind its clip. The end of each item then
    // has to come from its range, as the stream itself gives no sign of one.
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts"})), false);
    for (const char* range : {"in=1 out=2", "in=1 duration=2", "duration=1"}) {
        OnePass list;
        list.Add(sender.Url(), range);
        double duration = 0;
        list.playlist->PlaylistGetCount(nullptr, &duration);
        EXPECT_NEAR(duration, 1, 0.001) << range;
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.FramesBetween("switch to", "EOF"), 25) << range;
    }
}

// Its range counts the time that it is on air, whatever else plays in its item or is done to it.
TEST(RemoteItem, PlaysItsWholeRange) {
    // The stream has numbers from 300 on and the films lower ones, so a picture's number tells
    // where it came from. The queued film is 5 pictures long (100 to 104) and the news 50 (100 to
    // 149), which are the values of others below.
    const std::string next = "change_type=next " + Pictures(100, 104), news = "change_type=break " + Pictures(100, 149);
    const struct {
        const char* name;
        std::function<void(IZFile*)> atHalf;
        // Each change comes after 25 pictures of a range of 50. Other items leave the stream its
        // 50. A seek to the start adds a whole range to the 25 already shown, which makes 75. A
        // later end at 3 s gives 75 in all, and an earlier one at 1.4 s gives 35.
        int pictures;    // of the stream
        int others = 0;
    } cases[] = {
        {"queued film", [&](IZFile* item) { EXPECT_EQ(item->FileNameSet(BStr(LongFilm()), BStr(next)), S_OK); }, 50, 5},
        {"news", [&](IZFile* item) { EXPECT_EQ(item->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK); }, 50, 50},
        {"seek", [](IZFile* item) { EXPECT_EQ(item->FilePosSet(0, 0), S_OK); }, 75},
        {"later end", [](IZFile* item) { EXPECT_EQ(item->FileInOutSet(0, 3), S_OK); }, 75},
        {"earlier end", [](IZFile* item) { EXPECT_EQ(item->FileInOutSet(0, 1.4), S_OK); }, 35},
    };
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "range.ts", .frames = 200, .firstNumber = 300})));
    for (const char* range : {"out=2", "duration=2"}) {
        for (const auto& c : cases) {
            SCOPED_TRACE(std::string(c.name) + ", " + range);
            OnePass list;
            const ComPtr<IZFile> item = list.Add(sender.Url(), range).As<IZFile>();
            // The change is made in another thread, but the callback waits for it with get(), so
            // the next picture isn't recorded before it has been made. That ties each change to
            // picture 25 and keeps the expected counts within one picture. The counter lives in
            // the lambda, so each list begins at 0.
            list.listener->onFrame = [&, shown = 0](const Record::Entry&) mutable {
                if (++shown == 25) std::async(std::launch::async, [&] { c.atHalf(item.Get()); }).get();
            };
            list.Play();
            const auto frames = list.record.Frames();
            const auto pictures = std::ranges::count_if(frames, [](auto& frame) { return frame.number >= 300; });
            EXPECT_NEAR(pictures, c.pictures, 1) << list.Runs();
            // What isn't from the stream must come to exactly the length of the other item, so a
            // gap that was filled with some other picture fails here as well.
            EXPECT_EQ(std::ssize(frames) - pictures, c.others) << list.Runs();
        }
    }
}

// The new name is set with change_type=replace and no range. Both old ranges last 4 s, one given
// as an end and one as a duration, so 100 pictures are due in all, with the 10 or so that were
// shown before the replacement among them.
TEST(RemoteItem, KeepsTheRangeOfWhatItReplaces) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "range.ts", .frames = 250, .firstNumber = 300})));
    // 250 pictures in 10 s is the clip's own pace of 25 a second, so the stream is still being
    // sent when the 4 s are over.
    sender.seconds = 10;
    for (const auto& [target, range] : {std::pair(LongFilm(), "out=4"), {sender.Url(), "duration=4"}}) {
        SCOPED_TRACE(target);
        OnePass list;
        list.Set("rate_control", "1");
        const ComPtr<IZFile> item = list.Add(target, range).As<IZFile>();
        list.Add("red", "duration=0.2");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(10);
        EXPECT_EQ(item->FileNameSet(BStr(sender.Url()), u"change_type=replace"), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_NEAR(list.FramesBetween("start", "EOF"), 100, 1) << list.Runs();
    }
}

// It has no more pictures at which the other one could take over. A busy machine may need some tries.
TEST(RemoteItem, IsReplacedAtOnceWhileItsSenderIsSilent) {
    // The time that the call took is counted in units of 100 ns, as kSecond is. Beginning with
    // kSecond lets the loop run at least once, and it ends with the first try that takes less than
    // a second. So there is no expectation on the time: if each try were slow, the test would not
    // end.
    for (int64_t stood = kSecond; stood >= kSecond;) {
        stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50})), false);
        OnePass list;
        list.Set("rate_control", "1");
        // Both waits are given in milliseconds, and 3600000 of them are an hour. The old feed
        // therefore doesn't give up by itself during the test, and a quick answer has to come from
        // the replacement.
        const ComPtr<IZItem> feed = list.Add(sender.Url(), "read_url.max_wait=3600000 open_url.max_wait=3600000");
        ASSERT_EQ(list.Start(), S_OK);
        // A repeated picture shows that the 50 pictures of the clip are used up and the last one
        // stands. Replacing it any earlier would test a feed that still has pictures to hand over
        // at.
        list.record.WaitUntil([](auto& entries) { return IsRepeat(entries.back()); });
        const auto begin = std::chrono::steady_clock::now();
        EXPECT_EQ(feed.As<IZFile>()->FileNameSet(BStr(LongFilm()), u"change_type=replace"), S_OK);
        stood = std::chrono::nanoseconds(std::chrono::steady_clock::now() - begin).count() / 100;
    }
}

// Its sender runs on meanwhile.
TEST(RemoteItem, PlaysTheRestOfItsRangeBehindABreakOrAStop) {
    const std::string signal = MakeClip({.name = "range.ts", .frames = 250, .firstNumber = 300});
    stream_server::Server sender(ReadWholeFile(signal));
    sender.seconds = 10;
    TestList studio;
    studio.object->ObjectNameSet(u"studio that runs on");
    studio.Set("rate_control", "1");
    studio.Add(signal);
    ASSERT_EQ(studio.Start(), S_OK);
    const struct {
        std::string target;
        bool isNested, isStopped;
    } cases[] = {
        {sender.Url(), true, false},
        {sender.Url(), true, true},
        {"nr://studio that runs on", true, false},
        {"nr://studio that runs on", true, true},
        {"nr://studio that runs on", false, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.target + (c.isNested ? ", nested" : "") + (c.isStopped ? ", stopped" : ", in a break"));
        OnePass list;
        list.Set("rate_control", "1");
        // An empty path with "playlist" adds a list as the item, and the stream then goes into
        // that list with the range. The break or the stop is still applied from outside, so the
        // nested list has to keep its place in the range too.
        const ComPtr<IZItem> item = c.isNested ? list.Add("", "playlist") : list.Add(c.target, "out=1.2");
        if (c.isNested) item.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(c.target), u"out=1.2");
        list.Add(LongFilm(), Pictures(0, 4));
        const std::string film = Pictures(100, 114);
        if (!c.isStopped) item.As<IZBreaks>()->BreaksAdd(0.8, nullptr, BStr(LongFilm()), BStr(film), nullptr);
        // Without a stop the callback does nothing but count. With one, the stop and the new start
        // both happen while the callback waits at picture 20, so the interruption lies at a known
        // place in the range.
        list.listener->onFrame = [&, shown = 0](const Record::Entry&) mutable {
            if (++shown != 20 || !c.isStopped) return;
            std::async(std::launch::async, [&] {
                EXPECT_EQ(list.file->FilePlayStop(0), S_OK);
                EXPECT_EQ(list.Start(), S_OK);
            }).get();
        };
        const std::string runs = list.Play();
        // The film behind the item has to follow whole and last. An item that began its range anew
        // or was left too late could still reach a count near 30, but not with this ending in the
        // right place.
        EXPECT_TRUE(runs.ends_with(" 0-4")) << runs;
        const auto frames = list.record.Frames();
        const auto pictures = std::ranges::count_if(frames, [](auto& frame) { return frame.number >= 300; });
        EXPECT_NEAR(pictures, 30, 2) << runs;
    }
}

// The range is 50 pictures, and the break or the stop comes after 20 of them. A fade of 0.6 s
// covers 15 pictures, and those must not be taken off the 30 that are left for later.
TEST(RemoteItem, LosesNoneOfItsRangeToAFade) {
    TestList studio;
    studio.object->ObjectNameSet(u"studio that fades");
    studio.Set("rate_control", "1");
    studio.Add(MakeClip({.name = "range.ts", .frames = 250, .firstNumber = 300}));
    ASSERT_EQ(studio.Start(), S_OK);
    for (const bool isStopped : {false, true}) {
        OnePass list;
        list.Set("rate_control", "1");
        ASSERT_EQ(list.playlist->PlaylistBackgroundSet(nullptr, u"red", nullptr, nullptr), S_OK);
        const ComPtr<IZItem> item = list.Add("nr://studio that fades", "duration=2");
        item.As<IZProps>()->PropsSet(u"transition_out::time", u"0.6");
        const std::string film = Pictures(100, 124);
        if (!isStopped) item.As<IZBreaks>()->BreaksAdd(0.8, nullptr, BStr(LongFilm()), BStr(film), nullptr);
        list.listener->onFrame = [&, shown = 0](const Record::Entry& frame) mutable {
            // The order of the conditions matters: shown is raised just for pictures of the
            // studio, as the first test ends the expression for the others. So the stop comes at
            // the twentieth picture of the item and not of the whole list.
            if (frame.number < 300 || ++shown != 20 || !isStopped) return;
            // This stop is given a length of a second, and no start follows it in the callback.
            // The list has to go on by itself when that second is over.
            std::async(std::launch::async, [&] { EXPECT_EQ(list.file->FilePlayStop(1), S_OK); }).get();
        };
        list.Play();
        int rest = 0;
        bool isRest = false;
        for (const Record::Entry& frame : list.record.Frames()) {
            // Finds the length of the last unbroken run of the studio's pictures. The count starts
            // again at 1 wherever such a picture follows another kind. For 20 pictures of the
            // studio, 25 of the break and 30 of the studio, rest goes to 20, stays there during
            // the break, starts at 1 and ends at 30.
            const bool wasRest = std::exchange(isRest, frame.number >= 300);
            if (isRest) rest = wasRest ? rest + 1 : 1;
        }
        EXPECT_NEAR(rest, 30, 2) << (isStopped ? "stopped: " : "in a break: ") << list.Runs();
    }
}

// Its sender isn't called again. What that has sent at once, and is over, begins anew as a film does.
TEST(RemoteItem, GoesOnInTheNextPassOfItsList) {
    const std::string signal = ReadWholeFile(MakeClip({.name = "pass.ts", .frames = 100, .firstNumber = 300}));
    for (const int others : {0, 3}) {
        for (const bool isNested : {false, true}) {
            for (const bool isOver : {false, true}) {
                SCOPED_TRACE(std::to_string(others) + " films" + (isNested ? ", nested" : "") +
                             (isOver ? ", over" : ""));
                stream_server::Server sender(signal, isOver);
                OnePass list;
                list.Set("loop", "true");
                list.Set("rate_control", "1");
                // The stream goes into the nested list if there is one and into the outer list
                // otherwise. The films are added to the outer list in both cases, so with none of
                // them the stream follows itself when the list loops.
                const ComPtr<IZPlaylist> around = isNested ? list.Add("", "playlist").As<IZPlaylist>() : list.playlist;
                ASSERT_EQ(around->PlaylistAdd(nullptr, BStr(sender.Url()), u"duration=0.4"), S_OK);
                for (int i = 0; i < others; ++i) list.Add(LongFilm(), Pictures(0, 4));
                ASSERT_EQ(list.Start(), S_OK);
                list.record.WaitForFrames(1);
                // Calls are counted from the first picture on. What was needed to add and open the
                // item before that doesn't matter.
                const int callers = sender.Callers();
                // A new call can be waited for, but its absence can't. So for an open connection
                // the test lets time pass until there are more than 40 entries, where one pass has
                // at most 10 pictures of the stream and 15 of the films.
                list.record.WaitUntil(
                    [&](auto& entries) { return isOver ? sender.Callers() > callers : entries.size() > 40; });
                EXPECT_EQ(sender.Callers() > callers, isOver) << list.Runs();
            }
        }
    }
}

// The film before it may be shorter than that takes.
TEST(RemoteItem, IsCalledSomeSecondsBeforeItsTurn) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts"})), false);
    OnePass list;
    list.Set("rate_control", "1");
    list.Add(LongFilm(), Pictures(0, 99));
    list.Add(LongFilm(), Pictures(100, 104));
    const ComPtr<IZFile> item = list.Add("red").As<IZFile>();    // a stream would be called as it is added
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
    ASSERT_EQ(item->FileNameSet(BStr(sender.Url()), u"duration=0.4"), S_OK);
    sender.WaitForCaller();
    EXPECT_LT(list.record.Frames().size(), 75) << list.Runs();
}

// It is open then, and has received nothing yet.
TEST(RemoteItem, FillsItsBufferBeforeAClientsJumpToItLeavesTheFilm) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "jump.ts", .frames = 100, .firstNumber = 300})));
    sender.seconds = 4;
    OnePass list;
    list.Set("rate_control", "1");
    list.Add(LongFilm());
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
    list.Add(sender.Url(), "network.buffer_min=1");
    // This is read before the jump is asked for, so that pictures of the film with a higher number
    // were shown after it. Read later, it would hide a part of those that are counted below.
    const int left = list.record.Frames().back().number;
    ASSERT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
    list.record.WaitUntil([](auto& entries) { return entries.back().number >= 300; });
    const auto plays = [&](const Record::Entry& frame) { return frame.number > left && frame.number < 300; };
    EXPECT_GT(std::ranges::count_if(list.record.Frames(), plays), 5);
}

// The sender sends 150 pictures in 6 s, so it reaches its half after about 3 s, while the list
// pauses near the beginning. A list that went on from its paused place would show the next number.
// One that follows the sender skips what was sent meanwhile, so more than 5 numbers must be
// missing.
TEST(RemoteItem, GoesOnBehindAPauseWithWhatIsSentByThen) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "paused.ts", .frames = 150, .firstNumber = 300})));
    // A semaphore may be released again if the sender is called once more and reaches its half
    // again. A latch may not be counted below zero.
    std::counting_semaphore isHalfSent{0};
    sender.seconds = 6;
    sender.atHalf = [&] { isHalfSent.release(); };
    OnePass list;
    list.Set("rate_control", "1");
    list.Add(sender.Url(), "network.buffer_min=0.2");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
    EXPECT_EQ(list.file->FilePlayPause(0), S_OK);
    isHalfSent.acquire();
    const int held = list.record.Frames().back().number;
    EXPECT_EQ(list.Start(), S_OK);
    int next = held;
    // The predicate also stores the number that it looks at, so next holds the first picture found
    // beyond the held one when the wait ends.
    list.record.WaitUntil([&](auto& entries) { return (next = entries.back().number) > held; });
    EXPECT_GT(next, held + 5);
}

// They count their own time, also over another stream, and the list that of the item's own film.
TEST(RemoteItem, PlaysAsNewsForItsWholeRange) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "range.ts", .frames = 200, .firstNumber = 300})));
    stream_server::Server other(ReadWholeFile(MakeClip({.name = "news.ts", .frames = 200, .firstNumber = 600})));
    const std::string film = Pictures(0, 49), stream = "duration=2";
    for (const char* range : {"duration=1", "out=1", "in=1 out=2"}) {
        for (const bool overStream : {false, true}) {
            SCOPED_TRACE(range + std::string(overStream ? " over a stream" : " over a film"));
            OnePass list;
            const ComPtr<IZFile> item =
                list.Add(overStream ? sender.Url() : LongFilm(), overStream ? stream : film).As<IZFile>();
            auto interrupt = [&] {
                const std::string params = std::string("change_type=break ") + range;
                EXPECT_EQ(item->FileNameSet(BStr(other.Url()), BStr(params)), S_OK);
            };
            // The interruption comes at picture 25, in the middle of the 50. If the news were
            // charged to the item below, about 25 of that item's pictures would be lost, and if
            // the news used the item's clock, its own count would be wrong.
            list.listener->onFrame = [&, shown = 0](const Record::Entry&) mutable {
                if (++shown == 25) std::async(std::launch::async, interrupt).get();
            };
            list.Play();
            const auto frames = list.record.Frames();
            const auto news = std::ranges::count_if(frames, [](auto& frame) { return frame.number >= 600; });
            EXPECT_NEAR(news, 25, 1) << list.Runs();
            EXPECT_NEAR(std::ssize(frames) - news, 50, 1) << list.Runs();
        }
    }
}

// The pause at the end repeats a picture as long as it lasts, so the frames can't simply be
// counted. Their numbers go into a set, where repeats fall together, and 2 s of stream have to
// leave 50 different ones.
TEST(RemoteItem, PlaysOnToALaterEndBehindAPauseAtItsOldOne) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "range.ts", .frames = 200, .firstNumber = 300})));
    OnePass list;
    const ComPtr<IZItem> item = list.Add(sender.Url(), "out=1");
    item.As<IZProps>()->PropsSet(u"pause_out", u"true");
    ASSERT_EQ(list.Start(), S_OK);
    // The list must be standing at the old end before the pause is taken back and the end is
    // moved. Done any earlier, this would be a plain change of the range on air.
    list.record.WaitForEvent("pause 0.000");
    item.As<IZProps>()->PropsSet(u"pause_out", u"");
    item->FileInOutSet(0, 2);
    list.Play();
    std::set<int> pictures;
    for (const Record::Entry& frame : list.record.Frames()) pictures.insert(frame.number);
    EXPECT_NEAR(std::ssize(pictures), 50, 1) << list.Runs();
}

// The clip has 50 pictures, so when 60 frames have been recorded, its last one is being repeated.
// The pause is set in that state and lasts 0.2 s. Behind it the feed must still run into its limit
// of 1500 ms and leave for the next item, and reaching the end of the list is the proof.
TEST(RemoteItem, EndsAPauseWhileItsLastPictureStands) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50})), false);
    OnePass list;
    list.Set("rate_control", "1");
    list.Add(sender.Url(), "read_url.max_wait=1500 open_url.max_wait=3600000");
    list.Add("red", "duration=0.2");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
    // Refusing new calls from here on keeps the feed from coming back, which would give it
    // pictures again and a reason to stay.
    sender.StopListening();
    list.record.WaitForFrames(60);
    EXPECT_EQ(list.file->FilePlayPause(0.2), S_OK);
    list.record.WaitForEvent("EOL");
}

TEST(RemoteItem, ComesBehindAPauseOnTheLastPictureBeforeIt) {
    LateFeed feed;
    OnePass list;
    // With the check, the add would wait for the sender to answer. The sender answers when
    // isWanted is counted down, which happens further below in this same thread, so the test would
    // never get there.
    list.Set("object::file.check_at_add", "false");
    list.Set("rate_control", "1");
    list.Add(LongFilm(), Pictures(0, 9));
    list.Add(feed.sender.Url("http"), "duration=0.2");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(10);
    // The film has 10 pictures and all are out, so this pause falls on a picture that already
    // stands because the next item is missing. The feed must then come when the pause is over and
    // its sender answers, and not be skipped.
    EXPECT_EQ(list.file->FilePlayPause(0.1), S_OK);
    feed.isWanted.count_down();
    list.record.WaitForEvent("EOL");
    EXPECT_THAT(list.Runs(), testing::MatchesRegex("0-9 .*3[0-9]+-3[0-9]+"));
}

// Its sender answers when the last picture before it has stood for more than a second.
TEST(RemoteItem, ComesInTimeWhenItIsAddedJustBeforeItsTurn) {
    LateFeed feed;
    OnePass list;
    list.Set("object::file.check_at_add", "false");
    list.Set("rate_control", "1");
    list.Add(LongFilm(), Pictures(0, 9));
    list.Add(LongFilm(), Pictures(100, 104));
    list.listener->onFrame = [&, shown = 0](const Record::Entry&) mutable {
        int32_t index = 1;
        const char16_t* const patient = u"duration=0.2 read_url.max_wait=3600000 open_url.max_wait=3600000";
        // The index 1 puts the stream between the two films, not at the end. Adding it from inside
        // the callback works because the check at the add is off, so the call doesn't wait for a
        // sender that is released by this same callback.
        if (++shown == 8) list.playlist->PlaylistAdd(nullptr, BStr(feed.sender.Url("http")), patient, &index);
        if (shown == 45) feed.isWanted.count_down();
    };
    EXPECT_THAT(list.Play(), testing::MatchesRegex("0-9 .*3[0-9]+-3[0-9]+ 100-104"));
}

TEST(RemoteItem, IsNotAwaitedForAListThatIsClosed) {
    for (const bool isBreak : {false, true}) {
        SCOPED_TRACE(isBreak ? "as a break" : "as an item");
        LateFeed feed;
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm());
        ASSERT_EQ(list.Start(), S_OK);
        // The add waits for the sender and therefore runs in a thread of its own, while this one
        // closes the list. It has to come back with E_ABORT long before its hour is over.
        std::future<HRESULT> adding = std::async(std::launch::async, [&] {
            const BStr path(feed.sender.Url("http")), patient("open_url.max_wait=3600000");
            return isBreak ? film.As<IZBreaks>()->BreaksAdd(1, nullptr, path, patient, nullptr)
                           : list.playlist->PlaylistAdd(nullptr, path, patient);
        });
        while (feed.sender.Callers() == 0) std::this_thread::yield();
        list.Close();
        EXPECT_EQ(adding.get(), E_ABORT);
        // The sender is released after the result has been taken. Released before, the add could
        // succeed. It has to be released at all so that the sender's thread doesn't stay in its
        // wait when feed is destroyed.
        feed.isWanted.count_down();
    }
}

// And not only at its turn, so that it comes without a halt.
TEST(RemoteItem, IsCalledAgainWhileTheOnlyOtherItemRepeats) {
    const stream_server::Server sender("");    // it hangs up at once
    for (const std::string_view place : {"a break in it", "behind it", "before it"}) {
        SCOPED_TRACE(place);
        OnePass list;
        list.Set("loop", "true");
        list.Set("object::file.check_at_add", "false");
        if (place == "before it") list.Add(sender.Url());
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 9));
        if (place == "behind it") list.Add(sender.Url());
        if (place == "a break in it")
            film.As<IZBreaks>()->BreaksAdd(0.32, nullptr, BStr(sender.Url()), nullptr, nullptr);
        list.listener->onFrame = [&, passes = 0](const Record::Entry& frame) mutable {
            // The first test keeps passes from being raised for other pictures, so it counts how
            // often picture 5 was shown. It equals 3 once, so the list is held a single time and
            // then runs free.
            if (frame.number != 5 || ++passes != 3) return;
            // The count is compared with the one at the start of the wait, since the one sender
            // serves all three places and its calls add up over them.
            for (const int before = sender.Callers(); sender.Callers() < before + 3;) std::this_thread::yield();
        };
        EXPECT_EQ(list.Start(), S_OK);
        // A fourth showing of picture 5 proves that the film goes on in its loop after the calls
        // have failed.
        list.record.WaitUntil([](auto& entries) { return std::ranges::count(entries, 5, &Record::Entry::number) > 3; });
    }
}

// Though it would wait for its sender for an hour.
TEST(RemoteItem, GivesWayOnceItsSignalIsLost) {
    for (const bool isNested : {false, true}) {
        stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50})), false);
        OnePass list;
        const ComPtr<IZPlaylist> around = isNested ? list.Add("", "playlist").As<IZPlaylist>() : list.playlist;
        around->PlaylistAdd(nullptr, BStr(sender.Url()), u"read_url.max_wait=300 open_url.max_wait=3600000");
        list.Add("red", "duration=0.2");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(1);
        sender.StopListening();
        list.record.WaitForEvent("EOL");
    }
}

// Its last picture fills each gap. One that is sent on time has none.
TEST(RemoteItem, LeavesTheOutputItsRateWhileItIsSentTooSlowly) {
    // AAC would come in such long parts that it lets ten pictures go at a time.
    const std::string signal = ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .sound = "-c:a mp2"}));
    for (const bool isSlow : {true, false}) {
        SCOPED_TRACE(isSlow);
        const int port = stream_server::FreePort();
        const stream_server::DatagramSender sender(signal, port, isSlow ? 4 : 2);
        OnePass list;
        list.Set("rate_control", "1");
        list.Add("udp://127.0.0.1:" + std::to_string(port), "network.buffer_min=0.1");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(150);
        const auto repeats = std::ranges::count_if(list.record.Frames(), IsRepeat);
        EXPECT_EQ(repeats > 30, isSlow) << repeats;
    }
}

// It has had its time then, and doesn't get it once more.
TEST(RemoteItem, GivesWayAtOnceWhenItsSignalWasLostUnderNews) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300})),
                                 false);
    sender.seconds = 2;
    // A later call is answered, but with something that holds no pictures, so the feed can't come
    // back to life between the news and the next film.
    sender.forLaterCallers = "no signal";
    OnePass list;
    list.Set("rate_control", "1");
    const ComPtr<IZItem> feed = list.Add(sender.Url(), "read_url.max_wait=3000 open_url.max_wait=3600000");
    list.Add(LongFilm(), Pictures(100, 104));
    // Picture 5 belongs to the news, as the feed's numbers begin at 300. Holding the news there
    // lasts until the sender is called a second time, which happens once the feed counts as lost.
    AtPicture(list, 5, [&] {
        while (sender.Callers() < 2) std::this_thread::yield();    // until it has been silent for 3 s
    });
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(5);
    const std::string news = "change_type=break " + Pictures(0, 9);
    EXPECT_EQ(feed.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_TRUE(list.Runs().ends_with(" 0-9 100-104")) << list.Runs();
    EXPECT_LT(std::ranges::count(list.record.Frames(), 9, &Record::Entry::number), 50);
}

// Nothing else could play, and its sender has an hour to come back.
TEST(RemoteItem, EndsOnTimeWhileItsSignalIsAway) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50})), false);
    OnePass list;
    list.Set("rate_control", "1");
    list.Add(sender.Url(), "duration=3 read_url.max_wait=3600000 open_url.max_wait=3600000");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
}

// Its sender answers, and says nothing for an hour.
TEST(RemoteItem, HoldsUpNoListAroundItsOwn) {
    for (const bool hasOther : {true, false}) {
        stream_server::Server sender("", false);
        OnePass list;
        list.Set("rate_control", "1");
        list.Add("red", "duration=0.2");
        const ComPtr<IZItem> nested = list.Add("", "playlist");
        ComPtr<IUnknown> inner;
        nested->ItemInnerGet(inner.Put());
        // The setting goes to the nested list's own object and before anything is added to it. It
        // decides how the add of the silent stream below behaves, which could otherwise wait for a
        // signal that doesn't come.
        inner.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false");
        const auto entries = inner.As<IZPlaylist>();
        const char16_t* const patience = u"read_url.max_wait=3000 open_url.max_wait=3600000";
        ASSERT_EQ(entries->PlaylistAdd(nullptr, BStr(sender.Url()), patience), S_OK);
        if (hasOther) entries->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(100, 104)));
        list.Add(LongFilm(), Pictures(0, 4));
        EXPECT_TRUE(list.Play().ends_with(hasOther ? "100-104 0-4" : "0-4"));
    }
}

// The other item is a path that can't be opened, so leaving the feed would leave nothing to show.
// The limit of 300 ms runs out, and the last picture must stand all the same.
TEST(RemoteItem, StaysWhenNothingElseCanPlay) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50})), false);
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::file.check_at_add", "false");
    const ComPtr<IZItem> feed = list.Add(sender.Url(), "read_url.max_wait=20000 open_url.max_wait=3600000");
    list.Add("/no/such.mp4");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
    // The limit is lowered after the first picture is out. Until then it is 20 s, so that a slow
    // beginning isn't taken for a lost signal.
    feed.As<IZProps>()->PropsSet(u"file::read_url.max_wait", u"300");
    sender.StopListening();
    // The clip ends after 50 pictures, so 90 frames reach about 1.6 s into the silence, more than
    // five times the limit.
    list.record.WaitForFrames(90);    // its last picture stands
}

// The news comes at picture 20 of a film of 70, is lost after its own 50 pictures and has to hand
// back to the film it covers. The film must run to picture 69, whether another item follows or the
// list ends with it.
TEST(RemoteItem, GivesWayToTheFilmThatItInterrupts) {
    for (const bool hasNext : {true, false}) {
        stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50})), false);
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 69));
        if (hasNext) list.Add(LongFilm(), Pictures(100, 104));
        AtPicture(list, 20, [&] {
            const std::string parameters = "change_type=break read_url.max_wait=300 open_url.max_wait=3600000";
            EXPECT_EQ(film.As<IZFile>()->FileNameSet(BStr(sender.Url()), BStr(parameters)), S_OK);
            // The listener is closed after the news has been taken, which needs a connection.
            // Closed before, the call above would have nothing to connect to.
            sender.StopListening();
        });
        const std::string runs = list.Play();
        EXPECT_TRUE(runs.ends_with(hasNext ? "-69 100-104" : "-69")) << runs;
    }
}

// Its sender has an hour to come back.
TEST(RemoteItem, GivesWayToTheFilmThatItInterruptsOnTimeWhileItsSignalIsAway) {
    for (const std::string_view end : {"a client's", "a client's, in a nested list", "duration=2.5"}) {
        SCOPED_TRACE(end);
        const bool isNested = end.ends_with("list"), hasDuration = end.starts_with("duration");
        stream_server::Server sender(ReadWholeFile(MakeClip({.name = "news.ts", .frames = 50, .firstNumber = 300})),
                                     false);
        OnePass list;
        list.Set("rate_control", "1");
        const ComPtr<IZPlaylist> around = isNested ? list.Add("", "playlist").As<IZPlaylist>() : list.playlist;
        ComPtr<IZItem> film;
        around->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(0, 29)), nullptr, film.Put());
        AtPicture(list, 10, [&] {
            const std::string parameters = "change_type=break read_url.max_wait=3600000 open_url.max_wait=3600000 ";
            const std::string range(hasDuration ? end : "");
            EXPECT_EQ(film.As<IZFile>()->FileNameSet(BStr(sender.Url()), BStr(parameters + range)), S_OK);
        });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitUntil([](auto& entries) { return entries.back().number >= 300 && IsRepeat(entries.back()); });
        // The range is set through the film's item, but the news is on air in it and takes the new
        // end. A millisecond is already over, so the news ends at once. The film must not be cut
        // by this, which is why 11 to 29 are expected behind it.
        if (!hasDuration) film->FileInOutSet(0, 0.001);
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Runs(), testing::MatchesRegex("0-10 3..-3.. 11-29"));
    }
}

// Its sender hangs up under them, and refuses all later calls.
TEST(RemoteItem, LeavesItsPlaceToTheFilmWhenItHasGoneUnderOtherNews) {
    const std::string signal = ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300}));
    const std::string above = ReadWholeFile(MakeClip({.name = "above.ts", .frames = 50, .firstNumber = 100}));
    for (const bool isInBreak : {false, true})
        for (const bool losesSignal : {false, true}) {
            SCOPED_TRACE(std::to_string(isInBreak) + std::to_string(losesSignal));
            std::atomic<bool> isAway{false};
            // exchange() sets the flag and returns the old value in one step, so one call gets the
            // signal and the others are refused, even if two of them come together.
            stream_server::Server sender("", true, [&](const std::string&) {
                return isAway.exchange(true) ? "HTTP/1.1 503 Away\r\n\r\n" : "HTTP/1.1 200 OK\r\n\r\n" + signal;
            });
            sender.seconds = 2;
            stream_server::Server other(above, false);    // it says no more behind that
            OnePass list;
            const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 69));
            ComPtr<IZItem> breakItem;
            // The break at 0.4 s lies early in the film, so the feed can interrupt the break's own
            // film. At 2.8 s it lies behind the 70 pictures of the film and plays last, and the
            // feed interrupts the main film instead.
            film.As<IZBreaks>()->BreaksAdd(isInBreak ? 0.4 : 2.8, nullptr, BStr(LongFilm()), BStr(Pictures(200, 239)),
                                           breakItem.Put());
            auto interrupt = [&](const std::string& path, const std::string& params) {
                const auto playing = (isInBreak ? breakItem : film).As<IZFile>();
                EXPECT_EQ(playing->FileNameSet(BStr(path), BStr("change_type=break " + params)), S_OK);
            };
            // Each step waits for the picture that is given with it. The feed comes over the film
            // at 20 or over the break at 210, the upper news comes at the feed's first picture,
            // and the third step holds the upper news until the feed has been called again and
            // refused.
            const std::pair<int, std::function<void()>> steps[] = {
                {isInBreak ? 210 : 20, [&] { interrupt(sender.Url("http"), ""); }},
                {300,
                 [&] {
                     if (losesSignal)
                         interrupt(other.Url(), "read_url.max_wait=300 open_url.max_wait=3600000");
                     else
                         interrupt(LongFilm(), Pictures(100, 149));
                     other.StopListening();
                 }},
                {110,
                 [&] {
                     while (sender.Callers() < 2) std::this_thread::yield();
                 }},
            };
            list.listener->onFrame = [&, next = std::begin(steps)](const Record::Entry& frame) mutable {
                // The hundreds tell which source a picture is from, so a step waits for its own
                // source. For the step at 110, picture 210 has the wrong hundred and 105 is too
                // early. Taking a later number as well keeps a step from being missed when its
                // exact picture isn't shown.
                if (next == std::end(steps) || frame.number / 100 != next->first / 100) return;
                if (frame.number >= next->first) std::async(std::launch::async, (next++)->second).get();
            };
            const std::string before = isInBreak ? "0-10 200-210 30. 1.*" : "0-20 30. 1.*";
            EXPECT_THAT(list.Play(), testing::MatchesRegex(before + (isInBreak ? " 211-239 11-69" : " 21-69 200-239")));
            EXPECT_EQ(list.Count("EOF"), 2);
        }
}

// Its sender has hung up under them, answers the next call, and says nothing for an hour.
TEST(RemoteItem, HoldsUpNoListThatLeavesItsNews) {
    const std::string clip = ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300}));
    stream_server::Server sender("", true, [&, callers = 0](const std::string&) mutable {
        return ++callers == 1 ? "HTTP/1.0 200 OK\r\n\r\n" + clip : "";
    });
    TestList list;
    list.Set("object::background", "");
    list.Set("object::file.check_at_add", "false");
    const ComPtr<IZItem> feed = list.Add(sender.Url("http"), "open_url.max_wait=3600000");
    list.Add(LongFilm(), Pictures(100, 104));
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
    // The news has 250 pictures or 10 s, which leaves time for the feed to be lost and called
    // again while it still plays. The jump below has to happen under these conditions, before the
    // news ends by itself.
    EXPECT_EQ(feed->FileNameSet(BStr(LongFilm()), BStr("change_type=break " + Pictures(0, 249))), S_OK);
    while (sender.Callers() < 2) std::this_thread::yield();
    EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
    list.record.WaitUntil([](auto& entries) { return std::ranges::count(entries, 104, &Record::Entry::number) > 0; });
}

// Else they would play a round later.
TEST(RemoteItem, IsRefusedWhenTheFilmThatItInterruptsHasGone) {
    std::counting_semaphore isAsked{0};
    std::latch isBack{1};
    const std::string clip = ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50}));
    stream_server::Server sender(clip, true, [&](const std::string&) {
        isAsked.release();
        isBack.wait();
        return "HTTP/1.0 200 OK\r\n\r\n" + clip;
    });
    TestList list;
    list.Set("object::background", "");
    const ComPtr<IZItem> film = list.Add(LongFilm(), "read_file.max_wait=3000 " + Pictures(20, 24));
    list.Add(LongFilm(), Pictures(100, 104));
    std::future<HRESULT> set;
    list.listener->onFrame = [&, hasLeft = false](const Record::Entry& frame) mutable {
        // The test for a valid future lets the call be made once, though picture 22 comes again in
        // later rounds. The output is held until the sender has been asked, so the film can't end
        // before the request is on its way.
        if (frame.number == 22 && !set.valid()) {
            set = std::async(std::launch::async, [&] {
                return film->FileNameSet(BStr(sender.Url("http")), u"change_type=break open_url.max_wait=3600000");
            });
            isAsked.acquire();
        }
        hasLeft |= frame.number == 104;
        // Picture 20 is also the very first one, so hasLeft makes sure that the other film was
        // shown in between. The latch is asked before it is counted down, because picture 20 comes
        // in each round and its count may not go below zero.
        if (frame.number == 20 && hasLeft && !isBack.try_wait()) isBack.count_down();
    };
    ASSERT_EQ(list.Start(), S_OK);
    // The first round has 5 and 5 pictures, so the eleventh is picture 20 of the second round,
    // where the sender is released.
    list.record.WaitForFrames(11);
    EXPECT_EQ(set.get(), E_ABORT);
}

// The film is queued behind a feed that has no end of its own and then goes silent. The loss of
// the signal has to bring the queued film on after 300 ms, though the feed has an hour to open
// again.
TEST(RemoteItem, GivesWayToTheFilmThatIsQueued) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50})), false);
    OnePass list;
    const ComPtr<IZItem> feed = list.Add(sender.Url(), "read_url.max_wait=300 open_url.max_wait=3600000");
    AtPicture(list, 20, [&] {
        const std::string film = "change_type=next " + Pictures(100, 104);
        EXPECT_EQ(feed.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(film)), S_OK);
        sender.StopListening();
    });
    const std::string runs = list.Play();
    EXPECT_TRUE(runs.ends_with("100-104")) << runs;
}

// A second connection would begin somewhere else, and many senders take only one.
TEST(RemoteItem, GetsAnotherLanguageOverTheSameConnection) {
    stream_server::Server sender(
        ReadWholeFile(MakeClip({.name = "languages.ts", .more = "-map 0:v -map 1:a -map 1:a"})), false);
    TestList list;
    list.Set("object::background", "");
    list.Set("rate_control", "3");
    const ComPtr<IZItem> item = list.Add(sender.Url());
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
    const int callers = sender.Callers();
    EXPECT_EQ(item.As<IZProps>()->PropsSet(u"file::audio_track", u"1"), S_OK);
    list.record.WaitForFrames(30);
    EXPECT_EQ(sender.Callers(), callers);
}

// A new call would take a second.
TEST(RemoteItem, StaysOpenWhileAnotherItemComesNextForAMoment) {
    const struct {
        const char* name;
        std::function<void(IZPlaylist*)> change, takeBack;
    } cases[] = {
        {"moved", [](IZPlaylist* list) { EXPECT_EQ(list->PlaylistReorder(1, 1), S_OK); },
         [](IZPlaylist* list) { EXPECT_EQ(list->PlaylistReorder(2, -1), S_OK); }},
        {"behind a new film",
         [](IZPlaylist* list) {
             int32_t index = 1;
             EXPECT_EQ(list->PlaylistAdd(nullptr, BStr(LongFilm()), u"", &index), S_OK);
         },
         [](IZPlaylist* list) { EXPECT_EQ(list->PlaylistRemoveByIndex(1, 0), S_OK); }},
    };
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300})),
                                 false);
    for (const auto& c : cases) {
        for (const bool isNested : {false, true}) {
            SCOPED_TRACE(std::string(c.name) + (isNested ? ", nested" : ""));
            int callers = 0;
            OnePass list;
            list.Add(LongFilm(), Pictures(0, 39));
            const ComPtr<IZItem> feed = isNested ? list.Add("", "playlist") : list.Add(sender.Url(), "duration=0.4");
            if (isNested) feed.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(sender.Url()), u"duration=0.4");
            list.Add(LongFilm(), Pictures(100, 104));
            AtPicture(list, 20, [&] {
                while (!CCoZItem::Of(feed.Get())->Record()->cue.IsAtStart()) std::this_thread::yield();
                callers = sender.Callers();
                c.change(list.playlist.Get());
                c.takeBack(list.playlist.Get());
            });
            EXPECT_THAT(list.Play(), testing::MatchesRegex("0-39 3[0-9]+-3[0-9]+ 100-104"));
            EXPECT_EQ(sender.Callers(), callers);
        }
    }
}

// How many of the sender's pictures a nested list shows behind another item.
int64_t CountShownBehind(const char* item, const stream_server::Server& sender, const char16_t* range) {
    OnePass list;
    list.Set("rate_control", "1");
    list.Add("red", item);
    const ComPtr<IZItem> nested = list.Add("", "playlist");
    nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(sender.Url()), range);
    EXPECT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    const auto frames = list.record.Frames();
    return std::ranges::count_if(frames, [](auto& frame) { return frame.number >= 300; });
}

// Though what it had sent would last until behind that.
TEST(RemoteItem, IsCalledAgainWhenItsSenderHangsUpOffAir) {
    // The order of the places counts: those from InAListBeforeTheStart on are the nested ones, and
    // isNested is found by comparing with it. A new place has to go on the right side of it.
    enum Place {
        BeforeTheStart,
        BeforeItsTurn,
        UnderABreak,
        UnderNews,
        InAListBeforeTheStart,
        InAListUnderABreak,
        TwoListsDeepUnderABreak
    };
    for (const Place place : {BeforeTheStart, BeforeItsTurn, UnderABreak, UnderNews, InAListBeforeTheStart,
                              InAListUnderABreak, TwoListsDeepUnderABreak}) {
        SCOPED_TRACE(place);
        // The first caller gets 75 pictures from 300 on over 3 s and is then hung up on. Later
        // callers get another clip from 600 on. So the numbers show whether the item stayed with
        // what it had received or was called again, and the second is expected in each place.
        stream_server::Server sender(ReadWholeFile(MakeClip({.name = "first.ts", .frames = 75, .firstNumber = 300})));
        sender.forLaterCallers = ReadWholeFile(MakeClip({.name = "second.ts", .frames = 250, .firstNumber = 600}));
        sender.seconds = 3;
        OnePass list;
        const bool isFirst = place == BeforeTheStart || place == InAListBeforeTheStart;
        list.Set("object::file.check_at_add", isFirst ? "true" : "false");
        list.Set("rate_control", "1");
        const bool isNested = place >= InAListBeforeTheStart;
        const std::string film = Pictures(0, 39), range = "duration=2 network.buffer_min=2";
        if (place == BeforeItsTurn) list.Add(LongFilm(), film);
        const ComPtr<IZItem> feed = isNested ? list.Add("", "playlist") : list.Add(sender.Url(), range);
        // With two lists around the stream, feed is the outer one, around the inner one and sent
        // the stream itself. The break belongs to feed, the stream is added to around, and the
        // phase is read from sent. In the plain cases all three are the same item.
        ComPtr<IZItem> around = feed;
        if (place == TwoListsDeepUnderABreak)
            feed.As<IZPlaylist>()->PlaylistAdd(nullptr, u"", u"playlist", nullptr, around.Put());
        if (isNested && !isFirst) around.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false");
        ComPtr<IZItem> sent = feed;
        if (isNested)
            around.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(sender.Url()), BStr(range), nullptr, sent.Put());
        list.Add(LongFilm(), Pictures(100, 104));
        if (place == UnderABreak || (isNested && !isFirst))
            feed.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(LongFilm()), BStr(film), nullptr);
        // Picture 9 belongs to the film that covers or precedes the feed. It is held until the
        // second call, so the sender has hung up and been called again before the feed's turn
        // comes.
        AtPicture(list, 9, [&] {
            while (sender.Callers() < 2) std::this_thread::yield();
        });
        while (isFirst && CCoZItem::Of(sent.Get())->Phase() != ePP_Opening) std::this_thread::yield();
        ASSERT_EQ(list.Start(), S_OK);
        if (place == UnderNews) {
            list.record.WaitForFrames(5);
            EXPECT_EQ(feed.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr("change_type=break " + film)), S_OK);
        }
        list.record.WaitForEvent("EOL");
        const std::string before = place == BeforeItsTurn ? "0-39 " : isFirst ? "" : "3[0-9]+-3[0-9]+ 0-39 ";
        EXPECT_THAT(list.Runs(), testing::MatchesRegex(before + "6[0-9]+-6[0-9]+ 100-104"));
        const auto frames = list.record.Frames();
        // The range of 2 s covers both connections: the pictures from 300 on and those from 600 on
        // make 50 together. The new call must not give the item its range again.
        EXPECT_NEAR(std::ranges::count_if(frames, [](auto& frame) { return frame.number >= 300; }), 50, 1)
            << list.Runs();
    }
}

// The feed is refused while the news covers it. If it is back before the news ends, it follows the
// news directly. If it isn't, the film 200 to 209 has to fill in, and the feed comes back in a
// later turn.
TEST(RemoteItem, ComesBackFromNewsOnceItsSenderIsBack) {
    const std::string signal = ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300}));
    for (const bool isBackInTime : {true, false}) {
        SCOPED_TRACE(isBackInTime);
        std::atomic<bool> isAway{false};
        stream_server::Server sender("", true, [&](const std::string&) {
            return isAway ? "HTTP/1.1 503 Away\r\n\r\n" : "HTTP/1.1 200 OK\r\n\r\n" + signal;
        });
        sender.seconds = 2;
        OnePass list;
        list.Set("loop", "true");
        list.Set("rate_control", "1");
        const ComPtr<IZItem> feed = list.Add(sender.Url("http"));
        if (!isBackInTime) list.Add(LongFilm(), Pictures(200, 209));
        AtPicture(list, isBackInTime ? 9 : 209, [&] {
            // Three more calls that are refused show that the list keeps trying while something
            // else is on air. Then the sender is let back in. This happens at picture 9 of the
            // news in one case and at the last picture of the film, 209, in the other.
            for (const int before = sender.Callers(); sender.Callers() < before + 3;) std::this_thread::yield();
            isAway = false;
        });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitUntil([](auto& entries) { return entries.back().number >= 300; });
        isAway = true;
        const std::string news = "change_type=break " + Pictures(0, 99);
        EXPECT_EQ(feed.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
        // isAway is part of the condition because the last entry may still be one of the feed's
        // pictures from before the news. It is cleared inside the callback above, after which a
        // picture from 300 on comes from the new connection.
        list.record.WaitUntil([&](auto& entries) { return !isAway && entries.back().number >= 300; });
        const std::string before = isBackInTime ? "0-99 " : "0-99 200-209 .*";
        EXPECT_THAT(list.Runs(), testing::MatchesRegex(".*3[-0-9]+ " + before + "3[-0-9]+"));
    }
}

// The last try has failed, and the next one would come half a second later.
TEST(RemoteItem, IsAskedOnceMoreAtItsTurn) {
    enum Turn { BehindAFilm, BehindAFilmAsAnotherList, AtItsTime, AsABreak };
    for (const Turn turn : {BehindAFilm, BehindAFilmAsAnotherList, AtItsTime, AsABreak}) {
        SCOPED_TRACE(turn);
        TestList before, studio;
        for (TestList* sender : {&before, &studio}) {
            sender->object->ObjectNameSet(u"studio just in time");
            sender->Set("rate_control", "3");
            sender->Add(LongFilm(), Pictures(100, 199));
        }
        if (turn == BehindAFilmAsAnotherList) before.Start();
        ScheduledList clock;
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("object::file.check_at_add", "false");
        // Comparing with AtItsTime works by the order of the enum: that turn and AsABreak need a
        // film that goes on beyond the item's place, so theirs has 150 pictures. For the other two
        // the film has to end at picture 29, right behind the picture 27 used below. The break
        // lies at 1.16 s, which is picture 29 too.
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, turn >= AtItsTime ? 149 : 29));
        ComPtr<IZItem> relay;
        if (turn == AsABreak)
            film.As<IZBreaks>()->BreaksAdd(1.16, nullptr, u"nr://studio just in time", u"duration=0.4", relay.Put());
        else
            relay = list.Add("nr://studio just in time", "duration=0.4");
        list.Add(LongFilm(), Pictures(200, 204));
        // The clock is frozen a tenth of a second before the item's start time. That time can't
        // come until the callback sets the clock again, so the turn falls behind the failed try,
        // however long that takes.
        clock.FreezeClock("12:00:59.900");
        if (turn == AtItsTime) ScheduledList::StartAt(relay, "12:01:00");

        AtPicture(list, 27, [&] {
            const auto entry = CCoZItem::Of(relay.Get());
            if (turn == BehindAFilmAsAnotherList) {
                before.Close();
                while (entry->InnerObject().As<IZRelay_I>()->SilenceGet_I() != kEndOfTime) std::this_thread::yield();
            } else {
                auto last = [&] { return entry->Record()->opening.Get(); };
                const auto known = last().began;
                while (last().began == known || last().isUnderWay) std::this_thread::yield();
            }
            EXPECT_EQ(studio.Start(), S_OK);
            studio.record.WaitForFrames(1);
            clock.SetClock("12:00:59.900");
        });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Runs(), testing::MatchesRegex("0-[2-9][0-9] 1[-0-9 ]+ 200-204"));
    }
}

// Its port has been open since the film began, or was opened again when a try had timed out.
TEST(RemoteItem, ComesWhenItsSenderHasJustBegun) {
    const std::string signal = ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300}));
    for (const std::string_view patience : {"10000", "2000"}) {
        SCOPED_TRACE(patience);
        const int port = stream_server::FreePort();
        // The sender is made later, in the callback, so that nothing is sent to the port until
        // then. As an optional outside the callback it lives on until the list has played.
        std::optional<stream_server::DatagramSender> sender;
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("object::file.check_at_add", "false");
        list.Add(LongFilm(), Pictures(0, 79));
        list.Add("udp://127.0.0.1:" + std::to_string(port),
                 "duration=0.4 read_url.max_wait=1000 open_url.max_wait=" + std::string(patience));
        list.Add(LongFilm(), Pictures(100, 104));
        AtPicture(list, 70, [&] { sender.emplace(signal, port, 2); });
        EXPECT_THAT(list.Play(), testing::MatchesRegex("0-79 .*3[0-9]+-3[0-9]+ 100-104"));
    }
}

// The web server of a dead encoder still has its last playlist and segment.
TEST(RemoteItem, IsPassedOverWhenItsSegmentsAreOld) {
    const std::string segment = ReadWholeFile(MakeClip({.name = "old.ts", .frames = 50, .firstNumber = 300}));
    // The playlist has no end mark, so it is that of a live stream, and it is the same at each
    // request: one segment with the number 7. A client that has fetched that segment finds nothing
    // new afterwards.
    const char* const playlist = "#EXTM3U\n#EXT-X-TARGETDURATION:1\n#EXT-X-MEDIA-SEQUENCE:7\n#EXTINF:1,\n7.ts\n";
    std::atomic<int> asked{0}, inVain{0};    // for the playlist: in all, and since the last segment was fetched
    stream_server::Server sender("", true, [&](const std::string& request) {
        const bool isList = request.find(".m3u8") != request.npos;
        asked += isList;
        // Counts how often in a row the playlist was fetched with no segment in between. Playlist,
        // segment, playlist, playlist gives 1, 0, 1, 2. An empty request leaves the count as it
        // is, since it is neither of the two.
        inVain = isList ? inVain + 1 : request.empty() ? inVain.load() : 0;    // a call that is given up says nothing
        const std::string body = isList ? playlist : segment;
        return "HTTP/1.1 200 OK\r\nConnection: close\r\nContent-Length: " + std::to_string(body.size()) + "\r\n\r\n" +
               body;
    });
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 24));
    list.Add(sender.Url("http") + "/live.m3u8", "duration=1");
    list.Add(LongFilm(), Pictures(100, 104));
    AtPicture(list, 10, [&] {
        while (inVain < 15 && asked < 60) std::this_thread::yield();
        EXPECT_GE(inVain, 15);
    });
    const std::string runs = list.Play();
    EXPECT_TRUE(runs.starts_with("0-24") && runs.ends_with("100-104")) << runs;
    // The old segment has numbers from 300 on, and the runs of the two films contain no digit 3.
    // So a single 3 in the text means that an old picture was on air.
    EXPECT_EQ(runs.find('3'), runs.npos) << runs;
    list.record.WaitForEvent("openfailed 0x8007044C");
}

void StartStudio(TestList& studio, const char16_t* name) {
    studio.Set("rate_control", "3");
    studio.object->ObjectNameSet(name);
    studio.Add(LongFilm());
    // ASSERT_EQ leaves this function and not the test that called it. The callers therefore wrap
    // the call in ASSERT_NO_FATAL_FAILURE, so that they stop as well if the studio didn't start.
    ASSERT_EQ(studio.Start(), S_OK);
}

// The studio is its background, by name.
void PlayBehind(TestList& list, TestList& studio, const std::u16string& name, ComPtr<IZItem>* background) {
    ASSERT_NO_FATAL_FAILURE(StartStudio(studio, name.c_str()));
    const std::u16string path = u"nolvaret://" + name;
    ASSERT_EQ(list.playlist->PlaylistBackgroundSet(nullptr, path.c_str(), nullptr, background->Put()), S_OK);
    list.Set("rate_control", "1");
}

// The same list is added three times behind a film that is on air. The first of these items comes
// next and has to open, and the other two have to stay closed.
TEST(RemoteItem, IsOpenOnlyWhereItComesNext) {
    TestList studio, list;
    ASSERT_NO_FATAL_FAILURE(StartStudio(studio, u"studio several times"));
    list.Set("rate_control", "1");
    list.Add(LongFilm());
    ASSERT_EQ(list.Start(), S_OK);
    for (const eZState wanted : {eZS_Running, eZS_Closed, eZS_Closed}) {
        const ComPtr<IZObject> item = list.Add("nolvaret://studio several times").As<IZObject>();
        // The state begins as eZS_Error, which is none of the wanted ones. If the query doesn't
        // set it, the wait goes on and doesn't take an unset value for success.
        WaitUntil([&, state = eZS_Error]() mutable {
            item->ObjectStateGet(&state);
            return state == wanted;
        });
    }
}

// A feed that has hung up, or another list that was closed.
TEST(RemoteItem, LeavesItsPlaceAsTheBackgroundToBarsWhenItIsLostOffAir) {
    for (const bool isFeed : {true, false}) {
        SCOPED_TRACE(isFeed);
        stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300})));
        sender.seconds = 2;
        TestList studio, list;
        ASSERT_NO_FATAL_FAILURE(StartStudio(studio, u"studio in the background"));
        const std::string path = isFeed ? sender.Url() : "nolvaret://studio in the background";
        ComPtr<IZItem> background;
        ASSERT_EQ(list.playlist->PlaylistBackgroundSet(nullptr, BStr(path), u"read_url.max_wait=300", background.Put()),
                  S_OK);
        list.Set("rate_control", "1");
        list.Add("red");
        ASSERT_EQ(list.object->ObjectStart(nullptr), S_OK);
        list.record.WaitUntil([](auto& entries) { return entries.back().number >= 0; });
        ASSERT_EQ(list.Start(), S_OK);
        // The feed is left to send its clip to the end and hang up by itself. Its listener is
        // closed after that, so the background can't be called again. The other source is simply
        // closed.
        isFeed ? sender.hasHungUp.wait(false) : studio.Close();
        sender.StopListening();
        ComPtr<IUnknown> object;
        background->ItemInnerGet(object.Put());
        // Goes on when the background is being opened again or has been silent for more than a
        // second, as either means that its loss was noticed. The phase starts as Running so that
        // the loop asks at least once.
        for (ePlayPhase phase = ePP_Running; phase != ePP_Opening; std::this_thread::yield()) {
            object.As<IZPlayPhase_I>()->PlayPhaseGet_I(&phase, nullptr);
            if (object.As<IZRelay_I>()->SilenceGet_I() > kSecond) break;
        }
        EXPECT_EQ(list.file->FilePlayStop(0), S_OK);
        list.record.WaitForEvent("stop 0.000");
        // Five more frames are awaited behind the stop, so that the last entry is one of the
        // stopped list and not a late picture of the film.
        list.record.WaitForFrames(list.record.Frames().size() + 5);
        EXPECT_EQ(list.record.Frames().back().number, -1);
        if (isFeed) continue;
        studio.Add(LongFilm());
        ASSERT_EQ(studio.Start(), S_OK);
        list.record.WaitUntil([](auto& entries) { return entries.back().number >= 0; });
    }
}

// The background is lost before the film starts and returns while the film is on air. It has to be
// opened again though nobody sees it. At the stop its pictures are expected, with numbers of 0 and
// above, where the bars would give -1.
TEST(RemoteItem, ComesBackAsTheBackgroundWhileAFilmIsOnAir) {
    TestList studio, list;
    ComPtr<IZItem> background;
    ASSERT_NO_FATAL_FAILURE(PlayBehind(list, studio, u"studio that comes back", &background));
    list.Add("red", "loop=true");
    ASSERT_EQ(list.object->ObjectStart(nullptr), S_OK);
    list.record.WaitUntil([](auto& entries) { return entries.back().number >= 0; });
    // The background counts as there when it runs and no try to open it is under way. This is
    // checked in both directions: first that it has gone, then that it is back, so the stop comes
    // when there is something to show.
    const auto isThere = [item = CCoZItem::Of(background.Get())] {
        return item->Phase() == ePP_Running && !item->Record()->opening.Get().isUnderWay;
    };
    studio.Close();
    WaitUntil([&] { return !isThere(); });
    ASSERT_EQ(list.Start(), S_OK);
    studio.Add(LongFilm());
    ASSERT_EQ(studio.Start(), S_OK);
    WaitUntil(isThere);
    EXPECT_EQ(list.file->FilePlayStop(0), S_OK);
    list.record.WaitForFrames(list.record.Frames().size() + 5);
    EXPECT_GE(list.record.Frames().back().number, 0);
}

// It is looked for every half second while a film is on air, and once more when the list stops.
TEST(RemoteItem, IsTheBackgroundWithNoBarsBeforeItWhenItIsBackAtTheStop) {
    TestList studio, list;
    ComPtr<IZItem> background;
    ASSERT_NO_FATAL_FAILURE(PlayBehind(list, studio, u"studio that reloads", &background));
    list.Add(LongFilm());
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(list.record.Frames().size() + 5);
    studio.Close();
    const auto relay = CCoZItem::Of(background.Get())->InnerObject().As<IZRelay_I>();
    WaitUntil([&] { return relay->SilenceGet_I() == kEndOfTime; });
    studio.Add(MakeClip({.frames = 50, .firstNumber = 300}), "loop=true");
    ASSERT_EQ(studio.Start(), S_OK);
    // The number of frames is taken before the stop, so each frame from then on is checked. The
    // pictures of the film have numbers too, and a single -1 among them would be a bar shown
    // before the background was there.
    const size_t before = list.record.Frames().size();
    EXPECT_EQ(list.file->FilePlayStop(0), S_OK);
    list.record.WaitUntil([](auto& entries) { return entries.back().number >= 300; });
    const auto frames = list.record.Frames();
    EXPECT_TRUE(std::all_of(frames.begin() + before, frames.end(), [](auto& frame) { return frame.number >= 0; }));
}

// The sender has sent them all at once, long before.
TEST(RemoteItem, PlaysItsFirstPicturesAtTheTurnOfItsNestedList) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300})));
    // The stream lasts 2 s and was sent at once, while the film before it takes 4 s. Exactly 10
    // pictures for 0.4 s have to be shown, so what was received must be kept until the nested list
    // comes on air.
    EXPECT_EQ(CountShownBehind("duration=4", sender, u"duration=0.4"), 10);
}

// While the film before it plays, its sender goes on.
TEST(RemoteItem, BeginsItsRangeAtTheTurnOfItsNestedList) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 250, .firstNumber = 300})));
    sender.seconds = 10;
    // One second passes before the turn and the range is one second too. If the range began with
    // the stream, it would be used up before its turn. Exactly 25 pictures show that it begins on
    // air.
    EXPECT_EQ(CountShownBehind("duration=1", sender, u"duration=1"), 25);
}

// The film behind it is always open before it.
TEST(RemoteItem, IsAwaitedAtTheStartOfItsNestedList) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300})));
    sender.seconds = 2;
    OnePass list;
    const ComPtr<IZItem> item = list.Add("", "playlist");
    item.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false");
    const auto nested = item.As<IZPlaylist>();
    nested->PlaylistAdd(nullptr, BStr(sender.Url()), u"duration=0.4");
    nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(0, 4)));
    EXPECT_THAT(list.Play(), testing::MatchesRegex("3[0-9]+-3[0-9]+ 0-4"));
}

// Up to its first picture nothing else has to stand in for it, however long its sender has been away.
TEST(RemoteItem, ComesOnAirWithItsFirstPicture) {
    const std::string signal = ReadWholeFile(MakeClip({.name = "slow.ts", .frames = 100, .firstNumber = 300}));
    std::latch isBack{1};
    // Each call waits at the latch. Once it has been counted down, calls pass at once, so one that
    // comes later isn't held.
    stream_server::Server sender("", true, [&](const std::string&) {
        isBack.wait();
        return "HTTP/1.0 200 OK\r\n\r\n" + signal;
    });
    sender.seconds = 4;
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::file.check_at_add", "false");
    list.Add(LongFilm(), Pictures(0, 4));
    list.Add(sender.Url("http"),
             "duration=0.4 network.buffer_min=2 read_url.max_wait=3600000 open_url.max_wait=3600000");
    list.listener->onFrame = [&, shown = 0](const Record::Entry&) mutable {
        if (++shown == 90) isBack.count_down();
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_GE(list.FramesFrom("switch to", "EOL").at(0).number, 300);
}

// Its sender has fallen silent a second before.
TEST(RemoteItem, IsAwaitedAsABreakWhileItsSenderIsSilent) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "break.ts", .frames = 100, .firstNumber = 300})));
    std::latch isBack{1};
    sender.seconds = 4;
    sender.atHalf = [&] { isBack.wait(); };
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::file.check_at_add", "false");
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 149));
    const std::string feed = "duration=0.4 network.buffer_min=0.2 read_url.max_wait=3600000";
    ComPtr<IZItem> item;
    ASSERT_EQ(film.As<IZBreaks>()->BreaksAdd(3.6, nullptr, BStr(sender.Url()), BStr(feed), item.Put()), S_OK);
    ComPtr<IUnknown> object;
    item->ItemInnerGet(object.Put());
    // At picture 80, ten before the break, the film is held until the feed has been silent for a
    // second. This makes sure that the silence is known when the break is due, whatever the speed
    // of the machine.
    list.listener->onFrame = [&](const Record::Entry& frame) {
        while (frame.number == 80 && object.As<IZRelay_I>()->SilenceGet_I() < kSecond) std::this_thread::yield();
        if (frame.number == 110 && !isBack.try_wait()) isBack.count_down();
    };
    EXPECT_THAT(list.Play(), testing::MatchesRegex("0-1[1-4][0-9] 3[0-9]+-3[0-9]+ 1[1-4][0-9]-149"));
}

// Until its turn, also if another item of that list stood in for it.
TEST(RemoteItem, ComesBackToTheNestedListThatItBegins) {
    TestList studio;
    studio.object->ObjectNameSet(u"studio that is late");
    studio.Set("rate_control", "1");
    studio.Add(LongFilm(), Pictures(100, 199));
    OnePass list;
    list.Set("rate_control", "1");
    list.Add(LongFilm(), Pictures(0, 49));
    const ComPtr<IZItem> item = list.Add("", "playlist");
    item.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false");
    const ComPtr<IZPlaylist> nested = item.As<IZPlaylist>();
    ComPtr<IZItem> feed, film;
    ASSERT_EQ(nested->PlaylistAdd(nullptr, u"nr://studio that is late", u"duration=3", nullptr, feed.Put()), S_OK);
    ASSERT_EQ(nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(200, 204)), nullptr, film.Put()), S_OK);
    auto waitUntilOpen = [](const ComPtr<IZItem>& item) {
        while (CCoZItem::Of(item.Get())->Phase() != ePP_Running) std::this_thread::yield();
    };
    AtPicture(list, 20, [&] {
        // The film is awaited before the studio is started, so it has taken the first place for
        // certain. Started earlier, the studio could be found at once, and there would be nothing
        // to come back from.
        waitUntilOpen(film);
        EXPECT_EQ(studio.Start(), S_OK);
        waitUntilOpen(feed);
    });
    EXPECT_THAT(list.Play(), testing::MatchesRegex("0-49 1.*[ -]204"));
}

// Of a list whose readers set the pace.
TEST(RemoteItem, LeavesThePaceToTheClockWhileItIsOffAir) {
    TestList studio, list;
    studio.object->ObjectNameSet(u"studio that is read");
    studio.Set("rate_control", "4");
    studio.Set("object::background", "");
    studio.Set("loop", "false");
    studio.Add(LongFilm(), Pictures(0, 49));
    ASSERT_EQ(studio.Start(), S_OK);
    // The clock starts before the item is added, since that item is the reader and may take frames
    // from then on.
    ZClock clock;
    list.Add("nr://studio that is read");
    studio.record.WaitForEvent("EOL");
    EXPECT_GE(clock.GetTime(), 45 * kSecond / 25);
}

// Its sender answers when the client has asked for a place in it, and that list has long been open.
TEST(RemoteItem, IsAwaitedByAPositionInItsNestedList) {
    LateFeed feed;
    OnePass list;
    list.Set("rate_control", "1");
    list.Add(LongFilm());
    const ComPtr<IZItem> item = list.Add("", "playlist");
    item.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false");
    const auto nested = item.As<IZPlaylist>();
    nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(0, 24)));
    nested->PlaylistAdd(nullptr, BStr(feed.sender.Url("http")), u"duration=1");
    nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(100, 119)));
    std::future<HRESULT> seek;
    list.listener->onFrame = [&, shown = 0](const Record::Entry&) mutable {
        // shown is raised after the call has been made, so the sender answers ten pictures later.
        // The callback must not wait for the call: the call waits for the sender, and the sender
        // is released by a later run of this same callback.
        if (seek.valid() && ++shown == 10) feed.isWanted.count_down();
        if (seek.valid() || feed.sender.Callers() == 0) return;
        seek = std::async(std::launch::async, [&] { return list.playlist->PlaylistPosSet(1, 1, 0); });
    };
    EXPECT_THAT(list.Play(), testing::MatchesRegex("0-[0-9]+ 3[0-9]+-3[0-9]+ 100-119"));
    EXPECT_EQ(seek.get(), S_OK);
}

// The nested list begins with a silent stream, and a client wants the film behind it in four ways.
// The stream must not hold up any of them. The film on air has to be left before its end, so its
// last number has to be below 249.
TEST(RemoteItem, HoldsUpNoPlaceBehindItInItsNestedList) {
    using Send = HRESULT (*)(TestList& list, IZFile& nested, IZFile& film);
    // The positions differ but mean the same picture. Picture 105 lies at 4.2 s in its film, 0.2 s
    // behind the film's first picture 100. In the nested list the second of the stream comes
    // before that, which gives 1.2 s, and in the outer list the 10 s of its first film as well,
    // which gives 11.2 s.
    const std::vector<std::pair<std::string, Send>> ways{
        {"start of the film", [](TestList&, IZFile&, IZFile& film) { return film.FilePlayStart(); }},
        {"position in the film", [](TestList&, IZFile&, IZFile& film) { return film.FilePosSet(4.2, 0); }},
        {"position in the nested list", [](TestList&, IZFile& nested, IZFile&) { return nested.FilePosSet(1.2, 0); }},
        {"position in the list", [](TestList& list, IZFile&, IZFile&) { return list.file->FilePosSet(11.2, 0); }}};
    for (const auto& [way, send] : ways)
        for (const bool isDeep : {false, true}) {
            SCOPED_TRACE(way + (isDeep ? ", two lists deep" : ""));
            OnePass list;
            list.Set("rate_control", "1");
            list.Add(LongFilm());
            SilentBlock block(list, isDeep);
            std::future<HRESULT> sent;
            list.listener->onFrame = [&](const Record::Entry& frame) {
                // The call is made once, when 10 pictures have been shown and the sender has been
                // called. From then on the stream is known to be waiting for an answer, which is
                // the state that could hold up the others.
                if (sent.valid() || frame.number < 10 || block.feed.sender.Callers() == 0) return;
                sent = std::async(std::launch::async, [&] {
                    return send(list, *block.item.As<IZFile>().Get(), *block.film.As<IZFile>().Get());
                });
            };
            int last = 0, first = 0;
            const std::string runs = list.Play();
            EXPECT_EQ(std::sscanf(runs.c_str(), "0-%d %d-109 130", &last, &first), 2) << runs;
            EXPECT_LT(last, 249);
            EXPECT_EQ(first, way == "start of the film" ? 100 : 105);
            EXPECT_EQ(sent.get(), S_OK);
        }
}

TEST(RemoteItem, HoldsUpNoNestedListWhoseMarksLeaveItOut) {
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("object::file.check_at_add", "false");
    list.Add(LongFilm(), Pictures(0, 24));
    SilentBlock block(list);
    // The nested list begins at 1 s, just behind the stream's place in it. The stream lies outside
    // the marks, so its silence mustn't matter, and 100 follows 24 with nothing in between.
    ASSERT_EQ(block.item.As<IZFile>()->FileInOutSet(1, 0), S_OK);
    EXPECT_EQ(list.Play(), "0-24 100-109 130");
}

// Whatever comes at that film's end: the client has sent the list elsewhere before.
TEST(RemoteItem, FollowsTheFilmThatEndsWhileAPositionAwaitsIt) {
    struct Case {
        const char16_t *option, *value;
        bool hasNext = false, isSentInPause = false;
    };
    for (const auto& [option, value, hasNext, isSentInPause] : {Case{u"pause_out", u""},
                                                                {u"pause_out", u"", true},
                                                                {u"pause_out", u"true"},
                                                                {u"stop_out", u"true"},
                                                                {u"pause_out", u"0.4", false, true}}) {
        SCOPED_TRACE(ToUtf8(option) + " " + ToUtf8(value));
        LateFeed feed;
        OnePass list;
        list.Set("object::file.check_at_add", "false");
        list.Set("rate_control", "1");
        list.Add(LongFilm(), Pictures(0, 9)).As<IZProps>()->PropsSet(option, value);
        if (hasNext) list.Add(LongFilm(), Pictures(100, 149));
        std::future<HRESULT> position;
        list.listener->onFrame = [&](const Record::Entry& frame) {
            const bool isPaused = (frame.flags & eZFF_Pause) == eZFF_Pause;
            if (position.valid() || (isSentInPause ? !isPaused : frame.number != 5)) return;
            // The index 0 puts the stream in front of the film, which becomes the second item. The
            // position 0 then means the stream, a place that the list would not reach by playing
            // on.
            list.Add(feed.sender.Url("http"), "read_url.max_wait=3600000 open_url.max_wait=3600000", 0);
            position = std::async(std::launch::async, [&] { return list.playlist->PlaylistPosSet(0, 0, 0); });
            while (feed.sender.Callers() == 0) std::this_thread::yield();
        };
        ASSERT_EQ(list.Start(), S_OK);
        auto waitForPictures = [&](int first, int count) {
            // The wait also ends when the list stops or reaches its end. If it wrongly does so,
            // the pictures won't come, and the test then goes on to its expectations and fails
            // there instead of waiting on.
            list.record.WaitUntil([&](auto& entries) {
                auto isOver = [](auto& entry) { return entry.event == "EOL" || entry.event.starts_with("stop"); };
                auto isShown = [&](auto& entry) { return entry.number >= first; };
                return std::ranges::any_of(entries, isOver) || std::ranges::count_if(entries, isShown) >= count;
            });
        };
        // Nine is the film's last number. Fifteen entries from there on mean that it has stood for
        // over half a second behind the end, so the stream is released well after the option could
        // have had its effect.
        waitForPictures(9, 15);
        feed.isWanted.count_down();
        EXPECT_EQ(position.get(), S_OK);
        waitForPictures(300, 8);
        EXPECT_THAT(list.Runs(), testing::MatchesRegex("0-9 3[0-9]+-3[0-9]+"));
    }
}

// That stop lasts until then, or the position would be called off.
TEST(RemoteItem, FollowsTheTimedStopThatEndsWhileAPositionAwaitsIt) {
    LateFeed feed;
    OnePass list;
    list.Set("object::file.check_at_add", "false");
    list.Set("rate_control", "1");
    list.Add(LongFilm());
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(5);
    list.file->FilePlayStop(0.5);
    list.Add(feed.sender.Url("http"), "read_url.max_wait=3600000 open_url.max_wait=3600000", 0);
    auto position = std::async(std::launch::async, [&] { return list.playlist->PlaylistPosSet(0, 0, 0); });
    // left begins at 1, so the state is asked for at least once. The stop must be over and the
    // sender called before it may answer, or the stream could arrive during the stop.
    for (double left = 1; left > 0 || feed.sender.Callers() == 0; std::this_thread::yield())
        list.file->FileStateGet(nullptr, &left);
    feed.isWanted.count_down();
    EXPECT_EQ(position.get(), S_OK);
    list.record.WaitUntil([](auto& entries) { return entries.back().number >= 50; });
    EXPECT_THAT(list.Runs(), testing::MatchesRegex("0-[0-9]+ 3[0-9]+"));
}

// Its sender has hung up, does so once more at the next call, and keeps the one behind that waiting.
TEST(RemoteItem, HoldsUpNoBackgroundWhenItsListRewinds) {
    const Patience patience;
    std::latch isOver{1};
    std::atomic<int> callsBehindEnd{-1};
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50})));
    sender.seconds = 2;    // as the signal itself
    sender.forLaterCallers = "no signal";
    // The counter is -1 until the end of the list, so calls up to then aren't counted. The event
    // sets it to 0. The first call behind the end raises it to 1 and goes through, and the second
    // raises it to 2 and waits at the latch.
    sender.atHalf = [&] {
        if (callsBehindEnd >= 0 && ++callsBehindEnd > 1) isOver.wait();
    };
    TestList list;
    list.Set("loop", "false");
    list.Set("rate_control", "1");
    list.Set("object::file.check_at_add", "false");
    list.Add(sender.Url(), "out=20");
    list.listener->onEvent = [&](const std::string& event) {
        if (event == "EOL") callsBehindEnd = 0;
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    // Two outcomes let the test go on: the second call is held, or the list already stands at its
    // start. The place begins as 1, so a query that fails isn't taken for the start.
    WaitUntil([&] {
        double place = 1;
        return callsBehindEnd > 1 || (list.file->FilePosGet(&place) == S_OK && place == 0);
    });
    list.record.WaitForFrames(list.record.Frames().size() + 20);
    // The sender's thread may still be in its wait, and it has to leave that before the sender can
    // be destroyed.
    isOver.count_down();
}

// Until its turn another item may receive the feed, whose port only one can have.
TEST(RemoteItem, IsTakenWhileItsPortIsInUse) {
    const int other = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in address = stream_server::Local(0);
    socklen_t size = sizeof address;
    // Binding to port 0 lets the system choose a free one, and getsockname then tells which. The
    // socket stays open until the end of the test, so the port is in use both at the add and at
    // the stream's turn.
    bind(other, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(other, reinterpret_cast<sockaddr*>(&address), &size);
    const BStr url("udp://127.0.0.1:" + std::to_string(ntohs(address.sin_port)));
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 9));
    // The add has to succeed although the port can't be had at that moment. The failure belongs to
    // the stream's turn, where the list skips it and reports it once.
    EXPECT_EQ(list.playlist->PlaylistAdd(nullptr, url, u"out=1"), S_OK);
    list.Add(LongFilm(), Pictures(40, 49));
    EXPECT_EQ(list.Play(), "0-9 40-49");
    EXPECT_EQ(list.Count("openfailed 0x800700AA"), 1);
    close(other);
}

// Whoever comes to it late has a picture at once.
static std::string SignalToJoin() {
    // A key frame at each fifth picture means that a receiver which joins in the middle waits for
    // at most 0.2 s until it can decode. With rare key frames the tests below would lose pictures
    // to that wait and not to the port.
    const std::string video = "-c:v libx264 -preset ultrafast -g 5 -pix_fmt yuv420p";
    return ReadWholeFile(MakeClip({.name = "signal.ts", .firstNumber = 300, .video = video}));
}

// Both items need the same port, and the second would normally be opened while the first still
// plays. The list has to hand the port over without a report of a failed opening, and all three
// items have to reach their end.
TEST(RemoteItem, TakesThePortOverFromTheOneBeforeIt) {
    const Patience patience;
    const int port = stream_server::FreePort();
    stream_server::DatagramSender sender(SignalToJoin(), port, 4);
    OnePass list;
    for (int i = 0; i < 2; ++i) list.Add("udp://127.0.0.1:" + std::to_string(port), "out=1");
    list.Add(LongFilm(), Pictures(0, 9));
    list.Play();
    EXPECT_EQ(list.Count("EOF"), 3) << list.Runs();
    EXPECT_EQ(list.Count("openfailed 0x800700AA"), 0);
}

// The film behind its second place would play instead.
TEST(RemoteItem, TakesThePortFromWhatIsOnAir) {
    const Patience patience;
    for (const std::string scheme : {"udp", "rtp"}) {
        SCOPED_TRACE(scheme);
        const int port = stream_server::FreePort();
        const std::optional<uint16_t> rtp = scheme == "rtp" ? std::optional<uint16_t>(5) : std::nullopt;
        stream_server::DatagramSender sender(SignalToJoin(), port, 4, rtp);
        const std::string url = scheme + "://127.0.0.1:" + std::to_string(port);
        const TestClock clock;
        OnePass list;
        // This item has no range, so it keeps its port until it is made to leave. The second item
        // needs the same port and comes on air by a position in one case and by its start time in
        // the other.
        list.Add(url);
        list.Add(LongFilm());
        const auto second = list.Add(url, "out=1");
        ASSERT_TRUE(second);
        list.Add(LongFilm(), Pictures(0, 9));
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(10);
        if (scheme == "udp") {
            EXPECT_EQ(list.playlist->PlaylistPosSet(2, 0, 0), S_OK);
        } else {
            EXPECT_EQ(ScheduledList::StartAt(second, "12:01:00"), S_OK);
            TestClock::Set(Today("12:00:59.500"));
        }
        list.record.WaitForEvent("EOL");
        // The two ends are those of the second item and of the film behind it. The first item is
        // left in the middle and the film between them isn't played. If the second item couldn't
        // get the port, its end would be missing here.
        EXPECT_EQ(list.Count("EOF"), 2) << list.Runs();
        EXPECT_EQ(list.Count("openfailed 0x800700AA"), 0);
    }
}

// That one is open first, and waits. What comes on air before it needs the port sooner.
TEST(RemoteItem, TakesThePortFromTheNextItem) {
    const Patience patience;
    const int port = stream_server::FreePort();
    stream_server::DatagramSender sender(SignalToJoin(), port, 4);
    const std::string url = "udp://127.0.0.1:" + std::to_string(port);
    for (const std::string way : {"break", "news", "in a nested list"}) {
        SCOPED_TRACE(way);
        OnePass list;
        list.Set("rate_control", "1");
        const bool isNested = way == "in a nested list";
        const std::string film = Pictures(0, 149);    // the feed is called twice within it
        const ComPtr<IZItem> item = list.Add(isNested ? "" : LongFilm(), isNested ? "playlist" : film);
        if (isNested) item.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(film));
        const auto next = list.Add(url, "out=1").As<IZObject>();
        ASSERT_EQ(list.Start(), S_OK);
        // Waits until the next item is open, which is a state above eZS_Stopped. The feed that
        // needs the port sooner is added after that, or there would be nothing to take the port
        // from.
        WaitUntil([&] {
            eZState state = eZS_Closed;
            return SUCCEEDED(next->ObjectStateGet(&state)) && state > eZS_Stopped;
        });
        if (way == "break")
            EXPECT_EQ(item.As<IZBreaks>()->BreaksAdd(2, nullptr, BStr(url), u"out=1", nullptr), S_OK);
        else if (way == "news")
            EXPECT_EQ(item->FileNameSet(BStr(url), u"change_type=break out=1"), S_OK);
        else
            EXPECT_EQ(item.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(url), u"out=1"), S_OK);
        list.record.WaitForEvent("EOL");
        const auto frames = list.record.Frames();
        const auto shown = std::ranges::count_if(
            frames, [](const Record::Entry& frame) { return frame.number >= 300 && !(frame.flags & eZFF_Pause); });
        EXPECT_GT(shown, 40) << list.Runs();    // both times
    }
}

// It still has its port then.
TEST(RemoteItem, ComesBackWhileItFadesOut) {
    const Patience patience;
    const int port = stream_server::FreePort();
    stream_server::DatagramSender sender(SignalToJoin(), port, 4);
    const std::string url = "udp://127.0.0.1:" + std::to_string(port);
    for (const std::string way : {"by a client", "at its turn", "at that of its nested list"}) {
        SCOPED_TRACE(way);
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("loop", "true");
        list.Set("setpos_transition", "true");
        const bool isSent = way == "by a client", isNested = way.ends_with("list");
        const ComPtr<IZItem> feed = isNested ? list.Add("", "playlist") : list.Add(url, isSent ? "" : "out=1"),
                             film = list.Add(LongFilm(), Pictures(0, isSent ? 249 : 9));
        if (isNested) feed.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(url), u"out=1");
        for (const auto& item : {feed, film}) item.As<IZProps>()->PropsSet(u"transition_in::time", u"0.8");
        ASSERT_EQ(list.Start(), S_OK);
        // Goes to the film at index 1 and then back to the feed at index 0, with 10 pictures
        // before each step. In the other two ways this loop doesn't run, and the looping list is
        // left to come round to the feed by itself.
        for (int index = 1; isSent && index >= 0; --index) {
            list.record.WaitForFrames(list.record.Frames().size() + 10);
            EXPECT_EQ(list.playlist->PlaylistPosSet(index, 0, 0), S_OK);
            EXPECT_EQ(list.Index(), index);
        }
        if (!isSent) list.record.WaitForEvent("EOF", 4);
        const std::vector<std::string> events = list.record.Events();
        EXPECT_TRUE(std::ranges::none_of(events, [](auto& event) { return event.starts_with("openfailed"); }));
    }
}

// The item that comes next needs the port too, but not yet.
TEST(RemoteItem, FadesOutWhileAnotherItemAwaitsItsPort) {
    const Patience patience;
    const int port = stream_server::FreePort();
    stream_server::DatagramSender sender(SignalToJoin(), port, 4);
    const std::string url = "udp://127.0.0.1:" + std::to_string(port);
    OnePass list;
    list.Set("rate_control", "1");
    list.Add(url, "out=1");
    list.Add(LongFilm(), Pictures(0, 74)).As<IZProps>()->PropsSet(u"transition_in::time", u"6");
    list.Add(url, "out=1");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOF");
    list.record.WaitForFrames(list.record.Frames().size() + 30);
    const auto frames = list.record.Frames();
    EXPECT_GE(frames.back().number, 300);
    // Compares two frames that lie nine apart. If the port had been taken away, the feed's last
    // picture would stand in the fade and both would have the same number.
    EXPECT_NE(frames.back().number, frames[frames.size() - 10].number) << "it stands";
}

// A break that is over keeps its feed for the next pass of a short loop. The item that comes before that needs it
// sooner.
TEST(RemoteItem, TakesThePortFromABreakOfTheNextPass) {
    const Patience patience;
    const int port = stream_server::FreePort();
    stream_server::DatagramSender sender(SignalToJoin(), port, 4);
    const std::string url = "udp://127.0.0.1:" + std::to_string(port);
    OnePass list;
    list.Set("rate_control", "1");
    list.Set("loop", "true");
    const auto owner = list.Add(LongFilm(), Pictures(0, 9)).As<IZBreaks>();
    list.Add(LongFilm(), Pictures(100, 174));
    const auto feed = list.Add(url, "out=0.4").As<IZObject>();
    ASSERT_EQ(owner->BreaksAdd(0.2, nullptr, BStr(url), u"out=0.4", nullptr), S_OK);
    ASSERT_EQ(list.Start(), S_OK);
    WaitUntil([&] {    // before its turn
        eZState state = eZS_Closed;
        return SUCCEEDED(feed->ObjectStateGet(&state)) && state > eZS_Stopped;
    });
    // If the film's last picture 174 had already been shown, the item would have got the port at
    // its turn and not ahead of it.
    EXPECT_FALSE(list.Runs().ends_with("174")) << list.Runs();
}

// Also behind a film that ends between two frames of the output, whether the other list is read, sets the pace or
// pushes.
TEST(RemoteItem, HasTheSoundOfEachPictureBehindAnotherFrameRate) {
    using Sounds = std::map<int, std::vector<uint8_t>>;
    // Uncompressed sound can be compared byte by byte. A lossy codec could give other values after
    // a different beginning.
    const std::string film = MakeClip({.name = "exact.mov", .frames = 30, .sound = "-c:a pcm_s16le"}),
                      other = MakeClip({.frames = 22, .firstNumber = 300, .rate = 30000, .rateDivisor = 1001});
    const auto play = [](const std::string& target, const std::string& parameters) {
        OnePass list;
        // Both ways of playing convert to the same fixed format, so each frame covers the same
        // span of sound and the amounts of bytes can be compared.
        Z_VID_PROPS format{eZVF_Custom, eZFCC_UYVY, 320, 192, 0, eZI_Progressive, 5, 3, 25, eZST_Default, eZ3D_None};
        list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
        Sounds sounds;
        list.Watch([&](IZFrame* frame) {
            int32_t bytes = 0;
            uint8_t* sound = nullptr;
            frame->FrameAudioGetBytes(&bytes, &sound);
            // Pictures from 300 on belong to the clip before the film and are left out, as are
            // those without a number. If a number comes twice, the sound of its later frame is
            // kept.
            if (const int number = NumberOf(frame); number >= 0 && number < 300)
                sounds[number] = {sound, sound + bytes};
        });
        list.Add(target, parameters);
        EXPECT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        // The watcher writes into sounds, so the list is closed before the map is returned.
        list.Close();
        return sounds;
    };
    const Sounds own = play(film, "");
    for (const auto& [pace, parameters] : {std::pair("3", ""), {"4", ""}, {"2", "rate_control=1"}}) {
        SCOPED_TRACE(std::string(pace) + " " + parameters);
        TestList studio;
        studio.object->ObjectNameSet(u"studio of two rates");
        studio.Set("object::background", "");
        studio.Set("loop", "false");
        studio.Set("rate_control", pace);
        studio.Add(other);
        studio.Add(film);
        ASSERT_EQ(studio.Start(), S_OK);
        const Sounds relayed = play("nr://studio of two rates", parameters);
        // A comparison over an empty map would pass without saying anything. More than 25 of the
        // film's 30 pictures have to arrive, so some may be lost at the edges but not the bulk.
        EXPECT_GT(relayed.size(), 25);
        for (const auto& [number, sound] : relayed) EXPECT_TRUE(sound == own.at(number)) << number;
    }
}

// A list must refuse itself in each way that an item can come in: by an add, as news and as the
// background, and before its start as well as after it. The cases also vary the spelling: another
// scheme, other capitals, a slash at the end, and a prefix that has to match on both sides.
TEST(RemoteItem, CantPlayItsOwnList) {
    const struct {
        std::string own, prefix;
    } cases[] = {{"nr://studio ring", ""}, {"nolvaret://Studio Ring/", ""}, {"nr://studio ring", "ring_"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.own + " " + c.prefix);
        const BStr own(c.own);
        const std::string params = "external_access.prefix=" + c.prefix;
        const BStr now(params), asNews(params + " change_type=break");
        TestList studio, relay;
        for (TestList* list : {&studio, &relay}) list->Set("external_access.prefix", c.prefix);
        studio.object->ObjectNameSet(u"studio ring");
        relay.object->ObjectNameSet(u"relay ring");
        EXPECT_EQ(studio.playlist->PlaylistAdd(nullptr, own, now), E_INVALIDARG);
        const auto item = studio.Add("red").As<IZFile>();
        ASSERT_EQ(studio.Start(), S_OK);
        EXPECT_EQ(studio.playlist->PlaylistAdd(nullptr, own, now), E_INVALIDARG);
        EXPECT_EQ(item->FileNameSet(own, asNews), E_INVALIDARG);
        EXPECT_EQ(studio.playlist->PlaylistBackgroundSet(nullptr, own, now, nullptr), E_INVALIDARG);
        // The second list plays the studio, which is still allowed. From then on the studio may
        // not play that list either, as this would close a ring over two lists, although the name
        // is not its own.
        relay.Add(c.own, params);
        ASSERT_EQ(relay.Start(), S_OK);
        EXPECT_EQ(studio.playlist->PlaylistAdd(nullptr, u"nr://relay ring", now), E_INVALIDARG);
        EXPECT_EQ(item->FileNameSet(u"nr://relay ring", now), E_INVALIDARG);
    }
}

// Another item of its list can: it has ended by then.
TEST(RemoteItem, CantPlayAListThatPlaysItsOwnFilm) {
    TestList studio, relay;
    relay.object->ObjectNameSet(u"relay of the film");
    const ComPtr<IZItem> film = studio.Add("red");
    film.As<IZObject>()->ObjectNameSet(u"film in the ring");
    film.As<IZProps>()->PropsSet(u"object::external_access", u"true");
    ASSERT_EQ(studio.Start(), S_OK);
    relay.Add("nr://film in the ring");
    ASSERT_EQ(relay.Start(), S_OK);
    const char16_t* target = u"nr://relay of the film";
    for (const char16_t* when : {u"", u"change_type=next", u"change_type=break"})
        EXPECT_EQ(film.As<IZFile>()->FileNameSet(target, when), E_INVALIDARG) << ToUtf8(when);
    EXPECT_EQ(film.As<IZBreaks>()->BreaksAdd(3600, nullptr, target, nullptr, nullptr), E_INVALIDARG);
    // Accepted, since this is another item of the studio and not the film that the relay plays.
    EXPECT_EQ(studio.playlist->PlaylistAdd(nullptr, target), S_OK);
}

// The other list begins to play this one when it is already what comes next here. Their last picture would go round as
// fast as the machine allows.
TEST(RemoteItem, CountsAsSilentWhereItsListPlaysItself) {
    for (const std::string how : {"", " rate_control=1"}) {
        SCOPED_TRACE(how);
        TestList studio, relay;
        studio.object->ObjectNameSet(u"studio in a late ring");
        relay.object->ObjectNameSet(u"relay in a late ring");
        studio.Set("loop", "false");
        const auto film = studio.Add(LongFilm(), Pictures(0, 49)).As<IZFile>();
        studio.Add(LongFilm(), Pictures(100, 104));
        const auto other = relay.Add("red").As<IZFile>();
        ASSERT_EQ(relay.Start(), S_OK);
        ASSERT_EQ(studio.Start(), S_OK);
        // The limits differ on purpose. The studio's item gives up after 500 ms, while the relay
        // would wait for ten minutes, so the end has to come from the studio's own count of the
        // silence.
        const BStr next("change_type=next read_url.max_wait=500" + how), now("read_url.max_wait=600000" + how);
        ASSERT_EQ(film->FileNameSet(u"nr://relay in a late ring", next), S_OK);
        ASSERT_EQ(other->FileNameSet(u"nr://studio in a late ring", now), S_OK);
        studio.record.WaitForEvent("EOL");
        EXPECT_LT(studio.FramesBetween("start", "EOL"), 100);
    }
}

// Without a check at the add.
TEST(FirstItem, MayArriveBeforeTheStart) {
    TestList list;
    list.Set("object::background", "");    // whose frames may come first
    list.Set("object::file.check_at_add", "false");
    list.Set("loop", "false");
    const std::string path = MakeFile("arrives.mp4", "");
    std::filesystem::remove(path);
    list.Add(path);
    list.Add("red", "duration=0.2");
    std::filesystem::copy_file(MakeClip({.frames = 50}), path);
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.FramesBetween("switch to", "EOF"), 50);
}

// Both senders take the call and say nothing. At the start the list has to pass over one and then
// the other after 200 ms each, though opening may take ten minutes, and show the film as if they
// weren't there.
TEST(FirstItem, GivesWayAtAStartWhileItsSenderIsSilent) {
    const stream_server::Server first("", false), second("", false);
    OnePass list;
    list.Set("object::file.check_at_add", "false");
    for (const auto* sender : {&first, &second})
        list.Add(sender->Url(), "read_url.max_wait=200 open_url.max_wait=600000 duration=1");
    list.Add(LongFilm(), Pictures(0, 4));
    EXPECT_EQ(list.Play(), "0-4");
}

// The feed changes its codec while the step to it has begun, and is opened anew.
TEST(FirstItem, IsAwaitedWhereItsFeedIsLostAtTheStart) {
    const std::string next = ReadWholeFile(MakeClip(
        {.name = "next.ts", .frames = 50, .firstNumber = 300, .video = "-c:v libx264 -preset ultrafast -g 25"}));
    const std::string before =
        ReadWholeFile(MakeClip({.name = "before.ts", .frames = 100, .video = "-c:v mpeg2video -g 25 -b:v 4M"}));
    std::latch starts{1};
    stream_server::Server sender(before + next, false);
    sender.forLaterCallers = next;
    sender.atHalf = [&] { starts.wait(); };
    OnePass list;
    list.Set("object::background", "red");    // comes on air first
    list.Add(sender.Url(), "network.buffer_min=0.1 duration=1");
    list.listener->onEvent = [&, isFirst = true](const std::string& event) mutable {
        // The first condition keeps other events from using up isFirst, so the block runs at the
        // first switch and at no later one. There the sender is released, and the event is held
        // until the feed has been called again, which puts the loss inside the step.
        if (!event.starts_with("switch to") || !std::exchange(isFirst, false)) return;
        starts.count_down();
        WaitUntil([&] { return sender.Callers() > 1; });
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_THAT(list.Runs(), testing::MatchesRegex("30[0-9]-3[0-9]+"));
}

// The studio isn't there at the first start, so the list passes over its item and shows the film
// from picture 0. That result must not stick: at the second start the studio runs and has to be
// found, and its numbers begin at 100.
TEST(FirstItem, MayArriveBeforeTheNextStart) {
    TestList studio, list;
    studio.object->ObjectNameSet(u"late studio");
    studio.Set("rate_control", "1");
    studio.Add(LongFilm(), Pictures(100, 700));
    list.Set("object::background", "");
    list.Set("object::file.check_at_add", "false");
    list.Set("loop", "false");
    list.Add("nr://late studio", "duration=0.2");
    list.Add(LongFilm(), Pictures(0, 4));
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.record.Frames().at(0).number, 0);
    ASSERT_EQ(studio.Start(), S_OK);
    studio.record.WaitForFrames(1);
    // The record is cleared before the second start, so the first frame looked at below belongs to
    // that pass.
    list.record.Forget();
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
    EXPECT_GE(list.record.Frames().at(0).number, 100);
}
