/*
 * Keeps one aligned block and replaces it only when a size exceeds its capacity; moving swaps the
 * blocks of two holders, so that each is still freed once.
 */
#include "foundation/BlobHolder.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

namespace nolvaret {
namespace {

constexpr size_t kAlignment = 64;
constexpr size_t kPadding = 64;    // behind the end

}    // namespace

CBLOBHolder::CBLOBHolder(CBLOBHolder&& other) noexcept { *this = std::move(other); }

CBLOBHolder& CBLOBHolder::operator=(CBLOBHolder&& other) noexcept {
    std::swap(data_, other.data_);
    std::swap(size_, other.size_);
    std::swap(capacity_, other.capacity_);
    return *this;
}

HRESULT CBLOBHolder::Resize(size_t size) {
    if (size <= capacity_) {
        size_ = size;
        return S_FALSE;
    }
    // Freed first, so that the old and new blocks never take up memory together; the old bytes are
    // lost.
    Free();
    if (size > kMaxSize) return E_OUTOFMEMORY;
    // std::aligned_alloc wants a multiple of the alignment: 100 bytes and the padding become 192.
    size_t bytes = (size + kPadding + kAlignment - 1) / kAlignment * kAlignment;
    data_ = static_cast<uint8_t*>(std::aligned_alloc(kAlignment, bytes));
    if (!data_) return E_OUTOFMEMORY;
    size_ = capacity_ = size;
    return S_OK;
}

void CBLOBHolder::Fill(uint8_t value, size_t offset, size_t count) {
    if (offset >= size_) return;
    std::memset(data_ + offset, value, std::min(count, size_ - offset));
}

void CBLOBHolder::Free() {
    std::free(data_);
    data_ = nullptr;
    size_ = capacity_ = 0;
}

}    // namespace nolvaret
