// The list itself: order, places, what clients read of it.
#include "foundation/Timecode.h"
#include "tests/playlist/PictureRuns.h"

using namespace nolvaret;
using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// Reads the paths by counting up from 0 until PlaylistGetByIndex answers something other than
// S_OK; the first place behind the end gives Z_E_INDEX. It has to begin at 0, since negative
// indices are accepted too and name items of the list. A failure in the middle would end the loop
// as well and show up as a list that is too short.
std::vector<std::string> Paths(TestList& list) {
    std::vector<std::string> paths;
    BStr path;
    for (int32_t i = 0; list.playlist->PlaylistGetByIndex(i, nullptr, path.Put(), nullptr) == S_OK; ++i)
        paths.push_back(path.Utf8());
    return paths;
}

}    // namespace

TEST(PlaylistObject, HasItsOptions) {
    TestList list;
    // A second list made without TestList, whose constructor sets several options of its own. What
    // is read here are therefore the values that an untouched object has.
    ComPtr<IZPlaylist> fresh = MakeObject<CCoZPlaylist>();
    auto get = [&](const char16_t* name) {
        BStr value;
        return fresh.As<IZProps>()->PropsGet(name, value.Put()) == S_OK ? value.Utf8() : "(none)";
    };
    EXPECT_EQ(get(u"loop"), "true");
    EXPECT_EQ(get(u"object::loop"), "(none)");
    EXPECT_EQ(get(u"object::background"), "colorbars-ntsc");
    EXPECT_EQ(get(u"object::statistics.extended"), "stat");
    EXPECT_EQ(get(u"background_transition"), "true");

    BStr name;    // which running lists are found by
    fresh.As<IZObject>()->ObjectNameSet(u"");
    EXPECT_EQ(fresh.As<IZObject>()->ObjectStart(), S_OK);
    EXPECT_EQ(fresh.As<IZObject>()->ObjectNameGet(name.Put()), S_OK);
    EXPECT_THAT(name.Utf8(), testing::StartsWith("ZFile"));
    // TestList closes just its own list in its destructor, so this one is closed by hand.
    fresh.As<IZObject>()->ObjectClose();

    ComPtr<IZItem> item = list.Add(MakeClip({.frames = 50}));
    // The list has not been started, yet "current::" already reaches into the file just added.
    EXPECT_EQ(list.Get("current::file::info::video_tracks"), "1");
    EXPECT_EQ(list.Get("current::file::decode"), "auto");
    // The list itself loops by default, as checked above, but the object that plays one file
    // within it must not, or the list would never get past that file.
    BStr loop;
    ComPtr<IUnknown> inner;
    item->ItemInnerGet(inner.Put());
    inner.As<IZProps>()->PropsGet(u"loop", loop.Put());
    EXPECT_EQ(loop.Utf8(), "false");
}

// An index is brought into the range of the grown list, and a negative one counts back from its
// end. -2 with three items present gives 4 - 2 = place 2, while 100 with one item present becomes
// place 1. The steps are red; red green; blue red green; blue red white green; blue red black
// white green.
TEST(PlaylistObject, InsertsWhereItIsAsked) {
    TestList list;
    struct {
        const char* path;
        int32_t index, place;
    } cases[] = {{"red", -1, 0}, {"green", 100, 1}, {"blue", 0, 0}, {"white", -2, 2}, {"black", 2, 2}};
    for (auto& c : cases) {
        // The same variable carries the wish in and the real place out, so each case works on a
        // copy.
        int32_t index = c.index;
        ASSERT_EQ(list.playlist->PlaylistAdd(nullptr, BStr(c.path), nullptr, &index, nullptr), S_OK);
        EXPECT_EQ(index, c.place) << c.path;
        list.record.WaitForEvent("playlist_add " + std::to_string(c.place));
    }
    EXPECT_THAT(Paths(list), ElementsAre("blue", "red", "black", "white", "green"));

    // Clears what the five good calls have told, so that the empty record below speaks for the
    // refused ones alone: a failed add neither sends an event nor leaves an item behind.
    list.record.Forget();
    EXPECT_TRUE(FAILED(list.playlist->PlaylistAdd(nullptr, u"/nowhere/missing.mp4")));
    EXPECT_EQ(list.playlist->PlaylistAdd(nullptr, u"camera", u"live"), REGDB_E_CLASSNOTREG);
    EXPECT_EQ(list.playlist->PlaylistCommandAdd(u""), E_INVALIDARG);
    EXPECT_THAT(list.record.Events(), IsEmpty());
    EXPECT_EQ(Paths(list).size(), 5u);
}

