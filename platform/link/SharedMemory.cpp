/*
 * Makes sealed memory for two processes and maps what a peer has made. Make uses Map as well, so
 * both sides pass the same tests.
 */
#include "platform/link/SharedMemory.h"

#include <fcntl.h>
#include <linux/magic.h>
#include <sys/mman.h>
#include <sys/stat.h>
#include <sys/vfs.h>

#include <cerrno>
#include <new>

namespace nolvaret {
namespace {

// F_SEAL_SEAL closes the list: no further seal can be added later.
constexpr int kSeals = F_SEAL_SHRINK | F_SEAL_GROW | F_SEAL_SEAL;

}    // namespace

bool SharedMemory::IsForbidden() {
    if (Descriptor(memfd_create("nolvaret-picture", MFD_CLOEXEC | MFD_ALLOW_SEALING))) return false;
    // Other errors, such as too many open files, may pass and don't count.
    return errno == EPERM || errno == EACCES || errno == ENOSYS;
}

std::shared_ptr<SharedMemory> SharedMemory::Make(size_t size, Descriptor* forPeer) {
    Descriptor memory(memfd_create("nolvaret-picture", MFD_CLOEXEC | MFD_ALLOW_SEALING));
    // The size comes first, since F_SEAL_GROW would make ftruncate fail.
    const bool isMade = memory && ftruncate(memory.Get(), static_cast<off_t>(size)) == 0 &&
                        fcntl(memory.Get(), F_ADD_SEALS, kSeals) == 0;
    std::shared_ptr<SharedMemory> mapped = isMade ? Map(memory, size) : nullptr;
    if (!mapped) throw std::bad_alloc();
    *forPeer = std::move(memory);
    return mapped;
}

std::shared_ptr<SharedMemory> SharedMemory::Map(const Descriptor& memory, size_t mostBytes) {
    const int seals = fcntl(memory.Get(), F_GET_SEALS);
    // Checked before the size is read, so that it can't change between fstat and mmap.
    if (seals < 0 || (seals & kSeals) != kSeals) return nullptr;
    struct statfs system{};    // huge pages can be sealed too, and can run out under a reader
    if (fstatfs(memory.Get(), &system) != 0 || system.f_type != TMPFS_MAGIC) return nullptr;
    struct stat file{};
    if (fstat(memory.Get(), &file) != 0 || file.st_size <= 0 || size_t(file.st_size) > mostBytes) return nullptr;

    std::shared_ptr<SharedMemory> mapped(new SharedMemory);
    const auto size = static_cast<size_t>(file.st_size);
    void* data = mmap(nullptr, size, PROT_READ | PROT_WRITE, MAP_SHARED | MAP_POPULATE, memory.Get(), 0);
    // data_ is still null here, so the destructor unmaps nothing.
    if (data == MAP_FAILED) return nullptr;
    mapped->data_ = static_cast<uint8_t*>(data);
    mapped->size_ = size;
    return mapped;
}

SharedMemory::~SharedMemory() {
    if (data_) munmap(data_, size_);
}

}    // namespace nolvaret
