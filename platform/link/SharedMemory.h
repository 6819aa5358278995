// Memory that two processes map.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>

#include "platform/link/Descriptor.h"

namespace nolvaret {

// Its size is sealed: a peer that could shrink it would end us with SIGBUS. The pages are touched when it is mapped, so
// that the first reader doesn't pay for them. The mapping needs no descriptor to stay.
class SharedMemory {
public:
    // Whether the system keeps this process from making any, as the rules of some containers do.
    static bool IsForbidden();
    // Zeros, and the descriptor for the peer. Throws std::bad_alloc.
    static std::shared_ptr<SharedMemory> Make(size_t size, Descriptor* forPeer);
    // What a peer has made; null when that isn't sealed memory of at most `mostBytes`, or can't be mapped.
    static std::shared_ptr<SharedMemory> Map(const Descriptor& memory, size_t mostBytes);

    ~SharedMemory();
    SharedMemory(const SharedMemory&) = delete;
    SharedMemory& operator=(const SharedMemory&) = delete;

    uint8_t* Data() const { return data_; }
    size_t Size() const { return size_; }

private:
    SharedMemory() = default;

    uint8_t* data_ = nullptr;
    size_t size_ = 0;
};

}    // namespace nolvaret
