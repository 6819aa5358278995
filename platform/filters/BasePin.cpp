/*
 * Connects two pins and passes samples and stream events across. The output leads: Connect checks
 * the input and offers types through TryType, the input accepts in ReceiveConnection, and then
 * each side keeps its peer and type through CompleteConnection. AgreeAllocator needs that
 * connection, and the Deliver methods call the peer's matching ones. Peer, type, allocator and
 * segment are guarded by pinLock_, which is free while the hooks run. flushing_ is read without
 * that lock, so that Receive can turn samples away at once during a flush.
 */
#include "platform/filters/BasePin.h"

#include <algorithm>
#include <memory>

#include "platform/filters/Enumerator.h"
#include "platform/filters/Topology.h"

namespace nolvaret {

// ---- Both directions ----

ComPtr<IPin> BasePin::Peer() const {
    // The copy is a reference of its own, so the peer lives through a call that the caller makes
    // after the lock is free.
    Hold hold(pinLock_);
    return peer_;
}

bool BasePin::IsConnected() const {
    Hold hold(pinLock_);
    return static_cast<bool>(peer_);
}

CAMMediaType BasePin::ConnectionType() const {
    Hold hold(pinLock_);
    return type_;
}

HRESULT BasePin::SetConnectionType(const AM_MEDIA_TYPE& type) {
    Hold hold(pinLock_);
    return MediaTypeAssign(&type_, &type);
}

HRESULT BasePin::CheckCanConnect(IPin* peer) const {
    PIN_DIRECTION other;
    if (FAILED(peer->QueryDirection(&other)) || other == direction_) return VFW_E_INVALID_DIRECTION;
    if (owner_.State() != State_Stopped) return VFW_E_NOT_STOPPED;
    return IsConnected() ? VFW_E_ALREADY_CONNECTED : S_OK;
}

HRESULT BasePin::CompleteConnection(IPin* peer, const AM_MEDIA_TYPE& type) {
    {
        Hold hold(pinLock_);
        // CheckCanConnect looked at this without keeping the lock, so another thread may have
        // connected the pin since.
        if (peer_) return VFW_E_ALREADY_CONNECTED;
        // The type comes before the peer: if it can't be copied, the pin stays unconnected.
        if (HRESULT hr = MediaTypeAssign(&type_, &type); FAILED(hr)) return hr;
        peer_ = peer;
    }
    // The hook runs with peer and type in place and may use both; its failure undoes the
    // connection.
    const HRESULT hr = ComCall([&] { return OnConnected(); });
    if (FAILED(hr)) ClearConnection();
    return hr;
}

void BasePin::ClearConnection() {
    ComPtr<IPin> former;    // its filter may go with it: after the lock
    Hold hold(pinLock_);
    std::swap(former, peer_);
    type_.Set(nullptr);
}

HRESULT BasePin::Disconnect() {
    if (!IsConnected()) return S_FALSE;
    if (owner_.State() != State_Stopped) return VFW_E_NOT_STOPPED;
    return ComCall([&] {
        // Called while the peer and the type can still be asked for. What follows clears only this
        // pin's side.
        OnDisconnecting();
        ClearConnection();
        return S_OK;
    });
}

HRESULT BasePin::ConnectedTo(IPin** peer) {
    if (!peer) return E_POINTER;
    *peer = Peer().Detach();
    return *peer ? S_OK : VFW_E_NOT_CONNECTED;
}

HRESULT BasePin::ConnectionMediaType(AM_MEDIA_TYPE* type) {
    if (!type) return E_POINTER;
    Hold hold(pinLock_);
    // Peer and type are looked at under one lock, so the type belongs to the connection that was
    // found.
    return peer_ ? CopyMediaType(type, &type_) : VFW_E_NOT_CONNECTED;
}

HRESULT BasePin::QueryPinInfo(PIN_INFO* info) {
    if (!info) return E_POINTER;
    return ComCall([&] {
        CopyName(name_, info->achName);
        info->dir = direction_;
        // The caller gets a reference to the filter and has to release it.
        info->pFilter = ComPtr<IBaseFilter>(&owner_).Detach();
        return S_OK;
    });
}

HRESULT BasePin::QueryDirection(PIN_DIRECTION* direction) {
    if (!direction) return E_POINTER;
    *direction = direction_;
    return S_OK;
}

HRESULT BasePin::QueryAccept(const AM_MEDIA_TYPE* type) {
    if (!type) return E_POINTER;
    return ComCall([&] { return Accepts(*type) ? S_OK : S_FALSE; });
}

// Unless a derived pin says otherwise, the type of the connection is the only one on offer, and
// there is none while the major type is GUID_NULL.
std::vector<CAMMediaType> BasePin::OfferedTypes() {
    const CAMMediaType type = ConnectionType();
    if (type.majortype == GUID_NULL) return {};
    return {type};
}

HRESULT BasePin::EnumMediaTypes(IEnumMediaTypes** types) {
    // The function keeps the pin alive for its enumerators. The list is made anew for each index,
    // so an enumerator follows a change of what the pin offers.
    const auto getAt = [pin = ComPtr<BasePin>(this)](uint32_t index, AM_MEDIA_TYPE** type) {
        const std::vector<CAMMediaType> offered = pin->OfferedTypes();
        if (index >= offered.size()) return S_FALSE;
        *type = CreateMediaType(&offered[index]);
        return *type ? S_OK : E_OUTOFMEMORY;
    };
    return ComCall([&] { return CComDSEnum<IEnumMediaTypes>::Create(types, getAt); });
}

// ---- Input ----

HRESULT InputPin::ReceiveConnection(IPin* output, const AM_MEDIA_TYPE* type) {
    if (!output || !type) return E_POINTER;
    if (HRESULT hr = CheckCanConnect(output); FAILED(hr)) return hr;
    // A refusal is S_FALSE, which SUCCEEDED would let pass, hence the comparison with S_OK. The
    // code returned here is the one that makes Connect go on to its next type.
    if (QueryAccept(type) != S_OK) return VFW_E_TYPE_NOT_ACCEPTED;
    return CompleteConnection(output, *type);
}

void InputPin::ClearConnection() {
    // Takes pinLock_ itself, as does the call after it, so the lock is taken here only for the
    // segment. The next connection starts without allocator, flush or segment of this one.
    ReplaceAllocator(nullptr);
    BasePin::ClearConnection();
    flushing_ = false;
    Hold hold(pinLock_);
    segment_ = {};
}

HRESULT InputPin::EndOfStream() {
    return flushing_ ? E_UNEXPECTED : ComCall([&] { return OnEndOfStream(); });
}

HRESULT InputPin::BeginFlush() {
    // Set before the hook, so that samples that arrive while it runs are already refused.
    flushing_ = true;
    return ComCall([&] { return OnBeginFlush(); });
}

HRESULT InputPin::EndFlush() {
    // The hook comes first and the flag is cleared last: no new sample gets in until the old data
    // and segment are gone. The flag is cleared even when the hook fails.
    const HRESULT hr = ComCall([&] { return OnEndFlush(); });
    Hold hold(pinLock_);
    segment_ = {};
    flushing_ = false;
    return hr;
}

HRESULT InputPin::NewSegment(int64_t start, int64_t stop, double rate) {
    const Segment segment{start, stop, rate};
    {
        Hold hold(pinLock_);
        // Stored before the hook, in which CurrentSegment then gives the new values.
        segment_ = segment;
    }
    return ComCall([&] { return OnNewSegment(segment); });
}

Segment InputPin::CurrentSegment() const {
    Hold hold(pinLock_);
    return segment_;
}

HRESULT InputPin::GetAllocator(IMemAllocator** allocator) {
    if (!allocator) return E_POINTER;
    {
        Hold hold(pinLock_);
        *allocator = ComPtr<IMemAllocator>(allocator_).Detach();
    }
    return ComCall([&] {
        // Made with the lock free and not kept: a new allocator becomes the pin's own only when
        // NotifyAllocator brings it back.
        if (!*allocator) *allocator = CreateAllocator().Detach();
        return *allocator ? S_OK : VFW_E_NO_ALLOCATOR;
    });
}

void InputPin::ReplaceAllocator(ComPtr<IMemAllocator> allocator) {
    Hold hold(pinLock_);
    const ComPtr<IMemAllocator> former = std::exchange(allocator_, allocator);
    hold.unlock();
    // An allocator that is announced again stays as it is; only one that was really replaced is
    // decommitted, and with the lock free, since that calls into another object.
    if (former && !IsSameObject(former.Get(), allocator.Get())) former->Decommit();
}

HRESULT InputPin::NotifyAllocator(IMemAllocator* allocator, int32_t) {
    if (!allocator) return E_POINTER;
    ReplaceAllocator(allocator);
    return ComCall([&] { return OnAllocator(allocator); });
}

// A sample may carry a new type for itself and those after it. It is checked, then kept as the
// connection's type, then told to OnTypeChanged, all before Receive hands the sample to OnSample.
// S_OK without a type means that nothing changes.
HRESULT InputPin::TakeAttachedType(IMediaSample* sample) {
    AM_MEDIA_TYPE* attached = nullptr;
    if (sample->GetMediaType(&attached) != S_OK || !attached) return S_OK;
    // Frees the type on each way out of the method.
    const std::unique_ptr<AM_MEDIA_TYPE, void (*)(AM_MEDIA_TYPE*)> type(attached, DeleteMediaType);
    if (!Accepts(*type)) return VFW_E_INVALIDMEDIATYPE;
    if (HRESULT hr = SetConnectionType(*type); FAILED(hr)) return hr;
    return OnTypeChanged(*type);
}

HRESULT InputPin::Receive(IMediaSample* sample) {
    if (!sample) return E_POINTER;
    if (!IsConnected()) return VFW_E_NOT_CONNECTED;
    // S_FALSE is no failure: it tells the sender to stop sending, while the codes around it report
    // a wrong use.
    if (flushing_) return S_FALSE;
    if (Owner().State() == State_Stopped) return VFW_E_WRONG_STATE;
    return ComCall([&] {
        const ComPtr<IMediaSample> held(sample);
        if (HRESULT hr = TakeAttachedType(sample); FAILED(hr)) return hr;
        return OnSample(sample);
    });
}

HRESULT InputPin::ReceiveMultiple(IMediaSample** samples, int32_t count, int32_t* done) {
    if (!samples || !done) return E_POINTER;
    if (count < 1) return E_INVALIDARG;
    *done = 0;
    HRESULT hr = S_OK;
    // Samples go one by one and in order. Any answer but S_OK ends the loop, so S_FALSE from a
    // flush does too.
    int32_t calls = 0;
    while (hr == S_OK && calls < count) hr = Receive(samples[calls++]);
    if (SUCCEEDED(hr)) *done = calls;
    return hr;
}

// ---- Output ----

bool OutputPin::Accepts(const AM_MEDIA_TYPE& type) {
    const std::vector<CAMMediaType> offered = OfferedTypes();
    return std::any_of(offered.begin(), offered.end(), [&](const CAMMediaType& ours) {
        // Only major type and subtype count; a type that differs in its format block is accepted
        // too.
        return ours.majortype == type.majortype && ours.subtype == type.subtype;
    });
}

HRESULT OutputPin::TryType(IPin* input, const AM_MEDIA_TYPE& type) {
    if (HRESULT hr = input->ReceiveConnection(this, &type); FAILED(hr)) return hr;
    const HRESULT hr = CompleteConnection(input, type);
    // The input has completed its side by now and would otherwise keep this pin as its peer.
    if (FAILED(hr)) input->Disconnect();
    return hr;
}

HRESULT OutputPin::Connect(IPin* input, const AM_MEDIA_TYPE* type) {
    if (!input) return E_POINTER;
    if (HRESULT hr = CheckCanConnect(input); FAILED(hr)) return hr;
    return ComCall([&] {
        // A type that the caller names is the only one tried.
        if (type) return Accepts(*type) ? TryType(input, *type) : VFW_E_TYPE_NOT_ACCEPTED;
        // Only VFW_E_TYPE_NOT_ACCEPTED leads to the next type; success or another failure ends the
        // search. If the first of two types is refused and the second taken, the result is that of
        // the second.
        for (const CAMMediaType& offered : OfferedTypes())
            if (HRESULT hr = TryType(input, offered); hr != VFW_E_TYPE_NOT_ACCEPTED) return hr;
        return VFW_E_NO_ACCEPTABLE_TYPES;
    });
}

HRESULT OutputPin::Deliver(IMediaSample* sample) {
    // Asked anew for every sample, so the input is held just for this call. Its answer goes back
    // unchanged, also the S_FALSE of a flush.
    const ComPtr<IMemInputPin> input = Peer().As<IMemInputPin>();
    return input ? input->Receive(sample) : VFW_E_NOT_CONNECTED;
}

HRESULT OutputPin::DeliverEndOfStream() {
    const ComPtr<IPin> input = Peer();
    return input ? input->EndOfStream() : VFW_E_NOT_CONNECTED;
}

HRESULT OutputPin::DeliverBeginFlush() {
    const ComPtr<IPin> input = Peer();
    return input ? input->BeginFlush() : VFW_E_NOT_CONNECTED;
}

HRESULT OutputPin::DeliverEndFlush() {
    const ComPtr<IPin> input = Peer();
    return input ? input->EndFlush() : VFW_E_NOT_CONNECTED;
}

HRESULT OutputPin::DeliverNewSegment(const Segment& segment) {
    const ComPtr<IPin> input = Peer();
    return input ? input->NewSegment(segment.start, segment.stop, segment.rate) : VFW_E_NOT_CONNECTED;
}

// The order matters: an allocator takes new properties only while decommitted, and the input hears
// of it before Commit makes its buffers available. The caller's pointer is set only when every
// step has succeeded.
HRESULT OutputPin::AgreeAllocator(const ALLOCATOR_PROPERTIES& request, ComPtr<IMemAllocator>& allocator) {
    const ComPtr<IMemInputPin> input = Peer().As<IMemInputPin>();
    if (!input) return VFW_E_NOT_CONNECTED;
    ComPtr<IMemAllocator> offered;
    if (HRESULT hr = input->GetAllocator(offered.Put()); FAILED(hr)) return hr;
    offered->Decommit();    // fails for a new one, which has nothing to give back
    ALLOCATOR_PROPERTIES actual;
    if (HRESULT hr = offered->SetProperties(&request, &actual); FAILED(hr)) return hr;
    if (HRESULT hr = input->NotifyAllocator(offered.Get(), false); FAILED(hr)) return hr;
    if (HRESULT hr = offered->Commit(); FAILED(hr)) return hr;
    allocator = std::move(offered);
    return S_OK;
}

// Depends on what lies downstream: true when ChainEnds finds at least one end from the peer's
// filter on.
bool OutputPin::IsActive() const { return !ChainEnds(FilterOf(Peer().Get()).Get(), PINDIR_OUTPUT).empty(); }

}    // namespace nolvaret
