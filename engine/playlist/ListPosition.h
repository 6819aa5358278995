// Where the list plays, and how clients move it.
#pragma once
#include <functional>

#include "fileobject/ObjectCommands.h"
#include "platform/system/Lock.h"
#include "playlist/ItemStarter.h"

namespace nolvaret {

class PlaylistParts;

class ListPosition {
public:
    explicit ListPosition(PlaylistParts& list) : list_(list) {}

    // Why the list moves: a client sends it to a position, which ends news there, or it returns to its beginning by
    // itself; a client starts an item, or its start time has come.
    enum class Reason { Position, Rewind, Start, Time };

    // As in IZPlaylist; the out-pointers may be null.
    HRESULT PlaylistPosSet(int32_t index, double time, Reason reason = Reason::Position);
    HRESULT PlaylistPosGet(int32_t* index, int32_t* nextIndex, double* fileTime, double* listTime);
    HRESULT PlaylistGetCount(int32_t* count, double* duration);
    // As in IZFile, of the list as a whole.
    HRESULT FilePosSet(double position);
    HRESULT FilePosGet(double* position);
    HRESULT SetMarks(double in, double out);

    // To a time of the item's play time; without an item, of the list. 0 is where the item begins, backwards its end. A
    // negative time goes to the item as it is. A step of its own, also inside another one.
    HRESULT PlaylistPosSet_I(IUnknown* item, double time, Reason reason = Reason::Position);
    double FirstPicture() const;    // its time, for a position that means the same picture in both directions

    // First, with every lock free, when a client moves the list there, or starts an item, which goes on from where it
    // is if it is the current one, or when its start time has come; see StandBy::OpenTarget.
    HRESULT OpenTarget(IUnknown* object, int32_t index = -1, double time = 0, Reason reason = Reason::Position);

    HRESULT OpenBeginning();    // the same before GoToBeginning

    // Where this command would take the list now. Empty: to its end. None: on from there. With either lock of the list.
    std::optional<ItemList::Item> GoalOf(const ItemList::Item& command) const;

    // Whether a command that lies at this time leads ahead while the list plays backwards, which would come to it again
    // and again.
    bool CatchesRewind(const ItemList::Item& command, double time) const;

    // Of the films that lie before that time, 100 ns. Not inside a step. See FilmLengths::LearnLength.
    void LearnLengthsTo(int64_t listTime, bool waits = true);
    void LearnLengthsToMarks();    // an out point that counts from the end needs them all
    void LearnLengthsToMarks(double in, double out);
    void LearnEnd();    // no more than tells where the list begins backwards: one film may lie on a disk that hangs

    // ---- Inside a step ----

    // Where the list begins as it plays now: backwards that is its end.
    HRESULT GoToBeginning(Reason reason);
    ItemList::Item FindBeginning() const;
    // The first picture that begins behind the list's in point, 100 ns; 0 without one.
    int64_t FirstInRange() const;

    // The list has turned round while a break of this item plays: the item goes on from the frame that now follows.
    void GoBehindBreak(const ItemList::Item& owner);

    // Before a start: chooses the item that plays first, and keeps the list's in point.
    void GoToFirst();
    ItemList::Item FindFirst() const;

    // The list around this one fades out with the frame of this time. `stands`: news play, or a break by the clock. On
    // the delivering thread.
    void LeaveAt(int64_t time, bool stands);
    // It is sent elsewhere in that fade, or another film begins there: then it comes back to this place, below 0 to
    // where a nested list has gone by itself.
    void ComeBackTo(const ItemList::Item& item, int64_t time);
    // Where it goes on behind that, whatever has come or gone in front of that item; if that has gone itself, with what
    // follows.
    int64_t WhereLeft();

private:
    bool IsOverEnd(double time) const;
    std::optional<ListPlace> PlaceOf(const ItemList::Item& command, double time) const;
    struct ItemTime {
        ItemList::Item item;
        int64_t time;    // 100 ns from the item's in point
    };
    ItemTime FindItemAt(int64_t listTime) const;
    double FirstPictureFrom(double time, double end) const;
    ItemTime FindGoal(const ItemTime& wanted) const;    // what plays when the list is sent there, if anything does
    HRESULT OpenPlace(const std::function<ItemTime()>& find);
    int64_t BeginningOf(const ItemList::Item& item) const;
    ItemList::Item LastInRange() const;
    HRESULT GoTo(const ItemTime& goal, bool hasTime, bool starts);
    int64_t Place() const;    // where its films are, also if no frame has come from there yet
    HRESULT LeaveBreakToList(const ItemList::Item& current);    // which has chosen its position itself
    HRESULT MoveInCurrent(double time);
    HRESULT Seek(const ItemList::Item& item, double position);

    PlaylistParts& list_;

    struct Left {
        ComPtr<IZLink_I> item;
        int64_t time = 0;         // in the item's play time
        bool stands = false;      // behind the picture that was shown then
        bool isInList = false;    // it is a nested list, which remembers its own place
    };
    Lock leftLock_;
    Left left_ GUARDED_BY(leftLock_);    // no item: it hasn't left
};

}    // namespace nolvaret
