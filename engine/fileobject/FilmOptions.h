// What is said about a target in its options, and for how long that holds: for the target alone, for its film, or for
// whatever the object plays.
#pragma once
#include <string_view>

#include "proptree/Node.h"

namespace nolvaret {

// About the object, whatever that plays.
inline constexpr std::string_view kOfTheObject[] = {"loop", "eof_stop"};

// About one film: its streams, the files that belong to it, and what corrects it. What interrupts that film, or follows
// it, is another one. FFmpeg's own options are said about one film too.
inline constexpr std::string_view kOfTheFilm[] = {"video_track",
                                                  "audio_track",
                                                  "subtitle_track",
                                                  "ts_program",
                                                  "external_audio",
                                                  "external_audio_offset",
                                                  "external_audio_track",
                                                  "right_eye_video",
                                                  "force_cc_file",
                                                  "video-track",
                                                  "audio-track",
                                                  "program",
                                                  "video-pid",
                                                  "audio-pid",
                                                  "audio.disabled",
                                                  "img_stub",
                                                  "interlace",
                                                  "aspect_ratio",
                                                  "format_3d"};

// A client's parameters: FFmpeg's own options, whose names begin with "::", become attributes like all others.
void KeepFFmpegOptions(XMLParse::CoXMLNode& params);

// How a target comes that takes over the options of the present one.
struct Heir {
    bool isOtherFilm;    // beside the present one, and not in its place
    bool replaces;       // at its position
    bool hasLength;      // one that its client gives, as a still; that of a film is found
    bool Keeps(std::string_view option) const;
};
void RemoveForeign(const XMLParse::XMLNodePtr& options, const Heir& heir);
// What has changed between two looks at the present target's options is meant for its heir too.
void KeepChanges(const XMLParse::XMLNodePtr& before, const XMLParse::XMLNodePtr& now,
                 const XMLParse::XMLNodePtr& options, const Heir& heir);

// In and out point and duration in seconds, where they are given as texts or timecodes: at a rate that the client
// names, and once the target is open at that of its reader.
void ResolveTimes(const XMLParse::XMLNodePtr& options, double rate);
void ResolveTimes(const XMLParse::XMLNodePtr& options, IUnknown* reader);

// By which the picture at that place comes later in a film's new version: where the film's range is given in timecodes,
// it goes on at the same one.
double HowFarMoved(IUnknown* old, IUnknown* fresh, const XMLParse::XMLNodePtr& options, double place);

}    // namespace nolvaret
