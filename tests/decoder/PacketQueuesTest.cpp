// What was read ahead, and what it tells those who ask for more.
#include <gtest/gtest.h>

#include "family/decoder/PacketQueues.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {
namespace {

constexpr int kPictures = 0, kSound = 1;

class Queues {
public:
    explicit Queues(bool isFeed) {
        auto info = std::make_shared<MediaInfo>();
        info->canSeek = !isFeed;
        info->programs.emplace_back();
        for (AVMediaType type : {AVMEDIA_TYPE_VIDEO, AVMEDIA_TYPE_AUDIO}) {
            MediaStream& stream = info->streams.emplace_back();
            stream.timeBase = kRefTimeBase;
            stream.codec.reset(avcodec_parameters_alloc());
            stream.codec->codec_type = type;
        }
        queues.Open(std::move(info), {});
        queues.Select({kPictures, kSound});
    }
    void Put(int streamIndex, double from, double to) {
        for (; from < to - 0.01; from += 0.1) {
            MediaPacket next{.packet = PacketPtr(av_packet_alloc())};
            next.packet->pts = next.packet->dts = ToRefTime(from);
            next.packet->duration = kSecond / 10;
            queues.Put(std::move(next), streamIndex, nullptr, 0);
        }
    }
    std::optional<ReadStatus> Ask(int streamIndex, double until) const {
        return queues.Answer(streamIndex, ToRefTime(until));
    }

    PropertyTree tree;
    PacketQueues queues{std::make_shared<ReaderOptions>(tree)};
};

TEST(PacketQueues, TellWhetherAPacketMayStillCome) {
    constexpr std::optional<ReadStatus> kWait;
    Queues film(false), feed(true);
    for (Queues* each : {&film, &feed}) {
        EXPECT_EQ(each->Ask(kPictures, 0), kWait);
        each->Put(kPictures, 0, 2);
        EXPECT_EQ(each->Ask(kPictures, 0), ReadStatus::Ok);
        EXPECT_EQ(each->queues.Length(), ToRefTime(1.9));
    }
    // The sound of a feed is sent with its pictures, while in a film it may lie far behind them.
    EXPECT_EQ(film.Ask(kSound, 0.5), kWait);
    EXPECT_EQ(feed.Ask(kSound, 0.5), ReadStatus::Nothing);
    film.Put(kPictures, 2, 4);
    EXPECT_EQ(film.Ask(kSound, 0.5), ReadStatus::Nothing);
    EXPECT_EQ(film.Ask(kSound, 1.5), kWait);

    // A feed may go on without pictures. A film has them somewhere.
    for (Queues* each : {&film, &feed}) {
        while (each->queues.Next(kPictures)) each->queues.Take(kPictures);
        each->Put(kSound, 0, 5);
    }
    EXPECT_EQ(film.Ask(kPictures, 4.2), kWait);
    EXPECT_EQ(feed.Ask(kPictures, 4.2), ReadStatus::Nothing);
    film.queues.SetEnd(PacketQueues::End::Whole);
    EXPECT_EQ(film.Ask(kPictures, 4.2), ReadStatus::End);
    EXPECT_EQ(film.Ask(kSound, 4.2), ReadStatus::Ok);
}

}    // namespace
}    // namespace nolvaret
