// What a frame passes on its way out of an object, with the options that each stage reads.
#pragma once
#include "audio/FrameLoudness.h"
#include "audio/ZExtAudioImpl.h"
#include "output/BoundPictureOptions.h"
#include "output/IZProxyImpl2.h"
#include "output/OutputStatsState.h"
#include "output/OutsideConverter.h"
#include "transitions/OutputOverlays.h"

namespace nolvaret {

// A text option that is copied out of the tree only when it changes. Frames of two items may ask at once.
class LatestText {
public:
    void Bind(PropertyTree& tree, std::string_view path) {
        option_.Bind(tree, Undeclared<std::string>{path}, "object");
    }
    std::string Get() {
        Hold hold(lock_);
        if (option_.Changed(seen_)) text_ = option_.Get();
        return text_;
    }
    bool ChangedSinceGet() {
        Hold hold(lock_);
        uint64_t seen = seen_;
        return option_.Changed(seen);
    }

private:
    Bound<std::string> option_;
    Lock lock_;
    uint64_t seen_ GUARDED_BY(lock_) = 0;
    std::string text_ GUARDED_BY(lock_);
};

struct IZProxyImpl2::Stages {
    Stages(PropertyTree& tree, PluginList& plugins);

    Bound<bool> convertForOwner, frameSync, frameData, eventSync, usesConverter, outputEnabled, audioEnabled;
    Bound<int32_t> pauseFields;
    LatestText audioFilter, videoFilter;
    BoundPictureOptions picture;
    FrameLoudness loudness;
    ZExtAudioImpl externalAudio;
    OutputOverlays overlays;
    OutputStatsState statistics;
    OutsideConverter converter;
};

}    // namespace nolvaret
