// The last bytes of a stream.
#pragma once
#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace nolvaret {

// Takes every write that fits its capacity and drops the oldest bytes for it. Not for several threads at once.
class CRingBuffer {
public:
    bool Allocate(size_t capacity);    // empties the ring; false for 0 or when there is no memory
    // Another capacity, at least or exactly that one, with the bytes that are there, the oldest first. On failure the
    // ring stays as it was.
    bool Reserve(size_t capacity, bool exact = false);

    // False, and nothing changed, when the bytes don't fit into the whole ring. `overwritten`: bytes that were lost.
    bool Write(const void* source, size_t count, size_t* overwritten = nullptr);
    bool WriteSilence(size_t count, bool unsigned8Bit, size_t* overwritten = nullptr);

    // The oldest bytes, which stay in the ring until Skip. Both return how many there were.
    size_t Read(void* target, size_t count) const;
    size_t Skip(size_t count);

    // Where the oldest bytes lie: one piece, or two.
    struct Spans {
        std::span<const uint8_t> first, second;
    };
    Spans GetReadSpans(size_t count) const;

    size_t GetLength() const { return length_; }
    size_t GetCapacity() const { return buffer_.size(); }

private:
    template <class Store>
    bool Append(size_t count, size_t* overwritten, Store store);

    std::vector<uint8_t> buffer_;
    size_t read_ = 0, length_ = 0;
};

}    // namespace nolvaret
