// Whether the system gives this process what it needs.
#pragma once
#include <sys/eventfd.h>

#include <cerrno>
#include <mutex>
#include <thread>
#include <vector>

#include "platform/link/Descriptor.h"
#include "platform/system/ComCall.h"
#include "platform/system/File.h"

namespace nolvaret {

// It refuses the threads or file descriptors that a film needs to open, or the memory for them. Asks by taking as many
// for a moment.
inline bool IsMachineShort() {
    constexpr int kOfOneFilm = 16;
    return FAILED(ComCall([] {
        std::mutex gate;
        std::vector<Descriptor> descriptors;
        std::vector<std::jthread> threads;
        const std::lock_guard hold(gate);    // until all are there
        for (int i = 0; i < kOfOneFilm; ++i) {
            threads.emplace_back([&gate] { const std::lock_guard wait(gate); });
            descriptors.emplace_back(eventfd(0, EFD_CLOEXEC));
            if (!descriptors.back() && ResultOfErrno(errno) == E_OUTOFMEMORY) return E_OUTOFMEMORY;
        }
        return S_OK;
    }));
}

}    // namespace nolvaret
