#include <gtest/gtest.h>

#include <set>

#include "family/decoder/ClockRepair.h"

namespace nolvaret {
namespace {

constexpr AVRational kMilliseconds{1, 1000};
constexpr int64_t kGone = AV_NOPTS_VALUE;

struct Packet {
    int stream;
    int64_t told, wanted;    // ms
    int64_t byte = -1;
    Arrival arrival{};
};

void Expect(ClockRepair& clock, std::initializer_list<Packet> packets, bool fileGrows = false) {
    for (const Packet& each : packets) {
        AVPacket packet{};
        packet.pts = packet.dts = each.told;
        packet.duration = 40;
        packet.pos = each.byte;
        clock.Correct(packet, each.stream, 0, kMilliseconds, fileGrows, each.arrival);
        EXPECT_EQ(packet.dts, each.wanted) << "stream " << each.stream << " at " << each.told;
    }
}

TEST(ClockRepair, JoinedStreamsRunOnTogether) {
    ClockRepair clock;
    clock.Open({.streams = {0, 0}, .mayJump = true});
    Expect(clock, {{0, 1000, 1000},
                   {1, 900, 900},
                   {0, 1040, 1040},
                   {1, 940, 940},
                   {0, 90000, 1080},    // another recording: after the picture before it
                   {1, 89900, 980},     // its sound keeps its place beside it
                   {0, 90040, 1120},
                   {1, 89940, 1020},
                   {0, 5000, 1160},
                   {0, 5040, 1200},
                   {1, 4900, 1060},    // and back
                   {0, 90000, 1240},
                   {0, 90700, 1940},
                   {1, 89900, 1140}});    // later beside its pictures than before
    clock.Restart();
    Expect(clock, {{0, 90000, 90000}, {1, 89900, 89900}});
}

// A sender begins again, and its sound or its pictures come back later, or for the first time: they join the other at
// the same distance as before. What was last before the pause comes out with them.
TEST(ClockRepair, AStreamThatPausesComesBackByTheNewClock) {
    constexpr int64_t kBegins = 5000, kRestarts = 8000;
    for (int late : {0, 1})
        for (int64_t pause : {40, 300, 1000, 3000, 7000, 15000})
            for (int64_t told : {1000, 100000})
                for (bool isNew : {false, true}) {
                    SCOPED_TRACE(testing::Message() << late << " after " << pause << " from " << told << isNew);
                    ClockRepair clock;
                    clock.Open({.streams = {0, 0}, .mayJump = true});
                    const auto put = [&](int stream, int64_t time) {
                        const int64_t own = time - 90 * stream;
                        Expect(clock, {{stream, time < kRestarts ? own : own - kRestarts + told, own, time}});
                    };
                    for (int64_t time = kBegins; time < kRestarts + pause; time += 40) {
                        if (!isNew && time < kRestarts - 80) put(late, time);
                        put(1 - late, time);
                    }
                    for (int64_t time : {kRestarts - 80, kRestarts - 40})
                        if (!isNew) put(late, time);
                    for (int64_t time = kRestarts + pause; time < kRestarts + pause + 400; time += 40)
                        for (int stream : {late, 1 - late}) put(stream, time);
                }
}

// Its sound is sent in another stream from then on, and comes before the pictures: it takes the place of the old one.
TEST(ClockRepair, ASenderMayBeginAgainWithANewStream) {
    for (int64_t told : {1000, 3000, 100000}) {
        ClockRepair clock;
        clock.Open({.streams = {0, 0}, .mayJump = true});
        for (int64_t time = 5000; time < 8000; time += 40)
            Expect(clock, {{0, time, time}, {1, time - 200, time - 200}});
        clock.SetStreams({0, 0, 0});
        clock.Join(2, 1);
        for (int64_t time = 7960; time < 9000; time += 40)
            Expect(clock, {{2, time - 7960 + told, time - 200}, {0, time - 7960 + told + 240, time + 40}});
    }
}

// Its first sound comes before the pictures that tell of the new clock, or is sent long after those of its time.
TEST(ClockRepair, TheFirstSoundOfAFeedMayBeLateOrTellOfANewClock) {
    for (const bool isNewClock : {true, false}) {
        ClockRepair clock;
        clock.Open({.streams = {0, 0, 0}, .mayJump = true});
        for (int64_t time = 5000; time < 8000; time += 40) Expect(clock, {{0, time, time}});
        clock.JoinFirst(1);
        const int64_t back = isNewClock ? 3000 : 0, late = isNewClock ? 0 : 3000;
        Expect(clock, {{1, 5000, 5000}});
        clock.Join(2, 1);
        Expect(clock, {{2, 5000, 5000}});
        for (int64_t time = 8000; time < 9000; time += 40)
            Expect(clock, {{0, time - back, time},
                           {1, time + 40 - back - late, time + 40 - late},
                           {2, time + 40 - back - late, time + 40 - late}});
    }
}

// Its sound is sent beside its pictures and tells other times from the beginning on. It may come out first, though it
// lies behind the beginning of the first picture.
TEST(ClockRepair, TheSoundOfAFeedMayHaveAClockOfItsOwn) {
    const Arrival sound{.longestLag = 5 * kSecond};
    for (const int64_t ahead : {36000000, 60000, -8000, -60000, -36000000})
        for (const int first : {0, 1}) {
            SCOPED_TRACE(testing::Message() << ahead << ", first " << first);
            ClockRepair clock;
            clock.Open({.streams = {0, 0}, .mayJump = true, .isFeed = true});
            int64_t last[2] = {};
            for (int64_t time = 0; time < 2000; time += 40)
                for (const int stream : {first, 1 - first}) {
                    AVPacket packet{};
                    packet.pts = packet.dts = 40000000 + time + (stream == 1 ? ahead : 0);
                    packet.duration = 40;
                    packet.pos = 100 * time + stream;
                    clock.Correct(packet, stream, 0, kMilliseconds, false, stream == 1 ? sound : Arrival());
                    last[stream] = packet.dts;
                    EXPECT_LE(time > 0 ? std::abs(last[0] - last[1]) : 0, 80) << time;
                }
        }
}

// A short way back may be let pass or closed, but in both alike, whichever tells of it first. Of one stream each packet
// comes out when the next one begins, and the sound may be new.
TEST(ClockRepair, AClockIsSetBackForAllStreams) {
    constexpr int64_t kRestarts = 2000, kLengths[] = {40, 24};
    struct Sent {
        int64_t comesAt;
        int stream;
        int64_t time;
        auto operator<=>(const Sent&) const = default;
    };
    for (int64_t back = 300; back < 1000; back += 4)
        for (int held : {0, 1})
            for (int64_t soundFrom : {0, 2000, 2100}) {
                std::set<Sent> packets;
                for (int stream : {0, 1})
                    for (int64_t time = stream ? soundFrom : 0; time < 4000; time += kLengths[stream])
                        packets.insert({time + (stream == held ? kLengths[stream] : 0), stream, time});
                ClockRepair clock;
                clock.Open({.streams = {0, 0}, .mayJump = true});
                int64_t moved[2] = {};
                for (const Sent& sent : packets) {
                    const int64_t told = 5000 + sent.time - (sent.time < kRestarts ? 0 : back);
                    AVPacket packet{};
                    packet.pts = packet.dts = told;
                    packet.duration = kLengths[sent.stream];
                    packet.pos = sent.time * 100 + sent.stream;
                    clock.Correct(packet, sent.stream, 0, kMilliseconds, false);
                    moved[sent.stream] = packet.dts - told;
                }
                EXPECT_EQ(moved[0], moved[1]) << "by " << back << ", held " << held << ", sound from " << soundFrom;
            }
}

// Then its first time would follow the last one by the old clock, too.
TEST(ClockRepair, AStreamMayPauseForAsLongAsItsClockWasSetBack) {
    for (bool allPause : {false, true}) {
        ClockRepair clock;
        clock.Open({.streams = {0, 0}, .mayJump = true});
        const auto put = [&](int64_t from, int64_t to, int64_t back, bool both) {
            for (int64_t time = from; time < to; time += 40)
                for (int stream : {0, 1})
                    if (both || stream == 0) Expect(clock, {{stream, time - back, time}});
        };
        put(5000, 8000, 0, true);
        put(8000, 12000, 2000, true);
        if (!allPause) put(12000, 14000, 2000, false);
        put(14000, 15000, 2000, true);
    }
}

// Else each new beginning would leave a frame that is longer or shorter than the others. The sound keeps its place
// beside them.
TEST(ClockRepair, ThePicturesOfAFeedGoOnAtAWholeFrame) {
    ClockRepair clock;
    clock.Open({.streams = {0, 0}, .mayJump = true});
    const Arrival picture{.isPicture = true};
    Expect(clock, {{0, 1000, 1000, -1, picture},
                   {1, 1053, 1053},
                   {1, 90000, 1093},
                   {0, 90000, 1080, -1, picture},
                   {1, 90040, 1120},
                   {0, 90040, 1120, -1, picture},
                   {1, 5000, 1160},
                   {0, 5000, 1160, -1, picture},
                   {0, 5040, 1200, -1, picture}});
}

// Else the last picture would stand for all that time, while the sender goes on.
TEST(ClockRepair, AFeedHasOnlyPausedIfItsPacketsComeInTime) {
    for (const bool hasPaused : {true, false}) {
        ClockRepair clock;
        clock.Open({.streams = {0, 0}, .mayJump = true});
        constexpr int64_t kBegins = 5000, kRestarts = 8000, kStep = 4000;
        for (int64_t time = kBegins; time < kRestarts + 1000; time += 40) {
            const int64_t told = time < kRestarts ? time : time + kStep, wanted = hasPaused ? told : time;
            const Arrival feed{.cameAt = (wanted + 77000) * kMillisecond};
            for (int stream : {1, 0}) Expect(clock, {{stream, told, wanted, -1, feed}});
        }
    }
}

// It has lost four seconds by then.
TEST(ClockRepair, ASlowClockIsSetRight) {
    ClockRepair clock;
    clock.Open({.streams = {0}, .mayJump = true});
    constexpr int64_t kSetRight = 400000, kStep = 4000;
    for (int64_t time = 0; time < kSetRight + 1000; time += 40) {
        const Arrival feed{.cameAt = (time + time / 100) * kMillisecond};
        Expect(clock, {{0, time < kSetRight ? time : time + kStep, time, -1, feed}});
    }
}

TEST(ClockRepair, OneWrongTimeMovesNothingAfterIt) {
    ClockRepair clock;
    clock.Open({.streams = {0}, .mayJump = true});
    Expect(clock, {{0, 1000, 1000}, {0, 500000, 1040}, {0, 1080, 1080}, {0, 1120, 1120}});
}

TEST(ClockRepair, NoTimeLiesFarOutsideTheFile) {
    ClockRepair clock;
    clock.Open({.streams = {0}, .start = 0, .duration = 60 * kSecond});
    Expect(clock, {{0, 69000, 69000}, {0, 71000, kGone}, {0, -11000, kGone}, {0, 30000, 30000}});
    Expect(clock, {{0, 71000, 71000}}, true);
    clock.Open({.streams = {0}});
    Expect(clock, {{0, 71000, 71000}});
}

// Until it is shown, in a transport stream.
TEST(ClockRepair, APictureWaitsForSomeOthersOfItsLength) {
    for (const int length : {40, 8000}) {
        ClockRepair clock;
        clock.Open({.streams = {0}, .mayJump = true});
        AVPacket packet{};
        packet.pts = 17400;
        packet.dts = 1400;
        packet.duration = length;
        clock.Correct(packet, 0, 0, kMilliseconds, false);
        EXPECT_EQ(packet.pts, length == 40 ? kGone : 17400);
    }
}

TEST(ClockRepair, AClockMayBeSetAnew) {
    ClockRepair clock;
    clock.Open({.streams = {0, 0}});
    clock.SetTime(20 * kSecond, 3 * kSecond);
    EXPECT_TRUE(clock.HasJumped(0));
    Expect(clock, {{0, 3000, 20000}, {1, 2900, 19900}, {0, 3040, 20040}});
}

}    // namespace
}    // namespace nolvaret
