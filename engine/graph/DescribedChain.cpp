// The chain of a file whose type says which filters to try.
#include <nolvaret/Text.h>

#include <optional>

#include "formats/MediaTypes.h"
#include "foundation/PixelFormatText.h"
#include "graph/CDecodeParser.h"
#include "graph/FileChains.h"
#include "graph/GraphOptions.h"
#include "graph/GuidNames.h"
#include "graph/PinSelection.h"
#include "graph/PreferenceList.h"
#include "graph/TrackChoice.h"

namespace nolvaret {

namespace {

using namespace graph_options;
using XMLParse::XMLNodePtr;

constexpr std::string_view kDvSplitters = "{4EB31670-9FC6-11CF-AF6E-00AA00B67A42},Brimlecore DV Splitter";

// What differs between pictures and sound in the choice of a decoder.
struct StreamKind {
    GUID majorType;
    std::string_view decoders;            // the option with the general list, and the decoder's role
    std::string_view codeNode;            // of the table of types: lists by code or wave tag
    const Undeclared<bool>* codeFirst;    // puts those before the general list; null: they always are
};
constexpr StreamKind kVideo{MEDIATYPE_Video, kVideoDecoder, "FCC", &kFccFirst};
// Used when all tracks are decoded: "tag-first" then decides the order of the lists. For a single
// chosen track, and for a source without a splitter, kOneAudioTrack puts the table's list first
// whatever that option says.
constexpr StreamKind kEachAudioTrack{MEDIATYPE_Audio, kAudioDecoder, "ACM", &kTagFirst};
constexpr StreamKind kOneAudioTrack{MEDIATYPE_Audio, kAudioDecoder, "ACM", nullptr};

// Subtypes that spell no code.
constexpr struct {
    GUID subtype;
    std::string_view code;
} kCodesOfSubtypes[] = {
    {Guid("E06D8026-DB46-11CF-B4D1-00805F6CBBEA"), "MPG2"},
    {Guid("E436EB86-524F-11CE-9F53-0020AF0BA770"), "MPG2"},
    {Guid("8D2D71CB-243F-45E3-B2D8-5FD7967EC09B"), "H264"},
};

// Tells a missing attribute from an empty one: no node, no name or no attribute gives nullopt,
// while an attribute with empty text gives an optional that holds "". BuildDescribedChain and
// AddDvSplitter decide by that difference.
std::optional<std::string> FindText(const XMLNodePtr& node, std::string_view name) {
    std::string text;
    return node && !name.empty() && node->GetAttribute(name, &text) ? std::optional(text) : std::nullopt;
}

// "H264" for pictures, "85" for sound; empty when the type has none.
std::string CodeOf(const AM_MEDIA_TYPE& type) {
    if (type.majortype == MEDIATYPE_Audio) {
        WAVEFORMATEXTENSIBLE wave;
        // The tag is written in decimal: 0x0055 gives "85".
        return GetWaveFormatEx(&type, &wave) ? std::to_string(wave.Format.wFormatTag) : std::string();
    }
    // The table is asked first, because the first field of its GUIDs isn't text. For a subtype
    // that isn't listed, that field is read as four characters, 0x34363248 being "H264".
    for (const auto& row : kCodesOfSubtypes)
        if (row.subtype == type.subtype) return std::string(row.code);
    return FourCCToText(type.subtype.Data1);
}

// Keeps the order of the pins, so that the track numbers which ChooseTracks gives for these names
// also index the pins.
std::vector<std::string> NamesOf(const PinList& pins) {
    std::vector<std::string> names;
    for (const ComPtr<IPin>& pin : pins) names.push_back(NameOf(pin.Get()));
    return names;
}

// Builds the chain for one file: source, splitter, then decoders for the chosen streams. As soon
// as a splitter is in place, sourcePin_ is cleared and DecodeSource yields nothing; without a
// splitter the pin lists stay empty. AddDvSplitter may change settings_, so it has to run before
// any decoder list is read. The ChainOutputs belong to the caller and must outlive the object.
class DescribedChain {
public:
    DescribedChain(IGraphBuilder* graph, const XMLNodePtr& options, ChainOutputs* outputs)
        : graph_(graph), options_(options), settings_(options), outputs_(*outputs) {}

    HRESULT Build(const std::string& fileName) {
        if (HRESULT hr = AddSource(fileName); FAILED(hr)) return hr;
        if (HRESULT hr = AddSplitter(fileName); FAILED(hr)) return hr;
        const TrackChoice tracks = ChooseTracks(options_, NamesOf(videoPins_), NamesOf(audioPins_));
        if (HRESULT hr = AddVideo(tracks.video); FAILED(hr)) return hr;
        if (HRESULT hr = AddAudio(tracks.audio); FAILED(hr)) return hr;
        return outputs_.Check();
    }

private:
    HRESULT AddSource(const std::string& fileName);
    HRESULT AddSplitter(const std::string& fileName);
    HRESULT AddDvSplitter(IPin* interleaved);
    HRESULT AddVideo(size_t track);
    HRESULT AddAudio(std::optional<size_t> track);
    HRESULT Decode(IPin* stream, const StreamKind& kind, ComPtr<IPin>* output);
    ComPtr<IPin> DecodeSource(const StreamKind& kind);
    HRESULT RenderDecoder(IPin* stream, ComPtr<IBaseFilter>* decoder);
    std::string DecoderList(const StreamKind& kind, const std::string& code) const;

