/*
 * Keeps a counted block and its bytes in one piece of pool memory: the object lies within the
 * first kHead bytes, the samples follow, and the last Release gives the whole piece back.
 */
#include "family/frames/Buffer.h"

#include <new>

#include "family/frames/Pool.h"

namespace nolvaret {

ComPtr<Buffer> Buffer::Make(int64_t size, int64_t spare) {
    static_assert(sizeof(Buffer) <= kHead);
    if (size < 0 || size > INT32_MAX) throw std::bad_alloc();
    return ComPtr<Buffer>::Attach(new (PoolTake(size_t(kHead + size + spare))) Buffer(size, spare));
}

bool Buffer::Expect(int64_t size, int64_t spare) { return PoolExpect(size_t(kHead + size + spare)); }

ComPtr<Buffer> Buffer::Over(std::shared_ptr<uint8_t> bytes, int64_t size) {
    auto buffer = ComPtr<Buffer>::Attach(new (PoolTake(kHead)) Buffer(size, 0));
    buffer->outside_ = std::move(bytes);
    return buffer;
}

void Buffer::Release() {
    if (references_.fetch_sub(1, std::memory_order_acq_rel) > 1) return;
    // Worked out before the destructor ends outside_ and the sizes.
    const auto bytes = size_t(outside_ ? kHead : kHead + size_ + spare_);
    this->~Buffer();
    PoolGive(this, bytes);
}

}    // namespace nolvaret
