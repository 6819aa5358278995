// The readers of one object and the frames that they wait for.
#pragma once
#include <condition_variable>
#include <functional>
#include <map>

#include "exchange/ReaderQueue.h"
#include "foundation/Clock.h"
#include "platform/system/Lock.h"
#include "proptree/Option.h"

namespace nolvaret {

class FrameSource {
public:
    explicit FrameSource(PropertyTree& options);

    // ---- Readers ----

    struct Request {
        int64_t maxWait = 0;    // below 0: a second
        int32_t flags = 0;      // eFrameGetFlags
        int buffers = 0;        // of a new reader; 0: as the options say
    };
    // No reader: the default one. A reader 0 is made and gets its number. No frame: nothing is taken.
    HRESULT Get(int64_t* reader, const Request& request, ComPtr<IZFFrame>* frame);
    HRESULT Remove(int64_t reader);    // 0: the default one

    // Told now and at each change, under our lock: whether a reader that plays the object, as another list does, wants
    // a frame. Ahead of its turn that is only the first one.
    void WatchPlayers(std::function<void(bool)> tell);

    // ---- The object ----
    enum class Wait {
        Shortly,        // for readers with eFGT_Sync: two thirds of the frame's duration
        ForPlayer,      // the same. The next frame comes only once somebody plays the object
        ForSync,        // longer: only they can hold the object back, which has no pace
        ForReceiver,    // and while there is no reader, or until frames are pushed to somebody
        ForReader,      // and while there is no reader
    };
    // Gives the frame to every reader, and tells it whether the object has a pace of its own. S_FALSE: there is none;
    // EXCHANGE_E_CLOSED: only a pure Break frame opens the source again.
    // `pushes` tells, under our lock, whether frames are pushed to somebody too, or needn't wait any more.
    HRESULT Put(IUnknown* frame, Wait wait, bool hasPace = true, const std::function<bool()>& pushes = {});
    // Whether there is a reader that the last Put has waited for, or would have.
    bool IsPaced();
    bool HasPlayers();
    void Flush();                 // readers get what is queued, then E_ABORT
    void End();                   // the same with Z_E_END_OF_MEDIA
    void SetOver(bool isOver);    // then readers that play the object are at its end: see Sender::SetOver
    void Stop();                  // no more waits in Put until Start
    void Start();
    void Wake();     // a Put that waits with a recalled frame gives up
    void Close();    // ends every wait and all readers

private:
    using Readers = std::map<int64_t, std::shared_ptr<ReaderQueue>>;
    using Turn = ReaderQueue::Turn;

    bool Serves(const ReaderQueue& queue) const REQUIRES(lock_) { return !isOver_ || !queue.followsPace; }
    bool HoldsBack(const ReaderQueue& queue) const REQUIRES(lock_) {
        // A list that pauses takes none for long: others set the pace meanwhile, or the clock.
        return Serves(queue) && (queue.followsPace ? !hasPace_ && !queue.waitedInVain : queue.sync);
    }
    void TellPlayers() REQUIRES(lock_);
    void SetTurn(ReaderQueue& queue, Turn turn) REQUIRES(lock_);
    bool HasPlayerOnAir() const REQUIRES(lock_);
    void ForgetFirst() REQUIRES(lock_);
    std::shared_ptr<ReaderQueue> FindOrAdd(int64_t* reader, const Request& request) REQUIRES(lock_);
    HRESULT WaitForFrame(Hold& hold, int64_t reader, const std::shared_ptr<ReaderQueue>& queue, int64_t maxWait)
        REQUIRES(lock_);
    void WaitForReaders(Hold& hold, const Z_TIME& time, Wait wait, const std::function<bool()>& pushes) REQUIRES(lock_);

    Bound<int32_t> buffers_, putWait_, outputType_, lostBeforeDisconnect_, waitTillGet_;

    Lock lock_;
    std::condition_variable_any frames_;    // for readers: a frame, a flush, an end
    std::condition_variable_any room_;      // for the object: room, a reader, a flush, a stop
    Readers readers_ GUARDED_BY(lock_);
    ReaderQueue::Frame first_ GUARDED_BY(lock_);    // for the player that comes on air, if it isn't the one that has it
    int64_t defaultReader_ GUARDED_BY(lock_) = 0;
    bool aborted_ GUARDED_BY(lock_) = false;
    bool ended_ GUARDED_BY(lock_) = false;
    bool isOver_ GUARDED_BY(lock_) = false;
    bool stopped_ GUARDED_BY(lock_) = false;
    bool hasPace_ GUARDED_BY(lock_) = true;    // at the last Put; else the clock sets it while no reader does
    std::function<void(bool)> tellPlayers_ GUARDED_BY(lock_);
    // When the next frame goes out although a player has no room for it: a little behind its time.
    std::chrono::steady_clock::time_point latest_ GUARDED_BY(lock_);
    ZClock sincePut_;
};

}    // namespace nolvaret
