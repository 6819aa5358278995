// Asks the disk of a film whether it answers.
#pragma once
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
        if (look_ && path == look_->path && !look_->IsAnswered()) return;
        look_ = std::make_shared<Look>(path, look_ ? look_->CameBack() : Clock::time_point());
        look_->end = StartWork([answer = look_->answer, path] {
            answer->film = StampFile(path);
            answer->at = Clock::now();
        });
    }
    // The film, if the answer is there so long after the question.
    std::optional<FileStamp> Await(Clock::duration limit) {
        std::shared_ptr<const Look> look;
        {
            Hold hold(lock_);
            look = look_;
        }
        const bool isAnswered = look && look->end.wait_until(look->asked + limit) == std::future_status::ready;
        return isAnswered ? look->answer->film : std::nullopt;
    }
    bool HasAnsweredWithin(const std::string& path, Clock::duration limit) {
        Hold hold(lock_);
        return look_ && path == look_->path && look_->IsAnswered() && Clock::now() - look_->asked < limit;
    }
    // No answer for so long.
    bool IsSilent(const std::string& path, Clock::duration limit) {
        Hold hold(lock_);
        return look_ && path == look_->path && !look_->IsAnswered() && Clock::now() - look_->asked >= limit;
    }
    // It has answered again since then, behind a silence.
    bool HasComeBackSince(Clock::time_point time) {
        Hold hold(lock_);
        return look_ && look_->CameBack() >= time;
    }

private:
    struct Answer {
        std::optional<FileStamp> film;
        Clock::time_point at;
    };
    struct Look {
        Look(std::string target, Clock::time_point cameBack) : path(std::move(target)), cameBackBefore(cameBack) {}
        bool IsAnswered() const { return end.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }
        // When it gave the film last behind a silence; no time: never.
        Clock::time_point CameBack() const {
            const bool cameBack = IsAnswered() && answer->film && answer->at - asked >= std::chrono::seconds(1);
            return cameBack ? answer->at : cameBackBefore;
        }

        const std::string path;
        const Clock::time_point cameBackBefore;
        const Clock::time_point asked = Clock::now();
        const std::shared_ptr<Answer> answer = std::make_shared<Answer>();    // the work's own: it may never end
        std::future<void> end{};
    };

    Lock lock_;
    std::shared_ptr<Look> look_ GUARDED_BY(lock_);    // the last one
};

}    // namespace nolvaret
