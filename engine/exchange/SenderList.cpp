/*
 * Finds senders by name, first in the table of running objects of this process and then in the
 * user's other programs. FindAllHere filters that table into named entries without doubles; Find
 * adds the remote ones, and both list calls work on its result. SendersGet looks here first and
 * asks other programs only when nothing fits, so a sender of this process hides a remote one of
 * the same name. As the list is built again by each call, an index may mean another sender in the
 * next call.
 */
#include "exchange/SenderList.h"

#include <nolvaret/BStr.h>

#include <algorithm>

#include "exchange/ExchangeInterfaces.h"
#include "exchange/ExchangeOptions.h"
#include "exchange/SenderName.h"
#include "foundation/FrameRuntime.h"
#include "foundation/TextTools.h"
#include "proptree/OptionAccess.h"

namespace nolvaret {
namespace {

bool HasInterface(IUnknown* object, const GUID& id) {
    ComPtr<IUnknown> other;
    return SUCCEEDED(object->QueryInterface(id, other.PutVoid()));
}

bool IsSourceObject(IUnknown* object) {
    return HasInterface(object, IID_IZSender_I) || HasInterface(object, IID_ForeignSourceA) ||
           HasInterface(object, IID_ForeignSourceB);
}

// The first interface that the object has decides, with no fallback: a sender whose
// SenderNameGet_I returns anything but S_OK gets an empty name, even if its "object_name" is set.
// FindAllHere leaves out what has no name.
std::string NameOf(IUnknown* object) {
    BStr name;
    if (auto sender = QueryFor<IZSender_I>(object))
        return sender->SenderNameGet_I(name.Put()) == S_OK ? name.Utf8() : "";
    if (auto other = QueryFor<IZObject>(object)) return other->ObjectNameGet(name.Put()) == S_OK ? name.Utf8() : "";
    std::string text;
    return PropsGetAny(object, "object_name", &text) == S_OK ? text : "";
}

// Where that belongs to the URL, and not to the name.
std::string_view WithoutSlash(std::string_view name) {
    // Takes off one slash at most, so "cam//" becomes "cam/", and a name that is only "/" stays as
    // it is.
    return name.size() > 1 && (name.back() == '/' || name.back() == '\\') ? name.substr(0, name.size() - 1) : name;
}

}    // namespace

std::string SenderList::Prefix() const {
    return ReadOption(options_, exchange_options::kPrefix) + std::string(kSenderEntry);
}

std::vector<SenderList::Entry> SenderList::FindAllHere() const {
    const std::string prefix = Prefix();
    bool onlySources = options_.Get("senders.enum_only_sources", true);
    std::vector<Entry> found;
    for (const std::string& key : ListRunning()) {
        if (!key.starts_with(prefix)) continue;
        ComPtr<IUnknown> object = FindRunning(key);
        // An object may have left the table since ListRunning, so a null here is ordinary.
        if (!object || IsSameObject(object.Get(), owner_) || (onlySources && !IsSourceObject(object.Get()))) continue;
        std::string name = NameOf(object.Get());
        // An object that stands in the table under two keys is listed once. Of two objects with
        // the same name, the one that the table gives first wins.
        auto isSame = [&](const Entry& entry) { return EqualNoCase(entry.name, name) || entry.object == object; };
        if (!name.empty() && std::none_of(found.begin(), found.end(), isSame)) found.push_back({name, object});
    }
    return found;
}

std::vector<SenderList::Entry> SenderList::Find() const {
    std::vector<Entry> found = FindAllHere();
    for (Entry& remote : FindRemoteSenders(Prefix())) {
        // `found` grows in this loop, so remote senders are compared with each other too, not only
        // with those of this process.
        auto hasItsName = [&](const Entry& entry) { return EqualNoCase(entry.name, remote.name); };
        if (std::none_of(found.begin(), found.end(), hasItsName)) found.push_back(std::move(remote));
    }
    return found;
}

HRESULT SenderList::SendersGetCount(int32_t* count) const {
    std::vector<Entry> found = Find();
    if (count) *count = static_cast<int32_t>(found.size());
    return found.empty() ? S_FALSE : S_OK;
}

HRESULT SenderList::SendersGetByIndex(int32_t index, std::string* name, Z_VID_PROPS* video, Z_AUD_PROPS* audio) const {
    std::vector<Entry> found = Find();
    if (index < 0 || index >= static_cast<int32_t>(found.size())) return E_INVALIDARG;
    IUnknown* object = found[index].object.Get();
    if (name) *name = found[index].name;
    // Who asks for the name alone causes no query to the object.
    if (!video && !audio) return S_OK;
    if (auto sender = QueryFor<IZSender_I>(object)) return sender->SenderFormatGet_I(video, audio);
    if (HasInterface(object, IID_ForeignSourceB)) {
        if (video) *video = {};
        if (audio) *audio = {};
    } else if (auto formats = QueryFor<IZFormat>(object)) {
        if (video) formats->FormatVideoGet(eZFT_Output, video, nullptr, nullptr);
        if (audio) formats->FormatAudioGet(eZFT_Output, audio, nullptr, nullptr);
    }
    return S_OK;
}

HRESULT SenderList::SendersGet(std::string_view name, IUnknown** sender, const std::function<bool()>& waits) const {
    if (name.empty()) return E_INVALIDARG;
    ComPtr<IUnknown> found = FindHere(name);
    if (!found) {
        const std::string_view host = WithoutSlash(name);
        HRESULT hr = FindRemoteSender(Prefix(), name, waits, &found);
        // Only a missing entry leads to the second try, with "cam" for "cam/"; after a timeout
        // there is no second wait. Without a slash at the end both names are equal and one try is
        // enough.
        if (hr == Z_E_NO_ENTRY && host != name) hr = FindRemoteSender(Prefix(), host, waits, &found);
        if (FAILED(hr)) return hr;
    }
    // The caller gets the reference and must release it. With a null `sender` the call only tells
    // whether there is such a sender.
    if (sender) *sender = found.Detach();
    return S_OK;
}

ComPtr<IUnknown> SenderList::FindHere(std::string_view name) const {
    std::vector<Entry> found = FindAllHere();
    // The name as given is tried on all entries before the one without its slash: with "cam" and
    // "cam/" both listed, "cam/" finds the latter, whatever their order.
    for (std::string_view wanted : {name, WithoutSlash(name)})
        for (Entry& entry : found)
            if (EqualNoCase(entry.name, wanted)) return std::move(entry.object);
    return nullptr;
}

// Makes the same two comparisons as FindHere, so the two must change together.
bool SenderList::MayMean(std::string_view name, std::string_view own) {
    return EqualNoCase(own, name) || EqualNoCase(own, WithoutSlash(name));
}

}    // namespace nolvaret
