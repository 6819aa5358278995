// A list that plays as one item of another.
#include <atomic>
#include <cstdio>
#include <filesystem>
#include <future>
#include <optional>
#include <set>
#include <thread>

#include "tests/playlist/PictureRuns.h"
#include "tests/playlist/ScheduleTools.h"

using namespace nolvaret;

// Adding the clip as a playlist makes a nested list that has this clip as its first entry; the
// second is 1 to 1.4 s of it. Thus the whole clip, 0-49, plays before 25-34, and the outer list
// counts the nested one with 2 + 0.4 s.
TEST(NestedPlaylist, PlaysAsOneItem) {
    TestList list;
    list.Set("loop", "false");
    const std::string clip = MakeClip({.frames = 50});
    list.Add(clip, "out=0.4");
    ComPtr<IZItem> nested = list.Add(clip, "playlist");
    EXPECT_EQ(nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(clip), u"in=1 out=1.4"), S_OK);
    list.Add(clip, "in=0.8 out=1.2");
    double duration = 0;
    list.playlist->PlaylistGetCount(nullptr, &duration);
    EXPECT_NEAR(duration, 0.4 + 2 + 0.4 + 0.4, 0.01);

    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    std::vector<int> numbers;
    // Frames without a number, such as the background, are left out.
    for (auto& frame : list.record.Frames())
        if (frame.number >= 0) numbers.push_back(frame.number);
    std::vector<int> want;
    auto add = [&](int from, int to) {
        for (int i = from; i < to; ++i) want.push_back(i);
    };
    add(0, 10);
    add(0, 50);
    add(25, 35);
    add(20, 30);
    EXPECT_EQ(numbers, want);
}

// Wraps one entry in 30 lists, one within the other. The film's five pictures must come out at the
// top, with none lost or repeated on the way.
TEST(NestedPlaylist, PlaysHoweverDeepItLies) {
    TestList list;
    list.Set("loop", "false");
    std::string document = "<file path='" + MakeClip({.frames = 5}) + "'/>";
    for (int depth = 0; depth < 30; ++depth) document = "<playlist>" + document + "</playlist>";
    ASSERT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, BStr("<m_config>" + document + "</m_config>"), u""),
              S_OK);
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(std::ranges::count_if(list.record.Frames(), [](const auto& frame) { return frame.number >= 0; }), 5);
}

// Also when it has been closed before its turn, which comes behind two films.
TEST(NestedPlaylist, TakesMarksAndLoopAsAFilmDoes) {
    // A film and a nested list of that one film must show the same runs for the same marks. In is
    // picture 10 (0.4 * 25), also as a timecode; out=-1.2 counts from the end, 2 - 1.2 = 0.8; an
    // out before the in has no effect; 0.401 is just enough for one picture.
    const std::string clip = MakeClip({.frames = 50});
    for (const std::string kind : {"", "playlist "}) {
        SCOPED_TRACE(kind);
        for (const auto& [params, runs] : {std::pair("in=0.4 out=0.8", "10-19"),
                                           {"in=00:00:00:10 out=-1.2", "10-19"},
                                           {"in=0.4 out=0.2", "10-49"},
                                           {"in=0.4 out=0.401", "10"},
                                           {"in=0.4 out=0.8 loop=true", "10-19 10-19 10-19"},
                                           {"in=1.6 loop=true", "40-49 40-49 40-49"}}) {
            SCOPED_TRACE(params);
            OnePass list;
            for (int first : {100, 105}) list.Add(LongFilm(), Pictures(first, first + 4));
            const ComPtr<IZItem> item = list.Add(clip, kind + params);
            list.Add(LongFilm(), Pictures(110, 114));
            // Each looped pass has ten pictures, behind the ten of the two films in front, so the
            // 35th is the fifth of the third pass. Loop is turned off there, and the pass still
            // plays to its end. For the entries that don't loop it changes nothing.
            list.listener->onFrame = [&, left = 35](const Record::Entry&) mutable {    // in its third pass
                if (--left == 0) std::async([&] { item.As<IZProps>()->PropsSet(u"loop", u"false"); }).get();
            };
            EXPECT_EQ(list.Play(), std::string("100-109 ") + runs + " 110-114");
        }
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(100, 109));
        // A break at 0.2 follows the picture that starts then, number 105.
        film.As<IZBreaks>()->BreaksAdd(0.2, nullptr, BStr(clip), BStr(kind + "in=0.4 out=0.8"), nullptr);
        EXPECT_EQ(list.Play(), "100-105 10-19 106-109");
    }
}

// In and out points that lie inside a picture, where all is converted to another rate.
TEST(NestedPlaylist, HasTheSameSoundWithEachPicture) {
    // At 24000/1001 pictures a second, 0.5 s is 11.99 pictures, so the mark falls inside one. The
    // ranges are 1 s and 0.7 s long, about 42 pictures at 25 a second.
    const std::string film = MakeClip({.frames = 60, .rate = 24000, .rateDivisor = 1001});
    struct Shown {
        int picture;
        std::vector<uint8_t> sound;
        bool operator==(const Shown&) const = default;
    };
    // Plays the two ranges in a plain list or in a nested one, and gives each picture with the
    // bytes of its sound. The list is closed before the result is returned, so that the watcher
    // adds nothing to it any more.
    auto play = [&](bool isNested) {
        TestList list;
        list.Set("loop", "false");
        list.Set("object::background", "");
        Z_VID_PROPS format{eZVF_Custom, eZFCC_UYVY, 320, 192, 0, eZI_Progressive, 5, 3, 25, eZST_Default, eZ3D_None};
        list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
        const ComPtr<IZPlaylist> inner = isNested ? list.Add("", "playlist").As<IZPlaylist>() : list.playlist;
        for (const char16_t* range : {u"in=0.5 out=1.5", u"in=1 out=1.7"})
            inner->PlaylistAdd(nullptr, BStr(film), range);
        std::vector<Shown> shown;
        list.Watch([&](IZFrame* frame) {
            int32_t bytes = 0;
            uint8_t* sound = nullptr;
            frame->FrameAudioGetBytes(&bytes, &sound);
            shown.push_back({NumberOf(frame), {sound, sound + bytes}});
        });
        EXPECT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        list.Close();
        return shown;
    };
    const std::vector<Shown> plain = play(false), nested = play(true);
    // Without this, two empty results would count as equal.
    EXPECT_GT(plain.size(), 40);
    EXPECT_TRUE(nested == plain);
}

