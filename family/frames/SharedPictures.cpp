/*
 * Lends blocks of shared memory by number and maps them on the borrowing side. The lender's Make
 * puts a buffer over a block, Lend counts a loan of it and TakeBack ends one; a block without
 * buffer and loans is idle and may be used again. The borrower's Borrow puts buffers over its
 * mapping, and TakeReturns lists the numbers whose buffers are gone. The lender guards its state
 * with one lock, the borrower only its list of returns.
 */
#include "family/frames/SharedPictures.h"

#include <algorithm>
#include <new>
#include <utility>

#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

using Clock = std::chrono::steady_clock;

constexpr size_t kMostIdle = 32;
constexpr size_t kMostIdleAtRest = 4;    // for the next file, which may be opened only to wait
constexpr std::chrono::seconds kLongestIdle{3};

// Rounds up to the next step, and a full step gets one more: 65535 bytes give 65536, 65536 give
// 131072.
size_t BlockBytes(int64_t wanted) {
    constexpr size_t kStep = 64 << 10;    // pictures of nearly one size share blocks
    return (static_cast<size_t>(wanted) / kStep + 1) * kStep;
}

// Keeps the mapping, and calls `released` when the buffer goes.
template <class Released>
ComPtr<Buffer> BufferOver(const std::shared_ptr<SharedMemory>& memory, int64_t size, Released released) {
    std::shared_ptr<uint8_t> data(memory->Data(), [memory, released](uint8_t*) {
        ComCall([&] {    // without memory for the note the block stays lent
            released();
            return S_OK;
        });
    });
    return Buffer::Over(std::move(data), size);
}

}    // namespace

// ---- Lending ----

ComPtr<Buffer> PictureLender::Make(int64_t size, int64_t spare) {
    if (size < 0 || size > INT32_MAX) throw std::bad_alloc();
    // The lock must be free again before BufferOver: if that fails, the deleter may call Release
    // at once, which takes the lock itself.
    Hold hold(lock_);
    const uint64_t number = TakeIdleOrNew(BlockBytes(size + spare));
    const std::shared_ptr<SharedMemory> memory = blocks_.at(number).memory;
    hold.unlock();
    return BufferOver(memory, size, [self = shared_from_this(), number] { self->Release(number); });
}

uint64_t PictureLender::TakeIdleOrNew(size_t bytes) {
    // From the back, where the block that became idle last is; those at the front go on ageing
    // until DropIdle takes them.
    for (size_t i = idle_.size(); i-- > 0;) {
        const uint64_t number = idle_[i];
        Block& block = blocks_.at(number);
        if (block.memory->Size() != bytes) continue;
        block.isHeld = true;
        idle_.erase(idle_.begin() + static_cast<ptrdiff_t>(i));
        return number;
    }
    Block block;
    block.memory = SharedMemory::Make(bytes, &block.unsent);
    numbers_[block.memory->Data()] = ++lastNumber_;
    blocks_[lastNumber_] = std::move(block);
    return lastNumber_;
}

void PictureLender::Release(uint64_t number) {
    Hold hold(lock_);
    const auto block = blocks_.find(number);
    // Buffers keep the mapping alive themselves, so one may outlast its block's entry here.
    if (block == blocks_.end()) return;    // given up
    block->second.isHeld = false;
    NoteIfIdle(block);
}

std::optional<PictureLoan> PictureLender::Lend(const uint8_t* data) {
    Hold hold(lock_);
    // Only the first byte of a block is known. The caller must still hold the buffer, since a loan
    // doesn't take a block off the idle list.
    const auto found = numbers_.find(data);
    if (found == numbers_.end()) return std::nullopt;
    Block& block = blocks_.at(found->second);
    // Several loans of one block count its bytes once. What is needed to map it moves out with the
    // first loan; later ones rely on the number.
    if (block.loans++ == 0) lentBytes_ += static_cast<int64_t>(block.memory->Size());
    return PictureLoan{found->second, std::move(block.unsent)};
}

void PictureLender::TakeBack(uint64_t number) {
    Hold hold(lock_);
    const auto block = blocks_.find(number);
    // A number given up earlier is unknown here. Without the test for 0 the count could go wrong
    // and the block be listed as idle twice.
    if (block == blocks_.end() || block->second.loans == 0) return;
    if (--block->second.loans == 0) lentBytes_ -= static_cast<int64_t>(block->second.memory->Size());
    NoteIfIdle(block);
}

int64_t PictureLender::LentBytes() {
    Hold hold(lock_);
    return lentBytes_;
}

