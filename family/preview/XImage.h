// A picture of 32-bit pixels that can be put into a window: through memory shared with the X server where that works,
// else through the connection.
#pragma once
#include <xcb/shm.h>
#include <xcb/xcb.h>

#include <cstddef>
#include <cstdint>

namespace nolvaret {

inline constexpr uint8_t kColourDepth = 24;

// Goes before its connection.
class XImage {
public:
    XImage(xcb_connection_t* connection, int width, int height);    // throws std::bad_alloc
    ~XImage();
    XImage(const XImage&) = delete;
    XImage& operator=(const XImage&) = delete;

    int Width() const { return width_; }
    int Height() const { return height_; }
    uint8_t* Pixels() { return pixels_; }    // RGB32, top-down, compact

    // Returns when the server has read the pixels.
    void Put(xcb_window_t window, xcb_gcontext_t context);

private:
    size_t RowBytes() const { return size_t{4} * width_; }
    size_t MappedBytes() const;
    void Share(int memory);
    void PutInStripes(xcb_window_t window, xcb_gcontext_t context);

    xcb_connection_t* const connection_;
    const int width_, height_;
    uint8_t* pixels_ = nullptr;
    xcb_shm_seg_t segment_ = XCB_NONE;
};

}    // namespace nolvaret
