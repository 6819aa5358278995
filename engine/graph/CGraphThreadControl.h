// The thread that takes a graph's events, and the graph's state.
#pragma once
#include <memory>

#include "graph/CBaseThread.h"
#include "platform/com/Object.h"
#include "platform/filters/GraphInterfaces.h"

namespace nolvaret {

// Called on the control's thread, with no lock held. As it is, it ignores everything.
class CThreadEventReceiver {
public:
    virtual ~CThreadEventReceiver() = default;
    virtual void OnEventRaw(int32_t /*code*/, intptr_t /*first*/, intptr_t /*second*/) {}
    // The same event once it is freed: what were pointers is 0.
    virtual void OnEventDone(int32_t /*code*/, intptr_t /*first*/, intptr_t /*second*/) {}
    virtual void OnThreadEnd() {}
};

// Any thread may call, the receiver too. A start or stop during another one is refused with E_FAIL.
class CGraphThreadControl {
public:
    ~CGraphThreadControl() { Stop(); }

    // E_FAIL while it is started; E_NOINTERFACE for a graph without states or events.
    HRESULT Start(std::shared_ptr<CThreadEventReceiver> receiver, IUnknown* graph);
    // Stops the graph, waits for the thread unless that is the caller, and lets go of both.
    HRESULT Stop();

    // E_FAIL while it isn't started.
    HRESULT GraphGetState(FILTER_STATE* state);
    HRESULT GraphSetState(FILTER_STATE state);

private:
    HRESULT Attach(std::shared_ptr<CThreadEventReceiver> receiver, IUnknown* graph);
    ComPtr<IMediaControl> Control();

    std::atomic<bool> claimed_ = false;
    Lock lock_;
    ComPtr<IMediaControl> control_ GUARDED_BY(lock_);
    CBaseThread thread_;
};

}    // namespace nolvaret
