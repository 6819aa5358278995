// Memory that is used again: frames, their pictures and their sound come and go many times a second, and the first
// touch of fresh memory costs far more than the work done in it.
#pragma once
#include <cstddef>

namespace nolvaret {

// At least so many bytes from a multiple of 64, with any content. Throws std::bad_alloc. Any thread.
void* PoolTake(size_t bytes);
void PoolGive(void* block, size_t bytes) noexcept;    // as many as were asked for

// Returns what has lain idle since the call before last to the system; false when nothing is left. The pool does this
// by itself every few seconds.
bool PoolTrim();

// Blocks of that size will be needed at once: for some seconds so many of them stay, however long they lie idle. True:
// they weren't expected before, so the caller takes them once, and touches them, where nothing waits for that.
constexpr int kPoolExpects = 6;    // the pictures that are on their way in a fade
bool PoolExpect(size_t bytes);

// For standard containers and shared pointers.
template <class T>
struct PoolAllocator {
    using value_type = T;
    PoolAllocator() = default;
    template <class U>
    PoolAllocator(const PoolAllocator<U>&) {}
    T* allocate(size_t count) { return static_cast<T*>(PoolTake(count * sizeof(T))); }
    void deallocate(T* block, size_t count) { PoolGive(block, count * sizeof(T)); }
    friend bool operator==(PoolAllocator, PoolAllocator) { return true; }
};

}    // namespace nolvaret
