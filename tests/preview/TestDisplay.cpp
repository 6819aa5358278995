/*
 * Runs an Xvfb process for a test and looks at its screen through a connection of its own. The
 * constructor forks the server, learns the display number through a pipe and puts it into DISPLAY,
 * so that code connecting later in this process reaches the same server. Methods that change a
 * window end with Sync, so the server has handled the change when they return, while the queries
 * wait for their own replies. The destructor disconnects before it ends the server.
 */
#include "tests/preview/TestDisplay.h"

#include <fcntl.h>
#include <signal.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>

#include "family/preview/XReply.h"

namespace nolvaret {

TestDisplay::TestDisplay(bool sharesMemory) {
    int ends[2];
    if (pipe(ends) != 0) throw std::runtime_error("no pipe");
    // The child inherits this end under the same number, and it stays open across exec because
    // pipe sets no close-on-exec flag.
    const std::string report = std::to_string(ends[1]);
    const std::string screen = std::to_string(kWidth) + "x" + std::to_string(kHeight) + "x24";
    server_ = fork();
    if (server_ == 0) {
        // Ends the server when the thread that forked it ends, so a crashed test leaves none
        // behind.
        prctl(PR_SET_PDEATHSIG, SIGKILL);
        dup2(open("/dev/null", O_WRONLY), STDERR_FILENO);
        // With -displayfd the server picks a free number itself, so tests side by side don't
        // collide; -noreset keeps it from resetting when its last client leaves.
        execlp("Xvfb", "Xvfb", "-displayfd", report.c_str(), "-screen", "0", screen.c_str(), "-nolisten", "tcp",
               "-noreset", "-nocursor", "-extension", "GLX", sharesMemory ? "+extension" : "-extension", "MIT-SHM",
               nullptr);
        // Reached only if exec fails; _exit skips the exit handlers inherited from the parent.
        _exit(1);
    }
    // While this copy stayed open, the loop below would wait forever for a server that failed to
    // start.
    close(ends[1]);
    std::string display = ":";
    // The number comes with a newline, so "99\n" becomes ":99".
    for (char digit; read(ends[0], &digit, 1) == 1 && digit != '\n';) display += digit;
    close(ends[0]);
    setenv("DISPLAY", display.c_str(), 1);
    // Without the search for a key, whose static buffer a preview's thread may be using.
    char none[] = "";
    xcb_auth_info_t noKey{0, none, 0, none};
    connection_ = xcb_connect_to_display_with_auth_info(display.c_str(), &noKey, nullptr);
    if (xcb_connection_has_error(connection_)) throw std::runtime_error("Xvfb doesn't start");
    root_ = xcb_setup_roots_iterator(xcb_get_setup(connection_)).data->root;
}

TestDisplay::~TestDisplay() {
    xcb_disconnect(connection_);
    Kill();
}

void TestDisplay::Hang() {
    kill(server_, SIGSTOP);
    // Returns once the server has really stopped, so later requests find it silent.
    waitpid(server_, nullptr, WUNTRACED);
}

void TestDisplay::Kill() {
    // With 0 as the process, kill would signal the test's whole process group.
    if (!server_) return;
    // A server stopped by Hang would not act on SIGTERM until it continues.
    kill(server_, SIGCONT);
    do {                           // it misses a signal that comes just before it begins to wait
        kill(server_, SIGTERM);    // so that it removes its socket
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    } while (waitpid(server_, nullptr, WNOHANG) == 0);
    server_ = 0;
}

xcb_window_t TestDisplay::MakeWindow(int width, int height) {
    const xcb_window_t window = xcb_generate_id(connection_);
    // The server paints this where no client has drawn, so Row shows such pixels as 0x00FF00.
    const uint32_t green = 0x00FF00;
    xcb_create_window(connection_, XCB_COPY_FROM_PARENT, window, root_, 0, 0, width, height, 0,
                      XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT, XCB_CW_BACK_PIXEL, &green);
    xcb_map_window(connection_, window);
    Sync();
    return window;
}

void TestDisplay::Resize(xcb_window_t window, int width, int height) {
    // The values must follow the order of the mask bits, width before height.
    const int32_t size[] = {width, height};
    xcb_configure_window(connection_, window, XCB_CONFIG_WINDOW_WIDTH | XCB_CONFIG_WINDOW_HEIGHT, size);
    Sync();
}

void TestDisplay::Destroy(xcb_window_t window) {
    xcb_destroy_window(connection_, window);
    Sync();
}

void TestDisplay::AskToClose(xcb_window_t window) {
    xcb_client_message_event_t message{XCB_CLIENT_MESSAGE, 32, 0, window, Atom("WM_PROTOCOLS"), {}};
    message.data.data32[0] = Atom("WM_DELETE_WINDOW");
    // An empty event mask sends the message to the client that created the window, whatever events
    // it selected.
    xcb_send_event(connection_, false, window, XCB_EVENT_MASK_NO_EVENT, reinterpret_cast<const char*>(&message));
    Sync();
}

std::vector<xcb_window_t> TestDisplay::TopWindows() {
    const auto tree = Own(xcb_query_tree_reply(connection_, xcb_query_tree(connection_, root_), nullptr));
    const xcb_window_t* first = xcb_query_tree_children(tree.get());
    // The list lies inside the reply, so it is copied before the reply is freed.
    return {first, first + tree->children_len};
}

int TestDisplay::WidthOf(xcb_window_t window) {
    const auto geometry = Own(xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, window), nullptr));
    // A window that is gone gives no reply and so the width 0.
    return geometry ? geometry->width : 0;
}

