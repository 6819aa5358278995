/*
 * Turns a position, given as a list time or as an item with a time in it, into an item and a place
 * there, and sends the list to it. The public setters first learn the lengths that the place
 * depends on and open the target, and take the API hold after that, since opening may last.
 * PlaylistPosSet_I then settles on the item that really plays, lets the list leave its old
 * standing, and GoTo either changes the item or moves inside the current one. The getters go the
 * other way, from the current item to a list time that counts the passes played. A place that was
 * left is kept under a lock of its own until WhereLeft takes it. Inside a step of the conductor
 * nothing is opened and no lengths are learnt here.
 */
#include "playlist/ListPosition.h"

#include <nolvaret/BStr.h>

#include <algorithm>
#include <cmath>

#include "fileobject/PlayRangeEnd.h"
#include "packer/IZPackerImpl.h"
#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

namespace {

constexpr double kEndless = 1e9;    // seconds

// The passes that lie before a time in the list, which is then one in its pass.
int32_t TakePasses(const PlaylistParts& list, double* time) {
    // Passes count only where the out point lies behind the end of the list. With a pass of 10 s,
    // a duration of 10 s and an out point of 35 s, a time of 25 s gives 2 passes and leaves 5 s. A
    // time of 50 s is first cut to just under 35 s and gives 3 passes.
    const double out = list.items.OutPoint();
    if (out <= 0) return 0;
    *time = std::min(*time, out - kMargin);    // no picture that plays begins there
    // What the duration has beyond one pass lies before the passes and isn't repeated, so it is
    // taken off before the division.
    const double length = ToSeconds(list.items.PassLength()), in = ToSeconds(list.items.Duration()) - length;
    // The limit of 1e9 keeps the count inside an int32_t, and a pass without length is never
    // divided by.
    const double passes = length > 0 && *time > in ? std::floor(std::min((*time - in) / length, 1e9)) : 0;
    *time -= passes * length;
    return static_cast<int32_t>(passes);
}

}    // namespace

HRESULT ListPosition::PlaylistGetCount(int32_t* count, double* duration) {
    ListHold hold(list_.locks, LockMode::Read, "PlaylistGetCount");
    if (!hold) return Z_E_LOCK_GIVEN_UP;
    // Summed in reference time and converted once, so that no rounding adds up over the items.
    int64_t total = 0;
    for (const Item& item : list_.items.Items()) total += item->ListDuration();
    if (count) *count = list_.items.Count();
    if (duration) *duration = ToSeconds(total);
    return S_OK;
}

HRESULT ListPosition::PlaylistPosGet(int32_t* index, int32_t* nextIndex, double* fileTime, double* listTime) {
    // The results are set before the hold is tried, so a caller that gets an error or S_FALSE
    // still reads -1 and 0. Each pointer may be null.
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
    // The list time includes the passes already played, so it may exceed the duration of the list.
    // SetMarks takes the loop time off again before it compares with the out point.
    if (listTime) *listTime = ToSeconds(played + current->ListOffset() + list_.items.LoopTime());
    return S_OK;
}

HRESULT ListPosition::PlaylistPosSet(int32_t index, double time, Reason reason) {
    // Made before the target opens: its begin, which SendSince gets below, dates from before that
    // wait.
    const StandBy::Move move(list_.standBy);
    if (HRESULT hr = OpenTarget(nullptr, index, std::max(time, 0.0)); FAILED(hr)) return hr;
    ApiHold api(list_.locks, "PlaylistPosSet");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    // With an index the time counts from the start of that item, and the loop count goes back to
    // 0. With a negative index it is a time in the list, which may lie in a later pass.
    const Item target = index >= 0 ? list_.items.At(index) : Item();
    int32_t passes = 0;
    if (target) {
        // A time of 0 means where the item begins in the direction of play, so backwards the place
        // near its out point is what gets compared with the in point.
        const int64_t place = time > 0 ? ToRefTime(time) : BeginningOf(target);
        if (time >= 0 && target->ListOffset() + place + ToRefTime(kMargin) < list_.items.InPoint())
            return PLAYLIST_E_BEFORE_IN;
    } else if (index >= 0) {
        return Z_E_INDEX;
    } else {
        passes = TakePasses(list_, &time);
        // A time in the range moves up to the first picture that begins there. One before the in
        // point stays as asked for.
        if (ToRefTime(time + kMargin) >= list_.items.InPoint()) time = std::max(time, ToSeconds(FirstInRange()));
    }
    const int32_t before = list_.items.LoopCount();
    // Set before the move, so that what the move works out already counts these passes. A move
    // that fails puts the old count back.
    list_.items.SetLoopCount(passes);
    const HRESULT hr = list_.play.SendSince(move.begin, [&] {
        return PlaylistPosSet_I(target ? target->Identity() : nullptr, std::max(time, 0.0), reason);
    });
    if (FAILED(hr)) list_.items.SetLoopCount(before);
    return hr;
}

