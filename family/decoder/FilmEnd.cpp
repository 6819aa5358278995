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

int64_t ReadElementLength(AVIOContext* film) {
    const auto first = static_cast<uint8_t>(avio_r8(film));
    if (first == 0) return 0;    // no element is that long
    const int more = std::countl_zero(first);
    int64_t length = first & (0x7f >> more);
    for (int i = 0; i < more; ++i) length = length << 8 | avio_r8(film);
    return length;
}

// Of a Matroska film, as its header tells it. 0: it has none. A recorder tells it last, so until then it's endless.
int64_t ReadWholeSize(AVIOContext* film) {
    constexpr unsigned kSegment = 0x18538067;
    constexpr int64_t kUnknown = (int64_t{1} << 56) - 1;
    const int64_t before = avio_tell(film);
    avio_seek(film, 4, SEEK_SET);
    avio_skip(film, ReadElementLength(film));
    const int64_t length = avio_rb32(film) == kSegment ? ReadElementLength(film) : 0;
    const int64_t size = length == kUnknown ? kEndOfTime : length > 0 ? avio_tell(film) + length : 0;
    avio_seek(film, before, SEEK_SET);
    return size;
}

// Where an MXF film ends with its index, as its header tells it. 0: it is still being recorded, or was broken off.
int64_t ReadFooterPlace(AVIOContext* film) {
    constexpr int64_t kKey = 16, kBefore = 24;
    const int64_t before = avio_tell(film);
    avio_seek(film, kKey, SEEK_SET);
    const int lengthBytes = avio_r8(film);
    avio_skip(film, (lengthBytes > 0x80 ? lengthBytes & 0x7f : 0) + kBefore);
    const auto place = static_cast<int64_t>(avio_rb64(film));
    avio_seek(film, before, SEEK_SET);
    return place;
}

// A copy that has broken off: its header still tells the length of the whole film.
bool IsCutOff(const AVFormatContext& film) {
    const int64_t size = avio_size(film.pb);
    if (IsMatroska(film)) return ReadWholeSize(film.pb) > size;
    if (film.iformat->name == std::string_view("mxf")) {
        const int64_t footer = ReadFooterPlace(film.pb);
        return footer <= 0 || footer >= size;
    }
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
