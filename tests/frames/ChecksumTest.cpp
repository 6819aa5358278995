/*
 * Compares Checksum with FFmpeg's CRC-32 on random bytes, once for each processor variant that the
 * helper offers.
 */
#include <gtest/gtest.h>

#include <random>
#include <vector>

extern "C" {
#include <libavutil/crc.h>
}

#include "family/frames/Checksum.h"
#include "tests/video/Processors.h"

namespace nolvaret {
namespace {

TEST(Checksum, IsTheUsualCrc32AtEveryLength) {
    ForEachProcessor([](const char* processor) {
        std::mt19937 random(1);
        // Lengths just below, at and above 128 and 192 try the changes between block-wise and
        // single-byte work.
        for (size_t count : {1, 127, 128, 129, 191, 192, 3840, 5001}) {
            std::vector<uint8_t> bytes(count);
            for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
            const auto before = static_cast<uint32_t>(random());
            // av_crc inverts neither its start nor its result, so both are inverted here to match.
            EXPECT_EQ(Checksum(before, bytes.data(), count),
                      ~av_crc(av_crc_get_table(AV_CRC_32_IEEE_LE), ~before, bytes.data(), count))
                << count << " bytes, " << processor;
        }
    });
}

}    // namespace
}    // namespace nolvaret
