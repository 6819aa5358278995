#include "playlist/Outlook.h"

#include <nolvaret/Text.h>

#include <algorithm>

#include "exchange/Relay.h"
#include "fileobject/FileCreation.h"
#include "foundation/TextTools.h"
#include "packer/IZPackerImpl.h"
#include "packer/TargetOptions.h"
#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/ObjectLimit.h"
#include "playlist/PlaylistParts.h"
#include "proptree/TypedAccess.h"
#include "readers/OpenTargets.h"

namespace nolvaret {

using Item = ItemList::Item;

namespace {

constexpr std::chrono::milliseconds kFirstOfList{200};    // that another list takes for its first picture
constexpr std::chrono::seconds kComesBack{5};             // for which a film takes that was lost with its disk
constexpr std::chrono::seconds kCallsAhead{10};           // of its turn: a feed may have a key frame every 5 s

bool IsDatagramUrl(std::string_view target) { return target.starts_with("udp:") || target.starts_with("rtp:"); }

}    // namespace

// While an object opens it may not answer at once, so nobody asks it here.
Readiness Outlook::ReadinessOf(const Item& item) const {
    if (item->IsCommand() || item->IsEmptyPlaylistItem()) return Readiness::Nothing;
    const ItemOpening::State opening = item->Record()->opening.Get();
    // A closing that isn't over, as of an item whose plug-in hangs, would hold up the step that starts it.
    const bool closes =
        item->Record()->use.IsClosing() && !IsRemote(item) && !IsDeliveringThread(item->InnerObject().Get());
    if (item->IsLiveItem()) return Readiness::Ready;
    const bool isOpening = IsOpening(item);    // it may have begun to play, and its disk fallen silent behind that
    if (!closes && (!isOpening || item->Phase() == ePP_Running) && IsOpen(item)) {
        if (list_.disks.GivesNothing(item)) return Readiness::Failed;
        if (!isOpening) return Readiness::Ready;
    }
    return IsRemote(item) ? Readiness::Missing : opening.HasFailed() ? Readiness::Failed : Readiness::Closed;
}

bool Outlook::IsOpen(const Item& item) const {
    if (const NestedList nested(item); nested) return nested.IsOpen();
    const bool isObject = item->PlaysOtherObject();
    eZState state = eZS_Closed;
    switch (item->Phase()) {
        case ePP_Running:    // another object may have ended since: on air its end is still to come
            return !isObject || SilenceOf(item) != kEndOfTime ||
                   (list_.IsPlaying() && !list_.play.IsStarting() && item == WithoutCommand(list_.items.Current()));
        case ePP_Stopped:
            return !isObject;    // it has left its sender
        case ePP_Ended:
            if (isObject && item != WithoutCommand(list_.items.Current())) return false;
            return !IsSilent(item);    // only its range is over, or it can be rewound
        case ePP_Opening:
            // What played has lost its reader, and gets another one. A stream that waits for its turn is opened anew.
            if (IsRemote(item) && (!list_.PlaylistContainsItem(item->Identity()) || list_.WaitsForItsTurn()))
                return false;
            return SUCCEEDED(item->ObjectStateGet(&state)) && state > eZS_Stopped;
        default:
            return false;
    }
}

// An opening lasts until the "start" handlers of the item have returned. They may call the list, or hang, and the item
// is open by then.
bool Outlook::IsOpening(const Item& item) { return item->Record()->opening.Get().isUnderWay && !item->Film().isTold; }

// What couldn't be opened ahead of its turn is no substitute for what plays or may still come. Nor is what still opens
// on a disk that has been silent for as long as it may.
bool Outlook::CanPlay(const Item& item) const { return CanPlay(item, ReadinessOf(item)); }

bool Outlook::CanPlay(const Item& item, Readiness readiness) const {
    return readiness == Readiness::Ready || (readiness == Readiness::Closed && !list_.disks.GivesNothing(item) &&
                                             !item->Record()->opening.Get().EndedInVain());
}

bool Outlook::MayFollow(const Item& item) const {
    const Readiness readiness = ReadinessOf(item);
    const ItemOpening::State opening = item->Record()->opening.Get();
    return readiness != Readiness::Nothing &&
           (!opening.WasTried() || (readiness == Readiness::Ready && !opening.EndedInVain()));
}

Awaited Outlook::About(const Item& item) const {
    const bool isRemote = IsRemote(item);
    const auto silence =
        isRemote ? LongestSilence(item) : LimitOf(item->InnerObject().Get(), target_options::kReadFileWait);
    return {.isRemote = isRemote,
            .isFilling = IsFilling(item),
            .begins = isRemote && NestedList::SourceOf(item)->Supply() == FilmSupply::Begins,
            .silence = silence,
            .usual = usualOpening.load(),
            .tries = item->Record()->opening.Get()};
}

bool Outlook::MayStillCome(const Item& item, Wanted wanted, ItemOpening::Clock::time_point turn) const {
    return ItemOpening::Clock::now() < About(item).HopedUntil(wanted, turn);
}

// While it is being opened. The item that it interrupts stands still for it as long as for its own data.
bool Outlook::IsHung(const Item& item) const {
    return IsOpening(item) && !IsRemote(item) && item->Record()->opening.Get().HasHungFor(About(item).silence);
}

bool Outlook::IsLostOffAir(const Item& background) const {
    if (!IsRemote(background)) return background->Phase() == ePP_Opening || IsLost(background);
    // It may be back already: it is just being called again, or its reader looks for it at its turn.
    const ItemOpening::State opening = background->Record()->opening.Get();
    if (opening.isUnderWay && ItemOpening::Clock::now() - opening.began < kCallAnswered) return false;
    if (LooksForSender(background) && SilenceOf(background) == kEndOfTime) return false;
    return ReadinessOf(background) == Readiness::Missing || IsSilentTooLong(background);
}

// ---- What others send ----

// So does a nested list that stands on such an item and has nothing else to play.
bool Outlook::IsRemote(const Item& item) {
    if (const NestedList nested(item); nested) {
        const Item source = nested.Source();
        return source && IsRemote(source) && !nested->outlook.HasSubstitute(source);
    }
    return !item->IsCommand() && IsRemoteTarget(ToUtf8(item->Path()));
}

// A stream that has just been opened. Another list sends at once, or its programme is over.
bool Outlook::IsFilling(const Item& item) {
    if (!Outlook::IsRemote(item) || item->Phase() != ePP_Running || HasFrame(item)) return false;
    return !item->PlaysOtherObject() || !item->Record()->opening.Get().IsOver(kFirstOfList);
}

bool Outlook::HasFrame(const Item& item) {
    ComPtr<IZFrame> frame;
    const auto object = item->InnerObject().As<IZObject>();
    return object && SUCCEEDED(object->ObjectFrameGet(frame.Put(), u"max_wait=0 pixel_format=default"));
}

int64_t Outlook::SilenceOf(const Item& item) {
    const auto relay = item->InnerObject().As<IZRelay_I>();
    return relay ? relay->SilenceGet_I() : 0;
}

// Another list sends at least that often.
bool Outlook::IsSilent(const Item& item) { return SilenceOf(item) > kFirstOfList.count() * kMillisecond; }

// A stream on air may be silent for so long.
std::chrono::milliseconds Outlook::LongestSilence(const Item& item) {
    return LimitOf(NestedList::SourceOf(item)->InnerObject().Get(), target_options::kReadUrlWait);
}

bool Outlook::IsSilentTooLong(const Item& feed) {
    return SilenceOf(feed) > LongestSilence(feed).count() * kMillisecond;
}

// Another list tells when it has sent last, and sends on time.
bool Outlook::AwaitsPacket(const Item& feed) {
    const Item source = NestedList::SourceOf(feed);
    const int64_t silence = source->PlaysOtherObject() ? 0 : SilenceOf(source);
    return silence > 0 && silence != kEndOfTime;
}

bool Outlook::LooksForSender(const Item& item) { return item->Phase() == ePP_Running && item->PlaysOtherObject(); }

// It may be back under its name. What plays another list hears by itself when that goes on behind its end.
bool Outlook::MayBeBack(const Item& item) {
    const Item source = NestedList::SourceOf(item);
    const auto relay = source->InnerObject().As<IZRelay_I>();
    return !source->PlaysOtherObject() || (relay && relay->HasLostSender_I());
}

bool Outlook::WaitsOffAir(const Item& item) const {
    if (!list_.IsPlaying() || !item || item != WithoutCommand(list_.items.Current()) || !IsRemote(item)) return false;
    return item->IsInBreak() ? !item->Breaks().IsOver() : list_.WaitsForItsTurn();
}

// ---- What follows ----

Item Outlook::FindNext(const Item& item, bool inTurn) const {
    ListHold hold(list_.locks, LockMode::Read, "FindNext");
    if (!hold || !item) return nullptr;
    const std::optional<Item> goal = inTurn || !item->IsCommand() ? std::nullopt : list_.position.GoalOf(item);
    return goal ? *goal : list_.next.FindFollowing(item);
}

Item Outlook::BehindCommands(Item item) const {
    for (int32_t left = CountItems(); left > 0 && item && item->IsCommand(); --left) item = FindNext(item);
    return item;
}

// From `first` on, up to one that can play, if there is any.
std::vector<Item> Outlook::FindCandidates(const Item& first, Readiness* ofLast) const {
    std::vector<Item> found;
    ListHold hold(list_.locks, LockMode::Read, "FindCandidates");
    for (Item item = first; hold && item && std::ssize(found) < list_.items.Count();
         item = list_.next.FindFollowing(item)) {
        found.push_back(item);
        const Readiness readiness = ReadinessOf(item);
        if (ofLast) *ofLast = readiness;
        if (CanPlay(item, readiness)) break;
    }
    return found;
}

Item Outlook::FindStandIn(const Item& item) const {
    const std::vector<Item> candidates = FindCandidates(item);
    return candidates.empty() ? item : candidates.back();    // the list is being closed
}

bool Outlook::CanPlayFrom(const Item& first) const {
    const std::vector<Item> candidates = FindCandidates(first);
    return !candidates.empty() && CanPlay(candidates.back());
}

std::vector<Item> Outlook::FindComing() const {
    const Item next = list_.items.Next();
    Item following;
    {
        ListHold hold(list_.locks, LockMode::Read, "FindComing");
        if (hold && next) following = list_.next.FindCued(list_.items.Current());
    }
    return FindCandidates(following ? following : next);
}

// The feeds behind the next item whose turn is near. The films before them may be shorter than a call takes. One whose
// port another item needs until then is called behind that.
std::vector<Item> Outlook::FindSoon() const {
    std::vector<Item> soon;
    const Item current = WithoutCommand(list_.items.Current()), next = list_.items.Next();
    if (!current || !next || IsAtRest() || list_.owner.ListState() <= eZS_Closed || !PreparesNext()) return soon;
    int64_t begins = current->LeftOnAir();
    std::vector<std::string> before{ToUtf8(current->Path())};
    Item item = next;
    for (int32_t left = CountItems(); left > 0 && item && item != current; --left, item = FindNext(item)) {
        if (begins >= kCallsAhead.count() * kSecond) break;
        const Item source = NestedList::SourceOf(item);
        const std::string path = source->IsCommand() ? std::string() : ToUtf8(source->Path());
        auto sharesPort = [&](const std::string& other) { return IsDatagramUrl(path) && SharePort(path, other); };
        const bool isFeed = item != next && IsRemote(item) && !IsObjectUrl(path);
        if (isFeed && std::ranges::none_of(before, sharesPort)) soon.push_back(item);
        before.push_back(path);
        const int64_t time = item->TimeOnAir();
        if (time <= 0 && !item->IsCommand()) break;    // not known yet
        begins += time;
    }
    return soon;
}

// Those that come before its first picture.
std::vector<BreakList::Entry> Outlook::FindFirstBreaks(const Item& owner, bool atItsTime) const {
    if (owner->IsInterrupted()) return {};    // that comes first
    std::vector<BreakList::Entry> breaks;
    if (atItsTime) breaks = list_.scheduledStarts.FindBreaksOfItsTime(owner);
    std::erase_if(breaks, &BreakList::Entry::isCommand);
    std::ranges::copy(owner->Breaks().FindNextBreaks(list_.owner.PlaybackRate() > 0, BreakList::Search::AtStart),
                      std::back_inserter(breaks));
    return breaks;
}

bool Outlook::MustOpen(const Item& item) const {
    const Item first = BehindCommands(item);
    if (!first || first->IsCommand()) return false;
    return ReadinessOf(first) >= Readiness::Closed || IsFilling(first) || MustOpenFirstBreak(first);
}

bool Outlook::MustOpenNext() const { return MustOpen(FindNext(list_.items.Current())); }

bool Outlook::MustOpenFirstBreak(const Item& owner, bool atItsTime) const {
    const std::vector<BreakList::Entry> breaks = FindFirstBreaks(owner, atItsTime);
    return !breaks.empty() && ReadinessOf(breaks.front().item) == Readiness::Closed && !IsHung(breaks.front().item);
}

bool Outlook::HasOpenFirst() const {
    Readiness first = Readiness::Nothing;    // asked once: lists may be nested deeply
    FindCandidates(list_.play.FindFirst(), &first);
    return first <= Readiness::Ready;
}

bool Outlook::HasSubstitute(const Item& playing) const {
    return (IsRemote(playing) || IsLost(playing)) && (playing->HasWaitingTarget() || HasOther(playing));
}

// So is a nested list that has nothing else to play.
bool Outlook::IsLost(const Item& playing) {
    const NestedList nested(playing);
    const Item source = nested ? nested.Source() : Item();
    if (nested) return source && IsLost(source) && !nested->outlook.HasSubstitute(source);
    return playing->Supply() == FilmSupply::Lost;
}

bool Outlook::HasOther(const Item& playing) const {
    if (playing->IsBreak()) return true;    // its item goes on
    const Item current = list_.items.Current();
    const std::vector<Item> candidates = FindCandidates(FindNext(current));
    if (candidates.empty() || candidates.back() == current || !CanPlay(candidates.back())) return false;
    // If its disk has only just come back, so may that of what plays.
    const Item& other = candidates.back();
    return !FilmDisks::IsDiskLate(other) &&
           !other->Record()->disk.HasComeBackSince(ItemOpening::Clock::now() - kComesBack);
}

bool Outlook::AwaitsSender(const Item& next) const {
    return list_.IsLoop() && std::ranges::any_of(FindCandidates(next), IsRemote);
}

int32_t Outlook::CountItems() const {
    ListHold hold(list_.locks, LockMode::Read, "CountItems");
    return hold ? list_.items.Count() : 0;
}

bool Outlook::PreparesNext() const {
    return PropsGetIntByName(list_.owner.Tree().FindPropsNode("object"), list_options::kInitNext.path,
                             list_options::kInitNext.absent) != 0;
}

// A nested list keeps its slots while it is closed, until its next turn.
bool Outlook::IsAtRest() const {
    return list_.owner.ListState() <= eZS_Closed && list_.owner.Output().GetInternalReceiver() != 0;
}

}    // namespace nolvaret
