// What a client may say about a target. File objects keep it in their node "file" and hand it to the reader.
#pragma once
#include <cstdint>
#include <string>

#include "proptree/Option.h"

namespace nolvaret::target_options {

inline constexpr Option<std::string> kDecoder{"decode", "auto"};    // "ffmpeg" or "dshow"
inline constexpr Option<bool> kOtherDecoderToo{"decode.fallback", false};
// Chosen streams: an index, for sound also a list ("0,1"); -1 is none.
inline constexpr Option<std::string> kAudioTrack{"audio_track", "0"};
inline constexpr Option<int32_t> kVideoTrack{"video_track", 0};
inline constexpr Option<int32_t> kProgram{"ts_program", 0};
inline constexpr Option<int32_t> kSubtitleTrack{"subtitle_track", -1};
// Other files that belong to this one
inline constexpr Option<std::string> kExternalAudio{"external_audio", ""};
inline constexpr Option<double> kExternalAudioOffset{"external_audio_offset", 0.0};    // s
inline constexpr Option<std::string> kExternalAudioTrack{"external_audio_track", "0"};
inline constexpr Option<std::string> kRightEye{"right_eye_video", ""};
inline constexpr Option<std::string> kCaptionFile{"force_cc_file", ""};
inline constexpr Option<std::string> kImageStub{"img_stub", ""};
inline constexpr std::string_view kCompanionFiles[] = {kExternalAudio.path, kRightEye.path, kCaptionFile.path,
                                                       kImageStub.path};
// Longest waits, ms
inline constexpr Option<int32_t> kOpenFileWait{"open_file.max_wait", 10000};
inline constexpr Option<int32_t> kOpenUrlWait{"open_url.max_wait", 10000};
inline constexpr Option<int32_t> kReadFileWait{"read_file.max_wait", 3000};
inline constexpr Option<int32_t> kReadUrlWait{"read_url.max_wait", 3000};
inline constexpr Option<std::string> kGrabWait{"frameget_maxtime", "5000"};    // the default also when empty
// Packets read ahead, s: before the first frame, and at most
inline constexpr Option<double> kFileBufferMin{"file.buffer_min", 0.0};
inline constexpr Option<double> kFileBufferMax{"file.buffer_max", 2.0};
inline constexpr Option<double> kNetBufferMin{"network.buffer_min", 1.0};
inline constexpr Option<double> kNetBufferMax{"network.buffer_max", 10.0};
inline constexpr Option<bool> kNetRateControl{"network.rate_control", true};

inline constexpr Option<double> kMaxForwardRate{"file.max_forward_rate", 4.0};    // above it only key frames
inline constexpr Option<bool> kMpegTimecode{"force_mpeg_tc", false};              // from the MPEG picture headers
inline constexpr Option<bool> kBytesSeek{"bytes_seek", false};                    // for files with wrong times
inline constexpr Undeclared<double> kPrerollIn{"preroll-in", 1.0};                // s
// How long a single picture lasts, s: as the client says for this one, or for all
inline constexpr Option<double> kOwnStillDuration{"duration", 0.0};
inline constexpr Option<double> kStillDuration{"img.default_duration", 3600.0};
inline constexpr Undeclared<int32_t> kStillTone{"img.tone"};

}    // namespace nolvaret::target_options
