// When an item starts by the clock.
#pragma once
#include <nolvaret/Enums.h>
#include <nolvaret/Records.h>

#include <atomic>
#include <cstdint>

#include "proptree/Node.h"

namespace nolvaret {

// A member of the item. Any thread may call. Clients specify a time; the list fills in those of all other items.
class ItemStartTime {
public:
    struct Value {
        eZStartType type = eZST_Off;
        int64_t time = 0;    // a local file time, or 100 ns since midnight: see DateTimeToFileTime

        bool IsScheduled() const { return type == eZST_Auto || type == eZST_Specified; }
    };
    Value Get() const {
        const eZStartType type = type_;
        return {type, type == eZST_Specified ? specified_ : followed_};
    }

    // The time counts only for eZST_Specified; null keeps the one it has. False: it is no time, and nothing has
    // changed.
    bool Set(eZStartType type, const Z_DATETIME* time = nullptr);

    // The time that the items around give it, unless its own is specified. An automatic start needs a specified one
    // before it, and is turned off otherwise. Returns what it was until now.
    Value Follow(int64_t time, bool isAfterSpecified) {
        const Value before = Get();
        followed_.store(time, std::memory_order_relaxed);
        if (eZStartType type = before.type; type == eZST_Auto && !isAfterSpecified)
            type_.compare_exchange_strong(type, eZST_Off);
        return before;
    }

    // The attribute "start_time": "auto", a date and time, or absent. One that can't be read leaves the item without a
    // start time, which is better than none of the film or a wrong hour; then Load gives false.
    void Save(const XMLParse::XMLNodePtr& element) const;
    bool Load(const XMLParse::XMLNodePtr& element, std::string_view attribute = "start_time");

private:
    std::atomic<eZStartType> type_{eZST_Off};
    std::atomic<int64_t> specified_{0}, followed_{0};    // by a client, and by the list: neither overwrites the other
};

}    // namespace nolvaret
