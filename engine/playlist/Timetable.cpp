/*
 * Works out when each item's start is next due and keeps the entries in that order. Three indexes
 * belong together: entries_ by due time, coming_ with the due times still to run, and dueTimes_
 * from item to due time; Insert and Remove keep them in step. As the due time is a key, an entry
 * is taken out, planned again and put back instead of being changed in place. A follower compares
 * its round number with its leader's to tell whether it has had its turn behind the leader's
 * present start, so leaders must be in the maps before their followers are planned.
 */
#include "playlist/Timetable.h"

#include <algorithm>
#include <utility>

#include "foundation/DateTime.h"

namespace nolvaret {
namespace {

constexpr int64_t kHour = 3600 * kSecond;
constexpr int64_t kCorrection = 60 * kSecond;    // of a clock that was right

// Without the steps of 100 ns that keep due times apart.
int64_t InMilliseconds(int64_t time) { return time / kMillisecond; }

// A time equal to now is still ahead, so that a start planned for this very moment comes.
bool IsAhead(int64_t time, int64_t now) { return InMilliseconds(time) >= InMilliseconds(now); }

bool IsDaily(const ScheduleEntry& entry) { return IsTimeOfDay(entry.time); }

// Which of its times was the last one.
int64_t PassedTime(const ScheduleEntry& entry, bool comes) {
    if (!comes) return entry.next;
    return IsDaily(entry) ? entry.next - kDay : kNoTime;
}

// 08:00 asked at 15:00 has passed (7 hours), at 21:00 it hasn't (13 hours). 22:00 of the day
// before asked at 01:00 has passed (3 hours), at 05:00 it hasn't (7 hours).
bool HasPassedToday(int64_t time, int64_t now) {
    return now - time < (time / kDay == now / kDay ? 12 * kHour : 6 * kHour);
}

}    // namespace

// ---- Entries ----

void Timetable::Add(IZItem* item, const StartTime& start, int64_t now) {
    ScheduleEntry entry{.item = ComPtr(item), .round = start.leader ? -1 : 0};
    if (const auto known = dueTimes_.find(item); known != dueTimes_.end()) {
        const auto at = entries_.find(known->second);
        const StartTime& was = at->second.start;
        if (was == start) return;
        if (start.leader ? was.leader == start.leader : was.kind == start.kind && was.time == start.time)
            entry = at->second;
        if (!start.leader) {
            // A higher round gives the followers another turn behind this start.
            entry.round = at->second.round + 1;
            entry.began = kNoTime;
        }
        coming_.erase(at->first);
        entries_.erase(at);    // the caller has a reference
    }
    entry.start = start;
    entry.time = FileTimeToDateTime(start.time);
    const bool comes = Plan(entry, now);
    // A start that is over still serves its followers. With a daily 08:00 added at 10:00, next is
    // tomorrow's and began is today's 08:00, so a follower 3 hours behind, added then, comes at
    // 11:00.
    const int64_t passed = PassedTime(entry, comes);
    if (!start.leader && passed != kNoTime) entry.began = OnPresentClock(passed, start.isSecond.value_or(false));
    if (start.kind == StartTime::Break) entry.last = passed;    // it has come with its item, or is missed
    Insert(std::move(entry), comes);
}

// Goes on by 100 ns past each entry that has the same due time, which puts the newcomer behind
// them: with 1000 and 1001 taken, another 1000 becomes 1002. Only due moves; next keeps the exact
// moment.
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
        if (entry.start.kind == StartTime::Task) tasks.push_back(entry);
    return tasks;
}

const ScheduleEntry* Timetable::Find(IZItem* item) const {
    const auto due = dueTimes_.find(item);
    return due != dueTimes_.end() ? &entries_.at(due->second) : nullptr;
}

ScheduleEntry* Timetable::Find(IZItem* item) { return const_cast<ScheduleEntry*>(std::as_const(*this).Find(item)); }

// A daily entry only at its next time: who goes from each entry to the one behind it comes to an end.
const ScheduleEntry* Timetable::FirstFrom(int64_t time) const {
    for (auto at = entries_.lower_bound(time); at != entries_.end(); ++at)
        if (const ScheduleEntry& entry = at->second; !entry.start.rests && entry.start.kind != StartTime::Inside)
            return &entry;
    return nullptr;
}

const ScheduleEntry* Timetable::Coming(int32_t index) const {
    for (int64_t due : coming_)
        if (index-- <= 0) return &entries_.at(due);
    return nullptr;
}

