/*
 * Keeps a timetable of entries behind one lock and runs a thread that starts each entry it finds
 * due. Clients add, move, query and remove entries; shifts of followers are first noted in a map
 * and sorted into the timetable before it is used for timing. Clock reads go through one place, so
 * that a jump of the wall clock reaches the entries before they are judged by the new time. The
 * thread looks ahead, has the target prepare what is close, and hands over a due item with the
 * lock free.
 */
#include "playlist/Scheduler.h"

#include <algorithm>
#include <utility>

#include "foundation/Clock.h"

namespace nolvaret {
namespace {

constexpr int64_t kLead = kSecond;                      // items are opened that long before their time
constexpr int64_t kWatchPeriod = 250 * kMillisecond;    // a clock that is set makes an entry that late at most
constexpr int64_t kSummerTime = 30 * 60 * kSecond;      // begins when the clock shows a multiple of that

std::optional<ScheduleEntry> CopyOf(const ScheduleEntry* entry) { return entry ? std::optional(*entry) : std::nullopt; }

}    // namespace

// ---- Entries ----

int64_t Scheduler::Now() {
    ApplyMoves();
    return ReadClock();
}

int64_t Scheduler::ReadClock() {
    const ZTimeSpy::Reading reading = spy_.Read();
    if (reading.jump) {
        // Moves noted before the jump must be in the timetable by now, or FollowJump would miss
        // them.
        ApplyMoves();
        entries_.FollowJump(*reading.jump, reading.now);
    }
    return reading.now;
}

void Scheduler::ApplyMoves() {
    std::vector<std::pair<IZItem*, Move>> moves(moves_.begin(), moves_.end());
    moves_.clear();
    // The map has no order of its own; the numbers restore the order in which the moves were
    // noted.
    std::ranges::sort(moves, {}, [](const auto& move) { return move.second.number; });
    for (const auto& [item, move] : moves) entries_.Add(item, move.start, move.notedAt);
}

void Scheduler::MoveEntries(IZItem* leader, int64_t leaderTime, const std::vector<Follower>& followers) {
    Hold hold(lock_);
    const int64_t now = ReadClock();
    bool isSoon = false;
    moves_.reserve(followers.size());
    for (const auto& [item, time, waits] : followers) {
        // A second move of the same item replaces the first and takes a new number. With the
        // leader at 100 s, the follower at 160 s and 5 s of waits, the last value is 55 s.
        moves_[item] = {{StartTime::Follower, time, leader, time - leaderTime - waits}, now, ++moveCount_};
        // The double remainder brings the difference into 0 up to a day, also when it is negative:
        // -86,399 s becomes 1 s, which is below 1.25 s and wakes the thread.
        isSoon |= ((time - now) % kDay + kDay) % kDay < kLead + kWatchPeriod;    // by the time of day alone
    }
    if (isSoon) thread_.Signal();    // it runs: these times follow from an entry that was added
}

void Scheduler::SchedulerAddEntry(IZItem* item, const StartTime& start) {
    Hold hold(lock_);
    // An older noted move would otherwise overwrite this entry when the moves are next applied.
    moves_.erase(item);
    const int64_t now = ReadClock();
    entries_.Add(item, start, now);
    if (!hasStarted_) {
        auto run = [this, owner = QueryFor<IZLink_I>(target_.Identity())](ThreadControl& thread) {
            Run(thread, *owner.Get());
        };
        hasStarted_ = SUCCEEDED(thread_.Start("scheduler", run));    // else the next entry tries again
    }
    const ScheduleEntry* first = entries_.Coming();
    // An entry further off than 1.25 s still has its full second of lead when the thread wakes by
    // itself, at most 250 ms from now.
    if (first && first->due < now + kLead + kWatchPeriod) thread_.Signal();    // it finds later ones by itself
}

void Scheduler::MoveTask(IZItem* item, const StartTime& start) {
    {
        Hold hold(lock_);
        const ScheduleEntry* entry = entries_.Find(item);
        if (!entry || entry->start.kind != StartTime::Task || entry->start == start) return;
    }
    SchedulerAddEntry(item, start);
}

bool Scheduler::SchedulerRemoveEntry(IZItem* item) {
    std::optional<ScheduleEntry> removed;    // ends with the lock free
    Hold hold(lock_);
    removed = entries_.Remove(item);
    // The erase stands first because || would skip it after a successful removal, and the map
    // would keep a bare pointer to the item.
    return moves_.erase(item) > 0 || removed;
}

HRESULT Scheduler::RemoveTasks(int32_t index, int32_t extraCount) {
    Timetable::Entries tasks;    // end with the lock free
    Hold hold(lock_);
    if (entries_.Count() == 0) return Z_E_EMPTY;
    tasks = entries_.Tasks();
    // Of five tasks, index -1 with extraCount -2 gives start 4, first 2 and last 4. The sums are
    // made in 64 bits, so extreme arguments can't overflow; a range outside the tasks ends up with
    // first behind last.
    const int64_t count = std::ssize(tasks), start = index >= 0 ? index : count + index;
    const int64_t first = std::max<int64_t>(start + std::min(extraCount, 0), 0);
    const int64_t last = std::min(start + std::max(extraCount, 0), count - 1);
    for (int64_t i = first; i <= last; ++i) entries_.Remove(tasks[i].item.Get());
    return first <= last ? S_OK : S_FALSE;
}

int64_t Scheduler::Time() {
    Hold hold(lock_);
    return Now();
}

int64_t Scheduler::UntilStart(IZItem* item) {
    Hold hold(lock_);
    const int64_t now = Now();
    return entries_.UntilStart(item, now);
}

int64_t Scheduler::StartMoment(IZItem* item) {
    Hold hold(lock_);
    const int64_t now = Now();
    return entries_.StartMoment(item, now);
}

bool Scheduler::IsDue(IZItem* item) {
    Hold hold(lock_);
    const int64_t now = Now();
    return entries_.IsDue(item, now);
}

bool Scheduler::WillRun(IZItem* item) {
    Hold hold(lock_);
    const int64_t now = Now();
    return entries_.WillRun(item, now);
}

bool Scheduler::TakeRun(IZItem* item) {
    Hold hold(lock_);
    const int64_t now = Now();
    return entries_.TakeRun(item, now);
}

void Scheduler::LeaveRun(IZItem* item) {
    Hold hold(lock_);
    entries_.LeaveRun(item);
}

void Scheduler::LeaveTurn(IZItem* item) {
    Hold hold(lock_);
    const int64_t now = Now();
    entries_.LeaveTurn(item, now);
}

void Scheduler::PassTo(IZItem* item) {
    Hold hold(lock_);
    if (entries_.Count() == 0 && moves_.empty()) return;
    const int64_t now = Now();
    entries_.PassTo(item, now);
}

size_t Scheduler::Count() {
    Hold hold(lock_);
    return entries_.Count();
}

Timetable::Entries Scheduler::Tasks() {
    Hold hold(lock_);
    return entries_.Tasks();
}

std::optional<ScheduleEntry> Scheduler::Find(IZItem* item) {
    Hold hold(lock_);
    ApplyMoves();
    return CopyOf(entries_.Find(item));
}

std::optional<ScheduleEntry> Scheduler::FirstFrom(const Z_DATETIME* time) {
    Hold hold(lock_);
    const int64_t now = Now();
    return CopyOf(entries_.FirstFrom(time ? ScheduleTimeToFileTime(*time, now) : now));
}

Timetable::Entries Scheduler::Coming(bool onlyTasks) {
    Hold hold(lock_);
    Now();    // the clock may have been set
    return entries_.AllComing(onlyTasks);
}

// ---- The thread ----

void Scheduler::Stop() {
    {
        Hold hold(lock_);
        // Keeps a later SchedulerAddEntry from starting the thread again.
        hasStarted_ = true;
    }
    thread_.Stop();    // it is in no call of the list: that would have kept the owner alive
}

struct Scheduler::Outlook {
    int64_t untilFirst = kEndOfTime, untilJump = kSummerTime;
    std::vector<ComPtr<IZItem>> soon;    // due within the lead
};

// The items that are kept ready.
class Scheduler::Prepared {
public:
    void KeepOnly(const std::vector<ComPtr<IZItem>>& items) {
        std::erase_if(ready_,
                      [&](const Ready& ready) { return std::count(items.begin(), items.end(), ready.item) == 0; });
    }
    void Add(const ComPtr<IZItem>& item, ScheduleTarget& target) {
        if (std::none_of(ready_.begin(), ready_.end(), [&](const Ready& ready) { return ready.item == item; }))
            ready_.push_back({item, target.PrepareTask(item.Get())});
    }

private:
    struct Ready {
        ComPtr<IZItem> item;
        std::shared_ptr<void> preparation;
    };
    std::vector<Ready> ready_;
};

Scheduler::Outlook Scheduler::LookAhead(int64_t& onTime) {
    Hold hold(lock_);
    const int64_t now = Now(), steady = ProcessClock().GetTime(), late = steady - onTime;
    // A long gap on the steady clock is treated like a jump from now - late to now.
    if (late > kLateTask) entries_.FollowJump({.from = now - late, .to = now}, now);
    const ScheduleEntry* first = entries_.Coming();
    // While something is due, onTime stays as it was, so the delay of a backlog adds up over the
    // rounds.
    if (!first || first->due > now) onTime = steady;
    if (!first) return {};
    return {first->due - now, kSummerTime - now % kSummerTime, entries_.ComingUntil(now + kLead)};
}

// The owner's last reference may go at the end of a round, and we with it: then Runs() is false.
void Scheduler::Run(ThreadControl& thread, IZLink_I& owner) {
    WakeAlarm alarm;
    Prepared prepared;
    int64_t onTime = ProcessClock().GetTime();
    for (int64_t wait = 0; WaitUntilDue(thread, wait);) {
        const Outlook outlook = LookAhead(onTime);
        alarm.Set(outlook.untilFirst == kEndOfTime ? 0 : outlook.untilFirst - kLead);
        // Waits first for the lead to begin, then for the due time itself; the cap below cuts
        // either to 250 ms.
        wait = outlook.soon.empty() ? outlook.untilFirst - kLead : outlook.untilFirst;
        wait = std::min({wait, outlook.untilJump, kWatchPeriod});
        prepared.KeepOnly(outlook.soon);
        if (outlook.soon.empty()) continue;

        const auto alive = ComPtr<IUnknown>::Attach(owner.LinkedObject_I());
        if (!alive) return;
        if (outlook.untilFirst <= 0) {
            // The preparations are kept during this call, since KeepOnly runs only in the next
            // round. That round follows at once, as wait is not above zero, and takes the next due
            // entry.
            StartTask();
            continue;
        }
        for (const ComPtr<IZItem>& item : outlook.soon) prepared.Add(item, target_);
    }
}

// Runs the first entry, if that is still due.
void Scheduler::StartTask() {
    ComPtr<IZItem> item;
    StartTime due;
    {
        Hold hold(lock_);
        const int64_t now = Now();
        const ScheduleEntry* first = entries_.Coming();
        // Since LookAhead let go of the lock, a client may have removed or moved the entry, or the
        // clock may have been set.
        if (!first || first->due > now) return;
        // Copied before TakeFirst changes the timetable that `first` points into.
        due = first->start;
        item = entries_.TakeFirst(now);
    }
    ComCall([&] { return target_.SchedulerPosSet_I(item.Get(), due); });
}

}    // namespace nolvaret
