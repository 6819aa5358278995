#include "platform/system/WorkPool.h"

#include <condition_variable>
#include <deque>
#include <exception>
#include <map>
#include <memory>
#include <thread>
#include <utility>

#include "platform/system/ComCall.h"
#include "platform/system/ErrorOutput.h"
#include "platform/system/Lock.h"
#include "platform/system/Thread.h"

namespace nolvaret {
namespace {

using Work = std::function<void()>;
using Clock = std::chrono::steady_clock;

// A thread without work stays this long.
constexpr std::chrono::seconds kIdle{10};
constexpr std::chrono::milliseconds kTryAgain{50};    // to get one that the system has refused

class Pool {
public:
    // Never destroyed: its threads may still work while the process ends.
    static Pool& Get() {
        static Pool& pool = *new Pool;
        return pool;
    }

    // The timer has its thread from the beginning: later the system may give none.
    Pool() { std::thread(&Pool::RunTimer, this).detach(); }

    void Queue(Work work) {
        Hold hold(lock_);
        queue_.push_back(std::move(work));
        if (queue_.size() <= idle_)
            wake_.notify_one();
        else
            AddThread();
    }

    void QueueAt(Clock::time_point time, Work work) {
        Hold hold(lock_);
        later_.emplace(time, std::move(work));
        timerWake_.notify_one();
    }

private:
    void AddThread() REQUIRES(lock_) {
        try {
            std::thread([this] { Run(); }).detach();
            ++threads_;
        } catch (const std::exception&) {
            // The system gives no more threads or memory. The next free one takes it; but they may all wait for just
            // that.
            if (threads_ == 0) {
                queue_.pop_back();
                throw;
            }
            LookAgain();
        }
    }

    void LookAgain() REQUIRES(lock_) {
        try {
            later_.emplace(Clock::now() + kTryAgain, nullptr);
            timerWake_.notify_one();
        } catch (const std::bad_alloc&) {    // then the next free one takes it
        }
    }

    void Run() {
        BeginThread("work");
        Hold hold(lock_);
        while (WaitForWork(hold)) {
            Work work = std::move(queue_.front());
            queue_.pop_front();
            hold.unlock();
            Do(work);
            work = nullptr;    // what it holds goes with the lock free
            hold.lock();
        }
        --threads_;
    }

    static void Do(const Work& work) {
        const HRESULT hr = ComCall([&] {
            work();
            return S_OK;
        });
        if (FAILED(hr)) PrintError("nolvaret: background work failed\n");
    }

    // False when nothing came for a while.
    bool WaitForWork(Hold& hold) REQUIRES(lock_) {
        auto end = Clock::now() + kIdle;
        ++idle_;
        while (queue_.empty() && wake_.wait_until(hold, end) == std::cv_status::no_timeout) {
        }
        --idle_;
        return !queue_.empty();
    }

    [[noreturn]] void RunTimer() {
        BeginThread("work timer");
        Hold hold(lock_);
        for (;;) {
            if (later_.empty()) {
                timerWake_.wait(hold);
            } else if (auto first = later_.begin(); first->first > Clock::now()) {
                timerWake_.wait_until(hold, Clock::time_point(first->first));
            } else {
                Work work = std::move(first->second);
                later_.erase(first);
                if (!work) {
                    if (queue_.size() > idle_) AddThread();
                    continue;
                }
                hold.unlock();
                const HRESULT hr = ComCall([&] {
                    Queue(work);
                    return S_OK;
                });
                // The system gives no thread: then this one is late for the next.
                if (FAILED(hr)) Do(work);
                work = nullptr;
                hold.lock();
            }
        }
    }

    Lock lock_;
    std::condition_variable_any wake_;
    std::condition_variable_any timerWake_;
    std::deque<Work> queue_ GUARDED_BY(lock_);
    std::multimap<Clock::time_point, Work> later_ GUARDED_BY(lock_);
    size_t idle_ GUARDED_BY(lock_) = 0;
    size_t threads_ GUARDED_BY(lock_) = 0;
};

}    // namespace

void QueueWork(Work work) { Pool::Get().Queue(std::move(work)); }

std::future<void> StartWork(Work work) {
    const auto task = std::make_shared<std::packaged_task<void()>>(std::move(work));
    QueueWork([task] { (*task)(); });
    return task->get_future();
}

void QueueWorkAfter(std::chrono::nanoseconds delay, Work work) {
    Pool::Get().QueueAt(Clock::now() + delay, std::move(work));
}

}    // namespace nolvaret
