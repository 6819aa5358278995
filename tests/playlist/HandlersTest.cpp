// What a client does in a handler of the list, while that goes from one item to the next.
#include <latch>

#include "tests/playlist/PictureRuns.h"
#include "tests/playlist/ScheduleTools.h"

using namespace nolvaret;

// What has ended can't show them any more, so they come before what follows it.
TEST(Handlers, GiveNewsToAFilmThatHasEnded) {
    // The order matters: the loop below uses "> Nested" to leave out the switch events, so a kind
    // of neighbour that the list does switch to has to stand before Nested.
    enum Behind { Film, Nested, Itself, Later, Nothing };
    const struct {
        const char* name;
        Behind behind;
        HRESULT answer;
        const char* want;
    } cases[] = {{"a film", Film, S_OK, "0-4 100-104 20-24"},
                 {"a nested list", Nested, S_OK, "0-4 100-104 20-24"},
                 {"itself", Itself, S_OK, "0-4 100-104 0-4"},
                 {"one that has a start time", Later, E_ABORT, "0-4 20-24"},
                 {"nothing", Nothing, E_ABORT, "0-4"}};
    for (const auto& c : cases)
        for (const std::string event : {"playlist-command", "mute true", "switch from", "switch to"}) {
            if (event.starts_with("switch") && c.behind > Nested) continue;    // none leads away from the film
            SCOPED_TRACE(c.name + (", " + event));
            TestClock clock;
            OnePass list;
            list.Set("loop", c.behind == Itself ? "true" : "false");
            const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
            // The command stands right behind the film in each case, so playlist-command and mute
            // true are heard even where no other item follows.
            list.playlist->PlaylistCommandAdd(u"mute", u"true", nullptr, nullptr, nullptr);
            if (c.behind == Nested)
                list.Add("", "playlist")
                    .As<IZPlaylist>()
                    ->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(20, 24)));
            const bool hasNext = c.behind == Film || c.behind == Later;
            const ComPtr<IZItem> next = hasNext ? list.Add(LongFilm(), Pictures(20, 24)) : nullptr;
            const Z_DATETIME time = FileTimeToDateTime(Today("13:00:00"));
            // With this time the next item doesn't begin before 13:00, so the list pauses behind
            // the film. News given then are refused with E_ABORT, and the run is 0-4 20-24 once
            // the clock has moved.
            if (c.behind == Later) next->ItemStartTimeSet(&time, eZST_Specified);
            // A list that goes on looping wouldn't come to its end. Turning the loop off at the
            // first picture of the news leaves one more pass of the film, hence 0-4 100-104 0-4.
            AtPicture(list, 100, [&] { list.Set("loop", "false"); });
            list.listener->onEvent = [&, hasEnded = false, isGiven = false](const std::string& heard) mutable {
                hasEnded |= heard == "EOF";
                // The order of the conditions counts: isGiven is set only by the wanted event
                // after the first EOF, so earlier events of that name don't use it up, and later
                // ones find it set.
                if (!hasEnded || heard != event || std::exchange(isGiven, true)) return;
                const std::string news = "change_type=break " + Pictures(100, 104);
                EXPECT_EQ(film->FileNameSet(BStr(LongFilm()), BStr(news)), c.answer);
            };
            ASSERT_EQ(list.Start(), S_OK);
            if (c.behind == Later) {
                // The clock may move only when the list has come to its pause. Moved earlier, the
                // start time would come while the film still plays, which is a different case.
                list.record.WaitForEvent("pause 0.000");
                clock.Set(Today("13:00:00"));
            }
            list.record.WaitForEvent("EOL");
            EXPECT_EQ(list.Runs(), c.want);
        }
}

// As from outside: the list ends first, and tells that.
TEST(Handlers, StartAListAnewThatARemovalHasEnded) {
    for (const bool isEmptied : {true, false}) {
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 4));
        list.Add(LongFilm(), Pictures(20, 249));
        list.listener->onEvent = [&, isDone = false](const std::string& event) mutable {
            // Only the first removal event starts the list, whatever else the removal tells. An
            // emptied list is given a film before that, as it would have nothing to play.
            if (!event.starts_with("playlist_remove") || std::exchange(isDone, true)) return;
            if (isEmptied) list.Add(LongFilm(), Pictures(10, 14));
            EXPECT_EQ(list.Start(), S_OK);
        };
        AtPicture(list, 29, [&] {
            // Index 0 with -1 empties the list; index 1 with 0 takes out just the second film,
            // which is on air at picture 29. That film would go on to 249, so it is the removal
            // that ends the list.
            const int first = isEmptied ? 0 : 1, extra = isEmptied ? -1 : 0;
            EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(first, extra), S_OK);
        });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL", 3);    // two of the removal
        EXPECT_EQ(list.Runs(), isEmptied ? "0-4 20-29 10-14" : "0-4 20-29 0-4");
    }
}

