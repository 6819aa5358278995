#include "output/FramePlanner.h"

#include <algorithm>
#include <cmath>

#include "formats/FrameDuration.h"
#include "formats/VideoFormats.h"
#include "output/FrameTimes.h"
#include "packer/FrameFlags.h"

namespace nolvaret {
namespace {

using namespace frame_times;

constexpr int64_t kTolerance = kMillisecond;       // times this close are the same
constexpr int64_t kShortest = 2 * kMillisecond;    // a shorter input gets the duration of its rate
constexpr double kEarly = 0.333;                   // how much of a slot an input may come before it
constexpr double kFieldPairRate = 40;              // progressive pictures above this rate become fields

// A pause on the last frame of the media.
bool IsHeldLast(uint32_t flags) { return (flags & eZFF_Last) && IsPauseRepeat(flags); }

bool HasFields(const Z_VID_PROPS& video) {
    return video.eInterlace != eZI_Progressive && video.eInterlace != eZI_Default;
}

int64_t NominalDuration(double rate) { return rate == 0 || rate == 1 ? kFallbackDuration : RoundToInt64(1e7 / rate); }

}    // namespace

void FramePlanner::Reset() {
    jobs_.clear();
    ResetFrameTiming();
}

void FramePlanner::ResetFrameTiming() {
    base_ = gridBase_ = kNoTime;
    position_ = 0;
    phase_ = 0;
    keptTiming_ = convertsRate_ = false;
}

FramePlanner::Plan FramePlanner::ScheduleOutputFrames(const Z_TIME& time, const Z_VID_PROPS& input,
                                                      const Z_VID_PROPS& output, double rate) {
    if (output.dblRate != outputRate_ || rate != playbackRate_ ||
        (LeavesTimeline(time.eFFlags) && !IsHeldLast(time.eFFlags)))
        Reset();
    outputRate_ = output.dblRate;
    playbackRate_ = rate;
    duration_ = FrameDurationFromRate(output.dblRate, 0);

    const bool keepsTiming = KeepsInputTiming(time, input, output);
    Z_TIME span = NormalizeInputTime(time, input);
    const int64_t gridBase = gridBase_;
    const auto shift = [](Z_TIME* moved, int64_t by) {
        moved->rtStartTime += by;
        moved->rtEndTime += by;
    };
    if (keepsTiming) {
        position_ = static_cast<double>(span.rtEndTime);
        shift(&span, gridBase);
        jobs_.push_back({Picture::Whole, span});
        keptTiming_ = true;
        return Collect(time);
    }
    if (keptTiming_) {
        position_ = static_cast<double>(span.rtStartTime);
        phase_ = span.rtStartTime % std::max<int64_t>(RoundToInt64(duration_), 1);
    }
    const bool join = input.dblRate > kFieldPairRate && !HasFields(input) && HasFields(output) && rate == 1;
    for (Job& job : jobs_) shift(&job.time, -gridBase);
    const bool isReady = PlanRateConversion(span, {HasFields(input), HasFields(output), join});
    for (Job& job : jobs_) shift(&job.time, gridBase);
    keptTiming_ = false;
    convertsRate_ = true;
    return isReady ? Collect(time) : Plan{};
}

// Frames that already have the output's rate keep their lengths.
bool FramePlanner::KeepsInputTiming(const Z_TIME& time, const Z_VID_PROPS& input, const Z_VID_PROPS& output) const {
    if (!IsVideoPropsDefined(&output) || output.dblRate <= 0) return true;
    const int64_t difference = time.rtEndTime - time.rtStartTime - FpsToFrameDuration(input.dblRate, 0);
    return !convertsRate_ && std::abs(output.dblRate - input.dblRate) <= 0.001 && std::abs(difference) <= kTolerance &&
           std::abs(playbackRate_) == 1 && !(time.eFFlags & eZFF_Live);
}

// The input's span on the planner's timeline, scaled by the playback rate.
Z_TIME FramePlanner::NormalizeInputTime(Z_TIME time, const Z_VID_PROPS& video) {
    const bool isHeldLast = IsHeldLast(time.eFFlags);
    if (isHeldLast) time.eFFlags &= ~eZFF_Pause;

    if (base_ != kNoTime && !LeavesTimeline(time.eFFlags)) {
        // A gap or an overlap becomes part of the frame. Repeats of a held one all have the same time.
        time.rtEndTime = isHeldLast ? next_ + time.rtEndTime - time.rtStartTime : time.rtEndTime - base_;
        time.rtStartTime = next_;
    } else {
        base_ = gridBase_ = time.rtStartTime;
        if (const double length = FrameDurationFromRate(video.dblRate, 0); length > 0) {
            const int64_t tolerance = base_ < 0 ? -kTolerance : kTolerance;
            gridBase_ = RoundToInt64(std::trunc(static_cast<double>(base_ + tolerance) / length) * length);
        }
        position_ = 0;
        time.rtStartTime = 0;
        time.rtEndTime -= base_;
        if (!LeavesTimeline(time.eFFlags)) time.eFFlags = WithBreak(time.eFFlags);
    }
    if (time.rtEndTime <= time.rtStartTime + kShortest)
        time.rtEndTime = time.rtStartTime + NominalDuration(video.dblRate);
    next_ = time.rtEndTime;

    if (const double speed = std::abs(playbackRate_); speed != 0 && speed != 1) {
        time.rtStartTime = RoundToInt64(static_cast<double>(time.rtStartTime) / speed);
        time.rtEndTime = RoundToInt64(static_cast<double>(time.rtEndTime) / speed);
    }
    return time;
}

int64_t FramePlanner::SnapTimeToFrameGrid(int64_t time, double duration) const {
    const double slot = std::trunc(static_cast<double>(time - phase_) / duration + kEarly);
    return RoundToInt64(slot * duration) + phase_;
}

Z_TIME FramePlanner::SlotAt(double position, const Z_TIME& input) const {
    Z_TIME slot = input;
    slot.rtStartTime = RoundToInt64(position);
    slot.rtEndTime = RoundToInt64(position + duration_);
    if (StartsStretch(slot.eFFlags)) slot.eFFlags &= ~eZFF_Break;
    return slot;
}

void FramePlanner::Add(Picture picture, const Z_TIME& input) {
    jobs_.push_back({picture, SlotAt(position_, input)});
    position_ += duration_;
}

void FramePlanner::AddRepeats(int count, const Z_TIME& input, const Fields& fields) {
    for (int i = 0; i < count; ++i) {
        const bool isLast = i == count - 1;
        Add(fields.input            ? i < count / 2 ? Picture::FirstField : Picture::SecondField
            : isLast && fields.join ? Picture::Joined
                                    : Picture::Whole,
            input);
    }
}

// Plans from the next free slot up to where the next input is expected. Returns whether that is reached.
bool FramePlanner::PlanRateConversion(const Z_TIME& time, const Fields& fields) {
    if (position_ + duration_ < static_cast<double>(time.rtStartTime)) {
        ResetFrameTiming();
        return false;
    }
    const Z_TIME slot = SlotAt(position_, time);
    const int64_t arrival = SnapTimeToFrameGrid(time.rtStartTime, duration_);
    // How many slots later than the slot after this one the next input belongs.
    const int64_t late = SnapTimeToFrameGrid(time.rtEndTime, duration_) - slot.rtEndTime;
    const int repeats = static_cast<int>(std::lround(static_cast<double>(late) / duration_)) + 1;
    const Picture one = fields.input && !fields.output ? Picture::FirstField : Picture::Whole;
    const bool isWaiting = !jobs_.empty();    // for its second field

    if (std::abs(arrival - slot.rtStartTime) < kTolerance) {
        if (isWaiting) jobs_.push_back({Picture::Joined, SlotAt(position_ - duration_, time)});
        if (std::abs(late) <= kTolerance)
            Add(one, time);
        else if (late < 0)
            Add(fields.join && !isWaiting ? Picture::Joined : Picture::Whole, time);
        else
            AddRepeats(repeats, time, fields);
    } else if (arrival < slot.rtStartTime) {    // in a slot that is taken
        if (isWaiting &&
            jobs_.front().time.rtStartTime < SnapTimeToFrameGrid(time.rtStartTime, duration_ / 2) + kTolerance)
            jobs_.push_back({Picture::Joined, slot});
        const int64_t overlap = std::min(time.rtEndTime, slot.rtEndTime) - std::max(time.rtStartTime, slot.rtStartTime);
        if (std::abs(late) <= kTolerance || (late < 0 && jobs_.empty() && overlap > kTolerance))
            Add(one, time);
        else if (late > 0)
            AddRepeats(repeats, time, fields);
    }
    if (jobs_.empty()) return false;
    if (StartsStretch(time.eFFlags)) jobs_.front().time.eFFlags = WithBreak(jobs_.front().time.eFFlags);
    return static_cast<double>(time.rtEndTime + kTolerance) <= position_ + duration_;
}

// Gives out what was planned. An unfinished joined frame takes its second field from whatever input comes next; if it
// is alone it waits for that.
FramePlanner::Plan FramePlanner::Collect(const Z_TIME& input) {
    Plan plan;
    Job& first = jobs_.front();
    // No break where the input has none.
    if (!LeavesTimeline(input.eFFlags) && StartsStretch(first.time.eFFlags) &&
        std::abs(first.time.rtStartTime - input.rtStartTime) < kTolerance)
        first.time.eFFlags &= ~eZFF_Break;

    plan.keepsInput = jobs_.size() == 1 && first.picture == Picture::Joined;
    if (plan.keepsInput) return plan;
    bool isHalf = false;
    for (const Job& job : jobs_) {
        if (isHalf) {
            isHalf = false;
            continue;
        }
        isHalf = job.picture == Picture::Joined;
        plan.jobs.push_back(job);
    }
    jobs_.clear();
    if (isHalf) plan.jobs.back().picture = Picture::Whole;
    for (size_t i = 0; i + 1 < plan.jobs.size(); ++i) plan.jobs[i].time.eFFlags &= ~eZFF_Last;
    return plan;
}

}    // namespace nolvaret
