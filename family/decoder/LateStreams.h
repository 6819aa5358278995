// Learns what a stream is whose first packets come after the opening: a studio switches its sound on, an encoder adds
// it.
#pragma once
#include <map>
#include <vector>

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

// On the reading thread.
class LateStreams {
public:
    void Open(const AVFormatContext& file);    // what has a format by now isn't late
    // With each packet that is read. True: its stream is late, and its format has just become known. It then stands in
    // the file, and can be decoded from this packet on.
    bool Learn(const AVFormatContext& file, const AVPacket& packet);
    // Since the last call, or the opening, a feed has put other streams into its programmes.
    bool HasOtherPrograms(const AVFormatContext& file);

private:
    std::vector<bool> isKnown_;           // by the streams' indexes
    std::map<int, CodecPtr> decoders_;    // null: none can decode it
    std::vector<unsigned> programs_;      // the numbers of each and of its streams
};

}    // namespace nolvaret
