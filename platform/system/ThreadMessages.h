// The message queue that a client's thread may open (nolvaret/MessageQueue.h), from the engine's side.
#pragma once
#include <deque>
#include <functional>
#include <memory>

#include "platform/system/Lock.h"

namespace nolvaret {

class ThreadMessages {
public:
    // Runs once, on the queue's thread and with no lock held: at a dispatch, or with `isClosing` when none will come.
    using Message = std::function<void(bool isClosing)>;

    ThreadMessages();    // throws std::system_error
    ~ThreadMessages() { Close(); }

    static std::shared_ptr<ThreadMessages> OfThisThread();    // null when it has none

    // ---- Any thread ----
    bool Post(Message message);    // false once the queue is closed
    bool IsClosed();

    // ---- The queue's thread ----
    int Descriptor() const { return descriptor_; }
    bool Dispatch(uint32_t waitMs);    // those that wait now, not what they post; false when there were none
    void Close();

private:
    Message Take();

    const int descriptor_;    // readable while there are messages
    Lock lock_;
    std::deque<Message> messages_ GUARDED_BY(lock_);
    bool isClosed_ GUARDED_BY(lock_) = false;
};

}    // namespace nolvaret
