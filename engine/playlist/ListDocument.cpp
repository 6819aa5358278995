/*
 * Turns XML texts, files and nodes into entries of a list, and the list back into a node.
 * ReadPlaylistText finds out whether a target is a document or media, and AddItemsOf puts the
 * entries of such a document into the list; Load does so for a whole saved list with its settings
 * and schedule. Both read into a ListContent first, so that a refused document leaves the old
 * entries in place. Save writes the settings before the items, in the form that LoadSettings looks
 * for. The path has a lock of its own, and events carry it as the list's name.
 */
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

#include "fileobject/PlayerSetup.h"
#include "fileobject/SavedPaths.h"
#include "formats/FormatNodes.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "foundation/TextDecoding.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"
#include "framework/SavedState.h"
#include "output/OutputOptions.h"
#include "packer/TargetOptions.h"
#include "platform/system/CallToTheEnd.h"
#include "platform/system/File.h"
#include "platform/system/WorkPool.h"
#include "playlist/ListContent.h"
#include "playlist/ObjectLimit.h"
#include "playlist/PlaylistParts.h"
#include "playlist/PlayoutDocument.h"
#include "proptree/Merge.h"
#include "proptree/XmlReader.h"

namespace nolvaret {

using Item = ItemList::Item;
using XMLParse::XMLNodePtr;

namespace {

// The first wait for a target. ReadPlaylistText takes it off the longer limit, so that both waits
// together last as long as an opening may.
constexpr std::chrono::seconds kUsualLook{1};
// 1,073,741,824 bytes. A larger file counts as media, whatever its name or beginning; one of just
// this size may still be a list.
constexpr uintmax_t kMaxSize = 1 << 30;
constexpr size_t kBeginning = 10'240;    // bytes that tell a list from media

bool Contains(std::string_view text, std::string_view word) { return FindNoCase(text, word) != text.npos; }

// A file that can't be read gives an empty text, in which IsListFile then finds no mark of a list.
std::string ReadText(const std::string& path, size_t limit = 0) {
    std::string bytes;
    return SUCCEEDED(ReadFile(path, bytes, limit)) ? DecodeTextBytes(bytes) : std::string();
}

bool IsNamedAsList(const std::string& path) { return FindNameIndex({".zpl", ".z-list"}, FindFileExtension(path)) >= 0; }

// Most files are films, and each look at a slow disk takes long.
bool IsListFile(const std::string& path) {
    std::error_code error;
    if (!std::filesystem::is_regular_file(path, error)) return false;
    // The extension is enough by itself, and then nothing is read here.
    const std::string beginning = IsNamedAsList(path) ? std::string() : ReadText(path, kBeginning);
    const bool isList = IsNamedAsList(path) || Contains(beginning, "<m_config") ||
                        (Contains(beginning, "<file ") && Contains(beginning, " path="));
    // When the size can't be found, file_size gives the greatest uintmax_t, so the comparison
    // fails and the file isn't taken for a list.
    return isList && std::filesystem::file_size(path, error) <= kMaxSize;
}

// Both brackets may stand in the name of a file, and in that of another list or a feed.
bool IsXmlText(const std::string& target) {
    std::error_code error;
    // A scheme counts only in front of the first bracket: one in an attribute of an XML text
    // stands behind it. With neither in the target, both are npos, and the next line decides.
    const bool isUrl = target.find("://") < target.find('<');
    return !isUrl && Contains(target, "<") && Contains(target, ">") && !std::filesystem::exists(target, error);
}

// What a film with these parameters has to open.
std::chrono::milliseconds LimitOfOpening(const ItemOrder& order) {
    constexpr auto& option = target_options::kOpenFileWait;
    const XMLNodePtr params = XMLParse::CreateNode("param");
    XMLParse::ParseAttributes(params, ToUtf8(order.params), {.bareNames = true});
    // A limit among the order's own parameters wins. Without one, a "file" object is made just to
    // ask for the option that holds for it.
    if (std::string limit; params->GetAttribute(option.path, &limit))
        return std::chrono::milliseconds(ParseIntOrBool(limit, option.declared));
    ComPtr<IZObject> film;
    CreateInnerObject("file", &film);
    return LimitOf(film.Get(), option);
}

// Of a nested list, beside those below "object::".
constexpr std::string_view kSavedOptions[] = {list_options::kDynamic.path, list_options::kOnNext.path,
                                              list_options::kSetPosTransition.path};

using Numbers = std::map<int32_t, int32_t>;

// NumberItems and NumberList call each other, as a nested list is an item with items of its own.
void NumberList(const XMLNodePtr& list, Numbers* numbers);

// `near`: what commands find by "ref_id", in the same list. Those that are for another object get its number apart:
// documents in which each list counts for itself stay what they are.
void NumberItems(const XMLNodePtr& parent, std::set<int32_t> near, Numbers* numbers) {
    // The parent is null where a list has no background or an item has no breaks.
    std::vector<XMLNodePtr> elements = parent ? parent->GetChildren() : std::vector<XMLNodePtr>();
    std::erase_if(elements, [](const XMLNodePtr& element) { return !IsItemElement(element); });
    // The numbers of a whole level are given before the next loop looks at its commands, since a
    // command may stand in front of its target.
    for (const XMLNodePtr& element : elements) {
        const int32_t id = GetNodeAttribute(element, "ref_id", 0);
        if (id == 0) continue;
        // An id that has come before keeps its number, and a new one gets the next: 40, 7, 40
        // become 1, 2, 1.
        const int32_t number = numbers->try_emplace(id, numbers->size() + 1).first->second;
        SetNodeAttribute(element, "ref_id", number);
        // `near` is this call's own copy: what is added here reaches the breaks below, but not the
        // lists around.
        if (!element->IsNamed("command")) near.insert(number);
    }
    for (const XMLNodePtr& element : elements) {
        const int32_t number = GetNodeAttribute(element, "ref_id", 0);
        // The attribute holds the new number by now. If the target with number 2 stands in a
        // nested list, 2 isn't in `near`, and the command gets it under the other name.
        if (element->IsNamed("command") && number != 0 && !near.contains(number)) {
            SetNodeAttribute(element, ItemCommand::kDistantTarget, number);
            element->RemoveAttribute("ref_id");
        }
        // Commands in breaks also find the items around them. A nested list starts with nothing
        // near, but shares `numbers`, so an id has one number throughout the document.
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
    // The map lives for one call, so each document begins at 1 again.
    Numbers numbers;
    NumberList(document, &numbers);
}

HRESULT ReadPlaylistText(const ItemOrder& order, Opening opening, PlaylistText* list) {
    if (order.isMedia) return S_FALSE;
    const std::string path = ToUtf8(order.path);
    // The work may outlast this call, which returns when its time is up. So it has its own copy of
    // the path, and the result belongs to both sides.
    const auto found = std::make_shared<std::optional<PlaylistText>>();
    const std::future<void> look = StartWork([path, found] {
        if (IsXmlText(path))
            *found = PlaylistText{path, {}};
        else if (IsListFile(path))
            *found = PlaylistText{ReadText(path), FullPath(path)};
    });
    auto isOver = [&](std::chrono::milliseconds limit) { return look.wait_for(limit) == std::future_status::ready; };
    // A target that isn't opened now and has no list's extension gets just the one second.
    // Otherwise the rest of the limit follows: of 5 s, 1 s and then 4 s. A limit under a second
    // leaves a negative rest, for which wait_for doesn't wait.
    const bool mayTakeLong = opening != Opening::Closed || IsNamedAsList(path);
    if (!isOver(kUsualLook) && !(mayTakeLong && isOver(LimitOfOpening(order) - kUsualLook))) return Z_E_TIMEOUT;
    // The future is ready, so the work has written its last and the result can be read without a
    // lock.
    if (!*found) return S_FALSE;
    *list = std::move(**found);
    return S_OK;
}

std::string ListDocument::Path() const {
    Hold hold(lock_);
    return path_;
}

void ListDocument::SetPath(const std::string& path) {
    Hold hold(lock_);
    path_ = path;
}

std::string ListDocument::Name() const {
    // Taken once, as another thread may set the path between two calls.
    const std::string path = Path();
    if (!path.empty()) return path;
    const std::string name = ReadOption(list_.owner.Tree(), list_options::kDefaultName, "object");
    // "evening" becomes "evening.xml", while "evening.zpl" stays.
    return FindFileExtension(name).empty() ? name + ".xml" : name;
}

HRESULT ListDocument::Save(const XMLNodePtr& document, const std::string& basePath, const XMLNodePtr& params) {
    std::string path = Path();
    if (GetNodeAttribute(params, "relative_path", false)) path = MakeRelativePathText(basePath, path);
    SaveFileNode(document, list_.owner.Tree(), path);
    SaveFormats(document, list_.owner.Output().Formats());
    list_.owner.Output().SaveAudioSettings(document);
    // What a client sets on an item is the item's, also if that is a list. Only a list by itself repeats as such.
    const bool isItem = list_.owner.Output().GetInternalReceiver() != 0;
    if (isItem || GetNodeAttribute(params, kAsItem, false)) {
        // A list by itself that is saved as an item gets the attribute too, but as false.
        // LoadSettings knows a nested list by its being there.
        SetNodeAttribute(document, list_options::kLoop.path,
                         isItem && ReadOption(list_.owner.Tree(), list_options::kLoop));
        for (const auto& edge : {list_options::kIn, list_options::kOut})
            SetNodeAttribute(document, edge.path, ReadOption(list_.owner.Tree(), edge));
        for (std::string_view name : kSavedOptions) SetNodeAttribute(document, name, list_.owner.Tree().Get(name, ""));
        SaveOptions(document, list_.owner.Tree());
    }
    // Two results: a failure in `hr` ends the saving and takes back the attributes written above,
    // while one in `copied` is returned and the document is kept.
    HRESULT copied = S_OK;
    if (const HRESULT hr = SavePlaylistItems(document, params, &copied); FAILED(hr)) {
        document->XMLNodeClearAttributes();
        return hr;
    }
    return copied;
}

// The list takes the document's name, under which its old items are then removed, and its settings in the same step.
HRESULT ListDocument::BeginLoad(const XMLNodePtr& document, const std::string& basePath, bool isItem,
                                ListContent* replacing) {
    // A long list is shortened in steps of its own before this one takes its lock, so that
    // ReplaceList has less to remove under it.
    if (replacing) list_.editor.RemoveDistant();
    ApiHold api(list_.locks, "PersistLoad");
    if (!api) return Z_E_LOCK_GIVEN_UP;
    const std::string saved = MakeAbsolutePathText(basePath, GetNodeAttribute(document, "path", ""));
    // The path saved in the document goes before the one it came from. With neither, the list
    // keeps the path it has.
    if (const std::string& path = saved.empty() ? basePath : saved; !path.empty()) SetPath(path);
    if (!replacing) return S_OK;
    if (HRESULT hr = replacing->ReplaceList(); FAILED(hr)) return hr;
    CallToTheEnd([&] { return LoadSettings(document, basePath, isItem); });
    return S_OK;
}

HRESULT ListDocument::Load(const XMLNodePtr& loaded, const std::string& basePath, const XMLNodePtr& params,
                           const ItemLoading& whole) {
    const XMLNodePtr document = LoadPlayoutDocument(loaded);
    // All that takes time or may fail comes first: what is on air stays there meanwhile.
    const bool onlyAdds = GetNodeAttribute(params, "add", false);
    params->RemoveAttribute("add");    // the lists inside it come whole
    ListContent content(list_, whole);
    if (HRESULT hr = content.Read(document, params, onlyAdds); FAILED(hr)) return hr;
    // LoadPlayoutDocument may return another node than it was given. Such a document needs items,
    // while an empty list that came as it is may pass.
    if (document != loaded && !content.HasItems()) return E_INVALIDARG;
    // From here on the old list goes, so the new one has to come.
    const bool isItem = list_.owner.Output().GetInternalReceiver() != 0 || GetNodeAttribute(params, kAsItem, false);
    const HRESULT begun =
        CallToTheEnd([&] { return BeginLoad(document, basePath, isItem, onlyAdds ? nullptr : &content); });
    if (FAILED(begun)) return begun;
    const HRESULT put = content.PutIntoList();
    const XMLNodePtr tasks = GetNode(document, "schedule");
    if (FAILED(put) || !tasks) return put;
    const HRESULT scheduled = CallToTheEnd([&] { return SchedulerLoadTask(tasks, params, onlyAdds); });
    // The tasks' result goes first unless it is S_OK. If the items gave S_FALSE for a start time
    // and the tasks S_OK, the caller still gets S_FALSE.
    return scheduled == S_OK ? put : scheduled;
}

HRESULT ListDocument::LoadSettings(const XMLNodePtr& document, const std::string& basePath, bool isItem) {
    // In a list's document it is a "playlist"; its own, of which copies are made, has the name of any other.
    const bool isOfNested = document->IsNamed("playlist") || NodeAttributeExists(document, list_options::kLoop.path);
    if (isItem && isOfNested) {
        LoadOptions(document, list_.owner.Tree());
        // Without their attributes, loop and edges are reset to false and 0.0, so nothing stays
        // from the list before. The options in the loop further down change only where the
        // document has them.
        WriteOption(list_.owner.Tree(), list_options::kLoop,
                    GetNodeAttribute(document, list_options::kLoop.path, false));
        for (const auto& edge : {list_options::kIn, list_options::kOut})
            WriteOption(list_.owner.Tree(), edge, GetNodeAttribute(document, edge.path, 0.0));
        for (std::string_view name : kSavedOptions)
            if (std::string value; document->GetAttribute(name, &value)) list_.owner.Tree().Set(name, value);
    }
    LoadInputFormats(document, list_.owner.Output().Formats());
    if (std::string scaleType; document->GetAttribute("scale_type", &scaleType))
        list_.owner.Tree().Set("object::scale_type", scaleType);
    list_.owner.ApplyScaleType();
    list_.owner.Output().LoadAudioSettings(document);
    MergeAttributes(document, list_.owner.Tree().GetPropsNode("file"), eZUT_Update);
    // The path is set anew or removed with each load, so one from an earlier document doesn't
    // stay.
    if (!basePath.empty() && ReadOption(list_.owner.Tree(), output_options::kChecksums, "object"))
        WriteOption(list_.owner.Tree(), output_options::kChecksumPath, basePath, "object");
    else
        list_.owner.Tree().GetPropsNode("object")->RemoveAttribute(output_options::kChecksumPath.path);
    return S_OK;
}

HRESULT ListDocument::SavePlaylistItems(const XMLNodePtr& document, const XMLNodePtr& params, HRESULT* copied) {
    std::vector<Item> items;
    {
        // Only the copying is done under the lock. The copies keep the items alive while they are
        // saved, even if a client removes them from the list meanwhile.
        ListHold hold(list_.locks, LockMode::Read, "SavePlaylistItems");
        if (!hold) return Z_E_LOCK_GIVEN_UP;
        items = list_.items.Items();
    }
    if (const Item background = list_.background.ToSave()) {
        const HRESULT hr = background->SaveToXml(XMLParse::GetNode(document, "background", true), params, copied);
        // Not each failure ends the saving: EndsSaving decides, and after the others the next item
        // is saved.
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
    // Checked before ReplaceList, or a document with no more than a background would empty the
    // list.
    if (!content.HasItems()) return PLAYLIST_E_NOTHING_IN_IT;
    if (HRESULT hr = replaces ? content.ReplaceList() : S_OK; FAILED(hr)) return hr;
    // Behind ReplaceList, so that the event of the removal still carries the old name, and before
    // the items go in, whose events carry the new one. BeginLoad sets the path before both.
    if (!path.empty()) SetPath(path);
    return content.PutIntoList(index, last);
}

HRESULT ListDocument::SchedulerLoadTask(const XMLNodePtr& schedule, const XMLNodePtr& params, bool onlyAdds) {
    // The new tasks are gathered first, so the old ones stay in the scheduler while items are
    // made.
    std::vector<Item> tasks;
    ItemLoading loading(schedule);
    for (const XMLNodePtr& element : schedule->GetChildren()) {
        if (element->IsText()) continue;
        const std::string name = element->GetName();
        const bool isLive = element->FindNameInList({"command", "file", "playlist"}) < 0;
        const Item task = LoadItemObject(element, isLive ? "live" : name, params, list_.owner.Identity(), &loading);
        // Left out are elements that couldn't be made into an item and those without a specified
        // start time.
        if (task && task->StartTime().Get().type == eZST_Specified) tasks.push_back(task);
    }
    if (!onlyAdds) list_.scheduler.RemoveTasks(0, INT32_MAX);
    for (const Item& task : tasks)
        CallToTheEnd([&] {
            list_.scheduledStarts.AddTask(task);
            return S_OK;
        });
    return loading.hasUnknownTime ? S_FALSE : S_OK;
}

}    // namespace nolvaret
