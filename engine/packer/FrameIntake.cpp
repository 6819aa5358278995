#include "packer/FrameIntake.h"

namespace nolvaret {

Z_AV_PROPS FrameIntake::Format() {
    Hold hold(lock_);
    return format_;
}

HRESULT FrameIntake::SetFormat(std::u16string_view, const Z_AV_PROPS& props) {
    Hold hold(lock_);
    format_ = props;
    return S_OK;
}

void FrameIntake::Reset() {
    Hold hold(lock_);
    format_ = {};
}

}    // namespace nolvaret
