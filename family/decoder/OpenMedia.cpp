#include "family/decoder/OpenMedia.h"

#include <algorithm>
#include <cstring>
#include <thread>
#include <utility>

#include "family/decoder/FilmParts.h"

namespace nolvaret {
namespace {

constexpr int kMaxErrors = 100;        // in a row, before a file counts as over
constexpr int kMaxWithoutKey = 300;    // pictures
// A live playlist brings its next segment only when that is complete.
constexpr double kSegmentWaitMs = 30000;
// A new connection to a live playlist begins some segments back, but not further than this.
constexpr int64_t kLongestRepeat = 60 * kSecond;

}    // namespace

OpenMedia::OpenMedia(Reading& reading, MediaConnection connection, std::shared_ptr<const MediaInfo> info)
    : reading_(reading), connection_(std::move(connection)), info_(std::move(info)), places_(info_->streams.size()) {
    const AVInputFormat& format = *Media().iformat;
    clock_.Open({.streams = info_->Clocks(),
                 // The sender of a feed may begin again while the connection lasts.
                 .mayJump = !info_->canSeek || (format.flags & AVFMT_TS_DISCONT) || MayHaveParts(Media()),
                 .isFeed = !info_->canSeek,
                 // Its times are counted back from the end of each page, and may be seconds off.
                 .onlyMainJumps = std::strcmp(format.name, "ogg") == 0,
                 .start = info_->start,
                 .duration = info_->canSeek ? info_->duration : 0});
    lateStreams_.Open(Media());
}

void OpenMedia::GoOnBehind(const OpenMedia& before) {
    if (!before.info_->bringsSegments || before.last_ <= Result::Changed || before.places_.size() != places_.size())
        return;
    for (size_t i = 0; i < places_.size(); ++i)
        places_[i].known = std::max(before.places_[i].read, before.places_[i].known);
    // It may have ended meanwhile, and its playlist goes back to the beginning.
    if (!info_->canSeek || before.main_ < 0 || !connection_.stretch) return;
    connection_.GoTo(reading_, before.main_,
                     FromStreamTime(before.places_[before.main_].read, Media().streams[before.main_]->time_base));
}

HRESULT OpenMedia::Open(MediaConnection* next) const {
    const bool goesOn = info_->bringsSegments && last_ > Result::End;
    return next->Open(reading_, goesOn ? &connection_ : nullptr, last_ != Result::Changed);
}

void OpenMedia::SetMain(int streamIndex) {
    if (std::exchange(main_, streamIndex) != streamIndex) LeaveOutVariants();
}

bool OpenMedia::IsHls() const { return std::strcmp(connection_.media->iformat->name, "hls") == 0; }

// FFmpeg fetches all variants of an adaptive stream, unless it's told which ones don't play.
void OpenMedia::LeaveOutVariants() {
    if (!connection_.media || !IsHls()) return;
    AVFormatContext& media = Media();
    for (unsigned i = 0; i < media.nb_streams; ++i) media.streams[i]->discard = AVDISCARD_ALL;
    for (AVProgram* program = nullptr; (program = av_find_program_from_stream(&media, program, main_));)
        for (unsigned i = 0; i < program->nb_stream_indexes; ++i)
            media.streams[program->stream_index[i]]->discard = AVDISCARD_DEFAULT;
}

// ---- Reading ----

double OpenMedia::LongestRead() const {
    const ReaderOptions& options = *reading_.options;
    const double limit = IsRemote(reading_.target) ? options.readUrlWait.Get() : options.readFileWait.Get() + 1000;
    return info_->bringsSegments ? limit + kSegmentWaitMs : limit;
}

void OpenMedia::RestBeforeAsking() {
    Hold hold(reading_.lock);
    reading_.wanted.wait_for(hold, kLongRest, [this] { return reading_.time.IsInterrupted(); });
}

OpenMedia::Result OpenMedia::Read(AVPacket* packet, bool mayWait) {
    if (!connection_.media) return Result::End;    // the last call has failed
    for (Attempt now{packet, mayWait}; !reading_.time.IsInterrupted();) {
        ReadPacket(now);
        const std::optional<Result> result = Judge(now);
        if (result == Result::Packet && !Take(*packet)) continue;
        if (result) return *result;
    }
    return Result::Interrupted;
}

void OpenMedia::ReadPacket(Attempt& now) {
    av_packet_unref(now.packet);
    if (now.error == AVERROR(EAGAIN)) std::this_thread::sleep_for(std::chrono::milliseconds(5));
    reading_.time.Begin(LongestRead());
    reading_.time.Step();
    now.error = connection_.Read(now.packet);
    now.errors = now.error < 0 ? now.errors + 1 : 0;
    if (info_->isUnstoppable && !Media().pb) now.packet->pos = -1;    // it is counted from the last datagram on
}

// FFmpeg has read one, and there is another.
bool OpenMedia::IsAtJoint(const Attempt& now) {
    if (now.error >= 0 || !connection_.stretch) return false;
    return (now.error == AVERROR_EOF || connection_.segments->EndsHere()) && connection_.segments->Next();
}

// False: a feed has other codecs there, or other streams. Of a film each goes on in one of its kind (OwnStreams).
bool OpenMedia::OpenNextStretch(Attempt& now) {
    if (now.askedSince == 0) now.askedSince = NowMs();
    if (NowMs() - now.askedSince > LongestRead()) return false;
    const std::optional<int> next = connection_.segments->Next();
    reading_.time.Begin(reading_.options->openUrlWait.Get());
    if (next && connection_.OpenStretch(reading_, *next, main_))
        return info_->canSeek || connection_.stretch->HasSameStreams();
    RestBeforeAsking();
    return true;
}

// Where a web server has told no length, FFmpeg expects 2^64 bytes, and calls the end an error.
bool OpenMedia::HasEnded(const Attempt& now) {
    const bool mayHangUp = (info_->isOneWay || !info_->canSeek) && !info_->bringsSegments;
    const bool hasHungUp = now.error == AVERROR(EIO) && mayHangUp && reading_.target.starts_with("http") &&
                           Media().pb && avio_size(Media().pb) <= 0;
    return now.error == AVERROR_EOF || hasHungUp || now.errors > kMaxErrors;
}

void OpenMedia::ReadOn() {
    PacketPtr packet(av_packet_alloc());
    const Result result = packet ? Read(packet.get(), true) : Result::End;
    if (result == Result::Packet)
        Put(std::move(packet));
    else
        End(result);
}

bool OpenMedia::Put(PacketPtr packet) {
    const int streamIndex = packet->stream_index;
    if (streamIndex == main_) Note(*packet);
    MediaPacket next{.packet = std::move(packet), .streams = OwnStreams()};
    next.added = clock_.AddedTo(streamIndex) + connection_.segments->Stretch();
    Hold hold(reading_.lock);
    if (reading_.time.IsInterrupted()) return false;
    const StreamTables* const tables = connection_.feed ? &connection_.feed->Tables() : nullptr;
    reading_.queues.Put(std::move(next), streamIndex, tables, NowMs() * kMillisecond);
    if (!reading_.queues.IsSearching()) reading_.arrived.notify_all();
    return true;
}

void OpenMedia::End(Result result) {
    using QueuesEnd = PacketQueues::End;
    Hold hold(reading_.lock);
    if (result == Result::Interrupted || reading_.time.IsInterrupted()) return;
    PacketQueues& queues = reading_.queues;
    last_ = result;
    queues.Pace().HoldUp(NowMs() * kMillisecond);
    const bool isOverdue = result == Result::Silent && queues.IsFeed() && queues.IsStarving();
    queues.SetEnd(result == Result::End       ? QueuesEnd::Whole
                  : result == Result::Changed ? QueuesEnd::Changed
                  : isOverdue                 ? QueuesEnd::Overdue
                                              : QueuesEnd::Broken);
    reading_.arrived.notify_all();
}

void OpenMedia::Finish(Result search) {
    if (search != Result::Packet) return End(search);
    Hold hold(reading_.lock);
    if (reading_.time.IsInterrupted()) return;
    reading_.queues.Search(false);
    reading_.arrived.notify_all();
}

// Streams without key frames do exist: a film is read from its first picture on then, and a feed from its newest.
OpenMedia::Result OpenMedia::FindKey(bool mayWait) {
    const bool isVideo = MainStream().codec->codec_type == AVMEDIA_TYPE_VIDEO, isFilm = info_->canSeek;
    std::vector<PacketPtr> found;
    for (int passed = 0;;) {
        PacketPtr packet(av_packet_alloc());
        const Result result = packet ? Read(packet.get(), mayWait) : Result::End;
        if (result == Result::Packet && packet->stream_index != main_) {
            if (!Put(std::move(packet))) return Result::Interrupted;
            continue;
        }
        if (result == Result::Packet) {
            const bool isKey = !isVideo || (packet->flags & AV_PKT_FLAG_KEY);
            if (isKey || !isFilm) found.clear();
            found.push_back(std::move(packet));
            if (!isKey && passed++ < kMaxWithoutKey) continue;
        } else if (result != Result::End || !isFilm || found.empty()) {
            return result;
        }
        for (PacketPtr& each : found)
            if (!Put(std::move(each))) return Result::Interrupted;
        return Result::Packet;
    }
}

bool OpenMedia::CameBefore(const AVPacket& packet) {
    Place& place = places_[packet.stream_index];
    if (packet.pos >= 0) place.at = packet.pos;
    // Of a film that comes from its beginning again the bytes tell: times may come twice in a joined one.
    if (place.known != kNoTime && clock_.MayJump() && info_->isOneWay && place.at < place.readAt) return true;
    if (packet.dts == AV_NOPTS_VALUE) return place.known != kNoTime && !RepeatsSegments();
    if (place.known != kNoTime && packet.dts <= place.known) {
        const AVRational base = info_->streams[packet.stream_index].timeBase;
        if (!clock_.MayJump() || packet.dts > place.known - ToStreamTime(kLongestRepeat, base)) return true;
    }
    place.known = RepeatsSegments() ? packet.dts : kNoTime;
    place.before = std::exchange(place.read, packet.dts);
    if (packet.pos >= 0) place.readAt = packet.pos;
    return false;
}

// A late stream is kept from its first packet on, until the decoding thread chooses.
void OpenMedia::ReadInfoAgain(int lateStream) {
    auto again = std::make_shared<MediaInfo>(ReadMediaInfoAgain(Media(), *info_));
    // Its only programme may have got another number. FFmpeg keeps the old one.
    const auto hasLeft = [&](const MediaProgram& program) {
        return connection_.feed && connection_.feed->Tables().HasLeft(program.number);
    };
    if (info_->programs.size() == 1 && !std::ranges::all_of(again->programs, hasLeft))
        std::erase_if(again->programs, hasLeft);
    const std::vector<MediaStream>& streams = again->streams;
    places_.resize(streams.size());
    clock_.SetStreams(again->Clocks());
    info_ = again;
    Hold hold(reading_.lock);
    PacketQueues& queues = reading_.queues;
    queues.SetInfo(info_);
    if (lateStream < 0) return;
    const auto typeOf = [&](int streamIndex) { return streams[streamIndex].codec->codec_type; };
    int like = static_cast<int>(streams.size()) - 1;
    while (like >= 0 && !(queues.IsWanted(like) && typeOf(like) == typeOf(lateStream))) --like;
    if (queues.IsFeed() && like < 0 && !queues.IsVideo(lateStream))
        clock_.JoinFirst(lateStream);
    else if (queues.IsFeed())
        clock_.Join(lateStream, like);
    queues.Want(lateStream);
}

}    // namespace nolvaret
