#include "family/decoder/SpanReader.h"

#include <algorithm>
#include <utility>

#include "family/FrameMarks.h"
#include "family/decoder/MediaResults.h"

namespace nolvaret {

namespace {

// Index of the stream; below 0: none.
int ChoosePictures(const MediaProgram& program, const ReaderOptions& options) {
    const int number = options.videoTrack.Get(), count = static_cast<int>(program.pictures.size());
    return number < 0 || count == 0 ? -1 : program.pictures[std::min(number, count - 1)];
}

// Of two streams of a film. Its programs may have clocks of their own, but have begun together.
int64_t ClockAhead(const MediaStream& stream, const MediaStream& other) {
    if (stream.clock == other.clock || stream.firstPacket == kNoTime || other.firstPacket == kNoTime) return 0;
    const int64_t ahead = stream.firstPacket - other.firstPacket;
    return std::abs(ahead) < kSecond / 2 ? 0 : ahead;
}

constexpr int64_t kMostInWork = kSecond;    // between the buffer of a feed and the frames that are ready
constexpr int kMostAtOnce = 8;    // pictures of another camera for each one that plays, which mustn't wait for them

}    // namespace

// ---- Opening ----

HRESULT SpanReader::Open(int wantedBits, bool showCover, bool ownSound) {
    ownSound_ = ownSound;
    wantedBits_ = wantedBits;
    if (HRESULT hr = OpenStreams(); FAILED(hr)) return hr;
    if (HRESULT hr = FindOrigin(0); FAILED(hr)) return hr;
    if (isStill_) timeline_.SetStill(timeline_.Held()->picture);
    if (!video_ && showCover) ShowCover();
    return S_OK;
}

HRESULT SpanReader::OpenAgain() {
    // The variants that don't play aren't fetched, and their next segment may be long in coming.
    if (demuxer_.BringsSegments() && &latest_->Program(options_->program.Get()) != program_)
        return Reconnect(timeline_.SpanStart());
    if (GoesOn()) {
        const MediaProgram& program = latest_->Program(options_->program.Get());
        if (&program == program_) return TakeProgram();
        AwaitPictures(ChoosePictures(program, *options_));
        if (coming_.streamIndex < 0) return TakeProgram();    // both have the same
        SelectStreams();                                      // its sound begins with its pictures
        return S_OK;
    }
    const int64_t time = timeline_.SpanStart();
    const int64_t origin = origin_;
    const std::shared_ptr<const MediaInfo> before = info_;
    const MediaStream* shown = stream_;
    if (HRESULT hr = OpenStreams(); FAILED(hr)) return hr;
    timeline_.DropPictures();
    if (demuxer_.IsNetwork()) return FindOrigin(time, sound_.HasSound() ? origin + time : kNoTime);
    origin_ = origin + (shown && stream_ ? ClockAhead(*stream_, *shown) : 0);    // the caller positions
    sound_.SetOrigin(origin_);
    return S_OK;
}

// The streams of a feed lie side by side: those that play go on until others join in. Another program may be silent.
bool SpanReader::GoesOn() const {
    const MediaProgram& program = latest_->Program(options_->program.Get());
    const int pictures = ChoosePictures(program, *options_);
    if (!demuxer_.IsNetwork() || !hasOrigin_ || pictures < 0) return false;
    if (&program == program_) return true;
    const int64_t end = demuxer_.EndOf(pictures);
    const int64_t playing = video_ ? demuxer_.EndOf(Shown()) : kNoTime;
    return end != kNoTime && playing != kNoTime && std::abs(end - playing) < kSecond;
}

HRESULT SpanReader::TakeProgram() {
    latest_ = demuxer_.Info();
    program_ = &latest_->Program(options_->program.Get());
    AwaitPictures(ChoosePictures(*program_, *options_));
    if (HRESULT hr = OpenSound(&SoundReader::OpenAgain); FAILED(hr)) return hr;
    sound_.SetOrigin(origin_);
    SelectStreams();
    return S_OK;
}

void SpanReader::AwaitPictures(int streamIndex) {
    if (video_ && streamIndex == Shown()) streamIndex = -1;
    if (streamIndex != coming_.streamIndex) coming_ = {streamIndex};
}

HRESULT SpanReader::OpenSound(OpenTracks open) {
    const HRESULT hr = (sound_.*open)(ownSound_ ? options_->audioTrack.Get() : "-1", wantedBits_, *options_);
    if (!video_ && !sound_.HasSound()) return FAILED(hr) ? hr : MEDIA_E_NOT_PLAYABLE;
    // The client has turned all tracks off, but the sound still tells where the item ends.
    isMute_ = sound_.HasSound() && sound_.Streams().empty();
    return isMute_ && FAILED(sound_.Open("0", wantedBits_, *options_)) && !video_ ? MEDIA_E_NOT_PLAYABLE : S_OK;
}

HRESULT SpanReader::OpenStreams() {
    info_ = latest_ = demuxer_.Info();
    program_ = &info_->Program(options_->program.Get());
    video_.reset();
    coming_ = {};
    stream_ = nullptr;
    if (const int streamIndex = ChoosePictures(*program_, *options_); streamIndex >= 0) {
        video_ = std::make_unique<VideoReader>(demuxer_, streamIndex);
        stream_ = &info_->streams[streamIndex];
        if (FAILED(video_->Open(*options_))) video_.reset();
    }
    if (HRESULT hr = OpenSound(&SoundReader::Open); FAILED(hr)) return hr;

    isStill_ = video_ && info_->isStill && !sound_.HasSound();
    timeline_.Open(video_ ? stream_ : nullptr, demuxer_.IsNetwork());
    SelectStreams();
    return S_OK;
}

void SpanReader::SelectStreams() {
    std::vector<int> streamIndexes;
    if (video_) streamIndexes.push_back(Shown());
    if (!keysOnly_)
        for (const auto* streams : {&sound_.Streams(), &sound_.LateStreams()})
            streamIndexes.insert(streamIndexes.end(), streams->begin(), streams->end());
    if (coming_.streamIndex >= 0) streamIndexes.push_back(coming_.streamIndex);
    for (int streamIndex : program_->cues) streamIndexes.push_back(streamIndex);
    if (!streamIndexes.empty()) demuxer_.Select(streamIndexes);
}

HRESULT SpanReader::FindOrigin(int64_t time, int64_t heard) {
    timeline_.GoOn();
    if (!video_ || isStill_) timeline_.Stand(time);
    ended_ = false;
    ReadStatus status;
    if (video_) {
        DecodedPicture decoded;
        status = video_->Next(&decoded, heard);
        if (status == ReadStatus::Ok) {
            const int64_t first = decoded.time == kNoTime ? 0 : decoded.time;
            firstPicture_ = SoundBefore(first);
            origin_ = first - firstPicture_ - time;
            if (decoded.isTorn && demuxer_.IsNetwork())
                decoded.picture = timeline_.Held() ? timeline_.Held()->picture : nullptr;
            timeline_.PutAt(std::move(decoded.picture), time, firstPicture_ > 0);
        }
        if (status == ReadStatus::Nothing) {
            LosePictures();
            timeline_.Stand(time);
            status = sound_.FindStart(time, &origin_);
        }
    } else {
        status = sound_.FindStart(time, &origin_);
    }
    sound_.SetOrigin(origin_);
    hasOrigin_ = status == ReadStatus::Ok;
    if (status == ReadStatus::Interrupted) return E_ABORT;
    return status == ReadStatus::Ok ? S_OK : demuxer_.WasBroken() ? Z_E_TIMEOUT : MEDIA_E_NOT_PLAYABLE;
}

// How long the sound plays before the first picture. What is cut from a broadcast begins with that: the pictures that
// belong to the sound before it are missing.
int64_t SpanReader::SoundBefore(int64_t firstPicture) const {
    if (!sound_.HasSound() || isStill_ || info_->isCut || demuxer_.IsNetwork()) return 0;
    const int64_t before = firstPicture - info_->start;
    const auto isFirst = [&](int streamIndex) {
        const int64_t packet = info_->streams[streamIndex].firstPacket;
        return packet != kNoTime && packet < firstPicture - kShortestTail;
    };
    return before > kShortestTail && std::ranges::any_of(sound_.Streams(), isFirst) ? before : 0;
}

HRESULT SpanReader::Reconnect(int64_t time, bool isLost) {
    if (HRESULT hr = demuxer_.Reconnect(isLost); FAILED(hr)) return hr;
    if (HRESULT hr = OpenStreams(); FAILED(hr)) return hr;
    const HRESULT hr = FindOrigin(time);
    if (SUCCEEDED(hr) && !video_) timeline_.LetLastStand(time);
    return hr;
}

void SpanReader::ShowCover() {
    if (program_->covers.empty()) return;
    const MediaStream& cover = info_->streams[program_->covers[0]];
    CodecPtr codec = OpenDecoder(cover, *options_);
    if (!codec) return;
    PicturePtr picture = MakePicture();
    avcodec_send_packet(codec.get(), cover.cover.get());
    avcodec_send_packet(codec.get(), nullptr);
    if (picture && avcodec_receive_frame(codec.get(), picture.get()) == 0) timeline_.SetStill(std::move(picture));
}

// Sound or pictures that begin after the opening join in, and time goes on.
void SpanReader::TakeLateStreams() {
    std::shared_ptr<const MediaInfo> latest = demuxer_.Info();
    if (latest == latest_) return;
    latest_ = std::move(latest);
    program_ = &latest_->Program(options_->program.Get());
    if (ownSound_ && !isMute_) sound_.FindLate(options_->audioTrack.Get(), wantedBits_, *options_);
    if (!video_ && coming_.streamIndex < 0 && demuxer_.IsNetwork()) coming_ = {ChoosePictures(*program_, *options_)};
    SelectStreams();
}

void SpanReader::TakeComing() {
    const int64_t piece = timeline_.SpanStart(), next = origin_ + piece;
    const int64_t half = timeline_.FrameDuration() / 2, first = demuxer_.NextTime(coming_.streamIndex);
    DecodedPicture& picture = coming_.first;
    if (!picture.picture && (first == kNoTime || (first > next && !timeline_.Stands()))) return;
    if (!coming_.reader) {
        coming_.reader = std::make_unique<VideoReader>(demuxer_, coming_.streamIndex);
        if (FAILED(coming_.reader->Open(*options_))) return EndComing();
    }
    // Torn ones are passed over in their time: the sound mustn't wait for the whole one behind them.
    for (int i = 0; !picture.picture || (picture.isTorn && picture.time <= next + half) ||
                    (picture.time != kNoTime && picture.time < next - half);
         ++i) {
        if (i == kMostAtOnce) return;
        const ReadStatus status = coming_.reader->Next(&picture, next);
        if (status == ReadStatus::End) return EndComing();
        if (status == ReadStatus::Nothing && timeline_.Stands() && picture.picture && !picture.isTorn) {
            // A slow feed brings the next one much later. This one stands until then, however late it came.
            KnowComing();
            timeline_.SetStill(std::exchange(picture, {}).picture);
            timeline_.Stand(piece);
        }
        if (status != ReadStatus::Ok) return;    // its decoder needs more packets
    }
    if (picture.time > next + half) return;

    KnowComing();
    timeline_.DropPictures();
    timeline_.PutAt(std::move(picture.picture), piece);
    timeline_.GoOn();
    video_ = std::move(coming_.reader);
    EndComing();
    if (&latest_->Program(options_->program.Get()) != program_) TakeProgram();    // without sound if that fails
}

// Their format and rate, if another stream was shown before, or none.
void SpanReader::KnowComing() {
    if (coming_.streamIndex == Shown()) return;
    info_ = latest_;
    stream_ = &info_->streams[coming_.streamIndex];
    timeline_.Open(stream_, true);
}

void SpanReader::EndComing() {
    coming_ = {};
    SelectStreams();
}

// Sound goes on alone: the last picture stands until others come.
void SpanReader::LosePictures() {
    std::unique_ptr<VideoReader> lost = std::move(video_);
    if (coming_.streamIndex < 0) coming_ = {Shown(), std::move(lost)};
    timeline_.LetLastStand(timeline_.NextStart());
    SelectStreams();
}

int64_t SpanReader::Duration() const {
    if (isStill_) return ToRefTime(options_->StillDuration());
    const int64_t start = video_ && stream_->IsCounted() ? origin_ : info_->start;
    const int64_t all = info_->duration > 0 ? start + info_->duration - origin_ : 0;
    const int64_t pictures = video_ ? stream_->duration : 0;
    if (pictures <= 0) return std::max<int64_t>(0, all);
    return sound_.HasSound() && all > pictures + kShortestTail ? all : pictures;
}

int64_t SpanReader::KnownEnd() const {
    FileInput* file = demuxer_.File();
    if (file) file->LookAnew();
    const int64_t duration = Duration();
    if (duration <= 0 || (file && file->HasGrown())) return kEndOfTime;
    const int64_t readTo = demuxer_.ReadTo();    // joined films are longer than they say
    return readTo == kNoTime ? duration : std::max(duration, readTo - origin_);
}

// ---- Positions ----

HRESULT SpanReader::Start(int64_t time, int64_t lead, bool keysOnly) {
    if (!video_ && sound_.Streams().empty()) return MEDIA_E_NOT_PLAYABLE;    // the last choice left nothing
    if (demuxer_.IsNetwork()) {
        if (!ended_) return S_OK;
        timeline_.DropPictures();
        return Reconnect(time);
    }
    keysOnly_ = keysOnly && video_;
    timeline_.Restart(time, keysOnly_ && !isStill_);
    ended_ = false;
    if (!video_ || isStill_) timeline_.Stand(0);
    if (isStill_) return S_OK;

    SelectStreams();
    time = std::min(time, KnownEnd());
    demuxer_.Seek(origin_ + time, lead, timeline_.CountFrom(time));
    if (video_) video_->Restart(origin_ + time, keysOnly_);
    sound_.Restart();
    return S_OK;
}

// ---- Pictures ----

ReadStatus SpanReader::ReadPicture(int64_t until) {
    DecodedPicture decoded;
    const bool mayLose = demuxer_.IsNetwork() && sound_.HasSound();
    const bool waits = sound_.HasSound() || !timeline_.HoldsNew();
    const ReadStatus status = video_->Next(&decoded, mayLose ? origin_ + timeline_.NextStart() : until, waits);
    if (status == ReadStatus::Ok) {
        reconnected_ = false;
        if (decoded.isTorn && timeline_.Held()) decoded.picture = timeline_.Held()->picture;
        const bool isFirst = firstPicture_ > 0 && decoded.time <= origin_ + firstPicture_ + kEarly;
        if (isFirst) decoded.time = origin_;    // it stands from the beginning
        const bool isCounted = decoded.time == kNoTime && stream_->IsCounted() && !keysOnly_;
        if (isCounted && info_->canSeek && !info_->isOneWay)
            timeline_.PutCounted(std::move(decoded), origin_);
        else
            timeline_.Put(std::move(decoded), origin_, isFirst);
    }
    if (status != ReadStatus::End || !demuxer_.IsNetwork() || !demuxer_.WasBroken() || reconnected_) return status;
    reconnected_ = true;
    // Segments go on with the very next picture. Else the last one, which came long ago, would show between others.
    const bool isOld = !demuxer_.BringsSegments();
    const HRESULT hr = Reconnect(isOld ? timeline_.SpanStart() : timeline_.NextStart(), true);
    if (SUCCEEDED(hr) && isOld) timeline_.DropHeld();
    return SUCCEEDED(hr) ? ReadStatus::Ok : hr == E_ABORT ? ReadStatus::Interrupted : ReadStatus::End;
}

// The position lies behind all that has been recorded by now: that goes on from its last picture.
void SpanReader::GoToNewest() {
    const int64_t newest = demuxer_.EndOf(Shown()) - timeline_.FrameDuration();
    timeline_.SeekBack(newest - origin_);
    video_->ShowFrom(newest);
}

// What comes next from the buffer is far away.
bool SpanReader::IsBeforeSilence(int64_t time) const {
    return demuxer_.NextTime(Shown()) > origin_ + time + kMostInWork;
}

ReadStatus SpanReader::Next(Span* span, int64_t until) {
    *span = {};
    if (ended_) return ReadStatus::End;
    TakeLateStreams();
    if (sound_.TakeLate(origin_ + timeline_.SpanEnd(), *options_)) {
        sound_.SetOrigin(origin_);
        SelectStreams();
    }
    if (sound_.LateStreams().empty()) demuxer_.MarkPlayed(latest_);
    if (coming_.streamIndex >= 0) TakeComing();
    while (!timeline_.Stands()) {
        if (timeline_.Next(span)) {
            span->isOld |= demuxer_.IsNetwork() && IsBeforeSilence(span->end);
            return ReadStatus::Ok;
        }
        const ReadStatus status = ReadPicture(until);
        if (status == ReadStatus::Ok) continue;
        if (status == ReadStatus::Nothing) {
            if (!demuxer_.IsNetwork()) {
                if (until != kNoTime) return status;
                GoToNewest();
                continue;
            }
            if (!sound_.HasSound() && timeline_.HoldsNew()) {
                timeline_.GiveNew(span);
                return ReadStatus::Ok;
            }
            LosePictures();
            break;
        }
        if (status != ReadStatus::End || !timeline_.Held() || demuxer_.IsCutOff()) return status;
        timeline_.LetLastStand(0);
    }
    return NextPiece(span);
}

// ---- Pieces ----

// The end of pictures and sound, but not later than `time`.
ReadStatus SpanReader::FindEnd(int64_t time, int64_t* end) {
    if (isStill_) {
        *end = std::min(time, Duration());
        return ReadStatus::Ok;
    }
    const int64_t slideEnd = std::min(timeline_.StandsFrom() + timeline_.SlideLength(), Duration());
    const int64_t pictures = video_ ? std::max(timeline_.StandsFrom() + timeline_.FrameDuration(), slideEnd) : 0;
    *end = std::min(time, pictures);
    if (video_ && (!sound_.HasSound() || demuxer_.IsNetwork())) return ReadStatus::Ok;
    int64_t sound = 0;
    const int64_t tail = video_ ? pictures + kShortestTail : 0;
    const ReadStatus status = sound_.FindEnd(std::max(time, tail), &sound);
    if (sound >= tail) *end = std::min(time, sound);
    return status;
}

// The last key frame stands until the end. All has been read by now, and the header may have told another length.
ReadStatus SpanReader::NextOfLastKey(Span* span) {
    const auto endOf = [&](int streamIndex) {
        const int64_t end = demuxer_.EndOf(streamIndex);
        return end == kNoTime ? 0 : end - origin_;
    };
    int64_t end = std::max(endOf(Shown()), timeline_.StandsFrom() + timeline_.FrameDuration());
    const int64_t tail = end + kShortestTail;
    for (int streamIndex : sound_.Streams())
        if (endOf(streamIndex) >= tail) end = std::max(end, endOf(streamIndex));
    timeline_.PassPieces(end);
    timeline_.GivePiece(span);
    span->end = std::min(span->end, end);
    span->isLast = ended_ = span->end == end;
    return ReadStatus::Ok;
}

ReadStatus SpanReader::NextPiece(Span* span) {
    if (keysOnly_ && !isStill_) return NextOfLastKey(span);
    int64_t end = 0;
    if (timeline_.Wanted() != kNoTime) {
        if (ReadStatus status = FindEnd(timeline_.Wanted() + kEarly + 1, &end); status != ReadStatus::Ok) return status;
        timeline_.PassPieces(end);
    }
    const int64_t next = timeline_.SpanEnd();
    if (ReadStatus status = FindEnd(next + 1, &end); status != ReadStatus::Ok) return status;
    if (end <= next && !isStill_ && demuxer_.IsCutOff()) return ReadStatus::End;
    timeline_.GivePiece(span);
    if (end <= span->end && !video_ && demuxer_.IsNetwork() && demuxer_.WasBroken() && !reconnected_) {
        reconnected_ = true;
        const HRESULT hr = Reconnect(span->start, true);
        if (SUCCEEDED(hr)) return Next(span);    // it may have pictures by now
        if (hr == E_ABORT) return ReadStatus::Interrupted;
    }
    span->isLast = ended_ = end <= span->end;
    if (span->isLast && !video_) span->end = std::max(end, span->start + 1);
    if (!span->isLast) reconnected_ = false;
    return ReadStatus::Ok;
}

}    // namespace nolvaret
