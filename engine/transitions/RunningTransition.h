// One transition, from the switch to its last frame: where the threads of its two sides meet.
#pragma once
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <optional>
#include <vector>

#include "exchange/FrameTimeline.h"
#include "platform/system/Lock.h"
#include "transitions/PictureMix.h"
#include "transitions/SoundFade.h"

namespace nolvaret {

struct MixOutput {
    Z_AV_PROPS props{};    // of the list's output, for an incoming frame
    SoundFade::Output sound{};
    bool isClocked = false;                    // its frames are due at their time
    ComPtr<IZFFrame_I> lastFrame = nullptr;    // that has left it
    int64_t madeUp = 0;                        // of its sound, in 100 ns: it lasted longer than the item
    bool isSilent = false;                     // that frame stood on air at last, without sound
    int scalingQuality = 0;                    // as in PictureOptions
    int64_t late = 0;                          // the mix begins so long after the frame that shows it; see FindParts
};

// The incoming side sets the pace. The outgoing side leaves a frame here and waits until more is wanted; each incoming
// frame waits until enough is there, and goes on mixed. Pictures are converted and mixed with `lock_` free, so the next
// outgoing picture is made ready while the last one is being mixed.
//
// An outgoing side that stalls, as on a disk that doesn't answer, holds up one frame for a moment: until it goes on,
// its last picture stands in the mix, in silence.
//
// Neither side may hold a lock that End's caller needs.
class RunningTransition {
public:
    using OnFirst = std::function<void(int64_t startTime, int64_t inFilm)>;

    // onFirstOutgoing: called once, with the first frame that the outgoing side gives away; not with a pause's repeats.
    // It takes no lock.
    RunningTransition(TransitionDescription description, bool mutesOutgoing, OnFirst onFirstOutgoing = {});

    // On the outgoing side's thread, before anything is done to its frame: one that is offered again must not take a
    // transition underneath further each time. Returns the output of the incoming side, which the frame is to suit.
    // Empty: it isn't wanted now, or never will be.
    std::optional<MixOutput> AwaitTurn();
    // On the same thread. Returns when its next frame is wanted, the transition has ended, or the delivery
    // is recalled: in a pause, or behind a slow client, that may take any time. False: the frame was not taken.
    bool PutOutgoing(IZFFrame_I* frame, SoundFade::Heard heard = {});
    // No more will come: the last picture stands still. `lastFrame` serves when none has come at all.
    void FreezeOutgoing(IZFFrame_I* lastFrame);
    void StallOutgoing(IZFFrame_I* lastFrame);    // the same until the next one comes

    // On the incoming side's thread, with a frame that is the caller's own; another one may take its place. S_FALSE:
    // the transition is over, and the frame goes on unmixed. E_ABORT: it was recalled. heard: what is in the mix.
    HRESULT MixIncoming(ComPtr<IZFFrame_I>* frame, const MixOutput& output, SoundFade::Heard* heard = nullptr);
    // On that thread: the frame that was mixed last hasn't gone out, or is to come anew. Offered again, it gets the
    // same mix, or the outgoing side would lose a picture. So does what comes in the place of one that wasn't shown.
    void TakeBack(IZFFrame_I* mixed, bool wasShown = false);
    // The same for an incoming side that has no more: with its last picture, in silence. S_FALSE, too: it had none.
    HRESULT MixRepeated(ComPtr<IZFFrame_I>* frame, SoundFade::Heard* heard = nullptr);

    // A mix at the incoming side's rate would lose pictures of the outgoing side, or show them unevenly, where the
    // output has another one. The incoming frame is then to come in parts that begin with the output's frames, and say
    // its rate. Returns where each ends, counted from the frame's start. Empty: it is to come as it is. Sets `late`,
    // for the next mix.
    std::vector<int64_t> FindParts(IZFFrame_I* incoming, MixOutput* output);

    void End();    // any thread; ends both waits

    // An object that still fades out comes back: the old sound stops, and the new one goes on from its volume. The one
    // is called for the frozen transition from that object, the other for that into it, before it begins. `bit`: see
    // SoundFade.
    void StopOutgoingSound();
    void StartIncomingSoundAt(double volume, int bit);
    double OutgoingVolume();    // behind the last mix
    double IncomingVolume();
    bool IsHeard(int bit);    // of the objects on the outgoing side, in the last mix; `bit`: see SoundFade

    bool HasBegun();                       // an incoming frame has been mixed
    ComPtr<IZFFrame_I> FrozenPicture();    // of the outgoing side, when no more will come

