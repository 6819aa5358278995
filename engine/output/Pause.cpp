// A pause holds the thread that delivers: it sends copies of one picture until the pause is lifted, its time is over or
// another picture is asked for.
#include <nolvaret/Text.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstring>
#include <thread>

#include "audio/ZAudioCalc.h"
#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "formats/VideoFormats.h"
#include "foundation/DataTag.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "foundation/PlaybackRate.h"
#include "foundation/RefTime.h"
#include "foundation/SourceTime.h"
#include "output/ConverterPicture.h"
#include "output/Corrections.h"
#include "output/FrameTimes.h"
#include "output/OutputOptions.h"
#include "output/ProxyStages.h"
#include "packer/Passage.h"
#include "proptree/OptionAccess.h"
#include "video/FrameContent.h"

namespace nolvaret {
namespace {

using OnAir = CActiveAVConverter::OnAir;

constexpr int64_t kMaxAudioGap = 10 * kMillisecond;
constexpr std::chrono::seconds kLongestSteps{1};
constexpr std::chrono::milliseconds kLongestLook{80};    // without a frame, while a better picture is decoded

// The frame that is being shown, and its repeats. Interlaced pictures stand on one of their fields, since both together
// would flicker.
class HeldFrame {
public:
    enum class Fields { Both = 0, One = 1, OneAfterAnother = 2 };

    HeldFrame(IZFFrame_I* frame, int32_t fields) : frame_(frame) {
        content_.Read(frame);
        backwards_ = content_.time.eFFlags & eZFF_Reverse;
        if (GetFieldOrder(&content_.props.vidProps) != 0 && fields > 0)
            fields_ = fields == 1 ? Fields::One : Fields::OneAfterAnother;
    }

    // Of the output, for the repeats from now on.
    void SetRate(double rate) { rate_ = rate; }
    int64_t Duration() const { return FpsToFrameDuration(rate_, frame_times::DurationOrFallback(content_.time)); }
    bool StepsByField() const { return fields_ == Fields::OneAfterAnother; }
    // Shows the other field. False when this picture has been shown whole, or in the other direction from its first
    // one.
    bool NextField(bool backwards) {
        const bool hasTurned = backwards != backwards_;
        if (!StepsByField() || isOnSecondField_ != hasTurned) return false;
        isOnSecondField_ = !hasTurned;
        isFirstRepeat_ = true;
        picture_ = nullptr;
        return true;
    }

    // Of the picture, or of the field that stands. In its film: an item with a speed of its own has converted the time.
    int64_t Start() const {
        const int64_t own = content_.time.rtStartTime;
        return TimeOfRepeat().rtStartTime - own + SourceTimeOf(frame_).value_or(content_.time).rtStartTime;
    }

    // A frame that comes again because it looks different now goes on where it stood.
    HeldPicture Place() const { return {content_.time.rtStartTime, isOnSecondField_, backwards_}; }
    void GoOnFrom(const HeldPicture& before) {
        if (before.start != content_.time.rtStartTime) return;
        const bool hasTurned = before.backwards != backwards_;
        isOnSecondField_ = before.isOnSecondField != hasTurned;
        isFirstRepeat_ = false;
        RemoveCaptionsAndCues(frame_);
    }
    // Of a device, which drops what is refused. A stream offers it again.
    bool IsLive() const { return content_.time.eFFlags & eZFF_Live; }

    HRESULT MakeRepeat(bool byReference, ComPtr<IZFFrame_I>* repeat) {
        if (!picture_) picture_ = MakePicture();
        const eZFrameClone kind = byReference ? eZFC_Reference : eZFC_Full;
        if (HRESULT hr = CloneFrame(picture_.Get(), repeat->Put(), kind); FAILED(hr)) return hr;
        // The first one has brought these.
        RemoveCaptionsAndCues(picture_.Get());
        RemoveCaptionsAndCues(frame_);
        Z_TIME time = TimeOfRepeat();
        const int64_t sound = FitSound(repeat->Get(), time);
        time.rtEndTime = time.rtStartTime + (sound > 0 ? sound : Duration());
        (*repeat)->FrameTimeSet(&time);
        (*repeat)->FrameAVPropsSet(&content_.props);
        isFirstRepeat_ = false;
        return S_OK;
    }

