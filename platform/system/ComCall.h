// Turns exceptions into results: none leaves an interface method or ends a thread of ours.
#pragma once
#include <nolvaret/Results.h>

#include "platform/system/Forks.h"

namespace nolvaret {

// What the exception that is being handled means to a client. E_OUTOFMEMORY also where the system gives no thread.
HRESULT ResultOfException() noexcept;

template <class Body>
HRESULT ComCall(Body&& body) noexcept {
    if (Forks::IsCopy()) return Z_E_FORKED;
    try {
        return body();
    } catch (...) {
        return ResultOfException();
    }
}

}    // namespace nolvaret
