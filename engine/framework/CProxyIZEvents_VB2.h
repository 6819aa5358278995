// Events and output frames on their way to an object's client: its callback, its functions and its event sinks.
#pragma once
#include <nolvaret/Interfaces.h>

#include <memory>
#include <string_view>
#include <vector>

#include "foundation/FrameInterfaces.h"
#include "framework/EventQueue.h"

namespace nolvaret {

// A member of the object. Any thread may call. No lock is held while a client's code runs: it may call back, leave,
// close or release the object, throw, or never return.
//
// What is asynchronous, and everything for sinks, is delivered in order, by one thread of the object or through the
// events window. That thread and what it needs outlive the object when a client doesn't return.
class CProxyIZEvents_VB2 {
public:
    explicit CProxyIZEvents_VB2(IUnknown* owner);
    ~CProxyIZEvents_VB2();

    // ---- Listeners ----

    // Null clears. See EventAudience for what both wait for.
    void CallbackSet(IZCallback* callback, int64_t userData);
    void CallbackSetFunc(PFOnEvent onEvent, PFOnFrame onFrame, int64_t userData);
    // `useWindow`: if the calling thread has a message queue, it delivers from now on (nolvaret/MessageQueue.h).
    HRESULT Advise(IUnknown* sink, uint32_t* cookie, bool useWindow = false);
    HRESULT Unadvise(uint32_t cookie);
    std::vector<Connection> ConnectionsOf(const GUID& point) const;
    bool HasSinks() const;
    bool HasListeners() const;    // of events
    // From now on both objects have one set of listeners, and a cookie holds for either. Only before another thread
    // knows this object.
    void ShareListenersOf(const CProxyIZEvents_VB2& other);

    // ---- Firing ----

    // A text without data (std::string_view()) arrives as null. `sync`: the callback and the functions run here and
    // now, and the sinks get it within this call, which waits for them 1000 ms at most, and not at all on a thread of
    // the engine. A caller that holds a lock which a sink may need passes `wait` false.
    void FireEvent(std::string_view channel, std::string_view event, std::string_view param, IUnknown* object,
                   bool sync, bool wait = true);
    // Asynchronous frames arrive as clones, which have picture and sound only with `data`. `sync`: the callback and the
    // functions get the frame itself, and sinks a clone later.
    void FireFrame(std::string_view channel, IZFFrame_I* frame, bool sync, bool data);

    // ---- Life: nothing is queued before the first start and after a close ----

    void ClearStop();    // at every start
    // noWaitOnly: no sender waits any more, from now on. Else also closes the queue.
    void SignalStop(bool noWaitOnly);
    // Closes the queue and waits for what its listeners still have to hear, as EventQueue::Stop does.
    void StopEventThread();

private:
    void Tell(EventQueue::Record& record, bool sync, bool wait);

    IUnknown* const owner_;    // whose member this is
    std::shared_ptr<EventAudience> audience_;
    std::shared_ptr<EventQueue> queue_;
};

// The connection points of an object that holds such a member.
class IConnectionPointContainerImpl : public IConnectionPointContainer, public ConnectionOwner {
public:
    HRESULT EnumConnectionPoints(IEnumConnectionPoints** points) override;
    HRESULT FindConnectionPoint(const GUID& id, IConnectionPoint** point) override;

protected:
    virtual CProxyIZEvents_VB2& Events() = 0;
    virtual bool UsesEventsWindow() = 0;

private:
    HRESULT AdviseSink(IUnknown* sink, uint32_t* cookie) override {
        return Events().Advise(sink, cookie, UsesEventsWindow());
    }
    HRESULT UnadviseSink(uint32_t cookie) override { return Events().Unadvise(cookie); }
    std::vector<Connection> ConnectionsOf(const GUID& point) override { return Events().ConnectionsOf(point); }

    ConnectionPoint events_{*this, IID_IZEvents};
    ConnectionPoint eventsEvent_{*this, IID_IZEventsEvent};
    ConnectionPoint eventsFrame_{*this, IID_IZEventsFrame};
    ConnectionPoint* const points_[3] = {&events_, &eventsEvent_, &eventsFrame_};
};

}    // namespace nolvaret
