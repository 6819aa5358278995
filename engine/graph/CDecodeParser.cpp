#include "graph/CDecodeParser.h"

#include <chrono>
#include <cstdint>
#include <cstring>
#include <filesystem>
#include <optional>
#include <vector>

#include "foundation/Paths.h"
#include "foundation/TextLists.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"
#include "framework/StoredOptions.h"
#include "graph/FileTypes.h"
#include "platform/system/File.h"
#include "platform/system/WorkPool.h"
#include "proptree/TargetText.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

// What a user may add a type for.
constexpr std::string_view kDrawnNames[] = {"none", "transparent", "bars", "videoq", "bars75", "bars100",
                                            "red",  "green",       "blue", "white",  "black"};

constexpr size_t kBeginning = 512;               // bytes of a file in which its signature lies
constexpr std::chrono::seconds kUsualLook{1};    // what takes longer is left to a reader, which has a limit

bool IsDrawnName(std::string_view target) {
    for (std::string_view name : kDrawnNames)
        if (EqualNoCase(name, target)) return true;
    return target.empty();
}

bool IsSignature(std::string_view mark) {
    const size_t colon = mark.find(':');
    return colon != mark.npos && mark.substr(colon, 3) != "://";
}

bool MatchesSignature(std::string_view beginning, std::string_view mark) {
    const int32_t offset = ReadInt(mark);
    if (offset < 0 || !mark.starts_with(':') || offset + size_t{4} > beginning.size()) return false;
    mark.remove_prefix(1);
    const std::string_view there = beginning.substr(static_cast<size_t>(offset), 4);
    if (!StartsWithNoCase(mark, "0x")) return !mark.empty() && there.starts_with(mark.substr(0, 4));
    const auto number = static_cast<uint32_t>(ReadInt(mark));
    for (int i = 0; i < 4; ++i)
        if (static_cast<uint8_t>(there[static_cast<size_t>(i)]) != (number >> (24 - 8 * i) & 0xFF)) return false;
    return true;
}

struct TypeMark {
    XMLNodePtr type;
    std::string text;
};

std::vector<TypeMark> ListMarks(const XMLNodePtr& root) {
    std::vector<TypeMark> marks;
    for (const XMLNodePtr& type : root->GetChildren()) {
        if (type->IsText()) continue;
        for (const std::string& mark : SplitByChar(type->GetValueText(), ','))
            marks.push_back({type, std::string(TrimText(mark))});
    }
    return marks;
}

XMLNodePtr FindMark(const std::vector<TypeMark>& marks, const std::string& wanted) {
    if (wanted.empty()) return nullptr;
    for (const TypeMark& mark : marks)
        if (EqualNoCase(mark.text, wanted)) return mark.type;
    return nullptr;
}

XMLNodePtr FindSignature(const std::vector<TypeMark>& marks, std::string_view target) {
    const auto beginning = LookWithin(kUsualLook, [path = std::string(target)] {
        std::error_code error;
        std::string bytes;
        // Opening a pipe or a device may block for ever.
        if (std::filesystem::is_regular_file(path, error)) ReadFile(path, bytes, kBeginning);
        return bytes;
    });
    if (!beginning) return nullptr;
    for (const TypeMark& mark : marks)
        if (IsSignature(mark.text) && MatchesSignature(*beginning, mark.text)) return mark.type;
    return nullptr;
}

}    // namespace

CDecodeParser& CDecodeParser::Get() {
    static CDecodeParser& table = *new CDecodeParser;
    return table;
}

XMLNodePtr CDecodeParser::Root() const {
    ReadGuard hold(lock_);
    return root_;
}

HRESULT CDecodeParser::InitDecoderDefaults(std::string_view settingsKey) {
    return ComCall([&] {
        LockGuard hold(lock_, "InitDecoderDefaults");
        if (hasStoredTypes_) return S_FALSE;
        if (HRESULT hr = root_ ? S_OK : filters_.Fill(); FAILED(hr)) return hr;
        const XMLNodePtr root = XMLParse::CreateNode("m-decode");
        AddBuiltInFileTypes(root);
        hasStoredTypes_ = LoadOptionsFromRegistry(root, std::string(settingsKey) + "\\Decode", StoredNames::Paths);
        root_ = root;
        return S_OK;
    });
}

HRESULT CDecodeParser::ParseFilterSpec(std::string_view entry, ComPtr<IBaseFilter>* filter, std::string* name) const {
    ReadGuard hold(lock_);
    return filters_.ParseFilterSpec(entry, filter, name);
}

XMLNodePtr CDecodeParser::ParseOpenTarget(std::string_view target) const {
    const XMLNodePtr root = Root();
    if (!root) return nullptr;
    if (IsDrawnName(target)) return GetNode(root, "IMG");

    std::string scheme;
    const bool isUrl = SplitAndMatchKey(target, {}, &scheme);
    if (isUrl && scheme == "bcbridge") return GetNode(root, "BCBRIDGE");
    std::string extension(FindFileExtension(target));
    extension.resize(std::min(extension.find('?'), extension.size()));

    const std::vector<TypeMark> marks = ListMarks(root);
    if (isUrl) {    // an extension alone says nothing about a stream
        const XMLNodePtr type = FindMark(marks, scheme + "://*" + extension);
        return type ? type : FindMark(marks, scheme + "://");
    }
    const XMLNodePtr type = FindMark(marks, extension);
    return type ? type : FindSignature(marks, target);
}

}    // namespace nolvaret
