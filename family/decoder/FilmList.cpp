#include "family/decoder/FilmList.h"

#include <algorithm>
#include <filesystem>
#include <optional>
#include <sstream>

#include "family/decoder/FilmEnd.h"

extern "C" {
#include <libavutil/avstring.h>
#include <libavutil/parseutils.h>
}

namespace nolvaret {
namespace {

struct Times {
    int64_t start = 0, end = 0;    // 100 ns, in the film's own time
};

// None: it is a list itself, or that took too long.
std::optional<Times> ReadTimes(const std::string& path, const AVIOInterruptCB& cancelled) {
    const auto isCancelled = [&] { return cancelled.callback(cancelled.opaque) != 0; };
    if (isCancelled()) return std::nullopt;
    constexpr Times kUnreadable;    // FFmpeg ends the list there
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
    return Times{info.start, info.start + info.duration};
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

std::string AddDurations(const std::string& list, const std::string& path, const AVIOInterruptCB& cancelled) {
    struct {
        std::string name;
        int64_t in = kNoTime, out = kNoTime;
        bool tellsDuration = false;
    } film;
    std::string complete;
    const auto endFilm = [&] {
        if (film.name.empty() || film.name.starts_with("file:") || film.tellsDuration ||
            (film.in != kNoTime && film.out != kNoTime))
            return;
        const auto times = ReadTimes(std::filesystem::path(path).parent_path() / film.name, cancelled);
        if (!times) return;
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

}    // namespace nolvaret
