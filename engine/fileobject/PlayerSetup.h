// How a player object gets its options and its output format, at first and from its document.
#pragma once
#include <nolvaret/Records.h>

#include <optional>
#include <span>
#include <string_view>

#include "proptree/Option.h"

namespace nolvaret {

// The node that an option stands in.
enum class OptionNode { Object, File, Root };

// One row for each option that a new object has.
struct PlayerOption {
    PlayerOption(std::string_view name, XMLParse::AttributeValue value, OptionNode node = OptionNode::Object)
        : name(name), value(value), node(node) {}
    template <class T>
    PlayerOption(const Option<T>& option, OptionNode node = OptionNode::Object)
        : PlayerOption(option.path, option.declared, node) {}
    // One that is there only when the user's settings have it.
    PlayerOption(std::string_view name, OptionNode node) : name(name), node(node) {}

    std::string_view name;
    std::optional<XMLParse::AttributeValue> value;
    OptionNode node;
};

namespace player_options {
inline constexpr Option<bool> kAutoStart{"auto_start", false}, kEofStop{"eof_stop", false};
inline constexpr Option<double> kPlaybackRate{"playback_rate", 1.0};
}    // namespace player_options

// From the object's constructor, before it binds any of them. The values under the key in the settings store win over
// the table's. Each node gets its options in the order of their rows, the root those of the preview too.
void SetUpOptions(PropertyTree& tree, std::span<const PlayerOption> options, std::string_view storedAs);

// The object's options as the node "object" of its document, without those that belong to the machine and the client.
void SaveOptions(const XMLParse::XMLNodePtr& document, PropertyTree& tree);
void LoadOptions(const XMLParse::XMLNodePtr& document, PropertyTree& tree);

// The output format that the options ask for. True when they name one for the picture.
bool MakeOutputFormats(PropertyTree& tree, Z_VID_PROPS* video, Z_AUD_PROPS* audio);

}    // namespace nolvaret
