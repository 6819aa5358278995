// One list that plays another running one by its name.
#include <atomic>
#include <latch>

#include "exchange/SenderList.h"
#include "exchange/UniqueNames.h"
#include "foundation/Clock.h"
#include "foundation/Timecode.h"
#include "platform/link/UserFolder.h"
#include "tests/decoder/StreamServer.h"
#include "tests/playlist/PictureRuns.h"

using namespace nolvaret;

// Under the name that it has got: an earlier list of the same name may still be ending.
static std::string AddressOf(TestList& list) {
    // The result begins with "://", and the tests put "nr" or "nolvaret" before it. Ask for it
    // once the list has started: a name that is taken gets a number such as "-001" by then.
    BStr name;
    list.object->ObjectNameGet(name.Put());
    return "://" + name.Utf8();
}

// A list of one long film, for others that play it by name.
static HRESULT StartInTime(TestList& cam) {
    // The result of the start is handed on, so that each test can stop at a failure with its own
    // ASSERT.
    cam.Set("rate_control", "3");
    cam.Add(LongFilm());
    return cam.Start();
}

// Such a list that can hang.
struct HangingCam : TestList {
    // The callback holds up the list that calls it until the latch opens, so no further frame is
    // recorded meanwhile. A test sets hangs first and must count the latch down before it lets the
    // list go.
    HangingCam() {
        listener->onFrame = [this](const Record::Entry&) {
            if (hangs) goesOn.wait();
        };
    }
    // The callback uses the two members below, which are destroyed before the base class is.
    // Closing here ends the frames while both still exist.
    ~HangingCam() { Close(); }

    // Atomic because the test writes it while the callback may be reading it.
    std::atomic<bool> hangs{false};
    // A latch opens once and stays open. After the count_down a callback goes straight through,
    // even if hangs is still set.
    std::latch goesOn{1};
};

// Pulled by default, pushed with "rate_control".
TEST(PlaylistRelay, GoesOnThroughTheItemsOfTheOtherList) {
    for (std::string_view params : {"duration=1", "duration=1 rate_control=1"}) {
        SCOPED_TRACE(params);
        TestList cam, list;
        cam.Set("rate_control", "3");
        cam.Add("colorbars-pal", "duration=0.3");
        cam.Add("blue", "duration=0.3");
        ASSERT_EQ(cam.Start(), S_OK);

        list.Set("loop", "false");
        list.Add("red", "duration=0.2");
        list.Add("nr" + AddressOf(cam), std::string(params));
        // Holds the end time of the last frame that came while the list was above the stopped
        // state; frames that follow the stop don't change it.
        double end = 0;
        list.Watch([&](IZFrame* frame) {
            Z_TIME time{};
            frame->FrameTimeGet(&time);
            if (list.State() > eZS_Stopped) end = ToSeconds(time.rtEndTime);
        });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        // 0.2 s of red and 1 s of the relay make 1.2 s. The relay is longer than both items of the
        // other list together, 0.6 s, so it has to go on across their borders.
        EXPECT_NEAR(end, 1.2, 0.05);
    }
}

// The other list loops, pauses and is sent to another position meanwhile: the file object's line of time has no gap.
TEST(PlaylistRelay, LoopsSeeksAndPausesLeaveNoGap) {
    for (std::string_view params : {"", "rate_control=1"}) {
        SCOPED_TRACE(params);
        TestList cam;
        cam.Set("rate_control", "3");
        cam.Set("loop", "true");
        cam.Set("object::pause.fields", "0");    // the picture that was held is shown once more
        cam.Add("colorbars-pal", "duration=0.2");
        cam.Add("colorbars-pal", "duration=0.2");
        ASSERT_EQ(cam.Start(), S_OK);

        TestFile relay;
        ASSERT_EQ(relay.Load("nolvaret" + AddressOf(cam), std::string(params)), S_OK);
        ASSERT_EQ(relay.Play(), S_OK);
        // A pass of the other list has 0.4 s, ten frames of 0.04 s. Fifteen frames reach beyond
        // its end, and the seek and the pause then come at 25 frames' distance from the end of the
        // record at most.
        relay.record.WaitForFrames(15);
        EXPECT_TRUE(SUCCEEDED(cam.file->FilePosSet(0.1, 0)));
        relay.record.WaitForFrames(25);
        EXPECT_TRUE(SUCCEEDED(cam.file->FilePlayPause(0.12)));
        relay.record.WaitForFrames(40);
        // Frame i has to begin 0.04 * i seconds after the first one, so frame 39 begins 1.56 s
        // after it, whatever happened to the other list in between.
        const std::vector<Record::Entry> frames = relay.record.Frames();
        EXPECT_EQ(frames[0].flags & 0x31, eZFF_Break);
        // What is pushed before the player is there passes.
        for (size_t i = 0; i < 40; ++i)
            EXPECT_NEAR(frames[i].start, frames[0].start + 0.04 * static_cast<double>(i), 1e-6) << i;
    }
}

// The other list has no clock to wait for then: it goes as fast as this one.
TEST(PlaylistRelay, SetsThePaceOnlyWhileItIsOnAir) {
    TestList cam, list;
    cam.Set("rate_control", "3");
    cam.Add("colorbars-pal");
    ASSERT_EQ(cam.Start(), S_OK);
    // Looks at the statistic again after each new frame of the other list. This relies on that
    // list sending on while its pace changes; if it stopped, the wait would not end.
    auto waitForPace = [&](const std::string& pace) {
        while (cam.Get("stat::rate_control") != pace) cam.record.WaitForFrames(cam.record.Frames().size() + 1);
    };
    list.Set("rate_control", "3");
    list.Add("nr" + AddressOf(cam), "rate_control=1");
    // The second round shows that the pace can be taken over again after it was given back at the
    // stop.
    for (int round = 0; round < 2; ++round) {
        ASSERT_EQ(list.Start(), S_OK);
        waitForPace("direct_out");
        // The record still has the frames of the round before, so the wait counts from its present
        // size.
        list.record.WaitForFrames(list.record.Frames().size() + 3);
        EXPECT_FALSE(list.record.Frames().back().flags & eZFF_Live);
        EXPECT_EQ(list.Get("stat::rate_control"), "clock");
        ASSERT_EQ(list.file->FilePlayStop(0), S_OK);
        waitForPace("clock");
        // Back on its clock, the other list has to go on sending without a reader.
        cam.record.WaitForFrames(cam.record.Frames().size() + 3);
    }
}

