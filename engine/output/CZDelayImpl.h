// The way to the optional delay engine, which keeps frames and gives back older ones.
#pragma once
#include <string_view>

#include "foundation/FrameInterfaces.h"
#include "proptree/Option.h"

namespace nolvaret {

// There is no such engine: frames pass unchanged, and its options are plain options of the object.
class CZDelayImpl {
public:
    void InitDefaults(PropertyTree& tree);

    // PROPS_E_NOT_MINE: the object sees to the name itself. Without a name all options go to the engine.
    HRESULT ApplyOptions(std::string_view, std::string_view) { return PROPS_E_NOT_MINE; }
    HRESULT PropsGet(std::string_view, BSTR*) { return PROPS_E_NOT_MINE; }

    // S_OK: another frame has taken the place of this one. S_FALSE: it goes on.
    HRESULT ProcessFrame(IUnknown* sender, ComPtr<IZFFrame_I>* frame);
    void Flush(IUnknown*, uint32_t) {}
    void Notify(IUnknown*, uint32_t) {}
    void Close() {}

private:
    Bound<bool> enabled_, livePreview_;
};

}    // namespace nolvaret
