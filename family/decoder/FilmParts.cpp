#include "family/decoder/FilmParts.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <string_view>

#include "family/decoder/ClockRepair.h"
#include "family/decoder/FilmEnd.h"

namespace nolvaret {
namespace {

constexpr int kSamples = 8;                      // of the film's times. A shorter part in its middle may be missed
constexpr std::chrono::seconds kMostTime{1};     // on a slow disk it isn't worth more
constexpr int64_t kNear = 512 << 10;             // bytes: from here on reading is faster than searching
constexpr int64_t kFarthest = 8 << 20;           // where pictures or sound have ended earlier than the film
constexpr int64_t kBytesAtEnd = 2 << 20;         // enough for the last packet of each stream
constexpr int64_t kHalfDay = 43200 * kSecond;    // a clock that was set back may seem to have gone round

class PartSearch {
public:
    PartSearch(AVFormatContext& film, const MediaInfo& info, int main)
        : film_(film), info_(info), main_(main), packet_(av_packet_alloc()) {}

    struct Point {
        int64_t byte, time;
        bool IsBefore(const Point& later) const { return later.time >= time && later.time - time < kHalfDay; }
    };

    // The first packet of the main stream from there on, unless its time is damaged.
    std::optional<Point> PointFrom(int64_t byte) {
        std::optional<Point> first;
        if (!GoTo(byte)) return first;
        for (int stream; Read(&stream) && packet_->pos < byte + kFarthest;) {
            const int64_t time = stream == main_ ? Time(stream) : kNoTime;
            if (time == kNoTime || packet_->pos < 0) continue;
            if (first && time > first->time && time - first->time < kSecond) return first;
            first = Point{packet_->pos, time};
        }
        return std::nullopt;
    }

    // Only then do packets tell how long they last, which counts where clocks jump.
    bool LearnFormats() { return GoTo(0) && avformat_find_stream_info(&film_, nullptr) >= 0; }

    // Between two points. The first one lies in the part `before`.
    std::optional<FilmPart> Joint(Point from, Point to, const FilmPart& before) {
        while (to.byte - from.byte > kNear) {
            const std::optional<Point> middle = PointFrom((from.byte + to.byte) / 2);
            if (!middle || middle->byte >= to.byte) break;
            (from.IsBefore(*middle) ? from : to) = *middle;
        }
        FilmPart part{.offset = before.offset};
        // How far the streams lie apart shows a little earlier.
        ReadOn(std::max(before.byte, from.byte - kNear), before.offset, [&](int stream, int64_t told, int64_t time) {
            if (stream != main_) return true;
            if (std::abs(time - told - part.offset) > kMillisecond) part = {packet_->pos, time, time - told};
            return packet_->pos < to.byte;
        });
        return part.byte > 0 && part.offset != before.offset ? std::optional(part) : std::nullopt;
    }

    std::vector<StreamEnd> Ends(const FilmPart& last, int64_t size) {
        std::vector<StreamEnd> ends(info_.streams.size());
        const std::optional<Point> from = PointFrom(std::max(last.byte, size - kBytesAtEnd));
        if (!from) return ends;
        const auto add = [&](int stream) {
            ends[stream].Add(*packet_, info_.streams[stream], IsProgramStream(film_));
            return true;
        };
        // How long pictures wait until they are shown is told by the first one.
        ReadOn(0, 0, [&](int stream, int64_t, int64_t) { return add(stream) && stream != main_; });
        for (StreamEnd& stream : ends) stream.end = kNoTime;
        ReadOn(from->byte, last.offset, [&](int stream, int64_t, int64_t) { return add(stream); });
        return ends;
    }

private:
    bool GoTo(int64_t byte) { return packet_ && av_seek_frame(&film_, -1, byte, AVSEEK_FLAG_BYTE) >= 0; }
    bool Read(int* stream) {
        do {
            av_packet_unref(packet_.get());
            if (av_read_frame(&film_, packet_.get()) < 0) return false;
            const auto isIt = [&](const MediaStream& known) {
                return known.id == film_.streams[packet_->stream_index]->id;
            };
            *stream = static_cast<int>(std::ranges::find_if(info_.streams, isIt) - info_.streams.begin());
        } while (*stream == std::ssize(info_.streams));
        return true;
    }
    int64_t Time(int stream) const { return DecodeTime(*packet_, info_.streams[stream].timeBase); }

