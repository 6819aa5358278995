// What the thread that reads a target shares with those that decode it.
#pragma once
#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdlib>
#include <memory>
#include <string>
#include <utility>

#include "family/decoder/LiveEdge.h"
#include "family/decoder/PacketQueues.h"
#include "family/decoder/Steps.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Before it asks again: the disk or a sender that refuses it, and a server for what that doesn't have yet.
inline constexpr std::chrono::milliseconds kShortRest{50}, kLongRest{500};

inline int64_t NowMs() {
    const auto now = std::chrono::steady_clock::now().time_since_epoch();
    return std::chrono::duration_cast<std::chrono::milliseconds>(now).count();
}

// How long FFmpeg may take for what the reading thread asks of it, and what ends that early.
class ReadingTime {
public:
    // ---- The reading thread ----
    void Begin(double milliseconds) {
        askedAt_ = steppedAt_ = NowMs();
        endsAt_ = askedAt_ + std::max<int64_t>(1, int64_t(milliseconds));
        isReading_ = true;
    }
    void Rest() { isReading_ = false; }    // it waits for room or an order
    void Step(bool isError = false) {      // it goes on
        Steps::Read();
        if (!isError) steppedAt_ = NowMs();
    }
    bool IsOver() {
        Step();
        return isStopped_ || NowMs() > endsAt_;
    }
    int64_t Left() const { return endsAt_ - NowMs(); }    // ms
    AVIOInterruptCB EndsWaits() {
        return {[](void* self) { return int{static_cast<ReadingTime*>(self)->IsOver()}; }, this};
    }

    // ---- Any thread ----
    void Stop() { isStopped_ = true; }
    void Order(bool isGiven) { hasOrder_ = isGiven; }    // something else than to read on
    bool IsStopped() const { return isStopped_; }
    bool IsInterrupted() const { return isStopped_ || hasOrder_; }
    // For how long the read that is under way has taken, and since it last went on, ms; 0: there is none.
    int64_t Taken() const { return isReading_ ? NowMs() - askedAt_ : 0; }
    int64_t Silence() const { return isReading_ ? NowMs() - steppedAt_ : 0; }

private:
    std::atomic<int64_t> askedAt_{0}, steppedAt_{0}, endsAt_{0};    // ms
    std::atomic<bool> isReading_{false}, isStopped_{false}, hasOrder_{false};
};

// A live stream begins at that segment of its playlist, and not some segments behind its sender.
inline bool BeginsAtNumber(const ReaderOptions& options) {
    return std::ranges::any_of(options.FFmpegOptions(), [](const auto& option) {
        return option.first == "live_start_index" && std::atoi(option.second.c_str()) >= 0;
    });
}

struct Reading {
    Reading(std::string from, std::shared_ptr<ReaderOptions> with, bool mayGrow)
        : target(std::move(from)),
          options(std::move(with)),
          waitsForGrowth(mayGrow),
          edge(BeginsAtNumber(*options)),
          queues(options) {}

    const std::string target;
    const std::shared_ptr<ReaderOptions> options;
    const bool waitsForGrowth;            // else a growing file ends where it ends now
    bool endsWhereOverwritten = false;    // a film does, as one that can't be read on
    // What a disk doesn't give in time is left out, and those who decode go on. It joins in once it has caught up.
    std::atomic<bool> leavesOutLate{false};

    ReadingTime time;
    LiveEdge edge;
    std::atomic<int64_t> answeredAt{0};    // ms: when its sender did that first; 0: it hasn't
    // How far a film that may be joined was read in a row from its start; no time for others.
    std::atomic<int64_t> readTo{kNoTime};
    // The server of a film has told its size, and the film not its length: that is known when all has come, and about
    // before that.
    std::atomic<bool> isArriving{false};
    std::atomic<int64_t> arrivedLength{0};    // 100 ns

    Lock lock;
    std::condition_variable_any arrived;    // packets, an end, an answer: for those who decode
    std::condition_variable_any wanted;     // room or an order: for the one who reads
    PacketQueues queues GUARDED_BY(lock);

    // A decoder needs the next data now, and the thread doesn't only read ahead.
    bool IsAwaited() {
        if (leavesOutLate) return false;
        Hold hold(lock);
        return queues.IsAwaited();
    }
    int64_t Buffered() {
        Hold hold(lock);
        return queues.Length();
    }
    std::shared_ptr<const MediaInfo> Info() {
        Hold hold(lock);
        return queues.Info();
    }
};

}    // namespace nolvaret
