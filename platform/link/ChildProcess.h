// A program that we have started.
#pragma once
#include <nolvaret/Results.h>
#include <sys/types.h>

#include <string>
#include <vector>

#include "platform/link/Descriptor.h"

namespace nolvaret {

inline constexpr int kParentLink = 3;    // the descriptor under which a child finds its end of the link

// Known by a process descriptor, so that a number which the system has given out again is never hit, and the host
// program may ignore SIGCHLD or reap everything itself. Once it is started any thread may call.
class ChildProcess {
public:
    // The program gets a process group of its own, default signals, /dev/null for input and output, `link` as
    // kParentLink and no other descriptor. No shell and no search path are involved. It has our
    // environment, and those of `defaults` ("NAME=value") that we lack.
    HRESULT Start(const std::string& path, const std::vector<std::string>& arguments, const Descriptor& link,
                  const std::vector<std::string>& defaults = {});

    pid_t Id() const { return id_; }
    bool HasEnded() const;
    // True once no zombie is left. That is later than its end while a debugger or tracer is attached to it.
    bool Reap() const;
    bool IsStopped() const;    // by a signal
    void Kill() const;
    int EndDescriptor() const { return handle_.Get(); }    // readable once it has ended

private:
    pid_t id_ = 0;
    Descriptor handle_;
};

// For the child: the system kills it when the *thread* that started it ends. False: the parent has gone already.
bool DieWithParent(pid_t parent);

}    // namespace nolvaret