    // For a step that leaves it. At high speed it also lasts for those that are left out behind it, and the next one
    // would wait for them.
    HRESULT MakeLast(ComPtr<IZFFrame_I>* last) {
        Z_TIME time = content_.time;
        const int64_t own = OwnLength();
        if (time.rtEndTime - time.rtStartTime <= own + kMillisecond) {
            *last = ComPtr<IZFFrame_I>(frame_);
            return S_OK;
        }
        if (HRESULT hr = CloneFrame(frame_, last->Put(), eZFC_Reference); FAILED(hr)) return hr;
        time.rtEndTime = time.rtStartTime + own;
        const int64_t sound = AudioPropsTimeToBytes(&content_.props.audProps, own);
        if (sound < content_.audioBytes) (*last)->FrameAudioSet_I(static_cast<int32_t>(sound), content_.audio);
        return (*last)->FrameTimeSet(&time);
    }

private:
    int64_t OwnLength() const {
        const int64_t length = content_.time.rtEndTime - content_.time.rtStartTime;
        return std::min(FpsToFrameDuration(content_.props.vidProps.dblRate, length), length);
    }

    ComPtr<IZFFrame_I> MakePicture() const {
        ComPtr<IZFFrame_I> whole(frame_);
        if (fields_ == Fields::Both) return whole;
        return MakeStill(whole, content_.props.vidProps, isOnSecondField_ ? eZI_DeinterlaceF2 : eZI_DeinterlaceF1);
    }

    Z_TIME TimeOfRepeat() const {
        Z_TIME time = content_.time;
        const bool begins = isFirstRepeat_ && (time.eFFlags & eZFF_Break);
        time.eFFlags = (begins ? WithBreak(time.eFFlags) : time.eFFlags | eZFF_Pause) & ~eZFF_Live;
        if (!StepsByField()) return time;
        const int64_t middle = time.rtStartTime + OwnLength() / 2;
        (isOnSecondField_ == backwards_ ? time.rtEndTime : time.rtStartTime) = middle;
        return time;
    }

    // Cuts the frame's own sound to one output frame, or plays it again until that is full. Returns its duration.
    int64_t FitSound(IZFFrame_I* repeat, const Z_TIME& time) {
        const Z_AUD_PROPS& format = content_.props.audProps;
        int64_t snapped = Duration();
        const int64_t bytes = rate_ > 0 ? calc_.BytesForDuration(&format, SnapFrameDuration(&snapped))
                                        : calc_.BytesForFrame(&format, time, nullptr, kMaxAudioGap);
        const auto size = static_cast<int32_t>(bytes);
        if (size < content_.audioBytes) {
            repeat->FrameAudioSet_I(size, content_.audio);
        } else if (size > content_.audioBytes) {
            uint8_t* samples = nullptr;
            repeat->FrameAudioSet_I(size, nullptr);
            repeat->FrameAudioGetBytes(nullptr, &samples);
            const int32_t own = content_.audio ? content_.audioBytes : 0;
            for (int32_t at = 0; samples && own > 0 && at < size; at += own)
                std::memcpy(samples + at, content_.audio, std::min(own, size - at));
        }
        return AudioPropsBytesToTime(&format, bytes);
    }

