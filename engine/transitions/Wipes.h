// The wipes: which pixels of two pictures show at a given progress. No frames, no COM, no state.
#pragma once
#include <cstdint>
#include <functional>

namespace nolvaret {

// Some rows of both pictures in ARGB32 or r210, top row first, `width` pixels from one row to the next. A wipe never
// looks at other rows than these, so a picture is wiped band by band, on several cores and within their caches.
struct WipeBand {
    int width, height;    // of the whole picture
    int top, rows;
    double progress;     // above 0 and below 1
    uint32_t* canvas;    // the outgoing picture; becomes the result
    const uint32_t* incoming;
    uint32_t* spareRow;
    bool hasTenBits = false;    // r210
};

struct Wipe {
    std::function<void(const WipeBand&)> draw;    // any thread
    // Bands begin at multiples of so many rows. Empty: anywhere.
    std::function<int(double progress)> rowsTogether = {};

    explicit operator bool() const { return static_cast<bool>(draw); }
};

// Counts are 1 or more.

// Two doors that open from the middle, or close towards it.
Wipe BarnWipe(bool vertical, bool opens);

// Each of the bands is wiped in that direction.
enum class BlindsDirection { Down, Up, Left, Right };
Wipe BlindsWipe(int bands, BlindsDirection direction);

// A rectangle that grows from the top left corner.
Wipe InsetWipe();

// A soft edge, as wide as that part of the picture, from left to right or from top to bottom.
Wipe GradientWipe(double size, bool downwards, bool reverse);

// Clock: a hand goes round the centre. Wedge: two hands, from twelve to six. Radial: one, on the top left corner.
enum class RadialStyle { Clock, Wedge, Radial };
Wipe RadialWipe(RadialStyle style);

// To the left, every other band to the right. Hide: the old picture slides off the new one. Push: the new one follows
// it. Swap: they part, and come back with the new one in front.
enum class SlideStyle { Hide, Push, Swap };
Wipe SlideWipe(int bands, SlideStyle style);

// Cell by cell: clockwise from the edge to the centre; row by row, to and fro.
Wipe SpiralWipe(int columns, int rows);
Wipe ZigzagWipe(int columns, int rows);

// The new picture widens. Spin: from the middle. Hide: from the left. Push: from the left, and squeezes the old one.
enum class StretchStyle { Spin, Hide, Push };
Wipe StretchWipe(StretchStyle style);

// A cross-fade through squares, which are largest half-way.
Wipe PixelateWipe(int largestSquare);

// Row by row or column by column, always in the same random order.
Wipe RandomBarsWipe(bool vertical);

// A stepped diagonal edge that moves towards one corner.
Wipe StripsWipe(bool leftwards, bool downwards);

}    // namespace nolvaret
