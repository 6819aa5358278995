#include "graph/CBaseThread.h"

#include <utility>

#include "platform/system/ComCall.h"

namespace nolvaret {

HRESULT CBaseThread::StartOnce(const char* name, Handler handler, std::vector<Waitable*> events) {
    if (!handler) return E_INVALIDARG;
    Hold hold(lock_);
    if (run_ && !(run_->askedToEnd && run_->ended.Wait(0))) return S_FALSE;
    const auto run = std::make_shared<Run>();
    const HRESULT hr = thread_.Start(name, [run, handler, events](ThreadControl& control) {
        run->thread = std::this_thread::get_id();
        ThreadLoop(control, handler, events);
        run->ended.Set();
    });
    run_ = SUCCEEDED(hr) ? run : nullptr;
    return hr;
}

void CBaseThread::ThreadLoop(ThreadControl& control, const Handler& handler, std::vector<Waitable*> events) {
    ComCall([&] {
        events.insert(events.begin(), &control.WakeEvent());    // only a stop sets it
        for (int index; control.Runs() && (index = WaitAny(events, kForever)) > 0;)
            handler(static_cast<uint32_t>(index - 1));
        return S_OK;
    });
    ComCall([&] {
        handler(kLoopEnded);
        return S_OK;
    });
}

HRESULT CBaseThread::StopOnce(uint32_t timeoutMs) {
    if (stopping_.exchange(true)) return S_FALSE;
    const HRESULT hr = Stop(timeoutMs);
    stopping_ = false;
    return hr;
}

HRESULT CBaseThread::Stop(uint32_t timeoutMs) {
    Hold hold(lock_);
    const std::shared_ptr<Run> run = run_;
    if (!run) return S_OK;
    run->askedToEnd = true;
    thread_.Signal();
    hold.unlock();
    if (run->thread == std::this_thread::get_id() && !run->ended.Wait(0)) return S_FALSE;
    if (!run->ended.Wait(timeoutMs)) return S_FALSE;
    hold.lock();
    if (run_ != run) return S_OK;    // the next one has been started
    run_.reset();
    thread_.Stop();
    return S_OK;
}

}    // namespace nolvaret
