#include "output/OutputFeeder.h"

#include <algorithm>
#include <utility>

#include "formats/FrameDuration.h"
#include "formats/VideoFormats.h"
#include "foundation/Clock.h"
#include "foundation/DataTag.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "output/FrameTimes.h"
#include "packer/IZPackerImpl.h"
#include "platform/system/ComCall.h"
#include "proptree/PropertyTree.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;
using namespace frame_times;

// The longest wait for a pacing thread that is inside a client's callback, which may in turn wait for the caller.
constexpr auto kCallbackWait = 1s;

int64_t Now() { return std::chrono::nanoseconds(OutputFeeder::Clock::now().time_since_epoch()).count() / 100; }
OutputFeeder::Clock::time_point ToPoint(int64_t time) {
    return OutputFeeder::Clock::time_point(std::chrono::nanoseconds(time * 100));
}

int64_t FrameDuration(const AVConvertContext& next) {
    return FpsToFrameDuration(next.picture.format.dblRate, kFallbackDuration);
}

}    // namespace

void FilmMarks::Attach(IZFFrame_I* frame) const {
    if (time) frame->FrameDataSet(kSourceTimeTag, sizeof *time, &*time);
    SetMark(frame, kAtSpeedTag, isAtSpeed);
    SetMark(frame, kStandsInTag, standsIn);
    SetMark(frame, kNewsTag, isNews);
    if (nestedShift) SideDataSet(frame, kNestedShift, nestedShift.value);
}

// ---- Start and stop ----

bool OutputFeeder::ActiveFrcStart(Mode* mode) {
    const bool wantsThread = *mode != Direct;
    {
        Hold hold(lock_);
        if (run_ && run_->wantsThread == wantsThread) {
            if (run_->thread == Run::NoThread) *mode = Direct;
            run_->mode = *mode;
            return false;
        }
    }
    WaitShown();    // else the last frame would leave its sound to the next one
    Stop();
    auto run = std::make_shared<Run>(*mode);
    const ComPtr<IZLink_I> link = wantsThread ? QueryFor<IZLink_I>(owner_->Identity()) : nullptr;
    Hold hold(lock_);
    if (!link || FAILED(StartThread(run, link))) *mode = Direct;
    run->mode = *mode;
    run_ = run;
    return true;
}

HRESULT OutputFeeder::StartThread(const std::shared_ptr<Run>& run, const ComPtr<IZLink_I>& link) {
    HRESULT hr = run->worker.Start(
        "pacing", [self = shared_from_this(), run, link](ThreadControl&) { self->ActiveFrcThread(*run, *link); });
    if (SUCCEEDED(hr)) run->thread = Run::Prepares;
    return hr;
}

bool OutputFeeder::Stop() {
    std::shared_ptr<Run> run;
    AVConvertContext old;
    bool runs;
    {
        Hold hold(lock_);
        if (!run_) return false;
        run = std::exchange(run_, nullptr);
        std::swap(old, next_);
        Drop();
        flushing_ = false;
        wake_.notify_all();
        const auto deadline = Clock::now() + kCallbackWait;
        while ((runs = run->thread == Run::Prepares || run->thread == Run::InOutputFrame) &&
               run->id != std::this_thread::get_id()) {
            if (run->thread == Run::Prepares)
                wake_.wait(hold);
            else if (stopping_ || wake_.wait_until(hold, deadline) == std::cv_status::timeout)
                break;
        }
    }
    run->worker.Stop(runs ? 0 : kForever);    // one that is still in a callback is detached
    return true;
}

void OutputFeeder::Wake() {
    Hold hold(lock_);
    stopping_ = owner_->IsStopping();
    wake_.notify_all();
}

void OutputFeeder::Drop() {
    stage_ = Next::Sent;
    if (out_ == Out::Awaited) out_ = Out::Goes;
}

void OutputFeeder::SetFlushing(bool flushing) {
    Hold hold(lock_);
    flushing_ = flushing;
    if (flushing) Drop();
    wake_.notify_all();
}

bool OutputFeeder::IsFlushing() {
    Hold hold(lock_);
    return flushing_;
}

std::optional<OutputFeeder::Mode> OutputFeeder::RunningMode() {
    Hold hold(lock_);
    return run_ ? std::optional(run_->mode) : std::nullopt;
}

// ---- From the delivering thread ----

HRESULT OutputFeeder::WaitTaken(const Deadline& until, bool yieldsToPause) {
    Hold hold(lock_);
    while (run_ && !HasRoom() && !flushing_ && !stopping_ && !IsDeliveryRecalled()) {
        if (yieldsToPause && stage_ == Next::Ready && owner_->IsPausing()) {
            stage_ = Next::Sent;
            wake_.notify_all();
            return S_FALSE;
        }
        if (!until)
            wake_.wait(hold);
        else if (wake_.wait_until(hold, *until) == std::cv_status::timeout)
            break;
    }
    if (stopping_) return PACKER_E_STOPPED;
    if (!run_ || flushing_ || IsDeliveryRecalled()) return E_ABORT;
    return HasRoom() ? S_OK : Z_E_TIMEOUT;
}

