#include "framework/EventAudience.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <utility>

#include "platform/com/Variant.h"
#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

constexpr GUID kSinkIds[] = {IID_IZEvents, IID_IZEventsFrame, IID_IZEventsEvent};
constexpr size_t kMaxSinks = 0xFFFF;    // the cookie has 16 bits for the slot
constexpr std::chrono::seconds kMaxWait{1};

}    // namespace

// ---- Callbacks ----

HRESULT EventAudience::Callback::Tell(const EventItem& item) const {
    IUnknown* about = item.object.Get();
    if (item.kind == EventItem::Event) {
        if (object) return object->OnEvent(userData, item.channel, item.event, item.param, about);
        return onEvent ? onEvent(userData, item.channel, item.event, item.param, about) : S_FALSE;
    }
    if (object) return object->OnFrame(userData, item.channel, about);
    return onFrame ? onFrame(userData, item.channel, about) : S_FALSE;
}

// In its scope the calling thread is in what was set last.
class EventAudience::CallbackCall {
public:
    CallbackCall(const EventAudience& audience, Setter setter) : audience_(audience), outer_(innermost) {
        Hold hold(audience_.callbackLock_);
        to_ = audience_.callbacks_[setter];
        ++to_->calls;
        innermost = this;
    }
    ~CallbackCall() {
        innermost = outer_;
        Hold hold(audience_.callbackLock_);
        if (--to_->calls == 0) audience_.returned_.notify_all();
    }
    CallbackCall(const CallbackCall&) = delete;
    CallbackCall& operator=(const CallbackCall&) = delete;

    const Callback& To() const { return *to_; }
    static bool IsIn(const CallbackPtr& callback) {    // the calling thread
        const CallbackCall* call = innermost;
        while (call && call->to_ != callback) call = call->outer_;
        return call != nullptr;
    }

private:
    inline static thread_local const CallbackCall* innermost = nullptr;

    const EventAudience& audience_;
    const CallbackCall* const outer_;
    CallbackPtr to_;
};

void EventAudience::CallbackSet(IZCallback* callback, int64_t userData) {
    Replace(Object, {.object = ComPtr<IZCallback>(callback), .userData = userData});
}

void EventAudience::CallbackSetFunc(PFOnEvent onEvent, PFOnFrame onFrame, int64_t userData) {
    Replace(Functions, {.onEvent = onEvent, .onFrame = onFrame, .userData = userData});
}

void EventAudience::Replace(Setter setter, Callback callback) {
    auto other = std::make_shared<Callback>(std::move(callback));    // the old one goes with the lock free
    const auto until = std::chrono::steady_clock::now() + kMaxWait;
    Hold hold(callbackLock_);
    std::swap(callbacks_[setter], other);
    while (other->calls > 0 && !CallbackCall::IsIn(other))
        if (returned_.wait_until(hold, until) == std::cv_status::timeout) break;
}

bool EventAudience::HasCallbacks(EventItem::Kind kind) const {
    Hold hold(callbackLock_);
    return callbacks_[Object]->object || (kind == EventItem::Event ? callbacks_[Functions]->onEvent != nullptr
                                                                   : callbacks_[Functions]->onFrame != nullptr);
}

void EventAudience::CallCallbacks(const EventItem& item, const GoesOn& goesOn) const {
    for (const Setter setter : {Object, Functions}) {
        const CallbackCall call(*this, setter);
        if (setter != Object && !goesOn()) return;
        ComCall([&] { return call.To().Tell(item); });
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
    if (!target) return hr == E_NOINTERFACE || SUCCEEDED(hr) ? CONNECT_E_CANNOTCONNECT : hr;

    Hold hold(sinkLock_);
    Sinks& sinks = sinks_[list];
    auto slot = std::find(sinks.begin(), sinks.end(), nullptr);
    if (slot == sinks.end()) {
        if (sinks.size() == kMaxSinks) return CONNECT_E_ADVISELIMIT;
        slot = sinks.emplace(slot);
    }
    *slot = std::move(target);
    *cookie = list << 16 | static_cast<uint32_t>(slot - sinks.begin() + 1);
    return S_OK;
}

HRESULT EventAudience::Unadvise(uint32_t cookie) {
    const uint32_t list = cookie >> 16, slot = cookie & 0xFFFF;
    ComPtr<IDispatch> gone;
    Hold hold(sinkLock_);
    if (list < sinks_.size() && slot > 0 && slot <= sinks_[list].size()) std::swap(gone, sinks_[list][slot - 1]);
    hold.unlock();    // the sink goes with the lock free
    return gone ? S_OK : CONNECT_E_NOCONNECTION;
}

std::vector<Connection> EventAudience::ConnectionsOf(const GUID& point) const {
    std::vector<Connection> connections;
    Hold hold(sinkLock_);
    for (uint32_t list = 0; list < sinks_.size(); ++list)
        for (uint32_t slot = 0; kSinkIds[list] == point && slot < sinks_[list].size(); ++slot)
            if (sinks_[list][slot]) connections.push_back({sinks_[list][slot], list << 16 | (slot + 1)});
    return connections;
}

bool EventAudience::HasSinks() const { return HasSinks(EventItem::Event) || HasSinks(EventItem::Frame); }

bool EventAudience::HasSinks(EventItem::Kind kind) const {
    Hold hold(sinkLock_);
    auto isFilled = [&](List list) REQUIRES(sinkLock_) {
        return std::ranges::any_of(sinks_[list], [](const ComPtr<IDispatch>& sink) { return bool(sink); });
    };
    return isFilled(Events) || isFilled(kind == EventItem::Event ? EventsEvent : EventsFrame);
}

void EventAudience::CallSinks(const EventItem& item, const GoesOn& goesOn) const {
    if (item.kind == EventItem::Event) {
        CallSinks(EventsEvent, IZEventsEvent::kOnEventSafe, item, goesOn);
        CallSinks(Events, IZEvents::kOnEvent, item, goesOn);
    } else {
        CallSinks(EventsFrame, IZEventsFrame::kOnFrameSafe, item, goesOn);
        CallSinks(Events, IZEvents::kOnFrame, item, goesOn);
    }
}

void EventAudience::CallSinks(List list, int32_t method, const EventItem& item, const GoesOn& goesOn) const {
    auto take = [&](size_t slot, size_t* count) {
        Hold hold(sinkLock_);
        const Sinks& sinks = sinks_[list];
        if (count) *count = sinks.size();
        return slot < sinks.size() ? sinks[slot] : nullptr;
    };
    size_t count = 0;    // sinks that come meanwhile wait for the next event
    take(0, &count);
    for (size_t slot = 0; slot < count; ++slot) {
        ComPtr<IDispatch> sink = take(slot, nullptr);
        if (!sink) continue;
        if (!goesOn()) return;
        std::vector<Variant> arguments;    // the last one first
        arguments.emplace_back(item.object);
        if (item.kind == EventItem::Event) {
            arguments.emplace_back(item.param);
            arguments.emplace_back(item.event);
        }
        arguments.emplace_back(item.channel);
        ComCall([&] { return InvokeMethod(sink.Get(), method, arguments); });
    }
}

}    // namespace nolvaret
