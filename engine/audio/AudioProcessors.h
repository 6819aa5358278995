// The effects that an object's options switch on (takes options).
#pragma once
#include <cstddef>
#include <vector>

#include "audio/AudioEffects.h"
#include "formats/AudioProps.h"
#include "proptree/Option.h"

namespace nolvaret {

// One for each object, which runs it on the thread of its frames. A change of an option counts from the next frame on;
// the state of an effect waits while that is off.
class AudioProcessors {
public:
    static void DeclareOptions(PropertyTree& tree);    // below "audio", before the object plays
    explicit AudioProcessors(PropertyTree& tree);

    // Planes as CCompressor and CDynamicAmplify take them, at most 32. The compressor comes first.
    void AudioProcessorsRun(const Z_AUD_PROPS& format, void* const* planes, size_t samples);
    void Rewind();    // to where the effects were before the last frame, which comes again

private:
    struct Effects {
        std::vector<CCompressor> compressors;    // empty until they are switched on
        std::vector<CDynamicAmplify> amplifiers;
    };

    Bound<bool> compress_;
    Bound<double> attack_, decay_, threshold_, ratio_, gain_;
    Bound<bool> amplify_;
    Bound<int32_t> rise_, hold_, most_;
    Effects effects_, before_;
};

}    // namespace nolvaret
