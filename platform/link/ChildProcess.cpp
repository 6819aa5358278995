/*
 * Starts a program as a child that shares one descriptor with its parent, and then watches it.
 * Start spawns the process and opens a process descriptor for it, on which the questions, Reap and
 * Kill depend, so it must succeed before they are used. DieWithParent works on the calling process
 * instead, and ties its life to that of its parent.
 */
#include "platform/link/ChildProcess.h"

#include <fcntl.h>
#include <poll.h>
#include <spawn.h>
#include <sys/prctl.h>
#include <sys/syscall.h>
#include <sys/wait.h>

#include <cerrno>
#include <csignal>
#include <cstdlib>

#include "platform/system/File.h"

namespace nolvaret {
namespace {

// Gives an errno.
int Spawn(pid_t* id, char* const* arguments, char* const* environment, int link) {
    posix_spawn_file_actions_t files;
    posix_spawn_file_actions_init(&files);
    int error = posix_spawn_file_actions_adddup2(&files, link, kParentLink);    // first: it may be one of the three
    for (int standard : {STDIN_FILENO, STDOUT_FILENO, STDERR_FILENO})
        if (!error) error = posix_spawn_file_actions_addopen(&files, standard, "/dev/null", O_RDWR, 0);
    // Closes all that lies above the link, so the child doesn't inherit the parent's other open
    // files.
    if (!error) error = posix_spawn_file_actions_addclosefrom_np(&files, kParentLink + 1);

    sigset_t all, none;
    sigfillset(&all);
    sigemptyset(&none);
    posix_spawnattr_t attributes;
    posix_spawnattr_init(&attributes);
    // The child gets a process group of its own, default signal handling and an empty mask, so
    // that signals blocked or ignored in the parent still work in it.
    posix_spawnattr_setflags(&attributes, POSIX_SPAWN_SETPGROUP | POSIX_SPAWN_SETSIGDEF | POSIX_SPAWN_SETSIGMASK);
    posix_spawnattr_setsigdefault(&attributes, &all);
    posix_spawnattr_setsigmask(&attributes, &none);

    if (!error) error = posix_spawn(id, arguments[0], &files, &attributes, arguments, environment);
    posix_spawnattr_destroy(&attributes);
    posix_spawn_file_actions_destroy(&files);
    return error;
}

// The parent's variables win: a default "A=1" is added only if A isn't set, and an empty value
// counts as set. The entries point into environ and defaults, which must outlive the list.
std::vector<char*> MakeEnvironment(const std::vector<std::string>& defaults) {
    std::vector<char*> entries;
    for (char** entry = environ; entry && *entry; ++entry) entries.push_back(*entry);
    for (const std::string& entry : defaults)
        if (!std::getenv(entry.substr(0, entry.find('=')).c_str())) entries.push_back(const_cast<char*>(entry.c_str()));
    entries.push_back(nullptr);
    return entries;
}

}    // namespace

HRESULT ChildProcess::Start(const std::string& path, const std::vector<std::string>& arguments, const Descriptor& link,
                            const std::vector<std::string>& defaults) {
    std::vector<char*> words{const_cast<char*>(path.c_str())};
    for (const std::string& argument : arguments) words.push_back(const_cast<char*>(argument.c_str()));
    words.push_back(nullptr);
    if (const int error = Spawn(&id_, words.data(), MakeEnvironment(defaults).data(), link.Get()))
        return ResultOfErrno(error);

    // A process number may be given to another process after the child is reaped; this descriptor
    // keeps meaning the child.
    handle_ = Descriptor(static_cast<int>(syscall(SYS_pidfd_open, id_, 0)));
    if (handle_) return S_OK;
    // Saved first, because kill and waitpid may change errno.
    const int error = errno;
    if (error != ESRCH) {    // we are out of descriptors; it is there, so the number is still its own
        kill(id_, SIGKILL);
        waitpid(id_, nullptr, 0);
    }
    return ResultOfErrno(error);
}

// The descriptor becomes readable when the process ends. The zero timeout makes this a glance, and
// the child stays to be reaped.
bool ChildProcess::HasEnded() const {
    pollfd end{handle_.Get(), POLLIN, 0};
    return poll(&end, 1, 0) == 1;
}

bool ChildProcess::Reap() const {
    siginfo_t how{};
    // An error counts as reaped, so asking again after success still gives true. Zero with no
    // si_pid means that the child is still running.
    const bool wasReaped = waitid(P_PIDFD, static_cast<id_t>(handle_.Get()), &how, WEXITED | WNOHANG) != 0;
    return wasReaped || how.si_pid != 0;
}

bool ChildProcess::IsStopped() const {
    // WNOWAIT leaves the stop to be reported again, so repeated questions get the same answer.
    siginfo_t how{};
    return waitid(P_PIDFD, static_cast<id_t>(handle_.Get()), &how, WSTOPPED | WNOHANG | WNOWAIT) == 0 &&
           how.si_pid != 0;
}

void ChildProcess::Kill() const { syscall(SYS_pidfd_send_signal, handle_.Get(), SIGKILL, nullptr, 0); }

// The order matters: a parent that died before prctl sends no signal, but getppid then no longer
// gives its number.
bool DieWithParent(pid_t parent) { return prctl(PR_SET_PDEATHSIG, SIGKILL) == 0 && getppid() == parent; }

}    // namespace nolvaret
