/*
 * Makes playlist items in two ways: from what a client orders, and from the elements of a saved
 * document. For an order, CreateItemObject either starts the client's own object, loads the saved
 * state of that object into a new one, or sets a path on a new object and opens it, and then wraps
 * the result in a CCoZItem. For a document, LoadItemObject is called per element and lets elements
 * with one number share an object through ItemLoading; FindTargets has to follow once the items
 * exist, because a command may point to a later one. While an object opens for an order it stands
 * in a table common to the process, so that EndLateOpenings can close it from another thread.
 */
#include "playlist/ItemCreation.h"

#include <nolvaret/BStr.h>

#include "exchange/ExchangeOptions.h"
#include "exchange/SenderList.h"
#include "fileobject/FileCreation.h"
#include "fileobject/FileSuccessor.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "foundation/Timecode.h"
#include "foundation/ValueText.h"
#include "framework/StoredOptions.h"
#include "framework/UsageRecords.h"
#include "packer/IZPackerImpl.h"
#include "packer/TargetOptions.h"
#include "platform/com/ClassTable.h"
#include "playlist/AllLists.h"
#include "playlist/CCoZPlaylist.h"
#include "playlist/ListDocument.h"
#include "playlist/ListOptions.h"
#include "playlist/Rings.h"
#include "proptree/Merge.h"
#include "proptree/OptionAccess.h"
#include "proptree/XmlReader.h"
#include "readers/OpenTargets.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

bool Has(const XMLNodePtr& params, std::string_view name) { return XMLParse::NodeAttributeExists(params, name); }

constexpr const char16_t* kForItem = u"as_item=true";

// The saved state of the object that is to be copied; empty when it has none.
XMLNodePtr SavedState(IUnknown* object) {
    // The object itself is asked first, since an item's state says more than that of what it
    // plays. Only when it can't be saved is its inner object asked.
    ComPtr<IZPersist> persist = QueryFor<IZPersist>(object);
    if (!persist) persist = ResolveInnerObject(object).As<IZPersist>();
    BStr xml;
    // No way to save, a failed save and unreadable text all end in null, and CreateItemObject then
    // goes on as if there were no pattern.
    if (!persist || FAILED(persist->PersistSaveToString(nullptr, xml.Put(), kForItem))) return nullptr;
    XMLNodePtr state = XMLParse::CreateNode("load");
    return SUCCEEDED(XMLParse::ParseText(state, xml.Utf8())) ? state : nullptr;
}

// As its element is called in a list.
std::string_view KindOf(IUnknown* object) {
    const ComPtr<IZObject> inner = ResolveInnerObject(object);
    // The order of the tests decides: no inner object means a command, and whatever is neither a
    // device nor a playlist counts as a file.
    return !inner ? "command" : inner.As<IZDevice>() ? "live" : inner.As<IZPlaylist>() ? "playlist" : "file";
}

// What the element plays, as far as it says so; of a nested list that is what its items play.
std::string MediaOf(const XMLNodePtr& element) {
    if (element->IsNamed("live"))
        return GetNodeAttribute(element, "device::video", "") + GetNodeAttribute(element, "device::audio", "");
    if (!element->IsNamed("playlist")) return GetNodeAttribute(element, "path", "");
    std::string media;
    // Names and brackets keep the entries apart: a list of two files gives
    // "file(a.mp4)file(b.mp4)". Children that aren't entries, such as breaks, don't count.
    for (const XMLNodePtr& child : element->GetChildren())
        if (IsItemElement(child)) media += child->GetName() + '(' + MediaOf(child) + ')';
    return media;
}

// Whether each number stands for one object, at any depth. What a nested list plays may change while it is saved.
bool NumbersAgree(const XMLNodePtr& parent, std::map<int32_t, std::string>* objects) {
    for (const XMLNodePtr& element : parent->GetChildren()) {
        if (element->FindNameInList({"file", "live", "playlist", "breaks", "background"}) < 0) continue;
        // A fixed word stands for a nested list here, so its number is compared by name and marks,
        // while its entries are checked by the call below.
        const std::string media = element->IsNamed("playlist") ? "list" : MediaOf(element);
        // Elements without a number, or that don't say what they play, can't contradict another
        // and are passed over.
        if (const int32_t id = GetNodeAttribute(element, "ref_id", 0); id && !media.empty()) {
            std::string object = element->GetName() + ' ' + media;
            // The range belongs to the object, so it is part of the comparison: with number 3 on
            // a.mp4 from 0 to 5 and again on a.mp4 from 5 to 9, the texts differ and the numbers
            // don't agree.
            for (const char* mark : {"in", "out"}) object += ' ' + std::to_string(GetNodeAttribute(element, mark, 0.0));
            for (const char* mark : {"tc_in", "tc_out"}) object += ' ' + GetNodeAttribute(element, mark, "");
            // The first element with a number puts its text into the map; try_emplace leaves that
            // in place for later ones, which are compared with it.
            if (objects->try_emplace(id, object).first->second != object) return false;
        }
        // The same map goes down with the call, so numbers are compared across the whole document
        // and not list by list.
        if (!NumbersAgree(element, objects)) return false;
    }
    return true;
}

