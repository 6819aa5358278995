// The list does one step at a time, for all threads; and items that share, borrow or copy their objects.
#include <arpa/inet.h>
#include <poll.h>
#include <unistd.h>

#include <barrier>
#include <future>
#include <latch>
#include <set>
#include <thread>

#include "tests/framework/Gate.h"
#include "tests/playlist/PictureRuns.h"

using namespace nolvaret;

namespace {

// Hears of the end of an item before the list acts on it.
class EndWatcher final : public Plugin {
public:
    explicit EndWatcher(std::function<void()> watch) : Plugin(Frames), watch_(std::move(watch)) {}
    // The callback runs inside this call, so whoever delivers the end waits until it has returned.
    // AnEndThatAStopOvertakesComesAgain relies on that to get a whole stop in before the end is
    // acted on.
    HRESULT OnMediaEnd(int64_t, IUnknown*, uint32_t) override {
        watch_();
        return S_OK;
    }

private:
    std::function<void()> watch_;
};

// Asks the object inside the item for the receiver of its packer, with no interest in the receiver
// itself, and counts only S_OK as being on air. The item must still have an inner object with that
// interface, as the result is used unchecked.
bool IsOnAir(const ComPtr<IZItem>& item) {
    return ResolveInnerObject(item.Get()).As<IZPacker_I>()->PackerReceiverGet_I(nullptr, nullptr) == S_OK;
}

// Puts an object that already exists into the list, where OnePass::Add takes a path. A failed add
// is reported by EXPECT_EQ but doesn't end the test, so the caller then gets whatever the list
// left in item.
ComPtr<IZItem> AddObject(IZPlaylist* list, IUnknown* object, const char16_t* params = nullptr) {
    ComPtr<IZItem> item;
    EXPECT_EQ(list->PlaylistAdd(object, nullptr, params, nullptr, item.Put()), S_OK);
    return item;
}

// Takes connections into its queue, and never answers.
struct SilentServer {
    // The order matters: bind picks the port, listen lets clients connect, and getsockname writes
    // the chosen port back into address, from which Url() reads it. Nothing calls accept. The
    // system completes the connection from the backlog of 16, so a client gets through, sends its
    // request and then waits for an answer.
    SilentServer() {
        socklen_t size = sizeof address;
        EXPECT_EQ(bind(socket, reinterpret_cast<sockaddr*>(&address), size), 0);
        EXPECT_EQ(listen(socket, 16), 0);
        getsockname(socket, reinterpret_cast<sockaddr*>(&address), &size);
    }
    ~SilentServer() { close(socket); }
    // The port is kept in network byte order, as getsockname delivers it, and has to be turned
    // round for the text.
    std::string Url() const { return "http://127.0.0.1:" + std::to_string(ntohs(address.sin_port)) + "/a.ts"; }

    // The member hides the system function of the same name within the struct, hence the leading
    // colons.
    const int socket = ::socket(AF_INET, SOCK_STREAM, 0);
    // Port 0 asks the system for any free one, so that several servers, or test runs side by side,
    // don't collide. The loopback address keeps it off the network.
    sockaddr_in address{AF_INET, 0, {htonl(INADDR_LOOPBACK)}, {}};
};

}    // namespace

// A film is decoded from its last key frame on. What is on air plays on until the first picture is there.
TEST(PlaylistSteps, IntoTheMiddleOfAFilmLetNoPictureStand) {
    // At 25 pictures a second this is a film of ten seconds, and a key frame interval of 250
    // leaves it with the one at its beginning. To show picture 230, 230 others have to be decoded
    // first, which takes long enough for a gap to be seen.
    const std::string film = MakeClip({.name = "one-key.mp4",
                                       .frames = 250,
                                       .width = 1280,
                                       .height = 768,
                                       .video = "-c:v libx264 -preset ultrafast -g 250 -pix_fmt yuv420p"});
    // Both rounds lead to the same place in different ways: once the film begins at 0 and the
    // position is 9.2, once the film itself begins at 9.2 and the position is 0. 9.2 s is picture
    // 230, and out=9.8 ends before picture 245, so 230-244 is due.
    for (const std::string in : {"0", "9.2"}) {
        SCOPED_TRACE(in);
        OnePass list;
        list.Set("rate_control", "1");
        list.Add(LongFilm());
        list.Add(film, "in=" + in + " out=9.8");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(10);
        ASSERT_EQ(list.playlist->PlaylistPosSet(1, in == "0" ? 9.2 : 0, 0), S_OK);
        list.record.WaitForEvent("EOL");
        // The pattern has room for exactly two unbroken runs. Where the first film is left depends
        // on timing, so its last number is open, but a picture between that one and 230 would fail
        // the match.
        EXPECT_THAT(list.Runs(), testing::MatchesRegex("0-[0-9]+ 230-244"));
    }
}

// Whether two starts really overlap is a matter of luck, so it is tried twenty times, with a new
// list in each round.
TEST(PlaylistSteps, TwoStartsAtOnceAreOne) {
    for (int round = 0; round < 20; ++round) {
        OnePass list;
        list.Add("red");
        // Holds both threads until the second has arrived, so that the two calls are made as close
        // together as possible.
        std::barrier both(2);
        auto start = [&] {
            both.arrive_and_wait();
            list.Start();
        };
        std::future<void> other = std::async(std::launch::async, start);
        start();
        // Both starts have to be back before the events are counted, or a second "start" could
        // still be on its way.
        other.get();
        ASSERT_EQ(list.Count("start"), 1);
    }
}

// The stop is sent from within the start, by a handler that holds the start up. Had it come in
// between, the start would have ended with the list running; so a list that stands stopped at the
// end shows the order.
TEST(PlaylistSteps, AStopDuringAStartComesBehindIt) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add("red");
    list.object->ObjectStart();
    item.As<IZObject>()->ObjectClose();    // so that the start has to open it
    std::promise<HRESULT> stop;
    const auto listener = ComPtr<Listener>::Attach(new Listener(Record()));
    // Acts on the first "start" only. The exchange is evaluated just for that event, so others
    // leave the flag alone.
    listener->onEvent = [&, isStopped = false](const std::string& event) mutable {
        if (event != "start" || std::exchange(isStopped, true)) return;
        // The handler can't make the call itself or wait for it: the stop has to wait for the
        // start, and the start waits for this synchronous handler. So a detached thread makes it
        // and hands its result over by the promise.
        std::thread([&] { stop.set_value(list.file->FilePlayStop(0)); }).detach();
        std::this_thread::sleep_for(std::chrono::milliseconds(200));    // its chance to come in between
    };
    // The handler has to run inside the start that raises the event. Told asynchronously, it would
    // sleep on a thread of its own and hold nothing up.
    ResolveInnerObject(item.Get()).As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
    item.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
    ASSERT_EQ(list.Start(), S_OK);
    // Also keeps the detached thread from using the promise and the list when they are gone, as it
    // holds both by reference.
    ASSERT_EQ(stop.get_future().get(), S_OK);
    EXPECT_EQ(list.State(), eZS_Stopped);
    EXPECT_FALSE(IsOnAir(item));
}

// At the end of the first film, and before the list can act on it, another thread moves the list
// back to 0.2 s, which is picture 5. The film plays on as 5-9, and only its second end leads to
// 20-24.
TEST(PlaylistSteps, ASeekDuringAnEndWins) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 9));
    list.Add(LongFilm(), Pictures(20, 24));
    list.listener->onEvent = [&](const std::string& event) {
        // The count already includes the event that is being told, so it is 1 at the first end
        // only. At the second it is 2, and the seek isn't repeated. The get() keeps the handler
        // inside until the seek is done.
        if (event == "EOF" && list.Count("EOF") == 1)
            std::async(std::launch::async, [&] { list.playlist->PlaylistPosSet(0, 0.2, 0); }).get();
    };
    EXPECT_EQ(list.Play(), "0-9 5-9 20-24");
}

// As one that takes away a mark which has come.
TEST(PlaylistSteps, BehindACommandThatItsHandlerRemovesTheListGoesOn) {
    // The list holds films 0 and 20 at indices 0 and 1, the command at 2, and films 40 and 60 at 3
    // and 4. The second number of a removal says how many further entries go too: (2, 1) takes the
    // command and film 40, (1, 1) film 20 and the command.
    const struct {
        const char* name;
        const char16_t* command;
        std::function<void(OnePass&)> act;    // on two films, the command, and two more films
        // The same removal shows differently by direction. Without film 40, forward play goes from
        // 24 to 60; backwards, film 40 has already played when the command comes and so stays in
        // the runs. For film 20 it is the other way round.
        const char *forward, *backward;
    } cases[] = {
        {"a mark", u"mark", [](OnePass& list) { list.playlist->PlaylistRemoveByIndex(2, 0); }, "0-4 20-24 40-44 60-64",
         "64-60 44-40 24-20 4-0"},
        {"a pause", u"pause_last", [](OnePass& list) { list.playlist->PlaylistRemoveByIndex(2, 0); },
         "0-4 20-24 40-44 60-64", "64-60 44-40 24-20 4-0"},
        {"and the film behind it", u"mark", [](OnePass& list) { list.playlist->PlaylistRemoveByIndex(2, 1); },
         "0-4 20-24 60-64", "64-60 44-40 24-20 4-0"},
        {"and the film before it", u"mark", [](OnePass& list) { list.playlist->PlaylistRemoveByIndex(1, 1); },
         "0-4 20-24 40-44 60-64", "64-60 44-40 4-0"},
        {"and puts a film there", u"mark",
         [](OnePass& list) {
             // The new film takes the index of the command. It therefore lies next in both
             // directions, between 24 and 40 forwards and between 40 and 24 backwards.
             list.playlist->PlaylistRemoveByIndex(2, 0);
             list.Add(LongFilm(), Pictures(80, 84), 2);
         },
         "0-4 20-24 80-84 40-44 60-64", "64-60 44-40 84-80 24-20 4-0"},
    };
    for (const auto& c : cases)
        for (const bool isForward : {true, false}) {
            SCOPED_TRACE(c.name + std::string(isForward ? "" : ", backwards"));
            OnePass list;
            for (int first : {0, 20, 40, 60}) list.Add(LongFilm(), Pictures(first, first + 4));
            // The command is added last but goes between films 20 and 40 by its index.
            int32_t index = 2;
            ASSERT_EQ(list.playlist->PlaylistCommandAdd(c.command, u"0.1", nullptr, &index, nullptr), S_OK);
            // Position -1 takes the list to its end, so that backwards play begins with picture 64
            // and comes to the command from the other side.
            if (!isForward) {
                ASSERT_EQ(list.file->FileRateSet(-1), S_OK);
                ASSERT_EQ(list.file->FilePosSet(-1, 0), S_OK);
            }
            list.listener->onEvent = [&, isDone = false](const std::string& event) mutable {
                // The handler acts once. A second announcement, should there be one, would
                // otherwise remove whatever has moved up to that index.
                if (event == "playlist-command" && !std::exchange(isDone, true)) c.act(list);
            };
            EXPECT_EQ(list.Play(), isForward ? c.forward : c.backward);
        }
}

