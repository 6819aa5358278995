// Property nodes: every object keeps its options, the information about its media and its statistics in a tree of them.
//
//   SetNodeAttribute(node, "file::info::start_timecode", "10:00:00;00", true);
//   double fps = GetNodeAttribute(node, "rate", 25.0);
//
// Any thread may call anything here. No pointer into a node is handed out: texts are copies, nodes carry a reference.
// What is read or written for every frame is bound instead (Option.h).
#pragma once
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/com/Object.h"
#include "platform/system/Lock.h"
#include "proptree/Attribute.h"
#include "proptree/NameList.h"
#include "proptree/NodeInterfaces.h"
#include "proptree/ObjectsMap.h"

namespace nolvaret {

class Bindings;

namespace XMLParse {

class CoXMLNode;
using XMLNodePtr = ComPtr<CoXMLNode>;

// A step of a path: the index-th child of that name. Points into the path.
struct PathSegment {
    std::string_view name;
    int32_t index = 0;
};

// An element with a name, attributes and children, or a run of text between an element's children.
//
// Lock order: a node's children lock > its children's locks > the lock of a map of named objects. A parent's lock is
// never taken with a child's lock held.
class CoXMLNode final : public ComObject<CoXMLNode, IZNodeImpl> {
public:
    using Exposes = Interfaces<IZNode, IZAttributes>;
    enum class Kind : bool { Element, Text };

    CoXMLNode(Kind kind, std::string_view nameOrText);    // see CreateNode
    ~CoXMLNode() = default;

    // Name
    std::string GetName() const;    // empty for a text
    bool IsNamed(std::string_view name) const;
    int FindNameInList(Names names) const;
    bool OnAttributeSet(std::string_view newName);    // renames the node; false when that changes nothing
    bool IsText() const { return kind_ == Kind::Text; }

    // The text between the children. An element's value is its first run of text.
    std::string GetValueText(int index = 0) const;
    bool SetValue(std::string_view text);
    bool AppendText(std::string_view text);
    std::string GetTextRef() const;    // of a text node; empty for an element

    // Attributes of this node, in the order in which they were added
    bool SetAttributeT(std::string_view name, const Value& value, bool overwrite = true, int position = -1);
    std::string GetAttributeName(int position) const;
    std::string GetAttributeText(int position) const;
    bool GetAttribute(int position, std::string* name, std::string* text) const;    // both of one moment
    bool FindAttribute(std::string_view name, std::string* text) const;
    bool FindAttribute(std::string_view name, ValueType type, uint64_t* bits) const;
    int ListAttributeNames(std::vector<std::string>* names = nullptr) const;
    std::vector<std::pair<std::string, std::string>> GetAttributes() const;    // names and texts of one moment
    bool HasAttributes() const { return ListAttributeNames() > 0; }
    bool RemoveAttribute(std::string_view name);
    // Those of `names`, or all; never those of `keep`, whose case counts.
    void RemoveAttributes(Names names = {}, Names keep = {});
    // Changes a number in one step: `change` gets its bits, or those of 0 when it isn't there, and gives the new ones.
    // Without `create` a missing attribute stays missing and the result is false.
    bool ChangeAttribute(std::string_view name, ValueType type, bool create,
                         const std::function<uint64_t(uint64_t)>& change);

    // Children, texts among them
    int GetChildCount() const;
    XMLNodePtr GetChildByIndex(int position) const;    // the last one for a position out of range
    std::vector<XMLNodePtr> GetChildren() const;
    bool HasElementChildren() const;
    // Elements whose names are not in `skip`; without a list those that describe no options
    int CountChildrenFiltered(Names skip = {}) const;
    XMLNodePtr GetChildByIndexFiltered(int index, Names skip = {}) const;
    XMLNodePtr FindChild(const PathSegment& segment, bool create = false);
    XMLNodePtr CreateChildNode(std::string_view name, std::string_view value = {}, int position = -1);
    // Takes a node that has no parent. False also when that node is above this one.
    bool InsertChild(XMLNodePtr child, int position = -1);
    bool RemoveChild(CoXMLNode* child);
    bool RemoveChildAt(int position);
    void RemoveNodes(Names names = {}, Names keep = {});

    XMLNodePtr GetParent() const;
    bool IsInside(const CoXMLNode* other) const;    // this node is `other` or a child below it

    // Removes attributes, children and named objects; the name stays.
    void XMLNodeClearAttributes();
    // Takes name, attributes and children of `fresh`, which nobody else knows. Named objects stay.
    void TakeContent(CoXMLNode& fresh);

