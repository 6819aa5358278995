#include "playlist/ListDocument.h"

#include <nolvaret/Text.h>

#include <map>

#include "foundation/FrameRuntime.h"
#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;
using XMLParse::XMLNodePtr;

void ListDocument::SavePlaylistItems(const XMLNodePtr& document, const XMLNodePtr& params) {
    std::vector<Item> items;
    {
        ListHold hold(list_.locks, LockMode::Read, "SavePlaylistItems");
        if (hold) items = list_.items.Items();
    }
    if (const Item background = list_.items.Background())
        background->SaveToXml(XMLParse::GetNode(document, "background", true), params);
    for (const Item& item : items) item->SaveToXml(document, params);
}

void ListDocument::LoadItemsFromXml(const XMLNodePtr& document, const XMLNodePtr& params) {
    if (XMLNodePtr background = XMLParse::GetNode(document, "background"))
        if (!GetNodeAttribute(params, "add", false)) LoadBackground(background->GetChildByIndexFiltered(0), params);

    std::map<int32_t, ComPtr<IZObject>> shared;
    for (const XMLNodePtr& element : document->GetChildren()) {
        const std::string kind = element->GetName();
        const int32_t id = GetNodeAttribute(element, "ref_id", 0);
        ComPtr<IZObject> object = id ? shared[id] : nullptr;
        const bool isShared = static_cast<bool>(object);
        if (kind != "command" && !object && FAILED(CreateInnerObject(kind, &object))) continue;
        Item item = MakeObject<CCoZItem>(object.Get(), list_.owner.Identity());
        if (FAILED(item->LoadFromXml(element, params, isShared))) continue;
        if (id) shared[id] = object;
        list_.editor.PlaylistAdd_I(item, nullptr);
    }
}

void ListDocument::LoadBackground(const XMLNodePtr& element, const XMLNodePtr& params) {
    ComPtr<IZObject> object;
    if (!element || FAILED(CreateInnerObject(element->GetName(), &object))) return;
    Item item = MakeObject<CCoZItem>(object.Get(), nullptr);
    if (FAILED(item->LoadFromXml(element, params)) || FAILED(item->ItemFilePlayStart())) return;
    PropsSetAny(object.Get(), "loop", "true");
    list_.editor.SetBackground(item, ToUtf8(item->Path()));
}

}    // namespace nolvaret
