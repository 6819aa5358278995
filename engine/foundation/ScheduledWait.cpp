#include "foundation/ScheduledWait.h"

#include <pthread.h>
#include <sched.h>

#include <algorithm>

#include "foundation/Clock.h"
#include "foundation/DateTime.h"

namespace nolvaret {
namespace {

// Ahead of ordinary threads while it lives. Where that isn't allowed the thread goes on as it is.
class RaisedPriority {
public:
    RaisedPriority() {
        pthread_getschedparam(pthread_self(), &policy_, &before_);
        sched_param raised{};
        raised.sched_priority = sched_get_priority_min(SCHED_RR);
        raised_ = pthread_setschedparam(pthread_self(), SCHED_RR, &raised) == 0;
    }
    ~RaisedPriority() {
        if (raised_) pthread_setschedparam(pthread_self(), policy_, &before_);
    }

private:
    int policy_ = SCHED_OTHER;
    sched_param before_{};
    bool raised_;
};

}    // namespace

bool WaitUntilDue(ThreadControl& thread, int64_t due) {
    int64_t remaining = std::min(due - GetLocalFileTime(), kSecond);
    if (remaining <= 0) return thread.Runs();
    RaisedPriority priority;
    UsePreciseWaits();
    return thread.Sleep(remaining);
}

}    // namespace nolvaret
