#include "family/decoder/FilmEnd.h"

#include <algorithm>
#include <bit>
#include <string>
#include <string_view>

namespace nolvaret {
namespace {

// Enough for some packets that tell their time.
constexpr int64_t kBytesWithTimes = 2 << 20;
// Of Matroska: a cluster lasts for some seconds.
constexpr int64_t kLongestCluster = 64 << 20;
// A raw film has no times, so its pictures are counted: in a long one only the first, as a measure for the others.
constexpr int64_t kBytesToCount = 32 << 20;
// Sound varies less.
constexpr int64_t kSoundToCount = 4 << 20;

bool IsMatroska(const AVFormatContext& film) { return std::string_view(film.iformat->name).starts_with("matroska"); }

// Numbers from a header, with the most important byte first.
struct Header {
    std::string_view bytes;
    size_t at = 0;

    int64_t Take(int count, int64_t begin = 0) {
        for (; count > 0; --count) begin = begin << 8 | (at < bytes.size() ? static_cast<uint8_t>(bytes[at]) : 0), ++at;
        return begin;
    }
    // Of an element of Matroska. The highest number: its end isn't known yet.
    int64_t TakeLength() {
        const auto first = static_cast<uint8_t>(Take(1));
        const int more = std::countl_zero(first);
        if (first == 0) return 0;    // none is that long
        const int64_t length = Take(more, first & (0x7f >> more)), highest = (int64_t{1} << 7 * (more + 1)) - 1;
        return length == highest ? kEndOfTime : length;
    }
};

// A copy that has broken off: its header still tells the length of the whole film.
bool IsCutOff(const AVFormatContext& film) {
    const int64_t size = avio_size(film.pb), at = avio_tell(film.pb);
    std::string header(kHeaderBytes, 0);
    avio_seek(film.pb, 0, SEEK_SET);
    avio_read(film.pb, reinterpret_cast<uint8_t*>(header.data()), kHeaderBytes);
    avio_seek(film.pb, at, SEEK_SET);
    if (ToldEnd(header) > size) return true;
    if (!std::string_view(film.iformat->name).starts_with("mov")) return false;
    for (unsigned i = 0; i < film.nb_streams; ++i) {
        const int count = avformat_index_get_entries_count(film.streams[i]);
        const AVIndexEntry* last = avformat_index_get_entry(film.streams[i], count - 1);
        if (last && last->pos + last->size > size) return true;
    }
    return false;
}

// The first thing in a cluster is its time, perhaps behind a checksum.
bool IsCluster(std::string_view bytes) {
    constexpr std::string_view kId = "\x1f\x43\xb6\x75";
    if (!bytes.starts_with(kId) || bytes.size() < 16) return false;
    const int lengthBytes = std::countl_zero(static_cast<uint8_t>(bytes[4])) + 1;
    const char next = bytes[4 + lengthBytes];
    return next == '\xe7' || next == '\xbf';
}

// The last cluster that begins before `end`. Where there is none, `end`.
int64_t FindClusterBefore(AVIOContext* film, int64_t end) {
    constexpr int64_t kPiece = 1 << 20, kOverlap = 16;
    const int64_t before = avio_tell(film);
    std::string piece(kPiece + kOverlap, 0);
    int64_t found = end;
    for (int64_t at = end; found == end && at > std::max<int64_t>(0, end - kLongestCluster);) {
        const int64_t searched = at;
        at = std::max<int64_t>(0, at - kPiece);
        if (avio_seek(film, at, SEEK_SET) < 0) break;
        const int got = avio_read(film, reinterpret_cast<uint8_t*>(piece.data()), static_cast<int>(piece.size()));
        const std::string_view bytes(piece.data(), std::max(got, 0));
        for (int64_t i = std::min<int64_t>(got, searched - at); i-- > 0 && found == end;)
            if (IsCluster(bytes.substr(i))) found = at + i;
    }
    avio_seek(film, before, SEEK_SET);
    return found;
}

int64_t FindFirstPacket(const AVFormatContext& film) {
    int64_t first = 0;
    for (unsigned i = 0; i < film.nb_streams; ++i) {
        const AVIndexEntry* entry = avformat_index_get_entry(film.streams[i], 0);
        if (entry && (first == 0 || entry->pos < first)) first = entry->pos;
    }
    return first;
}

// False: the whole film is needed.
bool LeaveOutMiddle(const AVFormatContext& film, FileInput& file) {
    if (IsProgramStream(film) || film.iformat->name == std::string_view("flac")) {
        file.LeaveOut(FindFirstPacket(film) + kBytesWithTimes, file.Size() - kBytesWithTimes);
    } else if (IsMatroska(film)) {
        // Reading can begin at each cluster. The last one may have nothing but a torn picture.
        const int64_t last = FindClusterBefore(film.pb, avio_size(film.pb));
        file.LeaveOut(FindFirstPacket(film), FindClusterBefore(film.pb, last));
    } else {
        return false;
    }
    return true;
}

}    // namespace

int64_t ToldEnd(std::string_view header) {
    constexpr int64_t kMatroska = 0x1a45dfa3, kSegment = 0x18538067, kMxf = 0x060e2b34;
    Header next{header};
    const int64_t kind = next.Take(4);
    if (kind == kMatroska) {
        const int64_t length = next.TakeLength();
        next.at += length;
        const int64_t segment = next.Take(4) == kSegment ? next.TakeLength() : 0;
        return segment == 0 || segment == kEndOfTime ? segment : int64_t(next.at) + segment;
    }
    if (kind != kMxf) return 0;
    next.at = 16;
    const int64_t length = next.Take(1);
    next.at += (length > 0x80 ? length & 0x7f : 0) + 24;
    const int64_t index = next.Take(8);    // at the end of the film
    return index > 0 ? index : kEndOfTime;
}

bool IsProgramStream(const AVFormatContext& film) { return film.iformat->name == std::string_view("mpeg"); }

void KeepUnits(const AVFormatContext& film, AVFormatContext* again) {
    for (unsigned i = 0; i < std::min(again->nb_streams, film.nb_streams); ++i)
        again->streams[i]->time_base = film.streams[i]->time_base;
}

void StreamEnd::Add(const AVPacket& packet, const MediaStream& stream, bool isCounted) {
    const bool isTold = packet.pts != AV_NOPTS_VALUE, isDecoded = packet.dts != AV_NOPTS_VALUE;
    if (wait == kNoTime) wait = isCounted && isTold && isDecoded ? packet.pts - packet.dts : 0;
    const bool usesDecoding = isDecoded && (isCounted || !isTold);
    int64_t time = FromStreamTime(usesDecoding ? packet.dts + wait : packet.pts, stream.timeBase);
    if (time == kNoTime) time = std::max<int64_t>(0, end);
    const bool isPicture = stream.codec->codec_type == AVMEDIA_TYPE_VIDEO;
    time += isPicture ? stream.FrameDuration() : FromStreamTime(packet.duration, stream.timeBase);
    end = std::max(end, time);
}

bool LacksLength(const AVFormatContext& film, const MediaInfo& info) {
    if (!info.canSeek || info.isStill || IsFilmList(film)) return false;
    // Only some pictures of a program stream tell their time, and it seems to end with the last of these. A Matroska
    // film that doesn't begin at time 0 tells its length or its end: that depends on the program that wrote it.
    return info.duration <= 0 || IsLengthGuessed(film) || IsProgramStream(film) ||
           (IsMatroska(film) && info.start > 0) || IsCutOff(film);
}

void FindLength(const AVFormatContext& film, FileInput& file, MediaInfo* info) {
    const bool isCounted = !LeaveOutMiddle(film, file), isGuessed = IsLengthGuessed(film);
    const bool isOnlySound = info->programs.front().pictures.empty();
    const int64_t most = !isCounted ? kEndOfTime : isOnlySound ? kSoundToCount : kBytesToCount;
    AVFormatContext* opened = avformat_alloc_context();
    if (!opened) return;
    opened->pb = file.Context();
    if (avformat_open_input(&opened, nullptr, film.iformat, nullptr) < 0) return;    // which frees it
    const MediaFilePtr input(opened);
    KeepUnits(film, opened);
    if (isCounted) avformat_find_stream_info(input.get(), nullptr);    // only then all packets tell how long they last
    const PacketPtr packet(av_packet_alloc());
    std::vector<StreamEnd> lines(info->streams.size());
    bool isOver = !packet;
    int64_t read = 0;    // FFmpeg has more already
    while (!isOver && read < most) {
        isOver = av_read_frame(input.get(), packet.get()) < 0;
        if (isOver) break;
        read = std::max(read, packet->pos + packet->size);
        const auto index = static_cast<size_t>(packet->stream_index);
        if (index < lines.size() && input->streams[index]->id == info->streams[index].id)
            lines[index].Add(*packet, info->streams[index], IsProgramStream(film));
        av_packet_unref(packet.get());
    }

    const bool isCutOff = IsCutOff(film);
    const double share = isOver ? 1 : double(read) / double(file.Size());
    int64_t longest = IsProgramStream(film) ? info->duration : 0;
    for (size_t i = 0; i < lines.size(); ++i) {
        if (lines[i].end == kNoTime) continue;
        MediaStream& stream = info->streams[i];
        const int64_t start = FromStreamTime(film.streams[stream.index]->start_time, stream.timeBase);
        const int64_t from = start == kNoTime ? info->start : start;
        const int64_t length = RoundToInt64(double(lines[i].end - from) / share);
        // Its clock may have jumped.
        const bool isKnown = stream.duration > 0 && !isCutOff && !isGuessed;
        if (isKnown && (length < stream.duration || length > stream.duration + kSecond)) continue;
        if (start != kNoTime) stream.duration = length;
        longest = std::max(longest, from + length - info->start);
    }
    if (longest <= 0) return;
    info->duration = longest;
    // FFmpeg guesses from the bit rate how long a stream is of which nothing came at the end.
    if (isCutOff)
        for (MediaStream& stream : info->streams) stream.duration = std::min(stream.duration, longest);
}

}    // namespace nolvaret
