// Keeps the buffer of a stream whose sender can't be made to wait between its limits, although that one's clock isn't
// ours.
#pragma once
#include <cstdint>

namespace nolvaret {

// The output keeps its own rate. So now and then a frame of the stream is left out or shown twice: at most one in a
// second, and until the buffer is well inside its limits again.
class LivePace {
public:
    enum class Step { Go, Skip, Repeat };

    // Before each frame. In 100 ns: the time of the frame, what is buffered, and its limits.
    Step Next(int64_t time, int64_t held, int64_t least, int64_t most) {
        if (isLow_ ? held >= least / 2 : held < least / 4) isLow_ = !isLow_;
        if (isHigh_ ? held <= most / 4 * 3 : held > most / 10 * 9) isHigh_ = !isHigh_;
        const Step step = isLow_ ? Step::Repeat : isHigh_ ? Step::Skip : Step::Go;
        if (step == Step::Go || (time >= last_ && time - last_ < kEvery)) return Step::Go;
        last_ = time;
        return step;
    }

private:
    static constexpr int64_t kEvery = 10'000'000;

    bool isLow_ = false, isHigh_ = false;
    int64_t last_ = -kEvery;
};

}    // namespace nolvaret
