// An X server of the test's own, which DISPLAY names, and a client's view of it.
#pragma once
#include <sys/types.h>
#include <xcb/xcb.h>

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace nolvaret {

class TestDisplay {
public:
    static constexpr int kWidth = 1024, kHeight = 600;

    explicit TestDisplay(bool sharesMemory = true);
    ~TestDisplay();

    void Hang();    // the server answers no more, and neither do the calls below
    void Kill();

    xcb_window_t MakeWindow(int width, int height);    // in the top left corner
    void Resize(xcb_window_t window, int width, int height);
    void Destroy(xcb_window_t window);
    void AskToClose(xcb_window_t window);    // as a window manager does for the close button

    std::vector<xcb_window_t> TopWindows();
    int WidthOf(xcb_window_t window);
    std::pair<int, int> CornerOf(xcb_window_t window);
    std::string TitleOf(xcb_window_t window);
    bool HasState(xcb_window_t window, const char* state);    // in _NET_WM_STATE
    std::vector<uint32_t> Row(int y, int width);              // of the screen, as 0xRRGGBB

private:
    xcb_atom_t Atom(const char* name);
    void Sync();

    pid_t server_ = 0;
    xcb_connection_t* connection_ = nullptr;
    xcb_window_t root_ = 0;
};

}    // namespace nolvaret