HRESULT ListPosition::FilePosSet(double position) {
    // A negative position means the beginning of the list, which depends on the direction and the
    // in point. It has to open the same place as the move below will go to.
    const StandBy::Move move(list_.standBy);
    if (HRESULT hr = position < 0 ? OpenBeginning() : OpenTarget(nullptr, -1, position); FAILED(hr)) return hr;
    ApiHold api(list_.locks, "FilePosSet");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    // A list around this one sends it there before its turn.
    const Reason reason = list_.owner.Output().GetInternalReceiver() > 0 ? Reason::Rewind : Reason::Position;
    const HRESULT hr = list_.play.SendSince(
        move.begin, [&] { return position < 0 ? list_.play.GoToBeginning(reason) : PlaylistPosSet(-1, position); });
    list_.owner.Output().TimedStopSet_I(0);
    // Comes after the move, so that the list starts at the new position and not at the old one.
    if (!list_.IsPlaying() && ReadOption(list_.owner.Tree(), list_options::kMixerItem)) list_.play.Start();
    return hr;
}

HRESULT ListPosition::FilePosGet(double* position) {
    const HRESULT hr = PlaylistPosGet(nullptr, nullptr, nullptr, position);
    // While a command's place is pending, that place is reported instead of the one where the
    // current item stands.
    if (const auto place = list_.next.CommandPlace(); place && position) *position = ToSeconds(*place);
    return hr;
}

HRESULT ListPosition::SetMarks(double in, double out) {
    // Done before the hold, as learning a length can take long. With the marks already written,
    // the checks below would otherwise work with start times that aren't known yet.
    LearnLengthsToMarks(in, out);
    ApiHold api(list_.locks, "FileInOutSet");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    PropertyTree& options = list_.owner.Tree();
    // Compares with the old in point, so it must come before the new one is written.
    const bool beginsEarlier = in < ReadOption(options, list_options::kIn) && list_.play.StandsAtBeginning();
    WriteOption(options, list_options::kIn, in);
    WriteOption(options, list_options::kOut, out);
    {
        // The block ends the write hold before the moves below, which take holds of their own.
        ListHold hold(list_.locks, LockMode::Write, "FileInOutSet");
        if (hold) list_.items.ListChanged(nullptr, false);    // the start times behind the in point
    }
    const bool isBackwards = list_.owner.PlaybackRate() < 0, isPlaying = list_.IsPlaying();
    if (isBackwards) list_.items.SetForward(false);    // what is prepared may begin at the out point
    // On a list that stands, the in point can be compared with only when the lengths up to it are
    // known.
    const bool isKnown = in > 0 && (isPlaying || list_.items.KnowsTo(ToRefTime(in)));    // else at its start
    double time = 0;
    const bool hasPlace = FilePosGet(&time) == S_OK, isBefore = hasPlace && isKnown && time < in;
    // A list that runs forwards ends there with its next frame.
    const bool isSentBack = isBackwards || list_.owner.ListState() == eZS_Paused;
    const bool isBehind = hasPlace && isSentBack && list_.items.IsBehindOut(ToRefTime(time) - list_.items.LoopTime());
    // Read before the moves, which may end the waiting; it is taken up again after them.
    const bool waits = list_.play.Waits();
    // On air the list goes to the mark that it has crossed. TakePasses cuts a time at the out
    // point to just before it, so backwards the last picture of the range comes first. A list that
    // stands goes to its beginning instead.
    if ((isBefore || isBehind) && isPlaying)
        PlaylistPosSet(-1, isBefore ? in : list_.items.OutPoint());
    else if (isBefore || isBehind || beginsEarlier)
        list_.play.GoToBeginning();    // which is elsewhere when it turns round
    if (waits) list_.play.WaitOnward();
    if (list_.items.Current()) list_.next.SettleNext(nullptr);
    return S_OK;
}

