// Who listens to an object's events and frames: the client's callback object, its functions and its event sinks.
#pragma once
#include <nolvaret/BStr.h>
#include <nolvaret/ComPtr.h>
#include <nolvaret/Interfaces.h>

#include <array>
#include <chrono>
#include <condition_variable>
#include <functional>
#include <memory>
#include <thread>
#include <vector>

#include "platform/com/ConnectionPoints.h"
#include "platform/system/Lock.h"

namespace nolvaret {

inline constexpr std::chrono::seconds kHandlersReturn{1};    // nobody waits longer for a client's handler

// An event, or an output frame.
struct EventItem {
    enum Kind : uint8_t { Frame, Event };
    Kind kind;
    BStr channel;
    ComPtr<IUnknown> object;    // the frame
    BStr event, param;          // null for a frame
};

// Any thread may call. No lock is held while one of them runs, and what they throw or return is passed over.
class EventAudience {
public:
    // Asked before each listener has its turn; false leaves it out. It tells them apart by the address.
    using HasTurn = std::function<bool(const void* listener)>;
    using Threads = std::vector<std::thread::id>;

    // Each has its own user data. The calls that other threads make into the old one are over then, so the client may
    // free what they use: that waits a second at most, and not at all inside such a call. The result: who is still in
    // it.
    Threads CallbackSet(IZCallback* callback, int64_t userData);
    Threads CallbackSetFunc(PFOnEvent onEvent, PFOnFrame onFrame, int64_t userData);
    bool HasCallbacks(EventItem::Kind kind) const;
    void CallCallbacks(const EventItem& item, const HasTurn& hasTurn = [](const void*) { return true; }) const;

    // One list for each interface that a sink may answer, whichever connection point it was given to.
    HRESULT Advise(IUnknown* sink, uint32_t* cookie);
    HRESULT Unadvise(uint32_t cookie, Threads* stillInside = nullptr);    // waits as above
    std::vector<Connection> ConnectionsOf(const GUID& point) const;
    bool HasSinks() const;
    bool HasSinks(EventItem::Kind kind) const;    // those that want it
    void CallSinks(const EventItem& item, const HasTurn& hasTurn) const;

private:
    class Call;
    // What one of the two setters was given, or a sink.
    struct Listener {
        HRESULT Tell(const EventItem& item) const;

        ComPtr<IZCallback> object{};
        PFOnEvent onEvent = nullptr;
        PFOnFrame onFrame = nullptr;
        int64_t userData = 0;
        ComPtr<IDispatch> sink{};
        Call* calls = nullptr;    // into it, under way; changed under the lock
    };
    using ListenerPtr = std::shared_ptr<Listener>;
    enum Setter : uint8_t { Object, Functions };
    Threads Replace(Setter setter, Listener callback);
    Threads AwaitCalls(Hold& hold, const ListenerPtr& left) REQUIRES(lock_);

    enum List : uint8_t { Events, EventsFrame, EventsEvent };    // as they stand in the cookies
    using Sinks = std::vector<ListenerPtr>;                      // free places are empty
    void CallSinks(List list, int32_t method, const EventItem& item, const HasTurn& hasTurn) const;

    mutable Lock lock_;
    mutable std::condition_variable_any returned_;
    std::array<ListenerPtr, 2> callbacks_ GUARDED_BY(lock_){std::make_shared<Listener>(), std::make_shared<Listener>()};
    std::array<Sinks, 3> sinks_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
