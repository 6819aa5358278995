// Asks the disk of a film whether it answers.
#pragma once
#include <chrono>
#include <filesystem>
#include <future>
#include <memory>
#include <optional>
#include <string>

#include "platform/system/DiskState.h"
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
        look_ = std::make_shared<Look>(path, look_.get());
        look_->end = StartWork([answer = look_->answer, path] {
            answer->film = StampFile(path);
            answer->isOut = !answer->film && IsDiskOut(std::filesystem::path(path).parent_path());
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
    // It gives nothing but errors.
    bool IsOut(const std::string& path) {
        Hold hold(lock_);
        return look_ && path == look_->path && look_->IsOut();
    }
    // It has given the film again since then, behind a silence or such errors.
    bool HasComeBackSince(Clock::time_point time) {
        Hold hold(lock_);
        return look_ && look_->CameBack() >= time;
    }

private:
    struct Answer {
        std::optional<FileStamp> film;
        bool isOut = false;
        Clock::time_point at;
    };
    struct Look {
        Look(std::string target, const Look* before)
            : path(std::move(target)),
              wasOut(before && before->path == path && before->IsOut()),
              cameBackBefore(before ? before->CameBack() : Clock::time_point()) {}
        bool IsAnswered() const { return end.wait_for(std::chrono::seconds(0)) == std::future_status::ready; }
        bool IsOut() const { return IsAnswered() ? answer->isOut : wasOut; }
        // No time: never.
        Clock::time_point CameBack() const {
            const bool cameBack =
                IsAnswered() && answer->film && (wasOut || answer->at - asked >= std::chrono::seconds(1));
            return cameBack ? answer->at : cameBackBefore;
        }

        const std::string path;
        const bool wasOut;
        const Clock::time_point cameBackBefore;
        const Clock::time_point asked = Clock::now();
        const std::shared_ptr<Answer> answer = std::make_shared<Answer>();    // the work's own: it may never end
        std::future<void> end{};
    };

    Lock lock_;
    std::shared_ptr<Look> look_ GUARDED_BY(lock_);    // the last one
};

}    // namespace nolvaret
