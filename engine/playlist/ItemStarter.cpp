#include "playlist/ItemStarter.h"

#include <nolvaret/Text.h>

#include <algorithm>
#include <filesystem>
#include <set>

#include "exchange/Relay.h"
#include "fileobject/CCoZFile.h"
#include "foundation/TextTools.h"
#include "packer/IZPackerImpl.h"
#include "packer/TargetOptions.h"
#include "platform/system/ComCall.h"
#include "platform/system/DiskState.h"
#include "platform/system/WorkPool.h"
#include "playlist/ItemCreation.h"
#include "playlist/ListOptions.h"
#include "playlist/NestedList.h"
#include "playlist/ObjectLimit.h"
#include "playlist/PlaylistParts.h"
#include "proptree/TypedAccess.h"
#include "readers/OpenTargets.h"

namespace nolvaret {

using Item = ItemList::Item;

namespace {

thread_local int reportsHere = 0;    // of failures, which may lead to the list's end

constexpr int kStartTries = 4;
constexpr std::chrono::seconds kLongestReport{1};        // a handler may wait for this thread
constexpr std::chrono::seconds kTimeToOpen{1};           // that an item has before another one plays in its place
constexpr std::chrono::milliseconds kNextBehind{200};    // between those that open behind one that takes longer
constexpr std::chrono::milliseconds kRetryDelay{500};
constexpr std::chrono::seconds kYoung{2};    // a try to open a stream: its sender has answered, or would have refused
constexpr std::chrono::milliseconds kLookAgain{50};
constexpr std::chrono::seconds kLongestFill{3};           // of a stream's buffer, before its first picture
constexpr std::chrono::milliseconds kFirstOfList{200};    // that another list takes for its first picture
constexpr std::chrono::seconds kLastChance{8};            // of a film as a break that can't come later any more
constexpr std::chrono::milliseconds kShortWait{40};       // for which the pictures on their way last
constexpr std::chrono::seconds kOnceMore{3};              // at a start, for a stream that has failed before
constexpr std::chrono::seconds kStaysOpen{1};             // what a wait has opened, for the step behind it
constexpr std::chrono::seconds kTurnsBack{5};             // what the list has turned away from
constexpr std::chrono::seconds kLastLook{2};              // before its turn, at a film whose disk hasn't answered
constexpr std::chrono::milliseconds kLongestLook{200};    // at a file on a healthy disk
constexpr size_t kMostInOneLook = 100;                    // films that may be gone
constexpr std::chrono::seconds kStaysKnown{1};            // that a disk has answered
constexpr std::chrono::seconds kComesBack{5};             // for which a film takes that was lost with its disk
constexpr std::chrono::seconds kCallsAhead{10};           // of its turn: a feed may have a key frame every 5 s

// The name of one file, and not a pattern for the names of many pictures.
bool IsPlainPath(std::string_view target) { return target.starts_with('/') && target.find('%') == target.npos; }

bool IsDatagramUrl(std::string_view target) { return target.starts_with("udp:") || target.starts_with("rtp:"); }

bool HasFrame(const Item& item) {
    ComPtr<IZFrame> frame;
    const auto object = item->InnerObject().As<IZObject>();
    return object && SUCCEEDED(object->ObjectFrameGet(frame.Put(), u"max_wait=0 pixel_format=default"));
}

// Of a nested list: another seek would try once more to open what it has just passed over. A closed one has forgotten
// the break in which its in point lies.
bool StandsAtStart(const Item& item) {
    if (item->Phase() == ePP_Closed && item->Range().in > 0) return false;
    double position = 0;
    const auto file = item->InnerObject().As<IZFile>();
    return file && SUCCEEDED(file->FilePosGet(&position)) && ToRefTime(position) <= item->Range().in;
}

int64_t SilenceOf(const Item& item) {
    const auto relay = item->InnerObject().As<IZRelay_I>();
    return relay ? relay->SilenceGet_I() : 0;
}

// When no try to open it says so.
HRESULT WhyMissing(const Item& item, HRESULT tried) {
    return FAILED(tried) ? tried : SilenceOf(item) == kEndOfTime ? Z_E_NO_ENTRY : Z_E_TIMEOUT;
}

// It may be back under its name. What plays another list hears by itself when that goes on behind its end.
bool MayBeBack(const Item& item) {
    const Item source = NestedList::SourceOf(item);
    const auto relay = source->InnerObject().As<IZRelay_I>();
    return !source->PlaysOtherObject() || (relay && relay->HasLostSender_I());
}

// Another list sends at least that often.
bool IsSilent(const Item& item) { return SilenceOf(item) > kFirstOfList.count() * kMillisecond; }

// What plays another list looks itself whether that sends again, or another one of its name does.
bool LooksForSender(const Item& item) { return item->Phase() == ePP_Running && item->PlaysOtherObject(); }

// A stream that has just been opened. Another list sends at once, or its programme is over.
bool IsFilling(const Item& item) {
    if (!ItemStarter::IsRemote(item) || item->Phase() != ePP_Running || HasFrame(item)) return false;
    return !item->PlaysOtherObject() || !item->Record()->opening.Get().IsOver(kFirstOfList);
}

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

// A stream on air may be silent for so long.
std::chrono::milliseconds LongestSilence(const Item& item) {
    return LimitOf(NestedList::SourceOf(item)->InnerObject().Get(), target_options::kReadUrlWait);
}

// An object that is waited for stays open, even if it was opened for a request that is over.
class AwaitedObject {
public:
    explicit AwaitedObject(std::shared_ptr<ObjectRecord> record) : record_(std::move(record)) { ++record_->startsSoon; }
    ~AwaitedObject() { --record_->startsSoon; }
    AwaitedObject(const AwaitedObject&) = delete;
    AwaitedObject& operator=(const AwaitedObject&) = delete;

private:
    const std::shared_ptr<ObjectRecord> record_;
};

}    // namespace

// For a walk over items in their order. Where one film isn't there, as on an archive that is gone, one look tells that
// of many behind it too: a try of each would take a moment and a server.
class ItemStarter::GoneFilms {
public:
    explicit GoneFilms(const ItemStarter& starter) : list_(starter.list_) {}

    // True: it couldn't be opened just now.
    bool Pass(const Item& item) {
        const Item before = std::exchange(before_, item);
        if (!WasGone(item) && !(before && WasGone(before))) return false;
        auto isGone = [&] { return std::ranges::find(gone_, item) != gone_.end(); };
        if (!isGone()) Look(item);
        if (!isGone()) return false;
        ItemOpening& opening = item->Record()->opening;
        opening.Note(Z_E_NO_ENTRY);
        opening.GiveUp(Z_E_NO_ENTRY);
        return true;
    }

private:
    static bool WasGone(const Item& item) {
        const ItemOpening::State opening = item->Record()->opening.Get();
        return opening.EndedInVain() && opening.result == Z_E_NO_ENTRY;
    }

    // From this film on, up to one that is there.
    void Look(const Item& first) {
        struct Files {
            std::vector<std::string> paths;
            std::atomic<size_t> gone{0};
        };
        const auto files = std::make_shared<Files>();
        gone_.clear();
        if (isSilent_) return;
        {
            ListHold hold(list_.locks, LockMode::Read, "GoneFilms");
            for (Item item = first; hold && item && gone_.size() < kMostInOneLook;
                 item = list_.items.FindNextPlayable(item, false)) {
                if (item->IsCommand()) continue;
                const std::string path = ToUtf8(item->Path());
                if (!IsPlainPath(path) || item->IsPlaylistItem() || item->HasWaitingTarget()) break;
                gone_.push_back(item);
                files->paths.push_back(path);
            }
        }
        const std::future<void> end = StartWork([files] {
            std::error_code error;
            for (const std::string& path : files->paths) {
                if (std::filesystem::status(path, error).type() != std::filesystem::file_type::not_found) return;
                ++files->gone;
            }
        });
        isSilent_ = end.wait_for(kShortWait) != std::future_status::ready;
        gone_.resize(files->gone);
    }

