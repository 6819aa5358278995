// Still pictures from files.
#pragma once
#include <string>

#include "family/frames/Picture.h"

namespace nolvaret {

// The first picture of the file with that very name, in premultiplied ARGB32 with top-down rows. What kind of file it
// is its content says. Z_E_NO_ENTRY: no such file; FILE_E_BAD_IMAGE: no picture that we can read.
HRESULT ReadPictureFile(const std::string& path, Picture* picture);

}    // namespace nolvaret
