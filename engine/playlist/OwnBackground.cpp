/*
 * Opens the background that the list is set to show on a worker thread, while bars or whatever was
 * there before stand in for it. Begin starts the work, the shared Opening carries the result over,
 * and PutInPlace or ReplaceStandIn takes it from there and makes it the list's background. Nothing
 * here repeats a failed opening by itself: that takes another call of TryAgain or Open. Names are
 * compared when the result is taken, so a film opened under an earlier name is dropped.
 */
#include "playlist/OwnBackground.h"

#include <nolvaret/BStr.h>
#include <nolvaret/Text.h>

#include <chrono>
#include <condition_variable>

#include "platform/system/ComCall.h"
#include "platform/system/Lock.h"
#include "platform/system/WorkPool.h"
#include "playlist/ItemCreation.h"
#include "playlist/ListOptions.h"
#include "playlist/PlaylistParts.h"
#include "readers/OpenTargets.h"

namespace nolvaret {

using Item = ItemList::Item;

namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kTryAgain{2000};
constexpr std::chrono::milliseconds kCallAgain{500};    // what a network or another object sends

}    // namespace

// Shared by the object and its worker, which holds its own reference and so can finish after the
// object is gone.
struct OwnBackground::Opening {
    Lock lock;
    std::condition_variable_any over;
    bool isUnderWay GUARDED_BY(lock) = false;
    Clock::time_point changed GUARDED_BY(lock);    // when it began, or ended
    std::string path GUARDED_BY(lock);
    Item item GUARDED_BY(lock);    // once it is open, until it is put in place

    // Empties the slot even when the names differ: an item opened for "a" is dropped if "b" is
    // wanted, and the caller gets null.
    Item Take(const std::string& wanted) {
        Item taken;    // one that isn't wanted any more goes with the lock free
        Hold hold(lock);
        std::swap(taken, item);
        return path == wanted ? taken : nullptr;
    }
};

OwnBackground::OwnBackground(PlaylistParts& list) : list_(list), opening_(std::make_shared<Opening>()) {}

// Of a nested list none: the one around it shows its own.
std::string OwnBackground::Name() const {
    const bool isNested = list_.owner.Output().GetInternalReceiver() > 0;
    return isNested ? std::string() : ReadOption(list_.owner.Tree(), list_options::kBackground, "object");
}

bool OwnBackground::IsGiven() const {
    return ReadOption(list_.owner.Tree(), list_options::kBackground, "object") != list_options::kBackground.declared;
}

void OwnBackground::Open() {
    const Item present = list_.items.Background();
    if (!present || IsStandIn(present)) Begin();
}

void OwnBackground::Await(const Item& item) {
    ApiHold api(list_.locks, "AwaitBackground");
    if (!api) return;
    opening_->Take({});    // another one isn't wanted any more
    StandInFor(ToUtf8(item->Path()), item);
}

// What else is there stays meanwhile.
void OwnBackground::StandInFor(const std::string& path, const Item& item) {
    Item shown = list_.items.Background();
    // With another picture already there, only the option changes. PutInPlace passes the lost
    // background itself as `item`, so that one does give way to the bars.
    if (shown && shown != item) {
        WriteOption(list_.owner.Tree(), list_options::kBackground, path, "object");
    } else {
        const BStr bars(list_options::kBackground.declared);
        if (FAILED(CreateItemObject({.path = bars, .isMedia = true}, nolvaret::Opening::Playing, nullptr, &shown)))
            return;
        list_.editor.SetBackground(shown, path);
    }
    standIn_ = shown;
    ofDocument_ = item;
}

Item OwnBackground::ToSave() const {
    const Item present = list_.items.Background();
    return IsStandIn(present) ? ofDocument_.Get() : present;
}

