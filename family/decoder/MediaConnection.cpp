#include "family/decoder/MediaConnection.h"

#include <algorithm>
#include <cstring>
#include <filesystem>
#include <optional>
#include <string_view>

#include "family/decoder/FilmEnd.h"
#include "family/decoder/FilmList.h"
#include "family/decoder/FilmParts.h"
#include "family/decoder/MediaResults.h"
#include "formats/TiffFile.h"
#include "foundation/TextTools.h"
#include "platform/system/File.h"

namespace nolvaret {
namespace {

// Of a stream whose tables leave its codec open. FFmpeg holds back all others until it has guessed that: DTS takes
// eight packets, and what it doesn't know, like SMPTE 302M, would take 2500.
constexpr const char* kPacketsToGuess = "20";
constexpr int64_t kLongestSearch = 3 * AV_TIME_BASE;    // for the formats of a live feed, in its own time
constexpr int64_t kLongestSilenceMs = 700;              // of a stream that it has announced, before that joins in later
// A live playlist is read again once for each length of a segment, then twice as often: after so many times without a
// new one its sender has stopped.
constexpr const char* kReloadsWithoutSegment = "7";
constexpr int64_t kSpanToJudge = 2 * kSecond;    // so much of a feed shows how fast it comes

bool IsUrl(std::string_view target) { return target.find("://") != target.npos; }

// "" for a file.
std::string SchemeOf(const std::string& target) {
    return IsUrl(target) ? FoldCase(target.substr(0, target.find(':'))) : std::string();
}

std::string ExtensionOf(const std::string& path) { return FoldCase(std::filesystem::path(path).extension().native()); }

// A file that only tells where a feed comes from.
bool DescribesFeed(const std::string& target) { return !IsUrl(target) && ExtensionOf(target) == ".sdp"; }

bool IsDatagram(const std::string& target) {
    const std::string scheme = SchemeOf(target);
    return DescribesFeed(target) || scheme == "udp" || scheme == "rtp" || scheme == "rtsp" || scheme == "srt" ||
           scheme == "rist";
}

// A station begins with as many seconds as its server keeps, and says what it is.
bool IsRadio(AVIOContext* connection) {
    uint8_t* told = nullptr;
    av_opt_get(connection, "icy_metadata_headers", AV_OPT_SEARCH_CHILDREN, &told);
    const bool isRadio = told && *told;
    av_free(told);
    return isRadio;
}

void ForgetLength(AVFormatContext& feed) {
    feed.duration = AV_NOPTS_VALUE;
    for (unsigned i = 0; i < feed.nb_streams; ++i) feed.streams[i]->duration = AV_NOPTS_VALUE;
}

// What a raw film begins with is taken for a single picture.
const AVInputFormat* FindFormat(const std::string& target, AVIOContext* file) {
    const std::string extension = ExtensionOf(target);
    if (!file || (extension != ".mjpeg" && extension != ".mjpg")) return nullptr;
    const AVInputFormat* format = nullptr;
    av_probe_input_buffer2(file, &format, target.c_str(), nullptr, 0, 0);
    return format && std::strcmp(format->name, "jpeg_pipe") == 0 ? av_find_input_format("mjpeg") : format;
}

// Null: FFmpeg has to open it by itself.
HRESULT OpenFile(Reading& reading, std::unique_ptr<FileInput>* file) {
    auto opened = std::make_unique<FileInput>();
    FileInput* const input = opened.get();
    const HRESULT hr = opened->Open(
        reading.target, [&reading, input] { return reading.time.IsInterrupted() || input->IsOverwritten(); },
        [&reading] { return reading.IsAwaited(); }, [&reading, input] { reading.time.Step(input->Fails()); });
    if (hr == S_OK) *file = std::move(opened);
    return hr;
}

// A very long list plays all the same: that has half of the time for the opening.
void CompleteFilmList(Reading& reading, FileInput& file) {
    struct Half {
        ReadingTime& time;
        const int64_t left;
        static int IsOver(void* self) {
            auto& half = *static_cast<Half*>(self);
            return half.time.IsOver() || half.time.Left() < half.left;
        }
    } half{reading.time, reading.time.Left() / 2};
    file.Exchange(CompleteList(ReadText(*file.Context()), reading.target, {Half::IsOver, &half}));
}

HRESULT ResultOfOpening(const Reading& reading, int error) {
    return error == AVERROR_EXIT && !reading.time.IsStopped() ? Z_E_TIMEOUT : ToResult(error);
}

// Ends FFmpeg's search for the formats of a live feed once it only waits for a stream that sends nothing: a studio
// whose sound is still off. Also once the feed sends something else, for which FFmpeg would keep the codecs.
class FormatSearch {
public:
    FormatSearch(AVFormatContext& feed, const StreamTables& tables)
        : feed_(feed), tables_(tables), cancelled_(feed.interrupt_callback) {
        feed.interrupt_callback = {IsOver, this};    // the connection keeps its own
    }
    ~FormatSearch() { feed_.interrupt_callback = cancelled_; }
    FormatSearch(const FormatSearch&) = delete;
    FormatSearch& operator=(const FormatSearch&) = delete;

private:
    static int IsOver(void* self) {
        auto& search = *static_cast<FormatSearch*>(self);
        return search.cancelled_.callback(search.cancelled_.opaque) || search.tables_.HasChanged() ||
               search.OnlyWaitsForSilent();
    }
    bool OnlyWaitsForSilent() {
        bool isAnySilent = false, isAnySent = false;
        for (unsigned i = 0; i < feed_.nb_streams; ++i) {
            const AVStream& stream = *feed_.streams[i];
            const bool isPicture = stream.codecpar->codec_type == AVMEDIA_TYPE_VIDEO;
            if (!isPicture && stream.codecpar->codec_type != AVMEDIA_TYPE_AUDIO) continue;
            const bool isSent = stream.start_time != AV_NOPTS_VALUE;
            (isSent ? isAnySent : isAnySilent) = true;
            // Pictures that have no format before their next key frame are worth the wait.
            const AVCodecParserContext* parser = isPicture && isSent ? av_stream_get_parser(&stream) : nullptr;
            if (parser && parser->width <= 0) return false;
        }
        if (!isAnySent || !isAnySilent) return false;
        if (silentSince_ == 0) silentSince_ = NowMs();
        return NowMs() - silentSince_ > kLongestSilenceMs;
    }

