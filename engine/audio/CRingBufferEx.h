// Interleaved sound that knows when it belongs: written and read by time, so that it stays with the clock.
#pragma once
#include <nolvaret/Records.h>

#include <cstdint>
#include <optional>

#include "foundation/RingBuffer.h"

namespace nolvaret {

// Time stamps jitter: up to 256 samples off, sound counts as contiguous. Beyond, a gap becomes silence and an overlap
// is cut; a gap longer than the ring empties it. Times are in 100 ns; without one an operation goes on where the last
// one ended. Full rings lose their oldest sound. One thread at a time.
class CRingBufferEx {
public:
    // Both empty the ring.
    bool Allocate(size_t capacity) {
        Reset(false);
        return ring_.Allocate(capacity);
    }
    void SetFormat(const Z_AUD_PROPS& format);    // 20 and 24 bits take 3 bytes
    void Reset(bool clearFormat);

    const Z_AUD_PROPS& Format() const { return format_; }
    size_t GetCapacity() const { return ring_.GetCapacity(); }
    bool IsEmpty() const { return ring_.GetLength() == 0; }
    int64_t GetStartTime() const;    // where the reader is
    int64_t GetEndTime() const;      // of the newest sound

    size_t GetFreeBytesAt(std::optional<int64_t> time) const;    // what can be written there without a loss
    size_t GetBytesFrom(std::optional<int64_t> time) const;      // from there to the end

    // Null data is silence. False when the ring is too small for that much.
    bool WriteAt(std::optional<int64_t> time, const void* data, size_t bytes);
    // Moves the end to a later time. True when that left a gap.
    bool AdvanceTo(int64_t time);

    // Reading leaves the sound in the ring: SkipBytes or SkipTo drops it. What the ring doesn't hold reads as silence.
    // Reading from a time drops what lies before it.
    void ReadAt(std::optional<int64_t> time, void* output, size_t bytes);
    void ReadPlanar(std::optional<int64_t> time, void* const* planes, size_t samples);

    void SkipBytes(size_t bytes);
    bool SkipTo(int64_t time);    // true when the ring was empty or lost anything

private:
    struct Part {
        size_t gap, bytes;    // silence in front, then sound
    };

    int64_t ToPosition(int64_t time) const;
    int64_t HeldSamples() const;
    void Drop(int64_t samples);
    void FillGap(int64_t samples);
    Part Seek(std::optional<int64_t> time, size_t bytes);

    CRingBuffer ring_;
    Z_AUD_PROPS format_{};
    int64_t block_ = 0;              // bytes of one sample of every channel
    int64_t start_ = 0, end_ = 0;    // in samples: the reader's place, and just after the newest sample
};

}    // namespace nolvaret