// The list stands on the film then.
TEST(PlaylistSteps, ACommandInFrontOfAMissingFilmRunsOnce) {
    OnePass list;
    // Lets a path that doesn't exist into the list, so that it fails when the list starts and not
    // when it is added.
    list.Set("object::file.check_at_add", "false");
    ASSERT_EQ(list.playlist->PlaylistCommandAdd(u"mark", u"0.1", nullptr, nullptr, nullptr), S_OK);
    list.Add("/nowhere.mp4");
    // The first of these starts passes the command and then fails at the film. The second begins
    // at the film, so the command isn't run again, and the count below stays at 1 even after the
    // list has played through.
    for (int tries = 0; tries < 2; ++tries) EXPECT_TRUE(FAILED(list.Start()));
    list.Add(LongFilm(), Pictures(0, 4));
    EXPECT_EQ(list.Play(), "0-4");
    EXPECT_EQ(list.Count("playlist-command"), 1);
}

// As a client does that keeps only what is to come. A pause behind it still shows its last picture.
TEST(PlaylistSteps, AHandlerMayRemoveWhatHasJustEnded) {
    // The list holds film 0, film 20, the command and film 40. The handler acts when film 20 has
    // ended and removes index 1, alone or with the command behind it.
    const struct {
        const char* event;
        const char16_t* command;
        int32_t more;    // entries that go with it
        const char* runs;
        // The one picture that may carry the pause flag. With only the film removed, the pause
        // still shows 24. If the command goes as well, its pause falls on the first picture of the
        // next film, which gives "40 40-44". With -1 no picture may be flagged.
        int stands;    // in the pause
    } cases[] = {{"EOF", u"mark", 0, "0-4 20-24 40-44", -1},
                 {"EOF", u"pause_last", 0, "0-4 20-24 40-44", 24},
                 {"playlist-command", u"mark", 0, "0-4 20-24 40-44", -1},
                 {"playlist-command", u"pause_last", 0, "0-4 20-24 40-44", 24},
                 {"playlist-command", u"pause_last", 1, "0-4 20-24 40 40-44", 40},
                 {"switch from", u"stop", 0, "0-4 20-24 40-44", -1}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.event + (" " + ToUtf8(c.command)));
        OnePass list;
        for (int first : {0, 20}) list.Add(LongFilm(), Pictures(first, first + 4));
        ASSERT_EQ(list.playlist->PlaylistCommandAdd(c.command, u"0.1", nullptr, nullptr, nullptr), S_OK);
        list.Add(LongFilm(), Pictures(40, 44));
        list.listener->onEvent = [&, ends = 0, isDone = false](const std::string& event) mutable {
            // Counts before it compares, so that the second "EOF" itself can be the event to act
            // on. The other events are waited for from there on, which skips those that belong to
            // film 0.
            ends += event == "EOF";
            if (ends == 2 && event == c.event && !std::exchange(isDone, true))
                list.playlist->PlaylistRemoveByIndex(1, c.more);
        };
        EXPECT_EQ(list.Play(), c.runs);
        EXPECT_EQ(list.Count("playlist-command"), 1);
        // Announced once and executed once: the event of the execution carries the command and its
        // parameter, such as "mark 0.1".
        EXPECT_EQ(list.Count(ToUtf8(c.command) + " 0.1"), 1);
        // A frame counts as paused only if it has the whole of the eZFF_Pause mask, not just a
        // part of it.
        for (const Record::Entry& frame : list.record.Frames())
            EXPECT_TRUE((frame.flags & eZFF_Pause) != eZFF_Pause || frame.number == c.stands) << frame.number;
    }
}

// It is no longer where the list stood: a command that was announced there isn't executed.
TEST(PlaylistSteps, AHandlerOfACommandMaySendTheListElsewhere) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 4));
    ASSERT_EQ(list.playlist->PlaylistCommandAdd(u"pause_last", u"0", nullptr, nullptr, nullptr), S_OK);
    for (int first : {20, 40}) list.Add(LongFilm(), Pictures(first, first + 4));
    list.listener->onEvent = [&](const std::string& event) {
        // Index 0 is film 0, 1 the pause, 2 film 20 and 3 film 40. Going to 3 from the
        // announcement drops the pause and passes over film 20.
        if (event == "playlist-command") list.playlist->PlaylistPosSet(3, 0, 0);
    };
    EXPECT_EQ(list.Play(), "0-4 40-44");
}

TEST(PlaylistSteps, AHandlerMayRemoveAnItemWhoseTurnComes) {
    // The number says how many entries go with film 20. With 0 the list goes on with film 40, with
    // 1 that one is gone too and film 60 follows.
    for (const auto& [more, runs] : {std::pair{0, "0-4 40-44 60-64"}, {1, "0-4 60-64"}}) {
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 4));
        const ComPtr<IZItem> next = list.Add(LongFilm(), Pictures(20, 24));
        for (int first : {40, 60}) list.Add(LongFilm(), Pictures(first, first + 4));
        // A command at position 0 of the item's own breaks is announced as the item's turn comes,
        // before its first picture. Removed there, the item must not show even picture 20.
        ASSERT_EQ(next.As<IZBreaks>()->BreaksCommandAdd(0, u"mark", nullptr, nullptr, nullptr), S_OK);
        list.listener->onEvent = [&](const std::string& event) {
            if (event == "playlist-command") list.playlist->PlaylistRemoveByIndex(1, more);
        };
        EXPECT_EQ(list.Play(), runs);
    }
}

// Film 0 is removed at picture 4, and the handler of that removal changes the list once more. By
// then the indices have moved up: film 20 is 0, film 40 is 1 and film 60 is 2. So a further
// removal of 0 leads to film 40, and position 2 to film 60.
TEST(PlaylistSteps, AHandlerOfARemovalMayChangeWhatFollows) {
    const std::pair<std::function<void(TestList&)>, const char*> cases[] = {
        {[](TestList& list) { list.playlist->PlaylistRemoveByIndex(0, 0); }, "0-4 40-44 60-64"},
        {[](TestList& list) { list.playlist->PlaylistPosSet(2, 0, 0); }, "0-4 60-64"},
    };
    for (const auto& [change, runs] : cases) {
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 249));
        for (int first : {20, 40, 60}) list.Add(LongFilm(), Pictures(first, first + 4));
        list.listener->onEvent = [&, isDone = false](const std::string& event) mutable {
            // The removal made by the first case raises this event again. Without the flag the
            // handler would go on removing until the list is empty.
            if (event.starts_with("playlist_remove") && !std::exchange(isDone, true)) change(list);
        };
        AtPicture(list, 4, [&] { list.playlist->PlaylistRemoveByIndex(0, 0); });
        EXPECT_EQ(list.Play(), runs);
    }
}

// Once: the command behind it has had its turn.
TEST(PlaylistSteps, WhatTheHandlerOfACommandPutsBehindTheFilmOnAirComesNext) {
    // Index -1 stands for the item on air. Its position is 0 here, so films 80 and 100 go to 1 and
    // 2 and push both commands behind them. The list must go on with film 80 and not run the
    // commands again when it comes to them.
    const auto add = [](TestList& list) {
        int32_t index = -1;
        ComPtr<IZItem> onAir;
        list.playlist->PlaylistGetByIndex(-1, nullptr, nullptr, onAir.Put());
        onAir->ItemPosGet(nullptr, &index);
        for (int first : {80, 100}) list.Add(LongFilm(), Pictures(first, first + 4), ++index);
    };
    // Moves the entry at index 4, film 40, up by three to index 1, right behind the film on air.
    // The run then is 0-4 40-44 20-24.
    const auto move = [](TestList& list) { list.playlist->PlaylistReorder(4, -3); };
    const struct {
        const char16_t* command;
        // Either the announcement, which comes before the command is executed, or the event of the
        // execution itself. In the latter the time may have been written anew: "0.1" is told as
        // "0.100" for a pause or a stop.
        const char* event;
        std::function<void(TestList&)> act;
        const char* runs;
    } cases[] = {{u"mark", "playlist-command", add, "0-4 80-84 100-104 20-24 40-44"},
                 {u"mark", "mark 0.1", add, "0-4 80-84 100-104 20-24 40-44"},
                 {u"pause", "pause 0.100", add, "0-4 80 80-84 100-104 20-24 40-44"},
                 {u"pause_last", "playlist-command", add, "0-4 80-84 100-104 20-24 40-44"},
                 {u"stop", "stop 0.100", add, "0-4 80-84 100-104 20-24 40-44"},
                 {u"mark", "playlist-command", move, "0-4 40-44 20-24"}};
    for (const auto& c : cases)
        for (const bool isDynamic : {false, true}) {
            SCOPED_TRACE(ToUtf8(c.command) + ", " + c.event + (isDynamic ? ", dynamic" : ""));
            OnePass list;
            list.Set("dynamic", isDynamic ? "true" : "false");
            list.Add(LongFilm(), Pictures(0, 4));
            // The second command shows that what lies behind the one being handled still has its
            // turn. Each is announced once, which makes the two counted below, although the new
            // films now stand in front of both.
            for (const char16_t* command : {c.command, u"nothing"})
                ASSERT_EQ(list.playlist->PlaylistCommandAdd(command, u"0.1", nullptr, nullptr, nullptr), S_OK);
            for (int first : {20, 40}) list.Add(LongFilm(), Pictures(first, first + 4));
            list.listener->onEvent = [&, isDone = false](const std::string& event) mutable {
                if (event == c.event && !std::exchange(isDone, true)) c.act(list);
            };
            EXPECT_EQ(list.Play(), c.runs);
            EXPECT_EQ(list.Count("playlist-command"), 2);
        }
}

