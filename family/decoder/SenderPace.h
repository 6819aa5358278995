// Tells a film that is sent as fast as the network allows from a feed, which comes as fast as it plays.
#pragma once
#include <algorithm>
#include <cstdint>
#include <optional>

#include "foundation/RefTime.h"

namespace nolvaret {

// Many feeds begin with some seconds at once, so only what came last counts. All times are in 100 ns.
class SenderPace {
public:
    SenderPace() = default;
    // `window`: at least so much of the stream is looked at, as soon as it's there.
    SenderPace(int64_t start, int64_t now, int64_t window) : window_(window), before_{start, now}, last_{start, now} {}

    void Add(int64_t time, int64_t now) {
        newest_ = std::max(newest_, time);
        if (newest_ - last_.time < window_) return;
        before_ = last_;
        last_ = {newest_, now};
    }
    // Its sender has to wait for us from now on, so nothing more can be learned.
    void HoldUp(int64_t now) { Settle(IsLive(now)); }
    void Settle(bool isLive) {
        if (!settled_) settled_ = isLive;
    }
    bool IsSettled() const { return settled_.has_value(); }
    bool IsLive(int64_t now) const {
        if (settled_) return *settled_;
        return newest_ == kNoTime || newest_ - before_.time < 3 * (now - before_.cameAt) / 2;
    }

private:
    struct Mark {
        int64_t time = 0, cameAt = 0;
    };
    int64_t window_ = 0;
    Mark before_, last_;
    int64_t newest_ = kNoTime;
    std::optional<bool> settled_;
};

}    // namespace nolvaret