// However it gets the frames. The other list goes on at its speed, also when it is closed and started anew.
TEST(PlaylistRelay, APauseHoldsNeitherTheOtherListNorLetsItRace) {
    for (const char* pace : {"0", "3"}) {
        for (std::string_view params : {"", "rate_control=1"}) {
            SCOPED_TRACE(testing::Message() << pace << " " << params);
            TestList cam, list;
            cam.Set("rate_control", "3");
            // An hour, like read_url.max_wait below. If the pause held the other list, the test
            // would hang instead of getting by on a timeout.
            cam.Set("pull_mode.wait_till_get", "3600000");    // ms
            cam.object->ObjectNameSet(u"studio that goes on");
            cam.Add("colorbars-pal");
            ASSERT_EQ(cam.Start(), S_OK);
            list.Set("rate_control", "1");
            list.Add("nr://studio that goes on", "read_url.max_wait=3600000 " + std::string(params));
            // The pace under test is set when the list is already running and the relay has been
            // added.
            cam.Set("rate_control", pace);
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForFrames(5);
            ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
            // The pause has taken hold by then: three more frames are recorded after the call.
            list.record.WaitForFrames(list.record.Frames().size() + 3);
            for (const bool isNew : {false, true}) {
                if (isNew) {
                    cam.Close();
                    ASSERT_EQ(cam.Start(), S_OK);
                }
                // Counted after the restart, so the frames that came before the close have no part
                // in the measurement.
                const size_t before = cam.record.Frames().size();
                ZClock clock;
                cam.record.WaitForFrames(before + 12);
                // Twelve frames take about 0.48 s at 25 per second. At least 0.32 s is asked for,
                // which leaves room for a few that were already due; a list that raced would be
                // far quicker. That it isn't held shows in the wait above coming to its end.
                EXPECT_GE(clock.GetTime(), kSecond * 8 / 25) << isNew;
            }
        }
    }
}

// It is open long before its turn.
TEST(PlaylistRelay, MayWaitWithItsBeginningUntilItIsOnAir) {
    OnePass cam, list;
    cam.Set("rate_control", "2");
    cam.Add(LongFilm());
    ASSERT_EQ(cam.Start(), S_OK);
    list.Set("rate_control", "1");
    // These 25 pictures last a second, in which the relay behind them can be opened.
    list.Add(LongFilm(), Pictures(100, 124));
    list.Add("nr" + AddressOf(cam), "duration=0.4");
    // 0.4 s are ten pictures. They have to be the first ten of the other list, though that one was
    // started before this one.
    EXPECT_EQ(list.Play(), "100-124 0-9");
}

// That list goes on to a film without one, and then counts its own.
TEST(PlaylistRelay, ShowsTheTimecodeThatTheOtherListSends) {
    // Declared before the lists and so destroyed after them, because the watchers write into these
    // vectors as long as frames come.
    std::vector<std::string> sent, shown;
    OnePass cam, list;
    // The inner lambda refers to the caller's vector, not to a copy. Each entry joins the
    // picture's number and its timecode, so the comparison below covers both.
    auto watch = [](TestList& from, std::vector<std::string>& timecodes) {
        from.Watch([&](IZFrame* frame) {
            Z_TIME time{};
            frame->FrameTimeGet(&time);
            timecodes.push_back(std::to_string(NumberOf(frame)) + ": " + FormatTimecode(time.tcFrame));
        });
    };
    watch(cam, sent);
    watch(list, shown);
    cam.Set("rate_control", "2");
    cam.Set("object::playlist.start_timecode", "20:00:00:00");
    cam.Add(MakeClip({.name = "timecode.mov", .more = "-timecode 10:00:00:00"}), Pictures(0, 9));
    cam.Add(LongFilm(), Pictures(100, 149));
    // Changed in the middle of the second film, at its tenth picture. What is sent from there on
    // may differ from before, and the relay has to show the same change.
    AtPicture(cam, 109, [&] { cam.Set("object::playlist.override_timecode", "true"); });
    ASSERT_EQ(cam.Start(), S_OK);
    list.Set("rate_control", "1");
    list.Add("nr" + AddressOf(cam), "duration=1.2");
    // 1.2 s are 30 pictures: the ten of the first film and twenty of the second.
    EXPECT_EQ(list.Play(), "0-9 100-119");
    // Both are closed before the vectors are read, so that no watcher writes into them any more.
    list.Close();
    cam.Close();
    ASSERT_GE(sent.size(), shown.size());
    // The other list runs on when the relay is over, so what it sent beyond that is cut off.
    sent.resize(shown.size());
    EXPECT_EQ(shown, sent);
    EXPECT_EQ(shown[9], "9: 10:00:00:09");
    // Picture 119 is the 30th of the list, 29 frames behind the start timecode: one second and
    // four frames. The count thus takes in the ten pictures of the first film.
    EXPECT_EQ(shown[29], "119: 20:00:01:04");
}

TEST(PlaylistRelay, AClosedListLeavesItsNameToOthers) {
    TestList first, second;
    const std::string address = "://studio with one name";
    for (TestList* cam : {&first, &second}) {
        // Both are given the same name, without the "://" that the address has.
        cam->object->ObjectNameSet(BStr(address.substr(3)));
        cam->Add("colorbars-pal");
        ASSERT_EQ(cam->Start(), S_OK);
        EXPECT_EQ(AddressOf(*cam), address);
        // The first one is closed before the second one starts, so the second gets the name
        // without a number.
        if (cam == &first) cam->Close();
    }
    EXPECT_EQ(first.Start(), S_OK);
    // Now the second one holds the name, and the first gets a number as it comes back.
    EXPECT_EQ(AddressOf(first), address + "-001");
}

// Whom others find by that name in this process.
static ComPtr<IUnknown> FindByName(std::string_view name) {
    // The options are empty, so no prefix is given for the search. The result is null if nothing
    // has that name.
    PropertyTree options;
    return SenderList(options, nullptr).FindHere(name);
}

static ComPtr<IUnknown> ObjectOf(const ComPtr<IZItem>& item) {
    // The inner object of an item can change while its list plays, so the tests ask for it anew at
    // each check.
    ComPtr<IUnknown> object;
    item->ItemInnerGet(object.Put());
    return object;
}

static void Offer(const ComPtr<IZItem>& film, const std::string& name) {
    // The name is given to the item, the access to its present inner object.
    film.As<IZObject>()->ObjectNameSet(BStr(name));
    PropsSetAny(ObjectOf(film).Get(), "object::external_access", "true");
}

