// Lists such as "AVI Splitter, {4EB31670-9FC6-11CF-AF6E-00AA00B67A42}": filters to try for one job, in that order.
#pragma once
#include <string>
#include <string_view>

#include "graph/Connections.h"

namespace nolvaret {

struct FilterJob {
    std::string_view role;    // "splitter", "videodecoder": part of the name of a filter that is listed by its id
    IPin* input = nullptr;    // what it is to be connected to
    ConnectMode connection = ConnectMode::Direct;
    std::string_view fileName{};    // what it is to load instead, if it loads files
};

// The first filter of the list that can be made and does the job; it is in the graph then. Empty when none does, and
// the graph is as it was. A filter without inputs needs no connection.
ComPtr<IBaseFilter> TryCreateFilter(IGraphBuilder* graph, std::string_view list, const FilterJob& job);

}    // namespace nolvaret
