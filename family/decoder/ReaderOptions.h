// The options of a media reader: what clients call them, their defaults, and handles that read them while frames pass.
#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "proptree/Option.h"

namespace nolvaret {

namespace reader_options {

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
// Longest waits, ms
inline constexpr Option<double> kOpenFileWait{"open_file.max_wait", 10000.0};
inline constexpr Option<double> kOpenUrlWait{"open_url.max_wait", 10000.0};
inline constexpr Option<double> kReadFileWait{"read_file.max_wait", 3000.0};
inline constexpr Option<double> kReadUrlWait{"read_url.max_wait", 3000.0};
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
// How long a single picture lasts, s: as the client says for this one, or for all
inline constexpr Option<double> kOwnStillDuration{"duration", 0.0};
inline constexpr Option<double> kStillDuration{"img.default_duration", 3600.0};

}    // namespace reader_options

// Any thread may read them. A playback that is left behind may outlive the tree: the handles then give defaults.
class ReaderOptions {
public:
    explicit ReaderOptions(PropertyTree& tree);

    // Takes the options out of an attribute list, which may hold many others. Those that it lacks get their defaults.
    void Replace(std::string_view attributeList);

    // All values as texts, for the options of another process.
    using Pairs = std::vector<std::pair<std::string, std::string>>;
    struct List {
        Pairs own, ffmpeg;
    };
    List ToList();
    void FromList(const List& list);

    // What goes to FFmpeg itself: name and value of everything that was set as "::" + name.
    std::vector<std::pair<std::string, std::string>> FFmpegOptions() const;
    static std::u16string PathOf(const char16_t* name);    // where a property of that name is kept

    double GrabWait() const;         // ms
    double StillDuration() const;    // s

    Bound<std::string> audioTrack, externalAudio, externalAudioTrack, rightEye, captionFile, grabWait;
    Bound<int32_t> videoTrack, program, subtitleTrack;
    Bound<double> externalAudioOffset;
    Bound<double> openFileWait, openUrlWait, readFileWait, readUrlWait;
    Bound<double> fileBufferMin, fileBufferMax, netBufferMin, netBufferMax;
    Bound<bool> netRateControl, mpegTimecode, bytesSeek;
    Bound<double> maxForwardRate, ownStillDuration, stillDuration;

private:
    template <class Use>
    void ForEach(Use&& use);

    const XMLParse::XMLNodePtr root_;
};

}    // namespace nolvaret
