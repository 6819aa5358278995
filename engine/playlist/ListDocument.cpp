#include "playlist/ListDocument.h"

#include <nolvaret/Text.h>

#include <chrono>
#include <filesystem>
#include <future>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <vector>

#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "foundation/TextDecoding.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"
#include "packer/TargetOptions.h"
#include "platform/system/CallToTheEnd.h"
#include "platform/system/File.h"
#include "platform/system/WorkPool.h"
#include "playlist/ListContent.h"
#include "playlist/ObjectLimit.h"
#include "playlist/PlaylistParts.h"
#include "proptree/XmlReader.h"

namespace nolvaret {

using Item = ItemList::Item;
using XMLParse::XMLNodePtr;

namespace {

constexpr std::chrono::seconds kUsualLook{1};
constexpr uintmax_t kMaxSize = 1 << 30;
constexpr size_t kBeginning = 10'240;    // bytes that tell a list from media

bool Contains(std::string_view text, std::string_view word) { return FindNoCase(text, word) != text.npos; }

std::string ReadText(const std::string& path, size_t limit = 0) {
    std::string bytes;
    return SUCCEEDED(ReadFile(path, bytes, limit)) ? DecodeTextBytes(bytes) : std::string();
}

bool IsNamedAsList(const std::string& path) { return FindNameIndex({".zpl", ".z-list"}, FindFileExtension(path)) >= 0; }

// Most files are films, and each look at a slow disk takes long.
bool IsListFile(const std::string& path) {
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error)) return false;
    const std::string beginning = IsNamedAsList(path) ? std::string() : ReadText(path, kBeginning);
    const bool isList = IsNamedAsList(path) || Contains(beginning, "<m_config") ||
                        (Contains(beginning, "<file ") && Contains(beginning, " path="));
    return isList && std::filesystem::file_size(path, error) <= kMaxSize;
}

// Both brackets may stand in the name of a file, and in that of another list or a feed.
bool IsXmlText(const std::string& target) {
    std::error_code error;
    const bool isUrl = target.find("://") < target.find('<');
    return !isUrl && Contains(target, "<") && Contains(target, ">") && !std::filesystem::exists(target, error);
}

// What a film with these parameters has to open.
std::chrono::milliseconds LimitOfOpening(const ItemOrder& order) {
    constexpr auto& option = target_options::kOpenFileWait;
    const XMLNodePtr params = XMLParse::CreateNode("param");
    XMLParse::ParseAttributes(params, ToUtf8(order.params), {.bareNames = true});
    if (std::string limit; params->GetAttribute(option.path, &limit))
        return std::chrono::milliseconds(ParseIntOrBool(limit, option.declared));
    ComPtr<IZObject> film;
    CreateInnerObject("file", &film);
    return LimitOf(film.Get(), option);
}

using Numbers = std::map<int32_t, int32_t>;

void NumberList(const XMLNodePtr& list, Numbers* numbers);

// `near`: what commands find by "ref_id", in the same list. Those that are for another object get its number apart:
// documents in which each list counts for itself stay what they are.
void NumberItems(const XMLNodePtr& parent, std::set<int32_t> near, Numbers* numbers) {
    std::vector<XMLNodePtr> elements = parent ? parent->GetChildren() : std::vector<XMLNodePtr>();
    std::erase_if(elements, [](const XMLNodePtr& element) { return !IsItemElement(element); });
    for (const XMLNodePtr& element : elements) {
        const int32_t id = GetNodeAttribute(element, "ref_id", 0);
        if (id == 0) continue;
        const int32_t number = numbers->try_emplace(id, numbers->size() + 1).first->second;
        SetNodeAttribute(element, "ref_id", number);
        if (!element->IsNamed("command")) near.insert(number);
    }
    for (const XMLNodePtr& element : elements) {
        const int32_t number = GetNodeAttribute(element, "ref_id", 0);
        if (element->IsNamed("command") && number != 0 && !near.contains(number)) {
            SetNodeAttribute(element, ItemCommand::kDistantTarget, number);
            element->RemoveAttribute("ref_id");
        }
        NumberItems(XMLParse::GetNode(element, "breaks"), near, numbers);
        if (element->IsNamed("playlist")) NumberList(element, numbers);
    }
}

