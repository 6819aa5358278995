/*
 * Runs one body at a time on a thread and ends it by request, never by force. Start and Stop hold
 * control_ throughout, while state_ guards the handle and is not held during a wait for the end. A
 * stop clears run_, sets the wake-up and waits until Run has marked the end. The ThreadControl is
 * shared with the thread, so it remains valid when the owner lets go.
 */
#include "foundation/SimpleThread.h"

#include <cxxabi.h>

#include <cstdlib>
#include <string>
#include <system_error>
#include <utility>

#include "platform/system/ComCall.h"
#include "platform/system/ErrorOutput.h"
#include "platform/system/Thread.h"

namespace nolvaret {
namespace {

constexpr int64_t kRestAfterFailure = 10 * kMillisecond;

}    // namespace

bool ThreadControl::Wait(uint32_t milliseconds) {
    if (Runs()) wake_.Wait(milliseconds);
    return Runs();
}

bool ThreadControl::Sleep(int64_t time) {
    auto until = std::chrono::steady_clock::now() + ToDuration(time);
    Hold hold(lock_);
    // Waits on changed_ and not on wake_, so a signal is left for the next Wait. The loop covers
    // spurious wake-ups.
    while (Runs())
        if (changed_.wait_until(hold, until) == std::cv_status::timeout) break;
    return Runs();
}

void ThreadControl::AskToEnd() {
    {
        Hold hold(lock_);
        // Cleared under the lock; otherwise Sleep could see the old value and miss the
        // notification.
        run_.store(false);
        changed_.notify_all();
    }
    // After run_ is cleared, so that a body woken by it sees that it must return.
    wake_.Set();
}

bool ThreadControl::WaitForEnd(uint32_t milliseconds) {
    auto until = std::chrono::steady_clock::now() + std::chrono::milliseconds(milliseconds);
    Hold hold(lock_);
    while (!ended_) {
        if (milliseconds == kForever) {
            changed_.wait(hold);
        } else if (changed_.wait_until(hold, until) == std::cv_status::timeout) {
            break;
        }
    }
    // Not simply false after a timeout: the end may have been marked while the lock was being
    // taken again.
    return ended_;
}

bool ThreadControl::HasEnded() const {
    Hold hold(lock_);
    return ended_;
}

void ThreadControl::MarkEnded() {
    Hold hold(lock_);
    ended_ = true;
    changed_.notify_all();
}

WorkerThread::~WorkerThread() {
    // A thread can't join itself, so it is detached and finishes with its own share of the
    // control.
    if (OnOwnThread()) {
        Hold hold(state_);
        current_->AskToEnd();
        Forget().detach();
        return;
    }
    if (GetState() == State::None) return;
    int failed;
    char* name = abi::__cxa_demangle(owner_.name(), nullptr, nullptr, &failed);
    PrintError("nolvaret: %s ends while its thread still runs\n", name ? name : owner_.name());
    std::free(name);
    Stop();
}

HRESULT WorkerThread::Start(const char* name, Body body) {
    if (!body) return E_INVALIDARG;
    // The body would wait here for its own end, so it is only asked to end and the caller gets
    // Z_E_OWN_THREAD.
    if (OnOwnThread()) return Stop();
    Hold control(control_);
    StopCurrent(kForever);
    Hold hold(state_);    // the new thread may ask whose it is
    return ComCall([&]() NO_THREAD_SAFETY_ANALYSIS {
        auto fresh = std::make_shared<ThreadControl>();
        thread_ = std::thread(
            [name = std::string(name), body = std::move(body), fresh]() mutable { Run(name, body, *fresh); });
        // Set last: if creating the thread throws, current_ stays empty and the state is None.
        current_ = std::move(fresh);
        return S_OK;
    });
}

void WorkerThread::Run(const std::string& name, Body& body, ThreadControl& control) {
    BeginThread(name.c_str());
    // Memory that runs out costs what the body was doing, not the thread on which all that follows depends.
    const auto run = [&] {
        body(control);
        return S_OK;
    };
    HRESULT hr = ComCall(run);
    while (hr == E_OUTOFMEMORY && control.Sleep(kRestAfterFailure)) hr = ComCall(run);
    if (FAILED(hr)) PrintError("nolvaret: an exception ended the thread %s\n", name.c_str());
    body = nullptr;    // what it held goes while this still counts as the owner's thread
    control.MarkEnded();
}

bool WorkerThread::OnOwnThread() {
    Hold hold(state_);
    return thread_.get_id() == std::this_thread::get_id();
}

std::thread WorkerThread::Forget() {
    current_ = nullptr;
    return std::move(thread_);
}

// First, without control_: another thread may hold it and wait for this one.
HRESULT WorkerThread::Stop(uint32_t milliseconds) {
    if (OnOwnThread()) {
        Hold hold(state_);
        current_->AskToEnd();
        return Z_E_OWN_THREAD;
    }
    Hold control(control_);
    return StopCurrent(milliseconds);
}

HRESULT WorkerThread::StopCurrent(uint32_t milliseconds) {
    if (GetState() == State::None) return S_FALSE;
    std::shared_ptr<ThreadControl> current;
    {
        Hold hold(state_);
        // A copy, so that state_ is free during the wait; the body itself needs it for Signal or
        // Stop.
        current = current_;
    }
    if (!current) return S_FALSE;
    current->AskToEnd();
    bool ended = current->WaitForEnd(milliseconds);
    std::thread thread;
    {
        Hold hold(state_);
        // GetState works without control_ and may have taken and joined the thread in the
        // meantime.
        if (current_ == current) thread = Forget();
    }
    // A std::thread destroyed while joinable terminates the process, so one that ran out of time
    // is detached.
    if (thread.joinable()) ended ? thread.join() : thread.detach();
    return ended ? S_OK : Z_E_TIMEOUT;
}

bool WorkerThread::Signal() {
    Hold hold(state_);
    // A body that was asked to end but hasn't returned still counts as running.
    if (!current_ || current_->HasEnded()) return false;
    current_->wake_.Set();
    return true;
}

WorkerThread::State WorkerThread::GetState() {
    std::thread ended;
    {
        Hold hold(state_);
        if (!current_) return State::None;
        if (!current_->HasEnded()) return current_->Runs() ? State::Runs : State::Ending;
        // Moved out under the lock, so only one caller gets to join it, and the join happens
        // without state_.
        ended = Forget();
    }
    ended.join();    // it has nothing left to do
    return State::None;
}

}    // namespace nolvaret
