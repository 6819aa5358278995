// Splits pixel and sample work over the cores.
#pragma once
#include <nolvaret/Results.h>

#include <atomic>
#include <cstdint>

namespace nolvaret {

namespace detail {
// partTime: what a part took the last time, in ns.
HRESULT ParallelFor(int parts, HRESULT (*job)(void* context, int part), void* context, std::atomic<int64_t>& partTime);
}    // namespace detail

// Runs job(0) to job(parts - 1), each once, in any order and on several threads, and returns when all have ended: S_OK,
// or the failure of the lowest part that failed. The caller takes parts itself, so a job may call ParallelFor again.
template <class Job>
HRESULT ParallelFor(int parts, Job&& job) {
    auto call = [](void* context, int part) -> HRESULT { return (*static_cast<Job*>(context))(part); };
    static std::atomic<int64_t> partTime{0};    // of this job, so that the next call shares long parts at once
    return detail::ParallelFor(parts, call, const_cast<void*>(static_cast<const void*>(&job)), partTime);
}

// How many threads ParallelFor can keep busy, the caller's included.
int ParallelThreads();

}    // namespace nolvaret
