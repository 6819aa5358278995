// Where the parameters of a target stand in the properties of its file object.
#pragma once
#include <cstdint>
#include <string_view>

#include "proptree/OptionAccess.h"

namespace nolvaret {

// Of the node that FindTargetOptions gives.
namespace target_options {
inline constexpr Undeclared<double> kPrerollIn{"preroll-in", 1.0};                 // seconds
inline constexpr Option<double> kImageDuration{"img.default_duration", 3600.0};    // seconds
inline constexpr Option<int32_t> kOpenFileWait{"open_file.max_wait", 10000};       // ms
inline constexpr Option<int32_t> kOpenUrlWait{"open_url.max_wait", 10000};         // ms
}    // namespace target_options

// The node "file", or the one beside it that holds the parameters of a target which is to follow, when this is that
// target. Empty when there is none.
XMLParse::XMLNodePtr FindTargetOptions(const XMLParse::XMLNodePtr& root, std::string_view target);

}    // namespace nolvaret
