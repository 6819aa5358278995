#include "family/decoder/Playback.h"

#include <algorithm>
#include <chrono>

#include "family/decoder/MediaResults.h"
#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Timecode.h"
#include "packer/Passage.h"
#include "platform/system/ComCall.h"
#include "platform/system/PlainNumbers.h"
#include "platform/system/WorkPool.h"

namespace nolvaret {
namespace {

// Finished frames ahead of delivery, also while an item waits for its turn: with fewer, lists that switch at the same
// moment come late. Backwards they have to last until the stretch before is decoded.
constexpr size_t kFramesAhead = 4;
constexpr int64_t kReverseBytes = 64 << 20;
constexpr std::chrono::milliseconds kUnseenLook{20};    // for what a stream has sent meanwhile
// ms; threads that hang in the system are left behind, since an operator waits for the close.
constexpr uint32_t kThreadsEnd = 150;
constexpr std::chrono::milliseconds kAnswerWait{100};    // a client may keep the frame
// Positions that come for so long are a wheel that turns. Its pictures aren't awaited on a way that takes longer.
constexpr std::chrono::milliseconds kTurnsFrom{200}, kLongestWay{2000}, kOvertakenWait{300};

// For a part of a silent frame, without the flags that belong to another one.
void SetSpan(const ReadyFrame& part, uint32_t clear) {
    Z_TIME time{};
    Z_AV_PROPS props{};
    part.frame->FrameTimeGet(&time);
    part.frame->FrameAVPropsGet(&props);
    const double rate = props.vidProps.dblRate;
    if (IsValidTimecode(time.tcFrame) && rate > 0) {
        const int64_t moved = RoundToInt64(ToSeconds(part.start - time.rtStartTime) * rate);
        const Z_TIMECODE before = time.tcFrame;
        time.tcFrame =
            FpsTimeToTimecode(TimecodeToFrames(before, rate) + moved, rate, before.eTCFlags & eZTCF_DropFrame);
        time.tcFrame.nHours %= 24;
        time.tcFrame.eTCFlags |= before.eTCFlags & eZTCF_SrcTC;
    }
    time.rtStartTime = part.start;
    time.rtEndTime = part.end;
    time.eFFlags &= ~clear;
    part.frame->FrameTimeSet(&time);
    const int64_t sound = AudioPropsTimeToBytes(&props.audProps, part.end - part.start);
    part.frame->FrameAudioSet_I(static_cast<int32_t>(sound), nullptr);
}

}    // namespace

Playback::Playback(std::unique_ptr<MediaSource> source, std::shared_ptr<ReaderOptions> options,
                   std::shared_ptr<FrameOutput> output, bool awaitsSuccessor)
    : options_(std::move(options)),
      output_(std::move(output)),
      source_(std::move(source)),
      awaitsSuccessor_(awaitsSuccessor),
      live_(options_),
      place_(options_) {}

// ---- Opening and closing ----

HRESULT Playback::Start() {
    std::shared_ptr<Playback> self = shared_from_this();
    const HRESULT hr = decoding_.Start("media decode", [self](ThreadControl&) { self->Decode(); });
    if (FAILED(hr) || !output_) return hr;
    return delivering_.Start("media deliver", [self](ThreadControl&) { self->Deliver(); });
}

HRESULT Playback::Open(Deadline deadline) {
    if (HRESULT hr = Start(); FAILED(hr)) return hr;
    Hold hold(lock_);
    while (!opened_ && !closing_)
        if (wake_.wait_until(hold, deadline) == std::cv_status::timeout) break;
    return closing_ ? E_ABORT : opened_ ? *opened_ : Z_E_TIMEOUT;
}

void Playback::Close() {
    source_->Stop();
    Hold hold(lock_);
    closing_ = true;
    ready_.clear();    // now, so that a server gets their pictures back
    wake_.notify_all();
}

void Playback::WaitClosed() {
    for (auto* thread : {&delivering_, &decoding_}) thread->Stop(kThreadsEnd);
}

// ---- Decoding ----

void Playback::Decode() {
    const PlainNumbers numbers;
    if (const HRESULT hr = ComCall([&] { return source_->Open(); }); SUCCEEDED(hr)) {
        for (Steering steering; TakeSteering(&steering);)
            ComCall([&] {    // a frame for which there is no room in memory is left out
                DecodeNext(steering);
                return S_OK;
            });
    } else {
        Hold hold(lock_);
        opened_ = hr;
        wake_.notify_all();
    }
    source_->Close();
}

bool Playback::TakeSteering(Steering* steering) {
    Hold hold(lock_);
    // A film changes its streams along with its place.
    const auto mayChoose = [&]() REQUIRES(lock_) { return chooseStreams_ && (seek_ || source_->IsNetwork()); };
    while (!closing_ && !seek_ && !mayChoose() && (IsExhausted() || ready_.size() >= Room())) {
        if (put_ != Put::Held)
            wake_.wait(hold);
        else if (!DropFrame())    // the delivering thread stands in the pause
            wake_.wait_for(hold, kUnseenLook);
    }
    if (closing_) return false;
    const bool choosesStreams = mayChoose();
    if (choosesStreams) chooseStreams_ = false;
    *steering = {std::exchange(seek_, std::nullopt), choosesStreams, ready_.size() + 1 < Room()};
    source_->Interrupt(false);
    return true;
}

void Playback::DecodeNext(const Steering& steering) {
    ReadyFrame next;
    ReadStatus status = ReadStatus::NoMemory;
    ComCall([&] {
        status = source_->Next(steering, &next);
        return S_OK;
    });

    const bool isBroken = status == ReadStatus::End && source_->IsBroken();
    Hold hold(lock_);
    if (seek_ || closing_) return;    // a seek has made it stale
    if (status == ReadStatus::Ok) {
        if (std::exchange(startsStretch_, false)) SetFlags(next.frame.Get(), eZFF_Break);
        end_ = next.isLast ? End::Reached : End::Ahead;
        if (!opened_) next.frame->FrameAVPropsGet(&format_);
        if (!opened_) place_.Open(format_.vidProps);
        ready_.push_back(std::move(next));
        if (!IsLost(source_->Status())) suppliedAt_ = std::chrono::steady_clock::now();
    }
    lastRead_ = status;
    // Also when memory runs out: then the next item may do better.
    const bool ends = status == ReadStatus::End || status == ReadStatus::Unreadable || status == ReadStatus::NoMemory;
    if (ends && !HasEnded()) end_ = isBroken && awaitsSuccessor_ ? End::LeftToSuccessor : End::Reached;
    if (!opened_ && isBroken) opened_ = Z_E_PEER_FAILED;
    if (!opened_ && status == ReadStatus::NoMemory) opened_ = E_OUTOFMEMORY;
    if (!opened_ && status != ReadStatus::Interrupted) opened_ = ready_.empty() ? MEDIA_E_NOT_PLAYABLE : S_OK;
    wake_.notify_all();
    if (isBuffered_ || status == ReadStatus::Interrupted) return;

    const double wait = source_->IsNetwork() ? options_->netBufferMin.Get() : options_->fileBufferMin.Get();
    hold.unlock();
    if (wait > 0) source_->WaitForBuffer(ToRefTime(wait));
    hold.lock();
    isBuffered_ = true;
    wake_.notify_all();
}

size_t Playback::Room() {
    if (!output_) return 1;
    const int64_t frameBytes = std::abs(int64_t{format_.vidProps.nRowBytes} * format_.vidProps.nHeight);
    if (!place_.IsReverse() || frameBytes == 0) return kFramesAhead;
    return std::clamp<size_t>(kReverseBytes / frameBytes, kFramesAhead, 50);
}

void Playback::ReadFrom(const SeekTarget& target) {
    seek_ = target;
    ready_.clear();
    end_ = End::Ahead;
    startsStretch_ = true;
    source_->Interrupt(true);
    wake_.notify_all();
}

// The next frame to be delivered begins a stretch.
void Playback::MarkBreak() {
    if (ready_.empty())
        startsStretch_ = true;
    else
        SetFlags(ready_.front().frame.Get(), eZFF_Break);
}

// ---- Rate and position ----

void Playback::SetRate(double rate) {
    {
        Hold hold(lock_);
        if (!place_.SetRate(rate) || source_->IsNetwork()) return;
        // The delivery thread turns round: only it knows which frame was the last to be taken.
        place_.RequestTurn();
        rest_.WakeUp();
        if (!positioning_) ReadFrom(place_.TurnAhead());
        wake_.notify_all();
    }
    if (output_) output_->EndWaits();
}

void Playback::SetPosition(double seconds, double lead) {
    {
        Hold hold(lock_);
        position_ = Position{seconds, lead};
        pending_ = seconds;
        rest_.WakeUp();
        wake_.notify_all();
        if (std::exchange(positioning_, true)) return;
    }
    // Now, not with the flush: a receiver that connects in between would show a frame from before the seek.
    if (output_) output_->Recall();
    QueueWork([self = shared_from_this()] { self->ServePositions(); });
}

// Coalesces seeks: one flush unblocks the put and covers all seeks until the first new frame is decoded. It lasts until
// that put is back: one that had only just taken its frame would else show it after the seek. And no longer, since
// receivers send nothing in a flush, and the new frame may take seconds.
// While a wheel turns in a pause, each seek is finished and its picture shown before the newest position is served: the
// way from a key frame may take longer than the wheel needs for its next position.
void Playback::ServePositions() {
    const Deadline turnsFrom = std::chrono::steady_clock::now() + kTurnsFrom;
    bool follows = !source_->IsNetwork();
    for (;;) {
        if (output_) output_->PutFlush(true);
        bool isFlushing = true;
        {
            Hold hold(lock_);
            while (position_ && !closing_) {
                const Position wanted = *std::exchange(position_, std::nullopt);
                const SeekTarget seek = place_.TargetAt(wanted.seconds, wanted.lead);
                if (source_->IsNetwork() && !HasEnded())
                    MarkBreak();    // a live stream can't seek
                else if (!SkipTo(seek))
                    ReadFrom(place_.GoTo(seek));
                const Deadline begun = std::chrono::steady_clock::now();
                const auto givesWay = [&]() REQUIRES(lock_) {
                    const bool isFinished = follows && put_ == Put::None && begun >= turnsFrom;
                    return position_ && !(isFinished && std::chrono::steady_clock::now() < begun + kLongestWay);
                };
                while (!closing_ && !givesWay() && (put_ != Put::None || (ready_.empty() && !IsExhausted()))) {
                    if (put_ != Put::None || !std::exchange(isFlushing, false)) {
                        wake_.wait_for(hold, kAnswerWait);
                        continue;
                    }
                    hold.unlock();
                    if (output_) output_->PutFlush(false);
                    hold.lock();
                }
                if (!givesWay()) break;
            }
        }
        if (isFlushing && output_) output_->PutFlush(false);
        Hold hold(lock_);
        if (position_ && !closing_) {
            if (std::chrono::steady_clock::now() >= turnsFrom) follows = follows && ShowOvertaken(hold);
            continue;
        }
        positioning_ = false;
        return wake_.notify_all();
    }
}

bool Playback::ShowOvertaken(Hold& hold) {
    if (ready_.empty()) return true;
    const Deadline limit = std::chrono::steady_clock::now() + kOvertakenWait;
    showsOvertaken_ = true;
    wake_.notify_all();
    while (!closing_ && (showsOvertaken_ ? CanDeliver() : put_ == Put::Goes))
        if (wake_.wait_until(hold, limit) == std::cv_status::timeout) break;
    showsOvertaken_ = false;
    rest_.WakeUp();    // its refusal is no rest for the next one
    return put_ == Put::Held;
}

// A seek to a frame that is decoded already, as the seek to 0 after every opening, only drops the frames before it.
bool Playback::SkipTo(const SeekTarget& seek) {
    if (seek_ || !place_.MaySkip(seek)) return false;
    auto found = std::find_if(ready_.begin(), ready_.end(), [&](const ReadyFrame& frame) {
        return frame.start <= seek.time + kEarly && seek.time + kEarly < frame.end;
    });
    if (found == ready_.end()) return false;
    ready_.erase(ready_.begin(), found);
    MarkBreak();
    place_.SkipTo(seek);
    if (end_ == End::Told) end_ = End::Reached;
    return true;
}

void Playback::ChooseStreams() {
    Hold hold(lock_);
    chooseStreams_ = true;
    if (source_->IsNetwork()) {
        source_->Interrupt(true);
    } else {
        place_.RequestTurn();    // the frames read ahead have the old streams
        rest_.WakeUp();
    }
    wake_.notify_all();
}

HRESULT Playback::Grab(double seconds, Deadline deadline, IZFrame** frame) {
    ComPtr<IZFFrame_I> found, clone;
    {
        Hold hold(lock_);
        const SeekTarget seek = place_.TargetAt(seconds, 0);
        if (!SkipTo(seek)) ReadFrom(place_.GoTo(seek));
        while (!closing_ && ready_.empty() && !IsExhausted())
            if (wake_.wait_until(hold, deadline) == std::cv_status::timeout) return Z_E_TIMEOUT;
        if (closing_) return E_ABORT;
        if (ready_.empty() && lastRead_ == ReadStatus::NoMemory) return E_OUTOFMEMORY;
        if (ready_.empty()) return source_->IsBroken() ? Z_E_PEER_GONE : FILE_E_NO_VIDEO;
        found = ready_.front().frame;
    }
    // The next grab may give the same one.
    const HRESULT hr = CloneFrame(found.Get(), clone.Put(), eZFC_Reference);
    *frame = clone.Detach();
    return hr;
}

// ---- Delivery ----

bool Playback::Play(bool play) {
    {
        Hold hold(lock_);
        const bool changes = play != std::exchange(playing_, play);
        hasBegun_ |= play;
        if (play) rest_.WakeUp();
        if (play) ReadAgain();
        wake_.notify_all();
        if (play) return changes;
    }
    if (output_) output_->EndWaits();
    return true;
}

// The disk may be well again.
void Playback::ReadAgain() {
    if (std::exchange(lastRead_, ReadStatus::Ok) == ReadStatus::Unreadable && !positioning_) place_.RequestTurn();
}

void Playback::SetConnected(bool connected) {
    Hold hold(lock_);
    hasReceiver_ = connected;
    if (connected) rest_.WakeUp();
    if (connected) ReadAgain();
    wake_.notify_all();
}

bool Playback::CanDeliver() {
    return playing_ && (!positioning_ || showsOvertaken_) && isBuffered_ && hasReceiver_ && !rest_.Lasts();
}

// A live stream without a receiver, or stopped where another target interrupts it, or behind the end of its range, or
// behind a picture that a pause holds.
bool Playback::RunsUnseen() {
    return hasBegun_ && (put_ == Put::Held || !playing_ || !hasReceiver_ || rest_.Lasts()) && source_->IsNetwork();
}

// The oldest frame of such a stream goes when its time is over.
bool Playback::DropFrame() {
    if (!RunsUnseen()) live_.BeSeen();
    if (!RunsUnseen() || !isBuffered_ || ready_.empty()) return false;
    if (!live_.Passes(ready_, source_->Status(), put_ == Put::Held, std::chrono::steady_clock::now())) return false;
    ready_.pop_front();
    MarkBreak();
    wake_.notify_all();
    return true;
}

// A stream on air has sent nothing for so long that all frames are used up, or a recording plays faster than it grows.
bool Playback::IsStarving() {
    return ready_.empty() && place_.IsShown() && CanDeliver() && !IsExhausted() &&
           (source_->IsNetwork() || source_->Status().grows);
}

bool Playback::TakeNext(Delivery* next) {
    Hold hold(lock_);
    for (;;) {
        if (closing_) return false;
        if (place_.MustTurn() && !positioning_) ReadFrom(place_.Turn());
        if (DropFrame()) continue;
        live_.CountSilence(IsStarving(), ready_, std::chrono::steady_clock::now());
        if (CanDeliver() && (!ready_.empty() || end_ == End::Reached)) {
            if (ready_.empty() || !source_->IsNetwork() || !live_.SkipsFiller(ready_.front())) break;
            ready_.pop_front();
            wake_.notify_all();
            continue;
        }
        if (RunsUnseen())
            wake_.wait_for(hold, kUnseenLook);
        else
            wake_.wait(hold);
    }
    rest_.End();
    put_ = Put::Goes;
    *next = {{}, false, rest_.Moment(), place_.Stretch()};
    next->isOvertaken = std::exchange(showsOvertaken_, false);
    if (ready_.empty()) return true;
    if (source_->IsNetwork()) {
        next->frame = live_.Take(ready_, source_->Status(), &next->isRepeat);
    } else {
        if (place_.ReadsKeysOnly()) {
            next->highSpeed = place_.Rate();
            next->frame = TakeAtHighSpeed();
        } else {
            next->frame = std::move(ready_.front());
            ready_.pop_front();
        }
        place_.Put(next->frame);
    }
    wake_.notify_all();
    return true;
}

void Playback::Deliver() {
    struct Ahead final : Passage {
        explicit Ahead(Playback& playback) : playback(playback) {}
        bool HasNext() override { return playback.HasNext(); }
        bool HasNewLook() override {
            {
                Hold hold(playback.lock_);
                if (!playback.AwaitsExactPicture() || playback.ready_.empty()) return false;
            }
            playback.output_->EndWaits();
            return true;
        }
        bool AwaitsLook() override {
            Hold hold(playback.lock_);
            return playback.AwaitsExactPicture();
        }
        void OnShown() override {
            Hold hold(playback.lock_);
            playback.place_.Show();
        }
        void OnHeldBefore(int64_t distance, int64_t length) override {
            Hold hold(playback.lock_);
            playback.place_.HoldBefore(distance, length);
        }
        bool MayFollow() override {
            {
                Hold hold(playback.lock_);
                if (playback.place_.Follows(stretch)) return true;
            }
            playback.output_->EndWaits();
            return false;
        }
        void OnHeld() override {
            Hold hold(playback.lock_);
            playback.ReadFrom(playback.place_.Hold());
            playback.put_ = Put::Held;
            playback.wake_.notify_all();
        }
        void OnStep() override {
            Hold hold(playback.lock_);
            playback.ReadFrom(playback.place_.Step(playback.positioning_ || playback.closing_));
        }
        bool IsOvertaken() override { return isOvertaken; }
        double ReadAtHighSpeed() override { return highSpeed; }
        Playback& playback;
        double highSpeed = 0;
        bool isOvertaken = false;
        uint64_t stretch = 0;
    } passed(*this);
    for (;;) {
        Delivery next;
        if (!TakeNext(&next)) return;
        passed.highSpeed = next.highSpeed;
        passed.isOvertaken = next.isOvertaken;
        passed.stretch = next.stretch;
        if (IZFFrame_I* frame = next.frame.frame.Get()) {
            Answered(next, ComCall([&] { return output_->PutFrame(frame); }));
        } else {
            AnsweredEnd(next, ComCall([&] { return output_->PutEnd(); }));
        }
    }
}

// A key frame stands for up to a second of the film. It is delivered in parts that last for one frame each at this
// rate: a pause or another rate takes effect behind the one that is on air, and so before the film is over.
ReadyFrame Playback::TakeAtHighSpeed() {
    ReadyFrame& rest = ready_.front();
    Z_AV_PROPS props{};
    rest.frame->FrameAVPropsGet(&props);
    const double frame = FrameDurationFromRate(props.vidProps.dblRate, 40 * kMillisecond);
    const auto length = static_cast<int64_t>(frame * std::abs(place_.Rate()));
    ReadyFrame part{{}, rest.start, rest.end};
    if (rest.end - rest.start < 2 * length || FAILED(CloneFrame(rest.frame.Get(), part.frame.Put(), eZFC_Reference))) {
        part = std::move(rest);
        ready_.pop_front();
        return part;
    }
    if (place_.IsReverse())
        part.start = rest.end = rest.end - length;
    else
        part.end = rest.start = rest.start + length;
    SetSpan(part, eZFF_Last);
    SetSpan(rest, eZFF_Break | eZFF_SkippedFrame);
    RemoveCaptionsAndCues(rest.frame.Get());
    return part;
}

void Playback::EndPut() {
    put_ = Put::None;
    wake_.notify_all();
}

void Playback::Answered(Delivery& delivery, HRESULT hr) {
    ReadyFrame& frame = delivery.frame;
    const Answer answer = UnderstandAnswer(hr, frame.isLast);
    Hold hold(lock_);
    EndPut();
    const auto [outcome, target] = place_.TakeBack(frame, delivery.stretch, answer);
    ReadFrom(target);
    if (outcome == FilmPlace::Outcome::ComesAgain) {
        if (std::exchange(frame.isLast, false)) SetFlags(frame.frame.Get(), 0, eZFF_Last);    // not in this direction
        ready_.push_front(std::move(frame));
    }
    if (outcome == FilmPlace::Outcome::HasBeenSeen && !positioning_) pending_.reset();
    if (outcome != FilmPlace::Outcome::Counts || closing_) return;
    if (answer == Answer::HandledEnd && frame.isLast) end_ = End::Told;
    if (answer == Answer::HandledEnd || answer == Answer::NotTaken) rest_.Begin(delivery.moment);
    if (answer != Answer::NotTaken && !positioning_) pending_.reset();
    restsAtEnd_ = hr == OUTPUT_E_HANDLED;
    if (answer == Answer::NotTaken) live_.PutBack(ready_, std::move(frame), delivery.isRepeat);
    if (answer != Answer::Lost) return;
    // A receiver that fails at once would race through the film: wait for the frame's own duration.
    const auto until = std::chrono::steady_clock::now() + ToDuration(frame.end - frame.start);
    while (!closing_ && delivery.stretch == place_.Stretch() &&
           wake_.wait_until(hold, until) != std::cv_status::timeout) {
    }
}

void Playback::AnsweredEnd(const Delivery& delivery, HRESULT hr) {
    Hold hold(lock_);
    EndPut();
    if (delivery.stretch != place_.Stretch()) return;
    if (hr == E_OUTOFMEMORY)    // told again: nothing else leads on to the next item
        wake_.wait_for(hold, std::chrono::milliseconds(10));
    else if (UnderstandAnswer(hr, true) == Answer::NotTaken)
        rest_.Begin(delivery.moment);
    else
        end_ = End::Told;
}

// ---- For the watch-dog ----

std::optional<double> Playback::PendingPosition() {
    Hold hold(lock_);
    return pending_;
}

// The answer to a frame that is out tells whether that was shown.
double Playback::NextPosition() {
    const Deadline limit = std::chrono::steady_clock::now() + kAnswerWait;
    Hold hold(lock_);
    while (put_ != Put::None && !closing_ && wake_.wait_until(hold, limit) != std::cv_status::timeout) {
    }
    return pending_ ? *pending_ : place_.NextPosition();
}

bool Playback::IsAtEnd() {
    Hold hold(lock_);
    return (HasEnded() && !place_.MustTurn()) || (restsAtEnd_ && rest_.Lasts());
}

void Playback::EndStream() {
    Hold hold(lock_);
    ready_.clear();
    pending_.reset();
    if (!HasEnded()) end_ = End::Reached;
    rest_.WakeUp();
    wake_.notify_all();
}

// ---- What was opened ----

Z_AV_PROPS Playback::Format() {
    Hold hold(lock_);
    return format_;
}

bool Playback::HasNext() {
    Hold hold(lock_);
    return place_.MustTurn() || positioning_ || closing_ || !ready_.empty() || IsExhausted();
}

bool Playback::AwaitsExactPicture() {
    if (place_.MustTurn() || positioning_ || closing_) return false;
    ReadFrom(place_.FindExact());
    return place_.AwaitsExact() && !(ready_.empty() && IsExhausted());
}

int Playback::FramesWaiting() {
    Hold hold(lock_);
    return positioning_ || !isBuffered_ ? 0 : static_cast<int>(ready_.size());
}

int64_t Playback::Starves() {
    Hold hold(lock_);
    return IsStarving() ? (std::chrono::steady_clock::now() - suppliedAt_) / ToDuration(1) : 0;
}

}    // namespace nolvaret