// While that entry opens a client may remove it: then another one lies there.
HRESULT ListPosition::OpenPlace(const std::function<ItemTime()>& find) {
    // The target is looked up under the read hold but opened without it. It is looked up again
    // only if the opening was aborted, the entry has an index below 0, thus has left the list, and
    // no newer request has come. Otherwise the result goes to the caller as it is.
    if (list_.locks.IsInStep()) return S_OK;
    for (;;) {
        const uint64_t request = list_.standBy.EndWaits();
        ItemTime target{};
        if (ListHold hold(list_.locks, LockMode::Read, "OpenPlace"); hold) target = find();
        const HRESULT hr = list_.standBy.OpenTarget(request, target.item, target.time, false);
        const bool hasLeft = target.item && target.item->Times().index < 0;
        if (hr != E_ABORT || !hasLeft || !list_.standBy.IsLatest(request)) return hr;
    }
}

HRESULT ListPosition::OpenTarget(IUnknown* object, int32_t index, double time, Reason reason) {
    // Every negative time becomes -1, which stands for no particular place in the item.
    ItemTime target{nullptr, time < 0 ? -1 : ToRefTime(time)};
    if (!object && index < 0) {
        LearnLengthsTo(target.time);
        return OpenPlace([&] {
            // Works on a copy, because OpenPlace may call this again and must then start from the
            // time that was asked for.
            double inPass = time;
            TakePasses(list_, &inPass);
            return FindGoal(FindItemAt(ToRefTime(std::max(inPass, 0.0))));
        });
    }
    {
        ListHold hold(list_.locks, LockMode::Read, "OpenTarget");
        if (!hold) return S_OK;
        target.item = object ? list_.items.FindListItem(object) : list_.items.At(index);
        // The same choice as PlaylistPosSet_I makes later, so that what opens is the item that
        // will play and not one to be skipped.
        target = FindGoal(target);
    }
    if (list_.locks.IsInStep()) return S_OK;
    const History::Moment request = list_.standBy.EndWaits();    // first: what is asked for meanwhile is newer
    // Breaks before the place shift it within the film, so the lengths of this item are learnt
    // first. The delivering thread must not wait for that.
    const bool hasBreaksBefore = target.item && target.time > 0 && target.item->Breaks().Count() > 0;
    if (hasBreaksBefore && !IsDeliveringThread()) list_.lengths.LearnOne(target.item, true);
    if (reason == Reason::Start && target.item == list_.items.Current()) target.time = -1;
    return list_.standBy.OpenTarget(request, target.item, target.time, reason == Reason::Time);
}

HRESULT ListPosition::OpenBeginning() {
    return OpenPlace([&] {
        const Item first = FindBeginning();
        if (!first) return ItemTime{};
        const int64_t in = list_.items.InPoint() - first->ListOffset();    // which may lie inside it
        // An item at 20 s that lasts 10 s, with an in point of 25 s, opens at 5 s. If the in point
        // lies before the item or behind its end, its own beginning counts.
        return ItemTime{first, std::max(BeginningOf(first), in < first->ListDuration() ? in : 0)};
    });
}

std::optional<ListPlace> ListPosition::PlaceOf(const Item& command, double time) const {
    BStr name, param;
    ComPtr<IUnknown> target;
    command->ItemCommandGet(name.Put(), param.Put(), target.Put());
    // A command aimed at another object has no place in this list. One without a target means the
    // list itself.
    if (target && !IsSameObject(target.Get(), list_.owner.Identity())) return std::nullopt;
    return FindListPlace(list_.owner.Identity(), name.Utf8(), param.Utf8(), time);
}

