// An ALSA handle that never blocks: what capture and playback have in common.
#pragma once
#include <nolvaret/Records.h>

#include <chrono>
#include <cstdint>
#include <string_view>

#include "platform/sound/SoundDevices.h"

extern "C" {    // the header declares snd_lib_error_set_local outside its own block
#include <alsa/asoundlib.h>
}

namespace nolvaret {

// Keeps ALSA's messages off the host's stderr for a scope, on this thread only.
class QuietAlsa {
public:
    QuietAlsa();
    ~QuietAlsa() { snd_lib_error_set_local(previous_); }
    QuietAlsa(const QuietAlsa&) = delete;
    QuietAlsa& operator=(const QuietAlsa&) = delete;

private:
    snd_local_error_handler_t previous_;
};

struct PcmSetup {
    Z_AUD_PROPS format{};
    std::chrono::microseconds buffer{}, period{};
    std::chrono::microseconds minPeriod{};    // a result only
};

// One thread at a time, inside a QuietAlsa; Interrupt from any.
class Pcm {
public:
    using Clock = std::chrono::steady_clock;

    Pcm();    // throws std::system_error when the process has no descriptor left
    ~Pcm();
    Pcm(const Pcm&) = delete;
    Pcm& operator=(const Pcm&) = delete;

    // Closes the device before it. Z_E_NO_ENTRY for a name that isn't listed, else SOUND_E_NOT_READY. `exact` forbids
    // ALSA's conversions.
    HRESULT Open(std::string_view name, SoundDirection direction, bool exact);
    // Sets the nearest that the device has, and writes that back. The device is then prepared.
    HRESULT Configure(PcmSetup& setup);
    snd_pcm_t* Handle() const { return handle_; }

    // S_OK when the device has data, room or an error to report; Z_E_TIMEOUT; E_ABORT while interrupted.
    HRESULT WaitForDevice(Clock::time_point deadline);
    // False while interrupted.
    bool SleepUntil(Clock::time_point time);

    void Interrupt();    // lasts until Resume
    void Resume();

private:
    HRESULT Wait(Clock::time_point deadline, int deviceDescriptors);

    snd_pcm_t* handle_ = nullptr;
    const int interrupt_;    // an eventfd
};

inline std::chrono::nanoseconds DurationOfSamples(int64_t samples, int rate) {
    return std::chrono::seconds(samples / rate) + std::chrono::nanoseconds(samples % rate * 1'000'000'000 / rate);
}

}    // namespace nolvaret
