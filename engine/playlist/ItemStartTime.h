// When an item starts by the clock.
#pragma once
#include <nolvaret/Enums.h>
#include <nolvaret/Records.h>

#include <cstdint>

#include "platform/system/Lock.h"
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
    Value Get() const;

    // The time counts only for eZST_Specified; null keeps the one it has.
    void Set(eZStartType type, const Z_DATETIME* time = nullptr);

    // The time that the items around give it, unless its own is specified. An automatic start needs a specified one
    // before it, and is turned off otherwise. Returns what it was until now.
    Value Follow(int64_t time, bool isAfterSpecified);

    // The attribute "start_time": "auto", a date and time, or absent.
    void Save(const XMLParse::XMLNodePtr& element) const;
    void Load(const XMLParse::XMLNodePtr& element);

private:
    mutable Lock lock_;
    Value value_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
