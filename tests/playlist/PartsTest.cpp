// The parts of a playlist, each by itself.
#include <gmock/gmock.h>

#include <future>
#include <latch>

#include "packer/IZPackerImpl.h"
#include "playlist/Awaited.h"
#include "playlist/History.h"
#include "playlist/ItemList.h"
#include "playlist/Lull.h"
#include "playlist/Scheduler.h"
#include "tests/fileobject/FileTools.h"

using namespace nolvaret;
using Item = ItemList::Item;

namespace {

// The members are built in the order in which they are declared, so the list is already locked for
// writing when the constructor's body calls Fill.
struct PartsTest : testing::Test {
    PartsTest() { Fill(); }
    // Puts in four new items whose command is their first index. The name stays with the item when
    // others are removed, so results can be compared by name. A test calls this again to be rid of
    // skip marks and removals.
    void Fill() {
        items.Clear();
        for (int i = 0; i < 4; ++i) {
            Item item = MakeObject<CCoZItem>(nullptr, nullptr);
            item->ItemCommandSet(BStr(std::to_string(i)), nullptr, nullptr);
            items.Insert(i, item);
        }
    }
    // A dash stands for no item, which lets missing items be compared and joined like any other
    // name.
    static std::string NameOf(const Item& item) {
        BStr name;
        if (item) item->ItemCommandGet(name.Put(), nullptr, nullptr);
        return item ? name.Utf8() : "-";
    }

    CRWSynchroLiteRW lock;
    ListLocks locks{lock};
    // The scheduler can't be built without a target. This one has no identity, prepares nothing
    // and refuses to set a position.
    struct NoStarts final : ScheduleTarget {
        IUnknown* Identity() override { return nullptr; }
        std::shared_ptr<void> PrepareTask(IZItem*) override { return nullptr; }
        HRESULT SchedulerPosSet_I(IZItem*, const StartTime&) override { return E_NOTIMPL; }
    } noStarts;
    Scheduler scheduler{noStarts};
    ItemList items{locks, scheduler};
    // Declared last, so it is let go first, while the locks and items that it guards still exist.
    ListHold hold{locks, LockMode::Write, "test"};
};

// Checks at its last release that no thread owns the lock. It keeps only a reference to the lock,
// which therefore has to outlive it.
struct Dropped final : ComObject<Dropped, IUnknown> {
    using Exposes = Interfaces<IUnknown>;
    explicit Dropped(CRWSynchroLiteRW& lock) : lock(lock) {}
    void FinalRelease() override { EXPECT_EQ(lock.GetOwnerThreadId(), 0); }
    CRWSynchroLiteRW& lock;
};

}    // namespace

// A moment parts what was noted before it from what came after, and a later event can outdate an
// earlier one.
TEST(History, TellsWhatHasComeSince) {
    History list, around;
    EXPECT_FALSE(list.HasPlayed() || list.HasEnded());
    for (const History::Event event : {History::Ended, History::Filled, History::Played}) list.Note(event);
    const History::Moment begin = History::Now();
    EXPECT_TRUE(list.HasPlayed());
    // Played was noted before the moment was taken, so it doesn't count as having come since,
    // though HasPlayed still holds.
    EXPECT_FALSE(list.Has(History::Played, begin));
    around.Note(History::Stopped);    // the moments are those of all lists
    EXPECT_TRUE(around.Has(History::Stopped, begin));
    EXPECT_FALSE(list.Has(History::Stopped, begin));
    // An end noted after Played turns both answers round.
    list.Note(History::Ended);
    EXPECT_TRUE(list.HasEnded() && !list.HasPlayed());
}

