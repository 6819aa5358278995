#include "graph/PreferenceList.h"

#include <nolvaret/Text.h>

#include "foundation/TextLists.h"
#include "foundation/TextTools.h"
#include "graph/CDecodeParser.h"

namespace nolvaret {

namespace {

HRESULT PutToWork(IGraphBuilder* graph, IBaseFilter* filter, const FilterJob& job) {
    if (const auto source = QueryFor<IFileSourceFilter>(filter); source && !job.fileName.empty())
        return source->Load(ToUtf16(job.fileName).c_str(), nullptr);
    const PinList inputs = PinsOf(filter, PINDIR_INPUT);
    if (!job.input || inputs.empty()) return S_OK;
    return ConnectChecked(graph, job.input, inputs.front().Get(), job.connection);
}

}    // namespace

ComPtr<IBaseFilter> TryCreateFilter(IGraphBuilder* graph, std::string_view list, const FilterJob& job) {
    for (const std::string& entry : SplitByChar(list, ',')) {
        ComPtr<IBaseFilter> filter;
        std::string name(job.role);
        if (FAILED(CDecodeParser::Get().ParseFilterSpec(TrimText(entry), &filter, &name))) continue;
        if (FAILED(graph->AddFilter(filter.Get(), ToUtf16(name).c_str()))) continue;
        if (SUCCEEDED(ComCall([&] { return PutToWork(graph, filter.Get(), job); }))) return filter;
        graph->RemoveFilter(filter.Get());
    }
    return nullptr;
}

}    // namespace nolvaret