// Blocks join at the back under the lock, so idle_ stays sorted by idleSince, which DropIdle
// relies on.
void PictureLender::NoteIfIdle(Blocks::iterator block) {
    if (block->second.isHeld || block->second.loans > 0) return;
    block->second.idleSince = Clock::now();
    idle_.push_back(block->first);
}

// Leaves idle_ to the caller. The address has to go first, as it is read from the block.
PictureLender::Blocks::iterator PictureLender::Drop(Blocks::iterator block) {
    dropped_.push_back(block->first);
    numbers_.erase(block->second.memory->Data());
    return blocks_.erase(block);
}

void PictureLender::GiveUpLent() {
    Hold hold(lock_);
    // Lent blocks aren't in idle_, so no number is left there that DropIdle would fail to find.
    for (auto block = blocks_.begin(); block != blocks_.end();)
        block = block->second.loans > 0 ? Drop(block) : std::next(block);
    lentBytes_ = 0;
    DropIdle(kMostIdleAtRest);
}

void PictureLender::DropIdle(size_t mostKept) {
    const Clock::time_point oldest = Clock::now() - kLongestIdle;
    size_t count = 0;
    for (; count < idle_.size(); ++count) {
        const auto block = blocks_.find(idle_[count]);
        // Stops at the first block that is both within the limit and young enough; those behind it
        // are younger. With 34 idle and 32 to keep, two go whatever their age, then only those
        // idle for three seconds or more.
        if (idle_.size() - count <= mostKept && block->second.idleSince > oldest) break;
        Drop(block);
    }
    idle_.erase(idle_.begin(), idle_.begin() + static_cast<ptrdiff_t>(count));
}

std::vector<uint64_t> PictureLender::TakeDropped() {
    Hold hold(lock_);
    DropIdle(kMostIdle);
    return std::exchange(dropped_, {});
}

// ---- Borrowing ----

bool PictureBorrower::Map(const PictureLoan& loan, int64_t bytes) {
    // Mappings without loans stay for the next use of their number until Forget. 64 of them are
    // accepted; with 65 the new loan fails.
    const auto isIdle = [](const auto& entry) { return entry.second.loans == 0; };
    // The lender may hold some more itself, such as a picture that it repeats.
    if (size_t(std::count_if(mapped_.begin(), mapped_.end(), isIdle)) > 2 * kMostIdle) return false;
    // Rounds as the lender did, so both sides must use the same size and spare.
    const std::shared_ptr<SharedMemory> memory = SharedMemory::Map(loan.memory, BlockBytes(bytes));
    // A virtual machine may only find each page when it is read, which would hold up the first mix of such a picture.
    constexpr size_t kPage = 4096;
    for (size_t at = 0; memory && at < memory->Size(); at += kPage)
        static_cast<void>(*static_cast<const volatile uint8_t*>(memory->Data() + at));
    // A number that is mapped already makes the loan fail and keeps its old mapping.
    return memory && mapped_.emplace(loan.number, Mapped{memory}).second;
}

ComPtr<Buffer> PictureBorrower::Borrow(const PictureLoan& loan, int64_t size, int64_t spare) {
    if (loan.memory && !Map(loan, size + spare)) return nullptr;
    const auto found = mapped_.find(loan.number);
    if (found == mapped_.end() || found->second.memory->Size() < size_t(size + spare)) return nullptr;
    if (found->second.loans++ == 0) *borrowed_ += static_cast<int64_t>(found->second.memory->Size());
    // Runs wherever the last reference goes, so it only notes the number under the lock; mapped_
    // and the byte count, which have none, wait for TakeReturns.
    return BufferOver(found->second.memory, size, [returns = returns_, number = loan.number] {
        Hold hold(returns->lock);
        returns->numbers.push_back(number);
    });
}

std::vector<uint64_t> PictureBorrower::TakeReturns() {
    std::vector<uint64_t> numbers;
    {
        Hold hold(returns_->lock);
        numbers.swap(returns_->numbers);
    }
    // A number appears once for each buffer that went, so two loans of one block need two returns
    // before its bytes are subtracted. Forgotten numbers are skipped but still handed on.
    for (uint64_t number : numbers)
        if (const auto found = mapped_.find(number); found != mapped_.end() && --found->second.loans == 0)
            *borrowed_ -= static_cast<int64_t>(found->second.memory->Size());
    return numbers;
}

void PictureBorrower::Forget(uint64_t number) {
    const auto found = mapped_.find(number);
    if (found == mapped_.end()) return;
    // Subtracted now, because later returns won't find the entry any more.
    if (found->second.loans > 0) *borrowed_ -= static_cast<int64_t>(found->second.memory->Size());
    mapped_.erase(found);
}

}    // namespace nolvaret
