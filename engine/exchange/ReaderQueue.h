// What a pulling reader has not taken yet.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Frames.h>

#include <algorithm>
#include <chrono>
#include <cstddef>
#include <optional>
#include <utility>
#include <vector>

namespace nolvaret {

// A few frames: the newest always enters, the oldest makes room. No lock: its source has one. What falls out is handed
// back, to be released with that lock free.
// A player that the source waits for has spare room: while it is late the others get their frames in time, and it loses
// none. When that is full, too, only the newest few stay.
class ReaderQueue {
public:
    using Frame = ComPtr<IZFFrame>;

    ReaderQueue(size_t capacity, bool sync) : sync(sync), capacity_(std::max<size_t>(capacity, 1)) {
        frames_.reserve(capacity_);
    }

    bool IsEmpty() const { return frames_.empty(); }
    bool IsFull() const { return frames_.size() >= capacity_; }
    int Lost() const { return lost_; }    // since the last take

    bool HasSpareRoom() const {
        return followsPace && awaitedSince && lost_ == 0 && frames_.size() < capacity_ + kSpare;
    }

    std::vector<Frame> Put(Frame frame) {
        std::vector<Frame> lost;
        if (IsFull() && !HasSpareRoom()) {
            const size_t count = frames_.size() - capacity_ + 1;
            lost.assign(frames_.begin(), frames_.begin() + count);
            Drop(count);
            lost_ += static_cast<int>(count);
            isBreak_ = true;
        }
        frames_.push_back(std::move(frame));
        hasBegun_ = true;
        return lost;
    }

    // The stream ends behind what is queued, whatever follows. Without a frame there is none: a list is also stopped as
    // it opens, and what has ended may be stopped once more.
    void PutEnd() {
        if (std::exchange(hasBegun_, false)) endsBehind_ = frames_.size();
    }
    // Whether that end comes next. It is told once.
    bool TakeEnd() {
        if (endsBehind_ != size_t{0}) return false;
        endsBehind_.reset();
        isBreak_ = true;
        return true;
    }

    // From a queue that isn't empty, before its end.
    struct Taken {
        Frame frame;
        bool isBreak;                  // frames are missing before it
        std::vector<Frame> skipped;    // older ones, when the newest was asked for
    };
    Taken Take(bool newest) {
        Taken taken{{}, isBreak_, {}};
        const size_t last = newest ? endsBehind_.value_or(frames_.size()) - 1 : 0;
        taken.isBreak |= last > 0;
        taken.skipped.assign(frames_.begin(), frames_.begin() + last);
        taken.frame = std::move(frames_[last]);
        Drop(last + 1);
        lost_ = 0;
        isBreak_ = waitedInVain = false;
        awaitedSince.reset();
        return taken;
    }

    std::vector<Frame> TakeAll() {
        isBreak_ = true;
        endsBehind_.reset();
        return std::exchange(frames_, {});
    }

    const bool sync;             // the source waits for this reader
    bool followsPace = false;    // instead it does so while it has no pace
    // A player keeps the first frame for its turn, and asks for another one when that is on air.
    enum class Turn { New, HasFirst, OnAir } turn = Turn::New;
    // Since the last take: when the source began to wait for room, and whether it has given that up.
    std::optional<std::chrono::steady_clock::time_point> awaitedSince;
    bool waitedInVain = false;

private:
    static constexpr size_t kSpare = 10;

    void Drop(size_t count) {
        frames_.erase(frames_.begin(), frames_.begin() + count);
        if (endsBehind_) *endsBehind_ -= std::min(*endsBehind_, count);
    }

    std::vector<Frame> frames_;
    std::optional<size_t> endsBehind_;
    bool hasBegun_ = false;    // a frame has come since the last end
    const size_t capacity_;
    int lost_ = 0;
    bool isBreak_ = true;    // the first frame begins a stretch
};

}    // namespace nolvaret
