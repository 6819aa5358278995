// The standard objects around a client's event sinks. The owner keeps the sinks; what they are told is its own affair.
#pragma once
#include <span>
#include <vector>

#include "platform/com/Object.h"

namespace nolvaret {

struct Connection {
    ComPtr<IUnknown> sink;
    uint32_t cookie;
};

// What an object with connection points does itself.
class ConnectionOwner {
public:
    virtual IUnknown* Identity() = 0;
    virtual HRESULT AdviseSink(IUnknown* sink, uint32_t* cookie) = 0;
    virtual HRESULT UnadviseSink(uint32_t cookie) = 0;
    virtual std::vector<Connection> ConnectionsOf(const GUID& point) = 0;

protected:
    ~ConnectionOwner() = default;
};

// A member of its owner, and counted with it.
class ConnectionPoint final : public IConnectionPoint {
public:
    ConnectionPoint(ConnectionOwner& owner, const GUID& id) : owner_(owner), id_(id) {}

    HRESULT QueryInterface(const GUID& id, void** object) override;
    uint32_t AddRef() override { return owner_.Identity()->AddRef(); }
    uint32_t Release() override { return owner_.Identity()->Release(); }

    HRESULT GetConnectionInterface(GUID* id) override;
    HRESULT GetConnectionPointContainer(IConnectionPointContainer** container) override;
    HRESULT Advise(IUnknown* sink, uint32_t* cookie) override { return owner_.AdviseSink(sink, cookie); }
    HRESULT Unadvise(uint32_t cookie) override { return owner_.UnadviseSink(cookie); }
    HRESULT EnumConnections(IEnumConnections** connections) override;

    const GUID& Id() const { return id_; }

private:
    ConnectionOwner& owner_;
    const GUID id_;
};

// The two methods of IConnectionPointContainer over the owner's points, in the order given.
HRESULT FindPoint(std::span<ConnectionPoint* const> points, const GUID& id, IConnectionPoint** point);
HRESULT EnumPoints(std::span<ConnectionPoint* const> points, IEnumConnectionPoints** enumeration);

}    // namespace nolvaret
