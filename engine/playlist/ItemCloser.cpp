#include "playlist/ItemCloser.h"

#include <algorithm>

#include "packer/IZPackerImpl.h"
#include "platform/system/ComCall.h"
#include "platform/system/WorkPool.h"
#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {

using Item = ItemList::Item;

namespace {

constexpr std::chrono::seconds kStaysOpen{1};    // what a wait has opened, for the step behind it
constexpr std::chrono::seconds kTurnsBack{5};    // what the list has turned away from

// Also those of its breaks.
std::vector<ComPtr<IUnknown>> ObjectsOf(const Item& item) {
    std::vector<ComPtr<IUnknown>> objects{item->InnerObject()};
    for (const BreakList::Entry& entry : item->Breaks().Entries()) objects.push_back(entry.item->InnerObject());
    return objects;
}

// A client that has a frame of the item or its breaks doesn't return.
bool HasKeptFrame(const Item& item) {
    return std::ranges::any_of(ObjectsOf(item),
                               [](const ComPtr<IUnknown>& object) { return object && IsKeptByClient(object.Get()); });
}

// The same for what a nested list plays: its close would wait for that.
bool IsHeldUpInside(const Item& item) {
    const auto list = item->InnerObject().As<IZPlaylist>();
    int32_t count = 0;
    if (list) list->PlaylistGetCount(&count, nullptr);
    ComPtr<IZItem> entry;
    while (--count >= 0) {
        if (FAILED(list->PlaylistGetByIndex(count, nullptr, nullptr, entry.Put()))) continue;
        const Item inner = CCoZItem::Of(entry.Get());
        if (HasKeptFrame(inner) || IsHeldUpInside(inner)) return true;
    }
    return false;
}

}    // namespace

bool ItemCloser::IsNeeded(const Item& item) const {
    if (item->Record()->startsSoon > 0 || KeepsReady(item)) return true;
    const std::vector<Item> coming = list_.outlook.IsAtRest() ? std::vector<Item>() : list_.outlook.FindComing();
    return std::ranges::find(coming, item) != coming.end();
}

bool ItemCloser::KeepsReady(const Item& item) const {
    if (list_.outlook.IsAtRest()) return false;
    const Item current = list_.items.Current();
    for (const Item& needed : {current, ActiveForm(current), list_.items.Next(), list_.starter.Reserve(),
                               list_.items.Background(), list_.play.Missed()})
        if (needed && IsSameItem(item->Identity(), needed->Identity())) return true;
    return list_.breaks.IsPrepared(item);
}

bool ItemCloser::KeepsItemsOpen() { return ReadOption(list_.owner.Tree(), list_options::kInitNext, "object") > 1; }

void ItemCloser::PlaylistItemDeactivate(const Item& item, bool hasLeft) {
    if (item) list_.locks.WhenFree([this, item, hasLeft] { Deactivate(item, hasLeft); });
}

void ItemCloser::BreakItemDeactivate(const Item& item, bool hasLeft) {
    list_.locks.WhenFree([this, item, hasLeft] { CloseUnneeded(item, hasLeft); });
}

void ItemCloser::DeactivateLater(const Item& item) {
    if (item) list_.Later({}, [this, item] { Deactivate(item, false); });
}

void ItemCloser::Deactivate(const Item& item, bool hasLeft) {
    if (KeepsItemsOpen() && !hasLeft) return;
    CloseUnneeded(item, hasLeft);
    if (!hasLeft) return;    // its breaks are closed as they are left
    for (const BreakList::Entry& entry : item->Breaks().Entries()) CloseUnneeded(entry.item, true);
}

void ItemCloser::DeactivateBehindTurn(const Item& item) {
    if (!item) return;
    item->Record()->cue.MarkStale();    // it waits at the end where it would begin in the other direction
    list_.Later(kTurnsBack, [this, item] { item->IsBreak() ? CloseUnneeded(item, false) : Deactivate(item, false); });
}