Timetable::Entries Timetable::AllComing(bool onlyTasks) const {
    Entries coming;
    for (int64_t due : coming_)
        if (const ScheduleEntry& entry = entries_.at(due); entry.start.kind == StartTime::Task || !onlyTasks)
            coming.push_back(entry);
    if (coming.empty() || OnPresentClock(coming.back().due) == coming.back().due) return coming;
    for (ScheduleEntry& entry : coming) entry.due = DueOnPresentClock(entry);
    std::ranges::stable_sort(coming, {}, [](const ScheduleEntry& entry) { return InMilliseconds(entry.due); });
    return coming;
}

// A time of its own is due when the clock shows it; a follower counts the time that passes since its leader.
int64_t Timetable::DueOnPresentClock(const ScheduleEntry& entry) const {
    if (const ScheduleEntry* leader = Find(entry.start.leader)) {
        // A follower that waits for its leader's next start moves along with it: leader from 03:00
        // to 04:00, follower from 03:30 to 04:30. One that counts from a start already made keeps
        // its due time.
        const bool isBehindNext = coming_.contains(leader->due) && leader->due <= entry.due;
        return isBehindNext ? entry.due - leader->due + DueOnPresentClock(*leader) : entry.due;
    }
    return entry.start.isSecond ? entry.due : OnPresentClock(entry.due, ComesAgain(entry.due));
}

std::vector<ComPtr<IZItem>> Timetable::ComingUntil(int64_t time) const {
    std::vector<ComPtr<IZItem>> items;
    for (auto due = coming_.begin(); due != coming_.end() && *due <= time; ++due)
        items.push_back(entries_.at(*due).item);
    return items;
}

void ScheduleEntry::CountRun(int64_t now) {
    ++runCount;
    ranAt = now;
    lastRun = FileTimeToDateTime(now);
}

ComPtr<IZItem> Timetable::TakeFirst(int64_t now) {
    ComPtr<IZItem> item = Coming()->item;
    Take(item.Get(), now);
    return item;
}

void Timetable::Take(IZItem* item, int64_t now) {
    ScheduleEntry entry = *Remove(item);
    entry.CountRun(now);
    entry.last = entry.next;
    if (const ScheduleEntry* leader = Find(entry.start.leader)) {
        // With its leader's round the follower is planned behind the leader's next start. isDue
        // remembers that the list has still to come to it.
        entry.round = leader->round;
        entry.isDue = true;
    } else {
        entry.began = now;
        ++entry.round;
    }
    const bool leads = entry.start.kind == StartTime::Item || entry.start.kind == StartTime::Inside;
    const bool comes = Plan(entry, now);
    Insert(std::move(entry), comes);
    // Only after Insert, since planning the followers looks up the leader's new began, round and
    // due time.
    if (leads) PlanFollowers(item, now);
}

bool Timetable::IsDue(IZItem* item, int64_t now) {
    const ScheduleEntry* entry = Find(item);
    // The due time alone isn't enough, because entries that were missed stay in entries_ too.
    return entry && entry->due <= now && coming_.contains(entry->due);
}

bool Timetable::WillRun(IZItem* item, int64_t now) {
    const ScheduleEntry* entry = Find(item);
    if (!entry || IsDue(item, now)) return true;
    const int64_t left = UntilStart(item, now);
    if (left > 0 && !(entry->start.leader && left < kMoment)) return false;
    const bool comes = coming_.contains(entry->due);
    const int64_t time = comes && left == 0 ? entry->due - kDay : entry->due;    // a day ago, when that has passed
    // A daily command at 18:00, reached at 18:05, is due tomorrow, so time is today's 18:00. A run
    // by the clock at 18:00 is later than 17:59:59 and rules out a second one; yesterday's run
    // doesn't. The margin also covers a run that came slightly early.
    return entry->ranAt == kNoTime || entry->ranAt <= time - kMoment;
}

bool Timetable::TakeRun(IZItem* item, int64_t now) {
    ScheduleEntry* entry = Find(item);
    if (!entry) return true;
    if (IsDue(item, now)) {
        Take(item, now);
        return true;
    }
    if (!WillRun(item, now)) return false;
    entry->CountRun(now);
    entry->last = PassedTime(*entry, coming_.contains(entry->due));
    if (const ScheduleEntry* leader = Find(entry->start.leader)) {
        // Reached half a second early, its time would still be ahead and the clock would run it
        // again. The leader's round prevents that. PlanAgain gets a copy, as it takes the entry
        // itself out of the map.
        entry->round = leader->round;
        PlanAgain({*entry}, now);
    }
    return true;
}

void Timetable::LeaveRun(IZItem* item) {
    ScheduleEntry* entry = Find(item);
    if (!entry) return;
    entry->ranAt = kNoTime;
    --entry->runCount;
}

void Timetable::LeaveTurn(IZItem* item, int64_t now) {
    ScheduleEntry* entry = Find(item);
    if (!entry) return;
    // Without began the followers can count only from the leader's next start, if one is still to
    // come.
    entry->began = kNoTime;
    PlanFollowers(item, now);
}

