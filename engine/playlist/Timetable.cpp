#include "playlist/Timetable.h"

#include <cstring>
#include <utility>

#include "foundation/DateTime.h"

namespace nolvaret {
namespace {

bool IsSameTime(const Z_DATETIME& a, const Z_DATETIME& b) { return std::memcmp(&a, &b, sizeof a) == 0; }

// Without the steps of 100 ns that keep due times apart.
int64_t InMilliseconds(int64_t time) { return time / kMillisecond; }

}    // namespace

void Timetable::Add(IZItem* item, bool isTask, const Z_DATETIME& time, int64_t now) {
    if (const auto known = dueTimes_.find(item); known != dueTimes_.end()) {
        const auto entry = entries_.find(known->second);
        if (IsSameTime(entry->second.time, time)) return;
        coming_.erase(entry->first);
        entries_.erase(entry);    // the caller has a reference
    }
    const int64_t due = ScheduleTimeToFileTime(time, now);
    Insert({.item = ComPtr(item), .isTask = isTask, .time = time, .due = due},
           InMilliseconds(due) >= InMilliseconds(now));
}

void Timetable::Insert(ScheduleEntry entry, bool comes) {
    auto behind = entries_.lower_bound(entry.due);
    for (; behind != entries_.end() && behind->first == entry.due; ++behind) ++entry.due;
    const int64_t due = entry.due;
    dueTimes_[entry.item.Get()] = due;
    if (comes) coming_.insert(due);
    entries_.emplace_hint(behind, due, std::move(entry));
}

std::optional<ScheduleEntry> Timetable::Remove(IZItem* item) {
    const auto due = dueTimes_.extract(item);
    if (!due) return std::nullopt;
    coming_.erase(due.mapped());
    return std::move(entries_.extract(due.mapped()).mapped());
}

Timetable::Entries Timetable::Tasks() const {
    Entries tasks;
    for (const auto& [due, entry] : entries_)
        if (entry.isTask) tasks.push_back(entry);
    return tasks;
}

ScheduleEntry* Timetable::Find(IZItem* item) {
    const auto due = dueTimes_.find(item);
    return due != dueTimes_.end() ? &entries_.at(due->second) : nullptr;
}

const ScheduleEntry* Timetable::FirstFrom(int64_t time) const {
    const auto first = entries_.lower_bound(time);
    return first != entries_.end() ? &first->second : nullptr;
}

const ScheduleEntry* Timetable::Coming(int32_t index, bool onlyTasks) const {
    for (int64_t due : coming_) {
        const ScheduleEntry& entry = entries_.at(due);
        if ((entry.isTask || !onlyTasks) && index-- <= 0) return &entry;
    }
    return nullptr;
}

std::vector<ComPtr<IZItem>> Timetable::ComingUntil(int64_t time) const {
    std::vector<ComPtr<IZItem>> items;
    for (auto due = coming_.begin(); due != coming_.end() && *due <= time; ++due)
        items.push_back(entries_.at(*due).item);
    return items;
}

ComPtr<IZItem> Timetable::TakeFirst(int64_t now) {
    ComPtr<IZItem> item = Coming()->item;
    ScheduleEntry entry = *Remove(item.Get());
    ++entry.runCount;
    entry.lastRun = FileTimeToDateTime(now);
    entry.lastDue = entry.due;
    const bool isDaily = IsTimeOfDay(entry.time);
    if (isDaily) entry.due += kDay;
    Insert(std::move(entry), isDaily);
    return item;
}

void Timetable::FollowJump(const ZTimeSpy::Jump& jump) {
    auto entries = std::exchange(entries_, {});
    const auto came = std::exchange(coming_, {});
    for (auto& [due, entry] : entries) {
        const bool isOverdue = due <= jump.from && came.contains(due) && due <= jump.to;    // before the clock jumped
        const bool isDaily = IsTimeOfDay(entry.time);
        if (isDaily && !isOverdue) {
            entry.due = ScheduleTimeToFileTime(entry.time, jump.to);
            // When summer time ends the same hour comes twice.
            if (InMilliseconds(entry.due) == InMilliseconds(entry.lastDue)) entry.due += kDay;
        }
        const bool comes = isOverdue || isDaily || (entry.runCount == 0 && due >= jump.to);
        Insert(std::move(entry), comes);
    }
}

}    // namespace nolvaret