// Compares the neighbours by name, with and without going round at the end of the list.
TEST_F(PartsTest, FindsWhoFollows) {
    auto follows = [&](int index, bool wrap) { return NameOf(items.FindNextPlayable(items.At(index), wrap)); };
    EXPECT_EQ(follows(0, false), "1");
    EXPECT_EQ(follows(3, false), "-");
    EXPECT_EQ(follows(3, true), "0");
    items.At(1)->Tree().Set("skip", true);
    EXPECT_EQ(follows(0, false), "2");
    items.SetForward(false);
    // Backwards from 2 comes 1, which is skipped, so 0 follows.
    EXPECT_EQ(follows(2, false), "0");
    EXPECT_EQ(follows(0, true), "3");
    for (const Item& item : items.Items()) item->Tree().Set("skip", true);
    EXPECT_EQ(follows(0, true), "-");    // not for ever
    // An item that isn't in the list has no place to search from, so nothing follows it even when
    // wrapping is allowed.
    EXPECT_EQ(NameOf(items.FindNextPlayable(MakeObject<CCoZItem>(nullptr, nullptr), true)), "-");
}

// Current and next are indices before the removal, and a dash in newCurrent or newNext means that
// the removal names no item for that slot. When the next item moves up to be the current one, old
// names that item and not the removed one: taking out 1 while 2 is next gives 2 for both.
TEST_F(PartsTest, RepairsItsSlotsAfterARemoval) {
    struct {
        int current, next, remove;
        bool loop;
        const char *newCurrent, *newNext, *old;
        bool ended;
    } cases[] = {
        {1, 2, 0, true, "-", "-", "0", false},    // neither of them
        {1, 2, 2, true, "-", "3", "2", false},    // the next one
        {1, 2, 1, true, "2", "-", "2", false},    // the current one
        {3, 0, 3, true, "0", "-", "0", false},    // at the end
        {3, 0, 3, false, "-", "-", "3", true},
    };
    // The removal changes the list, so every row starts from a new one.
    for (auto& c : cases) {
        Fill();
        items.SetCurrent(items.At(c.current));
        items.SetNext(items.At(c.next));
        ItemList::Removal removal;
        // The loop flag decides what a removal at the end does. With 3 current and 0 next, 0 takes
        // over if the list loops; without it nothing does and ended is set, although the next slot
        // was filled.
        items.ItemMapUpdate(c.remove, c.loop, &removal);
        EXPECT_EQ(NameOf(removal.newCurrent) + NameOf(removal.newNext) + NameOf(removal.old),
                  std::string(c.newCurrent) + c.newNext + c.old);
        EXPECT_EQ(removal.ended, c.ended);
    }
}

// Here no next item is named, so the removal has to search for a successor itself, by the same
// rules of skipping and direction as FindNextPlayable.
TEST_F(PartsTest, ARemovalGoesOnWithWhatWouldFollow) {
    auto follows = [&](int removed) {
        items.SetCurrent(items.At(removed));
        ItemList::Removal removal;
        items.ItemMapUpdate(removed, false, &removal);
        return NameOf(removal.newCurrent);
    };
    items.At(2)->Tree().Set("skip", true);
    EXPECT_EQ(follows(1), "3");
    Fill();
    items.SetForward(false);
    // Backwards, 1 takes over from 2. Item 0 has nothing before it, and without a loop the search
    // ends there.
    EXPECT_EQ(follows(2), "1");
    EXPECT_EQ(follows(0), "-");
    Fill();
    items.SetForward(true);
    for (int index : {1, 2, 3}) items.At(index)->Tree().Set("skip", true);
    EXPECT_EQ(follows(0), "-");    // none of those that are left
}

// The first round turns the list backwards with a break on the current item, the second turns it
// forwards again with a break on an item further on. Either way a break that was ready has to lose
// its mark.
TEST_F(PartsTest, ATurnLeavesNoBreakReadyAtItsOtherEnd) {
    items.SetCurrent(items.At(0));
    for (const int index : {0, 2}) {
        const Item advert = MakeObject<CCoZItem>(nullptr, nullptr);
        ASSERT_TRUE(items.At(index)->Breaks().Add(advert, 1));
        ItemCue& cue = advert->Record()->cue;
        // The mark counts only with an up-to-date number of changes, so the cue's own is passed.
        // The next line makes sure that there is a mark for the turn to remove.
        cue.MarkAtStart(cue.Changes());
        ASSERT_TRUE(cue.IsAtStart());
        items.SetForward(index > 0);
        EXPECT_FALSE(cue.IsAtStart()) << index;
    }
}

