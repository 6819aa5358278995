#include "family/preview/XWindow.h"

#include <algorithm>
#include <limits>
#include <span>
#include <utility>
#include <vector>

#include "family/preview/XReply.h"
#include "platform/system/Lock.h"

namespace nolvaret {
namespace {

constexpr std::string_view kTitle = "Nolvaret";
constexpr int kLargestCanvas = 8192;
constexpr size_t kStep = 32, kSteps = 8;    // between windows that cover each other, in pixels

struct CursorGlyph {
    eZCursorType cursor;
    uint16_t glyph;    // in the X cursor font; its mask is the next one
};
constexpr CursorGlyph kCursorGlyphs[] = {
    {eZCT_Arrow, 68},    {eZCT_IBeam, 152},   {eZCT_Wait, 150},        {eZCT_Cross, 34},   {eZCT_UpArrow, 22},
    {eZCT_SizeNWSE, 14}, {eZCT_SizeNESW, 12}, {eZCT_SizeWE, 108},      {eZCT_SizeNS, 116}, {eZCT_SizeAll, 52},
    {eZCT_No, 0},        {eZCT_Hand, 60},     {eZCT_AppStarting, 150}, {eZCT_Help, 92},
};

const CursorGlyph* FindGlyph(eZCursorType cursor) {
    for (const CursorGlyph& entry : kCursorGlyphs)
        if (entry.cursor == cursor) return &entry;
    return nullptr;
}

// Whether the screen's pixels are RGB32 as we lay it out.
bool TakesOurPixels(const xcb_setup_t& setup, const xcb_screen_t& screen) {
    if (screen.root_depth != kColourDepth || setup.image_byte_order != XCB_IMAGE_ORDER_LSB_FIRST) return false;
    for (auto format = xcb_setup_pixmap_formats_iterator(&setup); format.rem; xcb_format_next(&format))
        if (format.data->depth == kColourDepth && format.data->bits_per_pixel != 32) return false;
    for (auto depth = xcb_screen_allowed_depths_iterator(&screen); depth.rem; xcb_depth_next(&depth))
        for (auto visual = xcb_depth_visuals_iterator(depth.data); visual.rem; xcb_visualtype_next(&visual))
            if (visual.data->visual_id == screen.root_visual) return visual.data->red_mask == 0xFF0000;
    return false;
}

}    // namespace

// The server takes away all that the connection made.
XWindow::~XWindow() {
    canvas_.reset();
    if (connection_) xcb_disconnect(connection_);
}

HRESULT XWindow::Connect() {
    static Lock oneAtATime;    // the library that finds the server's key has a static buffer
    Hold hold(oneAtATime);
    connection_ = xcb_connect(nullptr, &screenNumber_);
    return xcb_connection_has_error(connection_) ? PREVIEW_E_NO_DISPLAY : S_OK;
}

HRESULT XWindow::Create(const WindowPlace& place, std::string_view title) {
    xcb_window_t root = XCB_NONE;
    if (place.parent != 0 && !place.fullScreen) {
        if (place.parent < 0 || place.parent > std::numeric_limits<xcb_window_t>::max()) return E_INVALIDARG;
        parent_ = static_cast<xcb_window_t>(place.parent);
        if (HRESULT hr = FollowParent(&root); FAILED(hr)) return hr;
    }
    const xcb_screen_t* screen = FindScreen(root);
    if (!screen || !TakesOurPixels(*xcb_get_setup(connection_), *screen)) return PREVIEW_E_NO_DISPLAY;
    if (place.fullScreen) {    // also without a window manager
        width_ = screen->width_in_pixels;
        height_ = screen->height_in_pixels;
    }

    // No input is selected, so clicks and keys go to the parent. Border and colour map: its visual may be another.
    constexpr uint32_t kGiven =
        XCB_CW_BACK_PIXEL | XCB_CW_BORDER_PIXEL | XCB_CW_BIT_GRAVITY | XCB_CW_EVENT_MASK | XCB_CW_COLORMAP;
    const uint32_t values[] = {screen->black_pixel, screen->black_pixel, XCB_GRAVITY_BIT_FORGET,
                               XCB_EVENT_MASK_EXPOSURE | XCB_EVENT_MASK_STRUCTURE_NOTIFY, screen->default_colormap};
    const Corner corner = parent_ || place.fullScreen ? Corner() : FindRoom(*screen);
    window_ = xcb_generate_id(connection_);
    const xcb_void_cookie_t creation = xcb_create_window_checked(
        connection_, kColourDepth, window_, parent_ ? parent_ : screen->root, corner.x, corner.y, width_, height_, 0,
        XCB_WINDOW_CLASS_INPUT_OUTPUT, screen->root_visual, kGiven, values);
    if (Own(xcb_request_check(connection_, creation))) return parent_ ? E_INVALIDARG : PREVIEW_E_NO_DISPLAY;

    context_ = xcb_generate_id(connection_);
    xcb_create_gc(connection_, context_, window_, 0, nullptr);
    if (!parent_) TellWindowManager(place, title);
    const xcb_void_cookie_t mapping = xcb_map_window_checked(connection_, window_);
    if (place.fullScreen && place.display >= 0) ChooseMonitor(screen->root, place.display);
    const bool failed = Own(xcb_request_check(connection_, mapping)) || xcb_connection_has_error(connection_);
    return failed ? PREVIEW_E_NO_DISPLAY : S_OK;
}

// The screen with that root; without one, the screen that DISPLAY names.
const xcb_screen_t* XWindow::FindScreen(xcb_window_t root) const {
    int number = 0;
    for (auto screen = xcb_setup_roots_iterator(xcb_get_setup(connection_)); screen.rem; xcb_screen_next(&screen))
        if (root ? screen.data->root == root : number++ == screenNumber_) return screen.data;
    return nullptr;
}

// Subscribes before it reads the size, so that no change falls between the two.
HRESULT XWindow::FollowParent(xcb_window_t* root) {
    const uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY;
    xcb_change_window_attributes(connection_, parent_, XCB_CW_EVENT_MASK, &events);
    const auto geometry = Own(xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, parent_), nullptr));
    if (!geometry) return xcb_connection_has_error(connection_) ? PREVIEW_E_NO_DISPLAY : E_INVALIDARG;
    *root = geometry->root;
    width_ = geometry->width;
    height_ = geometry->height;
    return S_OK;
}

