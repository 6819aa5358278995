// Option values that the user keeps in the settings store. They win over the defaults of a new object.
#pragma once
#include <string_view>

#include "proptree/Node.h"

namespace nolvaret {

inline constexpr std::string_view kPlaylistKey = "Software\\Brimlecore\\Nolvaret\\ZPlaylist";
inline constexpr std::string_view kFileKey = "Software\\Brimlecore\\Nolvaret\\ZFile";

// How the names in the store lead into the node.
enum class StoredNames {
    Attributes,    // each is an attribute of the node; its points mean nothing
    Paths,         // "first.second.third" is an attribute two nodes below, "first" the value of a node
};

// Right after the defaults: gives the node its stored values, then stores all of it, so that users find every option
// there. Never fails the caller; what can't be read or written stays as it was. Where the host has saved a list
// under the key (IZFConfig of the frame factory), that list is used instead, and the user's settings are left alone.
// False: the node has the settings as they were read last, if ever, since the disk may not answer.
bool LoadOptionsFromRegistry(const XMLParse::XMLNodePtr& node, std::string_view key,
                             StoredNames names = StoredNames::Attributes);

// While one lives, what this thread makes has the settings as they were read last, and nothing is stored. The disk with
// the file may not answer for a long time, and frames or other clients wait for this thread. The file is looked at on
// the pool, for what is made later.
class KeptOptions {
public:
    KeptOptions() { ++count_; }
    ~KeptOptions() { --count_; }
    KeptOptions(const KeptOptions&) = delete;
    KeptOptions& operator=(const KeptOptions&) = delete;

    static bool AreUsed() { return count_ > 0; }

private:
    static thread_local int count_;
};

}    // namespace nolvaret
