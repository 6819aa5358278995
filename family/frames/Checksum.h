#pragma once
#include <cstddef>
#include <cstdint>

namespace nolvaret {

// CRC-32 of more bytes behind those of `sum`, which begins with 0.
uint32_t Checksum(uint32_t sum, const void* bytes, size_t count);

}    // namespace nolvaret
