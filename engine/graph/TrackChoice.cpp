#include "graph/TrackChoice.h"

#include <algorithm>

#include "foundation/TextTools.h"
#include "graph/GraphOptions.h"

namespace nolvaret {

namespace {

using namespace graph_options;
using XMLParse::XMLNodePtr;
using PinNames = std::vector<std::string>;

// No name has the empty text.
bool Has(std::string_view name, std::string_view text) { return !text.empty() && FindNoCase(name, text) != name.npos; }

std::optional<int> FindPid(const PinNames& pins, std::string_view pid) {
    const auto found = std::find_if(pins.begin(), pins.end(), [&](const std::string& name) { return Has(name, pid); });
    return found == pins.end() ? std::nullopt : std::optional(static_cast<int>(found - pins.begin()));
}

// Of the program's pins the one with the pid, or without a pid the one with that number; else its first.
std::optional<int> FindInProgram(const PinNames& pins, std::string_view program, std::string_view pid, int track) {
    std::optional<int> chosen;
    int number = 0;
    for (size_t index = 0; index < pins.size(); ++index) {
        if (!Has(pins[index], program)) continue;
        const bool isWanted = pid.empty() ? number++ == track : Has(pins[index], pid);
        if (isWanted || !chosen) chosen = static_cast<int>(index);
    }
    return chosen;
}

// Names are like "Video PID 256 (Pr 1)". Unless a program is asked for, it is that of the chosen pictures.
void ChooseInTransportStream(const XMLNodePtr& options, const PinNames& video, const PinNames& audio, int* videoTrack,
                             int* audioTrack) {
    std::string program = ReadOption(options, kProgram);
    const std::string videoPid = ReadOption(options, kVideoPid);
    const std::string audioPid = ReadOption(options, kAudioPid);
    if (!program.empty()) {
        *videoTrack = FindInProgram(video, program, videoPid, *videoTrack).value_or(0);
    } else if (!video.empty()) {
        const int last = static_cast<int>(video.size()) - 1;
        *videoTrack = videoPid.empty() ? std::clamp(*videoTrack, 0, last) : FindPid(video, videoPid).value_or(last);
        const std::string& name = video[static_cast<size_t>(*videoTrack)];
        program = name.substr(std::min(FindNoCase(name, "pr"), name.size()));
    }
    std::optional<int> sound = FindPid(audio, audioPid);    // of any program
    if (!sound) sound = FindInProgram(audio, program, audioPid, *audioTrack);
    *audioTrack = sound.value_or(*audioTrack);

    std::string names;
    for (const PinNames* pins : {&video, &audio})
        for (const std::string& name : *pins) names += (names.empty() ? "" : "|") + name;
    if (Has(names, "PID") || Has(names, "Pr")) SetNodeAttribute(options, kPinNames, names);
}

}    // namespace

TrackChoice ChooseTracks(const XMLNodePtr& options, const PinNames& videoPins, const PinNames& audioPins) {
    const auto videoCount = static_cast<int32_t>(videoPins.size()), audioCount = static_cast<int32_t>(audioPins.size());
    SetNodeAttribute(options, kAudioTracks, audioCount);
    SetNodeAttribute(options, kVideoTracks, videoCount);
    int video = ReadOption(options, kVideoTrack), audio = ReadOption(options, kAudioTrack);
    if (Has(GetNodeAttribute(options, kFileType, ""), "TS"))
        ChooseInTransportStream(options, videoPins, audioPins, &video, &audio);

    TrackChoice choice{static_cast<size_t>(std::max(std::min(video, videoCount - 1), 0))};
    const bool wantsAll = audio < 0 || ReadOption(options, kAllAudioTracks);
    if (!wantsAll || audioCount < 2) choice.audio = static_cast<size_t>(std::max(std::min(audio, audioCount - 1), 0));
    return choice;
}

}    // namespace nolvaret
