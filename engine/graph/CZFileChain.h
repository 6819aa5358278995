// The graph of one file, from its splitter to the sink.
#pragma once
#include <memory>
#include <string>

#include "graph/CGraphThreadControl.h"
#include "platform/filters/LoadTerms.h"
#include "proptree/Node.h"

namespace nolvaret {

// One thread at a time builds or releases it, also a streaming thread from inside a delivery; Control is for any.
class CZFileChain {
public:
    // `options` say how to build (GraphOptions.h), and become the sink's.
    explicit CZFileChain(XMLParse::XMLNodePtr options) : options_(std::move(options)) {}
    ~CZFileChain() { ReleaseGraph(); }

    // From the description of the file's type, else by the manager's own choice, whose failure is the result. The graph
    // is stopped then, and with "register-graph" among the running objects. Nothing is left after a failure.
    // `abort` ends the wait for a source that is slow to open.
    HRESULT Build(const std::string& fileName, std::shared_ptr<CThreadEventReceiver> events,
                  std::stop_token abort = {});

    // Stops the graph and takes it apart.
    void ReleaseGraph();

    // Empty while nothing is built.
    const ComPtr<IGraphBuilder>& Graph() const { return graph_; }
    const ComPtr<IBaseFilter>& Sink() const { return sink_; }

    bool IsLive() const { return isLive_; }    // known only of a graph that the manager has built or loaded

    CGraphThreadControl& Control() { return control_; }

private:
    HRESULT CreateGraph(const LoadTerms& terms);
    HRESULT BuildFileGraph(const std::string& fileName, const LoadTerms& terms);
    void RegisterGraph();

    const XMLParse::XMLNodePtr options_;
    ComPtr<IGraphBuilder> graph_;
    ComPtr<IBaseFilter> sink_;
    bool isLive_ = false;
    uint32_t runningCookie_ = 0;
    CGraphThreadControl control_;
};

}    // namespace nolvaret