// Side by side with the other windows while there is room, then a little beside the last. A window manager may know
// better.
XWindow::Corner XWindow::FindRoom(const xcb_screen_t& screen) {
    const auto windows = Own(xcb_query_tree_reply(connection_, xcb_query_tree(connection_, screen.root), nullptr));
    if (!windows) return {};
    const std::span children(xcb_query_tree_children(windows.get()), xcb_query_tree_children_length(windows.get()));
    std::vector<decltype(Own(xcb_get_geometry_reply(connection_, {}, nullptr)))> others;
    for (const xcb_window_t child : children)
        if (auto other = Own(xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, child), nullptr)))
            others.push_back(std::move(other));
    for (int y = 0; y + height_ <= screen.height_in_pixels; y += height_)
        for (int x = 0; x + width_ <= screen.width_in_pixels; x += width_)
            if (std::none_of(others.begin(), others.end(), [&](const auto& other) {
                    return other->x < x + width_ && other->x + other->width > x && other->y < y + height_ &&
                           other->y + other->height > y;
                }))
                return {static_cast<int16_t>(x), static_cast<int16_t>(y)};
    const auto step = static_cast<int16_t>(kStep * (others.size() % kSteps));
    return {step, step};
}

void XWindow::TellWindowManager(const WindowPlace& place, std::string_view title) {
    auto setAtom = [&](std::string_view property, xcb_atom_t value) {
        xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, window_, Atom(property), XCB_ATOM_ATOM, 32, 1, &value);
    };
    if (title.empty()) title = kTitle;
    const xcb_atom_t text = Atom("UTF8_STRING");
    for (const xcb_atom_t property : {xcb_atom_t{XCB_ATOM_WM_NAME}, Atom("_NET_WM_NAME")})
        xcb_change_property(connection_, XCB_PROP_MODE_REPLACE, window_, property, text, 8, title.size(), title.data());
    deleteRequest_ = Atom("WM_DELETE_WINDOW");
    setAtom("WM_PROTOCOLS", deleteRequest_);
    if (place.fullScreen) setAtom("_NET_WM_STATE", Atom("_NET_WM_STATE_FULLSCREEN"));
}

