/*
 * Holds checksum records sorted by start time, those from the file apart from those of this run,
 * and moves them to and from disk. InsertOrCheck looks in the file's records first and adds to the
 * run's own only if neither has an answer. Save merges both and leaves the bytes with
 * UnwrittenFiles, whose thread writes them. Load asks there before it reads the file, so a list
 * can be had again before it has reached the disk.
 */
#include "output/ZCSDeque.h"

#include <algorithm>
#include <condition_variable>
#include <cstddef>
#include <cstring>
#include <map>
#include <memory>
#include <utility>
#include <vector>

#include "platform/system/File.h"
#include "platform/system/Lock.h"
#include "platform/system/WorkPool.h"

namespace nolvaret {
namespace {

// What is to be written, by path. A disk may take longer than a frame does, and a run may need a list again before it
// has arrived there.
class UnwrittenFiles {
public:
    using Content = std::shared_ptr<const std::string>;

    static UnwrittenFiles& Get() {
        static UnwrittenFiles& files = *new UnwrittenFiles;    // the pool's threads may outlive main
        return files;
    }

    void Put(const std::string& path, std::string content) {
        Hold hold(lock_);
        // An entry means that a Write for this path is queued or running. It will notice the new
        // content by itself, so a second one would only compete for the same file.
        const bool isBeingWritten = contents_.contains(path);
        contents_[path] = std::make_shared<const std::string>(std::move(content));
        if (!isBeingWritten) QueueWork([this, path] { Write(path); });
    }

    Content Find(const std::string& path) {
        Hold hold(lock_);
        const auto found = contents_.find(path);
        return found == contents_.end() ? nullptr : found->second;
    }

    void AwaitWritten(const std::string& path, std::chrono::steady_clock::time_point end) {
        Hold hold(lock_);
        // The entry stays until its newest content has been dealt with. Waiters for all paths
        // share one condition, so each looks again for its own.
        while (contents_.contains(path))
            if (written_.wait_until(hold, end) == std::cv_status::timeout) return;
    }

private:
    // One thread for each path, so that a disk that doesn't answer holds up no other.
    void Write(const std::string& path) {
        for (;;) {
            // Holding the content here keeps its address in use, so the comparison below can't
            // mistake a newer one for it. The file is written without the lock, and Put and Find
            // don't wait for the disk.
            const Content content = Find(path);
            // A failure leaves the old file, and the next run records these frames again.
            ReplaceFile(path, *content);
            Hold hold(lock_);
            // Put has replaced the content during the write, so the newer one is written as well.
            // If there were several, only the last of them is.
            if (contents_[path] != content) continue;
            contents_.erase(path);
            return written_.notify_all();
        }
    }

    Lock lock_;
    std::condition_variable_any written_;
    std::map<std::string, Content> contents_ GUARDED_BY(lock_);
};

bool StartsBefore(const FrameCS& a, const FrameCS& b) { return a.time.rtStartTime < b.time.rtStartTime; }

int CountDifferences(const FrameCS& a, const FrameCS& b) {
    const uint64_t differences = a.checksum ^ b.checksum;
    // 0 if both halves agree, 1 if only the sound or only the picture differs, 2 if both do.
    return (differences >> 32 != 0) + ((differences & UINT32_MAX) != 0);
}

}    // namespace

// The records must be sorted by start. If several are equally alike the first one wins, and
// without one of that start the result is null. The pointer holds until the deque is changed.
const FrameCS* ZCSDeque::FindMostAlike(const Records& records, const FrameCS& record) {
    const auto [first, last] = std::equal_range(records.begin(), records.end(), record, StartsBefore);
    const auto found = std::min_element(first, last, [&](const FrameCS& a, const FrameCS& b) {
        return CountDifferences(a, record) < CountDifferences(b, record);
    });
    return found == last ? nullptr : &*found;
}

const FrameCS* ZCSDeque::InsertOrCheck(const FrameCS& record) {
    // Returned even if the checksums differ, as the caller does the comparison.
    if (const FrameCS* earlier = FindMostAlike(earlier_, record)) return earlier;
    const FrameCS* own = FindMostAlike(added_, record);
    if (own && own->checksum == record.checksum) return own;
    // A film and its break may both have a frame at 0 with different checksums; both are kept, in
    // the order in which they came.
    added_.insert(std::upper_bound(added_.begin(), added_.end(), record, StartsBefore), record);
    hasNew_ = true;
    return nullptr;
}

int32_t ZCSDeque::Load(const std::string& path) {
    std::string read;
    const UnwrittenFiles::Content unwritten = UnwrittenFiles::Get().Find(path);
    // Without a file earlier_ stays as it was.
    if (!unwritten && FAILED(ReadFile(path, read))) return -1;
    const std::string& bytes = unwritten ? *unwritten : read;

    // An incomplete record at the end is ignored: 200 bytes give 3 records of 64 bytes, and 8 are
    // left over.
    earlier_.resize(bytes.size() / sizeof(FrameCS));
    const char* next = bytes.data();
    for (FrameCS& record : earlier_) {
        std::memcpy(&record, next, sizeof record);
        next += sizeof record;
    }
    // A foreign file may be in any order.
    if (!std::is_sorted(earlier_.begin(), earlier_.end(), StartsBefore))
        std::stable_sort(earlier_.begin(), earlier_.end(), StartsBefore);
    // In sorted order, not starting before the next one means the same start. Records that share a
    // start but not a checksum both stay.
    auto isSame = [](const FrameCS& a, const FrameCS& b) { return !StartsBefore(a, b) && a.checksum == b.checksum; };
    earlier_.erase(std::unique(earlier_.begin(), earlier_.end(), isSame), earlier_.end());
    return static_cast<int32_t>(earlier_.size());
}

bool ZCSDeque::Save(const std::string& path) {
    // The flag tells of records added since the last handover, not since the last finished write.
    if (!std::exchange(hasNew_, false)) return false;
    constexpr size_t kTimeBytes = offsetof(Z_TIME, eFFlags) + sizeof(Z_TIME::eFFlags);    // the padding stays 0
    std::vector<FrameCS> records(earlier_.size() + added_.size());
    // Both inputs are sorted, so the result is too, and at equal starts the file's own records
    // come first. added_ isn't emptied, so a later save contains everything again.
    std::merge(earlier_.begin(), earlier_.end(), added_.begin(), added_.end(), records.begin(), StartsBefore);
    std::string bytes(records.size() * sizeof(FrameCS), 0);
    char* next = bytes.data();
    for (const FrameCS& record : records) {
        std::memcpy(next, &record, sizeof record);
        std::memset(next + kTimeBytes, 0, sizeof(Z_TIME) - kTimeBytes);
        next += sizeof record;
    }
    UnwrittenFiles::Get().Put(path, std::move(bytes));
    return true;
}

void ZCSDeque::WaitSaved(const std::string& path, std::chrono::steady_clock::time_point end) {
    UnwrittenFiles::Get().AwaitWritten(path, end);
}

}    // namespace nolvaret
