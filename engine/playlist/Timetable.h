// What is to start when. No thread, no lock and no clock in it: Scheduler.h has those.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Interfaces.h>

#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <unordered_map>
#include <vector>

#include "foundation/ScheduledWait.h"

namespace nolvaret {

// Items end a frame or two early or late. That changes nothing for the one that is to follow.
inline constexpr int64_t kMoment = kSecond;
// A task that is later than that doesn't run.
inline constexpr int64_t kLateTask = 60 * kSecond;

// When an entry starts.
struct StartTime {
    enum Kind {
        Task,        // of the schedule
        Item,        // of the list, with a time of its own
        Follower,    // of the list, so long after the start of an item before it
        Break,       // in the item on air
        Inside,      // of a nested list, for the first start time in it: only leads its followers
    };
    Kind kind = Task;
    int64_t time = 0;    // as a client sees it: see DateTimeToFileTime
    // Only for a follower. It counts by the time that passes, however the clock is set meanwhile.
    IZItem* leader = nullptr;
    int64_t behind = 0;
    bool isCommand = false;            // in the list, or a break
    bool rests = false;                // a client has taken the task's time away, or skips the item; that may end
    std::optional<bool> isSecond{};    // see ParseDateTimeText

    bool operator==(const StartTime&) const = default;
};

struct ScheduleEntry {
    ComPtr<IZItem> item;
    StartTime start{};
    Z_DATETIME time{};    // a time of day comes daily
    int64_t due = 0;      // local file time; no two entries have the same

    // Of an entry with a time of its own: which moment comes next, and which has run.
    int64_t next = 0, last = kNoTime;
    // When it began, as the clock counts now, and how often; its followers count from there. A follower has had its
    // turn in this round.
    int64_t began = kNoTime;
    int32_t round = 0;
    bool isDue = false;    // a follower whose time has come in this round, and not yet its turn

    int64_t ranAt = kNoTime;    // on the wall clock
    Z_DATETIME lastRun{};
    int32_t runCount = 0;

    void CountRun(int64_t now);
};

// An item has one entry at most. Entries of the same time keep the order in which they came. Remove hands the entry
// out, so that its item can be released with the caller's lock free.
class Timetable {
public:
    using Entries = std::vector<ScheduleEntry>;

    // An entry whose time stays the same keeps its due time, and its runs also when it has rested. A date that has
    // passed never comes due.
    void Add(IZItem* item, const StartTime& start, int64_t now);
    std::optional<ScheduleEntry> Remove(IZItem* item);

    size_t Count() const { return entries_.size(); }
    Entries Tasks() const;
    ScheduleEntry* Find(IZItem* item);
    const ScheduleEntry* Find(IZItem* item) const;
    const ScheduleEntry* FirstFrom(int64_t time) const;

    // ---- The entries that are still to come ----
    const ScheduleEntry* Coming(int32_t index = 0) const;
    // Copies, in the order in which they come also when summer time begins or ends before.
    Entries AllComing(bool onlyTasks) const;
    std::vector<ComPtr<IZItem>> ComingUntil(int64_t time) const;
    // Counts a run of the first one and gives its item. A daily entry comes again a day later.
    ComPtr<IZItem> TakeFirst(int64_t now);

    // How long the item has still to wait for its start; 0 when that has come or passed. A time of day is read as
    // people read it: in the afternoon that of this morning has passed, in the evening it is tomorrow's, and shortly
    // after midnight that of last evening has passed.
    int64_t UntilStart(IZItem* item, int64_t now);
    // The moment at which the item's own start time comes, or has just come; 0 without one.
    int64_t StartMoment(IZItem* item, int64_t now);
    bool IsDue(IZItem* item, int64_t now);    // its time has come, and it is still to run
    // Whether this command is to run when the list comes to it. It runs once for each of its times, here or by the
    // clock; one without an entry always runs.
    bool WillRun(IZItem* item, int64_t now);
    // The same now that the list has come to it, and counts that run.
    bool TakeRun(IZItem* item, int64_t now);
    // The time of this command has come, but it is to run when the list comes to it.
    void LeaveRun(IZItem* item);
    // Another item starts at the time that this one has too, so nothing follows it before the list comes to it.
    void LeaveTurn(IZItem* item, int64_t now);
    // The list plays this item, so that its last time has run. The followers up to it have had their turn, whether they
    // have played or were skipped.
    void PassTo(IZItem* item, int64_t now);

    // The clock was set. Of the list's own start times that it has passed over the last one is due at once, with the
    // last command behind it, and the same holds for the breaks of the film on air. Tasks of the last minute, or of the
    // hour that summer time leaves out, are due too; the others are missed. What lies ahead again isn't; what has run
    // there runs again only if the clock was wrong by more than a minute, and not when summer time ends.
    // Between the jump and `now` some entries may have come due as usual.
    void FollowJump(const ZTimeSpy::Jump& jump, int64_t now);

private:
    bool Plan(ScheduleEntry& entry, int64_t now);
    bool PlanFollower(ScheduleEntry& entry, int64_t now);
    void PlanAgain(const Entries& entries, int64_t now);
    int64_t DueOnPresentClock(const ScheduleEntry& entry) const;
    void PlanFollowers(IZItem* leader, int64_t now);
    void Take(IZItem* item, int64_t now);
    void Insert(ScheduleEntry entry, bool comes);

    std::map<int64_t, ScheduleEntry> entries_;    // by due time
    std::set<int64_t> coming_;
    std::unordered_map<IZItem*, int64_t> dueTimes_;
};

}    // namespace nolvaret
