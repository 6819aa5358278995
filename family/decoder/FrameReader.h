// Finished frames of one file or stream, from any position on, forwards or backwards.
#pragma once
#include <deque>

#include "family/decoder/CaptionFile.h"
#include "family/decoder/CompanionFile.h"
#include "family/decoder/FrameBuilder.h"

namespace nolvaret {

struct ReadyFrame {
    ComPtr<IZFFrame_I> frame;
    int64_t start = 0, end = 0;    // media times
    bool isLast = false;
    bool isFiller = false;      // of a stream that sent nothing for this time: its last picture, in silence
    bool isOld = false;         // of such a stream: from before a silence that is over, or what stood in it
    bool comesAgain = false;    // it is on air already, and is shown twice
};

// Where and how reading goes on after a seek.
struct SeekTarget {
    int64_t time = 0;    // the frame at that time comes first, in either direction
    int64_t lead = 0;    // decoding begins at least so much earlier
    bool isReverse = false;
    bool keysOnly = false;       // behind the first frame only key frames; silent
    bool isNeighbour = false;    // the time is the edge of what was shown: the frame behind that, or before it
};

struct WantedFormat {
    eZFCC pixels = eZFCC_Default;
    int bits = 0;              // of the sound
    bool showCover = false;    // of a song
};

// On the decoding thread.
class FrameReader {
public:
    FrameReader(Demuxer& demuxer, std::shared_ptr<ReaderOptions> options, const WantedFormat& wanted);

    HRESULT Open();         // once the demuxer is connected; then the first frame comes next
    HRESULT OpenAgain();    // other streams were chosen
    HRESULT Start(const SeekTarget& seek);
    ReadStatus Next(ReadyFrame* next);

    int64_t Duration() const { return spans_.Duration(); }
    bool ReadsAll() const { return !seek_.isReverse && !seek_.keysOnly; }    // forwards, and every frame
    bool HasPictures() const { return spans_.HasPictures(); }
    const FrameBuilder& Builder() const { return builder_; }
    // Once it is open, any thread. S_OK: the companion file is there, or none is wanted.
    HRESULT WhySoundIsMissing() const { return external_ ? external_->WhyMissing() : S_OK; }
    HRESULT WhyEyeIsMissing() const { return rightEye_ ? rightEye_->WhyMissing() : S_OK; }
    HRESULT WhyCaptionsAreMissing() const { return captions_.WhyMissing(); }

private:
    struct Shown {
        Span span;
        std::vector<uint8_t> sound;
        bool isHeard = false;    // some of it came

        // Its picture begins with it, and not before `time`.
        bool BeginsFrom(int64_t time) const { return !span.isRepeat && span.start >= time - kMillisecond; }
    };

    SoundReader& Sound() { return external_ ? external_->Sound() : sound_; }
    void OpenCompanions();
    HRESULT StartSpans(const SeekTarget& seek);
    ReadStatus ReadSpan(Shown* shown);
    ReadStatus ReadOwnPicture();
    Shown TakeStanding();
    ReadStatus FillSegment();
    void StandBackwards(Shown* shown);
    size_t SegmentFrames(const Span& span) const;
    HRESULT Build(Shown& shown, ReadyFrame* next);
    bool AttachCues(const Span& span, IUnknown* frame);    // false: there was none

    Demuxer& demuxer_;
    const std::shared_ptr<ReaderOptions> options_;
    const WantedFormat wanted_;
    SoundReader sound_;
    std::unique_ptr<ExternalSound> external_;    // replaces sound_
    std::unique_ptr<RightEye> rightEye_;
    SpanReader spans_;
    FrameBuilder builder_;
    CaptionFile captions_;

    // A choice of other streams has interrupted it, before its sound had been read.
    std::optional<Span> interrupted_;
    SeekTarget seek_;
    bool beginsWithOwn_ = false;        // the picture that was asked for comes next, then key frames
    std::optional<Shown> standing_;     // that picture, until the first key frame; backwards each, until the next
    std::optional<Shown> key_;          // which was read with it
    std::deque<Shown> segment_;         // decoded forwards, to be given out from the end
    int64_t before_ = 0;                // where the segment before it ends
    int64_t latestEnd_ = kEndOfTime;    // of its frames: damaged files tell other times when they are read again
    size_t mostFrames_ = 25;            // in a segment
    int64_t frameDuration_ = 40 * kMillisecond;
};

}    // namespace nolvaret
