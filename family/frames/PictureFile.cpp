#include "family/frames/PictureFile.h"

#include <cstdarg>
#include <cstring>
#include <memory>
#include <string_view>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavutil/imgutils.h>
#include <libavutil/log.h>
#include <libavutil/pixdesc.h>
#include <libswscale/swscale.h>
}

#include "family/frames/TgaReader.h"
#include "formats/MediaTypes.h"
#include "formats/TiffFile.h"
#include "platform/system/ErrorOutput.h"
#include "platform/system/File.h"

namespace nolvaret {
namespace {

using namespace std::string_view_literals;

// Pictures and filters run in the client's process, also on its frames' way, and FFmpeg complains where it is called.
// As we are loaded: a function that the client sets later takes the place of this one.
[[gnu::constructor]] void GuardComplaints() {
    av_log_set_callback([](void* source, int level, const char* format, va_list values) {
        if (TakesErrors()) av_log_default_callback(source, level, format, values);
    });
}

template <class T, void (*free)(T**)>
struct Free {
    void operator()(T* object) const { free(&object); }
};
using CodecContext = std::unique_ptr<AVCodecContext, Free<AVCodecContext, avcodec_free_context>>;
using PacketPtr = std::unique_ptr<AVPacket, Free<AVPacket, av_packet_free>>;
using FramePtr = std::unique_ptr<AVFrame, Free<AVFrame, av_frame_free>>;
struct FreeScaler {
    void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
};

// A file is what it begins with; its name may say anything.
constexpr struct {
    size_t at;
    std::string_view mark;
    AVCodecID codec;
} kFileTypes[] = {
    {0, "\x89PNG\r\n"sv, AV_CODEC_ID_PNG},
    {0, "\xFF\xD8\xFF"sv, AV_CODEC_ID_MJPEG},
    {0, "BM"sv, AV_CODEC_ID_BMP},
    {0, "II*\0"sv, AV_CODEC_ID_TIFF},
    {0, "MM\0*"sv, AV_CODEC_ID_TIFF},
    {0, "GIF8"sv, AV_CODEC_ID_GIF},
    {8, "WEBPVP8"sv, AV_CODEC_ID_WEBP},
    {0, "8BPS"sv, AV_CODEC_ID_PSD},
    {4, "jP  \r\n\x87\n"sv, AV_CODEC_ID_JPEG2000},
    {0, "\xFF\x4F\xFF\x51"sv, AV_CODEC_ID_JPEG2000},
    {0, "SDPX"sv, AV_CODEC_ID_DPX},
    {0, "XPDS"sv, AV_CODEC_ID_DPX},
    {0, "\x76\x2F\x31\x01"sv, AV_CODEC_ID_EXR},
};

AVCodecID FileType(std::string_view file) {
    for (const auto& type : kFileTypes)
        if (file.size() > type.at && file.substr(type.at, type.mark.size()) == type.mark) return type.codec;
    return IsTarga(file) ? AV_CODEC_ID_TARGA : AV_CODEC_ID_NONE;
}

// The first picture of the file.
FramePtr Decode(std::string_view file) {
    const AVCodec* codec = avcodec_find_decoder(FileType(file));
    CodecContext context(codec ? avcodec_alloc_context3(codec) : nullptr);
    PacketPtr packet(av_packet_alloc());
    FramePtr frame(av_frame_alloc());
    if (!context || !packet || !frame || file.size() > INT32_MAX / 2) return nullptr;
    context->max_pixels = INT32_MAX / 4;    // what fits into a frame
    context->thread_count = 1;
    if (avcodec_open2(context.get(), codec, nullptr) < 0 || av_new_packet(packet.get(), int(file.size())) < 0)
        return nullptr;
    std::memcpy(packet->data, file.data(), file.size());
    if (avcodec_send_packet(context.get(), packet.get()) < 0) return nullptr;
    avcodec_send_packet(context.get(), nullptr);    // that was all: no waiting for more
    return avcodec_receive_frame(context.get(), frame.get()) < 0 ? nullptr : std::move(frame);
}

// The formats that imply full range have twins that don't, which the scaler likes better.
AVPixelFormat WithoutRange(AVPixelFormat format) {
    switch (format) {
        case AV_PIX_FMT_YUVJ411P:
            return AV_PIX_FMT_YUV411P;
        case AV_PIX_FMT_YUVJ420P:
            return AV_PIX_FMT_YUV420P;
        case AV_PIX_FMT_YUVJ422P:
            return AV_PIX_FMT_YUV422P;
        case AV_PIX_FMT_YUVJ440P:
            return AV_PIX_FMT_YUV440P;
        case AV_PIX_FMT_YUVJ444P:
            return AV_PIX_FMT_YUV444P;
        default:
            return format;
    }
}

// Not every decoder says that grey has all levels.
bool IsGreyWithoutRange(const AVFrame& frame) {
    const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(AVPixelFormat(frame.format));
    return frame.color_range == AVCOL_RANGE_UNSPECIFIED && format && format->nb_components < 3;
}

HRESULT ToArgb(const AVFrame& frame, const ImagePlane& target) {
    const AVPixelFormat format = WithoutRange(AVPixelFormat(frame.format));
    const bool isFullRange =
        frame.color_range == AVCOL_RANGE_JPEG || format != frame.format || IsGreyWithoutRange(frame);
    std::unique_ptr<SwsContext, FreeScaler> scaler(sws_getContext(
        frame.width, frame.height, format, frame.width, frame.height, AV_PIX_FMT_BGRA,
        SWS_BICUBIC | SWS_ACCURATE_RND | SWS_FULL_CHR_H_INT | SWS_FULL_CHR_H_INP, nullptr, nullptr, nullptr));
    if (!scaler) return FILE_E_BAD_IMAGE;
    const int* bt601 = sws_getCoefficients(SWS_CS_ITU601);
    sws_setColorspaceDetails(scaler.get(), bt601, isFullRange, bt601, 1, 0, 1 << 16, 1 << 16);
    uint8_t* rows[4] = {target.data};
    const int pitch[4] = {int(target.pitch)};
    const int done = sws_scale(scaler.get(), frame.data, frame.linesize, 0, frame.height, rows, pitch);
    return done == frame.height ? S_OK : FILE_E_BAD_IMAGE;
}

bool HasAlpha(const AVFrame& frame) {
    const AVPixFmtDescriptor* format = av_pix_fmt_desc_get(AVPixelFormat(frame.format));
    return format && (format->flags & (AV_PIX_FMT_FLAG_ALPHA | AV_PIX_FMT_FLAG_PAL));
}

void Premultiply(const ImagePlane& plane) {
    for (int y = 0; y < plane.height; ++y) {
        uint8_t* pixel = plane.data + y * plane.pitch;
        for (int x = 0; x < plane.rowBytes; x += 4, pixel += 4)
            for (int i = 0; i < 3; ++i) pixel[i] = uint8_t((pixel[i] * pixel[3] + 127) / 255);
    }
}

// A 32-bit bitmap with the plain 40-byte header is a copy of a frame's memory, so its colours are multiplied by alpha
// already. The longer headers declare an alpha channel, and that one is straight.
bool IsPremultipliedBitmap(std::string_view file) {
    constexpr size_t kFileHeaderBytes = 14;
    BITMAPINFOHEADER info;
    if (FileType(file) != AV_CODEC_ID_BMP || file.size() < kFileHeaderBytes + sizeof info) return false;
    std::memcpy(&info, file.data() + kFileHeaderBytes, sizeof info);
    return info.biBitCount == 32 && CheckBitmapInfoHeader(&info);
}

HRESULT DecodePicture(std::string_view file, Picture* picture, bool* hasStraightAlpha) {
    *hasStraightAlpha = true;
    if (FileType(file) == AV_CODEC_ID_TARGA && SUCCEEDED(TgaLoad(file, picture))) return S_OK;
    const FramePtr frame = IsTiffWithoutDecoder(file) ? nullptr : Decode(file);
    if (!frame) return FILE_E_BAD_IMAGE;
    *hasStraightAlpha = HasAlpha(*frame) && !IsPremultipliedBitmap(file);
    if (HRESULT hr = MakeArgbPicture(frame->width, frame->height, picture); FAILED(hr)) return hr;
    return ToArgb(*frame, picture->View().planes[0]);
}

}    // namespace

HRESULT ReadPictureFile(const std::string& path, Picture* picture) {
    std::string file;
    if (HRESULT hr = ReadFile(path, file); FAILED(hr)) return hr;
    Picture made;
    bool hasStraightAlpha = false;
    if (HRESULT hr = DecodePicture(file, &made, &hasStraightAlpha); FAILED(hr)) return hr;
    if (hasStraightAlpha) Premultiply(made.View().planes[0]);
    *picture = std::move(made);
    return S_OK;
}

}    // namespace nolvaret
