// One window on a connection of its own to the X server that DISPLAY names.
#pragma once
#include <nolvaret/Enums.h>
#include <nolvaret/Results.h>

#include <optional>
#include <string_view>

#include "family/preview/WindowPlace.h"
#include "family/preview/XImage.h"

namespace nolvaret {

inline constexpr HRESULT PREVIEW_E_NO_DISPLAY = HRESULT(0x80070015);

// For one thread, with SIGPIPE blocked. Any call may hang with the server, until the socket is shut down.
class XWindow {
public:
    XWindow() = default;
    ~XWindow();
    XWindow(const XWindow&) = delete;
    XWindow& operator=(const XWindow&) = delete;

    HRESULT Connect();    // PREVIEW_E_NO_DISPLAY
    int Socket() const { return xcb_get_file_descriptor(connection_); }
    // E_INVALIDARG: no such parent. PREVIEW_E_NO_DISPLAY: no 24-bit colour.
    HRESULT Create(const WindowPlace& place, std::string_view title);

    enum class Change { None, NeedsDrawing, Gone };    // Gone: closed, destroyed, or the server is lost
    Change TakeEvents();

    // An image of the window's present size, in even numbers, and the call that shows it.
    XImage& Canvas();
    void ShowCanvas() { canvas_->Put(window_, context_); }

    void SetCursor(eZCursorType cursor);
    static bool IsCursor(eZCursorType cursor);

private:
    const xcb_screen_t* FindScreen(xcb_window_t root) const;
    HRESULT FollowParent(xcb_window_t* root);
    struct Corner {
        int16_t x = 0, y = 0;
    };
    Corner FindRoom(const xcb_screen_t& screen);
    void TellWindowManager(const WindowPlace& place, std::string_view title);
    void ChooseMonitor(xcb_window_t root, uint32_t monitor);
    xcb_atom_t Atom(std::string_view name);
    Change TakeEvent(const xcb_generic_event_t& event);

    xcb_connection_t* connection_ = nullptr;
    int screenNumber_ = 0;
    xcb_window_t parent_ = XCB_NONE, window_ = XCB_NONE;
    xcb_gcontext_t context_ = XCB_NONE;
    xcb_atom_t deleteRequest_ = XCB_NONE;
    int width_ = 960, height_ = 540;
    std::optional<XImage> canvas_;
};

}    // namespace nolvaret