static std::string NameOf(const ComPtr<IZItem>& item) {
    BStr name;
    item.As<IZObject>()->ObjectNameGet(name.Put());
    return name.Utf8();
}

TEST(PlaylistRelay, FindsAListWhoseNameHasBrackets) {
    TestList cam, list;
    cam.object->ObjectNameSet(u"News <HD>");
    cam.Add("colorbars-pal");
    ASSERT_EQ(cam.Start(), S_OK);
    // The address is added once with no parameters and once with "playlist"; the brackets must
    // disturb neither way of adding it.
    for (const char16_t* params : {u"", u"playlist"})
        EXPECT_EQ(list.playlist->PlaylistAdd(nullptr, BStr("nr" + AddressOf(cam)), params), S_OK);
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
}

// The item's next object is open before the fade is over.
TEST(PlaylistRelay, FindsAFilmByItsNameInAndBehindItsTransition) {
    const std::string name = "film that fades";
    TestList cam;
    cam.Set("rate_control", "1");
    cam.Set("loop", "true");
    const ComPtr<IZItem> film = cam.Add(LongFilm(), Pictures(0, 49));
    cam.Add(LongFilm(), Pictures(100, 149));
    // 0.8 s are 20 pictures, which leaves time for the checks within the fade.
    film.As<IZProps>()->PropsSet(u"transition_out::time", u"0.8");
    Offer(film, name);
    ASSERT_EQ(cam.Start(), S_OK);
    for (int pass = 0; pass < 2; ++pass) {
        SCOPED_TRACE(pass);
        // What was recorded is forgotten first, or a picture from the pass before would end the
        // wait at once.
        auto waitFor = [&](int first, int last) {
            cam.record.Forget();
            cam.record.WaitUntil([&](auto& entries) {
                return std::ranges::any_of(entries, [&](auto& e) { return e.number >= first && e.number <= last; });
            });
        };
        waitFor(10, 30);
        // The reference is kept through the fade. While it is held no new object can get the same
        // address, so the comparisons below mean what they say.
        const ComPtr<IUnknown> shown = ObjectOf(film);
        EXPECT_TRUE(IsSameObject(FindByName(name).Get(), shown.Get()));
        // The film has ended but still fades. The loop waits until its item has another inner
        // object; the name must nevertheless lead to the one that is shown.
        cam.record.WaitForEvent("EOF");
        while (IsSameObject(ObjectOf(film).Get(), shown.Get())) std::this_thread::yield();
        cam.record.WaitForFrames(cam.record.Frames().size() + 5);
        EXPECT_TRUE(IsSameObject(FindByName(name).Get(), shown.Get()));
        EXPECT_EQ(NameOf(film), name);
        // These pictures of the second film lie behind the fade of 20 pictures.
        waitFor(130, 140);
        // The state starts as closed so that it is asked for at least once. The loop ends when the
        // item's new object is open, and the name must lead to that one from then on.
        for (eZState state = eZS_Closed; state <= eZS_Closed; std::this_thread::yield())
            film.As<IZObject>()->ObjectStateGet(&state);
        EXPECT_TRUE(IsSameObject(FindByName(name).Get(), ObjectOf(film).Get()));
        EXPECT_EQ(NameOf(film), name);
    }
}

// Its list may have opened it by then.
TEST(PlaylistRelay, FindsANestedListByTheNameThatItsItemIsGiven) {
    TestList list;
    const ComPtr<IZItem> nested = list.Add(LongFilm(), "playlist");
    PropsSetAny(ObjectOf(nested).Get(), "object::external_access", "true");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
    // The list is already playing. Each new name must work right after it is set, and the check
    // below shows that the former one is given up.
    for (const std::string name : {"news at one", "news at two"}) {
        nested.As<IZObject>()->ObjectNameSet(BStr(name));
        EXPECT_TRUE(IsSameObject(FindByName(name).Get(), ObjectOf(nested).Get()));
    }
    EXPECT_FALSE(FindByName("news at one"));
}

// Others find it by its own name.
TEST(PlaylistRelay, HasThePrefixOfTheListThatItPlays) {
    TestList cam, list;
    // The prefix is set before the start and given again as a parameter of the relay's address,
    // since the list that plays it has none of its own.
    cam.Set("external_access.prefix", "studio_");
    cam.object->ObjectNameSet(u"studio with a prefix");
    cam.Add("colorbars-pal");
    ASSERT_EQ(cam.Start(), S_OK);
    const ComPtr<IZItem> relay = list.Add("nr" + AddressOf(cam), "external_access.prefix=studio_");
    Offer(relay, "relay of the studio");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
    // The same name is looked up twice: with the prefix it is found, without it it isn't.
    PropertyTree options;
    options.Set("external_access.prefix", "studio_");
    EXPECT_TRUE(SenderList(options, nullptr).FindHere("relay of the studio"));
    EXPECT_FALSE(FindByName("relay of the studio"));
}

TEST(PlaylistRelay, AListThatIsOpenedToOthersKnowsTheNumberThatItGets) {
    // Holds the entry of that name for the whole test, as another program would. It is declared
    // before the list, so it is let go after it.
    std::unique_ptr<NameClaim> claim;    // of another program
    const std::string entry = UserFolder::EntryOf(UniqueName::Key("studio of two programs"));
    ASSERT_EQ(UserFolder(UserFolder::kMake).Claim(entry, &claim), S_OK);
    TestList cam;
    // Closed to others, the list needs no entry that is shared with other programs and keeps the
    // plain name.
    cam.Set("object::external_access", "false");
    cam.object->ObjectNameSet(u"studio of two programs");
    cam.Add("colorbars-pal");
    ASSERT_EQ(cam.Start(), S_OK);
    EXPECT_EQ(AddressOf(cam), "://studio of two programs");
    // Opening it makes the name count among all programs. The entry is taken, so a number is added
    // while the list runs, and the list's own name has to show it.
    cam.Set("object::external_access", "true");
    EXPECT_EQ(AddressOf(cam), "://studio of two programs-001");
}

TEST(PlaylistRelay, AGrabGivesTheOthersLastFrame) {
    TestList cam;
    cam.Set("rate_control", "3");
    cam.Add("colorbars-pal");
    ASSERT_EQ(cam.Start(), S_OK);
    // There has to be a frame before one can be grabbed.
    cam.record.WaitForFrames(1);
    TestFile relay;
    ASSERT_EQ(relay.Load("nr" + AddressOf(cam)), S_OK);
    ComPtr<IZFrame> frame;
    // The relay is loaded but not played; the call has to give a frame all the same.
    EXPECT_EQ(relay.file->FileFrameGet(0, 0, frame.Put()), S_OK);
}

