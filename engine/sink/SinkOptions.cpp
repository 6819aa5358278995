/*
 * Writes the sink's options into a property tree and binds members to their keys there. The first
 * three keys are set without a member to read them.
 */
#include "sink/SinkOptions.h"

namespace nolvaret {

using namespace sink_options;

// In the order in which clients list them.
SinkOptions::SinkOptions(PropertyTree& tree) {
    tree.Set(kRateControl.path, kRateControl.declared);
    tree.Set(kDefaultName.path, kDefaultName.declared);
    tree.Set(kExternalAccess.path, kExternalAccess.declared);
    // Set before the binding, so that the key already holds the word when the numeric member is
    // tied to it.
    tree.Set(kAudioMaxDuration.path, kAuto);
    audioMaxDurationMs.Bind(tree, kAudioMaxDuration);
    audioCorrectTime.Bind(tree, kAudioCorrectTime);
    audioDelay.Bind(tree, kAudioDelay);
    videoCorrectTime.Bind(tree, kVideoCorrectTime);
    videoIgnoreTime.Bind(tree, kVideoIgnoreTime);
    audioDisabled.Bind(tree, kAudioDisabled);
    tree.Set(kLiveInput.path, kAuto);
    liveInput.Bind(tree, kLiveInput);
    correctFps.Bind(tree, kCorrectFps);
    seekAudio.Bind(tree, kSeekAudio);
    acceptMjpg.Bind(tree, kAcceptMjpg);
    inputFourCC.Bind(tree, kInputFourCC);
}

}    // namespace nolvaret
