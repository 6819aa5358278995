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

constexpr std::chrono::seconds kStaysOpen{5};    // what may be wanted again
constexpr std::chrono::seconds kCloses{1};       // what is just being closed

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

bool ItemCloser::IsNeeded(const Item& item) const { return item->Record()->startsSoon > 0 || Comes(item); }

bool ItemCloser::Comes(const Item& item) const {
    if (KeepsReady(item)) return true;
    if (list_.outlook.IsAtRest()) return false;
    const std::vector<Item> coming = list_.outlook.FindComing(), soon = list_.outlook.FindSoon();
    return std::ranges::find(coming, item) != coming.end() || std::ranges::find(soon, item) != soon.end();
}

bool ItemCloser::KeepsReady(const Item& item) const {
    if (list_.outlook.IsAtRest()) return false;
    const Item current = list_.items.Current();
    for (const Item& needed :
         {current, ActiveForm(current), list_.items.Next(), list_.items.Background(), list_.play.Missed()})
        if (needed && IsSameItem(item->Identity(), needed->Identity())) return true;
    return list_.breaks.IsPrepared(item);
}

bool ItemCloser::KeepsItemsOpen() { return ReadOption(list_.owner.Tree(), list_options::kInitNext, "object") > 1; }

void ItemCloser::Deactivate(const Item& item, bool hasLeft) {
    if (!item) return;
    list_.locks.WhenFree([this, item, hasLeft] {
        // What a client changes he may take back at once, and it would take a second to call its sender again.
        if (!hasLeft && IsWaitingFeed(item)) return KeepOpen(item);
        CloseUnneeded(item, hasLeft);
        if (!hasLeft) return;    // its breaks are closed as they are left
        for (const BreakList::Entry& entry : item->Breaks().Entries()) CloseUnneeded(entry.item, true);
    });
}

void ItemCloser::DeactivateLater(const Item& item) {
    if (item) list_.Later({}, [this, item] { Deactivate(item); });
}

void ItemCloser::KeepOpen(const Item& item) {
    if (!item) return;
    const std::shared_ptr<ObjectRecord> record = item->Record();
    const auto until = ItemOpening::Clock::now() + kStaysOpen;
    record->openUntil = until;
    auto close = [this, item, record, until] {
        if (record->openUntil.load() == until) CloseUnneeded(item, false);    // else it is kept open anew
    };
    ComCall([&] {    // without memory it stays open until its turn: destructors call this
        list_.Later(kStaysOpen, close);
        return S_OK;
    });
}

void ItemCloser::Postpone(const Item& item) {
    if (item) item->Record()->cue.MarkStale();
    KeepOpen(item);
}

// Open, and not shown yet.
bool ItemCloser::IsWaitingFeed(const Item& item) const {
    return item->Record()->cue.IsAtStart() && list_.outlook.IsOpen(item) &&
           Outlook::IsRemote(NestedList::SourceOf(item));
}

void ItemCloser::CloseUnneeded(const Item& item, bool hasLeft) {
    if (!hasLeft && !item->IsBreak() && KeepsItemsOpen()) return;
    // A step is just leaving it, perhaps with a transition. That step closes it.
    if (list_.switcher.IsOnAir(item)) return;
    auto again = list_.UnlessGone([this, item, hasLeft] { CloseUnneeded(item, hasLeft); });
    if (list_.owner.Output().Transition().AfterTransitionFrom(item->InnerObject().Get(), std::move(again))) return;
    const std::shared_ptr<ObjectRecord> record = item->Record();
    uint64_t plan = 0;
    std::shared_ptr<void> use;    // others wait for its end, so that comes even if the closing fails
    {
        ListHold hold(list_.locks, LockMode::Read, "CloseUnneeded");
        if (!hold || KeepsReady(item)) return;    // who takes that place from it looks again
        if (IsNeeded(item)) {
            if (!hasLeft) KeepOpen(item);
            return;
        }
        plan = record->use.PlanClose();
        // It is just being closed until its next turn, and its plug-ins don't leave with that.
        if (plan == 0 && hasLeft && record->use.IsClosing())
            list_.Later(kCloses, [this, item] { CloseUnneeded(item, true); });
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
