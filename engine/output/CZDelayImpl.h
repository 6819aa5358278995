// Passes a file object's frames through the optional delay engine, which keeps them and gives back older ones.
#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <string_view>

#include "foundation/AutoObj.h"
#include "foundation/FrameInterfaces.h"
#include "proptree/Option.h"

namespace nolvaret {

// Frames come on one thread at a time; everything else from any. Without an engine, as in the item of a list, frames
// pass unchanged, "mdelay.enabled" falls back to false, and the engine's options are plain options of the object.
class CZDelayImpl {
public:
    // `showLive` gets each frame before it is delayed, with "mdelay.live_preview".
    void InitDefaults(PropertyTree& tree, std::function<void(IZFFrame_I*)> showLive);
    void CreateDelayObject();    // a missing class leaves us without an engine

    // The engine's answer, if it is one of its options. An empty path hands all its options to the engine.
    std::optional<HRESULT> ApplyOptions(std::string_view path, std::string_view value);
    std::optional<HRESULT> PropsGet(std::string_view path, BSTR* value);

    // True while the preview gets the undelayed frames, and so must not get the delayed ones.
    bool IsEnabled() const { return enabled_.Get() && livePreview_.Get(); }

    // S_OK: `frame` was replaced by the delayed one. S_FALSE: it goes on unchanged.
    HRESULT ProcessFrame(IUnknown* sender, ComPtr<IZFFrame_I>* frame);
    void Flush(IUnknown* sender, uint32_t flags);
    void Notify(IUnknown* sender, uint32_t flags);    // the end of the file
    void Close();

private:
    class Worker;

    std::shared_ptr<Worker> EnsureWorker(IZPlugin* engine);
    void StopAndRelease();

    PropertyTree* tree_ = nullptr;
    std::function<void(IZFFrame_I*)> showLive_;
    Bound<bool> enabled_, livePreview_, async_;
    CAutoObj<IZDelay> engine_;

    Lock lock_;
    std::shared_ptr<Worker> worker_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
