#include "playlist/ListContent.h"

#include <nolvaret/Text.h>

#include <algorithm>
#include <chrono>

#include "foundation/FrameRuntime.h"
#include "foundation/Paths.h"
#include "platform/system/ComCall.h"
#include "platform/system/WorkPool.h"
#include "playlist/ListOptions.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

namespace {

// A saved list may be empty. The documents of other objects look alike, but have options; a nested list has them too.
// Other programs also call their lists "playlist", and say whose they are.
bool IsEmptyList(const XMLNodePtr& document) {
    return (document->IsNamed("playlist") && !XMLParse::NodeAttributeExists(document, "xmlns")) ||
           (document->FindNameInList({"m_config", "list", "z-props"}) >= 0 && !XMLParse::GetNode(document, "object"));
}

}    // namespace

HRESULT ListContent::Read(const XMLNodePtr& document, const XMLNodePtr& params, bool onlyItems) {
    // A whole list in another isn't among its items, which would be lost.
    if (XMLParse::GetNode(document, "m_config")) return E_INVALIDARG;
    const XMLNodePtr background = XMLParse::GetNode(document, "background");
    if (background && !onlyItems) ReadBackground(background->GetChildByIndexFiltered(0), params);

    // An item alone is a list too.
    const char* const alone[] = {"file", "live", "command"};
    auto isNamed = [&](const char* name) { return document->IsNamed(name); };
    const auto kind = std::find_if(std::begin(alone), std::end(alone), isNamed);
    const bool isAlone = kind != std::end(alone);

    if (const std::string path = GetNodeAttribute(document, "path", ""); !isAlone && !path.empty())
        SetNodeAttribute(params, kListPath, MakeAbsolutePathText(GetNodeAttribute(params, "path", ""), path));

    std::vector<XMLNodePtr> elements = isAlone ? std::vector{document} : document->GetChildren();
    constexpr std::string_view kItems[] = {"file", "live", "playlist", "command"};
    if (!isAlone) document->RemoveNodes(kItems);    // each ends here when it is read: a long list takes much memory
    bool hasElements = false;
    for (XMLNodePtr& next : elements) {
        const XMLNodePtr element = std::move(next);
        const std::string name = isAlone ? *kind : element->GetName();
        hasElements |= Names(kItems).Has(name);
        ItemList::Item item = LoadItemObject(element, name, params, list_.owner.Identity(), &loading_);
        if (!item) continue;
        items_.push_back(std::move(item));
    }
    loading_.FindTargets();
    const bool isList =
        HasItems() || background || XMLParse::GetNode(document, "schedule") || (!hasElements && IsEmptyList(document));
    return isList ? S_OK : E_INVALIDARG;
}

void ListContent::ReadBackground(const XMLNodePtr& element, const XMLNodePtr& params) {
    ComPtr<IZObject> object;
    if (list_.owner.Output().GetInternalReceiver() != 0) return;    // it would never show
    if (!element || FAILED(CreateInnerObject(element->GetName(), &object))) return;
    const ItemList::Item item = MakeObject<CCoZItem>(object.Get(), nullptr);
    if (FAILED(item->LoadFromXml(element, params, loading_))) return;
    if (const int32_t id = GetNodeAttribute(element, "ref_id", 0)) loading_.whole->items.try_emplace(id, item);
    PropsSetAny(object.Get(), "loop", "true");
    background_ = item;
    const auto open = [item] { return ComCall([&] { return item->ItemFilePlayStart(); }); };
    LookWithin(kBackgroundOpens, open);    // it may go on opening
}

HRESULT ListContent::ReplaceList() { return list_.editor.ReplaceAll(items_, &replaced_); }

HRESULT ListContent::PutIntoList(int32_t* index, ItemList::Item* last) {
    if (background_ && background_->Phase() == ePP_Running)
        list_.editor.SetBackground(background_, ToUtf8(background_->Path()));
    else if (background_)
        list_.background.Await(background_);
    int32_t insertAt = index ? *index : -1;
    int32_t leftThere = replaced_ ? ListEditor::kMany : 0;
    for (const ItemList::Item& item : items_) {
        int32_t added = insertAt;
        const HRESULT hr = leftThere > 0 ? list_.editor.SettleReplacing(item, &added)
                                         : list_.editor.PlaylistAdd_I(item, &added, replaced_);
        if (FAILED(hr)) return hr;
        --leftThere;
        if (insertAt >= 0) insertAt = added + 1;    // a negative one counts from the end, which moves along
        if (index) *index = added;
        if (last) *last = item;
    }
    if (ReadOption(list_.owner.Tree(), list_options::kCheckAtAdd, "object")) list_.lengths.LearnLengths();
    return loading_.hasUnknownTime ? S_FALSE : S_OK;
}

}    // namespace nolvaret
