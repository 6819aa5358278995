// Still pictures, colour bars and plain colours: what a target names, made into one frame.
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "foundation/FrameInterfaces.h"

namespace nolvaret {

enum class ImageKind : int32_t {
    None = 0,     // for another reader
    Drawn = 1,    // bars or a colour
    PictureFile = 2,
};
ImageKind IsImageFileName(std::string_view target);
// A picture by its name, but a pipe, a device or a folder. A disk that doesn't answer is left to the reader, which has
// a limit.
bool IsNoPictureFile(const std::string& target);

// As the file has it. A file that is missing or has no picture is FILE_E_BAD_IMAGE.
HRESULT ReadPictureFile(const std::string& path, IZFFrame_I** picture);
// The frame has a picture and no sound. `read`: the picture, if the target is a file; the disk isn't asked again.
// `wanted`, unless null, is the format that its object would like; `scale` says how a picture is fitted into it.
HRESULT BuildImage(const std::string& target, IZFFrame_I* read, const Z_VID_PROPS* wanted, eZScaleType scale,
                   IZFFrame_I** frame);

}    // namespace nolvaret
