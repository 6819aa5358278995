// The file types that are built in.
#pragma once
#include "proptree/Node.h"

namespace nolvaret {

// Gives the node a child for each type, whose text lists the marks by which it is recognised and whose attributes say
// which reader opens it, and with which filters.
void AddBuiltInFileTypes(const XMLParse::XMLNodePtr& root);

}    // namespace nolvaret
