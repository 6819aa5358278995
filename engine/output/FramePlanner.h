// Which output frames an input frame becomes, and when each of them is due. Only times and formats, no pictures.
#pragma once
#include <nolvaret/Records.h>

#include <optional>
#include <vector>

#include "foundation/RefTime.h"

namespace nolvaret {

inline constexpr int64_t kTimesRounding = kMillisecond / 1000;    // times this close are the same

// Lays the inputs end to end on a timeline of its own, and output frames on the same: each shows the picture whose
// beginning is nearest to its own, so that sound, which runs on evenly, fits to both within half a frame. A slower
// output drops inputs, a faster one repeats them. At equal rates each input gives one whole frame, up to 3/4 of a frame
// aside, but for a telecined film in an interlaced output. So does one that only its uneven length would leave out or
// repeat. One for each stream, for one thread at a time.
class FramePlanner {
public:
    enum class Picture {
        FirstField,
        SecondField,
        Whole,
        Joined,    // a field of the input that was kept, then one of this input
        Kept,      // the input that was kept, alone: nothing follows it
    };
    struct Job {
        Picture picture;
        Z_TIME time;
        // Of interlaced inputs, where one was kept: whether it gives its second field, and whether this one does.
        bool ofKeptSecond = false, ofInputSecond = false;
    };
    struct Plan {
        std::vector<Job> jobs;
        bool keepsInput = false;     // a later job needs its picture
        bool endsStretch = false;    // what came before ends here: this input is a new stretch
        bool endsFrame = false;      // the last frame of the media gives no job, so the one before is the last
        bool fillsLast = false;      // the output frame before these jobs has all inputs of its time now
        int64_t end = 0;             // how far the inputs have come, in output time
    };

    // rate: of playback, negative in reverse. A Break restarts the timeline, unless its input `follows` the last one,
    // though its time may have jumped.
    Plan ScheduleOutputFrames(const Z_TIME& time, const Z_VID_PROPS& input, const Z_VID_PROPS& output, double rate,
                              bool follows = false);
    // The output frame that waits for its second field goes without.
    std::optional<Job> FinishKept();
    void RestartNext() { timeline_ = Timeline::None; }    // the next input begins one, and so gives an output frame

    void Reset() { *this = {}; }

private:
    bool TakesEachInput(const Z_VID_PROPS& input, const Z_VID_PROPS& output, double rate) const;
    bool FitsOneFrame(double length) const;
    bool IsTelecined(double length, const Z_VID_PROPS& output);
    void GoOnAt(int64_t start);
    void Restart(const Z_TIME& time, const Z_VID_PROPS& video);
    int64_t EndOfLast() const { return kept_ ? kept_->time.rtStartTime : base_ + RoundToInt64(position_); }
    double Advance(const Z_TIME& time, const Z_VID_PROPS& video, double rate);
    void PlanRateConversion(const Z_TIME& time, const Z_VID_PROPS& input, const Z_VID_PROPS& output, double begin,
                            bool joins, Plan* plan);
    Z_TIME Slot(double start, double end, const Z_TIME& input) const;

    enum class Timeline { None, Runs, Stands };    // Stands: the last input was a repeat in a pause
    Timeline timeline_ = Timeline::None;
    int64_t inputEnd_ = 0;       // of the last input, in its own time
    int64_t base_ = 0;           // what the timeline's zero is in output time
    double next_ = 0;            // where the next input begins on the timeline
    double position_ = 0;        // where the next output frame begins on it
    double lastLength_ = 0;      // of an input on it
    int lastExtra_ = 0;          // frames beyond one of the last picture that didn't give one: -1 if it was left out
    int turns_ = 0;              // from two fields to three or back, without another length between
    std::optional<Job> kept_;    // waits for its second field
};

}    // namespace nolvaret
