#include "platform/system/ParallelFor.h"

#include <sched.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cmath>
#include <condition_variable>
#include <deque>
#include <thread>

#include "platform/system/ComCall.h"
#include "platform/system/Lock.h"
#include "platform/system/Thread.h"

namespace nolvaret {
namespace {

using Clock = std::chrono::steady_clock;
using std::chrono::microseconds;
using std::chrono::nanoseconds;

// What waking one thread costs the caller.
constexpr microseconds kWake{8};

// Less work is done sooner by the core that has its data in the cache.
constexpr microseconds kLeastShared{150};

// How long the caller looks for the last helper's end before it sleeps.
constexpr microseconds kLook{20};

// Of this process: taskset and containers may leave it fewer than the machine has.
int AllowedCores() {
    cpu_set_t cores;
    return sched_getaffinity(0, sizeof cores, &cores) == 0 ? std::max(1, CPU_COUNT(&cores)) : 1;
}

// One call of ParallelFor. It lives on its caller's stack.
class Task {
public:
    Task(int parts, HRESULT (*job)(void*, int), void* context) : parts_(parts), job_(job), context_(context) {}

    int Left() const { return std::max(0, parts_ - next_.load(std::memory_order_relaxed)); }

    // Runs what is left, and returns how many parts that were.
    int RunAll() {
        int count = 0;
        while (RunOne()) ++count;
        return count;
    }

    // Runs the next part; false when none is left.
    bool RunOne() {
        int part = next_.fetch_add(1, std::memory_order_relaxed);
        if (part >= parts_) return false;
        if (HRESULT hr = ComCall([&] { return job_(context_, part); }); FAILED(hr)) Fail(part, hr);
        return true;
    }

    HRESULT Result() {
        Hold hold(lock_);
        return failure_;
    }

    std::atomic<int> helpers{0};    // threads of the pool inside this task; changed under the pool's lock

private:
    void Fail(int part, HRESULT hr) {
        Hold hold(lock_);
        if (part >= failedPart_) return;
        failedPart_ = part;
        failure_ = hr;
    }

    const int parts_;
    HRESULT (*const job_)(void*, int);
    void* const context_;
    std::atomic<int> next_{0};
    Lock lock_;
    int failedPart_ GUARDED_BY(lock_) = parts_;
    HRESULT failure_ GUARDED_BY(lock_) = S_OK;
};

class LoopThreads {
public:
    // Never destroyed: its threads wait in it until the process has gone.
    static LoopThreads& Get() {
        static LoopThreads& pool = *new LoopThreads;
        return pool;
    }

    int Threads() const { return threads_; }

    // How many threads are worth waking for work that takes one thread this long: with n helpers it takes about
    // work / (n + 1) + n * kWake.
    int Helpers(nanoseconds work, int parts) const {
        if (work < kLeastShared) return 0;
        int best = static_cast<int>(std::sqrt(work / kWake)) - 1;
        return std::min({best, parts - 1, threads_});
    }

    // Runs what is left of the task here and on so many idle threads; returns when all of it has ended. Gives the time
    // that a part took here, or `partTime` when others took them all.
    nanoseconds Share(Task& task, int helpers, nanoseconds partTime) {
        {
            Hold hold(lock_);
            tasks_.push_back(&task);
        }
        for (; helpers > 0; --helpers) wake_.notify_one();
        const auto begin = Clock::now();
        if (int count = task.RunAll()) partTime = (Clock::now() - begin) / count;
        {
            Hold hold(lock_);
            std::erase(tasks_, &task);
        }
        for (auto end = Clock::now() + kLook; task.helpers > 0 && Clock::now() < end;) {
        }
        if (task.helpers > 0) {
            Hold hold(lock_);
            while (task.helpers > 0) left_.wait(hold);
        }
        return partTime;
    }

private:
    LoopThreads() {
        auto start = [this] {
            std::thread([this] { Run(); }).detach();
            return S_OK;
        };
        // Fewer do too when the system gives no more.
        while (threads_ < AllowedCores() - 1 && SUCCEEDED(ComCall(start))) ++threads_;
    }

    [[noreturn]] void Run() {
        BeginThread("parallel");
        Hold hold(lock_);
        for (;;) {
            while (tasks_.empty()) wake_.wait(hold);
            Task& task = *tasks_.front();
            ++task.helpers;
            hold.unlock();
            task.RunAll();
            hold.lock();
            std::erase(tasks_, &task);                      // nothing left in it for others
            if (--task.helpers == 0) left_.notify_all();    // from here on the task may be gone
        }
    }

    int threads_ = 0;    // set once
    Lock lock_;
    std::condition_variable_any wake_;    // there is a task
    std::condition_variable_any left_;    // the last helper has left a task
    std::deque<Task*> tasks_ GUARDED_BY(lock_);
};

}    // namespace

HRESULT detail::ParallelFor(int parts, HRESULT (*job)(void*, int), void* context, std::atomic<int64_t>& lastPartTime) {
    LoopThreads& pool = LoopThreads::Get();
    Task task(parts, job, context);
    nanoseconds partTime(lastPartTime.load(std::memory_order_relaxed));
    const auto begin = Clock::now();
    for (int done = 1;; ++done) {
        if (int helpers = pool.Helpers(partTime * task.Left(), task.Left())) {
            partTime = pool.Share(task, helpers, partTime);
            break;
        }
        if (!task.RunOne()) break;
        partTime = (Clock::now() - begin) / done;
    }
    lastPartTime.store(partTime.count(), std::memory_order_relaxed);
    return task.Result();
}

int ParallelThreads() { return LoopThreads::Get().Threads() + 1; }

}    // namespace nolvaret
