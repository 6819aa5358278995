#include "family/frames/Pool.h"

#include <algorithm>
#include <atomic>
#include <bit>
#include <chrono>
#include <cstdint>
#include <new>
#include <utility>

#include "platform/system/ComCall.h"
#include "platform/system/Lock.h"
#include "platform/system/WorkPool.h"

#if defined(__SANITIZE_ADDRESS__)
#include <sanitizer/asan_interface.h>
#else
#define ASAN_POISON_MEMORY_REGION(block, bytes)
#define ASAN_UNPOISON_MEMORY_REGION(block, bytes)
#endif

namespace nolvaret {
namespace {

constexpr std::align_val_t kAlignment{64};
constexpr std::chrono::seconds kTrimEvery{3};
constexpr uint32_t kMostIdleTrims = 2;    // trims

// Blocks come in eight sizes for each power of two, so that pictures and sound of nearly the same size share them.
struct BlockSize {
    explicit BlockSize(size_t bytes) {
        if (bytes > UINT32_MAX) throw std::bad_alloc();
        const size_t last = std::max<size_t>((bytes + 63) & ~size_t(63), 64) - 1;
        const int shift = std::bit_width(last) - 4;
        shelf = size_t(shift) * 8 + (last >> shift) - 8;
    }
    static size_t BytesOn(size_t shelf) { return (shelf % 8 + 9) << (shelf / 8); }
    size_t Bytes() const { return BytesOn(shelf); }
    size_t shelf;
};
constexpr size_t kShelves = 30 * 8;

struct Idle {    // in the first bytes of an idle block
    Idle* next;
    uint32_t since;
};

struct Shelf {
    Lock lock;
    Idle* newest GUARDED_BY(lock) = nullptr;
    uint32_t expectedAt GUARDED_BY(lock) = -kMostIdleTrims;
};

struct Pool {
    Shelf shelves[kShelves];
    std::atomic<uint32_t> age{0};    // counts the trims
    std::atomic<bool> trimming{false};
};

Pool& ThePool() {
    static Pool& pool = *new Pool;    // frames may still go while the process ends
    return pool;
}

void TrimLater() {
    if (ThePool().trimming.exchange(true)) return;
    QueueWorkAfter(kTrimEvery, [] {
        const bool more = PoolTrim();
        ThePool().trimming = false;
        if (more) TrimLater();
    });
}

}    // namespace

void* PoolTake(size_t bytes) {
    const BlockSize size(bytes);
    Shelf& shelf = ThePool().shelves[size.shelf];
    Idle* block;
    {
        Hold hold(shelf.lock);
        block = shelf.newest;
        if (block) shelf.newest = block->next;
    }
    void* taken = block ? block : ::operator new(size.Bytes(), kAlignment);
    ASAN_POISON_MEMORY_REGION(taken, size.Bytes());    // what lies behind the bytes asked for
    ASAN_UNPOISON_MEMORY_REGION(taken, bytes);
    return taken;
}

void PoolGive(void* block, size_t bytes) noexcept {
    const BlockSize size(bytes);
    Pool& pool = ThePool();
    Shelf& shelf = pool.shelves[size.shelf];
    ASAN_UNPOISON_MEMORY_REGION(block, sizeof(Idle));    // fewer bytes may have been asked for
    Idle* idle = new (block) Idle{nullptr, pool.age.load(std::memory_order_relaxed)};
    // Its head stays readable, also for the leak checker, which follows the list.
    ASAN_POISON_MEMORY_REGION(idle + 1, size.Bytes() - sizeof(Idle));
    {
        Hold hold(shelf.lock);
        idle->next = shelf.newest;
        shelf.newest = idle;
    }
    if (pool.trimming.load(std::memory_order_relaxed)) return;
    const HRESULT hr = ComCall([] {
        TrimLater();
        return S_OK;
    });
    // A failure leaves the memory idle; the next block that comes back tries again.
    if (FAILED(hr)) pool.trimming = false;
}

bool PoolTrim() {
    Pool& pool = ThePool();
    const uint32_t age = ++pool.age;
    bool more = false;
    for (size_t i = 0; i < kShelves; ++i) {
        Shelf& shelf = pool.shelves[i];
        Idle* old;
        {
            Hold hold(shelf.lock);
            int expected = age - shelf.expectedAt < kMostIdleTrims ? kPoolExpects : 0;
            Idle** at = &shelf.newest;
            while (*at && (expected-- > 0 || age - (*at)->since < kMostIdleTrims)) at = &(*at)->next;
            old = *at;    // all below it have waited longer
            *at = nullptr;
            more |= shelf.newest != nullptr;
        }
        while (old) {
            Idle* next = old->next;
            ASAN_UNPOISON_MEMORY_REGION(old, BlockSize::BytesOn(i));
            ::operator delete(old, kAlignment);
            old = next;
        }
    }
    return more;
}

bool PoolExpect(size_t bytes) {
    Pool& pool = ThePool();
    Shelf& shelf = pool.shelves[BlockSize(bytes).shelf];
    Hold hold(shelf.lock);
    const uint32_t age = pool.age;
    return age - std::exchange(shelf.expectedAt, age) >= kMostIdleTrims;
}

}    // namespace nolvaret
