#include "family/decoder/LossFilter.h"

#include <algorithm>
#include <utility>

namespace nolvaret {
namespace {

constexpr int64_t kLongestConcealed = kSecond / 5;    // a longer loss shows more than a picture that stands for it
constexpr int kMaxWithoutKey = 300;                   // streams without key frames do exist

}    // namespace

// FFmpeg marks the last picture before the one that was cut off. It counts the packets of a transport stream only up to
// 16, and so misses some losses.
std::vector<LossFilter::Whole> LossFilter::Pass(PacketPtr packet, int64_t time, const MediaStream& stream) {
    std::vector<Whole> whole;
    const bool isFar = last_ != kNoTime && time - last_ > std::max(kLongestConcealed, 3 * stream.FrameDuration());
    const bool isInRow = IsInRow(*packet, stream);
    last_ = time;
    PacketPtr before = std::move(doubtful_);
    if (isFar && (before || wasMarked_ || !isInRow)) {
        awaitsKey_ = true;
        leftOut_ = 0;
    } else if (before) {
        whole.push_back({std::move(before)});
    }
    const bool isKey = packet->flags & AV_PKT_FLAG_KEY;
    if (awaitsKey_ && !isKey && ++leftOut_ <= kMaxWithoutKey) {
        wasMarked_ = false;
        return whole;
    }
    const bool isMarked = packet->flags & AV_PKT_FLAG_CORRUPT;
    const bool isDoubtful = std::exchange(wasMarked_, isMarked) && !awaitsKey_;
    const bool isAfterLoss = std::exchange(awaitsKey_, false) && isKey;
    if (isDoubtful)
        doubtful_ = std::move(packet);
    else
        whole.push_back({std::move(packet), isAfterLoss});
    return whole;
}

// Also where it isn't known: encoders of slides send none for long.
bool LossFilter::IsInRow(const AVPacket& packet, const MediaStream& stream) {
    const std::optional<PictureNumber> before = std::exchange(number_, ReadNumber(packet, *stream.codec));
    return !before || !number_ || number_->isFresh || number_->own == before->next;
}

}    // namespace nolvaret
