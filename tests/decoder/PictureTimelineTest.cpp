// What is shown where a film has no more pictures.
#include <gtest/gtest.h>

#include "family/decoder/PictureTimeline.h"

namespace nolvaret {
namespace {

constexpr int64_t kPicture = kSecond / 25;

MediaStream MakeStream() {
    MediaStream stream;
    stream.rate = {25, 1};
    stream.timeBase = kRefTimeBase;
    return stream;
}

// The last of three pictures starts at two pictures and then stands on in pieces; the first piece
// given is the one that holds the wanted time. Half a second is 12.5 pictures, so it is piece 12.
// With keys only, a piece lasts a second: they start at 0.08, 1.08 and 2.08, and 2.5 lies in the
// third.
TEST(PictureTimeline, TheLastPictureStandsInPieces) {
    const MediaStream stream = MakeStream();
    struct {
        int64_t wanted;    // no time: it plays on
        bool keysOnly;
        int64_t end, start, length;
    } cases[] = {{kNoTime, false, kSecond, 2 * kPicture, kPicture},
                 {kSecond / 2, false, kSecond, 12 * kPicture, kPicture},
                 {5 * kSecond, false, kSecond, 24 * kPicture, kPicture},    // behind the end: its last one
                 {5 * kSecond / 2, true, 9 * kSecond, 2 * kPicture + 2 * kSecond, kSecond}};
    for (const auto& c : cases) {
        SCOPED_TRACE(c.wanted);
        PictureTimeline timeline;
        timeline.Open(&stream);
        timeline.Restart(c.wanted, c.keysOnly);
        const PicturePtr last = MakePicture();
        Span span;
        for (int64_t i = 0; i < 3; ++i) {
            timeline.Put({i < 2 ? MakePicture() : last, i * kPicture}, 0);
            // Takes all that is ready, so that what GivePiece hands out below is the standing
            // picture and nothing older.
            while (timeline.Next(&span)) {
            }
        }
        timeline.LetLastStand(0);
        timeline.PassPieces(c.end);
        timeline.GivePiece(&span);
        EXPECT_EQ(span.picture, last);
        EXPECT_EQ(span.start, c.start);
        EXPECT_EQ(span.end - span.start, c.length);
        timeline.GivePiece(&span);
        EXPECT_EQ(span.start, c.start + c.length);
        EXPECT_TRUE(span.isRepeat);
    }
}

}    // namespace
}    // namespace nolvaret
