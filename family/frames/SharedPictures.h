// Picture buffers that another process maps too: the side that makes and lends them, and the side that borrows them.
#pragma once
#include <atomic>
#include <chrono>
#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "family/frames/Buffer.h"
#include "platform/link/SharedMemory.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// A buffer's descriptor crosses once; from then on both sides know it by its number, which is never used again.
struct PictureLoan {
    uint64_t number = 0;
    Descriptor memory;    // the first time only
};

// Any thread may call. A buffer is used again once its last reference here has gone and every loan has come back.
class PictureLender : public std::enable_shared_from_this<PictureLender> {
public:
    ComPtr<Buffer> Make(int64_t size, int64_t spare);    // throws std::bad_alloc

    // Of the buffer that begins at the address, while the caller holds it; nothing when it isn't ours.
    std::optional<PictureLoan> Lend(const uint8_t* data);
    void TakeBack(uint64_t number);
    int64_t LentBytes();
    void GiveUpLent();    // and most of the idle ones
    // The numbers that the borrower is to forget: given up, or idle for too long.
    std::vector<uint64_t> TakeDropped();

private:
    struct Block {
        std::shared_ptr<SharedMemory> memory;
        Descriptor unsent;
        bool isHeld = true;    // by a Buffer of this process
        int64_t loans = 0;
        std::chrono::steady_clock::time_point idleSince{};
    };
    using Blocks = std::map<uint64_t, Block>;

    uint64_t TakeIdleOrNew(size_t bytes) REQUIRES(lock_);
    void Release(uint64_t number);
    void NoteIfIdle(Blocks::iterator block) REQUIRES(lock_);
    Blocks::iterator Drop(Blocks::iterator block) REQUIRES(lock_);
    void DropIdle(size_t mostKept) REQUIRES(lock_);    // and those that have been idle for long

    Lock lock_;
    Blocks blocks_ GUARDED_BY(lock_);
    std::map<const uint8_t*, uint64_t> numbers_ GUARDED_BY(lock_);
    std::vector<uint64_t> idle_ GUARDED_BY(lock_);    // the oldest first
    std::vector<uint64_t> dropped_ GUARDED_BY(lock_);
    uint64_t lastNumber_ GUARDED_BY(lock_) = 0;
    int64_t lentBytes_ GUARDED_BY(lock_) = 0;
};

// One thread at a time; its buffers may be released on any, also after it has gone. No count lies in shared memory: a
// mad lender can spoil pixels and nothing else.
class PictureBorrower {
public:
    PictureBorrower() = default;
    ~PictureBorrower() {
        while (!mapped_.empty()) Forget(mapped_.begin()->first);
    }
    PictureBorrower(const PictureBorrower&) = delete;
    PictureBorrower& operator=(const PictureBorrower&) = delete;

    // Before the first loan: counts the borrowed bytes there, together with others.
    void CountIn(std::shared_ptr<std::atomic<int64_t>> borrowed) { borrowed_ = std::move(borrowed); }

    // Null when the loan is unknown, too small or not sealed, or when the lender piles up buffers here.
    ComPtr<Buffer> Borrow(const PictureLoan& loan, int64_t size, int64_t spare);
    std::vector<uint64_t> TakeReturns();    // one entry for each loan
    int64_t BorrowedBytes() const { return *borrowed_; }
    void Forget(uint64_t number);

private:
    struct Mapped {
        std::shared_ptr<SharedMemory> memory;
        int64_t loans = 0;    // of which the lender hasn't been told the return
    };
    struct Returns {
        Lock lock;
        std::vector<uint64_t> numbers GUARDED_BY(lock);
    };
    bool Map(const PictureLoan& loan, int64_t bytes);

    std::map<uint64_t, Mapped> mapped_;
    std::shared_ptr<std::atomic<int64_t>> borrowed_ = std::make_shared<std::atomic<int64_t>>(0);    // those with loans
    const std::shared_ptr<Returns> returns_ = std::make_shared<Returns>();
};

}    // namespace nolvaret
