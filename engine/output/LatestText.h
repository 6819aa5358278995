// A text option that is read for every frame.
#pragma once
#include <string>
#include <string_view>

#include "platform/system/Lock.h"
#include "proptree/Option.h"

namespace nolvaret {

// Copied out of the tree only when it changes. Any thread may call: in a transition two items deliver at once.
class LatestText {
public:
    void Bind(PropertyTree& tree, std::string_view path) {
        option_.Bind(tree, Undeclared<std::string>{path}, "object");
    }
    std::string Get() {
        Hold hold(lock_);
        if (option_.Changed(seen_)) text_ = option_.Get();
        return text_;
    }
    bool ChangedSinceGet() {
        Hold hold(lock_);
        uint64_t seen = seen_;
        return option_.Changed(seen);
    }

private:
    Bound<std::string> option_;
    Lock lock_;
    uint64_t seen_ GUARDED_BY(lock_) = 0;
    std::string text_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
