#include "family/frames/Checksum.h"

extern "C" {
#include <libavutil/crc.h>
}

namespace nolvaret {

uint32_t Checksum(uint32_t sum, const void* bytes, size_t count) {
    return ~av_crc(av_crc_get_table(AV_CRC_32_IEEE_LE), ~sum, static_cast<const uint8_t*>(bytes), count);
}

}    // namespace nolvaret
