#include "playlist/ItemCalls.h"

#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

HRESULT ItemCalls::SendTo(IUnknown* item, double position, double preroll) {
    const StandBy::Move move(list_.standBy);
    const double time = position == 0 ? list_.position.FirstPicture() : position;
    if (HRESULT hr = list_.position.OpenTarget(item, -1, time); FAILED(hr)) return hr;
    NestedList::OwnPlace place(list_);
    const HRESULT hr = list_.play.SendSince(move.begin, [&] { return list_.position.PlaylistPosSet_I(item, time); });
    if (FAILED(hr)) return hr;
    place.Keep();
    list_.outer.Move(
        [this, preroll](IZContainer_I& outer) { outer.ItemPosSet_I(list_.owner.Identity(), -1, preroll); });
    return S_OK;
}

HRESULT ItemCalls::Play(IUnknown* item, bool byClock) {
    const StandBy::Move move(list_.standBy);
    if (HRESULT hr = PlayHere(item, byClock); hr != S_OK) return FAILED(hr) ? hr : S_OK;
    list_.outer.Move([this, byClock](IZContainer_I& outer) { outer.ItemPlay_I(list_.owner.Identity(), byClock); });
    return S_OK;
}

// S_FALSE: the clock passes it over.
HRESULT ItemCalls::PlayHere(IUnknown* item, bool byClock) {
    const bool isItem = static_cast<bool>(QueryFor<IZItem>(item));    // else a nested list, which has its position
    const double time = isItem ? 0 : -1;
    if (HRESULT hr = list_.position.OpenTarget(item, -1, time, ListPosition::Reason::Start); FAILED(hr)) return hr;
    NestedList::OwnPlace place(list_);
    ApiHold api(list_.locks, "ItemPlay_I");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    if (list_.items.Count() == 0) return Z_E_INDEX;    // closed meanwhile
    if (byClock && list_.items.PassesOver(item, false)) return S_FALSE;
    const Item current = list_.items.Current();
    const bool isSame =
        current && (isItem ? IsSameObject(current->Identity(), item) : IsSameItem(current->Identity(), item));
    // The list waits behind it for another one's start time: then it plays once more.
    const bool isOver = isSame && list_.play.FindAwaited() && list_.play.StandsBehind(current);
    if (isOver && !isItem) ++current->Record()->seeks;
    const bool isCurrent = isSame && !isOver && (isItem || !current->IsInBreak());
    const Item awaited = isCurrent ? Item() : list_.items.FindListItem(item);
    const bool endsWait = list_.play.HasAwaited(awaited);
    const History::Moment before = History::Now();
    if (HRESULT hr = isCurrent ? S_OK : list_.position.PlaylistPosSet_I(item, time, ListPosition::Reason::Start);
        FAILED(hr))
        return hr;
    list_.play.ForgetMissed();
    // A new list that plays backwards would begin with its last item.
    if (isCurrent && !byClock && list_.play.HasNeverPlayed()) list_.play.ForgetEnd();
    if (isCurrent && !byClock) list_.play.EndWaitFor(current);
    if (byClock && isCurrent) list_.play.AwaitStart(nullptr);             // or its own start time would be used up
    const bool isHalted = list_.history.Has(History::Ordered, before);    // by a command at its very start
    using enum PlayControl::Cause;
    const HRESULT hr = isHalted ? S_OK : list_.play.SetPlayState_I(-1, byClock ? StartTime : Client);
    if (FAILED(hr)) return hr;
    place.Keep();
    if (endsWait && !byClock) list_.play.MarkBegun(awaited);
    return S_OK;
}

HRESULT ItemCalls::GiveNews(IUnknown* item, const char16_t* path, const char16_t* params) {
    const Item given = CCoZItem::Of(item);
    const std::optional<Item> coming = list_.next.FindComingBehind(given);
    const bool wasOnAir = given == WithoutCommand(list_.items.Current()) || given == list_.play.FindOnAir();
    if (!coming && (!wasOnAir || !NestedList::HasEndedOnAir(list_))) return S_FALSE;
    const Item following = coming ? *coming : NestedList::FindFilmBehind(list_);
    if (!following) return E_ABORT;
    if (following != given) return following->FileNameSet(path, params);
    given->MarkLeft();    // they are for its next turn
    return S_FALSE;
}

HRESULT ItemCalls::FollowChange(IUnknown* item) {
    if (const Item task = CCoZItem::Of(item)) list_.scheduler.MoveTask(task.Get(), ScheduledStarts::OfTask(task));
    std::vector<Item> unknown;    // other films, which take what follows elsewhere once their length is known
    {
        ListHold hold(list_.locks, LockMode::Write, "ItemChanged_I");
        if (!hold) return Z_E_LOCK_GIVEN_UP;
        for (const Item& changed : EntriesOf(list_.items, item)) {
            list_.items.ListChanged(changed, true);
            if (changed->IsPlaylistItem()) changed->Record()->opening.Forget();    // it may have something to play
            const bool isFilm = !changed->IsPlaylistItem() && !changed->IsCommand();
            if (isFilm && changed->LacksLength()) unknown.push_back(changed);
        }
    }
    if (ReadOption(list_.owner.Tree(), list_options::kCheckAtAdd, "object"))
        for (const Item& film : unknown) list_.Later({}, [this, film] { list_.lengths.LearnOne(film, false); });
    if (list_.WaitsForItsTurn())
        list_.owner.Output().PackerDeliveriesAbort_I();    // the picture that waits may lie behind its end now
    list_.play.EndVainWait();
    list_.breaks.Prepare();
    list_.outer.TellChange();
    return S_OK;
}

HRESULT ItemCalls::FollowSkip(IUnknown* item) {
    // First: a list around this one that waits for the item hears of it once this one has left that.
    ApiHold api(list_.locks, "ItemSkipped_I");
    if (HRESULT hr = FollowChange(item); FAILED(hr)) return hr;
    if (!api) return Z_E_LOCK_GIVEN_UP;
    list_.play.ReviewBeginning();
    const Item current = WithoutCommand(list_.items.Current());
    if (current && current->IsSkipped() && list_.IsPlaying() && NestedList::IsStill(list_)) {
        list_.position.PlaylistPosSet_I(current->Identity(), 0);    // it isn't on air, as the lists around it
        list_.outer.TellChange();                                   // only now no start time counts from it any more
    }
    if (list_.items.Current()) list_.next.SettleNext(nullptr);
    return S_OK;
}

}    // namespace nolvaret
