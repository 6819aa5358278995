/*
 * Checks what conversion does to a picture and to the data that travels with it. The picture tests
 * hand a frame from Source straight to MakeOutputPicture() and look at the id, format and bytes
 * that come back. One caption test drives CaptionQueue by itself; the other tests of captions,
 * cues and tags send marked frames through a whole Player and gather the marks from what it sent.
 * Those set active_frc to 0, and most read with WaitFor(0), so they count on the output being
 * there when Put() returns.
 */
#include <cstdlib>

#include "foundation/DataTag.h"
#include "foundation/FrameAttachments.h"
#include "foundation/RefTime.h"
#include "output/CaptionQueue.h"
#include "output/ConverterPicture.h"
#include "tests/output/ConvertTools.h"

namespace nolvaret::convert {
namespace {

using Kind = FramePlanner::Picture;

// An equal id before and after shows that the pixels were passed on and not made anew.
int64_t IdOf(const ComPtr<IZFFrame_I>& frame) {
    int64_t id = 0;
    frame->FrameVideoIdGet_I(&id);
    return id;
}

Z_VID_PROPS With(Z_VID_PROPS video, eZFCC format) {
    video.fccType = format;
    return video;
}

// HDYC has the byte order of UYVY but always means HD colours. So the pixels can be kept at
// 1280x720, where UYVY means the same colours, but not at 64x32.
TEST(ConverterPicture, OnlyPixelsThatDontFitAreConverted) {
    const Z_VID_PROPS progressive = Video(50), fields = Video(25, eZI_Field1First);
    PictureOptions mirrored;
    mirrored.mirror = Mirror::LeftRight;
    struct {
        const char* name;
        Z_VID_PROPS source, output;
        PictureOptions options;
        bool isKept;
    } cases[] = {
        {"another rate", progressive, Video(25), {}, true},
        {"into fields", progressive, fields, {}, true},
        {"another name that means other colours", progressive, With(Video(25), eZFCC_HDYC), {}, false},
        {"another name of the same bytes",
         Video(50, eZI_Progressive, 1280, 720),
         With(Video(25, eZI_Progressive, 1280, 720), eZFCC_HDYC),
         {},
         true},
        {"without fields", fields, Video(25), {}, false},
        {"another pixel format", progressive, With(Video(50), eZFCC_YUY2), {}, false},
        {"another size", progressive, Video(50, eZI_Progressive, 128, 64), {}, false},
        {"mirrored", progressive, progressive, mirrored, false},
    };
    for (auto& c : cases) {
        SCOPED_TRACE(c.name);
        const ComPtr<IZFFrame_I> frame = Source(c.source).Next();
        OutputPicture picture;
        ASSERT_EQ(MakeOutputPicture({Kind::Whole, frame, {}}, c.output, true, c.options, &picture), S_OK);
        EXPECT_EQ(IdOf(picture.frame) == IdOf(frame), c.isKept);
        // The format must be that of the output even where the pixels were kept, since only the
        // description changes then.
        EXPECT_EQ(picture.format.fccType, c.output.fccType);
        EXPECT_EQ(picture.format.nWidth, c.output.nWidth);
        EXPECT_EQ(picture.format.eInterlace, c.output.eInterlace);
    }
}

TEST(ConverterPicture, ACutOrTurnedPictureIsScaledOnlyToAFormatThatWasAskedFor) {
    const ComPtr<IZFFrame_I> frame = Source(Video(25)).Next();
    PictureOptions options;
    // The cut takes a quarter off each side: 64 - 2 * 16 = 32 wide and 32 - 2 * 8 = 16 high.
    options.crop = "25%";
    OutputPicture picture;
    ASSERT_EQ(MakeOutputPicture({Kind::Whole, frame, {}}, Video(25), false, options, &picture), S_OK);
    EXPECT_EQ(picture.format.nWidth, 32);
    EXPECT_EQ(picture.format.nHeight, 16);
    EXPECT_EQ(picture.format.eVideoFormat, eZVF_Custom);
    // The same cut, but now the format was asked for (the third argument), so the rest is scaled
    // back up to 64x32.
    ASSERT_EQ(MakeOutputPicture({Kind::Whole, frame, {}}, Video(25), true, options, &picture), S_OK);
    EXPECT_EQ(picture.format.nWidth, 64);
    EXPECT_EQ(picture.format.nHeight, 32);

    options = {};
    options.rotate = QuarterTurn::Right;
    ASSERT_EQ(MakeOutputPicture({Kind::Whole, frame, {}}, Video(25), false, options, &picture), S_OK);
    EXPECT_EQ(picture.format.nWidth, 32);
    EXPECT_EQ(picture.format.nHeight, 64);
    // The aspect ratio turns with the picture: 16:9 becomes 9:16.
    EXPECT_EQ(picture.format.nAspectX, 9);
}

TEST(ConverterPicture, FieldsGoOutWithHalfTheRowsIfAskedFor) {
    const ComPtr<IZFFrame_I> frame = Source(Video(25, eZI_Field1First)).Next();
    PictureOptions options;
    options.scalingQuality = -1;
    OutputPicture picture;
    ASSERT_EQ(MakeOutputPicture({Kind::SecondField, frame, {}}, Video(50), true, options, &picture), S_OK);
    // One field has 16 of the 32 rows. The sign of the height is left open.
    EXPECT_EQ(std::abs(picture.format.nHeight), 16);
    EXPECT_EQ(FrameVideoRefState(picture.frame.Get()), VideoRef::SecondField);

    // Their pixels still become what the record says.
    ASSERT_EQ(MakeOutputPicture({Kind::FirstField, frame, {}}, With(Video(50), eZFCC_YUY2), true, options, &picture),
              S_OK);
    uint8_t* pixels = nullptr;
    picture.frame->FrameVideoGetBytes(nullptr, &pixels);
    // YUY2 begins with brightness, and picture 0 has 20. Bytes left as UYVY would give 128 here.
    EXPECT_EQ(pixels[0], 20);
    EXPECT_EQ(picture.format.fccType, eZFCC_YUY2);
}

// A "C608" tag from its four bytes.
ComPtr<IZFFrame_I> WithCaptions(Source& source, std::array<uint8_t, 4> bytes) {
    ComPtr<IZFFrame_I> frame = source.Next();
    frame->FrameDataSet(DataTag("C608"), 4, bytes.data());
    return frame;
}

// Drops the top bit, which is parity in these captions, so the filler 0x80 becomes a zero byte.
// Zeros stay in the string and count in its length; a frame without the tag gives an empty string.
std::string CaptionsOf(IZFFrame_I* frame) {
    int32_t size = 0;
    const uint8_t* data = nullptr;
    std::string text;
    if (SUCCEEDED(frame->FrameDataGet(DataTag("C608"), &size, &data)))
        for (int i = 0; i < size; ++i) text += char(data[i] & 0x7F);
    return text;
}

TEST(ConverterCaptions, EachComesOnceWhateverTheRate) {
    for (double rate : {12.5, 25.0, 50.0}) {
        SCOPED_TRACE(rate);
        auto player = MakeObject<Player>();
        player->tree.Set("active_frc", 0);
        player->Want(Video(rate, eZI_Progressive, 128, 64));
        Source source(Video(25));
        for (uint8_t letter = 'a'; letter < 'i'; ++letter)
            player->Put(WithCaptions(source, {letter, letter, 0x80, 0x80}).Get());
        std::string seen;
        // The letter is sent twice in its pair, so one is enough. A frame without captions must
        // have no tag at all: a filler pair would add a zero byte to seen and fail the comparison.
        for (const Sent& sent : player->WaitFor(0)) seen += CaptionsOf(sent.frame.Get()).substr(0, 1);
        EXPECT_EQ(seen, std::string("abcdefgh").substr(0, rate < 25 ? 4 : 8));    // the others still wait
    }
}

TEST(ConverterCaptions, WhatIsLeftEndsWithItsFilm) {
    for (const bool passesOn : {false, true}) {
        SCOPED_TRACE(passesOn);
        const Z_VID_PROPS wanted = Video(12.5, eZI_Progressive, 128, 64);
        auto player = MakeObject<Player>();
        player->tree.Set("active_frc", 0);
        player->Want(wanted);
        Source first(Video(25)), between(wanted), last(Video(25));
        // Eight inputs at 25 make four outputs at 12.5, and each output takes one entry, so four
        // of these are still queued when the film ends.
        for (int i = 0; i < 8; ++i) player->Put(WithCaptions(first, {'a', 'a', 0x80, 0x80}).Get());
        // This frame already has the wanted format and brings no captions of its own. The entries
        // still waiting must not go out with it.
        if (passesOn) player->Put(between.Next().Get());
        for (int i = 0; i < 8; ++i) player->Put(WithCaptions(last, {'b', 'b', 0x80, 0x80}).Get());
        std::string seen;
        for (const Sent& sent : player->WaitFor(0)) seen += CaptionsOf(sent.frame.Get()).substr(0, 1);
        // The first frame of the last film carries eZFF_Break. The four waiting entries go then,
        // and four of the new film's eight get out.
        EXPECT_EQ(seen, "aaaabbbb");
    }
}

// At 60 pictures a second each brings the pair of one field, and the other one is empty.
TEST(ConverterCaptions, ArriveWithTheirPictureAtEachRate) {
    for (double rate : {25.0, 30000.0 / 1001, 60000.0 / 1001}) {
        SCOPED_TRACE(rate);
        auto player = MakeObject<Player>();
        player->tree.Set("active_frc", 0);
        player->Want(Video(rate, eZI_Progressive, 128, 64));
        Source source(Video(60000.0 / 1001));
        std::string want;
        for (int i = 0; i < 600; ++i) {
            // Every 20 inputs bring one letter, in the first two of them: input 0 for the first
            // field and input 1 for the second. 600 inputs make 30 letters, a to z and then a to
            // d.
            const uint8_t letter = i % 20 < 2 ? 'a' + i / 20 % 26 : 0x80;
            if (i % 20 == 0) want += char(letter);
            const std::array<uint8_t, 2> first{i % 2 ? uint8_t(0x80) : letter}, second{i % 2 ? letter : uint8_t(0x80)};
            player->Put(WithCaptions(source, {first[0], 0x80, second[0], 0x80}).Get());
        }
        std::string fields[2];
        for (const Sent& sent : player->WaitFor(0)) {
            const std::string pairs = CaptionsOf(sent.frame.Get());
            for (int field : {0, 1}) {
                // at() throws if a frame has no tag, so here each output must carry all four
                // bytes, even if they are only filler.
                if (!pairs.at(2 * field)) continue;
                // The count of letters seen so far tells which one this is: letter 1 came with
                // input 20, at 20 * 1001 / 60000 = 0.334 s. It may go out up to 20 ms before that
                // or 60 ms after it.
                const double late = ToSeconds(sent.Start()) - 20 * fields[field].size() / (60000.0 / 1001);
                EXPECT_TRUE(late > -0.02 && late < 0.06) << late;
                fields[field] += pairs[2 * field];
            }
        }
        EXPECT_EQ(fields[0], want);
        EXPECT_EQ(fields[1], want);
    }
}

TEST(ConverterCaptions, AfterALossTheRestOfAPacketGoesToo) {
    CaptionQueue queue;
    Source source(Video(25));
    const auto push = [&](std::array<uint8_t, 4> bytes) { queue.Push(WithCaptions(source, bytes).Get()); };
    const auto take = [&] {
        const ComPtr<IZFFrame_I> frame = source.Next();
        queue.Take().Attach(frame.Get());
        return CaptionsOf(frame.Get());
    };
    EXPECT_EQ(take(), "");
    // These fill the queue, so the next entry is lost. Its second pair would have gone on with the
    // data begun by 0x01.
    for (int i = 0; i < 128; ++i) push({'a', 'a', 0x01, 'x'});
    push({0x80, 0x80, 'y', 'y'});    // there is no room for this
    // The escape ends after 01, because x is no hex digit. One entry stays in the queue.
    for (int i = 0; i < 127; ++i) EXPECT_EQ(take(), "aa\x01x");
    push({0x80, 0x80, 'z', 'z'});
    // The last entry keeps its first pair, but the second is now 0F 00 in place of 01 x. The
    // length is given because the text holds a zero byte.
    EXPECT_EQ(take(), std::string("aa\x0F\0", 4));
    push({'c', 'c', 0x15, 0x2C});    // captions of the second field begin
    push({'d', 'd', 'o', 'k'});
    // The z pair was part of what had lost its middle, so it never comes out. The pair 15 2C
    // starts something new, and from there the second field passes again.
    EXPECT_EQ(take(), "cc\x15,");
    EXPECT_EQ(take(), "ddok");
    EXPECT_EQ(take(), "");
}

// Another list that plays this one hears of them by these frames alone.
TEST(ConverterCues, EachGoesOutOnce) {
    // With no width or height Source makes no pixels; the rate still sets the length of each
    // frame.
    Z_VID_PROPS soundOnly{};
    soundOnly.dblRate = 25;
    struct {
        const char* name;
        Z_VID_PROPS source, output;
    } const cases[] = {
        {"pictures are left out", Video(25), Video(12.5)},
        {"only the size changes", Video(25), Video(25, eZI_Progressive, 128, 64)},
        {"pictures are repeated", Video(25), Video(50)},
        {"sound only", soundOnly, Video(25)},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.name);
        auto player = MakeObject<Player>();
        player->tree.Set("active_frc", 0);
        player->Want(c.output);
        // The second film has no cues. It is there to push out a cue that still waits after the
        // first one, and to show that none comes twice.
        for (const bool isNext : {false, true}) {
            Source film(c.source);
            for (char16_t place = '0'; place < '8'; ++place) {
                const ComPtr<IZFFrame_I> frame = film.Next();
                const char16_t cue[] = {place, 0};
                if (!isNext &&
                    (place == '2' || place == '3' || place == '7'))    // the last may come with the next film
                    for (const char16_t* name : kCueTexts) frame.As<IZFSideData>()->ZFStrSet(name, cue);
                player->Put(frame.Get());
            }
        }
        for (const char16_t* name : kCueTexts) {
            std::string seen;
            for (const Sent& sent : player->WaitFor(0)) {
                BStr cue;
                sent.frame.As<IZFSideData>()->ZFStrGet(name, cue.Put());
                seen += cue.Utf8();
            }
            // Joining the texts of all frames allows two cues to share a frame, as 2 and 3 may at
            // half the rate, but shows a lost, repeated or swapped one.
            EXPECT_EQ(seen, "237");
        }
    }
}

TEST(ConverterTags, PassAScaling) {
    auto player = MakeObject<Player>();
    player->tree.Set("active_frc", 0);
    player->Want(Video(25, eZI_Progressive, 128, 64));
    Source source(Video(25));
    // The order matters: the first frame ends at 400000, which is checked below, and the second
    // would end at 800000. The mask is just some object to attach.
    const ComPtr<IZFFrame_I> frame = source.Next(), mask = source.Next();
    const int64_t made = 5;
    frame->FrameDataSet(DataTag("crtm"), sizeof made, &made);
    SideObjSet(frame.Get(), "mask", mask.Get());
    player->Put(frame.Get());
    const Sent sent = player->WaitFor(1)[0];
    EXPECT_TRUE(SideDataGet(sent.frame.Get(), "crtm"));
    // The test never sets this tag. The converter adds it, with the time of the input frame.
    const SideData time = SideDataGet(sent.frame.Get(), "SRMT");
    ASSERT_EQ(time.size, int32_t(sizeof(Z_TIME)));
    EXPECT_EQ(reinterpret_cast<const Z_TIME*>(time.value)->rtEndTime, 400000);
    ComPtr<IUnknown> attached;
    QueryFor<IZFSideData>(sent.frame.Get())->ZFObjGet(u"mask", attached.Put(), true);
    // The very object must arrive, not a copy of it.
    EXPECT_TRUE(IsSameObject(attached.Get(), mask.Get()));
}

}    // namespace
}    // namespace nolvaret::convert
