// Memory for the rows that a thread is working on.
#pragma once
#include <cstddef>
#include <cstdint>

namespace nolvaret {

// The same block for every call on this thread, so only one use at a time; aligned to 64 bytes, its content undefined.
uint8_t* ThreadScratch(size_t bytes);

}    // namespace nolvaret