// While a break or news plays in our item, or before its turn. Its background is never shown, and nothing waits.
TEST(PlaylistRelay, AnEndThatComesOffAirCountsAtTheNextTurn) {
    // What is on air when the other list ends: a break at 0.2 s of the relay, a film that is put
    // into the relay while it plays, the same with the other list closed instead of run to its
    // end, or a film that stands before the relay.
    enum Way { Break, News, NewsAndClosed, Before };
    for (const Way way : {Break, News, NewsAndClosed, Before}) {
        for (std::string_view params : {"", " rate_control=1"}) {
            SCOPED_TRACE(testing::Message() << way << params);
            TestList cam;
            cam.Set("rate_control", "3");
            cam.Set("loop", "false");
            cam.Add(LongFilm());
            std::promise<void> plays;
            // The list below is made only when the other one has shown its second picture, so the
            // relay can't begin with that list's own picture 0.
            AtPicture(cam, 1, [&] { plays.set_value(); });
            ASSERT_EQ(cam.Start(), S_OK);
            plays.get_future().wait();

            OnePass list;
            const std::string film = Pictures(0, 149);    // no picture of the other list leads on to its first one
            if (way == Before) list.Add(LongFilm(), film);
            // With an hour to wait, a relay that waited for the ended list would hang the test
            // rather than pass late.
            const ComPtr<IZItem> relay =
                list.Add("nr" + AddressOf(cam), "read_url.max_wait=3600000" + std::string(params));
            list.Add(LongFilm(), Pictures(200, 204));
            if (way == Break) relay.As<IZBreaks>()->BreaksAdd(0.2, nullptr, BStr(LongFilm()), BStr(film), nullptr);
            // Acts once, at the first picture 149, which is the film's last. The frame is held
            // until the other list has been closed or has sent its EOL, so the end surely lies
            // before the relay's next turn.
            list.listener->onFrame = [&, isFilm = false](const Record::Entry& frame) mutable {
                if (frame.number != 149 || std::exchange(isFilm, true)) return;
                if (way == NewsAndClosed) return cam.Close();
                // Near the end of the film, so that the EOL comes soon.
                cam.file->FilePosSet(9.9, 0);
                cam.record.WaitForEvent("EOL");
            };
            ASSERT_EQ(list.Start(), S_OK);
            if (way == News || way == NewsAndClosed) {
                list.record.WaitForFrames(1);
                // The film goes into the relay's own item with change_type=break, so the relay
                // would have its turn again behind it.
                EXPECT_EQ(relay.As<IZFile>()->FileNameSet(BStr(LongFilm()), BStr("change_type=break " + film)), S_OK);
            }
            list.record.WaitForEvent("EOL");
            const std::string runs = list.Runs();
            // The film must be whole and the last film must follow it directly, with no picture of
            // the relay between. The space in front keeps a run such as 10-149 from matching, and
            // also lets 0-149 be the very first run.
            EXPECT_TRUE((" " + runs).ends_with(" 0-149 200-204")) << runs;
            const std::vector<Record::Entry> frames = list.record.Frames();
            // The background would be recorded with the number -1.
            EXPECT_EQ(std::ranges::count(frames, -1, &Record::Entry::number), 0);
        }
    }
}

// It was connected before, and the film behind it has no part in its halts.
TEST(TimedRelay, IsPassedOverWithItsHaltsIfItsListHasGone) {
    TestList cam;
    ASSERT_EQ(StartInTime(cam), S_OK);
    // Declared before the cases, so that it outlives their lists, whose callbacks wait at it.
    std::latch gone(1);
    struct Case {
        const char16_t* halt;
        const char* params;
        OnePass list{};
        ComPtr<IZItem> relay{};
    } cases[] = {{u"pause_in", ""},
                 {u"pause_in", "rate_control=1"},
                 {u"stop_in", ""},
                 {u"stop_out", ""},
                 {u"stop_out", "rate_control=1"}};
    // Each case has a list of its own, and all of them run at once against the same other list.
    for (Case& each : cases) {
        each.list.Set("rate_control", "1");
        each.list.Add(LongFilm(), Pictures(0, 74));
        each.relay = each.list.Add("nr" + AddressOf(cam), each.params);
        each.relay.As<IZProps>()->PropsSet(each.halt, u"0.4");
        each.list.Add(LongFilm(), Pictures(200, 204));
        // Each list stands at picture 40 of 75, before the relay's turn, until the other list has
        // been closed.
        AtPicture(each.list, 40, [&gone] { gone.wait(); });
        ASSERT_EQ(each.list.Start(), S_OK);
    }
    // Waits until every relay is running, that is, connected while its turn is still to come.
    for (Case& each : cases) {
        eZState state = eZS_Closed;
        while (state < eZS_Running) each.relay.As<IZFile>()->FileStateGet(&state, nullptr);
    }
    // The order matters: the close comes first, then the lists are let go. Otherwise a relay could
    // have its turn while the other list is still there.
    cam.Close();
    gone.count_down();
    for (Case& each : cases) {
        SCOPED_TRACE(testing::Message() << ToUtf8(each.halt) << " " << each.params);
        each.list.record.WaitForEvent("EOL");
        // The films join without a picture of the relay between them.
        EXPECT_EQ(each.list.Runs(), "0-74 200-204");
        // 0x80070002 is the code for a file that isn't found. One failure is expected, not a
        // series of attempts.
        EXPECT_EQ(each.list.Count("openfailed 0x80070002"), 1);
        // The halt is set 0.4 s into the relay or before its end. It must neither take place for
        // the missing relay nor pass to the film behind it.
        for (const std::string& event : each.list.record.Events())
            EXPECT_FALSE(event.starts_with("pause") || event.starts_with("stop")) << event;
    }
}

