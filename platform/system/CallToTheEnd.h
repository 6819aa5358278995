// For the second half of a change, which can't be left half done: what lacks memory is done again.
#pragma once
#include "platform/system/ComCall.h"
#include "platform/system/Thread.h"

namespace nolvaret {

template <class Body>
HRESULT CallToTheEnd(const Body& body) noexcept {
    HRESULT hr;
    while ((hr = ComCall(body)) == E_OUTOFMEMORY) SleepMillisecond();
    return hr;
}

}    // namespace nolvaret
