/*
 * Sorts caption triplets by kind and deals them out to frames. Take queues pairs of the older kind
 * by field and keeps a copy of data with the newer kind; Attach takes at most one pair per field
 * and gives that copy away once. So a burst of pairs is spread over the frames that follow.
 */
#include "family/decoder/Captions.h"

#include <algorithm>

#include "foundation/FrameInterfaces.h"

namespace nolvaret {
namespace {

// The first letter lands in the lowest byte: "C608" becomes 0x38303643.
constexpr uint32_t Tag(const char (&name)[5]) {
    return uint32_t(name[0]) | uint32_t(name[1]) << 8 | uint32_t(name[2]) << 16 | uint32_t(name[3]) << 24;
}

constexpr uint8_t kNone = 0x80;         // nothing, with odd parity
constexpr size_t kMostWaiting = 256;    // a caption file brings a whole caption at a time

}    // namespace

void Captions::TakeFrom(const AVFrame& picture) {
    if (const AVFrameSideData* data = av_frame_get_side_data(&picture, AV_FRAME_DATA_A53_CC))
        Take(data->data, data->size);
}

void Captions::Take(const uint8_t* triplets, size_t bytes) {
    bool isDigital = false;
    for (size_t i = 0; i + 3 <= bytes; i += 3) {
        const uint8_t* triplet = triplets + i;
        // Bit 2 says whether the triplet counts, the two bits below it give the kind: 0xFC is a
        // pair for the first field, 0xFD one for the second.
        const int kind = triplet[0] & 3;
        if (!(triplet[0] & 4)) continue;
        // Pairs that are empty but for parity, 0x80 0x80, aren't queued. A full queue drops the
        // new pair and keeps the old ones.
        if (kind >= 2) {
            isDigital = true;
        } else if (((triplet[1] | triplet[2]) & 0x7F) && waiting_[kind].waiting.size() < kMostWaiting) {
            waiting_[kind].Put({triplet[1], triplet[2]});
        }
    }
    // The whole list is kept, older kind included, and replaces one that no frame has taken yet.
    if (isDigital) digital_.assign(triplets, triplets + bytes);
    has708_ |= isDigital;
    hasAny_ = true;
}

void Captions::Attach(IZFrame& frame, Fields fields) {
    uint8_t pairs[4] = {kNone, kNone, kNone, kNone};
    bool has608 = false;
    for (int field = 0; field < 2; ++field) {
        if (!(fields & (1 << field))) continue;
        const std::optional<CaptionPairs::Pair> pair = waiting_[field].Take();
        if (!pair) continue;
        std::ranges::copy(*pair, pairs + 2 * field);
        has608 = true;
    }
    has608_ |= has608;
    // The exchange stands first so that it runs on each call; behind has608 it could be skipped,
    // and the mark would stay for the next frame.
    if (!std::exchange(hasAny_, false) && !has608) return;
    frame.FrameDataSet(Tag("C608"), sizeof pairs, pairs);
    if (!digital_.empty()) frame.FrameDataSet(Tag("C708"), static_cast<int32_t>(digital_.size()), digital_.data());
    digital_.clear();
}

}    // namespace nolvaret
