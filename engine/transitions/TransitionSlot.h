// A playlist's transition: the item that was left plays on for a while, mixed into the one on air. Start here.
#pragma once
#include <nolvaret/ComPtr.h>

#include <atomic>
#include <functional>
#include <memory>
#include <string_view>
#include <vector>

#include "foundation/FrameInterfaces.h"
#include "platform/system/Lock.h"
#include "transitions/RunningTransition.h"
#include "transitions/TransitionItem.h"

namespace nolvaret {

// Side data of the first mixed frame. That is marked as a break, yet its sound goes on from the frame before it. With
// kBringsRest it begins with the end of that sound, which a change of the sample rate has held back.
inline constexpr std::string_view kBeginsTransition = "transition.begins";
inline constexpr int64_t kBringsRest = 2;
// Side data of a frame that is mixed in parts: each says the output's rate, though it is shorter.
inline constexpr std::string_view kPartOfFrame = "transition.part";

// A list has one item on air, so one transition at most. Its outgoing object stays connected to the list, which hands
// its frames to the slot, until the transition ends: then it is disconnected, and closed if it was detached.
//
// The item that it leads into may be left before it is over. Then it goes on underneath the next one, whose outgoing
// side is the mix that is on air, and ends with that at the latest. So several objects may fade out at once.
//
// Any thread may call. Locks: those of the list > the slot's > those of a packer. The two per-frame calls wait for each
// other, so their callers hold no lock of the list.
class TransitionSlot {
public:
    TransitionSlot();
    ~TransitionSlot();

    // ---- Around a switch ----

    struct Begin {
        bool keepOutgoing = false;     // its object stays with the item, and is only disconnected in the end
        bool outgoingFirst = false;    // its "transition_out" comes before the other item's "transition_in"
        // Takes the time of the first frame that the outgoing object gives away, unless it only repeats one in a pause.
        // Any thread, and no lock.
        RunningTransition::OnFirst onFirstOutgoing{};
    };
    // An outgoing item that has shown nothing yet is passed over: what it was to take over from goes on into the next
    // one, as those two items describe it.
    // S_FALSE: neither item describes a transition. After that or a failure the switch is a cut: the caller ends what
    // runs, and disconnects the outgoing item.
    HRESULT TransitionBegin(TransitionItem& outgoing, TransitionItem& incoming, Begin how);
    // When it returns, the outgoing object is disconnected and neither side waits any more.
    void TransitionRelease();

    // Before this object goes on air again or is seeked for that: a transition that still runs from it keeps its last
    // picture.
    void TransitionFree(IUnknown* object);

    // ---- Per frame. The frame is the caller's own; `output` says what a frame without picture or sound gets ----

    // Takes a frame of the outgoing object, and returns when the next one is wanted. TRANSITION_E_OTHER_SOURCE: it is
    // another object's. TRANSITION_E_NONE: no transition runs. PACKER_E_NOT_NOW, E_ABORT: the frame was not taken.
    HRESULT TransitionMixVideo(IUnknown* source, IZFFrame_I* frame);
    // The parts in which this frame of the incoming object is to be mixed; see RunningTransition.
    std::vector<int64_t> FindParts(IUnknown* source, IZFFrame_I* frame, MixOutput* output) const;
    // Mixes the outgoing side into a frame of the incoming object, and ends the transition when its time is over.
    // TRANSITION_E_OTHER_SOURCE: the frame is another object's. E_ABORT: it was recalled while it waited, and must not
    // be shown.
    HRESULT TransitionMixAudio(IUnknown* source, ComPtr<IZFFrame_I>* frame, const MixOutput& output);
    // The incoming object has no more frames: what fades out goes on over its last picture, in silence. Gives the next
    // frame of that. S_FALSE: the transition is over.
    HRESULT TransitionMixRepeated(ComPtr<IZFFrame_I>* frame);
    // Its source may offer that frame again: perhaps into the next transition. If it wasn't shown, another one may also
    // come in its place.
    void TransitionTakeBack(IUnknown* source, IZFFrame_I* mixed, bool wasShown);

    // An object has no more frames. S_FALSE: it is the outgoing one, which is disconnected; its last picture stands
    // still, or else `lastFrame`. S_OK: it is the incoming one, and the switch that follows decides.
    HRESULT TransitionPutLastFrame(IUnknown* endingSource, IZFFrame_I* lastFrame);
    // The outgoing object gives no frames just now: the first mix doesn't wait for one.
    void TransitionStall(IUnknown* silentSource, IZFFrame_I* lastFrame);
    // An object that doesn't name itself has been disconnected by a client: the transition ends. True: that was the
    // outgoing one, and the incoming one plays on.
    bool TransitionLoseSide();

    // ---- What runs ----

    bool IsRunning() const { return Current() != nullptr; }
    bool HasBegun() const;                       // the newest one has shown a frame
    bool IsToBringIn(IUnknown* object) const;    // one runs, and that object has shown nothing yet
    enum class Outgoing { None, Ends, PlaysOn };
    // Whether a transition runs from this object, and what comes behind its out point.
    Outgoing TransitionHasItem(IUnknown* object) const;
    // Runs `work` on the pool once the transition from this object has ended. False: none runs, and nothing is done.
    bool AfterTransitionFrom(IUnknown* object, std::function<void()> work);

private:
    struct Run;

    std::shared_ptr<Run> Current() const;
    std::shared_ptr<Run> FindFrom(IUnknown* object) const;
    std::shared_ptr<Run> Under(const Run& run) const;
    void SettleUnder(Run& run);
    HRESULT Redirect(const std::shared_ptr<Run>& last, TransitionItem& incoming, bool outgoingFirst);
    HRESULT CallOff(const std::shared_ptr<Run>& last);
    void End(const std::shared_ptr<Run>& run);
    void LetGo(const std::shared_ptr<Run>& run) REQUIRES(endLock_);
    void Rest(const std::shared_ptr<Run>& run);
    void StandStill(const std::shared_ptr<Run>& run, IZFFrame_I* lastFrame);

    // Held while an outgoing object is disconnected, or the next switch might connect it just before that.
    Lock endLock_;         // > lock_
    mutable Lock lock_;    // nothing is called under it
    std::shared_ptr<Run> run_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
