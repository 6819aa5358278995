/*
 * Tests the format interface of an object as a client and as the frame path see it. Clients list,
 * set and read formats per type; the frame path hands in a frame's format and gets back the one
 * that should come out, after overrides and conversion. Both sides work on the same stored
 * formats, which is why the last test runs them at once. A small object with hooks stands in for a
 * real one, so that a test can refuse a format or see what the hook was given.
 */
#include <gtest/gtest.h>
#include <nolvaret/BStr.h>

#include <limits>
#include <thread>

#include "formats/IZFormatImpl.h"
#include "formats/VideoFormats.h"
#include "platform/com/Object.h"

namespace nolvaret {
namespace {

// The smallest object with formats.
class Player final : public ComObject<Player, IZFormatImpl> {
public:
    using Exposes = Interfaces<IZFormat>;
    // What both hooks answer. Setting it to false makes the object refuse a format that has
    // already passed the other checks.
    bool accepts = true;
    Z_VID_PROPS told{};

private:
    bool OnFormatVideoSet(eZFormatType, const Z_VID_PROPS& props) override {
        // Stored before the answer is given, so a refused format shows up here too.
        told = props;
        return accepts;
    }
    bool OnFormatAudioSet(eZFormatType, const Z_AUD_PROPS&) override { return accepts; }
};

// Outside the range from eZFT_Input to eZFT_Output, for calls that must fail.
constexpr auto kNoType = static_cast<eZFormatType>(4);

// Leaves size and rate at zero, as a client does that only names a format; the code under test has
// to fill them in.
Z_VID_PROPS Wish(eZVideoFormat format, eZFCC fcc = eZFCC_Default, eZScaleType scale = eZST_Default,
                 eZInterlace interlace = eZI_Default) {
    Z_VID_PROPS props{};
    props.eVideoFormat = format;
    props.fccType = fcc;
    props.eScaleType = scale;
    props.eInterlace = interlace;
    return props;
}

// Unlike Wish, this gives a complete record, as a real frame would carry.
Z_AV_PROPS FrameFormat(eZVideoFormat format) {
    Z_AV_PROPS props{};
    props.vidProps = MakeVideoProps(format);
    props.audProps = {2, 48000, 16, 0};
    return props;
}

class IZFormatTest : public testing::Test {
protected:
    ComPtr<Player> player = MakeObject<Player>();
    // Must stay below player, since members are initialised in the order they are declared and
    // this one is queried from it.
    ComPtr<IZFormat> format = QueryFor<IZFormat>(player.Get());

