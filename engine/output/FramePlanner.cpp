#include "output/FramePlanner.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "formats/FrameDuration.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameFlags.h"
#include "output/FrameTimes.h"

namespace nolvaret {
namespace {

using namespace frame_times;

constexpr int64_t kTolerance = kMillisecond;       // times this close are the same
constexpr int64_t kShortest = 2 * kMillisecond;    // a shorter input gets the duration of its rate
constexpr int64_t kLongestGap = 100'000'000;       // a longer one between two inputs is damage, and isn't filled
constexpr double kLongest = 60.0 * kSecond;        // that an input lasts in the output, whatever it says
constexpr double kFewPictures = 0.1;               // fewer come twice or not at all: the others keep both their fields
constexpr double kSameRate = 0.005;                // 29.97 and 30 are one rate, 24 and 25 are two
constexpr double kMostAside = 0.75;                // of a frame: a picture that is shown for one may lie so far off
constexpr int kTurnsToBelieve = 3;                 // a single step aside by a field makes two

// A pause on the last frame of the media.
bool IsHeldLast(uint32_t flags) { return (flags & eZFF_Last) && IsPauseRepeat(flags); }

bool HasFields(const Z_VID_PROPS& video) {
    return video.eInterlace != eZI_Progressive && video.eInterlace != eZI_Default;
}

int64_t NominalDuration(double rate) { return rate <= 1 ? kFallbackDuration : RoundToInt64(1e7 / rate); }

double SpeedOf(double rate) { return rate == 0 ? 1 : std::abs(rate); }

// By how much there are more or fewer pictures than output frames.
double RateChange(const Z_VID_PROPS& input, const Z_VID_PROPS& output, double rate) {
    return std::abs(input.dblRate * SpeedOf(rate) / output.dblRate - 1);
}

}    // namespace

FramePlanner::Plan FramePlanner::ScheduleOutputFrames(const Z_TIME& time, const Z_VID_PROPS& input,
                                                      const Z_VID_PROPS& output, double rate, bool follows) {
    Plan plan;
    if (follows) GoOnAt(time.rtStartTime);
    const bool isHeld = IsPauseRepeat(time.eFFlags), leaves = !follows && LeavesTimeline(time.eFFlags);
    if (timeline_ == Timeline::None || (leaves && !IsHeldLast(time.eFFlags)) ||
        (timeline_ == Timeline::Stands && !isHeld)) {
        if (std::optional<Job> kept = FinishKept()) plan.jobs.push_back(*kept);
        plan.endsStretch = true;
        Restart(time, input);
    }
    timeline_ = isHeld ? Timeline::Stands : Timeline::Runs;
    const double begin = Advance(time, input, rate);
    plan.end = base_ + RoundToInt64(next_);
    plan.fillsLast = EndOfLast() <= plan.end + kTimesRounding;

    const size_t before = plan.jobs.size();
    const bool isTelecined = HasFields(output) && IsTelecined(next_ - begin, output);
    if (!isTelecined && TakesEachInput(input, output, rate)) {
        const double length = FrameDurationFromRate(output.dblRate, next_ - begin);
        plan.jobs.push_back({Picture::Whole, Slot(position_, position_ + length, time)});
        position_ += length;
    } else {
        // 24 pictures are shown for 2, 3, 2, 3 fields; of 60 fields every sixth is left out for 50.
        const double change = RateChange(input, output, rate);
        const bool joins = isTelecined || (HasFields(output) &&
                                           (HasFields(input) ? !isHeld && change > kFewPictures : change > kSameRate));
        PlanRateConversion(time, input, output, begin, joins, &plan);
    }
    if (StartsStretch(time.eFFlags)) {
        Job* first = plan.jobs.size() > before ? &plan.jobs[before] : kept_ ? &*kept_ : nullptr;
        if (first) first->time.eFFlags = WithBreak(first->time.eFFlags);
    }
    if (time.eFFlags & eZFF_Last) {
        if (std::optional<Job> kept = FinishKept()) {
            if (std::exchange(plan.keepsInput, false))
                kept->picture = kept->ofKeptSecond ? Picture::SecondField : Picture::Whole;
            plan.jobs.push_back(*kept);
        }
        plan.endsFrame = plan.jobs.size() == before;
        if (!plan.endsFrame) plan.jobs.back().time.eFFlags |= eZFF_Last;
    }
    return plan;
}

void FramePlanner::GoOnAt(int64_t start) {
    const int64_t jump = start - std::exchange(inputEnd_, start);
    base_ += jump;
    if (!kept_) return;
    kept_->time.rtStartTime += jump;
    kept_->time.rtEndTime += jump;
}

std::optional<FramePlanner::Job> FramePlanner::FinishKept() {
    std::optional<Job> kept = std::exchange(kept_, {});
    if (kept) kept->picture = Picture::Kept;
    return kept;
}

// Pictures at the output's own rate go out one for one, though their times are uneven or step aside. One comes twice or
// not at all when they have moved further than that, and then they lie near the frames again.
bool FramePlanner::TakesEachInput(const Z_VID_PROPS& input, const Z_VID_PROPS& output, double rate) const {
    if (!IsVideoPropsDefined(&output) || output.dblRate <= 0) return true;
    const double length = FrameDurationFromRate(output.dblRate, 0);
    return !kept_ && RateChange(input, output, rate) < kSameRate && FitsOneFrame(length);
}

// Whether the input may be shown for just the next output frame.
bool FramePlanner::FitsOneFrame(double length) const {
    return std::abs(position_ + length - next_) < kMostAside * length;
}

// A film on a DVD says that it has the rate of television, while its pictures last for two and three fields in turn.
bool FramePlanner::IsTelecined(double length, const Z_VID_PROPS& output) {
    const double frame = FrameDurationFromRate(output.dblRate, 0);
    const auto [shorter, longer] = std::minmax({std::exchange(lastLength_, length), length});
    const bool isInTurn = std::abs(shorter - frame) < kTolerance && std::abs(longer - 1.5 * frame) < kTolerance;
    turns_ = isInTurn ? turns_ + 1 : 0;
    return turns_ >= kTurnsToBelieve;
}

// The output begins at the frame in which the input's time lies.
void FramePlanner::Restart(const Z_TIME& time, const Z_VID_PROPS& video) {
    base_ = inputEnd_ = time.rtStartTime;
    if (const double length = FrameDurationFromRate(video.dblRate, 0); length > 0) {
        const int64_t tolerance = base_ < 0 ? -kTolerance : kTolerance;
        base_ = RoundToInt64(std::trunc(static_cast<double>(base_ + tolerance) / length) * length);
    }
    next_ = position_ = 0;
    lastExtra_ = 0;
}

// Puts the input behind the one before, and returns where it begins.
double FramePlanner::Advance(const Z_TIME& time, const Z_VID_PROPS& video, double rate) {
    const int64_t own = time.rtEndTime - time.rtStartTime;
    // A gap or an overlap becomes part of the frame. Repeats of a held one all have the same time, and in reverse the
    // next one ends where this one begins.
    const bool isAlone = IsHeldLast(time.eFFlags) || (time.eFFlags & eZFF_Reverse);
    int64_t length = isAlone ? own : time.rtEndTime - inputEnd_;
    if (length > own + kLongestGap) length = own;
    const bool isUsable = length > kShortest;
    if (!isUsable) length = NominalDuration(video.dblRate);
    inputEnd_ = isUsable ? time.rtEndTime : inputEnd_ + length;
    return std::exchange(next_, next_ + std::min(static_cast<double>(length) / SpeedOf(rate), kLongest));
}

// An output frame at this place on the timeline.
Z_TIME FramePlanner::Slot(double start, double end, const Z_TIME& input) const {
    Z_TIME slot = input;
    slot.rtStartTime = base_ + RoundToInt64(start);
    slot.rtEndTime = base_ + RoundToInt64(end);
    slot.eFFlags = WithoutBreak(slot.eFFlags);
    slot.eFFlags &= ~eZFF_Last;
    return slot;
}

// Plans the output frames to whose beginning no later picture is nearer. joins: each of their fields shows the picture
// that is nearest to itself, and each field of an interlaced input is a picture of its own.
void FramePlanner::PlanRateConversion(const Z_TIME& time, const Z_VID_PROPS& input, const Z_VID_PROPS& output,
                                      double begin, bool joins, Plan* plan) {
    const double duration = FrameDurationFromRate(output.dblRate, 0);
    const bool splits = HasFields(input) && !HasFields(output);
    const bool mixesFields = joins && HasFields(input);
    const double middle = (begin + next_) / 2;
    const double shownFor = joins ? duration / 2 : duration,
                 lasts = splits || mixesFields ? middle - begin : next_ - begin;
    const double reach = std::min(shownFor, lasts) / 2 + kTolerance / 10;
    const auto isBefore = [reach](double place, double end) { return place + reach < end; };

    if (kept_) {
        const double second = static_cast<double>(kept_->time.rtStartTime - base_) + duration / 2;
        if (isBefore(second, next_)) {
            plan->jobs.push_back(
                {Picture::Joined, kept_->time, kept_->ofKeptSecond, mixesFields && !isBefore(second, middle)});
            kept_.reset();
        }
    }
    // Also between fields a picture that comes again shows first one of its own, then the other: 1 1 2 2, not 1 2 1 2.
    const bool byFields = splits || mixesFields || (HasFields(input) && isBefore(position_ + duration, next_));
    int count = 0;
    while (isBefore(position_ + count * duration, next_)) ++count;
    if (!joins && count != 1) {
        // Uneven times: an even film has pictures that come again or some that are left out, never both.
        if ((count - 1) * lastExtra_ < 0 && FitsOneFrame(duration))
            count = 1;
        else
            lastExtra_ = count - 1;
    }
    for (; !kept_ && count > 0; --count) {
        const bool isFirst = isBefore(position_, middle);
        const bool hasBoth = mixesFields && isFirst && !isBefore(position_ + shownFor, middle);
        const Job job{!byFields || hasBoth ? Picture::Whole
                      : isFirst            ? Picture::FirstField
                                           : Picture::SecondField,
                      Slot(position_, position_ + duration, time)};
        if (joins && !isBefore(position_ + shownFor, next_)) {
            kept_ = job;
            kept_->ofKeptSecond = mixesFields && !isFirst;
            plan->keepsInput = true;
        } else {
            plan->jobs.push_back(job);
        }
        position_ += duration;
    }
}

}    // namespace nolvaret
