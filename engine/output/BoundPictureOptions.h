// An object's options "crop", "mirror" and "rotate", read for every frame and parsed when they change.
#pragma once
#include "platform/system/Lock.h"
#include "proptree/OptionAccess.h"
#include "video/PictureOptions.h"

namespace nolvaret {

// Any thread may call: in a transition two items deliver at once.
class BoundPictureOptions {
public:
    explicit BoundPictureOptions(PropertyTree& tree) : tree_(tree) {
        using namespace picture_options;
        constexpr Option<std::string> kOptions[] = {kCrop, kMirror, kRotate, kScalingQuality};
        for (int i = 0; i < 4; ++i) texts_[i].Bind(tree, WithoutDeclaring(kOptions[i]), "object");
    }

    PictureOptions Get() {
        Hold hold(lock_);
        bool changed = false;
        for (int i = 0; i < 4; ++i) changed |= texts_[i].Changed(seen_[i]);
        if (changed) options_ = ReadPictureOptions(tree_.FindPropsNode("object"));
        return options_;
    }

    // Since the last Get.
    bool HaveChanged() {
        Hold hold(lock_);
        for (int i = 0; i < 4; ++i)
            if (uint64_t seen = seen_[i]; texts_[i].Changed(seen)) return true;
        return false;
    }

private:
    PropertyTree& tree_;
    Bound<std::string> texts_[4];
    Lock lock_;
    uint64_t seen_[4] GUARDED_BY(lock_) = {};
    PictureOptions options_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
