// Asks the disk of a film whether it answers.
#pragma once
#include <algorithm>
#include <chrono>
#include <future>
#include <memory>
#include <optional>
#include <string>

#include "platform/system/File.h"
#include "platform/system/Lock.h"
#include "platform/system/WorkPool.h"

namespace nolvaret {

// Part of the object's record. Any thread may call. A question may keep its thread for good, so there is one at a time.
class DiskLook {
public:
    using Clock = std::chrono::steady_clock;

    void Ask(const std::string& path) {
        Hold hold(lock_);
        if (path == path_ && !IsAnswered()) return;
        cameBack_ = std::max(cameBack_, CameBack());
        found_ = std::make_shared<Found>();
        answer_ = StartWork([found = found_, path] {
            found->film = StampFile(path);
            found->at = Clock::now();
        });
        path_ = path;
        asked_ = Clock::now();
    }
    // The film, if the answer is there so long after the question.
    std::optional<FileStamp> Await(Clock::duration limit) {
        std::shared_future<void> answer;
        std::shared_ptr<Found> found;
        Clock::time_point latest;
        {
            Hold hold(lock_);
            answer = answer_;
            found = found_;
            latest = asked_ + limit;
        }
        return answer.wait_until(latest) == std::future_status::ready ? found->film : std::nullopt;
    }
    bool HasAnsweredWithin(const std::string& path, Clock::duration limit) {
        Hold hold(lock_);
        return path == path_ && IsAnswered() && Clock::now() - asked_ < limit;
    }
    // No answer for so long.
    bool IsSilent(const std::string& path, Clock::duration limit) {
        Hold hold(lock_);
        return path == path_ && !IsAnswered() && Clock::now() - asked_ >= limit;
    }
    // It has answered again since then, behind a silence.
    bool HasComeBackSince(Clock::time_point time) {
        Hold hold(lock_);
        return std::max(cameBack_, CameBack()) >= time;
    }

private:
    struct Found {
        std::optional<FileStamp> film;
        Clock::time_point at;
    };

    // When it last gave the film, if that ended a silence; else no time.
    Clock::time_point CameBack() const REQUIRES(lock_) {
        const bool cameBack = found_ && IsAnswered() && found_->film && found_->at - asked_ >= std::chrono::seconds(1);
        return cameBack ? found_->at : Clock::time_point();
    }
    bool IsAnswered() const REQUIRES(lock_) {
        return !answer_.valid() || answer_.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
    }

    Lock lock_;
    std::string path_ GUARDED_BY(lock_);
    Clock::time_point asked_ GUARDED_BY(lock_){};
    std::shared_future<void> answer_ GUARDED_BY(lock_);
    std::shared_ptr<Found> found_ GUARDED_BY(lock_);
    Clock::time_point cameBack_ GUARDED_BY(lock_){};
};

}    // namespace nolvaret