    IZFFrame_I* const frame_;
    bool backwards_ = false;    // as it came: the pause may stand on one from before a turn
    FrameContent content_;
    double rate_ = 0;
    Fields fields_ = Fields::Both;
    ZAudioCalc calc_;
    ComPtr<IZFFrame_I> picture_;
    bool isOnSecondField_ = false;
    bool isFirstRepeat_ = true;
};

// Of a nested list's pause: the list around it may be paused as well, and hold this.
struct Repeat final : Passage {
    void OnStep() override { wasLeft = true; }
    bool wasLeft = false;
};

double OutputRate(FormatSlots& formats, IZFFrame_I* frame, IUnknown* object) {
    Z_AV_PROPS input{}, output{};
    frame->FrameAVPropsGet(&input);
    formats.ResolveOutputFormat(&input, &output, ToCorrect(frame, object));
    return output.vidProps.dblRate;
}

Z_TIME TimeOf(IZFFrame_I* frame) {
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    return time;
}

void Mute(IZFFrame_I* frame) {
    int32_t size = 0;
    frame->FrameAudioGetBytes(&size, nullptr);
    if (size <= 0) return;
    frame->FrameAudioSet_I(size, nullptr);
    if (ComPtr<IZFFrame> meters = QueryFor<IZFFrame>(frame)) meters->ZFAudioGain(nullptr, 0, 0);
}

}    // namespace

// A pause that begins while frames wait to be sent holds the first of them.
HRESULT IZProxyImpl2::PauseAndConvert(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    for (auto onAir = OnAir::Nothing;;) {
        if (HRESULT hr = PauseFrame(channel, source, frame, onAir); hr != S_OK) return hr;
        CActiveAVConverter::TakenBack back;
        const HRESULT hr = pause_.IsPaused()    // a step, which goes out all the same
                               ? ConvertInPause(channel, source, frame)
                               : converter_.ConvertAndOutputFrame(channel, source, frame, &back);
        if (!back.frame) {
            // Also where the picture gives no output frame. One that was refused is offered again, with its cue.
            if (SUCCEEDED(hr)) FireCue(frame);
            return hr;
        }
        onAir = back.onAir;
        if (back.frame == frame) continue;
        back.leftOut.insert(back.leftOut.begin(), back.frame);
        for (const ComPtr<IZFFrame_I>& earlier : back.leftOut) {
            const Z_TIME before = TimeOf(earlier.Get());
            Passage::TellHeldBefore(TimeOf(frame).rtStartTime - before.rtStartTime,
                                    before.rtEndTime - before.rtStartTime);
            SideDataSet(earlier.Get(), kCueTold, 1);
            // Behind a turn it comes again first, or the film would go on beside a later one that nobody has seen.
            const bool hasTurned = PlaysBackwards(source) != bool(before.eFFlags & eZFF_Reverse);
            if (hasTurned) Passage::TellShown();
            const HRESULT held = hasTurned ? E_ABORT : PauseAndConvert(channel, source, earlier.Get());
            const bool follows = Passage::TellFollows();
            if (FAILED(held)) return held;
            if (IsDeliveryRecalled() || !follows) return E_ABORT;    // a start may have come behind that seek
        }
    }
}

HRESULT IZProxyImpl2::ConvertInPause(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    ComPtr<IZFFrame_I> silent;
    if (IsMutedInPause(source)) {    // a clone: the pause may go on with this frame, and be heard
        if (HRESULT hr = CloneFrame(frame, silent.Put(), eZFC_Reference); FAILED(hr)) return hr;
        Mute(silent.Get());
    }
    return converter_.ConvertAndOutputFrame(channel, source, silent ? silent.Get() : frame);
}

// onAir: what the pause has found there of this frame.
// S_OK: the frame goes on; S_FALSE: it was shown, or dropped; OUTPUT_E_HANDLED: a flush took it away.
HRESULT IZProxyImpl2::PauseFrame(const char16_t* channel, IUnknown* source, IZFFrame_I* frame, OnAir onAir) {
    if (pause_.Get() == eRS_Running || passesPause_ == std::this_thread::get_id()) return S_OK;
    Z_TIME time{};
    frame->FrameTimeGet(&time);
    if (onAir != OnAir::Nothing) {    // there it stands
        FireCue(frame);
        GetStages().redrawn = {time.rtStartTime, onAir == OnAir::SecondField, bool(time.eFFlags & eZFF_Reverse)};
    }
    if (time.eFFlags & eZFF_Break) pause_.BreakFrameCame();
    const eRunState before = pause_.Get();
    if (before == eRS_Running) {    // and a switch or a seek may have come since the flush that this frame ends
        if (!PackerIsCurrentSource_I(source)) return PACKER_E_NOT_NOW;
        return IsDeliveryRecalled() ? E_ABORT : S_OK;
    }
    if (before < eRS_PausedWaitBreak) return HoldFrame(channel, source, frame);
    return IsDeliveryRecalled() ? E_ABORT : S_FALSE;    // a stop has overtaken it: it is the next start's first one
}

HRESULT IZProxyImpl2::HoldFrame(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    Stages& stages = GetStages();
    HeldFrame held(frame, stages.pauseFields.Get());
    if (const std::optional<HeldPicture> before = std::exchange(stages.redrawn, {})) held.GoOnFrom(*before);
    pause_.StandAt(PlaceOf(source, held.Start()));
    const auto latestLook = std::chrono::steady_clock::now() + kLongestLook;
    bool wasShown = false, steps = false;
    auto unlessShown = [&](HRESULT answer) { return wasShown ? S_FALSE : answer; };
    eRunState state = eRS_Paused;
    uint64_t turns = 0;    // before the step
    while (PackerIsCurrentSource_I(source)) {
        if (IsStopping()) return PACKER_E_STOPPED;
        if (IsDeliveryRecalled()) return unlessShown(E_ABORT);    // a seek, whose flush may have overtaken this frame
        const bool awaitsLook = !wasShown && Passage::AnyAwaitsLook();
        if ((wasShown || awaitsLook) && !held.IsLive() && Passage::AnyHasNewLook()) {
            if (wasShown) {
                stages.redrawn = held.Place();
                Passage::TellShown();
            }
            return E_ABORT;    // it is offered again
        }
        if (awaitsLook && pause_.IsPaused() && std::chrono::steady_clock::now() < latestLook) {
            SleepMillisecond();
            continue;
        }
        if (steps && turns != pause_.Turns()) steps = false;
        state = steps ? pause_.Get() : pause_.TakeStep(&turns);    // another one is for the next frame
        // A single item may run backwards in a list whose own rate doesn't tell.
        if (state == eRS_Step && !steps && held.NextField(PlaysBackwards(source))) {
            wasShown = false;
            pause_.StandAt(PlaceOf(source, held.Start()));
        } else if (state == eRS_Step) {
            if (!std::exchange(steps, true)) Passage::TellStep();
        } else if (state != eRS_Paused) {
            break;
        }
        if (steps && (!wasShown || Passage::AllHaveNext())) break;
        held.SetRate(OutputRate(Formats(), frame, Identity()));
        ComPtr<IZFFrame_I> repeat;
        if (HRESULT hr = held.MakeRepeat(stages.pauseByReference.Get(), &repeat); FAILED(hr)) return hr;
        Repeat passed;
        ConvertInPause(channel, source, repeat.Get());    // a failed repeat doesn't end the pause
        FireCue(repeat.Get());
        OnRepeated(source);
        if (!wasShown) OnHeld(frame);
        if (!wasShown) Passage::TellHeld();
        if (passed.wasLeft) return S_FALSE;    // by a step of that list, for the next picture
        if (CountPause(held.Duration()) && pause_.Get() != eRS_Paused) break;    // else a list pauses on
        wasShown = true;
        SleepMillisecond();
    }
    if (!PackerIsCurrentSource_I(source)) return unlessShown(PACKER_E_NOT_NOW);    // the pause's end may move a list on
    // The recall that comes with a flush or a stop may have come just after the look above.
    if (state >= eRS_PausedWaitBreak) return IsDeliveryRecalled() ? unlessShown(OUTPUT_E_HANDLED) : OUTPUT_E_HANDLED;
    if (held.StepsByField() && wasShown) return S_FALSE;
    if (!steps) return S_OK;
    ComPtr<IZFFrame_I> last;
    if (HRESULT hr = held.MakeLast(&last); FAILED(hr)) return hr;
    if (HRESULT hr = ConvertInPause(channel, source, last.Get()); FAILED(hr)) return hr;
    FireCue(frame);
    if (turns == pause_.Turns() || held.IsLive()) return S_FALSE;
    stages.redrawn = held.Place();    // the new direction goes on from here
    Passage::TellShown();
    return E_ABORT;
}

void IZProxyImpl2::AwaitSteps_I() {
    if (!pause_.HasSteps() || IsDeliveringThread() || DeliversHere()) return;
    const auto latest = std::chrono::steady_clock::now() + kLongestSteps;
    while (!pause_.HasShownSteps() && std::chrono::steady_clock::now() < latest) SleepMillisecond();
}

std::optional<double> IZProxyImpl2::TurnSteps_I(double position, double picture) {
    const PauseState::Ahead ahead = pause_.Turn();
    if (ahead.steps == 0) return std::nullopt;
    const Z_VID_PROPS input = Formats().GetVideo(eZFT_Input);
    const bool isByField = GetStages().pauseFields.Get() == 2 && GetFieldOrder(&input) != 0;
    // A little behind its start, since many files round their times.
    const double from = ahead.from ? ToSeconds(*ahead.from) + std::abs(picture) / 10 : position;
    return from + ahead.steps * (isByField ? picture / 2 : picture);
}

bool IZProxyImpl2::CountPause(int64_t duration) {
    const bool standsOn = pause_.EndsWith(duration) && IsPauseNeeded_I();
    if (standsOn || !pause_.CountDown(duration)) return false;
    converter_.WaitShown();    // sound alone goes on: its rest isn't filled up with silence
    FireEvent(ToUtf8(PackerSourceNameGet_I()), "start", "pause-done", Identity(),
              ReadOption(Tree(), output_options::kEventSync, "object"));
    ResumeAfterPause_I();
    return true;
}

}    // namespace nolvaret