TEST(PlaylistObject, FindsItemsByTimeAndSlot) {
    TestList list;
    list.Add("red", "out=2");
    list.Add("green", "out=3");
    int32_t count = 0, index = -1;
    double duration = 0, time = 0, offset = 0;
    list.playlist->PlaylistGetCount(&count, &duration);
    EXPECT_EQ(count, 2);
    EXPECT_DOUBLE_EQ(duration, 5);
    BStr path;
    // Red covers 0 to 2 and green 2 to 5, so 3.5 falls 1.5 seconds into green. The end is
    // exclusive: 5 equals the whole duration and is refused.
    EXPECT_EQ(list.playlist->PlaylistGetByOffset(3.5, &index, &time, path.Put(), nullptr), S_OK);
    EXPECT_EQ(path.Utf8(), "green");
    EXPECT_EQ(index, 1);
    EXPECT_DOUBLE_EQ(time, 1.5);
    EXPECT_EQ(list.playlist->PlaylistGetByOffset(5, &index, &time, nullptr, nullptr), E_INVALIDARG);

    // Negative indices don't count back from the end here, as they do for adding. With two items
    // -3 names red, the first, and -4 names green, the last, whose offset is the 2 seconds of red.
    EXPECT_EQ(list.playlist->PlaylistGetByIndex(-4, &offset, path.Put(), nullptr), S_OK);
    EXPECT_EQ(path.Utf8(), "green");
    EXPECT_DOUBLE_EQ(offset, 2);
    EXPECT_EQ(list.playlist->PlaylistGetByIndex(-3, nullptr, path.Put(), nullptr), S_OK);
    EXPECT_EQ(path.Utf8(), "red");
    EXPECT_EQ(list.playlist->PlaylistGetByIndex(2, nullptr, nullptr, nullptr), Z_E_INDEX);
}

// A skipped item keeps its slot but adds no time. The sum falls from 2 + 30 + 2 = 34 to 4, and the
// offset of blue from 32 to 2, though blue is still asked for at index 2. The next index steps
// over the skipped slot, and switching the property back restores all of it.
TEST(PlaylistObject, CountsNothingForASkippedItem) {
    TestList list;
    list.Add("red", "out=2");
    const ComPtr<IZItem> skipped = list.Add("green", "out=30");
    list.Add("blue", "out=2");
    auto check = [&](double wanted, int next) {
        double duration = 0, offset = 0;
        int32_t nextIndex = -1;
        list.playlist->PlaylistGetCount(nullptr, &duration);
        EXPECT_DOUBLE_EQ(duration, wanted);
        list.playlist->PlaylistGetByIndex(2, &offset, nullptr, nullptr);
        // Blue is the last item and lasts 2 seconds, so its offset is the total less 2.
        EXPECT_DOUBLE_EQ(offset, wanted - 2);
        list.playlist->PlaylistPosGet(nullptr, &nextIndex, nullptr, nullptr);
        EXPECT_EQ(nextIndex, next);
    };
    check(34, 1);
    skipped.As<IZProps>()->PropsSet(u"skip", u"true");
    check(4, 2);
    skipped.As<IZProps>()->PropsSet(u"skip", u"false");
    check(34, 1);
}

// Behind the last one that is what the next start begins with.
TEST(PlaylistObject, NamesTheNextItemWithinItsMarks) {
    TestList list;
    for (const char* colour : {"red", "green", "blue", "white"}) list.Add(colour, "out=2");
    ASSERT_EQ(list.object->ObjectStart(), S_OK);
    // The four items cover 0-2, 2-4, 4-6 and 6-8. With an out point of 4 green is the last one and
    // red follows it, while 5 lies inside blue, so blue is next. With marks 2 to 6 blue is
    // followed by green, where the in point lies. Backwards the search wraps the other way: from
    // red to white, or to green if the out point is 4. With marks 0 to 2 a single item is left and
    // the answer is -1.
    struct {
        double in, out, rate;
        int32_t item, next;
    } const cases[] = {{0, 0, 1, 1, 2},  {0, 0, 1, 3, 0},  {0, 4, 1, 0, 1},  {0, 4, 1, 1, 0},
                       {2, 6, 1, 2, 1},  {0, 2, 1, 0, -1}, {0, 12, 1, 3, 0}, {0, 5, 1, 1, 2},
                       {0, 0, -1, 2, 1}, {0, 0, -1, 0, 3}, {0, 4, -1, 0, 1}};
    // The expected next item is the same with and without the loop, because without it the answer
    // names where a new start would begin.
    for (const char* loop : {"true", "false"})
        for (const auto& [in, out, rate, item, next] : cases) {
            SCOPED_TRACE(testing::Message() << item << " in " << in << " out " << out << " rate " << rate << loop);
            list.Set("loop", loop);
            list.file->FileRateSet(rate);
            // The marks of the case before are still set and could refuse the position, as an in
            // point of 2 would for the first item. They are cleared first, and the new ones follow
            // once the position stands.
            list.file->FileInOutSet(0, 0);
            EXPECT_EQ(list.playlist->PlaylistPosSet(item, 1, 0), S_OK);
            list.file->FileInOutSet(in, out);
            int32_t current = -1, found = -1;
            list.playlist->PlaylistPosGet(&current, &found, nullptr, nullptr);
            EXPECT_EQ(current, item);
            EXPECT_EQ(found, next);
        }
}

