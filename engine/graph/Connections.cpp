/*
 * Joins filters pin by pin and takes them apart again. ConnectFilters walks the free outputs of
 * one filter and hands each to ConnectPinToFilter, which offers it to the free inputs of the other
 * through ConnectChecked. Undoing works on single pins with DisconnectPin, or on whole branches
 * with RemoveChainFilters. No state is kept here; it lies in the graph that is passed in.
 */
#include "graph/Connections.h"

#include <nolvaret/Text.h>

#include "graph/PinSelection.h"
#include "platform/com/Object.h"

namespace nolvaret {

HRESULT ConnectChecked(IGraphBuilder* graph, IPin* output, IPin* input, ConnectMode how) {
    const HRESULT hr =
        how == ConnectMode::Direct ? graph->ConnectDirect(output, input, nullptr) : graph->Connect(output, input);
    if (FAILED(hr)) return hr;
    // A success code from the graph isn't enough: the pin itself has to report the connection.
    // Other success codes come out as plain S_OK, which the callers compare with.
    return PinConnectionIs(output, PinState::Connected) ? S_OK : E_FAIL;
}

HRESULT ConnectPinToFilter(IGraphBuilder* graph, IPin* output, IBaseFilter* filter, ConnectMode how) {
    if (!output || !filter) return E_INVALIDARG;
    if (IsSameObject(FilterOf(output).Get(), filter)) return VFW_E_CIRCULAR_GRAPH;
    for (const ComPtr<IPin>& input : CPinSelection{PINDIR_INPUT, PinState::Free}.Select(filter))
        if (ConnectChecked(graph, output, input.Get(), how) == S_OK) return S_OK;
    return E_FAIL;
}

HRESULT ConnectFilters(IGraphBuilder* graph, IBaseFilter* upstream, IBaseFilter* downstream) {
    if (IsSameObject(upstream, downstream)) return VFW_E_CIRCULAR_GRAPH;
    // One success is enough, and later failures don't undo it: two free outputs and one free input
    // that accepts give S_OK.
    HRESULT hr = E_FAIL;
    for (const ComPtr<IPin>& output : CPinSelection{PINDIR_OUTPUT, PinState::Free}.Select(upstream))
        if (ConnectPinToFilter(graph, output.Get(), downstream) == S_OK) hr = S_OK;
    return hr;
}

ComPtr<IPin> DisconnectPin(IFilterGraph* graph, IPin* pin) {
    const ComPtr<IPin> peer = PeerOf(pin);
    if (!peer) return nullptr;
    if (!PinConnectionIs(pin, PinState::Connected)) {
        graph->Disconnect(pin);    // the peer belongs to another connection
        return nullptr;
    }
    const bool isOutput = HasDirection(pin, PINDIR_OUTPUT);
    if (graph->Disconnect(isOutput ? pin : peer.Get()) != S_OK) return nullptr;
    return SUCCEEDED(graph->Disconnect(isOutput ? peer.Get() : pin)) ? peer : nullptr;
}

HRESULT AddFilterChecked(IFilterGraph* graph, std::string_view name, IBaseFilter* filter) {
    const HRESULT hr = graph->AddFilter(filter, ToUtf16(name).c_str());
    // The graph has added the filter under a changed name and says so with a success code, so
    // FAILED wouldn't notice it and the filter has to be taken out again.
    if (hr != VFW_S_DUPLICATE_NAME) return hr;
    graph->RemoveFilter(filter);
    return VFW_E_DUPLICATE_NAME;
}

HRESULT CreateAndAddFilter(IFilterGraph* graph, const GUID& classId, std::string_view name,
                           ComPtr<IBaseFilter>* filter) {
    ComPtr<IBaseFilter> made;
    if (HRESULT hr = CoCreateInstance(classId, nullptr, 0, IID_IBaseFilter, made.PutVoid()); FAILED(hr)) return hr;
    if (HRESULT hr = graph->AddFilter(made.Get(), ToUtf16(name).c_str()); FAILED(hr)) return hr;
    *filter = std::move(made);
    return S_OK;
}

void RemoveChainFilters(IFilterGraph* graph, IBaseFilter* end, IBaseFilter* spared) {
    // Listed before anything is removed, since removing a filter breaks the connections that
    // FiltersFrom follows.
    const FilterList stay = FiltersFrom(spared, PINDIR_INPUT);
    for (const ComPtr<IBaseFilter>& filter : FiltersFrom(end, PINDIR_INPUT))
        if (!Contains(stay, filter.Get())) graph->RemoveFilter(filter.Get());
}

}    // namespace nolvaret
