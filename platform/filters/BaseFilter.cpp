/*
 * Does the part of a filter's work that is the same for all kinds, while derived classes supply
 * the pins, the class id and the hooks. Stop, Pause and Run all end in SetState, which publishes
 * the new state before it calls OnStateChanged. Clock, name and graph share filterLock_. The graph
 * is kept as a link, from which Graph makes a reference for each use.
 */
#include "platform/filters/BaseFilter.h"

#include <nolvaret/Text.h>

#include <algorithm>

#include "platform/filters/Enumerator.h"

namespace nolvaret {

HRESULT GiveTaskText(std::string_view text, char16_t** result) {
    if (!result) return E_POINTER;
    *result = nullptr;
    return ComCall([&] {
        const std::u16string wide = ToUtf16(text);
        *result = static_cast<char16_t*>(CoTaskMemAlloc((wide.size() + 1) * sizeof(char16_t)));
        if (!*result) return E_OUTOFMEMORY;
        std::copy_n(wide.c_str(), wide.size() + 1, *result);
        return S_OK;
    });
}

std::string TakeTaskText(char16_t* text) {
    std::string result = ToUtf8(text);
    CoTaskMemFree(text);
    return result;
}

void CopyName(std::string_view name, char16_t (&target)[kFilterNameSize]) {
    // copy returns how many units it wrote, at most kFilterNameSize - 1, so the zero always lands
    // inside the array.
    target[ToUtf16(name).copy(target, kFilterNameSize - 1)] = 0;
}

HRESULT BaseFilter::GetClassID(GUID* classId) {
    if (!classId) return E_INVALIDARG;
    *classId = ClassId();
    return S_OK;
}

HRESULT BaseFilter::Run(int64_t startTime) {
    // Stored before the state changes, so that OnStateChanged already sees the new time. A Run
    // while running changes only this, as SetState then returns early.
    startTime_ = startTime;
    return SetState(State_Running);
}

HRESULT BaseFilter::SetState(FILTER_STATE to) {
    const FILTER_STATE from = state_.exchange(to);
    if (from == to) return S_OK;
    const HRESULT hr = ComCall([&] { return OnStateChanged(from, to); });
    // Goes back only if the state is still the one set above: a Stop that came from another thread
    // during the hook is kept.
    if (FAILED(hr) && to != State_Stopped) state_.compare_exchange_strong(to, from);
    return hr;
}

HRESULT BaseFilter::GetState(uint32_t, FILTER_STATE* state) {
    if (!state) return E_POINTER;
    *state = state_;
    return S_OK;
}

HRESULT BaseFilter::SetSyncSource(IReferenceClock* clock) {
    // Declared before the lock, so it is destroyed after it: the former clock, which the swap puts
    // here, is released with the lock free.
    ComPtr<IReferenceClock> other(clock);
    Hold hold(filterLock_);
    std::swap(clock_, other);
    return S_OK;
}

HRESULT BaseFilter::GetSyncSource(IReferenceClock** clock) {
    if (!clock) return E_POINTER;
    *clock = Clock().Detach();
    return S_OK;
}

ComPtr<IReferenceClock> BaseFilter::Clock() const {
    Hold hold(filterLock_);
    return clock_;
}

HRESULT BaseFilter::EnumPins(IEnumPins** pins) {
    return ComCall([&] {
        // The enumerator's function holds a reference to the filter, which therefore outlives
        // every enumerator of its pins. PinAt gives a bare pointer; the ComPtr adds the reference
        // that the caller gets.
        return CComDSEnum<IEnumPins>::Create(pins, [filter = ComPtr<BaseFilter>(this)](uint32_t index, IPin** pin) {
            *pin = ComPtr<IPin>(filter->PinAt(index)).Detach();
            return *pin ? S_OK : S_FALSE;
        });
    });
}

HRESULT BaseFilter::FindPin(const char16_t* id, IPin** pin) {
    if (!id || !pin) return E_POINTER;
    *pin = nullptr;
    return ComCall([&] {
        for (size_t index = 0; ComPtr<IPin> candidate = PinAt(index); ++index) {
            char16_t* name = nullptr;
            if (HRESULT hr = candidate->QueryId(&name); FAILED(hr)) return hr;
            // TakeTaskText frees the name whether it matches or not.
            if (TakeTaskText(name) != ToUtf8(id)) continue;
            *pin = candidate.Detach();
            return S_OK;
        }
        return VFW_E_NOT_FOUND;
    });
}

HRESULT BaseFilter::QueryFilterInfo(FILTER_INFO* info) {
    if (!info) return E_INVALIDARG;
    return ComCall([&] {
        // Graph takes filterLock_ itself, so it is called before the lock is taken here.
        ComPtr<IFilterGraph> graph = Graph();
        Hold hold(filterLock_);
        CopyName(name_, info->achName);
        info->pGraph = graph.Detach();
        return S_OK;
    });
}

HRESULT BaseFilter::JoinFilterGraph(IFilterGraph* graph, const char16_t* name) {
    return ComCall([&] {
        ComPtr<IZLink_I> link = QueryFor<IZLink_I>(graph);
        if (graph && !link) return E_NOINTERFACE;
        {
            Hold hold(filterLock_);
            // The link stays set even when the graph behind it has gone, so a filter has to leave
            // with a null graph before it can join another.
            if (graph && graph_) return E_FAIL;
            name_ = graph ? ToUtf8(name) : std::string();
            graph_ = link;
        }
        if (!graph) OnLeftGraph();
        return S_OK;
    });
}

ComPtr<IFilterGraph> BaseFilter::Graph() const {
    Hold hold(filterLock_);
    const ComPtr<IZLink_I> link = graph_;
    // The link is asked with the lock free, on a copy that another thread's JoinFilterGraph can't
    // take away.
    hold.unlock();
    return link ? ComPtr<IUnknown>::Attach(link->LinkedObject_I()).As<IFilterGraph>() : nullptr;
}

void BaseFilter::NotifyComplete() {
    // The event carries the filter's address as a plain number, with no reference added for it.
    if (ComPtr<IMediaEventSink> events = Graph().As<IMediaEventSink>())
        events->Notify(EC_COMPLETE, S_OK, reinterpret_cast<intptr_t>(static_cast<IBaseFilter*>(this)));
}

}    // namespace nolvaret
