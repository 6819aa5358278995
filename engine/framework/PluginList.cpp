/*
 * Keeps plug-ins in a list that is copied for each change, so that a walk goes on over the list it
 * began with while others add, move or remove. Each plug-in sits in a shared entry that counts the
 * calls into it and knows whether it is joining, a member or gone. Calls run on the caller's
 * thread, on a helper thread for which only the latest waiting request is kept, or one after
 * another from a queue. Remove takes the entry out under the list's lock, and only then, without
 * it, waits for calls and says goodbye.
 */
#include "framework/PluginList.h"

#include <nolvaret/BStr.h>
#include <nolvaret/Frames.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <utility>

#include "foundation/CallAside.h"
#include "foundation/DeliveryLock.h"
#include "platform/com/Object.h"
#include "platform/system/ComCall.h"
#include "platform/system/Thread.h"
#include "platform/system/WorkPool.h"

namespace nolvaret {
namespace {

// Bounds three waits: a frame's for a call aside, Leave's for calls under way, and Leave's for the
// goodbye.
constexpr std::chrono::seconds kLongestCall{1};

}    // namespace

// One plug-in in one list.
class PluginEntry : public std::enable_shared_from_this<PluginEntry> {
public:
    PluginEntry(ComPtr<IZPlugin> plugin, int64_t userData) : plugin_(std::move(plugin)), userData_(userData) {}

    bool Is(IUnknown* object) const { return IsSameObject(plugin_.Get(), object); }
    IZPlugin* Get() const { return plugin_.Get(); }
    int64_t UserData() const { return userData_; }

    // What the plug-in's `call` returned; nothing when it has left.
    template <class Body>
    std::optional<HRESULT> Call(Body body) {
        {
            // Check and count are one step under the lock: Leave either finds this call counted,
            // or has set Left before it and the call isn't made.
            Hold hold(lock_);
            if (state_ != State::Member) return std::nullopt;
            ++calls_;
            latest_ = Clock::now();
        }
        const DeliveryLock::ClientsTurn turn;    // ends last, and may take long
        HRESULT hr = Run(body);
        CallEnded();
        return hr;
    }

    // S_OK also for one that goes on alone, or comes later.
    HRESULT CallAside(const PluginList::Call& call) {
        // Shared, because the work may still write it after this function has returned.
        const auto result = std::make_shared<HRESULT>(S_OK);
        PluginList::Call replaced = call;    // ends after the lock
        {
            Hold hold(lock_);
            // A thread that is already calling takes this request when its present call returns,
            // and a request that still waited is replaced. When B and C come while A runs, the
            // plug-in gets A and then C.
            nextAside_.swap(replaced);
            if (std::exchange(isCalledAside_, true)) return S_OK;
            aside_ = Clock::now();
        }
        auto work = [self = shared_from_this(), result] {
            while (const PluginList::Call next = self->TakeNextAside())
                *result = self->Call([&] { return next(self->Get(), self->UserData()); }).value_or(S_OK);
        };
        // Zero inside a plug-in: waiting there could hold up the very call that the other thread
        // needs to see finished.
        const auto longest = depth_ > 0 ? std::chrono::milliseconds(0) : PluginList::longestAnswer.load();
        try {
            return nolvaret::CallAside(work, longest) ? *result : S_OK;
        } catch (...) {    // no memory or thread for it: the next call tries it again
            // Left true, the flag would make later requests wait for a thread that doesn't exist.
            Hold hold(lock_);
            isCalledAside_ = false;
            throw;
        }
    }

    // No call aside is under way that the next frame has to wait for.
    bool IsTold() {
        Hold hold(lock_);
        // TakeNextAside restarts aside_ for each request, so the second is counted for each call
        // by itself. A thread inside a plug-in gets true at once, as the call under way may be its
        // own.
        return !isCalledAside_ || depth_ > 0 || Clock::now() - aside_ > kLongestCall;
    }

