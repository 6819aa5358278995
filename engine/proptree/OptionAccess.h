// The options of Option.h without a handle, for those that are read once a step rather than once a frame. `node` is the
// path of the node where the option's path begins.
#pragma once
#include <string>
#include <string_view>

#include "foundation/TextTools.h"
#include "proptree/Option.h"

namespace nolvaret {

auto ReadOption(const XMLParse::XMLNodePtr& options, const auto& option) {
    return GetNodeAttribute(options, option.path, option.absent);
}

auto ReadOption(const PropertyTree& tree, const auto& option, std::string_view node = {}) {
    return ReadOption(tree.FindPropsNode(node), option);
}

void WriteOption(PropertyTree& tree, const auto& option, const XMLParse::AttributeValue& value,
                 std::string_view node = {}) {
    SetNodeAttribute(tree.GetPropsNode(node), option.path, value, true);
}

// As binding it does: unless it has a value already.
void DeclareOption(PropertyTree& tree, const auto& option, std::string_view node = {}) {
    SetNodeAttribute(tree.GetPropsNode(node), option.path, option.declared, true, true);
}

// Whether the path that a client has set is this option's.
bool NamesOption(std::string_view path, const auto& option, std::string_view node = {}) {
    return EqualNoCase(path, std::string(node).append(node.empty() ? "" : "::").append(option.path));
}

// For a handle in an object that needn't have the option: binding this one writes nothing.
template <class T>
constexpr Undeclared<T> WithoutDeclaring(const Option<T>& option) {
    return {option.path, option.absent};
}

}    // namespace nolvaret
