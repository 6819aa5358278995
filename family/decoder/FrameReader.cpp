/*
 * Joins the spans of one film with their sound and the companion files, and gives them out as
 * finished frames in either direction. Start sets the position and clears what was kept from the
 * last one; Next then picks a source for each frame. Forwards that is ReadSpan, or with key frames
 * alone the standing picture and then the key frame read with it. Backwards FillSegment decodes a
 * stretch forwards, and Next takes it from its end. Whatever the source, Build makes the frame and
 * its marks.
 */
#include "family/decoder/FrameReader.h"

#include <nolvaret/Text.h>

#include <algorithm>

#include "family/decoder/MediaResults.h"
#include "formats/AudioProps.h"
#include "formats/VideoFormats.h"
#include "foundation/DataTag.h"
#include "foundation/FrameAttachments.h"

extern "C" {
#include <libavutil/base64.h>
#include <libavutil/imgutils.h>
}

namespace nolvaret {
namespace {

// What decoded pictures may take while they are turned round.
constexpr int64_t kSegmentBytes = 192 << 20;
// Key frames lie far apart, so a search for them begins with a longer stretch. FillSegment doubles
// either length while it finds nothing.
constexpr int64_t kSegment = 2 * kSecond, kKeySegment = 8 * kSecond;
constexpr size_t kFramesAtOnce = 4;    // where each picture is decoded by itself: the first one waits for no others

// Swaps whole blocks from both ends, so the channels within a block keep their order. Of five
// blocks two pairs change places and the middle one stays. A block size of 0 would divide by zero
// below.
void TurnRound(std::vector<uint8_t>* sound, size_t sampleBytes) {
    if (sampleBytes == 0) return;
    const size_t count = sound->size() / sampleBytes;
    for (size_t i = 0; i < count / 2; ++i)
        std::swap_ranges(sound->begin() + i * sampleBytes, sound->begin() + (i + 1) * sampleBytes,
                         sound->begin() + (count - 1 - i) * sampleBytes);
}

// Backwards the field that was shown last comes first.
void TurnFields(IZFFrame_I* frame) {
    Z_AV_PROPS props{};
    frame->FrameAVPropsGet(&props);
    const int order = GetFieldOrder(&props.vidProps);
    if (order == 0) return;
    // The order is swapped and the named format given up with it. Frames for which GetFieldOrder
    // gives 0 have been left as they are.
    props.vidProps.eInterlace = order > 0 ? eZI_Field2First : eZI_Field1First;
    props.vidProps.eVideoFormat = eZVF_Custom;
    frame->FrameAVPropsSet(&props);
}

}    // namespace

// Members are built in the order of the header, not of this list: sound_ has to stand before
// spans_, which is given it.
FrameReader::FrameReader(Demuxer& demuxer, std::shared_ptr<ReaderOptions> options, const WantedFormat& wanted)
    : demuxer_(demuxer),
      options_(options),
      wanted_(wanted),
      sound_(demuxer),
      spans_(demuxer, sound_, options),
      builder_(wanted.pixels) {}

HRESULT FrameReader::Open() {
    // Comes first, because spans_ has to be told whether its own sound is wanted or an external
    // one replaces it.
    OpenCompanions();
    HRESULT hr = spans_.Open(wanted_.bits, wanted_.showCover, !external_);
    if (hr == MEDIA_E_NOT_PLAYABLE && external_) {    // without pictures its own sound is all that it has
        external_.reset();
        hr = spans_.Open(wanted_.bits, wanted_.showCover, true);
    }
    if (FAILED(hr)) return hr;
    builder_.takesMpegTimecode = options_->mpegTimecode.Get();
    return S_OK;
}

void FrameReader::OpenCompanions() {
    // Taken before the other files are opened, so the time they need counts towards the wait for
    // captions and isn't added to it.
    const auto captionsBy = std::chrono::steady_clock::now() + LongestHoldUp(*options_);
    if (const std::string other = options_->captionFile.Get(); !other.empty()) captions_.Open(other);
    if (const std::string other = options_->externalAudio.Get(); !other.empty()) {
        external_ = std::make_unique<ExternalSound>(other, demuxer_, options_, wanted_.bits);
        external_->Open();
    }
    if (const std::string other = options_->rightEye.Get(); !other.empty()) {
        rightEye_ = std::make_unique<RightEye>(other, demuxer_, options_);
        rightEye_->Open();
    }
    captions_.IsThere(captionsBy);    // the first pictures may have some
}

HRESULT FrameReader::OpenAgain() { return spans_.OpenAgain(); }

// Backwards nothing is read yet; the first Next fills a segment. Forwards the spans start with
// every frame, even if only key frames are wanted, since the picture that was asked for need not
// be one.
HRESULT FrameReader::Start(const SeekTarget& seek) {
    seek_ = seek;
    segment_.clear();
    interrupted_.reset();
    builder_.Restart();
    // Frames backwards have to start before this. A plain seek still takes one that starts up to
    // kEarly after its time; for a neighbour the frame that starts at the edge itself is left out,
    // as it has been shown.
    before_ = seek.isNeighbour ? seek.time : seek.time + kEarly + 1;
    latestEnd_ = seek.isReverse && seek.isNeighbour ? seek.time : kEndOfTime;
    // Backwards also where the position may lie behind the end of a recording that is still being written.
    const bool mayBeBehind = seek.isReverse && !seek.isNeighbour && demuxer_.File() && demuxer_.File()->HasGrown();
    // Forwards this sends Next to ReadOwnPicture; backwards FillSegment decodes the one span at
    // the position before any segment.
    beginsWithOwn_ = (seek.keysOnly || mayBeBehind) && spans_.HasPictures() && !demuxer_.IsNetwork();
    standing_.reset();
    key_.reset();
    return seek.isReverse ? S_OK : StartSpans({.time = seek.time, .lead = seek.lead, .keysOnly = false});
}

// External sound and the right eye move together with the spans, also when FillSegment starts anew
// further back. Otherwise they would go on from where the last stretch ended.
HRESULT FrameReader::StartSpans(const SeekTarget& seek) {
    if (external_) external_->Start(seek.time, seek.lead);
    if (rightEye_) rightEye_->Start(seek.time, seek.lead, seek.keysOnly);
    return spans_.Start(seek.time, seek.lead, seek.keysOnly);
}

ReadStatus FrameReader::ReadSpan(Shown* shown) {
    // A span that was interrupted before its sound came is taken up again here, in place of a new
    // one, and only once.
    const ReadStatus status = interrupted_ ? ReadStatus::Ok : spans_.Next(&shown->span);
    if (interrupted_) shown->span = *std::exchange(interrupted_, std::nullopt);
    shown->span.end = std::min(shown->span.end, latestEnd_);
    if (status != ReadStatus::Ok) return status;
    // A companion that joins in later starts at this span, without a lead.
    if (external_ && external_->JoinsIn()) external_->Start(shown->span.start, 0);
    if (rightEye_ && rightEye_->JoinsIn()) rightEye_->Start(shown->span.start, 0, seek_.keysOnly);
    // Without it both eyes see the same.
    if (rightEye_ && shown->span.picture) shown->span.rightEye = rightEye_->PictureAt(shown->span.start);
    if (rightEye_ && !shown->span.rightEye) shown->span.rightEye = shown->span.picture;
    if (!Sound().HasSound()) return status;
    ReadStatus heard = ReadStatus::Nothing;
    if (!seek_.keysOnly) heard = Sound().Read(shown->span.start, shown->span.end, &shown->sound);
    // On mute the sound has been read all the same and is then replaced, so isHeard still tells
    // whether some came. With key frames alone none is read.
    if (seek_.keysOnly || spans_.IsMute()) shown->sound = Sound().Silence(shown->span.start, shown->span.end);
    // A picture whose sound can't be read comes when the disk is back.
    if (!external_ && !seek_.keysOnly && demuxer_.IsCutOff() && !Sound().Reaches(shown->span.end))
        return ReadStatus::End;
    if (heard == ReadStatus::Interrupted) interrupted_ = shown->span;
    shown->isHeard = heard == ReadStatus::Ok;
    // Missing sound doesn't hold up a picture: the span counts as read, and isHeard tells the
    // difference.
    return heard == ReadStatus::Nothing ? ReadStatus::Ok : heard;
}

ReadStatus FrameReader::Next(ReadyFrame* next) {
    for (;;) {
        Shown shown;
        if (seek_.isReverse) {
            if (segment_.empty())
                if (ReadStatus status = FillSegment(); status != ReadStatus::Ok) return status;
            shown = std::move(segment_.back());
            segment_.pop_back();
            if (seek_.keysOnly) StandBackwards(&shown);
            // Backwards the film ends at its beginning. This also clears the mark of a span that
            // was last when it was decoded forwards.
            shown.span.isLast = shown.span.start <= 0;
            TurnRound(&shown.sound, AudioBlockAlign(&Sound().Format()));
        } else if (beginsWithOwn_ || standing_) {
            if (!standing_)
                if (ReadStatus status = ReadOwnPicture(); status != ReadStatus::Ok) return status;
            shown = TakeStanding();
        } else if (key_) {
            // Its turn comes only when TakeStanding has used up the picture before it, as that
            // branch is asked first.
            shown = std::move(*key_);
            key_.reset();
        } else {
            if (ReadStatus status = ReadSpan(&shown); status != ReadStatus::Ok) return status;
            // The millisecond allows for rounded times: for an edge at 400 ms a span from 399.5 ms
            // is taken, one from 398 ms is passed over.
            if (seek_.isNeighbour && shown.span.start < seek_.time - kMillisecond) continue;
            // A silent sender was given up while this waited for its sound: another picture has long stood still.
            if (demuxer_.IsOverdue() && !shown.span.isLast) continue;
        }
        if (SUCCEEDED(Build(shown, next))) return ReadStatus::Ok;
        // A picture that can't be converted or held leaves a gap, but the end has to be told.
        if (shown.span.isLast) return ReadStatus::End;
    }
}

// Key frames alone would begin somewhere before the place that was asked for. So its own picture comes first, and
// stands until the next key frame or the end.
ReadStatus FrameReader::ReadOwnPicture() {
    Shown own, key;
    do {
        if (ReadStatus status = ReadSpan(&own); status != ReadStatus::Ok) return status;
    } while (seek_.isNeighbour && own.span.start < seek_.time - kMillisecond);
    // Stays set until the own picture has been read, so an interrupted attempt begins again with
    // the next call.
    beginsWithOwn_ = false;
    bool hasKey = !own.span.isLast;
    int64_t end = own.span.end;    // of the film, where no key frame follows
    if (hasKey && FAILED(StartSpans({.time = own.span.end, .keysOnly = true}))) return ReadStatus::End;
    // The search may land on key frames before the own picture, which are passed over. With the
    // own picture at 10.00 to 10.04 s and key frames at 8 and 12 s, the one at 12 s is kept and
    // the own picture stands from 10 to 12 s. If none follows, it stands to the furthest end that
    // was seen and becomes the last.
    while (hasKey) {
        const ReadStatus status = ReadSpan(&key);
        if (status == ReadStatus::Interrupted) return status;
        hasKey = status == ReadStatus::Ok;
        if (hasKey) end = std::max(end, key.span.end);
        if (key.BeginsFrom(own.span.end)) break;
    }
    own.span.end = hasKey ? key.span.start : end;
    own.span.isLast = !hasKey;
    standing_ = std::move(own);
    if (hasKey) key_ = std::move(key);
    return ReadStatus::Ok;
}

// Cuts a long standing picture into frames of at most kLongestKeySpan; a rest of three and a half
// times that gives four. Only the first can come after a gap and only the final one can be the
// last, and each gets silence of its own length.
FrameReader::Shown FrameReader::TakeStanding() {
    Shown shown = *standing_;
    Span& rest = standing_->span;
    shown.span.end = std::min(rest.end, rest.start + kLongestKeySpan);
    shown.span.isLast = rest.isLast && shown.span.end == rest.end;
    if (Sound().HasSound()) shown.sound = Sound().Silence(shown.span.start, shown.span.end);
    rest.start = shown.span.end;
    rest.isAfterGap = false;
    if (rest.start == rest.end) standing_.reset();
    return shown;
}

HRESULT FrameReader::Build(Shown& shown, ReadyFrame* next) {
    uint32_t flags = 0;
    if (shown.span.isLast) flags |= eZFF_Last;
    if (seek_.isReverse) flags |= eZFF_Reverse;
    if (shown.span.isAfterGap) flags |= eZFF_SkippedFrame;
    if (demuxer_.IsNetwork()) flags |= eZFF_Net;
    // Tried with each frame until there is a start, because it needs the rate of a span.
    if (builder_.timecode.Start().empty() && !builder_.takesMpegTimecode)
        builder_.timecode.Set(demuxer_.Info()->timecode, spans_.FirstPicture(), av_q2d(shown.span.rate),
                              demuxer_.Info()->timecodeRate);
    builder_.hasOwnCaptions = !captions_.IsThere();
    // The captions are fed before the frame is built, so that those of its time are at hand.
    // Backwards none are fed.
    if (const double rate = av_q2d(shown.span.rate); !builder_.hasOwnCaptions && !seek_.isReverse)
        captions_.Feed(shown.span.start, shown.span.end, builder_.timecode.StartTime(rate), rate, builder_.captions);
    const HRESULT hr = builder_.Build(shown.span, Sound().Format(), shown.sound, flags, &next->frame);
    if (FAILED(hr)) return hr;
    if (const ChannelSides& sides = Sound().Sides(); sides.AreOf(Sound().Format().nChannels))
        WriteSides(sides, next->frame.Get());
    if (!shown.span.picture && spans_.AwaitsPictures()) SetMark(next->frame.Get(), kAwaitsPictureTag);
    bool hasCue = false;
    if (seek_.isReverse)
        TurnFields(next->frame.Get());
    else
        hasCue = AttachCues(shown.span, next->frame.Get());
    // Needs hasCue from above: a repeated picture that carries a cue or some sound is no mere
    // filler.
    next->isFiller = demuxer_.IsNetwork() && shown.span.isRepeat && !shown.isHeard && !hasCue;
    next->start = shown.span.start;
    next->end = shown.span.end;
    next->isOld = next->isFiller || shown.span.isOld;
    next->isLast = shown.span.isLast;
    return S_OK;
}

bool FrameReader::AttachCues(const Span& span, IUnknown* frame) {
    MediaPacket packet;
    for (int streamIndex : spans_.Cues()) {
        if (!demuxer_.TakeDue(streamIndex, spans_.Origin() + span.end, &packet)) continue;
        // The size includes the closing zero, 29 for 20 bytes; c_str() below ends the text there.
        std::string text(AV_BASE64_SIZE(packet.packet->size), 0);
        av_base64_encode(text.data(), static_cast<int>(text.size()), packet.packet->data, packet.packet->size);
        if (auto data = QueryFor<IZFSideData>(frame)) data->ZFStrSet(u"SCTE-35", ToUtf16(text.c_str()).c_str());
        return true;    // one for each frame; the next takes the others
    }
    return false;
}

// ---- Backwards ----

size_t FrameReader::SegmentFrames(const Span& span) const {
    if (!span.picture) return 100;
    const AVFrame& picture = *span.picture;
    const int bytes = av_image_get_buffer_size(AVPixelFormat(picture.format), picture.width, picture.height, 64);
    // A 1920 x 1080 picture in 8-bit 4:2:0 takes 3,110,400 bytes, so 64 fit. Larger ones still get
    // 4. A size that FFmpeg can't tell is negative, counts as 1 and gives 100.
    return std::clamp<size_t>(kSegmentBytes / std::max(bytes, 1), 4, 100);
}

// A key frame stands until the one before it is reached, which may lie outside the range that plays. So of what is read
// for one only its own time shows it, and the rest the picture that came last.
void FrameReader::StandBackwards(Shown* shown) {
    // With 40 ms frames, a key frame read as 8 to 12 s is split: the standing picture is given out
    // for 8.04 to 12 s, and the key frame goes back into the segment for 8 to 8.04 s. It comes
    // next, is short enough to pass whole, and then stands itself. A repeat has no time of its
    // own, so the standing picture takes all of it.
    const Span& span = shown->span;
    const int64_t ownEnd = span.isRepeat ? span.start : span.start + frameDuration_;
    if (standing_ && span.end > ownEnd + kMillisecond) {
        standing_->span.start = ownEnd;
        standing_->span.end = span.end;
        if (!span.isRepeat) {
            segment_.push_back(*shown);
            segment_.back().span.end = ownEnd;
        }
        *shown = *standing_;
    }
    // `span` refers to *shown, so after the exchange above these are the times of the standing
    // picture.
    if (Sound().HasSound()) shown->sound = Sound().Silence(span.start, span.end);
    standing_ = *shown;
}

// Decodes the stretch before the last one. Of a long way from the key frame only the end is kept.
ReadStatus FrameReader::FillSegment() {
    if (before_ <= 0) return ReadStatus::End;
    // A position far behind the end would otherwise be searched for in empty stretches.
    const int64_t end = std::min(before_, spans_.KnownEnd());
    if (std::exchange(beginsWithOwn_, false)) {
        Shown own;
        if (FAILED(StartSpans({.time = std::min(end, before_ - kEarly - 1), .lead = seek_.lead})))
            return ReadStatus::End;
        const ReadStatus status = ReadSpan(&own);
        if (status == ReadStatus::Interrupted) return status;
        if (status == ReadStatus::Ok && !seek_.isNeighbour) {
            // The next segment ends where this picture starts, so it isn't given out twice.
            before_ = latestEnd_ = own.span.start;
            segment_.push_back(std::move(own));
            return status;
        }
        // Beside an edge the picture isn't given out by itself: StandBackwards shows it for the
        // time behind the first key frame.
        if (status == ReadStatus::Ok) standing_ = std::move(own);
    }
    const size_t frames = spans_.DecodesEachAlone() ? kFramesAtOnce : mostFrames_;
    // At first 25 frames of 40 ms make 1 s, which is less than kSegment and so sets the length.
    // Both numbers follow the spans as they are read.
    const int64_t room = static_cast<int64_t>(frames) * frameDuration_;
    for (int64_t length = seek_.keysOnly ? kKeySegment : std::min(kSegment, room);; length *= 2) {
        const int64_t from = std::max<int64_t>(0, end - length);
        if (FAILED(StartSpans({.time = from, .lead = seek_.lead, .keysOnly = seek_.keysOnly}))) return ReadStatus::End;
        for (;;) {
            Shown shown;
            const ReadStatus status = ReadSpan(&shown);
            if (status == ReadStatus::Interrupted) return status;
            if (status == ReadStatus::End || shown.span.start >= before_) break;
            mostFrames_ = SegmentFrames(shown.span);
            frameDuration_ = av_rescale(kSecond, shown.span.rate.den, shown.span.rate.num);
            const bool isLast = shown.span.isLast;
            segment_.push_back(std::move(shown));
            // The earliest frames go, not the ones next to what was shown. They aren't lost:
            // before_ is set to the first one kept, and the next segment reads them again.
            if (segment_.size() > mostFrames_) segment_.pop_front();
            if (isLast) break;
        }
        if (!segment_.empty()) break;
        if (from == 0) return ReadStatus::End;
    }
    before_ = latestEnd_ = segment_.front().span.start;
    return ReadStatus::Ok;
}

}    // namespace nolvaret
