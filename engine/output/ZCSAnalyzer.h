// The checksum store: with "cs.path", a run records the checksums of its frames and later runs are checked against
// them. The node "cs" counts what came of it.
#pragma once
#include <optional>
#include <set>
#include <string>

#include "foundation/FrameInterfaces.h"
#include "foundation/OnDemand.h"
#include "output/LatestText.h"
#include "output/ZCSDeque.h"

namespace nolvaret {

// "/a/b.mp4" and its PAL frames: "/a/b.mp4.PAL_UYVY_720x576_25.00iT_4_348000_Hz__2_Ch__16-bit.cs". Empty for a URL.
std::string BuildCacheName(const std::string& path, const Z_AV_PROPS& format);

// Any thread may call. Files are written with no lock held, and never by the thread that brings a frame.
class ZCSAnalyzer {
public:
    explicit ZCSAnalyzer(PropertyTree& tree);
    ~ZCSAnalyzer() { Close(false); }

    // For each frame that leaves the object; null while a list is stopped, when only the path is looked at.
    void ChecksumStoreCheck(IZFFrame_I* frame);

    void Open();
    // Returns when all is written. Frames aren't looked at until the next Open, which goes on with a list that is kept.
    void Close(bool keepList);

private:
    void SetPath(std::string path) REQUIRES(lock_);
    void ChecksumStoreSave(bool keepList) REQUIRES(lock_);
    void BeginList(const Z_AV_PROPS& format) REQUIRES(lock_);
    void Count(std::string_view outcome);

    PropertyTree& tree_;
    LatestText wantedPath_;
    Bound<bool> reset_;

    Lock lock_;    // > the locks of the tree's nodes
    bool isClosed_ GUARDED_BY(lock_) = false;
    std::string path_ GUARDED_BY(lock_);
    std::optional<ZCSDeque> list_ GUARDED_BY(lock_);
    OnDemand<Z_AV_PROPS> format_ GUARDED_BY(lock_);    // of the list's frames
    std::set<std::string> saved_ GUARDED_BY(lock_);    // files that a close has to wait for
};

}    // namespace nolvaret