void OwnBackground::Begin() {
    const std::string path = Name();
    const Item given = IsStandIn(list_.items.Background()) ? ofDocument_.Get() : Item();
    {
        Hold hold(opening_->lock);
        // One opening runs at a time. A name that changes meanwhile is not queued: it gets its
        // turn from a later call.
        if ((path.empty() && !given) || opening_->isUnderWay || (opening_->item && opening_->path == path)) return;
        opening_->isUnderWay = true;
        opening_->changed = Clock::now();
        opening_->path = path;
    }
    // The worker may end after the list does, so it reaches this object only through this wrapper.
    auto replace = list_.UnlessGone([this] { ReplaceStandIn(); });
    QueueWork([opening = opening_, path, given, replace] {
        Item item = given;
        const HRESULT hr = ComCall([&] {
            return given ? given->ItemFilePlayStart()
                         : CreateItemObject({nullptr, BStr(path)}, nolvaret::Opening::Playing, nullptr, &item);
        });
        if (FAILED(hr)) item = nullptr;
        if (item) item->ReadThroughPictures();
        {
            Hold hold(opening->lock);
            // What was in the slot moves into the local `item`, and is released after the lock.
            std::swap(opening->item, item);
            opening->isUnderWay = false;
            opening->changed = Clock::now();
            opening->over.notify_all();
        }
        replace();
    });
}

void OwnBackground::WaitAWhile() {
    Hold hold(opening_->lock);
    // Counted from the start of the opening, not from this call: one that has already run that
    // long isn't waited for.
    const auto latest = opening_->changed + kBackgroundOpens;
    while (opening_->isUnderWay && opening_->over.wait_until(hold, latest) != std::cv_status::timeout) continue;
}

void OwnBackground::PutInPlace() {
    const std::string path = Name();
    const Item present = list_.items.Background();
    const bool isOwn = present && !IsStandIn(present);
    const bool isLost = isOwn && list_.outlook.IsLostOffAir(present);
    if (path.empty() || (isOwn && !isLost)) return;
    if (const Item item = opening_->Take(path)) return Replace(item, path);
    if (present && !isLost) return;
    if (isLost) {
        Hold hold(opening_->lock);
        opening_->changed = Clock::now();    // it is closed before it is tried again
    }
    StandInFor(path, present);
}

bool OwnBackground::IsAwaited() const {
    return list_.owner.ListState() > eZS_Closed && IsStandIn(list_.items.Background());
}

bool OwnBackground::LacksBars() const {
    return list_.owner.ListState() > eZS_Closed && !list_.items.Background() && !Name().empty();
}

void OwnBackground::TryAgain() {
    if (LacksBars()) {
        ApiHold api(list_.locks, "TryAgain");
        if (api && LacksBars()) PutInPlace();
    }
    if (!IsAwaited()) return;
    const auto pause = IsRemoteTarget(Name()) ? kCallAgain : kTryAgain;
    bool isOpen;
    {
        Hold hold(opening_->lock);
        isOpen = static_cast<bool>(opening_->item);
        // An opened item goes in without a pause, as when a fade had held it back. After a failure
        // at 0 ms, a call at 600 ms tries a remote target again, but a file only from 2000 ms on.
        if (opening_->isUnderWay || (!isOpen && Clock::now() - opening_->changed < pause)) return;
    }
    isOpen ? ReplaceStandIn() : Begin();
}

void OwnBackground::ReplaceStandIn() {
    if (!IsAwaited()) return;
    // A film that fades out into the bars would be cut off.
    if (list_.owner.ListState() == eZS_Stopped && list_.owner.Output().Transition().IsRunning()) return;
    ApiHold api(list_.locks, "ReplaceStandIn");
    const std::string path = Name();
    // Asked again under the lock, and before Take, which would empty the slot for nothing.
    const Item item = api && IsAwaited() ? opening_->Take(path) : Item();
    if (item) Replace(item, path);
}

void OwnBackground::Replace(const Item& item, const std::string& path) {
    list_.editor.SetBackground(item, path);
    standIn_ = nullptr;
    ofDocument_ = nullptr;
}

}    // namespace nolvaret
