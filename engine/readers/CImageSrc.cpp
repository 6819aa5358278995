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

constexpr uint32_t kOfferAgain = 20;    // ms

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

// image: with the file's picture, if there is one, and with its own if that can stay.
HRESULT CImageSrc::MakeImage(const Order& order, Image* image) {
    const Z_VID_PROPS& wanted = order.wanted.vidProps;
    if (!image->picture)
        if (HRESULT hr = BuildImage(order.target, image->read.Get(), &wanted, order.scale, image->picture.Put());
            FAILED(hr))
            return hr;
    image->format = FormatOf(image->picture.Get(), order.wanted);
    image->prepared = PrepareLarge(image->picture.Get(), image->format, wanted);
    return S_OK;
}

HRESULT CImageSrc::Open(const Order& order) {
    uint64_t opening;
    {
        Hold hold(lock_);
        if (image_) return S_FALSE;
        opening = openings_;
    }
    const auto image = std::make_shared<Image>();
    if (HRESULT hr = Read(order, opening, &image->read); FAILED(hr)) return hr;
    if (HRESULT hr = MakeImage(order, image.get()); FAILED(hr)) return hr;
    {
        Hold hold(lock_);
        if (opening != openings_) return E_ABORT;    // closed meanwhile
        ++openings_;
        order_ = order;
        image_ = image;
        place_.Open();
    }
    const HRESULT hr = thread_.Start("still picture", this, &CImageSrc::FrameThread);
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
    std::shared_ptr<const Image> image;
    {
        Hold hold(lock_);
        ++openings_;
        std::swap(image, image_);
    }
    if (image) Flush(true);
    thread_.Stop();
    if (image) Flush(false);
}

void CImageSrc::ApplyOutputFormat(const Z_AV_PROPS& wanted) {
    Order order;
    const auto next = std::make_shared<Image>();
    uint64_t opening;
    {
        Hold hold(lock_);
        const int same = AVPropsCompare(&order_.wanted, &wanted);
        if (!image_ || same == 1) return;
        next->read = image_->read;
        if (same == -2) next->picture = image_->picture;    // only other sound
        order = order_;
        opening = openings_;
    }
    order.wanted = wanted;
    // What can't be made in this format goes on in the old one: the file object converts the frames too.
    if (FAILED(MakeImage(order, next.get()))) return;
    std::shared_ptr<const Image> image = next;
    Hold hold(lock_);
    if (opening != openings_) return;
    order_.wanted = wanted;
    std::swap(image, image_);
}

// Takes back the frame that is on its way, and the receiver drops what it holds.
void CImageSrc::Flush(bool begin) { packer_.ReceiverPutFlush_I(u"image", nullptr, begin); }

// ---- Control ----

StillRange CImageSrc::Range() {
    return {in_.Get(), out_.Get(), order_.duration, image_ ? FrameLength(image_->format.vidProps) : 0};
}

void CImageSrc::Resume() {
    {
        Hold hold(lock_);
        place_.WakeUp();
    }
    thread_.Signal();
}

void CImageSrc::SetPlaybackRate(double rate) {
    {
        Hold hold(lock_);
        place_.SetRate(rate);
    }
    thread_.Signal();
}

// The frame thread sends nothing between the flush and the new position, and then ends the flush before the Break: a
// receiver that gets them the other way round drops every frame while it waits for another one.
void CImageSrc::SetPosition(double seconds) {
    bool isOpen;
    {
        Hold hold(lock_);
        isOpen = image_ != nullptr;
        ++seeks_;
    }
    if (isOpen) Flush(true);
    {
        Hold hold(lock_);
        place_.GoTo(seconds, Range());
        --seeks_;
        endsFlush_ |= isOpen;
    }
    thread_.Signal();
}

void CImageSrc::SetDuration(double seconds) {
    {
        Hold hold(lock_);
        order_.duration = seconds;
        place_.WakeUp();
    }
    thread_.Signal();
}

HRESULT CImageSrc::FrameGet_I(double position, IZFrame** frame) {
    std::shared_ptr<const Image> image;
    {
        Hold hold(lock_);
        image = image_;
    }
    if (!image) return E_UNEXPECTED;
    const Z_VID_PROPS& video = image->format.vidProps;
    ComPtr<IZFFrame_I> clone;
    if (FAILED(CloneFrame(image->picture.Get(), clone.Put(), eZFC_VideoRef, eZFCC_ARGB32))) return E_OUTOFMEMORY;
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
    return image_ ? image_->format : Z_AV_PROPS{};
}