// The end of the inner hold must not release the object, because the outer one still has the lock.
// Dropped checks that its end comes after the outer hold has let go.
TEST(ListLocks, WhatIsDroppedEndsWithTheLockFree) {
    CRWSynchroLiteRW lock;
    ListLocks locks(lock);
    ListHold outer(locks, LockMode::Write, "outer");
    {
        ListHold inner(locks, LockMode::Write, "inner");
        locks.ReleaseLater(MakeObject<Dropped>(lock));
    }
}

// This thread closes the file with the list locked, and closing waits for the delivery. If the
// delivery waited for the list in turn, neither could go on, so both of its holds have to come
// back refused.
TEST(ListLocks, ADeliveryDoesntWaitForWhoWaitsForIt) {
    CRWSynchroLiteRW lock;
    ListLocks locks(lock);
    Record record;
    auto player = MakeObject<FrameOwner>(record);
    // Keeps the closing back until a delivery is really inside the callback.
    std::latch inside{1};
    player->onFrame = [&](const Record::Entry&) {
        inside.count_down();
        EXPECT_FALSE(ListHold(locks, LockMode::Read, "delivery"));
        EXPECT_FALSE(ApiHold(locks, "delivery"));
        return S_OK;
    };
    TestFile file;
    // Both holds are taken before the receiver is connected, so the first delivery already finds
    // the list held.
    ApiHold api(locks, "closer");
    ListHold hold(locks, LockMode::Write, "closer");
    file.Load("red");
    file.file->FilePlayStart();
    file.object.As<IZPacker_I>()->PackerReceiverSet_I(player.Get(), 0);
    inside.wait();
    // Names the player as the one this thread is about to wait for. It has to be in force before
    // ObjectClose and until that returns.
    const ClosingScope waits({ComPtr<IUnknown>(player->Identity())});
    file.object->ObjectClose();    // returns when the delivery has
}

// Each step holds its own list and asks for the other's. One has to be refused; as it returns it
// lets its own list go, and the other step then gets what it asked for.
TEST(ListLocks, OfTwoStepsThatWaitForEachOtherOneGivesUp) {
    CRWSynchroLiteRW outerList, innerList;
    ListLocks outer(outerList), inner(innerList);
    std::latch bothInside{2};
    auto step = [&](ListLocks* own, ListLocks* other) {
        ApiHold api(*own, "step");
        // Neither step asks before both hold their own list. Otherwise one could finish before the
        // other began, and both would succeed.
        bothInside.arrive_and_wait();
        return static_cast<bool>(ApiHold(*other, "call"));
    };
    // The step needs a thread of its own at once. Deferred until get(), it would leave this thread
    // waiting at the latch for ever.
    auto down = std::async(std::launch::async, step, &outer, &inner);
    const bool up = step(&inner, &outer);
    EXPECT_NE(down.get(), up);
}

TEST(ItemCue, SendsAnItemToItsStartWhenItIsntThere) {
    ItemCue cue;
    int sent = 0;
    // Returns how often the item was sent by this one call and sets the count back, so each check
    // stands by itself.
    auto toStart = [&] {
        cue.ToStart([&] { ++sent; });
        return std::exchange(sent, 0);
    };
    cue.MarkAtStart();
    EXPECT_EQ(toStart(), 0);
    cue.MarkMoved();
    // Being sent counts as being at the start again, which is why the second call does nothing.
    EXPECT_EQ(toStart(), 1);
    EXPECT_EQ(toStart(), 0);
    // An item on air is never sent to its start, even if it has moved, as that would be seen.
    cue.MarkOnAir();
    cue.MarkMoved();
    EXPECT_EQ(toStart(), 0);
    cue.MarkOffAir();

    // The thread that opened the item reports that only after it has been on air.
    const uint64_t opening = cue.Changes();
    cue.MarkOnAir();
    cue.MarkOffAir();
    // The number was taken before the item went on air, so this late report is out of date and
    // ignored. Believed, it would leave the item standing where it had stopped playing.
    cue.MarkAtStart(opening);
    EXPECT_EQ(toStart(), 1);
}

