// What a client can see of a list's output beside the pictures and sound of its films.
#include "tests/playlist/KeptFrames.h"

namespace nolvaret {
namespace {

// Only a frame that is converted keeps a record of levels.
TEST(ListOutput, ShowsNoLevelsWhileItsSoundIsSwitchedOff) {
    // Switching the sound off must leave no audio bytes in either round. The round that converts
    // still has its record filled in, the other keeps its zeros.
    for (bool converts : {false, true}) {
        KeepingList list;
        // The -1 channels are what switches the sound off. The rate and the bits beside it are
        // ordinary values.
        const Z_AUD_PROPS off{-1, 48000, 16, 0};
        ASSERT_EQ(list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &off), S_OK);
        // Mirroring changes the picture, so the list can't pass the frame on as it came and has to
        // convert it.
        if (converts) list.Set("object::mirror", "horz");
        list.Add(MakeSteadyClip(10));
        const KeptFrame last = list.PlayToEnd().back();
        const Z_AUDIO_LOUDNESS& levels = last.props.ancData.audOutput;
        EXPECT_EQ(last.audioBytes, 0) << converts;
        // A converted frame tells of two silent channels at -100, although it carries no sound. An
        // RMS of 0 in the other round is an untouched field and not a loud signal, so a reader has
        // to look at nValidChannels first.
        EXPECT_EQ(levels.nValidChannels, converts ? 2 : 0);
        EXPECT_EQ(levels.arrRMS[1], converts ? -100 : 0);
    }
}

// That rate counts only for an item that converts its frames itself.
TEST(ListOutput, AStillWithARateOfItsOwnGivesAllItsFrames) {
    // When nested, the still lies in an inner list and the rate is set on the item that holds that
    // list, so both ways of passing a rate down are covered.
    for (bool isNested : {false, true})
        for (double rate : {4.0, 0.25, 100.0, -1.0}) {
            SCOPED_TRACE(testing::Message() << rate << (isNested ? ", nested" : ""));
            KeepingList list, nested;
            const std::string still = "duration=0.4 video_format=PAL img.tone=1000";
            ComPtr<IZItem> item;
            if (isNested) {
                nested.Add("red", still);
                list.playlist->PlaylistAdd(nested.playlist.Get(), u"", u"", nullptr, item.Put());
            } else {
                item = list.Add("red", still);
            }
            ASSERT_EQ(item.As<IZFile>()->FileRateSet(rate), S_OK);
            const std::vector<KeptFrame> frames = list.PlayToEnd();
            // PAL has 25 frames a second, so 0.4 s are 10 frames at any of the rates. Were the
            // rate applied, 0.25 would stretch them to 40 and 100 would leave hardly one.
            EXPECT_THAT(frames, testing::SizeIs(10));
            for (const KeptFrame& frame : frames) {
                EXPECT_EQ(frame.time.rtEndTime - frame.time.rtStartTime, kSecond / 25);
                // Samples() counts the samples of all channels together, hence the division. One
                // frame at 48000 Hz lasts 48000 / 25 = 1920 samples.
                EXPECT_EQ(frame.Samples().size() / frame.props.audProps.nChannels, 1920);
            }
        }
}

// The first fields are bright.
std::string MakeInterlacedClip() {
    // The filter paints odd rows with a luma of 100 and even rows with 200 on neutral chroma. Even
    // rows make up the top field, and "-top 1" sends that one first. The tests below tell the
    // fields apart by these two values, so they have to change together with them.
    return MakeClip({.name = "fields.mov",
                     .frames = 10,
                     .width = 64,
                     .height = 48,
                     .video = "-vf \"geq=lum='if(mod(Y,2),100,200)':cb=128:cr=128\" -c:v mpeg2video -b:v 20M "
                              "-flags +ildct+ilme -top 1"});
}

// Each field becomes a picture of its own here, so the brightness of successive pictures shows the
// order in which the fields were taken. An empty order leaves the film's own in force.
TEST(ListOutput, FieldsRunBackwardsAlsoWhereTheClientKnowsTheirOrder) {
    for (const char16_t* order : {u"", u"top", u"bottom"})
        for (double rate : {1, -1}) {
            KeepingList list;
            // Progressive at 50 a second gives every field room for its own picture. The fixed
            // size and UYVY make a row 64 * 2 = 128 bytes, on which the index into the picture
            // below relies.
            const Z_VID_PROPS video{eZVF_Custom, eZFCC_UYVY, 64,   48,           0,        eZI_Progressive,
                                    4,           3,          50.0, eZST_Default, eZ3D_None};
            list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &video);
            list.Add(MakeInterlacedClip()).As<IZProps>()->PropsSet(u"file::interlace", order);
            list.file->FileRateSet(rate);
            const std::vector<KeptFrame> frames = list.PlayToEnd();
            // The clip has ten frames, so more than ten pictures are needed to show that fields
            // were separated. The check also keeps the loop below inside the vector.
            ASSERT_GT(frames.size(), 10);
            // Playing backwards and naming the bottom field first each swap the order, and both
            // together restore it: at rate -1 with "bottom" the bright field leads again. The
            // u16string makes this a comparison of text and not of pointers.
            const bool isBrightFirst = (rate > 0) != (order == std::u16string(u"bottom"));
            // Byte 33 of row 24 is a luma byte, as UYVY has luma at the odd places. With the
            // bright field first, picture 0 gives 0 == 1, which is false, and so 200.
            for (int i = 0; i < 10; ++i)
                EXPECT_NEAR(frames[i].video[24 * 128 + 33], i % 2 == isBrightFirst ? 100 : 200, 4)
                    << ToUtf8(order) << " at " << rate << ", " << i;
        }
}

