/*
 * Turns the attributes of a transition's node into positions from 0 to 1 for the picture, the
 * fade-out and the fade-in. TransitionChooseDescription picks the node of one of the two items,
 * and PositionsAt builds three ramps from it on each call, so a changed attribute counts from the
 * next frame on. Seconds become engine time by kSecond.
 */
#include "transitions/TransitionDescription.h"

#include <algorithm>
#include <cmath>

#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

// All in seconds.
constexpr std::string_view kTime = "time";
constexpr std::string_view kAudioTime = "audio_time", kAudioTimeFrom = "audio_time_from",
                           kAudioTimeTo = "audio_time_to";
constexpr std::string_view kAudioDelay = "audio_delay", kAudioDelayFrom = "audio_delay_from",
                           kAudioDelayTo = "audio_delay_to";

// One positive duration is enough; a delay alone asks for nothing.
bool AsksForTransition(const XMLNodePtr& node) {
    for (std::string_view key : {kTime, kAudioTime, kAudioTimeFrom, kAudioTimeTo})
        if (GetNodeAttribute(node, key, 0.0) > 0) return true;
    return false;
}

// Infinity and NaN count as no delay, and a fraction of a time unit is dropped.
double DelayFromSeconds(double seconds) { return std::isfinite(seconds) ? std::trunc(seconds * kSecond) : 0; }

// A change from 0 to 1, in engine time. Without a duration it is a step.
struct Ramp {
    double delay, duration;

    double At(int64_t time) const {
        const double elapsed = static_cast<double>(time) - delay;
        if (elapsed < 0) return 0;
        // With a delay of 2 and a duration of 4, time 3 gives 0.25 and time 6 or later gives 1.
        // Without a duration it is 1 from the delay on.
        return duration > 0 ? std::min(elapsed / duration, 1.0) : 1;
    }
    // Strictly greater: a frame that starts exactly at the end still belongs to the transition and
    // gets position 1.
    bool IsOverAt(int64_t time) const { return static_cast<double>(time) - delay > (duration > 0 ? duration : 0); }
};

}    // namespace

std::optional<TransitionDescription> TransitionDescription::TransitionChooseDescription(const XMLNodePtr& outgoing,
                                                                                        const XMLNodePtr& incoming,
                                                                                        bool outgoingFirst) {
    // The incoming item's node has precedence unless the caller asks for the other order.
    XMLNodePtr candidates[] = {GetNode(incoming, "transition_in"), GetNode(outgoing, "transition_out")};
    if (outgoingFirst) std::swap(candidates[0], candidates[1]);
    for (const XMLNodePtr& node : candidates)
        if (AsksForTransition(node)) return TransitionDescription(node);
    return std::nullopt;
}

std::string TransitionDescription::Type() const { return GetNodeAttribute(node_, "type", ""); }

std::optional<TransitionPositions> TransitionDescription::PositionsAt(int64_t start, int64_t end) const {
    auto read = [this](std::string_view key, double otherwise) { return GetNodeAttribute(node_, key, otherwise); };
    // The general value stands in for a missing special one: audio_time falls back to time, and
    // its two sides fall back to audio_time.
    const double time = read(kTime, 0), audioTime = read(kAudioTime, time), audioDelay = read(kAudioDelay, 0);
    // Written with a negation so that NaN counts as no duration.
    if (!(time > 0) && !(audioTime > 0)) return std::nullopt;
    const double delayFrom = DelayFromSeconds(read(kAudioDelayFrom, audioDelay));
    const double delayTo = DelayFromSeconds(read(kAudioDelayTo, audioDelay));

    // Sound can't begin before the switch: a negative delay holds the picture back instead.
    const Ramp video{-std::min({delayFrom, delayTo, 0.0}), time * kSecond};
    // With both delays at -2 s the picture waits 2 s and the sound starts at once; with both at 1
    // s the picture starts at once and the sound waits.
    const Ramp fadeOut{std::max(delayFrom, 0.0), read(kAudioTimeFrom, audioTime) * kSecond};
    const Ramp fadeIn{std::max(delayTo, 0.0), read(kAudioTimeTo, audioTime) * kSecond};
    // The ramp that ends last decides, so a short picture fade doesn't cut off a longer one of the
    // sound.
    if (video.IsOverAt(start) && fadeOut.IsOverAt(start) && fadeIn.IsOverAt(start)) return std::nullopt;
    return TransitionPositions{
        video.At(start), {fadeOut.At(start), fadeOut.At(end)}, {fadeIn.At(start), fadeIn.At(end)}};
}

}    // namespace nolvaret
