// The pins of a filter that meet a criterion.
#pragma once
#include <optional>

#include "platform/filters/Topology.h"

namespace nolvaret {

enum class PinState { Free, Connected };

// False for both states when the pin's peer doesn't name it as its own.
bool PinConnectionIs(IPin* pin, PinState state);

struct CPinSelection {
    PIN_DIRECTION direction;
    PinState state;
    GUID majorType = GUID_NULL;    // that a free pin offers, or a connected one carries; null: any

    bool Match(IPin* pin) const;
    PinList Select(IBaseFilter* filter) const;    // in the filter's order; none without a filter
    ComPtr<IPin> First(IBaseFilter* filter) const;
};

constexpr CPinSelection CPinSelOutFreeWithType(const GUID& majorType) {
    return {PINDIR_OUTPUT, PinState::Free, majorType};
}

inline ComPtr<IPin> GetOutputPin(IBaseFilter* filter, const GUID& majorType) {
    return CPinSelOutFreeWithType(majorType).First(filter);
}

}    // namespace nolvaret
