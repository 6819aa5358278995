/*
 * Keeps track of where an item's object stands, so that preparing it and putting it on air don't
 * both seek it. Seeks take turns through one mutex, while a second lock guards the state and is
 * released during the seek itself. Other threads can therefore change the state meanwhile, and
 * ToStart looks at it again afterwards. Times for transitions are kept beside the state.
 */
#include "playlist/ItemCue.h"

#include <chrono>

#include "platform/system/Thread.h"

namespace nolvaret {

std::unique_lock<std::recursive_mutex> ItemCue::AwaitSeeks() {
    const auto latest = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    std::unique_lock turn(seeks_, std::defer_lock);
    // After a second the caller goes on without the turn, so the returned lock may not be held.
    TryUntil([&] { return turn.try_lock(); }, [&] { return std::chrono::steady_clock::now() > latest; });
    return turn;
}

void ItemCue::SetState(State state) {
    state_ = state;
    ++changes_;
    // A new state drops both times; MoveTo and SendTo put back what must survive.
    leftAt_ = sentTo_ = kNoTime;
}

uint64_t ItemCue::Changes() {
    Hold hold(lock_);
    return changes_;
}

bool ItemCue::IsAtStart() {
    Hold hold(lock_);
    return state_ == AtStart;
}

bool ItemCue::IsSeeked() {
    Hold hold(lock_);
    return state_ == Seeked;
}

bool ItemCue::IsInUse() {
    Hold hold(lock_);
    return state_ == Seeked || state_ == OnAir;
}

bool ItemCue::ToStart(const std::function<void()>& seek) {
    const auto turn = AwaitSeeks();
    Hold hold(lock_);
    if (state_ != Anywhere) return state_ == AtStart;
    SetState(GoingToStart);
    hold.unlock();
    seek();
    hold.lock();
    // A change during the seek wins, such as going on air. Anywhere still returns true, and the
    // next call seeks again.
    if (state_ == GoingToStart) SetState(AtStart);
    return state_ == AtStart || state_ == Anywhere;
}

void ItemCue::MarkAtStart(uint64_t changesBefore) {
    Hold hold(lock_);
    if (state_ == Anywhere && changes_ == changesBefore) SetState(AtStart);
}

void ItemCue::MoveTo(State state) {
    if (state_ == OnAir) return;
    const int64_t leftAt = leftAt_, sentTo = sentTo_;    // what has faded out goes on there all the same
    SetState(state);
    leftAt_ = leftAt;
    sentTo_ = sentTo;
}

void ItemCue::MarkMoved() {
    Hold hold(lock_);
    MoveTo(Anywhere);
}

void ItemCue::MarkSentItself() {
    Hold hold(lock_);
    MoveTo(Seeked);
}

void ItemCue::MarkStale() {
    Hold hold(lock_);
    if (state_ == AtStart || state_ == GoingToStart) SetState(Anywhere);
}

void ItemCue::MarkSeeked() {
    const auto turn = AwaitSeeks();
    Hold hold(lock_);
    if (state_ != OnAir) SetState(Seeked);
}

void ItemCue::SendTo(int64_t time) {
    Hold hold(lock_);
    SetState(Seeked);
    sentTo_ = time;
}

void ItemCue::ToWhereLeft(const std::function<void(int64_t time)>& seek) {
    const auto turn = AwaitSeeks();
    Hold hold(lock_);
    // Taken out together, so each serves once; a time that was sent goes before the one left.
    const int64_t leftAt = leftAt_.exchange(kNoTime), sentTo = sentTo_.exchange(kNoTime);
    hold.unlock();
    if (const int64_t time = sentTo == kNoTime ? leftAt : sentTo; time != kNoTime) seek(time);
}

void ItemCue::MarkOnAir() {
    Hold hold(lock_);
    SetState(OnAir);
}

void ItemCue::MarkOffAir() {
    Hold hold(lock_);
    if (state_ == OnAir) SetState(Anywhere);
}

}    // namespace nolvaret
