#include "output/FileOutput.h"

#include <algorithm>
#include <cmath>

#include "formats/AudioProps.h"
#include "formats/FrameDuration.h"
#include "foundation/DataTag.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameFlags.h"
#include "foundation/FrameRuntime.h"
#include "output/OutputOptions.h"
#include "packer/Passage.h"
#include "platform/system/ComCall.h"
#include "video/Convert.h"
#include "video/FrameContent.h"

namespace nolvaret {
namespace {

constexpr int64_t kMaxGapInFile = 10 * kMillisecond;
constexpr double kFallbackRate = 25;

// The frame's own rate, else what the length of its sound says.
double FindRate(const FrameContent& frame) {
    if (frame.props.vidProps.dblRate > 0) return frame.props.vidProps.dblRate;
    int64_t duration = AudioPropsBytesToTime(&frame.props.audProps, frame.audioBytes);
    const double snapped = duration > 0 ? SnapFrameDuration(&duration) : 0;
    return snapped > 0 ? kSecond / snapped : kFallbackRate;
}

}    // namespace

struct FileOutput::Options {
    explicit Options(PropertyTree& tree) {
        loop.Bind(tree, output_options::kLoop);
        noBreaks.Bind(tree, output_options::kNoBreaks, "file");
        buffers.Bind(tree, output_options::kInputBuffers, "object");
    }
    Bound<bool> loop, noBreaks;
    Bound<int32_t> buffers;
};

// One frame in the step. Time and format are changed in `content`; Write puts them back on the frame.
struct FileOutput::Step {
    ComPtr<IZFFrame_I> frame;
    FrameContent content;

    HRESULT Read() { return content.Read(frame.Get()); }
    Z_TIME& Time() { return content.time; }
    void Write() {
        frame->FrameTimeSet(&content.time);
        frame->FrameAVPropsSet(&content.props);
    }
};

FileOutput::FileOutput() : IZProxyImpl2(CActiveAVConverter::Player::File) {}

FileOutput::~FileOutput() = default;

FileOutput::Options& FileOutput::GetOptions() { return options_.Get(Tree()); }

void FileOutput::InitFileOutput() {
    InitProxy();
    delay_.InitDefaults(Tree(), [this](IZFFrame_I* live) {
        const ComPtr<IUnknown> owner = PackerOwnerGet_I();
        ChannelsPutFrame_I(owner ? owner.Get() : Identity(), live, Serve::OnlyPreview, 0);
    });
}

HRESULT FileOutput::PackerOpen_I(IUnknown* receiver) {
    if (ZRateTimer* pace = networkPace_.Made()) pace->Start();
    return IZProxyImpl2::PackerOpen_I(receiver);
}

HRESULT FileOutput::PackerClose_I() {
    if (ZRateTimer* pace = networkPace_.Made()) pace->Stop();
    return IZProxyImpl2::PackerClose_I();
}

// A stream may drop frames itself while it waits for its turn.
HRESULT FileOutput::PackerReceiverSet_I(IUnknown* receiver, uint32_t flags) {
    if (receiver) networkBase_ = kNextFrame;
    return IZProxyImpl2::PackerReceiverSet_I(receiver, flags);
}

// ---- What comes from the reader ----

CDeqActive* FileOutput::BufferInUse() {
    const bool isFilled = FrameBuffer() && FrameBuffer()->GetCount() > 0;
    if (GetOptions().buffers.Get() <= 0 && !isFilled) return nullptr;
    return &buffer_.Get(
        Identity(), Tree(),
        [this](const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
            return FilterFrame(channel, source, frame);
        },
        [this](const char16_t* channel, IUnknown* source, uint32_t flags) {
            return HandleEndOfStream(channel, source, flags);
        });
}

HRESULT FileOutput::ReceiverPutFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    return ComCall([&] {
        if (!frame) return E_INVALIDARG;
        CDeqActive* buffer = BufferInUse();
        if (!buffer) return FilterFrame(channel, source, frame);
        buffer->SetMaximum(GetOptions().buffers.Get());
        Z_TIME time{};
        frame->FrameTimeGet(&time);
        if (StartsStretch(time.eFFlags) && !(time.eFFlags & eZFF_Reverse)) buffer->Clear(false);
        return buffer->Push(channel, source, frame);
    });
}

