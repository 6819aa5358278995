#include "family/decoder/FilmPlace.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "formats/VideoFormats.h"

namespace nolvaret {
namespace {

constexpr double kMaxReverseRate = 2.0;               // above it only key frames
constexpr int64_t kBehindAllEnds = kEndOfTime / 2;    // behind every end, with room to count on

}    // namespace

void FilmPlace::Open(const Z_VID_PROPS& format) { hasFields_ = GetFieldOrder(&format) != 0; }

// ---- How it plays ----

bool FilmPlace::IsHighSpeed() const {
    return rate_ < 0 ? -rate_ > kMaxReverseRate : rate_ > std::max(1.0, options_->maxForwardRate.Get());
}

bool FilmPlace::SetRate(double rate) {
    const bool wasReverse = IsReverse(), readKeysOnly = keysOnly_;
    rate_ = rate;
    keysOnly_ = IsHighSpeed();
    return wasReverse != IsReverse() || readKeysOnly != keysOnly_;
}

SeekTarget FilmPlace::Turn() {
    const bool isShown = last_.isShown, isReverse = IsReverse();
    SeekTarget next{isReverse ? last_.start : last_.end, 0, isReverse, keysOnly_, true};
    // Between two fields the picture turns round in itself: its neighbour alone would leave out a field.
    const bool comesAgain = isShown && hasFields_ && !keysOnly_ && last_.direction == (isReverse ? 1 : -1);
    if (!isShown || comesAgain) {
        next.time = isShown ? last_.start : last_.from.time;
        next.isNeighbour = false;
    }
    GoTo(next);
    last_.isShown = isShown;    // it may turn once more before the next one comes
    return next;
}

// ---- Positions ----

SeekTarget FilmPlace::TargetAt(double seconds, double lead) const {
    SeekTarget target{ToRefTime(seconds), ToRefTime(std::max(0.0, lead)), IsReverse(), keysOnly_, false};
    if (seconds < 0) target.time = IsReverse() ? kBehindAllEnds : 0;
    target.time = std::min(target.time, kBehindAllEnds);
    return target;
}

SeekTarget FilmPlace::GoTo(const SeekTarget& target) {
    ++stretch_;
    last_.from = target;
    last_.isShown = mustTurn_ = false;
    return target;
}

bool FilmPlace::MaySkip(const SeekTarget& target) const {
    const SeekTarget& from = last_.from;
    return !target.isReverse && !target.keysOnly && !mustTurn_ && !from.isReverse && !from.keysOnly;
}

void FilmPlace::SkipTo(const SeekTarget& target) { GoTo(target); }

double FilmPlace::NextPosition() const {
    const int64_t before = std::max<int64_t>(last_.start - 2 * kEarly, 0);
    return ToSeconds(!last_.isShown ? last_.from.time : IsReverse() ? before : last_.end);
}

// ---- The frame that is being put ----

void FilmPlace::Put(const ReadyFrame& frame) {
    const bool isSought = !last_.isShown && !last_.from.isNeighbour;
    const int direction = keysOnly_ ? 0 : IsReverse() ? -1 : 1;
    put_ = Out{frame.start, frame.end, direction, !keysOnly_ || isSought};
}

SeekTarget FilmPlace::Begin(const SeekTarget& target, Way way) {
    put_->way = way;
    put_->wayTo = stretch_;
    return target;
}

std::optional<SeekTarget> FilmPlace::TurnAhead() {
    if (!put_) return {};
    if (!put_->turnedAt) put_->turnedAt = last_;
    // At high speed it was to last for those that were left out behind it. Where a client has jumped they are to come.
    if (put_->isExact && put_->direction == 0 && !keysOnly_ && !IsReverse()) put_->end = put_->start + 2 * kEarly;
    last_ = put_->held ? *put_->held : Place{{}, true, put_->start, put_->end, put_->direction};
    return Begin(Turn(), Way::Turned);
}

// A pause shows both fields by itself: then the picture needn't come again for a turn, also for one just before it.
std::optional<SeekTarget> FilmPlace::Hold() {
    if (!put_) return {};
    put_->isInPause = true;
    if (put_->held) return {};
    const bool comesAgain = IsOnWay(Way::Turned) && !last_.from.isNeighbour;
    put_->direction = 0;
    return comesAgain ? TurnAhead() : std::nullopt;
}

void FilmPlace::HoldBefore(int64_t distance, int64_t length) {
    if (put_) put_->held = Place{{}, true, put_->start - distance, put_->start - distance + length};
}

// Behind the pause only key frames come again.
std::optional<SeekTarget> FilmPlace::Step(bool isSought) {
    if (!put_) return {};
    put_->isInPause = true;
    if (!keysOnly_ || mustTurn_ || isSought) return {};
    keysOnly_ = false;
    // At high speed it also lasts for those that are left out behind it.
    if (!IsReverse()) put_->end = put_->start + 2 * kEarly;
    if (!IsReverse() && put_->held) put_->held->end = put_->held->start + 2 * kEarly;
    return TurnAhead();
}

void FilmPlace::Show() {
    if (put_) put_->isShown = true;
}

bool FilmPlace::Follows(uint64_t stretch) {
    if (!put_ || !put_->held) return true;
    if (stretch != stretch_ || put_->isShown) return false;
    put_->held.reset();
    return true;
}

std::optional<SeekTarget> FilmPlace::FindExact() {
    if (!put_ || std::exchange(put_->isExact, true)) return {};
    const int64_t start = put_->held ? put_->held->start : put_->start;
    return Begin(GoTo({.time = start, .isReverse = IsReverse(), .keysOnly = keysOnly_}), Way::Exact);
}

// One that wasn't taken is no picture to go on from, unless it was shown and comes again.
FilmPlace::Back FilmPlace::TakeBack(const ReadyFrame& frame, uint64_t stretch, ReceiverAnswer answer) {
    const bool isTaken = answer != ReceiverAnswer::NotTaken;
    const bool hasTurned = put_ && IsOnWay(Way::Turned);
    const std::optional<Out> put = std::exchange(put_, std::nullopt);
    if (put && put->held && put->isShown && (hasTurned || stretch == stretch_))
        return {Outcome::IsStale, GoTo({.time = put->held->start, .isReverse = IsReverse(), .keysOnly = keysOnly_})};
    if (hasTurned) {
        if (put->held) return {Outcome::IsStale};
        if (!isTaken && put->isShown) return {Outcome::ComesAgain};
        if (isTaken || (frame.isLast && put->isInPause)) return {Outcome::HasBeenSeen};
        last_ = *put->turnedAt;
        mustTurn_ = true;
        return {Outcome::IsStale};
    }
    if (stretch != stretch_) return {Outcome::IsStale};
    // A pause at the end shows the last frame and refuses it all the same.
    const bool passesPause = put && !put->isInPause;
    if (isTaken || (mustTurn_ && frame.isLast && !passesPause))
        last_ = {last_.from, true, frame.start, frame.end, put ? put->direction : 0};
    if (answer == ReceiverAnswer::Taken && passesPause && !frame.isLast && !keysOnly_ && IsHighSpeed())
        keysOnly_ = mustTurn_ = true;    // the pause in which all were read is over
    return {Outcome::Counts};
}

}    // namespace nolvaret
