// Counted memory for pictures and sound.
#pragma once
#include <nolvaret/ComPtr.h>

#include <atomic>
#include <cstdint>
#include <memory>

namespace nolvaret {

// Held by ComPtr<Buffer>. Its bytes begin at a multiple of 64.
class Buffer {
public:
    // `spare` more bytes behind `size` may be read and written too. Throws std::bad_alloc.
    static ComPtr<Buffer> Make(int64_t size, int64_t spare);
    static bool Expect(int64_t size, int64_t spare);    // see PoolExpect

    // Over bytes that lie elsewhere, in memory that another process sees too.
    static ComPtr<Buffer> Over(std::shared_ptr<uint8_t> bytes, int64_t size);

    uint8_t* Data() { return outside_ ? outside_.get() : reinterpret_cast<uint8_t*>(this) + kHead; }
    int64_t Size() const { return size_; }

    // False: the caller's reference is the only one, and what others did with the bytes has happened.
    bool IsShared() const { return outside_ || references_.load(std::memory_order_acquire) > 1; }

    void AddRef() { references_.fetch_add(1, std::memory_order_relaxed); }
    void Release();

private:
    static constexpr int kHead = 64;
    Buffer(int64_t size, int64_t spare) : size_(size), spare_(spare) {}

    std::atomic<uint32_t> references_{1};
    const int64_t size_, spare_;
    std::shared_ptr<uint8_t> outside_;
};

}    // namespace nolvaret