bool ListPosition::CatchesRewind(const Item& command, double time) const {
    // Backwards, a command at 50 s that leads to 60 s would be met again after each return, so it
    // counts as caught. One that leads to 20 s doesn't. Places given by an index are not looked
    // at.
    if (list_.owner.PlaybackRate() > 0) return false;
    const std::optional<ListPlace> place = PlaceOf(command, time);
    return place && place->index < 0 && place->time > time - kMargin;
}

// No value means that the command leads nowhere in this list or is caught while rewinding. A value
// that holds a null item means that it leads here but nothing there can play.
std::optional<Item> ListPosition::GoalOf(const Item& command) const {
    const double time = ToSeconds(command->ListOffset());
    const std::optional<ListPlace> place = CatchesRewind(command, time) ? std::nullopt : PlaceOf(command, time);
    if (!place) return std::nullopt;
    if (place->index >= 0) return FindGoal({list_.items.At(place->index), 0}).item;
    double inPass = std::max(place->time, 0.0);
    TakePasses(list_, &inPass);
    // Behind the end the search goes on from the last item of the pass, and reaches the first ones
    // again only if the list loops.
    if (IsOverEnd(inPass)) return list_.items.FindNextPlayable(list_.items.LastOfPass(), list_.IsLoop());
    return FindGoal(FindItemAt(ToRefTime(inPass))).item;
}

// A command that leads there lets the list end, or begin again: at its last picture the same one would follow.
bool ListPosition::IsOverEnd(double time) const {
    return list_.owner.PlaybackRate() < 0 ? ToRefTime(time) <= 0 : ToRefTime(time) >= list_.items.Duration();
}

void ListPosition::LearnLengthsTo(int64_t listTime, bool waits) {
    // A step and the delivering thread must not wait for files, so they go on with the lengths
    // known so far. INT64_MAX asks for the whole list.
    if (list_.locks.IsInStep() || IsDeliveringThread()) return;
    if (listTime == INT64_MAX) return list_.lengths.LearnAll(waits);
    for (int32_t index = 0; list_.lengths.LearnLength(&index, listTime, waits);) {
    }
}

void ListPosition::LearnLengthsToMarks() {
    const PropertyTree& options = list_.owner.Tree();
    LearnLengthsToMarks(ReadOption(options, list_options::kIn), ReadOption(options, list_options::kOut));
}

void ListPosition::LearnLengthsToMarks(double in, double out) {
    // An in point of 30 s needs the lengths up to 30 s, and a negative out point needs them all. A
    // positive out point alone needs none here; LearnEnd sees to that one.
    if (in > 0 || out < 0) LearnLengthsTo(out < 0 ? INT64_MAX : ToRefTime(in));
}

void ListPosition::LearnEnd() {
    const double out = ReadOption(list_.owner.Tree(), list_options::kOut);
    // Without an out point only the last item that isn't a command matters, and FindItemAt finds
    // it for the largest time. Its index is taken under the hold, its length learnt after that.
    if (out != 0) return LearnLengthsTo(out < 0 ? INT64_MAX : ToRefTime(out));
    int32_t last = -1;
    {
        ListHold hold(list_.locks, LockMode::Read, "LearnEnd");
        if (hold) last = list_.items.IndexOf(FindItemAt(INT64_MAX).item);
    }
    if (last >= 0) list_.lengths.LearnLength(&last, INT64_MAX, true);
}

// What is to be skipped plays only while it is on air already.
ListPosition::ItemTime ListPosition::FindGoal(const ItemTime& wanted) const {
    // If another item has to stand in for the one wanted, the time no longer fits and that item
    // starts at its beginning: 12 s in a skipped item becomes 0 s in the next one when playing
    // forwards. The item is null if nothing can play.
    const bool isOnAir = list_.IsPlaying() && !NestedList::IsStill(list_);
    if (!wanted.item || (isOnAir && wanted.item == list_.items.Current())) return wanted;
    const Item plays = list_.items.FindPlayableFrom(wanted.item, list_.IsLoop());
    return plays == wanted.item || !plays ? ItemTime{plays, wanted.time} : ItemTime{plays, BeginningOf(plays)};
}

