// Fits the picture of a frame into a target format: one frame in, one out.
#pragma once
#include <nolvaret/Frames.h>

#include "platform/com/Object.h"

namespace nolvaret {

// Times, rate, interlacing, sound and attachments stay, and of the settings only "scaling_quality" counts: the player's
// own conversion follows and does the rest, and would else apply the playback rate twice. No state; any thread.
class ZFrameConverter final : public ComObject<ZFrameConverter, IZFrameConverter> {
public:
    using Exposes = Interfaces<IZFrameConverter>;

    // S_FALSE and no result without a source: nothing is ever still to come.
    HRESULT Convert(int32_t, IZFFrame* source, const Z_AV_PROPS* target, IZFFrame** result, int32_t* stillToCome,
                    const char16_t* settings) override;
};

}    // namespace nolvaret