// A loaded or copied item owns its object, also when the saved one was an "external_object".
HRESULT LoadNewItem(CCoZItem& item, const XMLNodePtr& element, const XMLNodePtr& params, ItemLoading& document,
                    bool keepInner = false) {
    // The result is kept until the option is written, since S_FALSE is a success that
    // LoadItemObject still has to see: it tells of an unknown start time.
    const HRESULT hr = item.LoadFromXml(element, params, document, keepInner);
    if (!item.IsCommand() && ReadOption(item.Tree(), item_options::kExternalObject))
        WriteOption(item.Tree(), item_options::kExternalObject, false);
    return hr;
}

// A new list has no tracks of its own that it could keep: it takes those of the saved one, as when it loads that.
void TakeTracks(CCoZPlaylist& list, const char16_t* path) {
    PlaylistText saved;
    const XMLNodePtr document = XMLParse::CreateNode("playlist");
    // Success other than S_OK means that the path names no list, so there is nothing to take over.
    if (ReadPlaylistText({.path = path}, Opening::Closed, &saved) != S_OK) return;
    if (FAILED(XMLParse::ParseDocument(document, saved.text))) return;
    if (document->FindNameInList({"file", "live", "command"}) >= 0) return;    // an item alone: they are the item's
    list.LoadAudioSettings(document);
    if (std::string scaleType; document->GetAttribute("scale_type", &scaleType))
        PropsSetAny(list.Identity(), "object::scale_type", scaleType);
}

// Expects an object from CreateInnerObject("playlist"), as the cast to CCoZPlaylist below relies
// on that class. Entries are added first and the tracks follow, and a path that yields no entry at
// all is an error, while no path leaves an empty list and succeeds.
HRESULT FillNestedList(IUnknown* object, const char16_t* path) {
    ComPtr<IZPlaylist> list = QueryFor<IZPlaylist>(object);
    if (!list) return E_UNEXPECTED;
    if (!path || !*path) return S_OK;    // to be filled through its item
    if (HRESULT hr = list->PlaylistAdd(nullptr, path); FAILED(hr)) return hr;
    TakeTracks(*static_cast<CCoZPlaylist*>(list.As<IZContainerItem_I>().Get()), path);
    int32_t count = 0;
    list->PlaylistGetCount(&count, nullptr);
    return count > 0 ? S_OK : PLAYLIST_E_NOTHING_IN_IT;
}

// Also as timecodes, as with a film: they count at the rate of its first one.
void SetMarks(IZObject* list, const XMLNodePtr& params) {
    // Without either mark the list keeps its range. With one of them both are set, as FileInOutSet
    // takes them together.
    if (!Has(params, list_options::kIn.path) && !Has(params, list_options::kOut.path)) return;
    ComPtr<IZItem> first;
    Z_VID_PROPS video{};
    // The list must be filled by now, since its first entry gives the rate. If that has no film
    // format, the rate stays 0.
    QueryFor<IZPlaylist>(list)->PlaylistGetByIndex(0, nullptr, nullptr, first.Put());
    if (const auto film = first.As<IZFormat>()) film->FormatVideoGet(eZFT_Input, &video, nullptr, nullptr);
    auto read = [&](const auto& mark) {
        const std::string text = GetNodeAttribute(params, mark.path, "");
        // Text that can't be read as a timecode is read as the plain value of the option.
        return TimecodeTextToSeconds(text, video.dblRate).value_or(ReadOption(params, mark));
    };
    QueryFor<IZFile>(list)->FileInOutSet(read(list_options::kIn), read(list_options::kOut));
}

