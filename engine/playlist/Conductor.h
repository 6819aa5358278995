// Takes a list's next step when something on air has ended.
#pragma once
#include <nolvaret/ComPtr.h>
#include <nolvaret/Results.h>

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <functional>
#include <memory>
#include <optional>

#include "platform/system/Lock.h"
#include "playlist/Lull.h"
#include "playlist/Stretch.h"

namespace nolvaret {

class CCoZItem;
class PlaylistParts;

// A list that runs has a source that can give frames. The conductor looks after that too: what somebody else has closed
// or stopped on air is brought back where it was, and if that fails the list goes on without it.
//
// The threads that deliver frames tell it facts, and it takes the steps that follow, one after the other on the pool.
// So a fact outlives the delivery that brought it: a seek, a stop or a close elsewhere may call that thread away, and
// the list moves on all the same. A fact lapses only when the stretch that it belongs to is over.
//
// Any thread may call.
class Conductor {
public:
    explicit Conductor(PlaylistParts& list) : list_(list) {}

    enum class Fact { End, ListEnd, OutgoingEnd, BreakDue, News, PauseOver, Silence };
    using Step = std::function<HRESULT()>;    // empty: the conductor's own for a silence

    // Waits for the step and returns its answer. A thread that others wait for returns at once, and the step is taken
    // all the same: S_OK when the fact holds, E_ABORT when that isn't certain yet. Told twice it is one fact.
    HRESULT Tell(Fact fact, IUnknown* source, Step step = {});
    // For a thread that has its own list to look after.
    void TellOnly(Fact fact, IUnknown* source, Step step = {});

    void Watch();         // the list plays or will by itself, or its background is what others send
    void EndSilence();    // a client starts it: what is on air gives frames again, or the list has gone on without it
    void Confirm();       // inside the step: the fact holds, whatever comes of it
    void Forget();        // the list closes

    bool IsSilent() const;    // nothing has come from what is on air for a while, and its last picture stands

private:
    struct Entry {
        Fact fact;
        ComPtr<IUnknown> source;
        Stretch stretch;    // of what was on air then
        Step step;
        bool isConfirmed = false;
        std::optional<HRESULT> answer{};
    };
    struct Shared {    // also for a thread that still waits when the list has gone
        Lock lock;
        std::condition_variable_any answered;
        std::deque<std::shared_ptr<Entry>> facts GUARDED_BY(lock);
        std::shared_ptr<Entry> taken GUARDED_BY(lock);    // its step is under way
        bool runs GUARDED_BY(lock) = false;

        std::shared_ptr<Entry> TakeNext(HRESULT answer);
    };

    std::shared_ptr<Entry> Put(Fact fact, IUnknown* source, Step step);
    void Run();
    HRESULT Take(const Entry& entry);
    void WatchFrames(std::chrono::steady_clock::time_point look);
    bool MayBridge(const ComPtr<CCoZItem>& playing);
    void LookAndWatch();
    void Look();
    bool ShowsBackground();
    void LookAtBackground();
    void LookAtFeedOffAir();
    void Reconnect(const ComPtr<CCoZItem>& item, const std::function<bool()>& isShown);
    HRESULT GoOn(bool losesPlace);
    Lull LookForLull(const ComPtr<CCoZItem>& playing);
    Lull LastLull() const;
    bool IsQuiet(const ComPtr<CCoZItem>& shown);
    void BridgeSilence(const ComPtr<CCoZItem>& playing);
    void Bridge(const ComPtr<CCoZItem>& playing, bool isSilent);
    bool AwaitGap(const ComPtr<CCoZItem>& playing);
    void StartBreaksInSilence(const ComPtr<CCoZItem>& playing);
    void LeaveLostSource(const ComPtr<CCoZItem>& playing, const Lull& lull);
    void LeaveSkippedList(const ComPtr<CCoZItem>& playing);
    bool MayComeBack(const ComPtr<CCoZItem>& playing);
    bool BringBack(const ComPtr<CCoZItem>& playing, bool losesPlace);

    PlaylistParts& list_;
    const std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
    std::atomic<bool> watches_{false}, bridges_{false};    // a look is to come; a thread repeats the last picture

    // By one look or step at a time.
    struct Stuck {
        Stretch stretch{};    // can't give frames
        Lull::Time since{};
    } stuck_;
    struct Return {
        Stretch stretch{};    // has been brought back
        int tries = 0;
    } return_;

    mutable Lock lullLock_;
    Lull lull_ GUARDED_BY(lullLock_);
};

}    // namespace nolvaret
