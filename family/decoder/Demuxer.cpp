#include "family/decoder/Demuxer.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <thread>
#include <utility>

#include "family/decoder/FilmEnd.h"
#include "family/decoder/MediaResults.h"
#include "family/decoder/PacketHead.h"
#include "family/decoder/Steps.h"
#include "formats/TiffFile.h"
#include "foundation/TextTools.h"
#include "platform/system/File.h"
#include "platform/system/PlainNumbers.h"

namespace nolvaret {
namespace {

// Sound may lie so much later in a file than the pictures of its time. What hasn't come by then isn't there.
constexpr int64_t kInterleave = 3 * kSecond, kNetInterleave = kSecond;
constexpr int64_t kLongestInterleaveBytes = 8 << 20;
constexpr int64_t kLongestLag = 5 * kSecond;    // of a feed's sound that always comes later: its pictures wait for it
constexpr int64_t kLongestWithoutPicture = kSecond / 2;    // of a live feed whose sound goes on
constexpr std::chrono::milliseconds kLongestHeld{50};      // in a decoder, before its stream counts as silent
constexpr int64_t kMostInDecoder = kSecond;    // pictures that were taken from their queue and aren't shown yet
// The most that is read ahead, whatever the options say. The second limit holds while a decoder starves, since its
// stream may lie far behind the others in the file.
constexpr int64_t kMaxBytes = 64 << 20, kMaxBytesWaiting = 256 << 20;
// Streams without key frames do exist: after so many pictures any will do.
constexpr int kMaxWithoutKey = 300;
// In a program stream only some pictures tell their time, and the others are counted from there. The rest of the one in
// which reading begins takes the time of the next: so many have to tell theirs until the count is right.
constexpr int kTimesToBelieve = 3;
// Of a stream whose tables leave its codec open. FFmpeg holds back all others until it has guessed that: DTS takes
// eight packets, and what it doesn't know, like SMPTE 302M, would take 2500.
constexpr const char* kPacketsToGuess = "20";
constexpr int kMaxErrors = 100;    // in a row, before a file counts as over
constexpr std::chrono::milliseconds kTryAgain{50};
constexpr std::chrono::milliseconds kReadAgain{10};    // behind an error of the disk
constexpr int kTriesForHole = 10;                      // of a list, and then further on with each one
constexpr int64_t kHoleStep = 200 * kMillisecond;
constexpr int64_t kLateMs = 500;                        // less than what is read ahead lasts
constexpr int64_t kLongestSearch = 3 * AV_TIME_BASE;    // for the formats of a live feed, in its own time
constexpr int64_t kLongestSilenceMs = 700;              // of a stream that it has announced, before that joins in later
// A live playlist brings its next segment only when that is complete. It is read again once for each length of a
// segment, then twice as often: after so many times without a new one its sender has stopped.
constexpr double kSegmentWaitMs = 30000;
constexpr const char* kReloadsWithoutSegment = "7";
constexpr std::chrono::milliseconds kAskAgain{500};    // for a playlist that its server didn't give
// A new connection to such a playlist begins some segments back, but not further than this.
constexpr int64_t kLongestOverlap = 60 * kSecond;
// Of other feeds: so much shows how fast they come.
constexpr int64_t kSpanToJudge = 2 * kSecond;

int64_t ToMs(std::chrono::steady_clock::time_point time) {
    return std::chrono::duration_cast<std::chrono::milliseconds>(time.time_since_epoch()).count();
}

int64_t NowMs() { return ToMs(std::chrono::steady_clock::now()); }

bool IsUrl(std::string_view target) { return target.find("://") != target.npos; }

// "" for a file.
std::string SchemeOf(const std::string& target) {
    return IsUrl(target) ? FoldCase(target.substr(0, target.find(':'))) : std::string();
}

std::string ExtensionOf(const std::string& path) { return FoldCase(std::filesystem::path(path).extension().native()); }

// A file that only tells where a feed comes from.
bool DescribesFeed(const std::string& target) { return !IsUrl(target) && ExtensionOf(target) == ".sdp"; }

bool IsRemote(const std::string& target) { return IsUrl(target) || DescribesFeed(target); }

// A file whose name says that it leads to streams.
bool NamesStreams(const std::string& path) {
    const std::string extension = ExtensionOf(path);
    return extension == ".m3u8" || extension == ".m3u" || extension == ".mpd" || extension == ".sdp";
}

// A raw film, which begins like a single picture.
bool NamesMotionJpeg(const std::string& path) {
    const std::string extension = ExtensionOf(path);
    return extension == ".mjpeg" || extension == ".mjpg";
}

// Some packets only say when they are decoded, which is up to five pictures before they are shown.
int64_t LatestShowTime(const AVPacket& packet, const MediaStream& stream) {
    if (packet.pts != AV_NOPTS_VALUE) return FromStreamTime(packet.pts, stream.timeBase);
    const int64_t picture = stream.rate.num > 0 ? stream.FrameDuration() : kSecond / 25;
    return packet.dts == AV_NOPTS_VALUE ? kNoTime : FromStreamTime(packet.dts, stream.timeBase) + 5 * picture;
}

// Where an MXF index doesn't tell that pictures are reordered, FFmpeg shows each when it is decoded. Films of MPEG-2
// have a delay there also when nothing is reordered.
bool LacksOrder(const AVPacket& key, const AVFormatContext& film) {
    const AVCodecParameters& codec = *film.streams[key.stream_index]->codecpar;
    return std::strcmp(film.iformat->name, "mxf") == 0 && key.pts == key.dts && codec.video_delay > 0 &&
           codec.codec_id != AV_CODEC_ID_MPEG2VIDEO;
}

const FilmPart& PartAt(const std::vector<FilmPart>& parts, int64_t byte) {
    return *std::prev(std::ranges::upper_bound(parts.begin() + 1, parts.end(), byte, {}, &FilmPart::byte));
}

bool HasSameCodecs(const MediaInfo& one, const MediaInfo& other) {
    return std::ranges::equal(one.streams, other.streams, [](const MediaStream& a, const MediaStream& b) {
        return a.codec->codec_id == b.codec->codec_id;
    });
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

// Also when it has been mounted anew. Damaged films have errors of FFmpeg's own.
bool IsDiskError(int error) { return error == AVERROR(EIO) || error == AVERROR(ESTALE) || error == AVERROR(ENOTCONN); }

// A live stream begins at that segment of its playlist, and not some segments behind its sender.
bool BeginsAtNumber(const ReaderOptions& options) {
    return std::ranges::any_of(options.FFmpegOptions(), [](const auto& option) {
        return option.first == "live_start_index" && std::atoi(option.second.c_str()) >= 0;
    });
}

bool IsHls(const AVFormatContext& film) { return std::strcmp(film.iformat->name, "hls") == 0; }

// To the last key frame before the time, or at it.
bool GoBackTo(AVFormatContext& film, int streamIndex, int64_t time) {
    if (!IsFilmList(film)) return av_seek_frame(&film, streamIndex, time, AVSEEK_FLAG_BACKWARD) >= 0;
    // FFmpeg rounds the time to the units of the film that it lies in, and refuses it if it's later than the latest
    // then.
    const int64_t latest = time + ToStreamTime(kSecond, film.streams[streamIndex]->time_base);
    return avformat_seek_file(&film, streamIndex, INT64_MIN, time, latest, 0) >= 0;
}

int64_t StartOfPictureAt(int64_t time, AVRational rate) {
    const int64_t unit = rate.den * kSecond;
    return av_rescale(av_rescale_rnd(time, rate.num, unit, AV_ROUND_DOWN), unit, rate.num);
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

Demuxer::Demuxer(std::string target, std::shared_ptr<ReaderOptions> options, bool waitsForGrowth)
    : target_(std::move(target)),
      options_(std::move(options)),
      waitsForGrowth_(waitsForGrowth),
      playsPast_(BeginsAtNumber(*options_)) {}

// ---- Opening ----

int Demuxer::IsCancelled(void* self) {
    auto& demuxer = *static_cast<Demuxer*>(self);
    demuxer.Step();
    return demuxer.stop_ || NowMs() > demuxer.deadline_;
}

int Demuxer::EndsWait(void* self) {
    auto& demuxer = *static_cast<Demuxer*>(self);
    // Its first packets come some time after the call.
    if (demuxer.begunAt_ == 0 && demuxer.segments_->AnsweredAt() && SchemeOf(demuxer.target_) == "srt")
        demuxer.NoteAnswer();
    return IsCancelled(self) || demuxer.segments_->HasBegunAnew() || demuxer.segments_->HasStalled() ||
           (demuxer.isFirstCall_ && demuxer.HasStopped());
}

void Demuxer::Step() {
    Steps::Read();
    if (!file_ || !file_->Fails()) steppedAt_ = NowMs();
}

void Demuxer::NoteAnswer() {
    if (begunAt_ == 0) begunAt_ = NowMs();
}

bool Demuxer::HasJustBegun() const { return begunAt_ != 0 && NowMs() - begunAt_ < kLongestSearch / 1000; }

void Demuxer::SetDeadline(double milliseconds) {
    askedAt_ = steppedAt_ = NowMs();
    deadline_ = askedAt_ + std::max<int64_t>(1, int64_t(milliseconds));
}

double Demuxer::ReadLimit() const {
    const double limit = IsRemote(target_) ? options_->readUrlWait.Get() : options_->readFileWait.Get() + 1000;
    return isLiveSegments_ ? limit + kSegmentWaitMs : limit;
}

AVDictionary* Demuxer::MakeOptions() const {
    AVDictionary* options = nullptr;
    // A full buffer loses packets instead of ending the stream.
    if (isDatagram_) av_dict_set(&options, "overrun_nonfatal", "1", 0);
    av_dict_set(&options, "pattern_type", "none", 0);    // "still%d.png" is that file
    av_dict_set(&options, "reconnect", "1", 0);          // a server that hangs up in the middle isn't the end
    av_dict_set(&options, "m3u8_hold_counters", kReloadsWithoutSegment, 0);
    av_dict_set(&options, "http_multiple", "0", 0);    // one connection for each playlist, as SegmentInput needs
    if (IsRemote(target_)) av_dict_set(&options, "max_probe_packets", kPacketsToGuess, 0);
    if (mergesStreams_) av_dict_set(&options, kMergesStreams, "1", 0);
    // As for a file that FFmpeg opens itself: "film.mp4" may be a text that names addresses and ports to open.
    if (!IsUrl(target_) && !NamesStreams(target_)) av_dict_set(&options, "protocol_whitelist", "file,crypto,data", 0);
    for (auto& [name, value] : options_->FFmpegOptions()) av_dict_set(&options, name.c_str(), value.c_str(), 0);
    return options;
}

HRESULT Demuxer::ResultOfOpening(int error) const {
    return error == AVERROR_EXIT && !stop_ ? Z_E_TIMEOUT : ToResult(error);
}

HRESULT Demuxer::OpenInput(MediaFilePtr* opened, const char* firstSegment, const Better* better) {
    AVFormatContext* input = avformat_alloc_context();
    if (!input) return E_OUTOFMEMORY;
    input->interrupt_callback = {EndsWait, this};
    edge_.Connect();
    const std::unique_ptr<SegmentInput> before = std::exchange(
        segments_,
        std::make_unique<SegmentInput>(*input, std::chrono::milliseconds(options_->readUrlWait.Get()), edge_));
    if (before && isLiveSegments_ && !before->HasBegunAnew()) segments_->Times().GoOn(before->Times());
    std::string name = target_;
    std::unique_ptr<FileInput> description;
    std::unique_ptr<FileInput>& file = DescribesFeed(target_) ? description : file_;
    if (!IsUrl(target_)) {
        // Else "take:5.wav" would be a protocol.
        name = "file:" + target_;
        if (AVIOContext* bytes = file && !better ? file->Context() : nullptr) {    // other threads look at it by now
            avio_flush(bytes);
            avio_seek(bytes, 0, SEEK_SET);
        } else {
            file = std::make_unique<FileInput>();
            HRESULT hr = file->Open(
                target_, [this] { return stop_ || hasCommand_ || IsOverwritten(); }, [this] { return IsAwaited(); },
                [this] { Step(); });
            if (FAILED(hr)) {
                avformat_free_context(input);
                return hr;
            }
        }
        const bool isReplaced = better && !better->text.empty();
        if (isReplaced) file->Replace(better->text);
        if (endsWhereOverwritten_ && !isReplaced) file->WatchContent();
        input->pb = file->Context();
        if (file_ && input->pb && !better && JoinsFilms(*input->pb)) {
            avformat_free_context(input);
            const int64_t end = deadline_;
            deadline_ = (NowMs() + end) / 2;    // a very long list plays all the same
            const Better complete{nullptr, CompleteList(ReadText(*file_->Context()), target_, {IsCancelled, this})};
            deadline_ = end;
            return OpenInput(opened, firstSegment, &complete);
        }
        if (input->pb && NamesStreams(target_)) segments_->TakePlaylist(*input->pb, name);
    }
    AVDictionary* options = MakeOptions();
    const AVInputFormat* format = better ? better->format : nullptr;
    if (SchemeOf(target_) == "rtp") {
        int error = 0;
        rtp_ = RtpInput::Open(target_, input->interrupt_callback, options, &error);
        if (error < 0) {
            av_dict_free(&options);
            avformat_free_context(input);
            return ResultOfOpening(error);
        }
        if (rtp_) {
            input->pb = rtp_->Context();
            format = av_find_input_format("mpegts");
        }
    }
    if (firstSegment) av_dict_set(&options, "live_start_index", firstSegment, 0);
    const int error = avformat_open_input(&input, name.c_str(), format, &options);    // frees the input on failure
    av_dict_free(&options);
    if (file && (error == AVERROR(EIO) || (error == AVERROR_INVALIDDATA && file->HasHoles())))
        return ResultOfErrno(EIO);
    if (error < 0) return isFirstCall_ && HasStopped() ? Z_E_END_OF_MEDIA : ResultOfOpening(error);
    if (description) input->pb = nullptr;
    opened->reset(input);
    if (!file_ || !file_->Context() || better) return S_OK;
    if (std::strcmp(input->iformat->name, "jpeg_pipe") != 0 || !NamesMotionJpeg(target_)) return S_OK;
    opened->reset();
    const Better found{av_find_input_format("mjpeg"), {}};
    return OpenInput(opened, firstSegment, &found);
}

HRESULT Demuxer::Connect(bool awaitsSender) {
    const Steps::WaitsForData waits;
    SetDeadline(IsRemote(target_) ? options_->openUrlWait.Get() : options_->openFileWait.Get());
    isReading_ = true;
    const std::shared_ptr<const MediaInfo> ended = HasOtherSegments() ? Info() : nullptr;
    HRESULT hr = TryToConnect();
    // FFmpeg keeps what it found first, while the feed sends something else by now.
    if (feed_ && feed_->Tables().HasChanged()) hr = TryToConnect();
    // A live playlist still names old segments before the new ones.
    for (const char* first : {"-2", "-1"})
        if (SUCCEEDED(hr) && (HasOtherSegments() || (ended && HasSameCodecs(*ended, *Info()))))
            hr = TryToConnect(first);
    while (FAILED(hr) && awaitsSender && !IsCancelled(this)) {
        std::this_thread::sleep_for(kTryAgain);
        hr = TryToConnect();
    }
    if (FAILED(hr)) HangUp();
    isFirstCall_ = false;    // one that stops on air may still go on
    return hr;
}

void Demuxer::HangUp() {
    feed_.reset();
    rtp_.reset();
}

HRESULT Demuxer::TryToConnect(const char* firstSegment) {
    input_.reset();
    if (file_) file_.reset();    // other threads look at this pointer while a stream is opened anew
    HangUp();
    const std::string scheme = SchemeOf(target_);
    isDatagram_ = scheme == "udp" || scheme == "rtp" || scheme == "rtsp" || scheme == "srt" || scheme == "rist" ||
                  DescribesFeed(target_);

    calledAt_ = NowMs();
    MediaFilePtr input;
    if (HRESULT hr = OpenInput(&input, firstSegment); FAILED(hr)) return hr;
    NoteAnswer();
    // Not when FFmpeg has found the format: a live Matroska stream has sent a second by then.
    const int64_t answeredAt = segments_->AnsweredAt() ? ToMs(*segments_->AnsweredAt()) : NowMs();
    // This FFmpeg format would show any text file as a film.
    if (std::strcmp(input->iformat->name, "tty") == 0) return MEDIA_E_NOT_PLAYABLE;
    if (std::string file; std::strcmp(input->iformat->name, "tiff_pipe") == 0 && SUCCEEDED(ReadFile(target_, file)))
        if (IsTiffWithoutDecoder(file)) return MEDIA_E_NOT_PLAYABLE;
    // What a live feed doesn't bring by then joins in later. It would lag behind its sender by all the time that the
    // search takes.
    const bool isLive = input->pb && avio_size(input->pb) <= 0;
    // Where the server claims to send any part, FFmpeg would call it again and again behind a hang-up.
    if (isLive) av_opt_set_int(input->pb, "reconnect", 0, AV_OPT_SEARCH_CHILDREN);
    // An FLV tells its length a little later. Others then only seem to: a feed in fragments as long as the first is.
    const bool tellsLength = input->duration > 0 || std::strcmp(input->iformat->name, "flv") == 0;
    const bool isRadio = isLive && IsRadio(input->pb);
    std::optional<FormatSearch> search;
    const bool isTransport = std::strcmp(input->iformat->name, "mpegts") == 0;
    // For the rate of an FLV, FFmpeg would wait for 20 pictures, however slowly they come.
    const bool isLong = isTransport || std::strcmp(input->iformat->name, "flv") == 0;
    if (isLive && isLong && input->max_analyze_duration == 0) input->max_analyze_duration = kLongestSearch;
    if (isLive && isTransport) {
        feed_ = std::make_unique<FeedInput>(*input);
        search.emplace(*input, feed_->Tables());
    }
    arrivals_.reset();
    if (isLive && std::strcmp(input->iformat->name, "mpjpeg") == 0) {
        arrivals_.emplace();    // FFmpeg would count its pictures at 25 a second, whatever it sends
        AVStream& pictures = *input->streams[0];
        pictures.time_base = kRefTimeBase;
        pictures.avg_frame_rate = pictures.r_frame_rate = {25, 1};    // until that is measured
    }
    if (int error = avformat_find_stream_info(input.get(), nullptr); error < 0)
        return IsCancelled(this) && !stop_ ? Z_E_TIMEOUT : ToResult(error);
    search.reset();
    if (file_ && !mergesStreams_ && GoesOnInOtherStreams(*input)) {
        mergesStreams_ = true;
        input.reset();
        return TryToConnect(firstSegment);
    }
    if (isLive && !tellsLength) ForgetLength(*input);
    const bool isFilm = isLive && input->duration > 0 && scheme.starts_with("http");

    auto info = std::make_shared<MediaInfo>(ReadMediaInfo(*input, isFilm));
    if (std::ranges::none_of(info->programs, &MediaProgram::HasContent)) return MEDIA_E_NOT_PLAYABLE;
    if (file_ && LacksLength(*input, *info)) {
        FileInput again;
        if (again.Open(target_, [this] { return stop_.load(); }, [] { return true; }) == S_OK)
            FindLength(*input, again, info.get());
    }
    parts_.clear();
    if (file_ && info->canSeek && !info->isOneWay && MayHaveParts(*input)) {
        FileInput again;
        if (again.Open(target_, [this] { return stop_.load(); }, [] { return true; }) == S_OK)
            parts_ = FindParts(*input, again, info.get());
    }
    isNetwork_ = !info->canSeek;
    isArriving_ = info->isOneWay && info->duration <= 0 && !info->isStill;
    const std::string_view format = input->iformat->name;
    const bool goesOn = wasBroken_.exchange(false) && isLiveSegments_;
    isLiveSegments_ = isNetwork_ && (format == "hls" || format == "dash");
    repeatsSegments_ = isNetwork_ && format == "dash";
    endsByHangUp_ = isLive && scheme.starts_with("http") && (isNetwork_ ? !isLiveSegments_ : info->isOneWay);
    clock_.Open({.streams = info->Clocks(),
                 // The sender of a feed may begin again while the connection lasts.
                 .mayJump = isNetwork_ || (input->iformat->flags & AVFMT_TS_DISCONT),
                 .isFeed = isNetwork_,
                 // Its times are counted back from the end of each page, and may be seconds off.
                 .onlyMainJumps = format == "ogg",
                 .start = info->start,
                 .duration = info->canSeek ? info->duration : 0});
    const std::vector<Progress> before = std::exchange(progress_, std::vector<Progress>(info->streams.size()));
    lastByte_ = -1;
    if (goesOn && before.size() == progress_.size())
        for (size_t i = 0; i < progress_.size(); ++i) progress_[i].known = before[i].read;
    // It has ended meanwhile, and its playlist may go back to the beginning.
    if (goesOn && info->canSeek && readingMain_ >= 0 &&
        readingMain_ < std::min(std::ssize(before), std::ssize(info->streams)))
        av_seek_frame(input.get(), info->streams[readingMain_].index, before[readingMain_].read, AVSEEK_FLAG_BACKWARD);
    packages_.reset();
    if (file_ && format == "mxf") packages_.emplace();
    fragments_.reset();
    if (file_ && format.starts_with("mov") && FilmFragments().HaveCome(*file_)) fragments_.emplace();
    lateStreams_.Open(*input);
    input_ = std::move(input);
    readingMain_ = -1;

    Hold hold(lock_);
    pace_ =
        SenderPace(info->start, answeredAt * kMillisecond, isDatagram_ || isLiveSegments_ ? kEndOfTime : kSpanToJudge);
    if (isRadio) pace_.Settle(true);
    info_ = std::move(info);
    queues_ = std::deque<Queue>(info_->streams.size());
    newestSound_ = kNoTime;
    bytes_ = 0;
    main_ = -1;
    ended_ = isDropping_ = isOverdue_ = false;
    return S_OK;
}

void Demuxer::KeepBeginning() {
    if (isNetwork_) tape_.StartRecording();
}

std::shared_ptr<const MediaInfo> Demuxer::Info() const {
    Hold hold(lock_);
    return info_;
}

void Demuxer::Select(const std::vector<int>& streamIndexes) {
    const int main = streamIndexes.front();
    Hold hold(lock_);
    const bool isReadAlready = queues_[main].isWanted;
    for (size_t i = 0; i < queues_.size(); ++i) {
        const bool wasWanted = std::exchange(queues_[i].isWanted, std::ranges::count(streamIndexes, int(i)) > 0);
        if (isNetwork_ && IsVideo(i) && queues_[i].isWanted && !wasWanted) BeginAtKey(queues_[i]);
    }
    const int before = std::exchange(main_, main);
    DropUnneeded();
    if (before == main || isReadAlready) return;
    while (IsVideo(main) && !queues_[main].packets.empty()) GiveOut(queues_[main]);    // else it would have a hole
    isSearching_ = true;
    seek_ = SeekTo{kNoTime, 0};    // no jump: on to the next key frame
    Command();
}

// The pictures of another program are chosen in the middle of a group.
void Demuxer::BeginAtKey(Queue& queue) {
    while (!queue.packets.empty() && !(queue.packets.front().packet->flags & AV_PKT_FLAG_KEY)) GiveOut(queue);
    if (queue.packets.empty()) queue.losses.BeginAnew();
}

HRESULT Demuxer::Reconnect(bool isLost) {
    if (isLost) signal_ = StreamSignal::Connecting;
    Hold hold(lock_);
    reconnect_ = true;
    Clear();
    Command();
    while (reconnect_ && !stop_) arrived_.wait(hold);
    if (stop_) return E_ABORT;
    signal_ = SUCCEEDED(connected_) ? StreamSignal::Good : StreamSignal::Gone;
    return connected_;
}

void Demuxer::BeginToConnect() {
    Hold hold(lock_);
    reconnect_ = true;
    Command();
}

HRESULT Demuxer::AwaitConnection(std::chrono::milliseconds maxWait) {
    const auto end = std::chrono::steady_clock::now() + maxWait;
    Hold hold(lock_);
    while (reconnect_ && !stop_)
        if (arrived_.wait_until(hold, end) == std::cv_status::timeout) return S_FALSE;
    return stop_ ? E_ABORT : connected_;
}

void Demuxer::Stop() {
    stop_ = true;
    {
        Hold hold(lock_);
        arrived_.notify_all();
        wanted_.notify_all();
    }
    Hold hold(companionsLock_);
    for (auto& companion : companions_) companion->Stop();
}

void Demuxer::Interrupt(bool interrupt) {
    {
        Hold hold(lock_);
        interrupt_ = interrupt;
        arrived_.notify_all();
    }
    Hold hold(companionsLock_);
    for (auto& companion : companions_) companion->Interrupt(interrupt);
}

void Demuxer::AddCompanion(const std::shared_ptr<Demuxer>& companion) {
    Hold hold(companionsLock_);
    companions_.push_back(companion);
    if (stop_) companion->Stop();
}

void Demuxer::RemoveCompanion(const std::shared_ptr<Demuxer>& companion) {
    Hold hold(companionsLock_);
    std::erase(companions_, companion);
}

void Demuxer::Command() {
    hasCommand_ = true;
    wanted_.notify_all();
}

// ---- Reading ----

void Demuxer::Run() {
    const PlainNumbers numbers;
    for (;;) {
        std::optional<SeekTo> seek;
        bool reconnect = false;
        {
            Hold hold(lock_);
            isReading_ = false;
            while (!stop_ && !seek_ && !reconnect_ && (main_ < 0 || ended_ || IsFull())) wanted_.wait(hold);
            if (stop_) return;
            SetDeadline(ReadLimit());
            isReading_ = true;
            hasCommand_ = false;
            reconnect = reconnect_;
            if (!reconnect) seek = std::exchange(seek_, std::nullopt);
            if (std::exchange(readingMain_, main_) != main_) {
                keyBytes_.clear();
                LeaveOutVariants();
            }
        }
        if (reconnect) {
            const HRESULT hr = Connect(signal_ == StreamSignal::Connecting);
            Hold hold(lock_);
            connected_ = hr;
            reconnect_ = false;
            seek_.reset();
            arrived_.notify_all();
        } else if (seek) {
            FindStart(*seek);
        } else {
            PacketPtr packet(av_packet_alloc());
            int streamIndex = -1;
            const int error = packet ? ReadFrame(packet.get(), &streamIndex, true) : AVERROR(ENOMEM);
            if (error < 0 && !stop_ && !hasCommand_) End(error == AVERROR_EXIT);
            if (error < 0) continue;
            Hold hold(lock_);
            if (!seek_ && !reconnect_) Take(std::move(packet), streamIndex);
        }
    }
}

// FFmpeg fetches all variants of an adaptive stream, unless it's told which ones don't play.
void Demuxer::LeaveOutVariants() {
    if (!input_ || !IsHls(*input_)) return;
    for (unsigned i = 0; i < input_->nb_streams; ++i) input_->streams[i]->discard = AVDISCARD_ALL;
    for (AVProgram* program = nullptr; (program = av_find_program_from_stream(input_.get(), program, readingMain_));)
        for (unsigned i = 0; i < program->nb_stream_indexes; ++i)
            input_->streams[program->stream_index[i]]->discard = AVDISCARD_DEFAULT;
}

void Demuxer::End(bool isSilent) {
    Hold hold(lock_);
    if (seek_ || reconnect_) return;
    isOverdue_ = isSilent && isNetwork_ && std::ranges::any_of(queues_, &Queue::isStarving);
    StreamSignal before = StreamSignal::Good;    // else it is being opened anew, or that has failed
    if (!isNetwork_)
        signal_ = wasBroken_ ? StreamSignal::Gone : IsRemote(target_) ? StreamSignal::Good : StreamSignal::Whole;
    else if (!HasOtherSegments())
        signal_.compare_exchange_strong(before, wasBroken_ ? StreamSignal::Lost
                                                : IsLive() ? StreamSignal::HungUp
                                                           : StreamSignal::Whole);
    if (isArriving_ && !wasBroken_) {
        NoteArrival(avio_size(input_->pb));
        isArriving_ = false;
    }
    ended_ = true;
    isSearching_ = false;
    arrived_.notify_all();
}

// As if the rest had as many bytes per second.
void Demuxer::NoteArrival(int64_t byte) {
    const MediaStream& main = info_->streams[main_];
    const int64_t told = FromStreamTime(input_->streams[main.index]->start_time, main.timeBase);
    const int64_t start = told == kNoTime ? info_->start : told, end = queues_[main_].shownTo;
    if (byte > 0 && end > start) arrivedLength_ = av_rescale(end - start, avio_size(input_->pb), byte);
}

// It comes no faster than it plays. What is sent at once would be the same at the next call.
bool Demuxer::IsLive() const { return pace_.IsLive(NowMs() * kMillisecond); }

// A decoder waits for data, and the disk has given none for too long, whatever it has answered.
bool Demuxer::IsDiskSilent() const {
    return isReading_ && !isNetwork_ && !IsRemote(target_) && NowMs() - steppedAt_ > options_->readFileWait.Get() &&
           IsAwaited();
}

StreamSignal Demuxer::Signal() const {
    const StreamSignal signal = signal_;
    if (IsDiskSilent()) return StreamSignal::Lost;
    if (signal != StreamSignal::Good || !isNetwork_ || isDatagram_ || isLiveSegments_) return signal;
    Hold hold(lock_);
    return IsLive() ? StreamSignal::Good : pace_.IsSettled() ? StreamSignal::Whole : StreamSignal::Ahead;
}

Arrival Demuxer::ArrivalOf(const AVStream& stream) {
    const AVMediaType type = stream.codecpar->codec_type;
    if (!isNetwork_ || (type != AVMEDIA_TYPE_VIDEO && type != AVMEDIA_TYPE_AUDIO)) return {};
    Hold hold(lock_);
    return {type == AVMEDIA_TYPE_VIDEO, main_ >= 0 && IsLive() ? NowMs() * kMillisecond : kNoTime,
            segments_->Times().BeginAnew(), type == AVMEDIA_TYPE_AUDIO && !isLiveSegments_ ? kLongestLag : kEndOfTime};
}

// Where a web server has told no length, FFmpeg expects 2^64 bytes, and calls the end an error.
bool Demuxer::IsHangUp(int error) const { return error == AVERROR(EIO) && endsByHangUp_; }

// The next packet of a stream that MediaInfo lists.
int Demuxer::ReadFrame(AVPacket* packet, int* streamIndex, bool mayWait) {
    if (!input_) return AVERROR_EOF;    // the last connection failed
    if (!hasCommand_ && tape_.Play(packet)) {
        *streamIndex = packet->stream_index;
        return 0;
    }
    const bool isRemote = IsRemote(target_);
    int errors = 0;
    bool hasResumed = false;
    const int64_t end = NowMs() + int64_t(ReadLimit());
    if (AVIOContext* file = file_ ? file_->Context() : nullptr) {
        const int64_t wait = ToRefTime(options_->readFileWait.Get() / 1000.0);
        file_->Follow(mayWait && waitsForGrowth_ ? wait : 0, !leavesOutLate_);
        file_->Endure(wait);
        file->eof_reached = file->error = 0;    // there may be more by now
    }
    for (;;) {
        if (stop_ || hasCommand_) return AVERROR_EXIT;
        SetDeadline(ReadLimit());
        Step();
        const int error = av_read_frame(input_.get(), packet);
        if (IsOverwritten()) {
            wasBroken_ = true;
            return AVERROR(EIO);
        }
        // A packet that came all the same is cut off.
        if (LacksRest()) {
            av_packet_unref(packet);
            if (!std::exchange(hasResumed, true) && Resume()) continue;
            wasBroken_ = !stop_ && !hasCommand_;
            return AVERROR_EXIT;
        }
        if (isRemote && IsCancelled(this) && !std::exchange(hasResumed, true) && Resume()) {
            av_packet_unref(packet);
            continue;
        }
        if (error >= 0 && isNetwork_ && IsCancelled(this)) {
            av_packet_unref(packet);
            wasBroken_ = !stop_;
            return AVERROR_EXIT;
        }
        // One that FFmpeg has from elsewhere can't be read again.
        const bool readsList = IsFilmList(*input_) && file_ && file_->Context();
        const bool endsList = error < 0 && errors == 0 && readsList;
        // FFmpeg gives the disk's error too when it couldn't open the next film, and was asked once more.
        const bool losesList = endsList && IsDiskError(error);
        if (endsList && (losesList ? ReadListAgain() : GoOnBehindLost())) continue;
        if (losesList || (file_ && file_->IsGivenUp())) {    // what came all the same is torn
            av_packet_unref(packet);
            wasBroken_ = true;
            return error < 0 ? error : AVERROR(EIO);
        }
        if (error < 0 && error != AVERROR(EAGAIN) && LacksPlaylist()) {    // that one is damage
            // What is buffered may be pictures without their sound, which isn't read on either.
            const bool lacksNext = segments_->HasStalled() && IsAwaited();
            if (buffered_ > 0 && NowMs() < end && !segments_->HasBegunAnew() && !lacksNext) {
                RestBeforeAsking();
                continue;
            }
            if (segments_->HasBegunAnew()) progress_.assign(progress_.size(), {});    // its times begin anew too
            wasBroken_ = !stop_;
            return IsCancelled(this) ? AVERROR_EXIT : segments_->HasStalled() ? AVERROR_EOF : error;
        }
        if (error == AVERROR_EOF && AwaitFragments() && ReadIndexAgain() && Resume())
            return ReadFrame(packet, streamIndex, mayWait);
        if (error == AVERROR_EOF || IsHangUp(error) || (error < 0 && ++errors > kMaxErrors)) {
            if (!mayWait || !IsBehindHole(kEndOfTime, kEndOfTime) || !ReadHoleAgain(kEndOfTime)) return AVERROR_EOF;
            errors = 0;
            continue;
        }
        if (error < 0 && IsCancelled(this)) {
            wasBroken_ = !stop_;
            return AVERROR_EXIT;
        }
        if (error < 0) {
            // Broken data is passed over, a broken connection is not.
            if (isNetwork_ && error != AVERROR(EAGAIN) && error != AVERROR_INVALIDDATA) {
                wasBroken_ = true;
                return error;
            }
            if (error == AVERROR(EAGAIN)) std::this_thread::sleep_for(std::chrono::milliseconds(5));
            continue;
        }
        // First: what has been read is played to its end.
        bool isOther = (feed_ && HasOtherStreams()) || HasOtherSegments();
        if (!isOther) {
            const bool isLate = lateStreams_.Learn(*input_, *packet);
            const bool areOthers = isNetwork_ && lateStreams_.HasOtherPrograms(*input_);
            if (areOthers && !isLate) AwaitPlayed();
            if (isLate || areOthers) ReadInfoAgain(isLate ? packet->stream_index : -1);
            isOther = isLate && feed_ && HasOtherStreams();
        }
        if (isOther) {
            av_packet_unref(packet);
            wasBroken_ = true;
            progress_.assign(progress_.size(), {});    // new segments may have the times of old ones
            return AVERROR_STREAM_NOT_FOUND;
        }
        errors = 0;
        const int64_t time = DecodeTime(*packet, input_->streams[packet->stream_index]->time_base);
        if (mayWait && IsBehindHole(time, packet->pos) && ReadHoleAgain(packet->pos)) {
            av_packet_unref(packet);
            continue;
        }
        *streamIndex = packet->stream_index;
        if (isDatagram_ && !input_->pb) packet->pos = -1;    // it was counted from the last datagram on
        if (packages_) packages_->Correct(*packet, *input_->streams[packet->stream_index]);
        if (readsList) ConvertTimes(*packet, input_->streams[packet->stream_index]->time_base);
        if (readsList && mayWait && ClosesGap(*packet)) {
            av_packet_unref(packet);
            continue;
        }
        if (arrivals_) packet->pts = packet->dts = arrivals_->Next((NowMs() - calledAt_) * kMillisecond);
        // Of later streams that aren't known yet there is nothing in the info.
        if (static_cast<size_t>(*streamIndex) < progress_.size() && packet->size > 0 &&
            !CameBefore(*packet, *streamIndex)) {
            if (!parts_.empty()) {
                const FilmPart& part = PartAt(parts_, packet->pos);
                clock_.Place(*streamIndex, part.offset, part.byte);
            }
            const AVStream& stream = *input_->streams[*streamIndex];
            Progress& line = progress_[*streamIndex];
            if (packet->flags & AV_PKT_FLAG_KEY) line.lacksOrder = LacksOrder(*packet, *input_);
            if (line.lacksOrder) packet->pts = AV_NOPTS_VALUE;
            clock_.Correct(*packet, *streamIndex, readingMain_, stream.time_base, file_ && file_->HasGrown(),
                           ArrivalOf(stream));
            tape_.Record(*packet);
            if (file_ && time != kNoTime && packet->pos >= 0) {
                lastTime_ = lastByte_ < 0 ? time : std::max(lastTime_, time);
                lastByte_ = std::max(lastByte_, packet->pos + packet->size);
            }
            return 0;
        }
        av_packet_unref(packet);
    }
}

// A feed has changed a codec on air, or sends its pictures in another stream or programme: it has to be opened anew.
// One that only leaves out its pictures goes on: they may come back.
// A stream that changed while nobody wanted it counts once it's chosen.
bool Demuxer::HasOtherStreams() const {
    using Change = StreamTables::Change;
    const StreamTables& tables = feed_->Tables();
    Hold hold(lock_);
    const auto& info = *info_;
    const int place = options_->program.Get();
    const MediaProgram& program = info.Program(place);
    // One that was there beside it would be another channel.
    const bool hasNewNumber = info.hasPrograms && tables.IsReplaced(program.number, place);
    const auto changeOf = [&](int streamIndex) { return tables.ChangeOf(info.streams[streamIndex].id); };
    const bool hasPictures =
        std::ranges::any_of(program.pictures, [&](int streamIndex) { return changeOf(streamIndex) != Change::Gone; });
    for (int i = 0; i < std::ssize(queues_); ++i) {
        if (!queues_[i].isWanted && !WillJoinIn(program, i)) continue;
        const Change change = changeOf(i);
        const bool isPicture = info.streams[i].codec->codec_type == AVMEDIA_TYPE_VIDEO;
        if (change == Change::OtherCodec || (change == Change::Gone && (hasNewNumber || (isPicture && hasPictures))))
            return true;
    }
    return false;
}

// The same where each segment comes at once.
bool Demuxer::HasOtherSegments() const { return isLiveSegments_ && segments_ && segments_->HasOtherCodec(); }

// A live HLS stream ends where its playlist says so. All else is a fault of its server or its encoder.
bool Demuxer::LacksPlaylist() const { return isLiveSegments_ && !repeatsSegments_ && !segments_->HasEnded(); }

void Demuxer::RestBeforeAsking() {
    Hold hold(lock_);
    wanted_.wait_for(hold, kAskAgain, [this] { return stop_ || hasCommand_; });
}

// It is chosen, and nothing of it has come yet.
bool Demuxer::WillJoinIn(const MediaProgram& program, int streamIndex) const {
    if (HasFormat(*info_->streams[streamIndex].codec)) return false;
    const auto isIn = [&](const std::vector<int>& streams) {
        return std::ranges::find(streams, streamIndex) != streams.end();
    };
    if (isIn(program.announced)) return program.pictures.empty() && options_->videoTrack.Get() >= 0;
    return std::ranges::any_of(ParseTracks(options_->audioTrack.Get()), [&](int number) {
        return number >= 0 && number < std::ssize(program.sound) && isIn(program.sound[number].streams);
    });
}

// The server of a film has hung up before all of it had come.
bool Demuxer::LacksRest() const {
    const AVIOContext* connection = input_->pb;
    return connection && connection->eof_reached && Info()->isOneWay && connection->pos < avio_size(input_->pb);
}

// Reconnects to a file server that has fallen silent or hung up, before the last packet; CameBefore drops the repeats.
// A local file is read again from there.
bool Demuxer::Resume() {
    if (stop_ || isNetwork_ || readingMain_ < 0) return false;
    for (Progress& line : progress_) {
        line.known = line.read;
        line.at = -1;
    }
    SetDeadline(options_->readUrlWait.Get());
    if (Info()->isOneWay) return BeginAgain();
    if (progress_[readingMain_].read == kNoTime) return false;
    if (AVIOContext* connection = input_->pb) {
        connection->error = 0;
        avio_flush(connection);    // else FFmpeg would go back in its buffer, and keep the silent connection
        // A transport stream has no index: the search for a time would take a dozen requests, and its clock may jump.
        if (clock_.MayJump() && progress_[readingMain_].readAt >= 0)
            return av_seek_frame(input_.get(), -1, ResumeByte(), AVSEEK_FLAG_BYTE) >= 0;
        avio_seek(connection, 0, SEEK_SET);
    }
    const int stream = Info()->streams[readingMain_].index;
    segments_->Times().Seek(FromStreamTime(progress_[readingMain_].read, input_->streams[stream]->time_base));
    return GoBackTo(*input_, stream, progress_[readingMain_].read);
}

// The server may just be starting anew, and refuse us for a while.
bool Demuxer::BeginAgain() {
    std::unique_ptr<SegmentInput> before = std::move(segments_);    // until its film is closed
    MediaFilePtr again;
    while (FAILED(OpenInput(&again, nullptr)) && !stop_ && !hasCommand_ && !IsCancelled(this)) RestBeforeAsking();
    const std::shared_ptr<const MediaInfo> info = Info();
    const MediaStream& main = info->streams[readingMain_];
    if (again && avformat_find_stream_info(again.get(), nullptr) >= 0 && unsigned(main.index) < again->nb_streams &&
        again->streams[main.index]->codecpar->codec_id == main.codec->codec_id) {
        input_ = std::move(again);
        LeaveOutVariants();
        return true;
    }
    again.reset();
    segments_ = std::move(before);
    return false;
}

// FFmpeg looks for all fragments of a film when it opens that, and for none later.
bool Demuxer::AwaitFragments() {
    if (!fragments_) return false;
    for (int64_t size = file_->Size();; size = file_->Size()) {
        if (file_->HasGrown() && fragments_->HaveCome(*file_)) return true;
        if (!file_->AwaitMoreThan(size)) return false;
    }
}

bool Demuxer::ReadIndexAgain() {
    AVFormatContext* again = avformat_alloc_context();
    if (!again) return false;
    file_->Follow(0);
    avio_seek(file_->Context(), 0, SEEK_SET);
    again->pb = file_->Context();
    again->interrupt_callback = {IsCancelled, this};
    AVDictionary* options = MakeOptions();
    const int error = avformat_open_input(&again, input_->url, input_->iformat, &options);    // frees it on failure
    av_dict_free(&options);
    if (error < 0) return false;
    // The first film of a list may be another one by now. It gives them their units.
    for (unsigned i = 0; i < std::min(again->nb_streams, input_->nb_streams); ++i)
        again->streams[i]->time_base = input_->streams[i]->time_base;
    input_.reset(again);
    return true;
}

// The packet of each stream before an error may be torn.
void Demuxer::TakeBackLast() {
    Hold hold(lock_);
    for (size_t i = 0; i < queues_.size(); ++i) {
        std::deque<MediaPacket>& packets = queues_[i].packets;
        const int64_t before = std::exchange(progress_[i].before, kNoTime);
        if (packets.empty() || before == kNoTime) continue;
        bytes_ -= packets.back().packet->size;
        packets.pop_back();
        progress_[i].read = before;
    }
    buffered_ = LengthAhead();
}

// FFmpeg reads the films of a list by itself, and reads none on after an error of its disk. So the list is opened anew,
// for as long as FileInput would try again. What still can't be read while the disk gives the rest is passed over.
bool Demuxer::ReadListAgain() {
    const int64_t readTo = progress_[readingMain_].read;
    if (listError_.since == 0 || readTo > listError_.at) listError_ = {readTo, NowMs()};
    TakeBackLast();
    while (!stop_ && !hasCommand_ && (NowMs() - listError_.since < options_->readFileWait.Get() || !IsAwaited())) {
        std::this_thread::sleep_for(kReadAgain);
        SetDeadline(ReadLimit());
        const int64_t from = progress_[readingMain_].read;
        if (!ReadIndexAgain() || !(from == kNoTime ? Jump(jumpedTo_, jumpedTo_ == kNoTime) : Resume())) continue;
        const int64_t passed = (++listError_.tries - kTriesForHole) * kHoleStep;
        const int main = Info()->streams[readingMain_].index;
        if (from != kNoTime && passed > 0)
            GoBackTo(*input_, main, from + ToStreamTime(passed, input_->streams[main]->time_base));
        return true;
    }
    return LeaveOutRestOfFilm(std::exchange(listError_.hasLeftOut, true));
}

// The others may lie on another disk. `more` of them are lost too.
bool Demuxer::LeaveOutRestOfFilm(size_t more) {
    const std::string list = ReadText(*file_->Context());
    for (const int64_t end = PlayedTo(); !stop_ && !hasCommand_; ++more) {
        const ShorterList shorter = LeaveOutRest(list, end, more);
        if (shorter.text.empty()) return false;
        if (GoOnWith(shorter)) return true;
    }
    return false;
}

// Of a film that was cut short since the list was opened: FFmpeg begins the next one when it should have ended.
bool Demuxer::ClosesGap(const AVPacket& packet) {
    const int64_t end = PlayedTo();
    const int64_t next = FromStreamTime(packet.pts, input_->streams[packet.stream_index]->time_base);
    if (next <= end + kLeastOfFilm) return false;
    const ShorterList shorter = CloseGap(ReadText(*file_->Context()), end, next);
    // It may have lost its index too, and can't be opened then.
    return !shorter.text.empty() && (GoOnWith(shorter) || LeaveOutRestOfFilm(0));
}

bool Demuxer::GoOnWith(const ShorterList& list) {
    const std::string before = ReadText(*file_->Context());
    const auto open = [&](const std::string& text) {
        SetDeadline(ReadLimit());
        file_->Replace(text);
        avio_flush(file_->Context());    // else FFmpeg would find the old one in its buffer
        return ReadIndexAgain();
    };
    const int main = Info()->streams[readingMain_].index;
    for (Progress& line : progress_) line.known = kNoTime;
    if (open(list.text) && GoBackTo(*input_, main, ToStreamTime(list.next + kEarly, input_->streams[main]->time_base)))
        return true;
    open(before);
    return false;
}

// What was read of a list is shown or heard up to then.
int64_t Demuxer::PlayedTo() const {
    Hold hold(lock_);
    int64_t end = soughtTo_ == kNoTime ? 0 : soughtTo_ - kEarly;
    for (const Queue& queue : queues_) end = std::max(end, queue.shownTo);
    return end;
}

// FFmpeg ends a list at a film that it can't open: one that was deleted or damaged since the opening.
bool Demuxer::GoOnBehindLost() {
    const int64_t time = progress_[readingMain_].read;
    if (time == kNoTime) return false;
    const AVRational base = input_->streams[Info()->streams[readingMain_].index]->time_base;
    const std::string list = ReadText(*file_->Context());
    const std::string rest = LeaveOutLost(list, target_, FromStreamTime(time, base), {IsCancelled, this});
    if (rest == list) return false;
    file_->Replace(rest);
    avio_flush(file_->Context());    // else FFmpeg would find the old one in its buffer
    return ReadIndexAgain() && Resume();
}

// Where the earliest of the streams' last packets begins. A stream that has ended or is sparse doesn't count.
int64_t Demuxer::ResumeByte() const {
    const int64_t main = progress_[readingMain_].readAt;
    int64_t byte = main;
    for (const Progress& line : progress_)
        if (line.readAt >= 0 && main - line.readAt < kLongestInterleaveBytes) byte = std::min(byte, line.readAt);
    return byte;
}

bool Demuxer::CameBefore(const AVPacket& packet, int streamIndex) {
    Progress& line = progress_[streamIndex];
    if (packet.pos >= 0) line.at = packet.pos;
    // Of a film that comes from its beginning again the bytes tell: times may come twice in a joined one.
    if (line.known != kNoTime && clock_.MayJump() && Info()->isOneWay && line.at < line.readAt) return true;
    if (packet.dts == AV_NOPTS_VALUE) return line.known != kNoTime && !repeatsSegments_;
    if (line.known != kNoTime && packet.dts <= line.known) {
        const AVRational base = input_->streams[packet.stream_index]->time_base;
        if (!clock_.MayJump() || packet.dts > line.known - ToStreamTime(kLongestOverlap, base)) return true;
    }
    line.known = repeatsSegments_ ? packet.dts : kNoTime;
    line.before = std::exchange(line.read, packet.dts);
    if (packet.pos >= 0) line.readAt = packet.pos;
    return false;
}

// By its time and its place there is more of the film before this, yet none of it could be read.
bool Demuxer::IsBehindHole(int64_t time, int64_t byte) const {
    if (lastByte_ < 0 || time <= lastTime_ + kSecond) return false;
    const std::shared_ptr<const MediaInfo> info = Info();
    if (isNetwork_ || info->duration <= 0 || IsFilmList(*input_) || NamesStreams(target_)) return false;
    const int64_t size = avio_size(input_->pb), step = std::min(time, info->start + info->duration) - lastTime_;
    return step > kSecond && std::min(byte, size) - lastByte_ > av_rescale(size, step, info->duration) / 4;
}

// A hole that is still the same once the decoders need what follows is damage, or a copy that never got so far. False:
// the film goes on behind it.
bool Demuxer::ReadHoleAgain(int64_t upTo) {
    const bool isKnown = hole_.from == lastByte_;
    if (!isKnown) hole_ = {lastByte_, -1, NowMs()};
    const bool isSame = std::exchange(hole_.to, upTo) == upTo;
    if ((isSame && (buffered_ <= kSecond / 2 || IsAwaited())) || NowMs() - hole_.metAt > options_->readFileWait.Get())
        return false;
    if (isKnown) std::this_thread::sleep_for(kTryAgain);
    return Resume();
}

bool Demuxer::Drops(const AVPacket& packet, int streamIndex) {
    if (!isDatagram_) return false;
    const bool hasRoom = queues_[main_].Length() < ToRefTime(options_->netBufferMax.Get());
    if (!isDropping_) return isDropping_ = !hasRoom;
    isDropping_ = !(hasRoom && streamIndex == main_ && (packet.flags & AV_PKT_FLAG_KEY));
    return isDropping_;
}

// The decoders choose once for each change of the streams, and would never play what two in their buffer lie around.
// Only a sender that can't wait, or a decoder that needs more, has the next one at once.
void Demuxer::AwaitPlayed() {
    Hold hold(lock_);
    const auto isHeldUp = [&]() REQUIRES(lock_) {
        return isSearching_ || LengthAhead() < fillsTo_ || std::ranges::any_of(queues_, &Queue::isStarving);
    };
    while (!stop_ && !hasCommand_ && !isDatagram_ && main_ >= 0 && played_ != info_ && !isHeldUp()) wanted_.wait(hold);
}

void Demuxer::MarkPlayed(const std::shared_ptr<const MediaInfo>& info) {
    Hold hold(lock_);
    if (played_ == info) return;
    played_ = info;
    wanted_.notify_all();
}

// A late stream is kept from its first packet on, until the decoding thread chooses.
void Demuxer::ReadInfoAgain(int lateStream) {
    const std::shared_ptr<const MediaInfo> before = Info();
    auto again = std::make_shared<MediaInfo>(ReadMediaInfoAgain(*input_, *before));
    // Its only programme may have got another number. FFmpeg keeps the old one.
    const auto hasLeft = [&](const MediaProgram& program) { return feed_ && feed_->Tables().HasLeft(program.number); };
    if (before->programs.size() == 1 && !std::ranges::all_of(again->programs, hasLeft))
        std::erase_if(again->programs, hasLeft);
    const std::vector<MediaStream>& streams = again->streams;
    progress_.resize(streams.size());
    clock_.SetStreams(again->Clocks());
    Hold hold(lock_);
    queues_.resize(streams.size());
    info_ = again;
    if (lateStream < 0) return;
    const auto typeOf = [&](int streamIndex) { return streams[streamIndex].codec->codec_type; };
    int like = static_cast<int>(queues_.size()) - 1;
    while (like >= 0 && !(queues_[like].isWanted && typeOf(like) == typeOf(lateStream))) --like;
    if (isNetwork_ && like < 0 && !IsVideo(lateStream))
        clock_.JoinFirst(lateStream);
    else if (isNetwork_)
        clock_.Join(lateStream, like);
    queues_[lateStream].isWanted = true;
}

void Demuxer::Take(PacketPtr packet, int streamIndex) {
    Queue& queue = queues_[streamIndex];
    const MediaStream& stream = info_->streams[streamIndex];
    const AVMediaType type = stream.codec->codec_type;
    int64_t time = DecodeTime(*packet, stream.timeBase);
    // Each segment of a playlist counts its packets anew, and comes whole or not at all.
    const bool mayBeTorn = isNetwork_ && !isLiveSegments_ && type == AVMEDIA_TYPE_VIDEO && time != kNoTime;
    if (mayBeTorn && feed_) {
        const int64_t told = time - clock_.AddedTo(streamIndex);
        const int64_t cutOff = queue.losses.FindLoss(*packet, told, stream, feed_->Tables());
        if (cutOff >= 0) queue.MarkTorn(cutOff);
    }
    const bool isTorn = mayBeTorn && queue.losses.IsTorn(*packet, time, stream);
    if (time == kNoTime) time = queue.end == kNoTime ? 0 : queue.end;

    (type == AVMEDIA_TYPE_VIDEO ? read_.video : type == AVMEDIA_TYPE_AUDIO ? read_.audio : read_.data) += packet->size;
    if (streamIndex == main_) NoteKey(*packet, stream);
    if (streamIndex == main_ && queue.newest != kNoTime)
        readTime_ += std::clamp<int64_t>(time - queue.newest, 0, kSecond);

    const int64_t shown = packet->pts == AV_NOPTS_VALUE ? time : FromStreamTime(packet->pts, stream.timeBase);
    const int64_t told = FromStreamTime(packet->duration, stream.timeBase);
    queue.shownTo = std::max(queue.shownTo, shown + (told > 0 ? told : stream.FrameDuration()));
    if (isArriving_ && streamIndex == main_ && queue.shownTo > info_->start + kSecond) NoteArrival(packet->pos);

    if (!queue.isWanted && !IsKept(streamIndex)) {
        queue.soundBefore = newestSound_;    // else its pictures would seem to be missing when it is chosen
        return;
    }
    if (bytes_ > kMaxBytesWaiting && streamIndex != main_) return;
    const bool wasDropping = isDropping_;
    if (Drops(*packet, streamIndex)) return tape_.Erase();
    const int64_t gap = wasDropping && streamIndex == main_ ? std::max<int64_t>(1, time - queue.newest) : 0;
    queue.newest = queue.newest == kNoTime ? time : std::max(time, queue.newest);
    queue.lag = queues_[main_].newest == kNoTime ? 0 : queues_[main_].newest - time;
    if (streamIndex == main_) pace_.Add(queue.newest, NowMs() * kMillisecond);
    queue.end = queue.newest + FromStreamTime(packet->duration, stream.timeBase);
    queue.gaps += gap;
    if (queue.isWanted && type == AVMEDIA_TYPE_AUDIO) newestSound_ = std::max(newestSound_, time);
    queue.isSlow = queue.soundBefore != kNoTime && newestSound_ - queue.soundBefore > kLongestWithoutPicture;
    for (Queue& each : queues_)
        if (&each == &queue || each.soundBefore == kNoTime) each.soundBefore = newestSound_;
    bytes_ += packet->size;
    queue.packets.push_back(
        {std::move(packet), time, gap, clock_.AddedTo(streamIndex) + segments_->Times().ClockAt(time), isTorn});
    if (time >= leftOutTo_) leftOutTo_ = kNoTime;
    buffered_ = LengthAhead();
    if (isSearching_) return;
    // What a thread waits for is there, or won't come: else we would read on until it gets to run.
    queue.isStarving = false;
    for (Queue& each : queues_) each.isStarving = each.isStarving && !IsPassed(each, each.until);
    arrived_.notify_all();
}

void Demuxer::Queue::MarkTorn(int64_t from) {
    bool isTorn = false;
    for (MediaPacket& each : packets) {
        isTorn = each.packet->pos == from || (isTorn && !(each.packet->flags & AV_PKT_FLAG_KEY));
        each.isTorn |= isTorn;
    }
}

bool Demuxer::IsVideo(size_t streamIndex) const {
    return info_->streams[streamIndex].codec->codec_type == AVMEDIA_TYPE_VIDEO;
}

// The sound of a feed and its other cameras, for when they are chosen.
bool Demuxer::IsKept(size_t streamIndex) const {
    if (!isNetwork_) return false;
    if (info_->streams[streamIndex].codec->codec_type == AVMEDIA_TYPE_AUDIO) return true;
    const std::vector<int>& cameras = info_->Program(options_->program.Get()).pictures;
    return std::ranges::find(cameras, static_cast<int>(streamIndex)) != cameras.end();
}

// Of what isn't wanted: it is kept from the time that plays on, and pictures from the key frame before.
void Demuxer::DropUnneeded() {
    const std::deque<MediaPacket>& main = queues_[main_].packets;
    const int64_t from = main.empty() ? kNoTime : main.front().time - (IsVideo(main_) ? kMostInDecoder : 0);
    const auto isKey = [](const MediaPacket& packet) { return packet.packet->flags & AV_PKT_FLAG_KEY; };
    for (size_t i = 0; i < queues_.size(); ++i) {
        Queue& queue = queues_[i];
        std::deque<MediaPacket>& packets = queue.packets;
        if (queue.isWanted || packets.empty()) continue;
        auto first = packets.end();
        if (IsKept(i)) first = std::ranges::find_if(packets, [=](auto& packet) { return packet.time >= from; });
        if (IsKept(i) && IsVideo(i)) {
            while (first != packets.begin() && (first == packets.end() || !isKey(*first))) --first;
            first = std::find_if(first, packets.end(), isKey);
        }
        for (; packets.begin() != first; packets.pop_front()) {
            bytes_ -= packets.front().packet->size;
            queue.gaps -= packets.front().gap;
        }
    }
}

void Demuxer::Clear() {
    for (Queue& queue : queues_) {
        queue.packets.clear();
        queue.newest = queue.end = queue.shownTo = queue.soundBefore = kNoTime;
        queue.isSlow = false;
        queue.losses = {};
        queue.gaps = 0;
    }
    newestSound_ = leftOutTo_ = kNoTime;
    bytes_ = 0;
    buffered_ = 0;
    isDropping_ = isFull_ = ended_ = false;
}

bool Demuxer::LacksPictures(const Queue& queue) const {
    return isNetwork_ && queue.soundBefore != kNoTime &&
           (queue.isSlow || newestSound_ - queue.soundBefore > kLongestWithoutPicture);
}

// Without pictures a feed goes on all the same.
int64_t Demuxer::LengthAhead() const {
    int64_t longest = queues_[main_].Length();
    if (LacksPictures(queues_[main_]))
        for (const Queue& queue : queues_)
            if (queue.isWanted) longest = std::max(longest, queue.Length());
    return longest;
}

// A reader that was full sleeps until there is room for more than one packet.
bool Demuxer::IsFull() {
    if (isDatagram_ || queues_[main_].isStarving) return isFull_ = false;
    const auto isStarving = [](const Queue& queue) { return queue.isStarving; };
    if (std::any_of(queues_.begin(), queues_.end(), isStarving)) return isFull_ = bytes_ > kMaxBytesWaiting;
    const int64_t most = ToRefTime(isNetwork_ ? options_->netBufferMax.Get() : options_->fileBufferMax.Get());
    const int64_t share = isFull_ ? 3 : 4;
    const bool isFull = queues_[main_].Length() * 4 >= most * share || bytes_ * 4 >= kMaxBytes * share;
    if (isFull && !isLiveSegments_) pace_.HoldUp(NowMs() * kMillisecond);
    if (isFull && !isFull_) arrived_.notify_all();    // ends WaitForBuffer
    return isFull_ = isFull;
}

bool Demuxer::IsAwaited() const {
    if (leavesOutLate_) return false;
    Hold hold(lock_);
    return main_ < 0 || isSearching_ || LengthAhead() < fillsTo_ || std::ranges::any_of(queues_, &Queue::isStarving);
}

// ---- Positions ----

void Demuxer::Seek(int64_t time, int64_t lead, int64_t byte) {
    bool hasSound = false;
    {
        Hold hold(lock_);
        for (size_t i = 0; i < queues_.size(); ++i)
            hasSound |= queues_[i].isWanted && info_->streams[i].codec->codec_type == AVMEDIA_TYPE_AUDIO;
    }
    RequestSeek({time + kEarly, std::max(lead, hasSound ? kSoundLead : 0), {}, byte});
}

void Demuxer::Rewind(Beginning then) { RequestSeek({kNoTime, 0, then}); }

void Demuxer::RequestSeek(const SeekTo& to) {
    Hold hold(lock_);
    seek_ = to;
    soughtTo_ = to.time;
    Clear();
    isSearching_ = true;
    Command();
}

void Demuxer::FindStart(const SeekTo& to) {
    listError_ = {};
    if (to.rewind) tape_.Rewind(to.rewind == Beginning::Release);
    if (to.time == kNoTime) {
        if (ReadToKey(kEndOfTime, true) == Search::Ended) End();
        return Found();
    }
    int64_t time = to.time;
    for (int64_t back = to.lead;; back = std::max(2 * back, kSecond)) {
        bool fromStart = time - back <= Info()->start;
        if (!Jump(time - back, fromStart, to.byte) && !fromStart) fromStart = Jump(0, true);
        if (!isNetwork_ && wasBroken_) return End();    // else it would go on where it stands
        switch (ReadToKey(time, fromStart)) {
            case Search::Cancelled:
                return;
            case Search::Found:
                return Found();
            default:
                if (fromStart || (!isNetwork_ && wasBroken_)) return End();
        }
        if (file_ && file_->HasGrown() && lastByte_ >= 0) time = std::min(time, lastTime_);    // there it ends by now
        Hold hold(lock_);
        Clear();
    }
}

void Demuxer::Found() {
    Hold hold(lock_);
    if (seek_ || reconnect_) return;
    isSearching_ = false;
    arrived_.notify_all();
}

bool Demuxer::Jump(int64_t time, bool toStart, int64_t byte) {
    jumpedTo_ = toStart ? kNoTime : time;
    if (file_) file_->Follow(0);    // looking for a time reads near the end
    if (!isNetwork_) {
        wasBroken_ = false;
        signal_ = StreamSignal::Good;
    }
    SetDeadline(ReadLimit());
    if (AwaitFragments()) ReadIndexAgain();
    hasJoint_ |= clock_.HasJumped(readingMain_);
    const bool timesAreWrong = options_->bytesSeek.Get() || hasJoint_;
    progress_.assign(progress_.size(), {});
    lastByte_ = -1;
    clock_.Restart();
    startsAt_.reset();
    isInRow_ = false;
    // FFmpeg's Matroska reader takes such a seek, but goes on with the packets that it has and with its old cluster.
    const bool canUseBytes =
        !(input_->iformat->flags & AVFMT_NO_BYTE_SEEK) && std::string_view(input_->iformat->name) != "matroska,webm";
    const MediaStream& main = Info()->streams[readingMain_];
    if (main.IsCounted() && !(input_->iformat->flags & AVFMT_TS_DISCONT) && canUseBytes) {
        if (!toStart && byte == 0 && JumpToKnownKey(time, kEndOfTime)) return true;
        isInRow_ = byte == 0;
        return av_seek_frame(input_.get(), -1, byte, AVSEEK_FLAG_BYTE) >= 0;
    }
    if (Info()->isOneWay) {
        if (clock_.MayJump() && !toStart) return false;    // without an index the search for a time goes to and fro
        if (avio_seek(input_->pb, 0, SEEK_SET) < 0 && !BeginAgain()) return false;
    }
    // A guess by bytes would pass the first key frame, and near the start reading from there is cheap and exact.
    if (timesAreWrong && canUseBytes && time < Info()->start + kSecond) toStart = true;
    if (toStart && clock_.MayJump() && canUseBytes) {
        isInRow_ = true;
        return av_seek_frame(input_.get(), -1, 0, AVSEEK_FLAG_BYTE) >= 0;
    }
    if (toStart) return JumpToStart();
    if (!parts_.empty()) return JumpIntoPart(time);
    if (timesAreWrong && canUseBytes && (JumpToKnownKey(time, ClockRepair::kLongestPause) || JumpToByte(time)))
        return true;
    return JumpTo(main, time);
}

bool Demuxer::JumpTo(const MediaStream& stream, int64_t time) {
    if (packages_ && JumpToPackage(time)) return true;
    // FFmpeg refuses what lies behind the end by its playlist, which may be a little early.
    if (const auto info = Info(); IsHls(*input_)) time = std::min(time, info->start + info->duration - kSecond);
    segments_->Times().Seek(time);
    return GoBackTo(*input_, stream.index, ToStreamTime(time, stream.timeBase));
}

// Without the film's index FFmpeg goes to a place that it guesses from the bit rate, or to none if it isn't told that.
bool Demuxer::JumpToPackage(int64_t time) {
    const std::shared_ptr<const MediaInfo> info = Info();
    const auto pictures = std::ranges::find(info->streams, AVMEDIA_TYPE_VIDEO,
                                            [](const MediaStream& stream) { return stream.codec->codec_type; });
    if (pictures == info->streams.end()) return false;
    const int64_t number = std::max<int64_t>(0, ToStreamTime(time, pictures->timeBase));
    const auto goTo = [&](int64_t picture) {
        return av_seek_frame(input_.get(), pictures->index, picture, AVSEEK_FLAG_BACKWARD) >= 0;
    };
    const int64_t bitRate = std::exchange(input_->bit_rate, 0);
    const bool hasIndex = goTo(number);
    const auto package = hasIndex ? std::nullopt : packages_->Find(*file_, number);
    input_->bit_rate = 1;    // it counts from the given picture on then, wherever that is
    if (package && !goTo(package->number)) av_seek_frame(input_.get(), -1, 0, AVSEEK_FLAG_BYTE);
    input_->bit_rate = bitRate;
    if (hasIndex) packages_.reset();
    if (!package) return false;
    packages_->Begin(FromStreamTime(package->number, pictures->timeBase));
    return avio_seek(input_->pb, package->byte, SEEK_SET) >= 0;
}

// FFmpeg leaves out what the other streams have before the packet that it goes to: the sound's run-in may come before
// the first picture. Of an HLS film it may leave out that packet too, so this is opened anew.
bool Demuxer::JumpToStart() {
    if (IsHls(*input_)) return !(wasBroken_ = !BeginAgain());
    const auto goToFirstByte = [&] { return av_seek_frame(input_.get(), -1, 0, AVSEEK_FLAG_BYTE) >= 0; };
    // Its packets lie in the order of decoding: the first picture before sound that is earlier.
    if (std::strcmp(input_->iformat->name, "nut") == 0) return goToFirstByte();
    const std::shared_ptr<const MediaInfo> info = Info();
    const MediaStream* first = &info->streams[readingMain_];
    for (const MediaStream& stream : info->streams)
        if (stream.codec->codec_type == AVMEDIA_TYPE_AUDIO && stream.firstPacket != kNoTime &&
            (first->firstPacket == kNoTime || stream.firstPacket < first->firstPacket))
            first = &stream;
    return JumpTo(*first, first->firstPacket == kNoTime ? 0 : first->firstPacket) || goToFirstByte();
}

// How far into the part is a guess: what comes too late is looked for further back.
bool Demuxer::JumpIntoPart(int64_t time) {
    const std::shared_ptr<const MediaInfo> info = Info();
    const auto next =
        std::ranges::find_if(parts_.begin() + 1, parts_.end(), [&](auto& part) { return part.start > time; });
    const FilmPart part = *std::prev(next);
    const FilmPart end = next != parts_.end() ? *next : FilmPart{avio_size(input_->pb), info->start + info->duration};
    const double share = double(time - part.start) / double(std::max<int64_t>(1, end.start - part.start));
    const int64_t byte = part.byte + int64_t(std::clamp(share, 0.0, 1.0) * double(end.byte - part.byte));
    return av_seek_frame(input_.get(), -1, byte, AVSEEK_FLAG_BYTE) >= 0;
}

// In a joined film several places have the same time, and in a raw one times are counted. False: the last key frame
// that is known lies more than `most` before it.
bool Demuxer::JumpToKnownKey(int64_t time, int64_t most) {
    const auto next = keyBytes_.upper_bound(time);
    if (next == keyBytes_.begin()) return false;
    const auto& [shown, byte] = *std::prev(next);
    if (time - shown > most || av_seek_frame(input_.get(), -1, byte, AVSEEK_FLAG_BYTE) < 0) return false;
    startsAt_ = shown;
    return isInRow_ = true;
}

void Demuxer::NoteKey(const AVPacket& packet, const MediaStream& main) {
    const int64_t shown = LatestShowTime(packet, main);
    if (isNetwork_ || !(clock_.MayJump() || main.IsCounted()) || shown == kNoTime || packet.pos < 0) return;
    if ((packet.flags & AV_PKT_FLAG_KEY) && (packet.pts != AV_NOPTS_VALUE || main.IsCounted())) {
        // Behind a seek by the film's times we may be anywhere, until we meet one that is known.
        const auto known = keyBytes_.find(shown);
        isInRow_ |= known != keyBytes_.end() && known->second == packet.pos;
        const bool isNew = keyBytes_.empty() || shown >= keyBytes_.rbegin()->first + kSecond;
        if (isInRow_ && isNew) keyBytes_[shown] = packet.pos;
    }
    if (isInRow_) readTo_ = std::max<int64_t>(readTo_, shown + main.FrameDuration());
}

bool Demuxer::JumpToByte(int64_t time) {
    const std::shared_ptr<const MediaInfo> info = Info();
    const int64_t size = avio_size(input_->pb);
    if (size <= 0 || info->duration <= 0) return false;
    const double share = std::clamp(double(time - info->start) / double(info->duration), 0.0, 1.0);
    if (av_seek_frame(input_.get(), -1, int64_t(share * double(size)), AVSEEK_FLAG_BYTE) < 0) return false;
    // The key frame that is found gets this time, which must be one at which a picture starts.
    const MediaStream& main = info->streams[readingMain_];
    const int64_t first = FromStreamTime(input_->streams[main.index]->start_time, main.timeBase);
    const bool hasGrid = main.rate.num > 0 && first != kNoTime && first <= time;
    startsAt_ = hasGrid ? first + StartOfPictureAt(time - first, main.rate) : time;
    return true;
}

// Reads until the main stream can be decoded from what is in its queue.
Demuxer::Search Demuxer::ReadToKey(int64_t time, bool takeAny) {
    const std::shared_ptr<const MediaInfo> info = Info();
    const MediaStream& main = info->streams[readingMain_];
    const bool isVideo = main.codec->codec_type == AVMEDIA_TYPE_VIDEO;
    int unsure = !takeAny && IsProgramStream(*input_) ? kTimesToBelieve : 0;
    Renewal renewal;
    for (int passed = 0;;) {
        PacketPtr packet(av_packet_alloc());
        int streamIndex = -1;
        if (!packet) return Search::Ended;
        if (ReadFrame(packet.get(), &streamIndex, time == kEndOfTime) < 0)
            return stop_ || hasCommand_ ? Search::Cancelled : Search::Ended;
        if (streamIndex == readingMain_ && renewal.IsUnderWay()) {
            if (LatestShowTime(*packet, main) > time) return Search::TooLate;
            renewal.IsWholeAt(*packet, *main.codec);
        } else if (streamIndex == readingMain_) {
            const int64_t shown = LatestShowTime(*packet, main);
            const bool isKey = !isVideo || (packet->flags & AV_PKT_FLAG_KEY) || (takeAny && passed >= kMaxWithoutKey);
            const bool isLate = !takeAny && !startsAt_ && shown != kNoTime && shown > time;
            if (isLate && (isKey || shown > time + kSecond)) return Search::TooLate;
            const bool tellsTime = packet->pos >= 0 && packet->pts != AV_NOPTS_VALUE;
            if (tellsTime && passed > 0 && unsure > 0) --unsure;
            ++passed;
            if (!isKey || (unsure > 0 && !tellsTime)) continue;
            if (startsAt_ && shown != kNoTime) {
                clock_.SetTime(*startsAt_, shown);
                clock_.Correct(*packet, streamIndex, readingMain_, main.timeBase, false);
            }
            if (!takeAny) renewal.IsWholeAt(*packet, *main.codec);
        } else if (startsAt_ && !renewal.IsUnderWay()) {
            continue;    // its time can't be told yet
        }
        Hold hold(lock_);
        if (seek_ || reconnect_) return Search::Cancelled;
        Take(std::move(packet), streamIndex);
        if (streamIndex == readingMain_ && !renewal.IsUnderWay()) return Search::Found;
    }
}

// ---- The decoding thread ----

ReadStatus Demuxer::Read(int streamIndex, MediaPacket* packet, int64_t until) {
    Hold hold(lock_);
    for (;;) {
        if (IsInterrupted()) return ReadStatus::Interrupted;
        if (!isSearching_) {
            if (!queues_[streamIndex].packets.empty()) {
                *packet = GiveOut(queues_[streamIndex]);
                return ReadStatus::Ok;
            }
            if (until != kNoTime && !queues_[streamIndex].isWanted) return ReadStatus::Nothing;
            const bool isAhead = streamIndex != main_ && queues_[streamIndex].newest > until;
            if (until != kNoTime && IsVideo(streamIndex) && newestSound_ > until &&
                (isAhead || LacksPictures(queues_[streamIndex])))
                return ReadStatus::Nothing;
            if (ended_) return ReadStatus::End;
            if (IsPassed(queues_[streamIndex], until)) return ReadStatus::Nothing;
            if (bytes_ > kMaxBytesWaiting && streamIndex != main_) return ReadStatus::Nothing;
        }
        if (IsLate(until)) return ReadStatus::Nothing;
        const bool isBefore = file_ && streamIndex == main_ && soughtTo_ > queues_[streamIndex].shownTo;
        if (isBefore && !isSearching_ && file_->AwaitsMore()) {
            soughtTo_ = kNoTime;
            return ReadStatus::Nothing;
        }
        queues_[streamIndex].until = until;
        queues_[streamIndex].isStarving = true;
        wanted_.notify_all();
        const Steps::WaitsForData waits;
        if (leavesOutLate_ || isBefore)
            arrived_.wait_for(hold, kTryAgain);
        else
            arrived_.wait(hold);
        queues_[streamIndex].isStarving = false;
    }
}

bool Demuxer::IsSilent(int streamIndex) {
    Hold hold(lock_);
    if (!isNetwork_ || leavesOutLate_) return false;
    auto end = std::chrono::steady_clock::now();
    if (streamIndex == main_) end += kLongestHeld;    // one that is to join in holds up nothing
    const Steps::WaitsForData waits;
    for (;;) {
        Queue& queue = queues_[streamIndex];
        if (IsInterrupted() || ended_ || isSearching_ || !queue.packets.empty() || !queue.isWanted) return false;
        queue.until = kNoTime;
        queue.isStarving = true;
        wanted_.notify_all();
        const bool isOver = arrived_.wait_until(hold, end) == std::cv_status::timeout;
        queues_[streamIndex].isStarving = false;
        if (isOver) return queues_[streamIndex].packets.empty();
    }
}

bool Demuxer::IsLate(int64_t until) {
    const bool isLate = leftOutTo_ != kNoTime || (isReading_ && NowMs() - askedAt_ > kLateMs);
    if (!leavesOutLate_ || !isLate) return false;
    leftOutTo_ = until;
    return true;
}

// What was read is so much later that the stream has nothing up to that time.
bool Demuxer::IsPassed(const Queue& queue, int64_t until) const {
    const int64_t newest = queues_[main_].newest;
    if (until == kNoTime || newest == kNoTime || &queue == &queues_[main_]) return false;
    const int64_t lateInFeed = std::max(kNetInterleave, queue.lag < kLongestLag ? queue.lag + kSecond / 2 : 0);
    return newest > until + (isNetwork_ ? lateInFeed : kInterleave);
}

int64_t Demuxer::EndOf(int streamIndex) const {
    Hold hold(lock_);
    return queues_[streamIndex].shownTo;
}

int64_t Demuxer::NextTime(int streamIndex) const {
    Hold hold(lock_);
    const Queue& queue = queues_[streamIndex];
    return queue.packets.empty() ? kNoTime : queue.packets.front().time;
}

MediaPacket Demuxer::GiveOut(Queue& queue) {
    Steps::Decoded();
    MediaPacket packet = std::move(queue.packets.front());
    queue.packets.pop_front();
    queue.gaps -= packet.gap;
    bytes_ -= packet.packet->size;
    if (&queue == &queues_[main_]) DropUnneeded();
    buffered_ = LengthAhead();
    if (isFull_ && !IsFull()) wanted_.notify_all();
    return packet;
}

bool Demuxer::TakeDue(int streamIndex, int64_t before, MediaPacket* packet) {
    Hold hold(lock_);
    Queue& queue = queues_[streamIndex];
    if (isSearching_ || queue.packets.empty() || queue.packets.front().time >= before) return false;
    *packet = GiveOut(queue);
    return true;
}

ReadStatus Demuxer::WaitForBuffer(int64_t duration) {
    const Steps::WaitsForData waits;
    Hold hold(lock_);
    fillsTo_ = duration;
    wanted_.notify_all();
    // A sender that says nothing for so long is as far ahead by then.
    const auto longest = isNetwork_ ? ToDuration(duration) : std::chrono::hours(24);
    while (!IsInterrupted() && !ended_ && !isFull_ && (isSearching_ || LengthAhead() < duration))
        if (arrived_.wait_for(hold, longest) == std::cv_status::timeout) break;
    fillsTo_ = 0;
    return IsInterrupted() ? ReadStatus::Interrupted : ReadStatus::Ok;
}

int64_t Demuxer::Buffered(AVMediaType type) const {
    Hold hold(lock_);
    int64_t longest = 0;
    for (size_t i = 0; i < queues_.size(); ++i)
        if (queues_[i].isWanted && info_->streams[i].codec->codec_type == type)
            longest = std::max(longest, queues_[i].Length());
    return longest;
}

Demuxer::Rates Demuxer::AverageRates() const {
    Hold hold(lock_);
    if (readTime_ <= 0) return {};
    const double seconds = ToSeconds(readTime_);
    return {read_.video / seconds, read_.audio / seconds, read_.data / seconds};
}

}    // namespace nolvaret
