#include "graph/PinSelection.h"

#include <algorithm>

#include "platform/com/Object.h"

namespace nolvaret {

bool PinConnectionIs(IPin* pin, PinState state) {
    const ComPtr<IPin> peer = PeerOf(pin);
    if (!peer) return state == PinState::Free;
    return state == PinState::Connected && IsSameObject(PeerOf(peer.Get()).Get(), pin);
}

bool CPinSelection::Match(IPin* pin) const {
    if (!HasDirection(pin, direction) || !PinConnectionIs(pin, state)) return false;
    if (majorType == GUID_NULL) return true;
    if (state == PinState::Connected) {
        CAMMediaType carried;
        return pin->ConnectionMediaType(&carried) == S_OK && carried.majortype == majorType;
    }
    const std::vector<CAMMediaType> offered = TypesOf(pin);
    return std::any_of(offered.begin(), offered.end(),
                       [&](const CAMMediaType& type) { return type.majortype == majorType; });
}

PinList CPinSelection::Select(IBaseFilter* filter) const {
    PinList pins = PinsOf(filter);
    std::erase_if(pins, [&](const ComPtr<IPin>& pin) { return !Match(pin.Get()); });
    return pins;
}

ComPtr<IPin> CPinSelection::First(IBaseFilter* filter) const {
    const PinList pins = Select(filter);
    return pins.empty() ? nullptr : pins.front();
}

}    // namespace nolvaret
