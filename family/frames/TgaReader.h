// Truevision pictures: true-colour and colour-mapped ones, plain or in runs.
#pragma once
#include <string_view>

#include "family/frames/Picture.h"

namespace nolvaret {

// Such files have no mark: this tells whether their first numbers make sense.
bool IsTarga(std::string_view file);

// As top-down ARGB32, not yet multiplied by its alpha. E_FAIL for what is cut, lies, is grey, or would take more than
// 2 GB.
HRESULT TgaLoad(std::string_view file, Picture* picture);

}    // namespace nolvaret
