// Turns an object's frames into frames of its output format, at its output frame rate.
#pragma once
#include <nolvaret/ComPtr.h>

#include <vector>

#include "foundation/OnDemand.h"
#include "output/ConverterOwner.h"

namespace nolvaret {

// A member of every player object. One thread delivers frames; any may call the rest.
class CActiveAVConverter {
public:
    enum class Player { File, Playlist };
    CActiveAVConverter(ConverterOwner& owner, Player player);
    ~CActiveAVConverter();
    CActiveAVConverter(const CActiveAVConverter&) = delete;
    CActiveAVConverter& operator=(const CActiveAVConverter&) = delete;

    // What a pause that begins finds waiting to be sent. It comes again: this frame, or first the one before it.
    enum class OnAir { Nothing, FirstField, SecondField };    // the first one also for a whole picture
    struct TakenBack {
        ComPtr<IZFFrame_I> frame;    // null: nothing
        OnAir onAir = OnAir::Nothing;
        std::vector<ComPtr<IZFFrame_I>> leftOut{};    // at high speed, between that earlier frame and this one
    };

    // S_FALSE: nothing goes out for this frame now. In the option "active_frc"'s mode 1 it returns when the pacing
    // thread has taken the frame. Without `takenBack` no pause keeps it from that.
    HRESULT ConvertAndOutputFrame(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame,
                                  TakenBack* takenBack = nullptr);

    // Non-zero `flags` begin a flush, during which frames are dropped; 0 ends it. True when the pacing thread keeps
    // the output going by itself (mode 2).
    bool Flush(uint32_t flags);

    // The object has nothing on air any more. What waits for the next input goes out now, or not at all: that one may
    // be of another film.
    void EndStretch();

    // Stops the conversion and its pacing thread; the next frame that needs them restarts them. False when none ran.
    // If the thread is inside a client's callback, waits for a second at most, and not at all while the owner stops.
    bool StopOutputThread();
    bool IsRunning();

    void Wake();    // the owner's IsStopping() or IsPausing() has changed

    // From the owner's OutputFrame: callbacks and readers have the frame, though it may still wait for its time.
    void MarkShown();
    // What waits for the next input goes out without it, if the caller's thread has delivered the last one. The caller
    // sees to it that no other one delivers meanwhile.
    void Finish();
    // The same on any thread, and the caller sees to that for the last one too: what comes next is a transition's mix,
    // which goes on with the sound from where this leaves it.
    void FinishBeforeMix();
    // For the delivering thread, before it reports an end: returns when all earlier frames are shown or dropped.
    void WaitShown();
    int64_t MadeUpSound();     // see ConverterSound
    bool StandsInSilence();    // the same

private:
    class State;
    ConverterOwner& owner_;
    const Player player_;
    LazyPart<State> state_;    // since the first frame
};

}    // namespace nolvaret
