// When an item starts by the clock.
#pragma once
#include <nolvaret/Enums.h>
#include <nolvaret/Records.h>

#include <atomic>
#include <cstdint>
#include <optional>

#include "foundation/RefTime.h"
#include "playlist/History.h"
#include "proptree/Node.h"

namespace nolvaret {

// A member of the item. Any thread may call. Clients specify a time; the list fills in those of all other items. An
// automatic start rests while no specified one stands before it.
class ItemStartTime {
public:
    struct Value {
        eZStartType type = eZST_Off;
        int64_t time = 0;                  // a local file time, or 100 ns since midnight: see DateTimeToFileTime
        std::optional<bool> isSecond{};    // see ParseDateTimeText
    };
    Value Get() const {
        const eZStartType type = type_;
        return type == eZST_Specified
                   ? Value{type, specified_, isByZone_ ? std::optional<bool>(isSecond_) : std::nullopt}
                   : Value{type, followed_};
    }

    // The time counts only for eZST_Specified; null keeps the one that a client has given, else the list's. False: it
    // is no time, and nothing has changed.
    bool Set(eZStartType type, const Z_DATETIME* time = nullptr, std::optional<bool> isSecond = {});

    // The specified time from which the others count; kNoTime: there is none.
    struct Leader {
        int64_t time = kNoTime;
        bool isSecond = false;    // see ClockTimeAfter

        bool operator==(const Leader&) const = default;
    };
    Leader AsLeader() const { return {Get().time, isSecond_}; }

    // The time at which the list comes to it, counted from that. Returns what it was until now.
    int64_t Follow(int64_t time, Leader leader) {
        const int64_t before = Followed();
        followed_.store(time, std::memory_order_relaxed);
        leaderTime_.store(leader.time, std::memory_order_relaxed);
        leaderIsSecond_.store(leader.isSecond, std::memory_order_relaxed);
        return before;
    }
    int64_t Followed() const { return followed_.load(std::memory_order_relaxed); }
    Leader ItsLeader() const {
        return {leaderTime_.load(std::memory_order_relaxed), leaderIsSecond_.load(std::memory_order_relaxed)};
    }

    // The time for which the item has begun last: its own that was still to come, or had just passed.
    void BeginFor(int64_t time) {
        if (begunFor_.exchange(time) != time) usedUpAt_ = 0;
    }
    bool HasBegunAheadOf(int64_t time) const { return begunFor_ >= time; }
    // A client has begun it ahead of that time, which counts no more: see PlayControl::MarkBegun. An automatic one
    // moves with others.
    void UseUp(int64_t time) {
        BeginFor(time);
        usedUpAt_ = History::Now();
    }
    std::optional<History::Moment> UsedUp(int64_t time) const {    // none: it still counts
        return begunFor_ == time && usedUpAt_ > 0 ? std::optional<History::Moment>(usedUpAt_) : std::nullopt;
    }
    // That time has come.
    void Come() {
        usedUpAt_ = 0;
        cameAt_ = History::Now();
    }
    History::Moment CameAt() const { return cameAt_; }

    // What the clock shows so long after the start.
    int64_t OnClock(int64_t afterStart) const;

    // The attribute "start_time": "auto", a date and time, or absent. One that can't be read leaves the item without a
    // start time, which is better than none of the film or a wrong hour; then Load gives false.
    void Save(const XMLParse::XMLNodePtr& element) const;
    bool Load(const XMLParse::XMLNodePtr& element, std::string_view attribute = "start_time");

private:
    std::atomic<eZStartType> type_{eZST_Off};
    std::atomic<bool> isSecond_{false}, leaderIsSecond_{false};    // see ClockTimeAfter
    std::atomic<bool> isByZone_{false};                            // a client has said which
    std::atomic<int64_t> specified_{kNoTime}, followed_{0};        // by a client, and by the list: each keeps its own
    std::atomic<int64_t> leaderTime_{kNoTime};
    std::atomic<int64_t> begunFor_{kNoTime};
    std::atomic<History::Moment> usedUpAt_{0}, cameAt_{0};
};

}    // namespace nolvaret
