// Which output frames an input frame becomes, and when each of them is due. Only times and formats, no pictures.
#pragma once
#include <nolvaret/Records.h>

#include <vector>

#include "foundation/RefTime.h"

namespace nolvaret {

// Puts the inputs one after another onto a line of their own, and over it a grid of output frames. Slower output leaves
// inputs out, faster output repeats them. One for each stream, for one thread at a time.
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

    // rate: of playback, negative when it runs backwards. Another one, another output rate or a break begin a new line.
    Plan ScheduleOutputFrames(const Z_TIME& time, const Z_VID_PROPS& input, const Z_VID_PROPS& output, double rate);

    void Reset();

private:
    void ResetFrameTiming();
    bool FollowsInput(const Z_TIME& time, const Z_VID_PROPS& input, const Z_VID_PROPS& output) const;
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

    int64_t base_ = kNoTime;        // the input time that the line counts from
    int64_t gridBase_ = kNoTime;    // what its zero is in output time
    int64_t next_ = 0;              // where the next input begins on it
    double position_ = 0;           // where the next output frame begins on it
    int64_t phase_ = 0;             // of the grid
    bool followsInput_ = false;     // the last frame kept its length
    bool converts_ = false;         // and from now on none does
};

}    // namespace nolvaret
