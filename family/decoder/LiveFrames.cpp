#include "family/decoder/LiveFrames.h"

#include <algorithm>

#include "audio/Splice.h"
#include "foundation/FrameRuntime.h"
#include "packer/ReaderHost.h"

namespace nolvaret {
namespace {

// The frame comes where `expected` was to follow: its sound begins as that does, and goes over into its own. Null: that
// isn't there yet, and the frame comes behind itself.
void SpliceIn(IZFFrame_I* frame, IZFFrame_I* expected) {
    ZAudioBuffer2 sound;
    const auto put = [&](IZFFrame_I* from) {
        Z_AV_PROPS props{};
        int32_t bytes = 0;
        uint8_t* samples = nullptr;
        from->FrameAllGet_I(nullptr, &props, &bytes, &samples, nullptr, nullptr);
        sound.PutInterleaved(&props.audProps, samples, bytes, false, true);
        return samples;
    };
    Z_AV_PROPS own{};
    frame->FrameAVPropsGet(&own);
    sound.SetFormat(&own.audProps);
    put(expected ? expected : frame);
    if (!expected) {
        const int32_t heard = sound.GetLengthSamples();
        ExtendSound(sound, 0, SoundEnd::FadeSamples(sound.Format()));
        sound.Remove(heard);
    }
    const int32_t begin = sound.GetLengthSamples();
    uint8_t* const samples = put(frame);
    SpliceSound(sound, 0, begin);
    sound.Remove(begin);
    sound.ReadSamples(nullptr, samples);
}

Z_TIME TimeOf(const ReadyFrame& frame) {
    Z_TIME time{};
    frame.frame->FrameTimeGet(&time);
    return time;
}

// The first frame of a stretch or behind a gap says so.
bool TellsBreak(const ReadyFrame& frame) { return TimeOf(frame).eFFlags & (eZFF_Break | eZFF_SkippedFrame); }

}    // namespace

bool IsLost(const MediaStatus& status) {
    const auto signal = static_cast<StreamSignal>(status.signal);
    return signal == StreamSignal::Lost || signal == StreamSignal::Connecting;
}

void SetFlags(IZFFrame_I* frame, uint32_t set, uint32_t clear) {
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    time.eFFlags = (time.eFFlags & ~clear) | set;
    frame->FrameTimeSet(&time);
}

void LiveFrames::CountSilence(bool isStarving, const Ready& ready, Time now) {
    if (isStarving) {
        if (!starvesSince_) starvesSince_ = now;
        return;
    }
    if (starvesSince_ && !ready.empty()) silence_.Waited((now - *starvesSince_) / ToDuration(1));
    starvesSince_.reset();
}

bool LiveFrames::SkipsFiller(const ReadyFrame& next) {
    const int64_t length = next.end - next.start;
    const bool isFiller = next.isFiller && !next.isLast && !TellsBreak(next);
    if (!silence_.Covers(isFiller, length)) return false;
    shift_ -= length;
    return true;
}

ReadyFrame LiveFrames::Take(Ready& ready, const MediaStatus& status, bool* isRepeat) {
    const int64_t least = ToRefTime(options_->netBufferMin.Get()), most = ToRefTime(options_->netBufferMax.Get());
    LivePace::Step step = LivePace::Step::Go;
    if (status.isUnstoppable && options_->netRateControl.Get() && !ready.front().isLast)
        step = pace_.Next(ready.front().start, status.buffered, least, most);
    if (std::exchange(ready.front().comesAgain, false))
        SpliceIn(ready.front().frame.Get(), ready.size() > 1 ? ready[1].frame.Get() : nullptr);
    // One that tells a break stays at its time, and the one behind it goes.
    const bool tells = TellsBreak(ready.front());
    if (step == LivePace::Step::Skip && ready.size() > 1u + tells) {
        const auto gone = ready.begin() + tells;
        const int64_t length = gone->end - gone->start;
        SpliceIn(gone[1].frame.Get(), gone->frame.Get());
        ready.erase(gone);
        shift_ -= length;
        if (tells) ready.front().start += length, ready.front().end += length;
    }
    ReadyFrame& frame = ready.front();
    Z_TIME time = TimeOf(frame);
    time.rtStartTime = frame.start + shift_;
    time.rtEndTime = frame.end + shift_;
    frame.frame->FrameTimeSet(&time);
    ReadyFrame next = frame;
    *isRepeat =
        step == LivePace::Step::Repeat && SUCCEEDED(CloneFrame(next.frame.Get(), frame.frame.Put(), eZFC_Reference));
    if (*isRepeat) {
        frame.comesAgain = true;
        SetFlags(frame.frame.Get(), 0, eZFF_Break);
        shift_ += frame.end - frame.start;
    } else {
        ready.pop_front();
    }
    return next;
}

void LiveFrames::PutBack(Ready& ready, ReadyFrame frame, bool isRepeat) {
    if (isRepeat) shift_ -= frame.end - frame.start;
    if (!ready.empty() && ready.front().comesAgain) ready.pop_front();
    ready.push_front(std::move(frame));
}

// The oldest frames go, so that the picture stays current. A feed of segments begins some of them behind its sender,
// and has to stay there, since the next one may be long in coming: its frames pass as they would on air. So do those of
// a pause, while more are sent. Once it sends again behind a silence, what came before and stood in it goes at once.
// Behind the rest of one that is lost it connects anew.
bool LiveFrames::Passes(const Ready& ready, const MediaStatus& status, bool isHeld, Time now) {
    const auto signal = static_cast<StreamSignal>(status.signal);
    const bool isLost = IsLost(status);
    const bool canStand = signal == StreamSignal::Ahead || signal == StreamSignal::Whole;
    if (canStand || (isHeld && !isLost && signal != StreamSignal::Good)) return false;
    if (!status.bringsSegments) {
        const bool hasNewer = ready.size() > 1 && status.buffered > 0;    // else it may be one of slides
        if (hasNewer && std::ranges::any_of(ready, &ReadyFrame::isOld)) return true;
        if (!isHeld) return isLost || status.buffered >= ToRefTime(options_->netBufferMin.Get());
    }
    if (!passedAt_) passedAt_ = now;
    const auto end = *passedAt_ + ToDuration(ready.front().end - ready.front().start);
    if (now < end) return false;
    passedAt_ = std::max<Time>(end, now - std::chrono::seconds(1));
    return true;
}

}    // namespace nolvaret