// Gives the new object what it is to play, without opening it. Only a file gets the parameters
// here; for a list CreateItemObject reads marks and loop from them afterwards.
HRESULT SetTarget(std::string_view kind, IZObject* object, const ItemOrder& order) {
    if (kind == "live") return object->ObjectNameSet(order.path);
    if (kind == "playlist") return FillNestedList(object, order.path);
    ComPtr<IZFile> file = QueryFor<IZFile>(object);
    return file ? file->FileNameSet(order.path, order.params) : E_UNEXPECTED;
}

// Before it is opened: films are decoded into the format that the list is to give.
void PassFormats(IUnknown* container, IZObject* object) {
    const auto from = QueryFor<IZFormat>(container), to = QueryFor<IZFormat>(object);
    // Without formats on both sides the object keeps its own. Video and audio are then passed
    // separately, so one that can't be read doesn't hold back the other.
    if (!from || !to) return;
    Z_VID_PROPS video{};
    Z_AUD_PROPS audio{};
    if (SUCCEEDED(from->FormatVideoGet(eZFT_Convert, &video, nullptr, nullptr)))
        to->FormatVideoSet(eZFT_Convert, &video);
    if (SUCCEEDED(from->FormatAudioGet(eZFT_Convert, &audio, nullptr, nullptr)))
        to->FormatAudioSet(eZFT_Convert, &audio);
}

// What opens for a new item, while that isn't there yet.
class NewObject {
public:
    NewObject(const ComPtr<IZObject>& object, IUnknown* container, const ItemOrder& order)
        : object_(object), container_(container), order_(order) {
        Hold hold(All().lock);
        All().objects.push_back(this);
    }
    ~NewObject() {
        Hold hold(All().lock);
        std::erase(All().objects, this);
    }
    NewObject(const NewObject&) = delete;
    NewObject& operator=(const NewObject&) = delete;

    // Hands out references and not pointers into the table, so an object stays alive even if its
    // opening ends before the caller closes it. The closing happens after the lock is free, since
    // the thread that opens needs that lock to leave the table.
    static std::vector<ComPtr<IZObject>> FindLate(IUnknown* container) {
        std::vector<ComPtr<IZObject>> late;
        Hold hold(All().lock);
        for (const NewObject* each : All().objects)
            if (each->container_ == container && each->IsLate()) late.push_back(each->object_);
        return late;
    }

private:
    struct Table {
        Lock lock;
        std::vector<const NewObject*> objects GUARDED_BY(lock);
    };
    static Table& All() {
        static Table& table = *new Table;    // lists may outlive main
        return table;
    }
    // A remote target counts as late from its first moment; others do so once more time has passed
    // since the order than an opening usually takes.
    bool IsLate() const {
        const auto spent = std::chrono::steady_clock::now() - order_.since;
        return spent > usualOpening.load() || IsRemoteTarget(ToUtf8(order_.path));
    }

    const ComPtr<IZObject> object_;
    // Serves for comparison only and holds no reference.
    IUnknown* const container_;
    const ItemOrder& order_;
};

// A closed object is left alone and succeeds. Playing needs the file interface, so an object
// without it fails there but can still be opened.
HRESULT Open(IZObject* object, Opening opening) {
    if (opening == Opening::Closed) return S_OK;
    if (opening == Opening::Open) return object->ObjectStart();
    ComPtr<IZFile> file = QueryFor<IZFile>(object);
    return file ? file->FilePlayStart() : E_UNEXPECTED;
}

// What the look at the target has taken on a slow disk counts too.
HRESULT OpenInTime(IZObject* object, Opening opening, const ItemOrder& order) {
    constexpr std::chrono::milliseconds kNoticed{100};
    const auto spent = std::chrono::round<std::chrono::milliseconds>(std::chrono::steady_clock::now() - order.since);
    const std::string option = std::string("file::").append(target_options::kOpenFileWait.path);
    std::string limit;
    // Below 100 ms, or when the option can't be read, the difference isn't worth a change and the
    // object opens with its full wait.
    if (opening == Opening::Closed || spent < kNoticed || FAILED(PropsGetAny(object, option, &limit)))
        return Open(object, opening);
    const int32_t left = ParseIntOrBool(limit, target_options::kOpenFileWait.declared) - int32_t(spent.count());
    PropsSetAny(object, option, std::to_string(std::max(left, 1)));
    const HRESULT hr = Open(object, opening);
    // Written back as the text that was read, and before the result is returned, so that a failed
    // opening doesn't leave the short wait behind.
    PropsSetAny(object, option, limit);
    return hr;
}