// Also when it is on air, until it has ended.
TEST(PlaylistObject, CountsASkippedItemWhileItPlays) {
    OnePass list;
    const ComPtr<IZItem> first = list.Add(LongFilm(), Pictures(0, 24));
    list.Add(LongFilm(), Pictures(50, 74));
    auto skip = [&](bool skips) { first.As<IZProps>()->PropsSet(u"skip", skips ? u"true" : u"false"); };
    // Before the start skipping counts at once: of two films of 25 pictures, one second each, one
    // second is left.
    skip(true);
    EXPECT_EQ(list.Duration(), 1);
    skip(false);
    std::vector<double> counted;
    // The first film is marked at its picture 10. At picture 20 it is still on air and the list
    // still lasts 2 seconds; at picture 60 the second film plays and the first one has dropped out
    // of the sum. The runs show that the mark doesn't cut the film short.
    list.listener->onFrame = [&](const Record::Entry& frame) {
        if (frame.number == 10) skip(true);
        if (frame.number == 20 || frame.number == 60) counted.push_back(list.Duration());
    };
    EXPECT_EQ(list.Play(), "0-24 50-74");
    EXPECT_THAT(counted, ElementsAre(2, 1));
}

// A plain copy takes over the range of its source, pictures 0 to 4. Given marks replace it: in=1
// is picture 25, and out=1.2 is picture 30, which is exclusive, so the run ends with 29.
TEST(PlaylistObject, ACopyHasTheRangeThatItIsGiven) {
    OnePass list;
    const ComPtr<IZItem> film = list.Add(LongFilm(), Pictures(0, 4));
    for (const char16_t* params : {u"copy", u"copy in=1 out=1.2"})
        EXPECT_EQ(list.playlist->PlaylistAdd(film.Get(), nullptr, params), S_OK);
    EXPECT_EQ(list.Play(), "0-4 0-4 25-29");
}

TEST(PlaylistObject, TellsWhatHappensOnce) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 4));
    EXPECT_EQ(list.file->FilePlayPause(0), S_OK);
    EXPECT_TRUE(list.record.Events().back() == "pause 0.000") << list.record.Events().back();
    list.Play();
    list.record.Forget();
    list.Close();    // nothing is on air any more
    EXPECT_THAT(list.record.Events(), IsEmpty());

    list.Add(LongFilm(), Pictures(0, 99));
    EXPECT_EQ(list.file->FilePlayPause(0), S_OK);
    // Loading replaces the whole content. The first load takes away a list that was paused on air
    // and is told as EOL; the second finds one that hasn't been started, so the count stays at
    // one.
    for (int i = 0; i < 2; ++i)    // the second one takes the place of what has never played
        EXPECT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, u"<list><file path='red'/></list>", nullptr),
                  S_OK);
    EXPECT_EQ(list.Count("EOL"), 1);
}

// The second argument of PlaylistRemoveByIndex says how many neighbours go along, backwards if
// negative. From ten items (5, -2) removes 3 to 5. Index -1 is then the last of seven, which is
// red, and 100 is brought down to the last of six. (1, 1) removes places 1 and 2 of five and
// leaves three.
TEST(PlaylistObject, RemovesRangesAndMovesItems) {
    TestList list;
    EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(0, -1), S_FALSE);
    EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(0, 0), Z_E_EMPTY);
    for (int i = 1; i <= 9; ++i) list.Add("#10000" + std::to_string(i));
    ComPtr<IZItem> removed = list.Add("red");
    struct {
        int32_t index, extra;
        const char* param;
        int left;
    } cases[] = {{5, -2, "[3..5]", 7}, {-1, 0, "[6..6]", 6}, {100, 0, "[5..5]", 5}, {1, 1, "[1..2]", 3}};
    for (auto& c : cases) {
        EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(c.index, c.extra), S_OK);
        list.record.WaitForEvent(std::string("playlist_remove ") + c.param);
        EXPECT_EQ(Paths(list).size(), static_cast<size_t>(c.left));
    }
    // Red went as the last of seven above. The client's reference still keeps the object alive,
    // but the list no longer knows it.
    EXPECT_EQ(list.playlist->PlaylistRemove(removed.Get()), Z_E_NO_ENTRY);
    EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(-9, 1), S_FALSE);

    const std::vector<std::string> before = Paths(list);
    // The second argument is a distance and not a target place. Ten steps are more than the list
    // has, so the item stops at the end.
    EXPECT_EQ(list.playlist->PlaylistReorder(0, 10), S_OK);
    EXPECT_THAT(Paths(list), ElementsAre(before[1], before[2], before[0]));
    EXPECT_EQ(list.playlist->PlaylistReorder(-1, 1), S_FALSE);
    // From index 0 an extra of -1 stands for the whole list. On an empty list the same call gives
    // S_FALSE, as at the top, whereas removing a single place there is an error.
    EXPECT_EQ(list.playlist->PlaylistRemoveByIndex(0, -1), S_OK);
    list.record.WaitForEvent("playlist_remove [0..2]");
    list.record.WaitForEvent("EOL", 2);
    EXPECT_EQ(list.playlist->PlaylistRemove(removed.Get()), Z_E_EMPTY);
}

