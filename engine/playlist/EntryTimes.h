// The figures of an item that an edit of its list reads and writes in every entry behind the edit.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <new>

#include "foundation/DateTime.h"
#include "playlist/ItemStartTime.h"

namespace nolvaret {

// Owned by the item; any thread may read. They fill two cache lines, and those of all items lie side by side in a pool:
// inside the items each would be on a page of its own, and a walk over thousands would cost more than the edit.
struct alignas(64) EntryTimes {
    static void* operator new(size_t size, std::align_val_t alignment);
    static void operator delete(void* memory, size_t size, std::align_val_t alignment);

    void SetOffsetAndIndex(int64_t newOffset, int32_t newIndex) {
        offset.store(newOffset, std::memory_order_release);
        index.store(newIndex, std::memory_order_release);
    }

    // The specified time for which it must begin: its own, or else the first one inside a nested list.
    ItemStartTime::Leader AsLeader() const {
        return leads ? start.AsLeader() : ItemStartTime::Leader{isSkipped ? kNoTime : startsAt.load()};
    }
    // How long it plays from then on. A start time inside a nested list may cut what plays there, or let it wait.
    int64_t TimeFrom(int64_t begin, int64_t length) const {
        if (endsAt == kNoTime || isSkipped) return length;
        const int64_t left = ((endsAt - begin) % kDay + kDay) % kDay;    // either may be a time of day
        return left > kDay / 2 ? length : left;                          // it has passed by then
    }
    // As the clock shows them. The list waits for a nested one that begins with a start time.
    int64_t StartOnClock() const {
        const bool isAwaited = beginsTimed && !isSkipped && start.Get().type != eZST_Specified;
        return isAwaited ? startsAt.load() : start.OnClock(0);
    }
    int64_t EndOnClock(int64_t length) const {
        if (startsAt == kNoTime || isSkipped) return start.OnClock(length);
        const int64_t begin = StartOnClock();
        return begin + TimeFrom(begin, length);
    }

    // Where such a command takes its list from that place.
    int64_t GoalFrom(int64_t place) const { return goalMs * kMillisecond + (isGoalAhead ? place : 0); }

    ItemStartTime start;
    std::atomic<int64_t> offset{0};          // in the list, 100 ns
    std::atomic<int32_t> index{-1};          // in no list
    std::atomic<int32_t> goalMs{0};          // the time of a command `skip` or `seek_list`
    std::atomic<int64_t> playDuration{0};    // this and the next two are copies from the item's PlayRange
    std::atomic<int64_t> timeOnAir{0};       // the same by the clock: see ItemPosition::TimeOnAir
    std::atomic<int64_t> startsAt{kNoTime}, endsAt{kNoTime};    // a nested list: see ItemList
    std::atomic<int64_t> waits{0};             // how long nested lists wait for their items since the last start time
    std::atomic<History::Moment> turnAt{0};    // of a command: see NextItem::HasHadTurn
    std::atomic<bool> isRecording{false};      // the file still grows, so the duration must be asked for
    std::atomic<bool> isSkipped{false};        // it isn't there: no time counts for it, and its start time does nothing
    std::atomic<bool> isMissing{false};        // it couldn't be opened, and takes no time until it can
    std::atomic<bool> beginsTimed{false};      // a nested list whose first film has a start time
    std::atomic<bool> leads{false};            // its own start time counts, also for those behind it
    std::atomic<bool> leadsInside{false};    // the list's first start time is inside it, and counts for those behind it
    std::atomic<bool> follows{false};        // an automatic start that doesn't rest and has a time
    std::atomic<bool> isGoalAhead{false};    // which counts from the command's own place
};

}    // namespace nolvaret
