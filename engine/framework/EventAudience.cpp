#include "framework/EventAudience.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "platform/com/Variant.h"
#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

constexpr GUID kSinkIds[] = {IID_IZEvents, IID_IZEventsFrame, IID_IZEventsEvent};
constexpr size_t kMaxSinks = 0xFFFF;    // the cookie has 16 bits for the slot

}    // namespace

// ---- Callbacks ----

void EventAudience::CallbackSet(IZCallback* callback, int64_t userData) {
    ComPtr<IZCallback> other(callback);
    Hold hold(callbackLock_);
    std::swap(callbacks_.object, other);
    callbacks_.userData = userData;
    hold.unlock();    // the old one goes with the lock free
}

void EventAudience::CallbackSetFunc(PFOnEvent onEvent, PFOnFrame onFrame, int64_t userData) {
    Hold hold(callbackLock_);
    callbacks_.onEvent = onEvent;
    callbacks_.onFrame = onFrame;
    callbacks_.userData = userData;
}

EventAudience::Callbacks EventAudience::GetCallbacks() const {
    Hold hold(callbackLock_);
    return callbacks_;
}

bool EventAudience::HasCallbacks(EventItem::Kind kind) const {
    Hold hold(callbackLock_);
    return callbacks_.object ||
           (kind == EventItem::Event ? callbacks_.onEvent != nullptr : callbacks_.onFrame != nullptr);
}

void EventAudience::CallCallbacks(const EventItem& item, const GoesOn& goesOn) const {
    Callbacks to = GetCallbacks();
    IUnknown* object = item.object.Get();
    if (item.kind == EventItem::Event) {
        if (to.object)
            ComCall([&] { return to.object->OnEvent(to.userData, item.channel, item.event, item.param, object); });
        if (to.onEvent && goesOn())
            ComCall([&] { return to.onEvent(to.userData, item.channel, item.event, item.param, object); });
    } else {
        if (to.object) ComCall([&] { return to.object->OnFrame(to.userData, item.channel, object); });
        if (to.onFrame && goesOn()) ComCall([&] { return to.onFrame(to.userData, item.channel, object); });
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
