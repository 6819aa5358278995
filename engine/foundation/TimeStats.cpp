/*
 * Measures rates and jitter over sliding windows of recent values. A window keeps its values in a
 * buffer of twice its depth, and an index to the newest one decides which of them count.
 * Statistics are taken from the values before the newest, ranges include it. The rate calculator
 * feeds two such windows in step, one with time stamps and one with totals, divides their spans
 * and puts the resulting rates into its own base window.
 */
#include "foundation/TimeStats.h"

#include <algorithm>
#include <cmath>
#include <mutex>
#include <utility>

#include "foundation/ValueText.h"

namespace nolvaret {

ZAverageCalc::ZAverageCalc(int depth) { SetQueueDepth(depth); }

void ZAverageCalc::SetQueueDepth(int depth) {
    std::lock_guard hold(lock_);
    depth = std::max(depth, 1);
    // The depth starts at 0 and is at least 1 here, so the constructor gets past this line; later
    // the same depth keeps the values.
    if (depth == depth_) return;
    values_ = {};
    depth_ = depth;
    newest_ = -1;
}

int ZAverageCalc::Add(double value) {
    std::lock_guard hold(lock_);
    if (values_.empty()) values_.resize(2 * static_cast<size_t>(depth_));
    // At the end of the buffer the upper half moves down and filling goes on behind it. With depth
    // 3 the seventh value finds six in place, moves the last three to 0 to 2 and goes to 3. So the
    // newest value has up to `depth` older ones directly before it, and a move is due once in
    // `depth` additions.
    if (++newest_ == 2 * depth_) {
        std::copy(values_.begin() + depth_, values_.end(), values_.begin());
        newest_ = depth_;
    }
    values_[newest_] = value;
    return std::min(depth_, newest_);
}

void ZAverageCalc::Reset() {
    std::lock_guard hold(lock_);
    // The buffer may keep old numbers, because readers go by the index alone.
    newest_ = -1;
}

ZAverageCalc::Stats ZAverageCalc::ComputeStats() const {
    std::shared_lock hold(lock_);
    Stats stats;
    stats.count = std::min(depth_, newest_);
    if (stats.count < 2) return stats;
    // The end is the newest value itself, which is thereby left out. After 10, 20, 30 and 99 the
    // mean is 20 and the deviation 10.
    auto end = values_.begin() + newest_, begin = end - stats.count;
    auto [minimum, maximum] = std::minmax_element(begin, end);
    stats.minimum = *minimum;
    stats.maximum = *maximum;
    double sum = 0, squares = 0;
    for (auto value = begin; value != end; ++value) sum += *value;
    stats.mean = sum / stats.count;
    for (auto value = begin; value != end; ++value) squares += (*value - stats.mean) * (*value - stats.mean);
    // The deviation of a sample, hence one less than the count; the check above keeps the divisor
    // at 1 or more.
    stats.deviation = std::sqrt(squares / (stats.count - 1));
    return stats;
}

ZAverageCalc::Range ZAverageCalc::GetRange() const {
    std::shared_lock hold(lock_);
    if (newest_ < 0) return {};
    int older = std::min(depth_, newest_);
    return {older + 1, static_cast<int64_t>(values_[newest_ - older]), static_cast<int64_t>(values_[newest_])};
}

int64_t ZAverageTime::ReadLapTime() {
    int64_t now = clock_.GetTime();
    // Stores the new lap and subtracts the old one in one step. The first lap counts from 0 on the
    // clock, since nothing was stored before.
    return now - std::exchange(lap_, now);
}

int64_t ZAverageTime::TimeStatsAddInterval() {
    int64_t interval = ReadLapTime();
    Add(static_cast<double>(interval));
    return interval;
}

double TimeStatsGetRate(const ZAverageCalc& window, bool intervals) {
    if (intervals) {
        ZAverageCalc::Stats stats = window.ComputeStats();
        return stats.mean > 0 ? kSecond / stats.mean : 0;
    }
    ZAverageCalc::Range stamps = window.GetRange();
    if (stamps.count < 2 || stamps.last == stamps.first) return 0;
    // There is one interval less than there are stamps: three stamps 40 ms apart span 80 ms, and 2
    // / 0.08 s is 25.
    return static_cast<double>(kSecond) * (stamps.count - 1) / static_cast<double>(stamps.last - stamps.first);
}

std::string FormatTimingStats(const ZAverageCalc& window, bool withRate) {
    // Taken once, so that the numbers of one line belong together while another thread adds.
    ZAverageCalc::Stats stats = window.ComputeStats();
    double unit = withRate ? kMillisecond : 1;
    auto number = [unit](double value) { return FormatFixed(value / unit, 3); };
    std::string rate = withRate ? " (" + FormatFixed(stats.mean > 0 ? kSecond / stats.mean : 0, 3) + " fps)" : "";
    return "Avg:" + number(stats.mean) + rate + " Min:" + number(stats.minimum) + " Max:" + number(stats.maximum) +
           " Jitter:" + number(stats.deviation) + (withRate ? " (msec)" : "");
}

ZRateCalculator::ZRateCalculator(int stamps, Mode mode, int rates)
    : ZAverageCalc(rates), mode_(mode), stamps_(stamps), totals_(stamps) {}

ZRateCalculator::Reading ZRateCalculator::Add(int64_t count, int64_t stamp) {
    Hold hold(adding_);
    if (mode_ == Mode::Totals) {
        // A total that goes down means that the source began to count anew; a span across that
        // point would give a negative rate.
        if (count < total_) Restart();
        total_ = count;
    } else if (total_ == kNoTime) {
        Restart();    // the first count only marks the start
        total_ = 0;
    } else {
        total_ += count;
    }
    // Increments of 5, 10 and 10 at 0, 1 and 2 seconds make totals of 0, 10 and 20, and thus a
    // rate of 10.
    Reading reading{0, total_, stamp == kNoTime ? clock_.GetTime() : stamp};
    stamps_.Add(static_cast<double>(reading.stamp));
    totals_.Add(static_cast<double>(reading.total));
    reading.rate = GetRate();
    // A rate of 0 stays out of the base window, be it a standstill or too few stamps.
    if (reading.rate > 0) ZAverageCalc::Add(reading.rate);
    return reading;
}

double ZRateCalculator::GetRate() const {
    Range stamps = stamps_.GetRange(), totals = totals_.GetRange();
    if (stamps.count < 2 || stamps.last == stamps.first) return 0;
    return static_cast<double>(totals.last - totals.first) * kSecond / static_cast<double>(stamps.last - stamps.first);
}

void ZRateCalculator::Reset() {
    Hold hold(adding_);
    Restart();
    // Makes the next increment a start again. The rates in the base window stay.
    total_ = kNoTime;
}

// The caller holds the lock of Add and sets the total itself. Both windows must be emptied
// together, and the clock goes back to 0 because the stamps taken from it start over too.
void ZRateCalculator::Restart() {
    stamps_.Reset();
    totals_.Reset();
    clock_.SetTime(0);
}

}    // namespace nolvaret
