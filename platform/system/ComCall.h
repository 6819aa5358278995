// Turns exceptions into results: none leaves an interface method or ends a thread of ours.
#pragma once
#include <nolvaret/Results.h>

#include <new>

#include "platform/system/Forks.h"

namespace nolvaret {

template <class Body>
HRESULT ComCall(Body&& body) noexcept {
    if (Forks::IsCopy()) return Z_E_FORKED;
    try {
        return body();
    } catch (const std::bad_alloc&) {
        return E_OUTOFMEMORY;
    } catch (...) {
        return E_FAIL;
    }
}

}    // namespace nolvaret
