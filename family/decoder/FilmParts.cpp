/*
 * Finds where a film changes its streams or its clock, and the offset that lets its times run on
 * there. FindReels samples the tables of a transport stream, and its bytes go into FindParts,
 * which opens one reel after the other and has FindJoints search it for jumps of the clock. Order
 * matters, since each part starts from the offset of the one before it. Both searches take
 * samples, halve the stretch between two that differ, and settle the rest by reading. ReadReel and
 * PassShortPart deal with parts so short that the samples missed them.
 */
#include "family/decoder/FilmParts.h"

#include <algorithm>
#include <chrono>
#include <optional>
#include <string_view>

#include "family/decoder/ClockRepair.h"
#include "family/decoder/FilmEnd.h"

namespace nolvaret {
namespace {

// Of the film's times, and of its tables. A shorter part in its middle is met when it is read.
constexpr int kSamples = 8, kTableSamples = 32;
constexpr std::chrono::seconds kMostTime{1};    // on a slow disk it isn't worth more
constexpr int64_t kNear = 512 << 10;            // bytes: from here on reading is faster than searching
constexpr int64_t kFarthest = 8 << 20;          // where pictures or sound have ended earlier than the film
constexpr int64_t kBytesAtEnd = 2 << 20;        // enough for the last packet of each stream

bool IsTransportStream(const AVFormatContext& film) { return film.iformat->name == std::string_view("mpegts"); }

// Reading begins at `byte` as if the film did, in a format that is given and not guessed. `file`
// stays the caller's and has to outlive the result; two inputs on the same one would move each
// other's position.
MediaFilePtr OpenAt(const AVFormatContext& film, FileInput& file, int64_t byte) {
    AVFormatContext* opened = avformat_alloc_context();
    if (!opened) return nullptr;
    opened->pb = file.Context();
    avio_seek(opened->pb, byte, SEEK_SET);
    // It frees that on failure.
    return MediaFilePtr(avformat_open_input(&opened, nullptr, film.iformat, nullptr) < 0 ? nullptr : opened);
}

// ---- Where a transport stream goes on with other streams ----

struct NamedStream {
    int id;
    AVMediaType type;
    AVCodecID codec;
};
using NamedStreams = std::vector<NamedStream>;

// By the next tables from there on.
NamedStreams StreamsAt(const AVFormatContext& film, FileInput& file, int64_t byte) {
    NamedStreams streams;
    // If nothing can be opened there, the list stays empty, and HaveChanged then finds no change.
    const MediaFilePtr input = OpenAt(film, file, byte);
    for (unsigned i = 0; input && i < input->nb_streams; ++i) {
        const AVCodecParameters& codec = *input->streams[i]->codecpar;
        if (codec.codec_type == AVMEDIA_TYPE_VIDEO || codec.codec_type == AVMEDIA_TYPE_AUDIO)
            streams.push_back({input->streams[i]->id, codec.codec_type, codec.codec_id});
    }
    return streams;
}

// One has another codec, or has gone and another one has come in its place.
bool HaveChanged(const NamedStreams& before, const NamedStreams& now) {
    const auto isIn = [](const NamedStreams& all, const NamedStream& stream) {
        return std::ranges::any_of(
            all, [&](const NamedStream& each) { return each.id == stream.id && each.type == stream.type; });
    };
    // A stream that is just gone or just added is no change. From sound 257 to sound 258 is one if
    // 257 is gone; if both are there now, it isn't.
    return std::ranges::any_of(now, [&](const NamedStream& next) {
        return std::ranges::any_of(before, [&](const NamedStream& old) {
            if (old.id == next.id) return old.codec != next.codec;
            return old.type == next.type && !isIn(now, old) && !isIn(before, next);
        });
    });
}

// Between these bytes, behind which others are named: where that begins, with a list of the programmes.
int64_t FindChange(const AVFormatContext& film, FileInput& file, int64_t from, int64_t to, const NamedStreams& before) {
    constexpr std::string_view kList("\x47\x40\0", 3);
    const auto isBehind = [&](int64_t byte) { return HaveChanged(before, StreamsAt(film, file, byte)); };
    // At `from` the old streams are still named, at `to` the others, and each halving keeps it so.
    // 8 MB take four of them to come down to kNear.
    while (to - from > kNear) {
        const int64_t middle = from + (to - from) / 2;
        (isBehind(middle) ? to : from) = middle;
    }
    // StreamsAt tells of the next tables behind a byte, so the first new list may itself lie
    // behind `to`: hence the bytes beyond it.
    std::string bytes(to - from + kNear, 0);
    bytes.resize(std::max(0, file.ReadAt(from, bytes.data(), static_cast<int>(bytes.size()))));
    for (size_t at = 0; (at = bytes.find(kList, at)) != bytes.npos; ++at)
        if (isBehind(from + int64_t(at))) return from + int64_t(at);
    return to;
}

// Each stream of a film goes on in one of its kind: that of the same id, or else one that is new.
std::shared_ptr<const MediaInfo> GoOnWith(const MediaInfo& film, MediaInfo reel) {
    // The result has as many streams as `film`, in the same order, so an index or a programme of
    // the film also fits the reel.
    std::vector<MediaStream> streams;
    for (const MediaStream& before : film.streams) {
        const auto isLike = [&](const MediaStream& next) {
            return next.codec && next.codec->codec_type == before.codec->codec_type && HasFormat(*next.codec);
        };
        const auto isNew = [&](const MediaStream& next) {
            return std::ranges::none_of(film.streams, [&](const MediaStream& old) {
                return old.id == next.id && old.codec->codec_type == next.codec->codec_type;
            });
        };
        auto next = std::ranges::find_if(reel.streams,
                                         [&](const MediaStream& each) { return isLike(each) && each.id == before.id; });
        // The same id goes first. A stream that was already moved out has no codec left, so isLike
        // doesn't take it twice.
        if (next == reel.streams.end())
            next = std::ranges::find_if(reel.streams,
                                        [&](const MediaStream& each) { return isLike(each) && isNew(each); });
        streams.emplace_back();    // it has none there
        // No packet has this id, so nothing is read for it. Below it still gets empty parameters,
        // as its codec type is read elsewhere without asking.
        streams.back().id = -1;
        if (next != reel.streams.end()) streams.back() = std::move(*next);
        streams.back().index = before.index;
        streams.back().clock = before.clock;
        if (!streams.back().codec) streams.back().codec.reset(avcodec_parameters_alloc());
    }
    reel.streams = std::move(streams);
    reel.programs = film.programs;
    return std::make_shared<MediaInfo>(std::move(reel));
}

// What `input` reads from that byte on. Its times run on from `end`, when the pictures before it are over; `offset`:
// theirs.
std::optional<FilmPart> BeginReel(AVFormatContext* input, int64_t byte, const MediaInfo& film, int main, int64_t end,
                                  int64_t offset) {
    if (!input || avformat_find_stream_info(input, nullptr) < 0) return {};
    FilmPart reel{.byte = byte, .offset = offset, .streams = GoOnWith(film, ReadMediaInfo(*input, false))};
    const int64_t told = reel.streams->streams[main].firstPacket;
    const int64_t start = told == kNoTime ? reel.streams->start : told;
    // With an `end` of 100 s, an offset of 0 and a first packet at 10 s, the pause is -90 s. So
    // the offset becomes 90 s and the reel starts at 100 s. From 99.8 s on it would overlap by
    // less than half a second, and the offset would stay.
    const int64_t pause = end == kNoTime ? 0 : start + offset - end;
    if (pause < -kSecond / 2 || pause > ClockRepair::kLongestPause) reel.offset = end - start;
    reel.start = start + reel.offset;
    return reel;
}

// ---- Where its clock begins anew ----

class PartSearch {
public:
    // Of what begins at that byte.
    PartSearch(AVFormatContext& film, const MediaInfo& info, int main, int64_t begin)
        : film_(film), info_(info), main_(main), begin_(begin), packet_(av_packet_alloc()) {}

