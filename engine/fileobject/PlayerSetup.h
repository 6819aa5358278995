// How a new player object gets its options and its output format.
#pragma once
#include <nolvaret/Records.h>

#include <span>
#include <string_view>
#include <utility>

#include "proptree/Option.h"

namespace nolvaret {

// One row for each option that a new object has.
struct PlayerOption {
    PlayerOption(std::string_view name, XMLParse::AttributeValue value) : name(name), value(std::move(value)) {}
    template <class T>
    PlayerOption(const Option<T>& option) : name(option.path), value(option.declared) {}

    std::string_view name;
    XMLParse::AttributeValue value;
};

struct PlayerOptions {
    std::span<const PlayerOption> table;
    std::string_view storedAs;                    // key in the settings store, whose values win over the table's
    std::span<const std::string_view> forFile;    // go to the node "file"
    // Go to the root, as do those of the preview. The rest stays in "object".
    std::span<const std::string_view> forClient;
};
// From the object's constructor, before it binds any of them.
void SetUpOptions(PropertyTree& tree, const PlayerOptions& options);

// The output format that the options ask for. True when they name one for the picture.
bool MakeOutputFormats(PropertyTree& tree, Z_VID_PROPS* video, Z_AUD_PROPS* audio);

}    // namespace nolvaret
