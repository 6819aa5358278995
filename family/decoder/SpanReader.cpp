#include "family/decoder/SpanReader.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "family/decoder/MediaResults.h"

namespace nolvaret {
namespace {

// So much before its start a frame counts as reached: clients round times.
constexpr int64_t kEarly = kMillisecond;
// Decoders need some sound before the wanted one until they are in tune.
constexpr int64_t kSoundLead = 200 * kMillisecond;
// Longer pictures are given out in pieces, because they carry their sound.
constexpr int64_t kLongestSpan = kSecond;
// Sound that goes on for less after the pictures is only the filling of its last packet.
constexpr int64_t kShortestTail = 250 * kMillisecond;
constexpr int kStepsToBelieve = 5;

}    // namespace

// ---- Opening ----

HRESULT SpanReader::Open(int wantedBits, bool showCover, bool ownSound) {
    ownSound_ = ownSound;
    wantedBits_ = wantedBits;
    if (HRESULT hr = OpenStreams(); FAILED(hr)) return hr;
    if (HRESULT hr = FindOrigin(0, &current_); FAILED(hr)) return hr;
    if (isStill_) lastPicture_ = current_->picture;
    if (!video_ && showCover) ShowCover();
    return S_OK;
}

HRESULT SpanReader::OpenAgain() {
    const int64_t time = lastStart_ == kNoTime ? 0 : lastStart_ + FrameDuration();
    const int64_t origin = origin_;
    if (HRESULT hr = OpenStreams(); FAILED(hr)) return hr;
    current_.reset();
    next_.reset();
    if (demuxer_.IsNetwork()) return FindOrigin(time, &current_);
    origin_ = origin;    // the caller positions
    sound_.SetOrigin(origin_);
    return S_OK;
}

HRESULT SpanReader::OpenStreams() {
    info_ = demuxer_.Info();
    program_ = &info_->Program(options_->program.Get());
    video_.reset();
    stream_ = nullptr;
    const int number = options_->videoTrack.Get();
    const int count = static_cast<int>(program_->pictures.size());
    if (number >= 0 && count > 0) {
        const int place = program_->pictures[std::min(number, count - 1)];
        video_ = std::make_unique<VideoReader>(demuxer_, place);
        stream_ = &info_->streams[place];
        if (FAILED(video_->Open(*options_))) video_.reset();
    }
    const HRESULT hr = sound_.Open(ownSound_ ? options_->audioTrack.Get() : "-1", wantedBits_, *options_);
    if (!video_ && !sound_.HasSound()) return FAILED(hr) ? hr : MEDIA_E_NOT_PLAYABLE;
    // Nobody wants to hear it any more, but it still tells how long it all lasts.
    isMute_ = sound_.HasSound() && sound_.Streams().empty();
    if (isMute_ && FAILED(sound_.Open("0", wantedBits_, *options_)) && !video_) return MEDIA_E_NOT_PLAYABLE;

    isStill_ = video_ && info_->isStill && !sound_.HasSound();
    isRateKnown_ = video_ && stream_->rate.num > 0;
    rate_ = isRateKnown_ ? stream_->rate : AVRational{25, 1};
    SelectStreams();
    return S_OK;
}

void SpanReader::SelectStreams() {
    std::vector<int> places;
    if (video_) places.push_back(static_cast<int>(stream_ - info_->streams.data()));
    if (!keysOnly_)
        for (int place : sound_.Streams()) places.push_back(place);
    for (int place : program_->cues) places.push_back(place);
    demuxer_.Select(places);
}

HRESULT SpanReader::FindOrigin(int64_t time, std::optional<Shown>* first) {
    inPieces_ = !video_ || isStill_;
    picturesEnded_ = ended_ = false;
    piecesFrom_ = inPieces_ ? time : 0;
    piece_ = 0;
    ReadStatus status;
    if (video_) {
        DecodedPicture decoded;
        status = video_->Next(&decoded);
        if (status == ReadStatus::Ok) {
            origin_ = (decoded.time == kNoTime ? 0 : decoded.time) - time;
            lastStart_ = time;
            *first = Shown{std::move(decoded.picture), time, false};
        }
    } else {
        status = sound_.FindStart(time, &origin_);
    }
    sound_.SetOrigin(origin_);
    if (status == ReadStatus::Interrupted) return E_ABORT;
    return status == ReadStatus::Ok ? S_OK : demuxer_.WasBroken() ? Z_E_TIMEOUT : MEDIA_E_NOT_PLAYABLE;
}

HRESULT SpanReader::Reconnect(int64_t time, std::optional<Shown>* first) {
    if (HRESULT hr = demuxer_.Reconnect(); FAILED(hr)) return hr;
    if (HRESULT hr = OpenStreams(); FAILED(hr)) return hr;
    return FindOrigin(time, first);
}

void SpanReader::ShowCover() {
    if (program_->covers.empty()) return;
    const MediaStream& cover = info_->streams[program_->covers[0]];
    CodecPtr codec = OpenDecoder(cover, *options_, 1);
    if (!codec) return;
    PicturePtr picture(av_frame_alloc(), [](AVFrame* frame) { av_frame_free(&frame); });
    avcodec_send_packet(codec.get(), cover.cover.get());
    avcodec_send_packet(codec.get(), nullptr);
    if (picture && avcodec_receive_frame(codec.get(), picture.get()) == 0) lastPicture_ = std::move(picture);
}

int64_t SpanReader::Duration() const {
    if (isStill_) return ToRefTime(options_->StillDuration());
    const int64_t all = info_->duration > 0 ? info_->start + info_->duration - origin_ : 0;
    const int64_t pictures = video_ ? stream_->duration : 0;
    if (pictures <= 0) return std::max<int64_t>(0, all);
    return sound_.HasSound() && all > pictures + kShortestTail ? all : pictures;
}

// ---- Positions ----

HRESULT SpanReader::Start(int64_t time, int64_t lead, bool keysOnly) {
    if (!video_ && sound_.Streams().empty()) return MEDIA_E_NOT_PLAYABLE;    // the last choice left nothing
    if (demuxer_.IsNetwork()) return ended_ ? Reconnect(time, &current_) : S_OK;
    wanted_ = time;
    keysOnly_ = keysOnly && video_;
    current_.reset();
    next_.reset();
    lastStart_ = kNoTime;
    picturesEnded_ = ended_ = false;
    inPieces_ = !video_ || isStill_;
    piecesFrom_ = piece_ = 0;
    if (isStill_) return S_OK;

    SelectStreams();
    const int64_t duration = Duration();
    FileInput* file = demuxer_.File();
    if (duration > 0 && !(file && file->Grows())) time = std::min(time, duration);
    demuxer_.Seek(origin_ + time + kEarly, std::max(lead, sound_.HasSound() && !keysOnly_ ? kSoundLead : 0));
    if (video_) video_->Restart(origin_ + time, keysOnly_);
    sound_.Restart();
    return S_OK;
}

// ---- Pictures ----

ReadStatus SpanReader::ReadPicture(std::optional<Shown>* shown) {
    DecodedPicture decoded;
    const ReadStatus status = video_->Next(&decoded);
    if (status == ReadStatus::Ok) {
        reconnected_ = false;
        *shown = Shown{std::move(decoded.picture), PlaceInTime(decoded.time), decoded.isAfterGap};
    }
    if (status != ReadStatus::End || !demuxer_.IsNetwork() || !demuxer_.WasBroken() || reconnected_) return status;
    reconnected_ = true;
    const int64_t time = lastStart_ == kNoTime ? 0 : lastStart_ + FrameDuration();
    return SUCCEEDED(Reconnect(time, shown)) ? ReadStatus::Ok : ReadStatus::End;
}

// Missing and impossible times are made from the rate. Files with a coarse time base round theirs: those that lie that
// close to an even rate are taken for even.
int64_t SpanReader::PlaceInTime(int64_t time) {
    const int64_t duration = FrameDuration();
    int64_t start = time == kNoTime ? kNoTime : time - origin_;
    if (start != kNoTime) {
        const int64_t number = av_rescale(start, rate_.num, int64_t{rate_.den} * kSecond);
        const int64_t even = av_rescale(number * kSecond, rate_.den, rate_.num);
        const int64_t tick = av_rescale(kSecond, stream_->timeBase.num, stream_->timeBase.den) + 1;
        if (std::abs(even - start) <= std::min(tick, duration / 4)) start = even;
    }
    if (lastStart_ != kNoTime && start <= lastStart_) start = lastStart_ + duration;
    if (start == kNoTime) start = std::max<int64_t>(wanted_, 0);
    return lastStart_ = start;
}

// What the file says about its rate may be missing, count fields, or change on the way.
void SpanReader::MeasureRate(const Shown& first, const Shown& second) {
    if (keysOnly_ || second.isAfterGap) return;
    const int64_t step = second.start - first.start, duration = FrameDuration();
    auto isAbout = [&](int64_t other) { return std::abs(step - other) <= std::max(other / 50, 2 * kMillisecond); };
    sameSteps_ = isAbout(lastStep_) ? sameSteps_ + 1 : 1;
    lastStep_ = step;
    if (isAbout(duration)) {
        isRateKnown_ = true;
        return;
    }
    const bool countsFields = first.picture->interlaced_frame && isAbout(2 * duration);
    if ((isRateKnown_ && !countsFields && sameSteps_ < kStepsToBelieve) || step > kSecond) return;
    const AVRational measured = ToStandardRate({static_cast<int>(kSecond), static_cast<int>(step)});
    if (measured.num <= 0) return;
    rate_ = measured;
    isRateKnown_ = true;
}

void SpanReader::Finish(Span* span, const PicturePtr& picture) {
    span->picture = picture;
    span->rate = rate_;
    span->pixelAspect = stream_ ? stream_->pixelAspect : AVRational{1, 1};
    wanted_ = kNoTime;
}

ReadStatus SpanReader::Next(Span* span) {
    *span = {};
    if (ended_) return ReadStatus::End;
    if (inPieces_) return NextPiece(span);
    for (;;) {
        if (!current_)
            if (ReadStatus status = ReadPicture(&current_); status != ReadStatus::Ok) return status;
        if (!next_) {
            const ReadStatus status = ReadPicture(&next_);
            if (status == ReadStatus::Interrupted) return status;
            if (status == ReadStatus::End) break;
            // On the way to a position pictures are left out.
            if (wanted_ == kNoTime) MeasureRate(*current_, *next_);
        }
        if (wanted_ != kNoTime && next_->start <= wanted_ + kEarly) {
            current_ = std::exchange(next_, std::nullopt);
            continue;
        }
        const int64_t duration = FrameDuration();
        const bool isLong = !keysOnly_ && next_->start - current_->start > kLongestSpan;
        if (isLong && wanted_ != kNoTime)
            current_->start += std::max<int64_t>(0, (wanted_ + kEarly - current_->start) / duration) * duration;
        span->start = std::max<int64_t>(0, current_->start);    // damaged files have pictures before their first one
        span->end = next_->start;
        span->isAfterGap = current_->isAfterGap;
        if (next_->isAfterGap) span->end = std::min(span->end, span->start + duration);
        Finish(span, current_->picture);
        if (isLong && !next_->isAfterGap && span->end - span->start > duration + kEarly) {
            current_->start = span->end = span->start + duration;
            current_->isAfterGap = false;
        } else {
            current_ = std::exchange(next_, std::nullopt);
        }
        return ReadStatus::Ok;
    }
    inPieces_ = true;
    lastPicture_ = current_->picture;
    piecesFrom_ = std::max<int64_t>(0, current_->start);
    piece_ = 0;
    return NextPiece(span);
}

// ---- Pieces ----

int64_t SpanReader::PieceStart(int64_t piece) const {
    return piecesFrom_ + av_rescale(piece * kSecond, rate_.den, rate_.num);
}

int64_t SpanReader::PieceAt(int64_t time) const {
    const int64_t piece = av_rescale_rnd(time - piecesFrom_, rate_.num, int64_t{rate_.den} * kSecond, AV_ROUND_DOWN);
    return std::max<int64_t>(0, PieceStart(piece + 1) <= time ? piece + 1 : piece);
}

// Where it is all over, or `time` when that is later.
ReadStatus SpanReader::FindEnd(int64_t time, int64_t* end) {
    if (isStill_) {
        *end = std::min(time, Duration());
        return ReadStatus::Ok;
    }
    const int64_t pictures = video_ ? piecesFrom_ + FrameDuration() : 0;
    *end = std::min(time, pictures);
    if (video_ && (!sound_.HasSound() || keysOnly_ || demuxer_.IsNetwork())) return ReadStatus::Ok;
    int64_t sound = 0;
    const int64_t tail = video_ ? pictures + kShortestTail : 0;
    const ReadStatus status = sound_.FindEnd(std::max(time, tail), &sound);
    if (sound >= tail) *end = std::min(time, sound);
    return status;
}

ReadStatus SpanReader::NextPiece(Span* span) {
    int64_t end = 0;
    if (wanted_ != kNoTime) {
        const int64_t reached = wanted_ + kEarly;
        if (ReadStatus status = FindEnd(reached + 1, &end); status != ReadStatus::Ok) return status;
        piece_ = std::max(piece_, PieceAt(std::min(reached, end - 1)));
    }
    span->start = PieceStart(piece_);
    span->end = PieceStart(piece_ + 1);
    if (ReadStatus status = FindEnd(span->end + 1, &end); status != ReadStatus::Ok) return status;
    if (end <= span->end && !video_ && demuxer_.IsNetwork() && demuxer_.WasBroken() && !reconnected_) {
        reconnected_ = true;
        std::optional<Shown> none;
        if (SUCCEEDED(Reconnect(span->start, &none))) return NextPiece(span);
    }
    span->isLast = ended_ = end <= span->end;
    if (span->isLast && !video_) span->end = std::max(end, span->start + 1);
    if (!span->isLast) reconnected_ = false;
    ++piece_;
    Finish(span, lastPicture_);
    return ReadStatus::Ok;
}

}    // namespace nolvaret
