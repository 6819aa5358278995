#include "framework/IZPropsImpl.h"

#include <nolvaret/BStr.h>

#include <algorithm>

#include "foundation/FrameRuntime.h"
#include "foundation/TextLists.h"
#include "framework/ProcessProps.h"
#include "platform/system/ComCall.h"
#include "proptree/Schema.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

// What a client may give for a whole tree.
enum class TextKind { Plain, Attributes, Xml };

TextKind KindOf(std::string_view text) {
    char quote = 0;
    bool assigns = false, tags = false;
    for (char c : text) {
        if (quote) {
            if (c == quote) quote = 0;
        } else if (c == '\'' || c == '"') {
            quote = c;
        } else {
            assigns |= c == '=';
            tags |= c == '<';
        }
    }
    return !assigns ? TextKind::Plain : tags ? TextKind::Xml : TextKind::Attributes;
}

HRESULT SetWholeTree(PropertyTree& tree, const std::string& text) {
    if (text.empty()) return E_INVALIDARG;
    XMLNodePtr root = tree.FindPropsNode();
    switch (KindOf(text)) {
        case TextKind::Plain:
            root->SetValue(text);
            return S_OK;
        case TextKind::Attributes:
            return ParseAttributes(root, text, {.paths = true}) ? S_OK : E_FAIL;
        case TextKind::Xml:
            break;
    }
    return tree.ParseText(text);
}

// A node that came into being where an attribute of its name was takes over the attribute's text.
void MoveIntoNode(const XMLNodePtr& root, std::string_view path) {
    bool found = false;
    std::string text = GetNodeAttribute(root, path, "", &found);
    XMLNodePtr node = found ? GetNode(root, path) : nullptr;
    if (!node) return;
    node->SetValue(text);
    RemoveNodeAttribute(root, path);
}

// What a getter finds no text for.
void GiveNone(BSTR* out) {
    if (out) *out = nullptr;
}

void Give(std::string_view text, BSTR* out) {
    if (out) *out = BStr(text).Detach();
}

std::string Join(std::string_view node, std::string_view name) {
    return node.empty() ? std::string(name) : std::string(node).append("::").append(name);
}

// Other objects' failures end as "not there".
HRESULT Forwarded(HRESULT hr) { return FAILED(hr) ? S_FALSE : hr; }

}    // namespace

// ---- Names that others answer ----

IZPropsImpl::Target IZPropsImpl::FindPropsTarget(std::string_view name, PropsCall call) {
    std::string theirs(name);
    auto ask = [&](const PropsRoute& route, auto find) -> ComPtr<IZProps> {
        std::string cut = theirs;
        if (!MatchPropsRoute(route, &cut, call)) return nullptr;
        ComPtr<IUnknown> peer = find();
        if (!peer) return nullptr;
        theirs = std::move(cut);
        // Descriptions are asked only of those who keep properties for others.
        ComPtr<IZProps> props = call == PropsCall::Describe ? nullptr : peer.As<IZProps>();
        return props ? props : peer.As<IZFProps>();
    };
    ComPtr<IZProps> target;
    if (routing_)
        for (auto& route : routing_->routes)
            if ((target = ask(route, [&] { return GetPropsRedirect(route.peer); }))) break;
    if (!target) target = ask(kProcessProps, [] { return ComPtr<IUnknown>(GetZFFactory()); });
    return {target, target ? ToUtf16(theirs) : std::u16string()};
}

std::optional<HRESULT> IZPropsImpl::GetLiveValue(std::string_view name, BSTR* value) {
    if (!routing_) return std::nullopt;
    for (const LiveValues& values : routing_->live) {
        if (std::ranges::find(values.names, name) == values.names.end()) continue;
        ComPtr<IUnknown> peer = GetPropsRedirect(values.peer);
        if (auto props = peer.As<IZProps>()) return props->PropsGet(BStr(name.substr(values.cut)), value);
    }
    return std::nullopt;
}

