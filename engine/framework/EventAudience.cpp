/*
 * Keeps a client's callback, functions and sinks, and calls them without holding its lock. For the
 * length of each call a Call keeps the listener alive and stands in that listener's list of calls.
 * Removal first takes the listener out of its place, so no new call can find it, and then waits in
 * AwaitCalls for the list to empty, up to a time limit. Sinks lie in one list per interface, and a
 * cookie names the list and the slot.
 */
#include "framework/EventAudience.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <utility>

#include "foundation/DeliveryLock.h"
#include "platform/com/Variant.h"
#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

// The order has to match the values of List: Advise stores by the index here, CallSinks reads by
// List. A sink with several of these interfaces joins only the first that it answers to, and so
// gets nothing twice.
constexpr GUID kSinkIds[] = {IID_IZEvents, IID_IZEventsFrame, IID_IZEventsEvent};
constexpr size_t kMaxSinks = 0xFFFF;    // the cookie has 16 bits for the slot

}    // namespace

// ---- Callbacks ----

HRESULT EventAudience::Listener::Tell(const EventItem& item) const {
    IUnknown* about = item.object.Get();
    if (item.kind == EventItem::Event) {
        // The object goes before the functions. A function that isn't set counts as S_FALSE, not
        // as a failure.
        if (object) return object->OnEvent(userData, item.channel, item.event, item.param, about);
        return onEvent ? onEvent(userData, item.channel, item.event, item.param, about) : S_FALSE;
    }
    if (object) return object->OnFrame(userData, item.channel, about);
    return onFrame ? onFrame(userData, item.channel, about) : S_FALSE;
}

// In its scope the calling thread is in the listener that `choose` has found under the lock, if any.
class EventAudience::Call {
public:
    template <class Choose>
    Call(const EventAudience& audience, Choose choose) : audience_(audience), outer_(innermost) {
        // Choosing and linking happen under one lock. A removal thus either comes first, and this
        // call doesn't find the listener, or comes later and sees the call in the list.
        Hold hold(audience_.lock_);
        to_ = choose();
        if (to_) next_ = std::exchange(to_->calls, this);
        innermost = this;
    }
    ~Call() {
        innermost = outer_;
        // Released at the end of this body, before to_ goes. If that was the last reference, the
        // client's object is released with the lock free.
        Hold hold(audience_.lock_);
        if (!to_) return;
        // Searches the list, since calls from several threads end in any order.
        Call** link = &to_->calls;
        while (*link != this) link = &(*link)->next_;
        *link = next_;
        if (!to_->calls) audience_.returned_.notify_all();
    }
    Call(const Call&) = delete;
    Call& operator=(const Call&) = delete;

    const ListenerPtr& To() const { return to_; }
    static bool IsIn(const ListenerPtr& listener) {    // the calling thread
        // Follows the nested calls of this thread alone, and so needs no lock of its own.
        const Call* call = innermost;
        while (call && call->to_ != listener) call = call->outer_;
        return call != nullptr;
    }
    static Threads ThreadsIn(const ListenerPtr& listener) {    // under the lock
        Threads threads;
        for (const Call* call = listener->calls; call; call = call->next_) threads.push_back(call->thread_);
        return threads;
    }

private:
    inline static thread_local const Call* innermost = nullptr;

    const DeliveryLock::ClientsTurn turn_{};    // first: it ends last, and may take long
    const EventAudience& audience_;
    const Call* const outer_;
    const std::thread::id thread_ = std::this_thread::get_id();
    ListenerPtr to_;
    Call* next_ = nullptr;    // into the same listener
};

EventAudience::Threads EventAudience::CallbackSet(IZCallback* callback, int64_t userData) {
    return Replace(Object, {.object = ComPtr<IZCallback>(callback), .userData = userData});
}

EventAudience::Threads EventAudience::CallbackSetFunc(PFOnEvent onEvent, PFOnFrame onFrame, int64_t userData) {
    return Replace(Functions, {.onEvent = onEvent, .onFrame = onFrame, .userData = userData});
}

// Clearing puts in an empty Listener and not null, which HasCallbacks and CallCallbacks rely on
// when they look into it.
EventAudience::Threads EventAudience::Replace(Setter setter, Listener callback) {
    auto other = std::make_shared<Listener>(std::move(callback));    // the old one goes with the lock free
    Hold hold(lock_);
    std::swap(callbacks_[setter], other);
    return AwaitCalls(hold, other);
}

EventAudience::Threads EventAudience::AwaitCalls(Hold& hold, const ListenerPtr& left) {
    // One deadline for the whole wait, so that being woken doesn't extend it.
    const auto until = std::chrono::steady_clock::now() + kHandlersReturn;
    // A client may remove a listener from within its own call. Waiting would then be for the
    // calling thread itself, so it returns at once, even if other threads are inside as well.
    while (left->calls && !Call::IsIn(left))
        if (returned_.wait_until(hold, until) == std::cv_status::timeout) return Call::ThreadsIn(left);
    return {};
}

bool EventAudience::HasCallbacks(EventItem::Kind kind) const {
    Hold hold(lock_);
    return callbacks_[Object]->object || (kind == EventItem::Event ? callbacks_[Functions]->onEvent != nullptr
                                                                   : callbacks_[Functions]->onFrame != nullptr);
}