HRESULT FileOutput::ReceiverPutEOS_I(const char16_t* channel, IUnknown* source, uint32_t flags) {
    return ComCall([&] {
        // A disconnection is told at once: the thread of the buffer may be waiting for it.
        CDeqActive* buffer = channel ? BufferInUse() : nullptr;
        return buffer ? buffer->Push(channel, source, nullptr, flags) : HandleEndOfStream(channel, source, flags);
    });
}

HRESULT FileOutput::ReceiverPutFlush_I(const char16_t* channel, IUnknown* source, uint32_t flags) {
    return ComCall([&] {
        if (CDeqActive* buffer = FrameBuffer()) buffer->Clear(false);
        if (HRESULT hr = PluginsMediaFlush(source, flags); FAILED(hr)) return hr;
        delay_.Flush(source, flags);
        return GetOptions().noBreaks.Get() ? S_FALSE : OnReceiverFlush(channel, source, flags);
    });
}

HRESULT FileOutput::HandleEndOfStream(const char16_t* channel, IUnknown* source, uint32_t flags) {
    if (channel) {
        if (!PackerIsCurrentSource_I(source)) return PACKER_E_NOT_NOW;
        OnArrival();
        if (!WaitShown()) return E_ABORT;
        const HRESULT hr = EndFile(channel, source, true);
        return hr == PACKER_E_NOT_NOW || hr == E_ABORT ? hr : S_OK;    // not taken: it is to come again
    }
    OnDisconnected();
    if (GetOptions().noBreaks.Get()) return S_FALSE;
    SetRunState_I(0, eRS_WaitBreak);
    return OnReceiverEOS(channel, source, flags);
}

// ---- The step ----

HRESULT FileOutput::ProcessFrame_I(const char16_t* channel, IUnknown* source, IZFFrame_I* frame) {
    Step step{ComPtr<IZFFrame_I>(frame), {}};
    if (HRESULT hr = step.Read(); FAILED(hr)) return hr;

    auto closed = [this] { return GetState() == eZS_Closed; };
    DeliveryLock::Guard hold(frameLock_, [&] { return closed() || !MayDeliver(source); });
    if (closed()) return S_FALSE;
    if (!hold || !PackerIsCurrentSource_I(source)) return RefuseFrame(step.Time());

    struct Passed final : Passage {
        explicit Passed(FileOutput& file) : file(file), stub(file.imageStub_.Get()) {}
        bool HasNewLook() override { return file.imageStub_.Get() != stub; }
        void OnHeldBefore(int64_t distance, int64_t) override { file.OnHeldBefore(heldBefore = distance); }
        void OnFollows() override { file.OnHeldBefore(-std::exchange(heldBefore, 0)); }
        FileOutput& file;
        const ComPtr<IZFFrame> stub;
        int64_t heldBefore = 0;
    } passed(*this);
    if (HRESULT hr = ReplaceWithImageStub(&step); FAILED(hr)) return hr;
    if (GetInternalReceiver() > 0)
        if (HRESULT hr = WaitForReceiver(source, step); hr != S_OK) return hr;
    return FinishFrame(channel, source, &step);
}

// Not the current source. A network stream can't wait, so its frame is dropped; any other is offered again.
HRESULT FileOutput::RefuseFrame(const Z_TIME& time) {
    if (!(time.eFFlags & eZFF_Net)) return PACKER_E_NOT_NOW;
    networkBase_ = kNextFrame;
    return S_FALSE;
}

HRESULT FileOutput::Blacken(Step* step) {
    ComPtr<IZFFrame_I> black;
    if (HRESULT hr = CloneFrame(step->frame.Get(), black.Put(), eZFC_Full); FAILED(hr)) return hr;
    uint8_t* pixels = nullptr;
    if (HRESULT hr = black->FrameVideoGetBytes(nullptr, &pixels); FAILED(hr)) return hr;
    if (!pixels) return E_FAIL;
    const ImageView picture = MakeImageView(step->content.props.vidProps, pixels);
    if (HRESULT hr = FillImage(picture, kOpaqueBlack); FAILED(hr)) return hr;
    step->frame = std::move(black);
    return step->Read();
}

