/*
 * Hands events from the threads of the filters to the owner through a bounded queue; the lock
 * keeps holdsAny_ set just while entries wait.
 */
#include "platform/filters/GraphEvents.h"

namespace nolvaret {

HRESULT GraphEvents::GetEventHandle(Event** event) {
    if (!event) return E_POINTER;
    *event = &holdsAny_;
    return S_OK;
}

HRESULT GraphEvents::GetEvent(int32_t* code, intptr_t* first, intptr_t* second, uint32_t timeoutMs) {
    if (!code || !first || !second) return E_POINTER;
    holdsAny_.Wait(timeoutMs);
    Hold hold(eventLock_);
    // Reached after a timeout, or when another reader took the last entry between the wait and the
    // lock.
    if (queue_.empty()) return E_ABORT;
    *code = queue_.front().code;
    *first = queue_.front().first;
    *second = queue_.front().second;
    queue_.pop_front();
    if (queue_.empty()) holdsAny_.Reset();
    return S_OK;
}

void GraphEvents::QueueEvent(int32_t code, intptr_t first, intptr_t second) {
    Hold hold(eventLock_);
    // Event 257 pushes out the first, even an unread EC_COMPLETE.
    if (queue_.size() == kMaxEvents) queue_.pop_front();
    queue_.push_back({code, first, second});
    holdsAny_.Set();
}

}    // namespace nolvaret