TEST(PlaylistObject, GoesOnWithoutARemovedItem) {
    TestList list;
    ComPtr<IZItem> first = list.Add("red");
    list.Add("green");
    list.Add("blue");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(10);
    list.record.Forget();
    EXPECT_EQ(list.playlist->PlaylistRemove(first.Get()), S_OK);
    // The number in this event is how many items are left, unlike the removal by index, which
    // tells a range. Since the item was on air, the switch to the next one is told as well. Other
    // events may stand between them.
    EXPECT_THAT(list.record.Events(), testing::IsSupersetOf({"playlist_remove 2", "switch from", "switch to"}));
    // Green has moved up into the place of the removed item, so the index remains 0 although
    // another film plays.
    EXPECT_EQ(list.Index(), 0);
    EXPECT_EQ(list.State(), eZS_Running);
    list.record.Forget();
    list.record.WaitForFrames(3);
}

// Before its first start, and when it has gone back to its beginning.
TEST(PlaylistObject, BeginsWithItsFirstEntryUnlessItWasSentElsewhere) {
    // Puts ten pictures in front of the three films that each case begins with.
    auto insert = [](OnePass& list) { list.Add(LongFilm(), Pictures(60, 69), 0); };
    const struct {
        std::function<void(OnePass&)> edit;
        int index;
        std::string runs;
    } cases[] = {
        {insert, 0, "60-69 0-9 20-29 40-49"},
        {[](OnePass& list) { list.playlist->PlaylistReorder(2, -2); }, 0, "40-49 0-9 20-29"},
        {[](OnePass& list) { list.playlist->PlaylistReorder(0, 2); }, 0, "20-29 40-49 0-9"},
        {[&](OnePass& list) {
             // Once a client has chosen an item, the choice belongs to the item and not to its
             // place. The position is set to film 20-29 at index 1; the insertion pushes it to
             // index 2, and the start still begins there, leaving out what stands before it.
             list.playlist->PlaylistPosSet(1, 0, 0);
             insert(list);
         },
         2, "20-29 40-49"},
    };
    for (const bool hasPlayed : {false, true}) {
        for (const auto& c : cases) {
            SCOPED_TRACE((hasPlayed ? "again: " : "first: ") + c.runs);
            OnePass list;
            for (const int first : {0, 20, 40}) list.Add(LongFilm(), Pictures(first, first + 9));
            if (hasPlayed) list.Play();
            while (list.Index() != 0) std::this_thread::yield();
            // After a pass the index has to be back at 0 before the edit, or the list would still
            // count as standing elsewhere. The record is then emptied so that the first pass
            // doesn't mix with the second.
            list.record.Forget();
            c.edit(list);
            EXPECT_EQ(list.Index(), c.index);
            EXPECT_EQ(list.Play(), c.runs);
        }
    }
}

TEST(PlaylistObject, LosesTheCommandItBeginsWith) {
    TestList list;
    ComPtr<IZItem> command;
    list.playlist->PlaylistCommandAdd(u"mute", u"1", nullptr, nullptr, command.Put());
    list.Add("red", "out=1");
    EXPECT_EQ(list.playlist->PlaylistRemove(command.Get()), S_OK);
    // The exact list of events shows that a closed list tells of the removal alone, with one item
    // left, and neither switches nor starts.
    EXPECT_THAT(list.record.Events(), ElementsAre("playlist_add 0", "playlist_add 1", "playlist_remove 1"));
    EXPECT_EQ(list.State(), eZS_Closed);
    EXPECT_EQ(list.Start(), S_OK);
    EXPECT_EQ(list.State(), eZS_Running);
}