// Backwards this is one unit of reference time and not 0, because GoTo takes 0 for the item's
// beginning, which then lies at its out point.
double ListPosition::FirstPicture() const { return list_.owner.PlaybackRate() < 0 ? ToSeconds(1) : 0; }

int64_t ListPosition::BeginningOf(const Item& item) const {
    // Backwards an item begins with its last picture, a margin before its out point, or at 0 if it
    // is shorter than the margin.
    if (item->RateIn(list_.Rate()) > 0) return 0;
    const int64_t lastPicture = list_.items.TimeBeforeOut(item) - ToRefTime(kMargin);    // it begins before that
    return std::max<int64_t>(lastPicture, 0);
}

HRESULT ListPosition::GoToBeginning(Reason reason) {
    list_.items.SetLoopCount(0);
    const Item item = list_.owner.PlaybackRate() < 0 ? LastInRange() : list_.items.At(0);
    if (!item) return Z_E_INDEX;
    // Fails with PLAYLIST_E_BEFORE_IN where the in point lies behind the item's beginning. With an
    // in point of 5 s and a first item that starts at 0 s, the call below then goes to 5 s in the
    // list.
    const HRESULT hr = PlaylistPosSet(list_.items.IndexOf(item), ToSeconds(BeginningOf(item)), reason);
    if (SUCCEEDED(hr)) return hr;
    // The item begins before that.
    return PlaylistPosSet(-1, ReadOption(list_.owner.Tree(), list_options::kIn), reason);
}

Item ListPosition::LastInRange() const {
    const double out = list_.items.OutPoint();
    // The out point itself is outside the range: with one at 40 s, an item that starts at 40 s
    // isn't the last, but the one before it is.
    return out > 0 ? FindItemAt(ToRefTime(out - kMargin)).item : list_.items.At(list_.items.Count() - 1);
}

Item ListPosition::FindBeginning() const {
    const bool forward = list_.owner.PlaybackRate() >= 0;
    const int64_t in = list_.items.InPoint();
    const bool isInside = in > 0 && list_.items.KnowsTo(in);    // else the start goes there
    const Item first = !forward ? LastInRange() : isInside ? FindItemAt(in).item : list_.items.At(0);
    return list_.items.FindPlayableFrom(first, list_.IsLoop());
}

