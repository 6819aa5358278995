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
#include <utility>
#include <vector>

#include "foundation/OnDemand.h"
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
// Lock order: a node's children lock > its children's locks. A parent's lock is never taken with a child's lock held,
// and handles are told about a change with no lock held.
class CoXMLNode final : public ComObject<CoXMLNode, IZNodeImpl> {
public:
    using Exposes = Interfaces<IZNode, IZAttributes>;
    enum class Kind : bool { Element, Text };

    CoXMLNode(Kind kind, std::string_view nameOrText) : kind_(kind), name_(nameOrText) {}    // see CreateNode

    bool IsText() const { return kind_ == Kind::Text; }
    std::string GetName() const;    // empty for a text
    bool IsNamed(std::string_view name) const;
    int FindNameInList(Names names) const;
    bool OnAttributeSet(std::string_view newName);    // renames the node; false when that changes nothing

    // Text between the children. An element's value is its first run of text.
    std::string GetValueText(int index = 0) const;
    bool SetValue(std::string_view text);
    bool AppendText(std::string_view text);
    std::string GetTextRef() const;    // of a text node; empty for an element

    // Attributes, in the order in which they were added
    bool SetAttributeT(std::string_view name, const AttributeValue& value, bool overwrite = true, int position = -1);
    bool GetAttribute(std::string_view name, std::string* text) const;
    bool GetAttribute(std::string_view name, ValueType type, uint64_t* bits) const;
    bool GetAttribute(int position, std::string* name, std::string* text) const;    // both of one moment
    std::vector<std::pair<std::string, std::string>> GetAttributes() const;         // names and texts of one moment
    int ListAttributeNames(std::vector<std::string>* names = nullptr) const;        // gives their number
    bool HasAttributes() const { return ListAttributeNames() > 0; }
    bool RemoveAttribute(std::string_view name);
    // Those of `names`, or all of them; never those of `keep`, in exactly that case.
    void RemoveAttributes(Names names = {}, Names keep = {});
    // Changes a number in one step: `change` turns its bits into new ones, starting from 0 when it isn't there. Without
    // `create` a missing attribute stays missing and the result is false.
    bool ChangeAttribute(std::string_view name, ValueType type, bool create,
                         const std::function<uint64_t(uint64_t)>& change);

    // Children, texts among them
    int GetChildCount() const;
    XMLNodePtr GetChildByIndex(int position) const;    // the last one for a position out of range
    std::vector<XMLNodePtr> GetChildren() const;
    XMLNodePtr FindChild(const PathSegment& segment, bool create = false);
    XMLNodePtr CreateChildNode(std::string_view name, std::string_view value = {}, int position = -1);
    bool InsertChild(const XMLNodePtr& child, int position = -1);    // one without a parent, and not above this one
    bool RemoveChild(const CoXMLNode* child);
    void RemoveNodes(Names names = {}, Names keep = {});    // as RemoveAttributes; texts go when there are no `names`
    bool HasChild(const CoXMLNode* child) const;
    // Only elements, and of them those whose name isn't in `skip`; without a list, those that are no descriptions.
    int CountChildrenFiltered(Names skip = {}) const;
    XMLNodePtr GetChildByIndexFiltered(int index, Names skip = {}) const;

    XMLNodePtr GetParent() const;
    bool IsInside(const CoXMLNode* other) const;    // the same node, or among its children at any depth

    // Empties the node: attributes, children and named objects. The name stays.
    void XMLNodeClearAttributes();
    // Takes the name, attributes and children of a node that only the caller holds. Named objects stay.
    void TakeContent(CoXMLNode& fresh);

    // Objects that the node carries beside its content: no path leads there, and nothing saves them.
    template <class T>
    T GetObjectVal(std::string_view name) const {
        const ObjectsMap* objects = objects_.Made();
        return objects ? objects->Get<T>(name) : T();
    }
    template <class T>
    bool SetObjectVal(std::string_view name, T object) {    // false when it is there already
        std::any replaced;
        bool changed = objects_.Get().Set(name, std::move(object), &replaced);
        LeaveObject(replaced);
        return changed;
    }
    bool RemoveObjectVal(std::string_view name);
    void RemoveObjectVals();
    // The node under that name among these objects. A new one has this node's name, and this node as its parent without
    // being its child.
    XMLNodePtr PropsNodeGetOrCreate(std::string_view name, bool create, bool* created = nullptr);

private:
    friend class nolvaret::Bindings;