// In a list of one film the command is passed each time the film comes round again. In the other
// case the film before the command is skipped from the second pass on, and film 20 keeps the loop
// going; the command must still have its turn.
TEST(PlaylistSteps, ACommandRunsInEveryPassBehindAFilmThatComesAgainOrIsLeftOut) {
    for (const bool isLeftOut : {false, true}) {
        SCOPED_TRACE(isLeftOut);
        OnePass list;
        list.Set("loop", "true");
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
        ASSERT_EQ(list.playlist->PlaylistCommandAdd(u"mark", u"0.1", nullptr, nullptr, nullptr), S_OK);
        if (isLeftOut) {
            list.Add(LongFilm(), Pictures(20, 24));
            AtPicture(list, 2, [&] { film.As<IZProps>()->PropsSet(u"skip", u"true"); });
        }
        ASSERT_EQ(list.Start(), S_OK);
        // Three announcements need three passes, so one that came by chance in the first pass
        // isn't enough.
        list.record.WaitForEvent("playlist-command", 3);
    }
}

// The list has gone on by then, and closes it behind the handler.
TEST(PlaylistSteps, AHandlerOfAnItemsEndMayAskForItAgain) {
    // Three ways to want the item back while it is being closed: a position by its index, a
    // position by the item itself, and moving it behind the entry that is now on air.
    const std::function<HRESULT(TestList&, IZItem&)> cases[] = {
        [](TestList& list, IZItem&) { return list.playlist->PlaylistPosSet(0, 0.2, 0); },
        [](TestList&, IZItem& item) { return item.FilePosSet(0.2, 0); },
        [](TestList& list, IZItem&) { return list.playlist->PlaylistReorder(0, 1); },
    };
    for (const auto& ask : cases) {
        OnePass list;
        const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
        for (const char* still : {"red", "green"}) list.Add(still);
        std::promise<HRESULT> asked;
        const auto listener = ComPtr<Listener>::Attach(new Listener(Record()));
        listener->onEvent = [&, isDone = false](const std::string& event) mutable {
            // Told synchronously, so the close of the item can't finish before this handler
            // returns. The loop below waits until that close has begun, and only then is the item
            // asked for. The call has to come back without waiting for the close.
            if (event != "EOF stop" || std::exchange(isDone, true)) return;
            while (!CCoZItem::Of(item.Get())->Record()->use.IsClosing()) std::this_thread::yield();
            asked.set_value(ask(list, *item.Get()));
        };
        item.As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
        item.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
        ASSERT_EQ(list.Start(), S_OK);
        EXPECT_EQ(asked.get_future().get(), S_OK);
        // The list may not try to open the item while its close is still going on; that would be
        // told by this failure. The next test is the opposite case, where just this event is
        // expected.
        EXPECT_EQ(list.Count("openfailed 0x800700AA"), 0);
        // The list was declared first and so would be destroyed last. It is closed here while the
        // promise and the listener, which the handler uses, still exist.
        list.Close();
    }
}

// Which is its close, and goes on only when the call has come back.
TEST(PlaylistSteps, AHandlerOfAnItemsStopMayAskForIt) {
    // Unlike the end in the test before, the "stop" is told from within the close. The position is
    // accepted, but the item can't be opened while its own close waits for the handler, so the
    // list reports the failure and the test waits for that.
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 9));
    for (const char* still : {"red", "green"}) list.Add(still);
    std::promise<void> asked;
    const auto listener = ComPtr<Listener>::Attach(new Listener(Record()));
    listener->onEvent = [&, isDone = false](const std::string& event) mutable {
        if (!event.starts_with("stop") || std::exchange(isDone, true)) return;
        list.playlist->PlaylistPosSet(0, 0.2, 0);
        asked.set_value();
    };
    item.As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
    item.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
    ASSERT_EQ(list.Start(), S_OK);
    // Set only after the position call has returned, so this also shows that the call doesn't wait
    // for the close.
    asked.get_future().get();
    list.record.WaitForEvent("openfailed 0x800700AA");
    list.Close();
}

// Only what has played in between stops again.
TEST(PlaylistSteps, AHandlerOfAStopIsntToldThatItStopsOnceMore) {
    // The number is how often "stop 0.000" is told altogether. A stop or close from within the
    // handler changes nothing that still plays, so it stays at 1. A start followed by a stop gives
    // a new stop each time: the first and second are answered that way, the third ends it, which
    // makes 3.
    const struct {
        const char* sync;
        std::function<void(IZFile&)> call;
        int stops;
    } cases[] = {{"true", [](IZFile& file) { file.FilePlayStop(0); }, 1},
                 {"false", [](IZFile& file) { file.FilePlayStop(0); }, 1},
                 {"true", [](IZFile& file) { QueryFor<IZObject>(&file)->ObjectClose(); }, 1},
                 {"true", [](IZFile& file) { file.FilePlayStart(), file.FilePlayStop(0); }, 3}};
    for (const bool isItem : {false, true})
        for (const auto& c : cases) {
            OnePass list;
            const ComPtr<IZItem> item = list.Add("red");
            ASSERT_EQ(list.object->ObjectStart(), S_OK);
            // The same rules are tried on the list itself and on the object inside its item.
            const ComPtr<IZFile> file = isItem ? ResolveInnerObject(item.Get()).As<IZFile>() : list.file;
            Record record;
            const auto listener = ComPtr<Listener>::Attach(new Listener(record));
            listener->onEvent = [&, stops = 0](const std::string& event) mutable {
                // Counts only this event, as the right-hand side isn't evaluated for others. The
                // third one returns at once, or the case that starts again would go on for ever.
                if (event != "stop 0.000" || ++stops == 3) return;
                c.call(*file.Get());
                file.As<IZObject>()->ObjectCommandExecute(u"mark", nullptr, nullptr, nullptr);    // behind its events
            };
            file.As<IZProps>()->PropsSet(u"object::on_event.sync", BStr(c.sync));
            file.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
            ASSERT_EQ(file->FilePlayStop(0), S_OK);
            // The mark is sent after the handler's own call, so whatever that call tells lies
            // before it in the record. Once it is there, the stops can be counted.
            record.WaitForEvent("mark");
            EXPECT_THAT(record.Events(), testing::Contains("stop 0.000").Times(c.stops)) << isItem << &c - cases;
            // The list outlives the record and the listener of this round, so the callback is
            // taken away before they go.
            file.As<IZObject>()->ObjectCallbackSet(nullptr, 0);
        }
}

// The command is announced under the name of the event.
TEST(PlaylistSteps, AHandlerOfAStopMayExecuteThatCommand) {
    for (const char* sync : {"true", "false"})
        for (const bool isItem : {false, true}) {
            OnePass list;
            const ComPtr<IZItem> item = list.Add("red");
            ASSERT_EQ(list.object->ObjectStart(), S_OK);
            const ComPtr<IZObject> object = isItem ? ResolveInnerObject(item.Get()).As<IZObject>() : list.object;
            Record record;
            const auto listener = ComPtr<Listener>::Attach(new Listener(record));
            // Each execution of "stop" is announced by an event that begins with "stop" too, and
            // so comes to this handler again. If that led to a further execution every time, it
            // would never end. The mark is sent once and closes the record.
            listener->onEvent = [&, isFirst = true](const std::string& event) mutable {
                if (!event.starts_with("stop")) return;
                object->ObjectCommandExecute(u"stop", u"", nullptr, nullptr);
                if (std::exchange(isFirst, false)) object->ObjectCommandExecute(u"mark", u"", nullptr, nullptr);
            };
            object.As<IZProps>()->PropsSet(u"object::on_event.sync", BStr(sync));
            object->ObjectCallbackSet(listener.Get(), 0);
            ASSERT_EQ(object.As<IZFile>()->FilePlayStop(0), S_OK);
            record.WaitForEvent("mark");
            // Leaves room for the stop, one announcement of the command and the mark. More would
            // mean that the handler had been called for its own command again and again.
            EXPECT_LE(record.Events().size(), 3u);
            object->ObjectCallbackSet(nullptr, 0);
        }
}

// It comes when that item is opened ahead of its turn, for which these calls wait.
TEST(PlaylistSteps, AHandlerOfTheNextItemsStartMayMoveTheList) {
    // The film that starts ahead of its turn is at index 2. It is given a new position, the list
    // is sent to it, or the film between is removed. All three must end with that film, so the
    // check asks only for the last picture, 49; with a position of 0.2 s its run may well begin at
    // 45.
    const std::function<HRESULT(TestList&, IZItem&)> cases[] = {
        [](TestList&, IZItem& next) { return next.FilePosSet(0.2, 0); },
        [](TestList& list, IZItem&) { return list.playlist->PlaylistPosSet(2, 0, 0); },
        [](TestList& list, IZItem&) { return list.playlist->PlaylistRemoveByIndex(1, 0); },
    };
    for (const auto& move : cases) {
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 9));
        list.Add(LongFilm(), Pictures(20, 29));
        const ComPtr<IZItem> next = list.Add(LongFilm(), Pictures(40, 49));
        std::promise<HRESULT> moved;
        const auto listener = ComPtr<Listener>::Attach(new Listener(Record()));
        listener->onEvent = [&, isDone = false](const std::string& event) mutable {
            if (event == "start" && !std::exchange(isDone, true)) moved.set_value(move(list, *next.Get()));
        };
        next.As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
        next.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
        EXPECT_THAT(list.Play(), testing::EndsWith("-49"));
        // The promise is set after the call has returned, so a call that hangs in the handler
        // would be seen here too.
        EXPECT_EQ(moved.get_future().get(), S_OK);
    }
}

TEST(PlaylistSteps, AHandlerOfTheNextItemsStartMayHang) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 9));
    list.Add(LongFilm(), Pictures(20, 29));
    const ComPtr<IZItem> next = list.Add(LongFilm(), Pictures(40, 49));
    // Shared with the handler, which holds its own copy. The handler may still be inside the gate
    // when the test function ends, and the gate must live until it has left.
    const auto gate = std::make_shared<Gate>();
    const auto listener = ComPtr<Listener>::Attach(new Listener(Record()));
    listener->onEvent = [gate](const std::string& event) {
        if (event == "start") gate->Pass();
    };
    next.As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
    next.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
    // The gate is still closed here. The list has to play all three films to their end although
    // the third one's "start" was never answered; the handler is let go only afterwards.
    EXPECT_EQ(list.Play(), "0-9 20-29 40-49");
    gate->Open();
}

