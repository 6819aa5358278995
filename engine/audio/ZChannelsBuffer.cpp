/*
 * Channels lie as equally long planes in one block of memory, with a common offset and length.
 * Consuming only moves the offset, and appending writes behind the live data. Whatever needs more
 * room goes through Reserve, which may move the planes, so pointers are fetched after it.
 * Conversions fill a second buffer through CopyChannels, and MixDown adds surplus planes to the
 * front ones before it cuts them off.
 */
#include "audio/ZChannelsBuffer.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "audio/ChannelMaps.h"
#include "audio/LevelMeters.h"
#include "audio/SampleRows.h"

namespace nolvaret {
namespace {

constexpr size_t kAlignment = 64;
constexpr size_t kSmallest = 32 * 1024;    // about a frame and a half of floats at 48 kHz: growing is rare

// Works only for powers of two: 100 becomes 163 and, with the low six bits cleared, 128.
size_t RoundUp(size_t size) { return (size + kAlignment - 1) & ~(kAlignment - 1); }

}    // namespace

// Makes room for `length` bytes behind the offset. Live data moves to the front before memory grows.
void ZChannelsBuffer::Reserve(size_t length, int channels) {
    if (channels <= room_ && offset_ + length <= capacity_) return;
    if (channels <= room_ && length <= capacity_) {
        // `At` includes the offset, so that is reset only after all planes have moved. Source and
        // target can overlap, hence `memmove`.
        for (int c = 0; c < channels_; ++c) std::memmove(At(c) - offset_, At(c), length_);
        offset_ = 0;
        return;
    }
    if (length > CBLOBHolder::kMaxSize) throw std::bad_alloc();
    // The odd cache line keeps the planes of one moment apart in the cache.
    const size_t capacity = capacity_ > 0 && length <= capacity_
                                ? capacity_
                                : RoundUp(std::max({length, capacity_ + capacity_ / 2, kSmallest})) + kAlignment;
    // Planes are never given up here, and their size grows by at least half: the first block has
    // 32768 + 64 = 32832 bytes for each; a need of 40000 then gives 49248, rounded to 49280, plus
    // 64. If only channels are missing, the size stays.
    const int room = std::max(channels, room_);
    CBLOBHolder memory;
    if (FAILED(memory.Resize(capacity * size_t(room)))) throw std::bad_alloc();
    // `At` still reads the old block with its old capacity and offset. The members change after
    // the last step that can throw, so a failure leaves everything in place.
    for (int c = 0; c < channels_; ++c) std::memcpy(memory.Data() + size_t(c) * capacity, At(c), length_);
    memory_ = std::move(memory);
    capacity_ = capacity;
    room_ = room;
    offset_ = 0;
}

void ZChannelsBuffer::SetChannels(int count) {
    count = std::clamp(count, 0, kMaxChannels);
    // The length may be left over from channels that were removed; GetLength already hides it, and
    // new channels must not revive it.
    if (channels_ == 0) offset_ = length_ = 0;
    Reserve(length_, count);
    // Planes beyond the count may hold old bytes of channels that were dropped earlier.
    for (int c = channels_; c < count; ++c) std::memset(At(c), 0, length_);
    channels_ = count;
}

void ZChannelsBuffer::Allocate(size_t length, int channels, bool zeroFill) {
    Empty();
    // Channels come first, because SetLength takes no length while there are none. The buffer was
    // emptied before, so Reserve has nothing to carry over.
    if (channels >= 0) SetChannels(channels);
    SetLength(length, -1, zeroFill);
}

void ZChannelsBuffer::SetLength(size_t length, int channels, bool zeroFill) {
    // Channels that go are dropped before the length changes, and added ones come after it, so
    // these are silent over the whole new length even without `zeroFill`.
    if (channels >= 0 && channels < channels_) SetChannels(channels);
    if (channels_ > 0) {
        Reserve(length, channels_);
        if (zeroFill && length > length_)
            for (int c = 0; c < channels_; ++c) std::memset(At(c) + length_, 0, length - length_);
        length_ = length;
    }
    if (channels > channels_) SetChannels(channels);
}

void ZChannelsBuffer::Empty() { offset_ = length_ = 0; }

void ZChannelsBuffer::Clear() { *this = {}; }

uint8_t* ZChannelsBuffer::GetChannelPtr(int channel, size_t offset) {
    if (offset > GetLength()) return nullptr;
    if (channel >= 0 && channel < channels_) return At(channel) + offset;
    // One byte at least, since an empty vector may give a null pointer, which here means past the
    // end. All missing channels share this row, and each such call clears it again.
    silence_.assign(std::max<size_t>(GetLength(), 1), 0);
    return silence_.data() + offset;
}

void* const* ZChannelsBuffer::FillChannelPointers(size_t offset, int first, int count) {
    pointers_.assign(kMaxChannels, nullptr);
    if (count < 0) count = channels_;
    for (int i = 0; i < std::min(count, kMaxChannels); ++i) pointers_[i] = GetChannelPtr(first + i, offset);
    return pointers_.data();
}

int64_t ZChannelsBuffer::Remove(int64_t count) {
    if (GetLength() == 0) return 0;
    if (count >= 0) {
        // Returns the count asked for even if less was there: 150 from a buffer of 100 bytes
        // empties it and gives 150.
        if (size_t(count) >= length_) {
            Empty();
        } else {
            offset_ += size_t(count);
            length_ -= size_t(count);
        }
        return count;
    }
    const auto silence = size_t(-count);
    // Silence goes into the consumed room if that suffices: with an offset of 64, a count of -48
    // leaves 16. Otherwise the live data moves up to make room for it.
    if (offset_ < silence) {
        Reserve(length_ + silence, channels_);
        for (int c = 0; c < channels_; ++c) std::memmove(At(c) + silence, At(c), length_);
    } else {
        offset_ -= silence;
    }
    for (int c = 0; c < channels_; ++c) std::memset(At(c), 0, silence);
    length_ += silence;
    return count;
}

// The destination must be another buffer, as it is emptied before anything is read. A negative
// `firstDestination` skips source channels: with -1 and a count of 3, the second and third go to 0
// and 1. Only gaps in front need zeroes, for all other planes are overwritten, with silence where
// the source has no such channel.
template <class Copy>
void ZChannelsBuffer::CopyChannels(ZChannelsBuffer& destination, int count, int first, int firstDestination,
                                   size_t length, Copy copy) {
    if (count == 0) count = channels_;
    destination.Allocate(length, firstDestination + count, firstDestination > 0);
    for (int i = std::max(0, -firstDestination); i < count; ++i)
        if (firstDestination + i < destination.GetChannels())
            copy(GetChannelPtr(first + i), destination.GetChannelPtr(firstDestination + i));
}

void ZChannelsBuffer::CopyConvert(ZChannelsBuffer& destination, int count, int first, int firstDestination,
                                  size_t maximum) {
    const size_t length = maximum > 0 ? std::min(GetLength(), maximum) : GetLength();
    CopyChannels(destination, count, first, firstDestination, length,
                 [=](const void* from, void* to) { std::memcpy(to, from, length); });
}

void ZChannelsBuffer::CopyConvert16To32f(ZChannelsBuffer& destination, int count, int first, int firstDestination) {
    // An incomplete sample at the end is left out: 7 bytes are 3 samples and become 12 bytes.
    const size_t samples = GetLength() / 2;
    CopyChannels(destination, count, first, firstDestination, samples * 4, [=](const void* from, void* to) {
        ConvertRow(SampleType::Int16, from, SampleType::Float, to, samples, FullScale::PowerOfTwo);
    });
}

void ZChannelsBuffer::CopyConvert32fTo16(ZChannelsBuffer& destination, int count, int first, int firstDestination) {
    const size_t samples = GetLength() / 4;
    CopyChannels(destination, count, first, firstDestination, samples * 2, [=](const void* from, void* to) {
        ConvertRow(SampleType::Float, from, SampleType::Int16, to, samples, FullScale::PowerOfTwo);
    });
}

bool ZChannelsBuffer::MixDown(int channels, bool isFloat, const ChannelSides& sides) {
    if (channels < 1) return false;
    const int count = channels_;
    if (channels >= count || length_ == 0) {
        SetChannels(channels);
        return false;
    }
    // Planes are added in place while all channels still exist; SetChannels cuts the surplus at
    // the end.
    auto add = [&](int from, int to) {
        if (isFloat)
            AddPlane32f(Plane<float>(from), Plane<float>(to), length_ / 4);
        else
            AddPlane16s(Plane<int16_t>(from), Plane<int16_t>(to), length_ / 2);
    };
    auto addToFront = [&](int from) {
        add(from, 0);
        add(from, 1);
    };
    if (channels == 1 || (channels == 2 && sides.AreOf(count))) {
        FoldChannels(count, channels, add, sides);
    } else if (count == 3) {
        addToFront(2);
    } else if (count == 6 && channels == 3) {
        add(3, 2);    // the surrounds are dropped
    } else if (count == 6) {
        addToFront(2);
        addToFront(3);
        for (int i = std::max(channels, 4); i < 6; ++i) add(i, i % 2);
    } else {
        // At least two channels remain in this branch, so `i % 2` is a plane that stays. Eight
        // into two adds 2, 4 and 6 to the first, 3, 5 and 7 to the second.
        for (int i = channels; i < count; ++i) add(i, i % 2);
    }
    SetChannels(channels);
    return true;
}

bool ZChannelsBuffer::AppendPlanar(int count, const void* const* planes, size_t length, bool anyCount) {
    if (count != channels_ && !anyCount) return false;
    const size_t before = GetLength();
    // No zero fill, since the loop writes every new byte. It also asks for each pointer afresh,
    // because the planes may have moved.
    SetLength(before + length, -1, false);
    for (int c = 0; c < channels_; ++c) {
        uint8_t* end = GetChannelPtr(c, before);
        if (c < count && planes[c])
            std::memcpy(end, planes[c], length);
        else
            std::memset(end, 0, length);
    }
    return true;
}

}    // namespace nolvaret
