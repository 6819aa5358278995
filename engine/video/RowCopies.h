// Rows copied within a picture.
#pragma once
#include "video/ImageView.h"

namespace nolvaret {

void CopyRow(const ImagePlane& plane, int from, int to);

// Moves each plane by one of its own rows, so that the fields of an interlaced picture change places. The row that
// comes free at one end keeps what it shows.
void MoveByOneRow(const ImageView& image, bool down);

// For the rows of a picture with this field order, unless the image has the same one: a row further up or down, each
// field shows what was to be seen at its time.
void MoveFieldsFrom(int fieldOrder, const ImageView& image);

}    // namespace nolvaret
