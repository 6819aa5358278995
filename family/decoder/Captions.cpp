#include "family/decoder/Captions.h"

#include "foundation/FrameInterfaces.h"

namespace nolvaret {
namespace {

constexpr uint32_t Tag(const char (&name)[5]) {
    return uint32_t(name[0]) | uint32_t(name[1]) << 8 | uint32_t(name[2]) << 16 | uint32_t(name[3]) << 24;
}

constexpr uint8_t kNone = 0x80;        // nothing, with odd parity
constexpr size_t kMostWaiting = 64;    // two seconds

}    // namespace

void Captions::Attach(const AVFrame& picture, IZFrame& frame) {
    const AVFrameSideData* data = av_frame_get_side_data(&picture, AV_FRAME_DATA_A53_CC);
    if (!data) return;
    bool has708 = false;
    // Three bytes each: whether they count and their kind, then two of the caption.
    for (size_t i = 0; i + 3 <= data->size; i += 3) {
        const uint8_t* triplet = data->data + i;
        const int kind = triplet[0] & 3;
        if (!(triplet[0] & 4)) continue;
        if (kind >= 2) {
            has708 = true;
        } else if (((triplet[1] | triplet[2]) & 0x7F) && waiting_[kind].size() < kMostWaiting) {
            waiting_[kind].emplace_back(triplet[1], triplet[2]);
        }
    }
    uint8_t pairs[4] = {kNone, kNone, kNone, kNone};
    for (int field = 0; field < 2; ++field) {
        if (waiting_[field].empty()) continue;
        pairs[2 * field] = waiting_[field].front().first;
        pairs[2 * field + 1] = waiting_[field].front().second;
        waiting_[field].pop_front();
        has608_ = true;
    }
    frame.FrameDataSet(Tag("C608"), sizeof pairs, pairs);
    if (!has708) return;
    has708_ = true;
    frame.FrameDataSet(Tag("C708"), static_cast<int32_t>(data->size), data->data);
}

}    // namespace nolvaret