// It comes as soon as the other list goes on.
TEST(TimedRelay, ABreakPlaysThoughTheOthersLastPictureStoodAtItsTime) {
    for (const std::string params : {"duration=20", "duration=20 rate_control=1"}) {
        SCOPED_TRACE(params);
        HangingCam cam;
        ASSERT_EQ(StartInTime(cam), S_OK);
        OnePass list;
        list.Set("rate_control", "1");
        const ComPtr<IZItem> relay = list.Add("nr" + AddressOf(cam), "read_url.max_wait=3600000 " + params);
        // The break is due at 0.8 s, and the other list is stopped after about five frames, well
        // before that.
        relay.As<IZBreaks>()->BreaksAdd(0.8, nullptr, BStr(LongFilm()), BStr(Pictures(200, 204)), nullptr);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(5);
        cam.hangs = true;
        // More than 30 repeated frames last over 1.2 s, so the time of the break passes while the
        // picture stands. The flag is compared as a whole, as it may have more than one bit.
        list.record.WaitUntil([](auto& entries) {    // beyond the time of the break
            return std::ranges::count_if(entries, [](auto& e) { return (e.flags & eZFF_Pause) == eZFF_Pause; }) > 30;
        });
        cam.hangs = false;
        cam.goesOn.count_down();
        const size_t before = list.record.Frames().size();
        list.record.WaitForFrames(before + 30);
        // The spaces on both sides ask for a run before the break and another one behind it, so
        // the relay has to come back.
        EXPECT_THAT(list.Runs(), testing::HasSubstr(" 200-204 "));
    }
}

// What the fade takes from the other list isn't of the item's time.
TEST(TimedRelay, AFadeIntoABreakMayLastBeyondItsEnd) {
    for (std::string_view params : {"duration=2", "duration=2 rate_control=1"}) {
        SCOPED_TRACE(params);
        TestList cam;
        ASSERT_EQ(StartInTime(cam), S_OK);
        OnePass list;
        list.Set("rate_control", "1");
        const ComPtr<IZItem> relay = list.Add("nr" + AddressOf(cam), std::string(params));
        list.Add(LongFilm(), Pictures(200, 204));
        ComPtr<IZItem> advert;
        relay.As<IZBreaks>()->BreaksAdd(0.6, nullptr, BStr(LongFilm()), BStr(Pictures(150, 199)), advert.Put());
        // The fade of 0.8 s begins at 0.6 s of the relay and takes 20 more pictures from the other
        // list.
        advert.As<IZProps>()->PropsSet(u"transition_in::time", u"0.8");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        const std::vector<Record::Entry> frames = list.record.Frames();
        const auto behind = std::ranges::find(frames, 199, &Record::Entry::number);
        // Counts what follows the first picture 199, the last of the break, without its repeats
        // and without the five pictures of the last film. The relay has 50 pictures, of which 15
        // come before the break, so at most 35 are left. If the fade's 20 were taken off its time,
        // only 15 would be.
        const auto rest = std::count_if(behind, frames.end(), [](auto& frame) { return frame.number != 199; }) - 5;
        EXPECT_THAT(rest, testing::AllOf(testing::Gt(20), testing::Le(35))) << list.Runs();    // the fade has 20
    }
}

// The other list has more. Also where the item is the last one of a nested list.
TEST(PlaylistRelay, PlaysOnBehindItsDurationInAFade) {
    for (std::string_view params : {"duration=0.8", "duration=0.8 rate_control=1"}) {
        for (const bool isNested : {false, true}) {
            SCOPED_TRACE(std::string(params) + (isNested ? ", nested" : ""));
            TestList cam;
            ASSERT_EQ(StartInTime(cam), S_OK);
            OnePass list;
            list.Set("rate_control", "1");
            // The relay goes either into a nested list that is the first item or straight into the
            // outer list. The red item stands behind it in the outer list in both cases.
            const ComPtr<IZPlaylist> owner = isNested ? list.Add("", "playlist").As<IZPlaylist>() : list.playlist;
            ComPtr<IZItem> relay;
            owner->PlaylistAdd(nullptr, BStr("nr" + AddressOf(cam)), BStr(std::string(params)), nullptr, relay.Put());
            list.Add("red", "duration=1.2").As<IZProps>()->PropsSet(u"transition_in::time", u"0.8");
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForEvent("EOL");
            // What was recorded from the switch to the red item up to the end. An empty result
            // would make the lookup below invalid, hence the ASSERT.
            const std::vector<Record::Entry> fade = list.FramesFrom("switch to", "EOL");
            ASSERT_FALSE(fade.empty());
            // The numbers have to rise by two or more within the fade. A relay that stood at its
            // last picture would give no difference.
            EXPECT_GE(std::ranges::max(fade, {}, &Record::Entry::number).number - fade[0].number, 2) << list.Runs();
        }
    }
}

// It hangs when its time is over, and comes back in the fade.
TEST(PlaylistRelay, GoesOnInAFadeThatHasBegunWithoutIt) {
    for (const bool isNested : {false, true}) {
        SCOPED_TRACE(isNested);
        HangingCam cam;
        ASSERT_EQ(StartInTime(cam), S_OK);
        OnePass list;
        list.Set("rate_control", "1");
        const ComPtr<IZPlaylist> owner = isNested ? list.Add("", "playlist").As<IZPlaylist>() : list.playlist;
        owner->PlaylistAdd(nullptr, BStr("nr" + AddressOf(cam)), u"duration=0.8", nullptr, nullptr);
        // The fade of 2 s is much longer than the hang needs to be, so the relay has time to come
        // back within it.
        list.Add("red", "duration=2.4").As<IZProps>()->PropsSet(u"transition_in::time", u"2");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(5);
        cam.hangs = true;
        const auto isRepeat = [](const Record::Entry& entry) { return (entry.flags & eZFF_Pause) == eZFF_Pause; };
        // More than three repeats show that the relay stood. If the newest entry is then a frame
        // and no repeat, the list moves on again, and that is the fade.
        list.record.WaitUntil([&](auto& entries) {    // the fade has begun
            return std::ranges::count_if(entries, isRepeat) > 3 && entries.back().event.empty() &&
                   !isRepeat(entries.back());
        });
        // The number at which the relay's picture stands in the fade.
        const int stands = list.record.Frames().back().number;
        // hangs stays set, but the latch is open from here on and holds nothing up any more.
        cam.goesOn.count_down();
        list.record.WaitForEvent("EOL");
        const std::vector<Record::Entry> frames = list.record.Frames();
        // Only a relay that goes on brings higher numbers. The red item has to last 2.4 s, so
        // there are frames enough for that.
        EXPECT_GT(std::ranges::max(frames, {}, &Record::Entry::number).number, stands + 2) << list.Runs();
    }
}