    IGraphBuilder* const graph_;
    const XMLNodePtr options_;
    const XMLNodePtr types_ = CDecodeParser::Get().Root();
    XMLNodePtr settings_;    // names the decoders: the options, or the node "DV" behind a DV splitter
    ChainOutputs& outputs_;
    ComPtr<IPin> sourcePin_;    // of the file source, until a splitter stands in its place
    PinList videoPins_, audioPins_;
};

HRESULT DescribedChain::AddSource(const std::string& fileName) {
    ComPtr<IBaseFilter> source;
    if (HRESULT hr = CreateAndAddFilter(graph_, CLSID_AsyncReader, GuidToText(CLSID_AsyncReader), &source); FAILED(hr))
        return hr;
    const ComPtr<IFileSourceFilter> file = source.As<IFileSourceFilter>();
    if (!file) return E_UNEXPECTED;
    // When the load fails, the result of RemoveFilter is returned, so Build can go on with an
    // empty sourcePin_. AddSplitter then insists on a splitter that is a file source itself.
    if (FAILED(file->Load(ToUtf16(fileName).c_str(), nullptr)))
        return graph_->RemoveFilter(source.Get());    // a splitter may still load it, from a network for one
    sourcePin_ = GetOutputPin(source.Get(), GUID_NULL);
    return sourcePin_ ? S_OK : E_UNEXPECTED;
}

HRESULT DescribedChain::AddSplitter(const std::string& fileName) {
    const ComPtr<IBaseFilter> splitter = TryCreateFilter(graph_, FindText(options_, kSplitter).value_or(""),
                                                         {kSplitter, sourcePin_.Get(), ConnectMode::Direct, fileName});
    if (!splitter) return sourcePin_ ? S_OK : E_FAIL;    // a decoder may take the file as it is
    if (!sourcePin_ && !splitter.As<IFileSourceFilter>()) return Z_E_NO_ENTRY;
    // A source pin that stayed unconnected means that the splitter reads the file on its own, and
    // the file source isn't needed.
    if (sourcePin_ && !PeerOf(sourcePin_.Get())) graph_->RemoveFilter(FilterOf(sourcePin_.Get()).Get());
    sourcePin_.Reset();

    videoPins_ = CPinSelOutFreeWithType(MEDIATYPE_Video).Select(splitter.Get());
    audioPins_ = CPinSelOutFreeWithType(MEDIATYPE_Audio).Select(splitter.Get());
    const ComPtr<IPin> interleaved = GetOutputPin(splitter.Get(), MEDIATYPE_Interleaved);
    return interleaved ? AddDvSplitter(interleaved.Get()) : S_OK;
}

HRESULT DescribedChain::AddDvSplitter(IPin* interleaved) {
    const XMLNodePtr dv = GetNode(types_, "DV"), stored = GetNode(types_, kDvSplitter);
    // From here on the decoder lists are read from the "DV" node instead of the options, for sound
    // as well as for pictures.
    if (dv) settings_ = dv;
    // The list comes from the first place that has one: the "DV" node, or the options when there
    // is no such node; then the text of the table's "dv-splitter" node, unless empty; then
    // kDvSplitters. An empty attribute counts as found and ends the search.
    std::optional<std::string> list = FindText(settings_, dv ? kSplitter : kDvSplitter);
    if (!list && stored && !stored->GetValueText().empty()) list = stored->GetValueText();
    const ComPtr<IBaseFilter> splitter =
        TryCreateFilter(graph_, list.value_or(std::string(kDvSplitters)), {kDvSplitter, interleaved});
    if (!splitter) return E_FAIL;
    // These pins replace those of the file's splitter only where there are some, so sound that the
    // file's splitter gives on its own pins is kept when the DV splitter has none.
    if (PinList video = CPinSelOutFreeWithType(MEDIATYPE_Video).Select(splitter.Get()); !video.empty())
        videoPins_ = std::move(video);
    if (PinList audio = CPinSelOutFreeWithType(MEDIATYPE_Audio).Select(splitter.Get()); !audio.empty())
        audioPins_ = std::move(audio);
    return S_OK;
}

HRESULT DescribedChain::AddVideo(size_t track) {
    if (!videoPins_.empty()) return Decode(videoPins_[track].Get(), kVideo, &outputs_.video);
    outputs_.video = DecodeSource(kVideo);
    return S_OK;
}

// A track that nothing decodes stays silent, and the file plays without it.
HRESULT DescribedChain::AddAudio(std::optional<size_t> track) {
    // Gives nothing once a splitter is in place, and without one the loop below has no pins to
    // visit, so the two ways never both add sound.
    if (ComPtr<IPin> output = DecodeSource(kOneAudioTrack)) outputs_.audio.push_back(output);
    for (size_t index = 0; index < audioPins_.size(); ++index) {
        if (track && index != *track) continue;
        ComPtr<IPin> output;
        const HRESULT hr = Decode(audioPins_[index].Get(), track ? kOneAudioTrack : kEachAudioTrack, &output);
        // Only a chosen track can fail the build, and only with E_UNEXPECTED, as when its decoder
        // has no sound output. After other errors the track is just left out.
        if (hr == E_UNEXPECTED && track) return hr;
        if (output) outputs_.audio.push_back(output);
    }
    return S_OK;
}

// The stream itself when it needs no decoder, else the output of a listed one, else of the one that the graph chooses.
HRESULT DescribedChain::Decode(IPin* stream, const StreamKind& kind, ComPtr<IPin>* output) {
    const std::vector<CAMMediaType> types = TypesOf(stream);
    if (!types.empty() && IsDecodedType(types.front())) {
        *output = stream;
        return S_OK;
    }
    const std::string list = DecoderList(kind, types.empty() ? std::string() : CodeOf(types.front()));
    ComPtr<IBaseFilter> decoder = TryCreateFilter(graph_, list, {kind.decoders, stream});
    if (!decoder)
        if (HRESULT hr = RenderDecoder(stream, &decoder); FAILED(hr)) return hr;
    *output = GetOutputPin(decoder.Get(), kind.majorType);
    // A decoder without an output of the wanted kind is of no use and mustn't stay in the graph.
    if (!*output) graph_->RemoveFilter(decoder.Get());
    return *output ? S_OK : E_UNEXPECTED;
}

// The graph may put other filters between source and decoder here. No stream type is known yet, so
// the code is empty and DecoderList gives the general list alone.
ComPtr<IPin> DescribedChain::DecodeSource(const StreamKind& kind) {
    if (!sourcePin_) return nullptr;
    const FilterJob job{kind.decoders, sourcePin_.Get(), ConnectMode::Intelligent};
    return GetOutputPin(TryCreateFilter(graph_, DecoderList(kind, {}), job).Get(), kind.majorType);
}

// Keeps only the first filter of what the graph renders the stream with.
HRESULT DescribedChain::RenderDecoder(IPin* stream, ComPtr<IBaseFilter>* decoder) {
    // Render builds the branch down to its end. With a decoder and a renderer behind the stream,
    // the decoder is the peer of the stream's pin and the renderer is the end. Removing the chain
    // back from there, with the decoder and its feeders spared, frees the decoder's output for
    // Decode.
    if (HRESULT hr = graph_->Render(stream); FAILED(hr)) return hr;
    *decoder = FilterOf(PeerOf(stream).Get());
    const FilterList ends = ChainEnds(decoder->Get(), PINDIR_OUTPUT);
    if (ends.empty()) return E_UNEXPECTED;
    RemoveChainFilters(graph_, ends.front().Get(), decoder->Get());
    return S_OK;
}

// A list for the code in the settings themselves goes before the general one, and the table isn't
// asked. Otherwise, with "A" as the general list and "B" in the table, the result is "B,A" when
// the code goes first and "A,B" when it doesn't.
std::string DescribedChain::DecoderList(const StreamKind& kind, const std::string& code) const {
    const std::string general = FindText(settings_, kind.decoders).value_or("");
    if (const std::optional<std::string> own = FindText(settings_, code)) return *own + ',' + general;
    const std::optional<std::string> shared = FindText(GetNode(types_, kind.codeNode), code);
    if (!shared) return general;
    const bool isFirst = !kind.codeFirst || ReadOption(settings_, *kind.codeFirst);
    return isFirst ? *shared + ',' + general : general + ',' + *shared;
}

}    // namespace

bool IsDecodedType(const AM_MEDIA_TYPE& type) {
    if (type.majortype == MEDIATYPE_Video) return FindPixelFormatRow(static_cast<eZFCC>(type.subtype.Data1)) >= 0;
    WAVEFORMATEXTENSIBLE wave;
    return type.majortype == MEDIATYPE_Audio && GetWaveFormatEx(&type, &wave) &&
           (wave.Format.wFormatTag == WAVE_FORMAT_PCM || wave.Format.wFormatTag == WAVE_FORMAT_EXTENSIBLE);
}

HRESULT BuildDescribedChain(IGraphBuilder* graph, const XMLNodePtr& options, const std::string& fileName,
                            ChainOutputs* outputs) {
    const std::optional<std::string> type = FindText(options, kFileType);
    if (!type) return E_NOTIMPL;
    const bool namesSplitter = FindText(options, kSplitter).has_value();
    // An "ASF" file goes on to DescribedChain only when the options name a splitter; "ASF-Int"
    // never does.
    if (*type == "ASF-Int" || (*type == "ASF" && !namesSplitter)) return BuildAsfChain(graph, fileName, outputs);
    // Presence counts here, not content: one empty list is enough to try this way.
    if (!namesSplitter && !FindText(options, kVideoDecoder) && !FindText(options, kAudioDecoder)) return E_NOTIMPL;
    return DescribedChain(graph, options, outputs).Build(fileName);
}

}    // namespace nolvaret