HRESULT ListPosition::PlaylistPosSet_I(IUnknown* object, double time, Reason reason) {
    // Without an object the time is one in the current pass, and a negative one leads nowhere.
    // With an object a negative time means the item as such, without a position in it.
    ApiHold api(list_.locks, "PlaylistPosSet_I");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    list_.owner.Output().ForgetSteps_I();
    const bool starts = reason == Reason::Start || reason == Reason::Time;
    const bool isBackwards = list_.owner.PlaybackRate() < 0;
    // A pending command that leads over the end doesn't move to a place. The list is passed over
    // to the last item of the pass, so that it ends or begins again from there.
    const bool isSkipped = !object && IsOverEnd(time) && list_.next.CommandPlace();
    if (isSkipped) {
        list_.history.Note(History::LedOut);
        list_.play.PassOverTo(list_.items.LastOfPass());
    }
    if (list_.items.Count() == 0 || isSkipped || (!object && time < 0)) {
        list_.play.ForgetEnd();
        return S_FALSE;
    }
    ItemTime wanted =
        object ? ItemTime{list_.items.FindListItem(object), ToRefTime(time)} : FindItemAt(ToRefTime(time));
    if (object && !wanted.item) return Z_E_INDEX;
    if (!object) wanted.time = std::max(wanted.time, ToRefTime(FirstPicture()));
    // All that follows must use the goal and not what was wanted, as the two differ when an item
    // is to be skipped.
    const ItemTime goal = FindGoal(wanted);
    if (!goal.item) return PLAYLIST_E_NO_NEXT;
    if (starts && NestedList::IsAwaitedToBegin(list_)) {    // it stands there, perhaps with commands to come first
        const Item first = list_.IsPlaying() ? list_.items.Current() : list_.play.FindFirst();
        const bool isAtStart = first && (first->RateIn(list_.Rate()) > 0 ? first->PlayPosition() <= goal.time
                                                                         : first->PlayPosition() >= BeginningOf(first));
        if (goal.item == first && isAtStart) return S_FALSE;
    }
    // So does one that sends what has just ended to behind its end.
    const bool isBehindItem = isBackwards ? time == FirstPicture() : ToRefTime(time) >= goal.item->ListDuration();
    const bool hasEnded = goal.item == WithoutCommand(list_.items.Current()) && goal.item->Phase() == ePP_Ended;
    if (object && time >= 0 && isBehindItem && hasEnded && list_.next.CommandPlace()) return S_FALSE;
    const bool standsThere =
        !list_.IsPlaying() && goal.item == WithoutCommand(list_.items.Current()) && !goal.item->IsInBreak();
    const bool isSent = reason == Reason::Position && time >= 0;
    if (isSent && (standsThere || goal.item == list_.play.FindAwaitedFilm())) {    // as on air, news end there
        list_.locks.HoldFrames();    // or the picture behind those that the film has shown would come first
        goal.item->CallOffNews();
    }
    if (list_.IsPlaying() && goal.item != list_.items.Current() && !list_.play.HasAwaited(goal.item))
        list_.history.Note(History::Left);
    list_.history.Note(History::Began);
    // The list leaves its standing before GoTo, and gets it back from this copy if GoTo fails.
    const Standing before = list_.play.Leave(starts ? Item() : goal.item);
    const HRESULT hr = GoTo(goal, time >= 0, starts);
    if (FAILED(hr)) list_.play.ReturnTo(before);
    if (SUCCEEDED(hr) && list_.IsPlaying()) ComeBackTo(goal.item, time >= 0 ? goal.time : -1);    // not as it rewinds
    return hr;
}

// Notes the place as a time in the item and not in the list, so it still holds when items before
// it change. In a nested list that is in no break, the place is left to that list's own record.
void ListPosition::LeaveAt(int64_t time, bool stands) {
    const Item item = WithoutCommand(list_.items.Current());
    if (!item) return;
    Left left{.item = QueryFor<IZLink_I>(item->Identity()),
              .time = stands ? item->PlayPosition() : time - item->ListOffset(),
              .stands = stands,
              .isInList = item->IsPlaylistItem() && !item->GetActiveItem()};
    // The hold is declared last and so ends first: the link that was swapped out is released only
    // after the lock is free. The two methods below do the same.
    Hold hold(leftLock_);
    std::swap(left_, left);
}

void ListPosition::ComeBackTo(const Item& item, int64_t time) {
    Left left{.item = QueryFor<IZLink_I>(item->Identity()), .time = time, .isInList = time < 0};
    Hold hold(leftLock_);
    // Corrects a place that was noted before, but doesn't note one where there was none.
    if (left_.item) std::swap(left_, left);
}

int64_t ListPosition::WhereLeft() {
    Left left;
    {
        Hold hold(leftLock_);
        // Takes the record away, so a second call gets the start of the current item, or 0 without
        // one.
        std::swap(left_, left);
    }
    const auto object = left.item ? ComPtr<IUnknown>::Attach(left.item->LinkedObject_I()) : nullptr;
    const Item item = object ? list_.items.FindListItem(object.Get()) : Item();
    if (!item) return list_.items.Current() ? list_.items.Current()->ListOffset() : 0;
    if (left.isInList) return item->ItemTimeWithBreaks(NestedList(item)->position.WhereLeft(), false);
    // A picture that stood has been shown, so the place is one picture further. In an item at 20 s
    // that stood at 3 s with 25 pictures per second, that is 23.04 s, or 22.96 s backwards.
    const double rate = left.stands ? NestedList::SourceOf(item)->Range().inputRate : 0;
    const int64_t picture = rate > 0 ? ToRefTime(1 / rate) : 0;
    return item->ListOffset() + left.time + (list_.owner.PlaybackRate() < 0 ? -picture : picture);
}

