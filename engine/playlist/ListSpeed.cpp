#include "playlist/ListSpeed.h"

#include <algorithm>
#include <cmath>

#include "formats/FrameDuration.h"
#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

constexpr double kSlowest = 0.01;    // a difference below it is none

HRESULT ListSpeed::Set(double rate) {
    if (std::abs(rate - rate_) < kSlowest) return S_FALSE;
    const bool isTurn = std::signbit(rate) != std::signbit(rate_.load());
    if (isTurn && !ListLocks::IsInAnyStep() && !TimesTellSteps()) list_.owner.Output().AwaitSteps_I();
    ApiHold api(list_.locks, "FileRateSet");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    const double next = std::copysign(std::max(std::abs(rate), kSlowest), rate);
    const bool turns = std::signbit(next) != std::signbit(rate_.load());
    if (const std::optional<double> ahead = turns ? TurnSteps() : std::nullopt)
        list_.locks.WhenFree([this, place = *ahead] { list_.position.PlaylistPosSet(-1, place); });
    const double before = rate_.exchange(next);
    if (turns) {
        list_.items.SetForward(next > 0);
        list_.play.RewindOtherWay();
    }
    const Item current = list_.items.Current();
    if (current) PassTo(current);
    if (const Item playing = ActiveForm(current); playing != current) {
        PassTo(playing);
        // The item waits with a frame from the other side of its break.
        if (turns) list_.position.GoBehindBreak(current);
    }
    // A nested list goes to the film of that time by itself, and begins it at one end or the other.
    const Item awaited = list_.play.FindAwaited();
    if (awaited && awaited != current && NestedList(awaited)) PassTo(awaited);
    if (turns && awaited && awaited == current) awaited->TurnNews(list_.Rate());
    if (turns) list_.play.GoBackFromEnd();
    // What was opened at high speed waits with a picture that stands for many.
    const bool wasFast = std::abs(before) > 1 && list_.owner.ListState() > eZS_Closed;
    if (turns || wasFast) list_.locks.WhenFree([this] { list_.breaks.Prepare(true); });
    if (const Item waiting = list_.items.Next(); waiting && !turns && wasFast) {
        waiting->Record()->cue.MarkStale();
        list_.starter.InitNext(waiting);
    }
    if (turns && current && ReadOption(list_.owner.Tree(), list_options::kInitNextOnReverse, "object"))
        PrepareOtherWay(current);
    return S_OK;
}

void ListSpeed::PrepareOtherWay(const Item& current) {
    const Item replaced = list_.items.Next();
    Item following = list_.next.FindCued(current);
    if (following == current) following = nullptr;
    list_.items.SetNext(following);
    list_.play.ForgetPendingNext();
    if (following != replaced) list_.starter.InitNext(following);
    list_.closer.Postpone(replaced);
}

// Whether each picture has a time of its own, so that TurnSteps finds the one to which steps lead. The picture that a
// break follows shares its time with that, and in a loop the last one comes before 0.
bool ListSpeed::TimesTellSteps() const {
    const Item owner = WithoutCommand(list_.items.Current());
    return !list_.IsLoop() && !(owner && owner->Breaks().Count() > 0);
}

// What takes no time in the list can't be sent to a picture.
std::optional<double> ListSpeed::TurnSteps() {
    const Item owner = WithoutCommand(list_.items.Current()), playing = ActiveForm(owner);
    double position = 0;
    list_.position.PlaylistPosGet(nullptr, nullptr, nullptr, &position);
    const double own = playing ? NestedList::SourceOf(playing)->Range().inputRate : 0;    // a nested list converts it
    const double fps = own > 0 ? own : list_.owner.Output().Formats().GetVideo(eZFT_Input).dblRate;
    const double picture = ToSeconds(FpsToFrameDuration(fps, 40 * kMillisecond));
    const double rate = playing ? playing->RateIn(list_.Rate()) : rate_.load();
    const std::optional<double> ahead = list_.owner.Output().TurnSteps_I(position, std::copysign(picture, rate));
    const bool hasPlace = playing && !TakesNoTime(owner, playing) && !playing->NeedsItemTime();
    return hasPlace ? ahead : std::nullopt;
}

void ListSpeed::PassTo(const Item& item) {
    const bool turns = item->FollowRate(list_.Rate());
    if (turns && list_.IsPlaying()) ++item->Record()->seeks;    // an end belongs to the direction in which it came
}

HRESULT ListSpeed::FollowItem(IUnknown* item, double rate) {
    ApiHold api(list_.locks, "ItemRateChanged_I");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    const Item current = list_.items.Current();
    if (current && IsSameObject(current->Identity(), item)) PassTo(current);
    if (const Item next = list_.items.Next(); next && IsSameObject(next->Identity(), item))
        list_.starter.InitNext(next);    // it may begin at its other end now
    {
        ListHold hold(list_.locks, LockMode::Write, "ItemRateChanged_I");    // for the start times behind it
        for (const Item& changed : EntriesOf(list_.items, item)) list_.items.ListChanged(changed, false);
    }
    list_.play.EndVainWait();
    list_.outer.Call([this, rate](IZContainer_I& outer) { outer.ItemRateChanged_I(list_.owner.Identity(), rate); });
    return S_OK;
}

}    // namespace nolvaret
