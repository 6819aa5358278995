/*
 * Gives the time records of items their memory from one shared pool, which is made at the first
 * allocation and never destroyed. The pool resource does no locking itself, so both operators take
 * its lock first.
 */
#include "playlist/EntryTimes.h"

#include <memory_resource>

#include "platform/system/Lock.h"

namespace nolvaret {
namespace {

struct Pool {
    Lock lock;
    std::pmr::unsynchronized_pool_resource memory GUARDED_BY(lock){std::pmr::new_delete_resource()};
};

Pool& ThePool() {
    static Pool& pool = *new Pool;    // items may end after the process's own objects
    return pool;
}

}    // namespace

void* EntryTimes::operator new(size_t size, std::align_val_t alignment) {
    Pool& pool = ThePool();
    Hold hold(pool.lock);
    return pool.memory.allocate(size, static_cast<size_t>(alignment));
}

void EntryTimes::operator delete(void* memory, size_t size, std::align_val_t alignment) {
    Pool& pool = ThePool();
    Hold hold(pool.lock);
    // Size and alignment must be those of the allocation, since the pool finds the block's place
    // by them.
    pool.memory.deallocate(memory, size, static_cast<size_t>(alignment));
}

}    // namespace nolvaret
