// The packets of a stream that can't seek, kept from its beginning so that they can be read again.
#pragma once
#include <cstdint>
#include <deque>

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

// One thread at a time. It shares the packets' bytes.
class PacketTape {
public:
    void StartRecording() { isRecording_ = true; }
    // Does nothing unless it records. A tape that grows too long is erased.
    void Record(const AVPacket& packet);
    void Erase() { *this = {}; }    // and records no more

    // After the last rewind it records no more, and frees each packet that it plays.
    void Rewind(bool isLast);
    bool Play(AVPacket* packet);    // false at the end of the tape

private:
    std::deque<PacketPtr> packets_;
    size_t next_ = 0;
    int64_t bytes_ = 0;
    bool isRecording_ = false;
};

}    // namespace nolvaret