void Timetable::PlanFollowers(IZItem* leader, int64_t now) {
    // Collected first, since PlanAgain changes the map that is walked here.
    Entries followers;
    for (const auto& [due, entry] : entries_)
        if (entry.start.leader == leader) followers.push_back(entry);
    PlanAgain(followers, now);
}

void Timetable::PlanAgain(const Entries& entries, int64_t now) {
    for (ScheduleEntry entry : entries) {
        Remove(entry.item.Get());
        const bool comes = Plan(entry, now);
        Insert(std::move(entry), comes);
    }
}

// ---- What a time means ----

// Finds the next start that hasn't been yet. False: there is none.
bool Timetable::Plan(ScheduleEntry& entry, int64_t now) {
    if (entry.start.kind == StartTime::Follower) return PlanFollower(entry, now);
    if (entry.start.rests) return false;
    entry.next = ScheduleTimeToFileTime(entry.time, now);
    // A break of the moment at which its item begins has come with it.
    if (entry.start.kind == StartTime::Break && InMilliseconds(entry.next) == InMilliseconds(now))
        entry.last = entry.next;
    // When summer time ends the same hour comes twice. A time of day in the list is the first one.
    auto isSecond = [&] { return entry.start.kind == StartTime::Item && !IsAhead(OnPresentClock(entry.next), now); };
    // A daily time that has run goes on to the next day. A date can't, so the comparison with last
    // in the return refuses it.
    if (IsDaily(entry) && (entry.next == entry.last || isSecond())) entry.next += kDay;
    entry.due = entry.start.isSecond ? OnPresentClock(entry.next, *entry.start.isSecond) : entry.next;
    return entry.next != entry.last && IsAhead(entry.due, now);
}

bool Timetable::PlanFollower(ScheduleEntry& entry, int64_t now) {
    const ScheduleEntry* leader = Find(entry.start.leader);
    if (!leader) return false;                                                 // removed just now
    const bool isCutShort = IsDaily(*leader) && entry.start.behind >= kDay;    // that begins again before
    // While its turn is unused it counts from the real start: begun at 20:00:05, 90 minutes behind
    // gives 21:30:05. With the turn used or that time over, it counts from the leader's next
    // start: 20:00 tomorrow gives 21:30.
    if (leader->began != kNoTime && entry.round != leader->round) {
        entry.due = leader->began + entry.start.behind;
        if (IsAhead(entry.due, now)) return !isCutShort;
    }
    entry.due = leader->due + entry.start.behind;
    return !isCutShort && coming_.contains(leader->due);
}

int64_t Timetable::UntilStart(IZItem* item, int64_t now) {
    const ScheduleEntry* entry = Find(item);
    if (!entry || entry->due <= now || !coming_.contains(entry->due)) return 0;
    if (entry->start.kind == StartTime::Inside) return 0;
    const ScheduleEntry* leader = Find(entry->start.leader);
    // Take has already planned this follower for the next round, so its due time may be a day away
    // although its turn is now.
    if (leader && entry->isDue && entry->round == leader->round) return 0;
    return IsDaily(*entry) && HasPassedToday(entry->due - kDay, now) ? 0 : entry->due - now;
}

int64_t Timetable::StartMoment(IZItem* item, int64_t now) {
    const ScheduleEntry* entry = Find(item);
    if (!entry || entry->start.kind != StartTime::Item) return 0;
    // Once today's start is over, next may already be tomorrow's, so last is the one meant.
    return IsDue(item, now) || UntilStart(item, now) > 0 ? entry->next : entry->last;
}

void Timetable::PassTo(IZItem* item, int64_t now) {
    if (ScheduleEntry* entry = Find(item)) entry->last = PassedTime(*entry, coming_.contains(entry->due));
    auto indexOf = [](IZItem* of) {
        int32_t index = -1;
        of->ItemPosGet(nullptr, &index);
        return index;
    };
    const int32_t last = indexOf(item);
    for (auto& [due, entry] : entries_)
        if (entry.isDue && indexOf(entry.item.Get()) <= last) entry.isDue = false;
    Entries passed;
    // These followers still count from a start that was made. Marking their turn as used keeps one
    // that was skipped from coming later by the clock.
    for (int64_t due : coming_) {
        ScheduleEntry entry = entries_.at(due);
        const ScheduleEntry* leader = Find(entry.start.leader);
        if (!leader || leader->began == kNoTime || indexOf(entry.item.Get()) > last) continue;
        entry.round = leader->round;
        passed.push_back(std::move(entry));
    }
    PlanAgain(passed, now);
}

// ---- A clock that is set ----

