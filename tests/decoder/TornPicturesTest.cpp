// Which pictures are torn behind a damaged place, also where some tell no time.
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include "family/decoder/TornPictures.h"

namespace nolvaret {
namespace {

constexpr int64_t kNone = AV_NOPTS_VALUE;
struct Coded {
    int64_t shown;
    char kind;    // I: a whole image, P: refers to those before it, x: the same with a hole
};

#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
void SetByte(AVFrame& picture, int64_t byte) { picture.pkt_pos = byte; }
#pragma GCC diagnostic pop

TEST(TornPictures, AreThoseThatReferToADamagedOne) {
    const struct {
        std::vector<Coded> pictures;
        std::string torn;
    } cases[] = {
        {{{0, 'I'}, {1, 'x'}, {2, 'P'}, {3, 'I'}, {4, 'P'}}, "-xx--"},
        {{{0, 'I'}, {kNone, 'x'}, {2, 'P'}, {3, 'I'}, {4, 'P'}}, "-xx--"},
        {{{0, 'I'}, {1, 'x'}, {kNone, 'P'}, {3, 'I'}, {4, 'P'}}, "-xx--"},
        {{{0, 'I'}, {1, 'x'}, {2, 'I'}, {kNone, 'P'}, {4, 'P'}}, "-x---"},
    };
    AVCodecParameters codec{};
    codec.codec_id = AV_CODEC_ID_MPEG2VIDEO;
    for (const auto& [pictures, torn] : cases) {
        TornPictures found;
        std::string is;
        for (int at = 0; at < std::ssize(pictures); ++at) {
            MediaPacket packet{.packet = PacketPtr(av_packet_alloc())};
            AVPacket& coded = *packet.packet;
            ASSERT_EQ(av_new_packet(&coded, 64), 0);
            std::fill_n(coded.data, 64, 0x55);
            if (pictures[at].kind == 'x') std::fill_n(coded.data + 16, 32, 0);
            if (pictures[at].kind == 'I') coded.flags |= AV_PKT_FLAG_KEY;
            coded.pts = pictures[at].shown;
            coded.pos = 64 * at;
            found.Send(packet, codec);
            const PicturePtr picture = MakePicture();
            picture->pts = coded.pts;
            SetByte(*picture, coded.pos);
            is += found.Contain(*picture) ? 'x' : '-';
        }
        EXPECT_EQ(is, torn);
    }
}

}    // namespace
}    // namespace nolvaret
