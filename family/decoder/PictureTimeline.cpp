#include "family/decoder/PictureTimeline.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "family/FrameMarks.h"

namespace nolvaret {
namespace {

// Longer pictures are given out in pieces, because they carry their sound.
constexpr int64_t kLongestSpan = kSecond;
constexpr int64_t kLongestLiveSpan = kSecond / 10;    // a feed's sound mustn't wait for its next picture
constexpr int kStepsToBelieve = 5;
constexpr int64_t kLongestOverlap = 2 * kSecond;

}    // namespace

void PictureTimeline::Open(const MediaStream* stream, bool isLive) {
    isLive_ = isLive;
    stream_ = stream;
    isRateKnown_ = stream && stream->rate.num > 0 && SlideLength() == 0;
    const bool goesOn = isLive && !stream;    // a feed that has only sound by now
    if (!goesOn) rate_ = isRateKnown_ ? stream->rate : AVRational{25, 1};
}

int64_t PictureTimeline::LongestStep() const { return isLive_ ? kLongestLiveSpan : kLongestSpan; }

int64_t PictureTimeline::SlideLength() const {
    const int64_t length = stream_ ? stream_->FrameDuration() : 0;
    return length > LongestStep() ? length : 0;
}

void PictureTimeline::Restart(int64_t wanted, bool keysOnly) {
    wanted_ = wanted;
    keysOnly_ = keysOnly;
    lastStart_ = lastTold_ = kNoTime;
    DropPictures();
    pieces_.reset();
}

void PictureTimeline::DropPictures() {
    current_.reset();
    next_.reset();
}

void PictureTimeline::Put(DecodedPicture decoded, int64_t origin, bool isLong) {
    const int64_t told = decoded.time == kNoTime ? kNoTime : decoded.time - origin;
    // What follows a joint may overlap it. Its sound is left out for so long: moved on, the pictures would stay behind
    // that. A single one with a wrong time keeps its place.
    const int64_t before = std::exchange(lastTold_, told);
    const bool isAhead = before != kNoTime && told > before;
    if (isAhead && told <= lastStart_ && told > lastStart_ - kLongestOverlap) return;
    const int64_t start = PlaceInTime(told);
    Add({std::move(decoded.picture), start, decoded.isAfterGap, isLong, decoded.isTorn});
}

void PictureTimeline::PutAt(PicturePtr picture, int64_t time, bool isLong) {
    lastStart_ = time;
    lastTold_ = kNoTime;
    Add({std::move(picture), time, false, isLong, false});
}

int64_t PictureTimeline::CountFrom(int64_t time) {
    const auto next = keyBytes_.upper_bound(time + kEarly);
    const bool isKnown = next != keyBytes_.begin() && !keysOnly_;
    countsFrom_ = isKnown ? std::prev(next)->first : kNoTime;
    return isKnown ? std::prev(next)->second : 0;
}

void PictureTimeline::PutCounted(DecodedPicture decoded, int64_t origin) {
    const AVFrame& picture = *decoded.picture;
    const bool isKey = IsKey(picture) && picture.pict_type == AV_PICTURE_TYPE_I;
    const int64_t byte = ByteOf(picture);
    if (countsFrom_ != kNoTime) {
        if (!isKey) return;    // it refers to pictures before the key frame too
        decoded.time = origin + std::exchange(countsFrom_, kNoTime);
    }
    Put(std::move(decoded), origin);
    if (isKey && byte >= 0) keyBytes_[lastStart_] = byte;
}

void PictureTimeline::Add(Shown shown) {
    (current_ ? next_ : current_) = std::move(shown);
    // On the way to a position pictures are left out.
    if (next_ && wanted_ == kNoTime && !current_->isInPieces) MeasureRate(*current_, *next_);
}

// Missing and impossible times are made from the rate. Files with a coarse time base round theirs: those that lie that
// close to an even rate are taken for even.
int64_t PictureTimeline::PlaceInTime(int64_t start) {
    const int64_t duration = FrameDuration();
    if (start != kNoTime) {
        const int64_t number = av_rescale(start, rate_.num, int64_t{rate_.den} * kSecond);
        const int64_t even = av_rescale(number * kSecond, rate_.den, rate_.num);
        const int64_t tick = av_rescale(kSecond, stream_->timeBase.num, stream_->timeBase.den) + 1;
        if (std::abs(even - start) <= std::min(tick, duration / 4)) start = even;
    }
    if (lastStart_ != kNoTime && start <= lastStart_)
        start = lastStart_ + (start == kNoTime ? std::max(duration, SlideLength()) : duration);
    if (start == kNoTime) start = stream_->IsCounted() ? 0 : std::max<int64_t>(wanted_, 0);
    return lastStart_ = start;
}

void PictureTimeline::DropHeld() {
    if (next_) current_ = std::exchange(next_, std::nullopt);
}

// What the file says about its rate may be missing, count fields, or change on the way.
void PictureTimeline::MeasureRate(const Shown& first, const Shown& second) {
    if (keysOnly_ || second.isAfterGap) return;
    const int64_t step = second.start - first.start, duration = FrameDuration();
    auto isAbout = [&](int64_t other) { return std::abs(step - other) <= std::max(other / 50, 2 * kMillisecond); };
    sameSteps_ = isAbout(lastStep_) ? sameSteps_ + 1 : 1;
    lastStep_ = step;
    if (isAbout(duration)) {
        isRateKnown_ = true;
        sameSteps_ = 0;    // another rate has none of these; uneven times have some
        return;
    }
    const bool countsFields = first.picture && IsInterlaced(*first.picture) && isAbout(2 * duration);
    if ((isRateKnown_ && !countsFields && sameSteps_ < kStepsToBelieve) || step > LongestStep()) return;
    const AVRational measured = ToStandardRate({static_cast<int>(kSecond), static_cast<int>(step)});
    if (measured.num <= 0) return;
    rate_ = measured;
    isRateKnown_ = true;
}

// Also ends a seek.
void PictureTimeline::Finish(Span* span, const PicturePtr& picture) {
    span->picture = picture;
    span->rate = rate_;
    span->pixelAspect = stream_ ? stream_->pixelAspect : AVRational{1, 1};
    wanted_ = kNoTime;
}

bool PictureTimeline::Next(Span* span) {
    if (next_ && wanted_ != kNoTime && next_->start <= wanted_ + kEarly) current_ = std::exchange(next_, std::nullopt);
    if (next_ && current_->isInPieces && next_->start <= current_->start + FrameDuration() / 2) {
        lastStart_ = next_->start = current_->start;    // up to there the one before was given out
        current_ = std::exchange(next_, std::nullopt);
    }
    if (!next_) return false;

    const int64_t duration = keysOnly_ ? kLongestKeySpan : FrameDuration();
    const int64_t longest = keysOnly_ ? kLongestKeySpan : isLive_ ? duration * 3 / 2 + kEarly : kLongestSpan;
    const bool isLong = current_->isInPieces || next_->start - current_->start > longest;
    if (isLong && wanted_ != kNoTime && current_->start + duration <= wanted_ + kEarly) {
        current_->start += (wanted_ + kEarly - current_->start) / duration * duration;
        current_->isInPieces = true;
    }
    span->start = std::max<int64_t>(0, current_->start);    // damaged files have pictures before their first one
    span->end = next_->start;
    span->isAfterGap = current_->isAfterGap;
    span->isRepeat = current_->isInPieces;
    span->isOld = current_->isTorn;
    if (next_->isAfterGap) span->end = std::min(span->end, span->start + FrameDuration());
    Finish(span, current_->picture);
    if (isLong && !next_->isAfterGap && span->end - span->start > duration + kEarly) {
        current_->start = span->end = span->start + duration;
        current_->isAfterGap = false;
        current_->isInPieces = true;
    } else {
        current_ = std::exchange(next_, std::nullopt);
    }
    return true;
}

void PictureTimeline::GiveNew(Span* span) {
    span->start = std::max<int64_t>(0, current_->start);
    span->end = span->start + FrameDuration();
    span->isAfterGap = std::exchange(current_->isAfterGap, false);
    span->isOld = current_->isTorn;
    Finish(span, current_->picture);
    current_->start = span->end;
    current_->isInPieces = true;
}

// ---- Pieces ----

void PictureTimeline::LetLastStand(int64_t from) {
    if (current_) {
        still_ = current_->picture;
        from = std::max<int64_t>(0, current_->start);
    }
    Stand(from);
    DropPictures();
}

int64_t PictureTimeline::PieceStart(int64_t piece) const {
    if (keysOnly_) return pieces_->from + piece * kLongestKeySpan;
    return pieces_->from + av_rescale(piece * kSecond, rate_.den, rate_.num);
}

int64_t PictureTimeline::PieceAt(int64_t time) const {
    if (keysOnly_) return (time - pieces_->from) / kLongestKeySpan;
    const int64_t piece = av_rescale_rnd(time - pieces_->from, rate_.num, int64_t{rate_.den} * kSecond, AV_ROUND_DOWN);
    return std::max<int64_t>(0, PieceStart(piece + 1) <= time ? piece + 1 : piece);
}

void PictureTimeline::PassPieces(int64_t end) {
    if (wanted_ != kNoTime) pieces_->next = std::max(pieces_->next, PieceAt(std::min(wanted_ + kEarly, end - 1)));
}

void PictureTimeline::GivePiece(Span* span) {
    span->start = SpanStart();
    span->end = SpanEnd();
    span->isRepeat = pieces_->next++ > 0;
    Finish(span, still_);
}

}    // namespace nolvaret
