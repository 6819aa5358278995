// An item as one XML element, in documents of lists and in its own.
#include <nolvaret/BStr.h>

#include <algorithm>
#include <filesystem>
#include <vector>

#include "foundation/LockGivenUp.h"
#include "foundation/Paths.h"
#include "foundation/TextTools.h"
#include "platform/system/File.h"
#include "playlist/CCoZItem.h"
#include "proptree/Merge.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {

namespace fs = std::filesystem;
using XMLParse::XMLNodePtr;

namespace {

constexpr std::string_view kOwnProps = "zitem_props", kBreaks = "breaks";

// The element without start time, break time, number and breaks: a command or an object would keep them as parameters.
XMLNodePtr WithoutEntryData(const XMLNodePtr& element) {
    XMLNodePtr rest = XMLParse::CreateNode(element->GetName());
    MergeNodes(element, rest, false, eZUT_ClearDest);
    rest->RemoveAttributes({"break_pos", "break_time", "start_time", "ref_id"});
    rest->RemoveNodes({kBreaks});
    return rest;
}

// Only what says which media to play, and from where to where.
void Shorten(const XMLNodePtr& element) {
    element->RemoveAttributes({}, {"path", "in", "out"});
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

// A document from elsewhere may name any file, and an export must not carry off those that are no media.
bool IsMedia(const XMLNodePtr& element, const ComPtr<IUnknown>& inner) {
    if (GetNodeAttribute(element, "video::width", 0) != 0 || GetNodeAttribute(element, "audio::channels", 0) != 0)
        return true;
    ComPtr<IZFrame> frame;
    const HRESULT hr = AskInner(inner, &IZFile::FileFrameGet, 0, 0, frame.Put());
    return hr == S_OK || hr == FILE_E_NO_VIDEO;
}

// As the saved document is to name the media; to export it, a copy beside the document.
HRESULT SavePath(const XMLNodePtr& element, const XMLNodePtr& params, bool exports) {
    const std::string document = GetNodeAttribute(params, "path", "");
    std::string path = GetNodeAttribute(element, "path", "");
    if (path.empty() || document.empty() || path.find("://") != path.npos) return S_OK;
    std::error_code error;
    if (const std::string name(GetFileNamePart(path)); exports && !name.empty() && fs::exists(path, error))
        if (HRESULT hr = CopyBeside(document, path, name, &path); FAILED(hr)) return hr;
    if (GetNodeAttribute(params, "relative_path", false)) path = MakeRelativePathText(document, path);
    element->SetAttributeT("path", path);
    return S_OK;
}

void CopyInto(const XMLNodePtr& from, const XMLNodePtr& to) {
    to->RemoveAttributes();
    MergeNodes(from, to, false, eZUT_Update);
}

}    // namespace

// ---- Saving ----

HRESULT CCoZItem::SaveToXml(const XMLNodePtr& parent, const XMLNodePtr& params, XMLNodePtr* element) {
    XMLNodePtr made;
    if (HRESULT hr = IsCommand() ? SaveCommand(parent, &made) : SaveInner(parent, params, &made); FAILED(hr)) return hr;
    times_->start.Save(made);
    if (element) *element = std::move(made);
    return S_OK;
}

bool CCoZItem::EndsSaving(HRESULT result, const XMLNodePtr& params) {
    if (SUCCEEDED(result) || result == Z_E_LOCK_GIVEN_UP) return FAILED(result);
    const bool hasNoForm = result == E_UNEXPECTED || result == E_NOINTERFACE || result == E_NOTIMPL;
    return !hasNoForm && GetNodeAttribute(params, "export_playlist", false);
}

HRESULT CCoZItem::SaveCommand(const XMLNodePtr& parent, XMLNodePtr* element) {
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
    return S_OK;
}

HRESULT CCoZItem::SaveInner(const XMLNodePtr& parent, const XMLNodePtr& params, XMLNodePtr* element) {
    const ComPtr<IUnknown> inner = inner_.Get();
    const bool isList = IsPlaylistItem();    // which has items of its own to save the same way
    BStr state, listParams = isList && params ? BStr(XMLParse::SaveToStream(params)) : BStr();
    if (HRESULT hr = AskInner(inner, &IZPersist::PersistSaveToString, nullptr, state.Put(), listParams); FAILED(hr))
        return hr;
    XMLNodePtr made = XMLParse::CreateNode("item");
    if (HRESULT hr = ParseText(made, state.Utf8()); FAILED(hr)) return hr;
    made->OnAttributeSet(IsLiveItem() ? "live" : isList ? "playlist" : "file");
    XMLParse::RemoveNodeAttribute(made, "info::path");

    // A nested list is saved inside this document and needs none of its own.
    const bool exports = GetNodeAttribute(params, "export_playlist", false) && !isList && IsMedia(made, inner);
    if (GetNodeAttribute(params, "short_xml", false)) {
        // Timecodes mean nothing without the format that the short form leaves out.
        if (double in = 0, out = 0;
            made->GetAttribute("tc_in", nullptr) && SUCCEEDED(FileInOutGet(&in, &out, nullptr))) {
            if (out > in) SetNodeAttribute(made, "out", out);
            SetNodeAttribute(made, "in", in);
        }
        Shorten(made);
    } else {
        // Items that share an object are loaded that way again.
        SetNodeAttribute(made, "ref_id", Record()->Number());
        CopyInto(Tree().GetPropsNode(), XMLParse::GetNode(made, kOwnProps, true));
    }
    if (HRESULT hr = SavePath(made, params, exports); FAILED(hr)) return hr;
    if (HRESULT hr = SaveBreaksToXml(made, params); FAILED(hr)) return hr;
    parent->InsertChild(made);
    *element = std::move(made);
    return S_OK;
}

// ---- Loading ----

HRESULT CCoZItem::LoadFromXml(const XMLNodePtr& element, const XMLNodePtr& params, bool keepInner) {
    HRESULT hr =
        IsCommand() ? LoadCommand(WithoutEntryData(element)) : LoadInner(WithoutEntryData(element), params, keepInner);
    if (FAILED(hr)) return hr;
    const XMLNodePtr breaks = IsCommand() ? nullptr : XMLParse::GetNode(element, kBreaks);
    if (breaks && !LoadBreaksFromXml(breaks, params)) hr = S_FALSE;
    if (!times_->start.Load(element)) hr = S_FALSE;
    UpdateRange();
    return hr;
}

HRESULT CCoZItem::LoadCommand(const XMLNodePtr& element) {
    if (TrimText(element->GetValueText()).empty()) return E_UNEXPECTED;
    command_.Load(element);
    return S_OK;
}

HRESULT CCoZItem::LoadInner(const XMLNodePtr& element, const XMLNodePtr& params, bool keepInner) {
    HRESULT hr = S_OK;
    if (!keepInner)
        hr = AskInner(inner_.Get(), &IZPersist::PersistLoad, nullptr, BStr(SaveToString(element)),
                      BStr(params ? XMLParse::SaveToStream(params) : std::string()));
    if (hr == E_NOINTERFACE) return hr;
    if (const XMLNodePtr props = XMLParse::GetNode(element, kOwnProps)) {
        CopyInto(props, Tree().GetPropsNode());
        DeclareHalts();
    }
    return hr == S_FALSE && IsPlaylistItem() ? S_FALSE : S_OK;    // media that can't be opened now still gets its item
}

// ---- The item's own documents ----

HRESULT CCoZItem::PersistSave_I(const XMLNodePtr& document, const std::string&, const XMLNodePtr& params) {
    XMLNodePtr element;
    if (HRESULT hr = SaveToXml(XMLParse::CreateNode("save"), params, &element); FAILED(hr)) return hr;
    MergeNodes(element, document, false, eZUT_ClearDest);
    return S_OK;
}

HRESULT CCoZItem::PersistLoad_I(const XMLNodePtr& document, const std::string&, const XMLNodePtr& params) {
    const HRESULT hr = LoadFromXml(document, params);
    if (SUCCEEDED(hr)) RangeChanged();
    return hr;
}

}    // namespace nolvaret
