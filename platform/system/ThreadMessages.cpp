/*
 * Lets any thread hand functions to a thread that has opened a queue, which runs them when it
 * dispatches. Post stores a message and raises the count of an eventfd; Take removes one of each,
 * so a client can poll the descriptor in its own loop. Closing hands the remaining messages
 * `true`, and the lock is free whenever a message runs.
 */
#include "platform/system/ThreadMessages.h"

#include <nolvaret/MessageQueue.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <cerrno>
#include <climits>
#include <system_error>
#include <utility>

#include "platform/system/ComCall.h"

namespace nolvaret {
namespace {

// As a thread_local it closes the queue when its thread ends.
struct OwnQueue {
    ~OwnQueue() { Close(); }
    bool Close() {
        // Emptied first: a message that runs during Close already finds the thread without a
        // queue.
        const std::shared_ptr<ThreadMessages> closed = std::exchange(queue, nullptr);
        if (closed) closed->Close();
        return closed != nullptr;
    }
    std::shared_ptr<ThreadMessages> queue;
};
thread_local OwnQueue own;

}    // namespace

ThreadMessages::ThreadMessages() : descriptor_(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK | EFD_SEMAPHORE)) {
    if (descriptor_ < 0) throw std::system_error(errno, std::generic_category());
}

std::shared_ptr<ThreadMessages> ThreadMessages::OfThisThread() { return own.queue; }

bool ThreadMessages::Post(Message message) {
    Hold hold(lock_);
    if (isClosed_) return false;
    messages_.push_back(std::move(message));
    eventfd_write(descriptor_, 1);
    return true;
}

bool ThreadMessages::IsClosed() {
    Hold hold(lock_);
    return isClosed_;
}

ThreadMessages::Message ThreadMessages::Take() {
    Hold hold(lock_);
    // Also the way out after Close, which has emptied the deque and closed the descriptor.
    if (messages_.empty()) return {};
    eventfd_t one = 0;
    eventfd_read(descriptor_, &one);
    Message message = std::move(messages_.front());
    messages_.pop_front();
    return message;
}

bool ThreadMessages::Dispatch(uint32_t waitMs) {
    pollfd readable{descriptor_, POLLIN, 0};
    if (poll(&readable, 1, waitMs > INT_MAX ? -1 : static_cast<int>(waitMs)) <= 0) return false;
    size_t waiting = 0;
    {
        Hold hold(lock_);
        // Counted once, so that messages which keep posting others can't hold the thread here.
        waiting = messages_.size();
    }
    // One by one: a message may dispatch the others, or close the queue.
    for (size_t i = 0; i < waiting; ++i)
        if (const Message message = Take()) message(false);
    return waiting > 0;
}

void ThreadMessages::Close() {
    std::deque<Message> left;
    {
        Hold hold(lock_);
        if (std::exchange(isClosed_, true)) return;
        left.swap(messages_);
        // Under the lock, so that no Post writes to a descriptor number that is already someone
        // else's.
        close(descriptor_);
    }
    for (const Message& message : left) message(true);
}

}    // namespace nolvaret

using namespace nolvaret;

HRESULT MessageQueueOpen(int32_t* descriptor) {
    if (descriptor) *descriptor = -1;
    return ComCall([&] {
        const bool isNew = !own.queue;
        if (isNew) own.queue = std::make_shared<ThreadMessages>();
        if (descriptor) *descriptor = own.queue->Descriptor();
        return isNew ? S_OK : S_FALSE;
    });
}

HRESULT MessageQueueDispatch(uint32_t milliseconds) {
    return ComCall([&] {
        // This reference keeps the queue alive when a message closes it.
        const std::shared_ptr<ThreadMessages> queue = ThreadMessages::OfThisThread();
        if (!queue) return E_UNEXPECTED;
        return queue->Dispatch(milliseconds) ? S_OK : S_FALSE;
    });
}

HRESULT MessageQueueClose() {
    return ComCall([] { return own.Close() ? S_OK : S_FALSE; });
}