bool IsOfBackground(const ItemOrder& order) {
    const ComPtr<CCoZItem> source = CCoZItem::Of(order.object);
    return source && source->IsBackground();
}

// A list that its client has on air, by itself. Inside another one it would end there.
bool PlaysForClient(const ComPtr<IZObject>& object) {
    const auto list = object.As<IZPlaylist>() ? object.As<IZContainer_I>() : ComPtr<IZContainer_I>();
    ComPtr<IZContainer_I> outer;
    eZState state = eZS_Closed;
    return list && SUCCEEDED(list->ContainerGet_I(outer.Put())) && !outer &&
           SUCCEEDED(object->ObjectStateGet(&state)) && state > eZS_Stopped;
}

// A list that has it already may be closing it just now, since it doesn't need it yet.
HRESULT StartGiven(const ComPtr<IZObject>& object) {
    const std::shared_ptr<ObjectRecord> record = ObjectRecord::Find(object.As<IUnknown>().Get());
    const bool isInUse = record && record->use.Begin(IsDeliveringThread(object.Get()));
    const HRESULT hr = object->ObjectStart();
    if (isInUse) record->use.End();
    return hr;
}

}    // namespace

bool IsItemElement(const XMLNodePtr& element) {
    return element->FindNameInList({"file", "live", "playlist", "command"}) >= 0;
}

// Looks among the object's own senders first, for which a temporary tree with nothing but the
// prefix is enough, and then in the other lists. An empty name is tried with the object alone,
// since it would say nothing about which list is meant.
ComPtr<IUnknown> FindSender(IUnknown* object, std::string_view name) {
    PropertyTree options;
    std::string prefix;
    PropsGetAny(object, exchange_options::kPrefix.path, &prefix);
    WriteOption(options, exchange_options::kPrefix, prefix);
    if (ComPtr<IUnknown> found = SenderList(options, object).FindHere(name)) return found;
    return name.empty() ? nullptr : AllLists::Find(name);
}

void ReportAdded(std::string_view action, const ItemOrder& order) {
    const std::string path = ToUtf8(order.path);
    const std::string_view extension = FindFileExtension(path);
    // An object without a path is reported as "external", a path by its extension, or as a whole
    // if it has none. An order with neither is not reported.
    if (!path.empty() || order.object)
        ReportAnalyticsEvent(action, path.empty() ? "external" : extension.empty() ? path : extension, "Feature");
}

// Makes or finds the inner object, wraps it in an item, loads the element into that, and then
// enters both into the tables of the loading. Null means that this entry is left out; running out
// of memory is thrown instead.
ComPtr<CCoZItem> LoadItemObject(const XMLNodePtr& element, std::string_view kind, const XMLNodePtr& params,
                                IUnknown* container, ItemLoading* loading) {
    // A command's number is that of its target and not its own, so it is treated as having none
    // and shares nothing.
    const int32_t id = kind == "command" ? 0 : GetNodeAttribute(element, "ref_id", 0);
    std::string media = id ? MediaOf(element) : std::string();
    // Elements that were put together from several documents may have one number by chance.
    SharedObject& known = (*loading->objects)[id];
    // An element that doesn't say what it plays is matched by kind alone. If number 4 was a.mp4
    // and comes again with b.mp4, a new object is made and takes over the number for the elements
    // that follow.
    const bool isShared = known.object && kind == known.kind && (media.empty() || media == known.media);
    ComPtr<IZObject> object = isShared ? known.object : nullptr;
    HRESULT hr = kind == "command" || object ? S_OK : CreateInnerObject(kind, &object);
    if (hr == E_OUTOFMEMORY) throw std::bad_alloc();    // an entry that is missing for that would be lost
    if (FAILED(hr)) return nullptr;
    ComPtr<CCoZItem> item = MakeObject<CCoZItem>(object.Get(), container);
    hr = LoadNewItem(*item.Get(), element, params, *loading, isShared);
    if (hr == E_OUTOFMEMORY) throw std::bad_alloc();
    if (FAILED(hr)) return nullptr;
    // One entry with an unreadable start time sets this for the loading, and later ones don't
    // clear it.
    loading->hasUnknownTime |= hr == S_FALSE;
    if (id && !isShared) known = {object, std::string(kind), std::move(media)};
    if (id) {
        // The first item with a number stays the target for commands, in its own list as well as
        // in the document.
        loading->items.try_emplace(id, item);
        loading->whole->items.try_emplace(id, item);
    }
    if (item->IsCommand() && XMLParse::NodeAttributeExists(element, ItemCommand::kTargetName)) {
        // A distant target may lie in another list, so that command waits with the whole document;
        // otherwise the number is looked up in this list.
        if (const int32_t distant = GetNodeAttribute(element, ItemCommand::kDistantTarget, 0))
            loading->whole->commands.emplace_back(item, distant);
        else
            loading->commands.emplace_back(item, GetNodeAttribute(element, "ref_id", 0));
    }
    return item;
}

