/*
 * Keeps one block of memory per thread, which grows to the largest size asked for and is freed
 * when the thread ends.
 */
#include "video/Scratch.h"

#include <cstdlib>
#include <memory>
#include <new>

namespace nolvaret {

uint8_t* ThreadScratch(size_t bytes) {
    struct Free {
        void operator()(uint8_t* block) const { std::free(block); }
    };
    thread_local std::unique_ptr<uint8_t, Free> block;
    thread_local size_t size = 0;
    if (size < bytes) {
        const size_t whole = (bytes + 4095) / 4096 * 4096;
        // Zero until the new block is there, so that after a failed allocation the next call tries
        // again.
        size = 0;
        block.reset();
        block.reset(static_cast<uint8_t*>(std::aligned_alloc(64, whole)));
        if (!block) throw std::bad_alloc();
        size = whole;
    }
    return block.get();
}

}    // namespace nolvaret
