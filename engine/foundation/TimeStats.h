// Timing statistics over the last values.
#pragma once
#include <cstdint>
#include <shared_mutex>
#include <string>
#include <vector>

#include "foundation/Clock.h"

namespace nolvaret {

// A sliding window. One thread adds, any may read.
class ZAverageCalc {
public:
    explicit ZAverageCalc(int depth = 30);

    void SetQueueDepth(int depth);    // another depth empties the window
    int Add(double value);            // the number of values that ComputeStats now uses
    void Reset();

    // The statistics leave out the newest value. They need two others; `count` is below 2 otherwise.
    struct Stats {
        int count = -1;
        double mean = 0, deviation = 0, minimum = 0, maximum = 0;
    };
    Stats ComputeStats() const;

    // Oldest and newest of up to depth + 1 values; `count` 0 when there is none.
    struct Range {
        int count = 0;
        int64_t first = 0, last = 0;
    };
    Range GetRange() const;

private:
    mutable std::shared_mutex lock_;
    std::vector<double> values_;    // twice the depth, so that the window always lies in one piece; empty before use
    int depth_ = 0;
    int newest_ = -1;
};

// Intervals between calls of one thread.
class ZAverageTime : public ZAverageCalc {
public:
    using ZAverageCalc::ZAverageCalc;

    int64_t ReadLapTime();             // time since the last call of either
    int64_t TimeStatsAddInterval();    // the same, and adds it to the window

private:
    ZClock clock_;
    int64_t lap_ = 0;
};

// Frames per second, from a window of intervals or from one of time stamps; 0 when there are too few.
double TimeStatsGetRate(const ZAverageCalc& window, bool intervals);

// "Avg:40.000 (25.000 fps) Min:40.000 Max:40.000 Jitter:0.000 (msec)" from 100 ns intervals; without the rate the plain
// numbers.
std::string FormatTimingStats(const ZAverageCalc& window, bool withRate);

// Items per second, such as samples, from counts and the times at which they came. The base holds the last rates.
class ZRateCalculator : public ZAverageCalc {
public:
    enum class Mode { Increments, Totals };    // what Add is given
    ZRateCalculator(int stamps, Mode mode, int rates);

    struct Reading {
        double rate = 0;
        int64_t total = 0, stamp = 0;
    };
    Reading Add(int64_t count, int64_t stamp = kNoTime);    // no time: now
    double GetRate() const;
    void Reset();

private:
    void Restart();

    Lock adding_;    // > the windows' locks
    const Mode mode_;
    int64_t total_ GUARDED_BY(adding_) = kNoTime;
    ZClock clock_;
    ZAverageCalc stamps_, totals_;
};

}    // namespace nolvaret
