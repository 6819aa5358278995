// Questions about pins, filters and how they are connected. A null object, or one that fails to answer, gives an empty
// result, so that questions can be chained: FilterOf(PeerOf(pin).Get()).
#pragma once
#include <nolvaret/ComPtr.h>

#include <string>
#include <vector>

#include "platform/filters/FilterInterfaces.h"

namespace nolvaret {

using PinList = std::vector<ComPtr<IPin>>;
using FilterList = std::vector<ComPtr<IBaseFilter>>;

ComPtr<IPin> PeerOf(IPin* pin);
ComPtr<IBaseFilter> FilterOf(IPin* pin);
std::string NameOf(IPin* pin);
std::string NameOf(IBaseFilter* filter);
bool HasDirection(IPin* pin, PIN_DIRECTION direction);

PinList PinsOf(IBaseFilter* filter);
PinList PinsOf(IBaseFilter* filter, PIN_DIRECTION direction);
FilterList FiltersOf(IFilterGraph* graph);
std::vector<CAMMediaType> TypesOf(IPin* pin);    // those that it offers

// The filter itself and all that lie behind its pins of that direction, the nearest first, each once.
FilterList FiltersFrom(IBaseFilter* filter, PIN_DIRECTION direction);
// Those of them without any pin of that direction: renderers downstream, sources upstream.
FilterList ChainEnds(IBaseFilter* filter, PIN_DIRECTION direction);

bool Contains(const FilterList& filters, IBaseFilter* filter);

}    // namespace nolvaret
