// Which picture is shown from when to when, also where a file has no pictures, a single one, or none any more.
#pragma once
#include <map>
#include <set>

#include "family/decoder/PictureChoice.h"
#include "family/decoder/PictureTimeline.h"
#include "family/decoder/SoundReader.h"

namespace nolvaret {

// Sound that goes on for less after the pictures is only the filling of its last packet.
inline constexpr int64_t kShortestTail = 250 * kMillisecond;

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
    // Nothing: a demuxer that leaves out late data has no picture yet. It catches up to `until`, in the file's time.
    ReadStatus Next(Span* span, int64_t until = kNoTime);

    int64_t Origin() const { return origin_; }    // time 0 in the file's time
    // How long it all lasts, 0 when that can't be told.
    int64_t Duration() const;
    // No position leads further: the end of time where that can't be told, as in a film that has grown.
    int64_t KnownEnd() const;
    // When the first picture comes, which is shown from time 0: the sound may begin before it.
    int64_t FirstPicture() const { return firstPicture_; }
    const std::vector<int>& Cues() const { return choice_.Program().cues; }    // indexes into MediaInfo::streams
    bool HasPictures() const { return choice_.Shown() >= 0; }
    // Any picture costs no more than itself, wherever reading begins.
    bool DecodesEachAlone() const { return HasPictures() && Shown().DecodesEachAlone(); }
    // A feed will show them, and so far sends only its sound, or none that is whole.
    bool AwaitsPictures() const {
        return demuxer_.IsNetwork() && choice_.Program().sendsPictures && options_->videoTrack.Get() >= 0;
    }
    bool IsMute() const { return isMute_; }    // no track is chosen; the first is decoded for its length only

private:
    using OpenTracks = HRESULT (SoundReader::*)(const std::string& tracks, int bits, const ReaderOptions& options);

    // Of a stream that is shown or is to come.
    struct Pictures {
        Pictures(Demuxer& demuxer, int streamIndex) : reader(demuxer, streamIndex) {}
        VideoReader reader;
        DecodedPicture next{};    // decoded before its time has come
    };

    PictureChoice::Wish Wish() const { return {options_->program.Get(), options_->videoTrack.Get()}; }
    bool IsStill() const { return HasPictures() && info_->isStill && !sound_.HasSound(); }
    const VideoReader& Shown() const { return pictures_.at(choice_.Shown()).reader; }
    VideoReader& Shown() { return pictures_.at(choice_.Shown()).reader; }
    const MediaStream* MainStream() const;

    HRESULT OpenStreams();
    HRESULT OpenSound(OpenTracks open);
    Pictures* OpenPictures(int streamIndex);
    HRESULT TakeProgram();
    void TakeLateStreams();
    void TakeComing();
    void KnowComing();
    void LosePictures();
    void SelectStreams();
    // Gives the first picture that comes, or the first sound, this time.
    // With `heard`, the file's time, not while a feed only sends its sound.
    HRESULT FindOrigin(int64_t time, int64_t heard = kNoTime);
    HRESULT Reconnect(int64_t time, bool isLost = false);
    int64_t SoundBefore(int64_t firstPicture) const;
    void ShowCover();

    ReadStatus ReadPicture(int64_t until);
    void GoToNewest();
    bool IsBeforeSilence(int64_t time) const;

    ReadStatus NextPiece(Span* span);
    ReadStatus NextOfLastKey(Span* span);
    ReadStatus FindEnd(int64_t time, int64_t* end);

    Demuxer& demuxer_;
    SoundReader& sound_;
    const std::shared_ptr<ReaderOptions> options_;
    PictureChoice choice_;
    std::map<int, Pictures> pictures_;         // by their streams
    std::set<int> undecodable_;                // streams of a film that have brought none
    std::shared_ptr<const MediaInfo> info_;    // from the opening of those that are shown, or were last
    int wantedBits_ = 0;
    bool ownSound_ = true, isMute_ = false;

    int64_t origin_ = 0, firstPicture_ = 0;
    PictureTimeline timeline_;
    bool ended_ = false, reconnected_ = false;
};

}    // namespace nolvaret