// Both fields stay in each picture, where the list converts the film and where that does so itself.
TEST(ListOutput, AFilmThatTheClientKnowsToBeProgressiveStaysWhole) {
    // The clip is stored with fields, but the client calls it progressive, and that word has to
    // win whoever does the conversion.
    for (const char16_t* isConverted : {u"false", u"true"}) {
        KeepingList list;
        const Z_VID_PROPS video{eZVF_Custom, eZFCC_UYVY, 64,   48,           0,        eZI_Progressive,
                                4,           3,          50.0, eZST_Default, eZ3D_None};
        const ComPtr<IZItem> item = list.Add(MakeInterlacedClip());
        // List and item get the same format, so that the rows and the number of pictures checked
        // below hold for both rounds.
        for (const auto& format : {list.playlist.As<IZFormat>(), item.As<IZFormat>()})
            format->FormatVideoSet(eZFT_Convert, &video);
        item.As<IZProps>()->PropsSet(u"object::internal.convert_frame", isConverted);
        item.As<IZProps>()->PropsSet(u"file::interlace", u"progressive");
        const std::vector<KeptFrame> frames = list.PlayToEnd();
        // Ten frames shown at 50 a second have to be repeated, not split, to fill twenty pictures.
        ASSERT_GE(frames.size(), 20);
        for (const KeptFrame& frame : frames) {
            // Row 24 belongs to the bright field and row 25 to the dark one. Separated or blended
            // fields would bring the two rows close to each other.
            EXPECT_NEAR(frame.video[24 * 128 + 33], 200, 4) << ToUtf8(isConverted);
            EXPECT_NEAR(frame.video[25 * 128 + 33], 100, 4) << ToUtf8(isConverted);
        }
    }
}

// The clip has its top field first, so one inversion gives eZI_Field2First. If list and item both
// applied the correction, the second would undo the first and the frames would report the clip's
// own order again.
TEST(ListOutput, TurnsTheOrderOfFieldsRoundOnce) {
    for (bool isList : {false, true}) {
        KeepingList list;
        const ComPtr<IZItem> item = list.Add(MakeInterlacedClip());
        Z_VID_PROPS correction{};
        correction.eInterlace = eZI_Inverse;
        (isList ? list.playlist.As<IZFormat>() : item.As<IZFormat>())->FormatVideoSet(eZFT_Override, &correction);
        for (const KeptFrame& frame : list.PlayToEnd())
            EXPECT_EQ(frame.props.vidProps.eInterlace, eZI_Field2First) << isList;
    }
}

// The state reads as stopped as soon as the timed stop has begun, and the second value tells how
// much of its time is left.
TEST(ListOutput, TellsWhatIsLeftOfATimedStop) {
    TestList list;
    list.playlist->PlaylistBackgroundSet(nullptr, u"black", nullptr, nullptr);
    list.Add("red");
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
    list.file->FilePlayStop(1e6);
    // Frames go on coming during the stop. Ten more of them make sure that some of the time has
    // run off, since the remainder has to be strictly below 1e6, while the stop is far too long to
    // end during the test.
    list.record.WaitForFrames(list.record.Frames().size() + 10);
    eZState state = eZS_Closed;
    double remaining = 0;
    EXPECT_EQ(list.file->FileStateGet(&state, &remaining), S_OK);
    EXPECT_EQ(state, eZS_Stopped);
    EXPECT_THAT(remaining, testing::AllOf(testing::Gt(9e5), testing::Lt(1e6)));
}

}    // namespace
}    // namespace nolvaret
