// The picture of a frame: memory that frames share, seen through a window, and what can be made of it.
#pragma once
#include <nolvaret/Records.h>

#include <cstdint>
#include <functional>

#include "family/frames/Buffer.h"
#include "video/ImageView.h"

namespace nolvaret {

struct Picture {
    ComPtr<Buffer> memory;
    uint8_t* pixels = nullptr;    // the window's first byte in memory
    int32_t size = 0;             // from there to its last
    int64_t id = 0;               // equal only for the same pixels in the same window
    Z_VID_PROPS format{};         // with the true row bytes; 0 there: the bytes have no format yet

    explicit operator bool() const { return bool(memory); }
    bool HasFormat() const { return format.nRowBytes != 0; }
    ImageView View() const { return MakeImageView(format, pixels); }
};

// What follows leaves the source alone and gives no picture when it fails, as for a source without a format. Field 0 is
// the one shown first, 1 the other. The result may take the source's place.

int64_t NewPictureId();    // also for pixels that were changed in place

// What may be read and written behind a picture of so many bytes.
int64_t SpareBytes(int64_t size);
// Where the memory of all pictures comes from instead of the pool. Before any thread makes one.
void SetPictureMemory(std::function<ComPtr<Buffer>(int64_t size, int64_t spare)> make);

// Memory for so many bytes, without a format.
Picture MakePicture(int64_t size);
// The same for this format in compact rows. E_INVALIDARG when it describes no picture.
HRESULT MakePicture(const Z_VID_PROPS& format, Picture* picture);
void ExpectPictures(const Z_VID_PROPS& format);                              // see PicturesExpect_I
HRESULT MakeArgbPicture(int32_t width, int32_t height, Picture* picture);    // top-down, progressive

// Another record for the same bytes. What describes them stays as it is: the row bytes, the order of the rows, and the
// pixel format unless the new one means the same bytes. The first record of a picture fixes them. E_INVALIDARG when the
// memory is too small.
HRESULT RelabelPicture(const Picture& source, const Z_VID_PROPS& format, Picture* picture);

// The same pixels in another pixel format (0: as it is); RGB rows that were converted lie top-down. `bottomUp` asks for
// the other order. Shares the memory when nothing has to be changed, unless it has to be the picture's own.
Z_VID_PROPS FormatOfCopy(const Z_VID_PROPS& source, eZFCC format, bool bottomUp);
HRESULT CopyPicture(const Picture& source, eZFCC format, bool bottomUp, bool own, Picture* picture);

// A window onto one field (-1: both) and a part (null: all) of the picture; for planar formats a copy.
HRESULT CutPicture(const Picture& source, int field, const Z_RECT* part, Picture* picture);

// One field as a whole picture, the rows between interpolated. S_FALSE: a progressive picture has no fields.
HRESULT DeinterlacePicture(const Picture& source, int field, Picture* picture);

// In any format and size, placed by the target's scale type, else by the source's. What the target leaves open is taken
// from the source. Shares the memory when nothing has to be changed.
HRESULT ConvertPicture(const Picture& source, const Z_VID_PROPS& target, Picture* picture);

// CRC-32 of what the picture shows, row by row from the top.
uint32_t PictureChecksum(const Picture& picture);

}    // namespace nolvaret
