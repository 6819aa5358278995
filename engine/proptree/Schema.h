// Descriptions of attributes: type, default, choices, range and help, kept in the tree itself. A node's child
// "attributes_info" has a child for each attribute it describes; the parent's descriptions count too, unless the
// child's attribute "inherit" is false.
#pragma once
#include <nolvaret/Enums.h>

#include <optional>
#include <string>
#include <string_view>

#include "proptree/Node.h"

namespace nolvaret {
namespace XMLParse {

// The description of the attribute at the path. `container` gets the "attributes_info" where it was sought last.
XMLNodePtr GetAttributeInfoNode(const XMLNodePtr& node, std::string_view path, XMLNodePtr* container = nullptr,
                                bool create = false);
// The description of one of its values.
XMLNodePtr GetValueInfoNode(const XMLNodePtr& node, std::string_view path, std::string_view value);
// A part of the description as text; nothing when there is none. Choices are joined with "|".
std::optional<std::string> GetAttributeInfoText(const XMLNodePtr& node, std::string_view path, eZInfoType type);

// Names, each with whether it comes from a description.
using AttributeNameSet = NameList<bool>;

// The "attributes_info" that describes the node's attributes. `count` gets the number of descriptions, the parent's
// first; `index` counts among all of them and becomes the place in the result. `names` gets all names, then the node's
// own attributes that have no description.
XMLNodePtr ResolveAttributesInfo(const XMLNodePtr& node, int* count = nullptr, int* index = nullptr,
                                 AttributeNameSet* names = nullptr);

}    // namespace XMLParse

// Describes an option that takes only these values. Gives its description.
XMLParse::XMLNodePtr DescribeOption(const XMLParse::XMLNodePtr& node, std::string_view name, Names values);

}    // namespace nolvaret
