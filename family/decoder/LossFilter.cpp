#include "family/decoder/LossFilter.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

namespace nolvaret {
namespace {

constexpr int64_t kLongestInRow = kSecond / 5;    // behind a longer step pictures may be missing
// Streams without key frames do exist, and so do feeds whose packets are counted wrongly and are whole all the same.
// After so many pictures torn ones are better than none. No line that still serves loses a part of each one for long.
constexpr int kMostLeftOut = 300, kMostInRow = 50;

}    // namespace

bool LossFilter::IsTorn(const AVPacket& packet, int64_t time, const MediaStream& stream) {
    // A feed without key frames begins while its image is being renewed.
    if (last_ == kNoTime) isWhole_ = ReadHead(packet, *stream.codec).refresh == 0;
    const bool isCutOff = IsCutOff(packet, time, stream);
    const bool isKey = packet.flags & AV_PKT_FLAG_KEY;
    sinceKey_ = isKey ? 0 : sinceKey_ + 1;
    if (!isCutOff && !isWhole_ && renewal_.IsWholeAt(packet, *stream.codec)) {
        isWhole_ = true;
        wholeFrom_ = packet.pts;
    }
    const bool isBefore = wholeFrom_ != kNoTime && packet.pts != AV_NOPTS_VALUE && packet.pts < wholeFrom_;
    if (!isBefore && packet.pts != wholeFrom_) wholeFrom_ = kNoTime;

    const bool isTorn = isCutOff || isBefore || !isWhole_;
    tornMore_ = std::clamp(tornMore_ + (isTorn ? 1 : -1), 0, kMostLeftOut);
    if (tornMore_ == 0) isBelieved_ = true;
    cutOffInRow_ = isCutOff ? cutOffInRow_ + 1 : 0;
    if (tornMore_ == kMostLeftOut || cutOffInRow_ == kMostInRow) isBelieved_ = false;
    return isTorn && isBelieved_ && sinceKey_ < kMostLeftOut;
}

void LossFilter::BeginAnew() {
    isWhole_ = false;
    renewal_ = {};
    wholeFrom_ = kNoTime;
}

int64_t LossFilter::FindLoss(const AVPacket& packet, int64_t told, const MediaStream& stream,
                             const StreamTables& feed) {
    const int64_t last = std::exchange(told_, told), from = std::exchange(byte_, packet.pos);
    const int64_t length = last == kNoTime ? 0 : std::abs(told - last), before = std::exchange(length_, length);
    ++step_.pictures;
    if (before > 0 && length > before * 3 / 2) step_ = {from, packet.pos};
    if (step_.from < 0 || step_.to < 0 || !feed.HasLostBeside(stream.id, step_.from, step_.to)) return -1;
    if (sinceKey_ >= step_.pictures) BeginAnew();
    return std::exchange(step_, {}).from;
}

// FFmpeg marks the picture before the one that was cut off. It counts the packets of a transport stream only up to 16,
// and so misses some losses; H.264 counts its pictures too, mostly up to 16 as well. So where one was cut off before a
// long step, those behind it are missing whatever their count says.
bool LossFilter::IsCutOff(const AVPacket& packet, int64_t time, const MediaStream& stream) {
    const bool isFar = last_ != kNoTime && time - last_ > std::max(kLongestInRow, 3 * stream.FrameDuration());
    last_ = time;
    const std::optional<PictureNumber> before = std::exchange(number_, count_.Read(packet, *stream.codec));
    const bool isSecondField = before && number_ && number_->own == before->own && !isFar;
    const bool isInRow = !before || !number_ || number_->isFresh || number_->own == before->next || isSecondField;
    const bool isReference = !number_ || number_->next != number_->own;
    const bool wasMarked = std::exchange(wasMarked_, packet.flags & AV_PKT_FLAG_CORRUPT);
    const bool wasCutOff = std::exchange(wasCutOff_, wasMarked);
    if (!isInRow || (wasMarked && isReference) || (isFar && (wasMarked || wasCutOff))) BeginAnew();
    return wasMarked && !isFar;
}

}    // namespace nolvaret
