// The two loops that resizing and turning consist of, on planes of bytes or words (PixelRows.h). A picture is scaled
// across by scaling its transposed self down, so one loop serves both directions.
#pragma once
#include <cstddef>

#include "video/Filter.h"

namespace nolvaret {

struct PlaneIn {
    const uint8_t* data;
    ptrdiff_t pitch;
};
struct PlaneOut {
    uint8_t* data;
    ptrdiff_t pitch;
};

struct PlaneLoops {
    // Rows `begin` to `end` - 1 of the scaled picture, of so many samples each. `in` is the source's first row, `out`
    // the place of row `begin`.
    void (*blend)(const FilterTable& filter, int begin, int end, PlaneIn in, PlaneOut out, int samples);
    // Rows become columns. Width and height are multiples of 16.
    void (*transpose)(PlaneIn in, PlaneOut out, int width, int height);
};

struct AllPlaneLoops {
    PlaneLoops bytes;
    PlaneLoops words;    // takes no filter whose weights are in bytes
};

const AllPlaneLoops& FastPlanes();
AllPlaneLoops ChoosePlanes();          // what FastPlanes chooses, once
const AllPlaneLoops& PlainPlanes();    // the same in plain C++, which the fast ones are tested against

}    // namespace nolvaret
