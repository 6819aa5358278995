// Starts items and runs commands at their time of day.
#pragma once
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

#include "foundation/DateTime.h"
#include "platform/com/Object.h"
#include "playlist/Timetable.h"

namespace nolvaret {

// What the scheduler has the list do. Called on the scheduler's thread, with no lock held and the list kept alive.
class ScheduleTarget {
public:
    virtual IUnknown* Identity() = 0;    // of the object that owns the scheduler
    // In the second before its time; must not block. The item stays ready for as long as the result is kept.
    virtual std::shared_ptr<void> PrepareTask(IZItem* item) = 0;
    // `due`: the start that has come. A client may have moved it since.
    virtual HRESULT SchedulerPosSet_I(IZItem* item, const StartTime& due) = 0;

protected:
    ~ScheduleTarget() = default;
};

// Any thread may call, with any lock held: nothing is called under the scheduler's own. Its thread begins with the
// first entry. An entry never runs early; one that is removed doesn't run, unless it is running already.
class Scheduler {
public:
    explicit Scheduler(ScheduleTarget& target) : target_(target) {}

    // For good, and before the owner takes itself apart.
    void Stop();

    void SchedulerAddEntry(IZItem* item, const StartTime& start);    // replaces the item's entry
    // A task that has got another time, or none. What is no task is left alone.
    void MoveTask(IZItem* item, const StartTime& start);
    // The same for the hundreds of followers that an edit may shift. They are only noted, and sorted in when the
    // schedule is next looked at; so each item must stay alive until its entry is removed.
    struct Follower {
        IZItem* item;
        int64_t time;
        int64_t waits;    // so much earlier it may play
    };
    void MoveEntries(IZItem* leader, int64_t leaderTime, const std::vector<Follower>& followers);
    bool SchedulerRemoveEntry(IZItem* item);    // false: it had none
    // The tasks from `index` to `index + extraCount`; a negative index counts from the last one. S_FALSE: there are
    // none of these. Z_E_EMPTY: there are no entries at all.
    HRESULT RemoveTasks(int32_t index, int32_t extraCount);

    int64_t Time();                      // now, on the clock by which the entries run
    int64_t UntilStart(IZItem* item);    // these seven: see Timetable
    int64_t StartMoment(IZItem* item);
    bool IsDue(IZItem* item);
    bool WillRun(IZItem* item);
    bool TakeRun(IZItem* item);
    void LeaveRun(IZItem* item);
    void LeaveTurn(IZItem* item);
    void PassTo(IZItem* item);

    // Copies, in the order of their due times.
    size_t Count();
    Timetable::Entries Tasks();
    std::optional<ScheduleEntry> Find(IZItem* item);
    std::optional<ScheduleEntry> FirstFrom(const Z_DATETIME* time);    // null: from now
    Timetable::Entries Coming(bool onlyTasks);

private:
    struct Outlook;
    class Prepared;
    struct Move {
        StartTime start;
        int64_t notedAt;    // on the wall clock
        uint64_t number;    // entries of one time keep their order
    };
    int64_t Now() REQUIRES(lock_);    // also brings the entries up to date
    int64_t ReadClock() REQUIRES(lock_);
    void ApplyMoves() REQUIRES(lock_);
    // `onTime`: when its thread last found nothing due, on the steady clock. What has come due in more than a minute
    // since then, as while the process stood still, counts as passed over by a clock that is set forward.
    Outlook LookAhead(int64_t& onTime);
    void Run(ThreadControl& thread, IZLink_I& owner);
    void StartTask();

    ScheduleTarget& target_;
    Lock lock_;
    ZTimeSpy spy_ GUARDED_BY(lock_);
    Timetable entries_ GUARDED_BY(lock_);
    std::unordered_map<IZItem*, Move> moves_ GUARDED_BY(lock_);
    uint64_t moveCount_ GUARDED_BY(lock_) = 0;
    bool hasStarted_ GUARDED_BY(lock_) = false;
    CSimpleThread<Scheduler> thread_;
};

}    // namespace nolvaret