    int64_t Begin() const { return begin_; }

    struct Point {
        int64_t byte, time;
    };

    // The first packet of the main stream from there on, unless its time is damaged.
    std::optional<Point> PointFrom(int64_t byte) {
        // A packet is dropped again unless the next one of its stream is later by less than a
        // second. Of 5 s, 9000 s, 6 s and 6.04 s the third is returned. If 8 MB or the film's end
        // pass without such a pair, there is none.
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
    bool LearnFormats() { return GoTo(begin_) && avformat_find_stream_info(&film_, nullptr) >= 0; }

    // Between two bytes. The first one lies in the part `before`.
    std::optional<FilmPart> Joint(int64_t from, int64_t to, const FilmPart& before) {
        // `time - told` is the offset that the repaired clock uses at a packet. A further change
        // within the stretch replaces `part`, so the last one counts. If the offset comes back to
        // that of `before`, there is no joint.
        FilmPart part{.offset = before.offset};
        // How far the streams lie apart shows a little earlier.
        ReadOn(std::max(before.byte, from - kNear), before.offset, [&](int stream, int64_t told, int64_t time) {
            if (stream != main_) return true;
            if (std::abs(time - told - part.offset) > kMillisecond) part = {packet_->pos, time, time - told};
            return packet_->pos < to;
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
        ReadOn(begin_, 0, [&](int stream, int64_t, int64_t) { return add(stream) && stream != main_; });
        // Just `wait` is to stay from the beginning. The ends found there have to go, since Add
        // keeps the later one.
        for (StreamEnd& stream : ends) stream.end = kNoTime;
        ReadOn(from->byte, last.offset, [&](int stream, int64_t, int64_t) { return add(stream); });
        return ends;
    }

private:
    bool GoTo(int64_t byte) { return packet_ && av_seek_frame(&film_, -1, byte, AVSEEK_FLAG_BYTE) >= 0; }
    // Passes over streams that `info_` doesn't know. `stream` is an index into `info_`, which may
    // differ from FFmpeg's, hence the comparison by id. The packet lasts until the next call.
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
            // Taken first, since Correct changes the times in the packet itself.
            const int64_t told = Time(stream);
            if (told == kNoTime) continue;
            clock.Correct(*packet_, stream, main_, info_.streams[stream].timeBase, false);
            if (!goesOn(stream, told, Time(stream))) return;
        }
    }

    AVFormatContext& film_;
    const MediaInfo& info_;
    const int main_;
    const int64_t begin_;
    const PacketPtr packet_;
};

void FindJoints(PartSearch& search, int64_t end, std::vector<FilmPart>* parts) {
    using Point = PartSearch::Point;
    const size_t before = parts->size();
    const int64_t size = end - search.Begin();
    const auto limit = std::chrono::steady_clock::now() + kMostTime;
    const auto isLate = [&] { return std::chrono::steady_clock::now() > limit; };
    std::vector<Point> points;
    std::vector<double> paces;    // 100 ns a byte
    // The ninth sample lies near the end, as the last eighth would otherwise go unseen. In a short
    // film two samples may meet the same packet; it counts once, so that the bytes rise and no
    // pace is divided by 0.
    for (int i = 0; i <= kSamples && !isLate(); ++i) {
        const int64_t last = points.empty() ? -1 : points.back().byte;
        const auto next =
            search.PointFrom(i < kSamples ? search.Begin() + size / kSamples * i : std::max(last, end - kNear));
        if (!next && points.empty()) return;
        if (!next || next->byte <= last) continue;
        if (last >= 0 && next->time > points.back().time)
            paces.push_back(double(next->time - points.back().time) / double(next->byte - last));
        points.push_back(*next);
    }
    // The middle one of the paces: a stretch with a joint may seem far too fast, which would spoil
    // a mean but hardly moves this.
    const auto usual = paces.begin() + std::ssize(paces) / 2;
    std::ranges::nth_element(paces, usual);
    const double pace = paces.empty() ? 0 : *usual;
    // The clock has gone back, or much further than so many bytes last.
    const auto hasJumped = [&](const Point& from, const Point& to) {
        // At 1 s per MB, 100 MB may last 150 s, with the longest pause on top. Going back at all
        // is a jump. Without a pace, just the pause is allowed.
        const double passed = double(to.time - from.time), expected = pace * double(to.byte - from.byte);
        return passed < 0 || passed > expected * 3 / 2 + ClockRepair::kLongestPause;
    };
    if (std::ranges::adjacent_find(points, hasJumped) == points.end() || !search.LearnFormats()) return;
    // A stretch may have several joints: behind one the search goes on from `to`, until no jump is
    // left up to the next sample.
    for (size_t i = 1; i < points.size(); ++i)
        for (Point from = points[i - 1], to; hasJumped(from, points[i]); from = to) {
            // Out of time, it stops here as long as no joint was found. After the first one it
            // goes on to the others.
            if (parts->size() == before && isLate()) return;
            to = points[i];
            while (to.byte - from.byte > kNear) {
                const std::optional<Point> middle = search.PointFrom((from.byte + to.byte) / 2);
                if (!middle || middle->byte >= to.byte) break;
                (hasJumped(from, *middle) ? to : from) = *middle;
            }
            if (auto part = search.Joint(from.byte, to.byte, parts->back()))
                parts->push_back(std::move(*part));
            else if (isLate())
                return;    // it only has fewer bytes there
        }
}

}    // namespace

bool MayHaveParts(const AVFormatContext& film) {
    return IsTransportStream(film) || IsProgramStream(film) || film.iformat->name == std::string_view("flac");
}

std::vector<int64_t> FindReels(const AVFormatContext& film, FileInput& file) {
    std::vector<int64_t> reels{0};
    if (!IsTransportStream(film)) return reels;
    const int64_t size = file.Size();
    const auto limit = std::chrono::steady_clock::now() + kMostTime;
    NamedStreams streams = StreamsAt(film, file, 0);
    for (int64_t i = 1, from = 0; i <= kTableSamples && std::chrono::steady_clock::now() < limit; ++i) {
        const int64_t to = i < kTableSamples ? size / kTableSamples * i : size - kNear;
        if (to <= from) continue;
        if (HaveChanged(streams, StreamsAt(film, file, to))) {
            reels.push_back(FindChange(film, file, from, to, streams));
            streams = StreamsAt(film, file, reels.back());
        }
        from = to;
    }
    return reels;
}

std::optional<FilmPart> ReadReel(const AVFormatContext& film, FileInput& file, int64_t byte, int64_t before,
                                 const MediaInfo& info, int main, int64_t end, int64_t offset) {
    const NamedStreams streams = StreamsAt(film, file, before);
    if (!HaveChanged(streams, StreamsAt(film, file, byte))) return {};
    const int64_t begin = FindChange(film, file, std::max(before, byte - kFarthest), byte, streams);
    std::optional<FilmPart> reel = BeginReel(OpenAt(film, file, begin).get(), begin, info, main, end, offset);
    // It counts if its times run on with the offset it was given; a reel that needs another one is
    // refused.
    return reel && reel->offset == offset ? reel : std::nullopt;
}

std::vector<FilmPart> FindParts(const AVFormatContext& film, FileInput& file, const std::vector<int64_t>& reels,
                                MediaInfo* info) {
    const MediaProgram& program = info->programs.front();
    if (program.pictures.empty() && program.sound.empty()) return {};
    const int main = program.pictures.empty() ? program.sound.front().streams.front() : program.pictures.front();
    std::vector<FilmPart> parts{{.start = info->start}};
    std::vector<StreamEnd> ends;
    for (size_t i = 0; i < reels.size(); ++i) {
        const int64_t to = i + 1 < reels.size() ? reels[i + 1] : file.Size();
        file.EndAt(i + 1 < reels.size() ? to : kEndOfTime);
        const MediaFilePtr input = OpenAt(film, file, reels[i]);
        if (!input) return {};
        if (i > 0) {
            auto next = BeginReel(input.get(), reels[i], *info, main, ends[main].end, parts.back().offset);
            if (!next) return {};
            parts.push_back(std::move(*next));
        }
        // `parts` may move its elements when joints are added. The search refers to the MediaInfo
        // itself, which stays where it is.
        PartSearch search(*input, parts.back().streams ? *parts.back().streams : *info, main, reels[i]);
        FindJoints(search, to, &parts);
        // With several reels this is needed even if there is one part so far: the next round takes
        // the end of the main stream from it.
        if (parts.size() > 1 || reels.size() > 1) ends = search.Ends(parts.back(), to);
    }
    if (parts.size() == 1) return {};

    int64_t longest = 0;
    for (size_t i = 0; i < ends.size(); ++i) {
        // The last part's offset is already in these ends: if it is 60 s and the part's own clock
        // stops at 30 s, a film that starts at 1 s gets 89 s.
        const int64_t end = ends[i].end;
        if (end == kNoTime) continue;
        MediaStream& stream = info->streams[i];
        const int64_t start = FromStreamTime(film.streams[stream.index]->start_time, stream.timeBase);
        if (start != kNoTime) stream.duration = end - start;
        longest = std::max(longest, end - info->start);
    }
    if (longest > 0) info->duration = longest;
    return parts;
}

int64_t PassShortPart(int64_t byte, int64_t time, const FilmPart& film,
                      const std::function<int64_t(int64_t byte)>& timeFrom) {
    const int64_t longest = film.start / kSamples;    // else it would have been found
    for (int64_t back = 0; back <= longest; back = std::max(2 * back, kSecond)) {
        // Goes back by 0, 1, 2, 4 s and so on, turned into bytes by the film's mean pace. A film
        // of 800 s and 800 MB is searched up to 64 s back, as 128 s would exceed an eighth of it.
        const int64_t from = std::max<int64_t>(0, byte - av_rescale(film.byte, back, film.start));
        // This fits if it isn't later than `time`, nor much earlier than the step explains. For
        // 500 s and a step of 8 s it may lie between 492 s less the longest pause and 500 s.
        const int64_t first = timeFrom(from);
        if (first <= time && first >= time - back - ClockRepair::kLongestPause) return from;
    }
    return byte;
}

}    // namespace nolvaret