HRESULT ListPosition::GoTo(const ItemTime& goal, bool hasTime, bool starts) {
    const Item current = list_.items.Current();
    // Without a time the current item stays as it is, unless a break of it is playing, which is
    // then left.
    if (!hasTime) {
        goal.item->Record()->cue.MarkSentItself();
        if (goal.item == current) return current->IsInBreak() ? LeaveBreakToList(current) : S_FALSE;
        return list_.next.NextItemCore(goal.item, {.starts = starts});
    }
    const NestedList nested(goal.item == current ? current : Item());
    // A nested list that is current but not on air starts anew through NextItemCore. A mere seek
    // would leave it at its old place.
    if (nested && !list_.IsPlaying() && goal.time <= 0 && !current->IsEmptyPlaylistItem()) {
        if (nested->IsPlaying()) nested->play.Stop(0);    // it begins with what it has by the next start
        return list_.next.NextItemCore(current, {.seconds = -1, .starts = starts});
    }
    if (goal.item == current && !current->IsCommand())
        return MoveInCurrent(ToSeconds(goal.time > 0 ? goal.time : BeginningOf(current)));
    const HRESULT hr = list_.next.NextItemCore(goal.item, {.seconds = ToSeconds(goal.time), .starts = starts});
    // Waiting for its turn counts as success here, so the caller doesn't return to the old
    // standing.
    return hr == PLAYLIST_S_WAITS ? S_OK : hr;
}

// A time behind the end lies in the last item that isn't a command. Nothing lies in one that is to be skipped.
ListPosition::ItemTime ListPosition::FindItemAt(int64_t listTime) const {
    // With items of 10 s and 20 s, a time of 15 s gives 5 s in the second, and 10 s gives its very
    // start. 35 s gives 25 s in it, so the time may exceed the item. The item is null in a list
    // without any that can be found.
    ItemTime goal{nullptr, listTime};
    int64_t before = 0;
    for (const Item& item : list_.items.Items()) {
        if (item->Times().isSkipped) continue;
        if (!item->IsCommand() || !goal.item) goal = {item, listTime - before};
        before += item->ListDuration();
        if (listTime < before) break;
    }
    return goal;
}

int64_t ListPosition::FirstInRange() const {
    const double in = ReadOption(list_.owner.Tree(), list_options::kIn);
    return in > 0 ? ToRefTime(FirstPictureFrom(in, kEndless)) : 0;
}

// The one in which that time lies plays only if the range ends there too, as with a film.
double ListPosition::FirstPictureFrom(double time, double end) const {
    // The time is carried over to the film, rounded up to a picture there and carried back. For an
    // item at 10 s in the list whose range starts at 5 s, a time of 12 s is 7 s in the film; if
    // the next picture begins at 7.02 s, the result is 12.02 s.
    ListHold hold(list_.locks, LockMode::Read, "FirstPictureFrom");
    const ItemTime place = hold ? FindItemAt(ToRefTime(time)) : ItemTime();
    if (!place.item || place.item->IsCommand()) return time;
    const BreakList::PlayPoint point = place.item->Breaks().MapPlayPosToBreak(place.time, true);
    if (point.item) return time;
    const PlayRange::Values range = place.item->Range();
    const double in = ToSeconds(range.in + point.inItem), out = list_.items.OutPoint();
    // The end is carried to the film's scale too. In that example an out point of 15 s in the list
    // becomes 10 s in the film, unless the item's own range ends earlier.
    end = std::min(ToSeconds(range.out), in + (out > time ? std::min(end, out) : end) - time);
    const NestedList nested(place.item);
    return time - in + (nested ? nested->position.FirstPictureFrom(in, end) : FirstPlace(in, end, range.inputRate));
}

HRESULT ListPosition::LeaveBreakToList(const Item& current) {
    const NestedList nested(current);
    return nested ? MoveInCurrent(ToSeconds(current->GetBreakPosition(nested->position.Place()))) : S_FALSE;
}

int64_t ListPosition::Place() const {
    const Item current = WithoutCommand(list_.items.Current());
    if (!current) return 0;
    const NestedList inner(current);
    const bool isInList = inner && !current->IsInBreak();
    // For a nested list the place comes from its own current item, at any depth; in a break the
    // item's own position counts.
    return current->ListOffset() +
           (isInList ? current->GetBreakPosition(inner->position.Place()) : current->PlayPosition());
}

