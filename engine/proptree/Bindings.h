// Which handles show which attributes of a tree. Only PropertyTree, the handles and the nodes use this.
#pragma once
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "foundation/AutoObj.h"
#include "platform/system/Lock.h"
#include "proptree/Node.h"
#include "proptree/Slot.h"

namespace nolvaret {

// What the handles of an option have in common, in all objects.
struct BoundPath {
    BoundPath(std::string_view path, std::string_view absentText);
    static std::shared_ptr<const BoundPath> Get(const std::string& path, std::string_view absentText);

    const std::string path;
    const std::string absentText;
    std::string_view attribute;    // the last name in the path
    uint64_t names = 0;            // a bit for each name in the path: most changes are seen to be none of ours
};

// A handle's place in the tree.
struct Binding {
    Slot& slot;
    const std::shared_ptr<const BoundPath> path;
    XMLParse::XMLNodePtr node;    // whose attribute shows the slot; under the lock of the Bindings
};

// Lock order: the lock here > the locks of nodes.
class Bindings {
public:
    XMLParse::XMLNodePtr Root() const { return root_.Get(); }
    // `self` owns this: nodes that tell of changes hold it meanwhile. No root: all handles show what they show without.
    void SetRoot(XMLParse::XMLNodePtr root, const std::shared_ptr<Bindings>& self);

    Binding* Add(std::unique_ptr<Binding> binding);
    void Remove(Binding* binding);

    void Changed(std::string_view name);    // as CoXMLNode::Changed
    void Restore(Binding* binding);         // what its slot should show

private:
    // Looks the path up again. All nodes that we touched go to `left`, which ends after the lock: the last reference to
    // a node may end objects that have handles in this tree.
    void Follow(Binding& binding, std::vector<XMLParse::XMLNodePtr>& left) REQUIRES(lock_);

    CAutoObj<XMLParse::CoXMLNode> root_;
    Lock lock_;
    std::vector<std::unique_ptr<Binding>> bindings_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
