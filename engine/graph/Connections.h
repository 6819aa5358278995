// Joining filters and taking them apart, for the thread that builds a graph.
#pragma once
#include <string_view>

#include "platform/filters/GraphInterfaces.h"
#include "platform/filters/Topology.h"

namespace nolvaret {

// Intelligent: the graph may put a decoder in between.
enum class ConnectMode { Direct, Intelligent };

// S_OK once both pins name each other.
HRESULT ConnectChecked(IGraphBuilder* graph, IPin* output, IPin* input, ConnectMode how);

// To the first free input of the filter that takes it; E_FAIL when none does.
HRESULT ConnectPinToFilter(IGraphBuilder* graph, IPin* output, IBaseFilter* filter,
                           ConnectMode how = ConnectMode::Direct);

// As many free outputs as find a free input, directly; E_FAIL when none does.
HRESULT ConnectFilters(IGraphBuilder* graph, IBaseFilter* upstream, IBaseFilter* downstream);

// Both sides, the output first. Gives the former peer; empty when the pin was free, or stays connected.
ComPtr<IPin> DisconnectPin(IFilterGraph* graph, IPin* pin);

// VFW_E_DUPLICATE_NAME, and not in the graph, when the name is taken.
HRESULT AddFilterChecked(IFilterGraph* graph, std::string_view name, IBaseFilter* filter);

HRESULT CreateAndAddFilter(IFilterGraph* graph, const GUID& classId, std::string_view name,
                           ComPtr<IBaseFilter>* filter);

// Removes `end` and all that feeds it, apart from `spared` and all that feeds that.
void RemoveChainFilters(IFilterGraph* graph, IBaseFilter* end, IBaseFilter* spared);

}    // namespace nolvaret
