// The figures of an item that an edit of its list reads and writes in every entry behind the edit.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <new>

#include "playlist/ItemStartTime.h"

namespace nolvaret {

// Owned by the item; any thread may read. They fill one cache line, and those of all items lie side by side in a pool:
// inside the items each would be on a page of its own, and a walk over thousands would cost more than the edit.
struct alignas(64) EntryTimes {
    static void* operator new(size_t size, std::align_val_t alignment);
    static void operator delete(void* memory, size_t size, std::align_val_t alignment);

    void SetOffsetAndIndex(int64_t newOffset, int32_t newIndex) {
        offset.store(newOffset, std::memory_order_release);
        index.store(newIndex, std::memory_order_release);
    }

    ItemStartTime start;
    std::atomic<int64_t> offset{0};          // in the list, 100 ns
    std::atomic<int32_t> index{-1};          // in no list
    std::atomic<int64_t> playDuration{0};    // this and the next two are copies from the item's PlayRange
    std::atomic<int64_t> timeOnAir{0};       // the same by the clock: see CCoZItem::TimeOnAir
    std::atomic<int64_t> endsAt{kNoTime};    // a nested list: see ItemList::EndTime
    std::atomic<int64_t> waits{0};           // how long nested lists wait for their items since the last start time
    std::atomic<bool> isRecording{false};    // the file still grows, so the duration must be asked for
    std::atomic<bool> isSkipped{false};      // it isn't there: no time counts for it, and its start time does nothing
    std::atomic<bool> leads{false};          // its own start time counts, also for those behind it
    std::atomic<bool> follows{false};        // an automatic start that doesn't rest and has a time
};

}    // namespace nolvaret
