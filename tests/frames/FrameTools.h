// Frames for the tests, and what they show.
#pragma once
#include <gtest/gtest.h>
#include <nolvaret/BStr.h>

#include <algorithm>
#include <cstring>
#include <functional>
#include <vector>

#include "family/frames/FrameFactory.h"
#include "foundation/FrameInterfaces.h"
#include "platform/com/Object.h"
#include "video/ImageView.h"

namespace nolvaret::test {

using FramePtr = ComPtr<IZFFrame_I>;

// Asks the common factory object for its public interface. Tests go through it, as a client would.
inline ComPtr<IZFFactory> Factory() { return QueryFor<IZFFactory>(FrameFactory()); }

// Fields not set here stay zero, such as bytes per row and aspect ratio. A negative height asks
// for rows from the top down.
inline Z_AV_PROPS Props(eZFCC format, int width, int height, eZInterlace interlace = eZI_Progressive) {
    Z_AV_PROPS props{};
    props.vidProps.fccType = format;
    props.vidProps.nWidth = width;
    props.vidProps.nHeight = height;
    props.vidProps.eInterlace = interlace;
    props.vidProps.dblRate = 25;
    return props;
}

inline FramePtr MakeFrame(const Z_AV_PROPS& props, const void* video = nullptr, int samples = 0,
                          const void* audio = nullptr) {
    ComPtr<IZFFrame> frame;
    // EXPECT and not ASSERT, since a function that returns a value can't be left by ASSERT. After
    // a failure the test goes on with what the factory left in `frame`.
    EXPECT_EQ(Factory()->ZFFrameCreateFromMem(&props, video, samples, audio, frame.Put(), nullptr), S_OK);
    return frame.As<IZFFrame_I>();
}

inline Z_AV_PROPS PropsOf(const FramePtr& frame) {
    Z_AV_PROPS props;
    frame->FrameAVPropsGet(&props);
    return props;
}

inline ImageView ViewOf(const FramePtr& frame) {
    uint8_t* pixels = nullptr;
    frame->FrameVideoGetBytes(nullptr, &pixels);
    // The view points into the frame's memory and owns nothing, so the frame has to outlive it.
    return MakeImageView(PropsOf(frame).vidProps, pixels);
}

inline int64_t IdOf(const FramePtr& frame) {
    // Starts at -1, so that a call that sets nothing isn't mistaken for 0, the answer for a frame
    // without a picture.
    int64_t id = -1;
    frame->FrameVideoIdGet_I(&id);
    return id;
}

// With the default format the picture isn't converted to another one; flags for the order of rows
// may be added to `kind`.
inline FramePtr Clone(const FramePtr& frame, uint32_t kind, eZFCC format = eZFCC_Default) {
    ComPtr<IZFrame> clone;
    EXPECT_EQ(frame->FrameClone(clone.Put(), kind, format), S_OK);
    return clone.As<IZFFrame_I>();
}

// Field 1 or 2 takes the rows of one field, -1 takes both. Without a rectangle the whole width and
// height are meant.
inline FramePtr Cut(const FramePtr& frame, int field, const Z_RECT* rect = nullptr) {
    ComPtr<IZFrame> cut;
    EXPECT_EQ(frame->FrameCut(cut.Put(), field, rect), S_OK);
    return cut.As<IZFFrame_I>();
}

// A picture in top-down ARGB32 whose pixel (x, y) is what `colour` gives, as 0xAARRGGBB.
inline FramePtr Paint(int width, int height, const std::function<uint32_t(int x, int y)>& colour,
                      eZInterlace interlace = eZI_Progressive) {
    std::vector<uint32_t> pixels;
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) pixels.push_back(colour(x, y));
    // The pixels were gathered from the top row on, which the negated height tells the factory.
    return MakeFrame(Props(eZFCC_ARGB32, width, -height, interlace), pixels.data());
}

// The picture as it is seen: rows of 0xAARRGGBB from the top.
inline std::vector<std::vector<uint32_t>> Seen(const FramePtr& frame) {
    // Kept in a variable because the view below points into it; a temporary would be gone before
    // the rows are read.
    const FramePtr argb = Clone(frame, eZFC_VideoRef, eZFCC_ARGB32);
    const ImageView view = ViewOf(argb);
    std::vector<std::vector<uint32_t>> rows;
    for (int y = 0; y < view.height; ++y) {
        // The pitch counts bytes and may include padding, so rows are found by it and not by the
        // width.
        auto* row = reinterpret_cast<const uint32_t*>(view.planes[0].data + y * view.planes[0].pitch);
        rows.emplace_back(row, row + view.width);
    }
    return rows;
}

// The largest difference of a colour part between two pixels.
inline int Difference(uint32_t a, uint32_t b) {
    int most = 0;
    // Alpha is compared like a colour. For 0xFF102030 and 0xFE132030 the parts differ by 1, 3, 0
    // and 0, and the result is 3.
    for (int shift = 0; shift < 32; shift += 8)
        most = std::max(most, std::abs(int(a >> shift & 255) - int(b >> shift & 255)));
    return most;
}

// Sound of 16 bits at 48 kHz unless it says otherwise.
inline Z_AUD_PROPS Sound(int channels, int bits = 16) { return {channels, 48000, bits, 0}; }

template <class Sample>
std::vector<Sample> SoundOf(const FramePtr& frame) {
    int32_t size = 0;
    uint8_t* sound = nullptr;
    frame->FrameAudioGetBytes(&size, &sound);
    // A rest smaller than one sample is dropped. Without sound the result is empty and nothing is
    // copied, so the address isn't used.
    std::vector<Sample> samples(size_t(size) / sizeof(Sample));
    if (size) std::memcpy(samples.data(), sound, samples.size() * sizeof(Sample));
    return samples;
}

}    // namespace nolvaret::test
