// The last step of every chain: its outputs go into the sink.
#include <nolvaret/Ids.h>

#include "foundation/PixelFormatText.h"
#include "graph/Connections.h"
#include "graph/FileChains.h"
#include "graph/GraphOptions.h"
#include "platform/com/ClassTable.h"
#include "platform/system/NoCase.h"
#include "sink/SinkOptions.h"

namespace nolvaret {

namespace {

using XMLParse::XMLNodePtr;

// For a pin that captures MJPEG. Neither is ours: they are used when the class table has them.
constexpr struct {
    GUID classId;
    std::string_view name;
    const Undeclared<bool>* option;    // that allows it; null: always
} kMjpegDecoders[] = {
    {Guid("979520BE-4C52-4BA7-A534-B145EDCFDF21"), "BMD MJPEG Decoder", &graph_options::kMjpegFirstDecoder},
    {Guid("301056D0-6DFF-11D2-9EEB-006008039E37"), "MS MJPEG Decoder", nullptr},
};

bool CapturesMjpeg(IPin* pin) {
    const ComPtr<IAMStreamConfig> config = QueryFor<IAMStreamConfig>(pin);
    AM_MEDIA_TYPE* format = nullptr;
    if (!config || config->GetFormat(&format) != S_OK || !format) return false;
    const bool isMjpeg = EqualNoCase(FourCCToText(format->subtype.Data1), "MJPG");
    DeleteMediaType(format);
    return isMjpeg;
}

HRESULT ConnectVideo(IGraphBuilder* graph, const XMLNodePtr& options, IBaseFilter* sink, IPin* video) {
    const bool isMjpeg = CapturesMjpeg(video);
    const bool sinkDecodes =
        isMjpeg && ReadOption(options, graph_options::kMjpegInSink) && CreateClass<IUnknown>(CLSID_ZPacketDecoder);
    if (sinkDecodes) SetNodeAttribute(options, sink_options::kAcceptMjpg.path, true);
    if ((!isMjpeg || sinkDecodes) && ConnectPinToFilter(graph, video, sink) == S_OK) return S_OK;

    for (const auto& row : kMjpegDecoders) {
        if (row.option && !ReadOption(options, *row.option)) continue;
        ComPtr<IBaseFilter> decoder;
        if (FAILED(CreateAndAddFilter(graph, row.classId, row.name, &decoder))) continue;
        if (ConnectPinToFilter(graph, video, decoder.Get()) == S_OK &&
            ConnectFilters(graph, decoder.Get(), sink) == S_OK)
            return S_OK;
        graph->RemoveFilter(decoder.Get());
    }
    return ConnectPinToFilter(graph, video, sink, ConnectMode::Intelligent);
}

}    // namespace

HRESULT ConnectChainToSink(IGraphBuilder* graph, const XMLNodePtr& options, IBaseFilter* sink,
                           const ChainOutputs& outputs) {
    // A file has exact times, and its receiver sets the pace.
    SetNodeAttribute(options, sink_options::kLiveInput.path, false);
    SetNodeAttribute(options, sink_options::kCorrectFps.path, false);
    SetNodeAttribute(options, sink_options::kVideoCorrectTime.path, false);
    SetNodeAttribute(options, sink_options::kAudioMaxDuration.path, 0);
    if (HRESULT hr = AddFilterChecked(graph, "Brimlecore ZSink", sink); FAILED(hr)) return hr;
    if (outputs.video)
        if (HRESULT hr = ConnectVideo(graph, options, sink, outputs.video.Get()); FAILED(hr)) return hr;
    for (const ComPtr<IPin>& audio : outputs.audio)
        if (HRESULT hr = ConnectPinToFilter(graph, audio.Get(), sink); FAILED(hr)) return hr;
    return S_OK;
}

}    // namespace nolvaret
