// The newest frame of an object, as ObjectFrameGet hands it out.
#pragma once
#include <nolvaret/ComPtr.h>

#include <condition_variable>

#include "foundation/FrameInterfaces.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Any thread may call.
class LastFrame {
public:
    void Set(IUnknown* frame);    // what is no frame changes nothing
    void Clear();

    // `params`: "max_wait" for a first frame in ms, "field", "pixel_format". Z_E_TIMEOUT: none came.
    HRESULT Get(IZFrame** frame, const char16_t* params);

private:
    ComPtr<IZFFrame_I> Wait(int32_t maxWaitMs);

    Lock lock_;
    std::condition_variable_any came_;
    ComPtr<IZFFrame_I> frame_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
