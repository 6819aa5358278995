// Copies between nodes.
#pragma once
#include <nolvaret/Enums.h>

#include "proptree/Node.h"

namespace nolvaret::XMLParse {

// Copies attributes as texts. With `include` only those names, with `exclude` all others, with both whatever one of the
// lists lets pass; their case counts. Gives how many names were handed over, -1 for the same node.
int MergeAttributes(const XMLNodePtr& source, const XMLNodePtr& destination, eZUpdateType update, Names include = {},
                    Names exclude = {});

// Makes the destination's children copies of the source's, without those named in `skip`, and merges the attributes.
// Gives the number of nodes made; -1 when the destination is the source or below it, and then nothing changed.
int MergeNodes(const XMLNodePtr& source, const XMLNodePtr& destination, bool copyName, eZUpdateType update,
               Names skip = {});

}    // namespace nolvaret::XMLParse
