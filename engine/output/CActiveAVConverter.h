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

    // flags: 1 begins a flush, during which frames are dropped, 0 ends it. True when the pacing thread goes on sending
    // frames at the output's rate by itself.
    bool Flush(uint32_t flags);

    // The pacing thread. Starting gives false when it runs already, stopping when none ran. Whoever stops it waits for
    // its end, but not once the owner is stopping: it may sit in a client's call.
    bool ActiveFrcStart();
    bool StopOutputThread();
    bool IsRunning();

    void Wake();    // the owner's IsStopping() has changed

private:
    class State;
    std::shared_ptr<State> state_;    // the pacing thread's too, which may outlive the owner
};

}    // namespace nolvaret
