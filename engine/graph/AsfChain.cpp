// The chain of an ASF file: its own reader, and decoders that are found by the streams' types.
#include <nolvaret/Text.h>

#include "graph/Connections.h"
#include "graph/FileChains.h"
#include "graph/GuidNames.h"
#include "graph/PinSelection.h"
#include "platform/com/ClassTable.h"
#include "platform/filters/DeviceList.h"

namespace nolvaret {

namespace {

// A new decoder of the device list that takes this type; empty when there is none.
ComPtr<IBaseFilter> FindDmoDecoder(const AM_MEDIA_TYPE& type) {
    for (const GUID& classId : FilterClasses(FilterRole::Decoder)) {
        const ComPtr<IBaseFilter> decoder = CreateClass<IBaseFilter>(classId);
        for (const ComPtr<IPin>& input : PinsOf(decoder.Get(), PINDIR_INPUT))
            if (input->QueryAccept(&type) == S_OK) return decoder;
    }
    return nullptr;
}

HRESULT AddAudio(IGraphBuilder* graph, IBaseFilter* reader, PinList* outputs) {
    constexpr CPinSelection kSound = CPinSelOutFreeWithType(MEDIATYPE_Audio);
    const std::vector<CAMMediaType> types = TypesOf(kSound.First(reader).Get());
    if (types.empty()) return S_OK;
    ComPtr<IBaseFilter> decoder = FindDmoDecoder(types.front());
    if (decoder) {
        if (FAILED(graph->AddFilter(decoder.Get(), u"WM Audio Decoder"))) return S_OK;    // it plays without sound
    } else if (IsDecodedType(types.front())) {
        *outputs = kSound.Select(reader);
        return S_OK;
    } else if (HRESULT hr = CreateAndAddFilter(graph, CLSID_ACMWrapper, GuidToText(CLSID_ACMWrapper), &decoder);
               FAILED(hr)) {
        return hr;
    }
    if (HRESULT hr = ConnectFilters(graph, reader, decoder.Get()); FAILED(hr)) return hr;
    *outputs = kSound.Select(decoder.Get());
    return S_OK;
}

HRESULT AddVideo(IGraphBuilder* graph, IBaseFilter* reader, ComPtr<IPin>* output) {
    const std::vector<CAMMediaType> types = TypesOf(GetOutputPin(reader, MEDIATYPE_Video).Get());
    if (types.empty()) return S_OK;
    const ComPtr<IBaseFilter> decoder = FindDmoDecoder(types.front());
    if (!decoder) return VFW_E_NOT_FOUND;
    if (HRESULT hr = graph->AddFilter(decoder.Get(), u"WM Video Decoder"); FAILED(hr)) return hr;
    if (HRESULT hr = ConnectFilters(graph, reader, decoder.Get()); FAILED(hr)) return hr;
    *output = GetOutputPin(decoder.Get(), MEDIATYPE_Video);
    return S_OK;
}

}    // namespace

HRESULT BuildAsfChain(IGraphBuilder* graph, const std::string& fileName, ChainOutputs* outputs) {
    ComPtr<IBaseFilter> reader;
    if (HRESULT hr = CreateAndAddFilter(graph, CLSID_WMAsfReader, "WM ASF Reader", &reader); FAILED(hr)) return hr;
    const ComPtr<IFileSourceFilter> file = reader.As<IFileSourceFilter>();
    if (!file) return E_NOINTERFACE;
    if (HRESULT hr = file->Load(ToUtf16(fileName).c_str(), nullptr); FAILED(hr)) return hr;
    if (HRESULT hr = AddAudio(graph, reader.Get(), &outputs->audio); FAILED(hr)) return hr;
    if (HRESULT hr = AddVideo(graph, reader.Get(), &outputs->video); FAILED(hr)) return hr;
    return outputs->Check();
}

}    // namespace nolvaret