ItemLoading::ItemLoading(const XMLNodePtr& document) : ItemLoading(std::make_shared<Whole>()) {
    std::map<int32_t, std::string> numbers;
    // The constructor called first has made a map for this loading alone. Handing it to the whole
    // makes the loadings of nested lists use it too; if the numbers disagree, each of them makes
    // its own.
    if (NumbersAgree(document, &numbers)) whole->objects = objects;
}

ItemLoading::ItemLoading(std::shared_ptr<Whole> around)
    : whole(std::move(around)), objects(whole->objects ? whole->objects : std::make_shared<Objects>()) {}

void ItemLoading::FindTargets() {
    auto find = [](Commands& waiting, const Items& items) {
        // A command leaves the waiting ones as soon as its target is set. One without a match
        // stays, so that a later call can find an item from a list that is loaded after this one.
        std::erase_if(waiting, [&](const auto& entry) {
            const auto target = items.find(entry.second);
            if (target == items.end()) return false;
            entry.first->SetCommandTarget(target->second->Identity());
            return true;
        });
    };
    find(commands, items);
    find(whole->commands, whole->items);
}

// A command has no inner object, so callers must deal with that kind before they come here.
HRESULT CreateInnerObject(std::string_view kind, ComPtr<IZObject>* object) {
    if (kind == "file") return CreateZFileInstance(object->Put());
    if (kind == "playlist") return CreateZPlaylistInstance(object->Put());
    if (kind == "live") return CoCreateInstance(CLSID_ZLive, nullptr, 0, IID_IZObject, object->PutVoid());
    return E_FAIL;
}

// A file makes its copy itself, while a list is saved to text and loaded into a new one. If that
// loading fails, `copy` already holds the new list, so callers must go by the result.
HRESULT CopyInnerObject(const ComPtr<IUnknown>& object, ComPtr<IZObject>* copy) {
    if (const auto file = object.As<IZFileSuccessor_I>()) return file->CopyCreate_I(copy->Put());
    if (!object.As<IZPlaylist>()) return E_NOTIMPL;
    const KeptOptions kept;
    BStr saved;
    if (HRESULT hr = object.As<IZPersist>()->PersistSaveToString(nullptr, saved.Put(), kForItem); FAILED(hr)) return hr;
    if (HRESULT hr = CreateZPlaylistInstance(copy->Put()); FAILED(hr)) return hr;
    return copy->As<IZPersist>()->PersistLoad(nullptr, saved, kForItem);
}

void EndLateOpenings(IUnknown* container) {
    for (const ComPtr<IZObject>& object : NewObject::FindLate(container)) object->ObjectClose();
}

// A background repeats and an item must not, so the one that is made of the other is a copy.
ComPtr<IZObject> ObjectToShare(const ItemOrder& order, Opening opening) {
    const XMLNodePtr params = XMLParse::CreateNode("param");
    XMLParse::ParseAttributes(params, ToUtf8(order.params), {.bareNames = true});
    const ComPtr<IZObject> object = ResolveInnerObject(order.object);
    const bool mustCopy = IsOfBackground(order) || (opening == Opening::Playing && CCoZItem::Of(order.object));
    return Has(params, "copy") || (mustCopy && !object.As<IZDevice>()) ? nullptr : object;
}

