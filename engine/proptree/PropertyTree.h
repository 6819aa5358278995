// An object's properties: the tree that its clients read and write by name, and what the object binds in it (Option.h).
#pragma once
#include <nolvaret/Results.h>

#include <memory>
#include <string_view>

#include "proptree/Node.h"

namespace nolvaret {

// An option in the node "object".
inline constexpr std::string_view kStatisticsPath = "statistics.extended";

// Any thread may call.
class PropertyTree {
public:
    explicit PropertyTree(std::string_view rootName = "z-props");
    ~PropertyTree();
    PropertyTree(const PropertyTree&) = delete;
    PropertyTree& operator=(const PropertyTree&) = delete;

    // The root for an empty path, else the node below it, made when it is missing.
    XMLParse::XMLNodePtr GetPropsNode(std::string_view path = {});
    // The same without making anything; empty when it is missing.
    XMLParse::XMLNodePtr FindPropsNode(std::string_view path = {}) const;
    // Makes another node the root, so that an inner object uses its owner's options. What was bound follows. Gives the
    // root now in force; an empty node changes nothing.
    XMLParse::XMLNodePtr SetPropsNode(const XMLParse::XMLNodePtr& root);

    // Where statistics go: the path in kStatisticsPath, or `defaultPath` while that is empty. Empty
    // when both are.
    XMLParse::XMLNodePtr GetStatisticsNode(std::string_view defaultPath = {});

    // The element of an XML text takes the place of everything below the root. A text that can't be read changes
    // nothing.
    HRESULT ParseText(std::string_view xml);

    // By path below the root, as SetNodeAttribute and GetNodeAttribute do.
    bool Set(std::string_view path, const XMLParse::AttributeValue& value) {
        return SetNodeAttribute(FindPropsNode(), path, value, true);
    }
    template <class T>
    auto Get(std::string_view path, const T& fallback, bool* found = nullptr) const {
        return GetNodeAttribute(FindPropsNode(), path, fallback, found);
    }

private:
    friend class BoundSlot;
    const std::shared_ptr<Bindings> bindings_;
    ModuleLock module_;    // every object with properties keeps the module in use
};

}    // namespace nolvaret
