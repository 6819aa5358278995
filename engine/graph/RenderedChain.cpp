// The chain that the graph's manager builds by itself, or that a graph file lays down.
#include <nolvaret/Text.h>

#include <algorithm>

#include "foundation/Paths.h"
#include "graph/Connections.h"
#include "graph/FileChains.h"
#include "graph/PinSelection.h"
#include "platform/filters/BaseFilter.h"
#include "platform/filters/GraphFile.h"
#include "platform/system/NoCase.h"
#include "proptree/TargetText.h"

namespace nolvaret {

namespace {

HRESULT RenderFileOrLoadGraph(IGraphBuilder* graph, const std::string& path) {
    if (EqualNoCase(FindFileExtension(path), ".grf")) return LoadGraphFile(graph, path);
    return graph->RenderFile(ToUtf16(path).c_str());
}

void TakeRendererOut(IGraphBuilder* graph, IBaseFilter* renderer, ChainOutputs* outputs) {
    const ComPtr<IPin> video =
        outputs->video ? nullptr : CPinSelection{PINDIR_INPUT, PinState::Connected, MEDIATYPE_Video}.First(renderer);
    const ComPtr<IPin> audio = CPinSelection{PINDIR_INPUT, PinState::Connected, MEDIATYPE_Audio}.First(renderer);
    if (video) outputs->video = DisconnectPin(graph, video.Get());
    if (ComPtr<IPin> feed = DisconnectPin(graph, audio.Get())) outputs->audio.push_back(feed);
    if (video || audio || QueryFor<IBasicVideo>(renderer) || QueryFor<IBasicAudio>(renderer))
        graph->RemoveFilter(renderer);
}

bool ReadsNetwork(IBaseFilter* filter) {
    const ComPtr<IFileSourceFilter> file = QueryFor<IFileSourceFilter>(filter);
    char16_t* path = nullptr;
    std::string scheme;
    return file && file->GetCurFile(&path, nullptr) == S_OK && SplitAndMatchKey(TakeTaskText(path), {}, &scheme) &&
           scheme != "file";
}

bool Captures(const ComPtr<IPin>& pin) {
    const ComPtr<IKsPropertySet> properties = pin.As<IKsPropertySet>();
    GUID category{};
    return properties && properties->Get(AMPROPSETID_Pin, 0, &category, sizeof category) == S_OK &&
           category == PIN_CATEGORY_CAPTURE;
}

}    // namespace

HRESULT BuildRenderedChain(IGraphBuilder* graph, const std::string& fileName, ChainOutputs* outputs) {
    if (HRESULT hr = RenderFileOrLoadGraph(graph, fileName); FAILED(hr)) return hr;
    for (const ComPtr<IBaseFilter>& filter : FiltersOf(graph))
        if (PinsOf(filter.Get(), PINDIR_OUTPUT).empty()) TakeRendererOut(graph, filter.Get(), outputs);
    return outputs->Check();
}

bool IsLiveSource(IFilterGraph* graph) {
    const FilterList filters = FiltersOf(graph);
    return std::any_of(filters.begin(), filters.end(), [](const ComPtr<IBaseFilter>& filter) {
        const PinList outputs = PinsOf(filter.Get(), PINDIR_OUTPUT);
        return ReadsNetwork(filter.Get()) || std::any_of(outputs.begin(), outputs.end(), Captures);
    });
}

}    // namespace nolvaret
