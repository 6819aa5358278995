// Records from one sound device. The owner's thread calls Read in a loop:
//
//   SoundPacket packet;
//   HRESULT hr = capture->Read(packet, 200ms);    // E_ABORT: the end; after any other failure: read on
#pragma once
#include <nolvaret/Records.h>

#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "platform/sound/SoundDevices.h"

namespace nolvaret {

class Pcm;

// The device gives the nearest that it has. A field of 0 or less (bits: 0) takes its default.
struct CaptureRequest {
    Z_AUD_PROPS format{};                  // 48 kHz, 2 channels, 16 bits
    std::chrono::milliseconds buffer{};    // 100 ms
    std::chrono::milliseconds period{};    // 10 ms: the length of a packet
    bool exclusive = false;                // the device's own formats only, without ALSA's conversions
};

// What the device agreed to.
struct CaptureInfo {
    Z_AUD_PROPS format{};
    std::chrono::microseconds buffer{}, period{}, minPeriod{}, defaultPeriod{};
    std::chrono::microseconds latency{};    // from a sample's recording to its packet, when the reader keeps up
};

struct SoundPacket {
    std::span<const uint8_t> bytes;                // interleaved; valid until the next Read
    int samples = 0;                               // per channel
    int64_t position = 0;                          // of the first sample since the start, lost ones counted
    std::chrono::steady_clock::time_point time;    // when the first sample was recorded
    bool discontinuity = false;                    // samples were lost before it
};

class SoundCapture {
public:
    // Z_E_NO_ENTRY for a name that isn't listed, SOUND_E_NOT_READY for a device that doesn't open.
    static HRESULT Open(std::string_view name, const CaptureRequest& request, std::unique_ptr<SoundCapture>& capture);
    ~SoundCapture();

    const CaptureInfo& Info() const { return info_; }    // any thread

    // Waits for the next packet; the first call starts the device. One thread at a time.
    // Z_E_TIMEOUT: nothing came. SOUND_E_NOT_READY: the device can't start, or has gone; later calls open it again once
    // it is back. E_ABORT: Stop was called.
    HRESULT Read(SoundPacket& packet, std::chrono::milliseconds timeout);

    // Any thread. Ends a Read that waits and all later ones.
    void Stop();

private:
    using Clock = std::chrono::steady_clock;

    SoundCapture(std::unique_ptr<Pcm> pcm, std::string_view name, bool exact, const CaptureInfo& info);
    HRESULT Reopen(Clock::time_point deadline);
    HRESULT ReadDevice(SoundPacket& packet, Clock::time_point deadline);
    Clock::time_point EarliestNextPacket() const;
    SoundPacket MakePacket(int samples);

    const std::unique_ptr<Pcm> pcm_;
    const std::string name_;
    const bool exact_;
    const CaptureInfo info_;
    const int packetSamples_;
    std::vector<uint8_t> bytes_;
    std::optional<Clock::time_point> lost_;    // the device has gone: when it failed last
    Clock::time_point started_{};
    Clock::time_point lastEnd_{};    // of the packet before
    int64_t received_ = 0, position_ = 0;
    bool overrun_ = false;
};

}    // namespace nolvaret