TEST(PlaylistObject, ItemsMayShareWhatTheyPlay) {
    TestList list;
    ComPtr<IZItem> first = list.Add("red"), second;
    // The second item is made from the object of the first, so both stand for the same source.
    // Removing one of them must not close what the other is playing.
    ASSERT_EQ(list.playlist->PlaylistAdd(first.Get(), nullptr, nullptr, nullptr, second.Put()), S_OK);
    ASSERT_EQ(list.Start(), S_OK);
    EXPECT_EQ(list.playlist->PlaylistRemove(second.Get()), S_OK);
    // Gives up the client's reference too, so that nothing but the first item's use keeps the
    // source going.
    second = nullptr;
    list.record.WaitForFrames(list.record.Frames().size() + 500);    // the other one plays on
}

TEST(PlaylistObject, ACommandDoesntHoldWhatWasRemoved) {
    TestList list;
    list.playlist->PlaylistCommandAdd(u"pause_last");
    ComPtr<IZItem> item = list.Add("red", "out=1");
    ASSERT_EQ(list.Start(), S_OK);
    // This was the one item with pictures. With just the command left there is nothing to play,
    // and the list stops.
    EXPECT_EQ(list.playlist->PlaylistRemove(item.Get()), S_OK);
    EXPECT_EQ(list.State(), eZS_Stopped);
    list.Add("green", "out=0.2");
    ASSERT_EQ(list.Start(), S_OK);
    // The command stands in front of green and runs again on the new start. If it still held on to
    // the removed red, the list could not pause on green here and then play it to its end on the
    // second start.
    EXPECT_EQ(list.State(), eZS_Paused);    // by the command
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOF");
}

TEST(PlaylistObject, APositionBehindTheEndIsOneInTheLastPicture) {
    TestList list;
    const ComPtr<IZItem> first = list.Add("red", "out=2");
    list.Add("green", "out=3");
    double time = 0;
    // With -1 the time counts along the whole list, with 1 within green. Nine seconds is too far
    // either way, and both end up in the last picture, less than 5 but no more than 0.04, one
    // picture at 25 per second, before it.
    for (int32_t index : {-1, 1}) {
        EXPECT_EQ(list.playlist->PlaylistPosSet(index, 9, 0), S_OK);
        list.file->FilePosGet(&time);
        EXPECT_NEAR(time, 5, 0.04);
        EXPECT_LT(time, 5);
    }
    EXPECT_EQ(first->FilePosSet(9, 0), S_OK);
    first->FilePosGet(&time);
    EXPECT_NEAR(time, 2, 0.04);
    EXPECT_LT(time, 2);
}

TEST(PlaylistObject, MovesByCommandAndPosition) {
    TestList list;
    list.Set("rate_control", "1");
    for (const char* colour : {"red", "green", "blue", "white", "black", "grey"}) list.Add(colour, "out=100");
    ASSERT_EQ(list.Start(), S_OK);
    EXPECT_EQ(list.playlist->PlaylistPosSet(5, 3, 0), S_OK);
    EXPECT_EQ(list.Index(), 5);
    // The command counts the current item among its three files: from 5 it goes back over 4 to 3.
    // The result code reports that the list has moved; the index shows that the command was
    // carried out.
    EXPECT_EQ(list.object->ObjectCommandExecute(u"loop", u"files=3", nullptr, nullptr), PLAYLIST_E_MOVED);
    EXPECT_EQ(list.Index(), 3);
    // Each item lasts 100 seconds, so 105 on the line of the list is 5 seconds into item 1.
    EXPECT_EQ(list.playlist->PlaylistPosSet(-1, 105, 0), S_OK);
    double fileTime = 0, listTime = 0;
    int32_t index = -1, next = -1;
    list.playlist->PlaylistPosGet(&index, &next, &fileTime, &listTime);
    EXPECT_EQ(index, 1);
    EXPECT_EQ(next, 2);
    EXPECT_GE(fileTime, 4.9);    // and it plays on
    // Both times come from one call and so from one moment. They differ by the 100 seconds of the
    // first item, however far the list has played meanwhile.
    EXPECT_NEAR(listTime, fileTime + 100, 1e-6);
    EXPECT_EQ(list.playlist->PlaylistPosSet(9, 0, 0), Z_E_INDEX);

    ComPtr<IZItem> item;
    list.playlist->PlaylistGetByIndex(4, nullptr, nullptr, item.Put());
    // An item may be started on its own, which takes the list to it. Pausing or stopping it is
    // refused, be it by method or by command, because the item shares its playing with the list.
    EXPECT_EQ(item->FilePlayStart(), S_OK);
    EXPECT_EQ(list.Index(), 4);
    EXPECT_EQ(item->FilePlayPause(0), PLAYLIST_E_NOT_ALONE);
    EXPECT_EQ(item->FilePlayStop(0), PLAYLIST_E_NOT_ALONE);
    EXPECT_EQ(item.As<IZObject>()->ObjectCommandExecute(u"stop", u"0.5", nullptr, nullptr), PLAYLIST_E_NOT_ALONE);
}

