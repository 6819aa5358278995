// Opens items before they go on air, and starts them there.
#pragma once
#include <optional>
#include <utility>

#include "playlist/History.h"
#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// An item that runs off air. It isn't closed as unneeded while this is held: until it is the current or next item.
class StartedItem {
public:
    StartedItem() = default;
    explicit StartedItem(const ItemList::Item& item);    // empty when a thread that closes it waits for this one
    StartedItem(StartedItem&& other) noexcept : item_(std::move(other.item_)), record_(std::move(other.record_)) {}
    StartedItem& operator=(StartedItem&& other) noexcept {
        std::swap(item_, other.item_);
        std::swap(record_, other.record_);
        return *this;
    }
    ~StartedItem() {
        if (item_) record_->use.End();
    }

    const ItemList::Item& Get() const { return item_; }
    explicit operator bool() const { return static_cast<bool>(item_); }

private:
    ItemList::Item item_;
    std::shared_ptr<ObjectRecord> record_;
};

// Inside a step or outside, with the list lock free: opening may take seconds. StandBy has done that before a step.
class ItemStarter {
public:
    explicit ItemStarter(PlaylistParts& list) : list_(list) {}

    enum class From {
        Start,       // of play: in reverse the end
        Position,    // seconds of play time
        WhereItIs,
    };
    enum class When {
        Now,
        BehindStop,    // the list comes to it now and stops there: a nested one begins only at the next start
        Ahead,         // of its turn
    };

    // ---- In its turn ----

    // Empty when it can't be opened: "openfailed" is fired, and its turn is the next one's. An object that is on air is
    // left as it is, for the switch. A command is left to the caller, as if it was started.
    StartedItem StartOne(const ItemList::Item& item, From from, double position = 0, When when = When::Now);
    // For what is current, when nothing else from there round the list can be started.
    StartedItem StartAgain(const ItemList::Item& current);
    bool IsThere(const ItemList::Item& item);    // for a step to it; else it is passed over, with that event
    // A start of the list can't begin with it: tells that, unless it is known.
    void PassOver(const ItemList::Item& item);
    // The same for a break, which nothing stands in for. `position`: seconds; 0: its start.
    StartedItem StartBreak(const ItemList::Item& item, double position);
    // What a stop has taken off air plays on. A nested list that has ended there stays so: see
    // PlayControl::TakeEndOffAir.
    HRESULT GoOn(const ItemList::Item& item);
    // What begins in this step: a nested list whose handlers hear of it, or a film whose first commands run, before the
    // switch makes it current.
    ItemList::Item Entering() const { return entering_.Get(); }
    class Entry;
    // For the switch: another list may have taken what was started here, or has waited under a break.
    void KeepStarted(const ItemList::Item& item);
    // For the switch: the item's object has just left the air. `position`: seconds; 0 and below: its start.
    void Restart(const ItemList::Item& item, double position);

    // ---- Ahead of it ----

    // Opens the item, or else the next one that can be opened. Empty when none can, up to the end of the list unless
    // that loops.
    StartedItem Prepare(ItemList::Item item);
    StartedItem PrepareOne(const ItemList::Item& item);    // this one alone
    StartedItem PrepareBreak(const ItemList::Item& item);
    // Prepare what the list holds as its current and next item.
    void InitCur(const ItemList::Item& item);          // inside a step
    void InitNext(const ItemList::Item& item);         // when the locks are free; what stands in takes its slot
    void InitNextLater(const ItemList::Item& item);    // on another thread
    // From time to time while the list plays, or will by itself: tries those again that follow and aren't there yet, or
    // not any more. A film may have been mended, or copied to its place.
    void OpenNextAgain();
    // The same for the background of a stopped list, which nothing follows. False: it isn't there yet.
    bool OpenBackgroundAgain(const ItemList::Item& background);
    // What is due, as a break or by the clock, isn't there yet, and the list plays on until then: what a network or
    // another object sends up to its first picture, a film by the clock, and any other break that hangs. `turn`:
    // since when it is due.
    bool IsOnItsWay(const ItemList::Item& item, ItemOpening::Clock::time_point turn);

    // What is open goes to the place where a client wants it on air, or the clock: until its first picture there is
    // decoded, something else can play. False: nobody needs to wait for that.
    bool SendAhead(const ItemList::Item& item, From from, double position);

    // The request that the item is opened for; none: it is prepared. It is closed again if it isn't needed.
    using Request = std::optional<History::Moment>;
    void OpenOnPool(const ItemList::Item& item, Request request = {}, From from = From::Start, double position = 0);
    HRESULT OpenNow(const ItemList::Item& item, Request request, From from, double position);
    HRESULT TryStart(const ItemList::Item& item, From from, double position, When when = When::Now);

    // ---- What other lists have ----
    bool PlaysElsewhere(const ItemList::Item& item) const;    // in another list, which has it on air
    // What another list has on air stays there, and a copy plays here. False: there can be none, as of a live source.
    bool LeaveToOthers(const ItemList::Item& item) const;

private:
    StartedItem StartFree(const ItemList::Item& item, From from, double position, When when, HRESULT* why);
    bool IsUsedByCurrent(const ItemList::Item& item, From from, When when) const;
    void PrepareNext(const ItemList::Item& item);
    HRESULT StartObject(const ItemList::Item& item, From from, double position, bool isTurn);
    HRESULT StartList(const ItemList::Item& item, From from, bool isTurn, uint64_t changes);

    PlaylistParts& list_;
    CAutoObj<CCoZItem> entering_;
};

class ItemStarter::Entry {
public:
    Entry(ItemStarter& starter, const ItemList::Item& item)
        : entering_(starter.entering_), outer_(entering_.Exchange(item)) {}
    ~Entry() { entering_ = outer_; }
    Entry(const Entry&) = delete;
    Entry& operator=(const Entry&) = delete;

private:
    CAutoObj<CCoZItem>& entering_;
    const ItemList::Item outer_;
};

}    // namespace nolvaret
