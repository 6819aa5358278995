/*
 * Ties a handle's slot to a path in a property tree, and reads or writes the tree by that path
 * where the slot alone is not enough. Bind must come before Declare, which uses the binding
 * unchecked; on an unbound handle SetThroughTree does nothing and GetText returns an empty text.
 */
#include "proptree/Option.h"

#include "proptree/Bindings.h"

namespace nolvaret {

void BoundSlot::Bind(PropertyTree& tree, std::string_view node, std::string_view path,
                     const XMLParse::AttributeValue& absent) {
    Unbind();
    slot_.type = absent.type;
    slot_.absent = absent.bits;
    slot_.ShowAbsent();
    std::string fullPath(node);
    if (!node.empty()) fullPath += "::";
    fullPath += path;
    // Both at the end: what failed before has left nothing to unbind.
    binding_ =
        tree.bindings_->Add(std::make_unique<Binding>(Binding{slot_, BoundPath::Get(fullPath, absent.text), {}}));
    bindings_ = tree.bindings_;
}

void BoundSlot::Unbind() {
    if (bindings_) bindings_->Remove(binding_);
    bindings_ = nullptr;
    binding_ = nullptr;
}

void BoundSlot::Declare(const XMLParse::AttributeValue& value) {
    SetNodeAttribute(bindings_->Root(), binding_->path->path, value, true, true);
}

void BoundSlot::SetThroughTree(const XMLParse::AttributeValue& value) {
    if (!bindings_) return;
    // A numeric Set has stored its value in the slot already, so a write that the tree refuses has
    // to be followed by Restore.
    if (!SetNodeAttribute(bindings_->Root(), binding_->path->path, value, true)) bindings_->Restore(binding_);
}

std::string BoundSlot::GetText() const {
    if (!bindings_) return {};
    return GetNodeAttribute(bindings_->Root(), binding_->path->path, binding_->path->absentText);
}

}    // namespace nolvaret