// It was opened at its old in point, ahead of its turn.
TEST(Handlers, MoveTheInPointOfWhatComes) {
    for (const char* when : {"EOF", "switch from", "switch to"})
        for (const int first : {10, 18}) {
            OnePass list;
            list.Set("rate_control", "1");
            list.Add(LongFilm(), Pictures(30, 49));
            const ComPtr<IZItem> next = list.Add(LongFilm());
            // In at 0.6 s is picture 15, and out at 1 s makes 24 the last one. The handler moves
            // the in point to 10 or 18, once before the place where the film was opened and once
            // behind it.
            next->FileInOutSet(0.6, 1);
            list.listener->onEvent = [&, hasEnded = false, isDone = false](const std::string& event) mutable {
                hasEnded |= event == "EOF";
                if (hasEnded && event == when && !std::exchange(isDone, true)) next->FileInOutSet(first / 25.0, 1);
            };
            EXPECT_EQ(list.Play(), "30-49 " + std::to_string(first) + "-24") << when;
        }
}

// It comes first, and a command that has had its turn doesn't come again.
TEST(Handlers, PutAFilmInFrontOfWhatComes) {
    // Both go to the same index, so the one added last stands in front: first 100, then 80, which
    // plays as 80-84 100-104.
    const auto add = [](TestList& list, int index) {
        for (int first : {100, 80}) list.Add(LongFilm(), Pictures(first, first + 4), index);
    };
    // The list holds 0-4 at index 0, the command at 1, 20-24 at 2 and 40-44 at 3. What is put in
    // at 1 or 2 plays next; at 0 it lands in front of the film that has ended, and isn't played.
    const struct {
        const char* name;
        std::function<void(TestList&)> act;
        const char* runs;
    } cases[] = {{"behind the command", [&](TestList& list) { add(list, 2); }, "0-4 80-84 100-104 20-24 40-44"},
                 {"before it", [&](TestList& list) { add(list, 1); }, "0-4 80-84 100-104 20-24 40-44"},
                 {"moved", [](TestList& list) { list.playlist->PlaylistReorder(-1, -1); }, "0-4 40-44 20-24"},
                 {"another place", [&](TestList& list) { add(list, 0); }, "0-4 20-24 40-44"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 4));
        list.playlist->PlaylistCommandAdd(u"mark", u"0", nullptr, nullptr, nullptr);
        for (int first : {20, 40}) list.Add(LongFilm(), Pictures(first, first + 4));
        list.listener->onEvent = [&, hasEnded = false, isDone = false](const std::string& event) mutable {
            hasEnded |= event == "EOF";
            if (hasEnded && event == "switch from" && !std::exchange(isDone, true)) c.act(list);
        };
        EXPECT_EQ(list.Play(), c.runs);
        // Films put in at index 1 push the command behind themselves, so the list comes past it
        // after them. The count shows that it doesn't run a second time there.
        EXPECT_EQ(list.Count("playlist-command"), 1);
        EXPECT_EQ(list.Count("switch from"), list.Count("switch to") + 1);    // away from the last one
    }
}

// The film that has ended still holds index 0 while the handler runs, so what is put in at 1 comes
// right behind it and before 20-24.
TEST(Handlers, PutAFilmInFrontOfWhatComesInADynamicList) {
    OnePass list;
    list.Set("dynamic", "true");
    for (int first : {0, 20, 40}) list.Add(LongFilm(), Pictures(first, first + 4));
    list.listener->onEvent = [&, hasEnded = false, isDone = false](const std::string& event) mutable {
        hasEnded |= event == "EOF";
        if (hasEnded && event == "switch from" && !std::exchange(isDone, true))
            list.Add(LongFilm(), Pictures(80, 84), 1);
    };
    EXPECT_EQ(list.Play(), "0-4 80-84 20-24 40-44");
}

