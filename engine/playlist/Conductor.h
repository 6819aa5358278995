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
    using Step = std::function<HRESULT()>;

    // Waits for the step and returns its answer. A thread that others wait for returns at once, and the step is taken
    // all the same: S_OK when the fact holds, E_ABORT when that isn't certain yet. Told twice it is one fact.
    HRESULT Tell(Fact fact, IUnknown* source, Step step);
    // For a thread that has its own list to look after.
    void TellOnly(Fact fact, IUnknown* source, Step step);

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
    HRESULT GoOn();
    void CountQuietLooks(const ComPtr<CCoZItem>& playing);
    bool IsQuiet(const ComPtr<CCoZItem>& shown);
    void BridgeSilence(const ComPtr<CCoZItem>& playing);
    void Bridge(const ComPtr<CCoZItem>& playing, bool isSilent);
    bool AwaitGap(const ComPtr<CCoZItem>& playing);
    void StartBreaksInSilence(const ComPtr<CCoZItem>& playing);
    void LeaveLostSource(const ComPtr<CCoZItem>& playing);
    void LeaveSkippedList(const ComPtr<CCoZItem>& playing);
    bool MayComeBack(const ComPtr<CCoZItem>& playing);
    bool BringBack(const ComPtr<CCoZItem>& playing);

    PlaylistParts& list_;
    const std::shared_ptr<Shared> shared_ = std::make_shared<Shared>();
    std::atomic<bool> watches_{false};

    // What was silent when it was looked at last, and what has been brought back. Used by one look or step at a time.
    Stretch silent_, broughtBack_;
    int looks_ = 0, tries_ = 0;
    bool losesPlace_ = false;

    uint64_t pictures_ = 0;             // at the last look
    std::atomic<int> quietLooks_{0};    // in a row, without a new picture
    int movingLooks_ = 0;               // and with one
    const void* feed_ = nullptr;        // the item on air at the last look
    int lostLooks_ = 0;                 // since it has really played
    std::atomic<bool> bridges_{false};
};

}    // namespace nolvaret