void Timetable::FollowJump(const ZTimeSpy::Jump& jump, int64_t now) {
    const int64_t shift = jump.to - jump.from;
    // Looks at the part of the jump that the time zone doesn't explain. 12:10 set to 12:05 gives 0
    // + 5 minutes, a fast clock; the end of summer time gives -60 + 60 = 0 minutes, a clock that
    // was right.
    const bool wasFast = jump.byZone - shift > kCorrection;
    // Everything leaves the maps and returns through Insert under new keys. dueTimes_ keeps its
    // old values until then, so Find mustn't be asked for an entry that isn't back yet; that is
    // why those without a leader return first.
    const auto entries = std::exchange(entries_, {});
    const auto came = std::exchange(coming_, {});
    const auto isDue = [&](const ScheduleEntry& entry) { return entry.due <= jump.to && came.contains(entry.due); };
    // Of a daily time the last one that was passed over.
    const auto passedTime = [&](const ScheduleEntry& entry) {
        // Due on Monday at 08:00 and set to Thursday 07:00, 2 whole days fit in, which gives
        // Wednesday 08:00.
        return IsDaily(entry) ? entry.due + (jump.to - entry.due) / kDay * kDay : entry.due;
    };
    std::map<std::pair<StartTime::Kind, bool>, int64_t> last;    // by kind, and whether it is a command
    for (const auto& [due, entry] : entries) {
        int64_t& time = last[{entry.start.kind, entry.start.isCommand}];
        if (due <= now && came.contains(due)) time = std::max(time, passedTime(entry));
    }
    // What lay before the last film is over, and among the breaks also what lay before their last film.
    const auto isLast = [&](const StartTime& start, int64_t passed) {
        const int64_t time =
            std::max({last[{StartTime::Item, false}], last[{start.kind, false}], last[{start.kind, start.isCommand}]});
        // Of films at 18:00 and 20:00 and commands at 19:00 and 20:30, the film at 20:00 and the
        // command at 20:30 remain.
        return InMilliseconds(passed) >= InMilliseconds(time);
    };

    for (auto [due, entry] : entries) {
        if (entry.start.leader) continue;
        const int64_t passed = passedTime(entry);
        const bool isTask = entry.start.kind == StartTime::Task;
        // For what has begun, a clock set forward by 5 minutes leaves began alone, so its
        // followers come 5 minutes sooner; set back by 5 minutes, began goes back too and the
        // distance holds. What hasn't begun moves only with the time zone.
        const bool hasBegun = entry.runCount > 0 || entry.last != kNoTime;
        // What follows it keeps its distance. But a clock that was slow is right about all that it has passed over.
        if (entry.began != kNoTime) entry.began += hasBegun ? std::min(shift, jump.byZone) : jump.byZone;
        for (int64_t* run : {&entry.last, &entry.ranAt})
            if (wasFast && *run > jump.to) *run = kNoTime;
        bool comes = isDue(entry);
        if (comes && due > jump.from) {
            // A task at 02:30, left out when summer time moves 02:00 to 03:00, is 30 minutes late,
            // within the hour of byZone, and runs. Without a change of zone the limit is
            // kLateTask.
            comes = isTask ? jump.to - passed <= std::max(kLateTask, jump.byZone)
                           : entry.start.kind != StartTime::Inside && isLast(entry.start, passed);
            entry.next += passed - due;
            entry.due = isTask ? passed : jump.to;
            entry.began = kNoTime;
        }
        // In the hour that comes twice a time of day is the first one, also for what came too late to run then.
        const int64_t today = IsDaily(entry) ? entry.next - kDay : kNoTime;
        // The clock goes from 03:00 back to 02:00 and a daily 02:30 has been: today's lies ahead
        // again. Noted as last, it makes Plan go on to tomorrow's.
        if (jump.byZone < 0 && !wasFast && !comes && today >= jump.to && today < jump.from) entry.last = today;
        if (!comes && Plan(entry, jump.to)) {
            comes = true;
            if (!IsDaily(entry) && !hasBegun) entry.began = kNoTime;    // else what it began goes on
        }
        Insert(std::move(entry), comes);
    }
    for (auto [due, entry] : entries) {
        if (!entry.start.leader) continue;
        const ScheduleEntry* leader = Find(entry.start.leader);
        const bool isOverdue = due <= jump.from && came.contains(due);
        const bool isPassed = !isOverdue && isDue(entry) && leader && leader->began != kNoTime &&
                              entry.round != leader->round && leader->began + entry.start.behind <= jump.to;
        // It stays as late as it was: due at 19:59, with the clock set from 20:00 to 20:10, it
        // becomes due at 20:09.
        if (isOverdue) entry.due += shift;
        if (isPassed) entry.due = jump.to;
        // Plan is reached only when neither case holds, as it would overwrite the due time set
        // above.
        const bool comes = isOverdue || isPassed || Plan(entry, jump.to);
        Insert(std::move(entry), comes);
    }
}

}    // namespace nolvaret