HRESULT FileOutput::ReplaceWithImageStub(Step* step) {
    ComPtr<IZFFrame> stub = imageStub_.Get(), shown;
    if (!stub || (isStubBlack_ && SUCCEEDED(Blacken(step)))) return S_OK;
    if (HRESULT hr = stub->ZFClone(shown.Put(), eZFC_VideoRef, eZFCC_Default); FAILED(hr)) return hr;
    FrameContent& content = step->content;
    ComPtr<IZFFrame_I> frame = QueryFor<IZFFrame_I>(shown.Get());
    if (!frame) return E_NOINTERFACE;
    shown->ZFAudioSet(&content.props.audProps, content.audioBytes, content.audio);

    const double rate = FindRate(content);
    Z_AV_PROPS picture{};
    frame->FrameAVPropsGet(&picture);
    content.props.vidProps = picture.vidProps;
    content.props.vidProps.dblRate = rate;

    CopyAttachments(step->frame.Get(), frame.Get());
    step->frame = std::move(frame);
    step->Write();
    return step->Read();
}

HRESULT FileOutput::WaitForReceiver(IUnknown* source, const Step& step) {
    const bool isOnAir = HasReceiver();
    if (!isOnAir) SetLastFrame_I(step.frame.Get());    // on air only finished frames are kept
    const Z_TIME& time = step.content.time;
    const bool runsOn = RunsOn(*step.frame.Get(), time.eFFlags) && (isOnAir || !CanStand(source));
    const bool waits = !runsOn && !isOnAir;
    HRESULT hr = PackerReceiverWait_I(runsOn, source, nullptr, nullptr, nullptr);
    // The first frame of the next item waits here for long. It comes again, with the filters or the format that were
    // set meanwhile.
    if (hr == S_OK && waits && Passage::AnyHasNewLook()) return PACKER_E_NOT_NOW;
    if (hr != S_OK && (time.eFFlags & eZFF_Net)) RunOn(step.frame.Get());
    return hr == S_FALSE ? EXCHANGE_S_OFF_AIR : hr;
}

// A network stream whose turn hasn't come.
void FileOutput::RunOn(IZFFrame_I* dropped) {
    networkBase_ = kNextFrame;
    networkPace_.Get().WaitFrame(dropped);    // or the stream would run through at full speed
}

