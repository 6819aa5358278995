// The events of a graph, between its filters and its owner.
#pragma once
#include <deque>

#include "platform/filters/GraphInterfaces.h"
#include "platform/system/Waitable.h"

namespace nolvaret {

// Any thread may call. The owner need not read them: when the queue is full, the oldest event goes.
class GraphEvents : public IMediaEventEx {
public:
    static constexpr size_t kMaxEvents = 256;

    HRESULT GetEventHandle(Event** event) override;
    HRESULT GetEvent(int32_t* code, intptr_t* first, intptr_t* second, uint32_t timeoutMs) override;
    HRESULT FreeEventParams(int32_t, intptr_t, intptr_t) override { return S_OK; }    // none of ours owns anything

protected:
    ~GraphEvents() = default;

    void QueueEvent(int32_t code, intptr_t first, intptr_t second);

private:
    struct Queued {
        int32_t code;
        intptr_t first, second;
    };

    Lock eventLock_;
    std::deque<Queued> queue_ GUARDED_BY(eventLock_);
    Event holdsAny_{Event::Manual};    // changed under the lock
};

}    // namespace nolvaret
