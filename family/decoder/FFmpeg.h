// FFmpeg's objects with owners, and its times as ours.
#pragma once
#include <cstdint>
#include <memory>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
#include <libavutil/opt.h>
#include <libswresample/swresample.h>
#include <libswscale/swscale.h>
}

#include "foundation/RefTime.h"

namespace nolvaret {

// Most of FFmpeg's functions that free take the address of the pointer.
template <auto Free>
struct FreeWith {
    template <class T>
    void operator()(T* object) const {
        Free(&object);
    }
};
struct CloseParser {
    void operator()(AVCodecParserContext* parser) const { av_parser_close(parser); }
};
struct FreeScaler {
    void operator()(SwsContext* scaler) const { sws_freeContext(scaler); }
};

using PacketPtr = std::unique_ptr<AVPacket, FreeWith<av_packet_free>>;
using PicturePtr = std::shared_ptr<AVFrame>;    // a decoded picture, which may be shown again
using SoundPtr = std::unique_ptr<AVFrame, FreeWith<av_frame_free>>;
using CodecPtr = std::unique_ptr<AVCodecContext, FreeWith<avcodec_free_context>>;
using ParserPtr = std::unique_ptr<AVCodecParserContext, CloseParser>;
using ParametersPtr = std::unique_ptr<AVCodecParameters, FreeWith<avcodec_parameters_free>>;
using MediaFilePtr = std::unique_ptr<AVFormatContext, FreeWith<avformat_close_input>>;
using ResamplerPtr = std::unique_ptr<SwrContext, FreeWith<swr_free>>;
using ScalerPtr = std::unique_ptr<SwsContext, FreeScaler>;

inline PicturePtr MakePicture() {
    return {av_frame_alloc(), [](AVFrame* frame) { av_frame_free(&frame); }};
}

inline constexpr AVRational kRefTimeBase{1, static_cast<int>(kSecond)};

// kNoTime stays no time.
inline int64_t FromStreamTime(int64_t time, AVRational base) {
    return time == AV_NOPTS_VALUE ? kNoTime : av_rescale_q(time, base, kRefTimeBase);
}
inline int64_t ToStreamTime(int64_t time, AVRational base) { return av_rescale_q(time, kRefTimeBase, base); }
static_assert(AV_NOPTS_VALUE == kNoTime);

// How reading on ended.
enum class ReadStatus {
    Ok,
    Nothing,    // nothing in this stream for the time asked for
    End,
    Interrupted,    // by a seek or a close
    Unreadable,     // the disk has given errors for too long; a seek tries again
    NoMemory,       // or no thread, for what comes next
};

}    // namespace nolvaret
