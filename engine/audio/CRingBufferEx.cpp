/*
 * Keeps interleaved samples in a byte ring together with the sample positions of the reader and of
 * the end, so that reads and writes can name a time. The oldest held sample has no field: it is
 * end_ minus HeldSamples(), so end_ has to move with whatever enters the ring. Writes compare
 * their time with end_, reads compare theirs with the oldest sample, and small differences are
 * ignored. Reads go through Seek and leave the sound there until SkipBytes or SkipTo drops it.
 * SetFormat comes first, since without a block size nothing is written or read.
 */
#include "audio/CRingBufferEx.h"

#include <algorithm>
#include <cstring>

#include "formats/AudioProps.h"

namespace nolvaret {
namespace {

// At 48000 Hz this is about 5.3 ms.
constexpr int64_t kJitter = 256;    // samples
// Finer, for skipping: up to this many used samples stay in the ring until a later skip takes them
// along.
constexpr int64_t kReadJitter = 16;

// Samples keep their bytes. `first` is the sample at which the span begins in the planes.
void SplitSpan(std::span<const uint8_t> span, size_t width, size_t channels, void* const* planes, size_t first) {
    // With 2 channels of 2 bytes, channel 1 starts at byte 2 and advances by 4. Copying bytes also
    // suits samples of 3 bytes, which have no type of their own.
    const size_t samples = span.size() / (width * channels);
    for (size_t c = 0; c < channels; ++c) {
        const uint8_t* from = span.data() + c * width;
        auto* to = static_cast<uint8_t*>(planes[c]) + first * width;
        for (size_t i = 0; i < samples; ++i, from += width * channels, to += width) std::memcpy(to, from, width);
    }
}

}    // namespace

void CRingBufferEx::SetFormat(const Z_AUD_PROPS& format) {
    // Emptied first, because bytes of the old format would be counted with the new block size.
    Reset(false);
    format_ = format;
    block_ = AudioBlockAlign(&format);
}

void CRingBufferEx::Reset(bool clearFormat) {
    ring_.Skip(ring_.GetLength());
    start_ = end_ = 0;
    if (!clearFormat) return;
    format_ = {};
    block_ = 0;
}

int64_t CRingBufferEx::GetStartTime() const { return AudioSamplesToTimeExact(start_, &format_, false); }
int64_t CRingBufferEx::GetEndTime() const { return AudioSamplesToTimeExact(end_, &format_, false); }
int64_t CRingBufferEx::ToPosition(int64_t time) const { return AudioTimeToSamplesExact(time, &format_, false); }
int64_t CRingBufferEx::HeldSamples() const { return block_ ? int64_t(ring_.GetLength()) / block_ : 0; }

size_t CRingBufferEx::GetFreeBytesAt(std::optional<int64_t> time) const {
    if (IsEmpty()) return GetCapacity();
    // With room for 1000 samples, 600 held and a time 100 past the end, 400 are free and 100 go to
    // the gap, which leaves 300. The division is sound because a ring that holds anything has a
    // block size.
    const int64_t free = int64_t(GetCapacity()) / block_ - HeldSamples();
    const int64_t gap = time ? std::max<int64_t>(ToPosition(*time) - end_, 0) : 0;
    return size_t(std::max<int64_t>(free - gap, 0) * block_);
}

size_t CRingBufferEx::GetBytesFrom(std::optional<int64_t> time) const {
    if (IsEmpty()) return 0;
    // Sound that was overwritten isn't there to be read any more.
    const int64_t from = time ? ToPosition(*time) : std::max(start_, end_ - HeldSamples());
    // A time before the oldest sample counts in full, including what reads as silence. The limit
    // applies to samples, not bytes.
    return size_t(std::clamp<int64_t>(end_ - from, 0, INT32_MAX) * block_);
}

// Moves the end by so many samples.
void CRingBufferEx::FillGap(int64_t samples) {
    // Silence that would fill the whole ring isn't written: an empty ring reads the same.
    if (samples < int64_t(GetCapacity()) / std::max<int64_t>(block_, 1))
        ring_.WriteSilence(size_t(samples * block_), false);
    else
        ring_.Skip(ring_.GetLength());
    end_ += samples;
}

bool CRingBufferEx::AdvanceTo(int64_t time) {
    const int64_t position = ToPosition(time);
    if (IsEmpty()) {
        start_ = end_ = position;
        return false;
    }
    // An earlier time ends here too, so the end never moves back.
    if (position - end_ <= kJitter) return false;
    FillGap(position - end_);
    return true;
}

bool CRingBufferEx::WriteAt(std::optional<int64_t> time, const void* data, size_t bytes) {
    if (block_ == 0 || bytes > GetCapacity()) return false;
    const int64_t position = time ? ToPosition(*time) : end_;
    // An empty ring has no end to keep to, so the first write sets both positions and its gap is
    // 0.
    if (IsEmpty()) start_ = end_ = position;
    const int64_t gap = position - end_;
    if (gap > kJitter) FillGap(gap);
    // With the end at 1000, 480 samples for 700 lose their first 300, and 180 move the end to
    // 1180. For 900 the overlap of 100 is within the jitter, so all 480 are appended and the end
    // becomes 1480.
    const size_t past = gap < -kJitter ? size_t(std::min(int64_t(bytes) / block_, -gap) * block_) : 0;
    bytes -= past;
    if (bytes == 0) return true;
    if (data)
        ring_.Write(static_cast<const uint8_t*>(data) + past, bytes);
    else
        ring_.WriteSilence(bytes, false);
    end_ += int64_t(bytes) / block_;
    return true;
}

void CRingBufferEx::Drop(int64_t samples) { ring_.Skip(size_t(std::min(samples, HeldSamples()) * block_)); }

// Brings the reader to a time. The answer says how the wanted bytes begin; what lacks at their end is silence.
CRingBufferEx::Part CRingBufferEx::Seek(std::optional<int64_t> time, size_t bytes) {
    const int64_t ringStart = end_ - HeldSamples();
    start_ = time ? ToPosition(*time) : ringStart;
    const int64_t ahead = ringStart - start_;    // samples until the ring begins
    // If the ring begins at 1000, a read of 480 samples from 700 gets 300 of silence and then 180
    // of sound; from 400 it gets silence only.
    const size_t gap = ahead > kJitter ? size_t(std::min(int64_t(bytes) / block_, ahead) * block_) : 0;
    // A reader beyond everything held empties the ring, and both positions return to 0 until
    // something places them again.
    if (-ahead > kJitter && -ahead > HeldSamples())
        Reset(false);
    else if (-ahead > kJitter)
        Drop(-ahead);
    // The length is read after the drop above, so it counts only what is left.
    return {gap, std::min(bytes - gap, ring_.GetLength())};
}

void CRingBufferEx::ReadAt(std::optional<int64_t> time, void* output, size_t bytes) {
    if (block_ == 0) return;
    const Part part = Seek(time, bytes);
    auto* out = static_cast<uint8_t*>(output);
    std::memset(out, 0, part.gap);
    ring_.Read(out + part.gap, part.bytes);
    std::memset(out + part.gap + part.bytes, 0, bytes - part.gap - part.bytes);
}

void CRingBufferEx::ReadPlanar(std::optional<int64_t> time, void* const* planes, size_t samples) {
    if (block_ == 0) return;
    const auto channels = size_t(format_.nChannels), block = size_t(block_), width = block / channels;
    const Part part = Seek(time, samples * block);
    const size_t gap = part.gap / block, held = part.bytes / block;
    for (size_t c = 0; c < channels; ++c) {
        auto* plane = static_cast<uint8_t*>(planes[c]);
        std::memset(plane, 0, gap * width);
        std::memset(plane + (gap + held) * width, 0, (samples - gap - held) * width);
    }
    // Sound that wraps round the end of the ring comes in two spans; the second continues in the
    // planes where the first stopped.
    const CRingBuffer::Spans spans = ring_.GetReadSpans(held * block);
    SplitSpan(spans.first, width, channels, planes, gap);
    SplitSpan(spans.second, width, channels, planes, gap + spans.first.size() / block);
}

void CRingBufferEx::SkipBytes(size_t bytes) {
    if (block_ == 0) return;
    start_ += int64_t(bytes) / block_;
    const int64_t used = start_ - (end_ - HeldSamples());
    if (used <= kReadJitter) return;
    Drop(used);
    // Skipping may pass the newest sample: with 100 held up to 1000, 480 skipped from 900 put the
    // reader at 1380, and the end must follow.
    end_ = std::max(end_, start_);
}

bool CRingBufferEx::SkipTo(int64_t time) {
    const int64_t position = ToPosition(time);
    if (IsEmpty()) {
        start_ = end_ = position;
        return true;
    }
    const int64_t used = position - (end_ - HeldSamples());
    if (used <= kReadJitter) return false;
    Drop(used);
    // The reader may already be further on than the oldest sample, and is not taken back.
    start_ = std::max(start_, position);
    end_ = std::max(end_, position);
    return true;
}

}    // namespace nolvaret
