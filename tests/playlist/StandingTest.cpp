// Where a list stands after what happens to it.
#include <gmock/gmock.h>

#include <vector>

#include "playlist/Standing.h"
#include "tests/fileobject/FileTools.h"

using namespace nolvaret;
using Item = Standing::Item;

namespace {

// Turns events into changes of a Standing and puts the outcome into words, so that a case is a row
// of events and the text they lead to. The two items are shared by the cases of a test, while each
// case has its own Standing.
struct StandingTest : testing::Test {
    using Event = std::function<void(Standing&)>;

    // The name is kept as the item's command, where NameOf finds it again.
    static Item MakeEntry(const char* name) {
        Item entry = MakeObject<CCoZItem>(nullptr, nullptr);
        entry->ItemCommandSet(BStr(name), nullptr, nullptr);
        return entry;
    }
    static std::string NameOf(const Item& entry) {
        BStr name;
        if (entry) entry->ItemCommandGet(name.Put(), nullptr, nullptr);
        return name.Utf8();
    }
    std::string Tell(const Standing& now) const {
        // In the order of Standing::Place, whose value is the index, so a change to one needs the
        // same change to the other.
        constexpr const char* kPlaces[] = {"inside", "begins", "rewound", "behind", "ended", "rewinds"};
        std::string text = kPlaces[static_cast<int>(now.place)];
        // An item it stands behind is told whatever the place: "behind 1" if that is the place,
        // otherwise "inside, past 1".
        for (const Item& entry : {one, two})
            if (now.IsBehind(entry)) text += (now.place == Standing::Place::Behind ? " " : ", past ") + NameOf(entry);
        if (now.passed) text += ", passed " + NameOf(now.passed);
        if (now.awaited.item) text += ", for " + NameOf(now.awaited.item);
        // Both additions are told only along with an awaited item; a flag that is left without one
        // doesn't show in the text.
        if (now.awaited.item && now.awaited.isSuspended) text += " once started";
        if (now.awaited.item && now.awaited.isSought) text += " as sent";
        if (now.cover.isHidden) text += ", hides " + NameOf(now.cover.item);
        if (now.cover.isSilent) text += ", silent";
        if (now.missed.item) text += ", missed " + NameOf(now.missed.item);
        return text;
    }

    const Item one = MakeEntry("1"), two = MakeEntry("2");

    // Pointers to member functions fit Event, since std::function calls them on the Standing it is
    // given.
    const Event fill = &Standing::Fill, order = &Standing::Order, run = &Standing::Run, stop = &Standing::Stop,
                goOn = &Standing::GoOn, endWait = &Standing::EndWait;
    // The Stretch is made when the event runs, not here, so it takes the item as it is then, after
    // the seeks of earlier cases too.
    const Event end1 = [this](Standing& now) { now.StandBehind(Stretch(one)); };
    const Event await2 = [this](Standing& now) { now.Await(two); };
    const Event hide2 = [this](Standing& now) { now.cover = {.item = two, .isHidden = true, .isSilent = true}; };
    const Event enter1 = [this](Standing& now) { now.Enter(one); }, enter2 = [this](Standing& now) { now.Enter(two); };
    const Event send1 = [this](Standing& now) { now.Send(one, Stretch(one)); };
    const Event send2 = [this](Standing& now) { now.Send(two, Stretch(two)); };
    // Sends it to no particular item. This ends the wait, but the list stays past the item it was
    // behind.
    const Event start1 = [](Standing& now) { now.Send(nullptr, {}); };
    const Event miss2 = [this](Standing& now) { now.missed = {two, 3}; };
    const Event endList = [](Standing& now) { now.End(false); }, rewind = [](Standing& now) { now.End(true); };
    const Event lose2 = [this](Standing& now) { now.Lose(two, one, true, true); };    // the last one, on air or ended
    const Event lose1 = [this](Standing& now) { now.Lose(one, nullptr, false, false); };
    const Event leave2 = [this](Standing& now) { now.Lose(two, one, true, false); };    // others follow
    // Changes the item and not the Standing. What was noted of the item before no longer fits it,
    // so the list doesn't count as past it.
    const Event seek1 = [this](Standing&) { ++one->Record()->seeks; };
};

}    // namespace

