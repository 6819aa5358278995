/*
 * Answers COM calls on a property tree node: arguments are converted to UTF-8, a tree operation
 * runs inside ComCall, and its result becomes an HRESULT with BSTRs, numbers or interface
 * pointers. Self() leads from the interface to the node, the Give helpers fill most out
 * parameters, and Set serves the typed setters. What is absent shows as Z_E_NOT_FOUND, Z_E_INDEX
 * or S_FALSE depending on the method, and S_FALSE passes a SUCCEEDED test, so callers that care
 * must compare the code itself.
 */
#include "proptree/NodeInterfaces.h"

#include <nolvaret/BStr.h>

#include <cmath>
#include <optional>

#include "platform/system/ComCall.h"
#include "proptree/Merge.h"
#include "proptree/Node.h"
#include "proptree/Schema.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"

namespace nolvaret::XMLParse {
namespace {

bool IsEmpty(const char16_t* text) { return !text || !*text; }

// Detach leaves the BSTR to the caller, who has to free it. A std::string must be wrapped in
// std::string_view for this call, because it converts just as well to the optional of the overload
// below and the call would be ambiguous.
HRESULT GiveText(std::string_view text, BSTR* out) {
    if (!out) return E_POINTER;
    *out = BStr(text).Detach();
    return *out ? S_OK : E_OUTOFMEMORY;
}

// S_FALSE and null when there is no text.
HRESULT GiveText(const std::optional<std::string>& text, BSTR* out) {
    if (out) *out = nullptr;
    if (!text) return S_FALSE;
    // Without `out` this is a plain question whether there is a text, so it is S_OK here and not
    // the E_POINTER of the other overload.
    return out ? GiveText(std::string_view(*text), out) : S_OK;
}

// QueryInterface adds the reference that the caller releases. The pointer is cleared first, so a
// null node gives E_NOINTERFACE together with a null result.
template <class Interface>
HRESULT GiveNode(const XMLNodePtr& node, Interface** out) {
    if (!out) return E_POINTER;
    *out = nullptr;
    return node ? node->QueryInterface(IdOf<Interface>(), reinterpret_cast<void**>(out)) : E_NOINTERFACE;
}

// T() is the fallback, so a missing attribute writes 0 along with Z_E_NOT_FOUND. Out may differ
// from T: a bool is read as bool and arrives in an int32_t as 0 or 1.
template <Number T, class Out>
HRESULT GiveNumber(const XMLNodePtr& node, const char16_t* path, Out* out) {
    if (!out) return E_POINTER;
    bool found = false;
    *out = GetNodeAttribute(node, ToUtf8(path), T(), &found);
    return found ? S_OK : Z_E_NOT_FOUND;
}

// The last argument lets the tree make the missing nodes of the path, so setting "a::b" on an
// empty node creates "a" and then its attribute "b".
HRESULT Set(const XMLNodePtr& node, const char16_t* path, const AttributeValue& value) {
    return SetNodeAttribute(node, ToUtf8(path), value, true) ? S_OK : E_INVALIDARG;
}

}    // namespace

// The cast is unchecked: it holds only while the object is the base part of a CoXMLNode, so
// nothing else may derive from this class.
XMLNodePtr IZNodeImpl::Self() { return XMLNodePtr(static_cast<CoXMLNode*>(this)); }

// ---- IZAttributes ----

HRESULT IZNodeImpl::AttributesGetCount(int32_t* count) {
    return ComCall([&] {
        int32_t attributes = Self()->ListAttributeNames();
        if (count) *count = attributes;
        // A caller that only wants to know whether there are attributes can pass null and look at
        // the code.
        return attributes > 0 ? S_OK : S_FALSE;
    });
}

HRESULT IZNodeImpl::AttributesGetByIndex(int32_t index, BSTR* name, BSTR* value) {
    return ComCall([&] {
        std::string nameText, valueText;
        // Name and value come from one call, so they belong to the same attribute. On failure
        // neither out parameter is touched.
        if (!Self()->GetAttribute(index, &nameText, &valueText)) return Z_E_INDEX;
        if (name) *name = BStr(nameText).Detach();
        if (value) *value = BStr(valueText).Detach();
        return S_OK;
    });
}

HRESULT IZNodeImpl::AttributesRemove(const char16_t* path) {
    return ComCall([&] { return RemoveNodeAttribute(Self(), ToUtf8(path)) ? S_OK : Z_E_NOT_FOUND; });
}

HRESULT IZNodeImpl::AttributesRemoveAll() {
    return ComCall([&] {
        Self()->RemoveAttributes();
        return S_OK;
    });
}

HRESULT IZNodeImpl::AttributesStringSet(const char16_t* path, const char16_t* value) {
    return ComCall([&] { return Set(Self(), path, ToUtf8(value)); });
}
HRESULT IZNodeImpl::AttributesBoolSet(const char16_t* path, int32_t value) {
    // Any nonzero number, 5 or -1 alike, is set as true.
    return ComCall([&] { return Set(Self(), path, value != 0); });
}
HRESULT IZNodeImpl::AttributesIntSet(const char16_t* path, int32_t value) {
    return ComCall([&] { return Set(Self(), path, value); });
}
HRESULT IZNodeImpl::AttributesDoubleSet(const char16_t* path, double value) {
    // NaN is turned away before the tree is touched; an infinity passes this test.
    if (std::isnan(value)) return E_INVALIDARG;
    return ComCall([&] { return Set(Self(), path, value); });
}

HRESULT IZNodeImpl::AttributesHave(const char16_t* path, int32_t* have, BSTR* valueOrDefault) {
    return ComCall([&] {
        bool found = false;
        std::string text = GetNodeAttribute(Self(), ToUtf8(path), {}, &found);
        if (have) *have = found;
        // The null check comes first because GiveText would answer E_POINTER, while here the text
        // is optional.
        if (found) return valueOrDefault ? GiveText(std::string_view(text), valueOrDefault) : S_OK;
        // The result of GiveText is dropped: the attribute is missing, and that is the answer with
        // or without a default.
        if (valueOrDefault) GiveText(GetAttributeInfoText(Self(), ToUtf8(path), eZIT_Default), valueOrDefault);
        return S_FALSE;
    });
}

HRESULT IZNodeImpl::AttributesStringGet(const char16_t* path, BSTR* value) {
    if (!value) return E_POINTER;
    return ComCall([&] {
        *value = nullptr;
        bool found = false;
        std::string text = GetNodeAttribute(Self(), ToUtf8(path), {}, &found);
        // An attribute that is there with an empty text counts as found; only a missing one gives
        // Z_E_NOT_FOUND and null.
        return found ? GiveText(std::string_view(text), value) : Z_E_NOT_FOUND;
    });
}
HRESULT IZNodeImpl::AttributesIntGet(const char16_t* path, int32_t* value) {
    return ComCall([&] { return GiveNumber<int32_t>(Self(), path, value); });
}
HRESULT IZNodeImpl::AttributesBoolGet(const char16_t* path, int32_t* value) {
    return ComCall([&] { return GiveNumber<bool>(Self(), path, value); });
}
HRESULT IZNodeImpl::AttributesDoubleGet(const char16_t* path, double* value) {
    return ComCall([&] { return GiveNumber<double>(Self(), path, value); });
}

HRESULT IZNodeImpl::AttributesMultipleSet(const char16_t* list, eZUpdateType type) {
    if (!list) return E_INVALIDARG;
    // A list that ParseAttributes does not accept gives S_FALSE, not an error code.
    return ComCall(
        [&] { return ParseAttributes(Self(), ToUtf8(list), {.update = type, .paths = true}) ? S_OK : S_FALSE; });
}

HRESULT IZNodeImpl::AttributesSave(BSTR* list) {
    return ComCall([&] { return GiveText(std::string_view(SaveToStream(Self())), list); });
}

HRESULT IZNodeImpl::AttributesClone(IZAttributes** clone) {
    return ComCall([&] {
        // The copy is a whole node made for this purpose, of which the caller gets the
        // IZAttributes interface.
        XMLNodePtr copy = CreateNode("m_attributes");
        MergeAttributes(Self(), copy, eZUT_AddNew);
        return GiveNode(copy, clone);
    });
}

HRESULT IZNodeImpl::AttributesSet(IZAttributes* source, eZUpdateType type) {
    if (!source) return E_INVALIDARG;
    return ComCall([&] {
        // All of them first: the source may be this node, which is about to be emptied.
        std::vector<std::pair<std::string, std::string>> pairs;
        // Stays 0 if the source's count call fails without writing it, and then the loop reads
        // nothing.
        int32_t count = 0;
        source->AttributesGetCount(&count);
        for (int32_t i = 0; i < count; ++i) {
            BStr name, value;
            if (SUCCEEDED(source->AttributesGetByIndex(i, name.Put(), value.Put())))
                pairs.emplace_back(name.Utf8(), value.Utf8());
        }
        if (type == eZUT_ClearDest) Self()->RemoveAttributes();
        // With a=1 here and a=2, b=3 in the source, eZUT_AddNew keeps a=1 and adds b=3. Other
        // types overwrite a, and eZUT_ClearDest has also dropped whatever else this node had.
        for (auto& [name, value] : pairs) Self()->SetAttributeT(name, value, type != eZUT_AddNew);
        return S_OK;
    });
}

HRESULT IZNodeImpl::AttributesInfoGetCount(int32_t* count) {
    if (!count) return E_POINTER;
    // The comma makes the call run first, since it fills the count that the condition then tests.
    return ComCall([&] { return ResolveAttributesInfo(Self(), count), *count > 0 ? S_OK : S_FALSE; });
}

HRESULT IZNodeImpl::AttributesInfoGetByIndex(int32_t index, BSTR* name) {
    if (index < 0) return E_INVALIDARG;
    if (!name) return E_POINTER;
    return ComCall([&] {
        // The index goes in by address, so the child look-up below uses the value it has after
        // this call, on the node that the call returned.
        XMLNodePtr info = ResolveAttributesInfo(Self(), nullptr, &index);
        XMLNodePtr description = info ? info->GetChildByIndexFiltered(index) : nullptr;
        return description ? GiveText(std::string_view(description->GetName()), name) : Z_E_INDEX;
    });
}

HRESULT IZNodeImpl::AttributesInfoGet(const char16_t* path, eZInfoType type, BSTR* info) {
    // The range test relies on the order of the enumerators: a type placed before eZIT_Help or
    // after eZIT_Dynamic would be refused here.
    if (IsEmpty(path) || type < eZIT_Help || type > eZIT_Dynamic) return E_INVALIDARG;
    return ComCall([&] { return GiveText(GetAttributeInfoText(Self(), ToUtf8(path), type), info); });
}

HRESULT IZNodeImpl::AttributesValuesInfoGet(const char16_t* path, const char16_t* value, const char16_t* type,
                                            BSTR* info) {
    if (IsEmpty(path) || IsEmpty(value)) return E_INVALIDARG;
    return ComCall([&] {
        XMLNodePtr choice = GetValueInfoNode(Self(), ToUtf8(path), ToUtf8(value));
        if (!choice) return S_FALSE;
        if (!info) return E_POINTER;
        *info = nullptr;
        // Without a type the answer is the text of the choice itself; otherwise `type` names one
        // of its attributes.
        if (IsEmpty(type)) return GiveText(std::string_view(choice->GetValueText()), info);
        std::string text;
        // A choice that lacks the attribute still gives S_OK, with null in *info. S_FALSE is kept
        // for a value that has no choice node.
        return choice->GetAttribute(ToUtf8(type), &text) ? GiveText(std::string_view(text), info) : S_OK;
    });
}

// ---- IZNode ----

HRESULT IZNodeImpl::NodeNameGet(BSTR* name) {
    return ComCall([&] { return GiveText(std::string_view(Self()->GetName()), name); });
}

HRESULT IZNodeImpl::NodeNameSet(const char16_t* name) {
    if (IsEmpty(name)) return E_INVALIDARG;
    return ComCall([&] {
        // This is the call that renames the node, whatever its name suggests; NodeParse uses it in
        // the same way.
        Self()->OnAttributeSet(ToUtf8(name));
        return S_OK;
    });
}

HRESULT IZNodeImpl::NodeValueGet(BSTR* value) {
    return ComCall([&] { return GiveText(std::string_view(Self()->GetValueText()), value); });
}

HRESULT IZNodeImpl::NodeValueSet(const char16_t* value) {
    return ComCall([&] {
        Self()->SetValue(ToUtf8(value));
        return S_OK;
    });
}

HRESULT IZNodeImpl::NodePathGet(BSTR* path, IZNode* root) {
    return ComCall([&] {
        // COM gives one IUnknown pointer per object, whichever interface the client holds, so the
        // walk can recognise the root by comparing addresses. The temporary keeps its reference
        // until the call returns.
        std::string text = GetNodePath(Self(), QueryFor<IUnknown>(root).Get());
        // The path is empty for a node without a parent and for the root itself; both give null
        // with S_OK.
        if (path) *path = text.empty() ? nullptr : BStr(text).Detach();
        return S_OK;
    });
}

HRESULT IZNodeImpl::NodeParentGet(IZNode** parent) {
    return ComCall([&] {
        XMLNodePtr node = Self()->GetParent();
        // A null `parent` is therefore E_POINTER when the node has a parent, but only S_FALSE when
        // it has none.
        if (node) return GiveNode(node, parent);
        if (parent) *parent = nullptr;
        return S_FALSE;
    });
}

HRESULT IZNodeImpl::NodeDetach() {
    return ComCall([&] {
        XMLNodePtr parent = Self()->GetParent();
        // A node without a parent has nothing to leave, and nothing is changed.
        if (!parent) return S_FALSE;
        Self()->XMLNodeClearAttributes();
        parent->RemoveChild(Self().Get());
        return S_OK;
    });
}

// No children is still S_OK, unlike the two attribute counts, which answer S_FALSE for zero.
HRESULT IZNodeImpl::NodeGetCount(int32_t* count) {
    if (!count) return E_POINTER;
    return ComCall([&] {
        *count = Self()->CountChildrenFiltered();
        return S_OK;
    });
}

HRESULT IZNodeImpl::NodeGetByIndex(int32_t index, BSTR* name, IZNode** node) {
    return ComCall([&] {
        // The index counts the filtered children, as NodeGetCount does, not every child the node
        // may hold.
        XMLNodePtr child = index < 0 ? nullptr : Self()->GetChildByIndexFiltered(index);
        if (!child) return Z_E_INDEX;
        if (name) *name = BStr(child->GetName()).Detach();
        if (node) GiveNode(child, node);
        return S_OK;
    });
}

HRESULT IZNodeImpl::NodeAdd(const char16_t* path, const char16_t* value, IZNode** node) {
    if (IsEmpty(path)) return E_INVALIDARG;
    return ComCall([&] {
        // Nodes on the way are reused, but the last one is created without looking for an existing
        // child of that name. NodeGet with `create` is the one that returns an existing node.
        XMLNodePtr added = AddNode(Self(), ToUtf8(path), ToUtf8(value));
        if (!added) return E_FAIL;
        if (node) GiveNode(added, node);
        return S_OK;
    });
}

HRESULT IZNodeImpl::NodeGet(const char16_t* path, int32_t create, IZNode** node) {
    if (IsEmpty(path)) return E_INVALIDARG;
    return ComCall([&] {
        // Cleared before the search, so that a client sees null and no stale pointer with
        // Z_E_NOT_FOUND.
        if (node) *node = nullptr;
        XMLNodePtr found = GetNode(Self(), ToUtf8(path), create != 0);
        if (!found) return Z_E_NOT_FOUND;
        if (node) GiveNode(found, node);
        return S_OK;
    });
}

HRESULT IZNodeImpl::NodeRemove(const char16_t* path) {
    if (IsEmpty(path)) return E_INVALIDARG;
    return ComCall([&] { return RemoveNode(Self(), ToUtf8(path)) ? S_OK : S_FALSE; });
}

HRESULT IZNodeImpl::NodeRemoveAll(int32_t removeAttributes) {
    return ComCall([&] {
        // The children go in any case, the node's own attributes only on request.
        Self()->RemoveNodes();
        if (removeAttributes) Self()->RemoveAttributes();
        return S_OK;
    });
}

HRESULT IZNodeImpl::NodeParse(const char16_t* xml, int32_t updateName) {
    return ComCall([&] {
        // The text is parsed into a separate node, so a syntax error leaves this one as it was. If
        // a node "item" parses an "entry" element, it stays "item" with updateName 0 and becomes
        // "entry" otherwise.
        XMLNodePtr fresh = CreateNode({});
        if (HRESULT hr = ParseText(fresh, ToUtf8(xml)); FAILED(hr)) return hr;
        if (!updateName) fresh->OnAttributeSet(Self()->GetName());    // the node itself is never seen without its name
        Self()->TakeContent(*fresh);
        return S_OK;
    });
}

HRESULT IZNodeImpl::NodeSave(BSTR* xml) {
    return ComCall([&] { return GiveText(std::string_view(SaveToString(Self())), xml); });
}

HRESULT IZNodeImpl::NodeClone(IZNode** clone) {
    if (!clone) return E_POINTER;
    return ComCall([&] {
        // Copying is a merge into a new node, so the clone is not a child of this node's parent.
        XMLNodePtr copy = CreateNode("clone");
        MergeNodes(Self(), copy, true, eZUT_ClearDest);
        return GiveNode(copy, clone);
    });
}

HRESULT IZNodeImpl::NodeSet(IZNode*, eZUpdateType) { return E_NOTIMPL; }

HRESULT IZNodeImpl::NodeInfoGet(const char16_t*, BSTR* description) { return description ? S_FALSE : E_POINTER; }

}    // namespace nolvaret::XMLParse
