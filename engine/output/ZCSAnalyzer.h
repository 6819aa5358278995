// The checksum store: with "cs.path", a run records the checksums of its frames and later runs are checked against
// them. The node "cs" counts what came of it.
#pragma once
#include <chrono>
#include <future>
#include <memory>
#include <set>
#include <string>
#include <vector>

#include "foundation/FrameInterfaces.h"
#include "foundation/OnDemand.h"
#include "output/LatestText.h"
#include "output/ZCSDeque.h"

namespace nolvaret {

// "/a/b.mp4" and its PAL frames: "/a/b.mp4.PAL_UYVY_720x576_25.00iT_4_348000_Hz__2_Ch__16-bit.cs". Empty for a URL.
std::string BuildCacheName(const std::string& path, const Z_AV_PROPS& format);

// Any thread may call. Files are read and written on the pool, so that no frame waits for their disk.
class ZCSAnalyzer {
public:
    explicit ZCSAnalyzer(PropertyTree& tree);
    ~ZCSAnalyzer() { Close(false); }

    // For each frame that leaves the object; null while a list is stopped, when only the path is looked at.
    void ChecksumStoreCheck(IZFFrame_I* frame);

    void Open();
    // Returns when all is written, or its disk takes too long. Frames aren't looked at until the next Open, which goes
    // on with a list that is kept.
    void Close(bool keepList);

private:
    struct Record {
        ZCSDeque list;
        int32_t loaded = -1;
    };

    void SetPath(std::string path) REQUIRES(lock_);
    void ChecksumStoreSave(bool keepList, std::chrono::milliseconds maxWait) REQUIRES(lock_);
    void BeginList(const Z_AV_PROPS& format) REQUIRES(lock_);
    bool CatchUp(std::chrono::milliseconds maxWait) REQUIRES(lock_);    // false: the list isn't loaded yet
    void Check(const FrameCS& frame) REQUIRES(lock_);
    void Count(std::string_view outcome);

    PropertyTree& tree_;
    LatestText wantedPath_;
    Bound<bool> reset_;

    Lock lock_;    // > the locks of the tree's nodes
    bool isClosed_ GUARDED_BY(lock_) = false;
    std::string path_ GUARDED_BY(lock_);
    std::shared_ptr<Record> record_ GUARDED_BY(lock_);    // of the thread that loads it, while `loading_` is valid
    std::future<void> loading_ GUARDED_BY(lock_);
    std::vector<FrameCS> unchecked_ GUARDED_BY(lock_);    // frames that have come meanwhile
    OnDemand<Z_AV_PROPS> format_ GUARDED_BY(lock_);       // of the list's frames
    std::set<std::string> saved_ GUARDED_BY(lock_);       // files that a close has to wait for
};

}    // namespace nolvaret
