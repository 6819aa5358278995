/*
 * Tells the CG engine which titles the playing item has, where it stands and how fast it runs.
 * Enter and Leave frame an item's stay; in between MustFollow notes a jump in the frames, Follow
 * passes it on, and Review compares what was told with the present state. They all send through
 * CgItemsUpdate, which builds a scene and hands it to Told::Tell by way of TellCgEngine. lock_
 * guards basis_ and the pointer told_, and each Told remembers what an engine has heard during one
 * stay.
 */
#include "playlist/Titles.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <utility>

#include "fileobject/CgCommand.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/ValueText.h"
#include "framework/PluginList.h"
#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {
namespace {

using Item = ItemList::Item;

XMLParse::XMLNodePtr TitlesOf(const Item& item) { return item ? item->Tree().FindPropsNode("cg") : nullptr; }

bool Repeats(const Item& item) {
    std::string loop;
    return SUCCEEDED(PropsGetAny(item->Identity(), "loop", &loop)) && ParseBoolText(loop);
}

double InItem(int64_t place, int64_t in) { return ToSeconds(std::max<int64_t>(place - in, 0)); }

}    // namespace

void Titles::Enter(const Item& item, int64_t position) {
    // Comes first, while shown_ still names the item whose titles are to end. An item covered by a
    // break is remembered but not announced; Follow enters it again when the break is over.
    Leave();
    if (!list_.IsPlaying()) return;
    shown_ = item;
    entered_ = place_ = position;
    isCovered_ = item->IsInterrupted();
    isOn_ = static_cast<bool>(TitlesOf(item));
    if (!isCovered_) CgItemsUpdate(true, position);
}

void Titles::Leave() {
    isOn_ = false;
    jumpsTo_ = kNoTime;
    if (shown_ && !isCovered_) CgItemsUpdate(false, 0);
    {
        Hold hold(lock_);
        // Makes the next CgItemsUpdate start a new Told.
        basis_.engine = nullptr;    // none has been told anything of the next item
    }
    if (const Item item = std::exchange(shown_, nullptr)) list_.locks.ReleaseLater(item->Identity());
}

void Titles::FollowPause() {
    // The place is sent again for the sake of the rate, which FindBasis gives as 0 during a pause.
    if (isOn_ && !isCovered_) CgItemsUpdate(true, shown_->Position());
}

void Titles::Review() {
    if (!isOn_ || isCovered_) return;
    const ComPtr<ICgEngine> engine = FindCgEngine(list_.owner.Identity());
    bool stands = false;
    {
        ListHold entries(list_.locks, LockMode::Read, "Titles");
        const Item playing = entries ? list_.GetPlayingItem() : Item();
        if (!playing) return;
        const bool isInTime = IsInTime(playing);
        const int64_t position = playing->Position();
        const bool hasMoved = seen_.exchange(position) != position;
        // A position unchanged since the last review means a standstill only if the engine's count
        // has run away from it, or if rate 0 was told before. So a single review that sees no
        // movement doesn't stop the titles.
        stands = !hasMoved && (!isInTime || ToldRate() == 0);
        const Basis now = FindBasis(playing, engine, stands);
        Hold hold(lock_);
        if (now == basis_ && isInTime && !told_->isOutdated) return;
    }
    ApiHold api(list_.locks, "Titles");
    // The read lock is free by now, so another item may have entered or a break begun; hence the
    // second look at isOn_ and isCovered_.
    if (api && isOn_ && !isCovered_) CgItemsUpdate(true, shown_->Position(), {}, stands);
}

double Titles::ToldRate() {
    Hold hold(lock_);
    return basis_.rate;
}

// A list that runs as fast as it can leaves the clock behind.
bool Titles::IsClocked() const { return QueryFor<IZContainer_I>(list_.owner.Identity())->IsClocked_I(); }

// The last picture of an item stands until the next one comes: its titles are over by then. What others send is timed
// by the clock too.
bool Titles::IsInTime(const Item& playing) {
    const std::shared_ptr<Told> told = [&] {
        Hold hold(lock_);
        return told_;
    }();
    const double position = InItem(playing->Position(), playing->Range().in);
    return !told->hasBegun || !IsClocked() || IsCgInTime(position, told->CountedTo(), list_.owner.PlaybackRate()) ||
           playing->Phase() == ePP_Ended || playing->IsTimedOnAir();
}

bool Titles::MustFollow(const Item& playing, const Z_TIME& frame) {
    if (!isOn_) return false;
    const double rate = list_.owner.PlaybackRate();
    const bool jumps =
        StartsStretch(frame.eFFlags) && !IsCgInTime(ToSeconds(frame.rtStartTime), ToSeconds(place_), rate);
    const bool mustFollow = jumps && !isCovered_ && !playing->IsTimedOnAir();
    // While a jump waits for Follow, place_ keeps the place before it, which Follow passes on as
    // the one that was left. Otherwise place_ goes along with each frame.
    jumpsTo_ = mustFollow ? frame.rtStartTime : kNoTime;
    if (!mustFollow) place_ = frame.rtStartTime;
    return MustFollow();
}

bool Titles::MustFollow() const {
    const Item playing = isOn_ ? list_.GetPlayingItem() : Item();
    return playing && (jumpsTo_ != kNoTime || playing->IsInterrupted() != isCovered_);
}

