// Memory for pictures and samples: aligned to 64 bytes, with room behind the end that vector loops may read and write.
#pragma once
#include <nolvaret/Results.h>

#include <cstddef>
#include <cstdint>

namespace nolvaret {

// Grows when it must and never shrinks, so that a stage which works on every frame soon stops allocating.
class CBLOBHolder {
public:
    static constexpr size_t kMaxSize = 0x7FFFFFFF;

    CBLOBHolder() = default;
    CBLOBHolder(CBLOBHolder&& other) noexcept;
    CBLOBHolder& operator=(CBLOBHolder&& other) noexcept;
    ~CBLOBHolder() { Free(); }

    // S_FALSE: the block was large enough and its bytes are still there. S_OK: a new block, whose bytes are undefined.
    // E_OUTOFMEMORY, also above 2 GB: there is no block any more.
    HRESULT Resize(size_t size);
    void Fill(uint8_t value, size_t offset = 0, size_t count = SIZE_MAX);    // no further than the size
    void Free();

    uint8_t* Data() { return data_; }
    const uint8_t* Data() const { return data_; }
    template <class T>
    T* As() {
        return reinterpret_cast<T*>(data_);
    }
    size_t Size() const { return size_; }
    size_t Capacity() const { return capacity_; }

private:
    uint8_t* data_ = nullptr;
    size_t size_ = 0, capacity_ = 0;
};

}    // namespace nolvaret