// The list is closed once that returns, before anything else, and can be started anew.
TEST(PlaylistSteps, AHandlerThatHangsInAStepKeepsNoClose) {
    // Three kinds of step: a change of item, a pause and the end of the list. For the pause the
    // call that hangs is FilePlayPause, for the others it is the start.
    for (const std::string hangsIn : {"switch to", "pause 0.000", "EOL"}) {
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 4));
        Gate gate;
        list.listener->onEvent = [&, isDone = false](const std::string& event) mutable {
            if (event == hangsIn && !std::exchange(isDone, true)) gate.Pass();
        };
        auto move = [&] { return hangsIn == "pause 0.000" ? list.file->FilePlayPause(0) : list.Start(); };
        const std::future<HRESULT> moved = std::async(std::launch::async, move);
        gate.WaitInside();
        // Has to return while the handler is still inside. The close can't be carried out yet, so
        // it is left to be done when the step is over.
        EXPECT_EQ(list.object->ObjectClose(), S_OK);
        // Needs a thread of its own, because it has to wait for the hanging step and can return
        // only after the gate opens in the next line.
        std::future<HRESULT> started = std::async(std::launch::async, [&] { return list.object->ObjectStart(); });
        gate.Open();
        EXPECT_EQ(started.get(), S_OK);
        // Its result isn't checked, as the step was overtaken by the close.
        moved.wait();
        int32_t count = -1;
        EXPECT_EQ(list.playlist->PlaylistGetCount(&count, nullptr), S_OK);
        // An empty list shows that the close was really carried out, and before the start: the
        // film added at the top is gone.
        EXPECT_EQ(count, 0);
        list.record.Forget();
        list.Add(LongFilm(), Pictures(20, 24));
        EXPECT_EQ(list.Play(), "20-24");
    }
}

// While the first start hangs in its handler, two other clients call. An add can't be done without
// the lock, so it fails rather than wait without end. A start returns S_OK at once and is carried
// out behind the hanging step.
TEST(PlaylistSteps, AHandlerThatHangsInAStepKeepsNoOtherClient) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 4));
    Gate gate;
    list.listener->onEvent = [&, isDone = false](const std::string& event) mutable {
        if (event == "switch to" && !std::exchange(isDone, true)) gate.Pass();
    };
    const std::future<HRESULT> started = std::async(std::launch::async, [&] { return list.Start(); });
    gate.WaitInside();
    const auto add = [&] { return list.playlist->PlaylistAdd(nullptr, BStr(LongFilm()), u"out=0.2"); };
    std::future<HRESULT> added = std::async(std::launch::async, add);
    std::future<HRESULT> runs = std::async(std::launch::async, [&] { return list.Start(); });
    for (std::future<HRESULT>* call : {&added, &runs})
        EXPECT_EQ(call->wait_for(std::chrono::seconds(30)), std::future_status::ready);
    gate.Open();
    EXPECT_EQ(added.get(), Z_E_LOCK_GIVEN_UP);
    EXPECT_EQ(runs.get(), S_OK);    // and comes behind that step
    started.wait();
    list.record.WaitForEvent("EOL");
    // The refused film would have played as a second "0-4", as its out=0.2 gives the same five
    // pictures. One run alone shows that nothing of it was left in the list.
    EXPECT_EQ(list.Runs(), "0-4");
}

// The list that closes it waits a second at most. A handler that needs the list gets it behind that step, and has
// returned when the close does.
TEST(PlaylistSteps, AHandlerOfAnItemsStopMayHangOrCallTheListThatCloses) {
    struct Told final : Plugin {
        Told() : Plugin(Events) {}
        HRESULT OnEvent(std::string_view, std::string_view event, std::string_view, IUnknown*) override {
            // The action comes before the record. While the action hangs, the "stop" isn't in the
            // record yet, which is what the count of 0 further down looks for.
            if (event == "stop" && act) act();
            record.Add({std::string(event)});
            return S_OK;
        }
        HRESULT OnMediaEnd(int64_t, IUnknown*, uint32_t) override {
            record.Add({"goodbye"});
            return S_OK;
        }
        std::function<void()> act;
        Record record;
    };
    for (const bool hangs : {true, false}) {
        OnePass list;
        // Ten seconds long, so that the film is still on air when the list is closed after five
        // pictures.
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 249));
        const ComPtr<IZItem> next = list.Add(LongFilm(), Pictures(0, 9));
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(5);
        Gate gate;
        const auto behind = MakeObject<Told>();    // at an item that closes when no time is left
        next.As<IZPlugins>()->PluginsAdd(behind.Get());
        const auto first = MakeObject<Told>(), second = MakeObject<Told>();
        // Either hangs in the gate or calls the very list that is closing. Both branches are made
        // void so that they fit the conditional expression.
        first->act = [&] { hangs ? gate.Pass() : void(list.object->ObjectClose()); };
        // The second one does nothing by itself. It shows that a plugin behind the hanging one
        // still gets its notices, each once and in the same order.
        for (const auto& plugin : {first, second}) film.As<IZPlugins>()->PluginsAdd(plugin.Get());
        std::future<HRESULT> closed = std::async(std::launch::async, [&] { return list.object->ObjectClose(); });
        EXPECT_EQ(closed.wait_for(std::chrono::seconds(10)), std::future_status::ready);
        // When the handler hangs, the close has come back without it. When it calls the list, it
        // must have returned by the time the close does.
        EXPECT_THAT(first->record.Events(), testing::Contains("stop").Times(hangs ? 0 : 1));
        gate.Open();
        EXPECT_EQ(closed.get(), S_OK);
        for (const auto& plugin : {first, second}) {
            // The first of these comes when the plugin is added, the second when it is let go.
            // Waiting for two makes sure that the stop and the goodbye in between are complete.
            plugin->record.WaitForEvent("_on_host_changed_", 2);
            EXPECT_THAT(plugin->record.Events(),
                        testing::ElementsAre("_on_host_changed_", "stop", "goodbye", "_on_host_changed_"));
        }
        behind->record.WaitForEvent("_on_host_changed_", 2);
        EXPECT_THAT(behind->record.Events(), testing::Contains("stop").Times(1));
        // The list stays usable after such a close. The record still holds the pictures from
        // before, hence only the end is compared.
        list.Add(LongFilm(), Pictures(20, 24));
        EXPECT_THAT(list.Play(), testing::EndsWith("20-24"));
    }
}

// Or the lists around it, which ask it for its length, and their clients wait for each other.
TEST(PlaylistSteps, AStartingListCanBeAsked) {
    struct Asker final : Plugin {
        Asker() : Plugin(Events) {}
        HRESULT OnEvent(std::string_view, std::string_view event, std::string_view, IUnknown*) override {
            if (event != "switch" || asked.valid()) return S_OK;
            // The question comes from another thread while the list is inside its start, which
            // waits for this handler. The time limit makes a list that can't answer fail the test
            // instead of hanging it; after five seconds the handler returns and the start can go
            // on.
            asked = std::async(std::launch::async, [this] { return list->PlaylistGetCount(nullptr, nullptr); });
            isAnswered = asked.wait_for(std::chrono::seconds(5)) == std::future_status::ready;
            return S_OK;
        }
        IZPlaylist* list = nullptr;
        // Also tells whether the question has been asked, so that it is asked once. As it comes
        // from std::async, its destructor waits for the call to be over.
        std::future<HRESULT> asked;
        bool isAnswered = false;
    };
    OnePass list;
    list.Add("red");
    const auto asker = MakeObject<Asker>();
    asker->list = list.playlist.Get();
    list.playlist.As<IZPlugins>()->PluginsAdd(asker.Get());
    EXPECT_EQ(list.object->ObjectStart(), S_OK);
    EXPECT_TRUE(asker->isAnswered);
}

TEST(FlushedPlugin, MayCallTheList) {
    struct Caller final : Plugin {
        Caller() : Plugin(Frames) {}
        HRESULT OnMediaFlush(int64_t /*userData*/, IUnknown* /*sender*/, uint32_t /*flags*/) override {
            // Only the first flush after arming makes the call. The flag is atomic because the
            // test sets it on one thread and the flush takes it back on another.
            if (isArmed.exchange(false)) call();
            return S_OK;
        }
        std::atomic<bool> isArmed{false};
        std::function<void()> call;
    };
    for (bool hasOtherHand : {false, true}) {
        OnePass list;
        list.Set("rate_control", "1");
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 49));
        list.Add(LongFilm(), Pictures(60, 109));    // long enough for what comes behind it to be added
        const auto caller = MakeObject<Caller>();
        const auto move = [&] { list.playlist->PlaylistPosSet(1, 0, 0); };
        std::future<void> otherHand;
        caller->call = [&] {
            if (!hasOtherHand) return move();
            // Here the move is made by another thread, while the plugin in its flush adds a film.
            // The two must not wait for each other: both are expected to succeed, so that 60-109
            // is followed by 150-154.
            otherHand = std::async(std::launch::async, move);
            std::this_thread::sleep_for(std::chrono::milliseconds(100));    // it waits for the film by then
            list.Add(LongFilm(), Pictures(150, 154));
        };
        list.playlist.As<IZPlugins>()->PluginsAdd(caller.Get());
        AtPicture(list, 9, [&] {
            caller->isArmed = true;
            // Replaces the pictures of the film that is on air, which is what makes the list flush
            // its plugins. The loop below then stays in the callback until the plugin has been
            // told.
            EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr("change_type=break " + Pictures(100, 104))), S_OK);
            while (caller->isArmed) std::this_thread::yield();    // it is told by a thread of its own
        });
        EXPECT_THAT(list.Play(), testing::EndsWith(hasOtherHand ? "60-109 150-154" : "60-109"));
    }
}

