// How items, breaks and nested lists report to what holds them.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Interfaces.h>

#include <string_view>

#include "foundation/FrameInterfaces.h"

Z_INTERFACE(IZContainer_I, "7F366177-473F-4AD5-A5C2-428FE0C8E03E")
Z_INTERFACE(IZContainerItem_I, "7F366178-473F-4AD5-A5C2-428FE0C8E03E")

// Items, breaks and nested lists report to what holds them. The item is an IZItem, or a nested list.
struct IZContainer_I : IUnknown {
    virtual HRESULT ItemChanged_I(IUnknown* item) = 0;
    virtual HRESULT ItemSkipped_I(IUnknown* item) = 0;    // or not any more
    virtual HRESULT ItemPosSet_I(IUnknown* item, double position, double preroll) = 0;
    virtual HRESULT ItemRateChanged_I(IUnknown* item, double rate) = 0;
    virtual HRESULT ItemPlay_I(IUnknown* item, bool byClock) = 0;
    // News for the item, before it takes them. S_FALSE: it shows them itself. Else it can't, since its list has ended
    // on air: what follows that list has got them, or E_ABORT.
    virtual HRESULT NewsSet_I(IUnknown* item, const char16_t* path, const char16_t* params) = 0;
    virtual HRESULT ContainerGet_I(IZContainer_I** outer) = 0;    // what holds this one; null when nothing does
    virtual bool IsClocked_I() = 0;    // frames leave the outermost list at their time, not as fast as they can
    // A frame is to be mixed with one of another film: see IZAudioImpl::KeepHeardTracks. The lists around count, too.
    virtual void HeardTracksKeep_I(const void* leaving, nolvaret::ComPtr<IZFFrame_I>* frame) = 0;
    // A break was opened, or has been removed: it is closed unless the list needs its object.
    virtual HRESULT BreakUnneeded_I(IUnknown* item, int32_t hasLeft) = 0;
    // What the item is to show needs the port of that target, and it is in use. True: what comes later has left it.
    virtual bool PortNeeded_I(IUnknown* item, std::string_view target) = 0;
};

struct IZContainerItem_I : IUnknown {    // a playlist that plays inside an item
    virtual HRESULT ContainerSet_I(IZContainer_I* container) = 0;
    // One item gives it up. If that was the last one in its container, it belongs to the `heir` from now on; null: it
    // is by itself again. S_FALSE: others in its container still have it.
    virtual HRESULT ContainerLeave_I(IZContainer_I* heir) = 0;
    virtual HRESULT LengthsLearn_I(int32_t waits) = 0;    // see FilmLengths::LearnLength
};
