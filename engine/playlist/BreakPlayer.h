// Plays the breaks of the current item, and has the next ones ready.
#pragma once
#include <functional>
#include <optional>
#include <vector>

#include "playlist/ItemStarter.h"
#include "playlist/Stretch.h"
#include "playlist/Switcher.h"

namespace nolvaret {

class PlaylistParts;

// While a break plays its item stays current, and waits off air with its next frame: so going into a break and back
// needs no seek, unless a transition has taken pictures from it (ItemPosition::GoBack). BreakList.h knows which breaks
// are due.
//
// Inside a step, unless said otherwise.
class BreakPlayer {
public:
    explicit BreakPlayer(PlaylistParts& list) : list_(list) {}

    // ---- Outside a step ----

    // A frame has gone out: whether breaks are due behind it. On the delivering thread.
    bool UpdateBreakState(IUnknown* source, const Z_TIME& time);
    void StandOn(IUnknown* source, const Z_TIME& time);    // a pause holds this frame; also there
    void StartDueBreaks(IUnknown* source);
    // The source has ended. True: breaks at the end of its item come first, or have moved the list.
    bool StartBreaksAtEnd(IUnknown* source, const Stretch& played);
    // One comes before this frame of the item, which goes on behind news or a pause.
    bool IsDueBefore(const ItemList::Item& owner, const Z_TIME& next) const;
    // The break or command that is due now. What isn't open yet holds up neither the item nor its other breaks: it
    // comes as soon as it is.
    std::optional<BreakList::Entry> FindDue(const ItemList::Item& owner) const;
    void RemoveWithFilm(const ItemList::Item& owner);    // another film plays in the item in place of theirs
    void Review();    // from time to time: breaks come nearer, and when one opens late the next one is opened too
    // The item that plays, or whose break does, has nothing left to show when that ends.
    static bool EndsWithWhatPlays(const ItemList::Item& owner);

    // ---- From the other parts ----

    // The playing break has ended: the next one of its chain follows, or its item. False: the item is over too.
    bool EndBreak();
    // The list has paused at the item's end, or at that of its last break. True: it has got something to play since.
    bool GoesOnBehindPause(const ItemList::Item& owner);
    bool GetsMoreAtEnd(const ItemList::Item& owner) const;    // breaks that are left there; they are due from now on

    // Where the item is to begin, for a play time in seconds; below 0 at its start.
    BreakList::PlayPoint FindPlayPoint(const ItemList::Item& item, double seconds) const;
    struct Arrival {
        StartedItem first{};      // the break that plays first, if any
        bool hasMoved = false;    // a command or handler has moved the list
    };
    // Before the switch to an item that has been started. At its start the commands there are executed.
    Arrival Arrive(const ItemList::Item& item, const BreakList::PlayPoint& point);
    // Before a seek in what is on air.
    void MoveTo(const ItemList::Item& item, const BreakList::PlayPoint& point);
    // Before the list's start switches to the current item: the break that was stopped goes on, or what is due begins.
    void Resume();

    // The schedule's turn: the break is due if its item is on air, and plays behind another break or a pause.
    // Z_E_INDEX: that isn't.
    HRESULT PlayByClock(const ItemList::Item& item);
    // For a step that goes on behind what it tells clients: true once a handler has moved the list or closed it.
    std::function<bool()> WatchMoves() const;

    // ---- Any thread ----

    // What plays next: a break, the next item, or the current one again.
    ItemList::Item GetCuedItem() const;
    // After any change of what plays or follows: opens the breaks that come next, and closes those that don't any more.
    // hasTurned: they begin at their other end now.
    void Prepare(bool hasTurned = false);
    bool IsPrepared(const ItemList::Item& item) const;    // its object is open for one of the coming breaks

private:
    // Why breaks are due, which decides on the event that announces them.
    enum class Occasion { Frame, ListStart, ItemStart, Chain };
    struct OpenBreaks {
        ItemList::Item playing{};
        std::vector<ItemList::Item> coming{};

        bool operator==(const OpenBreaks&) const = default;
        std::vector<ItemList::Item> All() const;
    };

    bool IsForward() const;
    bool IsOnItsWay(const ItemList::Item& owner, const BreakList::Entry& entry) const;
    std::optional<BreakList::Entry> FindAwaited(const ItemList::Item& owner) const;
    ItemList::Item FindNextByClock(const ItemList::Item& owner, const ItemList::Item& placed) const;
    ItemList::Item WithOwner(IUnknown* source, const std::function<void(const ItemList::Item& owner)>& act);
    Arrival RunDue(const ItemList::Item& owner, Occasion occasion);
    void Announce(const ItemList::Item& owner, const BreakList::Entry& due, Occasion occasion);
    void Execute(const ItemList::Item& owner, const BreakList::Entry& command, Occasion occasion);
    StartedItem Start(const ItemList::Item& owner, const ItemList::Item& item, double position);
    bool PlayDueBreaks(const ItemList::Item& owner, Occasion occasion);
    bool GoesOnBehindLastBreak(const ItemList::Item& owner);
    bool BreakToFile(const ItemList::Item& owner, const ItemList::Item& next, SwitchMode mode);
    void Fire(const ItemList::Item& owner, const ItemList::Item& item, std::string_view param);
    OpenBreaks FindOpen() const;
    void ScheduleBreaks(const ItemList::Item& owner);
    void AfterStep(std::function<void()> work);
    void InitBreak(const ItemList::Item& item);

    PlaylistParts& list_;

    mutable Lock lock_;    // list lock > this > the lock of a break list
    OpenBreaks open_ GUARDED_BY(lock_);
    std::vector<ItemList::Item> scheduled_ GUARDED_BY(lock_);    // those of the current item that have a time of day
};

}    // namespace nolvaret
