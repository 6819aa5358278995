/*
 * Checks how the text of a playlist is cut into stretches at its discontinuities and written out
 * again, one stretch at a time, as a list that stands by itself. The constructor reads the text,
 * GoOnFrom then ties the stretch numbers to those of an earlier list, and TextOf writes a stretch
 * from a given segment number on. KeepVariant works on the text of a master playlist. StretchTimes
 * finds what to add to the times of a stretch so that it follows the one before.
 */
#include <gtest/gtest.h>

#include "family/decoder/SegmentFilm.h"
#include "family/decoder/SegmentList.h"

namespace nolvaret {
namespace {

// Two encoders, each with its header, and a key from the second segment on.
constexpr const char* kList =
    "#EXTM3U\n#EXT-X-TARGETDURATION:2\n#EXT-X-MEDIA-SEQUENCE:7\n#EXT-X-MAP:URI=\"a.mp4\"\n#EXTINF:2,\n7.m4s\n"
    "#EXT-X-KEY:METHOD=AES-128,URI=\"k\"\n#EXTINF:2,\n8.m4s\n#EXTINF:2,\n9.m4s\n"
    "#EXT-X-DISCONTINUITY\n#EXT-X-MAP:URI=\"b.mp4\"\n#EXTINF:1,\n10.m4s\n";

TEST(SegmentList, EachStretchIsAListOfItsOwn) {
    const SegmentList list(kList);
    const std::string head = "#EXTM3U\n#EXT-X-TARGETDURATION:2\n", key = "#EXT-X-KEY:METHOD=AES-128,URI=\"k\"\n";
    // Segment 9 is asked for, so 7 and 8 are gone, but the header and the key that were given
    // before them are written again. The end mark is there because a discontinuity has closed this
    // stretch.
    EXPECT_EQ(list.TextOf(0, 9), head + "#EXT-X-MEDIA-SEQUENCE:9\n#EXT-X-MAP:URI=\"a.mp4\"\n" + key +
                                     "#EXTINF:2,\n9.m4s\n#EXT-X-ENDLIST\n");
    EXPECT_EQ(list.TextOf(1, 0), head + "#EXT-X-MEDIA-SEQUENCE:10\n#EXT-X-MAP:URI=\"a.mp4\"\n" + key +
                                     "#EXT-X-MAP:URI=\"b.mp4\"\n#EXTINF:1,\n10.m4s\n");
    // No such stretch yet: the list is empty, counts from 11, the number behind the last segment,
    // and has no end mark.
    EXPECT_EQ(list.TextOf(2, 0), head + "#EXT-X-MEDIA-SEQUENCE:11\n");
}

TEST(SegmentList, APartOfAFileTellsWhereItBegins) {
    const SegmentList list(
        "#EXTM3U\n#EXTINF:1,\n#EXT-X-BYTERANGE:100@50\nall.ts\n"
        "#EXTINF:1,\n#EXT-X-BYTERANGE:70\nall.ts\n");
    // The first part covers bytes 50 to 149, so the second, which gives no place of its own,
    // begins at 150.
    EXPECT_NE(list.TextOf(0, 1).find("#EXT-X-BYTERANGE:70@150"), std::string::npos);
}

// Else a live stream would seem to have stopped at once.
TEST(SegmentList, SegmentsWithoutALengthAreAsLongAsTheyMayBe) {
    const std::string head = "#EXTM3U\n#EXT-X-TARGETDURATION:4\n#EXT-X-MEDIA-SEQUENCE:7\n";
    const SegmentList list(head + "#EXTINF:0,\n7.ts\n#EXTINF:0.000,\n8.ts\n");
    EXPECT_EQ(list.segments[1].start, 4 * kSecond);
    EXPECT_EQ(list.segments[1].duration, 4 * kSecond);
    EXPECT_EQ(list.TextOf(0, 8), head.substr(0, head.size() - 2) + "8\n#EXTINF:4.000000,\n8.ts\n");
}

// A live playlist that leaves out old segments may count from there. So does an encoder that begins anew.
TEST(SegmentList, StretchesKeepTheirNumbers) {
    const auto numbersOf = [](const SegmentList& list) {
        std::vector<int> numbers;
        for (const auto& segment : list.segments) numbers.push_back(segment.stretch);
        return numbers;
    };
    const std::string one = "#EXTINF:1,\na.ts\n", other = "#EXT-X-DISCONTINUITY\n" + one;
    const SegmentList before("#EXTM3U\n#EXT-X-MEDIA-SEQUENCE:5\n" + one + other + one + other);
    EXPECT_EQ(numbersOf(before), (std::vector{0, 1, 1, 2}));
    const struct {
        std::string list;
        bool beginsAnew;
        std::vector<int> numbers;
    } cases[] = {
        {"#EXT-X-MEDIA-SEQUENCE:7\n" + one + other + other, false, {1, 2, 3}},
        {"#EXT-X-MEDIA-SEQUENCE:4\n" + one + one + other, false, {0, 0, 1}},
        {"#EXT-X-MEDIA-SEQUENCE:20\n" + one + other, false, {2, 3}},
        {"#EXT-X-MEDIA-SEQUENCE:20\n#EXT-X-DISCONTINUITY-SEQUENCE:6\n" + one, false, {6}},
        {"#EXT-X-MEDIA-SEQUENCE:0\n" + one + other, true, {3, 4}},
    };
    for (const auto& test : cases) {
        SegmentList list("#EXTM3U\n" + test.list);
        // Segments are matched by number: before has 5 to 8 in the stretches 0 1 1 2, so a list
        // from 7 on begins in stretch 1. Behind its end the last number, 2, goes on, unless the
        // encoder begins anew, which makes it 3. A number given in the list itself wins.
        list.GoOnFrom(before, test.beginsAnew);
        EXPECT_EQ(numbersOf(list), test.numbers) << test.list;
    }
}

TEST(SegmentList, OnlyOneVariantIsKept) {
    const std::string list =
        "#EXTM3U\n#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"lo\",URI=\"lo.m3u8\"\n"
        "#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"hi\",URI=\"hi.m3u8\"\n"
        "#EXT-X-STREAM-INF:BANDWIDTH=1,AUDIO=\"lo\"\n1.m3u8\n#EXT-X-STREAM-INF:BANDWIDTH=2,AUDIO=\"hi\"\n2.m3u8\n";
    EXPECT_EQ(KeepVariant(list, -1), list);
    // Variants count from 0. The audio group of the one left out goes with it.
    EXPECT_EQ(KeepVariant(list, 1),
              "#EXTM3U\n#EXT-X-MEDIA:TYPE=AUDIO,GROUP-ID=\"hi\",URI=\"hi.m3u8\"\n"
              "#EXT-X-STREAM-INF:BANDWIDTH=2,AUDIO=\"hi\"\n2.m3u8\n\n");
}

TEST(StretchTimes, RunOn) {
    StretchTimes times;
    EXPECT_EQ(times.OffsetOf(0, 3 * kSecond, 0), 0);
    times.end = 10 * kSecond;
    EXPECT_EQ(times.OffsetOf(1, 10 * kSecond + kMillisecond, 0), 0);    // its own times do
    EXPECT_EQ(times.OffsetOf(2, 0, 0), 10 * kSecond);
    times.end.reset();
    EXPECT_EQ(times.OffsetOf(3, 0, 15 * kSecond), 15 * kSecond);    // about, behind a seek
    times.end = 16 * kSecond;
    EXPECT_EQ(times.OffsetOf(3, 0, 15 * kSecond), 16 * kSecond);
    // Stretch 2 has its offset from before and keeps it, whatever the new guess. That of 3 was a
    // guess, so a known end could replace it.
    EXPECT_EQ(times.OffsetOf(2, 0, 90 * kSecond), 10 * kSecond);
}

}    // namespace
}    // namespace nolvaret
