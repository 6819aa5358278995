/*
 * Keeps a tree of nodes that threads can read and change at the same time. Each node has two
 * locks: one for its name and attributes, one for its children, its parent link and the trees
 * rooted at it. Lookups copy texts or take references under a lock and hand those out. A parent
 * counts references on its children, while a child has a bare pointer back, which is cleared when
 * the child leaves or the parent ends. Changed runs with no lock held and climbs the parents to
 * tell the Bindings of each.
 */
#include "proptree/Node.h"

#include <algorithm>

#include "platform/system/ComCall.h"
#include "proptree/Bindings.h"

namespace nolvaret::XMLParse {
namespace {

constexpr std::string_view kHiddenNames[] = {"attributes_info"};

// Removal by two lists, for attributes and children.
bool Leaves(std::string_view name, Names names, Names keep) {
    // The first list ignores case and the second doesn't: with names {a} and keep {A}, a goes and
    // A stays.
    return (names.empty() || names.Find(name) >= 0) && !keep.Has(name);
}

}    // namespace

XMLNodePtr CreateNode(std::string_view name) { return MakeObject<CoXMLNode>(CoXMLNode::Kind::Element, name); }
XMLNodePtr CreateTextNode(std::string_view text) { return MakeObject<CoXMLNode>(CoXMLNode::Kind::Text, text); }

// ---- Name and text ----

std::string CoXMLNode::GetName() const {
    if (IsText()) return {};
    Hold hold(contentLock_);
    return name_;
}

std::string CoXMLNode::GetTextRef() const {
    if (!IsText()) return {};
    Hold hold(contentLock_);
    return name_;
}

bool CoXMLNode::IsNamed(std::string_view name) const { return FindNameInList({name}) == 0; }

int CoXMLNode::FindNameInList(Names names) const {
    if (IsText()) return -1;
    Hold hold(contentLock_);
    return names.Find(name_);
}

bool CoXMLNode::OnAttributeSet(std::string_view newName) {
    if (IsText()) return false;
    // Holds the new name until the swap and the old one from then on, so nothing is allocated
    // under the lock.
    std::string oldName(newName);
    {
        Hold hold(contentLock_);
        if (name_ == newName) return false;
        name_.swap(oldName);
    }
    XMLNodePtr parent = GetParent();
    if (!parent) return true;
    {
        Hold hold(parent->childrenLock_);
        int at = parent->PositionOf(this);
        if (at < 0) return false;
        parent->children_.Rename(at, newName);
    }
    parent->Changed(oldName);
    parent->Changed(newName);
    return true;
}

std::string CoXMLNode::GetValueText(int index) const {
    XMLNodePtr text;
    {
        Hold hold(childrenLock_);
        // Texts are listed without a name, so index counts runs of text alone: 1 gives the second
        // run, however many elements stand before it.
        int at = children_.Find({}, index);
        if (at >= 0) text = children_[at].value;
    }
    return text ? text->GetTextRef() : std::string();
}

bool CoXMLNode::SetValue(std::string_view text) {
    if (IsText()) return false;
    Hold hold(childrenLock_);
    // Only the first run is replaced: ab, an element and cd become z, the element and cd when z is
    // set. Without a text, the new one goes behind the elements.
    for (auto& child : children_) {
        if (!child.value->IsText()) continue;
        Hold content(child.value->contentLock_);
        child.value->name_ = text;
        return true;
    }
    AddText(text);
    return true;
}

bool CoXMLNode::AppendText(std::string_view text) {
    if (IsText() || text.empty()) return false;
    Hold hold(childrenLock_);
    int last = children_.Count() - 1;
    // Text after text extends the last run, so ab and then cd make one node abcd; after an element
    // a new run starts.
    if (last >= 0 && children_[last].value->IsText()) {
        Hold content(children_[last].value->contentLock_);
        children_[last].value->name_ += text;
    } else {
        AddText(text);
    }
    return true;
}

void CoXMLNode::AddText(std::string_view text) {
    XMLNodePtr node = CreateTextNode(text);
    node->SetParent(this);
    children_.Insert({}, std::move(node));
}

// ---- Attributes ----

bool CoXMLNode::SetAttributeT(std::string_view name, const AttributeValue& value, bool overwrite, int position) {
    {
        Hold hold(contentLock_);
        int at = attributes_.Find(name);
        if (at >= 0) {
            if (overwrite) attributes_[at].value.Set(value);
            return overwrite;
        }
        attributes_.Insert(name, XMLAttribute(value), position);
    }
    Changed(name);
    return true;
}

bool CoXMLNode::GetAttribute(std::string_view name, std::string* text) const {
    Hold hold(contentLock_);
    int at = attributes_.Find(name);
    if (at >= 0 && text) *text = attributes_[at].value.GetText();
    return at >= 0;
}

bool CoXMLNode::GetAttribute(std::string_view name, ValueType type, uint64_t* bits) const {
    Hold hold(contentLock_);
    int at = attributes_.Find(name);
    // Untouched when the attribute is missing, which is why GetNodeAttribute can put its fallback
    // there first.
    if (at >= 0) *bits = attributes_[at].value.GetTypedValue(type);
    return at >= 0;
}

bool CoXMLNode::GetAttribute(int position, std::string* name, std::string* text) const {
    Hold hold(contentLock_);
    if (position < 0 || position >= attributes_.Count()) return false;
    if (name) *name = attributes_[position].name;
    if (text) *text = attributes_[position].value.GetText();
    return true;
}

std::vector<std::pair<std::string, std::string>> CoXMLNode::GetAttributes() const {
    std::vector<std::pair<std::string, std::string>> all;
    Hold hold(contentLock_);
    all.reserve(attributes_.Count());
    for (auto& attribute : attributes_) all.emplace_back(attribute.name, attribute.value.GetText());
    return all;
}

int CoXMLNode::ListAttributeNames(std::vector<std::string>* names) const {
    Hold hold(contentLock_);
    if (names)
        for (auto& attribute : attributes_) names->emplace_back(attribute.name);
    return attributes_.Count();
}

bool CoXMLNode::RemoveAttribute(std::string_view name) {
    Hold hold(contentLock_);
    int at = attributes_.Find(name);
    // Show and Hide need this same lock, so no handle can attach to the value between its removal
    // and DetachAll.
    if (at >= 0) attributes_.Remove(at).DetachAll();
    return at >= 0;
}

void CoXMLNode::RemoveAttributes(Names names, Names keep) {
    Hold hold(contentLock_);
    for (XMLAttribute& gone : attributes_.RemoveIf([&](auto& each) { return Leaves(each.name, names, keep); }))
        gone.DetachAll();
}

bool CoXMLNode::ChangeAttribute(std::string_view name, ValueType type, bool create,
                                const std::function<uint64_t(uint64_t)>& change) {
    {
        Hold hold(contentLock_);
        int at = attributes_.Find(name);
        if (at >= 0) {
            XMLAttribute& attribute = attributes_[at].value;
            // The function runs under the lock, so two threads that each add 1 to 5 end at 7. It
            // must not wait for a thread that needs this node.
            attribute.Set({type, change(attribute.GetTypedValue(type))});
            return true;
        }
        if (!create) return false;
        attributes_.Insert(name, XMLAttribute({type, change(0)}));
    }
    Changed(name);
    return true;
}

// ---- Children ----

int CoXMLNode::GetChildCount() const {
    Hold hold(childrenLock_);
    return children_.Count();
}

XMLNodePtr CoXMLNode::GetChildByIndex(int position) const {
    Hold hold(childrenLock_);
    int count = children_.Count();
    if (count == 0) return nullptr;
    return children_[position >= 0 && position < count ? position : count - 1].value;
}

std::vector<XMLNodePtr> CoXMLNode::GetChildren() const {
    std::vector<XMLNodePtr> all;
    Hold hold(childrenLock_);
    all.reserve(children_.Count());
    for (auto& child : children_) all.push_back(child.value);
    return all;
}

int CoXMLNode::CountChildrenFiltered(Names skip) const {
    if (skip.empty()) skip = kHiddenNames;
    Hold hold(childrenLock_);
    return static_cast<int>(std::count_if(children_.begin(), children_.end(), [&](auto& child) {
        return !child.value->IsText() && skip.Find(child.name) < 0;
    }));
}

XMLNodePtr CoXMLNode::GetChildByIndexFiltered(int index, Names skip) const {
    if (skip.empty()) skip = kHiddenNames;
    Hold hold(childrenLock_);
    // The index falls only on children that pass. With a, a text, attributes_info, b and c, index
    // 2 drops at a and b and gives c; a negative one gives a.
    for (auto& child : children_)
        if (!child.value->IsText() && skip.Find(child.name) < 0 && index-- <= 0) return child.value;
    return nullptr;
}

XMLNodePtr CoXMLNode::FindChild(const PathSegment& segment, bool create) {
    XMLNodePtr child;
    {
        // Search and creation share one hold of the lock, so two threads asking for the same
        // missing child get one node.
        Hold hold(childrenLock_);
        int at = children_.Find(segment.name, segment.index);
        if (at >= 0) return children_[at].value;
        if (!create || IsText()) return nullptr;
        child = CreateNode(segment.name);
        child->SetParent(this);
        children_.Insert(segment.name, child);
    }
    return child;    // nothing is in it yet that a handle could show
}

XMLNodePtr CoXMLNode::CreateChildNode(std::string_view name, std::string_view value, int position) {
    XMLNodePtr child = CreateNode(name);
    // Set before the insertion, so that no reader finds the child without its text.
    if (!value.empty()) child->SetValue(value);
    return InsertChild(child, position) ? child : nullptr;
}

bool CoXMLNode::InsertChild(const XMLNodePtr& child, int position) {
    if (!child || IsText()) return false;
    std::string name = child->GetName();
    {
        Hold hold(childrenLock_);
        // Claims the child before the list changes: of two threads inserting the same node, one
        // gets it and the other leaves its list as it was.
        if (!child->SetParent(this)) return false;
        children_.Insert(name, child, position);
    }
    Changed(name);
    return true;
}

int CoXMLNode::PositionOf(const CoXMLNode* child) const {
    auto at = std::find_if(children_.begin(), children_.end(), [&](auto& each) { return each.value == child; });
    return at == children_.end() ? -1 : static_cast<int>(at - children_.begin());
}

bool CoXMLNode::HasChild(const CoXMLNode* child) const {
    Hold hold(childrenLock_);
    return PositionOf(child) >= 0;
}

bool CoXMLNode::RemoveChild(const CoXMLNode* child) {
    return RemoveChildren([&](auto& each) { return each.value == child; });
}

void CoXMLNode::RemoveNodes(Names names, Names keep) {
    // A text has no name to compare, so it goes whenever names is empty, even with a keep list;
    // with names given it stays.
    RemoveChildren([&](auto& each) { return each.value->IsText() ? names.empty() : Leaves(each.name, names, keep); });
}

template <class Test>
bool CoXMLNode::RemoveChildren(Test leaves) {
    std::vector<XMLNodePtr> gone;
    {
        Hold hold(childrenLock_);
        gone = children_.RemoveIf(leaves);
        if (gone.empty()) return false;
        JoinTexts(gone);
    }
    LeaveChildren(gone);
    return true;
}

// Two runs of text that a removal left side by side become one.
void CoXMLNode::JoinTexts(std::vector<XMLNodePtr>& gone) {
    // Points at the node and not at its entry, as RemoveIf moves entries while it runs. An element
    // resets it: ab, cd, an element and ef become abcd, the element and ef.
    CoXMLNode* text = nullptr;
    auto joined = children_.RemoveIf([&](auto& each) {
        if (!text || !each.value->IsText()) {
            text = each.value->IsText() ? each.value.Get() : nullptr;
            return false;
        }
        // Read before the other node's lock is taken, so the content locks of two siblings are not
        // held together.
        std::string more = each.value->GetTextRef();
        Hold content(text->contentLock_);
        text->name_ += more;
        return true;
    });
    // The joined nodes are still linked to this parent; once they are in gone, LeaveChildren cuts
    // that link as well.
    std::move(joined.begin(), joined.end(), std::back_inserter(gone));
}

// ---- Parents ----

XMLNodePtr CoXMLNode::GetParent() const {
    Hold hold(childrenLock_);
    // The parent may be past its last use, and then AddRefIfAlive must refuse. Its memory is still
    // there, as FinalRelease needs this lock to clear parent_ first.
    return parent_ && parent_->AddRefIfAlive() ? XMLNodePtr::Attach(parent_) : nullptr;
}

bool CoXMLNode::IsInside(const CoXMLNode* other) const {
    XMLNodePtr held;
    for (const CoXMLNode* node = this; node != other; node = held.Get()) {
        XMLNodePtr parent = node->GetParent();
        if (!parent || !parent->HasChild(node)) return false;    // a side node has a parent but is no child
        held = std::move(parent);
    }
    return true;
}

bool CoXMLNode::SetParent(CoXMLNode* parent) {
    Hold hold(childrenLock_);
    if (parent_) return false;
    parent_ = parent;
    return true;
}

void CoXMLNode::LeaveParent(const CoXMLNode* parent) {
    Hold hold(childrenLock_);
    // A late call by a former parent must not cut the link to a new one.
    if (parent_ == parent) parent_ = nullptr;
}

// After they left the list.
void CoXMLNode::LeaveChildren(const std::vector<XMLNodePtr>& children) {
    int elements = 0;
    std::string name;
    for (auto& child : children) {
        child->LeaveParent(this);
        if (child->IsText()) continue;
        name = child->GetName();
        ++elements;
    }
    // One element is told by its name, two or more by one call with the empty name, and texts
    // alone by none.
    if (elements > 0) Changed(elements == 1 ? name : std::string());
}

void CoXMLNode::FinalRelease() {
    NameList<XMLNodePtr> children;    // not copied: that could fail, and nothing may leave here
    {
        Hold hold(childrenLock_);
        std::swap(children, children_);
    }
    // A child that others hold lives on, and its parent_ would point at freed memory.
    for (auto& child : children) child.value->LeaveParent(this);
    ComCall([this] {
        RemoveObjectVals();
        return S_OK;
    });
}

// ---- Everything at once ----

void CoXMLNode::XMLNodeClearAttributes() {
    RemoveAttributes();
    RemoveObjectVals();
    RemoveNodes();
}

void CoXMLNode::TakeContent(CoXMLNode& fresh) {
    NameList<XMLAttribute> attributes;
    NameList<XMLNodePtr> children;
    {
        Hold content(fresh.contentLock_);
        attributes = std::exchange(fresh.attributes_, {});
    }
    {
        Hold hold(fresh.childrenLock_);
        children = std::exchange(fresh.children_, {});
    }
    for (auto& child : children) {
        // SetParent refuses a node that has a parent, so the old link goes first.
        child.value->LeaveParent(&fresh);
        child.value->SetParent(this);
    }
    OnAttributeSet(fresh.GetName());
    {
        // Handles go from the old value straight to the new one.
        Hold content(contentLock_);
        std::swap(attributes_, attributes);
        // After the swap, attributes holds the old ones. From a and b to b and c, the handles of b
        // move to the new b, those of a are detached, and c is left to the Changed call at the
        // end.
        for (auto& old : attributes) {
            int at = attributes_.Find(old.name);
            if (at >= 0) {
                attributes_[at].value.TakeSlots(old.value);
            } else {
                old.value.DetachAll();
            }
        }
    }
    {
        Hold hold(childrenLock_);
        std::swap(children_, children);
    }
    for (auto& old : children) old.value->LeaveParent(this);
    Changed({});
}

// ---- Named objects ----

bool CoXMLNode::RemoveObjectVal(std::string_view name) {
    ObjectsMap* objects = objects_.Made();
    std::any object = objects ? objects->Remove(name) : std::any();
    LeaveObject(object);
    return object.has_value();
}

void CoXMLNode::RemoveObjectVals() {
    ObjectsMap* objects = objects_.Made();
    if (!objects) return;
    for (std::any& object : objects->RemoveAll()) LeaveObject(object);
}

void CoXMLNode::LeaveObject(const std::any& object) {
    // The cast gives null for an empty any or another type, so only nodes are cut loose;
    // LeaveParent spares one whose parent is another node.
    if (auto* node = std::any_cast<XMLNodePtr>(&object); node && *node) (*node)->LeaveParent(this);
}

XMLNodePtr CoXMLNode::PropsNodeGetOrCreate(std::string_view name, bool create, bool* created) {
    if (created) *created = false;
    XMLNodePtr node = GetObjectVal<XMLNodePtr>(name);
    if (node || !create) return node;
    node = CreateNode(GetName());
    // Comes before Add, since from then on other threads can find the node and ask for its parent.
    node->SetParent(this);
    // The loser gives up its own node and takes the winner's, and created stays false.
    if (!objects_.Get().Add(name, node)) {    // another thread was faster
        node->LeaveParent(this);
        return GetObjectVal<XMLNodePtr>(name);
    }
    if (created) *created = true;
    return node;
}

// ---- Handles ----

bool CoXMLNode::Show(std::string_view attribute, Slot& slot) {
    Hold hold(contentLock_);
    int at = attributes_.Find(attribute);
    if (at >= 0) attributes_[at].value.Attach(slot);
    return at >= 0;
}

void CoXMLNode::Hide(std::string_view attribute, Slot& slot) {
    Hold hold(contentLock_);
    int at = attributes_.Find(attribute);
    if (at >= 0) attributes_[at].value.Detach(slot);
}

void CoXMLNode::Changed(std::string_view name) {
    // A tree may be rooted at any level: a change in info below file below root is told to those
    // of all three.
    for (XMLNodePtr node(this); node; node = node->GetParent()) {
        std::vector<std::shared_ptr<Bindings>> trees;
        {
            Hold hold(node->childrenLock_);
            // Copied, so that each Bindings lives through the call below even if it is taken off
            // the node meanwhile.
            trees = node->trees_;
        }
        for (auto& tree : trees) tree->Changed(name);
    }
}

}    // namespace nolvaret::XMLParse
