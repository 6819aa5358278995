// The options of a media reader, with handles that read them while frames pass.
#pragma once
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "packer/TargetOptions.h"

namespace nolvaret {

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
    Bound<int32_t> openFileWait, openUrlWait, readFileWait, readUrlWait;    // ms
    Bound<double> externalAudioOffset;
    Bound<double> fileBufferMin, fileBufferMax, netBufferMin, netBufferMax;
    Bound<bool> netRateControl, mpegTimecode, bytesSeek;
    Bound<double> maxForwardRate, ownStillDuration, stillDuration;

private:
    template <class Use>
    void ForEach(Use&& use);

    const XMLParse::XMLNodePtr root_;
};

// The numbers of the sound tracks that a list names; an empty one means the first.
std::vector<int> ParseTracks(const std::string& list);

}    // namespace nolvaret
