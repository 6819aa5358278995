// What an item's picture goes through on its way into the list's format.
#include "tests/playlist/ListTools.h"
#include "tests/video/TestPicture.h"
#include "video/FrameContent.h"

using namespace nolvaret;

namespace {

// A bitmap file of four coloured quarters.
std::string QuartersFile() {
    TestPicture picture(eZFCC_RGB24, 64, 64);
    PaintQuarters(picture.View());
    std::string file = "BM";
    // Thirteen 32-bit words behind the two letters make 2 + 13 * 4 = 54 bytes, which is why 54 is
    // also the offset of the pixels. The first word is the whole size, 54 + 12288 = 12342. The
    // seventh packs two 16-bit fields, 1 plane and 24 bits. A row has 64 * 3 = 192 bytes, a
    // multiple of 4, so it needs no padding.
    for (uint32_t number : {54u + 64 * 64 * 3, 0u, 54u, 40u, 64u, 64u, 1u | 24u << 16, 0u, 0u, 0u, 0u, 0u, 0u})
        file.append(reinterpret_cast<const char*>(&number), 4);
    file.append(picture.bytes.begin(), picture.bytes.end());
    return MakeFile("quarters.bmp", file);
}

// Reads a frame back as four letters, one for each quarter. A frame whose content can't be read
// gives "nothing", so the comparison in the test fails with a word that tells why.
std::string Shown(IZFrame* frame) {
    FrameContent content;
    if (FAILED(content.Read(QueryFor<IZFFrame_I>(frame).Get()))) return "nothing";
    TestPicture copy(content.props.vidProps);
    ConvertImage(MakeImageView(content.props.vidProps, content.video), copy.View());
    return Quarters(copy);
}

}    // namespace

TEST(PlaylistPicture, ItemAndListCropAndMirror) {
    // The letters go row by row: "RGBW" is red and green above blue and white. A mirror "horz"
    // swaps within the rows and gives "GRWB". A crop of "0,0,50%,0" takes the right half away, and
    // what is left, red above blue, fills the picture as "RRBB". The same mirror on item and list,
    // or a turn right and then left, cancel each other.
    struct {
        const char *option, *ofItem, *ofList, *seen;
    } cases[] = {
        {"object::mirror", "", "", "RGBW"},          {"object::mirror", "horz", "", "GRWB"},
        {"object::mirror", "", "vert", "BWRG"},      {"object::mirror", "horz", "horz", "RGBW"},
        {"object::crop", "0,0,50%,0", "", "RRBB"},   {"object::crop", "", "0,50%,0,0", "BWBW"},
        {"object::rotate", "right", "left", "RGBW"},
    };
    const std::string path = QuartersFile();
    for (const auto& c : cases) {
        TestList list;
        list.Set("loop", "false");
        Z_VID_PROPS format{};
        format.eVideoFormat = eZVF_PAL;
        // The file is square and the format is not. With its shape ignored it fills the whole
        // picture, so the quarters of the file are also the quarters of what is seen.
        format.eScaleType = eZST_IgnoreAR;
        ASSERT_EQ(list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format), S_OK);
        list.Set(c.option, c.ofList);
        list.Add(path, "out=0.2").As<IZProps>()->PropsSet(BStr(c.option), BStr(c.ofItem));
        std::string seen;
        list.Watch([&](IZFrame* frame) {
            // Frames of the background come while the list is stopped and must not overwrite the
            // result. What remains in the end is the last frame of the item.
            if (list.State() > eZS_Stopped) seen = Shown(frame);
        });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        // The watcher writes into a local string that is destroyed before the list is. So the list
        // is closed first, and then the string is compared.
        list.Close();
        EXPECT_EQ(seen, c.seen) << c.option << " " << c.ofItem << ", " << c.ofList;
    }
}

TEST(PlaylistPicture, StillsLastAsLongAsAskedForInAnyFormat) {
    // The last one is not what its name says, and goes to the decoder.
    const std::string decoded = MakeFile("still.png", "P6\n2 2\n255\n" + std::string(12, 'x'));
    for (const std::string& still : {std::string("red"), std::string("colorbars-ntsc"), QuartersFile(), decoded}) {
        TestList list;
        list.Set("object::background", "");    // whose frames may come before and behind
        list.Set("loop", "false");
        Z_VID_PROPS format{};
        format.eVideoFormat = eZVF_PAL;
        list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
        list.Add(still, "duration=2");
        list.record.Forget();
        ASSERT_EQ(list.Start(), S_OK);
        // The format changes twice while the still is on air, to 160 x 90 after ten frames and to
        // 320 x 180 after twenty. The rate stays at 25, so the two seconds must still give 50
        // frames in unbroken time.
        for (int shown : {10, 20}) {
            list.record.WaitForFrames(shown);
            format.eVideoFormat = eZVF_Custom;
            format.nWidth = 16 * shown, format.nHeight = 9 * shown, format.dblRate = 25;
            list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
        }
        list.record.WaitForEvent("EOF");
        const auto frames = list.FramesFrom("start", "EOF");
        ASSERT_EQ(frames.size(), 50u) << still;
        for (int i = 0; i < 50; ++i) {
            EXPECT_NEAR(frames[i].start, 0.04 * i, 1e-6) << still;
            // The flags are compared as a whole, so a repeat marked as a pause, or a second break
            // where the format changes, would fail too. The factor 1U gives the three branches one
            // unsigned type.
            EXPECT_EQ(frames[i].flags, i == 0 ? 1U * eZFF_Break : i == 49 ? 1U * eZFF_Last : 0U) << still << i;
        }
    }
}

