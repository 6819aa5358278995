// What a client sets at a player for its preview, to which it is handed on.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "platform/sound/SoundDevices.h"
#include "proptree/Option.h"

namespace nolvaret::preview_options {

inline constexpr Option<std::string> kType{"preview.type", "direct3d"};
inline constexpr Option<bool> kShowCaptions{"preview.show_cc", true};
inline constexpr Option<bool> kDeinterlace{"deinterlace", true};
inline constexpr Option<bool> kDropFrames{"preview.drop_frames", false};
inline constexpr Option<std::string> kCrop{"preview.crop", "0.0%,0.0%,0.0%,0.0%"};
inline constexpr Option<std::string> kAudioChannels{"preview.audio_channels", ""};
inline constexpr Option<bool> kPull{"preview.pull", false};    // it fetches its frames

// Declared by the preview alone
inline constexpr Option<std::string> kMaintainAspect{"maintain_ar", "letter-box"};
inline constexpr Option<std::string> kSoundDevice{"audio_renderer", kDefaultSoundDevice};
inline constexpr std::string_view kSoundDeviceList = "audio_renderer.list";
inline constexpr Option<int32_t> kSoundBufferMs{"audio.buffer_size_msec", 120};

}    // namespace nolvaret::preview_options
