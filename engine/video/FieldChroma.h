// Where the chroma of interlaced pictures lies in 4:2:0. In a progressive picture it is in the middle between its two
// rows. In a field it is nearer to one of them, the upper one in the field of the even rows and the lower one in the
// other, so that all rows of chroma have the same distance in the frame. So rows are mixed on the way to 4:2:2 and
// back.
#pragma once
#include <algorithm>

namespace nolvaret {

// What a row of a field (0: the even rows, 1: the odd ones) is made of: rows of its chroma.
struct ChromaOfRow {
    int nearest, next;
    int eighthsOfNext;
};
inline ChromaOfRow FindChroma(int field, int row, int chromaRows) {
    const int nearest = std::min(row / 2, chromaRows - 1);
    return {nearest, std::clamp(row / 2 + (row % 2 ? 1 : -1), 0, chromaRows - 1), row % 2 == field ? 1 : 3};
}

// And what a row of chroma takes from the second of its two rows.
inline int EighthsOfSecondRow(int field) { return field == 0 ? 2 : 6; }

}    // namespace nolvaret
