// How far a live HLS stream has got, as its playlists tell. While its encoder is dead a web server still has the last
// one, and each new connection would show the same old segments.
#pragma once
#include <algorithm>
#include <atomic>
#include <cstdint>

#include "platform/system/Lock.h"

namespace nolvaret {

// Any thread may call. Times are in ms on the steady clock, which all processes share.
class LiveEdge {
public:
    struct Known {
        int64_t end = 0;      // the number behind the newest segment; 0: there was none
        int64_t since = 0;    // when a playlist has named that first
    };

    // `playsPast`: all that a live playlist still names is wanted.
    explicit LiveEdge(bool playsPast) : playsPast_(playsPast) {}

    // The next playlists are those of a new connection. Its encoder may count from the beginning again.
    void Connect() {
        Hold hold(lock_);
        if (now_.end > 0) before_ = now_;
        now_ = {};
    }
    // `before`: what another reader has seen.
    void GoOnFrom(const Known& before) {
        Hold hold(lock_);
        before_ = before;
    }
    // A playlist that ends with this number was read. `longest`: of its segments.
    void Read(int64_t end, int64_t longest, int64_t time) {
        Hold hold(lock_);
        if (end > now_.end) now_ = {end, end == before_.end ? before_.since : time};
        readAt_ = time;
        longest_ = std::max<int64_t>(longest, 1);
    }

    // An opening behind a stop begins with this segment, as all before it have played; 0: there was none.
    int64_t SeenTo() const {
        Hold hold(lock_);
        return isOpening_ && !playsPast_ ? before_.end : 0;
    }

    Known Newest() const {
        Hold hold(lock_);
        return now_.end > 0 ? now_ : before_;
    }
    // What a player begins with has run out since the newest segment came. Only what was read counts: a buffer may have
    // been full meanwhile.
    bool HasStopped() const {
        Hold hold(lock_);
        return !playsPast_ && now_.end > 0 && readAt_ - now_.since >= kSegmentsToBegin * longest_;
    }
    // One that has stopped can't be opened. Once it was, it may still go on.
    void EndOpening() { isOpening_ = false; }
    bool EndsOpening() const { return isOpening_ && HasStopped(); }

private:
    static constexpr int64_t kSegmentsToBegin = 3;

    const bool playsPast_;
    std::atomic<bool> isOpening_{true};

    mutable Lock lock_;
    Known before_ GUARDED_BY(lock_), now_ GUARDED_BY(lock_);
    int64_t readAt_ GUARDED_BY(lock_) = 0, longest_ GUARDED_BY(lock_) = 1;
};

}    // namespace nolvaret
