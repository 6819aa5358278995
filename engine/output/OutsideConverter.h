// Passes frames through the optional frame converter ("zfconverter"), which may make none, one or several of each.
#pragma once
#include <nolvaret/ComPtr.h>

#include <string>
#include <vector>

#include "foundation/FrameInterfaces.h"
#include "platform/system/Lock.h"

namespace nolvaret {

class PropertyTree;

// Any thread may call. The converter is made for the first frame that needs it, and goes with the first that doesn't.
class OutsideConverter {
public:
    using Frames = std::vector<ComPtr<IZFFrame_I>>;

    explicit OutsideConverter(PropertyTree& options) : options_(options) {}

    // S_OK: what the converter gave was appended to `frames`. S_FALSE: the frame is as the target asks.
    HRESULT SetupConverter(IUnknown* source, const Z_AV_PROPS& target, Frames* frames, bool async, double rate);
    void Release();

private:
    std::string Settings(bool async, double rate) const;

    PropertyTree& options_;
    Lock lock_;    // held for a whole conversion
    ComPtr<IZFrameConverter> converter_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
