// What comes next in a list, as things are now.
#pragma once
#include <vector>

#include "playlist/ItemList.h"
#include "playlist/ListRules.h"

namespace nolvaret {

class PlaylistParts;

// From an entry the list goes to the one behind it, or to where a command leads. It waits before an item whose start
// time is still to come, as that one's rule says, and it may pause or stop between two items. All who want to know what
// comes look here: the step at an item's end, what is opened ahead, what clients are told, the list around a nested
// one.
//
// Nothing here changes the list. With either of its locks, unless said otherwise.
class WayAhead {
public:
    // Which entry plays behind this one: behind a command that moves the list the one to which it leads. One that will
    // be passed over until its start time isn't meant. Empty: the list ends.
    ItemList::Item FindFollowing(const ItemList::Item& item) const;
    // What a start of the stopped list goes on with behind this entry: the item that it awaits, what has been put in
    // front of that one, or else what follows.
    ItemList::Item FindOnward(const ItemList::Item& last, const ItemList::Item& awaited) const;
    // The film that plays next, also behind commands, or behind the list's end what its next start begins with: that is
    // kept ready, and named to clients. A command only if there is nothing else.
    ItemList::Item FindCued(const ItemList::Item& item) const;
    // Before the list's end or its out point. `now`: it can play.
    bool HasFilmBehind(ItemList::Item item, bool now) const;
    // What has come between these two entries since the first one ended. Anything else there has had its turn, or can't
    // play now. `withFilm`: commands count only in front of a film.
    ItemList::Item FindInFront(const ItemList::Item& from, const ItemList::Item& to, bool withFilm = false) const;

    // How the list comes to this item: it may have to wait for its time, or for what a nested list begins with.
    Wait FindWait(const ItemList::Item& item) const;
    bool IsEarly(const ItemList::Item& item) const;               // and has to
    ItemList::Item FindUnscheduled(ItemList::Item item) const;    // behind it, and can play meanwhile
    bool IsMissing(const ItemList::Item& item) const;             // it couldn't be opened ahead of its turn

    // When what is on air ends, something else plays: the list doesn't end there, nor wait for a client or a start
    // time. Without a lock.
    bool PlaysOn() const;
    bool Repeats() const;    // as one item of the list around it

protected:
    explicit WayAhead(PlaylistParts& list) : list_(list) {}

    // To the next entry, whatever its start time. Empty: the list ends.
    struct Leg {
        ItemList::Item item{};
        bool isNewPass = false;    // begins with it
        bool isMoved = false;      // see IsMovedPast
    };
    Leg FindLeg(const ItemList::Item& from, const ItemList::Item& awaited = {}) const;
    bool IsOutBehind(const ItemList::Item& item) const;
    bool PlaysNoMore(const ItemList::Item& item) const;
    bool HasHadTurn(const ItemList::Item& command) const;    // in this pass
    bool LiesBefore(const ItemList::Item& item, const ItemList::Item& other) const;
    // Which item is to be open behind the current one.
    ItemList::Item FindPrepared() const;
    bool TakesOffAir(const Halt& stop) const;

    PlaylistParts& list_;

private:
    bool IsMovedPast(const ItemList::Item& item, const ItemList::Item& awaited) const;
    bool CanPlayNow(const ItemList::Item& item) const;
    Wait FindWaitInside() const;
    bool WillBeSkipped(const ItemList::Item& item) const;
};

}    // namespace nolvaret
