// A target that takes longer to open than usual is late at once.
#pragma once
#include <chrono>

#include "fileobject/FileCreation.h"

namespace nolvaret {

struct Impatience {
    ~Impatience() { usualOpening = before; }
    const std::chrono::milliseconds before = usualOpening.exchange(std::chrono::milliseconds(1));
};

// And here never, so that a step that opens one doesn't end before that is open.
struct Patience {
    ~Patience() { usualOpening = before; }
    const std::chrono::milliseconds before = usualOpening.exchange(std::chrono::hours(1));
};

}    // namespace nolvaret
