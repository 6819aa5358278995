/*
 * Answers what a playlist's schedule holds and what comes next, and adds or removes its tasks. The
 * calls run inside ComCall and reach the schedule through List(); those that return an entry fill
 * the client's pointers through GiveOut. SchedulerGetNext does the most: it filters the coming
 * entries by WillPlay and then Runs, sorts those of one moment by their place in the list, and
 * only then picks the wanted one. A new task is complete, with command and start time, before the
 * schedule gets it.
 */
#include "playlist/IZSchedulerImpl.h"

#include <algorithm>
#include <optional>
#include <tuple>
#include <utility>
#include <vector>

#include "playlist/PlaylistParts.h"

namespace nolvaret {
namespace {

// With a start time of its own.
bool IsFilm(const ScheduleEntry& entry) { return entry.start.kind == StartTime::Item && !entry.start.isCommand; }

// Items of one time play in the list's order, which a client may change meanwhile.
struct Place {
    // Due time in whole kMillisecond units, so entries that differ by less than one unit can
    // compare as equal.
    int64_t moment;    // without the steps that keep due times apart
    // An entry that gets no place keeps -1 and sorts ahead of the placed ones of its moment.
    int32_t index = -1;
    ScheduleEntry entry;
};

// Of the films that have this time the one with which the list begins.
int32_t FindStarting(const std::vector<Place>& coming, int64_t moment, ScheduledStarts& starts) {
    const auto film = std::ranges::find_if(
        coming, [moment](const Place& place) { return place.moment == moment && IsFilm(place.entry); });
    // With -1 no index is smaller, so the sort in SchedulerGetNext moves no film behind the
    // others.
    if (film == coming.end()) return -1;
    // The cast relies on the entry's item being a CCoZItem.
    const ItemStartTime::Value time = static_cast<CCoZItem*>(film->entry.item.Get())->StartTime().Get();
    const ItemList::Item first = starts.FindNextOfTime(time, film->entry.next, true, true);
    int32_t index = -1;
    if (first) first->ItemPosGet(nullptr, &index);
    return index;
}

// Whether an automatic item comes: it interrupts nothing once another one with a start time of its own has come.
class Runs {
public:
    // Depends on the calls before it, so entries must come in order of time and only if they will
    // play. Example: a film at 100 sets began_ to 100 and becomes the only leader. An item at 130
    // then passes if it follows that film, but not if it follows an earlier one; at 100 it passes
    // either way.
    bool Includes(const ScheduleEntry& entry, int64_t moment) {
        const StartTime& start = entry.start;
        const bool isInside = start.kind == StartTime::Inside;
        const bool begins = isInside || IsFilm(entry);
        if (begins) {
            began_ = moment;
            leaders_.clear();
        }
        // A command with its own start time joins the leaders without clearing them, since it
        // doesn't interrupt what runs.
        if (begins || start.kind == StartTime::Item) leaders_.push_back(entry.item.Get());
        if (isInside) return false;    // the nested list names it
        return !start.leader || moment <= began_ || std::ranges::find(leaders_, start.leader) != leaders_.end();
    }

private:
    // Until something begins, every moment is at or below this, so no automatic item is left out.
    int64_t began_ = INT64_MAX;
    std::vector<IZItem*> leaders_;
};

// Each pointer may be null. At the end of the schedule command and task are null, while time keeps
// what the client had in it.
HRESULT GiveOut(const std::optional<ScheduleEntry>& entry, Z_DATETIME* time, BSTR* command, IZItem** task) {
    if (command) *command = nullptr;
    if (task) *task = nullptr;
    if (!entry) return PLAYLIST_E_END;
    if (time) *time = entry->time;
    if (time && entry->start.leader) entry->item->ItemTimesGet(time, nullptr, nullptr);
    // A film has no command, so its file name is given instead.
    if (command && entry->item->ItemCommandGet(command, nullptr, nullptr) == PLAYLIST_E_NOT_COMMAND)
        entry->item->FileNameGet(command);
    // The client receives a reference of its own and has to release it.
    if (task) *task = ComPtr(entry->item).Detach();
    return S_OK;
}

}    // namespace

HRESULT IZSchedulerImpl::SchedulerGetCount(int32_t* count) {
    if (!count) return E_POINTER;
    return ComCall([&] {
        *count = static_cast<int32_t>(List().scheduler.Tasks().size());
        return S_OK;
    });
}

HRESULT IZSchedulerImpl::SchedulerGetByIndex(int32_t index, Z_DATETIME* time, BSTR* command, IZItem** task) {
    // -1 becomes 0 and -2 becomes 1. Adding 1 before the negation keeps even the smallest int32_t
    // from overflowing.
    if (index < 0) return SchedulerGetNext(false, -(index + 1), time, command, task);
    return ComCall([&] {
        const auto wanted = static_cast<size_t>(index);
        if (wanted > List().scheduler.Count()) return E_INVALIDARG;
        const Timetable::Entries tasks = List().scheduler.Tasks();
        return wanted < tasks.size() ? GiveOut(tasks[wanted], time, command, task) : E_UNEXPECTED;
    });
}

HRESULT IZSchedulerImpl::SchedulerGetByTime(const Z_DATETIME* from, Z_DATETIME* time, BSTR* command, IZItem** task) {
    return ComCall([&] { return GiveOut(List().scheduler.FirstFrom(from), time, command, task); });
}

HRESULT IZSchedulerImpl::SchedulerGetNext(int32_t allTasks, int32_t index, Z_DATETIME* time, BSTR* command,
                                          IZItem** task) {
    return ComCall([&] {
        const auto wanted = static_cast<size_t>(std::max(index, 0));
        std::vector<Place> coming;    // with all of the wanted one's time
        Runs runs;
        for (const ScheduleEntry& entry : List().scheduler.Coming(!allTasks)) {
            Place place{.moment = entry.due / kMillisecond, .entry = entry};
            // Stops only behind the wanted one's moment, as the sort needs all of that moment.
            // With index 1 and moments 5, 7, 7, 9 it collects three and stops at 9.
            if (coming.size() > wanted && place.moment != coming[wanted].moment) break;
            // WillPlay comes first, so that an entry that won't play doesn't change what Runs
            // remembers.
            if (!List().scheduledStarts.WillPlay(entry) || !runs.Includes(entry, place.moment)) continue;
            entry.item->ItemPosGet(nullptr, &place.index);
            coming.push_back(std::move(place));
        }
        if (wanted >= coming.size()) return GiveOut({}, time, command, task);
        const int64_t moment = coming[wanted].moment;
        const int32_t first = FindStarting(coming, moment, List().scheduledStarts);
        // Films of the wanted moment that stand before the starting one go behind the rest: places
        // 2, 5 and 8 with first at 5 play as 5, 8, 2. Equal keys keep the schedule's order.
        std::ranges::stable_sort(coming, {}, [&](const Place& place) {
            const bool isBehind = place.moment == moment && IsFilm(place.entry) && place.index < first;
            return std::tuple(place.moment, isBehind, place.index);
        });
        return GiveOut(coming[wanted].entry, time, command, task);
    });
}

HRESULT IZSchedulerImpl::SchedulerCommandAdd(const Z_DATETIME* time, const char16_t* command, const char16_t* param,
                                             IUnknown* target, IZItem** task) {
    if (task) *task = nullptr;
    if (!time) return E_POINTER;
    return ComCall([&] {
        // Until AddTask only this pointer holds the item, so a failure on the way leaves the
        // schedule as it was.
        ComPtr<CCoZItem> made = MakeObject<CCoZItem>(nullptr, List().owner.Identity());
        if (HRESULT hr = made->ItemCommandSet(command, param, target); FAILED(hr)) return hr;
        if (!made->StartTime().Set(eZST_Specified, time)) return E_INVALIDARG;
        // Has to come before Detach, which empties the pointer.
        List().scheduledStarts.AddTask(made);
        if (task) *task = made.Detach();
        return S_OK;
    });
}

HRESULT IZSchedulerImpl::SchedulerRemove(IZItem* task) {
    // Both codes are successes, so SUCCEEDED doesn't tell whether a task was removed.
    return ComCall([&] { return List().scheduler.SchedulerRemoveEntry(task) ? S_FALSE : S_OK; });
}

HRESULT IZSchedulerImpl::SchedulerRemoveByIndex(int32_t index, int32_t extraCount) {
    return ComCall([&] { return List().scheduler.RemoveTasks(index, extraCount); });
}

HRESULT IZSchedulerImpl::SchedulerStatGet(IZItem* task, Z_DATETIME* lastRun, int32_t* runCount) {
    return ComCall([&] {
        const std::optional<ScheduleEntry> entry = List().scheduler.Find(task);
        // Without an entry both outputs stay untouched.
        if (!entry) return Z_E_NO_ENTRY;
        if (lastRun) *lastRun = entry->lastRun;
        if (runCount) *runCount = entry->runCount;
        return S_OK;
    });
}

}    // namespace nolvaret