// ---- Get, set, remove ----

HRESULT IZPropsImpl::PropsGet(const char16_t* name, BSTR* value) {
    return ComCall([&] {
        std::string path = ToUtf8(name);
        if (auto hr = GetLiveValue(path, value)) return *hr;
        if (auto [props, theirs] = FindPropsTarget(path, PropsCall::Get); props)
            return Forwarded(props->PropsGet(theirs.c_str(), value));
        if (!value) return E_POINTER;
        BStr own, set;
        const HRESULT hr = GetLocal(path, own.Put());
        // A text that was set for a whole node has gone where that node's options are.
        if (own.View().empty())
            if (auto [props, theirs] = FindPropsTarget(path, PropsCall::Set); props && !theirs.empty())
                if (props->PropsGet(theirs.c_str(), set.Put()) == S_OK) {
                    *value = set.Detach();
                    return S_OK;
                }
        if (own) *value = own.Detach();
        return hr;
    });
}

HRESULT IZPropsImpl::GetLocal(const std::string& path, BSTR* value) {
    ReadGuard hold(lock_);
    XMLNodePtr root = tree_.FindPropsNode();
    if (path.empty()) {
        Give(SaveToString(root), value);
        return S_OK;
    }
    if (auto text = GetProcessProperty(path)) {
        Give(*text, value);
        return S_OK;
    }
    bool found = false;
    std::string text = GetNodeAttribute(root, path, "", &found);
    if (!found) {
        XMLNodePtr node = GetNode(root, path);
        if (!node) return S_FALSE;
        text = node->GetValueText();
        if (text.empty()) text = SaveToStream(node);
    }
    Give(text, value);
    return S_OK;
}

HRESULT IZPropsImpl::PropsSet(const char16_t* name, const char16_t* value) {
    return ComCall([&] {
        std::string path = ToUtf8(name);
        if (auto [props, theirs] = FindPropsTarget(path, PropsCall::Set); props)
            return props->PropsSet(theirs.c_str(), value);
        std::string text = ToUtf8(value);
        HRESULT hr = SetLocal(path, text);
        return FAILED(hr) ? hr : OnPropsSet(path, text);
    });
}

HRESULT IZPropsImpl::SetLocal(const std::string& path, const std::string& value) {
    LockGuard hold(lock_, "PropsSet");
    if (path.empty()) return SetWholeTree(tree_, value);
    XMLNodePtr root = tree_.FindPropsNode();
    if (XMLNodePtr node = GetNode(root, path)) {
        node->SetValue(value);
        return S_OK;
    }
    if (!SetNodeAttribute(root, path, value, true)) return E_INVALIDARG;
    if (size_t last = path.rfind("::"); last != path.npos) MoveIntoNode(root, path.substr(0, last));
    return S_OK;
}

HRESULT IZPropsImpl::PropsRemove(const char16_t* name) {
    return ComCall([&] {
        std::string path = ToUtf8(name);
        if (path.empty()) return E_INVALIDARG;
        if (auto [props, theirs] = FindPropsTarget(path, PropsCall::Remove); props)
            return Forwarded(props->PropsRemove(theirs.c_str()));
        return RemoveLocal(path);
    });
}

HRESULT IZPropsImpl::RemoveLocal(const std::string& path) {
    LockGuard hold(lock_, "PropsRemove");
    XMLNodePtr root = tree_.FindPropsNode();
    if (EqualNoCase(path, "_all_props_")) {
        root->RemoveAttributes();
        return S_OK;
    }
    if (EqualNoCase(path, "_all_nodes_")) {
        root->RemoveNodes();
        return S_OK;
    }
    return RemoveNodeAttribute(root, path) || RemoveNode(root, path) ? S_OK : E_INVALIDARG;
}

// ---- Lists: the described attributes, the others, then the children ----

