// What kind of thing a target names, apart from files.
#pragma once
#include <string>
#include <string_view>

namespace nolvaret {

// "nolvaret://studio 1" and "nr://studio 1": the frames of another object, whose name goes to `rest`.
bool IsObjectUrl(std::string_view target, std::string* rest = nullptr);

// From a network or another object, which may never send.
bool IsRemoteTarget(std::string_view target);

// From a network, so that it can't be opened a second time while it plays.
bool IsStreamUrl(std::string_view target);

// Both are the same feed, or come to the same port, which only one can have unless they are multicast.
bool SharePort(std::string_view a, std::string_view b);

}    // namespace nolvaret
