#pragma once
#include <nolvaret/Interfaces.h>

Z_INTERFACE(IZSinkDS, "82503DDF-C56C-4AB9-BBC8-63F4F1A93CF2")

struct IZSinkDS : IUnknown {
    // A null sender is the sink itself.
    virtual HRESULT ReceiverSet(IUnknown* receiver, IUnknown* sender, int32_t allowProxy) = 0;
};