    // As the film is played. `goesOn` gets each packet's stream, and when it is decoded by its own clock and by ours.
    template <class GoesOn>
    void ReadOn(int64_t byte, int64_t offset, GoesOn goesOn) {
        ClockRepair clock;
        clock.Open({.streams = info_.Clocks(), .mayJump = true});
        clock.Restart(offset);
        if (!GoTo(byte)) return;
        for (int stream; Read(&stream);) {
            const int64_t told = Time(stream);
            if (told == kNoTime) continue;
            clock.Correct(*packet_, stream, main_, info_.streams[stream].timeBase, false);
            if (!goesOn(stream, told, Time(stream))) return;
        }
    }

    AVFormatContext& film_;
    const MediaInfo& info_;
    const int main_;
    const PacketPtr packet_;
};

}    // namespace

bool MayHaveParts(const AVFormatContext& film) {
    return film.iformat->name == std::string_view("mpegts") || IsProgramStream(film);
}

// FFmpeg lists them all in one programme.
bool GoesOnInOtherStreams(const AVFormatContext& film) {
    const auto repeats = [&](const AVProgram* program) {
        std::vector<AVCodecID> codecs;
        std::vector<size_t> pictures;    // their places among these
        for (unsigned i = 0; i < program->nb_stream_indexes; ++i) {
            const AVCodecParameters& codec = *film.streams[program->stream_index[i]]->codecpar;
            if (codec.codec_type != AVMEDIA_TYPE_VIDEO && codec.codec_type != AVMEDIA_TYPE_AUDIO) continue;
            if (codec.codec_type == AVMEDIA_TYPE_VIDEO) pictures.push_back(codecs.size());
            // FFmpeg tells these two apart only once it has decoded some.
            codecs.push_back(codec.codec_id == AV_CODEC_ID_MP3 ? AV_CODEC_ID_MP2 : codec.codec_id);
        }
        if (pictures.size() < 2) return false;
        const auto later = codecs.begin() + std::ptrdiff_t(pictures[1] - pictures[0]);
        return std::equal(later, codecs.end(), codecs.begin());
    };
    return film.iformat->name == std::string_view("mpegts") &&
           std::any_of(film.programs, film.programs + film.nb_programs, repeats);
}

std::vector<FilmPart> FindParts(const AVFormatContext& film, FileInput& file, MediaInfo* info) {
    const MediaProgram& program = info->programs.front();
    if (program.pictures.empty() && program.sound.empty()) return {};
    AVFormatContext* opened = avformat_alloc_context();
    if (!opened) return {};
    opened->pb = file.Context();
    AVDictionary* options = nullptr;
    int64_t merges = 0;
    if (film.iformat->priv_class) av_opt_get_int(film.priv_data, kMergesStreams, 0, &merges);    // else it has none
    av_dict_set_int(&options, kMergesStreams, merges, 0);
    const int error = avformat_open_input(&opened, nullptr, film.iformat, &options);    // frees it on failure
    av_dict_free(&options);
    if (error < 0) return {};
    const MediaFilePtr input(opened);
    PartSearch search(*input, *info,
                      program.pictures.empty() ? program.sound.front().streams.front() : program.pictures.front());

    std::vector<FilmPart> parts{{.start = info->start}};
    std::optional<PartSearch::Point> last = search.PointFrom(0);
    const int64_t size = file.Size();
    const auto limit = std::chrono::steady_clock::now() + kMostTime;
    for (int i = 1; last && i <= kSamples; ++i) {
        if (parts.size() == 1 && std::chrono::steady_clock::now() > limit) return {};
        const auto next = search.PointFrom(i < kSamples ? size / kSamples * i : std::max(last->byte, size - kNear));
        if (!next || next->byte <= last->byte) continue;
        if (!last->IsBefore(*next)) {
            if (parts.size() == 1 && !search.LearnFormats()) return {};
            if (const auto part = search.Joint(*last, *next, parts.back())) parts.push_back(*part);
        }
        last = next;
    }
    if (parts.size() == 1) return {};

    const std::vector<StreamEnd> ends = search.Ends(parts.back(), size);
    for (size_t i = 0; i < ends.size(); ++i) {
        const int64_t end = ends[i].end;
        if (end == kNoTime) continue;
        MediaStream& stream = info->streams[i];
        const int64_t start = FromStreamTime(film.streams[stream.index]->start_time, stream.timeBase);
        if (start != kNoTime) stream.duration = end - start;
        info->duration = std::max(info->duration, end - info->start);
    }
    return parts;
}

}    // namespace nolvaret