HRESULT FileOutput::FinishFrame(const char16_t* channel, IUnknown* source, Step* step) {
    Z_TIME& time = step->Time();
    const bool hasRunOn = networkBase_ == kNextFrame;
    if (time.eFFlags & eZFF_Net) {
        ComPtr<IZFFrame_I> own;    // the list may refuse it, and then it comes again with its own time
        if (HRESULT hr = CloneFrame(step->frame.Get(), own.Put(), eZFC_Reference); FAILED(hr)) return hr;
        step->frame = std::move(own);
        const int64_t base = networkBase_ != kNextFrame
                                 ? std::min(networkBase_.load(), time.rtStartTime)
                                 : time.rtStartTime - std::max(networkStart_.exchange(0), ToRefTime(StreamTime()));
        networkBase_ = base;
        time.rtStartTime -= base;
        time.rtEndTime -= base;
    }
    OnArrival();
    StampFrameTimecode(&time);
    if (PlaysNews()) SetMark(step->frame.Get(), kNewsTag);
    if (Passage::AnyIsOvertaken()) SetMark(step->frame.Get(), kStandsInTag);
    bool cameAsLast = false;
    const double rate = PlaybackRate();
    const OutPoint position = OutPointCheck(&time, rate, &cameAsLast);
    if (position == OutPoint::HeldBack) return Passage::AnyIsOvertaken() ? E_ABORT : PACKER_E_NOT_NOW;

    HRESULT hr = OUTPUT_E_HANDLED;
    if (position != OutPoint::Beyond) {
        step->frame->FrameTimeSet(&time);
        if (delay_.ProcessFrame(source, &step->frame) == S_OK) step->Read();
        PrepareNextPass();
        // A list puts the frames on a line of its own, and finds its place by their times in the film.
        const bool runsOn = GetOptions().noBreaks.Get() && GetInternalReceiver() == 0;
        const RebaseState line = timeline_;
        const Z_TIME inFilm = time;
        if (runsOn) time = RebaseFrameTime(timeline_, &step->content.props.vidProps, time, kMaxGapInFile);
        step->Write();
        hr = PutThroughTracks(channel, source, step->frame.Get());
        if (runsOn && FAILED(hr)) {    // it may be offered again
            timeline_ = line;
            step->frame->FrameTimeSet(&inFilm);
        }
        // A frame that comes again, as after a pause at the out point, must not pass for the last of its media.
        if (position == OutPoint::Last && !cameAsLast && (GetInternalReceiver() > 0 || FAILED(hr))) {
            time.eFFlags &= ~eZFF_Last;
            step->frame->FrameTimeSet(&time);
        }
        if (hr == PLAYLIST_E_BEHIND_RANGE) return EndStream(channel, source);
        if (hr == PACKER_E_NO_RECEIVER && (time.eFFlags & eZFF_Net)) {    // also of the nested list that it plays in
            RunOn(step->frame.Get());
            return S_FALSE;
        }
        // The playlist has disconnected: the reader offers the frame again, which then waits for the next receiver.
        if (hr == PACKER_E_NO_RECEIVER || hr == E_ABORT) return PACKER_E_NOT_NOW;
        if (FAILED(hr) || hr == EXCHANGE_S_OFF_AIR) return hr;
        // It counts from the next frame that isn't shown: up to a second on air would be made up for.
        if (ZRateTimer* pace = hasRunOn ? networkPace_.Made() : nullptr) pace->Reset();
        if (position == OutPoint::Last) OnLastFrameOut();
        if (position == OutPoint::Last && StartsStretch(time.eFFlags)) {    // a pause holds it as the one on air
            time.eFFlags &= ~eZFF_Break;
            step->frame->FrameTimeSet(&time);
        }
    }
    if (position == OutPoint::Inside || (GetInternalReceiver() > 0 && !HasReceiver())) return hr;
    if (!WaitShown()) return E_ABORT;
    auto isReversed = [&] { return std::signbit(PlaybackRate()) != std::signbit(rate); };
    if (!isReversed()) {
        auto goesOn = [&] { return PackerIsCurrentSource_I(source) && HasNewEnd(); };
        if (goesOn()) return position == OutPoint::Last ? hr : PACKER_E_NOT_NOW;
        const HRESULT ended = EndFile(channel, source, cameAsLast);
        // The transition that leads away from here begins with a frame that wasn't shown.
        if (ended == PLAYLIST_S_IN_TRANSITION && position == OutPoint::Beyond && !cameAsLast) return PACKER_E_NOT_NOW;
        const bool isShown = position == OutPoint::Last && goesOn();    // the range was made longer at that moment
        if (ended != E_ABORT || !(isShown || isReversed())) return ended;
    }
    return position == OutPoint::Last ? hr : E_ABORT;    // turned round while this frame was being shown
}

HRESULT FileOutput::EndFile(const char16_t* channel, IUnknown* source, bool cameAsLast) {
    HRESULT hr = OnEndOfFile(channel, source, GetOptions().loop.Get() ? 1 : -1, cameAsLast);
    return hr == S_OK ? OUTPUT_E_HANDLED : hr == S_FALSE ? PACKER_E_NOT_NOW : hr;
}

// Before a frame that wasn't shown.
HRESULT FileOutput::EndStream(const char16_t* channel, IUnknown* source) {
    if (!WaitShown()) return E_ABORT;
    const HRESULT hr = EndFile(channel, source, false);
    // With that frame it begins again, goes on behind a pause, or plays on in the transition that leads away from it.
    return hr == PLAYLIST_S_IN_TRANSITION || hr == E_ABORT || GetOptions().loop.Get() ? PACKER_E_NOT_NOW : hr;
}

// Opens the file once more in good time, so that it begins again without a gap.
void FileOutput::PrepareNextPass() {
    if (!IsStreamTarget() && (GetOptions().loop.Get() || fastRewind_) && !HasNextPass()) PrepareNext();
}

}    // namespace nolvaret
