// Which picture is shown from when to when, also where a file has no pictures, a single one, or none any more.
#pragma once
#include <optional>

#include "family/decoder/SoundReader.h"
#include "family/decoder/VideoReader.h"

namespace nolvaret {

// Times are media times in 100 ns: the first picture is shown at 0.
struct Span {
    int64_t start = 0, end = 0;
    PicturePtr picture;        // null: sound only. The one of the span before is shown once more
    PicturePtr rightEye;       // with another picture for the second eye
    AVRational rate{25, 1};    // pictures per second
    AVRational pixelAspect{0, 1};
    bool isLast = false;
    bool isAfterGap = false;
};

// On the decoding thread. It also decides what the demuxer reads.
class SpanReader {
public:
    SpanReader(Demuxer& demuxer, SoundReader& sound, std::shared_ptr<ReaderOptions> options)
        : demuxer_(demuxer), sound_(sound), options_(std::move(options)) {}

    // Opens the chosen streams and finds time 0, once the demuxer is connected. `showCover`: a picture that only
    // accompanies sound is shown too. `ownSound`: else the sound comes from elsewhere, and this file's isn't read.
    HRESULT Open(int wantedBits, bool showCover, bool ownSound);
    // The same after another choice of streams. Times and the format of the sound stay.
    HRESULT OpenAgain();

    // The next span is the one that contains the time, at the end the last one. Decoding begins at least `lead`
    // earlier. Streams that can't be positioned just go on; after their end they connect anew.
    HRESULT Start(int64_t time, int64_t lead, bool keysOnly);
    ReadStatus Next(Span* span);

    int64_t Origin() const { return origin_; }    // time 0 in the file's time
    // How long it all lasts, 0 when that can't be told.
    int64_t Duration() const;
    const std::vector<int>& Cues() const { return program_->cues; }    // places in the demuxer's info
    bool HasPictures() const { return video_ != nullptr; }
    bool IsMute() const { return isMute_; }    // the sound is only read

private:
    struct Shown {
        PicturePtr picture;
        int64_t start = 0;
        bool isAfterGap = false;
    };

    HRESULT OpenStreams();
    void SelectStreams();
    // Gives the first picture that comes, or the first sound, this time.
    HRESULT FindOrigin(int64_t time, std::optional<Shown>* first);
    HRESULT Reconnect(int64_t time, std::optional<Shown>* first);
    void ShowCover();

    ReadStatus ReadPicture(std::optional<Shown>* shown);
    int64_t PlaceInTime(int64_t time);
    void MeasureRate(const Shown& first, const Shown& second);
    void Finish(Span* span, const PicturePtr& picture);
    int64_t FrameDuration() const { return av_rescale(kSecond, rate_.den, rate_.num); }

    // Where there are no more pictures, time goes on in equal pieces.
    ReadStatus NextPiece(Span* span);
    ReadStatus FindEnd(int64_t time, int64_t* end);
    int64_t PieceAt(int64_t time) const;
    int64_t PieceStart(int64_t piece) const;

    Demuxer& demuxer_;
    SoundReader& sound_;
    const std::shared_ptr<ReaderOptions> options_;
    std::shared_ptr<const MediaInfo> info_;
    std::unique_ptr<VideoReader> video_;
    const MediaProgram* program_ = nullptr;
    const MediaStream* stream_ = nullptr;    // of the pictures
    int wantedBits_ = 0;
    bool isStill_ = false, ownSound_ = true, isMute_ = false;

    int64_t origin_ = 0;
    AVRational rate_{25, 1};
    bool isRateKnown_ = false;
    int64_t lastStart_ = kNoTime;
    int64_t lastStep_ = 0;
    int sameSteps_ = 0;

    int64_t wanted_ = kNoTime;    // what comes before isn't given out
    bool keysOnly_ = false;
    std::optional<Shown> current_, next_;
    bool picturesEnded_ = false, ended_ = false, reconnected_ = false;

    PicturePtr lastPicture_;    // in the pieces
    int64_t piecesFrom_ = 0, piece_ = 0;
    bool inPieces_ = false;
};

}    // namespace nolvaret
