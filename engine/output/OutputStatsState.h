// What clients read about the frames that an object has put out: formats, gaps, rates, and how well it keeps its time.
#pragma once
#include <memory>

#include "exchange/FrameTimeline.h"
#include "foundation/FrameInterfaces.h"
#include "foundation/TimeStats.h"
#include "proptree/Option.h"

namespace nolvaret {

// One thread collects; any may reset. The option "object::statistics.extended" names the node below the root that gets
// the values; while it is empty nothing is collected.
class OutputStatsState {
public:
    explicit OutputStatsState(PropertyTree& tree);
    ~OutputStatsState();

    void StatsCollect(IZFFrame_I* frame);
    void StatsReset();

private:
    struct Handles;
    struct Sample;

    bool FindNode() REQUIRES(lock_);
    void Reset() REQUIRES(lock_);

    void WriteFormat(const Sample& sample) REQUIRES(lock_);
    void CountSilence(const Sample& sample) REQUIRES(lock_);
    void CountFlags(const Sample& sample) REQUIRES(lock_);
    void CountGaps(const Sample& sample) REQUIRES(lock_);
    int64_t CountTotals(const Sample& sample) REQUIRES(lock_);    // returns its start on the continuous timeline
    void CountHardwareGaps(const Sample& sample) REQUIRES(lock_);
    void StatsTimingReport(int64_t start, int64_t syncOffset, int64_t delay) REQUIRES(lock_);
    void CountLateness(int64_t interval) REQUIRES(lock_);

    PropertyTree& tree_;
    Bound<std::string> nodePath_;

    Lock lock_;
    std::string path_ GUARDED_BY(lock_);
    XMLParse::XMLNodePtr node_ GUARDED_BY(lock_);    // for what has no handle; fetched for each frame
    std::unique_ptr<Handles> handles_ GUARDED_BY(lock_);

    Z_VID_PROPS video_ GUARDED_BY(lock_){};    // the format of the last frame, and its texts
    Z_AUD_PROPS audio_ GUARDED_BY(lock_){};
    std::string videoText_ GUARDED_BY(lock_), audioText_ GUARDED_BY(lock_);
    bool silent_ GUARDED_BY(lock_) = true;    // the previous frame's sound ended in silence
    struct Run {
        Z_TIME previous{};    // of the frame before; all zero: none
        int64_t frames = 0, samples = 0;
        int64_t hardwareTime = kNoTime, arrival = kNoTime;    // of the frame before
        RebaseState timeline{};
    };
    Run run_ GUARDED_BY(lock_);    // since the last reset

    ZClock syncClock_, arrivalClock_;
    // In 100 ns, over the last 128 frames.
    ZAverageCalc intervals_{128}, syncOffsets_{128}, delays_{128}, starts_{127};
};

}    // namespace nolvaret