// The list is on air all the while, and goes on when the handler has returned.
TEST(Handlers, OutlastATimedPauseOrStop) {
    const struct {
        const char *halt, *over;
        bool pausesAnew;
    } cases[] = {{"pause 0.200", "start pause-done", false},
                 {"pause 0.200", "start -1.000", true},
                 {"stop 0.200", "start stop-done", false}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.halt << " until " << c.over);
        OnePass list;
        list.Set("rate_control", "1");
        list.Set("object::background", "black");
        list.Add(LongFilm(), Pictures(0, 24));
        list.listener->onEvent = [&](const std::string& event) {
            if (event != c.halt) return;
            // 25 frames are a second, five times as long as the halt of 0.2 s. The halt isn't over
            // before the handler returns, so at least these 25 lie between its two events.
            list.record.WaitForFrames(list.record.Frames().size() + 25);
            // A pause without a time replaces the timed one, whose end must then not start the
            // list. It stays paused until Start is called, which is told as "start -1.000".
            if (c.pausesAnew) list.file->FilePlayPause(0);
        };
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(10);
        EXPECT_EQ(c.halt[0] == 's' ? list.file->FilePlayStop(0.2) : list.file->FilePlayPause(0.2), S_OK);
        if (c.pausesAnew) {
            EXPECT_EQ(list.State(), eZS_Paused);
            EXPECT_EQ(list.Start(), S_OK);
        }
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Runs(), "0-24");
        EXPECT_GE(list.FramesBetween(c.halt, c.over), 25);
    }
}

// Its picture stands on until the handler has returned.
TEST(Handlers, BeginAsATimedPauseEnds) {
    OnePass list;
    list.Set("rate_control", "1");
    list.Add(LongFilm(), Pictures(0, 24));
    const ComPtr<IZItem> last = list.Add(LongFilm(), Pictures(30, 34));
    // The latch makes the two handlers overlap: the one at the pause's end returns only when the
    // removal's has begun. The future is declared last, so it is destroyed first and waits for its
    // thread while the list and the item still exist.
    std::latch begins{1};
    std::future<void> other;
    list.listener->onEvent = [&](const std::string& event) {
        if (event == "start pause-done") {
            other = std::async(std::launch::async, [&] { list.playlist->PlaylistRemove(last.Get()); });
            begins.wait();
        } else if (event.starts_with("playlist_remove")) {
            begins.count_down();
            list.record.WaitForFrames(list.record.Frames().size() + 25);
        }
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(10);
    EXPECT_EQ(list.file->FilePlayPause(0.2), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.Runs(), "0-24");
}

// Another thread is preparing that one, and waits for the step with the handler to give it the outer list's rate.
TEST(Handlers, SendTheListToANestedOneThatIsJustGivenItsRate) {
    OnePass list;
    list.Set("rate_control", "1");
    for (int i = 0; i < 2; ++i) list.Add(LongFilm(), Pictures(0, 199));
    const ComPtr<IZItem> nested = list.Add("", "playlist");
    const auto inner = nested.As<IZPlaylist>();
    for (int first : {200, 220}) inner->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(first, first + 9)));
    ASSERT_EQ(list.Start(), S_OK);
    ASSERT_EQ(list.file->FileRateSet(2), S_OK);
    std::future<HRESULT> removal;
    const auto listener = ComPtr<Listener>::Attach(new Listener(Record()));
    listener->onEvent = [&](const std::string& event) {
        if (!event.starts_with("playlist_remove")) return;
        // Taking out the second long film moves the nested list from index 2 to 1. The removal
        // runs in another thread, as this handler has to send the list there while that is still
        // under way.
        removal = std::async(std::launch::async, [&] { return list.playlist->PlaylistRemoveByIndex(1, 0); });
        std::this_thread::sleep_for(std::chrono::milliseconds(500));    // it is the next item now
        EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
    };
    ComPtr<IUnknown> object;
    nested->ItemInnerGet(object.Put());
    object.As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
    object.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
    EXPECT_EQ(inner->PlaylistRemoveByIndex(1, 0), S_OK);
    EXPECT_EQ(removal.get(), S_OK);
    list.record.WaitForEvent("EOL");
    // At a rate of 2 every other picture shows, so 200-209 gives these five. A 201 among them
    // would mean that the nested list played at its own rate.
    EXPECT_TRUE(list.Runs().ends_with("200 202 204 206 208")) << list.Runs();
}
