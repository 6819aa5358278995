#include "playlist/Switcher.h"

#include <nolvaret/Text.h>

#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

HRESULT Switcher::SwitchWithTransition(const Item& from, const Item& to) {
    Item left = from ? Leave(from) : Item();
    if (to) return to->IsCommand() ? S_OK : Enter(to, from != to);
    if (left) list_.owner.Output().PackerSourceAbort_I(left->InnerObject().Get());
    return S_OK;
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

HRESULT Switcher::Enter(Item item, bool isOther) {
    PlaylistOutput& output = list_.owner.Output();
    if (isOther) {
        const Z_AV_PROPS wanted = output.Formats().GetSlot(eZFT_Convert);
        item->FormatVideoSet(eZFT_Convert, &wanted.vidProps);
        item->FormatAudioSet(eZFT_Convert, &wanted.audProps);
    }
    FireSwitch(item, "to");
    output.PackerCurrentSourceSet_I(0, nullptr, item->InnerObject().Get(), item->Path().c_str());
    item->Cue().GoesOnAir();
    return item->ItemPackerReceiverSet(list_.owner.Identity());
}

void Switcher::FireSwitch(const Item& item, std::string_view param) {
    list_.owner.FireListEvent(ToUtf8(item->Path()), "switch", param, item->Identity());
}

}    // namespace nolvaret
