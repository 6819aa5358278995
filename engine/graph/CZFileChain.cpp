#include "graph/CZFileChain.h"

#include <unistd.h>

#include "foundation/TextTools.h"
#include "graph/FileChains.h"
#include "graph/GraphOptions.h"
#include "platform/com/RunningObjects.h"
#include "proptree/XmlWriter.h"
#include "sink/SinkFilter.h"

namespace nolvaret {

HRESULT CZFileChain::Build(const std::string& fileName, std::shared_ptr<CThreadEventReceiver> events,
                           std::stop_token abort) {
    if (!options_) return E_UNEXPECTED;
    const HRESULT hr = ComCall([&] {
        HRESULT built = BuildFileGraph(fileName, {SaveToStream(options_), abort});
        if (SUCCEEDED(built)) built = control_.Start(std::move(events), graph_.Get());
        if (SUCCEEDED(built) && ReadOption(options_, graph_options::kRegisterGraph)) RegisterGraph();
        return built;
    });
    if (FAILED(hr)) ReleaseGraph();
    return hr;
}

HRESULT CZFileChain::CreateGraph(const LoadTerms& terms) {
    ReleaseGraph();
    const HRESULT hr = CoCreateInstance(CLSID_FilterGraph, nullptr, 0, IID_IGraphBuilder, graph_.PutVoid());
    if (const auto loading = graph_.As<IZLoadTerms_I>()) loading->LoadTermsSet_I(terms);
    return hr;
}

HRESULT CZFileChain::BuildFileGraph(const std::string& fileName, const LoadTerms& terms) {
    ChainOutputs outputs;
    if (HRESULT hr = CreateGraph(terms); FAILED(hr)) return hr;
    if (FAILED(BuildDescribedChain(graph_.Get(), options_, fileName, &outputs))) {
        outputs = {};
        if (HRESULT hr = CreateGraph(terms); FAILED(hr)) return hr;
        if (HRESULT hr = BuildRenderedChain(graph_.Get(), fileName, &outputs); FAILED(hr)) return hr;
        isLive_ = IsLiveSource(graph_.Get());
    }
    if (HRESULT hr = CreateSinkFilter(sink_.Put(), options_); FAILED(hr)) return hr;
    return ConnectChainToSink(graph_.Get(), options_, sink_.Get(), outputs);
}

// Among the running objects, only for looking at it.
void CZFileChain::RegisterGraph() {
    const auto address = static_cast<uint32_t>(reinterpret_cast<uintptr_t>(graph_.Get()));
    const std::string name = FormatText("FilterGraph %08x pid %08x", address, static_cast<uint32_t>(getpid()));
    RegisterRunning(name, graph_.Get(), &runningCookie_);
}

void CZFileChain::ReleaseGraph() {
    control_.Stop();
    if (runningCookie_ != 0) RevokeRunning(std::exchange(runningCookie_, 0));
    // A client that found the graph among the running objects may still hold it, which would keep the file open.
    for (const ComPtr<IBaseFilter>& filter : FiltersOf(graph_.Get())) graph_->RemoveFilter(filter.Get());
    isLive_ = false;
    sink_.Reset();
    graph_.Reset();
}

}    // namespace nolvaret