// Its client keeps a lock while it moves the list; or it needs a step, which waits for the one that flushes it.
TEST(PlaylistSteps, WhatAPluginWaitsForInAFlushHoldsUpNobody) {
    using Clock = std::chrono::steady_clock;
    // Keeps the flush open for as long as wait() takes and measures it. Meanwhile isFlushed is
    // set, so a picture of the next film that arrives too early is noticed.
    struct Waiting final : Plugin {
        Waiting() : Plugin(Frames) {}
        HRESULT OnMediaFlush(int64_t, IUnknown*, uint32_t) override {
            if (!isArmed.exchange(false)) return S_OK;
            isFlushed = true;
            const auto begin = Clock::now();
            wait();
            lasted = Clock::now() - begin;
            isFlushed = false;
            return S_OK;
        }
        HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown**) override {
            const int number = Describe(frame).number;
            // Picture 5 arms it, so that a flush at the start of the list isn't taken for the one
            // that is meant.
            if (number == 5) isArmed = true;
            EXPECT_FALSE(number == 60 && isFlushed);
            return S_OK;
        }
        std::function<void()> wait;
        std::atomic<bool> isArmed{false}, isFlushed{false};
        // An hour to begin with, so that a flush that never came, or never returned, fails the
        // check for less than a second at the end.
        Clock::duration lasted = std::chrono::hours(1);
    };
    for (const bool hasLock : {false, true}) {
        OnePass list;
        list.Add(LongFilm(), Pictures(0, hasLock ? 249 : 9));
        list.Add(LongFilm(), Pictures(60, 69));
        const auto plugin = MakeObject<Waiting>();
        std::mutex clients;
        // With the lock, this waits until the client lets go of it. Without it, the plugin asks
        // for a step of the list while another one is flushing it.
        plugin->wait = [&] {
            if (!hasLock) list.file->FilePlayStart();
            std::lock_guard hold(clients);
        };
        list.playlist.As<IZPlugins>()->PluginsAdd(plugin.Get());
        ASSERT_EQ(list.Start(), S_OK);
        if (hasLock) {
            list.record.WaitForFrames(6);
            // Held while the position is set. The plugin waits for this lock in its flush, so a
            // call that waited for the plugin would never return. The short sleep, still under the
            // lock, gives picture 60 time to slip past the unfinished flush.
            std::lock_guard hold(clients);
            const auto begin = Clock::now();
            list.playlist->PlaylistPosSet(1, 0, 0);
            EXPECT_LT(Clock::now() - begin, std::chrono::seconds(1));
            std::this_thread::sleep_for(std::chrono::milliseconds(100));    // the frames' chance to come too early
        }
        list.record.WaitForEvent("EOL");
        EXPECT_THAT(list.Runs(), testing::EndsWith(" 60-69"));
        // Closed before lasted is read, as that is a plain value which the plugin writes on
        // another thread.
        list.Close();
        EXPECT_LT(plugin->lasted, std::chrono::seconds(1));
    }
}

TEST(PlaylistSteps, APluginMayHangInWhatItIsTold) {
    enum Of { Flush, End, Goodbye };
    struct Hanging final : Plugin {
        Hanging() : Plugin(Frames) {}
        // Both notices come by the same method: with a sender it is the end of an item, without
        // one it is the goodbye to the plugin.
        HRESULT OnMediaEnd(int64_t, IUnknown* sender, uint32_t) override { return Pass(sender ? End : Goodbye); }
        HRESULT OnMediaFlush(int64_t, IUnknown*, uint32_t) override { return Pass(Flush); }
        HRESULT Pass(Of what) {
            if (what == hangsIn) gate.Pass();
            return S_OK;
        }
        std::atomic<int> hangsIn{End};
        Gate gate;
    };
    const struct {
        Of what;
        std::function<HRESULT(TestList&, Plugin*)> call;
        bool goesOn;
    } cases[] = {
        {Flush, [](TestList& list, Plugin*) { return list.playlist->PlaylistPosSet(1, 0, 0); }, true},
        {Flush, [](TestList& list, Plugin*) { return list.file->FileNameSet(u"red", u"change_type=break out=0.2"); },
         true},
        {End, [](TestList& list, Plugin*) { return list.object->ObjectClose(); }, false},
        {Goodbye, [](TestList& list, Plugin* it) { return list.playlist.As<IZPlugins>()->PluginsRemove(it); }, true},
        {Goodbye, [](TestList& list, Plugin*) { return list.object->ObjectClose(); }, false},
    };
    for (const auto& [what, call, goesOn] : cases) {
        OnePass list;
        // To hang in the end, the film is over after five pictures. In the other cases it has 50,
        // two seconds, so that hangsIn can be changed from End before the film gets there.
        list.Add(LongFilm(), what == End ? Pictures(0, 4) : Pictures(0, 49));
        list.Add(LongFilm(), Pictures(60, 69));
        const auto plugin = MakeObject<Hanging>();
        list.playlist.As<IZPlugins>()->PluginsAdd(plugin.Get());
        ASSERT_EQ(list.Start(), S_OK);
        // The close has to meet the plugin when it already hangs, so the test waits for that
        // before it makes the call.
        if (what == End) plugin->gate.WaitInside();
        plugin->hangsIn = what;
        std::future<HRESULT> called = std::async(std::launch::async, [&] { return call(list, plugin.Get()); });
        const bool isBack = called.wait_for(std::chrono::seconds(5)) == std::future_status::ready;
        EXPECT_TRUE(isBack) << what;
        // The gate is still closed: the list is expected to play to its end although one of its
        // plugins never came back.
        if (isBack && goesOn) list.record.WaitForEvent("EOL");
        // Opened before the result is fetched, so that a call which did wait for the plugin ends
        // the test with a failure and not with a hang.
        plugin->gate.Open();
        EXPECT_EQ(called.get(), S_OK);
        list.Close();
    }
}

TEST(PlaylistSteps, AnEndThatAStopOvertakesComesAgain) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 4));
    list.Add(LongFilm(), Pictures(20, 24));
    const auto watcher = ComPtr<IZPlugin>::Attach(new EndWatcher([&] {
        // Stops the list from another thread while the end is being delivered, and waits for it.
        // The count keeps this to the first end; otherwise the end would be overtaken again and
        // again.
        if (list.Count("stop 0.000") == 0) std::async(std::launch::async, [&] { list.file->FilePlayStop(0); }).get();
    }));
    list.playlist.As<IZPlugins>()->PluginsAdd(watcher.Get());
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("stop 0.000");
    EXPECT_EQ(list.Play(), "0-4 20-24");
    // One for each film. The end that the stop overtook wasn't told, and came again when the list
    // was started anew.
    EXPECT_EQ(list.Count("EOF"), 2);
}

TEST(PlaylistSteps, WithoutTheRewindAStartAtTheEndEndsAgain) {
    // One range ends at a given out point, the other at the end of the film itself.
    for (const char* range : {"out=0.2", "in=9.8"}) {
        OnePass list;
        list.Set("object::playlist.eol_rewind", "false");
        list.Add(LongFilm(), range);
        list.Play();
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL", 2);
    }
}

TEST(PlaylistSteps, WithoutTheRewindAStartGoesOnWithWhatHasComeBehindTheEnd) {
    for (const bool fadesOut : {false, true}) {
        SCOPED_TRACE(fadesOut ? "into the background" : "");
        OnePass list;
        list.Set("object::playlist.eol_rewind", "false");
        const ComPtr<IZItem> last = list.Add(LongFilm(), Pictures(0, 4));
        if (fadesOut) {
            list.Set("object::background", "colorbars");
            last.As<IZProps>()->PropsSet(u"transition_out::time", u"0.2");
        }
        list.Play();
        // Lets the fade of 0.2 s pass, so that the list stands on its background when the new film
        // is added.
        if (fadesOut) list.record.WaitForFrames(list.record.Frames().size() + 10);
        list.record.Forget();
        list.Add(LongFilm(), Pictures(20, 24));
        EXPECT_EQ(list.Play(), "20-24");
    }
}

TEST(PlaylistSteps, WithoutTheRewindAStartGoesOnBehindTheLastItemAlsoWhenThatHasLeft) {
    for (const bool isBackwards : {false, true})
        for (const bool isOnAir : {false, true}) {
            SCOPED_TRACE(testing::Message() << (isBackwards ? "backwards, " : "") << (isOnAir ? "on air" : "ended"));
            OnePass list;
            list.Set("object::playlist.eol_rewind", "false");
            for (const int first : {0, 20, 40}) list.Add(LongFilm(), Pictures(first, first + 4));
            if (isBackwards) list.file->FileRateSet(-1);
            // The film that plays last and its neighbour: indices 1 and 2 forwards, 0 and 1
            // backwards. The second argument of the removal takes one further entry, so a single
            // film is left that has already played.
            const int32_t last = isBackwards ? 0 : 1;    // and the one beside it
            auto remove = [&] { EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(last, 1), S_OK); };
            // Pictures 42 and 2 lie in the middle of the film that plays last in either direction,
            // so it is taken away before its end.
            if (isOnAir) AtPicture(list, isBackwards ? 2 : 42, remove);
            list.Play();
            if (isOnAir)
                list.record.WaitForEvent("EOL", 2);
            else
                remove();
            list.record.Forget();
            // The new film goes where the list would come next, at the end forwards and at the
            // front backwards. Only this one may play: the film that is left has had its turn.
            list.Add(LongFilm(), Pictures(60, 64), isBackwards ? 0 : -1);
            EXPECT_EQ(list.Play(), isBackwards ? "64-60" : "60-64");
        }
}

// As an automation does. Each document tells its end once, so none is replaced before it has played.
TEST(PlaylistSteps, AHandlerOfTheEndMayStartAnotherDocument) {
    // Three ways to replace what has played: load a document, set the name of the list, or remove
    // all entries and add one. The range is written with quotes because the same text serves as
    // attributes in the document and as parameters in the other two.
    const std::function<void(OnePass&, const std::string&)> ways[] = {
        [](OnePass& list, const std::string& range) {
            const std::string document = "<list><file path='" + LongFilm() + "' " + range + "/></list>";
            EXPECT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, BStr(document), nullptr), S_OK);
        },
        [](OnePass& list, const std::string& range) {
            EXPECT_EQ(list.file->FileNameSet(BStr(LongFilm()), BStr(range)), S_OK);
        },
        [](OnePass& list, const std::string& range) {
            EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(0, -1), S_OK);
            list.Add(LongFilm(), range);
        }};
    for (const auto& replace : ways)
        for (const char* sync : {"true", "false"}) {
            OnePass list;
            list.Set("object::on_event.sync", sync);
            list.Add(LongFilm(), "in='0' out='0.2'");
            list.listener->onEvent = [&, ends = 0](const std::string& event) mutable {
                // The first two ends bring a new document, the third is left alone. 0.8 to 1 s are
                // pictures 20-24, 1.6 to 1.8 s are 40-44.
                if (event != "EOL" || ++ends > 2) return;
                replace(list, ends == 1 ? "in='0.8' out='1'" : "in='1.6' out='1.8'");
                EXPECT_EQ(list.Start(), S_OK);
            };
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForEvent("EOL", 3);
            EXPECT_EQ(list.Runs(), "0-4 20-24 40-44");
        }
}