std::pair<int, int> TestDisplay::CornerOf(xcb_window_t window) {
    const auto geometry = Own(xcb_get_geometry_reply(connection_, xcb_get_geometry(connection_, window), nullptr));
    return geometry ? std::pair<int, int>(geometry->x, geometry->y) : std::pair(-1, -1);
}

std::string TestDisplay::TitleOf(xcb_window_t window) {
    // The length counts units of four bytes, so up to 396 bytes of title are read.
    const auto request = xcb_get_property(connection_, false, window, Atom("_NET_WM_NAME"), Atom("UTF8_STRING"), 0, 99);
    const auto title = Own(xcb_get_property_reply(connection_, request, nullptr));
    return {static_cast<const char*>(xcb_get_property_value(title.get())),
            static_cast<size_t>(xcb_get_property_value_length(title.get()))};
}

bool TestDisplay::HasState(xcb_window_t window, const char* state) {
    const auto request = xcb_get_property(connection_, false, window, Atom("_NET_WM_STATE"), XCB_ATOM_ATOM, 0, 16);
    const auto states = Own(xcb_get_property_reply(connection_, request, nullptr));
    const auto* first = static_cast<const xcb_atom_t*>(xcb_get_property_value(states.get()));
    return std::count(first, first + states->value_len, Atom(state)) > 0;
}

std::vector<uint32_t> TestDisplay::Row(int y, int width) {
    // The root's image takes in the windows visible on it; the plane mask leaves the unused top
    // byte 0.
    const auto request = xcb_get_image(connection_, XCB_IMAGE_FORMAT_Z_PIXMAP, root_, 0, y, width, 1, 0xFFFFFF);
    const auto image = Own(xcb_get_image_reply(connection_, request, nullptr));
    std::vector<uint32_t> row(width);
    std::memcpy(row.data(), xcb_get_image_data(image.get()), row.size() * sizeof(uint32_t));
    return row;
}

xcb_atom_t TestDisplay::Atom(const char* name) {
    // False here means that an unknown name gets a new atom instead of none.
    const auto request = xcb_intern_atom(connection_, false, std::strlen(name), name);
    return Own(xcb_intern_atom_reply(connection_, request, nullptr))->atom;
}

// Requests of one client are handled in order, so the answer to this harmless one proves the
// earlier ones done.
void TestDisplay::Sync() { Own(xcb_get_input_focus_reply(connection_, xcb_get_input_focus(connection_), nullptr)); }

}    // namespace nolvaret
