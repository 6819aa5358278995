// The options that steer the building of a graph, and what the builder reports among them. They stand in the reader's
// own node, beside the sink's (sink/SinkOptions.h); a key that is named by a four-character code or a wave tag lists
// the decoders for that code.
#pragma once
#include <string>
#include <string_view>

#include "proptree/OptionAccess.h"

namespace nolvaret::graph_options {

// A missing text differs from an empty one here, so these have no default.
inline constexpr std::string_view kFileType = "file-type";    // a name of the table of types
inline constexpr std::string_view kSplitter = "splitter", kDvSplitter = "dv-splitter";    // preference lists
inline constexpr std::string_view kVideoDecoder = "videodecoder", kAudioDecoder = "audiodecoder";

// Whether the table's list for a stream's code or tag is tried before the general one.
inline constexpr Undeclared<bool> kFccFirst{"fcc-first", true}, kTagFirst{"tag-first", true};

inline constexpr Undeclared<int32_t> kVideoTrack{"video-track", 0};
inline constexpr Undeclared<int32_t> kAudioTrack{"audio-track", 0};    // below 0: all
inline constexpr Undeclared<bool> kAllAudioTracks{"MultichannelAudio", false};
// Texts that are looked for in the pin names of a transport stream.
inline constexpr Undeclared<std::string> kProgram{"program", ""}, kVideoPid{"video-pid", ""},
    kAudioPid{"audio-pid", ""};

// For a pin that captures MJPEG: the sink decodes it, or the first of two foreign filters may.
inline constexpr Undeclared<bool> kMjpegInSink{"mjpg.mfdecoder", false}, kMjpegFirstDecoder{"mjpg.bmd_decoder", false};

inline constexpr Option<bool> kRegisterGraph{"register-graph", true, false};    // among the running objects

// Written by the builder. The last: the names of a transport stream's pins.
inline constexpr std::string_view kVideoTracks = "video-tracks", kAudioTracks = "audio-tracks", kPinNames = "pmt";

}    // namespace nolvaret::graph_options
