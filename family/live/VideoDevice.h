// Decoded pictures of a camera, or of a signal that FFmpeg draws in real time.
#pragma once
#include <nolvaret/Results.h>

#include <string>
#include <vector>

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

inline constexpr HRESULT LIVE_E_NOT_READY = HRESULT(0x80070015);

// For one thread at a time.
class VideoDevice {
public:
    enum class Kind { Camera, Drawn };

    // The paths of the V4L2 devices that capture. REGDB_E_CLASSNOTREG: no libavdevice.
    static HRESULT ListCameras(std::vector<std::string>* paths);

    // `address` is a listed path, or a filter graph of our own: never a client's text. Z_E_BUSY; E_ACCESSDENIED;
    // REGDB_E_CLASSNOTREG; else LIVE_E_NOT_READY.
    HRESULT Open(Kind kind, const std::string& address);
    AVRational Rate() const { return rate_; }

    // Waits for a frame's time at most. S_FALSE: no picture yet. A failure: the device has ended or gone. The picture's
    // pts is by the device's clock, in 100 ns.
    HRESULT Read(PicturePtr* picture);

private:
    HRESULT OpenDecoder();

    MediaFilePtr device_;
    CodecPtr decoder_;
    AVRational rate_{25, 1};
};

}    // namespace nolvaret