// Also where its time jumps since an entry before the film has gone. The list marks that with a break.
TEST(NestedPlaylist, GoesStraightOnWhereItIsEdited) {
    // The film is entry 1, between a short entry and three more. The edits come at frames 15, 25,
    // 35 and 45, while the film is on air: at 25 the entry before it goes, otherwise index -1 is
    // removed. The short entry gives 5 frames and the film about 60 or more, so the first 60 don't
    // reach what follows the film, and must be equal in picture and sound with and without the
    // edits.
    const Clip films[] = {{.frames = 60, .rate = 24},
                          {.frames = 150, .rate = 60000, .rateDivisor = 1001},
                          {.frames = 60, .rate = 25, .sampleRate = 44100}};
    for (const Clip& film : films) {
        SCOPED_TRACE(testing::Message() << film.rate << " " << film.sampleRate);
        std::vector<std::pair<int, std::vector<uint8_t>>> shown[2];
        for (const bool isEdited : {false, true}) {
            TestList list;
            list.Set("loop", "false");
            list.Set("object::background", "");
            Z_VID_PROPS video{eZVF_Custom, eZFCC_UYVY, 320, 192, 0, eZI_Progressive, 5, 3, 25, eZST_Default, eZ3D_None};
            const Z_AUD_PROPS sound{1, 48000, 16, 0};
            list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &video);
            list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &sound);
            const ComPtr<IZPlaylist> inner = list.Add("", "playlist").As<IZPlaylist>();
            for (const char16_t* range : {u"out=0.2", u"", u"out=0.2", u"out=0.2", u"out=0.2"})
                inner->PlaylistAdd(nullptr, BStr(MakeClip(film)), range);
            int breaks = 0;
            list.Watch([&](IZFrame* frame) {
                Z_TIME time{};
                int32_t bytes = 0;
                uint8_t* samples = nullptr;
                frame->FrameTimeGet(&time);
                frame->FrameAudioGetBytes(&bytes, &samples);
                std::vector<std::pair<int, std::vector<uint8_t>>>& now = shown[isEdited];
                now.push_back({NumberOf(frame), {samples, samples + bytes}});
                // Counted from frame 11 to 49 only, past the break with which the film itself may
                // begin at frame 6.
                if (now.size() > 10 && now.size() < 50) breaks += (time.eFFlags & 0x31) == eZFF_Break;
                if (isEdited && now.size() % 10 == 5 && now.size() > 10 && now.size() < 50)
                    inner->PlaylistRemoveByIndex(now.size() == 25 ? 0 : -1, 0);
            });
            EXPECT_EQ(list.Start(), S_OK);
            list.record.WaitForEvent("EOL");
            list.Close();
            // The plain run must have no break there, the edited one at least one.
            EXPECT_EQ(breaks > 0, isEdited);
        }
        ASSERT_GT(shown[1].size(), 60);
        shown[0].resize(60);
        shown[1].resize(60);
        EXPECT_TRUE(shown[0] == shown[1]);
    }
}

// Where it was, though its film's news end in the fade, or what was in front of the film is taken away. Unless it is
// sent elsewhere.
TEST(NestedPlaylist, GoesOnWithTheFilmThatHasFadedOut) {
    // The film is entry 1 of the nested list and begins with picture 100; its news are 200 to 249.
    // The fade of 1.4 s is 35 pictures long, and the news have 25 left when it begins, so they end
    // inside it and the film has the rest.
    const std::string clip = MakeClip({.frames = 250});
    for (const std::string_view meanwhile : {"news", "removal", "position", "position in a list inside"}) {
        SCOPED_TRACE(meanwhile);
        ScheduledList list;
        list.Set("loop", "false");
        list.Set("rate_control", "1");
        const ComPtr<IZItem> item = list.Add("", "playlist");
        const bool isSent = meanwhile.starts_with("position");
        auto nested = item.As<IZPlaylist>();
        if (meanwhile.ends_with("inside")) {
            ComPtr<IZItem> inside;
            nested->PlaylistAdd(nullptr, u"", u"playlist", nullptr, inside.Put());
            nested = inside.As<IZPlaylist>();
        }
        for (const char16_t* range : {u"out=0.2", u"in=4"}) nested->PlaylistAdd(nullptr, BStr(clip), range);
        item.As<IZProps>()->PropsSet(u"transition_out::time", u"1.4");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(10);
        ComPtr<IZItem> film;
        nested->PlaylistGetByIndex(1, nullptr, nullptr, film.Put());
        if (meanwhile == "news") {    // with a second left when it begins to fade out
            EXPECT_EQ(film->FileNameSet(BStr(clip), u"change_type=break in=8 out=10"), S_OK);
            list.WaitForPicture(224);
        }
        list.file->FilePlayStop(0);
        list.record.WaitForEvent("stop 0.000");
        // The last picture of the film itself, told from the news and from the first entry by its
        // number.
        int last = 0;
        for (const Record::Entry& frame : list.record.Frames())
            if (frame.number >= 100 && frame.number < 200) last = frame.number;
        if (meanwhile == "removal") nested->PlaylistRemoveByIndex(0, 0);
        // Sent to 2 s of entry 1, it must go on with 100 + 50 = 150 instead.
        if (isSent) nested->PlaylistPosSet(1, 2, 0);
        list.record.WaitUntil([](auto& entries) {    // only the background is left
            auto isOther = [](const Record::Entry& entry) { return entry.number < 0; };
            return entries.size() > 50 && std::all_of(entries.end() - 50, entries.end(), isOther);
        });
        // What is recorded up to here belongs to the time before the second start. The first
        // numbered frame behind it tells where the film goes on.
        const size_t before = list.record.Entries().size();
        ASSERT_EQ(list.Start(), S_OK);
        int next = -1;
        list.record.WaitUntil([&](auto& entries) {
            for (size_t i = before; i < entries.size() && next < 0; ++i) next = entries[i].number;
            return next >= 0;
        });
        EXPECT_EQ(next, isSent ? 150 : last + 1);
    }
}

TEST(NestedPlaylist, GoesFromOneListToAnother) {
    ComPtr<IZPlaylist> nested = MakeObject<CCoZPlaylist>();
    ASSERT_EQ(nested->PlaylistAdd(nullptr, u"red", u"out=0.4"), S_OK);
    TestList first, second;
    ComPtr<IZItem> old, once;
    ASSERT_EQ(first.playlist->PlaylistAdd(nested.Get(), nullptr, nullptr, nullptr, old.Put()), S_OK);
    ASSERT_EQ(first.playlist->PlaylistRemove(old.Get()), S_OK);

    ASSERT_EQ(second.playlist->PlaylistAdd(nested.Get(), nullptr), S_OK);
    ASSERT_EQ(second.playlist->PlaylistAdd(nested.Get(), nullptr, nullptr, nullptr, once.Put()), S_OK);
    ASSERT_EQ(nested->PlaylistAdd(nullptr, u"green", u"out=0.6"), S_OK);
    int32_t index = -1;
    EXPECT_EQ(second.playlist->PlaylistGetByOffset(1.5, &index, nullptr, nullptr, nullptr), S_OK);    // it was told
    EXPECT_EQ(index, 1);

    // Releasing the items that were removed doesn't take the nested list off air.
    EXPECT_EQ(second.playlist->PlaylistRemove(once.Get()), S_OK);
    once = old = nullptr;
    ASSERT_EQ(second.Start(), S_OK);
    second.record.WaitForEvent("EOF", 3);
}

// Two nested lists, one after the other. Members are initialized in the order of their
// declaration, so first is also the outer list's entry 0 and second its entry 1.
struct TwoBlocks : OnePass {
    ComPtr<IZPlaylist> AddBlock() {
        ComPtr<IZItem> block;
        EXPECT_EQ(playlist->PlaylistAdd(nullptr, nullptr, u"playlist", nullptr, block.Put()), S_OK);
        return block.As<IZPlaylist>();
    }
    static ComPtr<IZItem> AddTo(const ComPtr<IZPlaylist>& list, int first, int last) {
        ComPtr<IZItem> film;
        list->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(first, last)), nullptr, film.Put());
        return film;
    }
    static ePlayPhase PhaseOf(const ComPtr<IZItem>& item) { return CCoZItem::Of(item.Get())->Phase(); }

    const ComPtr<IZPlaylist> first = AddBlock(), second = AddBlock();
};

