// What clients read about a capture device, below "stat" of the inserter's options (takes options).
#pragma once
#include <chrono>
#include <optional>

#include "foundation/TimeStats.h"
#include "platform/sound/SoundCapture.h"
#include "proptree/Node.h"

namespace nolvaret {

// The names are those that clients know. Without a node nothing is written.
void WriteOpenStatistics(const XMLParse::XMLNodePtr& options, const CaptureInfo& info);

// How the device's clock, the samples that came and our own clock drift apart. For the capture thread.
class PacketStatistics {
public:
    explicit PacketStatistics(const Z_AUD_PROPS& format) : format_(format) {}

    void Add(const SoundPacket& packet, const XMLParse::XMLNodePtr& options);

private:
    using Clock = std::chrono::steady_clock;

    double Milliseconds(int64_t samples) const { return double(samples) * 1000 / format_.nSamplesPerSec; }

    struct First {
        Clock::time_point recorded, arrived;
        int64_t position;
        double length;    // ms
    };

    const Z_AUD_PROPS format_;
    std::optional<First> first_;
    int64_t received_ = 0;    // samples
    ZAverageTime intervals_{100};
};

}    // namespace nolvaret
