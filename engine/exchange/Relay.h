// What a list asks about an item that plays another object by its name, or a stream.
#pragma once
#include <nolvaret/ComPtr.h>

Z_INTERFACE(IZRelay_I, "7C1E94B3-50DA-4E67-8F2B-A936D40C71E5")

// Of the reader, and of the file object around it.
struct IZRelay_I : IUnknown {
    // For how long the sender has been silent, and all that had come is over, 100 ns; kEndOfTime: it has ended. 0: this
    // plays something else.
    // Any thread may ask; it never waits.
    virtual int64_t SilenceGet_I() = 0;
    // The sender has been closed, released or killed. One that has only ended, or hangs, keeps its name.
    virtual bool HasLostSender_I() = 0;
};
