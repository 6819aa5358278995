#include "transitions/RunningTransition.h"

#include <chrono>
#include <utility>

#include "formats/VideoFormats.h"
#include "foundation/FrameRuntime.h"
#include "packer/IZPackerImpl.h"
#include "transitions/TransitionSlot.h"

namespace nolvaret {
namespace {

using Clock = std::chrono::steady_clock;

constexpr std::chrono::milliseconds kRecallInterval{10};    // a packer that recalls a frame can't wake us
constexpr int64_t kTimeTolerance = 10 * kMillisecond;

// Both fields of a picture that stands still would flicker. And a still sets no pace: it isn't live.
ComPtr<IZFFrame_I> StillOf(IZFFrame_I* frame) {
    ComPtr<IZFFrame_I> still;
    FrameContent content;
    if (!frame || FAILED(content.Read(frame)) || !HasPicture(content)) return nullptr;
    if (FAILED(CloneFrame(frame, still.Put(), eZFC_Reference))) return nullptr;
    if (GetFieldOrder(&content.props.vidProps) != 0) content.props.vidProps.eInterlace = eZI_DeinterlaceF1;
    content.props.bLocked = 0;
    content.time.eFFlags &= ~eZFF_Live;
    still->FrameAVPropsSet(&content.props);
    still->FrameTimeSet(&content.time);
    return still;
}

}    // namespace

RunningTransition::RunningTransition(TransitionDescription description, bool mutesOutgoing)
    : description_(std::move(description)), mutesOutgoing_(mutesOutgoing), pictures_(description_.Type()) {}

void RunningTransition::End() {
    Hold hold(lock_);
    isOver_ = true;
    wake_.notify_all();
}

// ---- The outgoing side ----

void RunningTransition::PutOutgoing(IZFFrame_I* frame) {
    FrameContent content;
    if (FAILED(content.Read(frame))) return;

    Hold hold(lock_);
    if (!WaitUntilWanted(hold)) return;    // only the first frame waits here, to learn the formats
    // While a whole frame of its sound is left over, the picture that belongs to that sound stays.
    const bool isAhead = outgoing_.frame && sound_.OutgoingAhead() > 0 && sound_.OutgoingLasts(PlayedDuration(content));
    if (HasPicture(content) && !isAhead) {
        const MixFormat format = mixFormat_;
        hold.unlock();
        OutgoingPicture picture{ComPtr<IZFFrame_I>(frame), FitToMixFormat(frame, format)};
        hold.lock();
        outgoing_ = std::move(picture);
    }
    outgoing_.isFrozen = false;
    sound_.PutOutgoing(content, mutesOutgoing_);
    isWanted_ = false;
    wake_.notify_all();
    WaitUntilWanted(hold);
}

bool RunningTransition::WaitUntilWanted(Hold& hold) {
    while (!isWanted_ && !isOver_ && !IsDeliveryRecalled()) wake_.wait_for(hold, kRecallInterval);
    return isWanted_ && !isOver_;
}

void RunningTransition::FreezeOutgoing(IZFFrame_I* lastFrame) {
    Hold hold(lock_);
    const ComPtr<IZFFrame_I> last = outgoing_.frame ? outgoing_.frame : ComPtr<IZFFrame_I>(lastFrame);
    hold.unlock();
    OutgoingPicture still{StillOf(last.Get()), nullptr, true};
    hold.lock();
    outgoing_ = std::move(still);
    wake_.notify_all();
}

// ---- The incoming side ----

HRESULT RunningTransition::MixIncoming(ComPtr<IZFFrame_I>* frame, const Z_VID_PROPS& output) {
    FrameContent content;
    if (HRESULT hr = content.Read(frame->Get()); FAILED(hr)) return hr;

    Hold hold(lock_);
    RebaseState line = incomingTimeState_;
    content.time = RebaseFrameTime(line, &content.props.vidProps, content.time, kTimeTolerance);
    const int64_t start = startTime_ == kNoTime ? content.time.rtStartTime : startTime_;
    const std::optional<TransitionPositions> positions =
        description_.PositionsAt(content.time.rtStartTime - start, content.time.rtEndTime - start);
    const MixFormat format = TransitionGetMixFormat(content.props.vidProps, output);
    mixFormat_ = format;
    sound_.UseFormatOf(content);

    const Supply supply = positions ? WaitForOutgoing(hold, content) : Supply::Enough;
    if (supply == Supply::Recalled) return E_ABORT;
    if (!positions || supply == Supply::Stalled || isOver_) {
        sound_.Finish(frame->Get(), content);
        return S_FALSE;
    }
    incomingTimeState_ = line;
    if (std::exchange(startTime_, start) == kNoTime) SideDataSet(frame->Get(), kBeginsTransition, 1);
    sound_.Mix(frame->Get(), content, *positions, outgoing_.isFrozen);
    OutgoingPicture outgoing = outgoing_;
    if (!sound_.OutgoingLasts(sound_.NeededFor(content))) AskForMore();
    hold.unlock();

    MixPicture(frame, std::move(outgoing), positions->video, format);
    return S_OK;
}

RunningTransition::Supply RunningTransition::WaitForOutgoing(Hold& hold, const FrameContent& incoming) {
    const Clock::time_point limit = Clock::now() + longestStall.load();
    while (!isOver_ && !outgoing_.isFrozen) {
        if (sound_.OutgoingLasts(sound_.NeededFor(incoming))) break;
        AskForMore();
        if (IsDeliveryRecalled()) return Supply::Recalled;
        if (Clock::now() >= limit) return Supply::Stalled;
        wake_.wait_for(hold, kRecallInterval);
    }
    return Supply::Enough;
}

void RunningTransition::AskForMore() {
    if (!std::exchange(isWanted_, true)) wake_.notify_all();
}

// A picture that can't be mixed goes on as it is, with the mixed sound.
void RunningTransition::MixPicture(ComPtr<IZFFrame_I>* frame, OutgoingPicture outgoing, double position,
                                   const MixFormat& format) {
    Hold mixing(pictureLock_);
    ComPtr<IZFFrame_I> mixed;
    if (pictures_.TransitionMixFrames(frame->Get(), &outgoing, position, description_.Type(), format, &mixed) == S_OK)
        *frame = std::move(mixed);
    Hold hold(lock_);
    if (outgoing_.frame == outgoing.frame) outgoing_.fitted = outgoing.fitted;    // it may be shown again
}

}    // namespace nolvaret
