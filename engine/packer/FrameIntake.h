// What comes into a packer: the formats of its source channels, and one frame for the way out from what they bring.
#pragma once
#include <string_view>

#include "packer/PackerInterfaces.h"
#include "platform/system/Lock.h"

namespace nolvaret {

class FrameIntake {
public:
    // The packer's own format, all zero until the first frame.
    Z_AV_PROPS Format();
    HRESULT SetFormat(std::u16string_view channel, const Z_AV_PROPS& props);
    void Reset();

private:
    Lock lock_;
    Z_AV_PROPS format_ GUARDED_BY(lock_){};
};

}    // namespace nolvaret
