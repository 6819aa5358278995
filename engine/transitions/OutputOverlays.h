// The last changes to an object's frame before it leaves: overlays, then the client's plug-ins.
#pragma once
#include <array>

#include "foundation/FrameInterfaces.h"
#include "foundation/TimeStats.h"
#include "framework/PluginList.h"
#include "proptree/Option.h"

namespace nolvaret {

// For one frame at a time. No lock is held while a plug-in runs.
class OutputOverlays {
public:
    OutputOverlays(PropertyTree& tree, PluginList& plugins);

    // `result` is the frame itself, or the one that took its place. Plug-ins see `sender` as the frame's origin. After
    // one that fails the frame goes on as it was before. S_FALSE: there is no plug-in.
    HRESULT ApplyOverlaysAndPlugins(IUnknown* sender, IZFFrame_I* frame, IZFFrame_I** result);
    std::array<bool, 3> Chosen() const { return {timecode_.Get(), levelBars_.Get(), waveform_.Get()}; }

private:
    struct Pass;

    ComPtr<IZFFrame_I> DrawOverlays(IZFFrame_I* frame);
    void ShowStatistics();

    PropertyTree& tree_;
    PluginList& plugins_;
    Bound<bool> workInPlace_, timecode_, levelBars_, waveform_;
    ZAverageTime duration_;
};

}    // namespace nolvaret