TEST(PlaylistObject, KeepsItsInAndOutPoint) {
    OnePass list;
    const std::string clip = MakeClip({.frames = 50});
    list.Add(clip);
    list.Add(clip);
    list.file->FileInOutSet(1.0, 2.4);
    // Position 0 lies before the in point of 1.0 and is refused. The start then begins at the in
    // point, which is picture 25 of the first clip.
    EXPECT_EQ(list.playlist->PlaylistPosSet(0, 0, 0), PLAYLIST_E_BEFORE_IN);
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    EXPECT_EQ(list.record.Frames()[0].number, 25);
}

// The films have 10 pictures each, so the list ends at 1.2 seconds. The marks cover list pictures
// 14 to 47, which is 34: two passes of 16 from the in point, then 2 more. The start at 1.26 lies
// 0.06 behind the end and therefore 0.06 behind the in point in the next pass, which is picture
// 25.
TEST(PlaylistObject, RepeatsUntilAnOutPointBehindItsEnd) {
    for (const auto& [start, wanted] : {std::pair(0.0, "24-29 40-49 24-29 40-49 24-25"), {1.26, "25-29 40-49 24-25"}}) {
        OnePass list;
        for (int first : {0, 20, 40}) list.Add(LongFilm(), Pictures(first, first + 9));
        list.file->FileInOutSet(0.56, 1.92);
        list.playlist->PlaylistPosSet(-1, start, 0);
        EXPECT_EQ(list.Play(), wanted);
    }
}

TEST(PlaylistObject, TellsOfNoItemBehindItsOutPoint) {
    for (const auto& [out, wanted, films] : {std::tuple(0.4, "0-9", 1), {0.8, "0-9 20-29", 2}}) {
        OnePass list;
        list.playlist->PlaylistCommandAdd(u"mute", u"true");
        for (int first : {0, 20}) list.Add(LongFilm(), Pictures(first, first + 9));
        list.file->FileInOutSet(0, out);
        EXPECT_EQ(list.Play(), wanted);
        // An out point of 0.4 is exactly where the first film ends. The second one must not be
        // opened for zero pictures, so one EOF is told; with 0.8 there are two.
        EXPECT_EQ(list.Count("EOF"), films);
        EXPECT_EQ(list.Count("mute true"), 1);
    }
}

TEST(PlaylistObject, BeginsEachPassAtItsInPoint) {
    for (const bool forward : {true, false}) {
        OnePass list;
        list.Set("loop", "true");
        for (int first : {0, 20, 40}) list.Add(LongFilm(), Pictures(first, first + 9));
        list.file->FileInOutSet(0.56, 0);    // in the second one
        if (!forward) {
            list.file->FileRateSet(-1);
            list.file->FilePosSet(-1, 0);
        }
        ASSERT_EQ(list.Start(), S_OK);
        // One pass from the in point has 6 + 10 = 16 pictures. 34 frames reach 2 pictures into the
        // third pass, so the two passes compared below are complete.
        list.record.WaitForFrames(34);
        EXPECT_THAT(list.Runs(),
                    testing::StartsWith(forward ? "24-29 40-49 24-29 40-49 " : "49-40 29-24 49-40 29-24 "));
    }
}

TEST(PlaylistItem, IsACommandOrPlaysSomething) {
    TestList list;
    ComPtr<IZItem> command, file = list.Add("red");
    list.playlist->PlaylistCommandAdd(u"skip", u"a=1 b='x=y'", nullptr, nullptr, command.Put());
    BStr name, param;
    eZItemType type;
    EXPECT_EQ(command->ItemTypeGet(&type), S_OK);
    EXPECT_EQ(type, eZPIT_Command);
    EXPECT_EQ(command->ItemCommandGet(name.Put(), param.Put(), nullptr), S_OK);
    // Parameters come back in one form, with each value in quotes.
    EXPECT_EQ(param.Utf8(), "a='1' b='x=y'");
    // Quotes around the whole text make it one plain value, so the equals sign inside doesn't
    // split it into a name and a value.
    EXPECT_EQ(command->ItemCommandSet(u"skip", u"'x=y'", nullptr), S_OK);
    EXPECT_EQ(command->ItemCommandGet(name.Put(), param.Put(), nullptr), S_OK);
    EXPECT_EQ(param.Utf8(), "'x=y'");
    EXPECT_EQ(file->ItemTypeGet(&type), S_OK);
    EXPECT_EQ(type, eZPIT_File);
    EXPECT_EQ(file->ItemCommandSet(u"skip", nullptr, nullptr), PLAYLIST_E_NOT_COMMAND);
    // A file item hands out the playlist interface as well, but its methods refuse: there are no
    // items to count, and the background belongs to the list around it.
    ComPtr<IZPlaylist> nested = file.As<IZPlaylist>();
    EXPECT_EQ(nested->PlaylistGetCount(nullptr, nullptr), E_NOINTERFACE);
    EXPECT_EQ(nested->PlaylistBackgroundGet(nullptr, nullptr), PLAYLIST_E_NOT_ALONE);
}