    PlaylistParts& list_;
    Item before_;
    std::vector<Item> gone_;
    bool isSilent_ = false;    // their disk
};

StartedItem::StartedItem(const Item& item) {
    while (item && !item_) {
        record_ = item->Record();
        if (!record_->use.Begin(IsDeliveringThread(item->InnerObject().Get()))) return;
        if (record_ == item->Record())
            item_ = item;
        else
            record_->use.End();    // it has got another object meanwhile
    }
}

StartedItem ItemStarter::StartItem_I(Item item, From from, double position, When when) {
    const std::shared_ptr<ObjectRecord> first = item ? item->Record() : nullptr;
    const uint64_t turn = first ? first->opening.Get().turns : 0;
    GoneFilms gone(*this);
    for (int32_t left = CountItems(); item && left > 0; --left) {
        if (when == When::Ahead && !gone.Pass(item) && item->Record() != first) PassSilentDisk(item);
        if (StartedItem started = StartOne(item, from, position, when)) return started;
        if (when == When::Ahead && first->opening.Get().turns != turn) return {};    // the list has moved on
        ListHold hold(list_.locks, LockMode::Read, "StartItem_I");
        if (!hold) return {};
        item = when == When::Ahead ? list_.next.FindCued(item) : list_.next.FindFollowing(item);
        if (from == From::Position) from = From::Start;
        if (item && item == list_.items.Current() && list_.items.Count() > 1) return StartAgain(item);
    }
    return {};
}

StartedItem ItemStarter::StartAgain(const Item& current) {
    eZState state = eZS_Closed;
    current->ObjectStateGet(&state);
    return state <= eZS_Closed || current->Phase() == ePP_Failed ? StartedItem() : StartedItem(current);
}

bool ItemStarter::IsThere(const Item& item) {
    const bool hasLostSender = SilenceOf(NestedList::SourceOf(item)) > kLongestFill.count() * kSecond;
    if (hasLostSender) {
        ReportOpenFailure(item, Z_E_NO_ENTRY);
        return false;
    }
    return ReadinessOf(item) < Readiness::Closed || StartOne(item, From::Start, 0, When::Now);
}

// Empty: another one is to play in its place.
StartedItem ItemStarter::StartOne(const Item& item, From from, double position, When when) {
    if (item == list_.items.Background()) return {};
    if (when == When::Ahead && list_.switcher.FadesOut(item)) return {};    // a start would end that
    if (item->IsCommand() && when != When::Ahead) return StartedItem(item);
    const bool isFree = LeaveToOthers(item);
    const std::shared_ptr<ObjectRecord> record = item->Record();
    const ItemOpening::State opening = record->opening.Get();
    const bool isInUse = !isFree || IsUsedByCurrent(item, from, when);
    const Readiness readiness = isInUse ? Readiness::Ready : ReadinessOf(item);
    HRESULT hr = S_OK;
    const bool isKnown = readiness == Readiness::Failed && (opening.isUnderWay || opening.HasJustFailed());
    const bool isReported = when != When::Ahead && record->opening.Restart();
    if (when == When::Ahead && readiness == Readiness::Missing) {
        OpenOnPool(item);
        return {};
    }
    if (readiness == Readiness::Missing || (readiness == Readiness::Failed && (when != When::Ahead || isKnown)))
        hr = WhyMissing(item, isKnown || !opening.isUnderWay ? opening.result : S_OK);
    if (when != When::Ahead && !isFree) hr = Z_E_BUSY;
    StartedItem started(SUCCEEDED(hr) ? item : nullptr);
    if (SUCCEEDED(hr) && !started) hr = Z_E_BUSY;    // a handler asks for it that the item's own close has called
    if (started && !IsUsedByCurrent(item, from, when)) hr = TryStart(item, from, position, when);
    if (SUCCEEDED(hr)) {
        ReportLack(item);
        return started;
    }
    started = {};
    if (list_.owner.Output().IsStopping()) return {};    // it is being closed with the list, or not started yet
    const bool isNews = when == When::Ahead ? record->opening.MarkReported(opening.turns) : !isReported;
    if (isNews) ReportOpenFailure(item, hr);
    if (when != When::Ahead && !list_.IsPlaying()) record->opening.MarkReported(opening.turns + 1);    // for its start
    return {};
}

void ItemStarter::PassOver(const Item& item) {
    ItemOpening& opening = item->Record()->opening;
    const ItemOpening::State state = opening.Get();
    if (opening.MarkReported(state.turns)) ReportOpenFailure(item, WhyMissing(item, state.result));
    opening.Restart();
}

// In another list, which has it on air.
bool ItemStarter::PlaysElsewhere(const Item& item) const {
    const ComPtr<IUnknown> receiver = item->ItemPackerReceiverGet();
    return receiver && !IsSameObject(receiver.Get(), list_.owner.Identity());
}

bool ItemStarter::LeaveToOthers(const Item& item) const {
    auto isTaken = [&] { return PlaysElsewhere(item); };
    const bool isOnAir = list_.IsPlaying() && item == list_.GetPlayingItem();    // else the place is the other list's
    if (!isTaken() || SUCCEEDED(item->PlayCopy(isOnAir, isTaken))) return true;
    const ComPtr<IUnknown> other = item->ItemPackerReceiverGet();    // one around us or inside takes turns with us
    return !other || HoldsObject(other.Get(), list_.owner.Identity()) ||
           HoldsObject(list_.owner.Identity(), other.Get());
}

// Whether the item's object plays for the current item, or waits for it where a stop has left it.
bool ItemStarter::IsUsedByCurrent(const Item& item, From from, When when) const {
    if (from == From::WhereItIs || item->IsCommand() || item->IsEmptyPlaylistItem()) return false;
    const Item current = list_.items.Current();
    if (when != When::Ahead) return list_.IsPlaying() && IsCurrentItem(current, item->Identity());
    return IsCurrentItem(current, item->Identity()) || (current && IsSameItem(current->Identity(), item->Identity())) ||
           PlaysElsewhere(item);
}

StartedItem ItemStarter::StartBreak(const Item& item, double position, When when) {
    if (!LeaveToOthers(item)) return {};
    const bool isTurn = when == When::Now, isInUse = IsUsedByCurrent(item, From::Start, when);
    if (!isTurn) {    // another place plays the same object, and is perhaps just being faded out
        auto again = list_.UnlessGone([this, item] {
            if (IsNeeded(item)) StartBreak(item, 0, When::Ahead);
        });
        TransitionSlot& slot = list_.owner.Output().Transition();
        if (slot.AfterTransitionFrom(item->InnerObject().Get(), std::move(again))) return {};
    }
    const Readiness readiness = isInUse ? Readiness::Ready : ReadinessOf(item);
    if (isInUse && !isTurn) return {};
    ItemOpening& opening = item->Record()->opening;
    if (readiness == Readiness::Failed && isTurn) opening.Restart();
    if ((readiness == Readiness::Failed || IsHung(item)) && isTurn) return {};
    if (readiness == Readiness::Missing) {
        if (isTurn)
            opening.Restart();
        else
            OpenOnPool(item);
        return {};
    }
    StartedItem started(item);
    if (started && isInUse) {    // the switch seeks an object that it shares with the leaving item
        if (item == list_.GetPlayingItem()) item->ItemFilePosSet(position + ToSeconds(item->Range().in));
    } else if (started && FAILED(TryStart(item, position > 0 ? From::Position : From::Start, position, when))) {
        return {};
    }
    if (started) ReportLack(item);
    return started;
}

void ItemStarter::KeepStarted(const Item& item) {
    if (PlaysElsewhere(item) && LeaveToOthers(item)) TryStart(item, From::WhereItIs, 0);
}

void ItemStarter::Restart(const Item& item, double position) {
    TryStart(item, position > 0 ? From::Position : From::Start, position);    // it has been running until now
}

void ItemStarter::ReportOpenFailure(const Item& item, HRESULT why, std::string companion) {
    if (item->IsCommand() || item->IsEmptyPlaylistItem()) return;
    if (list_.owner.Output().IsStopping()) return;    // it is being closed with the list
    ++pendingFailureEvents_;
    list_.locks.WhenFree([this, item, why, companion = std::move(companion)] {
        const struct Reporting {
            explicit Reporting(std::atomic<int>& pending) : pending(pending) { ++reportsHere; }
            ~Reporting() {
                --reportsHere;
                --pending;
            }
            std::atomic<int>& pending;
        } reporting(pendingFailureEvents_);
        if (companion.empty()) CountAsMissing(item);
        const std::string code = FormatText("0x%08X", static_cast<unsigned>(why));
        const std::string path = companion.empty() ? ToUtf8(item->Path()) : companion;
        list_.owner.FireListEvent(path, "openfailed", code, item->Identity());
    });
}

// It plays without these files. What is open before the list's start is told there.
void ItemStarter::ReportLack(const Item& item, bool isAnew) {
    const std::map<std::string, HRESULT> lacking = item->Lacks();
    if (lacking.empty() || list_.owner.Output().IsStopping()) return;
    if (!item->Record()->opening.MarkLackReported() && !isAnew) return;
    for (const auto& [companion, why] : lacking) ReportOpenFailure(item, why, companion);
}

void ItemStarter::WaitForFailureEvents() const {
    const auto latest = ItemOpening::Clock::now() + kLongestReport;
    while (HasPendingFailureEvents() && reportsHere == 0 && ItemOpening::Clock::now() < latest) SleepMillisecond();
}

HRESULT ItemStarter::TryStart(const Item& item, From from, double position, When when) {
    const std::shared_ptr<ObjectRecord> record = item->Record();
    const bool isNoted = when == When::Ahead && IsClosed(ReadinessOf(item)) && record->opening.Begin();
    if (isNoted) StampFilm(item);
    item->ReadThroughPictures();
    HRESULT hr = Z_E_PEER_FAILED;
    // A server may die for reasons of its own, and another thread rewind the nested list that it prepares too. Neither
    // should cost the item.
    auto isByChance = [&] {
        return hr == Z_E_PEER_FAILED || (hr == E_ABORT && item->IsPlaylistItem() && !list_.owner.Output().IsStopping());
    };
    // Here the pool opens what a step will start.
    const bool isTurn = when == When::Now && list_.IsPlaying() && list_.locks.IsInStep();
    for (int tries = 0; isByChance() && tries < kStartTries; ++tries) hr = StartObject(item, from, position, isTurn);
    if (isNoted)
        record->opening.End(hr);
    else if (when == When::Ahead)
        record->opening.Note(hr);
    if (SUCCEEDED(hr) && item->Times().isMissing) CountAsMissing(item, false);
    return hr;
}

HRESULT ItemStarter::StartObject(const Item& item, From from, double position, bool isTurn) {
    if (item->IsEmptyPlaylistItem()) return E_FAIL;
    if (from != From::WhereItIs) {
        const double place = from == From::Position ? position + ToSeconds(item->Range().in) : -1;
        if (list_.switcher.SendBehindFade(item, place)) return S_OK;
        list_.owner.Output().Transition().TransitionFree(item->InnerObject().Get());
    }
    const uint64_t changes = item->Record()->cue.Changes();    // first: the list may turn round at any time
    item->FollowRate(list_.Rate());
    if (from == From::WhereItIs) item->TakeBack();
    // What another object sends runs on while the item waits for its turn.
    const bool isAnew = from == From::Start && item->PlaysOtherObject();
    if (isAnew || from == From::Position) {
        const HRESULT hr = item->ItemFilePosSet(position + ToSeconds(item->Range().in));
        const bool hasNothingThere = item->IsPlaylistItem() && (hr == E_FAIL || hr == PLAYLIST_E_NO_NEXT);
        if (hasNothingThere) return hr;
    }

    eZState before = eZS_Closed;
    item->FileStateGet(&before, nullptr);
    const Z_AV_PROPS wanted = list_.owner.Output().Formats().GetSlot(eZFT_Convert);
    item->FormatVideoSet(eZFT_Convert, &wanted.vidProps);
    item->FormatAudioSet(eZFT_Convert, &wanted.audProps);
    if (item->IsPlaylistItem()) return StartList(item, from, isTurn, changes);

    const int64_t duration = item->GetItemPlayDuration();
    const HRESULT hr = item->ItemFilePlayStart();
    if (FAILED(hr)) {
        if (from == From::Position) item->ForgetPosition();
        return hr;
    }
    if (item->GetItemPlayDuration() != duration) TakeNewDuration(item);
    item->FollowRate(list_.Rate());    // whether it is a live stream is known only now

    // What was opened just now stands at its in point.
    const bool isFresh = hr == S_OK && before <= eZS_Closed && item->RateIn(list_.Rate()) > 0;
    if (isFresh && from != From::Position) item->Record()->cue.MarkAtStart(changes);
    if (from == From::Start) item->CueToStart(list_.Rate(), list_.items.TimeBeforeOut(item));
    return S_OK;
}

// It begins at its turn, with the entries that it has by then. Until that it is only open.
HRESULT ItemStarter::StartList(const Item& item, From from, bool isTurn, uint64_t changes) {
    const NestedList nested(item);
    if (!nested) return E_NOINTERFACE;
    const bool plays = nested->IsPlaying();
    // One that a client has started waits at its start, and may pause there. One that was left in the middle begins
    // anew.
    if (plays && item->Record()->cue.IsAtStart()) return S_OK;
    if (from == From::WhereItIs && (plays || list_.play.HasEndedOffAir(item))) return GoOn(item);
    const int64_t duration = item->GetItemPlayDuration();
    if (from == From::Start) {
        const bool isForward = item->RateIn(list_.Rate()) > 0;
        if (!isForward && !ListLocks::IsInAnyStep()) {
            nested->position.LearnEnd();
            item->UpdateRange();    // that list tells us only when its locks are free
        }
        if (!plays && isForward && StandsAtStart(item)) item->Record()->cue.MarkAtStart(changes);
        item->CueToStart(list_.Rate(), list_.items.TimeBeforeOut(item));
        if (nested->IsPlaying()) return S_OK;    // a client has sent it where it is
    }
    const uint64_t stops = nested->play.Stops();
    HRESULT hr = [&] {
        if (!isTurn) return item->OpenList();
        const Entry entry(*this, item);
        return item->ItemFilePlayStart();
    }();
    // Its handlers may have turned this list round.
    if (isTurn) item->FollowRate(list_.Rate());
    const bool mayWait = !ListLocks::IsInAnyStep();    // as in OpenFor
    if (SUCCEEDED(hr) && (isTurn ? item->Phase() != ePP_Running : mayWait && !nested->starter.OpenFirst()))
        hr = nested->play.Stops() != stops ? E_ABORT : E_FAIL;    // then nothing in it can play
    if (FAILED(hr) && from == From::Position) item->ForgetPosition();
    if (SUCCEEDED(hr) && item->GetItemPlayDuration() != duration) TakeNewDuration(item);
    return hr;
}

HRESULT ItemStarter::GoOn(const Item& item) {
    const NestedList nested(item);
    if (!nested || !(nested->IsPlaying() || list_.play.HasEndedOffAir(item))) return item->ItemFilePlayStart();
    nested->play.GoOnWithOuter(false, list_.play.KeepsWaitInside());
    return S_OK;
}

// A document need not give durations: the offsets and start times behind the item follow when it is open.
void ItemStarter::TakeNewDuration(const Item& item) {
    ItemList& items = list_.items;
    const std::vector<ComPtr<IUnknown>> sharers = item->Record()->Items();
    ListHold hold(list_.locks, LockMode::Write, "TakeNewDuration");
    if (!hold) return;
    Item first;    // of the entries that get a length: others play the same film, and had none
    for (const ComPtr<IUnknown>& sharer : sharers) {
        const Item entry = CCoZItem::Of(sharer.Get());
        const int32_t index = entry == item || entry->LacksLength() ? items.IndexOf(entry) : -1;
        if (index < 0) continue;
        entry->UpdateRange();
        if (!first || index < items.IndexOf(first)) first = entry;
    }
    if (first) items.ListChanged(first, items.IndexOf(first) < items.IndexOf(items.Current()));
    if (items.IndexOf(item) < 0)    // a break
        for (const Item& owner : {items.Current(), items.Next()})
            if (items.IndexOf(owner) >= 0) items.ListChanged(owner, false);
    list_.owner.NotifyContainer_I();
    list_.locks.WhenFree([item] { item->ShareLength(); });    // with other lists, and where it is a break
}

// Then it takes no time, and what follows it starts so much earlier.
void ItemStarter::CountAsMissing(const Item& item, bool isMissing) {
    ItemList& items = list_.items;
    ListHold hold(list_.locks, LockMode::Write, "CountAsMissing");
    if (!hold) return;
    const bool hasChanged = item->Times().isMissing.exchange(isMissing) != isMissing;
    const bool isEntry = items.IndexOf(item) >= 0;    // else a break
    for (const Item& entry : isEntry ? std::vector{item} : std::vector{items.Current(), items.Next()})
        if (items.IndexOf(entry) >= 0) items.ListChanged(entry, false);
    if (hasChanged) list_.owner.NotifyContainer_I();
}

void ItemStarter::FollowGrowth() {
    for (const Item& item : {list_.items.Current(), list_.items.Next()}) {
        if (item) item->GrownDuration();
        if (item && item->Times().isRecording && !list_.items.IsCounted(item)) TakeNewDuration(item);
    }
}

// ---- Current and next ----

void ItemStarter::InitCur(const Item& item) {
    if (!item || item->IsCommand()) return;
    if (IsRemote(item) || ReadinessOf(item) >= Readiness::Closed) return OpenOnPool(item);
    const Item current = list_.items.Current();
    const StartedItem started = StartItem_I(item, From::Start);
    const bool hasMoved = list_.items.Current() != current;    // in a handler, which may have taken the item out
    if (started && !hasMoved) list_.items.SetCurrent(started.Get());
}

// A client doesn't wait for what isn't open.
void ItemStarter::InitNext(const Item& item) {
    if (!item) return;
    list_.locks.WhenFree([this, item] {
        if (ReadinessOf(item) >= Readiness::Closed)
            list_.Later({}, [this, item] { PrepareNext(item); });
        else
            PrepareNext(item);
    });
}

// Outside any step: the list may move on meanwhile.
void ItemStarter::PrepareNext(const Item& item) {
    if (!IsNeeded(item) && !KeepsItemsOpen()) return Deactivate(item, false);
    if (list_.items.Current() == item) return;
    // Another item plays the same object, and is just being faded out.
    auto again = list_.UnlessGone([this, item] { PrepareNext(item); });
    if (list_.owner.Output().Transition().AfterTransitionFrom(item->InnerObject().Get(), std::move(again))) return;
    if (const Item before = reserve_.Exchange(nullptr); before && before != item) Deactivate(before, false);
    StartedItem started;
    if (PreparesNext()) {
        started = StartItem_I(item, From::Start, 0, When::Ahead);
        if (!started) return;
    }
    Item next = started.Get();
    const std::vector<Item> candidates = next == item ? std::vector<Item>() : FindCandidates(item);
    // It may still come; until then there is another one.
    if (const auto remote = std::ranges::find_if(candidates, IsRemote); remote != candidates.end())
        reserve_.Set(std::exchange(next, *remote));
    if (next != item && !item->IsLiveItem()) {
        ListHold hold(list_.locks, LockMode::Write, "InitNext");
        if (hold && list_.items.Next() == item) list_.items.SetNext(next);
    }
    const Item last = started ? started.Get() : item;
    started = {};
    Deactivate(last, false);
    list_.breaks.Prepare();
}

bool ItemStarter::PreparesNext() const {
    return PropsGetIntByName(list_.owner.Tree().FindPropsNode("object"), list_options::kInitNext.path,
                             list_options::kInitNext.absent) != 0;
}

bool ItemStarter::MayFollow(const Item& item) const {
    const Readiness readiness = ReadinessOf(item);
    const ItemOpening::State opening = item->Record()->opening.Get();
    return readiness != Readiness::Nothing &&
           (!opening.WasTried() || (readiness == Readiness::Ready && !opening.EndedInVain()));
}

void ItemStarter::InitNextLater(const Item& item) {
    const PropertyTree& options = list_.owner.Tree();
    const int32_t atRoot = ReadOption(options, list_options::kInitNextDelay);
    const int32_t delay = GetNodeAttribute(options.FindPropsNode("object"), list_options::kInitNextDelay.path, atRoot);
    list_.Later(std::chrono::milliseconds(delay), [this, item] { InitNext(item); });
}

// ---- With the locks free ----

// So does a nested list that stands on such an item and has nothing else to play.
bool ItemStarter::IsRemote(const Item& item) {
    if (const NestedList nested(item); nested) {
        const Item source = nested.Source();
        return source && IsRemote(source) && !nested->starter.HasSubstitute(source);
    }
    return !item->IsCommand() && IsRemoteTarget(ToUtf8(item->Path()));
}

bool ItemStarter::IsOpen(const Item& item) const {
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
bool ItemStarter::IsOpening(const Item& item) {
    return item->Record()->opening.Get().isUnderWay && !item->HasToldStart();
}

// While an object opens it may not answer at once, so nobody asks it here.
Readiness ItemStarter::ReadinessOf(const Item& item) const {
    if (item->IsCommand() || item->IsEmptyPlaylistItem()) return Readiness::Nothing;
    const ItemOpening::State opening = item->Record()->opening.Get();
    // A closing that isn't over, as of an item whose plug-in hangs, would hold up the step that starts it.
    const bool closes =
        item->Record()->use.IsClosing() && !IsRemote(item) && !IsDeliveringThread(item->InnerObject().Get());
    if (item->IsLiveItem()) return Readiness::Ready;
    const bool isOpening = IsOpening(item);    // it may have begun to play, and its disk fallen silent behind that
    if (!closes && (!isOpening || item->Phase() == ePP_Running) && IsOpen(item)) {
        if (LacksDisk(item)) return Readiness::Failed;
        if (!isOpening) return Readiness::Ready;
    }
    return IsRemote(item) ? Readiness::Missing : opening.HasFailed() ? Readiness::Failed : Readiness::Closed;
}

// What couldn't be opened ahead of its turn is no substitute for what plays or may still come. Nor is what still opens
// on a disk that has been silent for as long as it may.
bool ItemStarter::CanPlay(const Item& item) const {
    const Readiness readiness = ReadinessOf(item);
    return readiness == Readiness::Ready || (readiness == Readiness::Closed && !LacksDisk(item) && !IsUnread(item) &&
                                             !item->Record()->opening.Get().EndedInVain());
}

bool ItemStarter::CanPlayFrom(const Item& first) const {
    const std::vector<Item> candidates = FindCandidates(first);
    return !candidates.empty() && CanPlay(candidates.back());
}

bool ItemStarter::AwaitsSender(const Item& next) const {
    return list_.IsLoop() && std::ranges::any_of(FindCandidates(next), IsRemote);
}

bool ItemStarter::HasSubstitute(const Item& playing) const {
    return (IsRemote(playing) || IsLost(playing)) && (playing->HasWaitingTarget() || HasOther(playing));
}

// So is a nested list that has nothing else to play.
bool ItemStarter::IsLost(const Item& playing) {
    const NestedList nested(playing);
    const Item source = nested ? nested.Source() : Item();
    if (nested) return source && IsLost(source) && !nested->starter.HasSubstitute(source);
    return playing->Supply() == FilmSupply::Lost;
}

bool ItemStarter::HasOther(const Item& playing) const {
    if (playing->IsBreak()) return true;    // its item goes on
    const Item current = list_.items.Current();
    const std::vector<Item> candidates = FindCandidates(FindNext(current));
    if (candidates.empty() || candidates.back() == current || !CanPlay(candidates.back())) return false;
    // If its disk has only just come back, so may that of what plays.
    const Item& other = candidates.back();
    return !IsDiskLate(other) && !other->Record()->disk.HasComeBackSince(ItemOpening::Clock::now() - kComesBack);
}

// While it is being opened. The item that it interrupts stands still for it as long as for its own data.
bool ItemStarter::IsHung(const Item& item) {
    const ItemOpening::State opening = item->Record()->opening.Get();
    return IsOpening(item) && !IsRemote(item) &&
           opening.IsLate(LimitOf(item->InnerObject().Get(), target_options::kReadFileWait));
}

bool ItemStarter::IsOnItsWay(const Item& item, int64_t late, bool isDueNow) {
    if (!IsRemote(item) && item->StartTime().Get().type == eZST_Specified && item->IsBreak()) {
        OpenOnPool(item, requests_);
        return IsOpening(item);
    }
    if (!IsRemote(item)) return item->IsBreak() && IsHung(item);
    if (AwaitsPort(item)) return false;
    if (ReadinessOf(item) != Readiness::Missing) {
        const Item source = NestedList::SourceOf(item);    // a nested list may start it only at its turn
        return late < kLongestFill.count() * kSecond && source->Phase() == ePP_Running &&
               SilenceOf(source) != kEndOfTime && (IsSilent(source) || !HasFrame(source));
    }
    const ItemOpening::State before = item->Record()->opening.Get();
    const bool hasJustEnded = before.WasTried() && !before.IsOver(kTimeToOpen) && before.result != E_ABORT;
    const bool mayAnswer = isDueNow && (!before.EndedInVain() || before.HasMissed(ItemOpening::Clock::now()));
    if (mayAnswer || (!before.HasJustFailed() && !hasJustEnded)) OpenOnPool(item);
    return item->Record()->opening.Get().isUnderWay;
}

// While one item takes long to open, the one behind it opens too, and then the next: a disk that doesn't answer costs
// its time once, and not for each film that lies there.
class ItemStarter::Behind {
public:
    Behind(ItemStarter& starter, Item item) : gone(starter), starter_(starter), item_(std::move(item)) {}
    ~Behind() {
        for (const Item& item : opened_)
            starter_.list_.Later(kStaysOpen, [&starter = starter_, item] { starter.Deactivate(item, false); });
    }
    Behind(const Behind&) = delete;
    Behind& operator=(const Behind&) = delete;

    void Look() {    // call it while something opens
        const auto now = ItemOpening::Clock::now();
        if (!item_ || now < next_) return;
        next_ = now + kNextBehind;
        int32_t left = starter_.CountItems();
        auto isPassed = [&] {
            return item_->IsCommand() || starter_.ReadinessOf(item_) == Readiness::Failed || IsDiskLate(item_);
        };
        do item_ = starter_.FindNext(item_);
        while (item_ && --left > 0 && isPassed());
        const bool opens =
            item_ && starter_.ReadinessOf(item_) >= Readiness::Closed && !starter_.list_.switcher.FadesOut(item_);
        if (!opens || std::ranges::find(opened_, item_) != opened_.end()) {
            item_ = nullptr;    // one that can play, or round the list
            return;
        }
        starter_.OpenOnPool(item_, starter_.requests_);
        opened_.push_back(item_);
    }

    // One before it has run out its time, and this one hangs too: so does the disk of both. What is queued in the item
    // may lie elsewhere. A disk that only has to wake up isn't read for a while either.
    bool IsVain(const Item& item) const {
        if (item->HasWaitingTarget()) return false;
        return (hasTimedOut_ && IsHung(item)) || IsOnSilentDisk(item) ||
               (IsUnread(item) && starter_.CanPlayFrom(starter_.FindNext(item)));
    }
    void EndWait(const Item& item) {
        ItemOpening& opening = item->Record()->opening;
        if (IsVain(item)) opening.GiveUp();
        const ItemOpening::State now = opening.Get();
        hasTimedOut_ |= now.HasTimedOut();
    }
    bool HasTimedOut() const { return hasTimedOut_; }
    bool WaitForDisks(const Item& first, const std::function<bool()>& isOver);

    bool isTurn = false;    // of what opens: a client hasn't sent the list there
    bool isLed = false;     // a command has: films have as long as behind what is on air
    const ItemOpening::Clock::time_point begin = ItemOpening::Clock::now();
    GoneFilms gone;

private:
    static void AddFailedFolders(const Item& item, std::set<std::string>* folders);

    ItemStarter& starter_;
    Item item_;
    std::vector<Item> opened_;
    bool hasTimedOut_ = false;
    ItemOpening::Clock::time_point next_ = ItemOpening::Clock::now() + kTimeToOpen;
};

// Those of films that couldn't be opened. One that has timed out has had its time.
void ItemStarter::Behind::AddFailedFolders(const Item& item, std::set<std::string>* folders) {
    if (const NestedList nested(item); nested) {
        ListHold hold(nested->locks, LockMode::Read, "AddFailedFolders");
        const std::vector<Item> entries = hold ? nested->items.Items() : std::vector<Item>();
        for (const Item& entry : entries) AddFailedFolders(entry, folders);
        return;
    }
    const std::string path = item->IsCommand() ? std::string() : ToUtf8(item->Path());
    const ItemOpening::State opening = item->Record()->opening.Get();
    if (IsPlainPath(path) && opening.EndedInVain() && !opening.HasTimedOut())
        folders->insert(std::filesystem::path(path).parent_path());
}

// From `first` on nothing can play, and the list would end. Where a disk is out, as that of a network whose server
// starts anew, its films aren't lost: the last picture stands until it answers. True: they have another try.
bool ItemStarter::Behind::WaitForDisks(const Item& first, const std::function<bool()>& isOver) {
    PlaylistParts& list = starter_.list_;
    struct Disks {
        std::set<std::string> folders;
        std::atomic<bool> areOut{false}, areAwaited{true};
    };
    const auto disks = std::make_shared<Disks>();
    std::vector<Item> films;
    Item item = first;
    for (int32_t left = starter_.CountItems(); item && left > 0 && !list.next.IsEarly(item);
         --left, item = starter_.FindNext(item)) {
        films.push_back(item);
        AddFailedFolders(item, &disks->folders);
    }
    if (disks->folders.empty()) return false;
    const std::future<void> look = StartWork([disks] {
        std::erase_if(disks->folders, [](const std::string& folder) { return !IsDiskOut(folder); });
        disks->areOut = !disks->folders.empty();
        while (disks->areOut && disks->areAwaited && std::ranges::all_of(disks->folders, IsDiskOut))
            std::this_thread::sleep_for(kLookAgain);
    });
    auto lookAt = ItemOpening::Clock::now() + kLookAgain;
    bool canPlay = false, isLeft = false;
    starter_.StandWhile([&] {
        if (const auto now = ItemOpening::Clock::now(); disks->areOut && now >= lookAt) {
            canPlay = starter_.CanPlayFrom(first);    // it has come, or a client has put it there
            isLeft = NestedList::HasOther(list);
            lookAt = now + kLookAgain;
        }
        const bool isBack = look.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
        return !isOver() && !isBack && !canPlay && !isLeft;
    });
    disks->areAwaited = false;
    if (!disks->areOut || isLeft) return false;
    for (const Item& film : films) film->Record()->opening.Retry();
    return true;
}

// What the list comes to behind this item. Out of its turn a command leads it elsewhere before its start time, too.
Item ItemStarter::FindNext(const Item& item, bool inTurn) const {
    ListHold hold(list_.locks, LockMode::Read, "FindNext");
    if (!hold || !item) return nullptr;
    const std::optional<Item> goal = inTurn || !item->IsCommand() ? std::nullopt : list_.position.GoalOf(item);
    return goal ? *goal : list_.next.FindFollowing(item);
}

void ItemStarter::OpenOnPool(const Item& item, uint64_t request, From from, double position) {
    const std::shared_ptr<ObjectRecord> record = item->Record();
    const Readiness readiness = ReadinessOf(item);
    const bool isLook = request == 0 && !IsRemote(item);
    if (readiness < Readiness::Closed || (readiness == Readiness::Failed && !isLook)) return;
    if (!record->opening.Begin(isLook)) return;
    // Ends also when the list has gone and nothing is opened.
    const std::shared_ptr<HRESULT> result(new HRESULT(E_ABORT), [record](HRESULT* ended) {
        record->opening.End(*ended);
        delete ended;
    });
    list_.Later({},
                [this, item, request, from, position, result] { *result = OpenNow(item, request, from, position); });
}

// Where a feed goes on behind its break, or when the list around this one comes back.
bool ItemStarter::WaitsOffAir(const Item& item) const {
    if (!list_.IsPlaying() || !item || item != WithoutCommand(list_.items.Current()) || !IsRemote(item)) return false;
    return item->IsInBreak() ? !item->Breaks().IsOver() : list_.WaitsForItsTurn();
}

HRESULT ItemStarter::OpenNow(const Item& item, uint64_t request, From from, double position) {
    if (request != requests_ && !IsNeeded(item) && !ComesSoon(item)) return E_ABORT;    // the list has moved on
    StartedItem started(item);
    if (!started) return E_ABORT;
    if (IsOpen(item)) return S_OK;
    const NestedList nested(item);
    const bool waits = WaitsOffAir(item);
    if (nested && waits) {    // it calls its sender itself
        const auto turn = ItemOpening::Clock::now();
        while (!IsOpen(item) && WaitsOffAir(item) && MayStillCome(item, turn)) SleepMillisecond();
        return IsOpen(item) ? S_OK : Z_E_TIMEOUT;
    }
    // It has just ended, and is the next item too: started here, it would be on air before the step to that.
    if (const Item first = nested && IsUsedByCurrent(item, from, When::Now) ? nested.Source() : Item()) {
        auto isOver = [&] { return list_.owner.Output().IsStopping(); };
        return nested->starter.OpenAgain(first, isOver) ? S_OK : E_FAIL;
    }
    // A step may just be leaving it, since it was found closed: what only looks ahead doesn't take it from its fade.
    const bool isLeft = item != list_.GetPlayingOrBackground() && list_.switcher.IsOnAir(item);
    if (request == 0 && (isLeft || list_.switcher.FadesOut(item))) return E_ABORT;
    // What comes from a network has ended, or has lost its sender while it stood. What was only stopped goes on.
    eZState state = eZS_Closed;
    if (IsRemote(item)) item->ObjectStateGet(&state);
    if (state > eZS_Stopped || (state == eZS_Stopped && item->Phase() == ePP_Opening)) {
        // A client's target is just coming there, or has come since: a close would end it. The next look tries again.
        if (item->GetsTarget() || IsOpen(item)) return E_ABORT;
        item->RestItem();
    }
    if (from == From::Start && waits) from = From::WhereItIs;
    StampFilm(item);
    HRESULT hr = TryStart(item, from, position);
    // What comes later may be called again before this has its port.
    while (hr == Z_E_BUSY && item->TakePort(ToUtf8(item->Path()))) hr = TryStart(item, from, position);
    // The step that wants it there seeks it again. Another one may come instead.
    if (from == From::Position) item->Record()->cue.MarkMoved();
    started = {};
    if (request != requests_) Deactivate(item, false);
    return hr;
}

// A programme may begin long after the item before it.
void ItemStarter::OpenNextAgain() {
    std::vector<Item> coming = FindComing();
    // A sender has hung up since the next item was prepared: what stands in for it isn't open yet.
    if (coming.size() > 1 && PreparesNext() && !reserve_.Get() && IsClosed(ReadinessOf(coming.back()))) {
        reserve_.Set(coming.back());
        OpenOnPool(coming.back());
    }
    if (const Item first = list_.IsPlaying() ? list_.play.Missed() : list_.play.FindFirst()) coming.push_back(first);
    const Item current = WithoutCommand(list_.items.Current());
    if (WaitsOffAir(current)) coming.push_back(current);
    if (const Item background = list_.items.Background(); list_.IsPlaying() && background && IsRemote(background))
        coming.push_back(background);    // its sender may have gone before the list's start
    for (const Item& owner : {list_.items.Current(), list_.items.Next()})
        for (const BreakList::Entry& entry : owner ? owner->Breaks().Entries() : std::vector<BreakList::Entry>())
            if (entry.item != owner->GetActiveItem() && list_.breaks.IsPrepared(entry.item))
                coming.push_back(entry.item);
    if (!coming.empty()) AskDisks(coming.front());
    for (const Item& feed : FindSoon())
        if (feed->Record()->opening.Get().IsOver(kRetryDelay)) OpenOnPool(feed);
    auto isTurnNear = [&] { return current && current->LeftOnAir() < kLastLook.count() * kSecond; };
    GoneFilms gone(*this);
    for (const Item& item : coming) {
        if (const NestedList nested(item); nested && !nested->IsPlaying()) nested->starter.OpenNextAgain();
        if (list_.switcher.FadesOut(item)) continue;
        const std::shared_ptr<ObjectRecord> record = item->Record();
        const ItemOpening::State opening = record->opening.Get();
        if (!IsRemote(item)) {
            if (item->IsBreak()) AskDisk(item);
            if (item != coming.front() && PassSilentDisk(item)) continue;
            const bool isLastLook =
                !item->IsBreak() && opening.HasHungBefore(ItemOpening::Clock::now() - kRetryDelay) && isTurnNear();
            const bool isDue = (opening.IsWorthALook() || isLastLook) && IsClosed(ReadinessOf(item));
            if (isDue && !gone.Pass(item)) OpenOnPool(item);
            continue;
        }
        const ePlayPhase phase = item->Phase();
        const bool wasThere = phase == ePP_Opening || phase == ePP_Ended;
        const bool wasTried = opening.WasTried() || opening.EndedInVain();    // also if it has been passed over since
        if (LooksForSender(item)) continue;
        if ((wasThere || wasTried) && opening.IsOver(kRetryDelay) && !CanPlay(item)) OpenOnPool(item);
    }
}

bool ItemStarter::OpenBackgroundAgain(const Item& background) {
    const bool isMissing = ReadinessOf(background) == Readiness::Missing;
    if (isMissing && background->Record()->opening.Get().IsOver(kRetryDelay)) OpenOnPool(background, requests_);
    return !isMissing;
}

bool ItemStarter::IsLostOffAir(const Item& background) const {
    if (!IsRemote(background)) return background->Phase() == ePP_Opening || IsLost(background);
    // It may be back already: it is just being called again, or its reader looks for it at its turn.
    const ItemOpening::State opening = background->Record()->opening.Get();
    if (opening.isUnderWay && ItemOpening::Clock::now() - opening.began < kYoung) return false;
    if (LooksForSender(background) && SilenceOf(background) == kEndOfTime) return false;
    return ReadinessOf(background) == Readiness::Missing || IsSilentTooLong(background);
}

// Another list tells when it has sent last, and sends on time.
bool ItemStarter::AwaitsPacket(const Item& feed) {
    const Item source = NestedList::SourceOf(feed);
    const int64_t silence = source->PlaysOtherObject() ? 0 : SilenceOf(source);
    return silence > 0 && silence != kEndOfTime;
}

bool ItemStarter::IsSilentTooLong(const Item& feed) {
    return SilenceOf(feed) > LongestSilence(feed).count() * kMillisecond;
}

bool ItemStarter::LearnLength(int32_t* index, int64_t before, bool waits) {
    Item owner;
    std::vector<Item> unknown;
    {
        ListHold hold(list_.locks, LockMode::Read, "LearnLength");
        auto addUnknown = [&](const Item& item) {
            if (item->IsCommand() || item->IsLiveItem() || IsRemote(item)) return;
            const PlayRange::Values range = item->Range();
            const ItemOpening::State opening = item->Record()->opening.Get();
            const bool isUnderWay = opening.isUnderWay;
            const ePlayPhase phase = item->Phase();
            // Who waits for a place makes do with the marks: else each film before it would be opened first.
            const bool hasLength = waits ? range.out > range.in : !item->LacksLength();
            const bool isOpen = hasLength || (phase != ePP_Closed && phase != ePP_Failed && !isUnderWay);
            // Its length is known first, and then the list counts it.
            const Item next = list_.items.At(*index + 1);
            const bool isCounted = !next || next->ListOffset() == owner->ListOffset() + owner->ListDuration();
            const bool isKnown =
                (isOpen && (!isUnderWay || (isCounted && !item->IsBreak()))) || opening.HasJustFailed();
            if (item->IsPlaylistItem() || !isKnown) unknown.push_back(item);
        };
        for (; hold && unknown.empty() && *index < list_.items.Count(); ++*index) {
            owner = list_.items.At(*index);
            if (owner->ListOffset() > before) return false;
            addUnknown(owner);
            for (const BreakList::Entry& entry : owner->Breaks().Entries()) addUnknown(entry.item);
        }
    }
    for (const Item& item : unknown) {
        if (const auto list = item->InnerObject().As<IZContainerItem_I>()) {
            const int64_t known = item->GetItemPlayDuration();
            list->LengthsLearn_I(waits);
            item->UpdateRange();    // that list tells us only when its locks are free
            if (item->GetItemPlayDuration() != known) item->IsBreak() ? owner->BreakChanged() : TakeNewDuration(item);
            continue;
        }
        const std::shared_ptr<ObjectRecord> record = item->Record();
        if (StartedItem started(item); started && record->opening.Begin()) {
            const HRESULT hr = TryStart(item, From::WhereItIs, 0);
            if (item->IsBreak()) owner->BreakChanged();    // first: then others take its length for known
            record->opening.End(hr);
            if (SUCCEEDED(hr))
                record->opening.Restart();
            else
                CountAsMissing(item);
        }
        const bool mayWait = waits && !ListLocks::IsInAnyStep();    // as below
        while (mayWait && IsOpening(item)) SleepMillisecond();
        item->IsBreak() ? CloseUnneeded(item, false) : Deactivate(item, false);
        if (item->IsBreak()) owner->BreakChanged();
    }
    return !unknown.empty();
}

void ItemStarter::LearnLengths(int32_t index) {
    list_.Later({}, [this, index]() mutable {
        if (LearnLength(&index, INT64_MAX, false)) LearnLengths(index);
    });
}

HRESULT ItemStarter::OpenTarget(const Item& item, int64_t playTime, bool inTurn) {
    return list_.locks.IsInStep() ? S_OK : OpenTarget(++requests_, item, playTime, inTurn);
}

void ItemStarter::OpenForList(const Item& item) {
    if (!list_.locks.IsInStep()) OpenTarget(requests_, item, -1, false);
}

HRESULT ItemStarter::OpenTarget(uint64_t request, Item item, int64_t playTime, bool inTurn) {
    if (item && playTime >= 0) item->PrepareFilm([&] { return requests_ == request; });
    if (requests_ != request) return E_ABORT;
    const BreakList::PlayPoint point =
        item && playTime >= 0 ? list_.breaks.FindPlayPoint(item, ToSeconds(playTime)) : BreakList::PlayPoint();
    From from = playTime < 0 ? From::WhereItIs : point.inItem > 0 ? From::Position : From::Start;
    bool isAsked = !inTurn && playTime >= 0;    // a client may want the first one before its time
    Behind behind(*this, item);
    behind.isLed = item && item->IsCommand();
    for (int32_t left = CountItems(); item && left > 0; --left, from = From::Start) {
        if (!item->IsCommand()) {
            const Readiness readiness = ReadinessOf(item);
            if (!LeaveToOthers(item) || readiness < Readiness::Closed) break;
            // What a nested list begins with needn't be there for a place behind that: see OpenInside.
            const NestedList nested(item);
            const bool isRunning = nested && nested->owner.ListState() > eZS_Closed;
            if (isRunning && from == From::Position && readiness == Readiness::Closed) break;
            behind.isTurn = !isAsked;
            const Due due(*this, item);
            if (!OpenFor(request, item, from, ToSeconds(point.inItem), &behind)) return E_ABORT;
            if (ReadinessOf(item) < Readiness::Closed) break;
        }
        item = FindNext(item, !std::exchange(isAsked, false));
    }
    if (!item) return S_OK;
    // Until all that it begins with is open too, however long that takes.
    const struct Opened {
        ItemStarter& starter;
        const Item& item;
        const AwaitedObject awaited{item->Record()};
        const Due due{starter, item};
        ~Opened() { starter.KeepOpenAWhile(item); }
    } opened{*this, item};
    if (from != From::WhereItIs) OpenInside(request, item, from == From::Position ? point.inItem : 0);
    // A feed that was opened to be added fills its buffer only once it is started. Another list sends at once.
    const bool isFeed = IsRemote(item) && !item->PlaysOtherObject();
    if (!ListLocks::IsInAnyStep() && isFeed && item->Phase() == ePP_Stopped && !PlaysElsewhere(item))
        StartOne(item, From::Start, 0, When::Ahead);
    const auto latest = ItemOpening::Clock::now() + kLongestFill;
    while (!ListLocks::IsInAnyStep() && IsFilling(item) && ItemOpening::Clock::now() < latest) {
        if (requests_ != request) return E_ABORT;
        heldSince_ = kNotHeld;
        SleepMillisecond();    // what is on air stays until then
    }
    item->ReadThroughPictures();
    while (!ListLocks::IsInAnyStep() && item->AwaitsThroughPictures()) {
        if (requests_ != request) return E_ABORT;
        SleepMillisecond();
    }
    if (point.isStart || (playTime < 0 && item->Breaks().IsBreakFirst(list_.owner.PlaybackRate() > 0)))
        OpenFirstBreak(request, item, inTurn);
    if (point.item && ReadinessOf(point.item) >= Readiness::Closed &&
        !OpenFor(request, point.item, From::Position, ToSeconds(point.inBreak), nullptr))
        return E_ABORT;
    return S_OK;    // the step looks what is open
}

// A nested list that is open may still have to open what it has at that time. In the step it couldn't wait for that.
void ItemStarter::OpenInside(uint64_t request, const Item& item, int64_t playTime) {
    const NestedList nested(item);
    if (!nested || ListLocks::IsInAnyStep()) return;
    const double position = ToSeconds(item->Range().in + playTime);
    // Gone when that is done, or nobody does it any more.
    const auto work = std::make_shared<const NestedList>(nested);
    list_.Later({}, [work, position] { (*work)->position.OpenTarget(nullptr, -1, position); });
    while (requests_ == request && work.use_count() > 1) SleepMillisecond();
}

// A break at the very start of an item comes before its first picture, unless it is late.
void ItemStarter::OpenFirstBreak(uint64_t request, const Item& owner, bool atItsTime) {
    const std::vector<BreakList::Entry> breaks = FindFirstBreaks(owner, atItsTime);
    if (breaks.empty() || ListLocks::IsInAnyStep()) return;
    const Item& first = breaks.front().item;
    const AwaitedObject awaited(first->Record());
    OpenOnPool(first, request);
    const auto turn = ItemOpening::Clock::now();
    auto isComing = [&] { return IsOpening(first) ? MayStillCome(first, turn) : IsFilling(first); };
    while (requests_ == request && isComing() && ItemOpening::Clock::now() < turn + kLongestFill) SleepMillisecond();
    list_.Later(kStaysOpen, [this, first] { CloseUnneeded(first, false); });
}

bool ItemStarter::OpenFor(uint64_t request, const Item& item, From from, double position, Behind* behind) {
    if (behind && behind->HasTimedOut() && PassSilentDisk(item)) return true;
    // In a step of the list around this one: a thread that opens the item may need that list's locks.
    const bool mayWait = !ListLocks::IsInAnyStep();
    const std::shared_ptr<ObjectRecord> record = item->Record();
    const AwaitedObject awaited(record);
    const bool isOnceMore = from == From::WhereItIs && IsRemote(item) && record->opening.Get().EndedInVain();
    record->opening.Ask(behind && behind->isTurn);
    if (behind && behind->gone.Pass(item)) return requests_ == request;
    const auto begin = ItemOpening::Clock::now();
    std::optional<ItemOpening::Clock::time_point> turn;
    auto isLate = [&] {
        if (behind && behind->isLed && !IsRemote(item) && behind->IsVain(item)) return true;
        if (isOnceMore && ItemOpening::Clock::now() - begin >= kOnceMore) return true;
        // Another item plays in place of the first one, as behind what is on air.
        const bool isHeld = heldSince_.load() != kNotHeld;
        const bool isTurn = behind && ((behind->isTurn && !isOnceMore) || isHeld || NestedList::IsAwaited(list_));
        if (!turn && (!isTurn || !IsRemote(item))) return false;
        if (!turn) turn = ItemOpening::Clock::now();
        if (!MayStillCome(item, *turn)) return CanPlayFrom(FindNext(item));
        if (isHeld) heldSince_ = ItemOpening::Clock::now();
        return false;
    };
    heldSince_ = kNotHeld;    // the one before it couldn't be opened
    if (mayWait)
        OpenOnPool(item, request, from, position);
    else if (ReadinessOf(item) != Readiness::Failed && record->opening.Begin())
        record->opening.End(ComCall([&] { return OpenNow(item, request, from, position); }));
    auto isWanted = [&] { return requests_ == request && (item->IsBreak() || item->Times().index >= 0); };
    const auto since = behind ? behind->begin : begin;    // of several that hang too
    auto latest = ItemOpening::Clock::time_point::max();
    if (ReadinessOf(item) == Readiness::Failed && IsOpening(item)) {    // it has timed out, and is being tried again
        const bool isTurn = behind && behind->isTurn;                   // for which that try has begun in time
        latest = (isTurn ? std::min(since, record->opening.Get().began) : since) + kTimeToOpen;
    }
    auto wait = [&] {
        while (mayWait && IsOpening(item) && isWanted() && !isLate() && ItemOpening::Clock::now() < latest) {
            if (behind) behind->Look();
            SleepMillisecond();
        }
    };
    wait();
    const ItemOpening::State before = record->opening.Get();
    const bool hasHung = before.HasHungBefore(since);    // then it has no longer than a healthy disk needs
    if (mayWait && isWanted() && (hasHung || before.HasMissed(begin))) {
        record->opening.Retry();
        OpenOnPool(item, request, from, position);
        if (hasHung) latest = since + kTimeToOpen;
        wait();
        if (hasHung) record->opening.GiveUp();
    }
    if (!isWanted()) return false;
    if (behind) behind->EndWait(item);
    KeepOpenAWhile(item);    // the call may go another way
    return true;
}

void ItemStarter::KeepOpenAWhile(const Item& item) {
    ++item->Record()->delays;    // a close that was put off is that of an earlier opening
    list_.Later(kStaysOpen, [this, item] {
        if (item->IsBreak())
            CloseUnneeded(item, false);
        else if (item->Times().index >= 0)    // else the one who removes it closes it, and may be about to
            Deactivate(item, false);
    });
}

int32_t ItemStarter::CountItems() const {
    ListHold hold(list_.locks, LockMode::Read, "CountItems");
    return hold ? list_.items.Count() : 0;
}

// From `first` on, up to one that can play, if there is any.
std::vector<Item> ItemStarter::FindCandidates(const Item& first) const {
    std::vector<Item> found;
    ListHold hold(list_.locks, LockMode::Read, "FindCandidates");
    for (Item item = first; hold && item && std::ssize(found) < list_.items.Count();
         item = list_.next.FindFollowing(item)) {
        found.push_back(item);
        if (CanPlay(item)) break;
    }
    return found;
}

Item ItemStarter::FindStandIn(const Item& item) const {
    const std::vector<Item> candidates = FindCandidates(item);
    return candidates.empty() ? item : candidates.back();    // the list is being closed
}

// What may follow the current item: the entry behind it, and while that can't be opened those that stand in.
std::vector<Item> ItemStarter::FindComing() const {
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
std::vector<Item> ItemStarter::FindSoon() const {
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

bool ItemStarter::ComesSoon(const Item& item) const {
    const std::vector<Item> soon = FindSoon();
    return std::ranges::find(soon, item) != soon.end();
}

// Opens them all when nothing else can play.
bool ItemStarter::IsWorthWaiting(const Item& next, ItemOpening::Clock::time_point turn) {
    const std::vector<Item> candidates = FindCandidates(next);
    if (!candidates.empty() && CanPlay(candidates.back())) {
        const ItemOpening::State before = next->Record()->opening.Get();
        // A sender that has just hung up, perhaps twice, may take the next call, and so may one that wasn't there.
        const bool hasHungUp = !before.EndedInVain() || before.WasThereWithin(LongestSilence(next));
        const bool mayAnswer = before.HasMissed(turn) || (hasHungUp && before.began < turn && MayBeBack(next));
        const bool isNew = !before.WasTried() && !LooksForSender(next);
        if (isNew || before.result == E_ABORT || mayAnswer) OpenOnPool(next, requests_);
        return next->Record()->opening.Get().isUnderWay && MayStillCome(next, turn);
    }
    bool isOpening = false;
    for (const Item& item : candidates) {
        if (item->IsCommand() || item->IsEmptyPlaylistItem()) continue;
        const ItemOpening::State before = item->Record()->opening.Get();
        const bool hasHadTurn = before.isUnderWay || before.began >= turn;    // else it is tried at once
        if (!hasHadTurn || before.IsOver(kRetryDelay)) OpenOnPool(item, requests_);
        isOpening |= item->Record()->opening.Get().isUnderWay;
    }
    return isOpening || list_.IsLoop();
}

void ItemStarter::WaitForNext(const std::function<bool()>& isOver) {
    // A target that is queued only now plays at once.
    auto isVain = [&, ended = list_.GetPlayingItem()] { return isOver() || (ended && ended->HasWaitingTarget()); };
    while (!WaitForFollowing(isVain)) {
    }
}

// False: a client has changed what follows meanwhile, or a disk is back.
bool ItemStarter::WaitForFollowing(const std::function<bool()>& isOver) {
    Item before = list_.items.Current(), next = FindNext(before);
    const Item first = next;
    Behind behind(*this, next);
    bool hasChanged = false;
    auto lookAt = ItemOpening::Clock::now() + kLookAgain;
    auto isVain = [&] {
        if (const auto now = ItemOpening::Clock::now(); now >= lookAt) {
            hasChanged |= FindNext(before) != next;
            lookAt = now + kLookAgain;
        }
        return hasChanged || isOver();
    };
    for (int32_t left = CountItems(); next && left > 0 && !isVain();
         --left, before = std::exchange(next, FindNext(next))) {
        if (next->IsCommand()) continue;
        if (IsRemote(next)) WaitForSender(next, isVain);
        if (ReadinessOf(next) == Readiness::Missing || WaitWhileOpening(next, isVain, &behind)) continue;
        list_.Later(kStaysOpen, [this, next] { Deactivate(next, false); });    // a command may go another way
        const Item leaving = list_.GetPlayingItem();
        next->ReadThroughPictures();    // it may have been open before it was the next item
        StandWhile([&] {
            return !isVain() && (next->AwaitsThroughPictures() || (leaving && leaving->AwaitsThroughPictures()));
        });
        WaitForBreaks(FindFirstBreaks(next), isVain, false);
        return !hasChanged || isOver();
    }
    const bool isBack = !isVain() && behind.WaitForDisks(first, isVain);
    return (!hasChanged && !isBack) || isOver();
}

bool ItemStarter::TakePort(IUnknown* object, std::string_view target) {
    if (ListLocks::IsInAnyStep()) return false;
    Item item;
    std::vector<Item> others;
    {
        ListHold hold(list_.locks, LockMode::Read, "TakePort");
        if (!hold) return false;
        item = list_.items.FindListItem(object);
        others = list_.items.Items();
    }
    if (!item) return false;
    const Item due = due_.Get(), current = WithoutCommand(list_.items.Current());
    const std::vector<Item> coming = FindComing();
    auto rankOf = [&](const Item& other) {
        if (other == due) return 4;
        if (other == current) return 3;
        if (other->Record()->startsSoon > 0) return 2;
        return !coming.empty() && other == coming.front() ? 1 : 0;
    };
    bool hasLeft = false;
    for (const Item& other : others) {
        if (rankOf(other) < rankOf(item)) hasLeft |= LeavePort(other, target, item == due);
        for (const BreakList::Entry& entry : other->Breaks().Entries()) {
            const bool isOver = entry.wasPassed && !entry.isAwaited;    // until the next pass of its item
            const bool isLater =
                other == item ? list_.switcher.IsOnAir(entry.item) : (isOver ? 0 : rankOf(other)) < rankOf(item);
            if (isLater) hasLeft |= LeavePort(entry.item, target, item == due);
        }
    }
    if (hasLeft) item->Record()->opening.BeginAnew();
    return hasLeft;
}

bool ItemStarter::HasPort(const Item& item, std::string_view target) {
    if (const NestedList nested(item); nested) {    // one that has ended with a feed may begin otherwise
        ListHold hold(nested->locks, LockMode::Read, "HasPort");
        return hold &&
               std::ranges::any_of(nested->items.Items(), [&](const Item& inside) { return HasPort(inside, target); });
    }
    return !item->IsCommand() && SharePort(ToUtf8(item->Path()), target) &&
           (item->Phase() > ePP_Closed || item->Record()->opening.Get().isUnderWay);
}

// It is called again until its turn, as if its sender had hung up. The last picture of what is on air, or fades out,
// stands.
bool ItemStarter::LeavePort(const Item& item, std::string_view target, bool alsoOnAir) {
    const bool isOnAir = list_.switcher.IsOnAir(item) || list_.switcher.FadesOut(item);
    if ((isOnAir && !alsoOnAir) || PlaysElsewhere(item) || !HasPort(item, target)) return false;
    if (const NestedList nested(item); nested && !isOnAir) {
        const Item source = nested.Source();
        return source && nested->starter.LeavePort(source, target, alsoOnAir);
    }
    item->Record()->opening.Note(Z_E_BUSY);    // first: it isn't called again at once
    const ClosingScope closing({item->InnerObject()});
    item->RestItem();
    return true;
}

bool ItemStarter::AwaitsPort(const Item& item) const {
    const Item feed = NestedList::SourceOf(item), playing = list_.GetPlayingItem();
    return feed->Record()->opening.Get().result == Z_E_BUSY && playing && playing != item &&
           HasPort(playing, ToUtf8(feed->Path()));
}

void ItemStarter::WaitForSender(const Item& next, const std::function<bool()>& isOver) {
    const Due due(*this, next, !due_.Get());    // a client may be calling for another one
    const auto turn = ItemOpening::Clock::now();
    ItemOpening::Clock::time_point lookAt{}, missingAt = turn;
    bool waits = true, isOpening = false;
    auto goOn = [&] {
        if (isOver()) return false;
        const auto now = ItemOpening::Clock::now();
        if (ReadinessOf(next) != Readiness::Missing) return now - missingAt < kLongestFill && IsFilling(next);
        missingAt = now;
        ItemOpening& opening = next->Record()->opening;
        if (now < lookAt && opening.Get().isUnderWay == isOpening) return waits;
        waits = IsWorthWaiting(next, turn);
        isOpening = opening.Get().isUnderWay;
        lookAt = ItemOpening::Clock::now() + kLookAgain;
        return waits;
    };
    // A sender that is gone may say so before the pictures on their way are over: another item follows at once.
    const bool hasOther = CanPlayFrom(next);
    while (hasOther && goOn() && ItemOpening::Clock::now() - turn < kShortWait) SleepMillisecond();
    RepeatWhile(goOn);
}

// The last picture, unless the list pauses at an end, which repeats it too.
void ItemStarter::RepeatWhile(const std::function<bool()>& goOn) {
    const Item playing = list_.GetPlayingItem();
    if (playing && list_.IsPlaying() && !list_.play.StandsAtEnd() && goOn())
        list_.owner.Output().RepeatWhile(playing->InnerObject().Get(), goOn);
    while (goOn()) SleepMillisecond();
}

void ItemStarter::WaitForTurn(const std::function<bool()>& isOver, bool isAtEnd) {
    const Item owner = list_.items.Current();
    if (!owner) return;
    const bool isLast = isAtEnd && BreakPlayer::EndsWithWhatPlays(owner);
    auto findDue = [&] {
        using Search = BreakList::Search;
        std::vector<BreakList::Entry> due = owner->Breaks().Awaited();
        std::ranges::copy(
            owner->Breaks().FindNextBreaks(list_.owner.PlaybackRate() > 0, isLast ? Search::Ahead : Search::Chained),
            std::back_inserter(due));
        return due;
    };
    std::vector<BreakList::Entry> due = findDue();
    if (!isLast) {
        const bool isOwnerNext = !WaitForBreaks(due, isOver, false) && isAtEnd;
        if (isOwnerNext && IsRemote(owner)) WaitForSender(owner, isOver);    // it may have hung up under the break
        return;
    }
    while (!WaitForBreaks(due, isOver, true)) {
        const size_t known = due.size();
        auto hasMore = [&] { return isOver() || (due = findDue()).size() > known; };    // one may be added meanwhile
        if (owner->HasWaitingTarget() && !owner->IsInterrupted())
            WaitForTarget(owner, hasMore);
        else
            WaitForNext(hasMore);
        if (due.size() <= known) break;
    }
}

// What is queued in an item that ends with its breaks.
void ItemStarter::WaitForTarget(const Item& ended, const std::function<bool()>& isOver) {
    const auto isWanted = std::make_shared<std::atomic<bool>>(true);
    const std::future<void> opening =
        StartWork([ended, isWanted] { ended->PrepareWaitingTarget([isWanted] { return isWanted->load(); }); });
    StandWhile([&] { return !isOver() && opening.wait_for(std::chrono::seconds(0)) != std::future_status::ready; });
    *isWanted = false;
}

bool ItemStarter::IsBeingMoved() {
    if (moves_ == 0) return false;
    const auto now = ItemOpening::Clock::now();
    ItemOpening::Clock::time_point since = kNotHeld;
    if (heldSince_.compare_exchange_strong(since, now)) return true;
    return now - since < CCoZFile::usualOpening.load();
}

bool ItemStarter::IsBeingMovedAtEnd() { return IsBeingMoved() || (moves_ > 0 && !list_.next.PlaysOn()); }

void ItemStarter::WaitForMove(const std::function<bool()>& isOver) {
    auto goOn = [&] { return !isOver() && IsBeingMovedAtEnd(); };
    if (goOn()) StandWhile(goOn);
}

// Up to the first one that can play. A film holds up its item until its opening has taken as long as the item's own
// data may; what others send doesn't. Both have more time if this `isLast`, since they can't come later. False: none
// of them can play.
bool ItemStarter::WaitForBreaks(const std::vector<BreakList::Entry>& due, const std::function<bool()>& isOver,
                                bool isLast) {
    for (const BreakList::Entry& entry : due) {
        const Item& next = entry.item;
        const auto turn = ItemOpening::Clock::now();
        bool isDueNow = true;
        auto mayCome = [&] {
            if (isOver() || !isLast || !IsOnItsWay(next, 0, std::exchange(isDueNow, false))) return false;
            return ReadinessOf(next) == Readiness::Missing ? MayStillCome(next, turn)
                                                           : ItemOpening::Clock::now() - turn < kLongestFill;
        };
        auto isLate = [&] { return isOver() || (isLast ? !MayStillCome(next, turn) : IsHung(next)); };
        if (IsRemote(next))
            StandWhile(mayCome);
        else
            WaitWhileOpening(next, isLate, nullptr);
        if (isOver() || (ReadinessOf(next) == Readiness::Ready && !IsFilling(next))) return true;
    }
    return false;
}

// Those that come before its first picture.
std::vector<BreakList::Entry> ItemStarter::FindFirstBreaks(const Item& owner, bool atItsTime) const {
    if (owner->IsInterrupted()) return {};    // that comes first
    std::vector<BreakList::Entry> breaks;
    if (atItsTime) breaks = list_.scheduledStarts.FindBreaksOfItsTime(owner);
    std::erase_if(breaks, &BreakList::Entry::isCommand);
    std::ranges::copy(owner->Breaks().FindNextBreaks(list_.owner.PlaybackRate() > 0, BreakList::Search::AtStart),
                      std::back_inserter(breaks));
    return breaks;
}

// What is due now, and has to come soon or not at all. The sender of a young try has answered. One that hasn't failed
// yet has as long for that as it may be silent on air: it may just have been put into the list. So has one that was
// there until it hung up.
bool ItemStarter::MayStillCome(const Item& item, ItemOpening::Clock::time_point turn) const {
    const ItemOpening::State opening = item->Record()->opening.Get();
    if (!IsRemote(item)) return !opening.IsLate(kLastChance);
    const ItemOpening::Clock::duration limit = LongestSilence(item);
    if (opening.WasThereWithin(limit)) return true;
    // The try under way may be one from before its turn that counts no longer: another one follows.
    const bool isForgotten = opening.isUnderWay && opening.began == ItemOpening::Clock::time_point();
    const auto began = isForgotten ? turn : opening.began;
    if (!opening.EndedInVain() && ItemOpening::Clock::now() - began < limit) return true;
    if (NestedList::SourceOf(item)->Supply() == FilmSupply::Begins) return true;
    if (opening.HasTimedOut()) return false;    // it hangs: a young try says nothing
    const auto since = turn - opening.began < kYoung ? std::max(turn, opening.since) : opening.since;
    return ItemOpening::Clock::now() - since < kTimeToOpen;
}

Item ItemStarter::BehindCommands(Item item) const {
    for (int32_t left = CountItems(); left > 0 && item && item->IsCommand(); --left) item = FindNext(item);
    return item;
}

bool ItemStarter::MustOpen(const Item& item) const {
    const Item first = BehindCommands(item);
    if (!first || first->IsCommand()) return false;
    return ReadinessOf(first) >= Readiness::Closed || IsFilling(first) || MustOpenFirstBreak(first);
}

bool ItemStarter::MustOpenFirstBreak(const Item& owner, bool atItsTime) const {
    const std::vector<BreakList::Entry> breaks = FindFirstBreaks(owner, atItsTime);
    return !breaks.empty() && ReadinessOf(breaks.front().item) == Readiness::Closed && !IsHung(breaks.front().item);
}

bool ItemStarter::MustOpenNext() const { return MustOpen(FindNext(list_.items.Current())); }

bool ItemStarter::HasOpenFirst() const {
    const std::vector<Item> candidates = FindCandidates(list_.play.FindFirst());
    return candidates.empty() || ReadinessOf(candidates.back()) <= Readiness::Ready;
}

bool ItemStarter::OpenFirst() {
    list_.position.LearnLengthsToMarks();
    const uint64_t stops = list_.play.Stops();
    const auto turn = ItemOpening::Clock::now();
    int32_t left = CountItems();
    do {    // once also where a film is open: it stands in for a feed that may just have hung up
        const Item first = list_.play.FindFirst();
        const std::vector<Item> candidates = FindCandidates(first);
        for (const Item& item : candidates) OpenOnPool(item, requests_);
        // A film is always there before the feed that it stands in for.
        auto isAwaited = [&](const Item& item) {
            if (!IsOpening(item)) return false;
            return !HasOpenFirst() || (item != candidates.back() && MayStillCome(item, turn));
        };
        auto isElsewhere = [&] { return first != list_.play.FindFirst(); };    // by a client or a start time
        while (std::ranges::any_of(candidates, isAwaited) && stops == list_.play.Stops() && !isElsewhere())
            SleepMillisecond();
    } while (--left > 0 && !HasOpenFirst());
    return HasOpenFirst();
}

bool ItemStarter::OpenAgain(const Item& item, const std::function<bool()>& isOver) {
    item->Record()->opening.Ask();
    if (ReadinessOf(item) == Readiness::Missing) {    // a nested list has ended with it, and begins with it again
        OpenOnPool(item, requests_);
        while (!isOver() && IsOpening(item)) SleepMillisecond();
        return ReadinessOf(item) != Readiness::Missing;
    }
    const bool isOpen = !WaitWhileOpening(item, isOver, nullptr, From::WhereItIs);
    // Who closes it may not have done yet, and has ended this opening too.
    const bool isCutOff = !isOpen && !isOver() && item->Record()->opening.Get().result == E_ABORT;
    return isCutOff ? !WaitWhileOpening(item, isOver, nullptr, From::WhereItIs) : isOpen;
}

// Before it is opened, so that its turn needs no other try if it is damaged.
void ItemStarter::StampFilm(const Item& item) {
    if (IsRemote(item) || item->IsPlaylistItem() || ListLocks::IsInAnyStep()) return;
    DiskLook& disk = item->Record()->disk;
    disk.Ask(ToUtf8(item->Path()));
    item->Record()->opening.SetFilm(disk.Await(kLongestLook));
}

bool ItemStarter::IsDiskLate(const Item& item) {
    return !item->IsPlaylistItem() && !IsRemote(item) &&
           item->Record()->disk.IsSilent(ToUtf8(item->Path()), kLongestLook) && item->Supply() != FilmSupply::Whole;
}

bool ItemStarter::IsOnSilentDisk(const Item& item) {
    return IsDiskLate(item) &&
           item->Record()->disk.IsSilent(ToUtf8(item->Path()),
                                         LimitOf(item->InnerObject().Get(), target_options::kReadFileWait));
}

// Its disk has opened the file, and then given nothing for as long as it may on air.
bool ItemStarter::IsUnread(const Item& item) {
    return IsOpening(item) && !item->IsPlaylistItem() && item->Supply() == FilmSupply::Lost;
}

// It is open, and would stop in the middle.
bool ItemStarter::LacksDisk(const Item& item) const {
    return IsOnSilentDisk(item) && !item->HasWaitingTarget() && !list_.switcher.IsOnAir(item);
}

// A film whose disk hasn't answered for as long as it may on air counts as one that can't be opened.
bool ItemStarter::PassSilentDisk(const Item& item) {
    if (!IsOnSilentDisk(item) || !IsClosed(ReadinessOf(item)) || item->HasWaitingTarget()) return false;
    if (!IsOpening(item) && IsOpen(item)) return true;    // and can play again as soon as that disk answers
    ItemOpening& opening = item->Record()->opening;
    opening.Note(Z_E_TIMEOUT);
    opening.GiveUp();
    return true;
}

void ItemStarter::AskDisk(const Item& item) {
    if (item->IsCommand() || item->IsPlaylistItem()) return;
    DiskLook& disk = item->Record()->disk;
    const std::string path = ToUtf8(item->Path());
    if (!disk.HasAnsweredWithin(path, kStaysKnown)) disk.Ask(path);
}

// That of the first film again and again. While it doesn't answer, that of those behind it too: each time of as many
// more as are silent, up to one that answers.
void ItemStarter::AskDisks(const Item& first) {
    int32_t left = CountItems(), more = 1;
    for (Item item = first; item && left > 0; --left, item = FindNext(item)) {
        if (item->IsCommand()) continue;
        if (IsRemote(item) || item->IsPlaylistItem()) return;
        DiskLook& disk = item->Record()->disk;
        const std::string path = ToUtf8(item->Path());
        if (disk.IsSilent(path, kLongestLook)) {
            ++more;
            continue;
        }
        if (--more < 0 || disk.HasAnsweredWithin(path, kStaysKnown)) return;
        disk.Ask(path);
    }
}

// Its film couldn't be played, and is still the same.
bool ItemStarter::IsStillDamaged(const Item& item) {
    const std::optional<FileStamp> damaged = item->Record()->opening.Get().damaged;
    if (!damaged) return false;
    const auto now = std::make_shared<std::optional<FileStamp>>();
    const std::future<void> look = StartWork([now, path = ToUtf8(item->Path())] { *now = StampFile(path); });
    auto isOver = [&] { return look.wait_for(std::chrono::seconds(0)) == std::future_status::ready; };
    const auto latest = ItemOpening::Clock::now() + kLongestLook;
    StandWhile([&] { return !isOver() && ItemOpening::Clock::now() < latest; });
    return isOver() && *now == damaged;
}

// However long that takes, since a film would be lost. What couldn't be opened ahead of its turn has a last try there,
// unless that would take long, or it is the same damaged film as before. True: it can't be opened.
bool ItemStarter::WaitWhileOpening(const Item& item, const std::function<bool()>& isOver, Behind* behind, From from) {
    const Readiness readiness = ReadinessOf(item);
    if (!IsClosed(readiness) || PlaysElsewhere(item)) return false;
    if (behind && (PassSilentDisk(item) || behind->gone.Pass(item))) return true;
    const AwaitedObject awaited(item->Record());
    ItemOpening& opening = item->Record()->opening;
    const auto turn = behind ? behind->begin : ItemOpening::Clock::now();    // of several that fail too
    const std::chrono::milliseconds most = CCoZFile::usualOpening;
    auto isComing = [&] {
        if (behind) behind->Look();
        const ItemOpening::State now = opening.Get();
        const auto since = std::min(turn, now.began);
        const bool isLate = ItemOpening::Clock::now() - since >= most;
        const bool isVain = (isLate && readiness == Readiness::Failed) || (behind && behind->IsVain(item));
        return !isOver() && IsOpening(item) && !isVain;
    };
    if (readiness == Readiness::Failed && IsStillDamaged(item)) return true;
    OpenOnPool(item, requests_, from);
    StandWhile(isComing);
    const ItemOpening::State before = opening.Get();
    const bool mayBeBack = before.HasMissed(turn) || (behind && before.HasHungBefore(turn));
    if (!isOver() && mayBeBack && !IsStillDamaged(item)) {
        OpenOnPool(item, 0, from);
        StandWhile(isComing);
    }
    if (behind) behind->EndWait(item);
    return IsClosed(ReadinessOf(item));
}

// Repeats the last picture when those on their way are over.
void ItemStarter::StandWhile(const std::function<bool()>& goOn) {
    const auto begin = ItemOpening::Clock::now();
    while (goOn() && ItemOpening::Clock::now() - begin < kShortWait) SleepMillisecond();
    if (QueryFor<IZContainer_I>(list_.owner.Identity())->IsClocked_I()) RepeatWhile(goOn);
    while (goOn()) SleepMillisecond();
}

// ---- Closing ----

bool ItemStarter::KeepsItemsOpen() { return ReadOption(list_.owner.Tree(), list_options::kInitNext, "object") > 1; }

// A nested list keeps its slots while it is closed, until its next turn.
bool ItemStarter::IsAtRest() const {
    return list_.owner.ListState() <= eZS_Closed && list_.owner.Output().GetInternalReceiver() != 0;
}

bool ItemStarter::IsNeeded(const Item& item) const {
    if (item->Record()->startsSoon > 0 || KeepsReady(item)) return true;
    const std::vector<Item> coming = IsAtRest() ? std::vector<Item>() : FindComing();
    return std::ranges::find(coming, item) != coming.end();
}

bool ItemStarter::KeepsReady(const Item& item) const {
    if (IsAtRest()) return false;
    const Item current = list_.items.Current();
    for (const Item& needed : {current, ActiveForm(current), list_.items.Next(), reserve_.Get(),
                               list_.items.Background(), list_.play.Missed()})
        if (needed && IsSameItem(item->Identity(), needed->Identity())) return true;
    return list_.breaks.IsPrepared(item);
}

void ItemStarter::PlaylistItemDeactivate(const Item& item, bool hasLeft) {
    if (item) list_.locks.WhenFree([this, item, hasLeft] { Deactivate(item, hasLeft); });
}

void ItemStarter::DeactivateLater(const Item& item) {
    if (item) list_.Later({}, [this, item] { Deactivate(item, false); });
}

void ItemStarter::DeactivateBehindTurn(const Item& item) {
    if (!item) return;
    item->Record()->cue.MarkStale();    // it waits at the end where it would begin in the other direction
    list_.Later(kTurnsBack, [this, item] { item->IsBreak() ? CloseUnneeded(item, false) : Deactivate(item, false); });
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

// Open, and not shown yet. It would take a second to call its sender again.
bool ItemStarter::IsWaitingFeed(const Item& item) const {
    return item->Record()->cue.IsAtStart() && IsOpen(item) && IsRemote(NestedList::SourceOf(item));
}

// What a client changes he may take back at once, so a feed that has become ready stays open for some seconds. So does
// one for as long as its turn is near, as in a short loop.
void ItemStarter::CloseUnneeded(const Item& item, bool hasLeft, bool isLate) {
    // A step is just leaving it, perhaps with a transition. That step closes it.
    if (list_.switcher.IsOnAir(item)) return;
    auto again = list_.UnlessGone([this, item, hasLeft, isLate] { CloseUnneeded(item, hasLeft, isLate); });
    if (list_.owner.Output().Transition().AfterTransitionFrom(item->InnerObject().Get(), std::move(again))) return;
    const std::shared_ptr<ObjectRecord> record = item->Record();
    const bool isFeed = !hasLeft && ((!isLate && IsWaitingFeed(item)) || ComesSoon(item));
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
    const bool isFree = PlaysElsewhere(item) || !(IsStillOut(item->InnerObject().Get()) || IsHeldUpInside(item));
    if (isFree) return close();
    QueueWork([item, close = std::move(close)] {
        AwaitReturn(item->InnerObject().Get());
        close();
    });
}

void ItemStarter::CloseItem(const Item& item, bool full) {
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
bool ItemStarter::IsHeldUp(const Item& item) {
    if (item->Phase() == ePP_Opening) return true;
    return !PlaysElsewhere(item) && HasKeptFrame(item);    // else it isn't closed
}

void ItemStarter::RestItem(const Item& item, bool pluginsLeave) {
    if (!item) return;
    const ClosingScope closing(ObjectsOf(item));
    item->Breaks_Close(false, pluginsLeave);
    item->RestItem(pluginsLeave);
}

}    // namespace nolvaret
