/*
 * Gives out spans, the stretches of time for which a picture is shown, by laying pictures and
 * sound on one time line. Open or OpenAgain sets up the streams, Start positions, and Next hands
 * out span after span until one is marked last. While pictures come, ReadPicture feeds them into
 * timeline_; once they end or fail to come, the last one stands and NextPiece cuts the time that
 * is left into pieces. Media time plus origin_ gives the file's time, so a new connection changes
 * origin_ and media time runs on.
 */
#include "family/decoder/SpanReader.h"

#include <algorithm>
#include <utility>

#include "family/FrameMarks.h"
#include "family/decoder/MediaResults.h"

namespace nolvaret {

namespace {

// Of two streams of a film. Its programs may have clocks of their own, but have begun together.
int64_t ClockAhead(const MediaStream* stream, const MediaStream* other) {
    if (!stream || !other || stream->clock == other->clock) return 0;
    if (stream->firstPacket == kNoTime || other->firstPacket == kNoTime) return 0;
    // Clocks that begin at 10 s and 3 s give 7 s. From 10 s to 9.7 s is less than half a second,
    // which passes for streams that merely begin a little apart, and gives 0.
    const int64_t ahead = stream->firstPacket - other->firstPacket;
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
    if (IsStill()) timeline_.SetStill(timeline_.Held()->picture);
    if (!HasPictures() && showCover) ShowCover();
    return S_OK;
}

// Changes the streams while media time stays. AwaitPictures leaves the old picture showing until
// TakeComing swaps the streams; TakeAtOnce keeps the origin and the pictures. OpenAnew leaves the
// switch and builds everything again below, after which a file has to be positioned by the caller.
HRESULT SpanReader::OpenAgain() {
    switch (choice_.WayTo(Wish(), [&](int streamIndex) { return demuxer_.EndOf(streamIndex); })) {
        case PictureChoice::Way::OpenAnew:
            break;
        case PictureChoice::Way::Reconnect:
            return Reconnect(timeline_.SpanStart());
        case PictureChoice::Way::TakeAtOnce:
            return TakeProgram();
        case PictureChoice::Way::AwaitPictures:
            choice_.Await(Wish());
            SelectStreams();
            return S_OK;
    }
    const int64_t time = timeline_.SpanStart();
    const int64_t origin = origin_;
    // `main` points into this MediaInfo, and OpenStreams may give choice_ another one. Holding it
    // here keeps the pointer valid for ClockAhead.
    const std::shared_ptr<const MediaInfo> before = choice_.Info();    // its streams
    const MediaStream* const main = MainStream();
    if (HRESULT hr = OpenStreams(); FAILED(hr)) return hr;
    timeline_.DropPictures();
    if (demuxer_.IsNetwork()) return FindOrigin(time, sound_.HasSound() ? origin + time : kNoTime);
    // A position must still mean the same moment if the new stream has another clock: with origin
    // 3 s, the old clock beginning at 3 s and the new one at 10 s, the origin becomes 10 s.
    origin_ = origin + ClockAhead(MainStream(), main);    // the caller positions
    sound_.SetOrigin(origin_);
    return S_OK;
}

// It makes the time line. Null: nothing plays.
const MediaStream* SpanReader::MainStream() const {
    const std::vector<int>& sound = sound_.Streams();
    if (!HasPictures() && sound.empty()) return nullptr;
    return &choice_.Info()->streams[HasPictures() ? choice_.Shown() : sound.front()];
}

HRESULT SpanReader::TakeProgram() {
    choice_.Take(demuxer_.Info(), Wish());
    if (HRESULT hr = OpenSound(&SoundReader::OpenAgain); FAILED(hr)) return hr;
    sound_.SetOrigin(origin_);
    SelectStreams();
    return S_OK;
}

HRESULT SpanReader::OpenSound(OpenTracks open) {
    const HRESULT hr = (sound_.*open)(ownSound_ ? options_->audioTrack.Get() : "-1", wantedBits_, *options_);
    if (!HasPictures() && !sound_.HasSound()) return FAILED(hr) ? hr : MEDIA_E_NOT_PLAYABLE;
    // The client has turned all tracks off, but the sound still tells where the item ends.
    isMute_ = sound_.HasSound() && sound_.Streams().empty();
    // Track 0 is opened in place of the muted ones only if isMute_ is set, and its failure matters
    // only when there are no pictures either.
    return isMute_ && FAILED(sound_.Open("0", wantedBits_, *options_)) && !HasPictures() ? MEDIA_E_NOT_PLAYABLE : S_OK;
}

// Null: they can't be decoded.
SpanReader::Pictures* SpanReader::OpenPictures(int streamIndex) {
    if (undecodable_.contains(streamIndex)) return nullptr;
    // A reader that is already there is used again, with the picture it may hold in `next`. A new
    // one that fails to open is erased, so an entry in pictures_ stands for an opened decoder.
    const auto [pictures, isNew] = pictures_.try_emplace(streamIndex, demuxer_, streamIndex);
    if (!isNew || SUCCEEDED(pictures->second.reader.Open(*options_))) return &pictures->second;
    pictures_.erase(pictures);
    return nullptr;
}

// The order matters: a stream whose decoder won't open is given up before the sound and the time
// line ask HasPictures, and SelectStreams comes last because it reads what the others have
// settled.
HRESULT SpanReader::OpenStreams() {
    info_ = demuxer_.Info();
    choice_.Open(info_, Wish());
    pictures_.clear();
    if (HasPictures() && !OpenPictures(choice_.Shown())) choice_.GiveUp(choice_.Shown());
    if (HRESULT hr = OpenSound(&SoundReader::Open); FAILED(hr)) return hr;

    timeline_.Open(HasPictures() ? &info_->streams[choice_.Shown()] : nullptr, demuxer_.IsNetwork());
    SelectStreams();
    return S_OK;
}

void SpanReader::SelectStreams() {
    // Erasing an entry frees its decoder and the picture it holds, so Join, Lose and GiveUp are
    // called before this, not after.
    std::erase_if(pictures_, [&](const auto& pictures) {
        return pictures.first != choice_.Shown() && pictures.first != choice_.Coming();
    });
    std::vector<int> streamIndexes;
    if (HasPictures()) streamIndexes.push_back(choice_.Shown());
    if (!timeline_.ReadsKeysOnly())
        for (const auto* streams : {&sound_.Streams(), &sound_.LateStreams()})
            streamIndexes.insert(streamIndexes.end(), streams->begin(), streams->end());
    if (choice_.Coming() >= 0) streamIndexes.push_back(choice_.Coming());
    for (int streamIndex : Cues()) streamIndexes.push_back(streamIndex);
    if (!streamIndexes.empty()) demuxer_.Select(streamIndexes);
}

// Sets origin_ from the first picture or, without one, from the first sound. This carries media
// time over to the clock of a new connection: a picture at 500 s that is wanted at 60 s gives an
// origin of 440 s.
HRESULT SpanReader::FindOrigin(int64_t time, int64_t heard) {
    timeline_.GoOn();
    if (!HasPictures() || IsStill()) timeline_.Stand(time);
    ended_ = false;
    ReadStatus status;
    if (HasPictures()) {
        DecodedPicture decoded;
        status = Shown().Next(&decoded, heard);
        const bool isAllRead = demuxer_.NextTime(choice_.Shown()) == kNoTime;    // else memory ran out
        if (status == ReadStatus::End && isAllRead && !demuxer_.IsNetwork() && !demuxer_.WasBroken()) {
            // The whole film was read and its decoder gave nothing. OpenPictures refuses a stream
            // in this set, so the next round goes on without it, and reading must return to the
            // start for the sound that has been passed.
            undecodable_.insert(choice_.Shown());
            if (HRESULT hr = OpenStreams(); FAILED(hr)) return hr;
            demuxer_.Seek(info_->start, 0);
            return FindOrigin(time);    // of its sound
        }
        if (status == ReadStatus::Ok) {
            const int64_t first = decoded.time == kNoTime ? 0 : decoded.time;
            firstPicture_ = SoundBefore(first);
            // If the file starts with sound at 10 s and the first picture comes at 12 s,
            // firstPicture_ is 2 s and the origin for time 0 is 10 s. The picture is still put at
            // time 0, so it stands through those 2 s.
            origin_ = first - firstPicture_ - time;
            if (decoded.isTorn && demuxer_.IsNetwork())
                decoded.picture = timeline_.Held() ? timeline_.Held()->picture : nullptr;
            timeline_.PutAt(std::move(decoded.picture), time, firstPicture_ > 0);
        }
        if (status == ReadStatus::Nothing) {
            LosePictures();
            timeline_.Stand(time);
            if (!sound_.Streams().empty()) status = sound_.FindStart(time, &origin_);
        }
    } else {
        status = sound_.FindStart(time, &origin_);
    }
    sound_.SetOrigin(origin_);
    if (status == ReadStatus::Ok) choice_.Begin();
    if (status == ReadStatus::Interrupted) return E_ABORT;
    if (status == ReadStatus::Ok) return S_OK;
    return status == ReadStatus::Nothing || demuxer_.WasBroken() ? Z_E_TIMEOUT : MEDIA_E_NOT_PLAYABLE;
}

// How long the sound plays before the first picture. What is cut from a broadcast begins with that: the pictures that
// belong to the sound before it are missing.
int64_t SpanReader::SoundBefore(int64_t firstPicture) const {
    if (!sound_.HasSound() || info_->isCut || demuxer_.IsNetwork()) return 0;
    const int64_t before = firstPicture - info_->start;
    const auto isFirst = [&](int streamIndex) {
        const int64_t packet = info_->streams[streamIndex].firstPacket;
        return packet != kNoTime && packet < firstPicture - kShortestTail;
    };
    // A lead of 100 ms gives 0, one of 2 s counts in full. The look at the packets keeps a start
    // that belongs to another stream from passing for sound.
    return before > kShortestTail && std::ranges::any_of(sound_.Streams(), isFirst) ? before : 0;
}

HRESULT SpanReader::Reconnect(int64_t time, bool isLost) {
    if (HRESULT hr = demuxer_.Reconnect(isLost); FAILED(hr)) return hr;
    if (HRESULT hr = OpenStreams(); FAILED(hr)) return hr;
    const HRESULT hr = FindOrigin(time);
    if (SUCCEEDED(hr) && !HasPictures()) timeline_.LetLastStand(time);
    return hr;
}

void SpanReader::ShowCover() {
    const std::vector<int>& covers = choice_.Program().covers;
    if (covers.empty()) return;
    const MediaStream& cover = info_->streams[covers[0]];
    CodecPtr codec = OpenDecoder(cover, *options_);
    if (!codec) return;
    PicturePtr picture = MakePicture();
    avcodec_send_packet(codec.get(), cover.cover.get());
    // The null packet tells the decoder that no more input comes, so it gives out a picture that
    // it might otherwise hold back.
    avcodec_send_packet(codec.get(), nullptr);
    if (picture && avcodec_receive_frame(codec.get(), picture.get()) == 0) timeline_.SetStill(std::move(picture));
}

// Sound or pictures that begin after the opening join in, and time goes on.
void SpanReader::TakeLateStreams() {
    std::shared_ptr<const MediaInfo> latest = demuxer_.Info();
    if (latest == choice_.Info()) return;
    choice_.TakeLate(std::move(latest), Wish());
    if (ownSound_ && !isMute_) sound_.FindLate(options_->audioTrack.Get(), wantedBits_, *options_);
    SelectStreams();
}

// Swaps in the awaited stream where a span begins, while the old one plays on. If the right
// picture isn't there yet it returns, and the following call of Next tries again.
void SpanReader::TakeComing() {
    const int streamIndex = choice_.Coming();
    const int64_t piece = timeline_.SpanStart(), next = origin_ + piece;
    const int64_t half = timeline_.FrameDuration() / 2, first = demuxer_.NextTime(streamIndex);
    const auto known = pictures_.find(streamIndex);
    const bool isDecoded = known != pictures_.end() && known->second.next.picture;
    if (!isDecoded && (first == kNoTime || (first > next && !timeline_.Stands()))) return;
    const auto giveUp = [&] {
        choice_.GiveUp(streamIndex);
        SelectStreams();
    };
    Pictures* const coming = OpenPictures(streamIndex);
    if (!coming) return giveUp();
    // A reference, so a picture decoded too soon is kept for the next call. At 25 fps half a frame
    // is 20 ms: with the span beginning at 5 s, a picture at 4.96 s is passed over and one at 4.99
    // s is taken.
    DecodedPicture& picture = coming->next;
    // Torn ones are passed over in their time: the sound mustn't wait for the whole one behind them.
    for (int i = 0; !picture.picture || (picture.isTorn && picture.time <= next + half) ||
                    (picture.time != kNoTime && picture.time < next - half);
         ++i) {
        if (i == kMostAtOnce) return;
        const ReadStatus status = coming->reader.Next(&picture, next);
        if (status == ReadStatus::End) return giveUp();
        if (status == ReadStatus::Nothing && timeline_.Stands() && picture.picture && !picture.isTorn) {
            // A slow feed brings the next one much later. This one stands until then, however late it came.
            KnowComing();
            timeline_.SetStill(std::exchange(picture, {}).picture);
            timeline_.Stand(piece);
        }
        if (status != ReadStatus::Ok) return;    // its decoder needs more packets
    }
    if (picture.time > next + half) return;

    // KnowComing asks for Coming, so it must run before Join. SelectStreams must run after it, to
    // drop the old stream and its decoder.
    KnowComing();
    timeline_.DropPictures();
    timeline_.PutAt(std::exchange(picture, {}).picture, piece);
    timeline_.GoOn();
    choice_.Join();
    SelectStreams();
    if (choice_.IsOtherProgram(Wish())) TakeProgram();    // without sound if that fails
}

// Their format and rate, if another stream was shown before, or none.
void SpanReader::KnowComing() {
    if (timeline_.Stream() && timeline_.Stream()->index == choice_.Coming()) return;
    info_ = choice_.Info();
    timeline_.Open(&info_->streams[choice_.Coming()], true);
}

// Sound goes on alone: the last picture stands until others come.
void SpanReader::LosePictures() {
    choice_.Lose();
    timeline_.LetLastStand(timeline_.NextStart());
    SelectStreams();
}

// Pictures of 60 s in a whole of 60.1 s give 60 s; a whole of 63 s counts if there is sound.
// Without a length for the pictures the whole decides, and 0 means unknown.
int64_t SpanReader::Duration() const {
    if (IsStill()) return ToRefTime(options_->StillDuration());
    const MediaStream* const stream = HasPictures() ? timeline_.Stream() : nullptr;
    const int64_t start = stream && stream->IsCounted() ? origin_ : info_->start;
    const int64_t all = info_->duration > 0 ? start + info_->duration - origin_ : 0;
    const int64_t pictures = stream ? stream->duration : 0;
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
    if (!HasPictures() && sound_.Streams().empty()) return MEDIA_E_NOT_PLAYABLE;    // the last choice left nothing
    // A feed can't be positioned: it just runs on, and only after its end does a new connection
    // take the wanted time.
    if (demuxer_.IsNetwork()) {
        if (!ended_) return S_OK;
        timeline_.DropPictures();
        return Reconnect(time);
    }
    keysOnly &= HasPictures() && !IsStill();
    timeline_.Restart(time, keysOnly);
    ended_ = false;
    if (!HasPictures() || IsStill()) timeline_.Stand(0);
    if (IsStill()) return S_OK;

    SelectStreams();
    time = std::min(time, KnownEnd());
    // Seeking comes before both restarts, so that the decoders go on with packets from the new
    // place.
    demuxer_.Seek(origin_ + time, lead, timeline_.CountFrom(time));
    if (HasPictures()) Shown().Restart(origin_ + time, keysOnly);
    sound_.Restart();
    return S_OK;
}

// ---- Pictures ----

ReadStatus SpanReader::ReadPicture(int64_t until) {
    DecodedPicture decoded;
    // With sound, a feed's picture is awaited only until it is due, so that the sound isn't held
    // up. Without sound, `waits` is false once the time line holds a new picture, which Next can
    // give out instead.
    const bool mayLose = demuxer_.IsNetwork() && sound_.HasSound();
    const bool waits = sound_.HasSound() || !timeline_.HoldsNew();
    const ReadStatus status = Shown().Next(&decoded, mayLose ? origin_ + timeline_.NextStart() : until, waits);
    if (status == ReadStatus::Ok) {
        reconnected_ = false;
        if (decoded.isTorn && timeline_.Held()) decoded.picture = timeline_.Held()->picture;
        const bool isFirst = firstPicture_ > 0 && decoded.time <= origin_ + firstPicture_ + kEarly;
        if (isFirst) decoded.time = origin_;    // it stands from the beginning
        const bool isCounted = decoded.time == kNoTime && timeline_.Stream()->IsCounted() && !timeline_.ReadsKeysOnly();
        if (isCounted && info_->canSeek && !info_->isOneWay)
            timeline_.PutCounted(std::move(decoded), origin_);
        else
            timeline_.Put(std::move(decoded), origin_, isFirst);
    }
    // A broken feed is connected anew once. The flag is cleared when a picture is read here, so a
    // feed that connects but brings nothing more comes to an end instead of connecting again and
    // again.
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
    // Recorded up to 100 s at 25 fps, the newest picture begins at 99.96 s. The reader takes that
    // file time, the time line the same less origin_.
    const int64_t newest = demuxer_.EndOf(choice_.Shown()) - timeline_.FrameDuration();
    timeline_.SeekBack(newest - origin_);
    Shown().ShowFrom(newest);
}

// What comes next from the buffer is far away.
bool SpanReader::IsBeforeSilence(int64_t time) const {
    return demuxer_.NextTime(choice_.Shown()) > origin_ + time + kMostInWork;
}

// Late streams are taken in first, so that the coming span already counts with them. Then the time
// line gives a span if it can, else one more picture is read. Once the last picture stands,
// NextPiece takes over.
ReadStatus SpanReader::Next(Span* span, int64_t until) {
    *span = {};
    if (ended_) return ReadStatus::End;
    TakeLateStreams();
    if (sound_.TakeLate(origin_ + timeline_.SpanEnd(), *options_)) {
        sound_.SetOrigin(origin_);
        SelectStreams();
    }
    if (sound_.LateStreams().empty()) demuxer_.MarkPlayed(choice_.Info());
    if (choice_.Coming() >= 0) TakeComing();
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
        // At a plain end the held picture is made to stand, which leaves the loop, because the
        // sound may go on behind it. With no picture held, or input that was cut off, the caller
        // gets the status.
        if (status != ReadStatus::End || !timeline_.Held() || demuxer_.IsCutOff()) return status;
        timeline_.LetLastStand(0);
    }
    return NextPiece(span);
}

// ---- Pieces ----

// The end of pictures and sound, but not later than `time`.
ReadStatus SpanReader::FindEnd(int64_t time, int64_t* end) {
    if (IsStill()) {
        *end = std::min(time, Duration());
        return ReadStatus::Ok;
    }
    const int64_t slideEnd = std::min(timeline_.StandsFrom() + timeline_.SlideLength(), Duration());
    const int64_t pictures = HasPictures() ? std::max(timeline_.StandsFrom() + timeline_.FrameDuration(), slideEnd) : 0;
    *end = std::min(time, pictures);
    if (HasPictures() && (!sound_.HasSound() || demuxer_.IsNetwork())) return ReadStatus::Ok;
    int64_t sound = 0;
    const int64_t tail = HasPictures() ? pictures + kShortestTail : 0;
    // The sound is followed at least to the tail, or mere filling couldn't be told from sound that
    // goes on. With pictures to 60 s, sound to 60.1 s leaves the end there; sound to 63 s moves it
    // to 63 s, or to `time` if that is less.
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
    // Sound isn't read along with key frames, so its end comes from the demuxer, not from
    // decoding. A stream without a known end counts as 0 and changes nothing.
    int64_t end = std::max(endOf(choice_.Shown()), timeline_.StandsFrom() + timeline_.FrameDuration());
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
    if (timeline_.ReadsKeysOnly()) return NextOfLastKey(span);
    int64_t end = 0;
    if (timeline_.Wanted() != kNoTime) {
        if (ReadStatus status = FindEnd(timeline_.Wanted() + kEarly + 1, &end); status != ReadStatus::Ok) return status;
        timeline_.PassPieces(end);
    }
    const int64_t next = timeline_.SpanEnd();
    // Asking one unit beyond the piece tells two cases apart: an end of next + 1 means that more
    // follows, an end up to next that this piece is the last.
    if (ReadStatus status = FindEnd(next + 1, &end); status != ReadStatus::Ok) return status;
    if (end <= next && !IsStill() && demuxer_.IsCutOff()) return ReadStatus::End;
    timeline_.GivePiece(span);
    // The sound of a broken feed has run out. It is connected anew once, and the flag is cleared
    // below as soon as a piece has more behind it.
    if (end <= span->end && !HasPictures() && demuxer_.IsNetwork() && demuxer_.WasBroken() && !reconnected_) {
        reconnected_ = true;
        const HRESULT hr = Reconnect(span->start, true);
        if (SUCCEEDED(hr)) return Next(span);    // it may have pictures by now
        if (hr == E_ABORT) return ReadStatus::Interrupted;
    }
    span->isLast = ended_ = end <= span->end;
    // Without pictures the last piece ends with the sound, but lasts at least one unit, so that it
    // isn't empty.
    if (span->isLast && !HasPictures()) span->end = std::max(end, span->start + 1);
    if (!span->isLast) reconnected_ = false;
    return ReadStatus::Ok;
}

}    // namespace nolvaret