    void CallInTurn(std::function<void()> work) {
        // The reference is weak because the entry owns turns_, and each turn owns its watch: a
        // strong one would close a circle and keep the entry alive.
        const auto watch = std::make_shared<const LockWatch>([self = weak_from_this()] {
            if (const auto entry = self.lock()) entry->EndWaitForTurns();
        });
        Hold hold(lock_);
        if (state_ == State::Left) return;
        // The pool's thread can't miss the turn added below, since TakeTurn needs the lock that is
        // held here. The flag is set after QueueWork and so stays false if that throws.
        if (!takesTurns_) QueueWork([self = shared_from_this()] { self->TakeTurns(); });
        takesTurns_ = true;
        turns_.push_back([watch, work = std::move(work)] {
            const LockWatch::Work scope(watch);
            work();
        });
        // A turn counts as a call while it still waits, so Leave has to subtract those that it
        // drops.
        ++calls_;
        latest_ = Clock::now();
        const uint64_t turn = ++lastTurn_;
        const auto until = latest_ + PluginList::longestTurn.load();
        // Turns are numbered from 1 and end in order: the caller of turn 3 goes on when
        // endedTurns_ reaches 3. A timeout sets isSlow_, and later callers pass without waiting
        // until a turn has ended quickly enough.
        while (depth_ == 0 && endedTurns_ < turn && !isSlow_)
            if (returned_.wait_until(hold, until) == std::cv_status::timeout) isSlow_ = true;
    }

    // Ends the call that calls_ starts with. The plug-in hears of its host while the state is
    // still Joining, so Call turns others away until then. If Leave came in between, the state
    // stays Left.
    void Join(size_t index, IUnknown* host) {    // once, at first
        TellHost(BStr(std::to_string(index)), host);
        {
            Hold hold(lock_);
            if (state_ == State::Joining) state_ = State::Member;
        }
        CallEnded();
    }

    // Turns go on being done during the wait, and those not begun at its end are dropped. With one
    // turn running and two waiting calls_ is 3; if the first hangs, two are dropped, one remains,
    // and owed_ leaves the goodbye to the thread that is in it.
    void Leave() {
        std::deque<std::function<void()>> dropped;    // ends after the lock
        {
            Hold hold(lock_);
            state_ = State::Left;
            // Counted from the start of the latest call: one that began 700 ms ago gets 300 ms
            // more, one that began 5 s ago gets none.
            const auto until = latest_ + kLongestCall;    // a close may have waited for it already
            // Inside a plug-in there is no wait: the counted call may be this thread's own, which
            // can't end before this returns.
            bool isOver = depth_ > 0;
            while (calls_ > 0 && !isOver) isOver = returned_.wait_until(hold, until) == std::cv_status::timeout;
            dropped.swap(turns_);
            calls_ -= static_cast<int>(dropped.size());
            owed_ = depth_ == 0 && calls_ > 0;
            if (owed_) return;
        }
        if (depth_ > 0) return SayGoodbye();
        // The goodbye may hang as well, so it gets a thread of its own, and the work's reference
        // keeps the entry alive for it.
        nolvaret::CallAside([self = shared_from_this()] { self->SayGoodbye(); }, kLongestCall);
    }

private:
    using Clock = std::chrono::steady_clock;
    enum class State { Joining, Member, Left };

    template <class Body>
    static HRESULT Run(Body body) {
        // Relies on ComCall to return after a failure and not to throw: otherwise depth_ would
        // stay raised, and this thread would no longer wait for plug-ins.
        ++depth_;
        HRESULT hr = ComCall(body);
        --depth_;
        return hr;
    }