TEST(PlaylistSteps, AHandlerOfTheEndMayStartAFilmInPlaceOfTheRemovedOne) {
    OnePass list;
    list.Set("object::on_event.sync", "true");
    list.Add(LongFilm(), Pictures(0, 49));
    // Takes away the only film in its middle, so the list ends early and tells its end although
    // nothing has played through. The handler of that end then adds and starts the next film.
    AtPicture(list, 9, [&] { EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(0, 0), S_OK); });
    list.listener->onEvent = [&, isFirst = true](const std::string& event) mutable {
        if (event != "EOL" || !std::exchange(isFirst, false)) return;
        list.Add(LongFilm(), Pictures(80, 84));
        EXPECT_EQ(list.Start(), S_OK);
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL", 2);    // of the removal, and of that film
    EXPECT_THAT(list.Runs(), testing::EndsWith("80-84"));
}

TEST(PlaylistSteps, StartingACommandItemExecutesIt) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 4));
    ComPtr<IZItem> command;
    list.playlist->PlaylistCommandAdd(u"mute", u"true", nullptr, nullptr, command.Put());
    list.Add(LongFilm(), Pictures(20, 24));
    // Starts the list at the command and not at its beginning: film 0 is never shown, the command
    // is executed once, and the list goes on with film 20 behind it.
    ASSERT_EQ(command->FilePlayStart(), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.Count("mute true"), 1);
    EXPECT_EQ(list.Runs(), "20-24");
}

// Nothing waits for it, neither the client that adds it nor the list.
TEST(PlaylistSteps, AStreamThatDoesntAnswerIsPassedOverAtItsTurn) {
    const SilentServer server;
    OnePass list;
    list.Set("object::file.check_at_add", "false");
    list.Add(LongFilm(), Pictures(0, 4));
    // Paused on its first film, the list stands ready while the stream is added. The check below
    // then finds no failed open, as the stream's turn hasn't come.
    ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
    list.Add(server.Url(), "open_url.max_wait=200");
    list.Add(LongFilm(), Pictures(20, 24));
    EXPECT_EQ(list.Count("openfailed 0x800705B4"), 0);
    // The pause may have repeated pictures of the first film, so only its last one is compared.
    // Film 20 has to follow directly.
    EXPECT_THAT(list.Play(), testing::EndsWith("4 20-24"));
    EXPECT_EQ(list.Count("openfailed 0x800705B4"), 1);
}

TEST(PlaylistSteps, AStreamThatDoesntAnswerHoldsNothingAsABreak) {
    const SilentServer server;
    OnePass list;
    list.Set("object::file.check_at_add", "false");
    // One second long with the break at 0.4 s, so the stream is asked for while the list is still
    // paused.
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 24));
    ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
    // With such a limit each wait would last for the rest of the test.
    const char16_t* const patience = u"read_url.max_wait=3000 open_url.max_wait=3600000";
    EXPECT_EQ(film.As<IZBreaks>()->BreaksAdd(0.4, nullptr, BStr(server.Url()), patience, nullptr), S_OK);
    // A listening socket becomes readable as soon as a connection waits in its queue. That is how
    // the test learns that the list has begun to open the stream, without accepting it.
    pollfd called{server.socket, POLLIN, 0};
    ASSERT_EQ(poll(&called, 1, 60000), 1);    // it is being opened
    // The film runs through the place of the break without a gap, and the break is told as failed
    // just once.
    EXPECT_THAT(list.Play(), testing::EndsWith("0-24"));
    EXPECT_EQ(list.Count("break-start error-start"), 1);
}

// As a window does that asks the thread of its buttons, where the operator just takes the film off the list.
TEST(PlaylistSteps, ARemovalLeavesTheCallbackThatWaitsForIt) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 9));
    list.Add(LongFilm(), Pictures(20, 24));
    list.listener->onFrame = [&](const Record::Entry& frame) {
        if (frame.number != 4) return;
        // The callback waits for a removal made by another thread. If the removal in turn waited
        // for the callback to end, neither would come back.
        EXPECT_EQ(std::async(std::launch::async, [&] { return list.playlist->PlaylistRemoveByIndex(0, 0); }).get(),
                  S_OK);
    };
    EXPECT_EQ(list.Play(), "0-4 20-24");
}

TEST(PlaylistSteps, NoCallbackOfAClosedListRunsOn) {
    for (bool converts : {false, true}) {
        TestList list;
        Z_VID_PROPS format{};
        format.eVideoFormat = eZVF_HD720_50p;
        if (converts) list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
        list.Add("red");
        std::latch isInside{1}, isClosed{1};
        std::promise<void> returned;
        std::future<void> hasReturned = returned.get_future();
        // The callback waits up to 300 ms for the close to have returned, and sets this to whether
        // that happened. A close that waits for the callback can't return in that time, so the
        // wait runs out and leaves false.
        bool ranOn = true;
        list.listener->onFrame = [&, first = true](const Record::Entry&) mutable {
            if (!std::exchange(first, false)) return;
            isInside.count_down();
            ranOn = hasReturned.wait_for(std::chrono::milliseconds(300)) == std::future_status::ready;
        };
        ASSERT_EQ(list.Start(), S_OK);
        isInside.wait();
        EXPECT_EQ(list.object->ObjectClose(), S_OK);
        returned.set_value();
        EXPECT_FALSE(ranOn) << converts;
    }
}

TEST(PlaylistSteps, ACloseGivesUpAClientThatKeepsItsFrame) {
    struct Keeps final : Plugin {
        Keeps() : Plugin(Frames) {}
        HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown*, IUnknown**) override {
            if (std::exchange(hasKept, true)) return S_OK;
            // Keeps the first frame until the list has been closed. The later ones pass, so that
            // only one call hangs.
            isInside.count_down();
            isClosed.wait();
            hasReturned.set_value();
            return S_OK;
        }
        bool hasKept = false;
        std::latch isInside{1}, isClosed{1};
        std::promise<void> hasReturned;
    };
    enum class Of { List, Item, ItemOfNested };
    for (const Of place : {Of::List, Of::Item, Of::ItemOfNested}) {
        TestList list;
        const bool isNested = place == Of::ItemOfNested;
        // In the nested case top keeps the inner list, while item is then filled with the still
        // inside it, where the plugin goes.
        ComPtr<IZItem> item = list.Add(isNested ? "" : "red", isNested ? "playlist" : ""), top = item;
        if (isNested) top.As<IZPlaylist>()->PlaylistAdd(nullptr, u"red", nullptr, nullptr, item.Put());
        const auto keeps = ComPtr<Keeps>::Attach(new Keeps);
        (place == Of::List ? list.playlist.As<IZPlugins>() : item.As<IZPlugins>())->PluginsAdd(keeps.Get(), 0);
        ASSERT_EQ(list.Start(), S_OK);
        keeps->isInside.wait();
        // The nested list is taken off first, so the close meets a frame held in an item that its
        // list no longer has.
        if (isNested) list.playlist->PlaylistRemove(top.Get());
        // isClosed is released only after this line. A close that waited for the plugin without
        // limit would never get there.
        EXPECT_EQ(list.object->ObjectClose(), S_OK);
        keeps->isClosed.count_down();
        // The plugin must have left its latches before they are destroyed with it.
        keeps->hasReturned.get_future().wait();
    }
}

// Another thread holds the locks and waits for the frame's callback, as it does while it closes an item.
TEST(PlaylistSteps, ACallThatGivesUpItsLockFailsAndChangesNothing) {
    // While a picture is delivered, a second thread takes the locks of a list as if it were
    // closing. The callback then makes a call that needs them. As the holder may be waiting for
    // this very callback, the call has to give up with Z_E_LOCK_GIVEN_UP.
    OnePass list, outer, breaks;
    list.Add(LongFilm(), Pictures(0, 4));
    const ComPtr<IZItem> nested = outer.Add("red", "playlist"), programme = breaks.Add("red");
    ComPtr<IZItem> block;
    programme.As<IZBreaks>()->BreaksAdd(1, nullptr, u"green", u"playlist", block.Put());
    auto save = [](TestList& saved) {
        BStr text;
        return saved.playlist.As<IZPersist>()->PersistSaveToString(nullptr, text.Put(), nullptr);
    };
    const char16_t* document = u"<list path='other.xml'><file path='red'/></list>";
    const struct {
        // The list whose locks are taken. Two of the saves go to a list around it, so they get
        // stuck only when they reach the nested one, as an item or in a break.
        IUnknown* locked;
        std::function<HRESULT()> call;
    } cases[] = {
        {list.object.Get(), [&] { return save(list); }},
        {nested.Get(), [&] { return save(outer); }},
        {block.Get(), [&] { return save(breaks); }},
        {list.object.Get(), [&] { return list.playlist.As<IZPersist>()->PersistLoad(nullptr, document, nullptr); }},
        {list.object.Get(), [&] { return list.playlist->PlaylistAdd(nullptr, u"<file path='red'/>"); }},
        {list.object.Get(), [&] { return list.file->FileNameSet(u"<file path='red'/>", nullptr); }},
        {list.object.Get(), [&] { return list.object->ObjectStart(); }},
    };
    std::vector<HRESULT> results;
    list.listener->onFrame = [&](const Record::Entry& frame) {
        if (frame.number != 2) return;
        for (const auto& c : cases) {
            // Declared before the thread that uses them. The jthread joins at the end of each
            // round, after isAnswered has released it, so the locks are free again before the next
            // case.
            std::latch isLocked{1}, isAnswered{1};
            const std::jthread closer([&] {
                const ComPtr<IZPlaylist> locked = ResolveInnerObject(c.locked).As<IZPlaylist>();
                ListLocks& locks = static_cast<CCoZPlaylist*>(locked.Get())->List().locks;
                const ApiHold api(locks, "test");
                const ListHold hold(locks, LockMode::Write, "test");
                // The scope names the list as closing, which tells a waiting call that this thread
                // may depend on it. isLocked is counted down only when both holds and the scope
                // are in place.
                const ClosingScope closing({ComPtr<IUnknown>(list.object.Get())});
                isLocked.count_down();
                isAnswered.wait();
            });
            isLocked.wait();
            results.push_back(c.call());
            isAnswered.count_down();
        }
    };
    // The refused calls have left the playback alone, so the one film plays as it was.
    EXPECT_EQ(list.Play(), "0-4");
    EXPECT_EQ(results, std::vector(std::size(cases), Z_E_LOCK_GIVEN_UP));
    BStr name;
    list.file->FileNameGet(name.Put());
    EXPECT_EQ(name.Utf8(), "");
}