// Its end came in that pause.
TEST(PlaylistRelay, GoesOnBehindAPauseIfTheOtherListPlaysAgain) {
    TestList cam;
    cam.Set("rate_control", "3");
    cam.Set("loop", "false");
    cam.Add(LongFilm());
    ASSERT_EQ(cam.Start(), S_OK);
    OnePass list;
    list.Set("rate_control", "1");
    list.Add("nr" + AddressOf(cam), "duration=1");
    list.Add(LongFilm(), Pictures(200, 204));
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(5);
    ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
    list.record.WaitForFrames(list.record.Frames().size() + 10);
    // The other list comes to its end while this one is still in its pause.
    cam.file->FilePosSet(9.9, 0);
    cam.record.WaitForEvent("EOL");
    // 4 s are picture 100 at 25 per second. The relay stopped at a low number, so numbers from 100
    // on can only come from behind this jump.
    cam.file->FilePosSet(4, 0);    // not the pictures that would have followed
    ASSERT_EQ(cam.Start(), S_OK);
    cam.record.WaitForFrames(cam.record.Frames().size() + 5);
    // The second start ends the pause and goes on with the item that was held.
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    // The last run before the final film has to begin and end in the hundreds, which are the
    // pictures after the jump.
    EXPECT_THAT(list.Runs(), testing::MatchesRegex(".* 1[0-9]+-1[0-9]+ 200-204"));
}

TEST(PlaylistRelay, GoesOnBehindAPauseWithAnotherListOfThatName) {
    for (const bool firstIsRenamed : {false, true}) {
        for (std::string_view params : {"duration=1", "duration=1 rate_control=1"}) {
            SCOPED_TRACE(testing::Message() << params << (firstIsRenamed ? ", the first one runs on" : ""));
            TestList first, second;
            for (TestList* cam : {&first, &second}) {
                cam->Set("rate_control", "3");
                // Both get the same name, but the second one starts after the first is closed, so
                // it gets the name without a number. Their pictures, 0-49 and 100-149, tell them
                // apart.
                cam->object->ObjectNameSet(u"studio that is replaced");
                cam->Add(LongFilm(), cam == &first ? Pictures(0, 49) : Pictures(100, 149));
            }
            ASSERT_EQ(first.Start(), S_OK);
            OnePass list;
            list.Set("rate_control", "1");
            list.Add("nr" + AddressOf(first), std::string(params));
            list.Add(LongFilm(), Pictures(200, 204));
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForFrames(5);
            ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
            list.record.WaitForFrames(list.record.Frames().size() + 10);
            first.Close();
            // The first object then runs again under another name. The relay has to go by the name
            // in its address and not by the object that it knew.
            if (firstIsRenamed) {
                first.object->ObjectNameSet(u"studio elsewhere");
                ASSERT_EQ(first.Start(), S_OK);
                first.record.WaitForFrames(first.record.Frames().size() + 5);
            }
            ASSERT_EQ(second.Start(), S_OK);
            // The second list has sent a frame before the pause ends, so there is something to go
            // on with.
            second.record.WaitForFrames(1);
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForEvent("EOL");
            // Pictures in the hundreds come from the second list.
            EXPECT_THAT(list.Runs(), testing::MatchesRegex(".* 1[0-9]+-1[0-9]+ 200-204"));
        }
    }
}

// A frame of it is on its way then.
TEST(PlaylistRelay, EndsWithAListThatIsClosedOnAir) {
    for (std::string_view params : {"", " rate_control=1"}) {
        SCOPED_TRACE(params);
        TestList cam;
        ASSERT_EQ(StartInTime(cam), S_OK);
        OnePass list;
        list.Set("rate_control", "1");
        // The hour of waiting applies to a list that is late. One that is closed has to end the
        // item at once, or the EOL would not come.
        list.Add("nr" + AddressOf(cam), "read_url.max_wait=3600000" + std::string(params));
        list.Add(LongFilm(), Pictures(200, 204));
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(5);
        cam.Close();
        list.record.WaitForEvent("EOL");
        EXPECT_TRUE(list.Runs().ends_with(" 200-204"));
    }
}

// Where nothing else plays, that item is tried again and again.
TEST(PlaylistRelay, GivesWayToNewsWhenItsListHasGone) {
    TestList cam, list;
    ASSERT_EQ(StartInTime(cam), S_OK);
    list.Set("loop", "true");
    list.Set("rate_control", "1");
    const auto relay = list.Add("nr" + AddressOf(cam)).As<IZFile>();
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(5);
    cam.Close();
    // Asks every so often until the relay's file reports an error, so that the news is given to an
    // item that has already failed.
    for (eZState state = eZS_Running; state != eZS_Error; SleepMillisecond()) relay->FileStateGet(&state, nullptr);
    EXPECT_EQ(relay->FileNameSet(BStr(LongFilm()), BStr("change_type=break " + Pictures(200, 204))), S_OK);
    // The list loops, so the wait is for the last picture of the news and not for an EOL.
    list.record.WaitUntil([](auto& entries) { return std::ranges::count(entries, 204, &Record::Entry::number) > 0; });
}

// That list is called again every 200 ms meanwhile.
TEST(PlaylistRelay, GivesWayToNewsThatOpenSlowlyWhenItsListHasEnded) {
    const std::string signal = ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 50, .firstNumber = 300}));
    // Answers each request after a second with pictures numbered from 300 on. At a call every 200
    // ms, about five of them fall into that time and mustn't drop the news that is being opened.
    // The server is declared before the lists and so outlives them.
    const stream_server::Server news("", false, [&](const std::string&) {
        std::this_thread::sleep_for(std::chrono::seconds(1));
        return "HTTP/1.1 200 OK\r\n\r\n" + signal;
    });
    OnePass cam;
    TestList list;
    cam.Set("rate_control", "1");
    cam.Add(LongFilm(), Pictures(0, 24));
    ASSERT_EQ(cam.Start(), S_OK);
    list.Set("loop", "true");
    list.Set("rate_control", "1");
    const ComPtr<IZItem> relay = list.Add("nr" + AddressOf(cam));
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(5);
    // The other list has ended by itself but isn't closed, unlike in the test before.
    cam.record.WaitForEvent("EOL");
    ASSERT_EQ(relay->FileNameSet(BStr(news.Url("http")), u"change_type=break"), S_OK);
    // Picture 320 is the 21st of the news, so it has really played on and not just shown its
    // beginning.
    list.record.WaitUntil([](auto& entries) { return std::ranges::count(entries, 320, &Record::Entry::number) > 0; });
}