// While the first list's film is on air.
std::function<void(TwoBlocks&)> PutBehindNext(bool leavesFirst) {
    // The film goes into the handler by value, since that runs after this function has returned.
    // It is added to the second list before it may leave the first, so there is no moment when it
    // is in neither.
    return [leavesFirst](TwoBlocks& list) {
        const ComPtr<IZItem> film = list.AddTo(list.first, 0, 9);
        list.AddTo(list.second, 40, 49);
        AtPicture(list, 5, [&list, film, leavesFirst] {
            int32_t index = 1;
            list.second->PlaylistAdd(film.Get(), nullptr, nullptr, &index);
            if (leavesFirst) list.first->PlaylistRemove(film.Get());
        });
    };
}

// The same object in both, or in one of them and in the list around them.
TEST(NestedPlaylist, PlaysAFilmWholeThatTheListBeforeItHasPlayed) {
    // Where two lists share one item, its end in the first must not count as its end in the
    // second. The pictures 100-104, added to the second list in each case, show that this one goes
    // on behind the shared film.
    const struct {
        const char* what;
        std::function<void(TwoBlocks&)> fill;
        const char* runs;
    } cases[] = {
        {"it ends one and begins the next",
         [](TwoBlocks& list) {
             list.AddTo(list.first, 0, 9);
             list.second->PlaylistAdd(list.AddTo(list.first, 40, 49).Get(), nullptr);
         },
         "0-9 40-49 40-49"},
        {"it begins both",
         [](TwoBlocks& list) {
             list.second->PlaylistAdd(list.AddTo(list.first, 40, 49).Get(), nullptr);
             list.AddTo(list.first, 0, 9);
         },
         "40-49 0-9 40-49"},
        {"it is added to the next one when it has played",
         [](TwoBlocks& list) {
             const ComPtr<IZItem> film = list.AddTo(list.first, 40, 49);
             list.AddTo(list.first, 0, 9);
             AtPicture(list, 5, [&list, film] {
                 int32_t index = 0;
                 list.second->PlaylistAdd(film.Get(), nullptr, nullptr, &index);
             });
         },
         "40-49 0-9 40-49"},
        {"it is added to the next one while it is on air", PutBehindNext(false), "0-9 40-49 0-9"},
        {"it is postponed", PutBehindNext(true), "0-5 40-49 0-9"},
        {"the list around them has it next",
         [](TwoBlocks& list) {
             list.AddTo(list.first, 0, 9);
             // Index 1 puts the film between the two blocks, so it plays as the last of the first
             // block and then as an entry of the outer list.
             int32_t index = 1;
             list.playlist->PlaylistAdd(list.AddTo(list.first, 40, 49).Get(), nullptr, nullptr, &index);
         },
         "0-9 40-49 40-49"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        TwoBlocks list;
        c.fill(list);
        list.AddTo(list.second, 100, 104);
        EXPECT_EQ(list.Play(), std::string(c.runs) + " 100-104");
    }
}

// The film to move is 60-69, next in the first list while 0-19 plays. At picture 5 it is added
// behind 40-49 in the second list, and only then does it leave the first, alone or with the whole
// list.
TEST(NestedPlaylist, KeepsAFilmOpenThatIsMovedIntoIt) {
    const struct {
        const char* what;
        std::function<void(TwoBlocks&, IZItem*)> leave;
        bool isBlock = false;
    } cases[] = {
        {"out of the list on air", [](TwoBlocks& list, IZItem* film) { list.first->PlaylistRemove(film); }},
        {"whose list is removed", [](TwoBlocks& list, IZItem*) { list.playlist->PlaylistRemoveByIndex(0, 0); }},
        {"a nested list", [](TwoBlocks& list, IZItem* film) { list.first->PlaylistRemove(film); }, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        TwoBlocks list;
        list.AddTo(list.first, 0, 19);
        ComPtr<IZItem> film;
        if (c.isBlock) {
            list.first->PlaylistAdd(nullptr, nullptr, u"playlist", nullptr, film.Put());
            list.AddTo(film.As<IZPlaylist>(), 60, 69);
        } else {
            film = list.AddTo(list.first, 60, 69);
        }
        list.AddTo(list.second, 40, 49);
        list.AddTo(list.second, 100, 104);
        // Read at picture 45, when the film's new list is on air and its own turn is still to
        // come. It starts as closed, so the test also fails if that picture doesn't come.
        ePlayPhase phase = ePP_Closed;
        list.listener->onFrame = [&](const Record::Entry& frame) {
            if (frame.number == 45) phase = list.PhaseOf(film);
            if (frame.number != 5) return;
            // The move is made on another thread while the handler waits for it, so it is complete
            // before the handler of picture 5 returns.
            std::async(std::launch::async, [&] {
                int32_t index = 1;
                EXPECT_EQ(list.second->PlaylistAdd(film.Get(), nullptr, nullptr, &index), S_OK);
                c.leave(list, film.Get());
            }).get();
        };
        const std::string runs = list.Play();
        // Only the end is compared; what the first list shows before it depends on how the film
        // leaves.
        EXPECT_TRUE(runs.ends_with(" 40-49 60-69 100-104")) << runs;
        EXPECT_NE(phase, ePP_Closed);
    }
}

// "openfailed" is fired between the nested list's last step and its end of stream. Its rewind must wait for both.
TEST(NestedPlaylist, ASlowHandlerDoesntCostItsEnd) {
    // A copy, since it is deleted below. It is there when it is added and gone when its turn
    // comes, which gives openfailed with 0x80070002, file not found.
    const std::string going = MakeFile("going.mp4", ReadWholeFile(MakeClip({.frames = 50})));
    TestList list;
    list.Set("loop", "false");
    const ComPtr<IZItem> nested = list.Add("red", "playlist");
    ComPtr<IZItem> first;
    nested.As<IZPlaylist>()->PlaylistGetByIndex(0, nullptr, nullptr, first.Put());
    first->FileInOutSet(0, 0.2);
    nested.As<IZPlaylist>()->PlaylistAdd(nullptr, u"green", u"out=0.2");
    ASSERT_EQ(nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(going)), S_OK);
    std::remove(going.c_str());
    const Record heard;
    const auto listener = ComPtr<Listener>::Attach(new Listener(heard));
    // As the nested list's events are made synchronous below, this sleep holds that list itself
    // between its last step and its end.
    listener->onEvent = [](const std::string& event) {
        if (event.starts_with("openfailed")) std::this_thread::sleep_for(std::chrono::milliseconds(200));
    };
    nested.As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
    nested.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    heard.WaitForEvent("openfailed 0x80070002");    // the end of the outer list doesn't wait for it
}

// It may not return for hours.
TEST(NestedPlaylist, MayBeClosedWhileAClientKeepsItsFrame) {
    // The nested list's fifth frame is held in the plugin until goesOn is set, which comes last.
    // So closing the nested list, moving the outer one on and closing that must return while the
    // frame is still out. Other frames pass, or isKept would be set twice. The promises are
    // declared before the list and so outlive it.
    std::promise<void> isKept, goesOn;
    std::atomic<int> frames = 0;
    const auto plugin = ComPtr<IZPlugin>::Attach(new FrameWatcher([&](IZFrame*) {
        if (++frames != 5) return;
        isKept.set_value();
        goesOn.get_future().wait();
    }));
    TestList list;
    const ComPtr<IZItem> nested = list.Add(MakeClip({.frames = 50}), "playlist");
    list.Add("red", "duration=1");
    ComPtr<IUnknown> inner;
    nested->ItemInnerGet(inner.Put());
    ASSERT_EQ(inner.As<IZPlugins>()->PluginsAdd(plugin.Get()), S_OK);
    ASSERT_EQ(list.Start(), S_OK);
    isKept.get_future().wait();
    EXPECT_EQ(inner.As<IZObject>()->ObjectClose(), S_OK);
    EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK);
    list.Close();
    goesOn.set_value();
}

