// The pictures of the second eye on their way into the frames of the first.
#pragma once
#include <nolvaret/ComPtr.h>

#include <condition_variable>

#include "foundation/FrameInterfaces.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Each eye comes on a thread of its own; one frame of the second waits for one of the first, and the other way round.
// Whichever stream ends, or a flush or close, ends the wait of the other.
class StereoPair {
public:
    // Counts flushes and closes. A sender reads it as its frame arrives and passes it to Offer or Take, which drop the
    // frame if there was a flush in between.
    uint64_t Flushes();

    // The second eye's thread. Returns when the other has taken the frame; S_FALSE: it was dropped. After a flush
    // frames are dropped until a Break.
    HRESULT Offer(IZFFrame_I* frame, bool isBreak, uint64_t flushes);

    // The first eye's thread. S_FALSE: flushed. No frame: the second eye's stream has ended, and the first one's frames
    // go on as they are.
    HRESULT Take(uint64_t flushes, ComPtr<IZFFrame_I>* frame);

    void EndFirst();
    void EndSecond();
    void Flush();
    void Close();    // until the next frame of either

private:
    Lock lock_;
    std::condition_variable_any changed_;
    ComPtr<IZFFrame_I> offered_ GUARDED_BY(lock_);
    bool waitsForBreak_ GUARDED_BY(lock_) = false;
    bool firstEnded_ GUARDED_BY(lock_) = false, secondEnded_ GUARDED_BY(lock_) = false;
    uint64_t flushes_ GUARDED_BY(lock_) = 0;
};

// A frame with both pictures side by side and everything else of the first; empty when they don't fit together: both
// need the same packed pixel format, and the first one rows with room for two.
ComPtr<IZFFrame_I> JoinSideBySide(IZFFrame_I* first, IZFFrame_I* second);

}    // namespace nolvaret
