/*
 * Builds DirectShow media types in memory and checks how they are copied, judged and turned into
 * property records or into one another. Small helpers fill a format header with the fields a case
 * needs and wrap it in a CAMMediaType, and tables of such types feed the function under test. Many
 * of the headers are temporaries that are gone before the type is read, so the tests rely on the
 * type holding its own copy of the block.
 */
#include <gtest/gtest.h>

#include "formats/MediaTypes.h"
#include "formats/VideoFormats.h"

namespace nolvaret {
namespace {

constexpr GUID kUyvy = SubtypeFromCode(eZFCC_UYVY);

// The duration counts units of 100 ns: 400000 is 25 frames a second, 333667 is 29.97 and 200000 is
// 50. Bit count and compression stay zero, so the pixel format has to come from the subtype.
VIDEOINFOHEADER Info(int32_t width, int32_t height, int64_t duration = 400000) {
    VIDEOINFOHEADER header{};
    header.AvgTimePerFrame = duration;
    header.bmiHeader.biWidth = width;
    header.bmiHeader.biHeight = height;
    return header;
}

// Interlace flag 1 means interlaced and 4 means first field first, so 5 sets both, while 0 is
// progressive.
VIDEOINFOHEADER2 Info2(int32_t width, int32_t height, uint32_t aspectX, uint32_t aspectY, uint32_t interlace = 0) {
    VIDEOINFOHEADER2 header{};
    header.AvgTimePerFrame = 400000;
    header.dwPictAspectRatioX = aspectX;
    header.dwPictAspectRatioY = aspectY;
    header.dwInterlaceFlags = interlace;
    header.bmiHeader.biWidth = width;
    header.bmiHeader.biHeight = height;
    return header;
}

CAMMediaType Video(const VIDEOINFOHEADER& header, const GUID& subtype = kUyvy) {
    return {MEDIATYPE_Video, subtype, FORMAT_VideoInfo, sizeof header, &header};
}
CAMMediaType Video(const VIDEOINFOHEADER2& header, const GUID& subtype = kUyvy) {
    return {MEDIATYPE_Video, subtype, FORMAT_VideoInfo2, sizeof header, &header};
}

// Two channels of 16 bits make a block of 4 bytes and 192000 bytes a second. The 22 is the number
// of bytes that the extensible form adds to the 18 of WAVEFORMATEX. SubFormat says float whatever
// the tag, which shows whether it was read.
WAVEFORMATEXTENSIBLE Wave(uint16_t tag, uint16_t bits = 16) {
    WAVEFORMATEXTENSIBLE format{};
    uint16_t block = static_cast<uint16_t>(2 * bits / 8);
    format.Format = {tag, 2, 48000, 48000u * block, block, bits, uint16_t(tag == WAVE_FORMAT_EXTENSIBLE ? 22 : 0)};
    format.SubFormat = MEDIASUBTYPE_IEEE_FLOAT;
    return format;
}

// The size is passed separately so that a case can cut the block short: 40 is the whole extensible
// format, 18 a WAVEFORMATEX, 16 the same without cbSize. More than 40 would read past the format.
CAMMediaType Sound(const WAVEFORMATEXTENSIBLE& format, uint32_t size, const GUID& subtype = MEDIASUBTYPE_PCM) {
    return {MEDIATYPE_Audio, subtype, FORMAT_WaveFormatEx, size, &format};
}

TEST(MediaTypes, CopiesOwnTheirBlock) {
    CAMMediaType type = Video(Info(720, 576)), other = Video(Info2(1920, 1080, 16, 9));
    // Freeing the old block before copying would lose it when source and target are the same.
    EXPECT_EQ(MediaTypeAssign(&type, &type), S_OK);
    EXPECT_EQ(type.cbFormat, sizeof(VIDEOINFOHEADER));

    uint8_t* block = other.pbFormat;
    // The pointer stays while the size says there is nothing, and a refused copy must leave the
    // target as it was.
    uint32_t size = std::exchange(other.cbFormat, 0);
    EXPECT_EQ(MediaTypeAssign(&type, &other), E_UNEXPECTED);    // a block without a size
    EXPECT_EQ(type.cbFormat, sizeof(VIDEOINFOHEADER));
    other.cbFormat = size;
    EXPECT_EQ(MediaTypeAssign(&type, &other), S_OK);
    EXPECT_NE(type.pbFormat, block);
    EXPECT_EQ(GetVideoInfoHeader2(&type)->bmiHeader.biWidth, 1920);

    AM_MEDIA_TYPE* made = CreateMediaType(&type);
    EXPECT_EQ(made->subtype, kUyvy);
    DeleteMediaType(made);
    EXPECT_EQ(type.Set(nullptr), S_OK);
    EXPECT_EQ(type.pbFormat, nullptr);
    EXPECT_EQ(type.majortype, GUID_NULL);
    // A constructor has no result to return, so the refusal shows as a cleared type. The pointer
    // is still valid because other owns that block.
    EXPECT_EQ(CAMMediaType(MEDIATYPE_Video, kUyvy, FORMAT_VideoInfo, 0, block).formattype, GUID_NULL);
}

TEST(MediaTypes, SoundThatWeTake) {
    struct {
        const char* what;
        CAMMediaType type;
        // The tag the caller asks for, not the one in the block. kAnyWaveFormat accepts PCM, but
        // float is still refused.
        uint16_t tag;
        HRESULT want;
    } cases[] = {
        {"PCM", Sound(Wave(1), 18), 1, S_OK},
        {"PCM, other tag", Sound(Wave(1), 18), WAVE_FORMAT_EXTENSIBLE, VFW_E_INVALIDSUBTYPE},
        {"PCM, any tag", Sound(Wave(1), 18), kAnyWaveFormat, S_OK},
        {"PCM without cbSize", Sound(Wave(1), 16), 1, S_OK},
        {"a block cut short", Sound(Wave(1), 15), 1, VFW_E_INVALIDMEDIATYPE},
        {"float", Sound(Wave(3, 32), 18, MEDIASUBTYPE_IEEE_FLOAT), kAnyWaveFormat, VFW_E_INVALIDSUBTYPE},
        {"video", Video(Info(720, 576)), 1, VFW_E_INVALIDMEDIATYPE},
    };
    for (auto& c : cases) EXPECT_EQ(CheckAudioMediaType(&c.type, c.tag), c.want) << c.what;

    WAVEFORMATEX format = Wave(1).Format;
    EXPECT_EQ(CheckWaveFormat(&format), S_OK);
    // The rate has to equal samples a second times block size, here 48000 * 4 = 192000.
    format.nAvgBytesPerSec = 190000;
    EXPECT_EQ(CheckWaveFormat(&format), VFW_E_INVALIDMEDIATYPE);
}

TEST(MediaTypes, SoundFormats) {
    struct {
        const char* what;
        CAMMediaType type;
        // Negative for float samples. An extensible block of 39 bytes ends one byte before
        // SubFormat does, so its 32 bits are reported as integer.
        int32_t bits;
    } cases[] = {{"PCM", Sound(Wave(1), 18), 16},
                 {"float", Sound(Wave(3, 32), 16), -32},
                 {"extensible float", Sound(Wave(WAVE_FORMAT_EXTENSIBLE, 32), 40), -32},
                 {"extensible, cut short", Sound(Wave(WAVE_FORMAT_EXTENSIBLE, 32), 39), 32}};
    for (auto& c : cases) {
        Z_AUD_PROPS props;
        EXPECT_EQ(AudioPropsFromMediaType(&c.type, &props), S_OK);
        EXPECT_EQ(props.nBitsPerSample, c.bits) << c.what;
        EXPECT_EQ(props.nSamplesPerSec, 48000);
    }
    Z_AUD_PROPS props{2, 48000, 20, 0};
    CAMMediaType tooShort = Sound(Wave(1), 15);
    // The failed call must leave props alone, because the conversion below still needs its 20
    // bits.
    EXPECT_EQ(AudioPropsFromMediaType(&tooShort, &props), E_INVALIDARG);

    WAVEFORMATEX format = AudioPropsToWaveFormat(&props);
    // 20 bits take up 3 whole bytes, so two channels make 6 bytes a block and 48000 blocks make
    // 288000 bytes.
    EXPECT_EQ(format.wBitsPerSample, 24);
    EXPECT_EQ(format.nBlockAlign, 6);
    EXPECT_EQ(format.nAvgBytesPerSec, 288000u);
    props.nBitsPerSample = -32;
    EXPECT_EQ(AudioPropsToWaveFormat(&props).wFormatTag, WAVE_FORMAT_PCM);
    props.nBitsPerSample = 8;
    // Zero channels mark a depth that is not converted, as the function returns the format itself
    // and no error code.
    EXPECT_EQ(AudioPropsToWaveFormat(&props).nChannels, 0);
}

TEST(MediaTypes, VideoFormats) {
    const GUID rgb = SubtypeFromPixelFormat(eZFCC_RGB32), h264 = SubtypeFromCode(0x34363248);
    // Size, duration and interlace flags together choose the format. An aspect of 4:3 on an HD
    // picture, or one that merely repeats the size, gives way to 16:9. Flag 1 without 4 means
    // second field first, which fits no standard format at 1080 lines and 25 frames.
    struct {
        const char* what;
        CAMMediaType type;
        eZVideoFormat format;
        eZInterlace interlace;
        int aspectX, aspectY, height;
    } cases[] = {
        {"PAL", Video(Info(720, 576)), eZVF_PAL, eZI_Field1First, 4, 3, 576},
        {"NTSC", Video(Info(720, 486, 333667)), eZVF_NTSC, eZI_Field2First, 4, 3, 486},
        {"4:3 means not set", Video(Info2(1920, 1080, 4, 3)), eZVF_HD1080_25p, eZI_Progressive, 16, 9, 1080},
        {"the size is no aspect", Video(Info2(1280, 720, 1280, 720)), eZVF_Custom, eZI_Progressive, 16, 9, 720},
        {"wide PAL", Video(Info2(720, 576, 16, 9, 5)), eZVF_PAL_16x9, eZI_Field1First, 16, 9, 576},
        {"second field first", Video(Info2(1920, 1080, 16, 9, 1)), eZVF_Custom, eZI_Field2First, 16, 9, 1080},
        {"narrow HD", Video(Info(1440, 1080)), eZVF_Custom, eZI_Progressive, 16, 9, 1080},
        {"rows top-down", Video(Info(1280, -720, 200000), rgb), eZVF_HD720_50p, eZI_Progressive, 16, 9, -720},
        {"compressed", Video(Info2(1920, 1080, 16, 9), h264), eZVF_HD1080_25p, eZI_Progressive, 16, 9, 1080},
    };
    for (auto& c : cases) {
        Z_VID_PROPS props{};
        EXPECT_EQ(VideoPropsFromMediaType(&c.type, &props), S_OK);
        EXPECT_EQ(props.eVideoFormat, c.format) << c.what;
        EXPECT_EQ(props.eInterlace, c.interlace) << c.what;
        EXPECT_EQ(props.nAspectX, c.aspectX) << c.what;
        EXPECT_EQ(props.nAspectY, c.aspectY) << c.what;
        EXPECT_EQ(props.nHeight, c.height) << c.what;
        // This holds for the compressed type too, although its subtype has no row in the pixel
        // format table.
        EXPECT_GT(props.nRowBytes, 0) << c.what;
    }
    Z_VID_PROPS props{};
    CAMMediaType cut = Video(Info2(1920, 1080, 16, 9));
    // 100 bytes would hold a VIDEOINFOHEADER of 88 but not the VIDEOINFOHEADER2 of 112 that the
    // format GUID promises.
    cut.cbFormat = 100;
    EXPECT_EQ(VideoPropsFromMediaType(&cut, &props), E_UNEXPECTED);
    EXPECT_EQ(VideoPropsFromMediaType(nullptr, &props), E_INVALIDARG);
}

TEST(MediaTypes, FindsThePixelFormat) {
    VIDEOINFOHEADER partial = Info(768, -576), tooWide = Info(720, 576);
    partial.rcTarget = {0, 0, 720, 576};
    tooWide.rcTarget = {0, 0, 768, 576};
    struct {
        const char* what;
        CAMMediaType type;
        // The row is an index into the pixel format table, so reordering that table changes these
        // numbers. The stride counts pixels: a 768 wide bitmap with a 720 wide target gives width
        // 720 and stride 768.
        int row, width, height, stride;
    } cases[] = {
        {"whole", Video(Info(720, 576)), 1, 720, 576, 720},
        {"a part", Video(partial), 1, 720, 576, 768},
        {"RGB keeps its sign", Video(Info(720, -576), SubtypeFromPixelFormat(eZFCC_RGB32)), 6, 720, -576, 720},
        {"wider than the bitmap", Video(tooWide), -1, 0, 0, 0},
        {"odd height", Video(Info(1920, 1081), SubtypeFromCode(eZFCC_NV12)), -1, 0, 0, 0},
        {"odd width", Video(Info(1921, 1080)), -1, 0, 0, 0},
        {"impossible", Video(Info(-1920, 1080)), -1, 0, 0, 0},
        {"lowest height", Video(Info(1920, INT32_MIN)), -1, 0, 0, 0},
    };
    for (auto& c : cases) {
        VideoImageInfo info;
        EXPECT_EQ(GetPixelFormatEntry(&c.type, &info), c.row) << c.what;
        // A refused type has to leave zeros here, not the values that were found impossible.
        EXPECT_EQ(info.width, c.width) << c.what;
        EXPECT_EQ(info.height, c.height) << c.what;
        EXPECT_EQ(info.stride, c.stride) << c.what;
    }
}

TEST(MediaTypes, BitmapHeaders) {
    // biSizeImage starts at 1, a wrong value: an accepted header gets the computed size, a refused
    // one keeps the 1. At 32 bits, 0x8000 * 0x8000 * 4 is 2^32, which no longer fits the field.
    auto header = [](uint16_t bits, uint32_t compression, int32_t width, int32_t height) {
        return BITMAPINFOHEADER{40, width, height, 1, bits, compression, 1, 0, 0, 0, 0};
    };
    struct {
        BITMAPINFOHEADER header;
        bool want;
        uint32_t size;
    } cases[] = {{header(24, 0, 720, 576), true, 720 * 576 * 3}, {header(8, 0, 720, 576), false, 1},
                 {header(16, 3, 720, 576), true, 720 * 576 * 2}, {header(12, eZFCC_I420, 720, 576), true, 622080},
                 {header(24, 0, -720, 576), false, 1},           {header(32, 0, 0x8000, 0x8000), false, 1}};
    for (auto& c : cases) {
        EXPECT_EQ(CheckBitmapInfoHeader(&c.header), c.want) << c.header.biBitCount;
        EXPECT_EQ(c.header.biSizeImage, c.size) << c.header.biBitCount;
    }
}

TEST(MediaTypes, MakesVideoTypes) {
    CAMMediaType type;
    ASSERT_EQ(CreateVideoMediaType(&type, eZFCC_UYVY, FORMAT_VideoInfo, 720, 576, 768, false), S_OK);
    const VIDEOINFOHEADER* header = GetVideoInfoHeader(&type);
    ASSERT_NE(header, nullptr);
    EXPECT_EQ(header->rcTarget.right, 720);
    EXPECT_EQ(header->rcTarget.bottom, 576);
    EXPECT_EQ(header->bmiHeader.biWidth, 768);
    // The sample size counts the padded rows: 768 * 2 * 576.
    EXPECT_EQ(type.lSampleSize, 884736u);

    EXPECT_EQ(CreateVideoMediaType(&type, eZFCC_RGB8, FORMAT_VideoInfo, 720, 576, 0, false), E_INVALIDARG);
    // With the last argument true, a format that is otherwise refused is sized at 3 bytes a pixel.
    EXPECT_EQ(CreateVideoMediaType(&type, eZFCC_RGB8, FORMAT_VideoInfo, 720, 576, 0, true), S_OK);
    EXPECT_EQ(type.lSampleSize, 720u * 576 * 3);
    EXPECT_EQ(CreateVideoMediaType(&type, eZFCC_RGB8, FORMAT_VideoInfo, 1 << 30, 576, 0, true), E_INVALIDARG);
}

TEST(MediaTypes, OffersTheOtherHeader) {
    CAMMediaType info = Video(Info(1920, 1080, 333667), SubtypeFromCode(eZFCC_HDYC)), other, back;
    ASSERT_EQ(BuildVideoMediaType(&other, &info), S_OK);
    const VIDEOINFOHEADER2* header = GetVideoInfoHeader2(&other);
    ASSERT_NE(header, nullptr);
    EXPECT_EQ(other.subtype, info.subtype);
    EXPECT_EQ(header->AvgTimePerFrame, 333667);
    // The shorter header has no aspect fields, so 16:9 must be worked out from the picture.
    EXPECT_EQ(header->dwPictAspectRatioX, 16u);
    EXPECT_EQ(header->dwPictAspectRatioY, 9u);

    ASSERT_EQ(BuildVideoMediaType(&back, &other), S_OK);
    ASSERT_NE(GetVideoInfoHeader(&back), nullptr);
    EXPECT_EQ(GetVideoInfoHeader(&back)->AvgTimePerFrame, 333667);

    CAMMediaType h264 = Video(Info2(1920, 1080, 16, 9), SubtypeFromCode(0x34363248));
    ASSERT_EQ(BuildVideoMediaType(&back, &h264), S_OK);    // no row for it: the header is shortened as it is
    ASSERT_NE(GetVideoInfoHeader(&back), nullptr);
    EXPECT_EQ(back.subtype, h264.subtype);
    EXPECT_EQ(GetVideoInfoHeader(&back)->bmiHeader.biHeight, 1080);
    CAMMediaType sound = Sound(Wave(1), 18);
    EXPECT_EQ(BuildVideoMediaType(&back, &sound), FORMAT_E_VIDEO_TYPE);
}

}    // namespace
}    // namespace nolvaret
