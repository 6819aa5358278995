#include "playlist/ListPosition.h"

#include <algorithm>

#include "playlist/ListOptions.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

constexpr double kMargin = 0.003;    // seconds

HRESULT ListPosition::PlaylistGetCount(int32_t* count, double* duration) {
    ListHold hold(list_.locks, LockMode::Read, "PlaylistGetCount");
    if (!hold) return Z_E_LOCK_GIVEN_UP;
    int64_t total = 0;
    for (const Item& item : list_.items.Items()) total += item->ListDuration();
    if (count) *count = list_.items.Count();
    if (duration) *duration = ToSeconds(total);
    return S_OK;
}

HRESULT ListPosition::PlaylistPosGet(int32_t* index, int32_t* nextIndex, double* fileTime, double* listTime) {
    if (index) *index = -1;
    if (nextIndex) *nextIndex = -1;
    if (fileTime) *fileTime = 0;
    if (listTime) *listTime = 0;
    ListHold hold(list_.locks, LockMode::Read, "PlaylistPosGet");
    if (!hold) return Z_E_LOCK_GIVEN_UP;
    const Item current = list_.items.Current();
    if (!current) return S_FALSE;
    const int64_t played = current->PlayPosition();
    if (index) *index = list_.items.IndexOf(current);
    if (nextIndex) *nextIndex = list_.items.IndexOf(list_.items.Next());
    if (fileTime) *fileTime = ToSeconds(played);
    if (listTime) *listTime = ToSeconds(played + current->ListOffset() + list_.items.LoopTime());
    return S_OK;
}

HRESULT ListPosition::PlaylistPosSet(int32_t index, double time) {
    if (HRESULT hr = OpenTarget(nullptr, index, time); FAILED(hr)) return hr;
    ApiHold api(list_.locks, "PlaylistPosSet");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    PropertyTree& options = list_.owner.Tree();
    if (index < 0) {
        const double duration = ToSeconds(list_.items.Duration()), out = ReadOption(options, list_options::kOut);
        if (out > 0) time = std::min(time, out - kMargin);    // no picture that plays begins there
        if (out > 0 && duration > 0 && time > 0) {
            const auto passes = static_cast<int32_t>(std::min(time / duration, 1e9));
            time -= passes * duration;
            list_.items.SetLoopCount(passes);
        }
        return PlaylistPosSet_I(nullptr, std::max(time, 0.0));
    }
    const Item target = list_.items.At(index);
    if (!target) return Z_E_INDEX;
    if (time >= 0 && target->ListOffset() < ToRefTime(ReadOption(options, list_options::kIn)))
        return PLAYLIST_E_BEFORE_IN;
    list_.items.SetLoopCount(0);
    return PlaylistPosSet_I(target->Identity(), std::max(time, 0.0));
}

HRESULT ListPosition::OpenTarget(IUnknown* object, int32_t index, double time) {
    ItemTime target{nullptr, ToRefTime(std::max(time, 0.0))};
    const bool isInStep = list_.locks.IsInStep();
    for (int32_t i = 0; !object && index < 0 && !isInStep && list_.starter.LearnLength(&i, target.time);) {
    }
    if (ListHold hold(list_.locks, LockMode::Read, "OpenTarget"); !hold)
        return S_OK;
    else if (!object && index < 0)
        target = FindItemAt(target.time);
    else
        target.item = object ? list_.items.FindListItem(object) : list_.items.At(index);
    return list_.starter.OpenTarget(target.item, target.time);
}

HRESULT ListPosition::GoToBeginning() {
    int32_t first = 0;
    double time = 0;    // in that item
    if (list_.owner.PlaybackRate() < 0) {
        if (list_.items.Count() == 0) return Z_E_INDEX;
        first = list_.items.Count() - 1;
        const Item last = list_.items.At(first);
        if (last->RateIn(list_.Rate()) < 0) time = ToSeconds(last->GetItemPlayDuration());
    }
    const HRESULT hr = PlaylistPosSet(first, time);
    if (SUCCEEDED(hr)) return hr;
    return PlaylistPosSet(-1, ReadOption(list_.owner.Tree(), list_options::kIn));    // the item begins before that
}

