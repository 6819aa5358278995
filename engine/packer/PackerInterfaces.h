// How a reader hands frames to the object that plays them, and how that object steers the reader.
#pragma once
#include "foundation/FrameInterfaces.h"

Z_INTERFACE(IZObject_I, "5F367A21-473F-4AD5-A5C2-428FE0C8E03E")
Z_INTERFACE(IZPacker_I, "4F366A00-473F-4AD5-A5C2-428FE0C8E03E")
Z_INTERFACE(IZReceiver_I, "4F367A10-473F-4AD5-A5C2-428FE0C8E03E")
Z_INTERFACE(IZShowing_I, "0B7D2C4E-9A53-4E1F-8C36-5D21F7A9E604")

struct IZReceiver_I : IUnknown {
    virtual HRESULT ReceiverPutFrame_I(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) = 0;
    // flags & 3: 0 the stream ends, 1 the sender leaves too, 2 and 3 it only leaves.
    virtual HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown* sender, uint32_t flags) = 0;
    // flags: 1 begins a flush, 0 ends it.
    virtual HRESULT ReceiverPutFlush_I(const char16_t* channel, IUnknown* sender, uint32_t flags) = 0;
};

// A receiver that may show frames on a thread of its own, and at another speed.
struct IZShowing_I : IUnknown {
    virtual HRESULT WaitShown_I() = 0;    // until its listeners have what was put
    virtual double ShownRate_I() = 0;     // at which they get it; never negative
};

struct IZObject_I : IUnknown {};    // a base without methods; the same pointer as IZPacker_I

struct IZPacker_I : IZObject_I {
    virtual HRESULT PackerOpen_I(IUnknown* receiver) = 0;
    virtual HRESULT PackerClose_I() = 0;
    virtual HRESULT PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) = 0;    // 0: tells the old one the end
    virtual HRESULT PackerFormatGet_I(Z_VID_PROPS* video, Z_AUD_PROPS* audio) = 0;
    virtual HRESULT PackerReceiverGet_I(eZState* state, IUnknown** receiver) = 0;
    virtual HRESULT Reserved8() { return E_NOTIMPL; }    // keeps the next slots in place
    // From now on only `source` may deliver (null: any sender), and `owner` and `name` go downstream with its frames.
    // flag 0: a single channel of sound is not joined to the pictures.
    virtual HRESULT PackerCurrentSourceSet_I(int32_t flag, IUnknown* owner, IUnknown* source, const char16_t* name) = 0;
    virtual HRESULT PackerFormatSet_I(const char16_t* channel, IUnknown* unused, const Z_AV_PROPS* props) = 0;
    // Another thread is in a receiver with one of its frames, or tells of its end.
    virtual bool PackerIsBusy_I() { return false; }
};
