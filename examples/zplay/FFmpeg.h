// FFmpeg's objects, given back by themselves.
#pragma once
#include <cstdint>
#include <memory>
#include <stdexcept>
#include <string>

extern "C" {
#include <libavcodec/avcodec.h>
#include <libavformat/avformat.h>
}

// These free functions take the address of a pointer and set it to null. The deleter gives them
// the address of its own parameter, and unique_ptr doesn't call it for null.
template <auto Free>
struct Freer {
    template <class T>
    void operator()(T* object) const {
        Free(&object);
    }
};
using CodecContext = std::unique_ptr<AVCodecContext, Freer<avcodec_free_context>>;
using Picture = std::unique_ptr<AVFrame, Freer<av_frame_free>>;
using Packet = std::unique_ptr<AVPacket, Freer<av_packet_free>>;

// Their result, unless it is an error.
inline int CheckAv(int result, const std::string& what) {
    // Negative results are errors; zero and positive ones may carry a value.
    if (result >= 0) return result;
    char why[AV_ERROR_MAX_STRING_SIZE];
    av_strerror(result, why, sizeof(why));
    throw std::runtime_error(what + ": " + why);
}
