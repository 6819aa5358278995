// Turns an object's frames into frames of its output format, at its output frame rate.
#pragma once
#include <memory>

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

    void InitConverter();    // from the object's constructor: binds the options

    // S_FALSE: nothing goes out for this frame now. In the option "active_frc"'s mode 1 it returns when the pacing
    // thread has taken the frame.
    HRESULT ConvertAndOutputFrame(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame);

    // flags: not 0 begins a flush, during which frames are dropped, 0 ends it. True when the pacing thread goes on
    // sending frames at the output's rate by itself.
    bool Flush(uint32_t flags);

    // Ends the conversion and its pacing thread; the next frame that needs it begins it anew. False when none was going
    // on. The thread may sit in a client's call: then nobody waits longer than a second, nor once the owner is
    // stopping.
    bool StopOutputThread();
    bool IsRunning();

    void Wake();    // the owner's IsStopping() has changed

    // From the owner's OutputFrame: whoever listens has the frame, which may still wait for its time.
    void MarkShown();
    // For the delivering thread, before it tells of an end: returns when all frames before it are shown, or won't be.
    void WaitShown();

private:
    class State;
    std::unique_ptr<State> state_;
};

}    // namespace nolvaret
