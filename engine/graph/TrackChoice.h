// Which of a splitter's picture and sound streams are played.
#pragma once
#include <optional>
#include <string>
#include <vector>

#include "proptree/Node.h"

namespace nolvaret {

struct TrackChoice {
    size_t video = 0;                 // below the number of pins, if there are any
    std::optional<size_t> audio{};    // nothing: all of them
};

// By "video-track", "audio-track" and "MultichannelAudio"; in a transport stream also by what "program", "video-pid"
// and "audio-pid" find in the names of the pins. Writes "video-tracks", "audio-tracks" and, of a transport stream,
// "pmt".
TrackChoice ChooseTracks(const XMLParse::XMLNodePtr& options, const std::vector<std::string>& videoPins,
                         const std::vector<std::string>& audioPins);

}    // namespace nolvaret
