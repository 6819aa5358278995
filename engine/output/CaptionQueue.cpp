#include "output/CaptionQueue.h"

#include <cstring>

#include "foundation/FrameRuntime.h"

namespace nolvaret {
namespace {

constexpr uint32_t kCaptionTag = DataTag("C608");
constexpr size_t kLimit = 128;
constexpr uint32_t kNoCaptions = 0x80808080;     // zeros with odd parity
constexpr uint32_t kEndOfPacket = 0x808F0000;    // in the second field's pair

bool HasFirstField(uint32_t captions) { return captions & 0x7F7F; }
bool HasSecondField(uint32_t captions) { return captions & 0x7F7F0000; }

uint32_t ReadCaptions(IZFFrame_I* frame, bool* found) {
    int32_t size = 0;
    const uint8_t* data = nullptr;
    uint32_t captions = kNoCaptions;
    *found = SUCCEEDED(frame->FrameDataGet(kCaptionTag, &size, &data)) && data && size >= 4;
    if (*found) std::memcpy(&captions, data, 4);
    return captions;
}

}    // namespace

int CaptionQueue::FrameQueuePush(IZFFrame_I* frame) {
    if (FAILED(frame->FrameDataGetByIndex(0, nullptr, nullptr, nullptr))) return 0;
    bool hasCaptions = false;
    const uint32_t original = ReadCaptions(frame, &hasCaptions);
    Entry entry{nullptr, CloseBrokenPacket(original)};
    if (FAILED(CloneFrame(frame, entry.tags.Put(), eZFC_Props))) return 0;
    if (hasCaptions && entry.captions != original) entry.tags->FrameDataSet(kCaptionTag, 4, &entry.captions);

    Hold hold(lock_);
    if (HasRoomFor(entry.captions))
        waiting_.push_back(std::move(entry));
    else if (HasSecondField(entry.captions))
        packetBroken_ = true;
    return static_cast<int>(waiting_.size());
}

// The second field carries packets that last for many frames. After a loss the rest of such a packet is replaced by its
// end, until a frame begins another one, or captions.
uint32_t CaptionQueue::CloseBrokenPacket(uint32_t captions) {
    if (!packetBroken_) return captions;
    const uint32_t control = captions >> 16 & 0x7F;
    if (control >= 0x01 && control < 0x20 && control != 0x0F) {
        packetBroken_ = false;
        return captions;
    }
    return (captions & 0xFFFF) | kEndOfPacket;
}

bool CaptionQueue::HasRoomFor(uint32_t captions) const {
    if (waiting_.size() > 2 * kLimit) return false;
    if (HasFirstField(captions)) return true;
    return waiting_.size() <= kLimit && (waiting_.size() <= 3 || HasFirstField(waiting_.back().captions));
}

bool CaptionQueue::AttachQueuedFrame(IZFFrame_I* frame) {
    ComPtr<IZFFrame_I> tags;
    {
        Hold hold(lock_);
        if (waiting_.empty()) return false;
        tags = std::move(waiting_.front().tags);
        waiting_.pop_front();
    }
    return SUCCEEDED(frame->FrameDataTake_I(tags.Get()));
}

void CaptionQueue::Clear() {
    std::deque<Entry> old;
    Hold hold(lock_);
    std::swap(old, waiting_);
}

}    // namespace nolvaret