// At the first EOF the handler has another thread close the nested list, and returns only when
// that list calls itself closed. The step that has fired the event goes on after that, and must
// not start the second film: the list stands at entry 0 and both films are closed.
TEST(NestedPlaylist, StartsNothingOnceItIsClosed) {
    ComPtr<IZPlaylist> nested = MakeObject<CCoZPlaylist>();
    ComPtr<IZItem> items[2];
    for (ComPtr<IZItem>& item : items) nested->PlaylistAdd(nullptr, u"red", u"out=0.2", nullptr, item.Put());
    ComPtr<IZObject> object = nested.As<IZObject>();
    auto stateOf = [](const ComPtr<IZObject>& object) {
        // Begins as an error, so that a call that fails isn't read as the state that is waited
        // for.
        eZState state = eZS_Error;
        object->ObjectStateGet(&state);
        return state;
    };
    TestList list;
    ASSERT_EQ(list.playlist->PlaylistAdd(nested.Get(), nullptr), S_OK);
    std::future<HRESULT> closing;
    std::promise<void> isOver;
    auto listener = ComPtr<Listener>::Attach(new Listener(Record()));
    listener->onEvent = [&](const std::string& event) {
        // Only the first EOF closes the list; a valid future tells that this has been done, and
        // must not be replaced while it runs.
        if (event != "EOF" || closing.valid()) return;
        closing = std::async(std::launch::async, [&] { return object->ObjectClose(); });
        while (stateOf(object) != eZS_Closed) std::this_thread::yield();
        isOver.set_value();
    };
    object->ObjectCallbackSet(listener.Get(), 0);
    nested.As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
    ASSERT_EQ(list.Start(), S_OK);
    isOver.get_future().wait();
    EXPECT_EQ(closing.get(), S_OK);    // and with it the call that has told of the end
    int32_t index = -1;
    nested->PlaylistPosGet(&index, nullptr, nullptr, nullptr);
    EXPECT_EQ(index, 0);
    for (ComPtr<IZItem>& item : items) EXPECT_EQ(stateOf(item.As<IZObject>()), eZS_Closed);
}

// Red is on air while the nested list is opened ahead. Waiting for its frame makes sure of that,
// so the removal takes away a film that is already open.
TEST(NestedPlaylist, MayBeEmptiedWhileItWaitsForItsTurn) {
    ComPtr<IZPlaylist> nested = MakeObject<CCoZPlaylist>();
    nested->PlaylistAdd(nullptr, u"green");
    TestList list;
    list.Add("red");
    ASSERT_EQ(list.playlist->PlaylistAdd(nested.Get(), nullptr), S_OK);
    ASSERT_EQ(list.Start(), S_OK);
    ComPtr<IZFrame> frame;
    EXPECT_EQ(nested.As<IZObject>()->ObjectFrameGet(frame.Put(), u"max_wait=60000"), S_OK);    // it is ready
    EXPECT_EQ(nested->PlaylistRemoveByIndex(0, -1), S_OK);
}

// Its stop moves the outer list on, while another thread may hold that one's lock and ask for the nested list's length.
TEST(NestedPlaylist, MayBeStoppedWhileTheListAroundItChanges) {
    // Two threads need the locks of both lists, and a wrong order of taking them could hang the
    // test. One moves entry 1 down and then entry 2 up again, which leaves the nested list at 0;
    // the other sends the outer list there and stops the nested one, 30 times.
    ComPtr<IZPlaylist> nested = MakeObject<CCoZPlaylist>();
    nested->PlaylistAdd(nullptr, u"red");
    TestList list;
    ASSERT_EQ(list.playlist->PlaylistAdd(nested.Get(), nullptr), S_OK);
    for (const char* colour : {"green", "blue", "white"}) list.Add(colour);
    ASSERT_EQ(list.Start(), S_OK);
    std::atomic<bool> isOver = false;
    std::jthread other([&] {
        for (int move = 1; !isOver; move = -move) {
            list.playlist->PlaylistReorder(move > 0 ? 1 : 2, move);
            std::this_thread::yield();    // the other needs the same locks
        }
    });
    for (int i = 0; i < 30; ++i) {
        list.playlist->PlaylistPosSet(0, 0, 0);
        EXPECT_EQ(nested.As<IZFile>()->FilePlayStop(0), S_OK);
    }
    // Must come before the thread is joined, which its destructor does at the end of the scope.
    isOver = true;
}

// The list around it would take a stop for its end.
TEST(NestedPlaylist, StandsStillWhenItIsStoppedForATime) {
    // Five, ten, five and five pictures are 25. The stop of 0.2 s must add at least five frames in
    // which nothing new is shown, while the outer list stays with the nested one and still comes
    // to 20-24.
    const std::string clip = MakeClip({.frames = 50});
    for (const std::string by : {"a command", "an item"}) {
        SCOPED_TRACE(by);
        ScheduledList list;
        list.Set("loop", "false");
        list.Set("rate_control", "1");
        list.Set("object::background", "");
        list.AddPictures(0, 5);
        const auto nested = list.Add("", "playlist").As<IZPlaylist>();
        ComPtr<IZItem> film;
        nested->PlaylistAdd(nullptr, BStr(clip), u"out=0.4", nullptr, film.Put());
        if (by == "a command") nested->PlaylistCommandAdd(u"stop", u"0.2");
        if (by == "an item") film.As<IZProps>()->PropsSet(u"stop_out", u"0.2");
        nested->PlaylistAdd(nullptr, BStr(clip), u"in=0.8 out=1");
        list.AddPictures(30, 35);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_EQ(list.Pictures(), "0-4 0-9 20-24 30-34");
        EXPECT_GE(list.record.Frames().size(), 25u + 5);
    }
}