// A value given without a name belongs to the main parameter of its command: "time" for pause,
// "gain" for gain. As soon as another parameter is set, it is written out under that name so that
// it isn't lost. Setting the main parameter itself replaces it, as in the fourth case. Case and
// spaces around the command name don't matter.
TEST(PlaylistItem, ACommandKeepsItsPlainValueBesideOtherParameters) {
    const struct {
        const char *name, *value, *plain, *other, *given, *params;
    } cases[] = {
        {"pause", "0.5", "time", "title", "Break", "time='0.5' title='Break'"},
        {" Gain", "-20", "gain", "ramp", "0.2", "gain='-20' ramp='0.2'"},
        {"audio-track", "1", "track", "mode", "add", "track='1' mode='add'"},
        {"pause", "0.5", "time", "time", "2", "time='2'"},
        {"mute", "", "mute", "track", "1", "track='1'"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.params);
        TestList list;
        ComPtr<IZItem> command;
        list.playlist->PlaylistCommandAdd(BStr(c.name), BStr(c.value), nullptr, nullptr, command.Put());
        BStr plain, params;
        EXPECT_EQ(command.As<IZProps>()->PropsGet(BStr(c.plain), plain.Put()), *c.value ? S_OK : S_FALSE);
        if (*c.value) {
            EXPECT_EQ(plain.Utf8(), c.value);
        }
        EXPECT_EQ(command.As<IZProps>()->PropsSet(BStr(c.other), BStr(c.given)), S_OK);
        EXPECT_EQ(command->ItemCommandGet(nullptr, params.Put(), nullptr), S_OK);
        EXPECT_EQ(params.Utf8(), c.params);
    }
}

TEST(PlaylistItem, TellsItsPositionAsATimecode) {
    // Each clip lasts one second, and 0.4 of it is rate * 2 / 5 frames: 10 at 25 and 96 at 240.
    // The high rate shows that the timecode still names the exact frame.
    for (int rate : {25, 240}) {
        SCOPED_TRACE(rate);
        TestList list;
        const std::string name = "rate" + std::to_string(rate) + ".mp4";
        ComPtr<IZItem> item = list.Add(MakeClip({.name = name, .frames = rate, .rate = rate}), "in=0.4");
        EXPECT_EQ(item->FilePosSet(0.4, 0), S_OK);
        Z_TIMECODE position{};
        EXPECT_EQ(item->FilePosGetTC(&position), S_OK);
        EXPECT_EQ(TimecodeToFrames(position, rate), rate * 2 / 5);
    }
}

TEST(PlaylistItem, HasItsLengthOnceAClientOpensTheFilmThatIsDelivered) {
    const std::string path = MakeFile("delivered.mp4", "");
    // Leaves a path without a file, as if the film were still on its way. With the check at adding
    // switched off, the list takes the item all the same.
    std::filesystem::remove(path);
    OnePass list;
    list.Set("object::file.check_at_add", "false");
    for (int i = 0; i < 3; ++i) list.Add("red", "duration=1");    // the list itself opens those that come next
    const ComPtr<IZItem> item = list.Add(path);
    std::filesystem::copy_file(MakeClip({.frames = 50}), path);
    EXPECT_EQ(item.As<IZObject>()->ObjectStart(), S_OK);
    double seconds = 0;
    item->ItemPlayTimeGet(&seconds);
    EXPECT_EQ(seconds, 2);
}

TEST(PlaylistItem, ItsChangesReachTheList) {
    OnePass list;
    const ComPtr<IZItem> item = list.Add(LongFilm());
    const Z_TIMECODE in = ParseTimeText("00:00:01:00", 25), out = ParseTimeText("00:00:03:00", 25);
    ASSERT_EQ(item->FileInOutSetTC(&in, &out), S_OK);
    double seconds = 0;
    item->ItemPlayTimeGet(&seconds);
    EXPECT_NEAR(seconds, 2, 0.041);
    // The list must use the very same length as the item, so this is compared exactly, while the
    // length itself may be off by one picture.
    EXPECT_EQ(list.Duration(), seconds);

    item.As<IZProps>()->PropsSet(u"file::out", u"4");
    EXPECT_NEAR(list.Duration(), 3, 0.041);

    const BStr element("<file path='" + LongFilm() + "' in='4' out='4.8'/>");
    ASSERT_EQ(item.As<IZPersist>()->PersistLoad(nullptr, element, nullptr), S_OK);
    EXPECT_NEAR(list.Duration(), 0.8, 1e-6);
    // The new marks 4 and 4.8 are pictures 100 to 119. Turned round at 104, the item plays back to
    // its in point at 100 and ends there.
    AtPicture(list, 104, [&] { EXPECT_EQ(item->FileRateSet(-1), S_OK); });
    EXPECT_EQ(list.Play(), "100-104 103-100");
}

