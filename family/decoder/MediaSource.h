// Where a playback gets its frames: from FFmpeg in this process (LocalSource.h), or in a server process.
#pragma once
#include <optional>
#include <string>

#include "family/decoder/FrameReader.h"
#include "family/decoder/MediaFigures.h"

namespace nolvaret {

struct MediaStatus : MediaFigures {
    std::string timecode;       // of the first picture
    std::string captionType;    // "608", "708" or empty

    bool operator==(const MediaStatus&) const = default;
};

// What to do before the next frame is read.
struct Steering {
    std::optional<SeekTarget> seek;    // seek first
    bool chooseStreams = false;        // the options name other streams
    bool wantsMore = false;            // the request for the frame after this one follows at once

    bool GoesOn() const { return !seek && !chooseStreams; }
};

// One opening. The decoding thread makes the requests, one at a time; they may wait for data.
class MediaSource {
public:
    virtual ~MediaSource() = default;

    // ---- The decoding thread ----
    virtual HRESULT Open() = 0;
    virtual ReadStatus Next(const Steering& steering, ReadyFrame* next) = 0;
    // Returns once so much was read ahead (100 ns), or no more comes.
    virtual void WaitForBuffer(int64_t duration) = 0;
    // The last request, also after a failed opening. Waits about a second at most; false: something was left hanging.
    virtual bool Close() = 0;

    // ---- Any thread; none of these waits ----
    virtual void Stop() = 0;                       // ends all waits for good
    virtual void Interrupt(bool interrupt) = 0;    // Next answers Interrupted from now on, or no longer
    virtual void OptionsChanged() {}
    virtual bool IsNetwork() = 0;
    virtual MediaStatus Status() = 0;
    // Its process has died or hung, and every request fails at once: Next answers End.
    virtual bool IsBroken() { return false; }
};

}    // namespace nolvaret