    void FinalRelease() override;
    bool SetParent(CoXMLNode* parent);    // false when it has one
    void LeaveParent(const CoXMLNode* parent);
    void LeaveObject(const std::any& object);
    void LeaveChildren(const std::vector<XMLNodePtr>& children);
    bool Show(std::string_view attribute, Slot& slot);
    void Hide(std::string_view attribute, Slot& slot);
    void AddText(std::string_view text) REQUIRES(childrenLock_);
    void JoinTexts(std::vector<XMLNodePtr>& gone) REQUIRES(childrenLock_);
    int PositionOf(const CoXMLNode* child) const REQUIRES(childrenLock_);
    template <class Test>
    bool RemoveChildren(Test leaves);

    // Tells the handles of this tree that a node or attribute of that name came, or that a node went; an empty name
    // stands for all.
    void Changed(std::string_view name);

    const Kind kind_;
    mutable Lock contentLock_;
    std::string name_ GUARDED_BY(contentLock_);                             // of a text node: the text
    mutable NameList<XMLAttribute> attributes_ GUARDED_BY(contentLock_);    // a read may convert
    mutable Lock childrenLock_;
    NameList<XMLNodePtr> children_ GUARDED_BY(childrenLock_);    // texts without a name
    CoXMLNode* parent_ GUARDED_BY(childrenLock_) = nullptr;      // not counted: a parent clears it before it ends
    std::vector<std::shared_ptr<Bindings>> trees_ GUARDED_BY(childrenLock_);    // whose root this node is
    LazyPart<ObjectsMap> objects_;
};

XMLNodePtr CreateNode(std::string_view name);
XMLNodePtr CreateTextNode(std::string_view text);

// Paths: names joined by "::", each with an optional index, as in "list::item[2]". The last one names an attribute
// where an attribute is meant. An empty path is the node itself. Without a node everything answers empty, false or the
// default.

// Takes the first segment off the path. False when that was the last one.
bool SplitPath(std::string_view& path, PathSegment* segment);

XMLNodePtr GetNode(const XMLNodePtr& root, std::string_view path, bool create = false);
// The node that has the attribute, whose segment goes to `last`. Empty for an empty path.
XMLNodePtr FindNode(const XMLNodePtr& root, std::string_view path, PathSegment* last, bool create = false);
// Always a new child, beside others of its name.
XMLNodePtr AddNode(const XMLNodePtr& root, std::string_view path, std::string_view value = {});
bool RemoveNode(const XMLNodePtr& root, std::string_view path);
bool NodeAttributeExists(const XMLNodePtr& root, std::string_view path);
bool RemoveNodeAttribute(const XMLNodePtr& root, std::string_view path);
// The names down to the node, without the top of its tree, or from below `stop`. No indices.
std::string GetNodePath(const XMLNodePtr& node, const IUnknown* stop = nullptr);

}    // namespace XMLParse

// Sets the attribute at the path. Without `createNode` nothing is stored below a missing node. With `keepExisting` an
// attribute that is there keeps its value, and the result is false. `insertAt` is the place of a new one, -1 the end.
bool SetNodeAttribute(const XMLParse::XMLNodePtr& root, std::string_view path, const XMLParse::AttributeValue& value,
                      bool createNode = false, bool keepExisting = false, int insertAt = -1);
// The name at the value's place in the list, as text.
bool SetNodeAttributeFromList(const XMLParse::XMLNodePtr& root, std::string_view path, Names names, int value,
                              bool createNode = false, bool keepExisting = false, int insertAt = -1);
// From now on the attribute shows the seconds since now + `offset` (100 ns).
bool SetNodeAttributeElapsed(const XMLParse::XMLNodePtr& root, std::string_view path, int64_t offset = 0,
                             bool createNode = false, int insertAt = -1);

// The attribute at the path as bool, int32_t, uint32_t, int64_t, double, FourCC, Color or text; `fallback` when it
// isn't there.
template <XMLParse::Number T>
T GetNodeAttribute(const XMLParse::XMLNodePtr& root, std::string_view path, T fallback, bool* found = nullptr) {
    XMLParse::PathSegment last;
    XMLParse::XMLNodePtr node = XMLParse::FindNode(root, path, &last);
    uint64_t bits = XMLParse::ToBits(fallback);
    bool there = node && node->GetAttribute(last.name, XMLParse::kTypeOf<T>, &bits);
    if (found) *found = there;
    return XMLParse::FromBits<T>(bits);
}
std::string GetNodeAttribute(const XMLParse::XMLNodePtr& root, std::string_view path, std::string_view fallback,
                             bool* found = nullptr);

}    // namespace nolvaret
