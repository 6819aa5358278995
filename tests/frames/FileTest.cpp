// Still pictures from files, written here by the same library's encoders.
#include <fcntl.h>
#include <unistd.h>

#include <filesystem>
#include <fstream>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/frame.h>
#include <libavutil/pixdesc.h>
}

#include "family/frames/TgaReader.h"
#include "platform/system/ErrorOutput.h"
#include "tests/frames/FrameTools.h"

namespace nolvaret::test {
namespace {

// Turns small pictures into files, opens them through the frame factory and checks the pixels as
// they are seen. The bytes come from Encode, which runs an FFmpeg encoder, or are laid out by hand
// as TGA and BMP; Folder::Write stores them and Open hands back both the result and the frame. A
// Folder owns its directory and removes it with its content at the end of the test. Two tests
// leave this path: one gives bytes in memory straight to TgaLoad, the other writes messages to a
// standard error that can't take them.
class Folder {
public:
    // The process id keeps test programs that run side by side apart. Two Folders alive in one
    // process would share the directory, and the first to go would take the other's files along.
    Folder() : path_(std::filesystem::temp_directory_path() / ("frames." + std::to_string(getpid()))) {
        std::filesystem::create_directories(path_);
    }
    ~Folder() { std::filesystem::remove_all(path_); }
    std::string Write(const std::string& name, const std::string& content) {
        // The stream is a temporary, so it is flushed and closed at the end of this statement,
        // before a caller can open the path. A name used again replaces the earlier file, which
        // lets loops write one name over and over.
        std::ofstream(path_ / name, std::ios::binary) << content;
        return path_ / name;
    }
    std::string operator/(const char* name) const { return path_ / name; }

private:
    std::filesystem::path path_;
};

// A picture of 8 x 4 pixels whose bytes are what `sample` gives for plane, x (in bytes) and y.
std::string Encode(AVCodecID codec, AVPixelFormat format, const std::function<int(int plane, int x, int y)>& sample) {
    AVCodecContext* context = avcodec_alloc_context3(avcodec_find_encoder(codec));
    context->width = 8;
    context->height = 4;
    context->pix_fmt = format;
    // An FFmpeg video encoder wants a time base before it is opened, even for a single still.
    context->time_base = {1, 25};
    // JPEG stores luma from 0 to 255, so the encoder is told that the samples use the full range.
    context->color_range = codec == AV_CODEC_ID_MJPEG ? AVCOL_RANGE_JPEG : AVCOL_RANGE_UNSPECIFIED;
    EXPECT_EQ(avcodec_open2(context, nullptr, nullptr), 0);
    AVFrame* frame = av_frame_alloc();
    frame->width = 8;
    frame->height = 4;
    frame->format = format;
    // Size and format have to be set first, as the buffer is laid out from them. Rows may come out
    // longer than the pixels need, hence the use of linesize below.
    av_frame_get_buffer(frame, 0);
    // Chroma of 4:2:0 has half the rows, 2 instead of 4; the other planes have 4. The widest row
    // used is 8 RGBA pixels, 32 bytes, and the smaller linesize of a narrow plane keeps the writes
    // inside its buffer.
    for (int p = 0; p < 4 && frame->data[p]; ++p)
        for (int y = 0; y < (p && format == AV_PIX_FMT_YUVJ420P ? 2 : 4); ++y)
            for (int x = 0; x < std::min(frame->linesize[p], 32); ++x)
                frame->data[p][y * frame->linesize[p] + x] = uint8_t(sample(p, x, y));
    AVPacket* packet = av_packet_alloc();
    EXPECT_EQ(avcodec_send_frame(context, frame), 0);
    // A null frame says that no more will come, so an encoder that holds pictures back gives out
    // the one it has.
    avcodec_send_frame(context, nullptr);
    EXPECT_EQ(avcodec_receive_packet(context, packet), 0);
    // For these still picture codecs one packet is a whole file. The bytes are copied because the
    // packet is freed just below.
    std::string file(reinterpret_cast<char*>(packet->data), size_t(packet->size));
    av_packet_free(&packet);
    av_frame_free(&frame);
    avcodec_free_context(&context);
    return file;
}

// Overwrites *frame also on failure, when nothing was opened and it becomes null. A frame left
// from an earlier call can't be taken for the new one.
HRESULT Open(const std::string& path, FramePtr* frame) {
    ComPtr<IZFFrame> opened;
    HRESULT hr = Factory()->ZFFrameCreateFromFile(ToUtf16(path).c_str(), opened.Put(), nullptr);
    *frame = opened.As<IZFFrame_I>();
    return hr;
}

TEST(PictureFile, IsKnownByItsContent) {
    Folder folder;
    // Top row red, the others blue, in the encoder's order of bytes.
    auto pixels = [](const char* order) {
        // The byte's place within the pixel picks its letter. With "BGR", byte 2 of the top row is
        // 'R' and gets 255, while in the rows below byte 0, the 'B', does.
        return [=](int, int x, int y) { return order[size_t(x) % strlen(order)] == (y == 0 ? 'R' : 'B') ? 255 : 0; };
    };
    struct {
        AVCodecID codec;
        AVPixelFormat format;
        const char* order;
    } cases[] = {{AV_CODEC_ID_PNG, AV_PIX_FMT_RGB24, "RGB"},
                 {AV_CODEC_ID_BMP, AV_PIX_FMT_BGR24, "BGR"},
                 {AV_CODEC_ID_TARGA, AV_PIX_FMT_BGR24, "BGR"},
                 {AV_CODEC_ID_TIFF, AV_PIX_FMT_RGB24, "RGB"}};
    for (const auto& c : cases) {
        SCOPED_TRACE(avcodec_get_name(c.codec));
        FramePtr frame;
        // The name says nothing and is taken as it stands.
        ASSERT_EQ(Open(folder.Write("pic%03d[1].txt", Encode(c.codec, c.format, pixels(c.order))), &frame), S_OK);
        const Z_VID_PROPS format = PropsOf(frame).vidProps;
        EXPECT_EQ(format.fccType, eZFCC_ARGB32);
        EXPECT_EQ(format.nWidth, 8);
        // A negative height means that the rows lie from the top down, however the file had stored
        // them.
        EXPECT_EQ(format.nHeight, -4);
        const auto rows = Seen(frame);
        // The end of the top row and the start of the bottom row together show a picture that was
        // turned over as well as red and blue mixed up.
        EXPECT_EQ(rows[0][7], 0xFFFF0000);
        EXPECT_EQ(rows[3][0], 0xFF0000FF);
    }
}

// Two pixels wide and one high unless told otherwise.
struct Targa {
    // By the TGA format, type 1 has a colour map, 2 is true colour, 3 is grey, and 10 is true
    // colour in runs. In the descriptor the low four bits count the alpha bits, and 32 puts the
    // first row at the top.
    int type = 2, depth = 16, descriptor = 0, width = 2, height = 1;
    // The index in the data that stands for the first entry of the map, the number of entries, and
    // the bits of one entry.
    int mapFirst = 0, mapLength = 0, mapDepth = 0;
    std::vector<int> data;

