/*
 * Predicts media time from a clock reading as a straight line through the oldest point kept, with
 * the mean of recent slopes. Each slope was measured from the point that was oldest at that
 * moment, and AddPoint, Predict and Clear share this state under one lock.
 */
#include "sink/MediaTimeEstimator.h"

#include "foundation/RefTime.h"

namespace nolvaret {

constexpr size_t kSlopesToBelieve = 8;

int MediaTimeEstimator::AddPoint(int64_t clock, int64_t media) {
    Hold hold(lock_);
    if (!points_.empty() && (points_.back().clock > clock || points_.back().media > media)) return -1;
    points_.push_back({clock, media});
    if (points_.size() > limit_) points_.pop_front();

    const Point oldest = points_.front();
    if (points_.size() > 2 && clock > oldest.clock) {
        slopes_.push_back(double(media - oldest.media) / double(clock - oldest.clock));
        slopeSum_ += slopes_.back();
    }
    if (slopes_.size() > limit_) {
        slopeSum_ -= slopes_.front();
        slopes_.pop_front();
    }
    return static_cast<int>(points_.size());
}

int64_t MediaTimeEstimator::Predict(int64_t clock) const {
    Hold hold(lock_);
    if (points_.empty()) return clock;
    const Point oldest = points_.front();
    // With few slopes both times are taken to run equally fast: oldest point (100, 500), reading
    // 130, result 530.
    if (slopes_.size() < kSlopesToBelieve) return oldest.media + clock - oldest.clock;
    return oldest.media + RoundToInt64(double(clock - oldest.clock) * slopeSum_ / double(slopes_.size()));
}

void MediaTimeEstimator::Clear() {
    Hold hold(lock_);
    points_.clear();
    slopes_.clear();
    slopeSum_ = 0;
}

}    // namespace nolvaret
