/*
 * Turns MP4 fragments into transport stream packets while they are being read, or passes their
 * bytes on unchanged where that can't be done. OpenHeader comes first: it keeps the header and
 * tries on that alone whether conversion works, and Open goes by the outcome. A reader pulls
 * through Read, which calls Fill once the ready bytes are used up. Fill takes packets from
 * FFmpeg's MP4 reader, sends them through a filter to the muxer and collects what that writes in
 * memory. Close takes the wrapper off again.
 */
#include "family/decoder/TransportSegment.h"

#include <algorithm>

namespace nolvaret {
namespace {

constexpr int kChunk = 1 << 15;
constexpr int64_t kLongestHeader = 1 << 20;
constexpr int64_t kStart = 90000;    // sound may begin before time 0, below which FFmpeg would count it as very late
constexpr int kPictures = 0x100, kSound = 0x200;    // the ids of their first tracks

// What HLS has in fragments, as far as a transport stream may have it. Pictures bring what the header tells of them.
struct Codec {
    AVCodecID id;
    const char* filters;
};
constexpr Codec kCodecs[] = {{AV_CODEC_ID_H264, "h264_mp4toannexb,dump_extra"},
                             {AV_CODEC_ID_HEVC, "hevc_mp4toannexb,dump_extra"},
                             {AV_CODEC_ID_AAC, "null"},
                             {AV_CODEC_ID_AC3, "null"},
                             {AV_CODEC_ID_EAC3, "null"},
                             {AV_CODEC_ID_MP3, "null"}};

// Says nothing, in place of a header.
std::string EmptyPacket() { return std::string("\x47\x1F\xFF\x10", 4) + std::string(184, '\xFF'); }

}    // namespace

// FFmpeg may have put another buffer in place of the first one, so the one that the context has
// now is freed. The context doesn't free it itself.
void TransportSegment::FreeBytes::operator()(AVIOContext* bytes) const {
    av_freep(&bytes->buffer);
    avio_context_free(&bytes);
}

AVIOContext* TransportSegment::OpenHeader(AVIOContext* connection, int64_t size, Header& header,
                                          const AVIOInterruptCB& cancelled) {
    header.bytes.resize(std::min(size, kLongestHeader));
    const int got = avio_read(connection, reinterpret_cast<uint8_t*>(header.bytes.data()), int(header.bytes.size()));
    header.bytes.resize(std::max(got, 0));
    // Only FFmpeg's reader of playlists has the key.
    const bool isEncrypted = header.bytes.find("sinf") != std::string::npos;
    // This trial has no bytes beyond the header, as its size is 0, and what it writes is thrown
    // away with it.
    header.isConverted = !isEncrypted && TransportSegment(connection, 0, header, cancelled).OpenFragments();
    std::unique_ptr<TransportSegment> segment(new TransportSegment(connection, 0, header, cancelled));
    segment->ready_ = header.isConverted ? EmptyPacket() : header.bytes;
    segment->isOver_ = true;
    return Release(std::move(segment));
}

AVIOContext* TransportSegment::Open(AVIOContext* connection, int64_t size, const Header& header,
                                    const AVIOInterruptCB& cancelled) {
    // With no end to keep to and nothing to convert, no wrapper is needed. Close knows such a
    // connection by its other read function.
    if (!header.isConverted && size == INT64_MAX) return connection;
    return Release(std::unique_ptr<TransportSegment>(new TransportSegment(connection, size, header, cancelled)));
}

AVIOContext* TransportSegment::OpenBytes(void* self, int (*read)(void*, uint8_t*, int)) {
    auto* buffer = static_cast<uint8_t*>(av_malloc(kChunk));
    // The connection is where it has to be, and the size of what comes of it can't be told.
    const auto seek = [](void*, int64_t byte, int whence) { return whence == SEEK_SET ? byte : AVERROR(ENOSYS); };
    AVIOContext* bytes = buffer ? avio_alloc_context(buffer, kChunk, 0, self, read, nullptr, seek) : nullptr;
    if (!bytes) av_free(buffer);
    return bytes;
}

// The new context holds the segment from here on, through its opaque pointer, until Close takes it
// back.
AVIOContext* TransportSegment::Release(std::unique_ptr<TransportSegment> segment) {
    AVIOContext* bytes = OpenBytes(segment.get(), Read);
    if (!bytes) return segment->connection_;
    segment.release();
    bytes->direct = 1;    // else it would read up to a place that is sought
    return bytes;
}

AVIOContext* TransportSegment::Close(AVIOContext* connection) {
    if (connection->read_packet != Read) return connection;
    const std::unique_ptr<AVIOContext, FreeBytes> bytes(connection);
    const std::unique_ptr<TransportSegment> segment(static_cast<TransportSegment*>(connection->opaque));
    return segment->connection_;
}

int TransportSegment::Read(void* self, uint8_t* buffer, int size) {
    auto& segment = *static_cast<TransportSegment*>(self);
    if (segment.at_ == segment.ready_.size())
        if (const int error = segment.Fill(); error < 0) return error;
    const size_t part = segment.ready_.copy(reinterpret_cast<char*>(buffer), size, segment.at_);
    segment.at_ += part;
    return static_cast<int>(part);
}

// The header stands before each segment anew, for the MP4 reader can't make sense of fragments
// without it. It is shared, so each segment keeps its own place in it.
int TransportSegment::ReadFragments(void* self, uint8_t* buffer, int size) {
    auto& segment = *static_cast<TransportSegment*>(self);
    const size_t part = segment.header_.bytes.copy(reinterpret_cast<char*>(buffer), size, segment.headerAt_);
    segment.headerAt_ += part;
    return part > 0 ? static_cast<int>(part) : segment.ReadOn(buffer, size);
}

int TransportSegment::ReadOn(uint8_t* buffer, int size) {
    // Bytes beyond the segment aren't asked for: with 1000 left, a request for 32768 becomes one
    // for 1000.
    size = static_cast<int>(std::min<int64_t>(size, left_));
    const int got = size > 0 ? avio_read_partial(connection_, buffer, size) : AVERROR_EOF;
    left_ -= std::max(got, 0);
    return got == 0 ? AVERROR_EOF : got;
}

bool TransportSegment::OpenFragments() {
    bytes_.reset(OpenBytes(this, ReadFragments));
    AVFormatContext* opened = bytes_ ? avformat_alloc_context() : nullptr;
    if (!opened) return false;
    // The reader may only go forward, as bytes taken from the connection can't be had again here.
    bytes_->seekable = 0;
    opened->pb = bytes_.get();
    opened->interrupt_callback = cancelled_;
    // On failure this frees the context itself, so it gets an owner only afterwards.
    if (avformat_open_input(&opened, "", av_find_input_format("mov"), nullptr) < 0) return false;
    fragments_.reset(opened);

    AVFormatContext* stream = nullptr;
    if (avformat_alloc_output_context2(&stream, nullptr, "mpegts", nullptr) < 0) return false;
    stream_.reset(stream);
    for (unsigned i = 0; i < opened->nb_streams; ++i)
        if (!AddTrack(*opened->streams[i])) return false;
    if (avio_open_dyn_buf(&stream->pb) < 0) return false;
    av_opt_set(stream->priv_data, "mpegts_flags", "initial_discontinuity", 0);    // each counts its packets anew
    const int error = avformat_write_header(stream, nullptr);
    TakeWritten();
    return error >= 0;
}

// False: a transport stream can't have it.
bool TransportSegment::AddTrack(const AVStream& from) {
    // Tracks that are left out have an entry too, for Send finds them by their number in the
    // fragments. Pictures, subtitles and sound in this order get 0, none and 1 in the transport
    // stream.
    Track& track = tracks_.emplace_back();
    const AVMediaType type = from.codecpar->codec_type;
    if (type != AVMEDIA_TYPE_VIDEO && type != AVMEDIA_TYPE_AUDIO) return true;
    const auto* codec = std::ranges::find(kCodecs, from.codecpar->codec_id, &Codec::id);
    AVBSFContext* filter = nullptr;
    if (codec == std::end(kCodecs) || av_bsf_list_parse_str(codec->filters, &filter) < 0) return false;
    track.filter.reset(filter);
    filter->time_base_in = from.time_base;
    AVStream* to = avformat_new_stream(stream_.get(), nullptr);
    if (!to || avcodec_parameters_copy(filter->par_in, from.codecpar) < 0 || av_bsf_init(filter) < 0 ||
        avcodec_parameters_copy(to->codecpar, filter->par_out) < 0)
        return false;
    to->codecpar->codec_tag = 0;
    // Another header may name its tracks in another order.
    to->id = (type == AVMEDIA_TYPE_VIDEO ? kPictures : kSound) + count_[type]++;
    track.number = to->index;
    return true;
}

void TransportSegment::TakeWritten() {
    uint8_t* written = nullptr;
    const int size = avio_close_dyn_buf(stream_->pb, &written);
    stream_->pb = nullptr;
    ready_.append(reinterpret_cast<const char*>(written), size);
    av_free(written);
}

// Drops the ready bytes, so it may be called only when all of them were given out.
int TransportSegment::Fill() {
    ready_.clear();
    at_ = 0;
    if (!header_.isConverted) {
        ready_.resize(kChunk);
        const int got = ReadOn(reinterpret_cast<uint8_t*>(ready_.data()), kChunk);
        ready_.resize(std::max(got, 0));
        return std::min(got, 0);
    }
    if (!isOver_ && !fragments_ && !OpenFragments()) isOver_ = true;
    const PacketPtr packet(av_packet_alloc());
    // A packet may yield nothing, since its track is left out or the muxer holds it back for the
    // right order. So this goes on until something was written.
    while (ready_.empty() && packet) {
        if (isOver_) return AVERROR_EOF;
        if (avio_open_dyn_buf(&stream_->pb) < 0) return AVERROR(ENOMEM);
        const int error = av_read_frame(fragments_.get(), packet.get());
        if (error >= 0) Send(*packet);
        // The trailer brings out what the muxer still holds. If there is any, it is given out
        // first, and the next call tells the end.
        if (error < 0) av_write_trailer(stream_.get());
        isOver_ = error < 0;
        TakeWritten();
    }
    return 0;
}

// Leaves the packet empty on each path, as Fill uses it again for the next one.
void TransportSegment::Send(AVPacket& packet) {
    const Track& track = tracks_[packet.stream_index];
    if (!track.filter || av_bsf_send_packet(track.filter.get(), &packet) < 0) return av_packet_unref(&packet);
    while (av_bsf_receive_packet(track.filter.get(), &packet) >= 0) {
        const AVStream& to = *stream_->streams[track.number];
        // Sound at -1024 in steps of 1/48000 s becomes -1920 in steps of 1/90000 s, and 88080 once
        // the start is added.
        av_packet_rescale_ts(&packet, track.filter->time_base_out, to.time_base);
        packet.pts += kStart;
        packet.dts += kStart;
        packet.stream_index = track.number;
        // A fragment may have all its sound behind its pictures, which live would count as lost then.
        av_interleaved_write_frame(stream_.get(), &packet);
    }
}

}    // namespace nolvaret