TEST_F(StandingTest, FollowsFromWhatHappens) {
    // A new Standing is inside and awaits nothing, which is where rows without `fill` begin. Rows
    // that read on from the one above repeat its events, as no Standing is carried over. For
    // example, end1 gives "behind 1", await2 adds "for 2", and stop suspends that wait: "behind 1,
    // for 2 once started".
    const struct {
        const char* what;
        std::vector<Event> events;
        const char* stands;
    } cases[] = {
        {"a new list", {fill}, "begins"},
        {"a client sends it to an item", {fill, send2}, "inside"},
        {"an item has ended, and the list pauses", {end1}, "behind 1"},
        {"the pause is over", {end1, goOn}, "inside, past 1"},
        {"the item goes on from another place", {end1, goOn, seek1}, "inside"},
        {"the one that follows has a start time", {end1, await2}, "behind 1, for 2"},
        {"a client pauses or stops there", {end1, await2, stop}, "behind 1, for 2 once started"},
        {"a client starts the list", {end1, await2, order, endWait, goOn, run}, "inside, past 1"},
        {"a client sends it to the awaited one",
         {end1, await2, order, send2},
         "inside, past 1, for 2 once started as sent"},
        {"a client sends it elsewhere", {end1, await2, send1}, "inside, past 1"},
        {"the start time comes", {end1, await2, start1, enter2, run}, "inside, past 1"},
        {"the list waits anew", {end1, await2, send2, await2}, "inside, past 1, for 2 as sent"},
        {"it waits on the next one, unseen", {await2, hide2, enter2}, "inside, for 2, hides 2, silent"},
        {"a client stops it there", {await2, hide2, stop}, "inside, for 2 once started"},
        {"another one comes on air", {await2, hide2, enter1}, "inside, for 2"},
        {"it runs", {await2, hide2, endWait, run}, "inside"},
        {"the list ends", {await2, endList}, "ended"},
        {"it ends and rewinds", {await2, rewind}, "rewinds"},
        {"only a step leads on from an end", {endList, goOn}, "ended"},
        {"its last item is removed", {send2, lose2}, "ended, passed 1"},
        {"and the one before that", {endList, lose2, lose1}, "ended"},
        {"an item is removed, and what follows is awaited", {send2, leave2}, "inside, passed 1"},
        {"and the one before that", {send2, leave2, lose1}, "inside"},
        {"the time of what waits unseen has come", {end1, leave2, hide2, run}, "behind"},
        {"the same before it has played", {fill, lose2}, "begins"},
        {"it was sent to what can't be opened", {send2, miss2}, "inside, missed 2"},
        {"and is sent elsewhere", {send2, miss2, send1}, "inside"},
    };
    for (const auto& [what, events, stands] : cases) {
        Standing now;
        for (const Event& event : events) event(now);
        EXPECT_EQ(Tell(now), stands) << what;
    }
}

TEST_F(StandingTest, GoesBackWhenItCantBeSent) {
    // What has changed since the sending stays, and the rest goes back. In the second row the
    // place remains "ended", while the wait for 2, which the sending had dropped, returns. In the
    // third the place is "begins" again, while the new wait remains.
    const struct {
        const char* what;
        std::vector<Event> before, meanwhile;
        const char* stands;
    } cases[] = {
        {"nothing else has happened", {end1, await2, order, miss2}, {}, "behind 1, for 2 once started, missed 2"},
        {"a handler has ended the list", {end1, await2}, {endList}, "ended, past 1, for 2"},
        {"a command has it wait", {fill}, {await2}, "begins, for 2"},
    };
    for (const auto& [what, events, meanwhile, stands] : cases) {
        Standing now;
        for (const Event& event : events) event(now);
        // Send returns how the list stood before it. TakeBack gets that only after the events in
        // between, so it has to tell their changes from those of the sending.
        const Standing before = now.Send(one, Stretch(one));
        for (const Event& event : meanwhile) event(now);
        now.TakeBack(before);
        EXPECT_EQ(Tell(now), stands) << what;
    }
}
