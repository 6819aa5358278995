// What the list does for its scheduler.
#pragma once
#include <chrono>

#include "playlist/ItemList.h"
#include "playlist/Scheduler.h"

namespace nolvaret {

class PlaylistParts;

// Towards the list the scheduler's thread is one more client.
class ScheduledStarts final : public ScheduleTarget {
public:
    explicit ScheduledStarts(PlaylistParts& list) : list_(list) {}

    static StartTime OfTask(const ItemList::Item& task);
    void AddTask(const ItemList::Item& task);    // to the scheduler, which runs it on the list

    IUnknown* Identity() override;
    // Opens the item on the pool, so that a slow one holds up no other entry. What is on air is left alone.
    std::shared_ptr<void> PrepareTask(IZItem* item) override;
    // A command is executed. Any other item goes on air from its start, in one step, also when the list is stopped or
    // plays inside another one. Z_E_INDEX: it isn't in the list.
    HRESULT SchedulerPosSet_I(IZItem* item, const StartTime& due) override;
    // Inside a step that begins the item. If its time has come and the scheduler hasn't seen that yet, as when the
    // clock has just been set, this is its start, and its breaks of that time come with it.
    void TakeStart(const ItemList::Item& item);
    // Of the items that have this time, which has come at that moment, the one that starts: what the list would have
    // come to next. So in a list of several days each has its turn.
    // `ahead`: the moment is still to come, and the list may go elsewhere until then.
    ItemList::Item FindNextOfTime(const ItemStartTime::Value& start, int64_t moment, bool wrap = true,
                                  bool ahead = false);
    std::vector<BreakList::Entry> FindBreaksOfItsTime(const ItemList::Item& item) const;    // the item's start time
    // What lies outside the list's marks won't, and neither will the breaks of a film that has stopped or ended.
    bool WillPlay(const ScheduleEntry& entry) const;
    // A film in this list or inside it has a start time behind that moment, and up to this one.
    bool HasStartBetween(int64_t moment, int64_t until) const;

private:
    // Which item the list waits for, plays or would begin with.
    struct Place {
        int64_t moment = kNoTime;
        int32_t index = 0;
        bool hasBegun = false;    // then what follows it comes next
    };
    struct Start {
        bool HasMoved() const;

        ItemList::Item item;
        StartTime due;
        ItemOpening::Clock::time_point turn = ItemOpening::Clock::now();
        uint64_t request = 0;    // of the first try
    };
    // What a network sends may be late: then this is tried again until something else is asked for.
    HRESULT Play(Start start);
    HRESULT OpenAndPlay(const Start& start);
    HRESULT PlayOpen(const Start& start);
    ItemList::Item FindOfTime(const ItemStartTime::Value& start, int32_t from, bool mayFollow = false) const;
    bool IsOfTime(const ItemList::Item& item, const ItemStartTime::Value& start, bool mayFollow = false) const;
    Place PlaceAt(int64_t moment);
    Place FindPlace(int64_t moment) const;
    bool IsLeftOut(const ItemList::Item& item) const;
    void MakeBreaksDue(const ItemList::Item& item);    // those of its time
    bool IsPassedOver(const ItemList::Item& item, StartTime::Kind kind);
    bool LeaveToList(const ItemList::Item& item) const;
    bool GoesOn() const;
    void LeaveTimeToNext(const ItemStartTime::Value& start, int32_t index);

    PlaylistParts& list_;
    Lock lock_;
    Place placeThen_ GUARDED_BY(lock_);    // when the last start time came
};

}    // namespace nolvaret