void NumberList(const XMLNodePtr& list, Numbers* numbers) {
    NumberItems(XMLParse::GetNode(list, "background"), {}, numbers);
    NumberItems(list, {}, numbers);
}

}    // namespace

void NumberObjects(const XMLNodePtr& document) {
    Numbers numbers;
    NumberList(document, &numbers);
}

HRESULT ReadPlaylistText(const ItemOrder& order, Opening opening, PlaylistText* list) {
    if (order.isMedia) return S_FALSE;
    const std::string path = ToUtf8(order.path);
    const auto found = std::make_shared<std::optional<PlaylistText>>();
    const std::future<void> look = StartWork([path, found] {
        if (IsXmlText(path))
            *found = PlaylistText{path, {}};
        else if (IsListFile(path))
            *found = PlaylistText{ReadText(path), FullPath(path)};
    });
    auto isOver = [&](std::chrono::milliseconds limit) { return look.wait_for(limit) == std::future_status::ready; };
    const bool mayTakeLong = opening != Opening::Closed || IsNamedAsList(path);
    if (!isOver(kUsualLook) && !(mayTakeLong && isOver(LimitOfOpening(order) - kUsualLook))) return Z_E_TIMEOUT;
    if (!*found) return S_FALSE;
    *list = std::move(**found);
    return S_OK;
}

HRESULT ListDocument::SavePlaylistItems(const XMLNodePtr& document, const XMLNodePtr& params, HRESULT* copied) {
    std::vector<Item> items;
    {
        ListHold hold(list_.locks, LockMode::Read, "SavePlaylistItems");
        if (!hold) return Z_E_LOCK_GIVEN_UP;
        items = list_.items.Items();
    }
    if (const Item background = list_.background.ToSave()) {
        const HRESULT hr = background->SaveToXml(XMLParse::GetNode(document, "background", true), params, copied);
        if (CCoZItem::EndsSaving(hr)) return hr;
    }
    for (const Item& item : items)
        if (const HRESULT hr = item->SaveToXml(document, params, copied); CCoZItem::EndsSaving(hr)) return hr;
    return S_OK;
}

HRESULT ListDocument::AddItemsOf(const PlaylistText& list, int32_t* index, Item* last, bool replaces) {
    const XMLNodePtr document = XMLParse::CreateNode("playlist"), params = XMLParse::CreateNode("param");
    const std::string& path = list.path;
    const bool mustEnd = replaces || !path.empty();    // else half a list may be all that the client has written
    if (HRESULT hr = XMLParse::ParseDocument(document, list.text, mustEnd); FAILED(hr)) return hr;
    if (!path.empty()) SetNodeAttribute(params, "path", path);    // its media lie relative to it
    ListContent content(list_, ItemLoading(document));
    if (HRESULT hr = content.Read(document, params, list_.background.IsGiven()); FAILED(hr)) return hr;
    if (!content.HasItems()) return PLAYLIST_E_NOTHING_IN_IT;
    if (HRESULT hr = replaces ? content.ReplaceList() : S_OK; FAILED(hr)) return hr;
    if (!path.empty()) list_.owner.SetListName(path);
    return content.PutIntoList(index, last);
}

HRESULT ListDocument::SchedulerLoadTask(const XMLNodePtr& schedule, const XMLNodePtr& params, bool onlyAdds) {
    std::vector<Item> tasks;
    ItemLoading loading(schedule);
    for (const XMLNodePtr& element : schedule->GetChildren()) {
        if (element->IsText()) continue;
        const std::string name = element->GetName();
        const bool isLive = element->FindNameInList({"command", "file", "playlist"}) < 0;
        const Item task = LoadItemObject(element, isLive ? "live" : name, params, list_.owner.Identity(), &loading);
        if (task && task->StartTime().Get().type == eZST_Specified) tasks.push_back(task);
    }
    if (!onlyAdds) list_.scheduler.RemoveTasks(0, INT32_MAX);
    for (const Item& task : tasks)
        CallToTheEnd([&] {
            list_.scheduler.SchedulerAddEntry(task.Get(), ScheduledStarts::OfTask(task));
            return S_OK;
        });
    return loading.hasUnknownTime ? S_FALSE : S_OK;
}

}    // namespace nolvaret
