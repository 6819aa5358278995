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

struct ScheduleEntry {
    ComPtr<IZItem> item;
    bool isTask = false;    // else it is an item of the list
    Z_DATETIME time{};      // as it was asked for; a time of day comes daily
    int64_t due = 0;        // local file time; no two entries have the same

    Z_DATETIME lastRun{};
    int64_t lastDue = kNoTime;
    int32_t runCount = 0;
    HRESULT lastResult = S_OK;
};

// An item has one entry at most. Entries of the same time keep the order in which they came. Remove hands the entry
// out, so that its item can be released with the caller's lock free.
class Timetable {
public:
    using Entries = std::vector<ScheduleEntry>;

    // An entry whose time stays the same keeps its due time and its runs. A date that has passed never comes due.
    void Add(IZItem* item, bool isTask, const Z_DATETIME& time, int64_t now);
    std::optional<ScheduleEntry> Remove(IZItem* item);

    size_t Count() const { return entries_.size(); }
    Entries Tasks() const;
    ScheduleEntry* Find(IZItem* item);
    const ScheduleEntry* FirstFrom(int64_t time) const;

    // ---- The entries that are still to come ----
    const ScheduleEntry* Coming(int32_t index = 0, bool onlyTasks = false) const;
    std::vector<ComPtr<IZItem>> ComingUntil(int64_t time) const;
    // Counts a run of the first one and gives its item. A daily entry comes again a day later.
    ComPtr<IZItem> TakeFirst(int64_t now);

    // Dates that the clock has jumped over are missed, those that lie ahead again are not; none runs twice. Daily
    // entries go to their next time of day.
    void FollowJump(const ZTimeSpy::Jump& jump);

private:
    void Insert(ScheduleEntry entry, bool comes);

    std::map<int64_t, ScheduleEntry> entries_;    // by due time
    std::set<int64_t> coming_;
    std::unordered_map<IZItem*, int64_t> dueTimes_;
};

}    // namespace nolvaret