bool OutputFeeder::IsTaken() {
    Hold hold(lock_);
    return HasRoom();
}

void OutputFeeder::WaitShown() {
    {
        Hold hold(lock_);
        if (!run_ || run_->thread == Run::NoThread) return;    // the delivering thread sends it with the next one
    }
    Release();
    const auto deadline = Clock::now() + kCallbackWait;
    Hold hold(lock_);
    while (run_ && run_->thread != Run::NoThread && run_->id != std::this_thread::get_id() &&
           (stage_ != Next::Sent || out_ == Out::Awaited) && !flushing_ && !stopping_)
        if (wake_.wait_until(hold, deadline) == std::cv_status::timeout) return;
}

void OutputFeeder::MarkShown() {
    Hold hold(lock_);
    out_ = Out::Shown;
    wake_.notify_all();
}

HRESULT OutputFeeder::Put(AVConvertContext next, bool isComplete) {
    Hold hold(lock_);
    if (!run_ || flushing_) return E_ABORT;
    if (!next.picture.frame) {
        std::swap(next.picture, next_.picture);
        std::swap(next.mask, next_.mask);
    }
    std::swap(next, next_);    // the old frames are released with the lock free
    stage_ = isComplete ? Next::Ready : Next::Lacks;
    wake_.notify_all();
    return S_OK;
}

std::optional<Z_TIME> OutputFeeder::Release() {
    Hold hold(lock_);
    if (stage_ != Next::Lacks) return std::nullopt;
    stage_ = Next::Ready;
    wake_.notify_all();
    return next_.inputTime;
}

bool OutputFeeder::HasIncomplete() {
    Hold hold(lock_);
    return stage_ == Next::Lacks;
}

void OutputFeeder::DropIncomplete() {
    Hold hold(lock_);
    if (stage_ != Next::Lacks) return;
    stage_ = Next::Sent;
    wake_.notify_all();
}

void OutputFeeder::MarkLast() {
    Hold hold(lock_);
    if (stage_ != Next::Sent) next_.time.eFFlags |= eZFF_Last;
}

void OutputFeeder::MarkBreak() {
    Hold hold(lock_);
    breakMark_ = true;
}

bool OutputFeeder::TakeBreakMark() {
    Hold hold(lock_);
    return std::exchange(breakMark_, false);
}

// ---- The pacing thread ----

void OutputFeeder::ActiveFrcThread(Run& run, IZLink_I& ownerLink) {
    UsePreciseWaits();
    {
        Hold hold(lock_);
        run.id = std::this_thread::get_id();
    }
    PacingTicks ticks;
    Deadline due;
    bool wasRepeat = false;
    while (WaitForTick(run, ticks, &due)) {
        // This may become the owner's last reference: its destructor then runs here, and stops this run.
        const Borrowed owner(&ownerLink);
        if (!owner) break;
        wasRepeat = SendNext(&run, wasRepeat, due) == S_FALSE;
        MarkShown();    // also for a dropped frame, so that WaitShown ends
    }
    Hold hold(lock_);
    run.thread = Run::Ended;
    wake_.notify_all();
}

// Returns when a frame is to be sent; false when the run is over.
bool OutputFeeder::WaitForTick(const Run& run, PacingTicks& ticks, Deadline* due) {
    Hold hold(lock_);
    const int64_t now = Now();
    const bool wasReady = stage_ == Next::Ready;
    int64_t tick = ticks.Next(now, FrameDuration(next_), wasReady);
    if (!(next_.time.eFFlags & eZFF_Live)) tick = std::max(tick, now + DurationOrFallback(next_.time) * 2 / 3);
    *due = ToPoint(tick);
    while (&run == run_.get()) {
        if (flushing_ || stopping_) {
            wake_.wait(hold);
            ticks.Reset();
            *due = ToPoint(Now() + FrameDuration(next_));
        } else if (stage_ == Next::Ready) {
            if (!(next_.time.eFFlags & eZFF_Live))
                ticks.Reset();    // it has a pace of its own
            else if (!wasReady)
                ticks.Arrived(Now());
            return true;
        } else if (run.mode != Steady || !next_.picture.frame) {
            wake_.wait(hold);
        } else {
            // What a frame still lacks comes with the next input.
            const auto latest = stage_ == Next::Sent ? **due : **due + ToDuration(FrameDuration(next_));
            if (Clock::now() >= latest || wake_.wait_until(hold, latest) == std::cv_status::timeout) return true;
        }
    }
    return false;
}

// Live frames come with some jitter, and go out evenly.
void OutputFeeder::WaitUntilDue(const Run& run, const AVConvertContext& next, const Deadline& due) {
    if (!(next.time.eFFlags & eZFF_Live)) return;
    const auto until = std::min(*due, ToPoint(Now() + FrameDuration(next)));
    Hold hold(lock_);
    while (MaySend(&run))
        if (wake_.wait_until(hold, until) == std::cv_status::timeout) return;
}

