// The sound of a live source, cut to its pictures.
#pragma once
#include <nolvaret/Records.h>

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "platform/sound/SoundCapture.h"

namespace nolvaret {

// For one thread at a time. Silent until it is told otherwise, and while its device is away.
class LiveSound {
public:
    HRESULT Capture(std::string_view device);    // fails as SoundCapture::Open does
    void PlayTone() { playsTone_ = true; }       // 1 kHz at -20 dB

    const Z_AUD_PROPS& Format() const { return format_; }

    // The sound from the last call's end up to this time. Camera and card have clocks of their own: what is missing is
    // silence, and of too much the oldest goes.
    const std::vector<uint8_t>& TakeUntil(int64_t time);

private:
    void MakeTone();
    void ReadDevice();
    void TakeCaptured();

    Z_AUD_PROPS format_{2, 48000, 16, 0};
    bool playsTone_ = false;
    std::unique_ptr<SoundCapture> capture_;
    std::vector<uint8_t> captured_;    // not yet taken
    std::vector<uint8_t> taken_;
    int64_t position_ = 0;    // in samples
};

}    // namespace nolvaret
