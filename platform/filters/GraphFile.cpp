/*
 * Builds a graph from a text file in three steps that share one map of nodes: ReadNodes fills it
 * from the keys, AddNode creates each filter and loads its file, ConnectNode joins a filter to the
 * one it names as its source. All filters are added before the first connection, because a node
 * may name one that sorts after it. The map holds a reference to each filter until Load returns.
 * Any failure ends in LoadGraphFile, which clears the graph.
 */
#include "platform/filters/GraphFile.h"

#include <nolvaret/Text.h>

#include <filesystem>
#include <map>

#include "platform/com/Registration.h"
#include "platform/filters/DeviceList.h"
#include "platform/filters/Topology.h"
#include "platform/system/ComCall.h"
#include "platform/system/File.h"
#include "platform/system/SettingsText.h"

namespace nolvaret {

namespace {

constexpr std::string_view kStream = "ActiveMovieGraph\\";
constexpr size_t kMaxFileSize = 1 << 20;

struct Node {
    SettingsKey values;
    ComPtr<IBaseFilter> filter;
};
using Nodes = std::map<std::string, Node, LessNoCase>;

HRESULT ReadNodes(const std::string& path, Nodes& nodes) {
    std::string text;
    if (HRESULT hr = ReadFile(path, text, kMaxFileSize); FAILED(hr)) return hr;
    SettingsKeys keys;
    // A text of exactly 1,048,576 bytes may have been cut at the limit, so it is refused along
    // with one that does not parse.
    if (text.size() == kMaxFileSize || !ParseSettings(text, keys).empty()) return E_FAIL;
    for (const auto& [key, values] : keys)
        if (EqualNoCase(std::string_view(key).substr(0, kStream.size()), kStream))
            nodes[key.substr(kStream.size())].values = values;
    return nodes.empty() ? E_FAIL : S_OK;
}

HRESULT CreateFilter(const std::string& name, ComPtr<IBaseFilter>& filter) {
    if (const std::optional<GUID> classId = ClassIdFromText(name))
        return CoCreateInstance(*classId, nullptr, 0, IID_IBaseFilter, filter.PutVoid());
    ComPtr<IMoniker> entry;
    if (HRESULT hr = MonikerFromDisplayName(DeviceDisplayName(CLSID_LegacyAmFilterCategory, name), &entry); FAILED(hr))
        return hr;
    return entry->BindToObject(IID_IBaseFilter, filter.PutVoid());
}

HRESULT AddNode(IGraphBuilder* graph, const std::string& name, Node& node, const std::filesystem::path& folder) {
    if (HRESULT hr = CreateFilter(SettingText(node.values, "filter"), node.filter); FAILED(hr)) return hr;
    if (HRESULT hr = graph->AddFilter(node.filter.Get(), ToUtf16(name).c_str()); FAILED(hr)) return hr;
    const std::string file = SettingText(node.values, "file");
    if (file.empty()) return S_OK;
    const ComPtr<IFileSourceFilter> source = node.filter.As<IFileSourceFilter>();
    if (!source) return E_NOINTERFACE;
    // An address goes to the filter untouched. A path is joined to the graph file's folder, and
    // operator/ lets an absolute path replace that folder.
    const bool isUrl = file.find("://") != file.npos;
    return source->Load(ToUtf16(isUrl ? file : (folder / file).string()).c_str(), nullptr);
}

HRESULT ConnectNode(IGraphBuilder* graph, const Node& node, const Nodes& nodes) {
    const std::string from = SettingText(node.values, "from"), pinName = SettingText(node.values, "pin");
    if (from.empty()) return S_OK;
    const auto source = nodes.find(from);
    const PinList inputs = PinsOf(node.filter.Get(), PINDIR_INPUT);
    // Stays the result if the source has no output yet or none with the wanted name; Load may then
    // try this node again.
    HRESULT hr = VFW_E_NOT_FOUND;
    if (source == nodes.end() || inputs.empty()) return hr;
    for (const ComPtr<IPin>& output : PinsOf(source->second.filter.Get(), PINDIR_OUTPUT)) {
        if (!pinName.empty() && NameOf(output.Get()) != pinName) continue;
        if (hr = graph->Connect(output.Get(), inputs.front().Get()); SUCCEEDED(hr)) break;
    }
    return hr;
}

HRESULT Load(IGraphBuilder* graph, const std::string& path) {
    Nodes nodes;
    if (HRESULT hr = ReadNodes(path, nodes); FAILED(hr)) return hr;
    for (auto& [name, node] : nodes)
        if (HRESULT hr = AddNode(graph, name, node, std::filesystem::path(path).parent_path()); FAILED(hr)) return hr;
    // A decoder offers its output only once it is fed, so sources go first, whatever their names.
    std::vector<const Node*> waiting;
    for (const auto& [name, node] : nodes) waiting.push_back(&node);
    HRESULT failure = S_OK;
    // Connecting happens inside the predicate, which is sound because erase_if calls it exactly
    // once for each element.
    const auto connects = [&](const Node* node) {
        const HRESULT hr = ConnectNode(graph, *node, nodes);
        if (FAILED(hr)) failure = hr;
        return SUCCEEDED(hr);
    };
    // Take A fed by B, and B fed by source C, where B has no output until it is fed. Round one
    // fails for A, connects B and drops C, which has no "from"; round two connects A. A round
    // without success ends the loop, so a circle or an unknown name can't keep it running.
    while (std::erase_if(waiting, connects) > 0) {
    }
    // If nodes are left, the last round failed for each of them, so failure holds a code from that
    // round.
    return waiting.empty() ? S_OK : failure;
}

}    // namespace

HRESULT LoadGraphFile(IGraphBuilder* graph, const std::string& path) {
    const HRESULT hr = ComCall([&] { return Load(graph, path); });
    // Load can stop halfway with filters already added. The list comes from the graph itself, so
    // filters that were in it before the call go too.
    if (FAILED(hr))
        for (const ComPtr<IBaseFilter>& filter : FiltersOf(graph)) graph->RemoveFilter(filter.Get());
    return hr;
}

}    // namespace nolvaret
