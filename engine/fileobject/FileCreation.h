// How other parts make a file object, and what they count on. CCoZFile.h has the class.
#pragma once
#include <nolvaret/Interfaces.h>

#include <atomic>
#include <chrono>

namespace nolvaret {

// The object that plays the item of a list. `mode`: see CCoZFile.
HRESULT CreateZFileInstance(IZObject** object, int32_t mode = 0);

// A healthy disk opens a film in less. For so long what plays waits for a target that a client is just opening. Of this
// process; tests allow for a slow machine.
inline std::atomic<std::chrono::milliseconds> usualOpening{std::chrono::milliseconds(400)};

}    // namespace nolvaret
