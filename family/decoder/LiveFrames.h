// When the frames of a feed are shown: its sender has a clock of its own, may fall silent, and goes on while nobody
// looks.
#pragma once
#include <chrono>
#include <deque>
#include <memory>
#include <optional>
#include <utility>

#include "family/decoder/LivePace.h"
#include "family/decoder/MediaSource.h"
#include "family/decoder/Silence.h"

namespace nolvaret {

// A plain value. `ready`: what is decoded, the next frame first.
class LiveFrames {
public:
    using Ready = std::deque<ReadyFrame>;
    using Time = std::chrono::steady_clock::time_point;

    explicit LiveFrames(std::shared_ptr<ReaderOptions> options) : options_(std::move(options)) {}

    // ---- While they are seen ----
    // Now and then. `isStarving`: the next one is wanted, and isn't there.
    void CountSilence(bool isStarving, const Ready& ready, Time now);
    // The next one stands for time in which the feed has sent nothing, and that is over already: it is left out.
    bool SkipsFiller(const ReadyFrame& next);
    // Repeats the next one or leaves it out where the buffer asks for it. Times run on, and so does the sound.
    ReadyFrame Take(Ready& ready, const MediaStatus& status, bool* isRepeat);
    void PutBack(Ready& ready, ReadyFrame frame, bool isRepeat);    // it was refused
    void BeSeen() { passedAt_.reset(); }

    // ---- While nobody does, or a pause holds another one ----
    // The next one is over. `isHeld`: a pause goes on with it as long as it can.
    bool Passes(const Ready& ready, const MediaStatus& status, bool isHeld, Time now);

private:
    const std::shared_ptr<ReaderOptions> options_;
    LivePace pace_;
    Silence silence_;
    std::optional<Time> starvesSince_;
    std::optional<Time> passedAt_;    // unseen: when the next frame began
    int64_t shift_ = 0;               // of all times, by the frames that were repeated or left out
};

// Its sender has fallen silent.
bool IsLost(const MediaStatus& status);

void SetFlags(IZFFrame_I* frame, uint32_t set, uint32_t clear = 0);

}    // namespace nolvaret
