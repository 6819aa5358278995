// Which processes still use an object.
#pragma once
#include <map>
#include <memory>

#include "foundation/SimpleThread.h"
#include "platform/system/Lock.h"
#include "platform/system/Waitable.h"

namespace nolvaret {

// A process that ends without saying goodbye is taken out within 200 ms.
class ExternalClients {
public:
    ExternalClients() = default;
    ~ExternalClients();

    HRESULT Attach(uint32_t process);    // S_FALSE: it was attached already, and now once more
    HRESULT Detach(uint32_t process);
    // S_OK while a process is attached. `noClients`: a descriptor of ours, readable while none is.
    HRESULT Check(int32_t* noClients);

private:
    struct Client {
        std::unique_ptr<ProcessEnd> end;    // empty: it had ended before
        int count = 1;
    };
    void Watch(ThreadControl& thread);
    bool DropEnded() REQUIRES(lock_);    // true while a client is left
    void UpdateEvent() REQUIRES(lock_);

    Lock lock_;
    std::map<uint32_t, Client> clients_ GUARDED_BY(lock_);
    int noClients_ GUARDED_BY(lock_) = -1;    // an eventfd, made when asked for
    bool watched_ GUARDED_BY(lock_) = false;
    CSimpleThread<ExternalClients> thread_;
};

}    // namespace nolvaret
