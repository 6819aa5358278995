// Options of the exchange that more than one class knows. They stand at the root of an object's properties.
#pragma once
#include <cstdint>
#include <string>

#include "proptree/Option.h"

namespace nolvaret::exchange_options {

// A sync reader that has lost so many frames in a row isn't waited for any more.
inline constexpr Option<int32_t> kLostBeforeDisconnect{"pull_mode.cycles_before_disconnect", 10, 15};
inline constexpr Option<int32_t> kWaitTillGet{"pull_mode.wait_till_get", 200};    // ms, for a sync reader

// In front of a sender's entry among the running objects: a receiver finds only senders that have its own.
inline constexpr Undeclared<std::string> kPrefix{"external_access.prefix"};

inline constexpr Undeclared<bool> kPullMode{"pull_mode", false};      // of a receiver
inline constexpr Undeclared<double> kDuration{"duration", 3600.0};    // seconds, after which a receiver ends

}    // namespace nolvaret::exchange_options
