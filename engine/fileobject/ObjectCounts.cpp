#include "fileobject/ObjectCounts.h"

#include "foundation/FrameRuntime.h"
#include "framework/UsageRecords.h"
#include "platform/system/ComCall.h"
#include "platform/system/Lock.h"

namespace nolvaret {
namespace {

// Changed and published in one step, so that the last number told is the true one.
class Counter {
public:
    explicit Counter(const char* name) : name_(GetCounterPrefix("zfile") + name) {}
    void Add(int change) {
        Hold hold(lock_);
        const int64_t count = count_ += change;
        ComCall([&] { return SideDataSet(nullptr, name_, count); });    // or the next change tells it
    }

private:
    const std::string name_;
    Lock lock_;
    int64_t count_ GUARDED_BY(lock_) = 0;
};

Counter& Open() {
    static Counter& counter = *new Counter(".open");
    return counter;
}
Counter& Total() {
    static Counter& counter = *new Counter(".total");
    return counter;
}

}    // namespace

ObjectCounts::ObjectCounts() { Total().Add(1); }

ObjectCounts::~ObjectCounts() {
    SetOpen(false);
    Total().Add(-1);
}

void ObjectCounts::SetOpen(bool open) {
    if (open_.exchange(open) != open) Open().Add(open ? 1 : -1);
}

}    // namespace nolvaret
