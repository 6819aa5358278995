/*
 * Leads one playing object into the next, and stacks transitions when another switch comes before
 * the last has ended. Each switch makes a Run; the older Run stays under it and feeds its outgoing
 * side. Frames of an outgoing object enter by TransitionMixVideo, and those of the newest incoming
 * object are mixed with them in TransitionMixAudio. The chain of runs is guarded by lock_, while
 * endLock_ lets one ending happen at a time and is taken first where both are needed. Objects are
 * closed on the work pool.
 */
#include "transitions/TransitionSlot.h"

#include <nolvaret/Interfaces.h>

#include <vector>

#include "formats/AudioProps.h"
#include "formats/FrameProps.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameRuntime.h"
#include "packer/PackerInterfaces.h"
#include "platform/system/WorkPool.h"
#include "proptree/PropertyTree.h"
#include "transitions/RunningTransition.h"

namespace nolvaret {
namespace {

constexpr uint32_t kWithoutEnd = 1;    // a disconnection that sends the list no end of stream
constexpr int kMostOutgoing = 8;       // objects that play on at once: each film takes a decoder

// Gives a frame without a picture a black one, and one without sound silence, where the output has them.
HRESULT ConformFrameToProps(ComPtr<IZFFrame_I>* frame, const Z_AV_PROPS& output) {
    FrameContent content;
    if (HRESULT hr = content.Read(frame->Get()); FAILED(hr)) return hr;
    const Z_AUD_PROPS audio = content.props.audProps;
    const auto samples = static_cast<int32_t>(AudioPropsBytesToSamples(&audio, content.audioBytes));
    if (IsVideoPropsDefined(&output.vidProps) && !HasPicture(content)) {
        // The new frame takes the output's picture format, but keeps its own sound and time.
        content.props.vidProps = output.vidProps;
        ComPtr<IZFFrame_I> black;
        if (HRESULT hr = FactoryCreateFrameFromMem(content.props, nullptr, samples, content.audio, black.Put());
            FAILED(hr))
            return hr;
        black->FrameTimeSet(&content.time);
        *frame = std::move(black);
    }
    // A frame that has sound keeps it, whatever its format.
    if (!AudioPropsIsValid(&output.audProps) || samples > 0) return S_OK;
    // The silence lasts as long as the frame plays: 40 ms at 48 kHz in 16-bit stereo are 1920
    // samples, or 7680 bytes.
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
    // Members are set in the order of their declaration, and this relies on it: sides uses both
    // arguments before they are moved away, and leavesThrough needs outgoingProps.
    Run(TransitionDescription description, XMLParse::XMLNodePtr outgoingItem, RunningTransition::OnFirst onFirst)
        : sides(std::move(description), GetNodeAttribute(outgoingItem, "audio", -1) == 0, onFirst),
          outgoingProps(std::move(outgoingItem)),
          leavesThrough(ThroughPicture::Find(GetNodeAttribute(GetNode(outgoingProps, "transition_out"), "type", ""))),
          onFirstOutgoing(std::move(onFirst)) {}

    bool IsFrom(IUnknown* object) const { return IsSameObject(outgoingSource.Get(), object); }
    bool IsInto(IUnknown* object) const { return IsSameObject(incomingSource.Get(), object); }
    // Nothing of this transition has been seen yet, so a new switch can still replace it instead
    // of being stacked on it.
    bool IsToBringIn(IUnknown* object) { return IsInto(object) && !sides.HasBegun() && !hasStandIn; }

    RunningTransition sides;
    const XMLParse::XMLNodePtr outgoingProps;
    const std::shared_ptr<ThroughPicture> leavesThrough;    // kept for a redirection: the item may be closed by then
    const RunningTransition::OnFirst onFirstOutgoing;
    ComPtr<IZPacker_I> outgoingSource;
    ComPtr<IUnknown> incomingSource;
    // The outgoing object still belongs to its item, so LetGo disconnects it but doesn't close it.
    bool keepSource = false;
    bool playsOn = false;                 // behind its out point
    std::shared_ptr<Run> under;           // still leads into our outgoing side; under the slot's lock
    // Set once and not taken back. From then on FindFrom passes this run over, so the object's
    // late frames find no place in it.
    std::atomic<bool> hasLetGo{false};    // of its outgoing object
    // Set by the first StandStill that finds a run underneath, so that only one loop feeds the
    // outgoing side.
    std::atomic<bool> hasStandIn{false};
    std::vector<std::function<void()>> afterwards;    // under the slot's lock

    // Takes the place of an outgoing object that gives no more frames, while the run underneath
    // still has a mix to show. It ends when that run gives no further frame or this side accepts
    // none, and then freezes the picture.
    void StandInForOutgoing(Run& underneath, IZFFrame_I* lastFrame) {
        ComPtr<IZFFrame_I> frame;
        SoundFade::Heard heard;
        while (underneath.sides.MixRepeated(&frame, &heard) == S_OK && sides.PutOutgoing(frame.Get(), heard)) {
        }
        sides.FreezeOutgoing(lastFrame);
    }
};

TransitionSlot::TransitionSlot() = default;

TransitionSlot::~TransitionSlot() { TransitionRelease(); }

std::shared_ptr<TransitionSlot::Run> TransitionSlot::Current() const {
    Hold hold(lock_);
    // The caller gets a share of its own, so the run stays alive even if another thread ends it
    // meanwhile.
    return run_;
}

// Searches from the newest run down. While A leads into B and B into C, A is found in the lower
// run and B in the upper one.
std::shared_ptr<TransitionSlot::Run> TransitionSlot::FindFrom(IUnknown* object) const {
    std::shared_ptr<Run> run = Current();
    while (run && (run->hasLetGo || !run->IsFrom(object))) run = Under(*run);
    return run;
}

std::shared_ptr<TransitionSlot::Run> TransitionSlot::Under(const Run& run) const {
    Hold hold(lock_);
    return run.under;
}

// ---- Around a switch ----

HRESULT TransitionSlot::TransitionBegin(TransitionItem& outgoing, TransitionItem& incoming, Begin how) {
    // The object to be left hasn't come on yet. If A was to lead into B and the switch is now to
    // C, A leads into C directly.
    if (const std::shared_ptr<Run> last = Current(); last && last->IsToBringIn(outgoing.InnerObject().Get()))
        return Redirect(last, incoming, how.outgoingFirst);
    const XMLParse::XMLNodePtr from = outgoing.Tree().GetPropsNode(), to = incoming.Tree().GetPropsNode();
    std::optional<TransitionDescription> description =
        TransitionDescription::TransitionChooseDescription(from, to, how.outgoingFirst);
    if (!description) return S_FALSE;
    to->RemoveAttribute("trans_pos");

    auto run = std::make_shared<Run>(std::move(*description), from, std::move(how.onFirstOutgoing));
    run->incomingSource = incoming.InnerObject();
    run->outgoingSource = outgoing.InnerObject().As<IZPacker_I>();
    if (!run->outgoingSource) return E_NOINTERFACE;
    run->under = Current();
    // An older run can only feed this one if it leads into the object that now goes out. Otherwise
    // the whole chain is ended.
    if (run->under && !run->under->IsInto(run->outgoingSource.Get())) {
        TransitionRelease();
        run->under = nullptr;
    }
    // S_FALSE, from the caller's wish or the item's answer, means that the object stays with its
    // item.
    const HRESULT detached = how.keepOutgoing ? S_FALSE : outgoing.DetachItemObject();
    if (FAILED(detached)) return detached;
    run->keepSource = detached == S_FALSE;
    // A detached object has lost its out point and plays on anyway; only one that stays has to be
    // asked.
    run->playsOn = !run->keepSource || outgoing.PlayOnBehindEnd();
    // Done before the run is published, while no other thread can find it.
    SettleUnder(*run);

    Hold hold(lock_);
    run_ = std::move(run);
    return S_OK;
}

// Before it begins: an object that comes back on air stops fading out, and goes on as loud as it was. Of too many that
// play on, only a picture stays of the oldest ones.
void TransitionSlot::SettleUnder(Run& run) {
    double volume = 1;
    // Counts the objects that play on, beginning with the new run's own.
    int outgoing = 1;
    bool isBack = false;
    const std::shared_ptr<Run> onAir = Under(run);
    for (std::shared_ptr<Run> last = onAir; last; last = Under(*last)) {
        const std::shared_ptr<Run> before = Under(*last);
        // The share of this object in what is heard now: the product of all fades on its way up.
        // If A leads into B at 0.5 and B into C at 0.6, A is heard at 0.3 and comes back in at
        // that volume.
        volume *= last->sides.OutgoingVolume();
        if (!isBack && last->IsFrom(run.incomingSource.Get())) {
            isBack = true;
            // Asked first, while the older run still has its outgoing side as it was.
            const bool isHeard = onAir->sides.IsHeard(outgoing - 1);
            Rest(last);
            if (!before) last->sides.StopOutgoingSound();
            // The object was still fading in from the run before, so that fade lowers its volume
            // as well.
            if (before) volume *= before->sides.IncomingVolume();
            run.sides.StartIncomingSoundAt(isHeard ? volume : 0, outgoing);
        }
        // The new run's object and seven older ones may play on. The eighth older one is frozen.
        if (++outgoing <= kMostOutgoing) continue;
        last->sides.FreezeOutgoing(nullptr);
        if (before) End(before);
        Rest(last);
    }
}

// Replaces a transition that hasn't begun by one from the same outgoing object into another
// incoming one. The object isn't detached again: its source, its ownership and what lies
// underneath are carried over.
HRESULT TransitionSlot::Redirect(const std::shared_ptr<Run>& last, TransitionItem& incoming, bool outgoingFirst) {
    const XMLParse::XMLNodePtr to = incoming.Tree().GetPropsNode();
    const ComPtr<IUnknown> next = incoming.InnerObject();
    if (last->IsFrom(next.Get())) return CallOff(last);
    // The properties kept in the run are used, since the outgoing item may be closed by now.
    std::optional<TransitionDescription> description =
        TransitionDescription::TransitionChooseDescription(last->outgoingProps, to, outgoingFirst);
    if (!description) return S_FALSE;
    to->RemoveAttribute("trans_pos");

    auto run = std::make_shared<Run>(std::move(*description), last->outgoingProps, last->onFirstOutgoing);
    run->incomingSource = next;
    run->outgoingSource = last->outgoingSource;
    run->keepSource = last->keepSource;
    run->playsOn = last->playsOn;
    run->under = Under(*last);
    SettleUnder(*run);
    // The outgoing side may have been frozen already. Its object would send nothing more, so the
    // still picture is handed on.
    if (const ComPtr<IZFFrame_I> still = last->sides.FrozenPicture()) run->sides.FreezeOutgoing(still.Get());
    {
        Hold ending(endLock_);
        Hold hold(lock_);
        // Looked at again under both locks, since the run may have ended while the new one was
        // prepared.
        if (run_ != last || last->hasLetGo) return S_FALSE;    // it has just ended
        // The work waits for the outgoing object, which now belongs to the new run. The old run
        // won't let go of it, so work left there would not be done.
        std::swap(run->afterwards, last->afterwards);
        run_ = std::move(run);
    }
    last->sides.End();    // its outgoing frame is offered again
    if (const auto passedOver = last->incomingSource.As<IZPacker_I>())
        passedOver->PackerReceiverSet_I(nullptr, kWithoutEnd);
    return S_OK;
}

// The object that it was to lead away from is back: what leads into that goes on, as if there had been no switch.
HRESULT TransitionSlot::CallOff(const std::shared_ptr<Run>& last) {
    {
        Hold ending(endLock_);
        {
            Hold hold(lock_);
            // Without a run underneath there is nothing to go back to.
            if (run_ != last || !last->under) return S_FALSE;
            run_ = last->under;
        }
        // Only this run is let go. End would take those underneath along, and they are to go on.
        LetGo(last);
    }
    last->sides.End();    // as above
    if (const auto passedOver = last->incomingSource.As<IZPacker_I>())
        passedOver->PackerReceiverSet_I(nullptr, kWithoutEnd);
    return S_OK;
}

void TransitionSlot::TransitionRelease() { End(nullptr); }

// Ends this transition if it still runs, and those underneath it; null ends them all.
void TransitionSlot::End(const std::shared_ptr<Run>& run) {
    Hold ending(endLock_);
    std::shared_ptr<Run> ended;
    {
        Hold hold(lock_);
        // Looks for the link that points to the run. If the run has already ended, none is found
        // and nothing happens, so End may be called twice.
        std::shared_ptr<Run>* last = &run_;
        while (run && *last && *last != run) last = &(*last)->under;
        // Emptying the link takes this run and those below out of the chain in one step, while
        // those above go on. With A to B, B to C and C to D, ending B to C also ends A to B and
        // leaves C to D.
        ended = std::move(*last);
    }
    for (; ended; ended = ended->under) {
        LetGo(ended);
        ended->sides.End();
    }
}

void TransitionSlot::LetGo(const std::shared_ptr<Run>& run) {
    std::vector<std::function<void()>> afterwards;
    {
        Hold hold(lock_);
        // Only the first call goes on. The flag and the list change under one lock, so work is
        // either taken along here or refused by AfterTransitionFrom.
        if (run->hasLetGo.exchange(true)) return;
        std::swap(afterwards, run->afterwards);
    }
    run->outgoingSource->PackerReceiverSet_I(nullptr, kWithoutEnd);
    // A close waits for the object's threads, and this may be one of them. So may the last Release.
    QueueWork([run, afterwards = std::move(afterwards)] {
        // An object that the transition owns is closed before the waiting work starts, so that
        // work may count on it.
        if (!run->keepSource) CloseObject(run->outgoingSource);
        for (const std::function<void()>& work : afterwards) work();
    });
}

// Goes on with the last picture of its outgoing object, which is free.
void TransitionSlot::Rest(const std::shared_ptr<Run>& run) {
    {
        Hold ending(endLock_);
        LetGo(run);
    }
    StandStill(run, nullptr);
}

// The outgoing object gives no more frames. A transition that still leads into it goes on into its last picture.
void TransitionSlot::StandStill(const std::shared_ptr<Run>& run, IZFFrame_I* lastFrame) {
    // With nothing underneath, the picture freezes at once. Otherwise the pool keeps feeding this
    // side from the run below, and further calls change nothing.
    const std::shared_ptr<Run> under = Under(*run);
    if (!under)
        run->sides.FreezeOutgoing(lastFrame);
    else if (!run->hasStandIn.exchange(true))
        QueueWork([run, under, last = ComPtr<IZFFrame_I>(lastFrame)] { run->StandInForOutgoing(*under, last.Get()); });
}

void TransitionSlot::TransitionFree(IUnknown* object) {
    if (const std::shared_ptr<Run> run = FindFrom(object)) Rest(run);
}

// ---- Per frame ----

HRESULT TransitionSlot::TransitionMixVideo(IUnknown* source, IZFFrame_I* frame) {
    // Two different answers: no transition runs at all, or one runs and this object isn't going
    // out in it.
    if (!Current()) return TRANSITION_E_NONE;
    const std::shared_ptr<Run> run = FindFrom(source);
    if (!run) return TRANSITION_E_OTHER_SOURCE;
    const std::optional<MixOutput> output = run->sides.AwaitTurn();
    if (!output) return PACKER_E_NOT_NOW;
    ComPtr<IZFFrame_I> shown(frame);
    ConformFrameToProps(&shown, output->props);    // else it is mixed with what it has
    const std::shared_ptr<Run> under = Under(*run);
    SoundFade::Heard heard;
    // This object is also the incoming one of the run underneath. With A into B and B into C, a
    // frame of B is first mixed with A, and the result goes out towards C.
    if (under) {
        const HRESULT hr = under->sides.MixIncoming(&shown, *output, &heard);
        if (hr == E_ABORT) return hr;
        // The run underneath is done with this frame, which is still passed on.
        if (hr == S_FALSE) End(under);
    }
    if (run->sides.PutOutgoing(shown.Get(), heard)) return S_OK;
    // The frame wasn't accepted, so the run underneath takes back its part in it, as not shown.
    if (under) under->sides.TakeBack(shown.Get(), false);
    return PACKER_E_NOT_NOW;
}

std::vector<int64_t> TransitionSlot::FindParts(IUnknown* source, IZFFrame_I* frame, MixOutput* output) const {
    const std::shared_ptr<Run> run = Current();
    // Only the newest run's incoming object has parts; for others the list is empty and the output
    // stays unset.
    return run && run->IsInto(source) ? run->sides.FindParts(frame, output) : std::vector<int64_t>();
}

HRESULT TransitionSlot::TransitionMixAudio(IUnknown* source, ComPtr<IZFFrame_I>* frame, const MixOutput& output) {
    const std::shared_ptr<Run> run = Current();
    if (!run) return TRANSITION_E_NONE;
    if (!run->IsInto(source)) return TRANSITION_E_OTHER_SOURCE;
    ConformFrameToProps(frame, output.props);    // as above
    const HRESULT hr = run->sides.MixIncoming(frame, output);
    // S_FALSE means that the transition is complete. The frame is still good, so the caller gets
    // S_OK.
    if (hr != S_FALSE) return hr;
    End(run);
    return S_OK;
}

HRESULT TransitionSlot::TransitionMixRepeated(ComPtr<IZFFrame_I>* frame) {
    const std::shared_ptr<Run> run = Current();
    // The same answer as for a transition that has just ended: there is nothing to repeat.
    if (!run) return S_FALSE;
    const HRESULT hr = run->sides.MixRepeated(frame);
    if (hr == S_FALSE) End(run);
    return hr;
}

void TransitionSlot::TransitionTakeBack(IUnknown* source, IZFFrame_I* mixed, bool wasShown) {
    std::shared_ptr<Run> run = Current();
    while (run && !run->IsInto(source)) run = Under(*run);
    if (run) run->sides.TakeBack(mixed, wasShown);
}

HRESULT TransitionSlot::TransitionPutLastFrame(IUnknown* endingSource, IZFFrame_I* lastFrame) {
    const std::shared_ptr<Run> current = Current(), run = FindFrom(endingSource);
    if (!current) return TRANSITION_E_NONE;
    // The end of the incoming object is no matter of the transition, so S_OK leaves it to the
    // caller.
    if (!run) return current->IsInto(endingSource) ? S_OK : TRANSITION_E_OTHER_SOURCE;
    StandStill(run, lastFrame);
    Hold ending(endLock_);
    // While this thread waited for the lock, the transition may have been ended, and its object
    // disconnected with it.
    if (!Current()) return TRANSITION_E_NONE;
    run->outgoingSource->PackerReceiverSet_I(nullptr, kWithoutEnd);
    // The object was an outgoing one, and the transition goes on without it.
    return S_FALSE;
}

void TransitionSlot::TransitionStall(IUnknown* silentSource, IZFFrame_I* lastFrame) {
    // With nothing underneath, the object stays connected and its side is only stalled. Otherwise
    // its silence is treated like its end.
    const std::shared_ptr<Run> run = FindFrom(silentSource);
    if (run && !Under(*run))
        run->sides.StallOutgoing(lastFrame);
    else
        TransitionPutLastFrame(silentSource, lastFrame);    // what still leads into it goes on
}

bool TransitionSlot::TransitionLoseSide() {
    const std::shared_ptr<Run> run = Current();
    if (!run) return false;
    End(run);
    // The run is still held here, so its incoming object can be asked after the end. True means
    // that it is still connected to a receiver.
    const auto incoming = run->incomingSource.As<IZPacker_I>();
    return incoming && incoming->PackerReceiverGet_I(nullptr, nullptr) == S_OK;
}

// ---- What runs ----

bool TransitionSlot::HasBegun() const {
    const std::shared_ptr<Run> run = Current();
    return run && run->sides.HasBegun();
}

bool TransitionSlot::IsToBringIn(IUnknown* object) const {
    const std::shared_ptr<Run> run = Current();
    return run && run->IsToBringIn(object);
}

TransitionSlot::Outgoing TransitionSlot::TransitionHasItem(IUnknown* object) const {
    const std::shared_ptr<Run> run = FindFrom(object);
    if (!run) return Outgoing::None;
    return run->playsOn ? Outgoing::PlaysOn : Outgoing::Ends;
}

bool TransitionSlot::AfterTransitionFrom(IUnknown* object, std::function<void()> work) {
    const std::shared_ptr<Run> run = FindFrom(object);
    if (!run) return false;
    Hold hold(lock_);
    // FindFrom skips runs that have let go, but this one may have done so since. After false the
    // work isn't kept, and the caller has to see to it.
    if (run->hasLetGo) return false;
    run->afterwards.push_back(std::move(work));
    return true;
}

}    // namespace nolvaret