// A failed try and the one after it belong to one row of tries, and since keeps the start of that
// row. After a success or an abort the row begins anew, so since equals began.
TEST(ItemOpening, IsntLateByAnEarlierTurn) {
    ItemOpening opening;
    for (const HRESULT before : {S_OK, E_ABORT, E_FAIL}) {
        opening.Begin();
        opening.End(before);
        ASSERT_TRUE(opening.Begin());
        const ItemOpening::State state = opening.Get();
        EXPECT_EQ(state.since == state.began, before != E_FAIL) << before;
        opening.End(S_OK);
    }
}

// In ms from its turn on.
TEST(Awaited, IsHopedForUntilThen) {
    using std::chrono::milliseconds;
    constexpr int kForEver = -1;
    const auto turn = Awaited::Clock::now();
    // Since is where the row of tries began and began is where the latest did; negative values lie
    // before the turn. An end is filled in only if something came before this try: an earlier try,
    // or a source that was there and went.
    const auto tries = [&](int since, int began, HRESULT last, bool wasThere = false) {
        ItemOpening::State state{.isUnderWay = true, .wasThere = wasThere, .result = last};
        state.since = turn + milliseconds(since);
        state.began = turn + milliseconds(began);
        if (since != began || wasThere) state.ended = state.since;
        return state;
    };
    const milliseconds disk(3000), sender(10000), usual(400);
    // The six numbers stand in the order of the values of Wanted, with -1 for no end. The feed
    // that has hung up was tried from -1000 on and is allowed 10000 ms of silence, which leaves
    // 9000. An end that has already passed is given as the turn itself: 3000 - 9000 gives 0 and
    // not -6000.
    const struct {
        const char* name;
        Awaited source;
        std::array<int, 6> until;    // as Wanted has them
    } cases[] = {
        {"a film", {.silence = disk, .usual = usual, .tries = tries(0, 0, S_OK)}, {-1, -1, -1, 3000, 3000, 8000}},
        {"one that has failed ahead of its turn",
         {.hadFailed = true, .silence = disk, .usual = usual, .tries = tries(-9000, 0, E_FAIL)},
         {1000, 1000, 400, 0, 0, 0}},
        {"a feed",
         {.isRemote = true, .silence = sender, .tries = tries(0, 0, S_OK)},
         {-1, 10000, 10000, 0, 3000, 10000}},
        {"one that hasn't answered for long",
         {.isRemote = true, .silence = disk, .tries = tries(-9000, -9000, S_OK)},
         {-1, 3000, 0, 0, 0, 0}},
        {"one that has hung up",
         {.isRemote = true, .silence = sender, .tries = tries(-1000, -1000, S_OK, true)},
         {-1, 9000, 9000, 0, 3000, 9000}},
        {"one that was refused",
         {.isRemote = true, .silence = sender, .tries = tries(-9000, 0, Z_E_NO_ENTRY)},
         {-1, 3000, 1000, 0, 1000, 1000}},
        {"one that was silent",
         {.isRemote = true, .silence = sender, .tries = tries(-9000, 0, Z_E_TIMEOUT)},
         {-1, 3000, 0, 0, 0, 0}},
        {"one from which another item has kept the port",
         {.isRemote = true, .silence = sender, .tries = tries(-9000, 0, Z_E_BUSY)},
         {-1, 10000, 10000, 0, 3000, 10000}},
        {"one that answers", {.isRemote = true, .begins = true, .silence = sender}, {-1, -1, -1, -1, 3000, -1}},
        {"one whose first picture comes",
         {.isRemote = true, .isFilling = true, .silence = sender},
         {3000, 3000, 3000, 3000, 3000, 3000}},
    };
    for (const auto& [name, source, until] : cases)
        for (int wanted = 0; wanted < std::ssize(until); ++wanted) {
            // The column is cast straight to Wanted, so a change in the order of that enum needs
            // the same change in the table.
            const auto last = source.HopedUntil(static_cast<Wanted>(wanted), turn);
            const bool isForEver = last == Awaited::Clock::time_point::max();
            const auto ms = std::chrono::duration_cast<milliseconds>(last - turn).count();
            EXPECT_EQ(isForEver ? kForEver : ms, until[wanted]) << name << " " << wanted;
        }
}