void EventAudience::CallCallbacks(const EventItem& item, const HasTurn& hasTurn) const {
    for (const Setter setter : {Object, Functions}) {
        // Each setter is looked up just before its turn, so functions that the object's callback
        // sets or clears already count for this item. The result is dropped: a failure of the
        // first doesn't keep the item from the second.
        const Call call(*this, [&]() REQUIRES(lock_) { return callbacks_[setter]; });
        if (hasTurn(call.To().get())) ComCall([&] { return call.To()->Tell(item); });
    }
}

// ---- Sinks ----

HRESULT EventAudience::Advise(IUnknown* sink, uint32_t* cookie) {
    if (!sink || !cookie) return E_POINTER;
    *cookie = 0;
    ComPtr<IDispatch> target;
    HRESULT hr = E_NOINTERFACE;
    uint32_t list = 0;
    for (; list < std::size(kSinkIds); ++list)
        if (hr = sink->QueryInterface(kSinkIds[list], target.PutVoid()); SUCCEEDED(hr) && target) break;
    // A plain refusal, or success without a pointer, becomes the usual connection point error.
    // Other errors, such as those of a remote sink, go through; hr is that of the last interface
    // tried.
    if (!target) return hr == E_NOINTERFACE || SUCCEEDED(hr) ? CONNECT_E_CANNOTCONNECT : hr;

    // Taken only now, as QueryInterface runs the client's code.
    Hold hold(lock_);
    Sinks& sinks = sinks_[list];
    // Slots that Unadvise emptied are used again. The first sink of list 1 gets the cookie 1 << 16
    // | 1 = 65537; counting slots from 1 keeps a cookie from being 0.
    auto slot = std::find(sinks.begin(), sinks.end(), nullptr);
    if (slot == sinks.end()) {
        if (sinks.size() == kMaxSinks) return CONNECT_E_ADVISELIMIT;
        slot = sinks.emplace(slot);
    }
    *slot = std::make_shared<Listener>(Listener{.sink = std::move(target)});
    *cookie = list << 16 | static_cast<uint32_t>(slot - sinks.begin() + 1);
    return S_OK;
}

HRESULT EventAudience::Unadvise(uint32_t cookie, Threads* stillInside) {
    const uint32_t list = cookie >> 16, slot = cookie & 0xFFFF;
    ListenerPtr gone;    // with the lock free
    Hold hold(lock_);
    // Leaves null in the slot instead of erasing it: the cookies of later sinks stay right, and so
    // do the indexes of a CallSinks under way. A cookie used twice finds null and gives
    // CONNECT_E_NOCONNECTION.
    if (list < sinks_.size() && slot > 0 && slot <= sinks_[list].size()) std::swap(gone, sinks_[list][slot - 1]);
    if (!gone) return CONNECT_E_NOCONNECTION;
    Threads inside = AwaitCalls(hold, gone);
    if (stillInside) *stillInside = std::move(inside);
    return S_OK;
}

std::vector<Connection> EventAudience::ConnectionsOf(const GUID& point) const {
    std::vector<Connection> connections;
    Hold hold(lock_);
    for (uint32_t list = 0; list < sinks_.size(); ++list)
        for (uint32_t slot = 0; kSinkIds[list] == point && slot < sinks_[list].size(); ++slot)
            if (sinks_[list][slot]) connections.push_back({sinks_[list][slot]->sink, list << 16 | (slot + 1)});
    return connections;
}

bool EventAudience::HasSinks() const { return HasSinks(EventItem::Event) || HasSinks(EventItem::Frame); }

bool EventAudience::HasSinks(EventItem::Kind kind) const {
    Hold hold(lock_);
    auto isFilled = [&](List list) REQUIRES(lock_) {
        return std::ranges::any_of(sinks_[list], [](const ListenerPtr& sink) { return bool(sink); });
    };
    // Sinks in the Events list get both kinds, so they count for either.
    return isFilled(Events) || isFilled(kind == EventItem::Event ? EventsEvent : EventsFrame);
}

void EventAudience::CallSinks(const EventItem& item, const HasTurn& hasTurn) const {
    if (item.kind == EventItem::Event) {
        CallSinks(EventsEvent, IZEventsEvent::kOnEventSafe, item, hasTurn);
        CallSinks(Events, IZEvents::kOnEvent, item, hasTurn);
    } else {
        CallSinks(EventsFrame, IZEventsFrame::kOnFrameSafe, item, hasTurn);
        CallSinks(Events, IZEvents::kOnFrame, item, hasTurn);
    }
}

void EventAudience::CallSinks(List list, int32_t method, const EventItem& item, const HasTurn& hasTurn) const {
    auto countSinks = [&] {
        Hold hold(lock_);
        return sinks_[list].size();
    };
    const size_t count = countSinks();    // those that come meanwhile wait for the next event
    for (size_t slot = 0; slot < count; ++slot) {
        // Lives until the end of the pass, so an Unadvise from another thread waits for the
        // invocation below. The slot is read afresh and may have been emptied since the count.
        const Call call(*this, [&]() REQUIRES(lock_) { return sinks_[list][slot]; });
        if (!call.To() || !hasTurn(call.To().get())) continue;
        // IDispatch takes arguments in reverse: an event goes as object, param, event, channel, a
        // frame as object, channel.
        std::vector<Variant> arguments;    // the last one first
        arguments.emplace_back(item.object);
        if (item.kind == EventItem::Event) {
            arguments.emplace_back(item.param);
            arguments.emplace_back(item.event);
        }
        arguments.emplace_back(item.channel);
        ComCall([&] { return InvokeMethod(call.To()->sink.Get(), method, arguments); });
    }
}

}    // namespace nolvaret
