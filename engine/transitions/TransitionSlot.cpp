#include "transitions/TransitionSlot.h"

#include <nolvaret/Interfaces.h>

#include <vector>

#include "formats/AudioProps.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameRuntime.h"
#include "packer/PackerInterfaces.h"
#include "platform/system/WorkPool.h"
#include "proptree/PropertyTree.h"
#include "transitions/RunningTransition.h"

namespace nolvaret {
namespace {

constexpr uint32_t kWithoutEnd = 1;    // a disconnection that sends the list no end of stream

// Gives a frame without a picture a black one, and one without sound silence, where the output has them.
HRESULT ConformFrameToProps(ComPtr<IZFFrame_I>* frame, const Z_AV_PROPS& output) {
    FrameContent content;
    if (HRESULT hr = content.Read(frame->Get()); FAILED(hr)) return hr;
    const Z_AUD_PROPS audio = content.props.audProps;
    const auto samples = static_cast<int32_t>(AudioPropsBytesToSamples(&audio, content.audioBytes));
    if (IsVideoPropsDefined(&output.vidProps) && !HasPicture(content)) {
        content.props.vidProps = output.vidProps;
        ComPtr<IZFFrame_I> black;
        if (HRESULT hr = FactoryCreateFrameFromMem(content.props, nullptr, samples, content.audio, black.Put());
            FAILED(hr))
            return hr;
        black->FrameTimeSet(&content.time);
        *frame = std::move(black);
    }
    if (!AudioPropsIsValid(&output.audProps) || samples > 0) return S_OK;
    const int64_t bytes = AudioPropsTimeToBytes(&output.audProps, PlayedDuration(content));
    auto sound = frame->As<IZFFrame>();
    if (!sound || bytes <= 0 || bytes > INT32_MAX) return S_OK;
    return sound->ZFAudioSet(&output.audProps, static_cast<int32_t>(bytes), nullptr);
}

void CloseObject(const ComPtr<IZPacker_I>& packer) {
    if (auto object = packer.As<IZObject>())
        object->ObjectClose();
    else
        packer->PackerClose_I();
}

}    // namespace

// Each side holds the Run that it works on, so it never meets the state of a later transition.
struct TransitionSlot::Run {
    Run(TransitionDescription description, bool mutesOutgoing) : sides(std::move(description), mutesOutgoing) {}

    bool IsFrom(IUnknown* object) const { return IsSameObject(outgoingSource.Get(), object); }
    bool IsInto(IUnknown* object) const { return IsSameObject(incomingSource.Get(), object); }