// A seek, unless it leads into a break or out of one.
HRESULT ListPosition::MoveInCurrent(double time) {
    const Item current = list_.items.Current();
    if (list_.IsPlaying()) current->EndNews();
    const BreakList::PlayPoint point = list_.breaks.FindPlayPoint(current, time);
    // If another source has to come on air, a seek isn't enough and the item is entered anew. That
    // covers the way into a break, out of one, and from one break to another.
    if (point.item != current->GetActiveItem() || point.reach ||
        (point.isStart && current->Breaks().HasBreakAtStart(true)))
        return list_.next.NextItemCore(current, {.seconds = time});

    list_.breaks.MoveTo(current, point);
    // Points count from the start of the item's range, but a seek takes a time in the file, so the
    // range's in point is added.
    if (!point.item) return Seek(current, ToSeconds(current->Range().in + point.inItem));
    const HRESULT hr = Seek(point.item, ToSeconds(point.item->Range().in + point.inBreak));
    // While the break plays, the item is made to wait at the place where it goes on after it.
    if (!point.isOver) current->WaitAt(current->Range().in + point.inItem);
    current->ItemTimeWithBreaks(point.item->Position(), true);
    return hr;
}

void ListPosition::GoBehindBreak(const Item& owner) {
    const bool forward = list_.owner.PlaybackRate() > 0;
    const BreakList::PlayPoint point = owner->Breaks().BehindPlaying(forward);
    // The break list moves on first, so that what is asked of the item below no longer finds the
    // break that has ended.
    owner->Breaks().MoveTo(point, forward);
    // A position would end the news that it waits with.
    if (owner->IsInterrupted()) return owner->GoBehindNews(owner->Range().in + point.inItem, point.isOver);
    if (point.isOver || FAILED(owner->ItemFilePosSet(ToSeconds(owner->Range().in + point.inItem)))) return;
    owner->ItemFilePlayStart();
    if (const Item playing = owner->GetActiveItem()) owner->ItemTimeWithBreaks(playing->Position(), true);
}

HRESULT ListPosition::Seek(const Item& item, double position) {
    if (list_.IsPlaying()) list_.owner.Output().Transition().TransitionRelease();
    list_.titles.Enter(item, ToRefTime(position));
    list_.play.EndSilence();
    // If the switcher takes the seek over for a fade, the item must not be moved here as well.
    if (list_.switcher.SendBehindFade(item, position)) return S_OK;
    HRESULT hr = item->ItemFilePosSet(position);
    // A position that was set but couldn't be played from is forgotten, so it doesn't take effect
    // later.
    if (SUCCEEDED(hr) && FAILED(hr = item->ItemFilePlayStart())) item->ForgetPosition();
    if (SUCCEEDED(hr) && list_.IsPlaying() && !list_.switcher.IsOnAir(item))    // a client had closed it
        hr = list_.switcher.Reconnect(item);
    // Any success becomes S_OK, as S_FALSE would tell the caller that nothing had moved.
    return FAILED(hr) ? hr : S_OK;
}

Item ListPosition::FindFirst() const {
    if (list_.owner.PlaybackRate() < 0 && list_.play.HasNeverPlayed()) return FindBeginning();
    const Item current = list_.items.Current();
    // A current item that isn't an entry of the list has no index to search from, so it is taken
    // as it is.
    if (current && list_.items.IndexOf(current) < 0) return current;
    return list_.items.FindPlayableFrom(current ? current : list_.items.At(0), list_.IsLoop());
}

void ListPosition::GoToFirst() {
    // Comes first, because the position read below is that of the current item. Only one that lies
    // before the in point is moved.
    list_.items.SetCurrent(FindFirst());

    const double in = ReadOption(list_.owner.Tree(), list_options::kIn);
    double time = 0;
    if (in > 0 && PlaylistPosGet(nullptr, nullptr, nullptr, &time) == S_OK && time < in) PlaylistPosSet(-1, in);
}

}    // namespace nolvaret
