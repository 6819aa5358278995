/*
 * Shifts pictures by a row in place, in an order that reads a row before it is overwritten: from
 * the bottom when moving down, from the top when moving up.
 */
#include "video/RowCopies.h"

#include <cstring>

namespace nolvaret {

void CopyRow(const ImagePlane& plane, int from, int to) {
    std::memcpy(plane.data + plane.pitch * to, plane.data + plane.pitch * from, plane.rowBytes);
}

void MoveByOneRow(const ImageView& image, bool down) {
    for (const ImagePlane& plane : image.planes)
        for (int row = 1; row < plane.height; ++row)
            down ? CopyRow(plane, plane.height - row - 1, plane.height - row) : CopyRow(plane, row, row - 1);
}

void MoveFieldsFrom(int fieldOrder, const ImageView& image) {
    // Below zero only for opposite signs, so nothing moves if either side is progressive.
    if (fieldOrder * image.fieldOrder < 0)
        MoveByOneRow(image, (fieldOrder < image.fieldOrder) == (image.planes[0].pitch > 0));
}

}    // namespace nolvaret
