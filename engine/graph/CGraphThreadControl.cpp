#include "graph/CGraphThreadControl.h"

namespace nolvaret {

namespace {

// Events whose parameters point to something that goes when they are freed.
constexpr struct {
    int32_t code;
    bool first, second;
} kPointerEvents[] = {
    {0x05, true, false},    // repaint
    {0x12, false, true},    // full screen lost
    {0x13, false, true},    // activate
    {0x15, true, false},    // window destroyed
    {0x16, true, false},    // display changed
    {0x18, true, true},     // two texts
    {0x19, true, false},    // notify window
    {0x1A, true, false},    // stream control stopped
    {0x1B, true, false},    // stream control started
    {0x1C, true, false},    // end of segment
    {0x1D, true, false},    // segment started
    {0x1F, true, false},    // device lost
};

void PumpEvents(IMediaEventEx& events, CThreadEventReceiver& receiver) {
    int32_t code = 0;
    intptr_t first = 0, second = 0;
    while (SUCCEEDED(events.GetEvent(&code, &first, &second, 0))) {
        receiver.OnEventRaw(code, first, second);
        events.FreeEventParams(code, first, second);
        for (const auto& row : kPointerEvents) {
            if (row.code == code && row.first) first = 0;
            if (row.code == code && row.second) second = 0;
        }
        receiver.OnEventDone(code, first, second);
    }
}

}    // namespace

HRESULT CGraphThreadControl::Start(std::shared_ptr<CThreadEventReceiver> receiver, IUnknown* graph) {
    if (!receiver || !graph) return E_INVALIDARG;
    if (claimed_.exchange(true)) return E_FAIL;
    const HRESULT hr = ComCall([&] { return Attach(std::move(receiver), graph); });
    claimed_ = false;
    return hr;
}

HRESULT CGraphThreadControl::Attach(std::shared_ptr<CThreadEventReceiver> receiver, IUnknown* graph) {
    const ComPtr<IMediaControl> control = QueryFor<IMediaControl>(graph);
    const ComPtr<IMediaEventEx> events = QueryFor<IMediaEventEx>(graph);
    if (!control || !events) return E_NOINTERFACE;
    Event* holdsAny = nullptr;
    if (HRESULT hr = events->GetEventHandle(&holdsAny); FAILED(hr)) return hr;
    const auto handler = [events, receiver](uint32_t index) {
        if (index == CBaseThread::kLoopEnded)
            receiver->OnThreadEnd();
        else
            PumpEvents(*events, *receiver);
    };
    if (HRESULT hr = thread_.StartOnce("graph control", handler, {holdsAny}); hr != S_OK)
        return FAILED(hr) ? hr : E_FAIL;
    Hold hold(lock_);
    control_ = control;
    return S_OK;
}

HRESULT CGraphThreadControl::Stop() {
    if (claimed_.exchange(true)) return E_FAIL;
    const ComPtr<IMediaControl> control = Control();
    const HRESULT hr = control ? control->Stop() : S_OK;
    thread_.StopOnce(kForever);
    {
        Hold hold(lock_);
        control_.Reset();
    }
    claimed_ = false;
    return hr;
}

ComPtr<IMediaControl> CGraphThreadControl::Control() {
    Hold hold(lock_);
    return control_;
}

HRESULT CGraphThreadControl::GraphGetState(FILTER_STATE* state) {
    const ComPtr<IMediaControl> control = Control();
    return control ? control->GetState(0, state) : E_FAIL;
}

HRESULT CGraphThreadControl::GraphSetState(FILTER_STATE state) {
    const ComPtr<IMediaControl> control = Control();
    if (!control) return E_FAIL;
    return state == State_Running ? control->Run() : state == State_Paused ? control->Pause() : control->Stop();
}

}    // namespace nolvaret