    // Twelve bytes here and six below make the 18 byte header. Its first byte announces an
    // identification field one byte long, the '#', which a reader has to skip before the colour
    // map and pixels in `data`. The map length has one byte here, so it must stay below 256.
    std::string File() const {
        std::vector<int> bytes{1, mapLength > 0, type, mapFirst & 255, mapFirst >> 8, mapLength, 0, mapDepth, 0, 0, 0,
                               0};
        bytes.insert(bytes.end(), {width & 255, width >> 8, height & 255, height >> 8, depth, descriptor, '#'});
        bytes.insert(bytes.end(), data.begin(), data.end());
        return {bytes.begin(), bytes.end()};
    }
};

TEST(PictureFile, ReadsEveryKindOfTarga) {
    using Rows = std::vector<std::vector<uint32_t>>;
    // In the third case 0x82 is a run of 2 + 1 pixels and 0x00 a single one. The run crosses from
    // the first row stored into the second, and with descriptor 0 the first stored row is the
    // bottom one. In the mapped case the index 45, 1 is 45 + 256 = 301; less mapFirst 300 that is
    // entry 1, 0x03E0, which is green. Five bits widen by a shift: 31 becomes 0xF8.
    const std::pair<Targa, Rows> cases[] = {
        {{.data = {0x00, 0x80, 0xFF, 0x7F}}, {{0xFF000000, 0xFFF8F8F8}}},
        {{.descriptor = 1, .data = {0x1F, 0x80, 0xFF, 0x7F}}, {{0xFF0000F8, 0}}},
        {{.type = 10, .depth = 24, .height = 2, .data = {0x82, 1, 2, 3, 0x00, 4, 5, 6}},
         {{0xFF030201, 0xFF060504}, {0xFF030201, 0xFF030201}}},
        {{.type = 10, .depth = 24, .descriptor = 32, .height = 2, .data = {0x82, 1, 2, 3, 0x00, 4, 5, 6}},
         {{0xFF030201, 0xFF030201}, {0xFF030201, 0xFF060504}}},
        {{.type = 1, .mapFirst = 300, .mapLength = 2, .mapDepth = 15, .data = {0x00, 0x7C, 0xE0, 0x03, 45, 1, 44, 1}},
         {{0xFF00F800, 0xFFF80000}}},
        {{.type = 3, .depth = 8, .data = {0, 255}}, {{0xFF000000, 0xFFFFFFFF}}},
    };
    Folder folder;
    for (const auto& [targa, rows] : cases) {
        FramePtr frame;
        ASSERT_EQ(Open(folder.Write("a.tga", targa.File()), &frame), S_OK);
        EXPECT_EQ(Seen(frame), rows);
    }
}

TEST(PictureFile, ATargaThatLiesIsRefused) {
    // In order: a byte too few; a run of 3 in a picture of 2 pixels; a packet of 2 pixels with 3
    // of its 4 bytes; over four thousand million pixels from one run of 128; true colour of 8
    // bits; an index below the map; one above it; and a map that needs 600 bytes where 5 follow.
    const Targa cases[] = {
        {.data = {1, 2, 3}},
        {.type = 10, .data = {0x82, 1, 2}},
        {.type = 10, .data = {0x01, 1, 2, 3}},
        {.type = 10, .depth = 32, .width = 65535, .height = 65535, .data = {0xFF, 1, 2, 3, 4}},
        {.depth = 8, .data = {1, 2}},
        {.type = 1, .depth = 8, .mapFirst = 1, .mapLength = 1, .mapDepth = 24, .data = {1, 2, 3, 1, 0}},
        {.type = 1, .depth = 8, .mapFirst = 1, .mapLength = 1, .mapDepth = 24, .data = {1, 2, 3, 1, 2}},
        {.type = 1, .depth = 8, .mapLength = 200, .mapDepth = 24, .data = {1, 2, 3, 0, 0}},
    };
    for (const Targa& targa : cases) {
        Picture picture;
        // The reader is called directly, so E_FAIL is its own answer and not one that Open has
        // translated. The distance from the start of the array names the case that failed.
        EXPECT_EQ(TgaLoad(targa.File(), &picture), E_FAIL) << &targa - cases;
    }
}

TEST(PictureFile, AlphaIsMultipliedIn) {
    Folder folder;
    const std::string png =
        Encode(AV_CODEC_ID_PNG, AV_PIX_FMT_RGBA, [](int, int x, int) { return x % 4 == 3 ? 128 : 200; });
    FramePtr frame;
    ASSERT_EQ(Open(folder.Write("a", png), &frame), S_OK);
    // Colours come out multiplied by alpha: 200 * 128 / 255 is about 100, which is 0x64. The
    // file's name has no extension to go by.
    EXPECT_EQ(Seen(frame)[0][0], 0x80646464);
}

TEST(PictureFile, OnlyABitmapThatDeclaresAlphaIsMultiplied) {
    struct {
        uint32_t headerBytes, pixel, seen;
    } cases[] = {
        {40, 0x80646464, 0x80646464},
        {40, 0x00646464, 0xFF646464},    // alpha 0 throughout: the fourth byte is padding
        {108, 0x80C8C8C8, 0x80646464},
    };
    Folder folder;
    for (const auto& c : cases) {
        // The file header takes 14 bytes, so the pixel starts at 54 or 122. The header of 40 bytes
        // has no place for an alpha mask, the one of 108 has.
        const uint32_t pixelsAt = 14 + c.headerBytes, hasMasks = c.headerBytes > 40;
        // These words follow the two letters "BM", so word n lies at byte 2 + 4n. The first is the
        // file's size, with one pixel of 4 bytes; 1 | 32 << 16 packs one plane and 32 bits per
        // pixel, and compression 3 says that masks are given.
        std::vector<uint32_t> words{pixelsAt + 4, 0, pixelsAt, c.headerBytes, 1, 1, 1 | 32 << 16, hasMasks ? 3u : 0u};
        // 13 words and "BM" make 54 bytes, the end of the 40 byte header. The masks must come
        // right after.
        words.resize(13);
        if (hasMasks) words.insert(words.end(), {0xFF0000, 0xFF00, 0xFF, 0xFF000000});
        // Fills up to the pixel: 122 / 4 is 30 words, and 2 + 4 * 30 is 122 again. For the short
        // header 54 / 4 is 13, which changes nothing.
        words.resize(pixelsAt / 4);
        words.push_back(c.pixel);
        const std::string file = "BM" + std::string(reinterpret_cast<const char*>(words.data()), 4 * words.size());
        FramePtr frame;
        ASSERT_EQ(Open(folder.Write("a.bmp", file), &frame), S_OK);
        EXPECT_EQ(Seen(frame)[0][0], c.seen) << &c - cases;
    }
}

// The standard error is a pipe that is full, or whose reader has gone.
TEST(PictureFile, ComplaintsThatNobodyReadsHoldUpNothing) {
    // Keeps the real standard error, so that later messages of the test program still arrive.
    const int before = dup(STDERR_FILENO);
    for (const bool isFull : {true, false}) {
        int pipe[2];
        // Not blocking at first, so that the loop that fills the pipe ends with a failed write
        // instead of waiting for a reader.
        ASSERT_EQ(pipe2(pipe, O_NONBLOCK), 0);
        while (isFull && write(pipe[1], "line\n", 5) > 0) continue;
        // Blocking again, as a standard error usually is: a plain write to the full pipe would now
        // wait for good.
        fcntl(pipe[1], F_SETFL, 0);
        // Without a reader a write raises SIGPIPE, which by default ends the process.
        if (!isFull) close(pipe[0]);
        dup2(pipe[1], STDERR_FILENO);
        // There is nothing to compare afterwards. The test passes when both calls come back,
        // FFmpeg's log and our own output alike.
        av_log(nullptr, AV_LOG_ERROR, "a picture is cut off\n");
        PrintError("so it isn't shown\n");
        dup2(before, STDERR_FILENO);
        for (int end : pipe) close(end);
    }
    close(before);
}

TEST(PictureFile, JpegAndGreyHaveFullRange) {
    const std::pair<AVCodecID, AVPixelFormat> cases[] = {
        {AV_CODEC_ID_MJPEG, AV_PIX_FMT_YUVJ420P}, {AV_CODEC_ID_MJPEG, AV_PIX_FMT_YUVJ422P},
        {AV_CODEC_ID_MJPEG, AV_PIX_FMT_YUVJ444P}, {AV_CODEC_ID_TIFF, AV_PIX_FMT_GRAY8},
        {AV_CODEC_ID_TIFF, AV_PIX_FMT_GRAY16LE},  {AV_CODEC_ID_TIFF, AV_PIX_FMT_YA8},
        {AV_CODEC_ID_PNG, AV_PIX_FMT_GRAY16BE},   {AV_CODEC_ID_PNG, AV_PIX_FMT_YA8}};
    Folder folder;
    for (const auto& [codec, format] : cases)
        for (uint32_t level : {0, 16, 235, 255}) {
            FramePtr frame;
            // Planes after the first are chroma, and 128 there is neutral. YA8 alternates grey and
            // alpha, so its odd bytes are 255, opaque. In 16 bit grey both bytes are the same,
            // which makes the byte order irrelevant.
            const auto sample = [&, hasAlpha = format == AV_PIX_FMT_YA8](int plane, int x, int) {
                return plane ? 128 : hasAlpha && x % 2 ? 255 : int(level);
            };
            ASSERT_EQ(Open(folder.Write("a.png", Encode(codec, format, sample)), &frame), S_OK);
            // If the range were taken for the limited one, 16 would come out as 0 and 235 as 255,
            // far beyond the tolerance of 1. Level 16 has to be seen as 0xFF101010.
            EXPECT_LE(Difference(Seen(frame)[1][1], 0xFF000000 | level * 0x010101), 1)
                << avcodec_get_name(codec) << " " << av_get_pix_fmt_name(format) << " " << level;
        }
}

TEST(PictureFile, IsRefusedWhenItIsNone) {
    Folder folder;
    FramePtr frame;
    EXPECT_EQ(Open(folder / "missing.png", &frame), Z_E_NO_ENTRY);
    EXPECT_EQ(Open(folder.Write("a.png", "no picture"), &frame), FILE_E_BAD_IMAGE);
    EXPECT_EQ(Open(folder.Write("b.png", ""), &frame), FILE_E_BAD_IMAGE);
    const std::string png = Encode(AV_CODEC_ID_PNG, AV_PIX_FMT_RGB24, [](int, int, int) { return 1; });
    // The signature and header chunk of a PNG take 33 bytes, so this one ends inside the header's
    // checksum.
    EXPECT_EQ(Open(folder.Write("c.png", png.substr(0, 30)), &frame), FILE_E_BAD_IMAGE);
    // Of a TIFF's compressions FFmpeg knows all but JPEG, and shows that black.
    std::string tiff = Encode(AV_CODEC_ID_TIFF, AV_PIX_FMT_RGB24, [](int, int, int) { return 1; });
    const size_t compression = tiff.find("\x03\x01\x03");    // tag 259, a 16-bit number
    ASSERT_NE(compression, tiff.npos);
    // A TIFF entry is a tag of 2 bytes, a type of 2, a count of 4 and then the value, which so
    // begins at byte 8. Compression 7 is JPEG, written low byte first like the tag.
    tiff.replace(compression + 8, 2, {7, 0});
    EXPECT_EQ(Open(folder.Write("d.tif", tiff), &frame), FILE_E_BAD_IMAGE);
    // Each failed Open has reset the frame, the last one included.
    EXPECT_EQ(frame.Get(), nullptr);
}

}    // namespace
}    // namespace nolvaret::test
