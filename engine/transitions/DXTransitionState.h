// One step of a wipe on pictures of any pixel format.
#pragma once
#include <string>
#include <string_view>

#include "transitions/Wipes.h"
#include "video/ImageView.h"

namespace nolvaret {

// Keeps the wipe from one frame to the next. One thread at a time.
class DXTransitionState {
public:
    // Draws over the incoming picture. Position 0 gives the outgoing one, 1 leaves the incoming one. E_INVALIDARG, and
    // nothing is drawn, when the type names no wipe or the pictures differ in size.
    HRESULT DXTransitionExecute(const ImageView& outgoing, const ImageView& incoming, double position,
                                std::string_view type);

private:
    std::string typeText_;
    Wipe transform_;    // made of that text
};

}    // namespace nolvaret
