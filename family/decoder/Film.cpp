#include "family/decoder/Film.h"

#include <algorithm>
#include <cstring>
#include <string_view>
#include <thread>
#include <utility>

#include "family/decoder/FilmEnd.h"
#include "family/decoder/FilmParts.h"
#include "family/decoder/PacketHead.h"

namespace nolvaret {
namespace {

constexpr int64_t kLongestInterleaveBytes = 8 << 20;
// In a program stream only some pictures tell their time, and the others are counted from there. The rest of the one in
// which reading begins takes the time of the next: so many have to tell theirs until the count is right.
constexpr int kTimesToBelieve = 3;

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

int64_t StartOfPictureAt(int64_t time, AVRational rate) {
    const int64_t unit = rate.den * kSecond;
    return av_rescale(av_rescale_rnd(time, rate.num, unit, AV_ROUND_DOWN), unit, rate.num);
}

}    // namespace

Film::Film(Reading& reading, MediaConnection connection, std::shared_ptr<const MediaInfo> info)
    : OpenMedia(reading, std::move(connection), info), whole_(std::move(info)), parts_(whole_->parts) {
    const std::string_view format = Media().iformat->name;
    if (File() && format == "mxf") packages_.emplace();
    if (File() && format.starts_with("mov") && FilmFragments().HaveCome(*File())) fragments_.emplace();
    reading_.isArriving = whole_->isOneWay && whole_->duration <= 0 && !whole_->isStill;
    OpenStreamsAt(0);
    if (File() && format == "mpegts") File()->WatchTables();
}

void Film::SetMain(int streamIndex) {
    if (streamIndex != main_) keyBytes_.clear();
    OpenMedia::SetMain(streamIndex);
}

// ---- Reading ----

std::optional<OpenMedia::Result> Film::Judge(Attempt& now) {
    static constexpr Fault<Film> kFaults[] = {
        {&Film::IsOverwritten, nullptr, Result::Broken},               // its file has another content
        {&Film::HasLostServer, &Film::CallAgain, Result::Silent},      // once for each packet
        {&Film::IsUnreadable, nullptr, Result::Broken},                // its disk gives only errors
        {&Film::IsAtJoint, &Film::OpenNextStretch, Result::Broken},    // of an HLS stream
        {&Film::HasOtherStreams, &Film::GoOnWithThem, {}},             // from there on
        {&Film::HasFragments, &Film::ReadMoreFragments, {}},           // as long as it is recorded
        {&Film::IsBehindHole, &Film::ReadHoleAgain, {}},               // until the decoders need what follows
        {&Film::HasEnded, nullptr, Result::End},
        {&Film::IsLate, nullptr, Result::Silent},    // what FFmpeg reads by itself
    };
    return FindFault(*this, kFaults, now);
}

OpenMedia::Result Film::Read(AVPacket* packet, bool mayWait) {
    const Result result = OpenMedia::Read(packet, mayWait);
    if (result == Result::End && reading_.isArriving.exchange(false)) NoteArrival(avio_size(Media().pb));
    return result;
}

void Film::ReadPacket(Attempt& now) {
    if (FileInput* file = File()) {
        const int64_t wait = ToRefTime(reading_.options->readFileWait.Get() / 1000.0);
        file->Follow(now.mayWait && reading_.waitsForGrowth ? wait : 0, !reading_.leavesOutLate);
        file->Endure(wait);
        file->Context()->eof_reached = file->Context()->error = 0;    // there may be more by now
    }
    OpenMedia::ReadPacket(now);
    if (now.error < 0 || !HasReels()) return;
    const int id = Media().streams[now.packet->stream_index]->id;
    const auto known = std::ranges::find(info_->streams, id, &MediaStream::id);
    now.packet->stream_index = static_cast<int>(known - info_->streams.begin());
}

bool Film::HasReels() const {
    return std::ranges::any_of(parts_, [](const FilmPart& part) { return part.streams != nullptr; });
}

std::shared_ptr<const MediaInfo> Film::OwnStreams() const {
    if (connection_.stretch && connection_.stretch->Streams()) return connection_.stretch->Streams();
    return connection_.stretch || HasReels() ? info_ : nullptr;
}

bool Film::Take(AVPacket& packet) {
    if (!HasReels() && lateStreams_.Learn(Media(), packet)) ReadInfoAgain(packet.stream_index);
    const int streamIndex = packet.stream_index;
    // Of later streams that aren't known yet there is nothing in the info.
    if (streamIndex >= std::ssize(places_)) return false;
    const AVRational timeBase = info_->streams[streamIndex].timeBase;
    const int64_t time = DecodeTime(packet, timeBase);
    if (packages_) packages_->Correct(packet, *Media().streams[streamIndex]);
    const bool isOnSamePage = places_[streamIndex].at == packet.pos;
    if (packet.size <= 0 || CameBefore(packet)) return false;
    // Of an Ogg film only the first packet of a page tells its time. FFmpeg counts the others, also those without data.
    if (isOnSamePage && std::strcmp(Media().iformat->name, "ogg") == 0 &&
        info_->streams[streamIndex].codec->codec_type == AVMEDIA_TYPE_AUDIO)
        packet.pts = packet.dts = AV_NOPTS_VALUE;
    if (!parts_.empty()) {
        const auto next = std::ranges::upper_bound(parts_.begin() + 1, parts_.end(), packet.pos, {}, &FilmPart::byte);
        clock_.Place(streamIndex, std::prev(next)->offset, std::prev(next)->byte);
    }
    Place& place = places_[streamIndex];
    if (packet.flags & AV_PKT_FLAG_KEY) place.lacksOrder = LacksOrder(packet, Media());
    if (place.lacksOrder) packet.pts = AV_NOPTS_VALUE;
    clock_.Correct(packet, streamIndex, main_, timeBase, File() && File()->HasGrown());
    if (File() && time != kNoTime && packet.pos >= 0) {
        lastTime_ = lastByte_ < 0 ? time : std::max(lastTime_, time);
        lastByte_ = std::max(lastByte_, packet.pos + packet.size);
    }
    return true;
}

void Film::Note(const AVPacket& packet) {
    const MediaStream& main = MainStream();
    if (reading_.isArriving) NoteArrival(packet.pos);
    const int64_t shown = LatestShowTime(packet, main);
    if (!(clock_.MayJump() || main.IsCounted()) || shown == kNoTime || packet.pos < 0) return;
    if ((packet.flags & AV_PKT_FLAG_KEY) && (packet.pts != AV_NOPTS_VALUE || main.IsCounted())) {
        // Behind a seek by the film's times we may be anywhere, until we meet one that is known.
        const auto known = keyBytes_.find(shown);
        isInRow_ |= known != keyBytes_.end() && known->second == packet.pos;
        const bool isNew = keyBytes_.empty() || shown >= keyBytes_.rbegin()->first + kSecond;
        if (isInRow_ && isNew) keyBytes_[shown] = packet.pos;
    }
    if (isInRow_) reading_.readTo = std::max<int64_t>(reading_.readTo, shown + main.FrameDuration());
}

// As if the rest had as many bytes per second.
void Film::NoteArrival(int64_t byte) {
    const int64_t size = avio_size(Media().pb), least = byte < size ? kSecond : 1;
    const int64_t told = FromStreamTime(Media().streams[main_]->start_time, MainStream().timeBase);
    const int64_t start = told == kNoTime ? whole_->start : told;
    Hold hold(reading_.lock);
    const int64_t end = reading_.queues.ShownTo(main_);
    if (byte > 0 && end >= start + least) reading_.arrivedLength = av_rescale(end - start, size, byte);
}

// ---- What may happen ----

bool Film::IsOverwritten(const Attempt&) { return File() && File()->IsOverwritten(); }

// It is silent, or has hung up before all had come. A packet that came all the same is cut off.
bool Film::HasLostServer(const Attempt&) {
    const AVIOContext* connection = Media().pb;
    const bool lacksRest =
        connection && connection->eof_reached && whole_->isOneWay && connection->pos < avio_size(Media().pb);
    return lacksRest || (IsRemote(reading_.target) && reading_.time.IsOver());
}

bool Film::CallAgain(Attempt& now) { return !std::exchange(now.hasCalledAgain, true) && Resume(); }

// It has given errors for too long. What came all the same is torn.
bool Film::IsUnreadable(const Attempt&) { return File() && File()->IsGivenUp(); }

bool Film::IsLate(const Attempt& now) { return now.error < 0 && reading_.time.IsOver(); }

// FFmpeg keeps the streams and codecs that it found first. So the file ends for it where others follow.
bool Film::HasOtherStreams(const Attempt& now) {
    return now.error == AVERROR_EOF && File() && (File()->EndsAt() != kEndOfTime || File()->MeetsOtherCodecs());
}

bool Film::GoOnWithThem(Attempt&) {
    if (File()->MeetsOtherCodecs() && !FindMissedReel()) return true;
    return OpenStreamsAt(File()->EndsAt());
}

bool Film::OpenStreamsAt(int64_t byte) {
    if (!HasReels()) return true;
    const FilmPart& here = *ReelAt(byte);
    const auto next = std::ranges::find_if(
        parts_, [&](const FilmPart& part) { return part.byte > here.byte && part.streams != nullptr; });
    const int64_t end = next == parts_.end() ? kEndOfTime : next->byte;
    if (File()->EndsAt() == end && info_ == (here.streams ? here.streams : whole_)) return true;
    File()->EndAt(end);
    File()->WatchTables();
    info_ = here.streams ? here.streams : whole_;
    return ReadIndexAgain(here.byte);
}

const FilmPart* Film::ReelAt(int64_t byte) const {
    const FilmPart* here = &parts_.front();
    for (const FilmPart& part : parts_)
        if (part.streams && part.byte <= byte) here = &part;
    return here;
}

// Its tables name another codec here, though the search at the opening has found none: that part is short.
bool Film::FindMissedReel() {
    const int64_t byte = avio_tell(Media().pb);
    const int64_t before = parts_.empty() ? 0 : ReelAt(byte)->byte;
    FileInput again;
    const auto isStopped = [this] { return reading_.time.IsStopped(); };
    std::optional<FilmPart> reel;
    if (main_ >= 0 && again.Open(reading_.target, isStopped, [] { return true; }) == S_OK) {
        Hold hold(reading_.lock);
        const int64_t end = reading_.queues.ShownTo(main_);
        hold.unlock();
        reel = ReadReel(Media(), again, byte, before, *whole_, main_, end, clock_.AddedTo(main_));
    }
    File()->WatchTables();
    if (!reel) return false;
    File()->EndAt(reel->byte);
    if (parts_.empty()) parts_.push_back({.start = whole_->start});
    parts_.insert(std::ranges::upper_bound(parts_, reel->byte, {}, &FilmPart::byte), std::move(*reel));
    return true;
}

// FFmpeg looks for all fragments of a film when it opens that, and for none later.
bool Film::HasFragments(const Attempt& now) { return now.error == AVERROR_EOF && fragments_; }

bool Film::ReadMoreFragments(Attempt&) { return AwaitFragments() && ReadIndexAgain() && Resume(); }

bool Film::AwaitFragments() {
    if (!fragments_) return false;
    for (int64_t size = File()->Size();; size = File()->Size()) {
        if (File()->HasGrown() && fragments_->HaveCome(*File())) return true;
        if (!File()->AwaitMoreThan(size)) return false;
    }
}

// By its time and its place there is more of the film before this, yet none of it could be read.
bool Film::IsBehindHole(const Attempt& now) {
    const bool isPacket = now.error >= 0;
    if (isPacket && now.packet->stream_index >= std::ssize(places_)) return false;
    if (!now.mayWait || lastByte_ < 0 || whole_->duration <= 0 || !(isPacket || HasEnded(now))) return false;
    const AVPacket& packet = *now.packet;
    const int64_t end = whole_->start + whole_->duration;
    const int64_t time = isPacket ? DecodeTime(packet, info_->streams[packet.stream_index].timeBase) : end;
    if (std::min(time, end) <= lastTime_ + kSecond || NamesStreams(reading_.target)) return false;
    const int64_t size = avio_size(Media().pb), reached = isPacket ? std::min(packet.pos, size) : size;
    return reached - lastByte_ > av_rescale(size, std::min(time, end) - lastTime_, whole_->duration) / 4;
}

// A hole that is still the same once the decoders need what follows is damage, or a copy that never got so far. False:
// the film goes on behind it.
bool Film::ReadHoleAgain(Attempt& now) {
    const int64_t upTo = now.error < 0 ? kEndOfTime : now.packet->pos;
    const bool isKnown = hole_.from == lastByte_;
    if (!isKnown) hole_ = {lastByte_, -1, NowMs()};
    const bool isSame = std::exchange(hole_.to, upTo) == upTo;
    if ((isSame && (reading_.Buffered() <= kSecond / 2 || reading_.IsAwaited())) ||
        NowMs() - hole_.metAt > reading_.options->readFileWait.Get())
        return false;
    if (isKnown) std::this_thread::sleep_for(kShortRest);
    now.errors = 0;
    return Resume();
}

// ---- Reading the last packets again ----

// Behind what has interrupted it. CameBefore drops the repeats.
bool Film::Resume() {
    if (reading_.time.IsStopped() || main_ < 0) return false;
    for (Place& place : places_) {
        place.known = place.read;
        place.at = -1;
    }
    reading_.time.Begin(reading_.options->readUrlWait.Get());
    if (whole_->isOneWay) return BeginAgain();
    const Place& main = places_[main_];
    if (main.read == kNoTime) return false;
    if (AVIOContext* connection = Media().pb) {
        connection->error = 0;
        avio_flush(connection);    // else FFmpeg would go back in its buffer, and keep the silent connection
        // A transport stream has no index: the search for a time would take a dozen requests, and its clock may jump.
        if (clock_.MayJump() && main.readAt >= 0) return GoToByte(ResumeByte());
        avio_seek(connection, 0, SEEK_SET);
    }
    return GoBackTo(main_, main.read);
}

// Where the earliest of the streams' last packets begins. A stream that has ended or is sparse doesn't count.
int64_t Film::ResumeByte() const {
    const int64_t main = places_[main_].readAt;
    int64_t byte = main;
    for (const Place& place : places_)
        if (place.readAt >= 0 && main - place.readAt < kLongestInterleaveBytes) byte = std::min(byte, place.readAt);
    return byte;
}

// The server may just be starting anew, and refuse us for a while.
bool Film::BeginAgain() {
    MediaConnection again;
    again.file = std::move(connection_.file);    // other threads look at it by now
    while (FAILED(again.Open(reading_)) && !reading_.time.IsInterrupted() && !reading_.time.IsOver())
        RestBeforeAsking();
    lacksServer_ = !again.media || avformat_find_stream_info(again.media.get(), nullptr) < 0 ||
                   main_ >= int(again.media->nb_streams) ||
                   again.media->streams[main_]->codecpar->codec_id != MainStream().codec->codec_id;
    if (!lacksServer_ && IsHls()) again.BeginStretches();
    if (!lacksServer_) std::swap(connection_, again);
    if (again.file) connection_.file = std::move(again.file);
    LeaveOutVariants();
    return !lacksServer_;
}

bool Film::ReadIndexAgain(int64_t from) {
    AVFormatContext* again = avformat_alloc_context();
    if (!again) return false;
    File()->Follow(0);
    avio_seek(File()->Context(), from, SEEK_SET);
    again->pb = File()->Context();
    again->interrupt_callback = reading_.time.EndsWaits();
    AVDictionary* options = MakeOptions(reading_);
    const int error = avformat_open_input(&again, Media().url, Media().iformat, &options);    // frees it on failure
    av_dict_free(&options);
    if (error < 0) return false;
    KeepUnits(Media(), again);    // the first film of a list may be another one by now, and gives them
    connection_.media.reset(again);
    return true;
}

// ---- Positions ----

void Film::FindStart(const SeekTo& to) {
    if (to.time == kNoTime) return Finish(FindKey());
    hasJoint_ |= clock_.HasJumped(main_);
    int64_t time = to.time;
    for (int64_t back = to.lead;; back = std::max(2 * back, kSecond)) {
        bool fromStart = time - back <= whole_->start;
        lacksServer_ = false;
        if (!Jump(time - back, fromStart, to.byte) && !fromStart) fromStart = Jump(0, true);
        if (lacksServer_) return Finish(Result::Broken);    // else it would go on where it stands
        const std::optional<Result> found = fromStart ? FindKey(false) : ReadToKey(time);
        const bool mayLieBefore = !found || found == Result::End;
        if (!mayLieBefore || fromStart) return Finish(found.value_or(Result::End));
        if (File() && File()->HasGrown() && lastByte_ >= 0) time = std::min(time, lastTime_);    // there it ends by now
        Hold hold(reading_.lock);
        reading_.queues.Clear();
    }
}

// To the last key frame before the time, or at it.
bool Film::GoBackTo(int streamIndex, int64_t time) {
    AVFormatContext& film = Media();
    if (connection_.stretch)
        return connection_.GoTo(reading_, streamIndex, FromStreamTime(time, film.streams[streamIndex]->time_base));
    if (!IsFilmList(film)) {
        const auto search = [&] { return av_seek_frame(&film, streamIndex, time, AVSEEK_FLAG_BACKWARD) >= 0; };
        return File() ? File()->PassTables(search) : search();
    }
    // FFmpeg rounds the time to the units of the film that it lies in, and refuses it if it's later than the latest
    // then.
    const int64_t latest = time + ToStreamTime(kSecond, film.streams[streamIndex]->time_base);
    return avformat_seek_file(&film, streamIndex, INT64_MIN, time, latest, 0) >= 0;
}

bool Film::Jump(int64_t time, bool toStart, int64_t byte) {
    if (File()) File()->Follow(0);    // looking for a time reads near the end
    reading_.time.Begin(LongestRead());
    if (AwaitFragments()) ReadIndexAgain();
    const bool timesAreWrong = reading_.options->bytesSeek.Get() || hasJoint_;
    places_.assign(places_.size(), {});
    lastByte_ = -1;
    clock_.Restart();
    startsAt_.reset();
    isInRow_ = false;
    const AVInputFormat& format = *Media().iformat;
    // FFmpeg's Matroska reader takes such a seek, but goes on with the packets that it has and with its old cluster.
    const bool canUseBytes = !(format.flags & AVFMT_NO_BYTE_SEEK) && std::string_view(format.name) != "matroska,webm";
    const MediaStream& main = MainStream();
    if (main.IsCounted() && !(format.flags & AVFMT_TS_DISCONT) && canUseBytes) {
        if (!toStart && byte == 0 && JumpToKnownKey(time, kEndOfTime)) return true;
        isInRow_ = byte == 0;
        return GoToByte(byte);
    }
    if (whole_->isOneWay) {
        if (clock_.MayJump() && !toStart) return false;    // without an index the search for a time goes to and fro
        if (avio_seek(Media().pb, 0, SEEK_SET) < 0 && !BeginAgain()) return false;
    }
    // A guess by bytes would pass the first key frame, and near the start reading from there is cheap and exact.
    if (timesAreWrong && canUseBytes && time < whole_->start + kSecond) toStart = true;
    if (toStart && clock_.MayJump() && canUseBytes) {
        isInRow_ = true;
        return GoToByte(0);
    }
    if (toStart) return JumpToStart();
    if (!parts_.empty()) return JumpIntoPart(time);
    if (timesAreWrong && canUseBytes && (JumpToKnownKey(time, ClockRepair::kLongestPause) || JumpToByte(time)))
        return true;
    if (!JumpTo(main, time)) return false;
    if (!File() || !MayHaveParts(Media()) || whole_->duration <= 0) return true;
    const FilmPart end{File()->Size(), whole_->duration};
    return GoToByte(PassShortPart(avio_tell(Media().pb), time, end, [this](int64_t from) { return TimeFrom(from); }));
}

// Of the main stream's first packet that tells one.
int64_t Film::TimeFrom(int64_t byte) {
    const PacketPtr packet(av_packet_alloc());
    int64_t time = kNoTime;
    if (!packet || !GoToByte(byte)) return time;
    while (time == kNoTime && av_read_frame(&Media(), packet.get()) >= 0) {
        if (packet->stream_index == main_) time = DecodeTime(*packet, MainStream().timeBase);
        av_packet_unref(packet.get());
    }
    return time;
}

bool Film::JumpTo(const MediaStream& stream, int64_t time) {
    if (packages_ && JumpToPackage(time)) return true;
    return GoBackTo(stream.index, ToStreamTime(time, stream.timeBase));
}

// Without the film's index FFmpeg goes to a place that it guesses from the bit rate, or to none if it isn't told that.
bool Film::JumpToPackage(int64_t time) {
    const auto pictures = std::ranges::find(info_->streams, AVMEDIA_TYPE_VIDEO,
                                            [](const MediaStream& stream) { return stream.codec->codec_type; });
    if (pictures == info_->streams.end()) return false;
    AVFormatContext& film = Media();
    const int64_t number = std::max<int64_t>(0, ToStreamTime(time, pictures->timeBase));
    const auto goTo = [&](int64_t picture) {
        return av_seek_frame(&film, pictures->index, picture, AVSEEK_FLAG_BACKWARD) >= 0;
    };
    const int64_t bitRate = std::exchange(film.bit_rate, 0);
    const bool hasIndex = goTo(number);
    const auto package = hasIndex ? std::nullopt : packages_->Find(*File(), number);
    film.bit_rate = 1;    // it counts from the given picture on then, wherever that is
    if (package && !goTo(package->number)) GoToByte(0);
    film.bit_rate = bitRate;
    if (hasIndex) packages_.reset();
    if (!package) return false;
    packages_->Begin(FromStreamTime(package->number, pictures->timeBase));
    return avio_seek(film.pb, package->byte, SEEK_SET) >= 0;
}

// FFmpeg leaves out what the other streams have before the packet that it goes to: the sound's run-in may come before
// the first picture. Of an HLS film it may leave out that packet too, so this is opened anew.
bool Film::JumpToStart() {
    if (IsHls()) return BeginAgain();
    // Its packets lie in the order of decoding: the first picture before sound that is earlier.
    if (std::strcmp(Media().iformat->name, "nut") == 0) return GoToByte(0);
    const MediaStream* first = &MainStream();
    for (const MediaStream& stream : info_->streams)
        if (stream.codec->codec_type == AVMEDIA_TYPE_AUDIO && stream.firstPacket != kNoTime &&
            (first->firstPacket == kNoTime || stream.firstPacket < first->firstPacket))
            first = &stream;
    return JumpTo(*first, first->firstPacket == kNoTime ? 0 : first->firstPacket) || GoToByte(0);
}

// How far into the part is a guess: what comes too late is looked for further back.
bool Film::JumpIntoPart(int64_t time) {
    const auto next =
        std::ranges::find_if(parts_.begin() + 1, parts_.end(), [&](auto& part) { return part.start > time; });
    const FilmPart part = *std::prev(next);
    const FilmPart end = next != parts_.end() ? *next : FilmPart{File()->Size(), whole_->start + whole_->duration};
    const double share = double(time - part.start) / double(std::max<int64_t>(1, end.start - part.start));
    return GoToByte(part.byte + int64_t(std::clamp(share, 0.0, 1.0) * double(end.byte - part.byte)));
}

// In a joined film several places have the same time, and in a raw one times are counted. False: the last key frame
// that is known lies more than `most` before it.
bool Film::JumpToKnownKey(int64_t time, int64_t most) {
    const auto next = keyBytes_.upper_bound(time);
    if (next == keyBytes_.begin()) return false;
    const auto& [shown, byte] = *std::prev(next);
    if (time - shown > most || !GoToByte(byte)) return false;
    startsAt_ = shown;
    return isInRow_ = true;
}

bool Film::JumpToByte(int64_t time) {
    const int64_t size = avio_size(Media().pb);
    if (size <= 0 || whole_->duration <= 0) return false;
    const double share = std::clamp(double(time - whole_->start) / double(whole_->duration), 0.0, 1.0);
    if (!GoToByte(int64_t(share * double(size)))) return false;
    // The key frame that is found gets this time, which must be one at which a picture starts.
    const MediaStream& main = MainStream();
    const int64_t first = FromStreamTime(Media().streams[main_]->start_time, main.timeBase);
    const bool hasGrid = main.rate.num > 0 && first != kNoTime && first <= time;
    startsAt_ = hasGrid ? first + StartOfPictureAt(time - first, main.rate) : time;
    return true;
}

// Reads until the main stream can be decoded from what is in its queue.
std::optional<OpenMedia::Result> Film::ReadToKey(int64_t time) {
    const std::shared_ptr<const MediaInfo> own = OwnStreams(), info = own ? own : info_;
    const MediaStream& main = info->streams[main_];
    const bool isVideo = main.codec->codec_type == AVMEDIA_TYPE_VIDEO;
    int unsure = IsProgramStream(Media()) ? kTimesToBelieve : 0;
    Renewal renewal;
    for (int passed = 0;;) {
        PacketPtr packet(av_packet_alloc());
        const Result result = packet ? Read(packet.get(), false) : Result::End;
        if (result != Result::Packet) return result;
        const bool isMain = packet->stream_index == main_;
        if (isMain && renewal.IsUnderWay()) {
            if (LatestShowTime(*packet, main) > time) return std::nullopt;
            renewal.IsWholeAt(*packet, *main.codec);
        } else if (isMain) {
            const int64_t shown = LatestShowTime(*packet, main);
            const bool isKey = !isVideo || (packet->flags & AV_PKT_FLAG_KEY);
            const bool isLate = !startsAt_ && shown != kNoTime && shown > time;
            if (isLate && (isKey || shown > time + kSecond)) return std::nullopt;
            const bool tellsTime = packet->pos >= 0 && packet->pts != AV_NOPTS_VALUE;
            if (tellsTime && passed > 0 && unsure > 0) --unsure;
            ++passed;
            if (!isKey || (unsure > 0 && !tellsTime)) continue;
            if (startsAt_ && shown != kNoTime) {
                clock_.SetTime(*startsAt_, shown);
                clock_.Correct(*packet, main_, main_, main.timeBase, false);
            }
            renewal.IsWholeAt(*packet, *main.codec);
        } else if (startsAt_ && !renewal.IsUnderWay()) {
            continue;    // its time can't be told yet
        }
        if (!Put(std::move(packet))) return Result::Interrupted;
        if (isMain && !renewal.IsUnderWay()) return Result::Packet;
    }
}

}    // namespace nolvaret