HRESULT IZPropsImpl::PropsGetCount(const char16_t* node, int32_t* count) {
    if (!count) return E_POINTER;
    return ComCall([&] {
        std::string path = ToUtf8(node);
        if (auto [props, theirs] = FindPropsTarget(path, PropsCall::List); props)
            return Forwarded(props->PropsGetCount(theirs.c_str(), count));
        ReadGuard hold(lock_);
        XMLNodePtr found = tree_.FindPropsNode(path);
        if (!found) return E_INVALIDARG;
        XMLParse::AttributeNameSet names;
        bool described = ResolveAttributesInfo(found, nullptr, nullptr, &names) != nullptr;
        *count = (described ? names.Count() : found->ListAttributeNames()) + found->CountChildrenFiltered();
        return S_OK;
    });
}

HRESULT IZPropsImpl::PropsGetByIndex(const char16_t* node, int32_t index, BSTR* name, BSTR* value, int32_t* isNode) {
    return ComCall([&] {
        const bool throughGet = routing_ && routing_->valuesThroughGet;
        std::string path = ToUtf8(node);
        if (auto [props, theirs] = FindPropsTarget(path, PropsCall::List); props) {
            BStr theirName;
            HRESULT hr = Forwarded(props->PropsGetByIndex(theirs.c_str(), index, theirName.Put(), value, isNode));
            if (throughGet && theirName.View().empty()) return E_UNEXPECTED;
            if (name) *name = theirName.Detach();
            return hr;
        }
        if (isNode) *isNode = 0;
        GiveNone(value);
        Entry entry;
        if (HRESULT hr = GetLocalEntry(path, index, &entry); FAILED(hr)) return hr;
        Give(entry.name, name);
        if (isNode) *isNode = entry.isNode;
        if (!value) return S_OK;
        if (throughGet && !entry.isNode && !entry.isOfRoot) {
            std::string full = Join(path, entry.name);
            if (auto hr = GetLiveValue(full, value)) return *hr;
            PropsGet(BStr(full), value);
        } else if (entry.value) {
            Give(*entry.value, value);
        }
        return S_OK;
    });
}

HRESULT IZPropsImpl::GetLocalEntry(const std::string& path, int32_t index, Entry* entry) {
    ReadGuard hold(lock_);
    XMLNodePtr node = tree_.FindPropsNode(path);
    if (!node) {
        if (!EqualNoCase(path, "_info_")) return E_INVALIDARG;
        XMLNodePtr root = tree_.FindPropsNode();
        BStr described;
        if (FAILED(root->AttributesInfoGetByIndex(index, described.Put()))) return E_INVALIDARG;
        entry->name = described.Utf8();
        entry->isOfRoot = true;
        std::string text;
        if (root->GetAttribute(entry->name, &text)) entry->value = std::move(text);
        return S_OK;
    }
    if (index < 0) return Z_E_INDEX;
    XMLParse::AttributeNameSet names;
    const bool described = ResolveAttributesInfo(node, nullptr, nullptr, &names) != nullptr;
    const int attributes = described ? names.Count() : node->ListAttributeNames();
    std::string text;
    if (index < attributes) {
        if (!described) {
            if (!node->GetAttribute(index, &entry->name, &text)) return Z_E_INDEX;    // it went just now
            entry->value = std::move(text);
        } else {
            entry->name = names[index].name;
            if (node->GetAttribute(entry->name, &text)) entry->value = std::move(text);
        }
        return S_OK;
    }
    XMLNodePtr child = node->GetChildByIndexFiltered(index - attributes);
    if (!child) return Z_E_INDEX;
    entry->name = child->GetName();
    entry->isNode = true;
    if (text = child->GetValueText(); !text.empty()) entry->value = std::move(text);
    return S_OK;
}

// ---- Descriptions and choices ----

