// Keeps frames in memory, and gives back the one that is "mdelay.time" seconds older.
#pragma once
#include <deque>

#include "foundation/FrameInterfaces.h"
#include "framework/IZPropsImpl.h"
#include "platform/com/Object.h"
#include "platform/system/Lock.h"
#include "proptree/Option.h"

namespace nolvaret {

// Any thread may call. Age is counted in the frames' durations, so a file that loops goes on without a jump.
class ZDelay final : public ComObject<ZDelay, IZPropsImpl, IZDelay, IZPlugin> {
public:
    using Exposes = Interfaces<IZDelay, IZPlugin, IZProps>;

    ZDelay();

    // ---- IZDelay ----
    HRESULT DelayCheck() override { return S_OK; }
    HRESULT DelayRangeGet(int64_t* first, int64_t* last) override;
    HRESULT DelayClose() override;

    // ---- IZPlugin ----
    // The older frame has the new one's time. Until there is one, the oldest picture stands, with silence. Where
    // "mdelay.buffer_size_mem" (MB) doesn't hold that many, the delay is shorter.
    HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown** newFrame) override;
    HRESULT OnMediaEnd(int64_t, IUnknown*, uint32_t) override { return S_OK; }
    HRESULT OnMediaFlush(int64_t, IUnknown*, uint32_t) override { return DelayClose(); }

private:
    struct Kept {
        ComPtr<IZFFrame_I> frame;
        int64_t start = 0, end = 0;    // on a line without gaps
        int64_t bytes = 0;
    };
    struct Older {
        ComPtr<IZFFrame_I> frame;
        bool isDue = false;    // else it only stands in, and stays in the queue
    };
    Older Exchange(Kept newest);
    void DropOldest() REQUIRES(lock_);

    Bound<double> seconds_;
    Bound<int32_t> megabytes_;

    Lock lock_;
    std::deque<Kept> frames_ GUARDED_BY(lock_);
    int64_t bytes_ GUARDED_BY(lock_) = 0;
};

}    // namespace nolvaret
