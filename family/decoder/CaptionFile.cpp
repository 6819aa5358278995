#include "family/decoder/CaptionFile.h"

#include "family/decoder/Captions.h"

namespace nolvaret {

bool CaptionFile::Open(const std::string& path) {
    AVFormatContext* opened = nullptr;
    if (avformat_open_input(&opened, ("file:" + path).c_str(), nullptr, nullptr) < 0) return false;
    const MediaFilePtr file(opened);
    const PacketPtr packet(av_packet_alloc());
    while (packet && av_read_frame(file.get(), packet.get()) >= 0) {
        const AVStream& stream = *file->streams[packet->stream_index];
        if (stream.codecpar->codec_id == AV_CODEC_ID_EIA_608 && packet->pts != AV_NOPTS_VALUE)
            entries_.push_back(
                {FromStreamTime(packet->pts, stream.time_base), {packet->data, packet->data + packet->size}});
        av_packet_unref(packet.get());
    }
    return !entries_.empty();
}

void CaptionFile::Feed(int64_t from, int64_t to, int64_t start, Captions& captions) const {
    if (entries_.front().time < start) start = 0;    // it counts from the film's first frame
    for (const Entry& entry : entries_)
        if (entry.time - start >= from && entry.time - start < to)
            captions.Take(entry.triplets.data(), entry.triplets.size());
}

}    // namespace nolvaret
