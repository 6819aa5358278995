// The length of films that tell only at their end how long they are. Opened again, they say what they said before.
#pragma once
#include <string>

#include "proptree/PropertyTree.h"

namespace nolvaret {

// At the end: the film's length in seconds, as its reader now knows it, becomes that of the object.
void KeepTrueDuration(PropertyTree& tree, const std::string& path, double now);

// At an opening: what was found out at the film's end, else what it tells.
double TrueDuration(PropertyTree& tree, const std::string& path, double told);

}    // namespace nolvaret