HRESULT IZPropsImpl::PropsInfoGet(const char16_t* name, eZInfoType type, BSTR* info) {
    if (!name || !*name) return E_INVALIDARG;
    return ComCall([&] {
        std::string path = ToUtf8(name);
        if (auto [props, theirs] = FindPropsTarget(path, PropsCall::Describe); props)
            return Forwarded(props->PropsInfoGet(theirs.c_str(), type, info));
        if (type < eZIT_Help || type > eZIT_Dynamic) return E_INVALIDARG;
        ReadGuard hold(lock_);
        XMLNodePtr root = tree_.FindPropsNode();
        if (!GetAttributeInfoNode(root, path)) return S_FALSE;
        auto text = GetAttributeInfoText(root, path, type);
        if (info) *info = nullptr;
        if (!text) return S_FALSE;
        Give(*text, info);
        return S_OK;
    });
}

std::vector<std::string> IZPropsImpl::GetChoices(const std::string& path) {
    auto values = GetAttributeInfoText(tree_.FindPropsNode(), path, eZIT_Values);
    if (!values) return {};
    return values->find('|') != values->npos ? SplitByChar(*values, '|') : SplitWordList(*values);
}

HRESULT IZPropsImpl::PropsOptionGetCount(const char16_t* name, int32_t* count) {
    if (!count) return E_POINTER;
    return ComCall([&] {
        std::string path = ToUtf8(name);
        if (auto [props, theirs] = FindPropsTarget(path, PropsCall::Describe); props)
            return Forwarded(props->PropsOptionGetCount(theirs.c_str(), count));
        *count = static_cast<int32_t>(GetChoices(path).size());
        return S_OK;
    });
}

HRESULT IZPropsImpl::PropsOptionGetByIndex(const char16_t* name, int32_t index, BSTR* value, BSTR* help) {
    return ComCall([&] {
        std::string path = ToUtf8(name);
        if (auto [props, theirs] = FindPropsTarget(path, PropsCall::Describe); props)
            return Forwarded(props->PropsOptionGetByIndex(theirs.c_str(), index, value, help));
        std::vector<std::string> choices = GetChoices(path);
        if (index < 0 || static_cast<size_t>(index) >= choices.size()) return Z_E_INDEX;
        Give(choices[index], value);
        GiveNone(help);
        if (XMLNodePtr choice = GetValueInfoNode(tree_.FindPropsNode(), path, choices[index]))
            Give(choice->GetValueText(), help);
        return S_OK;
    });
}

HRESULT IZPropsImpl::PropsOptionSetByIndex(const char16_t* name, int32_t index) {
    return ComCall([&] {
        std::string path = ToUtf8(name);
        if (auto [props, theirs] = FindPropsTarget(path, PropsCall::Describe); props)
            return Forwarded(props->PropsOptionSetByIndex(theirs.c_str(), index));
        std::vector<std::string> choices = GetChoices(path);
        if (index < 0 || static_cast<size_t>(index) >= choices.size()) return Z_E_INDEX;
        return PropsSet(name, BStr(choices[index]));
    });
}

HRESULT IZPropsImpl::PropsOptionGet(const char16_t* name, int32_t* index, BSTR* value, BSTR* help) {
    if (index) *index = -1;
    return ComCall([&] {
        std::string path = ToUtf8(name);
        if (auto [props, theirs] = FindPropsTarget(path, PropsCall::Describe); props)
            return Forwarded(props->PropsOptionGet(theirs.c_str(), index, value, help));
        bool found = false;
        XMLNodePtr root = tree_.FindPropsNode();
        std::string present = GetNodeAttribute(root, path, "", &found);
        if (!found) return S_FALSE;
        Give(present, value);
        GiveNone(help);
        std::vector<std::string> choices = GetChoices(path);
        auto choice = std::find(choices.begin(), choices.end(), present);
        if (index && choice != choices.end()) *index = static_cast<int32_t>(choice - choices.begin());
        if (XMLNodePtr described = GetValueInfoNode(root, path, present)) Give(described->GetValueText(), help);
        return S_OK;
    });
}

}    // namespace nolvaret