    void TakeTurns() {
        while (std::function<void()> work = TakeTurn()) {
            const auto begin = Clock::now();
            Run([&] {
                work();
                return S_OK;
            });
            work = nullptr;    // its references go before anybody hears of its end
            {
                Hold hold(lock_);
                ++endedTurns_;
                // Each turn is judged by its own length. With a limit of 100 ms, one of 300 ms
                // leaves the flag set, and one of 5 ms makes callers wait again.
                isSlow_ = Clock::now() - begin > PluginList::longestTurn.load();
            }
            // Comes after endedTurns_ was raised, because this wakes the callers that compare it
            // with their turn.
            CallEnded();
        }
    }

    void EndWaitForTurns() {
        Hold hold(lock_);
        // Set before the wake-up, since the loop in CallInTurn tests it again and would otherwise
        // go back to waiting.
        isSlow_ = true;
        returned_.notify_all();
    }

    std::function<void()> TakeTurn() {
        Hold hold(lock_);
        // The flag falls under the same lock that finds the queue empty, so a turn added later
        // starts a new taker and isn't left lying.
        takesTurns_ = !turns_.empty();
        if (!takesTurns_) return nullptr;
        std::function<void()> work = std::move(turns_.front());
        turns_.pop_front();
        return work;
    }

    PluginList::Call TakeNextAside() {
        Hold hold(lock_);
        // As in TakeTurn, finding nothing and giving up the role are one step: a later CallAside
        // sees false and starts a thread itself.
        isCalledAside_ = nextAside_ != nullptr;
        aside_ = Clock::now();
        return std::exchange(nextAside_, nullptr);
    }

    void CallEnded() {
        {
            Hold hold(lock_);
            --calls_;
            returned_.notify_all();
            // The exchange lets just one thread say goodbye, the one that brings the count to zero
            // after Leave has stopped waiting.
            if (calls_ > 0 || !std::exchange(owed_, false)) return;
        }
        SayGoodbye();
    }

    void TellHost(const BStr& param, IUnknown* host) {
        if (auto callback = plugin_.As<IZCallback>())
            Run([&] { return callback->OnEvent(userData_, nullptr, BStr("_on_host_changed_"), param, host); });
    }
    // Must run without lock_, as both calls go into the plug-in. The state is Left by now, so no
    // new Call begins between them.
    void SayGoodbye() {
        Run([&] { return plugin_->OnMediaEnd(userData_, nullptr, 0xFFFFFFFF); });
        TellHost({}, nullptr);
    }

    inline static thread_local int depth_ = 0;    // calls into plug-ins of any list that this thread is in

    const ComPtr<IZPlugin> plugin_;
    const int64_t userData_;
    Lock lock_;
    std::condition_variable_any returned_;
    State state_ GUARDED_BY(lock_) = State::Joining;
    int calls_ GUARDED_BY(lock_) = 1;                              // Join
    Clock::time_point latest_ GUARDED_BY(lock_) = Clock::now();    // when the latest call began
    bool owed_ GUARDED_BY(lock_) = false;                          // the last call to return says goodbye

    PluginList::Call nextAside_ GUARDED_BY(lock_);
    bool isCalledAside_ GUARDED_BY(lock_) = false;    // a thread does, and takes the next one
    Clock::time_point aside_ GUARDED_BY(lock_);       // when the latest of these calls began

