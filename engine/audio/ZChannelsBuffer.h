// Planes of equal length: appended at the end, consumed at the front.
#pragma once
#include <cstddef>
#include <cstdint>
#include <vector>

#include "formats/ChannelSides.h"
#include "foundation/BlobHolder.h"

namespace nolvaret {

// Lengths and offsets are bytes per channel; whether a plane holds 16-bit integers or floats is its owner's business.
// One thread at a time. Pointers into the planes are valid until the next call that adds channels or length.
// What doesn't fit into memory throws std::bad_alloc and leaves the buffer as it was.
class ZChannelsBuffer {
public:
    static constexpr int kMaxChannels = 128;

    int GetChannels() const { return channels_; }
    size_t GetLength() const { return channels_ > 0 ? length_ : 0; }

    void SetChannels(int count);    // new ones are silent

    // A negative number of channels keeps them.
    void Allocate(size_t length, int channels, bool zeroFill);     // drops what was there
    void SetLength(size_t length, int channels, bool zeroFill);    // cuts or extends at the end

    void Empty();    // keeps channels and memory
    void Clear();

    // Null past the end. A channel that doesn't exist reads as silence as long as the others.
    uint8_t* GetChannelPtr(int channel, size_t offset = 0);
    template <class Sample>
    Sample* Plane(int channel, size_t offset = 0) {
        return reinterpret_cast<Sample*>(GetChannelPtr(channel, offset));
    }
    // The pointers of `count` channels (negative: all) in a table that the next call overwrites.
    void* const* FillChannelPointers(size_t offset = 0, int first = 0, int count = -1);

    // Takes bytes off the front; a negative count puts silence there. Returns the count, or 0 when the buffer is empty.
    int64_t Remove(int64_t count);

    // Copies `count` channels (0: all) into another buffer, which holds nothing else afterwards: channels in front of
    // `firstDestination` are silent. At most `maximum` bytes, if it isn't 0.
    void CopyConvert(ZChannelsBuffer& destination, int count = 0, int first = 0, int firstDestination = 0,
                     size_t maximum = 0);
    void CopyConvert16To32f(ZChannelsBuffer& destination, int count = 0, int first = 0, int firstDestination = 0);
    void CopyConvert32fTo16(ZChannelsBuffer& destination, int count = 0, int first = 0, int firstDestination = 0);

    // Folds surplus channels into the first `channels`, without gain: of six, centre and low frequencies go to both
    // fronts and each surround to its side. Into two, others go where `sides` says; without that every second one goes
    // to the same side, as of pairs. Without surplus it only sets their number, and answers false.
    bool MixDown(int channels, bool isFloat, const ChannelSides& sides = {});

    // One plane for each channel; missing ones are silent if `anyCount`, else their number must be right.
    bool AppendPlanar(int count, const void* const* planes, size_t length, bool anyCount = false);

private:
    uint8_t* At(int channel) { return memory_.Data() + size_t(channel) * capacity_ + offset_; }
    void Reserve(size_t length, int channels);
    template <class Copy>
    void CopyChannels(ZChannelsBuffer& destination, int count, int first, int firstDestination, size_t length,
                      Copy copy);

    CBLOBHolder memory_;    // `room_` channels of `capacity_` bytes
    int room_ = 0;
    size_t capacity_ = 0;
    int channels_ = 0;
    size_t offset_ = 0;    // what was consumed
    size_t length_ = 0;
    std::vector<uint8_t> silence_;
    std::vector<void*> pointers_;    // of FillChannelPointers
};

}    // namespace nolvaret
