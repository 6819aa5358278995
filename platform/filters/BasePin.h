// What every pin does alike. A filter owns its pins, and a pin's references count for its filter; connected pins hold
// each other until both are disconnected.
//
//   class DecoderInput final : public PinObject<DecoderInput, InputPin> {
//   public:
//       using PinObject::PinObject;
//       using Exposes = Interfaces<IPin, IMemInputPin>;
//       ...
//   };
//
// Any thread may call. The hooks, and all calls of the peer, run with no lock held.
#pragma once
#include <atomic>
#include <string>
#include <vector>

#include "platform/filters/BaseFilter.h"

namespace nolvaret {

// IUnknown for the pin class `Derived`, which is made of `Base` and more interfaces.
template <class Derived, class Base, class... More>
class PinObject : public Base, public More... {
public:
    PinObject(BaseFilter& owner, std::string name) : Base(owner, std::move(name)) {}

    HRESULT QueryInterface(const GUID& id, void** object) override {
        if (!object) return E_POINTER;
        *object = Derived::Exposes::Find(static_cast<Derived*>(this), id);
        if (!*object) return E_NOINTERFACE;
        AddRef();
        return S_OK;
    }
    uint32_t AddRef() override { return this->Owner().AddRef(); }
    uint32_t Release() override { return this->Owner().Release(); }
};

class BasePin : public IPin {
public:
    HRESULT Disconnect() override;
    HRESULT ConnectedTo(IPin** peer) override;
    HRESULT ConnectionMediaType(AM_MEDIA_TYPE* type) override;
    HRESULT QueryPinInfo(PIN_INFO* info) override;
    HRESULT QueryDirection(PIN_DIRECTION* direction) override;
    HRESULT QueryId(char16_t** id) override { return GiveTaskText(name_, id); }
    HRESULT QueryAccept(const AM_MEDIA_TYPE* type) override;
    HRESULT EnumMediaTypes(IEnumMediaTypes** types) override;
    HRESULT QueryInternalConnections(IPin**, uint32_t*) override { return E_NOTIMPL; }

    BaseFilter& Owner() const { return owner_; }
    const std::string& Name() const { return name_; }
    ComPtr<IPin> Peer() const;    // empty while the pin is free
    bool IsConnected() const;
    CAMMediaType ConnectionType() const;    // without a major type while the pin is free

protected:
    BasePin(BaseFilter& owner, PIN_DIRECTION direction, std::string name)
        : owner_(owner), direction_(direction), name_(std::move(name)) {}
    ~BasePin() = default;

    virtual bool Accepts(const AM_MEDIA_TYPE& type) = 0;
    // In the order of preference. Unless overridden: the connection's type, while there is one.
    virtual std::vector<CAMMediaType> OfferedTypes();
    // Peer and type are set; a failure takes them back.
    virtual HRESULT OnConnected() { return S_OK; }
    // The pin still counts as connected.
    virtual void OnDisconnecting() {}

    HRESULT CheckCanConnect(IPin* peer) const;
    HRESULT CompleteConnection(IPin* peer, const AM_MEDIA_TYPE& type);
    virtual void ClearConnection();
    HRESULT SetConnectionType(const AM_MEDIA_TYPE& type);

    mutable Lock pinLock_;    // never held across a call of anything else

private:
    BaseFilter& owner_;
    const PIN_DIRECTION direction_;
    const std::string name_;
    ComPtr<IPin> peer_ GUARDED_BY(pinLock_);
    CAMMediaType type_ GUARDED_BY(pinLock_);
};

struct Segment {
    int64_t start = 0, stop = 0;
    double rate = 1.0;
};

class InputPin : public BasePin, public IMemInputPin {
public:
    HRESULT QueryInterface(const GUID& id, void** object) override = 0;
    uint32_t AddRef() override = 0;
    uint32_t Release() override = 0;

    HRESULT Connect(IPin*, const AM_MEDIA_TYPE*) override { return E_NOTIMPL; }
    HRESULT ReceiveConnection(IPin* output, const AM_MEDIA_TYPE* type) override;
    HRESULT EndOfStream() override;    // E_UNEXPECTED during a flush
    HRESULT BeginFlush() override;
    HRESULT EndFlush() override;
    HRESULT NewSegment(int64_t start, int64_t stop, double rate) override;