// What plays is a film of that list, which stays open for its next pass.
TEST(PlaylistRelay, EndsWithAFilmThatItsListLeaves) {
    TestList cam;
    cam.Set("rate_control", "3");
    const auto film = cam.Add(LongFilm()).As<IZObject>();
    cam.Add(LongFilm());
    film->ObjectNameSet(u"film that is left");
    PropsSetAny(film.Get(), "object::external_access", "true");
    ASSERT_EQ(cam.Start(), S_OK);
    OnePass list;
    list.Set("rate_control", "1");
    // The address names the film and not its list.
    list.Add("nr://film that is left", "read_url.max_wait=3600000");
    list.Add(LongFilm(), Pictures(200, 204));
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(5);
    // Jumps to the second item. The film is no longer on air there, and the relay must end at that
    // instead of waiting for an hour.
    EXPECT_EQ(cam.playlist->PlaylistPosSet(1, 0, 0), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_TRUE(list.Runs().ends_with(" 200-204"));
}

// It shows its background, which isn't for others.
TEST(PlaylistRelay, PassesOverAListWhoseStartFindsNothingToPlay) {
    // The start fails on a missing file, or does so after the list has played to its end once, or
    // the list is empty after such an end.
    enum Start { First, BehindItsEnd, BehindItsEndAndEmpty };
    for (const Start start : {First, BehindItsEnd, BehindItsEndAndEmpty}) {
        TestList cam;
        cam.Set("rate_control", "3");
        cam.Set("loop", "false");
        // Lets the missing file into the list, so that it fails at the start and not when it is
        // added.
        cam.Set("object::file.check_at_add", "false");
        if (start != First) {
            cam.Add("red", "duration=0.2");
            ASSERT_EQ(cam.Start(), S_OK);
            cam.record.WaitForEvent("EOL");
            // The item that was played goes, so that the next start can't find it.
            ASSERT_EQ(cam.playlist->PlaylistRemoveByIndex(0, 0), S_OK);
        }
        if (start != BehindItsEndAndEmpty) cam.Add("/nowhere/missing.mov");
        // An empty list starts with S_OK, one that has just a missing file with E_FAIL. In both
        // cases it has nothing for a relay.
        EXPECT_EQ(cam.Start(), start == BehindItsEndAndEmpty ? S_OK : E_FAIL);
        for (const std::string how : {"", " rate_control=1"}) {
            SCOPED_TRACE(testing::Message() << start << how);
            OnePass list;
            list.Set("rate_control", "1");
            list.Add(LongFilm(), Pictures(0, 4));
            list.Add("nr" + AddressOf(cam), "duration=0.4" + how);
            list.Add(LongFilm(), Pictures(200, 204));
            // The two films must join, without the 0.4 s of the relay between them.
            EXPECT_EQ(list.Play(), "0-4 200-204");
            EXPECT_EQ(std::ranges::count(list.record.Frames(), -1, &Record::Entry::number), 0);
        }
    }
}

TEST(PlaylistRelay, AStartPassesOverAListThatHasEndedOnAir) {
    for (const bool hasOther : {false, true}) {
        SCOPED_TRACE(hasOther);
        OnePass cam, list;
        cam.Set("rate_control", "1");
        cam.Add(LongFilm(), Pictures(0, 24));
        ASSERT_EQ(cam.Start(), S_OK);
        list.Set("rate_control", "1");
        list.Add("nr" + AddressOf(cam));
        if (hasOther) list.Add(LongFilm(), Pictures(200, 204));
        // This first pass ends with the other list, whose 25 pictures last a second. The starts
        // below all come after that end.
        list.Play();
        for (int start = 1; start <= 3; ++start) {
            const size_t before = list.record.Frames().size();
            // With no other item there is nothing to start with, so the start itself has to fail.
            EXPECT_EQ(list.Start(), hasOther ? S_OK : E_FAIL);
            // The pass above gave the first EOL, so start number n waits for the one with the
            // number n + 1.
            if (hasOther) list.record.WaitForEvent("EOL", 1 + start);
            // The five pictures are 200-204; where the start fails not one frame may be added.
            EXPECT_EQ(list.record.Frames().size() - before, hasOther ? 5 : 0);
        }
        const std::vector<std::string> events = list.record.Events();
        EXPECT_THAT(events, testing::Contains("openfailed 0x80070002"));
        // A failure has to carry its error code; zero would be the code for success.
        EXPECT_THAT(events, testing::Not(testing::Contains("openfailed 0x00000000")));
    }
}

// Its list has opened it already.
TEST(PlaylistRelay, PassesOverAFilmThatItsListHasYetToPlay) {
    TestList cam;
    cam.Set("rate_control", "3");
    cam.Add(LongFilm());
    const ComPtr<IZItem> film = cam.Add(LongFilm());
    Offer(film, "film to come");
    // The film is found by its name once its list has opened it ahead. Waiting for that makes sure
    // that the relay meets an open film and not a missing name.
    ASSERT_EQ(cam.Start(), S_OK);
    while (!FindByName("film to come")) std::this_thread::yield();
    for (const std::string how : {"", " rate_control=1"}) {
        SCOPED_TRACE(how);
        OnePass list;
        list.Set("rate_control", "1");
        list.Add(LongFilm(), Pictures(200, 204));
        list.Add("nr://film to come", "read_url.max_wait=3600000" + how);
        list.Add(LongFilm(), Pictures(210, 214));
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        // The films on both sides of the relay have to follow each other directly.
        EXPECT_TRUE(list.Runs().ends_with("200-204 210-214")) << list.Runs();
    }
}

// Its list sends its own last picture meanwhile.
TEST(PlaylistRelay, StaysWithAFilmWhoseListPauses) {
    for (const bool isNested : {false, true}) {
        for (const std::string how : {"", " rate_control=1"}) {
            SCOPED_TRACE(testing::Message() << isNested << how);
            OnePass cam, list;
            cam.Set("rate_control", "1");
            ComPtr<IZItem> film = cam.Add(isNested ? "" : LongFilm(), isNested ? "playlist" : "");
            // In the nested case the variable is given the inner film here, so the offer below
            // names that film and not the nested list.
            if (isNested) film.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), nullptr, nullptr, film.Put());
            Offer(film, "film that stands");
            ASSERT_EQ(cam.Start(), S_OK);
            cam.record.WaitForFrames(1);
            list.Set("rate_control", "1");
            list.Add("nr://film that stands", "read_url.max_wait=300" + how);
            list.Add("red");
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForFrames(5);
            ASSERT_EQ(cam.file->FilePlayPause(0), S_OK);
            // The pause has to be reported before the frames are counted, or some could still come
            // from the running film.
            cam.record.WaitForEvent("pause 0.000");
            // 50 frames last 2 s. The relay must neither run out of patience in that time nor go
            // on to the red item.
            list.record.WaitForFrames(list.record.Frames().size() + 50);
            const int held = list.record.Frames().back().number;
            // A number below zero would mean that no picture of the film is standing there.
            EXPECT_GE(held, 0);
            ASSERT_EQ(cam.Start(), S_OK);
            list.record.WaitForFrames(list.record.Frames().size() + 10);
            // The film goes on from where it stood, so its numbers are higher than the one that
            // was held.
            EXPECT_GT(list.record.Frames().back().number, held);
        }
    }
}