TEST(PlaylistItem, ASeekInANestedListTakesTheOuterOneThere) {
    OnePass list;
    list.Add(LongFilm(), Pictures(0, 9));
    const ComPtr<IZPlaylist> nested = list.Add("", "playlist").As<IZPlaylist>();
    ComPtr<IZItem> item;
    nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(20, 24)));
    nested->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(50, 59)), nullptr, item.Put());
    // The position counts in the time of the film and not from the in point: 2.2 seconds is
    // picture 55. The outer list leaves its first film at picture 4 and enters the nested one
    // there, passing over 20-24.
    AtPicture(list, 4, [&] { EXPECT_EQ(item->FilePosSet(2.2, 0), S_OK); });
    EXPECT_EQ(list.Play(), "0-4 55-59");
}

// In a list that is still closed, whose first item is the outer nested one.
TEST(PlaylistItem, ASeekInANestedListHoldsForTheStart) {
    for (const auto& [film, runs] : {std::pair{0, "5-9 20-29 50-59"}, {1, "25-29 50-59"}, {2, "55-59"}}) {
        OnePass list;
        const ComPtr<IZPlaylist> outer = list.Add("", "playlist").As<IZPlaylist>();
        ComPtr<IZItem> inner, films[3];
        outer->PlaylistAdd(nullptr, nullptr, u"playlist", nullptr, inner.Put());
        for (int i = 0; i < 3; ++i) {
            // The first two films go into the inner list, the third behind it into the outer one.
            // A seek must therefore set the position in up to three lists at once.
            const ComPtr<IZPlaylist> owner = i < 2 ? inner.As<IZPlaylist>() : outer;
            const int first = i < 2 ? 20 * i : 50;
            owner->PlaylistAdd(nullptr, BStr(LongFilm()), BStr(Pictures(first, first + 9)), nullptr, films[i].Put());
        }
        // 0.2 seconds behind the start of each film is 5 pictures further on: 5, 25 or 55. What
        // follows it in both nested lists is still played.
        EXPECT_EQ(films[film]->FilePosSet((film < 2 ? 20 * film : 50) / 25.0 + 0.2, 0), S_OK);
        EXPECT_EQ(list.Play(), runs);
    }
}

TEST(LiveItemTime, PutsASourceOnTheItemsLine) {
    LiveItemTime live;
    const LiveItemTime::Range range{10, 12};
    auto start = [&](double at, uint32_t flags, bool ends) {
        Z_TIME time{ToRefTime(at), ToRefTime(at + 1), {}, flags};
        EXPECT_EQ(live.GetItemInOut(&time, range), ends) << at;
        return ToSeconds(time.rtStartTime);
    };
    EXPECT_EQ(start(500, 0, false), 10);    // its first frame stands at the in point
    EXPECT_EQ(start(501, 0, false), 11);
    // A break lets the source begin a new count: 7 is placed where the last frame ended, at 12,
    // the out point, so the item is over. Offering the same frame again must not push it further.
    for (int offers = 0; offers < 3; ++offers) EXPECT_EQ(start(7, eZFF_Break, true), 12);
    live.SetPosition(ToRefTime(11.5));
    EXPECT_EQ(start(8, 0, false), 11.5);

    live.SetPosition(ToRefTime(10));
    start(20, 0, false);
    Z_TIME next{ToRefTime(21), ToRefTime(21.1), {}, 0};    // its picture has stood for half a second before
    EXPECT_FALSE(live.GetItemInOut(&next, range, ToRefTime(0.5)));
    // The frame before covers 10 to 11, and the half second that the picture stood is added: 11.5.
    // The gap is marked as a break.
    EXPECT_EQ(ToSeconds(next.rtStartTime), 11.5);
    EXPECT_EQ(next.eFFlags, eZFF_Break);
    // The last frame ends at 11.6. Another 0.3 gives 11.9, still before the out point of 12; 0.4
    // reaches it.
    EXPECT_FALSE(live.IsOverAfter(ToRefTime(0.3), range));
    EXPECT_TRUE(live.IsOverAfter(ToRefTime(0.4), range));
}