// One look without a new picture proves nothing; the second in a row makes a lull. A single late
// picture ends that state, but the time lost runs on until the source has played for a while.
TEST(Lull, LastsUntilPicturesComeForAWhile) {
    using std::chrono::milliseconds;
    // Only their addresses are used, to tell two sources apart.
    const int feed = 0, other = 0;
    // The time lost counts from the last look before the silence was certain: at 300 the lull
    // stands, and 300 - 200 gives 100. The pause at 600 ends no count, so 800 gives 600. Another
    // source at 1300 starts the count from 0 while the lull still stands.
    const struct {
        int time;    // ms
        const int* source;
        uint64_t pictures;
        bool mayBeQuiet, stands;
        int lostFor;
    } looks[] = {
        {0, &feed, 5, true, false, 0},                                             // the first look can't compare
        {100, &feed, 9, true, false, 0},                                           // it plays
        {200, &feed, 9, true, false, 0},                                           // the next picture may be on its way
        {300, &feed, 9, true, true, 100},                                          // it has fallen silent
        {400, &feed, 10, true, false, 200},                                        // a late picture
        {500, &feed, 10, true, false, 300},                                        // was no return
        {600, &feed, 10, false, false, 400},                                       // a pause begins
        {800, &feed, 12, true, false, 600},  {1000, &feed, 15, true, false, 0},    // it has really played since
        {1100, &feed, 15, true, false, 0},   {1200, &feed, 15, true, true, 100},
        {1300, &other, 15, true, true, 0},    // something else is on air
    };
    // One object goes through all the looks, so each row depends on those above it and a new one
    // can't be put in just anywhere.
    Lull lull;
    for (const auto& look : looks) {
        lull.Look(Lull::Time(milliseconds(look.time)), look.source, look.pictures, look.mayBeQuiet);
        EXPECT_EQ(lull.Stands(), look.stands) << look.time;
        EXPECT_EQ(lull.LostFor(), milliseconds(look.lostFor)) << look.time;
    }
}

// Closing takes two steps, a plan and its beginning, so that a start which comes between them can
// call it off.
TEST(ItemUse, IsNotClosedWhileAThreadStartsIt) {
    ItemUse use;
    ASSERT_TRUE(use.Begin(false));
    // No plan is given while the item is in use, and 0 says so.
    EXPECT_EQ(use.PlanClose(), 0u);
    use.End();
    const uint64_t plan = use.PlanClose();
    ASSERT_TRUE(use.BeginClose(plan));
    EXPECT_FALSE(use.Begin(true));    // on the thread that closes it
    // With false, Begin waits for the closing to end instead of being refused. It gets its turn
    // whether it runs before or after EndClose.
    auto starts = std::async(std::launch::async, [&] { return use.Begin(false); });
    use.EndClose(plan);
    EXPECT_TRUE(starts.get());
    use.End();
    const uint64_t calledOff = use.PlanClose();
    // This use begins after the plan was made, so the plan is void and BeginClose has to refuse
    // it.
    EXPECT_TRUE(use.Begin(true));
    EXPECT_FALSE(use.BeginClose(calledOff));
}
