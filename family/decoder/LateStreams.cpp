/*
 * Decodes the first packets of streams that had no format at the opening, until the decoder can
 * tell it, and writes it into the file's stream. Open has to come first, as it notes which streams
 * are known and which programmes there are. Learn reports a stream once its format is there;
 * HasOtherPrograms compares the programmes with those of the last call.
 */
#include "family/decoder/LateStreams.h"

#include <utility>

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

std::vector<unsigned> ListPrograms(const AVFormatContext& file) {
    std::vector<unsigned> all;
    for (unsigned i = 0; i < file.nb_programs; ++i) {
        const AVProgram& program = *file.programs[i];
        all.push_back(static_cast<unsigned>(program.program_num));
        // The count keeps the programmes apart in the flat list: a stream that moves from one to
        // the next changes it.
        all.push_back(program.nb_stream_indexes);
        all.insert(all.end(), program.stream_index, program.stream_index + program.nb_stream_indexes);
    }
    return all;
}

}    // namespace

void LateStreams::Open(const AVFormatContext& file) {
    decoders_.clear();
    isKnown_.clear();
    for (unsigned i = 0; i < file.nb_streams; ++i) isKnown_.push_back(HasFormat(*file.streams[i]->codecpar));
    programs_ = ListPrograms(file);
}

bool LateStreams::Learn(const AVFormatContext& file, const AVPacket& packet) {
    const auto index = static_cast<size_t>(packet.stream_index);
    // Streams that were added since begin as unknown.
    isKnown_.resize(file.nb_streams);
    AVStream& stream = *file.streams[index];
    // FFmpeg may forget the format of one that has left the feed and comes back.
    if (isKnown_[index] && HasFormat(*stream.codecpar)) return false;
    if (!HasFormat(*stream.codecpar)) {
        if (!decoders_.contains(stream.index)) decoders_[stream.index] = MakeDecoder(stream);
        AVCodecContext* decoder = decoders_[stream.index].get();
        if (!decoder || avcodec_send_packet(decoder, &packet) == AVERROR(ENOMEM)) return false;
        SoundPtr decoded(av_frame_alloc());
        // The frames themselves aren't wanted, but taking them makes room for the next packet.
        while (decoded && avcodec_receive_frame(decoder, decoded.get()) == 0) {
        }
        if (avcodec_parameters_from_context(stream.codecpar, decoder) < 0 || !HasFormat(*stream.codecpar)) return false;
        if (stream.avg_frame_rate.num <= 0) stream.avg_frame_rate = decoder->framerate;
        // If the format is lost again, a new decoder is made.
        decoders_.erase(stream.index);
    }
    return isKnown_[index] = true;
}

bool LateStreams::HasOtherPrograms(const AVFormatContext& file) {
    std::vector<unsigned> now = ListPrograms(file);
    // The old list is compared with the new one already in its place, so a change is told once.
    return std::exchange(programs_, std::move(now)) != programs_;
}

}    // namespace nolvaret
