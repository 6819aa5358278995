// What a frame passes on its way out of an object, with the options that each stage reads.
#pragma once
#include <atomic>
#include <optional>

#include "audio/FrameLoudness.h"
#include "output/BoundPictureOptions.h"
#include "output/IZProxyImpl2.h"
#include "output/LatestText.h"
#include "output/OutputStatsState.h"
#include "output/OutsideConverter.h"
#include "output/PluginSound.h"
#include "output/ZCSAnalyzer.h"
#include "transitions/OutputOverlays.h"

namespace nolvaret {

// What a pause shows.
struct HeldPicture {
    int64_t start;    // of its frame
    bool isOnSecondField;
    bool backwards;
};

struct IZProxyImpl2::Stages {
    Stages(PropertyTree& tree, PluginList& plugins);

    Bound<bool> convertInItem, frameSync, frameData, usesConverter, outputEnabled, audioEnabled;
    Bound<int32_t> pauseFields;
    Bound<bool> pauseByReference;
    LatestText audioFilter, videoFilter;
    bool FiltersChanged() { return audioFilter.ChangedSinceGet() || videoFilter.ChangedSinceGet(); }
    std::atomic<int64_t> firstShownOf{-1};    // the picture that a filter made two of; the second one was refused
    BoundPictureOptions picture;
    std::optional<HeldPicture> redrawn;    // in a pause: that frame comes again, with new options
    FrameLoudness loudness;
    OutputOverlays overlays;
    PluginSound pluginSound;    // under the output lock
    OutputStatsState statistics;
    OutsideConverter converter;
    ZCSAnalyzer checksums;
};

}    // namespace nolvaret
