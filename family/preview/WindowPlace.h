// Where a preview shows its picture.
#pragma once
#include <cstdint>

namespace nolvaret {

struct WindowPlace {
    int64_t parent = 0;         // a client's X11 window, which ours fills; 0: a window of our own
    bool fullScreen = false;    // always in a window of our own
    int32_t display = 0;        // the monitor for that; negative: the window manager chooses

    bool operator==(const WindowPlace&) const = default;
};

}    // namespace nolvaret
