// The three ways from a file to pins with decoded pictures and sound, and the way from those to the sink. Each works in
// a stopped graph, and leaves what it has added there when it fails.
#pragma once
#include <string>

#include "platform/filters/GraphInterfaces.h"
#include "platform/filters/Topology.h"
#include "proptree/Node.h"

namespace nolvaret {

struct ChainOutputs {
    ComPtr<IPin> video;    // empty for a file without pictures
    PinList audio;

    // The last step of each way: E_UNEXPECTED for a file that gives nothing.
    HRESULT Check() const { return video || !audio.empty() ? S_OK : E_UNEXPECTED; }
};

// With the splitter and the decoders that the options prefer, and the tracks that they choose; writes "video-tracks",
// "audio-tracks" and "pmt" there. E_NOTIMPL, with nothing added, when they don't describe the file's type.
HRESULT BuildDescribedChain(IGraphBuilder* graph, const XMLParse::XMLNodePtr& options, const std::string& fileName,
                            ChainOutputs* outputs);

// For ASF files: the first picture stream and the first sound stream, or all of PCM.
HRESULT BuildAsfChain(IGraphBuilder* graph, const std::string& fileName, ChainOutputs* outputs);

// Lets the manager render the file, or loads a ".grf" file, and takes the renderers out again: the first picture stream
// and all sound.
HRESULT BuildRenderedChain(IGraphBuilder* graph, const std::string& fileName, ChainOutputs* outputs);

// Adds the sink, set up for a file, and connects all outputs to it. `options` are also the sink's.
HRESULT ConnectChainToSink(IGraphBuilder* graph, const XMLParse::XMLNodePtr& options, IBaseFilter* sink,
                           const ChainOutputs& outputs);

// Pixels or PCM, which need no decoder.
bool IsDecodedType(const AM_MEDIA_TYPE& type);

// Whether a source of the graph reads from a network, or captures.
bool IsLiveSource(IFilterGraph* graph);

}    // namespace nolvaret
