#pragma once
#include <condition_variable>
#include <mutex>

namespace nolvaret {

// Where a client's call stays until the test lets it go on.
class Gate {
public:
    void Pass() {
        std::unique_lock hold(lock_);
        inside_ = true;
        changed_.notify_all();
        changed_.wait(hold, [&] { return open_; });
    }
    void WaitInside() {
        std::unique_lock hold(lock_);
        changed_.wait(hold, [&] { return inside_; });
    }
    void Open() {
        std::lock_guard hold(lock_);
        open_ = true;
        changed_.notify_all();
    }

private:
    std::mutex lock_;
    std::condition_variable changed_;
    bool inside_ = false, open_ = false;
};

}    // namespace nolvaret
