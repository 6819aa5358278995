// The checksums of one run in one output format, by start time, and the file that keeps them.
#pragma once
#include <nolvaret/Records.h>

#include <chrono>
#include <deque>
#include <string>

namespace nolvaret {

// A file holds these as they are, in rising order of their start, and nothing else.
struct FrameCS {
    Z_TIME time;
    uint64_t checksum;    // CRC-32 of the sound in the upper half, of the picture in the lower one
    uint64_t extra;
};
static_assert(sizeof(FrameCS) == 64);

// One thread at a time. The functions for files wait for each other where they must.
class ZCSDeque {
public:
    // What an earlier run has recorded for this start time: of several frames the one most alike. Null when this one
    // was added. This run only adds to its own records, since a break and its film may have the same times.
    const FrameCS* InsertOrCheck(const FrameCS& record);
    void Reset() { earlier_.clear(); }

    // The whole records of the file, or of a list that is on its way there. Gives their number; -1 without a file.
    int32_t Load(const std::string& path);
    // Has a copy written on another thread, unless nothing was added since it was loaded or saved. False then.
    bool Save(const std::string& path);
    // Returns when the last list that was saved under that path is written or has failed, or at that time.
    static void WaitSaved(const std::string& path, std::chrono::steady_clock::time_point end);

private:
    using Records = std::deque<FrameCS>;

    static const FrameCS* FindMostAlike(const Records& records, const FrameCS& record);

    Records earlier_, added_;    // by the file, and by this run
    bool hasNew_ = false;
};

}    // namespace nolvaret