void ItemCloser::KeepOpenAWhile(const Item& item) {
    ++item->Record()->delays;    // a close that was put off is that of an earlier opening
    auto close = [this, item] {
        if (item->IsBreak())
            CloseUnneeded(item, false);
        else if (item->Times().index >= 0)    // else the one who removes it closes it, and may be about to
            Deactivate(item, false);
    };
    ComCall([&] {    // without memory it stays open until its turn: destructors call this
        list_.Later(kStaysOpen, close);
        return S_OK;
    });
}

// Open, and not shown yet. It would take a second to call its sender again.
bool ItemCloser::IsWaitingFeed(const Item& item) const {
    return item->Record()->cue.IsAtStart() && list_.outlook.IsOpen(item) &&
           Outlook::IsRemote(NestedList::SourceOf(item));
}

// What a client changes he may take back at once, so a feed that has become ready stays open for some seconds. So does
// one for as long as its turn is near, as in a short loop.
void ItemCloser::CloseUnneeded(const Item& item, bool hasLeft, bool isLate) {
    // A step is just leaving it, perhaps with a transition. That step closes it.
    if (list_.switcher.IsOnAir(item)) return;
    auto again = list_.UnlessGone([this, item, hasLeft, isLate] { CloseUnneeded(item, hasLeft, isLate); });
    if (list_.owner.Output().Transition().AfterTransitionFrom(item->InnerObject().Get(), std::move(again))) return;
    const std::shared_ptr<ObjectRecord> record = item->Record();
    const bool isFeed = !hasLeft && ((!isLate && IsWaitingFeed(item)) || list_.outlook.ComesSoon(item));
    uint64_t plan = 0;
    std::shared_ptr<void> use;    // others wait for its end, so that comes even if the closing fails
    {
        ListHold hold(list_.locks, LockMode::Read, "PlaylistItemDeactivate");
        if (!hold || IsNeeded(item)) return;
        if (isFeed) {
            list_.Later(kTurnsBack, [this, item, record, number = ++record->delays] {
                if (record->delays == number) CloseUnneeded(item, false, true);
            });
            return;
        }
        plan = record->use.PlanClose();
        // It is just being closed until its next turn, and its plug-ins don't leave with that.
        if (plan == 0 && hasLeft && record->use.IsClosing())
            list_.Later(kStaysOpen, [this, item] { CloseUnneeded(item, true); });
        if (plan == 0) return;
        use = {nullptr, [record, plan](void*) { record->use.EndClose(plan); }};
    }
    auto close = [item, hasLeft, record, plan, use = std::move(use)] {
        if (!record->use.BeginClose(plan)) return;
        const ClosingScope closing({item->InnerObject()});
        hasLeft ? item->CloseItem() : item->RestItem();
    };
    // A client's callback that has its last frame may be waiting for this thread, or ask the list for the item again.
    // What another list has on air isn't closed, and its frames don't end.
    const bool isFree =
        list_.starter.PlaysElsewhere(item) || !(IsStillOut(item->InnerObject().Get()) || IsHeldUpInside(item));
    if (isFree) return close();
    QueueWork([item, close = std::move(close)] {
        AwaitReturn(item->InnerObject().Get());
        close();
    });
}

void ItemCloser::CloseItem(const Item& item, bool full) {
    if (!item) return;
    auto close = [item, full] {
        const ClosingScope closing(ObjectsOf(item));
        item->Breaks_Close(full, true);
        item->CloseItem(full);
    };
    if (full && IsHeldUp(item))
        QueueWork(close);
    else
        close();
}

// Whether its close would have to wait for an opening, or for a client that doesn't return with its frame.
bool ItemCloser::IsHeldUp(const Item& item) {
    if (item->Phase() == ePP_Opening) return true;
    return !list_.starter.PlaysElsewhere(item) && HasKeptFrame(item);    // else it isn't closed
}

void ItemCloser::RestItem(const Item& item, bool pluginsLeave) {
    if (!item) return;
    const ClosingScope closing(ObjectsOf(item));
    item->Breaks_Close(false, pluginsLeave);
    item->RestItem(pluginsLeave);
}

}    // namespace nolvaret
