#include "playlist/NextItem.h"

#include <nolvaret/BStr.h>

#include "playlist/ListRules.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

// What is left to do when the list lock is free.
struct NextItem::Leftovers {
    Item unneeded[2], toPrepare;
};

// ---- The end of an item ----

HRESULT NextItem::PlaylistNext(IUnknown* source, bool endList) {
    Leftovers left;
    HRESULT hr;
    {
        auto isOver = [&] {    // a closed list that plays inside an item still has its slots
            return list_.owner.ListState() <= eZS_Closed || !IsCurrentItem(list_.items.Current(), source);
        };
        ListHold hold(list_.locks, LockMode::Write, "PlaylistNext", isOver);
        if (!hold || isOver()) return Z_E_INDEX;
        hr = MoveOn(endList, &left);
    }
    list_.starter.DeactivateLater(left.unneeded[0]);
    if (hr != S_FALSE) list_.PrepareRepeat();
    return hr;
}

HRESULT NextItem::MoveOn(bool endList, Leftovers* left) {
    const ListRules rules(list_.owner.Tree());
    const Item current = list_.items.Current();
    if (list_.owner.ListState() == eZS_Running) {
        const Halt pause(current, "pause_out");
        if (pause || rules.onNext == ListRules::PauseOut) return list_.play.PauseAtEnd(pause.seconds), S_FALSE;
    }
    if (endList || IsLast(rules)) return EndList(rules, left);

    if (rules.out > 0 && !list_.items.FindNextPlayable(current, false))
        list_.items.SetLoopCount(list_.items.LoopCount() + 1);
    const Item next = list_.items.FindNextPlayable(current, true);
    const HRESULT hr = NextItemCore(next, {.given = next == current, .wraps = Loops(rules)});
    if (FAILED(hr)) return EndList(rules, left);
    PauseOrStopAt(rules, current);
    return hr;
}

bool NextItem::Loops(const ListRules& rules) const {
    return rules.loops || rules.out > ToSeconds(list_.timecode.ListTime());
}

bool NextItem::IsLast(const ListRules& rules) const {
    const Item current = list_.items.Current();
    if (list_.items.FindNextPlayable(current, false)) return false;
    return !Loops(rules) || (list_.items.Count() == 1 && (rules.isDynamic || current->IsEmptyPlaylistItem()));
}

HRESULT NextItem::EndList(const ListRules& rules, Leftovers* left) {
    const Item current = list_.items.Current();
    const Item background = list_.play.StartBackground(nullptr);
    list_.owner.SetListState(eZS_Stopped);
    list_.switcher.SwitchWithTransition(current, background);
    if (rules.isDynamic) {
        if (list_.items.Next() == current) list_.items.SetNext(nullptr);
        list_.items.SetCurrent(nullptr);
        RemovePlayed(current);
        left->unneeded[0] = current;
    }
    return PLAYLIST_E_END;
}

void NextItem::PauseOrStopAt(const ListRules& rules, const Item& left) {
    const Item playing = list_.GetPlayingItem(false);
    if (!playing || !list_.IsPlaying()) return;
    const Halt pause(playing, "pause_in"), stopIn(playing, "stop_in"), stopOut(left, "stop_out");
    if (pause || rules.onNext == ListRules::PauseIn) list_.play.SetPlayState_I(pause.seconds);
    if (stopIn.endless || stopOut.endless || rules.onNext == ListRules::Stop)
        list_.play.Stop(0);
    else if (stopIn || stopOut)
        list_.play.Stop(stopIn.seconds + stopOut.seconds);
}

// ---- To another item ----

HRESULT NextItem::NextItemCore(Item target, Where where) {
    if (!target) return E_POINTER;
    if (IsCurrentAlready(target)) return GoOnWithCurrent(target, where);
    if (HRESULT hr = ExecuteCommands(&target); hr != S_OK || !target) return hr;

    using From = ItemStarter::From;
    const From from = where.seconds > 0 ? From::Position : From::Start;
    StartedItem started = list_.starter.StartItem_I(target, from, where.seconds, where.wraps);
    if (!started || started.Get()->IsEmptyPlaylistItem()) return E_FAIL;
    return PutOnAir(started, where);
}

bool NextItem::IsCurrentAlready(const Item& target) const {
    const Item current = list_.items.Current();
    if (!current || target->IsEmptyPlaylistItem()) return false;
    return target == current || (list_.IsPlaying() && current->GetActiveItem() == target);
}

HRESULT NextItem::GoOnWithCurrent(const Item& target, Where where) {
    const Item current = list_.items.Current();
    const bool returns = current != target;    // from a command that stood for it
    if (where.given || returns)
        target->ItemFilePosSet(where.seconds < 0 ? where.seconds : where.seconds + ToSeconds(target->Range().in));
    if (!list_.IsPlaying()) return S_OK;

    // Without the lock, unless the caller has it: this may take a while.
    StartedItem inUse(target);
    target->ItemFilePlayStart(target->IsPlaylistItem());
    ListHold hold(list_.locks, LockMode::Write, "NextItemCore");
    if (!hold || list_.items.Current() != current) return Z_E_INDEX;
    const HRESULT hr = SwitchTo(target);
    return FAILED(hr) ? hr : S_OK;
}

