/*
 * Writes figures about sound capture as attributes of the "stat" node: the device's periods and
 * format, and for each packet how far the clocks have drifted apart. PacketStatistics keeps the
 * first packet as the common origin, so each Add measures the drift since then, not since the
 * packet before.
 */
#include "audio/CaptureStatistics.h"

#include "formats/FormatText.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {
namespace {

double ToMilliseconds(std::chrono::duration<double, std::milli> time) { return time.count(); }

}    // namespace

void WriteOpenStatistics(const XMLParse::XMLNodePtr& options, const CaptureInfo& info) {
    const XMLParse::XMLNodePtr stat = GetNode(options, "stat", true);
    const std::pair<std::string_view, std::chrono::microseconds> times[] = {
        {"wasapi.min_period_msec", info.minPeriod}, {"wasapi.def_period_msec", info.defaultPeriod},
        {"wasapi.use_period_msec", info.period},    {"wasapi.buffer_msec", info.buffer},
        {"wasapi.latency_msec", info.latency},
    };
    // Whole milliseconds, with the fraction cut: 2667 microseconds become 2.
    for (const auto& [name, time] : times) SetNodeAttribute(stat, name, int32_t(ToMilliseconds(time)));
    SetNodeAttribute(stat, "wasapi.format", AudioPropsText(&info.format));
}

void PacketStatistics::Add(const SoundPacket& packet, const XMLParse::XMLNodePtr& options) {
    const Clock::time_point now = Clock::now();
    // The first packet has none before it, so it only starts the measuring of intervals.
    if (first_) {
        intervals_.TimeStatsAddInterval();
    } else {
        first_ = First{packet.time, now, packet.position, Milliseconds(packet.samples)};
        intervals_.ReadLapTime();
    }
    received_ += packet.samples;

    // All four begin with the length of the first packet.
    const double byPackets = first_->length + ToMilliseconds(packet.time - first_->recorded);
    // At 48000 Hz a first packet of 480 samples gives 10 ms everywhere, so all differences are 0.
    // If a second one is stamped 11 ms later, byPackets is 21 and bySamples 20, and ac_at_sync
    // shows 1.
    const double byPosition = first_->length + Milliseconds(packet.position - first_->position);
    const double byOurClock = first_->length + ToMilliseconds(now - first_->arrived);
    const double bySamples = Milliseconds(received_);

    const XMLParse::XMLNodePtr stat = GetNode(options, "stat", true);
    SetNodeAttribute(stat, "wasapi.ac_ap_sync", byPackets - byPosition);
    SetNodeAttribute(stat, "wasapi.ac_at_sync", byPackets - bySamples);
    SetNodeAttribute(stat, "wasapi.st_at_sync", byOurClock - bySamples);
    SetNodeAttribute(stat, "wasapi.real_period", FormatTimingStats(intervals_, true));
    IncrementNodeAttribute(stat, "wasapi.discontinuity", packet.discontinuity ? 1 : 0);
}

}    // namespace nolvaret
