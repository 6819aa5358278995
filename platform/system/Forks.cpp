/*
 * Has a handler set a flag in each forked child, so that Watch refuses there with Z_E_FORKED,
 * warning once; a registration that failed isn't tried again.
 */
#include "platform/system/Forks.h"

#include <pthread.h>

#include "platform/system/ErrorOutput.h"

namespace nolvaret {

HRESULT Forks::Watch() {
    static const int watches = pthread_atfork(nullptr, nullptr, [] { isCopy_ = true; });    // fails without memory
    if (!IsCopy()) return watches == 0 ? S_OK : E_OUTOFMEMORY;
    static std::atomic<bool> hasWarned{false};
    if (!hasWarned.exchange(true))
        PrintError(
            "nolvaret: this process was forked from one that has used the engine; start it as a program of its own\n");
    return Z_E_FORKED;
}

}    // namespace nolvaret
