/*
 * Pins down the exact text made for formats, streams and frame times. Video has a list form, a
 * verbose form and a third form for statistics, and sound has one of its own. Expected strings are
 * written out in full, so a change in spacing, decimals or order fails here. The last tests cover
 * codec names that are too long and the label of a single frame.
 */
#include <gtest/gtest.h>
#include <nolvaret/BStr.h>

#include <clocale>

#include "formats/FormatText.h"
#include "formats/VideoFormats.h"

namespace nolvaret {
namespace {

// Size and rate stay zero, so what the text shows of them has to come from the standard format.
Z_VID_PROPS Video(eZVideoFormat format, eZInterlace interlace = eZI_Default) {
    Z_VID_PROPS props{};
    props.eVideoFormat = format;
    props.eInterlace = interlace;
    return props;
}

TEST(FormatText, VideoFormats) {
    Z_VID_PROPS vga{};
    vga.fccType = eZFCC_UYVY;
    vga.nWidth = 640, vga.nHeight = 480, vga.dblRate = 30;
    Z_VID_PROPS noFormat = vga;
    // The size stays 640x480, but rate and aspect come from PAL: the text says 25, not the 30 set
    // above.
    noFormat.eVideoFormat = eZVF_PAL;    // normalised, a custom record of that size
    Z_VID_PROPS marked = Video(eZVF_PAL, eZI_DeinterlaceF1);

    struct {
        Z_VID_PROPS props;
        // The verbose form drops the format name, adds row bytes in brackets and shows three
        // decimals. It gives "-" for both unspecified and disabled, which only the list form tells
        // apart.
        const char *list, *verbose;
    } cases[] = {
        {Video(eZVF_Custom), "<Auto/Not Specified>", "-"},
        {Video(eZVF_Disabled), "<None>", "-"},
        {Video(eZVF_PAL), "PAL UYVY 720x576@25.00A 4:3", "UYVY 720(1440)x576@25.000A 4:3"},
        {Video(eZVF_PAL, eZI_Field1First), "PAL UYVY 720x576@25.00iT 4:3", "UYVY 720(1440)x576@25.000iT 4:3"},
        {Video(eZVF_3D_SbS_1080_50i, eZI_Field1First), "3D-HSbS HD1080-50i HDYC 1920x1080@25.00iT 16:9",
         "HDYC 1920(3840)x1080@25.000iT 16:9"},
        {vga, "UYVY 640x480@30.00", "UYVY 640(1280)x480@30.000A"},
        {noFormat, "UYVY 640x480@25.00A 4:3", "UYVY 640(1280)x480@25.000A 4:3"},
        {marked, "PAL UYVY 720x576@25.00ER 4:3", "UYVY 720(1440)x576@25.000ER 4:3"},
        {Video(eZVF_HD1080_5994p, eZI_Progressive), "HD1080-59p HDYC 1920x1080@59.94p 16:9",
         "HDYC 1920(3840)x1080@59.940p 16:9"},
    };
    for (auto& c : cases) {
        EXPECT_EQ(VideoFormatText(&c.props), c.list);
        EXPECT_EQ(VideoFormatText(&c.props, true), c.verbose);
    }
}

TEST(FormatText, VideoForStatistics) {
    Z_VID_PROPS pal = MakeVideoProps(eZVF_PAL), disabled = Video(eZVF_Disabled), nothing{};
    EXPECT_EQ(VideoPropsText(&pal), "720(1440)x576(UYVY)@25.000iT (4:3)");
    // This scale type adds an "N" within the aspect brackets. Once nAspectY is 0 the whole bracket
    // goes, the "N" with it.
    pal.eScaleType = static_cast<eZScaleType>(7);
    EXPECT_EQ(VideoPropsText(&pal), "720(1440)x576(UYVY)@25.000iT (4:3N)");
    pal.nAspectY = 0;
    EXPECT_EQ(VideoPropsText(&pal), "720(1440)x576(UYVY)@25.000iT");
    EXPECT_EQ(VideoPropsText(&disabled), "disabled");
    EXPECT_EQ(VideoPropsText(&nothing), "");
    EXPECT_EQ(VideoPropsText(nullptr), "");
}

TEST(FormatText, Sound) {
    // Negative bits per sample mean float. A size that isn't supported, such as 12, reads the same
    // as no format.
    struct {
        Z_AUD_PROPS props;
        const char* want;
    } cases[] = {{{2, 48000, 16, 0}, "48000 Hz, 2 Ch, 16-bit"},
                 {{2, 48000, -32, 0}, "48000 Hz, 2 Ch, 32-bit (float)"},
                 {{-1, 0, 0, 0}, "<None>"},
                 {{2, 48000, 12, 0}, "<Auto/Not Specified>"}};
    for (auto& c : cases) EXPECT_EQ(AudioPropsText(&c.props), c.want);
    EXPECT_EQ(AudioPropsText(nullptr), "<Auto/Not Specified>");
}

TEST(FormatText, Streams) {
    BStr codec("h264");
    Z_STREAM_INFO info{};
    info.bsCodecNameOrTag = codec.Get();
    info.cbCodecData = 40;
    info.raTimeBase = {1, 90000};
    info.nBitrate = 8000000;
    info.nWidth = 1920, info.nHeight = 1080, info.dblRate = 29.97, info.nAspectX = 16, info.nAspectY = 9;
    // Picture and sound fields are filled together, so the cases below show that the media type
    // alone decides which of them are printed.
    info.nSampleRate = 48000, info.nChannels = 2, info.nBlockAlign = 4, info.nBitsPerCodedSample = 16;

    // The part shared by the cases. Data gets nothing after it, and a type without a name gets an
    // error text in front but keeps the rest.
    const std::string head = " tag:h264 cbExt:40 time_base:1/90000 bits:16 bitrate:8000000";
    struct {
        int32_t type;
        std::string want;
    } cases[] = {{eZFMT_Video, "Video" + head + " 1920x1080@29.970 (16:9)"},
                 {eZFMT_Audio, "Audio" + head + " 2ch 48000Hz block:4"},
                 {eZFMT_Data, "Data" + head},
                 {eZFMT_Multiplexed, "###Err###(eZFMediaType)" + head}};
    for (auto& c : cases) {
        info.eMediaType = static_cast<eZFMediaType>(c.type);
        EXPECT_EQ(StreamInfoText(&info), c.want);
    }
    EXPECT_EQ(StreamInfoText(nullptr), "Z_STREAM_INFO(NULL)");

    // A long name is cut, but never inside a character.
    std::string name;
    while (name.size() < 300) name += "ä";
    BStr longCodec(name);
    info.bsCodecNameOrTag = longCodec.Get();
    info.eMediaType = eZFMT_Data;
    // "ä" takes two bytes in UTF-8. The 9 bytes of "Data tag:" and 118 of the name make 127; one
    // more would split the 60th character. The fields that would follow the name are lost.
    EXPECT_EQ(StreamInfoText(&info), "Data tag:" + name.substr(0, 118));
}

TEST(FormatText, FrameLabel) {
    // Times are in units of 100 ns, so 15000000 is 1.500 s. The time code follows in brackets,
    // then the flags after an "F".
    Z_TIME time{15000000, 15400000, {10, 20, 30, 15, eZTCF_Rate_25, 0}, eZFF_Live | eZFF_Break};
    EXPECT_EQ(FormatFrameLabel(time), "1.500..1.540(10:20:30:15)F00101");
}

}    // namespace
}    // namespace nolvaret