TEST(SharedObjects, EachItemPlaysThemFromTheStart) {
    OnePass list;
    const ComPtr<IZItem> first = list.Add(LongFilm(), Pictures(0, 9));
    const ComPtr<IZItem> second = AddObject(list.playlist.Get(), first.Get());
    list.Add(LongFilm(), Pictures(50, 54));
    AddObject(list.playlist.Get(), first.Get());
    // The in and out points belong to the object and not to the item. Set by the second item, they
    // hold for the three that share it, so each plays 5-9. With film 50, that makes four times 0.2
    // s.
    ASSERT_EQ(second->FileInOutSet(0.2, 0.4), S_OK);
    EXPECT_NEAR(list.Duration(), 0.8, 1e-6);
    EXPECT_EQ(list.Play(), "5-9 5-9 50-54 5-9");

    BStr saved;    // and so they do by "ref_id"
    ASSERT_EQ(list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), nullptr), S_OK);
    OnePass loaded;
    loaded.Add(saved.Utf8());
    EXPECT_EQ(loaded.Play(), "5-9 5-9 50-54 5-9");
}

// Both items play one object. From picture 4 of the first, the list goes to 0.6 s of the second,
// picture 15. The shared object has to take that place and not just play on.
TEST(SharedObjects, APositionInTheOtherItemCounts) {
    OnePass list;
    AddObject(list.playlist.Get(), list.Add(LongFilm(), Pictures(0, 19)).Get());
    list.listener->onFrame = [&](const Record::Entry& frame) {
        if (frame.number == 4) std::async(std::launch::async, [&] { list.playlist->PlaylistPosSet(1, 0.6, 0); }).get();
    };
    EXPECT_EQ(list.Play(), "0-4 15-19");
}

TEST(SharedObjects, BehindABreakTheItemPlaysFromItsOwnPlace) {
    for (const char16_t* fade : {u"", u"0.12"}) {
        OnePass list;
        const ComPtr<IZItem> first = list.Add(LongFilm(), Pictures(0, 9));
        const ComPtr<IZItem> second = AddObject(list.playlist.Get(), first.Get());
        ComPtr<IZItem> spot;
        // The break lies before the first picture of the second item, and the first item has just
        // played the same object to its end. Behind the break the film must begin at 0 again. With
        // a fade, the first pictures of the break may be mixed, so only its last one is compared.
        ASSERT_EQ(second.As<IZBreaks>()->BreaksAdd(0, nullptr, BStr(LongFilm()), BStr(Pictures(50, 59)), spot.Put()),
                  S_OK);
        spot.As<IZProps>()->PropsSet(u"transition_in::time", fade);
        EXPECT_THAT(list.Play(), testing::EndsWith("59 0-9"));
    }

    OnePass list;    // a position in the break leads there too
    const ComPtr<IZItem> second = AddObject(list.playlist.Get(), list.Add(LongFilm(), Pictures(0, 19)).Get());
    ASSERT_EQ(second.As<IZBreaks>()->BreaksAdd(0.16, nullptr, BStr(LongFilm()), BStr(Pictures(50, 59)), nullptr), S_OK);
    // The break begins at 0.16 s and is 0.4 s long, so 0.36 s lies 0.2 s inside it, at picture 55.
    AtPicture(list, 9, [&] { list.playlist->PlaylistPosSet(1, 0.36, 0); });
    EXPECT_EQ(list.Play(), "0-9 55-59 5-19");
}

// The list that had it first comes to it, or gives it up, while the other one has it on air or before that.
TEST(SharedObjects, ANestedListStaysWholeInBothLists) {
    enum class First { ComesToIt, ComesToItAndCloses, Removes, Closes };
    // At picture 4 the second list is still at its first film and the nested list is to come; at
    // 20 the nested list is on air there, in the middle of 10-29.
    for (const int picture : {4, 20})
        for (const First does : {First::ComesToIt, First::ComesToItAndCloses, First::Removes, First::Closes}) {
            OnePass first, second;
            ComPtr<IZItem> nested = first.Add("", "playlist");
            for (const std::string& range : {Pictures(10, 29), Pictures(50, 54)})
                ASSERT_EQ(nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(range)), S_OK);
            first.Add(LongFilm(), Pictures(70, 74));
            second.Add(LongFilm(), Pictures(0, 4));
            AddObject(second.playlist.Get(), nested.Get());
            second.Add(LongFilm(), Pictures(90, 94));
            AtPicture(second, picture, [&] {
                if (does == First::Removes) first.playlist->PlaylistRemove(nested.Get());
                if (does == First::ComesToItAndCloses) first.Start();
                if (does == First::ComesToIt) first.playlist->PlaylistPosSet(0, 0, 0);
                // Gives up the test's own reference, so that only the lists keep the nested one
                // alive.
                nested = nullptr;
                if (does != First::Removes && does != First::ComesToIt) first.Close();
            });
            EXPECT_EQ(second.Play(), "0-4 10-29 50-54 90-94") << picture << " " << int(does);
            second.Close();
            // Only in this case is the first list still filled and open. It then plays the nested
            // list from its beginning, after the second one has been closed.
            if (does != First::ComesToIt) continue;
            EXPECT_EQ(first.Play(), "10-29 50-54 70-74") << picture;
        }
}

// As a break of two films, as an item and in another list.
TEST(SharedObjects, ANestedListHasItsNewLengthEverywhere) {
    OnePass list, other;
    const ComPtr<IZItem> films[] = {list.Add(LongFilm(), Pictures(0, 24)), list.Add(LongFilm(), Pictures(0, 24))};
    const ComPtr<IZItem> nested = list.Add("", "playlist");
    for (const ComPtr<IZItem>& film : films)
        ASSERT_EQ(film.As<IZBreaks>()->BreaksAdd(0.2, nested.Get(), nullptr, nullptr, nullptr), S_OK);
    AddObject(other.playlist.Get(), nested.Get());
    // The object itself and not one of its items, so that the change reaches the places that share
    // it.
    const auto inner = ResolveInnerObject(nested.Get()).As<IZPlaylist>();
    for (const double length : {1, 2}) {
        ASSERT_EQ(inner->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(50, 74))), S_OK);
        // The two films take a second each, and the nested list counts three times, as a break in
        // either film and as an item. With one film in it that is 5 s, with two it is 8.
        EXPECT_NEAR(list.Duration(), 2 + 3 * length, 1e-6);
        EXPECT_NEAR(other.Duration(), length, 1e-6);
    }
}

// As an item, as a break and in a nested list. The document doesn't tell its length.
TEST(SharedObjects, AFilmHasItsLengthEverywhereOnceItIsOpen) {
    // 50 pictures are two seconds. Wherever the entry is written with its ref_id, it is meant to
    // be the same object.
    const std::string path = "path='" + MakeClip({.frames = 50}) + "'", jingle = "<file ref_id='1' " + path + "/>";
    const struct {
        const char* what;
        std::string entry;
        double length;
    } cases[] = {{"item", jingle, 2},
                 {"break", "<file " + path + "><breaks>" + jingle + "</breaks></file>", 4},
                 {"nested list", "<playlist>" + jingle + "</playlist>", 2}};
    for (const auto& c : cases) {
        OnePass list;
        list.Set("object::file.check_at_add", "false");
        const BStr document("<list>" + jingle + c.entry + "<file " + path + "/></list>");
        ASSERT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, document, nullptr), S_OK);
        // The last film begins at 2 + length, so this position lies one second inside it. To find
        // it the list needs the lengths of what comes before, and opens the films for that. The
        // whole then is 4 + length: the jingle, the entry under test and the last film.
        EXPECT_EQ(list.file->FilePosSet(3 + c.length, 0), S_OK);
        EXPECT_NEAR(list.Duration(), 4 + c.length, 1e-6) << c.what;
    }
}

TEST(SharedObjects, AClientsOwnPlaysInEveryPassAndIsLetGoWithItsItem) {
    TestFile own;
    own.Load(LongFilm(), Pictures(50, 54));
    OnePass list;
    list.Set("loop", "true");
    list.Add(LongFilm(), Pictures(0, 4));
    list.Add(LongFilm(), Pictures(20, 24));
    const ComPtr<IZItem> item = AddObject(list.playlist.Get(), own.object.Get(), u"external_object=true");
    ASSERT_EQ(list.Start(), S_OK);
    // Three items end in each pass, so the sixth end completes the second one. A third may have
    // begun by then, which is why only the beginning of the runs is compared.
    list.record.WaitForEvent("EOF", 6);
    list.Close();
    EXPECT_THAT(list.Runs(), testing::StartsWith("0-4 20-24 50-54 0-4 20-24 50-54"));
    // The item has let go of the object when the list closed, but the client's own object stays
    // open.
    EXPECT_FALSE(ResolveInnerObject(item.Get()));
    EXPECT_GT(own.State(), eZS_Closed);
}

