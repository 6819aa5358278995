/*
 * Measures the films that an ffconcat list names and writes what it finds back into the list's
 * text, so that FFmpeg can seek in it. CompleteList has to come first: LeaveOutRest and CloseGap
 * parse the lengths it added, and cut out time that turned out to be missing. Between these calls
 * nothing is kept but the text itself. The time bases take another way: FFmpeg hands them on as
 * tags of the packets, where ConvertTimes picks them up.
 */
#include "family/decoder/FilmList.h"

#include <algorithm>
#include <cerrno>
#include <climits>
#include <filesystem>
#include <optional>
#include <sstream>
#include <string_view>
#include <vector>

#include "family/decoder/FilmEnd.h"
#include "platform/system/File.h"

extern "C" {
#include <libavutil/avstring.h>
#include <libavutil/parseutils.h>
}

namespace nolvaret {
namespace {

constexpr const char* kTimeBase = "time_base_";    // of a stream, whose index follows
constexpr const char* kDuration = "duration";
// The # makes this line a remark to FFmpeg, which skips it, while ParseList reads it back.
constexpr const char* kLength = "#length";    // of the film itself: the list may show its end for longer

struct Times {
    int64_t start = 0, end = 0;    // 100 ns, in the film's own time
    std::vector<AVRational> bases = {};
    bool isLost = false;    // it isn't there, or damaged from its beginning on
};

struct ListedFilm {
    std::string name, lines;    // all that the list tells of it; no name: what stands before the first film
    int64_t in = kNoTime, out = kNoTime, duration = kNoTime, length = kNoTime;
    bool isLost = false;

