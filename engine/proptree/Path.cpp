/*
 * Resolves "::" paths against a tree of nodes, and gets, sets, adds and removes nodes and
 * attributes by them. FindNode does the walk: SplitPath cuts off segment after segment, and the
 * last one is left to the caller, who takes it as a child or an attribute. If the walk fails it
 * returns null, which callers pass on as null, false or their fallback.
 */
#include <algorithm>

#include "foundation/Clock.h"
#include "foundation/TextTools.h"
#include "foundation/ValueText.h"
#include "proptree/Node.h"
#include "proptree/XmlNames.h"

namespace nolvaret {
namespace XMLParse {
namespace {

int CountSegments(std::string_view path) {
    int segments = 1;
    for (size_t at = path.find("::"); at != path.npos; at = path.find("::", at + 2)) ++segments;
    return segments;
}

int LevelOf(const XMLNodePtr& node) {
    int level = 0;
    for (XMLNodePtr at = node->GetParent(); at; at = at->GetParent()) ++level;
    return level;
}

}    // namespace

// Takes the first segment off the path and tells whether another follows. "a[2]::b" gives "a" with
// index 2, leaves "b" and returns true; the next call gives "b" with index 0 and returns false.
bool SplitPath(std::string_view& path, PathSegment* segment) {
    size_t end = path.find("::");
    size_t bracket = path.find('[', 1);
    segment->index = 0;
    // A bracket behind the first "::" belongs to a later segment.
    if (bracket >= end) {    // also when there is neither
        segment->name = path.substr(0, end);
    } else {
        segment->name = path.substr(0, bracket);
        std::string_view rest = path.substr(bracket + 1);
        segment->index = ReadInt(rest);
        end = path.find(':', path.size() - rest.size());
    }
    bool more = end != path.npos;
    // After a bracket a single colon is enough: in "a[2]:" it is at 4, and removing 6 of 5
    // characters would be undefined.
    path.remove_prefix(more ? std::min(end + 2, path.size()) : path.size());
    return more;
}

XMLNodePtr GetNode(const XMLNodePtr& root, std::string_view path, bool create) {
    if (path.empty()) return root;
    PathSegment last;
    XMLNodePtr parent = FindNode(root, path, &last, create);
    return parent ? parent->FindChild(last, create) : nullptr;
}

XMLNodePtr FindNode(const XMLNodePtr& root, std::string_view path, PathSegment* last, bool create) {
    if (!root || path.empty()) return nullptr;
    XMLNodePtr node;    // not the root, which the caller holds: references cost as much as the look-up
    bool fits = false;
    while (SplitPath(path, last)) {
        const XMLNodePtr& parent = node ? node : root;
        XMLNodePtr child = parent->FindChild(*last);
        if (!child && create) {
            // Decided at the first missing node, before any is made, so a path that is too deep
            // leaves no half-built branch. For "a::b::c" with "a" missing below a root at level 0
            // it is 0 + 1 + 2 = 3, the level of "c". Once it fits, the rest of the walk does too.
            fits = fits || LevelOf(parent) + 1 + CountSegments(path) <= kMaxTreeDepth;
            if (fits) child = parent->FindChild(*last, true);
        }
        if (!child) return nullptr;
        node = std::move(child);
    }
    // A path of one segment never enters the loop body, so `last` then belongs to the root itself.
    return node ? node : root;
}

XMLNodePtr AddNode(const XMLNodePtr& root, std::string_view path, std::string_view value) {
    PathSegment last;
    XMLNodePtr parent = FindNode(root, path, &last, true);
    // An index in the last segment is not used here.
    return parent ? parent->CreateChildNode(last.name, value) : nullptr;
}

bool RemoveNode(const XMLNodePtr& root, std::string_view path) {
    // GetNode answers an empty path with the root, which would then be taken from its own parent.
    if (path.empty()) return false;
    XMLNodePtr node = GetNode(root, path);
    XMLNodePtr parent = node ? node->GetParent() : nullptr;
    return parent && parent->RemoveChild(node.Get());
}

bool NodeAttributeExists(const XMLNodePtr& root, std::string_view path) {
    PathSegment last;
    XMLNodePtr node = FindNode(root, path, &last);
    return node && node->GetAttribute(last.name, nullptr);
}

bool RemoveNodeAttribute(const XMLNodePtr& root, std::string_view path) {
    PathSegment last;
    XMLNodePtr node = FindNode(root, path, &last);
    return node && node->RemoveAttribute(last.name);
}

// Builds the path from the end upwards, leaving out `stop` and the topmost node. Indexes are not
// written, so siblings of the same name get the same path.
std::string GetNodePath(const XMLNodePtr& node, const IUnknown* stop) {
    std::string path;
    XMLNodePtr at = node;
    while (at && at.Get() != stop) {
        XMLNodePtr parent = at->GetParent();
        if (!parent) break;
        path = path.empty() ? at->GetName() : at->GetName() + "::" + path;
        at = std::move(parent);
    }
    return path;
}

}    // namespace XMLParse

using XMLParse::PathSegment;
using XMLParse::XMLNodePtr;

bool SetNodeAttribute(const XMLNodePtr& root, std::string_view path, const XMLParse::AttributeValue& value,
                      bool createNode, bool keepExisting, int insertAt) {
    PathSegment last;
    XMLNodePtr node = XMLParse::FindNode(root, path, &last, createNode);
    return node && node->SetAttributeT(last.name, value, !keepExisting, insertAt);
}

bool SetNodeAttributeFromList(const XMLNodePtr& root, std::string_view path, Names names, int value, bool createNode,
                              bool keepExisting, int insertAt) {
    if (value < 0 || value >= static_cast<int>(names.size())) return false;
    return SetNodeAttribute(root, path, names[value], createNode, keepExisting, insertAt);
}

bool SetNodeAttributeElapsed(const XMLNodePtr& root, std::string_view path, int64_t offset, bool createNode,
                             int insertAt) {
    // What is stored is a point in time, the clock's reading plus the offset, marked as Elapsed.
    XMLParse::AttributeValue since(XMLParse::ValueType::Elapsed,
                                   static_cast<uint64_t>(ProcessClock().GetTime() + offset));
    return SetNodeAttribute(root, path, since, createNode, false, insertAt);
}

std::string GetNodeAttribute(const XMLNodePtr& root, std::string_view path, std::string_view fallback, bool* found) {
    PathSegment last;
    XMLNodePtr node = XMLParse::FindNode(root, path, &last);
    std::string text;
    bool there = node && node->GetAttribute(last.name, &text);
    if (found) *found = there;
    return there ? text : std::string(fallback);
}

}    // namespace nolvaret
