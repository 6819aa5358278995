#include "proptree/Bindings.h"

#include <algorithm>
#include <utility>

#include "platform/system/ComCall.h"

namespace nolvaret {

using XMLParse::PathSegment;
using XMLParse::XMLNodePtr;

namespace {

uint64_t NameBit(std::string_view name) { return name.empty() ? ~uint64_t{0} : uint64_t{1} << HashName(name) % 64; }

}    // namespace

Binding::Binding(Slot& slot, std::string fullPath, std::string_view absentText)
    : slot(slot), path(std::move(fullPath)), absentText(absentText) {
    PathSegment segment;
    std::string_view rest = path;
    for (bool more = true; more;) {
        more = XMLParse::SplitPath(rest, &segment);
        names |= NameBit(segment.name);
    }
    attribute = segment.name;
}

void Bindings::SetRoot(XMLNodePtr root, const std::shared_ptr<Bindings>& self) {
    if (root) {
        Hold hold(root->childrenLock_);
        root->trees_.push_back(self);
    }
    if (XMLNodePtr old = root_.Exchange(std::move(root))) {
        Hold hold(old->childrenLock_);
        old->trees_.erase(std::find(old->trees_.begin(), old->trees_.end(), self));
    }
    // The tree's destructor has no use for a failure: what a handle still shows goes with the handle.
    ComCall([this] {
        Changed({});
        return S_OK;
    });
}

Binding* Bindings::Add(std::unique_ptr<Binding> binding) {
    std::vector<XMLNodePtr> left;
    Hold hold(lock_);
    Binding* added = bindings_.emplace_back(std::move(binding)).get();
    try {
        Follow(*added, left);
    } catch (...) {
        bindings_.pop_back();
        throw;
    }
    return added;
}

void Bindings::Remove(Binding* binding) {
    std::unique_ptr<Binding> gone;
    Hold hold(lock_);
    auto at = std::find_if(bindings_.begin(), bindings_.end(), [&](auto& each) { return each.get() == binding; });
    gone = std::move(*at);
    bindings_.erase(at);
    if (gone->node) gone->node->Hide(gone->attribute, gone->slot);
}

void Bindings::Changed(std::string_view name) {
    std::vector<XMLNodePtr> left;
    Hold hold(lock_);
    for (auto& binding : bindings_)
        if (binding->names & NameBit(name)) Follow(*binding, left);
}

void Bindings::Restore(Binding* binding) {
    std::vector<XMLNodePtr> left;
    Hold hold(lock_);
    Follow(*binding, left);
}

void Bindings::Follow(Binding& binding, std::vector<XMLNodePtr>& left) {
    // All memory first: a binding that was followed half-way would lead to nodes that have gone.
    const size_t needed = left.size() + 3 + size_t(std::count(binding.path.begin(), binding.path.end(), ':'));
    if (left.capacity() < needed) left.reserve(2 * needed);
    XMLNodePtr node = Root();
    std::string_view rest = binding.path;
    PathSegment segment;
    while (node && XMLParse::SplitPath(rest, &segment)) {
        left.push_back(node);
        node = node->FindChild(segment);
    }
    if (binding.node && binding.node != node) binding.node->Hide(binding.attribute, binding.slot);
    const bool shows = node && node->Show(binding.attribute, binding.slot);
    if (!shows && (binding.node || binding.slot.type != XMLParse::ValueType::Text)) binding.slot.ShowAbsent();
    left.push_back(std::exchange(binding.node, shows ? node : nullptr));
    left.push_back(std::move(node));
}

}    // namespace nolvaret
