/*
 * Reads one stretch of a stream as if the first film ran on. The constructor pairs its streams
 * with those of the first film by type and prepares filters for pictures from MP4. Begin has to
 * come before reading and seeking, as it settles the offset between the stretch's own times and
 * the common ones. Reading converts packets to the first film's time bases and indexes and adds
 * that offset. How far the main stream has come is kept in the shared times, where a new stretch
 * then joins on. With fragments, packets are also held back and sorted by time.
 */
#include "family/decoder/SegmentFilm.h"

#include <algorithm>
#include <cstdlib>
#include <cstring>
#include <utility>

#include "family/decoder/ClockRepair.h"

namespace nolvaret {
namespace {

constexpr int64_t kLongestWait = 10 * kSecond;    // for the next packet of a stream, while others come

// In MP4 the headers of pictures lie apart from them. As in a transport stream, each key frame brings its own.
const char* FiltersOf(const AVCodecParameters& codec) {
    // A configuration record from MP4 begins with its version, 1, while headers as in a transport
    // stream begin with the zeros of a start code.
    const bool isApart = codec.extradata_size > 0 && codec.extradata[0] == 1;
    if (codec.codec_id == AV_CODEC_ID_H264 && isApart) return "h264_mp4toannexb,dump_extra";
    if (codec.codec_id == AV_CODEC_ID_HEVC && isApart) return "hevc_mp4toannexb,dump_extra";
    return nullptr;
}

bool IsPlayed(const AVStream& stream) {
    const AVMediaType type = stream.codecpar->codec_type;
    return type == AVMEDIA_TYPE_VIDEO || type == AVMEDIA_TYPE_AUDIO;
}

int FindMain(AVFormatContext& film) {
    const int pictures = av_find_best_stream(&film, AVMEDIA_TYPE_VIDEO, -1, -1, nullptr, 0);
    return pictures >= 0 ? pictures : av_find_best_stream(&film, AVMEDIA_TYPE_AUDIO, -1, -1, nullptr, 0);
}

}    // namespace

// The first stretch keeps its own times, and one whose offset is stored gets that again. A new one
// is set where the pictures ended: if they reached 60 s and it begins at 10 s, its offset is 50 s.
int64_t StretchTimes::OffsetOf(int stretch, int64_t first, int64_t expected) {
    if (offsets.empty()) return offsets[stretch] = 0;
    if (const auto known = offsets.find(stretch); known != offsets.end()) return known->second;
    const int64_t offset = end.value_or(expected) - first;
    // Its times may just run on.
    const int64_t most = end ? 20 * kMillisecond : kSecond / 2;
    // Behind an end that was read, an offset within 20 ms of a known one counts as the same, so
    // small gaps don't add up. A time from the playlist is vaguer and gets half a second; if
    // nothing matches, that one isn't stored.
    const auto same =
        std::ranges::find_if(offsets, [&](const auto& known) { return std::abs(known.second - offset) < most; });
    if (same != offsets.end()) return offsets[stretch] = same->second;
    if (end) offsets[stretch] = offset;
    return offset;
}

SegmentFilm::SegmentFilm(AVFormatContext& film, const AVFormatContext& first, const AVProgram* program, int number,
                         bool hasFragments)
    : film_(film),
      hasFragments_(hasFragments),
      number_(number),
      main_(FindMain(film)),
      length_(FromStreamTime(film.duration, av_get_time_base_q())),
      lines_(film.nb_streams) {
    const bool isFirst = &film == &first;
    std::vector<const AVStream*> known;
    for (unsigned i = 0; i < (program ? program->nb_stream_indexes : first.nb_streams); ++i)
        known.push_back(first.streams[program ? program->stream_index[i] : i]);
    for (unsigned i = 0; i < film.nb_streams; ++i) {
        Line& line = lines_[i];
        AVCodecParameters& codec = *film.streams[i]->codecpar;
        // A match is taken out of the known ones below, so a second sound stream pairs with the
        // second one there.
        const auto like = std::ranges::find_if(
            known, [&](const AVStream* stream) { return stream->codecpar->codec_type == codec.codec_type; });
        const bool isSame = like != known.end() && (*like)->codecpar->codec_id == codec.codec_id;
        hasSameStreams_ &= isSame || !IsPlayed(*film.streams[i]);
        if (like != known.end()) {
            if (isSame || IsPlayed(*film.streams[i])) line.like = (*like)->index;
            line.base = (*like)->time_base;
            known.erase(like);
        }
        line.hasHeader = !isFirst && codec.codec_type == AVMEDIA_TYPE_AUDIO && codec.extradata_size > 0;
        AVBSFContext* filter = nullptr;
        const char* const filters = FiltersOf(codec);
        if (!filters || av_bsf_list_parse_str(filters, &filter) < 0) continue;
        line.filter.reset(filter);
        // The filter needs its time base and parameters before av_bsf_init. What it puts out
        // replaces the film's own parameters, so that the stream information read below describes
        // the filtered packets.
        filter->time_base_in = film.streams[i]->time_base;
        if (avcodec_parameters_copy(filter->par_in, &codec) < 0 || av_bsf_init(filter) < 0 ||
            avcodec_parameters_copy(&codec, filter->par_out) < 0)
            line.filter.reset();
    }
    hasSameStreams_ &= std::ranges::none_of(known, [](const AVStream* stream) { return IsPlayed(*stream); });
    if (isFirst) return;
    auto streams = std::make_shared<MediaInfo>(ReadMediaInfo(film, false));
    // The new list is laid out by the first film's indexes: own stream 0 that is like its stream 2
    // goes to place 2, and places without a counterpart keep their defaults.
    std::vector<MediaStream> own = std::exchange(streams->streams, std::vector<MediaStream>(first.nb_streams));
    for (size_t i = 0; i < lines_.size(); ++i) {
        if (lines_[i].like < 0) continue;
        own[i].timeBase = lines_[i].base;
        streams->streams[lines_[i].like] = std::move(own[i]);
    }
    streams_ = std::move(streams);
}

int64_t SegmentFilm::Begin(StretchTimes& times, int64_t expected) {
    const AVStream* main = main_ < 0 ? nullptr : film_.streams[main_];
    const int64_t told = main ? FromStreamTime(main->start_time, main->time_base) : kNoTime;
    const int64_t start = told == kNoTime ? 0 : told;
    offset_ = times.OffsetOf(number_, start, expected);
    return begin_ = start + offset_;
}

int SegmentFilm::Read(AVPacket* packet, StretchTimes& times) {
    if (!hasFragments_) return ReadNext(packet, times);
    while (AwaitsStream()) {
        PacketPtr next(av_packet_alloc());
        const int error = next ? ReadNext(next.get(), times) : AVERROR(ENOMEM);
        if (error == AVERROR_EOF && !waiting_.empty()) break;
        if (error < 0) return error;
        int64_t time = DecodeTime(*next, next->time_base);
        // Without a time it takes that of the last one waiting. Of equal times min_element picks
        // the first, so it stays behind that one.
        if (time == kNoTime) time = waiting_.empty() ? 0 : waiting_.back().time;
        waiting_.push_back({std::move(next), time});
    }
    const auto first = std::ranges::min_element(waiting_, {}, &Waiting::time);
    av_packet_move_ref(packet, first->packet.get());
    waiting_.erase(first);
    return 0;
}

bool SegmentFilm::AwaitsStream() const {
    if (waiting_.empty()) return true;
    const auto [first, last] = std::ranges::minmax_element(waiting_, {}, &Waiting::time);
    // A stream that has stopped would otherwise hold back the others until the film ends.
    if (last->time - first->time > kLongestWait) return false;
    for (size_t i = 0; i < lines_.size(); ++i) {
        const AVStream& stream = *film_.streams[i];
        const auto isOwn = [&](const Waiting& it) { return it.packet->stream_index == lines_[i].like; };
        // Discarded streams bring no packets, so waiting for them would be in vain.
        const bool isRead = lines_[i].like >= 0 && IsPlayed(stream) && stream.discard < AVDISCARD_ALL;
        if (isRead && std::ranges::none_of(waiting_, isOwn)) return true;
    }
    return false;
}

int SegmentFilm::ReadNext(AVPacket* packet, StretchTimes& times) {
    for (;; av_packet_unref(packet)) {
        if (const int error = av_read_frame(&film_, packet); error < 0) return error;
        packet->time_base = film_.streams[packet->stream_index]->time_base;
        if (packet->stream_index >= std::ssize(lines_)) {    // it has come up later
            if (!streams_) return 0;
            continue;
        }
        AVStream& stream = *film_.streams[packet->stream_index];
        Line& line = lines_[packet->stream_index];
        if (line.like < 0) continue;
        if (line.filter &&
            (av_bsf_send_packet(line.filter.get(), packet) < 0 || av_bsf_receive_packet(line.filter.get(), packet) < 0))
            continue;
        if (line.hasHeader) {
            const AVCodecParameters& codec = *stream.codecpar;
            uint8_t* header = av_packet_new_side_data(packet, AV_PKT_DATA_NEW_EXTRADATA, codec.extradata_size);
            if (header) std::memcpy(header, codec.extradata, codec.extradata_size);
            line.hasHeader = false;
        }
        const int64_t offset = ToStreamTime(offset_, line.base);
        // Rescaled first, since the offset is in the new base: at 1/90000, 50 s are 4500000.
        av_packet_rescale_ts(packet, stream.time_base, line.base);
        packet->time_base = line.base;
        if (packet->pts != AV_NOPTS_VALUE) packet->pts += offset;
        if (packet->dts != AV_NOPTS_VALUE) packet->dts += offset;
        // This compares the film's own index, so it has to come before the index is changed below.
        if (packet->stream_index == main_ && packet->pts != AV_NOPTS_VALUE) {
            const AVRational rate = av_guess_frame_rate(&film_, &stream, nullptr);
            const int64_t length = packet->duration > 0 || rate.num <= 0 ? FromStreamTime(packet->duration, line.base)
                                                                         : av_rescale(kSecond, rate.den, rate.num);
            // Pictures come in decoding order, so their times may go back: after one at 120 ms
            // that lasts 40 ms, another at 40 ms leaves the end at 160 ms.
            times.end = std::max(times.end.value_or(kNoTime), FromStreamTime(packet->pts, line.base) + length);
        }
        packet->stream_index = line.like;
        return 0;
    }
}

bool SegmentFilm::GoTo(int streamIndex, int64_t time) {
    const auto line = std::ranges::find(lines_, streamIndex, &Line::like);
    if (line == lines_.end() || time < begin_) return false;
    // FFmpeg refuses what lies behind the end by its playlist, which may be a little early.
    const int64_t start = FromStreamTime(film_.start_time, av_get_time_base_q());
    // Turned into the film's own times and kept a second off the end: in a film from 0 to 60 s,
    // 60.5 s becomes 59 s. A film shorter than a second gives its start.
    const int64_t own = std::min(time - offset_, std::max(start, start + length_ - kSecond));
    const int index = int(line - lines_.begin());
    return av_seek_frame(&film_, index, ToStreamTime(own, film_.streams[index]->time_base), AVSEEK_FLAG_BACKWARD) >= 0;
}

}    // namespace nolvaret