HRESULT CreateItemObject(const ItemOrder& order, Opening opening, IUnknown* container, ComPtr<CCoZItem>* item) {
    XMLNodePtr params = XMLParse::CreateNode("param");
    XMLParse::ParseAttributes(params, ToUtf8(order.params), {.bareNames = true});
    ComPtr<IZObject> object = ObjectToShare(order, opening);
    const bool isGiven = object && !PlaysForClient(object);
    // An object that can't be shared still serves as the pattern. Without an object, or if it
    // can't be saved, the path decides.
    const XMLNodePtr pattern = order.object && !isGiven ? SavedState(order.object) : nullptr;

    if (isGiven) {
        if (HRESULT hr = StartGiven(object); FAILED(hr)) return hr;
    } else if (!pattern || KindOf(order.object) != "command") {
        // The kind comes from the pattern if there is one, or else from the parameters, where
        // "live" goes before "playlist" and a file is the default.
        auto isKind = [&](std::string_view kind) { return pattern ? KindOf(order.object) == kind : Has(params, kind); };
        std::string_view kind = isKind("live") ? "live" : isKind("playlist") ? "playlist" : "file";
        if (PlaylistText text; kind == "file" && !pattern) {
            // The parameters named no kind, so the target is looked at: S_OK means a saved list,
            // another success leaves it a file, and a failure ends the order before an object is
            // made.
            const HRESULT hr = ReadPlaylistText(order, opening, &text);
            if (FAILED(hr)) return hr;
            if (hr == S_OK) kind = "playlist";
        }
        if (HRESULT hr = CreateInnerObject(kind, &object); FAILED(hr)) return hr;
        if (!pattern) {
            // Goes before SetTarget, since that already fills a list with entries.
            PassFormats(container, object.Get());
            if (HRESULT hr = SetTarget(kind, object.Get(), order); FAILED(hr)) return hr;
            // Checked when the object has its target but isn't open yet, so a ring is refused
            // before anything plays.
            if (kind == "file" && ClosesRing(object.Get(), container)) return E_INVALIDARG;
            if (kind != "live") {
                // In the table just for the opening: the block ends that, also by the return on
                // failure.
                const NewObject opens(object, container, order);
                const HRESULT hr =
                    kind == "file" ? OpenInTime(object.Get(), opening, order) : Open(object.Get(), opening);
                // Another item receives that feed, and leaves it by the turn of this one.
                const bool isFreeLater = hr == Z_E_BUSY && opening == Opening::Open;
                if (FAILED(hr) && !isFreeLater) return hr;
            }
        }
    }

    ComPtr<CCoZItem> made = MakeObject<CCoZItem>(object.Get(), container);
    // Needs the filled list, as the marks count by its first entry. A given list keeps its own
    // range, and a pattern brings its range along in the saved state.
    if (!isGiven && !pattern && made->IsPlaylistItem()) {
        SetMarks(object.Get(), params);
        if (GetNodeAttribute(params, list_options::kLoop.path, false))
            PropsSetAny(object.Get(), list_options::kLoop.path, "true");
    }
    if (pattern) {
        // Set in the saved state before it is loaded, so that the item doesn't start out repeating
        // as the background did.
        if (IsOfBackground(order)) SetNodeAttribute(pattern, "loop", "false");
        MergeAttributes(params, pattern, eZUT_Update, {}, {"copy", "playlist", "live"});    // another range, say
        ItemLoading loading(pattern);
        if (HRESULT hr = LoadNewItem(*made.Get(), pattern, params, loading); FAILED(hr)) return hr;
        // The copy is not to start at the same time as the item that it was made from.
        made->StartTime().Set(eZST_Off);
        // The saved state is that of the command alone, without the items around it, so its target
        // is asked from the source and set by hand.
        if (const auto command = QueryFor<IZItem>(order.object); command && made->IsCommand()) {
            ComPtr<IUnknown> target;
            command->ItemCommandGet(nullptr, nullptr, target.Put());
            made->SetCommandTarget(target.Get());
        }
        // An object made from a pattern has been loaded but not started, unlike one that was
        // opened by its path above.
        if (opening == Opening::Playing) made->ItemFilePlayStart();
    }
    // The record belongs to the object and counts this item already, so more than one means that
    // another item plays it too.
    const bool isShared = made->Record()->Items().size() > 1;    // then the switcher sets it, see there
    if (opening == Opening::Playing && !isShared) PropsSetAny(object.Get(), "loop", "true");
    // A new object stands at its start unless something has moved it by now: the call counts only
    // while the cue has had no change at all. A given object may stand anywhere.
    if (!isGiven) made->Record()->cue.MarkAtStart();
    if (isGiven)
        WriteOption(made->Tree(), item_options::kExternalObject,
                    GetNodeAttribute(params, item_options::kExternalObject.path, false));
    *item = std::move(made);
    return S_OK;
}

}    // namespace nolvaret