TEST(NestedPlaylist, EmptiedOnAirItLetsTheOuterListGoOn) {
    for (const bool byName : {false, true}) {
        OnePass list;
        // Filled through the interface of its item, and emptied while its still is on air, either
        // by a new name or by the removal of its entries.
        const ComPtr<IZItem> nested = list.Add("", "playlist");    // empty, and filled through its item
        ASSERT_EQ(nested.As<IZPlaylist>()->PlaylistAdd(nullptr, u"red"), S_OK);
        list.Add(LongFilm(), Pictures(20, 24));
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(3);
        EXPECT_EQ(
            byName ? nested->FileNameSet(u"green", nullptr) : nested.As<IZPlaylist>()->PlaylistRemoveByIndex(0, -1),
            S_OK);
        list.record.WaitForEvent("EOL");
        // Stills leave no numbers in the runs, so only the film behind the nested list shows.
        EXPECT_EQ(list.Runs(), "20-24");
    }
}

TEST(NestedPlaylist, CannotComeToHoldItself) {
    TestList list;
    const ComPtr<IZItem> item = list.Add("red"), nested = list.Add("green", "playlist");
    ComPtr<IZItem> inBreak;
    ASSERT_EQ(item.As<IZBreaks>()->BreaksAdd(1, nullptr, u"blue", u"playlist", inBreak.Put()), S_OK);
    // The list is offered to itself directly, to a list inside it, and to a list inside a break of
    // one of its items. Each would close a ring.
    for (const ComPtr<IZPlaylist>& into : {list.playlist, nested.As<IZPlaylist>(), inBreak.As<IZPlaylist>()})
        EXPECT_EQ(into->PlaylistAdd(list.playlist.Get(), nullptr), E_INVALIDARG);
    EXPECT_EQ(item.As<IZBreaks>()->BreaksAdd(1, list.playlist.Get(), nullptr, nullptr, nullptr), E_INVALIDARG);
    EXPECT_EQ(item.As<IZBreaks>()->BreaksAdd(1, item.Get(), nullptr, nullptr, nullptr), E_INVALIDARG);
    EXPECT_EQ(list.playlist->PlaylistBackgroundSet(list.playlist.Get(), u"itself", nullptr, nullptr), E_INVALIDARG);
    // A copy is a list of its own, so it may go where the list itself may not.
    EXPECT_EQ(list.playlist->PlaylistAdd(list.playlist.Get(), nullptr, u"copy"), S_OK);

    ASSERT_EQ(list.playlist->PlaylistRemove(item.Get()), S_OK);
    EXPECT_EQ(item.As<IZBreaks>()->BreaksAdd(1, list.playlist.Get(), nullptr, nullptr, nullptr), E_INVALIDARG);
    // Two clients try to put each list into the other at the same time. At least one must be
    // refused; both may be, since each can see the other's attempt.
    for (int i = 0; i < 50; ++i) {
        const ComPtr<IZPlaylist> one = MakeObject<CCoZPlaylist>(), other = MakeObject<CCoZPlaylist>();
        auto added = std::async(std::launch::async, [&] { return one->PlaylistAdd(other.Get(), nullptr); });
        const HRESULT first = other->PlaylistAdd(one.Get(), nullptr), second = added.get();
        EXPECT_TRUE(first == E_INVALIDARG || second == E_INVALIDARG);
    }
}

TEST(NestedPlaylist, CannotComeToHoldItselfWhileACopyOfItPlays) {
    OnePass own, list;
    const ComPtr<IZPlaylist> shared = MakeObject<CCoZPlaylist>(), around = MakeObject<CCoZPlaylist>();
    ASSERT_EQ(shared->PlaylistAdd(nullptr, BStr(LongFilm())), S_OK);
    AddObject(own.playlist.Get(), shared.Get());
    AddObject(around.Get(), shared.Get());
    // around holds shared, and list holds around. Once both outer lists play, the add below would
    // put around into shared and close the ring.
    AddObject(list.playlist.Get(), around.Get());
    for (OnePass* each : {&own, &list}) {
        ASSERT_EQ(each->Start(), S_OK);
        each->record.WaitForFrames(3);
    }
    EXPECT_EQ(shared->PlaylistAdd(around.Get(), nullptr), E_INVALIDARG);
}

// Both play in a third one, so neither belongs to the other.
TEST(NestedPlaylist, GetsNoRingFromTwoClientsAtOnce) {
    TestList list;
    const ComPtr<IZPlaylist> one = MakeObject<CCoZPlaylist>(), other = MakeObject<CCoZPlaylist>();
    for (const ComPtr<IZPlaylist>& each : {one, other}) AddObject(list.playlist.Get(), each.Get());
    std::barrier together(2);
    auto add = [&](const ComPtr<IZPlaylist>& into, const ComPtr<IZPlaylist>& added) {
        together.arrive_and_wait();
        return into->PlaylistAdd(added.Get(), nullptr);
    };
    for (int i = 0; i < 300; ++i) {
        auto first = std::async(std::launch::async, add, one, other);
        const HRESULT second = add(other, one);
        // A set drops equal results, so this asks for exactly one success and one refusal. Here,
        // unlike in the test with fifty rounds above, both may not be refused.
        ASSERT_EQ(std::set({first.get(), second}), std::set({S_OK, E_INVALIDARG})) << i;
        BStr saved;
        // A save has to go down through all nested lists, and would find no end in a ring.
        EXPECT_EQ(list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), nullptr), S_OK);
        // Whichever of the two got the other is emptied, so that the next round begins from the
        // same state.
        for (const ComPtr<IZPlaylist>& each : {one, other}) each->PlaylistRemoveByIndex(0, -1);
    }
}

TEST(NestedPlaylist, IsACopyOfAListThatIsOnAirByItself) {
    OnePass own, list;
    own.Add(LongFilm(), Pictures(0, 24));
    ASSERT_EQ(own.Start(), S_OK);
    own.record.WaitForFrames(3);
    // Added without "copy" while it plays by itself. The outer list plays it from its first
    // picture, and its own playback goes on undisturbed to its end.
    ASSERT_EQ(list.playlist->PlaylistAdd(own.playlist.Get(), nullptr), S_OK);
    EXPECT_EQ(own.playlist->PlaylistAdd(own.playlist.Get(), nullptr), E_INVALIDARG);
    EXPECT_EQ(list.Play(), "0-24");
    own.record.WaitForEvent("EOL");
    EXPECT_EQ(own.Runs(), "0-24");
}

TEST(NestedPlaylist, CanBePlayedByItsNameAgainOnceItHasLeft) {
    for (const std::string offered : {"true", "false"}) {
        TestList own, list;
        own.Set("object::external_access", offered);
        ASSERT_EQ(list.playlist->PlaylistAdd(own.playlist.Get(), nullptr), S_OK);
        // Switched off while the list belongs to another one. The removal has to bring back the
        // value from before, so both values are tried.
        EXPECT_EQ(own.Get("object::external_access"), "false");
        ASSERT_EQ(list.playlist->PlaylistRemoveByIndex(0, 0), S_OK);
        EXPECT_EQ(own.Get("object::external_access"), offered);
    }
}

TEST(PlaylistItem, ACopyIsOfItsPatternsKind) {
    OnePass from, list;
    ComPtr<IZItem> command;
    from.playlist->PlaylistCommandAdd(u"mute", u"true", nullptr, nullptr, command.Put());
    const ComPtr<IZItem> nested = from.Add("", "playlist");
    nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(20, 24)));
    const ComPtr<IZItem> film = from.Add(LongFilm(), Pictures(0, 4));
    for (const ComPtr<IZItem>& pattern : {film, command, nested}) {
        eZItemType wanted = eZPIT_Live, type = eZPIT_Live;
        pattern->ItemTypeGet(&wanted);
        // With "copy" the new entry takes the kind of its pattern: a film, a command or a nested
        // list.
        AddObject(list.playlist.Get(), pattern.Get(), u"copy")->ItemTypeGet(&type);
        EXPECT_EQ(type, wanted);
    }
    // Closed before the copies play, so they can't depend on the list they were made from.
    from.Close();
    EXPECT_EQ(list.Play(), "0-4 20-24");
    EXPECT_EQ(list.Count("mute true"), 1);
}

TEST(PlaylistItem, ItsPluginsAreThoseOfItsObject) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(0, 4));
    int frames = 0;
    const auto plugin = ComPtr<IZPlugin>::Attach(new FrameWatcher([&](IZFrame*) { ++frames; }));
    ASSERT_EQ(item.As<IZPlugins>()->PluginsAdd(plugin.Get()), S_OK);
    ComPtr<IZItem> command;
    list.playlist->PlaylistCommandAdd(u"mute", nullptr, nullptr, nullptr, command.Put());
    // A command item has no object that could take plugins, so the same call fails there.
    EXPECT_EQ(command.As<IZPlugins>()->PluginsAdd(plugin.Get()), E_NOINTERFACE);

    // Hides the plugins from the count but doesn't take them away: the count is 0, and the five
    // frames of the film still reach the plugin.
    item.As<IZProps>()->PropsSet(u"plugins.internal", u"true");
    int32_t count = -1;
    EXPECT_EQ(item.As<IZPlugins>()->PluginsGetCount(&count), S_OK);
    EXPECT_EQ(count, 0);
    list.Play();
    // Closed before frames is read, as the plugin counts in a plain int while the list plays.
    list.Close();
    EXPECT_GE(frames, 5);
}

TEST(PlaylistObject, TakesAFileWithBracketsInItsName) {
    OnePass list;
    list.Add(MakeFile("take <1>.mp4", ReadWholeFile(LongFilm())), Pictures(0, 4));
    EXPECT_EQ(list.Play(), "0-4");
}

TEST(PlaylistObject, GrabsThePictureThatPlaysAtThatTime) {
    OnePass list;
    list.Add("red", "out=1");
    const ComPtr<IZItem> item = list.Add(LongFilm(), Pictures(25, 74));
    item.As<IZBreaks>()->BreaksAdd(1, nullptr, BStr(LongFilm()), BStr(Pictures(200, 224)), nullptr);
    // The still takes the first second. 1.4 s is ten pictures behind 25, so 35. The break begins
    // after one second of the film, at 2 s, which makes 2.4 s picture 210. It ends at 3 s, where
    // the film goes on with 50, so 3.4 s is picture 60.
    for (auto [seconds, number] : {std::pair{1.0, 25}, {1.4, 35}, {2.4, 210}, {3.4, 60}}) {
        ComPtr<IZFrame> frame;
        ASSERT_EQ(list.file->FileFrameGet(seconds, 0, frame.Put()), S_OK);
        EXPECT_EQ(NumberOf(frame.Get()), number) << seconds;
    }
}
