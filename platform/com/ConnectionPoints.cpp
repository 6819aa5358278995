/*
 * Implements connection points as thin fronts for their owner: reference counts, advising and the
 * list of sinks go through ConnectionOwner. The enumerations walk a copy of the entries made
 * beforehand, so sinks that come or go later don't disturb them. FindPoint and EnumPoints do the
 * container's work over an array of points.
 */
#include "platform/com/ConnectionPoints.h"

#include <algorithm>

namespace nolvaret {
namespace {

// The copied ComPtr takes a reference of its own and Detach leaves it with the caller; the list
// keeps the one it has.
CONNECTDATA Give(const Connection& connection) { return {ComPtr(connection.sink).Detach(), connection.cookie}; }
IConnectionPoint* Give(const ComPtr<IConnectionPoint>& point) { return ComPtr(point).Detach(); }

// One of the platform's enumerations over a copy of the entries: `Held` here, `Item` for the caller.
template <class Interface, class Item, class Held>
class Enumeration final : public ComObject<Enumeration<Interface, Item, Held>, Interface> {
public:
    using Exposes = Interfaces<Interface>;

    explicit Enumeration(std::vector<Held> entries, size_t next = 0) : entries_(std::move(entries)), next_(next) {}

    HRESULT Next(uint32_t count, Item* items, uint32_t* fetched) override {
        // Without `fetched` a caller can't learn how many items came, except for a count of 1,
        // where S_OK or S_FALSE tells it.
        if (!items || (!fetched && count != 1)) return E_POINTER;
        uint32_t given = 0;
        for (; given < count && next_ < entries_.size(); ++given) items[given] = Give(entries_[next_++]);
        if (fetched) *fetched = given;
        // With 3 entries and a count of 2, the first call gives 2 and S_OK, the second gives 1 and
        // S_FALSE. A count of 0 is S_OK.
        return given == count ? S_OK : S_FALSE;
    }
    HRESULT Skip(uint32_t count) override {
        size_t left = entries_.size() - next_;
        // Stops at the end, so the subtraction above can't wrap. With 3 entries and next_ at 1,
        // Skip(5) moves next_ to 3 and answers S_FALSE.
        next_ += std::min<size_t>(count, left);
        return count <= left ? S_OK : S_FALSE;
    }
    HRESULT Reset() override {
        next_ = 0;
        return S_OK;
    }
    HRESULT Clone(Interface** copy) override {
        if (!copy) return E_POINTER;
        *copy = nullptr;
        // The copy goes on from the current position, then moves independently.
        return ComCall([&] {
            *copy = MakeObject<Enumeration>(entries_, next_).Detach();
            return S_OK;
        });
    }

private:
    const std::vector<Held> entries_;
    size_t next_;
};

using ConnectionList = Enumeration<IEnumConnections, CONNECTDATA, Connection>;
using PointList = Enumeration<IEnumConnectionPoints, IConnectionPoint*, ComPtr<IConnectionPoint>>;

}    // namespace

// A point answers IID_IUnknown with itself, so it is an object apart from its owner and shares
// only the count: a reference on the point keeps the owner alive.
HRESULT ConnectionPoint::QueryInterface(const GUID& id, void** object) {
    if (!object) return E_POINTER;
    *object = id == IID_IUnknown || id == IID_IConnectionPoint ? this : nullptr;
    if (!*object) return E_NOINTERFACE;
    AddRef();
    return S_OK;
}

HRESULT ConnectionPoint::GetConnectionInterface(GUID* id) {
    if (!id) return E_POINTER;
    *id = id_;
    return S_OK;
}

HRESULT ConnectionPoint::GetConnectionPointContainer(IConnectionPointContainer** container) {
    if (!container) return E_POINTER;
    *container = nullptr;
    return owner_.Identity()->QueryInterface(IID_IConnectionPointContainer, reinterpret_cast<void**>(container));
}

HRESULT ConnectionPoint::EnumConnections(IEnumConnections** connections) {
    if (!connections) return E_POINTER;
    *connections = nullptr;
    return ComCall([&] {
        *connections = MakeObject<ConnectionList>(owner_.ConnectionsOf(id_)).Detach();
        return S_OK;
    });
}

HRESULT FindPoint(std::span<ConnectionPoint* const> points, const GUID& id, IConnectionPoint** point) {
    if (!point) return E_POINTER;
    auto found = std::find_if(points.begin(), points.end(), [&](ConnectionPoint* one) { return one->Id() == id; });
    *point = found == points.end() ? nullptr : *found;
    if (!*point) return CONNECT_E_NOCONNECTION;
    (*point)->AddRef();
    return S_OK;
}

HRESULT EnumPoints(std::span<ConnectionPoint* const> points, IEnumConnectionPoints** enumeration) {
    if (!enumeration) return E_POINTER;
    *enumeration = nullptr;
    return ComCall([&] {
        std::vector<ComPtr<IConnectionPoint>> entries(points.begin(), points.end());
        *enumeration = MakeObject<PointList>(std::move(entries)).Detach();
        return S_OK;
    });
}

}    // namespace nolvaret