    // Appends to the text and leaves the parsed fields as they are. Times go from units of 100 ns
    // to microseconds: 25000000 becomes "2500000us", and what is below zero becomes 0.
    void Tell(const char* keyword, int64_t time) {    // the last one counts
        lines += keyword + (" " + std::to_string(std::max<int64_t>(0, time) / 10)) + "us\n";
    }
};

// None: it is a list itself, or that took too long.
std::optional<Times> ReadTimes(const std::string& path, const AVIOInterruptCB& cancelled) {
    const auto isCancelled = [&] { return cancelled.callback(cancelled.opaque) != 0; };
    if (isCancelled()) return std::nullopt;
    // An unreadable film stays in the list, with times of 0 and without time bases, while a lost
    // one is taken out by WithoutLost.
    const Times kUnreadable, kLost{.isLost = true};    // FFmpeg ends the list there
    FileInput file;
    const HRESULT found = file.Open(path, isCancelled, isCancelled);
    if (found == ResultOfErrno(ENOENT)) return kLost;
    AVFormatContext* opened = found == S_OK ? avformat_alloc_context() : nullptr;
    if (!opened) return kUnreadable;
    opened->interrupt_callback = cancelled;
    opened->pb = file.Context();
    AVDictionary* options = nullptr;
    av_dict_set(&options, "protocol_whitelist", "file,crypto,data", 0);
    const int error = avformat_open_input(&opened, ("file:" + path).c_str(), nullptr, &options);
    av_dict_free(&options);
    // A file that fails says nothing about the film, so that stays in the list. If its bytes came
    // and still can't be opened, it is lost.
    if (error < 0) return isCancelled() ? std::nullopt : std::optional(file.Fails() ? kUnreadable : kLost);
    const MediaFilePtr film(opened);
    if (avformat_find_stream_info(film.get(), nullptr) < 0 && !isCancelled()) return kUnreadable;
    MediaInfo info = ReadMediaInfo(*film, false);
    if (LacksLength(*film, info)) {
        // FindLength may leave out the middle of the file it reads, so it gets one of its own, and
        // `film` keeps its place.
        FileInput again;
        if (again.Open(path, isCancelled, isCancelled) == S_OK) FindLength(*film, again, &info);
    }
    if (info.isStill) info.duration = std::max(info.duration, info.streams[0].FrameDuration());
    if (info.duration <= 0 || isCancelled()) return std::nullopt;
    Times times{info.start, info.start + info.duration};
    for (const MediaStream& stream : info.streams) times.bases.push_back(stream.timeBase);
    return times;
}

// Those that differ from the list's, as ConvertTimes reads them.
std::string TellBases(const std::vector<AVRational>& own, const std::vector<AVRational>& ofList) {
    // Streams are paired by their index, and those beyond the shorter list get no line. Against
    // 1/1000 a first stream of 1/90000 gives "file_packet_meta time_base_0 1/90000"; 2/50 against
    // 1/25 is equal and gives none.
    std::string lines;
    for (size_t i = 0; i < std::min(own.size(), ofList.size()); ++i)
        if (av_cmp_q(own[i], ofList[i]) != 0)
            lines += "file_packet_meta " + (kTimeBase + std::to_string(i)) + " " + std::to_string(own[i].num) + "/" +
                     std::to_string(own[i].den) + "\n";
    return lines;
}

std::string TakeWord(const char** text) {
    char* word = av_get_token(text, " \t\r");
    const std::string taken = word ? word : "";
    av_free(word);
    return taken;
}

int64_t ParseTime(const std::string& text) {
    int64_t microseconds = 0;
    return av_parse_time(&microseconds, text.c_str(), 1) < 0 ? kNoTime : microseconds * 10;
}

std::vector<ListedFilm> ParseList(const std::string& list) {
    std::vector<ListedFilm> films(1);
    std::istringstream lines(list);
    // The line is added after the body has run, so a "file" line goes to the film it has just
    // begun. Lines with other keywords are kept as they are.
    for (std::string line; std::getline(lines, line); films.back().lines += line + "\n") {
        const char* rest = line.c_str();
        const std::string keyword = TakeWord(&rest);
        if (keyword == "file") films.push_back({.name = TakeWord(&rest), .lines = {}});
        if (keyword == "inpoint") films.back().in = ParseTime(TakeWord(&rest));
        if (keyword == "outpoint") films.back().out = ParseTime(TakeWord(&rest));
        if (keyword == kDuration) films.back().duration = ParseTime(TakeWord(&rest));
        if (keyword == kLength) films.back().length = ParseTime(TakeWord(&rest));
    }
    return films;
}

std::optional<Times> ReadTimes(const ListedFilm& film, const std::string& path, const AVIOInterruptCB& cancelled) {
    if (film.name.empty() || film.name.starts_with("file:")) return std::nullopt;
    return ReadTimes(std::filesystem::path(path).parent_path() / film.name, cancelled);
}

std::string WithoutLost(const std::vector<ListedFilm>& films) {
    std::string list;
    for (const ListedFilm& film : films)
        if (!film.isLost) list += film.lines;
    return list;
}

}    // namespace

std::string CompleteList(const std::string& list, const std::string& path, const AVIOInterruptCB& cancelled) {
    std::vector<ListedFilm> films = ParseList(list);
    std::vector<AVRational> bases;
    for (ListedFilm& film : films) {
        const auto times = ReadTimes(film, path, cancelled);
        if (!times) continue;
        film.isLost = times->isLost;
        if (film.isLost) continue;
        // The first film that tells its bases sets those of the list. An unreadable one has none
        // and leaves that to the next.
        if (bases.empty()) bases = times->bases;
        film.lines += TellBases(times->bases, bases);
        // In and out points count in the film's own time: one from 5 s to 65 s with an inpoint at
        // 15 s is 50 s long.
        const int64_t from = film.in == kNoTime ? times->start : film.in;
        const int64_t to = film.out == kNoTime ? times->end : film.out;
        film.Tell(kLength, to - from);
        if (film.duration == kNoTime) film.Tell(kDuration, to - from);
    }
    const bool isAnyThere = std::ranges::any_of(films, [](auto& film) { return !film.name.empty() && !film.isLost; });
    return isAnyThere ? WithoutLost(films) : list;    // FFmpeg tells what is wrong with it
}

// FFmpeg opens the first film of a list whatever it is to play, and others where it goes to. So another one stands for
// what is lost, with nothing of its own.
ShorterList LeaveOutRest(const std::string& list, int64_t time, size_t more) {
    std::vector<ListedFilm> films = ParseList(list);
    const auto standIn = [](const ListedFilm& other, int64_t length) {
        ListedFilm film{.name = other.name, .lines = other.lines.substr(0, other.lines.find('\n') + 1)};
        film.Tell("outpoint", 0);
        film.Tell(kLength, length);
        film.Tell(kDuration, length);
        return film;
    };
    int64_t start = 0;
    size_t next = 1;
    for (; next < films.size() && start < time - kLeastOfFilm; ++next)
        start += std::max<int64_t>(0, films[next].duration);
    const size_t found = next + more;
    if (found > films.size()) return {};
    if (found == films.size()) films.push_back(standIn(films[1], 0));    // the list ends there
    if (start > time + kLeastOfFilm) {
        films[next - 1] = standIn(films[found], films[next - 1].duration - (start - time));
        start = time;
    }
    films.erase(films.begin() + int64_t(next), films.begin() + int64_t(found));
    return {WithoutLost(films), start};
}

ShorterList CloseGap(const std::string& list, int64_t from, int64_t to) {
    std::vector<ListedFilm> films = ParseList(list);
    int64_t start = 0;
    for (auto film = films.begin() + 1; film != films.end(); ++film) {
        const int64_t end = start + std::max<int64_t>(0, film->duration);
        if (end > from + kLeastOfFilm) {
            // Lost is what lies between `from` and the end of the film's own length. For a film at
            // 60 s with a length of 60 s and a duration of 70 s, a gap from 100 s to 130 s loses
            // 20 s: 40 s and 50 s are left, and the next one begins at 110 s.
            const int64_t lost = start + film->length - std::max(from, start);
            // Nothing is cut if the length isn't known, if too little is missing, or if the film
            // ends behind the gap and so goes on after it.
            if (film->length == kNoTime || lost < kLeastOfFilm || end > to + kMillisecond) return {};
            film->Tell(kLength, film->length - lost);
            film->Tell(kDuration, film->duration - lost);
            return {WithoutLost(films), end - lost};
        }
        start = end;
    }
    return {};
}

bool JoinsFilms(AVIOContext& file) {
    constexpr std::string_view kFirstLine = "ffconcat version 1.0";
    std::string line(kFirstLine.size(), 0);
    const int got = avio_read(&file, reinterpret_cast<uint8_t*>(line.data()), static_cast<int>(line.size()));
    avio_seek(&file, 0, SEEK_SET);
    return got == std::ssize(line) && line == kFirstLine;
}

void ConvertTimes(AVPacket& packet, AVRational base) {
    size_t size = 0;
    const uint8_t* tags = av_packet_get_side_data(&packet, AV_PKT_DATA_STRINGS_METADATA, &size);
    AVDictionary* all = nullptr;
    if (tags) av_packet_unpack_dictionary(tags, size, &all);
    const std::string name = kTimeBase + std::to_string(packet.stream_index);
    // Packets of a stream whose base is that of the list carry no such tag and pass unchanged.
    // Where there is one, pts, dts and duration are rescaled: 90000 in 1/90000 becomes 1000 in
    // 1/1000.
    const AVDictionaryEntry* told = av_dict_get(all, name.c_str(), nullptr, 0);
    AVRational own{};
    if (told && av_parse_ratio(&own, told->value, INT_MAX, 0, nullptr) >= 0 && own.num > 0)
        av_packet_rescale_ts(&packet, own, base);
    av_dict_free(&all);
}

}    // namespace nolvaret
