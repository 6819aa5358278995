#include "family/decoder/FilmList.h"

#include <algorithm>
#include <climits>
#include <filesystem>
#include <optional>
#include <sstream>
#include <vector>

#include "family/decoder/FilmEnd.h"

extern "C" {
#include <libavutil/avstring.h>
#include <libavutil/parseutils.h>
}

namespace nolvaret {
namespace {

constexpr const char* kTimeBase = "time_base_";    // of a stream, whose index follows

struct Times {
    int64_t start = 0, end = 0;    // 100 ns, in the film's own time
    std::vector<AVRational> bases = {};
};

// None: it is a list itself, or that took too long.
std::optional<Times> ReadTimes(const std::string& path, const AVIOInterruptCB& cancelled) {
    const auto isCancelled = [&] { return cancelled.callback(cancelled.opaque) != 0; };
    if (isCancelled()) return std::nullopt;
    const Times kUnreadable;    // FFmpeg ends the list there
    FileInput file;
    AVFormatContext* opened = file.Open(path, isCancelled, isCancelled) == S_OK ? avformat_alloc_context() : nullptr;
    if (!opened) return kUnreadable;
    opened->interrupt_callback = cancelled;
    opened->pb = file.Context();
    AVDictionary* options = nullptr;
    av_dict_set(&options, "protocol_whitelist", "file,crypto,data", 0);
    const int error = avformat_open_input(&opened, ("file:" + path).c_str(), nullptr, &options);
    av_dict_free(&options);
    if (error < 0) return isCancelled() ? std::nullopt : std::optional(kUnreadable);
    const MediaFilePtr film(opened);
    if (avformat_find_stream_info(film.get(), nullptr) < 0 && !isCancelled()) return kUnreadable;
    MediaInfo info = ReadMediaInfo(*film, false);
    if (LacksLength(*film, info)) {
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

}    // namespace

std::string CompleteList(const std::string& list, const std::string& path, const AVIOInterruptCB& cancelled) {
    struct {
        std::string name;
        int64_t in = kNoTime, out = kNoTime;
        bool tellsDuration = false;
    } film;
    std::string complete;
    std::vector<AVRational> bases;
    const auto endFilm = [&] {
        if (film.name.empty() || film.name.starts_with("file:")) return;
        const auto times = ReadTimes(std::filesystem::path(path).parent_path() / film.name, cancelled);
        if (!times) return;
        if (bases.empty()) bases = times->bases;
        complete += TellBases(times->bases, bases);
        if (film.tellsDuration || (film.in != kNoTime && film.out != kNoTime)) return;
        const int64_t from = film.in == kNoTime ? times->start : film.in;
        const int64_t to = film.out == kNoTime ? times->end : film.out;
        complete += "duration " + std::to_string(std::max<int64_t>(0, to - from) / 10) + "us\n";
    };
    std::istringstream lines(list);
    for (std::string line; std::getline(lines, line); complete += line + "\n") {
        const char* rest = line.c_str();
        const std::string keyword = TakeWord(&rest);
        if (keyword == "file") {
            endFilm();
            film = {.name = TakeWord(&rest)};
        }
        if (keyword == "inpoint") film.in = ParseTime(TakeWord(&rest));
        if (keyword == "outpoint") film.out = ParseTime(TakeWord(&rest));
        film.tellsDuration |= keyword == "duration";
    }
    endFilm();
    return complete;
}

void ConvertTimes(AVPacket& packet, AVRational base) {
    size_t size = 0;
    const uint8_t* tags = av_packet_get_side_data(&packet, AV_PKT_DATA_STRINGS_METADATA, &size);
    AVDictionary* all = nullptr;
    if (tags) av_packet_unpack_dictionary(tags, size, &all);
    const std::string name = kTimeBase + std::to_string(packet.stream_index);
    const AVDictionaryEntry* told = av_dict_get(all, name.c_str(), nullptr, 0);
    AVRational own{};
    if (told && av_parse_ratio(&own, told->value, INT_MAX, 0, nullptr) >= 0 && own.num > 0)
        av_packet_rescale_ts(&packet, own, base);
    av_dict_free(&all);
}

}    // namespace nolvaret