// It has long been open while the film before it plays. A list that is stopped stands on it already, or is sent back to
// it.
TEST(NestedPlaylist, BeginsWithWhatItHasAtItsTurn) {
    // The nested list first has 20-29 and 40-49, with 0-19 before it and 100-109 behind. After the
    // edit it must play as it is when its turn comes, not as it was when it was opened, so runs
    // holds the edited order.
    const struct {
        std::string what;
        std::function<void(IZPlaylist*, IZItem* first)> edit;
        std::string runs;
    } cases[] = {
        {"another film in front",
         [](IZPlaylist* nested, IZItem*) {
             int32_t index = 0;
             nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(60, 69)), &index);
         },
         "60-69 20-29 40-49 100-109"},
        {"the last one in front", [](IZPlaylist* nested, IZItem*) { nested->PlaylistReorder(1, -1); },
         "40-49 20-29 100-109"},
        {"the first one is skipped",
         [](IZPlaylist*, IZItem* first) { QueryFor<IZProps>(first)->PropsSet(u"skip", u"true"); }, "40-49 100-109"},
        {"a break at its very start",
         [](IZPlaylist*, IZItem* first) {
             QueryFor<IZBreaks>(first)->BreaksAdd(0, nullptr, BStr(LongFilm()), BStr(Pictures(60, 69)), nullptr);
         },
         "60-69 20-29 40-49 100-109"},
        {"a client has sent it to the second one", [](IZPlaylist* nested, IZItem*) { nested->PlaylistPosSet(1, 0, 0); },
         "40-49 100-109"},
    };
    // The edit comes while the film before plays, in a stop at that film's end, or after the list
    // has been stopped at picture 45, inside the nested list, and sent back to that one's start.
    enum Moment { InFilmBefore, InStopBefore, SentBack };
    for (const Moment moment : {InFilmBefore, InStopBefore, SentBack})
        for (const auto& c : cases) {
            SCOPED_TRACE(c.what + ", " + std::to_string(moment));
            OnePass list;
            const ComPtr<IZItem> before = list.Add(LongFilm(), Pictures(0, 19));
            const auto nested = list.Add(LongFilm(), "playlist").As<IZPlaylist>();
            // Made with a film and emptied again, so the nested list begins without entries.
            nested->PlaylistRemoveByIndex(0, 0);
            ComPtr<IZItem> first;
            nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(20, 29)), nullptr, first.Put());
            nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(40, 49)));
            list.Add(LongFilm(), Pictures(100, 109));
            if (moment == InFilmBefore) {
                AtPicture(list, 5, [&] { c.edit(nested.Get(), first.Get()); });
                EXPECT_EQ(list.Play(), "0-19 " + c.runs);
                continue;
            }
            if (moment == InStopBefore) before.As<IZProps>()->PropsSet(u"stop_out", u"true");
            if (moment == SentBack) AtPicture(list, 45, [&] { list.file->FilePlayStop(0); });
            ASSERT_EQ(list.Start(), S_OK);
            list.record.WaitForEvent("stop 0.000");
            if (moment == SentBack) list.playlist->PlaylistPosSet(1, 0, 0);
            c.edit(nested.Get(), first.Get());
            // What has been recorded so far is dropped, so the runs begin with the nested list.
            list.record.Forget();
            EXPECT_EQ(list.Play(), c.runs);
        }
}

// Whose length isn't known yet.
TEST(NestedPlaylist, BeginsBackwardsWithTheFilmThatIsAddedBeforeItsTurn) {
    // Backwards, the outer list shows 9-0 and then comes to the nested one at its end. The film
    // added there, 100-104, must play before 54-50, and from its last picture. It is added at
    // picture 5 or at 0, the last one before the nested list's turn.
    for (const int picture : {5, 0}) {
        OnePass list;
        const auto nested = list.Add(LongFilm(), "playlist").As<IZPlaylist>();
        nested->PlaylistRemoveByIndex(0, 0);
        nested.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false");
        nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(50, 54)));
        list.Add(LongFilm(), Pictures(0, 9));
        ASSERT_EQ(list.file->FileRateSet(-1), S_OK);
        const std::string film = MakeClip({.frames = 5, .firstNumber = 100});
        AtPicture(list, picture, [&] { nested->PlaylistAdd(nullptr, BStr(film)); });
        EXPECT_EQ(list.Play(), "9-0 104-100 54-50");
    }
}

// Also when it doesn't come to its turn.
TEST(NestedPlaylist, RunsTheCommandsAtItsFrontInItsTurn) {
    // The command is the nested list's first entry, or a break at 0 of its first film. It is
    // addressed to the outer list, whose record hears the mark. The 20 frames between start and
    // mark are the whole of 0-19, so the command hasn't run when the nested list was opened ahead.
    for (const bool isBreak : {false, true}) {
        SCOPED_TRACE(isBreak);
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 19));
        const auto nested = list.Add(LongFilm(), "playlist").As<IZPlaylist>();
        nested->PlaylistRemoveByIndex(0, 0);
        if (!isBreak) nested->PlaylistCommandAdd(u"mark", u"here", list.playlist.Get());
        ComPtr<IZItem> first;
        nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(20, 29)), nullptr, first.Put());
        if (isBreak) first.As<IZBreaks>()->BreaksCommandAdd(0, u"mark", u"here", list.playlist.Get(), nullptr);
        EXPECT_EQ(list.Play(), "0-29");
        EXPECT_EQ(list.FramesBetween("start", "mark here"), 20);
    }
}

// They run in the step that brings it on air.
TEST(NestedPlaylist, MayChangeTheListAroundItAsItBegins) {
    // The nested list is entry 1 and has 10-14. Film 2 shows 20-24 and film 3 shows 30-34, so two
    // films follow it by default and none when films is 2. As a break at 0.08 it isn't an entry of
    // the list, so position 2 is then the film with 30-34.
    const struct {
        const char* name;
        std::function<HRESULT(TestList&, IZItem*)> change;
        const char* runs;
        int films = 4;
        bool isBreak = false;
    } cases[] = {
        {"removal", [](TestList& list, IZItem* nested) { return list.playlist->PlaylistRemove(nested); },
         "0-4 20-24 30-34"},
        {"with the next", [](TestList& list, IZItem*) { return list.playlist->PlaylistRemoveByIndex(1, 1); },
         "0-4 30-34"},
        {"of the last", [](TestList& list, IZItem* nested) { return list.playlist->PlaylistRemove(nested); }, "0-4", 2},
        {"position", [](TestList& list, IZItem*) { return list.playlist->PlaylistPosSet(3, 0, 0); }, "0-4 30-34"},
        {"turn", [](TestList& list, IZItem*) { return list.file->FileRateSet(-1); }, "0-4 10 4-0"},
        {"position out of a break", [](TestList& list, IZItem*) { return list.playlist->PlaylistPosSet(2, 0, 0); },
         "0-2 30-34", 4, true},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        OnePass list;
        const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
        ComPtr<IZItem> nested;
        if (c.isBreak)
            film.As<IZBreaks>()->BreaksAdd(0.08, nullptr, nullptr, u"playlist", nested.Put());
        else
            nested = list.Add("", "playlist");
        nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(10, 14)));
        for (int film = 2; film < c.films; ++film) list.Add(LongFilm(), Pictures(10 * film, 10 * film + 4));
        std::optional<HRESULT> result;
        const auto listener = ComPtr<Listener>::Attach(new Listener(Record()));
        listener->onEvent = [&](const std::string& event) {
            if (event != "start" || result) return;
            result = S_FALSE;    // the change may start it again
            result = c.change(list, nested.Get());
            std::this_thread::sleep_for(std::chrono::milliseconds(100));    // what has ended could show more meanwhile
        };
        nested.As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
        nested.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
        EXPECT_EQ(list.Play(), c.runs);
        // Also fails when no start was heard, as an empty optional doesn't equal S_OK.
        EXPECT_EQ(result, S_OK);
        // The handler refers to variables of this round, so it is taken off before they go.
        nested.As<IZObject>()->ObjectCallbackSet(nullptr, 0);
    }
}

// Index -1 is what is on air, also a nested list.
ComPtr<IZItem> FindOnAir(const ComPtr<IZPlaylist>& list) {
    // Goes down from list to list until what is on air isn't a list or has nothing on air itself.
    // The result is the innermost item found, and empty if the given list shows nothing.
    ComPtr<IZItem> item, inner;
    for (ComPtr<IZPlaylist> above = list; above; above = inner.As<IZPlaylist>()) {
        if (above->PlaylistGetByIndex(-1, nullptr, nullptr, inner.Put()) != S_OK) break;
        item = inner;
    }
    return item;
}