double CImageSrc::Duration() {
    Hold hold(lock_);
    return order_.duration;
}

// ---- The frame thread ----

// A frame that waits for its turn, or stands in a pause, comes again in another format.
struct CImageSrc::OnItsWay final : Passage {
    OnItsWay(CImageSrc& source, const Step& step) : source(source), step(step) {}
    bool HasNewLook() override {
        {
            Hold hold(source.lock_);
            if (step.image == source.image_) return false;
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
            if (!wasShown && !source.place_.HasTurned(step.place)) {
                heldBefore = 0;
                return true;
            }
        }
        source.packer_.PackerDeliveriesAbort_I();
        return false;
    }
    CImageSrc& source;
    const Step& step;
    bool wasShown = false;
    int64_t heldBefore = 0;    // 100 ns: a pause shows the frame from then in place of this one
};

void CImageSrc::FrameThread(ThreadControl& thread) {
    Next next;
    do {
        next = Next::Rest;
        for (Step step; EndFlush(thread) && TakeStep(thread, &step); step = {}) {
            OnItsWay way(*this, step);
            HRESULT hr = ComCall([&] { return MakeFrame(&step); });
            if (SUCCEEDED(hr))
                hr = ComCall([&] { return packer_.ReceiverPutFrame_I(u"image", nullptr, step.frame.Get()); });
            if (!thread.Runs()) return;    // that call may have ended us
            next = Answered(step, way, hr);
            if (next == Next::End || (hr == S_OK && step.place.isLast && next == Next::Rest)) next = TellEnd();
            if (!thread.Runs()) return;
            if (next == Next::FrameLater) thread.Sleep(RoundToInt64(step.place.length));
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
    if (!image_ || seeks_ > 0 || endsFlush_ || place_.Rests()) return false;
    step->image = image_;
    step->format = image_->format;
    step->place = place_.Take(Range(), shownRate);
    step->place.time.tcFrame = TimecodeAt(step->place.time.rtStartTime, image_->format.vidProps);
    return true;
}

HRESULT CImageSrc::MakeFrame(Step* step) {
    const int32_t tone = tone_.Get();
    Z_AUD_PROPS& audio = step->format.audProps;
    if (tone != 0 && !AudioPropsIsValid(&audio)) audio = kToneFormat;
    step->samples = StartsStretch(step->place.time.eFFlags) ? ZAudioCalc() : samples_;
    step->tonePhase = tonePhase_;
    step->place.time.tcFrame.nExtraCounter = sent_;

    if (HRESULT hr = CloneFrame(step->image->picture.Get(), step->frame.Put(), eZFC_VideoRef); FAILED(hr)) return hr;
    step->frame->FrameAVPropsSet(&step->format);
    step->frame->FrameTimeSet(&step->place.time);
    step->frame->FrameDataSet(kToneTag, sizeof(tone), &tone);
    if (!AudioPropsIsValid(&audio)) return S_OK;
    const auto bytes = static_cast<int32_t>(step->samples.BytesForDuration(&audio, step->place.length));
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
    return place_.OfferEndAgain();
}

CImageSrc::Next CImageSrc::Answered(const Step& step, const OnItsWay& way, HRESULT hr) {
    Hold hold(lock_);
    if (way.heldBefore != 0) return place_.GoBack(step.place, way.heldBefore, way.wasShown, Range());
    // The switch to the next item may have failed for lack of memory, and nothing else leads on to that.
    const bool lacksMemory = hr == E_OUTOFMEMORY && step.place.isLast;
    const ReceiverAnswer answer = lacksMemory ? ReceiverAnswer::NotTaken : UnderstandAnswer(hr, false);
    if (const std::optional<Next> next = place_.TakeBack(step.place, answer))
        return next == Next::SameFrame && step.image != image_ ? Next::Frame : *next;
    samples_ = step.samples;
    tonePhase_ = step.tonePhase;
    ++sent_;
    return place_.Show(step.place, answer, Range());
}

}    // namespace nolvaret
