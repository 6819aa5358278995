// Gives the decoded pictures of a stream their media times, and finds the one that a seek asks for.
#pragma once
#include <map>
#include <optional>
#include <utility>

#include "family/decoder/VideoReader.h"

namespace nolvaret {

// Where only key frames are read. A change of rate or direction goes on from the end of a span, so a key frame that
// stands for long is given out in several.
inline constexpr int64_t kLongestKeySpan = kSecond;

// Times are media times in 100 ns: the first picture is shown at 0.
struct Span {
    int64_t start = 0, end = 0;
    PicturePtr picture;        // null: sound only. The one of the span before is shown once more
    PicturePtr rightEye;       // with another picture for the second eye
    AVRational rate{25, 1};    // pictures per second
    AVRational pixelAspect{0, 1};
    bool isLast = false;
    bool isAfterGap = false;
    bool isRepeat = false;    // its picture stands longer than a frame, and was in the span before too
    bool isOld = false;       // in a feed that has been silent since, or an older picture stands for a lost one
};

// On the decoding thread. A picture ends where the next one starts, so the newest one is held back.
class PictureTimeline {
public:
    struct Shown {
        PicturePtr picture;
        int64_t start = 0;
        bool isAfterGap = false;
        bool isInPieces = false;    // it is long
        bool isTorn = false;
    };

    // Takes the rate from the stream, which must stay; null where there are no pictures.
    // isLive: a picture that stands longer than the others is repeated, since the next one may be long in coming.
    void Open(const MediaStream* stream, bool isLive = false);
    // After a seek: the first span is the one that contains `wanted`.
    void Restart(int64_t wanted, bool keysOnly);
    void SeekBack(int64_t wanted) { wanted_ = std::min(wanted_, wanted); }    // on the way to a later one
    void DropPictures();
    void DropHeld();    // if there is a newer one

    // The next picture, once Next has said false. `origin` is media time 0 in the file's time.
    // isLong: it is given out in pieces, however long it is.
    void Put(DecodedPicture decoded, int64_t origin, bool isLong = false);
    void PutAt(PicturePtr picture, int64_t time, bool isLong = false);    // the first one of a connection
    // Of a film that tells no times. Its pictures are counted from a key frame on that was met before, and at a seek it
    // is read from that byte on. 0: from its beginning.
    int64_t CountFrom(int64_t time);
    void PutCounted(DecodedPicture decoded, int64_t origin);
    // False: it takes another picture to tell.
    bool Next(Span* span);
    // The newest picture of a feed that sends nothing more just now, for one frame: it stands until the next one comes.
    bool HoldsNew() const { return isLive_ && current_ && !next_ && !current_->isInPieces && wanted_ == kNoTime; }
    void GiveNew(Span* span);

    // ---- Where there are no pictures, or none any more: time goes on in equal pieces, which carry the sound ----
    void Stand(int64_t from) { pieces_ = Pieces{from}; }
    void SetStill(PicturePtr picture) { still_ = std::move(picture); }    // which stands in them
    void LetLastStand(int64_t from);    // from where it begins; from that time on if there was none since a seek
    void GoOn() { pieces_.reset(); }    // there are pictures
    bool Stands() const { return pieces_.has_value(); }
    int64_t StandsFrom() const { return pieces_->from; }
    void PassPieces(int64_t end);    // on the way to a position, which may lie behind the end of it all
    void GivePiece(Span* span);

    const MediaStream* Stream() const { return stream_; }
    bool ReadsKeysOnly() const { return keysOnly_; }
    const std::optional<Shown>& Held() const { return current_; }    // at the end of the stream its last picture
    int64_t Wanted() const { return wanted_; }                       // no time once the seek is over
    int64_t NextStart() const { return lastStart_ == kNoTime ? 0 : lastStart_ + FrameDuration(); }    // of another
    // Of the next span, unless what follows comes early.
    int64_t SpanStart() const { return pieces_ ? PieceStart(pieces_->next) : current_ ? current_->start : NextStart(); }
    int64_t SpanEnd() const { return pieces_ ? PieceStart(pieces_->next + 1) : SpanStart() + FrameDuration(); }
    int64_t FrameDuration() const { return av_rescale(kSecond, rate_.den, rate_.num); }
    // How long the stream says that each picture stands, where that is too long for a frame; else 0.
    int64_t SlideLength() const;

private:
    struct Pieces {
        int64_t from = 0;
        int64_t next = 0;    // its number
    };

    int64_t LongestStep() const;    // without a longer picture
    void Add(Shown shown);
    int64_t PieceStart(int64_t piece) const;    // at the present rate
    int64_t PieceAt(int64_t time) const;
    void Finish(Span* span, const PicturePtr& picture);
    int64_t PlaceInTime(int64_t start);
    void MeasureRate(const Shown& first, const Shown& second);

    const MediaStream* stream_ = nullptr;
    AVRational rate_{25, 1};
    bool isRateKnown_ = false, isLive_ = false;
    int64_t lastStart_ = kNoTime;
    int64_t lastTold_ = kNoTime;    // where the file has put the same picture
    int64_t lastStep_ = 0;
    int sameSteps_ = 0;

    int64_t wanted_ = kNoTime;    // what comes before isn't given out
    bool keysOnly_ = false;
    std::optional<Shown> current_, next_;
    std::map<int64_t, int64_t> keyBytes_;    // when counted key frames are shown, and where they lie
    int64_t countsFrom_ = kNoTime;           // when the first one behind a seek is shown
    std::optional<Pieces> pieces_;
    PicturePtr still_;
};

}    // namespace nolvaret