// The news, 100-104, are given to the film that is on air inside the nested list at that moment,
// the one with 20-24, and must come before its first picture. As a break at 0.2, the nested list
// comes behind picture 5, and the outer film goes on with 6-9 after it.
TEST(NestedPlaylist, ShowsTheNewsThatItsHandlersGiveAsItBegins) {
    const struct {
        const char *comes, *want;
    } ways[] = {{"in its turn", "0-9 100-104 20-24 30-34 40-44"},
                {"as a client jumps there", "0-4 100-104 20-24 30-34 40-44"},
                {"as a break", "0-5 100-104 20-24 30-34 6-9 40-44"}};
    for (const auto& way : ways) {
        for (const std::string event : {"start", "switch to"}) {
            OnePass list;
            const bool isBreak = &way == &ways[2];
            const ComPtr<IZItem> first = list.Add(LongFilm(), Pictures(0, 9));
            const ComPtr<IZPlaylist> nested = MakeObject<CCoZPlaylist>();
            for (int film : {20, 30}) nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(film, film + 4)));
            if (isBreak)
                first.As<IZBreaks>()->BreaksAdd(0.2, nested.Get(), nullptr, nullptr, nullptr);
            else
                list.playlist->PlaylistAdd(nested.Get(), nullptr);
            list.Add(LongFilm(), Pictures(40, 44));
            if (&way == &ways[1]) AtPicture(list, 4, [&] { EXPECT_EQ(list.playlist->PlaylistPosSet(1, 0, 0), S_OK); });
            const auto listener = ComPtr<Listener>::Attach(new Listener(Record()));
            listener->onEvent = [&, isGiven = false](const std::string& heard) mutable {
                // isGiven is only exchanged once the event has matched, so other events don't use
                // it up and the news are given a single time.
                if (heard != event || std::exchange(isGiven, true)) return;
                const std::string news = "change_type=break " + Pictures(100, 104);
                EXPECT_EQ(FindOnAir(list.playlist)->FileNameSet(BStr(LongFilm()), BStr(news)), S_OK);
            };
            nested.As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
            nested.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
            EXPECT_EQ(list.Play(), way.want) << way.comes << ", " << event;
        }
    }
}

// The path that the film was added with, here a relative one, must stand in its frames as it was
// given, with no nested list around it and with one or two. The news have a path of their own,
// which must come with the first of their pictures and go with the last.
TEST(NestedPlaylist, TellsThePathOfWhatItShows) {
    const std::string film = std::filesystem::relative(LongFilm());
    const std::string news = MakeClip({.name = "news.mp4", .frames = 5, .firstNumber = 100});
    for (int depth : {0, 1, 2}) {
        SCOPED_TRACE(depth);
        OnePass list;
        ComPtr<IZPlaylist> inner = list.playlist;
        for (int level = 0; level < depth; ++level) {
            const ComPtr<IZPlaylist> nested = MakeObject<CCoZPlaylist>();
            ASSERT_EQ(inner->PlaylistAdd(nested.Get(), nullptr), S_OK);
            inner = nested;
        }
        ASSERT_EQ(inner->PlaylistAdd(nullptr, BStr(film), BStr(Pictures(0, 9))), S_OK);
        AtPicture(list, 4,
                  [&] { EXPECT_EQ(FindOnAir(list.playlist)->FileNameSet(BStr(news), u"change_type=break"), S_OK); });
        EXPECT_THAT(list.Play(), testing::HasSubstr(" 100-104 "));
        for (const Record::Entry& frame : list.record.Frames())
            EXPECT_EQ(frame.path, frame.number >= 100 ? news : film) << frame.number;
    }
}

// What it has ended with can't show them any more, so they go to what follows.
TEST(NestedPlaylist, ShowsTheNewsThatComeAtItsEnd) {
    enum Around { Item, Break, BreakAtEnd, Last, Deep, Alone };
    const struct {
        const char* name;
        Around around;
        const char* want;
    } cases[] = {{"before a film", Item, "0-4 20-24 100-104 40-44"},
                 {"in a film", Break, "0-2 20-24 100-104 3-4 40-44"},
                 {"behind a film", BreakAtEnd, "0-4 20-24 100-104 40-44"},
                 {"in a list that ends with it", Deep, "0-4 20-24 100-104 40-44"},
                 {"before itself", Alone, "20-24 100-104 20-24"},
                 {"before nothing", Last, "0-4 20-24"}};
    for (const auto& c : cases) {
        for (const std::string event : {"switch from", "EOL", "EOF", "break-done"}) {
            // switch from and EOL are heard on the nested list, EOF and break-done on the one
            // around it. There EOF comes for other items too, so act waits until the last picture
            // shown is 24.
            const bool isBreak = c.around == Break || c.around == BreakAtEnd,
                       isInside = event[0] == 's' || event == "EOL";
            if (event == "break-done" && !isBreak) continue;
            SCOPED_TRACE(c.name + (", " + event));
            OnePass list;
            const ComPtr<IZPlaylist> nested = MakeObject<CCoZPlaylist>(), middle = MakeObject<CCoZPlaylist>();
            const ComPtr<IZItem> first = c.around != Alone ? list.Add(LongFilm(), Pictures(0, 4)) : nullptr;
            nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(20, 24)));
            middle->PlaylistAdd(nested.Get(), nullptr);
            if (isBreak)
                first.As<IZBreaks>()->BreaksAdd(c.around == Break ? 0.08 : 9, nested.Get(), nullptr, nullptr, nullptr);
            else
                list.playlist->PlaylistAdd(c.around == Deep ? middle.Get() : nested.Get(), nullptr);
            if (c.around != Last && c.around != Alone) list.Add(LongFilm(), Pictures(40, 44));
            // Alone, the nested list is followed only by itself, so the list has to go round.
            // Picture 100 then turns the loop off, which makes the second pass the last.
            list.Set("loop", c.around == Alone ? "true" : "false");
            const auto listener = ComPtr<Listener>::Attach(new Listener(Record()));
            const auto act = [&, isGiven = false](const std::string& heard) mutable {
                const bool isItsEnd = isInside || list.Runs().ends_with("24");
                if (heard != event || !isItsEnd || std::exchange(isGiven, true)) return;
                // The list around this one mustn't take it for lost meanwhile.
                if (event == "EOL") std::this_thread::sleep_for(std::chrono::milliseconds(500));
                const std::string news = "change_type=break " + Pictures(100, 104);
                // With nothing behind the nested list no item is left that could show the news,
                // which the call tells with E_ABORT.
                EXPECT_EQ(FindOnAir(list.playlist)->FileNameSet(BStr(LongFilm()), BStr(news)),
                          c.around == Last ? E_ABORT : S_OK);
            };
            AtPicture(list, 100, [&] { list.Set("loop", "false"); });
            (isInside ? listener : list.listener)->onEvent = act;
            nested.As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
            nested.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
            EXPECT_EQ(list.Play(), c.want);
        }
    }
}