// Window managers take this as a message about a mapped window, and write the property themselves.
void XWindow::ChooseMonitor(xcb_window_t root, uint32_t monitor) {
    constexpr uint32_t kFromAnApplication = 1;
    xcb_client_message_event_t message{};
    message.response_type = XCB_CLIENT_MESSAGE;
    message.format = 32;
    message.window = window_;
    message.type = Atom("_NET_WM_FULLSCREEN_MONITORS");
    std::fill_n(message.data.data32, 4, monitor);    // its top, bottom, left and right edge
    message.data.data32[4] = kFromAnApplication;
    xcb_send_event(connection_, false, root, XCB_EVENT_MASK_SUBSTRUCTURE_REDIRECT | XCB_EVENT_MASK_SUBSTRUCTURE_NOTIFY,
                   reinterpret_cast<const char*>(&message));
}

xcb_atom_t XWindow::Atom(std::string_view name) {
    const auto reply =
        Own(xcb_intern_atom_reply(connection_, xcb_intern_atom(connection_, false, name.size(), name.data()), nullptr));
    return reply ? reply->atom : xcb_atom_t{XCB_ATOM_NONE};
}

XWindow::Change XWindow::TakeEvents() {
    Change change = Change::None;
    // Sending may read events into XCB's queue, where a wait on the socket would miss them: so it comes before each
    // look.
    while (xcb_flush(connection_) > 0) {
        const auto event = Own(xcb_poll_for_event(connection_));
        if (!event) break;
        change = std::max(change, TakeEvent(*event));
    }
    return xcb_connection_has_error(connection_) ? Change::Gone : change;
}

// Errors come this way too. They are those of drawing into a window that has just gone, which its own event tells.
XWindow::Change XWindow::TakeEvent(const xcb_generic_event_t& event) {
    constexpr uint8_t kSentByAClient = 0x80;
    switch (event.response_type & ~kSentByAClient) {
        case XCB_EXPOSE:
            return Change::NeedsDrawing;
        case XCB_DESTROY_NOTIFY:
            return Change::Gone;
        case XCB_CLIENT_MESSAGE: {
            const auto& message = reinterpret_cast<const xcb_client_message_event_t&>(event);
            return message.window == window_ && message.data.data32[0] == deleteRequest_ ? Change::Gone : Change::None;
        }
        case XCB_CONFIGURE_NOTIFY: {    // an exposure follows a new size
            const auto& configured = reinterpret_cast<const xcb_configure_notify_event_t&>(event);
            const uint32_t size[] = {configured.width, configured.height};
            if (configured.window == parent_) {
                xcb_configure_window(connection_, window_, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
            } else {
                width_ = configured.width;
                height_ = configured.height;
            }
            return Change::None;
        }
        default:
            return Change::None;
    }
}

XImage& XWindow::Canvas() {
    const int width = std::clamp(width_ & ~1, 2, kLargestCanvas), height = std::clamp(height_ & ~1, 2, kLargestCanvas);
    if (!canvas_ || canvas_->Width() != width || canvas_->Height() != height)
        canvas_.emplace(connection_, width, height);
    return *canvas_;
}

bool XWindow::IsCursor(eZCursorType cursor) { return cursor == eZCT_None || FindGlyph(cursor); }

// No cursor is the blank of a text font.
void XWindow::SetCursor(eZCursorType cursor) {
    const CursorGlyph* entry = FindGlyph(cursor);
    const std::string_view fontName = entry ? "cursor" : "fixed";
    const uint16_t glyph = entry ? entry->glyph : ' ', mask = entry ? glyph + 1 : glyph;
    const xcb_font_t font = xcb_generate_id(connection_);
    const xcb_cursor_t shape = xcb_generate_id(connection_);
    xcb_open_font(connection_, font, fontName.size(), fontName.data());
    xcb_create_glyph_cursor(connection_, shape, font, font, glyph, mask, 0, 0, 0, 0xFFFF, 0xFFFF, 0xFFFF);
    xcb_change_window_attributes(connection_, window_, XCB_CW_CURSOR, &shape);
    xcb_free_cursor(connection_, shape);
    xcb_close_font(connection_, font);
}

}    // namespace nolvaret