    std::deque<std::function<void()>> turns_ GUARDED_BY(lock_);    // that wait; they count as calls
    bool takesTurns_ GUARDED_BY(lock_) = false;                    // a thread does
    bool isSlow_ GUARDED_BY(lock_) = false;                        // nobody waits for its next turn
    uint64_t lastTurn_ GUARDED_BY(lock_) = 0, endedTurns_ GUARDED_BY(lock_) = 0;
};

namespace {

auto FindPlugin(const std::vector<std::shared_ptr<PluginEntry>>& plugins, IUnknown* object) {
    return std::find_if(plugins.begin(), plugins.end(), [&](auto& plugin) { return plugin->Is(object); });
}

}    // namespace

// The lock covers only the copy of the pointer. The caller's reference keeps this list and its
// entries alive even when Change has put another in its place.
std::shared_ptr<const PluginList::Plugins> PluginList::Get() const {
    Hold hold(lock_);
    return plugins_;
}

// The function passed in runs under the lock, so Join and Leave have to come after it. If it
// throws, the list stays as it was, because the exchange is the last step.
HRESULT PluginList::Change(const std::function<HRESULT(Plugins&)>& change) {
    // It may hold the last reference to an entry, and its end would then release a plug-in.
    std::shared_ptr<const Plugins> old;    // ends after the lock
    Hold hold(lock_);
    auto next = std::make_shared<Plugins>(*plugins_);
    HRESULT hr = change(*next);
    old = std::exchange(plugins_, std::move(next));
    return hr;
}

HRESULT PluginList::GetByIndex(int32_t index, IUnknown** plugin, int64_t* userData) const {
    auto plugins = Get();
    if (index < 0 || static_cast<size_t>(index) >= plugins->size()) return E_INVALIDARG;
    const PluginEntry& entry = *(*plugins)[index];
    // Filled before `plugin` is checked, so a caller that passes null there still gets the user
    // data along with E_POINTER.
    if (userData) *userData = entry.UserData();
    if (!plugin) return E_POINTER;
    return entry.Get()->QueryInterface(IID_IUnknown, reinterpret_cast<void**>(plugin));
}

HRESULT PluginList::FindInterface(const GUID& id, void** object) const {
    auto plugins = Get();
    for (auto& plugin : *plugins)
        if (HRESULT hr = plugin->Get()->QueryInterface(id, object); SUCCEEDED(hr)) return hr;
    return E_NOINTERFACE;
}

HRESULT PluginList::Add(IUnknown* object, int64_t userData, IUnknown* host) {
    auto plugin = QueryFor<IZPlugin>(object);
    if (!plugin) return E_NOINTERFACE;
    auto added = std::make_shared<PluginEntry>(plugin, userData);
    size_t index = 0;
    HRESULT hr = Change([&](Plugins& plugins) {
        // The search and the insertion share one Change, so two threads that add the same object
        // can't both put it in.
        if (FindPlugin(plugins, object) != plugins.end()) return S_FALSE;
        index = plugins.size();
        plugins.push_back(added);
        return S_OK;
    });
    // A duplicate's new entry is simply dropped: it never joined, so the plug-in hears nothing of
    // it.
    if (hr == S_OK) added->Join(index, host);
    return hr;
}

HRESULT PluginList::Remove(IUnknown* object) {
    Plugins leaving;
    HRESULT hr = Change([&](Plugins& plugins) {
        // Null succeeds on an empty list too, whereas an object that isn't found gives
        // E_INVALIDARG.
        if (!object) {
            plugins.swap(leaving);
            return S_OK;
        }
        auto found = FindPlugin(plugins, object);
        if (found == plugins.end()) return E_INVALIDARG;
        leaving.push_back(*found);
        plugins.erase(found);
        return S_OK;
    });
    // One after another, so the waits for several plug-ins that hang can add up.
    for (auto& plugin : leaving) plugin->Leave();
    return hr;
}

std::shared_ptr<PluginList> PluginList::TakeAll() {
    auto taken = std::make_shared<PluginList>();
    Change([&](Plugins& plugins) {
        // This takes the new list's lock inside the old one's. It can't deadlock, as no other
        // thread knows the new list yet.
        return taken->Change([&](Plugins& none) {
            none.swap(plugins);
            return S_OK;
        });
    });
    return taken;
}

std::shared_ptr<PluginList> PluginList::Copy() const {
    auto copy = std::make_shared<PluginList>();
    copy->Change([&](Plugins& plugins) {
        // Both lists share the entries: a plug-in removed from one stays in the other's vector,
        // but is Left there as well and isn't called.
        plugins = *Get();
        return S_OK;
    });
    return copy;
}

HRESULT PluginList::CallInTurn(IUnknown* object, std::function<void()> work) {
    auto plugins = Get();
    auto found = FindPlugin(*plugins, object);
    if (found == plugins->end()) return E_INVALIDARG;
    (*found)->CallInTurn(std::move(work));
    return S_OK;
}

HRESULT PluginList::Reorder(IUnknown* object, int32_t change) {
    if (change == 0) return S_FALSE;
    return Change([&](Plugins& plugins) {
        auto found = FindPlugin(plugins, object);
        if (found == plugins.end()) return E_INVALIDARG;
        const int64_t last = static_cast<int64_t>(plugins.size()) - 1;
        // The place is the one after the move. In A B C D, moving A by 2 gives place 2: without A
        // the list is B C D, and inserting there makes it B C A D. The sum has 64 bits, so a huge
        // `change` can't overflow before it is clamped.
        const int64_t place = std::clamp<int64_t>(found - plugins.begin() + int64_t{change}, 0, last);
        auto plugin = *found;
        plugins.erase(found);
        plugins.insert(plugins.begin() + place, std::move(plugin));
        return S_OK;
    });
}

HRESULT PluginList::NotifyEvent(std::string_view channel, std::string_view event, std::string_view param,
                                IUnknown* object) {
    HRESULT hr = S_FALSE;
    auto plugins = Get();    // for the whole walk
    for (auto& plugin : *plugins) {
        auto callback = QueryFor<IZCallback>(plugin->Get());
        if (!callback) continue;
        auto text = [](std::string_view text) { return text.data() ? BStr(text) : BStr(); };
        // A failure doesn't end the walk, and a later plug-in's result replaces it. One that has
        // left keeps the result so far.
        hr = plugin
                 ->Call([&] {
                     return callback->OnEvent(plugin->UserData(), text(channel), text(event), text(param), object);
                 })
                 .value_or(hr);
    }
    return hr;
}

// E_FAIL for every failure: the source of a frame would take other codes for an answer of ours, such as "offer it
// again", and stand still.
HRESULT PluginList::CallEach(const Call& call) {
    auto plugins = Get();
    for (auto& plugin : *plugins) {
        auto hr = plugin->Call([&] { return call(plugin->Get(), plugin->UserData()); });
        // An empty result means that the plug-in has left, which is no failure, and the walk goes
        // on.
        if (hr && FAILED(*hr)) return E_FAIL;
    }
    return S_OK;
}

HRESULT PluginList::CallEachAside(const Call& call) {
    auto plugins = Get();
    for (auto& plugin : *plugins)
        if (FAILED(plugin->CallAside(call))) return E_FAIL;
    return S_OK;
}

bool PluginList::AwaitCallsAside(const std::function<bool()>& giveUp) {
    auto plugins = Get();
    // Waits for the plug-ins one by one; an empty list gives true at once.
    return std::ranges::all_of(*plugins,
                               [&](auto& plugin) { return TryUntil([&] { return plugin->IsTold(); }, giveUp); });
}

void PluginList::CallProcessors(const Call& call) {
    auto plugins = Get();
    // Tests before it counts down, since i is unsigned: three plug-ins give 2, 1, 0, and an empty
    // list gives none.
    for (size_t i = plugins->size(); i-- > 0;) {
        PluginEntry& plugin = *(*plugins)[i];
        if (!QueryFor<IZFProcess>(plugin.Get())) continue;
        auto hr = plugin.Call([&] { return call(plugin.Get(), plugin.UserData()); });
        // The entry itself is sought, not its place, which may have changed since the walk began.
        // Leave isn't called, so no goodbye goes to a process that has ended.
        if (hr == Z_E_PEER_GONE || hr == Z_E_PEER_FAILED)
            Change([&](Plugins& present) { return std::erase(present, (*plugins)[i]) ? S_OK : S_FALSE; });
    }
}

}    // namespace nolvaret
