// Which output frames an input frame becomes, and when each of them is due. Only times and formats, no pictures.
#pragma once
#include <nolvaret/Records.h>

#include <vector>

#include "foundation/RefTime.h"

namespace nolvaret {

// Lays the inputs end to end on a timeline of its own, and over it a grid of output slots. A slower output drops
// inputs, a faster one repeats them. One for each stream, for one thread at a time.
class FramePlanner {
public:
    enum class Picture {
        FirstField,
        SecondField,
        Whole,
        Joined,    // a field of the input that was kept, then one of this input
    };
    struct Job {
        Picture picture;
        Z_TIME time;
    };
    struct Plan {
        std::vector<Job> jobs;
        bool keepsInput = false;    // a later job needs its picture
        bool IsEmpty() const { return jobs.empty() && !keepsInput; }
    };

    // rate: of playback, negative in reverse. A change of it or of the output rate, or a Break, restarts the timeline.
    Plan ScheduleOutputFrames(const Z_TIME& time, const Z_VID_PROPS& input, const Z_VID_PROPS& output, double rate);

    void Reset();

private:
    void ResetFrameTiming();
    bool KeepsInputTiming(const Z_TIME& time, const Z_VID_PROPS& input, const Z_VID_PROPS& output) const;
    Z_TIME NormalizeInputTime(Z_TIME time, const Z_VID_PROPS& video);

    struct Fields {
        bool input, output;    // whether pictures have two fields
        bool join;             // each output frame can show two inputs
    };
    bool PlanRateConversion(const Z_TIME& time, const Fields& fields);
    void Add(Picture picture, const Z_TIME& input);
    void AddRepeats(int count, const Z_TIME& input, const Fields& fields);
    Z_TIME SlotAt(double position, const Z_TIME& input) const;
    int64_t SnapTimeToFrameGrid(int64_t time, double duration) const;
    Plan Collect(const Z_TIME& input);

    std::vector<Job> jobs_;    // planned, but not given out
    double outputRate_ = 0, playbackRate_ = 1;
    double duration_ = 0;    // of an output frame

    int64_t base_ = kNoTime;        // the input time that the timeline counts from
    int64_t gridBase_ = kNoTime;    // what its zero is in output time
    int64_t next_ = 0;              // where the next input begins on it
    double position_ = 0;           // where the next output frame begins on it
    int64_t phase_ = 0;             // of the grid
    bool keptTiming_ = false;       // the last input went out with its own duration
    bool convertsRate_ = false;     // the grid is in use, until the next reset
};

}    // namespace nolvaret