// Of its last picture.
Z_VID_PROPS PlayedFormat(TestList& list) {
    // Each frame on air overwrites this, so the last one counts. It is a local that the watcher
    // refers to, hence the list is closed before the function returns.
    Z_AV_PROPS shown{};
    list.Watch([&](IZFrame* frame) {
        if (list.State() > eZS_Stopped) frame->FrameAVPropsGet(&shown);
    });
    EXPECT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOF");
    list.Close();
    return shown.vidProps;
}

TEST(PlaylistPicture, AFilmForBothEyesShowsTheLeftOneInAListOfFlatPictures) {
    // The numbers tell the eyes apart: the left film has 0 to 4, the right one begins at 2000.
    const std::string left = MakeClip({.frames = 5}), right = MakeClip({.frames = 5, .firstNumber = 2000});
    for (const bool isFlat : {true, false}) {
        TestList list;
        list.Set("loop", "false");
        Z_VID_PROPS format{};
        format.eVideoFormat = eZVF_PAL;
        // Without a format the list hands on the pair of pictures side by side, and with a flat
        // one it has to choose one eye.
        list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, isFlat ? &format : nullptr);
        list.Add(left, "right_eye_video='" + right + "'");
        int shown = 0;
        list.Watch([&](IZFrame* frame) {
            Z_AV_PROPS props{};
            frame->FrameAVPropsGet(&props);
            if (list.State() <= eZS_Stopped) return;
            ++shown;
            EXPECT_EQ(props.vidProps.e3DFormat, isFlat ? eZ3D_None : eZ3D_FullSideBySide);
        });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        list.Close();
        EXPECT_EQ(shown, 5);
        if (!isFlat) continue;
        const std::vector<Record::Entry> frames = list.record.Frames();
        for (int number = 0; number < 5; ++number) EXPECT_EQ(frames[number].number, number);
    }
}

TEST(PlaylistPicture, ATurnedItemIsAsHighAsItWasWide) {
    TestList list;
    list.Add("colorbars-pal", "out=1").As<IZProps>()->PropsSet(u"object::rotate", u"right");
    const Z_VID_PROPS shown = PlayedFormat(list);
    EXPECT_EQ(shown.nWidth, 576);
    EXPECT_EQ(std::abs(shown.nHeight), 720);
    // Width to height was 4:3 and is 3:4 after the turn, that is X * 4 == Y * 3. The sign of the
    // height isn't looked at.
    EXPECT_EQ(shown.nAspectX * 4, shown.nAspectY * 3);
}

// Of a film that has that size already.
TEST(PlaylistPicture, ACroppedListKeepsItsSizeAlsoWithoutAPixelFormat) {
    TestList list;
    Z_VID_PROPS format{};
    // Size is set and the rest stays zero. As the film is 64 x 48 already, the crop is the one
    // thing here that calls for work on the picture, and its result must be brought back to 64 x
    // 48.
    format.nWidth = 64;
    format.nHeight = 48;
    ASSERT_EQ(list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format), S_OK);
    list.Set("object::crop", "8,4,0,0");
    list.Add(MakeClip({.frames = 5, .width = 64, .height = 48}));
    const Z_VID_PROPS shown = PlayedFormat(list);
    EXPECT_EQ(shown.nWidth, 64);
    EXPECT_EQ(std::abs(shown.nHeight), 48);
}

// A narrow white picture in a wide one.
TEST(PlaylistPicture, ATurnedItemSuitsAFormatThatComesInAPause) {
    TestList list;
    list.Add(MakeClip(
                 {.name = "white.mkv", .frames = 50, .width = 64, .height = 48, .video = "-vf lutyuv=y=200 -c:v ffv1"}))
        .As<IZProps>()
        ->PropsSet(u"object::rotate", u"right");
    std::atomic<int> wide{0}, corner{0};
    list.Watch([&](IZFrame* frame) {
        FrameContent content;
        content.Read(QueryFor<IZFFrame_I>(frame).Get());
        if (content.props.vidProps.nWidth != 1280) return;
        // Stored before the count goes up, so whoever sees five wide frames also sees a corner
        // that was read from one. The value 16 is video black, while the film's luma is 200: the
        // turned picture leaves the corner free.
        corner = content.video[1];
        ++wide;
    });
    ASSERT_EQ(list.Start(), S_OK);
    // In the pause no new picture of the film comes, so the five wide frames below have to be made
    // from the one that is held.
    list.file->FilePlayPause(0);
    list.record.WaitForFrames(3);
    Z_VID_PROPS format{};
    format.eVideoFormat = eZVF_HD720_50p;
    ASSERT_EQ(list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format), S_OK);
    while (wide < 5) std::this_thread::yield();
    EXPECT_EQ(corner, 16);
    list.Close();
}