// In a pause there, or while a break plays. The nested list has ended before a film that is missing or skipped.
TEST(NestedPlaylist, GoesOnWithWhatItGetsAfterItsEnd) {
    enum Edit { Nothing, AddsFilm, PutsFilmInFront, ReplacesMissing };
    const struct {
        const char* name;
        Edit edit;
        bool hasBreak;
        const char* runs;
        bool skips = false;
    } cases[] = {{"nothing", Nothing, false, "0-4 20-24 40-44"},
                 {"a film", AddsFilm, false, "0-4 20-24 60-64 40-44"},
                 {"a film in a break", AddsFilm, true, "0-4 20-24 100-124 60-64 40-44"},
                 {"a film in front", PutsFilmInFront, false, "0-4 20-24 40-44"},
                 {"a film for the missing one", ReplacesMissing, false, "0-4 20-24 60-64 40-44"},
                 {"a film behind a skip", AddsFilm, false, "0-4 20-24 60-64 40-44", true}};
    // The nested list's last picture is 24. Then its item stands in a pause until it is started
    // again, or has a break of 25 pictures behind it, and the edit is made in that time. What is
    // added at the end still plays; what is put in front has missed its turn.
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        OnePass list;
        list.Set("rate_control", "1");
        list.Add(LongFilm(), Pictures(0, 4));
        ComPtr<IZItem> item = list.Add("", "playlist");
        const auto nested = item.As<IZPlaylist>();
        // Lets /nowhere.mp4 be added, so that it is found missing only when its turn comes.
        nested.As<IZProps>()->PropsSet(u"object::file.check_at_add", u"false");
        nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(20, 24)));
        if (c.skips) nested->PlaylistCommandAdd(u"skip", u"99");
        nested->PlaylistAdd(nullptr, c.skips ? BStr(LongFilm()) : BStr("/nowhere.mp4"), nullptr);
        list.Add(LongFilm(), Pictures(40, 44));
        if (c.hasBreak)
            item.As<IZBreaks>()->BreaksAdd(9, nullptr, BStr(LongFilm()), BStr(Pictures(100, 124)), nullptr);
        else
            item.As<IZProps>()->PropsSet(u"pause_out", u"true");
        ASSERT_EQ(list.Start(), S_OK);
        if (c.hasBreak)
            list.record.WaitUntil([](const std::vector<Record::Entry>& entries) {
                return std::ranges::count(entries, 100, &Record::Entry::number) > 0;
            });
        else
            list.record.WaitForEvent("pause 0.000");
        std::this_thread::sleep_for(std::chrono::milliseconds(200));    // a list that has ended would rewind
        item.As<IZProps>()->PropsSet(u"pause_out", u"");                // else it pauses at its new end
        if (c.edit == ReplacesMissing) nested->PlaylistRemoveByIndex(1, 0);
        // 0 puts the film in front, -1 at the end.
        int32_t index = c.edit == PutsFilmInFront ? 0 : -1;
        if (c.edit != Nothing) nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(60, 64)), &index);
        if (!c.hasBreak) list.Start();
        list.record.WaitForEvent("EOL");
        // A second 24 is cut out below: 0-4 20-24 24 40-44 becomes 0-4 20-24 40-44, by erasing the
        // three characters behind the first 24.
        std::string runs = list.Runs();
        // On a busy machine the picture has stood before the pause, which then begins with it anew.
        if (const size_t again = runs.find("-24 24 "); again != std::string::npos) runs.erase(again + 3, 3);
        EXPECT_EQ(runs, c.runs);
    }
}

// An item that isn't next any more is closed until its turn comes.
TEST(NestedPlaylist, KeepsTheListsInItWhileItIsClosed) {
    // The clip that is inserted at index 1 takes the nested list's place behind the first film.
    // The list inside the nested one must still have its one entry after that, and the four clips
    // then give 4 * 50 frames.
    TestList list;
    list.Set("loop", "false");
    list.Set("object::background", "");
    const std::string clip = MakeClip({.frames = 50});
    list.Add(clip);
    ComPtr<IZItem> outer = list.Add(clip, "playlist"), inner;
    outer.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(clip), u"playlist", nullptr, inner.Put());
    list.Add(clip, {}, 1);
    int32_t count = 0;
    inner.As<IZPlaylist>()->PlaylistGetCount(&count, nullptr);
    EXPECT_EQ(count, 1);
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.record.Frames().size(), 4 * 50u);
}

// The nested list plays 100-109 (4 to 4.4 s) and then 200-209. Its item is closed before its turn
// or in the middle of either film, and must go on where it was: 10 + 10 + 10 + 5 different
// pictures, with none left out.
TEST(NestedPlaylist, KeepsItsPlaceWhenAClientClosesItsItem) {
    for (int picture : {3, 105, 205}) {    // before its turn, and in each of its films
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 9));
        const ComPtr<IZItem> item = list.Add(LongFilm(), "playlist");
        const auto nested = item.As<IZPlaylist>();
        ComPtr<IZItem> first;
        nested->PlaylistGetByIndex(0, nullptr, nullptr, first.Put());
        first->FileInOutSet(4, 4.4);
        nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(200, 209)));
        list.Add(LongFilm(), Pictures(50, 54));
        AtPicture(list, picture, [&] { EXPECT_EQ(item.As<IZObject>()->ObjectClose(), S_OK); });
        list.Play();
        std::set<int> shown;    // the picture on air may come once more
        for (const Record::Entry& frame : list.record.Frames())
            if (frame.number >= 0) shown.insert(frame.number);
        EXPECT_EQ(shown.size(), 10u + 10 + 10 + 5) << list.Runs();
    }
}

// Five pictures at each place, then to the next one.
TEST(NestedPlaylist, GoesWhereItIsSent) {
    // frame counts from the start of the item. In the nested list, which is two clips of 50
    // pictures, 60 is picture 10 of the second one.
    struct Place {
        int item, frame;
    };
    const std::vector<Place> ways[] = {
        {{1, 60}, {2, 2}, {1, 53}},    // back into the item that it was left in
        {{1, 60}, {0, 47}},            // from the start again, when its turn comes
        {{1, 97}, {1, 71}},            // after its end
    };
    const std::string clip = MakeClip({.frames = 50});
    for (const std::vector<Place>& places : ways) {
        TestList list;
        list.Set("object::background", "");
        list.Add(clip);
        list.Add(clip, "playlist").As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(clip));
        list.Add(clip);
        std::vector<int> want{0, 1, 2, 3, 4};
        // The remainder also covers the step into the next clip: from 97 come 47, 48, 49, 0 and 1,
        // the last two from the item behind the nested list.
        for (const Place& place : places)
            for (int i = 0; i < 5; ++i) want.push_back((place.frame + i) % 50);
        size_t shown = 0;
        list.listener->onFrame = [&](const Record::Entry&) {
            // The 5th frame sends the list to places[0], the 10th to places[1]; behind the last
            // place it is left alone.
            if (++shown % 5 != 0 || shown / 5 > places.size()) return;
            const Place& place = places[shown / 5 - 1];
            std::async(std::launch::async, [&] {
                list.playlist->PlaylistPosSet(place.item, place.frame / 25.0, 0);
            }).get();
        };
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(want.size());
        std::vector<int> numbers;
        for (auto& frame : list.record.Frames()) numbers.push_back(frame.number);
        numbers.resize(want.size());
        EXPECT_EQ(numbers, want);
    }
}

// Each time it stands ready at the end where the outer list would have come to it.
TEST(NestedPlaylist, TurnsRoundWithTheListAroundIt) {
    const std::string clip = MakeClip({.frames = 50});
    TestList list;
    list.Set("object::background", "");
    // The nested list has 0-49 and then 0-9. Turned round at its third picture it shows 1 and 0,
    // and as the only item it follows itself, from its end: 9, 8, 7 and so on.
    list.Add(clip, "playlist").As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(clip), u"out=0.4");
    std::vector<int> numbers;
    list.listener->onFrame = [&](const Record::Entry& frame) {
        numbers.push_back(frame.number);
        if (numbers.size() == 3) std::async(std::launch::async, [&] { list.file->FileRateSet(-1); }).get();
    };
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(10);
    list.Close();
    numbers.resize(10);
    EXPECT_THAT(numbers, testing::ElementsAre(0, 1, 2, 1, 0, 9, 8, 7, 6, 5));
}

