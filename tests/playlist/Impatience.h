// A target that takes longer to open than usual is late at once.
#pragma once
#include <chrono>

#include "fileobject/CCoZFile.h"

namespace nolvaret {

struct Impatience {
    ~Impatience() { CCoZFile::usualOpening = before; }
    const std::chrono::milliseconds before = CCoZFile::usualOpening.exchange(std::chrono::milliseconds(1));
};

}    // namespace nolvaret
