// Keeps the copies of a running engine quiet: the processes that a client forks while it has objects of ours.
//
// Such a copy has none of our threads, and a lock that one of them held stays taken. Its links to decoders and other
// programs are those of the process that is on air, which would suffer for whatever is done with them. So in a copy
// every call is refused, and no object is destroyed. One that then runs another program isn't concerned, and neither is
// one that was forked before the first object was made.
#pragma once
#include <nolvaret/Results.h>

#include <atomic>

namespace nolvaret {

class Forks {
public:
    static HRESULT Watch();    // before an object is made. Z_E_FORKED: we are in a copy
    static bool IsCopy() { return isCopy_.load(std::memory_order_relaxed); }

private:
    inline static std::atomic<bool> isCopy_{false};
};

}    // namespace nolvaret
