#include "family/preview/XImage.h"

#include <sys/mman.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <new>

#include "family/preview/XReply.h"

namespace nolvaret {
namespace {

// A descriptor passes only through a local socket; on any other the attempt would end the connection.
bool CanShareMemory(xcb_connection_t* connection) {
    sockaddr_storage address{};
    socklen_t size = sizeof address;
    if (getsockname(xcb_get_file_descriptor(connection), reinterpret_cast<sockaddr*>(&address), &size) != 0 ||
        address.ss_family != AF_UNIX)
        return false;
    const xcb_query_extension_reply_t* extension = xcb_get_extension_data(connection, &xcb_shm_id);
    if (!extension || !extension->present) return false;
    const auto version = Own(xcb_shm_query_version_reply(connection, xcb_shm_query_version(connection), nullptr));
    return version && (version->major_version > 1 || version->minor_version >= 2);
}

}    // namespace

XImage::XImage(xcb_connection_t* connection, int width, int height)
    : connection_(connection), width_(width), height_(height) {
    const int memory = memfd_create("preview", MFD_CLOEXEC);    // some containers forbid it
    void* mapped = MAP_FAILED;
    if (memory < 0)
        mapped = mmap(nullptr, MappedBytes(), PROT_READ | PROT_WRITE, MAP_PRIVATE | MAP_ANONYMOUS, -1, 0);
    else if (ftruncate(memory, MappedBytes()) == 0)
        mapped = mmap(nullptr, MappedBytes(), PROT_READ | PROT_WRITE, MAP_SHARED, memory, 0);
    if (memory >= 0 && mapped != MAP_FAILED && CanShareMemory(connection))
        Share(memory);
    else if (memory >= 0)
        close(memory);
    if (mapped == MAP_FAILED) throw std::bad_alloc();
    pixels_ = static_cast<uint8_t*>(mapped);
}

XImage::~XImage() {
    if (segment_ != XCB_NONE) xcb_shm_detach(connection_, segment_);
    munmap(pixels_, MappedBytes());
}

// With the padding that vector loops may touch.
size_t XImage::MappedBytes() const { return RowBytes() * (height_ + 2) + 64; }

// XCB closes the descriptor when it has sent it. When the connection ends before, as that of a preview that is switched
// off at once, it forgets it.
void XImage::Share(int memory) {
    struct stat ours{}, now{};
    fstat(memory, &ours);
    const xcb_shm_seg_t segment = xcb_generate_id(connection_);
    if (!Own(xcb_request_check(connection_, xcb_shm_attach_fd_checked(connection_, segment, memory, true))))
        segment_ = segment;
    const bool isLost = xcb_connection_has_error(connection_) != 0;
    if (isLost && fstat(memory, &now) == 0 && now.st_dev == ours.st_dev && now.st_ino == ours.st_ino) close(memory);
}

void XImage::Put(xcb_window_t window, xcb_gcontext_t context) {
    if (segment_ == XCB_NONE)
        PutInStripes(window, context);
    else
        xcb_shm_put_image(connection_, window, context, width_, height_, 0, 0, width_, height_, 0, 0, kColourDepth,
                          XCB_IMAGE_FORMAT_Z_PIXMAP, false, segment_, 0);
    // Requests are served in order, so any reply says that the picture was read.
    Own(xcb_get_input_focus_reply(connection_, xcb_get_input_focus(connection_), nullptr));
}

void XImage::PutInStripes(xcb_window_t window, xcb_gcontext_t context) {
    constexpr size_t kHeaderBytes = 32;
    const size_t longestRequest = size_t{4} * xcb_get_maximum_request_length(connection_);
    if (longestRequest < kHeaderBytes + RowBytes()) return;    // 0 once the connection is lost
    const int most = static_cast<int>(std::min<size_t>((longestRequest - kHeaderBytes) / RowBytes(), height_));
    for (int top = 0; top < height_; top += most) {
        const int rows = std::min(most, height_ - top);
        xcb_put_image(connection_, XCB_IMAGE_FORMAT_Z_PIXMAP, window, context, width_, rows, 0, top, 0, kColourDepth,
                      rows * RowBytes(), pixels_ + top * RowBytes());
    }
}

}    // namespace nolvaret