// Who hears of the switch finds the new item current, and may move the list on. S_FALSE: somebody has.
HRESULT NextItem::SwitchTo(const Item& item) {
    const Item previous = list_.items.Current();
    list_.items.SetCurrent(item);
    if (!list_.IsPlaying()) {
        if (previous && previous != item) previous->Cue().LeavesAir();    // it was to begin where somebody had sent it
        return S_OK;
    }
    const HRESULT hr = list_.switcher.SwitchWithTransition(previous, item);
    if (FAILED(hr)) list_.items.SetCurrent(previous);
    return hr;
}

// Leaves the first item behind the commands, or nothing when one of them has moved the list.
HRESULT NextItem::ExecuteCommands(Item* target) {
    for (int32_t seen = 0; (*target)->IsCommand() && list_.IsPlaying(); ++seen) {
        const Item command = std::exchange(*target, nullptr);
        const HRESULT result = ExecuteCommand(command);

        ListHold hold(list_.locks, LockMode::Write, "NextItemCore");
        if (!hold) return Z_E_INDEX;
        const Item current = list_.items.Current();
        const Item held = GetActiveItemRef(current);
        if (result == PLAYLIST_S_STAY && list_.items.IndexOf(held) >= 0) {    // else it was removed
            command->SetActive(held);
            list_.items.SetCurrent(command);
            return S_FALSE;
        }
        const Item after = list_.items.FindNextPlayable(command, list_.IsLoop());
        if (command != current && list_.owner.Tree().Get("dynamic", false)) RemovePlayed(command);
        if (result == PLAYLIST_E_MOVED) return S_OK;
        // Commands alone would go round for ever.
        if (!after || after == command || seen >= list_.items.Count()) return PLAYLIST_E_NO_NEXT;
        *target = after;
    }
    return S_OK;
}

HRESULT NextItem::ExecuteCommand(const Item& command) {
    BStr name;
    command->ItemCommandGet(name.Put(), nullptr, nullptr);
    list_.owner.FireListEvent(name.Utf8(), "playlist-command", {}, command->Identity());
    if (executing_.exchange(true)) return S_OK;
    const HRESULT hr = command->ItemCommandExecute(list_.owner.Identity());
    executing_ = false;
    return hr;
}

void NextItem::RemovePlayed(const Item& item) {
    const int32_t index = list_.items.IndexOf(item);
    if (index < 0) return;
    list_.items.Remove(index);
    list_.items.ListChanged(nullptr, false);
}

HRESULT NextItem::PutOnAir(const StartedItem& started, Where where) {
    const Item& item = started.Get();
    Leftovers left;
    {
        ListHold hold(list_.locks, LockMode::Write, "NextItemCore");
        if (!hold) return Z_E_INDEX;
        const Item previous = list_.items.Current();
        if (list_.items.IndexOf(item) < 0) {    // removed while it was being started
            left.unneeded[0] = item;
        } else {
            const HRESULT hr = MakeCurrent(item, where);
            if (FAILED(hr)) return hr;
            left = hr == S_OK ? SettleNext(previous) : Leftovers{{previous, item}, {}};
        }
    }
    list_.starter.DeactivateLater(left.unneeded[0], left.unneeded[1]);
    list_.starter.InitNextLater(left.toPrepare);
    return S_OK;
}

HRESULT NextItem::MakeCurrent(const Item& item, Where where) {
    const Item previous = list_.items.Current();
    // No other one could be started, or a command has held its last picture.
    if (GetActiveItemRef(previous) == item)
        item->ItemFilePosSet(where.seconds < 0 ? where.seconds : where.seconds + ToSeconds(item->Range().in), false);
    if (item == previous) return item->IsPlaylistItem() ? item->ItemFilePlayStart(true) : S_OK;
    const HRESULT hr = SwitchTo(item);
    if (SUCCEEDED(hr) && previous && list_.owner.Tree().Get("dynamic", false)) RemovePlayed(previous);
    return hr;
}

// Chooses who follows the new current item.
NextItem::Leftovers NextItem::SettleNext(const Item& previous) {
    const Item current = list_.items.Current(), next = list_.items.Next();
    Item following = list_.items.FindNextPlayable(current, true);
    if (following == current) following = nullptr;
    list_.items.SetNext(following);

    Leftovers left;
    for (int i = 0; const Item& item : {previous, next})
        if (item && item != current && item != following) left.unneeded[i++] = item;
    if (!following || following == next) return left;
    // Two items that take turns: the one that has just ended is still open.
    if (following == previous && !following->IsEmptyPlaylistItem()) {
        following->CueToStart(list_.Rate());
    } else {
        left.toPrepare = following;
    }
    return left;
}

}    // namespace nolvaret
