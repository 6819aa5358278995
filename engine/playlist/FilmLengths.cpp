#include "playlist/FilmLengths.h"

#include <algorithm>
#include <atomic>
#include <future>

#include "platform/system/WorkPool.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

namespace {

constexpr std::chrono::milliseconds kLooksAgain{50};
constexpr size_t kAtOnce = 4;    // films that open beside each other: what is on air needs the disk, too

}    // namespace

// Of the entry and its breaks.
std::vector<Item> FilmLengths::FindUnknown(const Item& owner, bool waits) const {
    std::vector<Item> unknown;
    auto addUnknown = [&](const Item& item) {
        if (item->IsCommand() || item->IsLiveItem() || Outlook::IsRemote(item)) return;
        const PlayRange::Values range = item->Range();
        const ItemOpening::State opening = item->Record()->opening.Get();
        const bool isUnderWay = opening.isUnderWay;
        const ePlayPhase phase = item->Phase();
        // Who waits for a place makes do with the marks: else each film before it would be opened first.
        const bool hasLength = waits ? range.out > range.in : !item->LacksLength();
        const bool isOpen = hasLength || (phase != ePP_Closed && phase != ePP_Failed && !isUnderWay);
        // Its length is known first, and then the list counts it.
        const Item next = list_.items.At(list_.items.IndexOf(owner) + 1);
        const bool isCounted = !next || next->ListOffset() == owner->ListOffset() + owner->ListDuration();
        const bool isMissing = opening.HasJustFailed() || (waits && item->IsBreak() && opening.EndedInVain());
        const bool isKnown = isMissing || (isOpen && (!isUnderWay || (isCounted && !item->IsBreak())));
        if (item->IsPlaylistItem() || !isKnown) unknown.push_back(item);
    };
    addUnknown(owner);
    for (const BreakList::Entry& entry : owner->Breaks().Entries()) addUnknown(entry.item);
    return unknown;
}

void FilmLengths::Learn(const Item& owner, const Item& item, bool waits) {
    const int64_t known = item->GetItemPlayDuration();
    if (const auto list = item->InnerObject().As<IZContainerItem_I>()) {
        list->LengthsLearn_I(waits);
        item->UpdateRange();    // that list tells us only when its locks are free
        if (item->GetItemPlayDuration() != known) item->IsBreak() ? owner->BreakChanged() : TakeNewDuration(item);
        return;
    }
    const std::shared_ptr<ObjectRecord> record = item->Record();
    const bool mayWait = waits && !ListLocks::IsInAnyStep();    // as below
    // Another thread's opening ends when a list around this one closes it, since its turn is still to come.
    for (int tries = 0; tries < (mayWait ? 2 : 1); ++tries) {
        if (StartedItem started(item); started && record->opening.Begin()) {
            const HRESULT hr = list_.starter.TryStart(item, ItemStarter::From::WhereItIs, 0);
            if (item->IsBreak()) owner->BreakChanged();    // first: then others take its length for known
            record->opening.End(hr);
            if (SUCCEEDED(hr))
                record->opening.Restart();
            else
                CountAsMissing(item);
        }
        while (mayWait && Outlook::IsOpening(item)) SleepMillisecond();
        if (record->opening.Get().result != E_ABORT) break;
    }
    list_.closer.Deactivate(item);
    if (item->IsBreak() && item->GetItemPlayDuration() != known) owner->BreakChanged();
}

void FilmLengths::LearnOne(const Item& entry, bool waits) {
    std::vector<Item> unknown;
    if (ListHold hold(list_.locks, LockMode::Read, "LearnOne"); hold) unknown = FindUnknown(entry, waits);
    for (const Item& item : unknown) Learn(entry, item, waits);
}

