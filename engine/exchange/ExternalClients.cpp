/*
 * Keeps count of the processes that use an object and signals through an eventfd when none is
 * left. Attach and Detach change the table; processes that end on their own are dropped by a
 * thread that runs while there are clients, or by a direct Check. The event is matched to the
 * table under the same lock that guards it.
 */
#include "exchange/ExternalClients.h"

#include <sys/eventfd.h>
#include <unistd.h>

#include <system_error>
#include <utility>

namespace nolvaret {

ExternalClients::~ExternalClients() {
    // The thread has to be gone before the descriptor closes, since Watch writes to it through
    // UpdateEvent.
    thread_.Stop();
    if (noClients_ >= 0) close(noClients_);
}

HRESULT ExternalClients::Attach(uint32_t process) {
    std::unique_ptr<ProcessEnd> end;
    try {
        end = std::make_unique<ProcessEnd>(static_cast<pid_t>(process));
    } catch (const std::system_error&) {
        // It has ended; the next check takes it out.
    }
    bool startWatch;
    bool added;
    {
        Hold hold(lock_);
        // A process stays one entry however often it attaches: three calls leave a count of 3, and
        // the third Detach removes it.
        auto [client, isNew] = clients_.try_emplace(process);
        added = isNew;
        if (added)
            client->second.end = std::move(end);
        else
            ++client->second.count;
        startWatch = !std::exchange(watched_, true);
        UpdateEvent();
    }
    if (startWatch) {
        if (HRESULT hr = thread_.Start("clients", this, &ExternalClients::Watch); FAILED(hr)) {
            Hold hold(lock_);
            watched_ = false;    // checks still find those that ended
        }
    }
    return added ? S_OK : S_FALSE;
}

HRESULT ExternalClients::Detach(uint32_t process) {
    Hold hold(lock_);
    auto client = clients_.find(process);
    if (client == clients_.end()) return Z_E_NOT_FOUND;
    if (--client->second.count < 1) clients_.erase(client);
    UpdateEvent();
    return S_OK;
}

HRESULT ExternalClients::Check(int32_t* noClients) {
    Hold hold(lock_);
    bool hasClients = DropEnded();
    if (noClients) {
        if (noClients_ < 0) noClients_ = eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK);
        *noClients = noClients_;
    }
    UpdateEvent();
    return hasClients ? S_OK : S_FALSE;
}

bool ExternalClients::DropEnded() {
    std::erase_if(clients_, [](auto& entry) {
        Waitable* end = entry.second.end.get();
        return !end || WaitAny({&end, 1}, 0) == 0;
    });
    return !clients_.empty();
}

void ExternalClients::UpdateEvent() {
    if (noClients_ < 0) return;
    eventfd_t value;
    // An eventfd is readable while its counter is above 0. Repeated writes only add to it, and one
    // read takes it back to 0.
    if (clients_.empty())
        eventfd_write(noClients_, 1);
    else
        eventfd_read(noClients_, &value);    // fails when it is reset already
}

void ExternalClients::Watch(ThreadControl& thread) {
    while (thread.Sleep(200 * kMillisecond)) {
        Hold hold(lock_);
        bool hasClients = DropEnded();
        UpdateEvent();
        if (hasClients) continue;
        // Cleared under the same hold as the look at the table, so an Attach is either seen above
        // or finds the flag down and starts a thread.
        watched_ = false;    // the next client starts another
        return;
    }
}

}    // namespace nolvaret
