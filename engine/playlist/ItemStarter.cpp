#include "playlist/ItemStarter.h"

#include <nolvaret/Text.h>

#include "foundation/TextTools.h"
#include "packer/IZPackerImpl.h"
#include "playlist/ListOptions.h"
#include "playlist/PlaylistParts.h"
#include "proptree/TypedAccess.h"
#include "readers/OpenTargets.h"

namespace nolvaret {

using Item = ItemList::Item;

constexpr int kTriesWhileServersDie = 4;

StartedItem::StartedItem(const Item& item) : record_(item ? item->Record() : nullptr) {
    if (item && record_->use.Begin(IsDeliveringThread(item->InnerObject().Get()))) item_ = item;
}

StartedItem ItemStarter::StartItem_I(Item item, From from, double position, bool wraps, When when) {
    for (int32_t attempts = -1; item; --attempts) {
        {
            ListHold hold(list_.locks, LockMode::Read, "StartItem_I");
            if (!hold || item == list_.items.Background()) return {};
            if (attempts < 0) attempts = list_.items.Count();
        }
        if (attempts == 0) return {};
        const bool isPassedOver = item->TakeTimedOut() && when == When::InTurn;
        if (StartedItem started(isPassedOver ? nullptr : item); started) {
            HRESULT hr = Z_E_PEER_FAILED;
            // A server may die for reasons of its own, which shouldn't cost the item.
            for (int tries = 0; hr == Z_E_PEER_FAILED && tries < kTriesWhileServersDie; ++tries)
                hr = IsUsedByCurrent(item, from, when) ? S_OK : TryStart(item, from, position);
            if (SUCCEEDED(hr)) return started;
            started = {};
            item->SetTimedOut(when == When::Ahead && hr == Z_E_TIMEOUT);
            ReportOpenFailure(item, hr);
        }

        ListHold hold(list_.locks, LockMode::Read, "StartItem_I");
        if (!hold) return {};
        item = list_.items.FindNextPlayable(item, wraps);
        if (!item || item != list_.items.Current() || list_.items.Count() < 2) continue;
        eZState state = eZS_Closed;    // round the list and back to what plays
        item->ObjectStateGet(&state);
        return state <= eZS_Closed ? StartedItem() : StartedItem(item);
    }
    return {};
}

// Whether the item's object plays for the current item, or waits for it where a stop has left it.
bool ItemStarter::IsUsedByCurrent(const Item& item, From from, When when) const {
    if (from == From::WhereItIs || item->IsCommand() || item->IsEmptyPlaylistItem()) return false;
    const Item current = list_.items.Current();
    if (when != When::Ahead) return list_.IsPlaying() && IsCurrentItem(current, item->Identity());
    return IsCurrentItem(current, item->Identity()) || (current && IsSameItem(current->Identity(), item->Identity()));
}

StartedItem ItemStarter::StartBreak(const Item& item, double position, When when) {
    const bool isInUse = IsUsedByCurrent(item, From::Start, when);
    if ((isInUse && when == When::Ahead) || (item->TakeTimedOut() && when == When::InTurn)) return {};
    StartedItem started(item);
    if (!started) return {};
    if (isInUse) {    // the switch seeks an object that it shares with the leaving item
        if (item == list_.GetPlayingItem(false)) item->ItemFilePosSet(position + ToSeconds(item->Range().in));
        return started;
    }
    const HRESULT hr = TryStart(item, position > 0 ? From::Position : From::Start, position);
    item->SetTimedOut(when == When::Ahead && hr == Z_E_TIMEOUT);
    return SUCCEEDED(hr) ? std::move(started) : StartedItem();
}

void ItemStarter::Restart(const Item& item, double position) {
    TryStart(item, position > 0 ? From::Position : From::Start, position);    // it has been running until now
}

void ItemStarter::ReportOpenFailure(const Item& item, HRESULT why) {
    if (item->IsCommand() || item->IsEmptyPlaylistItem()) return;
    if (list_.owner.Output().IsStopping()) return;    // it is being closed with the list
    ++pendingFailureEvents_;
    list_.locks.WhenFree([this, item, why] {
        --pendingFailureEvents_;
        const std::string code = FormatText("0x%08X", static_cast<unsigned>(why));
        list_.owner.FireListEvent(ToUtf8(item->Path()), "openfailed", code, item->Identity());
    });
}

HRESULT ItemStarter::TryStart(const Item& item, From from, double position) {
    if (item->IsEmptyPlaylistItem()) return E_FAIL;
    const uint64_t changes = item->Record()->cue.Changes();    // first: the list may turn round at any time
    const double rate = list_.owner.PlaybackRate();
    item->FollowRate(list_.Rate());
    // What another object sends runs on while the item waits for its turn.
    if (IsObjectUrl(ToUtf8(item->Path())) || from == From::Position)
        item->ItemFilePosSet(position + ToSeconds(item->Range().in));

    eZState before = eZS_Closed;
    item->FileStateGet(&before, nullptr);
    const Z_AV_PROPS wanted = list_.owner.Output().Formats().GetSlot(eZFT_Convert);
    item->FormatVideoSet(eZFT_Convert, &wanted.vidProps);
    item->FormatAudioSet(eZFT_Convert, &wanted.audProps);
    const int64_t duration = item->GetItemPlayDuration();
    const HRESULT hr = item->ItemFilePlayStart();
    if (FAILED(hr)) return hr;
    if (item->GetItemPlayDuration() != duration) TakeNewDuration(item);

    // What was opened just now stands at its in point; a nested list keeps its position.
    const bool isFresh = hr == S_OK && before <= eZS_Closed && !item->IsPlaylistItem();
    if (isFresh && from != From::Position && rate > 0) item->Record()->cue.MarkAtStart(changes);
    if (from == From::Start) item->CueToStart(list_.Rate());
    // A nested list whose direction was reversed may have ended where it stood, before the seek above.
    return item->IsPlaylistItem() ? item->ItemFilePlayStart() : S_OK;
}

// A document need not give durations: the offsets and start times behind the item follow when it is open.
void ItemStarter::TakeNewDuration(const Item& item) {
    ItemList& items = list_.items;
    ListHold hold(list_.locks, LockMode::Write, "TakeNewDuration");
    if (!hold) return;
    if (const int32_t index = items.IndexOf(item); index >= 0) {
        items.ListChanged(item, index < items.IndexOf(items.Current()));
    } else {    // a break
        for (const Item& owner : {items.Current(), items.Next()})
            if (items.IndexOf(owner) >= 0) items.ListChanged(owner, false);
    }
    list_.owner.NotifyContainer_I();
}

// ---- Current and next ----

void ItemStarter::InitCur(const Item& item) {
    if (!item || item->IsCommand()) return;
    if (StartedItem started = StartItem_I(item, From::Start)) list_.items.SetCurrent(started.Get());
}

void ItemStarter::InitNext(const Item& item) {
    if (item) list_.locks.WhenFree([this, item] { PrepareNext(item); });
}

// Outside any step: the list may move on meanwhile.
void ItemStarter::PrepareNext(const Item& item) {
    if (!IsNeeded(item) && !KeepsItemsOpen()) return Deactivate(item, false);
    if (list_.items.Current() == item) return;
    StartedItem started;
    if (PropsGetIntByName(list_.owner.Tree().FindPropsNode("object"), list_options::kInitNext.path,
                          list_options::kInitNext.absent) != 0) {
        started = StartItem_I(item, From::Start, 0, true, When::Ahead);
        if (!started) return;
    }
    if (started.Get() != item && !item->IsLiveItem()) {
        ListHold hold(list_.locks, LockMode::Write, "InitNext");
        if (hold && list_.items.Next() == item) list_.items.SetNext(started.Get());
    }
    const Item last = started ? started.Get() : item;
    started = {};
    Deactivate(last, false);
    list_.breaks.Prepare();
}

void ItemStarter::InitNextLater(const Item& item) {
    const PropertyTree& options = list_.owner.Tree();
    const int32_t atRoot = ReadOption(options, list_options::kInitNextDelay);
    const int32_t delay = GetNodeAttribute(options.FindPropsNode("object"), list_options::kInitNextDelay.path, atRoot);
    list_.Later(std::chrono::milliseconds(delay), [this, item] { InitNext(item); });
}

// ---- Closing ----

bool ItemStarter::KeepsItemsOpen() { return ReadOption(list_.owner.Tree(), list_options::kInitNext, "object") > 1; }

bool ItemStarter::IsNeeded(const Item& item) const {
    const Item current = list_.items.Current();
    for (const Item& needed : {current, GetActiveItemRef(current), list_.items.Next()})
        if (needed && IsSameItem(item->Identity(), needed->Identity())) return true;
    return list_.breaks.IsPrepared(item);
}

void ItemStarter::PlaylistItemDeactivate(const Item& item, bool hasLeft) {
    if (item) list_.locks.WhenFree([this, item, hasLeft] { Deactivate(item, hasLeft); });
}

void ItemStarter::DeactivateLater(const Item& item) {
    if (item) list_.Later({}, [this, item] { Deactivate(item, false); });
}

void ItemStarter::Deactivate(const Item& item, bool hasLeft) {
    if (KeepsItemsOpen() && !hasLeft) return;
    CloseUnneeded(item, hasLeft);
    if (!hasLeft) return;    // its breaks are closed as they are left
    for (const BreakList::Entry& entry : item->Breaks().Entries()) CloseUnneeded(entry.item, true);
}

void ItemStarter::BreakItemDeactivate(const Item& item, bool hasLeft) {
    list_.locks.WhenFree([this, item, hasLeft] { CloseUnneeded(item, hasLeft); });
}

void ItemStarter::CloseUnneeded(const Item& item, bool hasLeft) {
    auto again = list_.UnlessGone([this, item, hasLeft] { CloseUnneeded(item, hasLeft); });
    if (list_.owner.Output().Transition().AfterTransitionFrom(item->InnerObject().Get(), std::move(again))) return;
    const std::shared_ptr<ObjectRecord> record = item->Record();
    {
        ListHold hold(list_.locks, LockMode::Read, "PlaylistItemDeactivate");
        if (!hold || IsNeeded(item) || !record->use.BeginClose()) return;
    }
    ListLocks::Closing waiting(list_.locks);    // also for a live source to stop
    if (item->IsLiveItem() && !hasLeft) {
        if (auto live = item->InnerObject().As<IZFile>()) live->FilePlayStop(0);
    } else {
        item->CloseItem();
    }
    record->use.EndClose();
}

HRESULT ItemStarter::CloseItem(const Item& item, bool full) {
    if (!item) return E_POINTER;
    ListLocks::Closing waiting(list_.locks);
    item->Breaks_Close(full);
    return item->CloseItem(full);
}

}    // namespace nolvaret
