// Whether the object of an item stands at its start, ready to go on air.
#pragma once
#include <atomic>
#include <functional>
#include <mutex>

#include "foundation/RefTime.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Part of the object's record. Its next pass may be prepared on one thread while another one needs it at once: then
// only one of them seeks it to its start, and neither does when it is on air already.
class ItemCue {
public:
    bool ToStart(const std::function<void()>& seek);    // false: it is on air, or was seeked
    // For a file that has just been opened. Ignored unless Changes() is still what it was before the opening: the item
    // may have been on air meanwhile.
    void MarkAtStart(uint64_t changesBefore = 0);
    uint64_t Changes();
    bool IsAtStart();
    bool IsSeeked();
    bool IsInUse();      // on air, or seeked: it isn't sent to its start
    void MarkMoved();    // its start is elsewhere now, or it has left it: the next ToStart seeks
    // If it stood at its start: it has been closed, and a list may have been on its way there; or what waits was made
    // for another speed.
    void MarkStale();
    void MarkSeeked();    // this pass begins at a position that was asked for: ToStart leaves it there
    // The same for a nested list that has chosen it itself: it also comes back there from a transition.
    void MarkSentItself();
    void MarkOnAir();
    void MarkOffAir();    // if it was on air

    // Off air it has given pictures to a transition, from this time on. It takes no lock.
    void LeaveAt(int64_t time) { leftAt_ = time; }
    bool HasLeft() const { return leftAt_ != kNoTime; }    // and hasn't gone back there
    // It is to go on from another time, where a client has sent it meanwhile.
    void SendTo(int64_t time);
    bool IsSent() const { return sentTo_ != kNoTime; }
    // It is to go on with those, or from there, unless it has been seeked since.
    void ToWhereLeft(const std::function<void(int64_t time)>& seek);

private:
    enum State { Anywhere, GoingToStart, AtStart, Seeked, OnAir };
    void SetState(State state) REQUIRES(lock_);
    void MoveTo(State state) REQUIRES(lock_);

    // Until no other thread seeks the object, but for a second at most: a nested list tells its handlers of a seek, and
    // these may wait for this thread.
    std::unique_lock<std::recursive_mutex> AwaitSeeks();

    std::recursive_mutex seeks_;    // before the lock, which is free during a seek
    Lock lock_;
    State state_ GUARDED_BY(lock_) = Anywhere;
    uint64_t changes_ GUARDED_BY(lock_) = 0;
    std::atomic<int64_t> leftAt_{kNoTime}, sentTo_{kNoTime};
};

}    // namespace nolvaret
