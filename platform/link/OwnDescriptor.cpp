/*
 * Keeps a process-wide set of the numbers in use, so that a forked copy can replace them. The lock
 * is held across the fork, so the copy finds the set whole.
 */
#include "platform/link/OwnDescriptor.h"

#include <fcntl.h>
#include <pthread.h>

#include <set>

#include "platform/system/Lock.h"

namespace nolvaret {
namespace {

struct OwnNumbers {
    OwnNumbers() { pthread_atfork(BeginFork, EndFork, EndForkInCopy); }    // fails without memory

    static OwnNumbers& Get() {
        static OwnNumbers& all = *new OwnNumbers;    // some objects end after the statics
        return all;
    }
    static void BeginFork() NO_THREAD_SAFETY_ANALYSIS { Get().lock.lock(); }
    static void EndFork() NO_THREAD_SAFETY_ANALYSIS { Get().lock.unlock(); }
    static void EndForkInCopy() NO_THREAD_SAFETY_ANALYSIS {
        const Descriptor nothing(open("/dev/null", O_RDWR | O_CLOEXEC));
        // dup3 replaces the file in one step and keeps the number occupied.
        for (const int number : Get().numbers) nothing ? dup3(nothing.Get(), number, O_CLOEXEC) : close(number);
        EndFork();
    }

    Lock lock;
    std::set<int> numbers GUARDED_BY(lock);
};

}    // namespace

OwnDescriptor::OwnDescriptor(Descriptor descriptor) : descriptor_(std::move(descriptor)) {
    if (!descriptor_) return;
    OwnNumbers& all = OwnNumbers::Get();
    Hold hold(all.lock);
    all.numbers.insert(descriptor_.Get());
}

OwnDescriptor::~OwnDescriptor() {
    OwnNumbers& all = OwnNumbers::Get();
    Hold hold(all.lock);
    // Erased before the member closes the number; otherwise another thread could be given it and
    // lose its new entry here.
    all.numbers.erase(descriptor_.Get());
}

}    // namespace nolvaret
