// What kind of thing a target names, apart from files, and where its parameters stand.
#pragma once
#include <string>
#include <string_view>

#include "proptree/Node.h"

namespace nolvaret {

// "nolvaret://studio 1" and "nr://studio 1": the frames of another object, whose name goes to `rest`.
bool IsObjectUrl(std::string_view target, std::string* rest = nullptr);

// From a network, so that it can't be opened a second time while it plays.
bool IsStreamUrl(std::string_view target);

// The node "file", or the one beside it that holds the parameters of a target which is to follow, when this is that
// target. Empty when there is none.
XMLParse::XMLNodePtr FindTargetOptions(const XMLParse::XMLNodePtr& root, std::string_view target);

}    // namespace nolvaret
