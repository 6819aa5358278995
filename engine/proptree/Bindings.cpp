/*
 * Ties each handle's slot to the node that its path leads to, and looks the path up again when the
 * tree changes. Handles with the same path and absent text share one BoundPath, whose name bits
 * let Changed pass over most bindings. Add, Changed, Restore and a new root all end in Follow,
 * which moves the slot from the old node to the new one under the lock. Node references are
 * collected in a vector declared before the lock's holder, so they are released after it.
 */
#include "proptree/Bindings.h"

#include <algorithm>
#include <map>
#include <utility>

#include "platform/system/ComCall.h"

namespace nolvaret {

using XMLParse::PathSegment;
using XMLParse::XMLNodePtr;

namespace {

// Two names may share a bit, which costs a needless lookup but misses no change. An empty name has
// all bits and so matches every path.
uint64_t NameBit(std::string_view name) { return name.empty() ? ~uint64_t{0} : uint64_t{1} << HashName(name) % 64; }

}    // namespace

std::shared_ptr<const BoundPath> BoundPath::Get(const std::string& path, std::string_view absentText) {
    struct ByText {    // finds without a copy: the last handle goes also when there is no memory
        using is_transparent = void;
        using Texts = std::pair<std::string_view, std::string_view>;
        bool operator()(const Texts& a, const Texts& b) const { return a < b; }
    };
    struct Known {
        Lock lock;
        std::map<std::pair<std::string, std::string>, std::weak_ptr<const BoundPath>, ByText> paths GUARDED_BY(lock);
    };
    static Known& known = *new Known;    // outlives the last handle
    auto forget = [](const BoundPath* gone) {
        {
            Hold hold(known.lock);
            // The entry may belong to a newer object by now: another thread can have replaced the
            // expired one before we got the lock. Only an expired entry is erased.
            const auto at =
                known.paths.find(std::pair<std::string_view, std::string_view>(gone->path, gone->absentText));
            if (at != known.paths.end() && at->second.expired()) known.paths.erase(at);
        }
        delete gone;
    };
    // Made before the lock is taken, so also destroyed after it is released: if a shared one is
    // found, the deleter of this one takes the same lock.
    const std::shared_ptr<const BoundPath> fresh(new BoundPath(path, absentText), forget);
    Hold hold(known.lock);
    std::weak_ptr<const BoundPath>& place = known.paths[{fresh->path, fresh->absentText}];
    if (std::shared_ptr<const BoundPath> shared = place.lock()) return shared;
    place = fresh;
    return fresh;
}

BoundPath::BoundPath(std::string_view path, std::string_view absentText) : path(path), absentText(absentText) {
    PathSegment segment;
    // The views must point into the member, not into the parameter, whose text may end with the
    // call.
    std::string_view rest = this->path;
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
        // `self` must be the pointer that the old root was given, or there is nothing to erase
        // here.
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
        // Still the last one, as the lock has been held since it was added. The caller gets no
        // pointer with which to remove it.
        bindings_.pop_back();
        throw;
    }
    return added;
}

// The binding must come from Add and not have been removed yet: the search result is used
// unchecked.
void Bindings::Remove(Binding* binding) {
    std::unique_ptr<Binding> gone;
    Hold hold(lock_);
    auto at = std::find_if(bindings_.begin(), bindings_.end(), [&](auto& each) { return each.get() == binding; });
    gone = std::move(*at);
    bindings_.erase(at);
    if (gone->node) gone->node->Hide(gone->path->attribute, gone->slot);
}

void Bindings::Changed(std::string_view name) {
    std::vector<XMLNodePtr> left;
    Hold hold(lock_);
    for (auto& binding : bindings_)
        if (binding->path->names & NameBit(name)) Follow(*binding, left);
}

void Bindings::Restore(Binding* binding) {
    std::vector<XMLNodePtr> left;
    Hold hold(lock_);
    Follow(*binding, left);
}

void Bindings::Follow(Binding& binding, std::vector<XMLNodePtr>& left) {
    const BoundPath& path = *binding.path;
    // All memory first: a binding that was followed half-way would lead to nodes that have gone.
    const size_t needed = left.size() + 3 + size_t(std::count(path.path.begin(), path.path.end(), ':'));
    // Twice the need, so that many bindings in a row seldom allocate: a first path with two colons
    // needs 5 places and gets 10, enough for a second like it.
    if (left.capacity() < needed) left.reserve(2 * needed);
    XMLNodePtr node = Root();
    std::string_view rest = path.path;
    PathSegment segment;
    while (node && XMLParse::SplitPath(rest, &segment)) {
        left.push_back(node);
        node = node->FindChild(segment);
    }
    // A slot has a single link to the next one, so it must leave the old node's attribute before
    // another takes it.
    if (binding.node && binding.node != node) binding.node->Hide(path.attribute, binding.slot);
    const bool shows = node && node->Show(path.attribute, binding.slot);
    // A text slot that no node showed before is left alone, as nothing has changed for it.
    if (!shows && (binding.node || binding.slot.type != XMLParse::ValueType::Text)) binding.slot.ShowAbsent();
    left.push_back(std::exchange(binding.node, shows ? node : nullptr));
    left.push_back(std::move(node));
}

}    // namespace nolvaret