// A list that a client has made, behind films during which it is closed.
TEST(NestedPlaylist, BeginsAtItsStartWhereverItStoodBefore) {
    const struct {
        const char* name;
        bool hasList;    // which holds the first two films
        std::function<void(IZFile& list)> prepare;
        const char* want;
    } cases[] = {
        {"sent into its second film", false, [](IZFile& list) { list.FilePosSet(0.6, 0); }, "200-209 220-229 240-249"},
        {"its start lies in a list in it", true, [](IZFile& list) { list.FileInOutSet(0.6, 1); }, "225-229 240-244"}};
    // The first list is left standing in its second film, but its turn must still begin with 200.
    // In the other case the front list has 20 pictures: in at 0.6 is the 15th from its start, thus
    // 225, and out at 1 is the 25th, which leaves five pictures of the film behind it.
    for (const auto& c : cases) {
        OnePass list;
        for (int first : {100, 105, 110}) list.Add(LongFilm(), Pictures(first, first + 4));
        const ComPtr<IZPlaylist> made = MakeObject<CCoZPlaylist>();
        const ComPtr<IZPlaylist> front = c.hasList ? MakeObject<CCoZPlaylist>() : made;
        for (int first : {200, 220}) front->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(first, first + 9)));
        if (c.hasList) made->PlaylistAdd(front.Get(), nullptr);
        made->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(240, 249)));
        c.prepare(*made.As<IZFile>().Get());
        ASSERT_EQ(list.playlist->PlaylistAdd(made.Get(), nullptr), S_OK);
        EXPECT_EQ(list.Play(), std::string("100-114 ") + c.want) << c.name;
    }
}

// The start takes a while to open that film. Meanwhile the list goes on, and prepares the nested one as what comes
// next.
TEST(NestedPlaylist, PlaysTheFilmThatAClientStartsWhileItIsBeingPrepared) {
    // The film is started at different moments of 0-9, to meet the preparation of the nested list
    // at different points. Each time that list must show 200-209 at the end and must not begin
    // with its own first film, at 100.
    for (int picture : {1, 3, 5, 7, 9}) {
        OnePass list;
        list.Set("rate_control", "1");
        list.Add(LongFilm(), Pictures(0, 9));
        list.Add(LongFilm(), Pictures(20, 59));
        const auto nested = list.Add(LongFilm(), "playlist").As<IZPlaylist>();
        ComPtr<IZItem> first, second;
        nested->PlaylistGetByIndex(0, nullptr, nullptr, first.Put());
        first->FileInOutSet(4, 4.8);
        nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(200, 209)), nullptr, second.Put());
        std::future<HRESULT> started;
        // The call's result is kept and not waited for here, so the list plays on while the film
        // is being opened.
        list.listener->onFrame = [&](const Record::Entry& frame) {
            if (frame.number == picture && !started.valid())
                started = std::async(std::launch::async, [&] { return second->FilePlayStart(); });
        };
        EXPECT_THAT(list.Play(), testing::EndsWith(" 200-209")) << picture;
        EXPECT_THAT(list.Runs(), testing::Not(testing::HasSubstr(" 100"))) << picture;
        EXPECT_EQ(started.get(), S_OK);
    }
}

// A client plays it by itself, as in a preview. The list around it stops it then, and its handlers hear of that.
TEST(NestedPlaylist, MayBeMovedByItsHandlersWhileItIsBeingPrepared) {
    const struct {
        const char* name;
        HRESULT (*move)(IZItem&);
        const char* runs;
    } cases[] = {{"range", [](IZItem& item) { return item.FileInOutSet(0, 0.2); }, "100-104 20-24"},
                 {"position", [](IZItem& item) { return item.FilePosSet(3.8, 0); }, "195-199 20-24"}};
    for (const auto& c : cases) {
        OnePass list;
        list.Add(LongFilm(), Pictures(0, 4));
        const ComPtr<IZPlaylist> nested = MakeObject<CCoZPlaylist>();
        // 100 pictures are 4 s. Cut to 0.2 s the item shows 100-104; sent to 3.8 s, picture 95, it
        // shows 195-199. What the handler sets must still hold when the list comes to the item.
        nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(100, 199)));
        ComPtr<IZItem> item;
        ASSERT_EQ(list.playlist->PlaylistAdd(nested.Get(), nullptr, nullptr, nullptr, item.Put()), S_OK);
        list.Add(LongFilm(), Pictures(20, 24));
        ASSERT_EQ(nested.As<IZFile>()->FilePlayStart(), S_OK);
        std::optional<HRESULT> result;
        const auto listener = ComPtr<Listener>::Attach(new Listener(Record()));
        listener->onEvent = [&](const std::string& event) {
            if (!event.starts_with("switch") || result) return;
            result = S_FALSE;    // the move may switch again
            result = c.move(*item.Get());
        };
        // With synchronous events the move is made inside the call that fires the switch, before
        // that call goes on.
        nested.As<IZProps>()->PropsSet(u"object::on_event.sync", u"true");
        nested.As<IZObject>()->ObjectCallbackSet(listener.Get(), 0);
        EXPECT_THAT(list.Play(), testing::EndsWith(c.runs)) << c.name;
        EXPECT_EQ(result, S_OK) << c.name;
        nested.As<IZObject>()->ObjectCallbackSet(nullptr, 0);
    }
}

// Its in point lies there or right behind it. The list is closed again before its turn.
TEST(NestedPlaylist, BeginsInABreakAlsoWhenItIsOpenedAgain) {
    const struct {
        const char* name;
        bool isDeep;             // that list is in another one, which has the in point
        double first, second;    // where the breaks are
        int in;                  // pictures
        const char* want;
    } cases[] = {{"in the second one behind the film", false, 0.4, 0.4, 25, "245-249"},
                 {"in the second one in the film", false, 0.08, 0.24, 22, "246-249 207-209"},
                 {"right behind the first one", false, 0.04, 0.24, 13, "203-206 240-249 207-209"},
                 {"in a list in the list", true, 0.4, 0.4, 25, "245-249"}};
    // The in point is measured with the breaks counted in. With both at 0.4 the order is film,
    // first break, second break, ten pictures each, so 25 is picture 5 of the second break, 245.
    // With breaks at 0.04 and 0.24, the pictures 200-201, 220-229 and 202 are 13, so in point 13
    // is 203.
    for (const auto& c : cases) {
        OnePass list;
        for (int first : {100, 105, 110}) list.Add(LongFilm(), Pictures(first, first + 4));
        const ComPtr<IZPlaylist> inner = MakeObject<CCoZPlaylist>();
        const ComPtr<IZPlaylist> made = c.isDeep ? MakeObject<CCoZPlaylist>() : inner;
        ComPtr<IZItem> film;
        inner->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(200, 209)), nullptr, film.Put());
        const auto breaks = film.As<IZBreaks>();
        breaks->BreaksAdd(c.first, nullptr, BStr(LongFilm()), BStr(Pictures(220, 229)), nullptr);
        breaks->BreaksAdd(c.second, nullptr, BStr(LongFilm()), BStr(Pictures(240, 249)), nullptr);
        if (c.isDeep) made->PlaylistAdd(inner.Get(), nullptr);
        // In the deep case the in point is set on the outer of the two lists, and has to be found
        // through the breaks of the inner one.
        made.As<IZFile>()->FileInOutSet(c.in / 25.0, 0);
        ASSERT_EQ(list.playlist->PlaylistAdd(made.Get(), nullptr), S_OK);
        EXPECT_EQ(list.Play(), std::string("100-114 ") + c.want) << c.name;
    }
}
