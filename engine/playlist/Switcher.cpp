#include "playlist/Switcher.h"

#include <nolvaret/Text.h>

#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

HRESULT Switcher::SwitchWithTransition(const Item& from, const Item& to) {
    const uint64_t number = ++count_;
    const Item left = from ? Leave(from) : Item();
    if (count_ != number) return S_FALSE;
    if (!to) {
        if (left) list_.owner.Output().PackerSourceAbort_I(left->InnerObject().Get());
        return S_OK;
    }
    if (to->IsCommand()) return S_OK;
    if (from != to) PassFormats(to);
    FireSwitch(to, "to");
    return count_ == number ? Enter(to) : S_FALSE;
}

Item Switcher::Leave(Item item) {
    if (Item active = item->GetActiveItem()) {
        item->SetActive(nullptr);
        item = active;
    }
    item->ItemPackerReceiverSet(nullptr);
    item->Cue().LeavesAir();
    FireSwitch(item, "from");
    return item;
}

void Switcher::PassFormats(const Item& item) {
    const Z_AV_PROPS wanted = list_.owner.Output().Formats().GetSlot(eZFT_Convert);
    item->FormatVideoSet(eZFT_Convert, &wanted.vidProps);
    item->FormatAudioSet(eZFT_Convert, &wanted.audProps);
}

HRESULT Switcher::Enter(const Item& item) {
    list_.owner.Output().PackerCurrentSourceSet_I(0, nullptr, item->InnerObject().Get(), item->Path().c_str());
    item->Cue().GoesOnAir();
    return item->ItemPackerReceiverSet(list_.owner.Identity());
}

void Switcher::FireSwitch(const Item& item, std::string_view param) {
    list_.owner.FireListEvent(ToUtf8(item->Path()), "switch", param, item->Identity());
}

}    // namespace nolvaret