void Titles::Follow() {
    ApiHold api(list_.locks, "Titles");
    if (!api || !MustFollow()) return;
    const Item playing = list_.GetPlayingItem();
    if (playing->IsInterrupted() != isCovered_) return Enter(playing, playing->Position());
    // Taken out in one step, so that a jump is passed on once; a later frame may have withdrawn it
    // since the check.
    const int64_t place = jumpsTo_.exchange(kNoTime);
    if (place == kNoTime) return;
    entered_ = place;
    const int64_t left = place_.exchange(place);    // the item's own position may be the new one by now
    CgItemsUpdate(true, place, left);
}

void Titles::CgItemsUpdate(bool isEntering, int64_t position, std::optional<int64_t> left, bool stands) {
    const XMLParse::XMLNodePtr titles = TitlesOf(shown_);
    if (!titles) return;
    const ComPtr<ICgEngine> engine = FindCgEngine(list_.owner.Identity());
    Basis basis = FindBasis(shown_, engine, stands);
    std::shared_ptr<Told> told;
    {
        Hold hold(lock_);
        if (basis_.engine != engine.Get()) {
            // A different engine, or the first call after Leave, knows nothing yet. It gets the
            // running rate even during a pause.
            told_ = std::make_shared<Told>();
            if (engine) basis.rate = shown_->RateIn(list_.Rate());    // it learns all times at first
        }
        told = told_;
        told->isOver = !isEntering;
        told->isOutdated = false;
        // On leaving, the titles announced before still count, not what the list has coming up
        // now.
        if (!isEntering) basis.announced = basis_.announced;
        basis_ = basis;
    }
    if (!engine) return;
    auto toSeconds = [&](int64_t place) { return InItem(place, basis.in); };
    const bool isFirst = isEntering && !told->hasBegun;
    const CgScene scene{
        .titles = titles,
        .nextTitles = basis.announced,
        .isEntering = isEntering,
        .position = toSeconds(position),
        .duration = toSeconds(basis.out),
        .repeats = basis.repeats,
        .entered = toSeconds(entered_),
        .counted = IsClocked() ? std::nullopt : std::optional(toSeconds(left.value_or(position))),
        .rate = basis.rate,
        .basePath = GetNodeAttribute(titles, "path", list_.document.Name()),
        .sendsFileTime = isFirst && ReadOption(list_.owner.Tree(), list_options::kCgFileTime, "object")};
    // Holds its own scene and a share of told, so it stays usable if the item has left by the time
    // it runs.
    auto tell = [scene, told, now = std::chrono::steady_clock::now()](ICgEngine& generator) {
        told->Tell(generator, scene, now);
    };
    if (FAILED(TellCgEngine(list_.owner.Identity(), engine, tell))) told->isOutdated = true;
}

// A generator that hung is told what holds by then. The scene's times are counted from `since`: later the next review
// makes another one.
void Titles::Told::Tell(ICgEngine& engine, CgScene scene, Clock::time_point since) {
    const Clock::time_point now = Clock::now();
    const bool isLate = now - since > PluginList::longestTurn.load();
    // Only an entrance is dropped when it comes too late; the end of the titles is still told,
    // however long it had to wait.
    if (scene.isEntering && (isOver || isLate)) {
        isOutdated = true;
        return;
    }
    if (hasBegun && !scene.counted) scene.counted = CountedTo();
    // An engine that hears of the end first gets the entrance it missed, marked as past, and then
    // the end.
    if (!hasBegun.exchange(true) && !scene.isEntering) {
        scene.isPast = scene.isEntering = true;
        CgApplyItemProps(engine, scene, &titles);
        scene.isEntering = false;
    }
    CgApplyItemProps(engine, scene, &titles);
    Hold hold(lock);
    // A place that agrees with the count leaves the old starting point, so that small deviations
    // don't add up unnoticed from one scene to the next.
    if (!scene.counted || scene.rate != count.rate || !IsCgInTime(scene.position, *scene.counted, scene.rate))
        count = {scene.position, scene.rate, now};
}

double Titles::Told::CountedTo() {
    Hold hold(lock);
    // From 10 s at rate 2, 3 seconds later it is 16 s; at rate 0 it stays at 10 s.
    return count.position + std::chrono::duration<double>(Clock::now() - count.since).count() * count.rate;
}

Titles::Basis Titles::FindBasis(const Item& item, const ComPtr<ICgEngine>& engine, bool stands) const {
    const PlayRange::Values range = item->Range();
    const double rate = stands || NestedList::IsPaused(list_) ? 0 : item->RateIn(list_.Rate());
    const XMLParse::XMLNodePtr announced = TitlesOf(Upcoming());
    return {.engine = engine.Get(),
            .announced = announced,
            .announcedText = announced ? XMLParse::SaveToString(announced, -1) : "",
            .in = range.in,
            .out = range.out,
            .repeats = Repeats(item),
            .rate = rate};
}

// A break is followed by the film that it interrupts, and no break is announced. Nothing follows the list's end, where
// the next slot has what a start begins with.
Item Titles::Upcoming() const {
    Item item = list_.items.Current();
    if (const Item owner = WithoutCommand(item); owner && !BreakPlayer::EndsWithWhatPlays(owner)) return owner;
    // At most as many steps as the list has items, so the search ends even if the following items
    // lead round in a circle and none has its turn.
    for (int32_t left = list_.items.Count(); item && left > 0; --left) {
        item = list_.next.FindFollowing(item);
        if (item && HasTurn(list_.outlook.ReadinessOf(item))) return item;
    }
    return nullptr;
}

}    // namespace nolvaret
