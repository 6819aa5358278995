/*
 * Walks a graph of connected filters through its COM interfaces and returns plain lists, names and
 * owning pointers. The small questions, such as a pin's peer or a filter's pins, are the steps
 * from which FiltersFrom builds its search, and ChainEnds then narrows that result. An object that
 * is null or answers with anything but S_OK counts as having nothing to tell.
 */
#include "platform/filters/Topology.h"

#include <nolvaret/Text.h>

#include <algorithm>

#include "platform/filters/Enumerator.h"

namespace nolvaret {

namespace {

template <class Owner, class Object, class Enumerator>
std::vector<Owner> ListOf(Object* object, HRESULT (Object::*enumerate)(Enumerator**)) {
    std::vector<Owner> all;
    ComPtr<Enumerator> enumerator;
    if (object && (object->*enumerate)(enumerator.Put()) == S_OK) ReadAll(*enumerator, all);
    return all;
}

}    // namespace

ComPtr<IPin> PeerOf(IPin* pin) {
    ComPtr<IPin> peer;
    return pin && pin->ConnectedTo(peer.Put()) == S_OK ? peer : nullptr;
}

ComPtr<IBaseFilter> FilterOf(IPin* pin) {
    PIN_INFO info{};
    // QueryPinInfo hands over a reference to the filter. Attach adopts it without adding another.
    return pin && pin->QueryPinInfo(&info) == S_OK ? ComPtr<IBaseFilter>::Attach(info.pFilter) : nullptr;
}

std::string NameOf(IPin* pin) {
    PIN_INFO info{};
    if (!pin || pin->QueryPinInfo(&info) != S_OK) return {};
    // Only the name is wanted, but the reference that came with it must still be given back.
    if (info.pFilter) info.pFilter->Release();
    return ToUtf8(info.achName);
}

std::string NameOf(IBaseFilter* filter) {
    FILTER_INFO info{};
    if (!filter || filter->QueryFilterInfo(&info) != S_OK) return {};
    if (info.pGraph) info.pGraph->Release();
    return ToUtf8(info.achName);
}

bool HasDirection(IPin* pin, PIN_DIRECTION direction) {
    PIN_DIRECTION actual;
    return pin && pin->QueryDirection(&actual) == S_OK && actual == direction;
}

PinList PinsOf(IBaseFilter* filter) { return ListOf<ComPtr<IPin>>(filter, &IBaseFilter::EnumPins); }

PinList PinsOf(IBaseFilter* filter, PIN_DIRECTION direction) {
    PinList pins = PinsOf(filter);
    // A pin that fails to tell its direction is dropped too.
    std::erase_if(pins, [&](const ComPtr<IPin>& pin) { return !HasDirection(pin.Get(), direction); });
    return pins;
}

FilterList FiltersOf(IFilterGraph* graph) { return ListOf<ComPtr<IBaseFilter>>(graph, &IFilterGraph::EnumFilters); }

std::vector<CAMMediaType> TypesOf(IPin* pin) { return ListOf<CAMMediaType>(pin, &IPin::EnumMediaTypes); }

bool Contains(const FilterList& filters, IBaseFilter* filter) {
    return std::any_of(filters.begin(), filters.end(),
                       [&](const ComPtr<IBaseFilter>& listed) { return IsSameObject(listed.Get(), filter); });
}

FilterList FiltersFrom(IBaseFilter* filter, PIN_DIRECTION direction) {
    FilterList found;
    if (filter) found.emplace_back(filter);
    // The list is both result and queue. If A feeds B and C, and both feed D, it grows to A, B, C,
    // D, and the second way to D adds nothing; loops end for the same reason. It goes by index
    // because push_back may move the elements.
    for (size_t at = 0; at < found.size(); ++at) {
        for (const ComPtr<IPin>& pin : PinsOf(found[at].Get(), direction)) {
            const ComPtr<IBaseFilter> neighbour = FilterOf(PeerOf(pin.Get()).Get());
            if (neighbour && !Contains(found, neighbour.Get())) found.push_back(neighbour);
        }
    }
    return found;
}

FilterList ChainEnds(IBaseFilter* filter, PIN_DIRECTION direction) {
    FilterList ends = FiltersFrom(filter, direction);
    // A filter with an unconnected pin of that direction is no end. One without such pins is its
    // own end.
    std::erase_if(ends, [&](const ComPtr<IBaseFilter>& end) { return !PinsOf(end.Get(), direction).empty(); });
    return ends;
}

}    // namespace nolvaret