    AVFormatContext& feed_;
    const StreamTables& tables_;
    const AVIOInterruptCB cancelled_;
    int64_t silentSince_ = 0;
};

}    // namespace

bool IsRemote(const std::string& target) { return IsUrl(target) || DescribesFeed(target); }

bool NamesStreams(const std::string& target) {
    const std::string extension = ExtensionOf(target);
    return extension == ".m3u8" || extension == ".m3u" || extension == ".mpd" || extension == ".sdp";
}

AVDictionary* MakeOptions(const Reading& reading) {
    AVDictionary* options = nullptr;
    // A full buffer loses packets instead of ending the stream.
    if (IsDatagram(reading.target)) av_dict_set(&options, "overrun_nonfatal", "1", 0);
    av_dict_set(&options, "pattern_type", "none", 0);    // "still%d.png" is that file
    av_dict_set(&options, "reconnect", "1", 0);          // a server that hangs up in the middle isn't the end
    av_dict_set(&options, "m3u8_hold_counters", kReloadsWithoutSegment, 0);
    av_dict_set(&options, "http_multiple", "0", 0);    // else it would open segments that don't play
    if (IsRemote(reading.target)) av_dict_set(&options, "max_probe_packets", kPacketsToGuess, 0);
    // As for a file that FFmpeg opens itself: "film.mp4" may be a text that names addresses and ports to open.
    if (!IsUrl(reading.target) && !NamesStreams(reading.target))
        av_dict_set(&options, "protocol_whitelist", "file,crypto,data", 0);
    for (auto& [name, value] : reading.options->FFmpegOptions()) av_dict_set(&options, name.c_str(), value.c_str(), 0);
    av_dict_set(&options, "live_start_index", "0", 0);    // SegmentInput leaves out what comes before
    return options;
}

HRESULT MediaConnection::Open(Reading& reading, const MediaConnection* before, bool isLost) {
    const std::string& target = reading.target;
    const std::string name = IsUrl(target) ? target : "file:" + target;    // else "take:5.wav" would be a protocol
    std::unique_ptr<FileInput> description;
    std::unique_ptr<FileInput>& source = DescribesFeed(target) ? description : file;
    if (source)
        source->Rewind();
    else if (!IsUrl(target))
        if (HRESULT hr = OpenFile(reading, &source); FAILED(hr)) return hr;
    if (file && JoinsFilms(*file->Context()))
        CompleteFilmList(reading, *file);
    else if (file && reading.endsWhereOverwritten)
        file->WatchContent();

    AVDictionary* options = MakeOptions(reading);
    AVIOContext* bytes = source ? source->Context() : nullptr;
    const AVInputFormat* format = FindFormat(target, bytes);
    if (SchemeOf(target) == "rtp") {
        int error = 0;
        rtp = RtpInput::Open(target, reading.time.EndsWaits(), options, &error);
        if (rtp) {
            bytes = rtp->Context();
            format = av_find_input_format("mpegts");
        } else if (error < 0) {
            av_dict_free(&options);
            return ResultOfOpening(reading, error);
        }
    }
    AVFormatContext* input = avformat_alloc_context();
    if (!input) {
        av_dict_free(&options);
        return E_OUTOFMEMORY;
    }
    input->pb = bytes;
    reading.edge.Connect();
    segments = std::make_unique<SegmentInput>(reading);
    segments->Attach(*input);
    if (before) segments->GoOn(*before->segments, isLost);
    if (before) times = before->times;
    if (bytes && NamesStreams(target)) segments->TakePlaylist(*bytes, name);
    const int error = avformat_open_input(&input, name.c_str(), format, &options);    // frees the input on failure
    av_dict_free(&options);
    if (source && (error == AVERROR(EIO) || (error == AVERROR_INVALIDDATA && source->HasHoles())))
        return ResultOfErrno(EIO);
    if (error < 0) return reading.edge.EndsOpening() ? Z_E_END_OF_MEDIA : ResultOfOpening(reading, error);
    if (description) input->pb = nullptr;
    media.reset(input);
    return S_OK;
}

HRESULT MediaConnection::FindStreams(Reading& reading, std::shared_ptr<MediaInfo>* info, SenderPace* pace) {
    AVFormatContext& input = *media;
    const std::string_view format = input.iformat->name;
    if (reading.answeredAt == 0) reading.answeredAt = NowMs();
    // Not when FFmpeg has found the format: a live Matroska stream has sent a second by then.
    const auto answeredAt = segments->AnsweredAt().value_or(std::chrono::steady_clock::now()).time_since_epoch();
    if (format == "tty") return MEDIA_E_NOT_PLAYABLE;    // which would show any text file as a film
    if (std::string picture; format == "tiff_pipe" && SUCCEEDED(ReadFile(reading.target, picture)))
        if (IsTiffWithoutDecoder(picture)) return MEDIA_E_NOT_PLAYABLE;
    // What a live feed doesn't bring by then joins in later. It would lag behind its sender by all the time that the
    // search takes.
    const bool isLive = input.pb && avio_size(input.pb) <= 0;
    // Where the server claims to send any part, FFmpeg would call it again and again behind a hang-up.
    if (isLive) av_opt_set_int(input.pb, "reconnect", 0, AV_OPT_SEARCH_CHILDREN);
    const bool tellsLength = TellsLength(input);    // a little later others seem to
    const bool isRadio = isLive && IsRadio(input.pb);
    const bool isTransport = format == "mpegts";
    // For the rate of an FLV, FFmpeg would wait for 20 pictures, however slowly they come.
    const bool isLong = isTransport || format == "flv";
    if (isLive && isLong && input.max_analyze_duration == 0) input.max_analyze_duration = kLongestSearch;
    std::optional<FormatSearch> search;
    if (isLive && isTransport) {
        feed = std::make_unique<FeedInput>(input);
        search.emplace(input, feed->Tables());
    }
    if (isLive && format == "mpjpeg") {    // FFmpeg would count its pictures at 25 a second, whatever it sends
        AVStream& pictures = *input.streams[0];
        pictures.time_base = kRefTimeBase;
        pictures.avg_frame_rate = pictures.r_frame_rate = {25, 1};    // until that is measured
    }
    const auto lookBeside = [&](const auto& look) {
        FileInput again;
        const auto isStopped = [&] { return reading.time.IsStopped(); };
        if (again.Open(reading.target, isStopped, [] { return true; }) == S_OK) look(again);
    };
    std::vector<int64_t> reels{0};
    if (file && MayHaveParts(input)) lookBeside([&](FileInput& again) { reels = FindReels(input, again); });
    if (reels.size() > 1) file->EndAt(reels[1]);    // FFmpeg keeps to what it finds first
    if (int error = avformat_find_stream_info(&input, nullptr); error < 0)
        return reading.time.IsOver() && !reading.time.IsStopped() ? Z_E_TIMEOUT : ToResult(error);
    search.reset();
    if (isLive && !tellsLength) ForgetLength(input);
    if (format == "hls") BeginStretches();

    const bool isFilm = isLive && input.duration > 0 && SchemeOf(reading.target).starts_with("http");
    *info = std::make_shared<MediaInfo>(ReadMediaInfo(input, isFilm));
    MediaInfo& found = **info;
    if (std::ranges::none_of(found.programs, &MediaProgram::HasContent)) return MEDIA_E_NOT_PLAYABLE;
    if (file && LacksLength(input, found)) lookBeside([&](FileInput& again) { FindLength(input, again, &found); });
    if (file && found.canSeek && !found.isOneWay && MayHaveParts(input))
        lookBeside([&](FileInput& again) { found.parts = FindParts(input, again, reels, &found); });
    found.isUnstoppable = IsDatagram(reading.target);
    found.bringsSegments = !found.canSeek && (format == "hls" || format == "dash");
    const bool isLiveForEver = found.isUnstoppable || found.bringsSegments;
    *pace = SenderPace(found.start, answeredAt / ToDuration(1), isLiveForEver ? kEndOfTime : kSpanToJudge);
    if (isRadio) pace->Settle(true);
    return S_OK;
}

void MediaConnection::BeginStretches() {
    if (!segments->HasPlaylists()) return;
    stretch = std::make_unique<SegmentFilm>(*media, *media, nullptr, segments->Stretch(), segments->HasFragments());
    origin = stretch->Begin(times, 0) - segments->StartOf(segments->Stretch());
    ForgetLength(*media);
    if (const int64_t length = segments->Length(); length > 0)
        media->duration = av_rescale(length, AV_TIME_BASE, kSecond);
}

bool MediaConnection::OpenStretch(Reading& reading, int number, int main, int64_t time) {
    const AVProgram* program = av_find_program_from_stream(media.get(), nullptr, main);
    const int before = segments->Stretch(), variant = program ? program->id : -1;
    segments->GoTo(number, variant, time - origin);
    AVFormatContext* input = avformat_alloc_context();
    if (!input) return false;
    segments->Attach(*input);
    if (file) {
        file->Rewind();
        segments->TakePlaylist(*file->Context(), segments->Address());
        input->pb = file->Context();
    }
    AVDictionary* options = MakeOptions(reading);
    const std::string& address = segments->Address();
    const int error = avformat_open_input(&input, address.c_str(), media->iformat, &options);    // frees it on failure
    av_dict_free(&options);
    MediaFilePtr opened(error < 0 ? nullptr : input);
    // Else FFmpeg would look for more streams in the next five seconds, which may only be sent yet.
    if (opened) opened->ctx_flags &= ~AVFMTCTX_NOHEADER;
    if (!opened || avformat_find_stream_info(opened.get(), nullptr) < 0) {
        segments->GoTo(before, variant);
        return false;
    }
    stretch = std::make_unique<SegmentFilm>(*opened, *media, program, number, segments->HasFragments());
    next = std::move(opened);
    stretch->Begin(times, origin + segments->StartOf(number, time - origin));
    return true;
}

// In fragments of MP4 it doesn't find its way.
bool MediaConnection::GoTo(Reading& reading, int main, int64_t time) {
    const int number = segments->StretchAt(time - origin);
    times.end.reset();
    const bool isThere = number == segments->Stretch() && !segments->HasFragments() && stretch->GoTo(main, time);
    return isThere || OpenStretch(reading, number, main, time);
}

void MediaConnection::Close() {
    stretch.reset();
    next.reset();
    media.reset();
    feed.reset();
    rtp.reset();
    file.reset();
}

}    // namespace nolvaret
