// The names of the sound devices. Only these are ever opened: an ALSA name can run a shell command, and names come from
// playlist files too.
#pragma once
#include <nolvaret/Results.h>

#include <string>
#include <string_view>
#include <vector>

namespace nolvaret {

enum class SoundDirection { Capture, Playback };

// These two are valid without being listed. An empty name means the default too.
inline constexpr std::string_view kDefaultSoundDevice = "default";
inline constexpr std::string_view kLoopbackSoundDevice = "PC Sounds (Loopback)";    // capture: what the machine plays

inline constexpr HRESULT SOUND_E_NOT_READY = HRESULT(0x80070015);    // the device doesn't open, or has gone

// ALSA's names, each once. Reads the configuration anew, which takes milliseconds. Any thread.
std::vector<std::string> ListSoundDevices(SoundDirection direction);

}    // namespace nolvaret