// ---- One output frame ----

HRESULT OutputFeeder::SendNext(Run* run, bool wasRepeat, const Deadline& due) {
    AVConvertContext next;
    const bool isNew = TakeNext(&next);
    uint32_t& flags = next.time.eFFlags;
    if ((wasRepeat || !isNew) && !LeavesTimeline(flags)) flags |= eZFF_Dup;
    if (!isNew) flags |= eZFF_AddedFrame;
    // Only here: a new frame that shows the same picture has both of its fields.
    if (!isNew && run && next.picture.frame) {
        if (run->stillOf != next.picture.frame)
            run->still = MakeStill(next.picture.frame, next.picture.format, eZI_DeinterlaceF2);
        run->stillOf = std::exchange(next.picture.frame, run->still);
    }

    ComPtr<IZFFrame_I> frame;
    const HRESULT hr = next.picture.frame ? ComCall([&] { return MakeFrame(next, isNew, &frame); }) : E_UNEXPECTED;
    {
        // Releases the delivering thread only now that the frame has its sound, or the next input's could get into it.
        // Also after a failure, or that thread would wait for ever.
        Hold hold(lock_);
        if (stage_ == Next::Begins) {    // else it was dropped meanwhile
            stage_ = Next::Sent;
            out_ = Out::Awaited;
        }
        wake_.notify_all();
    }
    if (FAILED(hr)) return hr;
    if (run) WaitUntilDue(*run, next, due);
    return Send(run, next, frame.Get(), isNew);
}

bool OutputFeeder::TakeNext(AVConvertContext* next) {
    Hold hold(lock_);
    *next = next_;
    if (next_.picture.frame && std::exchange(breakMark_, false)) next->time.eFFlags = WithBreak(next->time.eFFlags);
    // A repeat of a Break frame is no Break frame.
    next_.time.eFFlags = WithoutBreak(next_.time.eFFlags);
    next_.captions = {};
    if (stage_ == Next::Sent) return false;
    stage_ = Next::Begins;
    return true;
}

HRESULT OutputFeeder::MakeFrame(const AVConvertContext& next, bool isNew, ComPtr<IZFFrame_I>* result) {
    if (HRESULT hr = CloneFrame(next.picture.frame.Get(), result->Put(), eZFC_VideoRef); FAILED(hr)) return hr;
    IZFFrame_I* frame = result->Get();
    Z_AV_PROPS props{};
    if (HRESULT hr = frame->FrameAVPropsGet(&props); FAILED(hr)) return hr;
    props.vidProps = next.picture.format;
    const auto takeSound = isNew ? &ConverterSound::Take : &ConverterSound::Stand;
    if (HRESULT hr = (sound.*takeSound)(next.time, frame, &props, owner_->Tree().GetStatisticsNode("stat")); FAILED(hr))
        return hr;
    sound.JoinSilence(next.time.eFFlags, next.isFeed, next.marks.standsIn || !isNew, props.audProps, frame);
    frame->FrameTimeSet(&next.time);
    frame->FrameAVPropsSet(&props);
    if (ComPtr<IZFFrame> meters = QueryFor<IZFFrame>(frame)) meters->ZFAudioGain(nullptr, 0, 0);

    next.captions.Attach(frame);
    next.marks.Attach(frame);
    if (next.mask) SideObjSet(frame, "mask", next.mask.Get());
    return S_OK;
}

// S_FALSE: the frame was only a repeat for lack of new input. A failure: it hasn't gone out.
HRESULT OutputFeeder::Send(Run* run, const AVConvertContext& next, IZFFrame_I* frame, bool isNew) {
    IUnknown* sender = isNew || repeatsHaveSender_ ? next.sender.Get() : nullptr;
    HRESULT hr = S_OK;
    while (BeginOutput(run)) {
        hr = ComCall([&] { return owner_->OutputFrame(next.channel.c_str(), sender, frame); });
        if (!EndOutput(run) && FAILED(hr)) break;
        if (hr != OUTPUT_S_AGAIN) return isNew ? S_OK : S_FALSE;
        if (IsDuplicate(next.time.eFFlags)) frame->FrameTimeSet(&next.time);
        int32_t size = 0;
        frame->FrameAudioGetBytes(&size, nullptr);
        frame->FrameAudioSet_I(size, nullptr);    // the repeat is silent
        isNew = true;
        sender = next.sender.Get();
    }
    sound.PutBack();
    return isNew ? hr : S_FALSE;
}

bool OutputFeeder::BeginOutput(Run* run) {
    Hold hold(lock_);
    if (!MaySend(run)) return false;
    if (run) run->thread = Run::InOutputFrame;
    if (out_ == Out::Shown) out_ = Out::Goes;    // the same once more
    return true;
}

// Whether callbacks and readers have got the frame.
bool OutputFeeder::EndOutput(Run* run) {
    Hold hold(lock_);
    if (run) run->thread = Run::Prepares;
    return out_ == Out::Shown;
}

}    // namespace nolvaret
