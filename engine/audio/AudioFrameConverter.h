// Blocks of interleaved sound from one format into another.
#pragma once
#include <nolvaret/Records.h>
#include <nolvaret/Results.h>

#include <cstdint>
#include <span>
#include <vector>

#include "audio/Resampler.h"
#include "audio/ZChannelsBuffer.h"

namespace nolvaret {

// Width, sample rate and channels, for blocks that follow each other. Another pair of formats, or another scale, starts
// a new stream. One thread at a time.
class AudioFrameConverter {
public:
    void SetTarget(const Z_AUD_PROPS& format) { target_ = format; }

    // Converts to the target format. Returns the source itself when there is nothing to do and `copy` is off, else a
    // block of the converter's own, which the next call overwrites; null on failure. A speed other than 1.0 changes the
    // length: with `resample` the pitch follows, without it samples are left out, or silence comes between them.
    const void* AudioConvertFrame(const Z_AUD_PROPS* source, const void* data, size_t* bytes, bool copy = false,
                                  double speed = 1, bool resample = false);

    // `outputBytes` is the room, then what was written. Without output it gets the room that is needed; too little is
    // E_OUTOFMEMORY. `scale` makes the output longer (0.1 to 10). `map` names the channel that each output channel
    // takes. `mixDown` folds surplus channels into the others, else they are dropped.
    HRESULT ConvertAudio(const Z_AUD_PROPS* source, const Z_AUD_PROPS* destination, const void* data, size_t bytes,
                         void* output, size_t* outputBytes, double scale = 1, std::span<const int> map = {},
                         bool mixDown = true);

private:
    HRESULT ConvertToBlock(const Z_AUD_PROPS& source, const void* data, size_t* bytes, double speed, bool resample);
    void Configure(const Z_AUD_PROPS& source, const Z_AUD_PROPS& destination, double scale);
    size_t ConvertPlanes(const void* data, size_t samples, bool mixDown);
    void FoldInput(int channels);

    Z_AUD_PROPS target_{};
    Z_AUD_PROPS from_{}, to_{}, planes_{};    // what the resampler is made for
    double scale_ = 0;
    Resampler resampler_;
    ZChannelsBuffer input_, converted_;
    std::vector<uint8_t> block_;
};

}    // namespace nolvaret