    RunningTransition sides;
    ComPtr<IZPacker_I> outgoingSource;
    ComPtr<IUnknown> incomingSource;
    bool keepSource = false;
    std::vector<std::function<void()>> afterwards;    // under the slot's lock
};

TransitionSlot::TransitionSlot() = default;

TransitionSlot::~TransitionSlot() { TransitionRelease(); }

std::shared_ptr<TransitionSlot::Run> TransitionSlot::Current() const {
    if (!isRunning_) return nullptr;
    Hold hold(lock_);
    return run_;
}

// ---- Around a switch ----

HRESULT TransitionSlot::TransitionBegin(TransitionItem& outgoing, TransitionItem& incoming, Begin how) {
    TransitionRelease();
    const XMLParse::XMLNodePtr from = outgoing.Tree().GetPropsNode(), to = incoming.Tree().GetPropsNode();
    std::optional<TransitionDescription> description =
        TransitionDescription::TransitionChooseDescription(from, to, how.outgoingFirst);
    if (!description) return S_FALSE;
    to->RemoveAttribute("trans_pos");

    auto run = std::make_shared<Run>(std::move(*description), GetNodeAttribute(from, "audio", -1) == 0);
    run->incomingSource = incoming.InnerObject();
    run->outgoingSource = outgoing.InnerObject().As<IZPacker_I>();
    if (!run->outgoingSource) return E_NOINTERFACE;
    const HRESULT detached = how.keepOutgoing ? S_FALSE : outgoing.DetachItemObject();
    if (FAILED(detached)) return detached;
    run->keepSource = detached == S_FALSE;

    Hold hold(lock_);
    run_ = std::move(run);
    isRunning_ = true;
    return S_OK;
}

void TransitionSlot::TransitionRelease() { End(nullptr); }

// Ends this transition if it still runs; null ends the one that runs.
void TransitionSlot::End(const std::shared_ptr<Run>& run) {
    Hold ending(endLock_);
    std::shared_ptr<Run> ended;
    {
        Hold hold(lock_);
        if (!run_ || (run && run != run_)) return;
        ended = std::move(run_);
        isRunning_ = false;
    }
    ended->outgoingSource->PackerReceiverSet_I(nullptr, kWithoutEnd);
    ended->sides.End();
    // A close waits for the object's threads, and this may be one of them. So may the last Release.
    QueueWork([ended = std::move(ended)] {
        if (!ended->keepSource) CloseObject(ended->outgoingSource);
        for (const std::function<void()>& work : ended->afterwards) work();
    });
}

// ---- Per frame ----

HRESULT TransitionSlot::TransitionMixVideo(IUnknown* source, IZFFrame_I* frame, const Z_AV_PROPS& output) {
    const std::shared_ptr<Run> run = Current();
    if (!run) return TRANSITION_E_NONE;
    if (!run->IsFrom(source)) return TRANSITION_E_OTHER_SOURCE;
    ComPtr<IZFFrame_I> conformed(frame);
    ConformFrameToProps(&conformed, output);    // else it is mixed with what it has
    run->sides.PutOutgoing(conformed.Get());
    return S_OK;
}

HRESULT TransitionSlot::TransitionMixAudio(IUnknown* source, ComPtr<IZFFrame_I>* frame, const Z_AV_PROPS& output) {
    const std::shared_ptr<Run> run = Current();
    if (!run) return TRANSITION_E_NONE;
    if (!run->IsInto(source)) return TRANSITION_E_OTHER_SOURCE;
    ConformFrameToProps(frame, output);    // as above
    const HRESULT hr = run->sides.MixIncoming(frame, output.vidProps);
    if (hr != S_FALSE) return hr;
    End(run);
    return S_OK;
}

HRESULT TransitionSlot::TransitionPutLastFrame(IUnknown* endingSource, IZFFrame_I* lastFrame) {
    const std::shared_ptr<Run> run = Current();
    if (!run) return TRANSITION_E_NONE;
    if (run->IsInto(endingSource)) {
        End(run);
        return S_OK;
    }
    if (!run->IsFrom(endingSource)) return TRANSITION_E_OTHER_SOURCE;
    run->sides.FreezeOutgoing(lastFrame);
    Hold ending(endLock_);
    if (Current() != run) return TRANSITION_E_NONE;
    run->outgoingSource->PackerReceiverSet_I(nullptr, kWithoutEnd);
    return S_FALSE;
}

bool TransitionSlot::TransitionLoseSide() {
    const std::shared_ptr<Run> run = Current();
    if (!run) return false;
    End(run);
    const auto incoming = run->incomingSource.As<IZPacker_I>();
    return incoming && incoming->PackerReceiverGet_I(nullptr, nullptr) == S_OK;
}

// ---- What runs ----

TransitionSlot::Outgoing TransitionSlot::TransitionHasItem(IUnknown* object) const {
    const std::shared_ptr<Run> run = Current();
    if (!run || !run->IsFrom(object)) return Outgoing::None;
    return run->keepSource ? Outgoing::Kept : Outgoing::Detached;
}

bool TransitionSlot::AfterTransitionFrom(IUnknown* object, std::function<void()> work) {
    const std::shared_ptr<Run> run = Current();
    if (!run || !run->IsFrom(object)) return false;
    Hold hold(lock_);
    if (run_ != run) return false;
    run->afterwards.push_back(std::move(work));
    return true;
}

}    // namespace nolvaret