    // An incoming frame waits so long for an outgoing one that is due, and for a second at least where the output has
    // no clock. Only tests change it: under a sanitizer a healthy film can stall for longer.
    inline static std::atomic<std::chrono::milliseconds> longestStall{std::chrono::milliseconds(40)};

private:
    bool WaitForOutgoing(Hold& hold, const FrameContent& incoming) REQUIRES(lock_);    // false: recalled
    void Freeze(IZFFrame_I* lastFrame, OutgoingPicture::Source source) REQUIRES(lock_);
    bool HasMixed() const REQUIRES(lock_) { return line_ != RebaseState(); }
    bool HasOutgoingEnded() const REQUIRES(lock_) { return outgoing_.source == OutgoingPicture::HasEnded; }
    bool HasOutgoing() const REQUIRES(lock_) { return !coming_.empty() || outgoingEnd_ > 0; }
    // A picture has come, and is made ready for the mix.
    bool IsFitting() const REQUIRES(lock_) { return !coming_.empty() && coming_.back().begin == outgoingEnd_; }
    SoundFade::Heard FindHeard() const REQUIRES(lock_);    // in the last mix
    bool WaitUntilWanted(Hold& hold) REQUIRES(lock_);
    struct Field {
        size_t picture = 0;    // of those that are coming; as many as there are: it hasn't come yet
        bool isSecond = false;
    };
    Field FindField(bool forSecond) REQUIRES(lock_);    // of the outgoing side, for a field of the next mix
    size_t CountPassed() REQUIRES(lock_);               // pictures that the next mix shows no more
    void AskForMore() REQUIRES(lock_);
    MixFormat FormatWith(IZFFrame_I* outgoing) REQUIRES(lock_);    // of the last incoming picture with that one
    void ChooseFields(const MixFormat& format) REQUIRES(lock_);
    bool ComesAgain(IZFFrame_I* incoming) const REQUIRES(lock_);
    bool IsReplaced(IZFFrame_I* incoming) const REQUIRES(lock_) {
        return mix_.back && !mix_.wasShown && !ComesAgain(incoming);
    }
    void MixPicture(ComPtr<IZFFrame_I>* frame, OutgoingPicture outgoing, double position, const MixFormat& format)
        EXCLUDES(lock_);

    const TransitionDescription description_;

    Lock pictureLock_;    // > lock_
    PictureMix pictures_ GUARDED_BY(pictureLock_);

    Lock lock_;
    std::condition_variable_any wake_;    // this has changed, or the outgoing side has frozen
    enum class Next { Waits, IsWanted, ComesTooLate };
    Next next_ GUARDED_BY(lock_) = Next::Waits;    // outgoing frame; too late: the transition is over
    bool mutesOutgoing_ GUARDED_BY(lock_);         // also one that had gone silent before the first mix
    OnFirst onFirstOutgoing_ GUARDED_BY(lock_);
    struct Coming {
        ComPtr<IZFFrame_I> frame;
        int64_t begin;    // on the line of all outgoing frames
    };
    std::deque<Coming> coming_ GUARDED_BY(lock_);    // from the one that is shown on
    int64_t outgoingEnd_ GUARDED_BY(lock_) = 0;      // of the last one, on the same line
    // A live source or another list has its next frame only when the time of the last one is over.
    std::chrono::steady_clock::time_point nextOutgoing_ GUARDED_BY(lock_){};
    OutgoingPicture outgoing_ GUARDED_BY(lock_);
    SoundFade sound_ GUARDED_BY(lock_);
    bool isOutgoingBack_ GUARDED_BY(lock_) = false;    // see StopOutgoingSound
    ComPtr<IZFFrame_I> incoming_ GUARDED_BY(lock_);    // the last one
    MixOutput output_ GUARDED_BY(lock_);
    RebaseState line_ GUARDED_BY(lock_);    // of the incoming frames, from 0 on

    struct Mix {
        int64_t time = kNoTime;                           // of the incoming frame
        RebaseState lineBefore{};                         // line_ before it
        OutgoingPicture outgoing{};                       // what it shows of that side
        double outgoingVolume = 1, incomingVolume = 0;    // behind it
        ComPtr<IZFFrame_I> back{};    // it comes again, or another frame in its place. Has its sound
        bool wasShown = false;        // all the same
    };
    Mix mix_ GUARDED_BY(lock_);    // the last one
};

}    // namespace nolvaret