HRESULT ListPosition::PlaylistPosSet_I(IUnknown* object, double time, bool starts) {
    ApiHold api(list_.locks, "PlaylistPosSet_I");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    list_.play.ForgetEnd();
    if (list_.items.Count() == 0 || (time < 0 && !object)) return S_FALSE;
    // A command that skips over the end lets the list end, or begin again: at its last picture the same one would
    // follow.
    const bool isBackwards = list_.owner.PlaybackRate() < 0;
    const bool isOverEnd = isBackwards ? ToRefTime(time) <= 0 : ToRefTime(time) >= list_.items.Duration();
    if (!object && isOverEnd && list_.next.IsExecuting()) return S_FALSE;
    ItemTime goal = object ? ItemTime{list_.items.FindListItem(object), ToRefTime(time)} : FindItemAt(ToRefTime(time));
    if (!goal.item) return Z_E_INDEX;
    // A place in the list is one picture in both directions: 0 would stand for where the item begins, its end.
    if (!object && isBackwards) goal.time = std::max<int64_t>(goal.time, 1);

    const Item current = list_.items.Current();
    if (time < 0) {
        if (goal.item == current) return S_FALSE;
        goal.item->Record()->cue.MarkSeeked();    // a nested list has chosen its position itself
        return list_.next.NextItemCore(goal.item, {.starts = starts});
    }
    if (goal.item == current && !current->IsCommand()) return MoveInCurrent(ToSeconds(goal.time));
    if (goal.item != current && goal.item->IsSkipped())
        goal = {list_.items.FindNextPlayable(goal.item, list_.IsLoop()), 0};
    if (goal.item)
        return list_.next.NextItemCore(goal.item, {.given = true, .seconds = ToSeconds(goal.time), .starts = starts});
    list_.owner.FireListEvent(list_.owner.ListName(), "EOL", {}, list_.owner.Identity());
    list_.play.PlaylistStop();
    return S_OK;
}

// A time behind the end lies in the last item that isn't a command.
ListPosition::ItemTime ListPosition::FindItemAt(int64_t listTime) const {
    ItemTime goal{nullptr, listTime};
    int64_t before = 0;
    for (const Item& item : list_.items.Items()) {
        if (!item->IsCommand() || !goal.item) goal = {item, listTime - before};
        before += item->ListDuration();
        if (listTime < before) break;
    }
    return goal;
}

// A seek, unless it leads into a break or out of one.
HRESULT ListPosition::MoveInCurrent(double time) {
    const Item current = list_.items.Current();
    const BreakList::PlayPoint point = list_.breaks.FindPlayPoint(current, time);
    if (point.item != current->GetActiveItem() || point.reach ||
        (point.isStart && current->Breaks().HasBreakAtStart(true)))
        return list_.next.NextItemCore(current, {.given = true, .seconds = time});

    list_.breaks.MoveTo(current, point);
    if (!point.item) return Seek(current, ToSeconds(current->Range().in + point.inItem));
    const HRESULT hr = Seek(point.item, ToSeconds(point.item->Range().in + point.inBreak));
    current->ItemTimeWithBreaks(point.item->Position(), true);
    return hr;
}

void ListPosition::GoBehindBreak(const Item& owner) {
    const BreakList::PlayPoint point = owner->Breaks().BehindPlaying(list_.owner.PlaybackRate() > 0);
    if (!point.isOver && SUCCEEDED(owner->ItemFilePosSet(ToSeconds(owner->Range().in + point.inItem))))
        owner->ItemFilePlayStart();
}

HRESULT ListPosition::Seek(const Item& item, double position) {
    if (list_.IsPlaying()) list_.owner.Output().Transition().TransitionRelease();
    list_.titles.Enter(item, ToRefTime(position));
    HRESULT hr = item->ItemFilePosSet(position);
    if (SUCCEEDED(hr)) hr = item->ItemFilePlayStart();
    if (SUCCEEDED(hr) && list_.IsPlaying() && !list_.switcher.IsOnAir(item))    // a client had closed it
        hr = list_.switcher.Reconnect(item);
    return FAILED(hr) ? hr : S_OK;
}

void ListPosition::GoToFirst() {
    Item first = list_.items.Current();
    if (!first) first = list_.items.At(0);
    if (first && first->IsSkipped()) first = list_.items.FindNextPlayable(first, list_.IsLoop());
    list_.items.SetCurrent(first);

    const double in = ReadOption(list_.owner.Tree(), list_options::kIn);
    double time = 0;
    if (in > 0 && PlaylistPosGet(nullptr, nullptr, nullptr, &time) == S_OK && time < in) PlaylistPosSet(-1, in);
}

}    // namespace nolvaret
