#include "output/CaptionQueue.h"

#include <nolvaret/BStr.h>
#include <nolvaret/ComPtr.h>

#include <algorithm>
#include <utility>

#include "foundation/DataTag.h"

namespace nolvaret {
namespace {

constexpr uint32_t kTags[] = {DataTag("C608"), DataTag("C708"), DataTag("GA94")};
constexpr size_t kLimit = 128;          // pairs of a field, or cues
constexpr size_t kLargest = 1 << 16;    // bytes of the other tags
constexpr uint8_t kNone = 0x80;         // zero with odd parity
constexpr uint8_t kEndOfPacket = 0x8F;

// The second field carries packets that last for many frames. This begins or goes on with one, or begins captions.
bool IsControl(uint8_t code) { return code >= 0x01 && code < 0x20 && code != 0x0F; }

}    // namespace

void CaptionQueue::Push(IZFFrame_I* frame) {
    for (size_t i = 0; i < std::size(kTags); ++i) {
        int32_t size = 0;
        const uint8_t* data = nullptr;
        if (FAILED(frame->FrameDataGet(kTags[i], &size, &data)) || !data || size <= 0) continue;
        std::vector<uint8_t>& kept = rest_.tags_[i];
        if (i > 0) {
            if (kept.size() + size_t(size) <= kLargest) kept.insert(kept.end(), data, data + size);
        } else if (size >= 4) {
            kept.assign(4, kNone);
            for (int field = 0; field < 2; ++field) PushPair(field, {data[2 * field], data[2 * field + 1]});
        }
    }
    const ComPtr<IZFSideData> texts = QueryFor<IZFSideData>(frame);
    for (size_t i = 0; texts && i < std::size(kCueTexts); ++i) {
        BStr cue;
        texts->ZFStrGet(kCueTexts[i], cue.Put());
        if (!cue.View().empty() && cues_[i].size() < kLimit) cues_[i].emplace_back(cue.View());
    }
}

// After a loss the rest of the packet is left out too.
void CaptionQueue::PushPair(int field, CaptionPairs::Pair pair) {
    if (!((pair[0] | pair[1]) & 0x7F)) return;
    if (field == 1 && packetBroken_) {
        if (!IsControl(pair[0] & 0x7F)) return;
        packetBroken_ = false;
    }
    if (pairs_[field].waiting.size() < kLimit) {
        pairs_[field].Put(pair);
    } else if (field == 1) {
        packetBroken_ = true;
        pairs_[field].waiting.back() = {kEndOfPacket, kNone};
    }
}

CaptionQueue::Share CaptionQueue::Take() {
    Share share = std::exchange(rest_, {});
    for (int field = 0; field < 2; ++field) {
        const std::optional<CaptionPairs::Pair> pair = pairs_[field].Take();
        if (!pair) continue;
        share.tags_[0].resize(4, kNone);
        std::ranges::copy(*pair, share.tags_[0].begin() + 2 * field);
    }
    for (size_t i = 0; i < std::size(kCueTexts); ++i) {
        if (cues_[i].empty()) continue;
        share.cues_[i] = std::move(cues_[i].front());
        cues_[i].erase(cues_[i].begin());
    }
    return share;
}

void CaptionQueue::EndFilm() {
    CaptionQueue next;
    std::ranges::swap(next.cues_, cues_);
    *this = std::move(next);
}

void CaptionQueue::Share::Attach(IZFFrame_I* frame) const {
    for (size_t i = 0; i < std::size(kTags); ++i) {
        const auto size = static_cast<int32_t>(tags_[i].size());
        frame->FrameDataSet(kTags[i], size > 0 ? size : -1, size > 0 ? tags_[i].data() : nullptr);
    }
    const ComPtr<IZFSideData> texts = QueryFor<IZFSideData>(frame);
    for (size_t i = 0; texts && i < std::size(kCueTexts); ++i)
        texts->ZFStrSet(kCueTexts[i], cues_[i].empty() ? nullptr : cues_[i].c_str());
}

}    // namespace nolvaret
