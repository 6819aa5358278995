// Where the parameters of a target stand in the properties of its file object.
#pragma once
#include <string_view>

#include "proptree/Node.h"

namespace nolvaret {

// The node "file", or the one beside it that holds the parameters of a target which is to follow, when this is that
// target. Empty when there is none.
XMLParse::XMLNodePtr FindTargetOptions(const XMLParse::XMLNodePtr& root, std::string_view target);

}    // namespace nolvaret
