#include "family/decoder/LateStreams.h"

#include "family/decoder/MediaInfo.h"

namespace nolvaret {
namespace {

CodecPtr MakeDecoder(const AVStream& stream) {
    const AVCodec* decoder = avcodec_find_decoder(stream.codecpar->codec_id);
    CodecPtr codec(decoder ? avcodec_alloc_context3(decoder) : nullptr);
    if (!codec || avcodec_parameters_to_context(codec.get(), stream.codecpar) < 0) return nullptr;
    codec->thread_count = 1;
    return avcodec_open2(codec.get(), decoder, nullptr) < 0 ? nullptr : std::move(codec);
}

}    // namespace

void LateStreams::Open(const AVFormatContext& file) {
    decoders_.clear();
    isKnown_.clear();
    for (unsigned i = 0; i < file.nb_streams; ++i) isKnown_.push_back(HasFormat(*file.streams[i]->codecpar));
}

bool LateStreams::Learn(const AVFormatContext& file, const AVPacket& packet) {
    const auto index = static_cast<size_t>(packet.stream_index);
    if (index < isKnown_.size() && isKnown_[index]) return false;
    isKnown_.resize(file.nb_streams);
    AVStream& stream = *file.streams[index];
    if (!HasFormat(*stream.codecpar)) {
        if (!decoders_.contains(stream.index)) decoders_[stream.index] = MakeDecoder(stream);
        AVCodecContext* decoder = decoders_[stream.index].get();
        if (!decoder || avcodec_send_packet(decoder, &packet) == AVERROR(ENOMEM)) return false;
        SoundPtr decoded(av_frame_alloc());
        while (decoded && avcodec_receive_frame(decoder, decoded.get()) == 0) {
        }
        if (avcodec_parameters_from_context(stream.codecpar, decoder) < 0 || !HasFormat(*stream.codecpar)) return false;
        if (stream.avg_frame_rate.num <= 0) stream.avg_frame_rate = decoder->framerate;
        decoders_.erase(stream.index);
    }
    return isKnown_[index] = true;
}

}    // namespace nolvaret
