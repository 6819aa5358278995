#include "playlist/Switcher.h"

#include <nolvaret/Text.h>

#include "playlist/PlaylistParts.h"

namespace nolvaret {

using Item = ItemList::Item;

HRESULT Switcher::SwitchWithTransition(const Item& from, const Item& to, SwitchMode, double position) {
    const uint64_t number = ++count_;
    list_.locks.HoldFrames();
    list_.titles.Leave();
    if (count_ != number) return S_FALSE;
    const Item leaving = GetActiveItemRef(from);
    if (leaving) {
        from->SetActive(nullptr);
        Disconnect(leaving);
        FireSwitch(leaving, "from");
        if (count_ != number) return S_FALSE;
    }
    if (!to) {
        if (leaving) list_.owner.Output().PackerSourceAbort_I(leaving->InnerObject().Get());
        return S_OK;
    }
    if (to->IsCommand()) return S_OK;

    const Item entering = GetActiveItemRef(to);
    if (entering != to) Disconnect(to);
    if (entering != leaving) {
        const bool isShared = leaving && IsSameItem(leaving->Identity(), entering->Identity());
        if (isShared) list_.starter.Restart(entering, position);
        PassFormats(entering);
    }
    FireSwitch(entering, "to");
    return count_ == number ? Enter(entering) : S_FALSE;
}

void Switcher::Drop(const Item& item) {
    const Item leaving = GetActiveItemRef(item);
    item->SetActive(nullptr);
    if (list_.owner.Output().PackerSourceAbort_I(leaving->InnerObject().Get())) Disconnect(leaving);
}

void Switcher::Disconnect(const Item& item) {
    item->ItemPackerReceiverSet(nullptr);
    item->Record()->cue.LeavesAir();
}

void Switcher::PassFormats(const Item& item) {
    const Z_AV_PROPS wanted = list_.owner.Output().Formats().GetSlot(eZFT_Convert);
    item->FormatVideoSet(eZFT_Convert, &wanted.vidProps);
    item->FormatAudioSet(eZFT_Convert, &wanted.audProps);
}

HRESULT Switcher::Enter(const Item& item) {
    list_.owner.Output().PackerCurrentSourceSet_I(0, nullptr, item->InnerObject().Get(), item->Path().c_str());
    item->Record()->cue.GoesOnAir();
    const int64_t position = item->Position();
    const HRESULT hr = item->ItemPackerReceiverSet(list_.owner.Identity());
    if (SUCCEEDED(hr)) list_.titles.Enter(item, position);    // its frames wait for the end of the step
    return hr;
}

void Switcher::FireSwitch(const Item& item, std::string_view param) {
    list_.owner.FireListEvent(ToUtf8(item->Path()), "switch", param, item->Identity());
}

}    // namespace nolvaret
