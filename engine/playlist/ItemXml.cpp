// An item as one XML element, in documents of lists and in its own.
#include <nolvaret/BStr.h>

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <optional>
#include <set>
#include <vector>

#include "fileobject/OwnFilm.h"
#include "fileobject/SavedPaths.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "foundation/PlaybackRate.h"
#include "foundation/TextTools.h"
#include "packer/TargetOptions.h"
#include "platform/system/File.h"
#include "platform/system/WorkPool.h"
#include "playlist/CCoZItem.h"
#include "playlist/NestedList.h"
#include "playlist/PlaylistParts.h"
#include "proptree/Merge.h"
#include "proptree/OptionAccess.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"
#include "readers/ImageTarget.h"
#include "transitions/TransitionType.h"

namespace nolvaret {

namespace fs = std::filesystem;
using XMLParse::XMLNodePtr;

namespace {

constexpr std::string_view kOwnProps = "zitem_props", kBreaks = "breaks";
constexpr std::string_view kOwnRate = "own_rate";    // among the own properties, but in documents alone

// The element without start time, break time, number and breaks: a command or an object would keep them as parameters.
XMLNodePtr WithoutEntryData(const XMLNodePtr& element) {
    XMLNodePtr rest = XMLParse::CreateNode(element->GetName());
    MergeNodes(element, rest, false, eZUT_ClearDest);
    rest->RemoveAttributes({"break_pos", "break_time", "start_time", "ref_id", ItemCommand::kDistantTarget});
    rest->RemoveNodes({kBreaks});
    return rest;
}

// Only what says which media to play, and from where to where.
void Shorten(const XMLNodePtr& element) {
    element->RemoveAttributes({}, {"path", "in", "out", "tc_in", "tc_out"});
    if (element->IsNamed("playlist")) return element->RemoveNodes({}, {"file", "live", "playlist", "command"});
    XMLNodePtr device = GetNode(element, "device");
    if (!device) return element->RemoveNodes();
    element->RemoveNodes({}, {"device", "video", "audio"});
    device->RemoveAttributes({}, {"video", "audio", "ext_audio", "line-in"});
    device->RemoveNodes();
}

// The file itself, or a copy of it: those keep the modification time. Films are too large to compare.
bool IsCopyOf(const fs::path& original, const fs::path& other) {
    std::error_code error;
    if (fs::file_size(original, error) != fs::file_size(other, error) || error) return false;
    return fs::last_write_time(original, error) == fs::last_write_time(other, error) && !error;
}

// Whether the disk has no room for the rest of a copy.
bool IsTooLargeFor(const fs::path& draft, const fs::path& original) {
    std::error_code noSpace, noDraft, noOriginal;
    const uintmax_t room = fs::space(draft, noSpace).available + fs::file_size(draft, noDraft);
    return room < fs::file_size(original, noOriginal) && !noSpace && !noDraft && !noOriginal;
}

// Copies a media file to the folder of the document, and gives the copy's name. A different file that has the name
// already stays as it is, since another item may play it: the copy then gets a number.
HRESULT CopyBeside(const std::string& document, const std::string& path, std::string_view name, std::string* saved) {
    const fs::path wanted = MakeAbsolutePathText(document, name);
    fs::path copy = wanted;
    std::error_code error;
    for (int number = 2; fs::exists(copy, error) && !IsCopyOf(path, copy); ++number)
        copy = wanted.parent_path() /
               (FormatIndexedName(wanted.stem().string(), number, '(') + wanted.extension().string());
    if (!fs::exists(copy, error)) {
        fs::path draft = copy;    // a film that is cut off must not look like a whole one
        draft += ".part";
        fs::copy_file(path, draft, fs::copy_options::overwrite_existing, error);
        if (error == std::errc::io_error && IsTooLargeFor(draft, path))    // it tells no more than that
            error = std::make_error_code(std::errc::no_space_on_device);
        if (!error) fs::last_write_time(draft, fs::last_write_time(path), error);    // tells the next export
        if (!error) fs::rename(draft, copy, error);
        if (error) {
            std::error_code ignored;
            fs::remove(draft, ignored);
            return ResultOfErrno(error.value());
        }
    }
    *saved = copy.string();
    return S_OK;
}

// What keeps an export from a file, if anything. S_FALSE: there is none, as for a colour, a device or a client's
// object.
HRESULT LookAtFile(const XMLNodePtr& element, const std::string& path, const ComPtr<IUnknown>& inner) {
    if (IsImageFileName(path) == ImageKind::Drawn) return S_FALSE;
    const std::chrono::milliseconds limit(ReadOption(element, target_options::kOpenFileWait));
    const std::optional<HRESULT> found = LookWithin(limit, [path] {
        if (IsSpecialFile(path)) return HRESULT(S_FALSE);
        std::string beginning;
        return ReadFile(path, beginning, 1);
    });
    if (found == Z_E_NO_ENTRY && !inner.As<IZOwnFilm_I>()) return S_FALSE;
    return found.value_or(Z_E_TIMEOUT);
}

// A document from elsewhere may name any file, and an export must not carry off those that are no media.
bool IsMedia(const XMLNodePtr& element, const ComPtr<IUnknown>& inner) {
    if (GetNodeAttribute(element, "video::width", 0) != 0 || GetNodeAttribute(element, "audio::channels", 0) != 0)
        return true;
    ComPtr<IZFrame> frame;
    const HRESULT hr = AskInner(inner, &IZFile::FileFrameGet, 0, 0, frame.Put());
    return hr == S_OK || hr == FILE_E_NO_VIDEO;
}

// Through which the item's transitions fade.
void ChangePicturePaths(const XMLNodePtr& props, const std::string& document, PathChange change) {
    for (std::string_view side : {"transition_in::type", "transition_out::type"}) {
        std::string type = GetNodeAttribute(props, side, "");
        const std::string_view picture = ThroughPictureText(type).value_or("");
        if (picture.empty()) continue;
        const auto start = static_cast<size_t>(picture.data() - type.data());
        type.replace(start, picture.size(), change(document, std::string(picture)));
        SetNodeAttribute(props, side, type);
    }
}

void ChangeTitles(const XMLNodePtr& titles, const std::string& document, PathChange change) {
    for (const XMLNodePtr& title : titles->GetChildren()) {
        const std::string text = title->IsText() ? std::string() : title->GetValueText();
        if (const std::string changed = change(document, text); changed != text) title->SetValue(changed);
    }
}

// A command "cg" may name a project or a picture.
void ChangeTitleCommand(const XMLNodePtr& command, const std::string& document, PathChange change) {
    if (!EqualNoCase(TrimText(command->GetValueText()), "cg")) return;
    std::vector<std::string> names;
    command->ListAttributeNames(&names);
    for (const std::string& name : names) {
        const std::string text = GetNodeAttribute(command, name, "");
        if (const std::string changed = change(document, text); changed != text) command->SetAttributeT(name, changed);
    }
}

// The pictures of an item's titles lie relative to the document with which it came, whichever list it joins.
constexpr std::string_view kTitlesPath = "path";

void SaveTitles(const XMLNodePtr& titles, const std::string& document) {
    if (!titles) return;
    ChangeTitles(titles, document, TextForDocument);
    if (std::string path; titles->GetAttribute(kTitlesPath, &path))
        SetNodeAttribute(titles, kTitlesPath, MakeRelativePathText(document, path));
}

void LoadTitles(const XMLNodePtr& titles, const XMLNodePtr& params) {
    if (!titles) return;
    const std::string document = GetNodeAttribute(params, "path", "");
    ChangeTitles(titles, document, TextFromDocument);
    const std::string list = GetNodeAttribute(params, kListPath, document);
    const std::string path = MakeAbsolutePathText(document, GetNodeAttribute(titles, kTitlesPath, list));
    if (!path.empty()) SetNodeAttribute(titles, kTitlesPath, path);
}

// As the saved document is to name the media; with `exported`, the object that plays it, a copy beside the document. A
// failure leaves the original's name.
HRESULT SavePath(const XMLNodePtr& element, const XMLNodePtr& params, const ComPtr<IUnknown>& exported) {
    const std::string document = GetNodeAttribute(params, "path", "");
    std::string path = GetNodeAttribute(element, "path", "");
    if (path.empty() || document.empty() || path.find("://") != path.npos) return S_OK;
    HRESULT copied = S_OK;
    if (const std::string name(GetFileNamePart(path)); exported && !name.empty()) {
        copied = LookAtFile(element, path, exported);
        if (copied == S_OK && IsMedia(element, exported)) copied = CopyBeside(document, path, name, &path);
    }
    if (GetNodeAttribute(params, "relative_path", false)) path = RelativePathForDocument(document, path);
    element->SetAttributeT("path", path);
    return copied;
}

// The document to which its paths are to be relative, if they are.
std::string BaseOfPaths(const XMLNodePtr& params) {
    return GetNodeAttribute(params, "relative_path", false) ? GetNodeAttribute(params, "path", "") : std::string();
}

void KeepFirstFailure(HRESULT* first, HRESULT next) {
    if (SUCCEEDED(*first) && FAILED(next)) *first = next;
}

// The name that a client has given. One that an object has from the start may be another one's by the next time.
std::string GivenName(const ComPtr<IZObject>& object) {
    BStr name;
    std::string atFirst;
    object->ObjectNameGet(name.Put());
    PropsGetAny(object.Get(), "object::default_name", &atFirst);
    std::string given = name.Utf8();
    const bool isGiven = !given.starts_with(atFirst) ||
                         given.find_first_not_of("-0123456789", atFirst.size()) != given.npos;    // but for a number
    return isGiven ? given : std::string();
}

void CopyInto(const XMLNodePtr& from, const XMLNodePtr& to) {
    to->RemoveAttributes();
    MergeNodes(from, to, false, eZUT_Update);
}

// Written by hand, with the items in a file of their own. A saved list always has its marks, and is empty for a reason.
bool NamesItsItems(const XMLNodePtr& list) {
    const std::vector<XMLNodePtr> children = list->GetChildren();
    const bool isSaved = GetNodeAttribute(list, "out", 1.0) == 0 || XMLParse::GetNode(list, "audio");
    return !isSaved && !GetNodeAttribute(list, "path", "").empty() && std::ranges::none_of(children, IsItemElement);
}

// What is no list, or the same as one around it, stands there as a film, and "openfailed" tells of it.
void TakeItemsOfFile(const XMLNodePtr& list, const XMLNodePtr& params, std::set<std::string>* texts) {
    const std::string path =
        MakeAbsolutePathText(GetNodeAttribute(params, "path", ""), GetNodeAttribute(list, "path", ""));
    const XMLNodePtr document = XMLParse::CreateNode("playlist");
    PlaylistText found;
    const bool isRead = ReadPlaylistText({.path = BStr(path)}, Opening::Closed, &found) == S_OK;
    std::vector<XMLNodePtr> items;
    if (isRead && texts->insert(found.text).second && SUCCEEDED(XMLParse::ParseDocument(document, found.text)))
        items = document->GetChildren();
    const XMLNodePtr tracks = XMLParse::GetNode(document, "audio");
    document->RemoveNodes();
    std::erase_if(items, [](const XMLNodePtr& element) { return !IsItemElement(element); });
    if (items.empty()) {
        SetNodeAttribute(list->CreateChildNode("file"), "path", path);
        return;
    }
    for (const XMLNodePtr& item : items) list->InsertChild(item);
    if (tracks) list->InsertChild(tracks);
    if (std::string scaleType;
        !XMLParse::NodeAttributeExists(list, "scale_type") && document->GetAttribute("scale_type", &scaleType))
        SetNodeAttribute(list, "scale_type", scaleType);
    for (const XMLNodePtr& node : {params, list}) SetNodeAttribute(node, "path", found.path);    // media lie beside it
}

HRESULT LoadList(ListDocument& list, const XMLNodePtr& element, const XMLNodePtr& params, const ItemLoading& document) {
    const XMLNodePtr own = XMLParse::CreateNode("param");    // the list notes in them where it lies
    if (params) MergeNodes(params, own, false, eZUT_Update);
    auto load = [&](const ItemLoading& whole) {
        return ComCall([&] { return list.Load(element, GetNodeAttribute(own, "path", ""), own, whole); });
    };
    if (!NamesItsItems(element)) return load(document);
    std::set<std::string> texts = document.whole->texts;
    TakeItemsOfFile(element, own, &texts);
    const ItemLoading other(element);    // numbers in that file are its own
    other.whole->texts = std::move(texts);
    return load(other);
}

}    // namespace

// ---- Saving ----

HRESULT CCoZItem::SaveToXml(const XMLNodePtr& parent, const XMLNodePtr& params, HRESULT* copied, XMLNodePtr* element) {
    XMLNodePtr made;
    if (HRESULT hr = IsCommand() ? SaveCommand(parent, params, &made) : SaveInner(parent, params, copied, &made);
        FAILED(hr))
        return hr;
    times_->start.Save(made);
    if (element) *element = std::move(made);
    return S_OK;
}

HRESULT CCoZItem::SaveCommand(const XMLNodePtr& parent, const XMLNodePtr& params, XMLNodePtr* element) {
    const ItemCommand::Values command = command_.Get();
    if (command.name.empty()) return E_UNEXPECTED;
    *element = XMLParse::AddNode(parent, "command");
    if (const std::optional<std::string> text = command_.ParamText()) {
        MergeAttributes(Tree().GetPropsNode(), *element, eZUT_Update, ItemCommand::kOfEveryItem);
        if (!text->empty()) SetNodeAttribute(*element, "param", *text);
    } else {
        CopyInto(Tree().GetPropsNode(), *element);
    }
    (*element)->SetValue(command.name);
    ChangeTitleCommand(*element, BaseOfPaths(params), TextForDocument);
    SaveTarget(*element);
    return S_OK;
}

// An item of the same document is found by its number, another list by its name. Its own list needs neither.
void CCoZItem::SaveTarget(const XMLNodePtr& element) const {
    const ItemCommand::Values command = Command();
    const auto target = command.target.As<IZObject>();
    if (!target && command.targetName) SetNodeAttribute(element, ItemCommand::kTargetName, *command.targetName);
    const ComPtr<IUnknown> list = FindList();
    if (!target || (list && IsSameItem(target.Get(), list.Get()))) return;
    SetNodeAttribute(element, ItemCommand::kTargetName, GivenName(target));
    const auto record = ObjectRecord::Find(ResolveInnerObject(target.Get()).As<IUnknown>().Get());
    if (record) SetNodeAttribute(element, "ref_id", record->Number());
}

HRESULT CCoZItem::SaveInner(const XMLNodePtr& parent, const XMLNodePtr& params, HRESULT* copied, XMLNodePtr* element) {
    const ComPtr<IUnknown> inner = InnerObject();
    const bool isList = IsPlaylistItem();
    XMLNodePtr made = XMLParse::CreateNode("item");
    if (const NestedList list(inner.As<IZContainerItem_I>());
        list) {    // has items of its own to save the same way, however deep
        const XMLNodePtr listParams = params ? params : XMLParse::CreateNode("param");
        const HRESULT saved = list->document.Save(made, GetNodeAttribute(listParams, "path", ""), listParams);
        if (FAILED(saved) && !made->HasAttributes() && made->GetChildCount() == 0) return saved;
        KeepFirstFailure(copied, saved);
    } else {
        BStr state;
        HRESULT hr = AskInner(inner, &IZPersist::PersistSaveToString, nullptr, state.Put(), nullptr);
        if (SUCCEEDED(hr)) hr = ParseText(made, state.Utf8());
        if (FAILED(hr)) return hr;
    }
    made->OnAttributeSet(IsLiveItem() ? "live" : isList ? "playlist" : "file");
    XMLParse::RemoveNodeAttribute(made, "info::path");

    const bool exports = GetNodeAttribute(params, "export_playlist", false) && !isList;    // that lies in this document
    if (GetNodeAttribute(params, "short_xml", false)) {
        // A film that isn't open has its timecodes still to be read. Else they mean nothing without the format that the
        // short form leaves out.
        if (double in = 0, out = 0, duration = 0;
            made->GetAttribute("tc_in", nullptr) && SUCCEEDED(FileInOutGet(&in, &out, &duration)) && duration > 0) {
            if (out > in) SetNodeAttribute(made, "out", out);
            SetNodeAttribute(made, "in", in);
            made->RemoveAttributes({"tc_in", "tc_out"});
        }
        Shorten(made);
    } else {
        // Items that share an object are loaded that way again.
        SetNodeAttribute(made, "ref_id", Record()->Number());
        const XMLNodePtr props = XMLParse::GetNode(made, kOwnProps, true);
        CopyInto(Tree().GetPropsNode(), props);
        if (const double rate = Rate(); rate != 1) SetNodeAttribute(props, kOwnRate, rate);
    }
    KeepFirstFailure(copied, SavePath(made, params, exports ? inner : nullptr));
    const std::string document = BaseOfPaths(params);
    ChangeCompanionPaths(made, document, PathForDocument);
    const XMLNodePtr props = XMLParse::GetNode(made, kOwnProps);
    ChangePicturePaths(props, document, PathForDocument);
    SaveTitles(XMLParse::GetNode(props, "cg"), document);
    if (HRESULT hr = SaveBreaksToXml(made, params, copied); FAILED(hr)) return hr;
    parent->InsertChild(made);
    *element = std::move(made);
    return S_OK;
}

// ---- Loading ----

HRESULT CCoZItem::LoadFromXml(const XMLNodePtr& element, const XMLNodePtr& params, ItemLoading& document,
                              bool keepInner) {
    const XMLNodePtr own = WithoutEntryData(element);
    HRESULT hr = IsCommand() ? LoadCommand(own, params) : LoadInner(own, params, document, keepInner);
    if (FAILED(hr)) return hr;
    const XMLNodePtr breaks = IsCommand() ? nullptr : XMLParse::GetNode(element, kBreaks);
    if (breaks && !LoadBreaksFromXml(breaks, params, GetNodeAttribute(element, "ref_id", 0), document)) hr = S_FALSE;
    if (!times_->start.Load(element)) hr = S_FALSE;
    UpdateRange();
    return hr;
}

HRESULT CCoZItem::LoadCommand(const XMLNodePtr& element, const XMLNodePtr& params) {
    if (TrimText(element->GetValueText()).empty()) return E_UNEXPECTED;
    ChangeTitleCommand(element, GetNodeAttribute(params, "path", ""), TextFromDocument);
    command_.Load(element);
    return S_OK;
}

HRESULT CCoZItem::LoadInner(const XMLNodePtr& element, const XMLNodePtr& params, const ItemLoading& document,
                            bool keepInner) {
    HRESULT hr = S_OK;
    if (const NestedList list(InnerObject().As<IZContainerItem_I>()); list && !keepInner)
        hr = LoadList(list->document, element, params, document);
    else if (!keepInner)
        hr = AskInner(InnerObject(), &IZPersist::PersistLoad, nullptr, BStr(SaveToString(element)),
                      BStr(params ? XMLParse::SaveToStream(params) : std::string()));
    if (hr == E_NOINTERFACE || hr == E_OUTOFMEMORY) return hr;
    if (const XMLNodePtr props = XMLParse::GetNode(element, kOwnProps)) {
        ChangePicturePaths(props, GetNodeAttribute(params, "path", ""), PathFromDocument);
        LoadTitles(XMLParse::GetNode(props, "cg"), params);
        const double rate = GetNodeAttribute(props, kOwnRate, 1.0);
        props->RemoveAttributes({kOwnRate});
        SetOwnRate(IsPlaybackRate(rate) ? rate : 1);
        CopyInto(props, Tree().GetPropsNode());
        CompletePicturePaths();
        DeclareHalts();
    }
    return hr == S_FALSE && IsPlaylistItem() ? S_FALSE : S_OK;    // media that can't be opened now still gets its item
}

// The program may have left its folder when they are read.
void CCoZItem::CompletePicturePaths() { ChangePicturePaths(Tree().GetPropsNode(), {}, PathForDocument); }

// ---- The item's own documents ----

HRESULT CCoZItem::PersistSave_I(const XMLNodePtr& document, const std::string&, const XMLNodePtr& params) {
    XMLNodePtr element;
    HRESULT copied = S_OK;
    const XMLNodePtr parent = XMLParse::CreateNode("save");
    if (HRESULT hr = SaveToXml(parent, params, &copied, &element); FAILED(hr)) return hr;
    if (!IsCommand())
        XMLParse::GetNode(element, kBreaks, true);    // without any, so that loading it removes later ones
    NumberObjects(parent);
    MergeNodes(element, document, false, eZUT_ClearDest);
    return copied;
}

HRESULT CCoZItem::PersistLoad_I(const XMLNodePtr& document, const std::string&, const XMLNodePtr& params) {
    const bool isList = std::ranges::any_of(document->GetChildren(), IsItemElement);
    if (isList && !IsPlaylistItem()) return E_INVALIDARG;    // the item can't become one
    ItemLoading loading(document);
    const HRESULT hr = LoadFromXml(document, params, loading);
    if (FAILED(hr)) return hr;
    if (const ComPtr<IZContainer_I> list = container_.Get()) list->ItemRateChanged_I(Identity(), Rate());
    RangeChanged();
    return hr;
}

}    // namespace nolvaret
