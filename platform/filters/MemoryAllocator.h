// Samples whose buffers lie in one block of memory and are used again and again, so that streaming allocates nothing.
#pragma once
#include <nolvaret/ComPtr.h>

#include "platform/filters/FilterInterfaces.h"

namespace nolvaret {

// Also answers IMemAllocatorCallbackTemp and IMemAllocatorEx. Any thread may call, and release a sample; a sample that
// is out keeps its allocator alive. The block is aligned to 64 bytes at least, and no larger than 2 GB.
ComPtr<IMemAllocator> CreateMemoryAllocator();

}    // namespace nolvaret
