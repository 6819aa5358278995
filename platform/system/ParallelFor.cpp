#include "platform/system/ParallelFor.h"

#include <sched.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <thread>

#include "platform/system/ComCall.h"
#include "platform/system/Lock.h"
#include "platform/system/Thread.h"

namespace nolvaret {
namespace {

// Waking a thread costs more than this, so smaller work stays with the caller.
constexpr std::chrono::microseconds kAlone{3};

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

    int helpers = 0;    // threads of the pool inside this task; the pool's lock guards it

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

class Pool {
public:
    // Never destroyed: its threads wait in it until the process has gone.
    static Pool& Get() {
        static Pool& pool = *new Pool;
        return pool;
    }

    int Threads() const { return threads_; }

    // Runs what is left of the task here and on idle threads; returns when all of it has ended.
    void Share(Task& task) {
        int wanted = std::min(task.Left() - 1, threads_);
        {
            Hold hold(lock_);
            tasks_.push_back(&task);
        }
        for (; wanted > 0; --wanted) wake_.notify_one();
        while (task.RunOne()) {
        }
        Hold hold(lock_);
        std::erase(tasks_, &task);
        while (task.helpers > 0) left_.wait(hold);
    }

private:
    Pool() {
        for (int i = 0; i < threads_; ++i) std::thread([this] { Run(); }).detach();
    }

    [[noreturn]] void Run() {
        NameThread("parallel");
        Hold hold(lock_);
        for (;;) {
            while (tasks_.empty()) wake_.wait(hold);
            Task& task = *tasks_.front();
            ++task.helpers;
            hold.unlock();
            while (task.RunOne()) {
            }
            hold.lock();
            std::erase(tasks_, &task);    // nothing left in it for others
            if (--task.helpers == 0) left_.notify_all();
        }
    }

    const int threads_ = AllowedCores() - 1;
    Lock lock_;
    std::condition_variable_any wake_;    // there is a task
    std::condition_variable_any left_;    // the last helper has left a task
    std::deque<Task*> tasks_ GUARDED_BY(lock_);
};

}    // namespace

HRESULT detail::ParallelFor(int parts, HRESULT (*job)(void*, int), void* context) {
    Task task(parts, job, context);
    auto begin = std::chrono::steady_clock::now();
    while (task.RunOne()) {
        if (task.Left() < 2 || std::chrono::steady_clock::now() - begin < kAlone) continue;
        Pool::Get().Share(task);
        break;
    }
    return task.Result();
}

int ParallelThreads() { return Pool::Get().Threads() + 1; }

}    // namespace nolvaret
