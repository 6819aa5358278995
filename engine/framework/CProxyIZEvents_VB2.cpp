/*
 * Passes events and frames of one object to its listeners. The audience knows who listens, and the
 * queue, built on that audience, delivers what isn't told on the spot. A firing call returns early
 * when nobody listens, runs the callbacks itself if it is synchronous, and queues a record for the
 * rest. When a listener is replaced or removed, the audience reports the threads still inside it,
 * and the queue is told to go on without them.
 */
#include "framework/CProxyIZEvents_VB2.h"

#include "platform/system/ComCall.h"
#include "platform/system/Thread.h"

namespace nolvaret {
namespace {

BStr Text(std::string_view text) { return text.data() ? BStr(text) : BStr(); }

int64_t SizeOf(IZFFrame_I* frame) {
    int32_t video = 0, audio = 0;
    frame->FrameAllGet_I(nullptr, nullptr, &audio, nullptr, &video, nullptr);
    // Widened before the sum, which could overflow 32 bits.
    return int64_t{video} + audio;
}

}    // namespace

CProxyIZEvents_VB2::CProxyIZEvents_VB2(IUnknown* owner)
    : owner_(owner), audience_(std::make_shared<EventAudience>()), queue_(std::make_shared<EventQueue>(audience_)) {}

CProxyIZEvents_VB2::~CProxyIZEvents_VB2() {
    // Stop comes first, as it still delivers; Clear then drops what is left, so that it doesn't
    // live on with a queue that the thread holds.
    queue_->Stop();
    queue_->Clear();    // the thread may keep the queue as long as a client holds it up
}

void CProxyIZEvents_VB2::CallbackSet(IZCallback* callback, int64_t userData) {
    queue_->GoOnWithout(audience_->CallbackSet(callback, userData));
}
void CProxyIZEvents_VB2::CallbackSetFunc(PFOnEvent onEvent, PFOnFrame onFrame, int64_t userData) {
    queue_->GoOnWithout(audience_->CallbackSetFunc(onEvent, onFrame, userData));
}
HRESULT CProxyIZEvents_VB2::Advise(IUnknown* sink, uint32_t* cookie, bool useWindow) {
    return ComCall([&] {
        // Comes before the sink is known, so that an event fired right afterwards finds the
        // window. Arguments that Advise refuses as null create none.
        if (useWindow && sink && cookie) queue_->CreateEventsWindow();
        return audience_->Advise(sink, cookie);
    });
}
HRESULT CProxyIZEvents_VB2::Unadvise(uint32_t cookie) {
    const std::shared_ptr<EventAudience> audience = audience_;    // the sink may hold the object's last reference
    const std::shared_ptr<EventQueue> queue = queue_;
    const HRESULT hr = ComCall([&] {
        EventAudience::Threads stillInside;
        const HRESULT removed = audience->Unadvise(cookie, &stillInside);
        queue->GoOnWithout(stillInside);
        return removed;
    });
    // Only the copies may be used from here on, as this object may be gone. The audience may be
    // shared, so sinks advised through another object keep the window too.
    if (!audience->HasSinks()) queue->DestroyEventsWindow();
    return hr;
}
std::vector<Connection> CProxyIZEvents_VB2::ConnectionsOf(const GUID& point) const {
    return audience_->ConnectionsOf(point);
}
bool CProxyIZEvents_VB2::HasSinks() const { return audience_->HasSinks(); }
bool CProxyIZEvents_VB2::HasListeners() const {
    return audience_->HasSinks(EventItem::Event) || audience_->HasCallbacks(EventItem::Event);
}

void CProxyIZEvents_VB2::ShareListenersOf(const CProxyIZEvents_VB2& other) {
    audience_ = other.audience_;
    // A queue stays with the audience it was made for, so a new audience needs a new queue. Each
    // object still has its own, and they share just listeners and window.
    queue_ = std::make_shared<EventQueue>(audience_);
    queue_->ShareEventsWindowOf(*other.queue_);
}

void CProxyIZEvents_VB2::FireEvent(std::string_view channel, std::string_view event, std::string_view param,
                                   IUnknown* object, bool sync, bool wait) {
    if (!HasListeners()) return;
    EventQueue::Record record{{EventItem::Event, Text(channel), object, Text(event), Text(param)}};
    if (!event.empty() && !record.item.event) return;    // no memory for it, and a client would read its name
    if (object && IsSameObject(object, owner_)) record.owner = QueryFor<IZLink_I>(owner_);
    Tell(record, sync, wait);
}

void CProxyIZEvents_VB2::FireFrame(std::string_view channel, IZFFrame_I* frame, bool sync, bool data) {
    const bool hasCallbacks = audience_->HasCallbacks(EventItem::Frame);
    if (!hasCallbacks && !audience_->HasSinks(EventItem::Frame)) return;
    EventQueue::Record record{{EventItem::Frame, Text(channel), ComPtr<IZFFrame_I>(frame), {}, {}}};
    if (sync) audience_->CallCallbacks(record.item);
    record.forCallbacks = !sync;
    // Asked again, because the callbacks that just ran may have removed the sinks. After a
    // synchronous call only sinks are left to tell.
    if (!audience_->HasSinks(EventItem::Frame) && (sync || !hasCallbacks)) return;
    // The frame itself changes on its way. The engine doesn't wait for the queue: a busy user interface loses frames,
    // and the channel none.
    ComPtr<IZFrame> clone;
    frame->FrameClone(clone.Put(), sync || data ? eZFC_Reference : eZFC_Props, eZFCC_Default);
    const ComPtr<IZFFrame_I> told = clone.As<IZFFrame_I>();
    if (!told) return;
    record.item.object = told;
    record.bytes = SizeOf(told.Get());
    queue_->Put(std::move(record), false);
}

void CProxyIZEvents_VB2::Tell(EventQueue::Record& record, bool sync, bool wait) {
    // Has to come before the object is reset below: these callbacks get the object itself.
    if (sync) audience_->CallCallbacks(record.item);
    if (!audience_->HasSinks(EventItem::Event) && (sync || !audience_->HasCallbacks(EventItem::Event))) return;
    record.forCallbacks = !sync;
    // An event about the owner is queued with its IZLink_I instead of the object, so a waiting
    // record holds no reference through item.object. Without that interface the object stays in
    // the record.
    if (record.owner) record.item.object.Reset();
    queue_->Put(std::move(record), sync && wait && !IsOwnThread());    // or the next item would wait for a sink
}

void CProxyIZEvents_VB2::ClearStop() { queue_->Open(); }
void CProxyIZEvents_VB2::SignalStop(bool noWaitOnly) { noWaitOnly ? queue_->EndWaits() : queue_->Close(); }
void CProxyIZEvents_VB2::StopEventThread() { queue_->Stop(); }

// ---- Connection points ----

HRESULT IConnectionPointContainerImpl::EnumConnectionPoints(IEnumConnectionPoints** points) {
    return EnumPoints(points_, points);
}
HRESULT IConnectionPointContainerImpl::FindConnectionPoint(const GUID& id, IConnectionPoint** point) {
    return FindPoint(points_, id, point);
}

}    // namespace nolvaret
