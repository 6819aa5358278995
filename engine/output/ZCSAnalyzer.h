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
    using Time = std::chrono::steady_clock::time_point;
    struct Record {
        Z_AV_PROPS format;
        ZCSDeque list;    // of the thread that loads it, while `loading` is valid
        int32_t loaded = -1;
        std::future<void> loading;
        std::vector<FrameCS> unchecked;    // frames that have come meanwhile
    };

    void SetPath(std::string path) REQUIRES(lock_);
    void SaveAll(Time end) REQUIRES(lock_);
    void ChecksumStoreSave(Record& record, Time end) REQUIRES(lock_);
    void TakeRecord(const Z_AV_PROPS& format) REQUIRES(lock_);
    bool CatchUp(Record& record, Time end) REQUIRES(lock_);    // false: the list isn't loaded yet
    void Check(Record& record, const FrameCS& frame) REQUIRES(lock_);
    void BeginCount() REQUIRES(lock_);
    void Count(std::string_view outcome);

    PropertyTree& tree_;
    LatestText wantedPath_;
    Bound<bool> reset_;

    Lock lock_;    // > the locks of the tree's nodes
    bool isClosed_ GUARDED_BY(lock_) = false;
    std::string path_ GUARDED_BY(lock_);
    // One for each format in this run, as a film and its breaks may differ. The last is that of the latest frame, and
    // the only one that counts.
    std::vector<std::shared_ptr<Record>> records_ GUARDED_BY(lock_);
    std::set<std::string> saved_ GUARDED_BY(lock_);    // files that a close has to wait for
};

}    // namespace nolvaret
