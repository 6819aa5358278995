// Takes a player's frames through a reader of its IZSource, on a thread of its own.
#pragma once
#include <cstdint>
#include <functional>

#include "foundation/FrameInterfaces.h"
#include "foundation/SimpleThread.h"

namespace nolvaret {

// Takes no reference, not even for a call, or the player's last Release could fall to our thread. So it has to be
// destroyed before the source.
class FramePuller {
public:
    using Take = std::function<bool(IZFFrame_I*)>;    // false: no more frames are wanted

    FramePuller(IZSource* source, Take take) : source_(source), take_(std::move(take)) {}
    ~FramePuller();

    HRESULT Start();

private:
    void Run(ThreadControl& thread);
    void RemoveReader();

    IZSource* const source_;
    const Take take_;
    int64_t reader_ = 0;    // fixed before the thread starts
    CSimpleThread<FramePuller> thread_;
};

}    // namespace nolvaret
