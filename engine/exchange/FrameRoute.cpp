/*
 * Records in a frame's own data which senders it has passed, and tells whether it is about to
 * return to one of them. AddToRoute appends a station and writes the list back; HasPassed walks
 * from a player outwards through those that play it. A station joins an object's address with a
 * random number for its process, as addresses repeat between processes.
 */
#include "exchange/FrameRoute.h"

#include <algorithm>
#include <cstring>
#include <random>
#include <vector>

#include "foundation/DataTag.h"
#include "packer/PackerInterfaces.h"
#include "platform/com/Object.h"

namespace nolvaret {
namespace {

constexpr uint32_t kRouteTag = DataTag("PASS");

struct Station {
    uint64_t process, object;
    bool operator==(const Station&) const = default;
};

// Process ids aren't unique: a service may run in a container.
uint64_t ThisProcess() {
    static const uint64_t number = [] {
        std::random_device random;
        return uint64_t{random()} << 32 | random();
    }();
    return number;
}

Station StationOf(const IUnknown* identity) { return {ThisProcess(), reinterpret_cast<uintptr_t>(identity)}; }

std::vector<Station> RouteOf(IZFrame& frame) {
    int32_t size = 0;
    const uint8_t* data = nullptr;
    if (FAILED(frame.FrameDataGet(kRouteTag, &size, &data)) || size <= 0 || !data) return {};
    // Only whole stations count: at 16 bytes each, 40 bytes of data give two.
    std::vector<Station> route(size_t(size) / sizeof(Station));
    if (!route.empty()) std::memcpy(route.data(), data, route.size() * sizeof(Station));
    return route;
}

}    // namespace

void AddToRoute(IZFrame& frame, const IUnknown* sender) {
    std::vector<Station> route = RouteOf(frame);
    route.push_back(StationOf(sender));
    frame.FrameDataSet(kRouteTag, static_cast<int32_t>(route.size() * sizeof(Station)), route.data());
}

bool HasPassed(IZFrame& frame, IUnknown* player) {
    const std::vector<Station> route = RouteOf(frame);
    if (route.empty()) return false;
    for (ComPtr<IUnknown> next(player), outer; next; next = std::move(outer)) {
        // Each object is asked for its IUnknown, as by the COM rules only that pointer is the same
        // for all of its interfaces.
        if (std::ranges::find(route, StationOf(QueryFor<IUnknown>(next.Get()).Get())) != route.end()) return true;
        if (const auto packer = next.As<IZPacker_I>()) packer->PackerReceiverGet_I(nullptr, outer.Put());
    }
    return false;
}

}    // namespace nolvaret