    // Objects that the node carries beside its content: no path leads there and nothing saves them.
    ObjectsMap& Objects() { return objects_; }
    // A node that has this one as its parent without being its child; with its owner's name.
    XMLNodePtr GetSideNode(std::string_view name, bool create);

    // Tells handles below (Option.h) that a node or attribute of that name came or went; an empty name: anything.
    void Changed(std::string_view name);

private:
    friend class nolvaret::Bindings;

    void FinalRelease() override;
    void SetParent(CoXMLNode* parent);
    void LeaveParent(const CoXMLNode* parent);
    void DropChildren(std::vector<XMLNodePtr> children);
    XMLNodePtr RemoveChildLocked(int position) REQUIRES(childrenLock_);

    const Kind kind_;
    mutable Lock contentLock_;
    std::string name_ GUARDED_BY(contentLock_);    // of a text node: the text
    mutable NameList<XMLAttribute> attributes_ GUARDED_BY(contentLock_);    // a read may convert
    mutable Lock childrenLock_;
    NameList<XMLNodePtr> children_ GUARDED_BY(childrenLock_);
    CoXMLNode* parent_ GUARDED_BY(childrenLock_) = nullptr;    // not counted: the parent clears it when it ends
    std::vector<std::shared_ptr<Bindings>> watchers_ GUARDED_BY(childrenLock_);
    ObjectsMap objects_;
    ModuleLock module_;
};

XMLNodePtr CreateNode(std::string_view name);
XMLNodePtr CreateTextNode(std::string_view text);

// Paths: names joined by "::", each with an optional index, as in "list::item[2]". The last one names an attribute where
// an attribute is meant. An empty path is the node itself. Without a node everything answers empty, false or the default.

std::vector<PathSegment> SplitPathSegments(std::string_view path);

XMLNodePtr GetNode(const XMLNodePtr& root, std::string_view path, bool create = false);
// The node that has the attribute; `last` is the attribute's segment.
XMLNodePtr FindNode(const XMLNodePtr& root, std::string_view path, PathSegment* last, bool create = false);
// Always a new child, beside others of its name.
XMLNodePtr AddNode(const XMLNodePtr& root, std::string_view path, std::string_view value = {});
bool RemoveNode(const XMLNodePtr& root, std::string_view path);
bool NodeAttributeExists(const XMLNodePtr& root, std::string_view path);
bool RemoveNodeAttribute(const XMLNodePtr& root, std::string_view path);
// The names down to the node, without the top of its tree, or from below `stop`. Without indices.
std::string GetNodePath(const XMLNodePtr& node, const XMLNodePtr& stop = nullptr);

}    // namespace XMLParse

// Sets the attribute at the path. Without `createNode` nothing is stored below a missing node. With `keepExisting` an
// attribute that is there keeps its value and the result is false. `insertAt` is the place of a new one, -1 the end.
bool SetNodeAttribute(const XMLParse::XMLNodePtr& root, std::string_view path, const XMLParse::Value& value,
                      bool createNode = false, bool keepExisting = false, int insertAt = -1);
// The name at the value's place in the list, as text.
bool SetNodeAttributeFromList(const XMLParse::XMLNodePtr& root, std::string_view path, Names names, int value,
                              bool createNode = false, bool keepExisting = false, int insertAt = -1);
// From now on the attribute shows the seconds since `offset` (100 ns) from now.
bool SetNodeAttributeElapsed(const XMLParse::XMLNodePtr& root, std::string_view path, int64_t offset = 0,
                             bool createNode = false, int insertAt = -1);

bool ReadNodeAttribute(const XMLParse::XMLNodePtr& root, std::string_view path, XMLParse::ValueType type,
                       uint64_t* bits);
bool ReadNodeAttribute(const XMLParse::XMLNodePtr& root, std::string_view path, std::string* text);

// The attribute at the path as bool, int32_t, uint32_t, int64_t, double, FourCC or Color; `fallback` when it isn't there.
template <XMLParse::Number T>
T GetNodeAttribute(const XMLParse::XMLNodePtr& root, std::string_view path, T fallback, bool* found = nullptr) {
    uint64_t bits = XMLParse::ToBits(fallback);
    bool there = ReadNodeAttribute(root, path, XMLParse::kTypeOf<T>, &bits);
    if (found) *found = there;
    return XMLParse::FromBits<T>(bits);
}
std::string GetNodeAttribute(const XMLParse::XMLNodePtr& root, std::string_view path, std::string_view fallback,
                             bool* found = nullptr);

}    // namespace nolvaret
