// How many threads the decoder of a picture stream gets.
#pragma once
#include <chrono>
#include <optional>

#include "family/decoder/MediaInfo.h"

namespace nolvaret {

// Each frame thread holds pictures of its own and delays the first one. So a decoder begins with as few as carry its
// stream in real time, and is exchanged for one with a thread for each core once its reader keeps waiting for it: in
// fast forward, in reverse, without a clock, or on a slow machine. On the decoding thread.
class DecoderThreads {
public:
    using Clock = std::chrono::steady_clock;

    struct Choice {
        int count = 1;
        bool onlySlices = false;    // the threads share each picture, which takes no more memory
        bool operator==(const Choice&) const = default;
    };

    explicit DecoderThreads(const MediaStream& stream);    // which must stay
    Choice Chosen() const { return chosen_; }
    // Each picture comes out at once, and refers to no other.
    bool DecodeEachAlone() const;

    void NoteWait(Clock::duration inDecoder) { waited_ += inDecoder; }
    void NotePicture(Clock::time_point now);    // one that is shown
    void NoteSeek();

    // Where a new decoder must begin, so that it gives the same pictures as the old one would.
    enum class Growth { None, AtThisPacket, AtFirstPacket };    // the first since the opening or the seek
    // For every packet on its way to the decoder. Other than None once at most: more threads are chosen now.
    Growth GrowsAt(const AVPacket& packet);
    // While it holds, the caller keeps the packets since the first.
    bool MayGoBack() const { return chosen_ != most_ && mayGoBack_; }

private:
    bool IsCleanStart(const AVPacket& packet);

    const AVCodecParameters& codec_;
    const Clock::duration frameDuration_;
    Choice chosen_, most_;
    Clock::time_point since_;
    Clock::duration waited_{};
    int pictures_ = 0, seeks_ = 0;
    int packets_ = 0;    // since the seek, as far as they may be decoded again
    bool mayGoBack_ = true;
    int slowRuns_ = 0;                        // in a row, up to now
    std::optional<Clock::time_point> due_;    // the end of the last picture, had all since the seek played in real time
    bool isAhead_ = false;
    bool hadParameters_ = false;    // in its packets, which a new decoder would lack
};

}    // namespace nolvaret