    Z_VID_PROPS Video(eZFormatType type) {
        Z_VID_PROPS props;
        // The result code is dropped here; tests that care about it call FormatVideoGet
        // themselves.
        format->FormatVideoGet(type, &props, nullptr, nullptr);
        return props;
    }
};

TEST_F(IZFormatTest, ListsHaveTheStandardFormats) {
    int32_t count = 0;
    // Relies on the types from eZFT_Input to eZFT_Output being consecutive numbers.
    for (int32_t type = eZFT_Input; type <= eZFT_Output; ++type) {
        EXPECT_EQ(format->FormatVideoGetCount(static_cast<eZFormatType>(type), &count), S_OK);
        EXPECT_EQ(count, 47);
        EXPECT_EQ(format->FormatAudioGetCount(static_cast<eZFormatType>(type), &count), S_OK);
        EXPECT_EQ(count, 191);
    }
    EXPECT_EQ(format->FormatVideoGetCount(kNoType, &count), E_INVALIDARG);
    EXPECT_EQ(format->FormatAudioGetCount(kNoType, &count), E_INVALIDARG);

    Z_VID_PROPS video;
    BStr name;
    EXPECT_EQ(format->FormatVideoGetByIndex(eZFT_Input, 4, &video, name.Put()), S_OK);
    EXPECT_EQ(video.eVideoFormat, eZVF_PAL);
    EXPECT_EQ(video.fccType, eZFCC_UYVY);
    EXPECT_EQ(video.nRowBytes, 1440);
    EXPECT_EQ(name.Utf8(), "PAL UYVY 720x576@25.00iT 4:3");
    // An index outside the video list gives S_FALSE, whereas the sound list below answers
    // E_INVALIDARG.
    EXPECT_EQ(format->FormatVideoGetByIndex(eZFT_Input, 47, &video, nullptr), S_FALSE);
    EXPECT_EQ(format->FormatVideoGetByIndex(eZFT_Input, -1, &video, nullptr), S_FALSE);

    // The sound list is one open entry, three blocks of 63 and "<None>": 1 + 3 * 63 + 1 = 191. The
    // blocks begin at 1, 64 and 127, for 16-bit, float and 32-bit samples.
    struct {
        int32_t index;
        Z_AUD_PROPS want;
        const char* name;
    } cases[] = {{0, {0, 0, 0, 0}, "<Auto/Not Specified>"},
                 {1, {2, 48000, 16, 0}, "48000 Hz, 2 Ch, 16-bit"},
                 {10, {2, 44100, 16, 0}, "44100 Hz, 2 Ch, 16-bit"},
                 {64, {2, 48000, -32, 0}, "48000 Hz, 2 Ch, 32-bit (float)"},
                 {127, {2, 48000, 32, 0}, "48000 Hz, 2 Ch, 32-bit"},
                 {189, {1, 8000, 32, 0}, "8000 Hz, 1 Ch, 32-bit"},
                 {190, {-1, 0, 0, 0}, "<None>"}};
    for (auto& c : cases) {
        Z_AUD_PROPS audio;
        EXPECT_EQ(format->FormatAudioGetByIndex(eZFT_Input, c.index, &audio, name.Put()), S_OK);
        EXPECT_EQ(name.Utf8(), c.name);
        EXPECT_EQ(audio.nChannels, c.want.nChannels) << c.index;
        EXPECT_EQ(audio.nBitsPerSample, c.want.nBitsPerSample) << c.index;
    }
    EXPECT_EQ(format->FormatAudioGetByIndex(eZFT_Input, 191, nullptr, nullptr), E_INVALIDARG);
}

TEST_F(IZFormatTest, SetsTheFormatThatComesOut) {
    // The two wishes differ only in scale type. Setting the second after the first gives S_FALSE,
    // as if nothing had changed, but the new scale type is stored all the same.
    Z_VID_PROPS hd = Wish(eZVF_HD1080_50i), hdBox = Wish(eZVF_HD1080_50i, eZFCC_Default, eZST_LetterBox);
    Z_VID_PROPS planar = Wish(eZVF_Custom, eZFCC_I420);
    EXPECT_EQ(format->FormatVideoSet(eZFT_Convert, &hd), S_OK);
    EXPECT_EQ(Video(eZFT_Convert).fccType, eZFCC_HDYC);
    EXPECT_EQ(Video(eZFT_Convert).nWidth, 1920);
    EXPECT_EQ(player->told.nWidth, 1920);
    EXPECT_EQ(format->FormatVideoSet(eZFT_Convert, &hd), S_FALSE);
    EXPECT_EQ(format->FormatVideoSet(eZFT_Convert, &hdBox), S_FALSE);
    EXPECT_EQ(Video(eZFT_Convert).eScaleType, eZST_LetterBox);
    // The hook accepts everything here, so this refusal comes from the interface's own rules: I420
    // can be an input format but not one to convert to.
    EXPECT_EQ(format->FormatVideoSet(eZFT_Convert, &planar), FORMAT_E_NOT_ACCEPTED);
    EXPECT_EQ(format->FormatVideoSet(eZFT_Input, &planar), S_OK);
    // The output format is a result of resolving and can't be set by a client.
    EXPECT_EQ(format->FormatVideoSet(eZFT_Output, &hd), E_INVALIDARG);
    EXPECT_EQ(format->FormatVideoSet(kNoType, &hd), E_INVALIDARG);

    // Standard definition goes by the other name of the same pixel format.
    Z_VID_PROPS pal = Wish(eZVF_PAL);
    EXPECT_EQ(format->FormatVideoSet(eZFT_Convert, &pal), S_OK);
    EXPECT_EQ(Video(eZFT_Convert).fccType, eZFCC_UYVY);

    // Null clears the stored format, after which reading it gives S_FALSE.
    EXPECT_EQ(format->FormatVideoSet(eZFT_Convert, nullptr), S_OK);
    EXPECT_EQ(format->FormatVideoGet(eZFT_Convert, nullptr, nullptr, nullptr), S_FALSE);
}

TEST_F(IZFormatTest, FindsWhatWasSetInTheList) {
    // 77 is only a marker, to see whether a call wrote to the index.
    int32_t index = 77, count = 0;
    Z_VID_PROPS custom = Wish(eZVF_Custom, eZFCC_UYVY), disabled = Wish(eZVF_Disabled), hd = Wish(eZVF_HD1080_25p);
    custom.nWidth = 640, custom.nHeight = 480, custom.dblRate = 12.5;

    format->FormatVideoSet(eZFT_Convert, &custom);
    format->FormatVideoGet(eZFT_Convert, nullptr, &index, nullptr);
    // A custom format is found just past the 47 standard entries.
    EXPECT_EQ(index, 47);
    // The order matters: asking for the count drops the custom entry, so the same format, still
    // set, is then reported as -1.
    format->FormatVideoGetCount(eZFT_Convert, &count);
    EXPECT_EQ(count, 47);
    format->FormatVideoGet(eZFT_Convert, nullptr, &index, nullptr);
    EXPECT_EQ(index, -1);
    format->FormatVideoSet(eZFT_Convert, &hd);
    format->FormatVideoGet(eZFT_Convert, nullptr, &index, nullptr);
    // For standard formats the index in the list equals the value of the enum.
    EXPECT_EQ(index, eZVF_HD1080_25p);

    format->FormatVideoSet(eZFT_Convert, &disabled);
    BStr name;
    // A disabled format gives S_FALSE, yet index and name are still filled in.
    EXPECT_EQ(format->FormatVideoGet(eZFT_Convert, nullptr, &index, name.Put()), S_FALSE);
    EXPECT_EQ(index, eZVF_Disabled);
    EXPECT_EQ(name.Utf8(), "<None>");

    index = 77;
    format->FormatVideoGet(eZFT_Override, nullptr, &index, nullptr);
    // Overrides have no place in the list, so the index isn't touched.
    EXPECT_EQ(index, 77);
}

TEST_F(IZFormatTest, SetsSound) {
    Z_AUD_PROPS stereo{2, 48000, 16, 0}, channels{6, 0, 0, 0}, none{-1, 0, 0, 0}, got;
    EXPECT_EQ(format->FormatAudioSet(eZFT_Convert, &stereo), S_OK);
    EXPECT_EQ(format->FormatAudioSet(eZFT_Convert, &stereo), S_FALSE);
    // Only the channel count is given; the rate of 48000 stays from the format set before.
    EXPECT_EQ(format->FormatAudioSet(eZFT_Convert, &channels), S_OK);
    EXPECT_EQ(format->FormatAudioGet(eZFT_Convert, &got, nullptr, nullptr), S_OK);
    EXPECT_EQ(got.nChannels, 6);
    EXPECT_EQ(got.nSamplesPerSec, 48000);

    int32_t index = 0;
    BStr name;
    EXPECT_EQ(format->FormatAudioSet(eZFT_Convert, &none), S_OK);
    // Unlike the repeated stereo format, disabling sound twice gives S_OK both times. Reading it
    // back also gives S_OK, where disabled video gives S_FALSE.
    EXPECT_EQ(format->FormatAudioSet(eZFT_Convert, &none), S_OK);
    EXPECT_EQ(format->FormatAudioGet(eZFT_Convert, nullptr, &index, name.Put()), S_OK);
    EXPECT_EQ(index, 190);
    EXPECT_EQ(name.Utf8(), "<None>");
    // Sound has no overrides, so that type is invalid here, while an input format that just hasn't
    // been set gives S_FALSE.
    EXPECT_EQ(format->FormatAudioGet(eZFT_Override, nullptr, nullptr, nullptr), E_INVALIDARG);
    EXPECT_EQ(format->FormatAudioSet(eZFT_Override, &stereo), E_INVALIDARG);
    EXPECT_EQ(format->FormatAudioGet(eZFT_Input, nullptr, nullptr, nullptr), S_FALSE);
}

TEST_F(IZFormatTest, ARefusalBringsBackTheOldFormat) {
    Z_VID_PROPS pal = Wish(eZVF_PAL), hd = Wish(eZVF_HD1080_50i);
    Z_AUD_PROPS stereo{2, 48000, 16, 0};
    format->FormatVideoSet(eZFT_Convert, &pal);
    // PAL is in place before the object starts to refuse, so there is an old format to go back to.
    // For sound nothing was set, and the slot must be empty again.
    player->accepts = false;
    EXPECT_EQ(format->FormatVideoSet(eZFT_Convert, &hd), FORMAT_E_NOT_ACCEPTED);
    EXPECT_EQ(Video(eZFT_Convert).eVideoFormat, eZVF_PAL);
    EXPECT_EQ(format->FormatAudioSet(eZFT_Convert, &stereo), FORMAT_E_NOT_ACCEPTED);
    EXPECT_EQ(player->Formats().GetAudio(eZFT_Convert).nChannels, 0);
}

TEST_F(IZFormatTest, RefusesWhatCannotBe) {
    const double noNumber = std::numeric_limits<double>::quiet_NaN(), endless = std::numeric_limits<double>::infinity();
    Z_VID_PROPS good{};
    good.nWidth = 640;
    // A negative height is valid; it only means another order of rows.
    good.nHeight = -360;
    good.dblRate = 25;
    // Each bad record differs from the good one in a single field, so a failure points to one
    // rule.
    std::vector<Z_VID_PROPS> bad(8, good);
    bad[0].nWidth = -5;
    bad[1].nWidth = 1'000'000'000;
    // INT32_MIN has no positive counterpart in 32 bits, so its size can't be taken by changing the
    // sign.
    bad[2].nHeight = INT32_MIN;
    // NaN makes ordered comparisons false, so a plain test for a rate below zero would let it
    // through.
    bad[3].dblRate = noNumber;
    bad[4].dblRate = endless;
    bad[5].dblRate = -25;
    bad[6].eVideoFormat = static_cast<eZVideoFormat>(-1);
    bad[7].eVideoFormat = static_cast<eZVideoFormat>(200);
    for (eZFormatType type : {eZFT_Convert, eZFT_Override, eZFT_Input}) {
        EXPECT_EQ(format->FormatVideoSet(type, &good), S_OK);
        for (const Z_VID_PROPS& props : bad) EXPECT_EQ(format->FormatVideoSet(type, &props), E_INVALIDARG);
        Z_VID_PROPS kept{};
        format->FormatVideoGet(type, &kept, nullptr, nullptr);
        // The good record must have outlived the eight refused calls.
        EXPECT_EQ(kept.nWidth, 640);
    }
    // One field is out of range in each: channels, a rate too high, a rate too low, and the sample
    // size.
    for (const Z_AUD_PROPS& props :
         {Z_AUD_PROPS{1000, 48000, 16, 0}, {2, 2'000'000'000, 16, 0}, {2, 100, 16, 0}, {2, 48000, 7, 0}})
        EXPECT_EQ(format->FormatAudioSet(eZFT_Convert, &props), E_INVALIDARG) << props.nChannels;
    // Zero means open, so a request may give a single field; -1 channels means no sound.
    for (const Z_AUD_PROPS& props : {Z_AUD_PROPS{32, 0, 0, 0}, {0, 96000, 0, 0}, {-1, 0, 0, 0}})
        EXPECT_EQ(format->FormatAudioSet(eZFT_Convert, &props), S_OK) << props.nChannels;
}

TEST_F(IZFormatTest, ResolvesWhatComesOut) {
    Z_AV_PROPS frame = FrameFormat(eZVF_PAL), out;
    frame.bLocked = 1;
    // Padded rows, where 720 * 2 would be 1440. With nothing to convert the padding must come
    // through unchanged.
    frame.vidProps.nRowBytes = 1536;
    EXPECT_EQ(player->Formats().ResolveOutputFormat(&frame, &out), 0);
    EXPECT_EQ(out.vidProps.nRowBytes, 1536);
    EXPECT_EQ(out.bLocked, 1);
    // Resolving also records what came in and what went out, which clients then read as the input
    // and output formats.
    EXPECT_EQ(Video(eZFT_Input).eVideoFormat, eZVF_PAL);
    EXPECT_EQ(Video(eZFT_Output).eVideoFormat, eZVF_PAL);

    Z_VID_PROPS hd = Wish(eZVF_HD1080_50i);
    format->FormatVideoSet(eZFT_Convert, &hd);
    // The result says which parts need converting. The rate is still 25, since PAL and this format
    // share it.
    EXPECT_EQ(player->Formats().ResolveOutputFormat(&frame, &out), FormatSlots::kVideoChanged);
    EXPECT_EQ(out.vidProps.nWidth, 1920);
    EXPECT_EQ(out.vidProps.fccType, eZFCC_HDYC);
    EXPECT_EQ(out.vidProps.dblRate, 25.0);
    EXPECT_EQ(Video(eZFT_Output).nWidth, 1920);

    Z_AUD_PROPS floats{0, 0, -32, 0};
    format->FormatAudioSet(eZFT_Convert, &floats);
    // The frame now has the video format that was asked for, so only the sample type is left to
    // convert. Channels were left open and come from the frame.
    frame = FrameFormat(eZVF_HD1080_50i);
    frame.vidProps.fccType = eZFCC_UYVY;    // the same bytes as HDYC
    EXPECT_EQ(player->Formats().ResolveOutputFormat(&frame, &out), FormatSlots::kAudioChanged);
    EXPECT_EQ(out.audProps.nBitsPerSample, -32);
    EXPECT_EQ(out.audProps.nChannels, 2);

    Z_VID_PROPS disabled = Wish(eZVF_Disabled);
    format->FormatVideoSet(eZFT_Convert, &disabled);
    player->Formats().ResolveOutputFormat(&frame, &out);
    EXPECT_EQ(out.vidProps.eVideoFormat, eZVF_Disabled);
}

TEST_F(IZFormatTest, OverridesCorrectTheFrameFormat) {
    Z_VID_PROPS inverse = Wish(eZVF_Custom, eZFCC_Default, eZST_Default, eZI_Inverse);
    Z_VID_PROPS oneField = Wish(eZVF_Custom, eZFCC_Default, eZST_Default, eZI_OneField);
    Z_AV_PROPS frame = FrameFormat(eZVF_HD1080_50i), out;
    EXPECT_EQ(format->FormatVideoSet(eZFT_Override, &inverse), S_OK);
    // The override corrects the frame's own record in place. With no format to convert to, the
    // output equals the corrected input and the result is 0.
    EXPECT_EQ(player->Formats().ResolveOutputFormat(&frame, &out), 0);
    EXPECT_EQ(frame.vidProps.eInterlace, eZI_Field2First);
    EXPECT_EQ(frame.vidProps.eVideoFormat, eZVF_Custom);

    // Built anew, because the call above changed the record.
    frame = FrameFormat(eZVF_HD1080_50i);
    format->FormatVideoSet(eZFT_Override, &oneField);
    EXPECT_EQ(player->Formats().ResolveOutputFormat(&frame, &out), FormatSlots::kVideoChanged);
    // Taking one field of 50i gives a progressive picture at 25 frames, which is recognised as a
    // standard format again. This does count as a change.
    EXPECT_EQ(out.vidProps.eInterlace, eZI_Progressive);
    EXPECT_EQ(out.vidProps.eVideoFormat, eZVF_HD1080_25p);
}

// Frames and clients meet here; a frame sees one whole format or the other.
TEST_F(IZFormatTest, FramesSeeWholeFormats) {
    Z_VID_PROPS sizes[] = {Wish(eZVF_PAL), Wish(eZVF_HD1080_50i)};
    // Set before the thread starts. Otherwise the first frames could come out as NTSC, which is
    // 720 wide but not 576 high, and fail the check below.
    format->FormatVideoSet(eZFT_Convert, &sizes[0]);
    // A jthread asks its thread to stop and joins it when destroyed, so the client also ends if
    // the assertion leaves the test early. Being declared after sizes, it is gone before they are.
    std::jthread client([&](std::stop_token stop) {
        for (int i = 0; !stop.stop_requested(); ++i) format->FormatVideoSet(eZFT_Convert, &sizes[i % 2]);
    });
    for (int i = 0; i < 2000; ++i) {
        Z_AV_PROPS frame = FrameFormat(eZVF_NTSC), out;
        player->Formats().ResolveOutputFormat(&frame, &out);
        // Width and height must belong together. A format read halfway through a change could pair
        // 720 with 1080.
        ASSERT_EQ(out.vidProps.nHeight, out.vidProps.nWidth == 720 ? 576 : 1080);
    }
}

}    // namespace
}    // namespace nolvaret