bool FilmLengths::LearnLength(int32_t* index, int64_t before, bool waits) {
    Item owner;
    std::vector<Item> unknown;
    {
        ListHold hold(list_.locks, LockMode::Read, "LearnLength");
        for (; hold && unknown.empty() && *index < list_.items.Count(); ++*index) {
            owner = list_.items.At(*index);
            if (owner->ListOffset() > before) return false;
            unknown = FindUnknown(owner, waits);
        }
    }
    for (const Item& item : unknown) Learn(owner, item, waits);
    return !unknown.empty();
}

void FilmLengths::LearnAll(bool waits) {
    struct Entries {
        std::vector<Item> owners;
        std::atomic<size_t> next{0};
    };
    const auto entries = std::make_shared<Entries>();
    if (ListHold hold(list_.locks, LockMode::Read, "LearnAll"); hold) entries->owners = list_.items.Items();
    const std::function<void()> learn = [this, entries, waits] {
        for (size_t i = entries->next++; i < entries->owners.size(); i = entries->next++)
            LearnOne(entries->owners[i], waits);
    };
    std::vector<std::future<void>> others;
    if (!ListLocks::IsInAnyStep())    // else they may need its locks
        for (size_t i = 1; i < std::min(entries->owners.size(), kAtOnce); ++i)
            others.push_back(StartWork(list_.UnlessGone(learn)));
    learn();
    for (const std::future<void>& other : others) other.wait();
}

void FilmLengths::LearnLater(const Item& nested, std::chrono::milliseconds delay) {
    list_.Later(delay, [this, nested] {
        const std::unique_lock turn(added_, std::try_to_lock);
        turn ? LearnOne(nested, true) : LearnLater(nested, kLooksAgain);
    });
}

void FilmLengths::LearnLengths(int32_t index) {
    list_.Later({}, [this, index]() mutable {
        if (LearnLength(&index, INT64_MAX, false)) LearnLengths(index);
    });
}

// A document need not give durations: the offsets and start times behind the item follow when it is open.
void FilmLengths::TakeNewDuration(const Item& item) {
    ItemList& items = list_.items;
    const std::vector<ComPtr<IUnknown>> sharers = item->Record()->Items();
    ListHold hold(list_.locks, LockMode::Write, "TakeNewDuration");
    if (!hold) return;
    Item first;    // of the entries that get a length: others play the same film, and had none
    for (const ComPtr<IUnknown>& sharer : sharers) {
        const Item entry = CCoZItem::Of(sharer.Get());
        const int32_t index = entry == item || entry->LacksLength() ? items.IndexOf(entry) : -1;
        if (index < 0) continue;
        entry->UpdateRange();
        if (!first || index < items.IndexOf(first)) first = entry;
    }
    if (first) items.ListChanged(first, items.IndexOf(first) < items.IndexOf(items.Current()));
    if (items.IndexOf(item) < 0)    // a break
        for (const Item& owner : {items.Current(), items.Next()})
            if (items.IndexOf(owner) >= 0) items.ListChanged(owner, false);
    list_.outer.TellChange();
    list_.locks.WhenFree([item] { item->ShareLength(); });    // with other lists, and where it is a break
}

// Then it takes no time, and what follows it starts so much earlier.
void FilmLengths::CountAsMissing(const Item& item, bool isMissing) {
    ItemList& items = list_.items;
    ListHold hold(list_.locks, LockMode::Write, "CountAsMissing");
    if (!hold) return;
    const bool hasChanged = item->Times().isMissing.exchange(isMissing) != isMissing;
    const bool isEntry = items.IndexOf(item) >= 0;    // else a break
    for (const Item& entry : isEntry ? std::vector{item} : std::vector{items.Current(), items.Next()})
        if (items.IndexOf(entry) >= 0) items.ListChanged(entry, false);
    if (hasChanged) list_.outer.TellChange();
}

void FilmLengths::FollowGrowth() {
    for (const Item& item : {list_.items.Current(), list_.items.Next()}) {
        if (item) item->GrownDuration();
        if (item && item->Times().isRecording && !list_.items.IsCounted(item)) TakeNewDuration(item);
    }
}

}    // namespace nolvaret
