/*
 * Keeps the newest bytes of a stream in a fixed buffer, described by the position of the oldest
 * byte and a length. Both kinds of write go through Append, which wraps at the end and moves the
 * read position past what it overwrote. Reading copies the spans and changes nothing; Skip is what
 * consumes.
 */
#include "foundation/RingBuffer.h"

#include <algorithm>
#include <cstring>
#include <new>

namespace nolvaret {

bool CRingBuffer::Allocate(size_t capacity) {
    if (capacity == 0 || capacity > 0x7FFFFFFF) return false;
    try {
        buffer_.resize(capacity);
    } catch (const std::bad_alloc&) {
        return false;
    }
    read_ = length_ = 0;
    return true;
}

bool CRingBuffer::Reserve(size_t capacity, bool exact) {
    if (capacity == 0 || capacity > 0x7FFFFFFF) return false;
    if (capacity == buffer_.size() || (!exact && capacity < buffer_.size())) return true;
    try {
        std::vector<uint8_t> fresh(capacity);
        // Only the allocation above can throw, so the old ring is intact until here. Read puts the
        // oldest byte first, hence read_ = 0 below.
        length_ = Read(fresh.data(), capacity);
        buffer_.swap(fresh);
    } catch (const std::bad_alloc&) {
        return false;
    }
    read_ = 0;
    return true;
}

// `store` fills one piece of the ring with the bytes from an offset on.
template <class Store>
bool CRingBuffer::Append(size_t count, size_t* overwritten, Store store) {
    size_t capacity = buffer_.size();
    if (overwritten) *overwritten = 0;
    if (count > capacity || capacity == 0) return false;
    // With capacity 10, read_ 2 and length_ 6, writing 5 bytes starts at 8: 2 go there and 3 to
    // the front. One old byte is lost, so read_ becomes 3 and length_ 10.
    size_t at = (read_ + length_) % capacity;
    size_t first = std::min(count, capacity - at);
    store(buffer_.data() + at, 0, first);
    store(buffer_.data(), first, count - first);

    size_t lost = length_ + count > capacity ? length_ + count - capacity : 0;
    read_ = (read_ + lost) % capacity;
    length_ += count - lost;
    if (overwritten) *overwritten = lost;
    return true;
}

bool CRingBuffer::Write(const void* source, size_t count, size_t* overwritten) {
    return Append(count, overwritten, [source](uint8_t* target, size_t offset, size_t size) {
        // A piece may be empty, and memcpy must not get a null source even for 0 bytes.
        if (size) std::memcpy(target, static_cast<const uint8_t*>(source) + offset, size);
    });
}

bool CRingBuffer::WriteSilence(size_t count, bool unsigned8Bit, size_t* overwritten) {
    // Silence is the middle of the range: 0x80 for unsigned 8-bit samples, 0 for signed ones.
    return Append(count, overwritten, [value = unsigned8Bit ? 0x80 : 0](uint8_t* target, size_t, size_t size) {
        std::memset(target, value, size);
    });
}

CRingBuffer::Spans CRingBuffer::GetReadSpans(size_t count) const {
    count = std::min(count, length_);
    size_t first = std::min(count, buffer_.size() - read_);
    // The spans point into the ring itself, so they hold only until the next write or change of
    // capacity.
    return {{buffer_.data() + read_, first}, {buffer_.data(), count - first}};
}

size_t CRingBuffer::Read(void* target, size_t count) const {
    Spans spans = GetReadSpans(count);
    auto* bytes = std::copy(spans.first.begin(), spans.first.end(), static_cast<uint8_t*>(target));
    std::copy(spans.second.begin(), spans.second.end(), bytes);
    return spans.first.size() + spans.second.size();
}

size_t CRingBuffer::Skip(size_t count) {
    count = std::min(count, length_);
    length_ -= count;
    // An empty ring starts again at the front, which keeps the next bytes in one piece and avoids
    // a division by 0 before Allocate.
    read_ = length_ ? (read_ + count) % buffer_.size() : 0;
    return count;
}

}    // namespace nolvaret
