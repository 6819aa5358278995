#include "readers/CImageSrc.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "audio/ZAudioCalc.h"
#include "formats/AudioProps.h"
#include "formats/FormatCompare.h"
#include "formats/FrameDuration.h"
#include "formats/VideoFormats.h"
#include "foundation/DataTag.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/Timecode.h"
#include "packer/Passage.h"
#include "packer/ReceiverAnswer.h"
#include "packer/TargetOptions.h"
#include "platform/system/ComCall.h"
#include "platform/system/Thread.h"
#include "platform/system/WorkPool.h"
#include "readers/ImageTarget.h"
#include "readers/TestTone.h"

namespace nolvaret {
namespace {

constexpr Undeclared<double> kToneLevel{"img.tone_level", 0.1};
constexpr Undeclared<double> kIn{"in", 0.0}, kOut{"out", 0.0};    // seconds

constexpr uint32_t kToneTag = DataTag("IMGT");    // tells a still picture, and what it sounds like
constexpr Z_AUD_PROPS kToneFormat{8, 48000, 16, 0};

constexpr double kMargin = 3 * kMillisecond;    // an end so little ahead counts as reached, as for an out point
constexpr uint32_t kOfferAgain = 20;            // ms

double FrameLength(const Z_VID_PROPS& video) { return FrameDurationFromRate(video.dblRate, 1001 * kSecond / 30000.0); }

Z_TIMECODE TimecodeAt(int64_t time, const Z_VID_PROPS& video) {
    Z_TIMECODE timecode = TimeToTimecode(time, video.dblRate > 0 ? RoundToInt64(FrameLength(video)) : 0, false);
    timecode.nHours %= 24;    // a colour may stay for days
    return timecode;
}

// What frames of this picture say about themselves.
Z_AV_PROPS FormatOf(IZFFrame_I* picture, const Z_AV_PROPS& wanted) {
    Z_AV_PROPS format{};
    picture->FrameAVPropsGet(&format);
    format.vidProps.eScaleType = eZST_IgnoreAR;
    format.audProps = AudioPropsIsValid(&wanted.audProps) ? wanted.audProps : Z_AUD_PROPS{};
    return format;
}

// A large photo is scaled when it is opened, not when its first frame is due.
std::unique_ptr<PreparedPicture> PrepareLarge(IZFFrame_I* picture, const Z_AV_PROPS& format,
                                              const Z_VID_PROPS& wanted) {
    constexpr int64_t kTimes = 2;    // as many pixels as the output
    if (!IsVideoPropsDefined(&wanted)) return nullptr;
    Z_VID_PROPS target = MergeVideoProps(&wanted, &format.vidProps);
    NormalizeVideoProps(&target);
    auto pixels = [](const Z_VID_PROPS& video) { return int64_t{video.nWidth} * std::abs(video.nHeight); };
    ComPtr<IZFFrame_I> frame;
    if (pixels(format.vidProps) < kTimes * pixels(target) || FAILED(CloneFrame(picture, frame.Put(), eZFC_VideoRef)) ||
        FAILED(frame->FrameAVPropsSet(&format)))
        return nullptr;
    return std::make_unique<PreparedPicture>(frame.Get(), target);
}

}    // namespace

CImageSrc::CImageSrc(IZPackerImpl& packer, PropertyTree& options)
    : packer_(packer),
      tone_(options, target_options::kStillTone, "file"),
      toneLevel_(options, kToneLevel, "file"),
      in_(options, kIn, "file"),
      out_(options, kOut, "file") {}

// ---- Opening ----

HRESULT CImageSrc::Open(const Order& order) {
    uint64_t opening;
    {
        Hold hold(lock_);
        if (picture_) return S_FALSE;
        opening = openings_;
    }
    ComPtr<IZFFrame_I> read, picture;
    if (HRESULT hr = Read(order, opening, &read); FAILED(hr)) return hr;
    HRESULT hr = BuildImage(order.target, read.Get(), &order.wanted.vidProps, order.scale, picture.Put());
    if (FAILED(hr)) return hr;
    const Z_AV_PROPS format = FormatOf(picture.Get(), order.wanted);
    std::unique_ptr<PreparedPicture> prepared = PrepareLarge(picture.Get(), format, order.wanted.vidProps);
    {
        Hold hold(lock_);
        if (opening != openings_) return E_ABORT;    // closed meanwhile
        ++openings_;
        order_ = order;
        format_ = format;
        read_ = std::move(read);
        picture_ = std::move(picture);
        std::swap(prepared, prepared_);
        position_ = 0;
        ++breaks_;
        restsSince_.reset();
    }
    hr = thread_.Start("still picture", this, &CImageSrc::FrameThread);
    if (FAILED(hr)) Close();
    return hr;
}

// On the pool, where a disk that doesn't answer may keep a thread for good. Gives nothing for what is drawn.
HRESULT CImageSrc::Read(const Order& order, uint64_t opening, ComPtr<IZFFrame_I>* read) {
    if (IsImageFileName(order.target) != ImageKind::PictureFile) return S_OK;
    struct Made {
        ComPtr<IZFFrame_I> picture;
        HRESULT result = E_OUTOFMEMORY;
        std::atomic<bool> isDone{false};
    };
    const auto made = std::make_shared<Made>();
    QueueWork([made, path = order.target] {
        made->result = ComCall([&] { return ReadPictureFile(path, made->picture.Put()); });
        made->isDone = true;
    });
    const auto limit = std::chrono::steady_clock::now() + std::chrono::milliseconds(order.openFileWait);
    auto isClosed = [&] {
        Hold hold(lock_);
        return opening != openings_;
    };
    while (!made->isDone) {
        if (isClosed()) return E_ABORT;
        if (std::chrono::steady_clock::now() >= limit) return Z_E_TIMEOUT;
        SleepMillisecond();
    }
    *read = std::move(made->picture);
    return made->result;
}

void CImageSrc::Close() {
    ComPtr<IZFFrame_I> read, picture;
    std::unique_ptr<PreparedPicture> prepared;
    {
        Hold hold(lock_);
        ++openings_;
        std::swap(read, read_);
        std::swap(picture, picture_);
        std::swap(prepared, prepared_);
    }
    if (picture) Flush(true);
    thread_.Stop();
    if (picture) Flush(false);
}

void CImageSrc::ApplyOutputFormat(const Z_AV_PROPS& wanted) {
    Order order;
    ComPtr<IZFFrame_I> read, picture;
    uint64_t opening;
    {
        Hold hold(lock_);
        const int same = AVPropsCompare(&order_.wanted, &wanted);
        if (!picture_ || same == 1) return;
        if (same == -2) picture = picture_;    // only other sound
        order = order_;
        read = read_;
        opening = openings_;
    }
    // What can't be made in this format goes on in the old one: the file object converts the frames too.
    if (!picture && FAILED(BuildImage(order.target, read.Get(), &wanted.vidProps, order.scale, picture.Put()))) return;
    const Z_AV_PROPS format = FormatOf(picture.Get(), wanted);
    std::unique_ptr<PreparedPicture> prepared = PrepareLarge(picture.Get(), format, wanted.vidProps);
    Hold hold(lock_);
    if (opening != openings_) return;
    order_.wanted = wanted;
    format_ = format;
    std::swap(picture, picture_);
    std::swap(prepared, prepared_);
    ++looks_;
}

// Flushes, and makes a change under the lock. The frame thread sends nothing in between, and then ends the flush before
// the Break: a receiver that gets them the other way round drops every frame while it waits for another one.
template <class Change>
void CImageSrc::StartStretch(Change change) {
    bool isOpen;
    {
        Hold hold(lock_);
        isOpen = picture_ != nullptr;
        ++changing_;
    }
    if (isOpen) Flush(true);
    {
        Hold hold(lock_);
        change();
        --changing_;
        ++breaks_;
        endsFlush_ |= isOpen;
    }
    thread_.Signal();
}

// Takes back the frame that is on its way, and the receiver drops what it holds.
void CImageSrc::Flush(bool begin) { packer_.ReceiverPutFlush_I(u"image", nullptr, begin); }

// ---- Control ----

void CImageSrc::Resume() {
    {
        Hold hold(lock_);
        ++wakeUps_;
    }
    thread_.Signal();
}

void CImageSrc::SetPlaybackRate(double rate) {
    {
        Hold hold(lock_);
        rate_ = rate;
        ++breaks_;
        ++wakeUps_;
    }
    thread_.Signal();
}

void CImageSrc::SetPosition(double seconds) {
    StartStretch([&]() REQUIRES(lock_) {
        if (seconds >= 0) position_ = static_cast<double>(ToRefTime(seconds));
        if (rate_ < 0) {    // no frame begins at the end
            const double in = in_.Get(), out = out_.Get(), end = out > in ? out : order_.duration;
            const double last = std::max(0.0, end * kSecond - FrameLength(format_.vidProps));
            position_ = seconds >= 0 ? std::min(position_, last) : last;
        }
        ++seeks_;
        ++wakeUps_;
        restsSince_.reset();
    });
}

void CImageSrc::SetDuration(double seconds) {
    {
        Hold hold(lock_);
        order_.duration = seconds;
        ++wakeUps_;
    }
    thread_.Signal();
}

HRESULT CImageSrc::FrameGet_I(double position, IZFrame** frame) {
    ComPtr<IZFFrame_I> picture;
    Z_VID_PROPS video;
    {
        Hold hold(lock_);
        picture = picture_;
        video = format_.vidProps;
    }
    if (!picture) return E_UNEXPECTED;
    ComPtr<IZFFrame_I> clone;
    if (FAILED(CloneFrame(picture.Get(), clone.Put(), eZFC_VideoRef, eZFCC_ARGB32))) return E_OUTOFMEMORY;
    Z_TIME time{};
    time.rtStartTime = ToRefTime(position);
    time.rtEndTime = time.rtStartTime + RoundToInt64(FrameLength(video));
    time.tcFrame = TimecodeAt(time.rtStartTime, video);
    time.eFFlags = eZFF_Break;
    clone->FrameTimeSet(&time);
    *frame = clone.Detach();
    return S_OK;
}

Z_AV_PROPS CImageSrc::Format() {
    Hold hold(lock_);
    return format_;
}

double CImageSrc::Duration() {
    Hold hold(lock_);
    return order_.duration;
}

// ---- The frame thread ----

// A frame that waits for its turn, or stands in a pause, comes again in another format.
struct CImageSrc::Look final : Passage {
    Look(CImageSrc& source, const Step& step) : source(source), looks(step.looks), flags(step.time.eFFlags) {}
    bool HasNewLook() override {
        {
            Hold hold(source.lock_);
            if (looks == source.looks_) return false;
        }
        source.packer_.PackerDeliveriesAbort_I();    // or the packer would offer it again itself
        return true;
    }
    void OnShown() override { wasShown = true; }
    void OnHeldBefore(int64_t distance, int64_t) override { heldBefore = distance; }
    bool MayFollow() override {
        if (heldBefore == 0) return true;
        {
            Hold hold(source.lock_);
            if (!wasShown && !source.HasTurned(flags)) {
                heldBefore = 0;
                return true;
            }
        }
        source.packer_.PackerDeliveriesAbort_I();
        return false;
    }
    CImageSrc& source;
    const uint64_t looks;
    const uint32_t flags;
    bool wasShown = false;
    int64_t heldBefore = 0;    // 100 ns: a pause shows the frame from then in place of this one
};

void CImageSrc::FrameThread(ThreadControl& thread) {
    Next next;
    do {
        next = Next::Rest;
        for (Step step; EndFlush(thread) && TakeStep(thread, &step); step = {}) {
            Look look(*this, step);
            HRESULT hr = ComCall([&] { return MakeFrame(&step); });
            if (SUCCEEDED(hr))
                hr = ComCall([&] { return packer_.ReceiverPutFrame_I(u"image", nullptr, step.frame.Get()); });
            if (!thread.Runs()) return;    // that call may have ended us
            next = Answered(step, look, hr);
            if (next == Next::End || (hr == S_OK && step.isLast && next == Next::Rest)) next = TellEnd();
            if (!thread.Runs()) return;
            if (next == Next::FrameLater) thread.Sleep(RoundToInt64(step.length));
            if (next == Next::SameFrame || next == Next::Rest) break;
        }
    } while (thread.Wait(next == Next::SameFrame ? kOfferAgain : kForever));
}

// A flush lasts until the frame that it takes back has come back: a receiver that was only about to wait finds it too.
bool CImageSrc::EndFlush(ThreadControl& thread) {
    {
        Hold hold(lock_);
        if (!std::exchange(endsFlush_, false)) return true;
    }
    Flush(false);
    return thread.Runs();    // that call may have ended us
}

// False when there is nothing to send now; whatever changes that wakes the thread.
bool CImageSrc::TakeStep(ThreadControl& thread, Step* step) {
    std::optional<double> shownRate;
    {
        ComPtr<IUnknown> receiver;
        if (packer_.PackerReceiverGet_I(nullptr, receiver.Put()) != S_OK) return false;
        if (const auto shown = receiver.As<IZShowing_I>()) shownRate = shown->ShownRate_I();
    }
    if (!thread.Runs()) return false;    // those may have been the last references to who plays us
    Hold hold(lock_);
    if (!picture_ || changing_ > 0 || endsFlush_ || restsSince_ == wakeUps_) return false;
    restsSince_.reset();
    step->picture = picture_;
    step->format = format_;
    step->wakeUps = wakeUps_;
    step->seeks = seeks_;
    step->breaks = breaks_;
    step->looks = looks_;

    // One frame reaches to the start of the next, however fast we go, but not beyond the end. So each becomes one frame
    // of the output.
    const double shortest = FrameLength(format_.vidProps), in = in_.Get(), out = out_.Get();
    const bool hasOutPoint = out > in;    // then the receiver ends the play
    const double speed = shownRate.value_or(std::abs(rate_));
    step->length = shortest * (speed == 0 ? 1 : speed);
    if (rate_ > 0 && speed > 1)
        step->length = std::clamp((hasOutPoint ? out : order_.duration) * kSecond - position_, shortest, step->length);
    Z_TIME& time = step->time;
    time.rtStartTime = RoundToInt64(position_);
    time.rtEndTime = RoundToInt64(position_ + step->length);
    time.tcFrame = TimecodeAt(time.rtStartTime, format_.vidProps);
    if (breaks_ != shownBreaks_) time.eFFlags |= eZFF_Break;
    if (rate_ < 0) {
        time.eFFlags |= eZFF_Reverse;
        step->next = position_ - step->length;
        step->isLast = step->next < -kMargin;
    } else {
        step->next = rate_ == 0 ? position_ : position_ + step->length;
        step->isLast = !hasOutPoint && step->next + kMargin >= order_.duration * kSecond;
    }
    if (step->isLast) time.eFFlags |= eZFF_Last;
    return true;
}

HRESULT CImageSrc::MakeFrame(Step* step) {
    const int32_t tone = tone_.Get();
    Z_AUD_PROPS& audio = step->format.audProps;
    if (tone != 0 && !AudioPropsIsValid(&audio)) audio = kToneFormat;
    step->samples = StartsStretch(step->time.eFFlags) ? ZAudioCalc() : samples_;
    step->tonePhase = tonePhase_;
    step->time.tcFrame.nExtraCounter = sent_;

    if (HRESULT hr = CloneFrame(step->picture.Get(), step->frame.Put(), eZFC_VideoRef); FAILED(hr)) return hr;
    step->frame->FrameAVPropsSet(&step->format);
    step->frame->FrameTimeSet(&step->time);
    step->frame->FrameDataSet(kToneTag, sizeof(tone), &tone);
    if (!AudioPropsIsValid(&audio)) return S_OK;
    const auto bytes = static_cast<int32_t>(step->samples.BytesForDuration(&audio, step->length));
    toneSound_.resize(tone > 0 ? static_cast<size_t>(bytes) : 0);
    const bool sounds =
        tone > 0 && SUCCEEDED(GenerateTone(toneSound_, audio, tone, toneLevel_.Get(), &step->tonePhase));
    return step->frame->FrameAudioSet_I(bytes, sounds ? toneSound_.data() : nullptr);
}

// The receiver has taken the last frame without seeing to the end: its item has just left the air.
CImageSrc::Next CImageSrc::TellEnd() {
    const HRESULT hr = ComCall([&] { return packer_.PackerDeliverEOS_I(static_cast<IZPacker_I*>(&packer_), 0); });
    if (UnderstandAnswer(hr, true) != ReceiverAnswer::NotTaken) return Next::Rest;
    Hold hold(lock_);
    restsSince_.reset();
    return Next::SameFrame;
}

CImageSrc::Next CImageSrc::Answered(const Step& step, const Look& look, HRESULT hr) {
    Hold hold(lock_);
    const bool isCurrent = step.seeks == seeks_;    // else a position was asked for meanwhile, which comes next
    const bool looksSame = step.looks == looks_;
    const bool turned = HasTurned(step.time.eFFlags);
    const bool isLast = step.isLast && !turned;
    const ReceiverAnswer answer = UnderstandAnswer(hr, false);
    if (look.heldBefore != 0 && isCurrent) {
        const double held = position_ - static_cast<double>(look.heldBefore);
        return GoOnAt(look.wasShown ? held : held + position_ - step.next);
    }
    if (answer == ReceiverAnswer::NotTaken) return isCurrent && looksSame ? Next::SameFrame : Next::Frame;
    if (answer == ReceiverAnswer::HandledEnd) {    // the range was left, or the end seen to
        if (!isCurrent) return Next::Frame;
        restsSince_ = isLast ? wakeUps_ : step.wakeUps;
        return Next::Rest;
    }
    // The switch to the next item may have failed, and nothing else leads on to that.
    if (hr == E_OUTOFMEMORY && isCurrent && isLast) return Next::SameFrame;
    samples_ = step.samples;
    tonePhase_ = step.tonePhase;
    ++sent_;
    shownBreaks_ = step.breaks;
    if (!isCurrent) return Next::Frame;
    if (turned) return GoOnAt(2 * position_ - step.next);
    position_ = std::max(0.0, step.next);
    if (isLast) {
        restsSince_ = wakeUps_;
        return Next::Rest;
    }
    return SUCCEEDED(hr) ? Next::Frame : Next::FrameLater;    // a receiver that failed may fail again at once
}

// Behind a turn, which may have come on the first or the last frame.
CImageSrc::Next CImageSrc::GoOnAt(double position) {
    position_ = std::max(0.0, position);
    const bool isBehind = out_.Get() <= in_.Get() && position + kMargin >= order_.duration * kSecond;
    if (rate_ < 0 ? position >= -kMargin : !isBehind) return Next::Frame;
    restsSince_ = wakeUps_;
    return Next::End;
}

}    // namespace nolvaret
