// Channel order, gain and loudness of whole frames, as an object's options ask for them (takes frames and options).
#pragma once
#include <nolvaret/Frames.h>

#include <memory>
#include <string>
#include <vector>

#include "audio/ZEbur128.h"
#include "proptree/Option.h"

namespace nolvaret {

// Writes the meter's values into the frame's record, as those of its original and of its output sound.
HRESULT MeasureFrameLoudness(ZEbur128& meter, IZFFrame* frame);

// One for each object, which runs it on the thread of its frames. The meter starts with the first frame that is
// measured, and lives as long as the object.
class FrameLoudness {
public:
    explicit FrameLoudness(PropertyTree& tree);    // the options are below "object"

    // What was changed, kRemapped and kGained together; -1 for an object that is no frame. `measure` is off for an
    // object that feeds another one, which measures then.
    enum Change : int { kRemapped = 1, kGained = 2 };
    int UpdateR128Meter(IUnknown* frame, bool measure);
    bool TreatsChannelsAlike() const;    // any thread
    bool HasNewOptions() const;          // since the last frame

private:
    int ApplyAudioChannelsAndGain(IZFFrame* frame);

    Bound<std::string> channels_, gain_;
    Bound<bool> enabled_;
    uint64_t channelsSeen_ = 0, gainSeen_ = 0;
    std::u16string map_;
    bool hasGain_ = false;
    std::vector<double> gains_;    // dB
    std::unique_ptr<ZEbur128> meter_;
};

}    // namespace nolvaret
