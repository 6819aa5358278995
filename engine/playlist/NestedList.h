// What the list around a nested one asks about it.
#pragma once
#include <nolvaret/ComPtr.h>

#include <memory>

#include "playlist/ItemList.h"

namespace nolvaret {

class PlaylistParts;

// A nested list stands on what it plays, or begins with: while that is a feed or a film from a hung disk, the list
// around it treats it as it treats that feed or film. It takes the locks of the nested list.
class NestedList {
public:
    explicit NestedList(const ItemList::Item& item);               // empty when the item plays something else
    explicit NestedList(const ComPtr<IZContainerItem_I>& list);    // or that list, wherever it is

    explicit operator bool() const { return list_ != nullptr; }
    PlaylistParts* operator->() const { return list_; }

    ItemList::Item Source() const;    // what it stands on; empty: nothing
    bool IsOpen() const;              // and that is open, so that it only has to be started
    bool Waits() const;               // on air, for a start time inside it

    // From inside: a list around this one has gone on to another item, or has ended.
    static bool IsLeft(PlaylistParts& list);
    // From inside: the list around this one plays, and stands still until this one is open.
    static bool IsAwaited(PlaylistParts& list);
    // From inside: the list around this one plays it, or stands behind its end.
    static bool MayGoOn(PlaylistParts& list);
    // From inside: the list that has this one on air, or one around that, can play something else.
    static bool HasOther(PlaylistParts& list);
    // From inside: this list pauses, or one around it.
    static bool IsPaused(PlaylistParts& list);
    // From inside: this list hasn't begun, since one around it has stopped or waits for its start time.
    static bool IsStill(PlaylistParts& list);
    // From inside: a list around this one pauses.
    static bool IsHeldByOuter(PlaylistParts& list);
    // From inside: a list around this one stands still until the start time of what this one begins with.
    static bool IsAwaitedToBegin(PlaylistParts& list);
    // Its list, or one around that, holds the first picture of this film until its start time.
    static bool IsAwaited(CCoZItem& film);
    // From inside: a list around this one passes over the item that holds it, or ends before it. A command counts there
    // all the same.
    static bool IsSkipped(PlaylistParts& list, bool isCommand);
    // From inside: this one has ended, and the list around it hasn't moved on yet, or has ended with it in the same
    // way.
    static bool HasEndedOnAir(PlaylistParts& list);
    // From inside, when this one has ended on air: the film that comes next, for what this list can't show any more.
    // Empty when none follows, or not before its start time.
    static ItemList::Item FindFilmBehind(PlaylistParts& list);
    // What plays first in an item, which may be a nested list. Empty: nothing.
    static ItemList::Item FirstFilm(ItemList::Item film);
    // From inside: the list around this one; empty without one.
    static NestedList Around(PlaylistParts& list);
    // From inside: in a list around this one another item of that start time comes first. See FindNextOfTime.
    static bool IsBehindOther(PlaylistParts& list, const ItemStartTime::Value& start, int64_t moment);
    // From inside: between that moment and now a later start time has come, in this list, one around it or any inside
    // those.
    static bool HasLaterStart(PlaylistParts& list, int64_t moment, int64_t now);
    // From inside: the list around this one has it on air, or pauses on its last picture.
    static bool IsOnAir(PlaylistParts& list);
    // From inside, when this list is about to repeat: breaks of its item come first. Without any they begin anew too.
    static bool HasBreakAtEnd(PlaylistParts& list);
    // From inside: this list, or one around it, only plays on in the transition that leads away from it.
    static bool FadesOut(PlaylistParts& list);
    // From inside: so it does, or it is off air. What follows there comes with its next turn.
    static bool Rests(PlaylistParts& list);
    // From inside: this one has no more pictures for that transition, and its last one stands.
    static void StandInFade(PlaylistParts& list);
    // From inside, around a step in which this list goes to a place of its own: the list around it, which may just be
    // preparing it, sends it to its start no more. Made without a lock of this list.
    class OwnPlace;
    // The innermost source of what may be a nested list.
    static ItemList::Item SourceOf(ItemList::Item item);

private:
    static NestedList ReceiverOf(PlaylistParts& list);    // the list that takes its frames; or empty
    static NestedList PlayedIn(PlaylistParts& list);      // what has this one on air, also as a break; or empty
    static ItemList::Item FindBehind(PlaylistParts& list);

    ComPtr<IUnknown> owner_;
    PlaylistParts* list_ = nullptr;
};

class NestedList::OwnPlace {
public:
    explicit OwnPlace(PlaylistParts& list);
    ~OwnPlace();    // it hasn't gone there, unless Keep was called
    void Keep() { record_ = nullptr; }

    OwnPlace(const OwnPlace&) = delete;
    OwnPlace& operator=(const OwnPlace&) = delete;

private:
    std::shared_ptr<ObjectRecord> record_;
};

}    // namespace nolvaret
