/*
 * Answers questions about an attribute by finding its description node first and reading text,
 * choices or help from that. GetAttributeInfoNode does this for the lookups by path and also hands
 * out the container, from which "select_from" paths start when a description borrows its choices.
 * The search covers the node and its direct parent, no level above. DescribeOption writes a
 * description through the same lookup, with creation on.
 */
#include "proptree/Schema.h"

namespace nolvaret {
namespace XMLParse {
namespace {

constexpr std::string_view kInfo = "attributes_info";

XMLNodePtr InfoOf(const XMLNodePtr& node, bool create = false) {
    return node ? node->FindChild({kInfo}, create) : nullptr;
}

// Whether the parent's descriptions count for a node with this info node, which may be missing.
bool Inherits(const XMLNodePtr& own) { return GetNodeAttribute(own, "inherit", true); }

// Keeps "missing" apart from "empty": an attribute that is there without text gives an empty
// string, so an empty "values" already ends the search in ValuesOf.
std::optional<std::string> TextOf(const XMLNodePtr& node, std::string_view attribute) {
    std::string text;
    if (!node || !node->GetAttribute(attribute, &text)) return std::nullopt;
    return text;
}

std::vector<std::string> EntriesOf(const XMLNodePtr& info) {
    std::vector<std::string> names;
    for (auto& child : info->GetChildren())
        if (!child->IsText() && !child->IsNamed(kInfo)) names.push_back(child->GetName());
    return names;
}

void Add(AttributeNameSet* names, const std::vector<std::string>& more, bool described) {
    if (!names) return;
    for (auto& name : more)
        if (names->Find(name) < 0) names->Insert(name, described);
}

std::optional<std::string> ValuesOf(XMLNodePtr description, const XMLNodePtr& container) {
    std::optional<std::string> values = TextOf(description, "values");
    if (values) return values;
    auto shared = TextOf(description, "select_from");
    // Children of its own outweigh a shared list, so "select_from" is followed only from a
    // description without any.
    if (shared && description->CountChildrenFiltered() == 0) {
        description = GetNode(container, *shared);
        values = TextOf(description, "values");
    }
    if (values || !description) return values;
    // The names of the children serve as choices: "a" and "b" give "a|b|", with a bar after the
    // last one too. Without children the result stays empty.
    for (auto& name : EntriesOf(description)) values = values.value_or("") + name + "|";
    return values;
}

}    // namespace

XMLNodePtr GetAttributeInfoNode(const XMLNodePtr& root, std::string_view path, XMLNodePtr* container, bool create) {
    PathSegment attribute;
    XMLNodePtr node = FindNode(root, path, &attribute);
    if (!node) return nullptr;
    attribute.index = 0;
    auto find = [&](const XMLNodePtr& info, bool make) {
        // A path that names no attribute asks for the "attributes_info" itself.
        return !info || attribute.name.empty() ? info : info->FindChild(attribute, make);
    };
    XMLNodePtr info = InfoOf(node, create);
    XMLNodePtr description = find(info, create);
    XMLNodePtr parent = node->GetParent();
    // With `create` the node's own description has just been made, so the parent's is not reached.
    // From here on `info` is the parent's, even if the attribute isn't found there either, and
    // `container` gets that one.
    if (!description && parent && Inherits(info)) {
        info = InfoOf(parent);
        description = find(info, false);
    }
    if (container) *container = std::move(info);
    return description;
}

XMLNodePtr GetValueInfoNode(const XMLNodePtr& node, std::string_view path, std::string_view value) {
    XMLNodePtr container;
    XMLNodePtr description = GetAttributeInfoNode(node, path, &container);
    if (!description) return nullptr;
    // The description's own child wins, but unlike in ValuesOf other children don't rule out the
    // shared list.
    if (XMLNodePtr choice = description->FindChild({value})) return choice;
    auto shared = TextOf(description, "select_from");
    XMLNodePtr other = shared ? GetNode(container, *shared) : nullptr;
    return other ? other->FindChild({value}) : nullptr;
}

std::optional<std::string> GetAttributeInfoText(const XMLNodePtr& node, std::string_view path, eZInfoType type) {
    // Indexed by eZInfoType, so the order must follow that enum. Values and help don't come from
    // here: the first may be gathered from child nodes, the second is the text of the description.
    static constexpr std::string_view kParts[] = {"", "type", "default", "values", "min", "max", "dynamic"};
    XMLNodePtr container;
    XMLNodePtr description = GetAttributeInfoNode(node, path, &container);
    if (!description) return std::nullopt;
    if (type == eZIT_Values) return ValuesOf(description, container);
    if (type != eZIT_Help) return TextOf(description, kParts[type]);
    std::string help = description->GetValueText();
    return help.empty() ? std::nullopt : std::optional(help);
}

XMLNodePtr ResolveAttributesInfo(const XMLNodePtr& node, int* count, int* index, AttributeNameSet* names) {
    if (count) *count = 0;
    if (!node) return nullptr;
    auto take = [&](const XMLNodePtr& info) {
        if (!info) return 0;
        std::vector<std::string> entries = EntriesOf(info);
        Add(names, entries, true);
        // Counts entries, not distinct names: one described by both node and parent counts twice
        // here but stands once in `names`.
        if (count) *count += static_cast<int>(entries.size());
        return static_cast<int>(entries.size());
    };
    XMLNodePtr own = InfoOf(node);
    XMLNodePtr result = own;
    take(own);
    if (XMLNodePtr above = Inherits(own) ? InfoOf(node->GetParent()) : nullptr) {
        int inherited = take(above);
        // The parent's entries come first. With 2 there and 3 of the node's own, index 1 stays 1
        // in the parent's, and index 3 becomes 1 in the node's own.
        if (!own || (index && *index < inherited)) {
            result = above;
        } else if (index) {
            *index -= inherited;
        }
    }
    // Without any "attributes_info" the node's own attributes aren't listed either.
    if (names && result) {
        std::vector<std::string> attributes;
        node->ListAttributeNames(&attributes);
        Add(names, attributes, false);
    }
    return result;
}

}    // namespace XMLParse

XMLParse::XMLNodePtr DescribeOption(const XMLParse::XMLNodePtr& node, std::string_view name, Names values) {
    XMLParse::XMLNodePtr description = XMLParse::GetAttributeInfoNode(node, name, nullptr, true);
    if (!description) return nullptr;
    std::string list;
    for (std::string_view value : values) (list += list.empty() ? "" : "|").append(value);
    // Cleared first, so that no "default" or range of an earlier description stays beside the new
    // choices.
    description->XMLNodeClearAttributes();
    description->SetAttributeT("values", list);
    description->SetAttributeT("type", "option_fixed");
    return description;
}

}    // namespace nolvaret