    HRESULT GetAllocator(IMemAllocator** allocator) override;    // the agreed one, else a new one that isn't kept
    HRESULT NotifyAllocator(IMemAllocator* allocator, int32_t readOnly) override;
    HRESULT GetAllocatorRequirements(ALLOCATOR_PROPERTIES*) override { return E_NOTIMPL; }
    HRESULT Receive(IMediaSample* sample) override;
    HRESULT ReceiveMultiple(IMediaSample** samples, int32_t count, int32_t* done) override;
    HRESULT ReceiveCanBlock() override { return S_OK; }

    bool IsFlushing() const { return flushing_; }
    Segment CurrentSegment() const;

protected:
    InputPin(BaseFilter& owner, std::string name) : BasePin(owner, PINDIR_INPUT, std::move(name)) {}
    ~InputPin() = default;

    // On the streaming thread, for a pin that was connected, not stopped and not flushing a moment ago.
    virtual HRESULT OnSample(IMediaSample* sample) = 0;
    // Before OnSample, when the sample brings an accepted type; that is the connection's from now on.
    virtual HRESULT OnTypeChanged(const AM_MEDIA_TYPE&) { return S_OK; }
    virtual HRESULT OnEndOfStream() { return S_OK; }
    virtual HRESULT OnNewSegment(const Segment&) { return S_OK; }
    virtual HRESULT OnBeginFlush() { return S_OK; }    // IsFlushing() in both
    virtual HRESULT OnEndFlush() { return S_OK; }
    virtual ComPtr<IMemAllocator> CreateAllocator() { return nullptr; }    // none: the peer brings its own samples
    virtual HRESULT OnAllocator(IMemAllocator*) { return S_OK; }           // the peer has chosen this one

    void ClearConnection() override;

private:
    HRESULT TakeAttachedType(IMediaSample* sample);
    void ReplaceAllocator(ComPtr<IMemAllocator> allocator);

    std::atomic<bool> flushing_ = false;
    Segment segment_ GUARDED_BY(pinLock_);
    ComPtr<IMemAllocator> allocator_ GUARDED_BY(pinLock_);
};

// Overrides OfferedTypes. The Deliver calls hold the peer, and so its filter, until they return;
// VFW_E_NOT_CONNECTED without one.
class OutputPin : public BasePin {
public:
    HRESULT Connect(IPin* input, const AM_MEDIA_TYPE* type) override;
    HRESULT ReceiveConnection(IPin*, const AM_MEDIA_TYPE*) override { return E_UNEXPECTED; }
    HRESULT EndOfStream() override { return E_UNEXPECTED; }
    HRESULT BeginFlush() override { return E_UNEXPECTED; }
    HRESULT EndFlush() override { return E_UNEXPECTED; }
    HRESULT NewSegment(int64_t, int64_t, double) override { return E_UNEXPECTED; }

    HRESULT Deliver(IMediaSample* sample);
    HRESULT DeliverEndOfStream();
    HRESULT DeliverBeginFlush();
    HRESULT DeliverEndFlush();
    HRESULT DeliverNewSegment(const Segment& segment);

    // Takes the peer's allocator, sizes it, tells the peer, which may change the sizes, and commits it. Again for
    // larger buffers, once all samples are back. The caller decommits it when it stops.
    HRESULT AgreeAllocator(const ALLOCATOR_PROPERTIES& request, ComPtr<IMemAllocator>& allocator);

    // Whether what goes out here arrives at a filter without outputs.
    bool IsActive() const;

protected:
    OutputPin(BaseFilter& owner, std::string name) : BasePin(owner, PINDIR_OUTPUT, std::move(name)) {}
    ~OutputPin() = default;

    bool Accepts(const AM_MEDIA_TYPE& type) override;    // major type and subtype of an offered one

private:
    HRESULT TryType(IPin* input, const AM_MEDIA_TYPE& type);
};

}    // namespace nolvaret