// Its sender runs on, so it needn't be called again. Each pass has its pause once.
TEST(PlaylistRelay, BeginsAnewWhereNothingElsePlays) {
    for (const char16_t* pause : {u"pause_in", u"pause_out"}) {
        TestList cam, list;
        cam.Set("rate_control", "3");
        cam.Set("loop", "true");
        cam.Add("blue");
        ASSERT_EQ(cam.Start(), S_OK);
        list.Set("loop", "true");
        list.Set("rate_control", "1");
        list.Add("nr" + AddressOf(cam), "duration=0.4").As<IZProps>()->PropsSet(pause, u"0.1");
        ASSERT_EQ(list.Start(), S_OK);
        // One count for each stretch: it begins anew at a pause event and takes in frames that
        // aren't repeats. The vector is built again on each call, as the callback gets all entries
        // and not just the new ones.
        std::vector<int> shown{0};    // between the pauses
        list.record.WaitUntil([&](auto& entries) {
            shown = {0};
            for (const Record::Entry& entry : entries) {
                if (entry.event.starts_with("pause")) shown.push_back(0);
                shown.back() += entry.event.empty() && (entry.flags & eZFF_Pause) != eZFF_Pause;
            }
            return shown.size() > 4;
        });
        // A pass of 0.4 s has ten pictures, and eight are enough here. A second pause in the same
        // pass would split it into smaller counts. The first stretch is left out as it begins with
        // the start, and the last as it isn't complete yet.
        for (size_t i = 1; i < 4; ++i) EXPECT_GE(shown[i], 8);
    }
}

TEST(PlaylistRelay, TheListCountsTheRangeThatItsItemIsGiven) {
    TestList cam, list;
    cam.Set("rate_control", "3");
    cam.Add("blue");
    ASSERT_EQ(cam.Start(), S_OK);
    // Each round adds a new pair of items behind the former ones, and the list isn't started at
    // all.
    for (const char16_t* option : {u"duration", u"out"}) {
        const ComPtr<IZItem> relay = list.Add("nr" + AddressOf(cam));
        const ComPtr<IZItem> next = list.Add("red");
        // The distance between the two beginnings is the length that the list counts for the
        // relay.
        auto nextBegins = [&] {
            double begin = 0, before = 0;
            next->ItemPosGet(&begin, nullptr), relay->ItemPosGet(&before, nullptr);
            return begin - before;
        };
        relay.As<IZProps>()->PropsSet(option, u"2");
        EXPECT_NEAR(nextBegins(), 2, 0.001);
        // The range from 0 to 3 s takes the place of the option that was set before, so the next
        // item moves from 2 s to 3 s.
        EXPECT_EQ(relay.As<IZFile>()->FileInOutSet(0, 3), S_OK);
        EXPECT_NEAR(nextBegins(), 3, 0.001);
    }
}

// Also when it hangs for longer than that, and in a pause at the end, for which it sends nothing.
TEST(PlaylistRelay, EndsOnTimeWhileTheOthersLastPictureStands) {
    for (std::string_view params : {"duration=1", "duration=1 rate_control=1"}) {
        SCOPED_TRACE(params);
        // Declared before the list whose callback waits at it, and so destroyed after it.
        std::latch isOver{1};
        TestList cam;
        cam.Set("rate_control", "3");
        cam.Add(LongFilm());
        // The other list stops at its 25th picture and sends no more until this test's list is
        // over, so the relay can't count on a frame to end its 1 s.
        AtPicture(cam, 24, [&] { isOver.wait(); });
        ASSERT_EQ(cam.Start(), S_OK);

        OnePass list;
        list.Set("rate_control", "1");
        const ComPtr<IZItem> relay =
            list.Add("nr" + AddressOf(cam), "read_url.max_wait=3600000 " + std::string(params));
        relay.As<IZProps>()->PropsSet(u"pause_out", u"0.2");
        ASSERT_EQ(list.Start(), S_OK);
        // Getting here is the check: with an hour to wait, a relay that needed another frame would
        // not come to its end.
        list.record.WaitForEvent("EOL");
        // Has to come before the lists are destroyed, since the other one is still held in its
        // callback.
        isOver.count_down();
    }
}

// The other list's frame is on its way through this one, which stands still until a reader takes it.
TEST(PlaylistRelay, AListThatStandsStillDoesntKeepTheOthersItemsOpen) {
    TestList cam, list;
    const ComPtr<IZItem> item = cam.Add("colorbars-pal");
    ASSERT_EQ(cam.Start(), S_OK);
    list.Set("object::background", "");
    list.Set("rate_control", "4");
    list.Add("nr" + AddressOf(cam), "rate_control=1");
    ASSERT_EQ(list.Start(), S_OK);
    ASSERT_EQ(list.file->FilePlayPause(0), S_OK);
    list.record.WaitForFrames(1);
    // The item is closed while the relay's list stands in its pause and no further frame is asked
    // for; the call must come back with success even so.
    EXPECT_EQ(item.As<IZObject>()->ObjectClose(), S_OK);
}

TEST(PlaylistRelay, RunsForwardsInAListThatRunsBackwards) {
    TestList cam, list;
    cam.Set("rate_control", "3");
    cam.Add("blue", "duration=5");
    ASSERT_EQ(cam.Start(), S_OK);
    list.Set("loop", "false");
    list.Set("object::background", "");
    list.Add("nr" + AddressOf(cam), "duration=0.4");
    list.Add("red", "duration=0.2");
    ASSERT_EQ(list.file->FileRateSet(-1), S_OK);
    // Set to the end of the red item. Running backwards, the list plays that one first and then
    // the relay, which lies before it.
    ASSERT_EQ(list.playlist->PlaylistPosSet(1, 0.2, 0), S_OK);
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    // 0.2 s and 0.4 s make 15 frames at 25 per second, and one may be missing. If the relay were
    // left out, there would be about five.
    EXPECT_GE(list.record.Frames().size(), 14u);
}
