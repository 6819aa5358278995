#include "platform/link/UserFolder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <sys/un.h>

#include <atomic>
#include <cerrno>
#include <cinttypes>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>

#include "platform/system/ErrorOutput.h"
#include "platform/system/File.h"
#include "platform/system/Thread.h"

namespace nolvaret {
namespace {

constexpr char kLock[] = ".lock", kSocket[] = ".socket";
constexpr mode_t kKept = S_ISVTX | 0600;    // what clears old files from /tmp leaves these alone
constexpr int kTries = 3;                   // another program may just be clearing a dead one's name away

// A service and its operator's shell have other variables, homes and settings. Nothing but the user may decide.
std::string FolderPath() {
    const char* own = std::getenv("NOLVARET_RUNNING");
    return own && *own ? own : "/tmp/nolvaret-" + std::to_string(geteuid());
}

// Through the descriptor: it is the folder that was checked, and a socket's path has only 107 bytes.
std::string PathOf(const Descriptor& folder) { return "/proc/self/fd/" + std::to_string(folder.Get()) + "/"; }

template <class Attach>
Descriptor MakeSocket(const Descriptor& folder, const std::string& entry, Attach attach) {
    sockaddr_un address{};
    address.sun_family = AF_UNIX;
    (PathOf(folder) + entry + kSocket).copy(address.sun_path, sizeof address.sun_path - 1);
    Descriptor made(socket(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
    if (!made || attach(made.Get(), reinterpret_cast<const sockaddr*>(&address), sizeof address) != 0) return {};
    return made;
}

// None of its threads runs any code again. Until each has left the system, as when a disk doesn't answer it, the
// process keeps its locks and sockets.
bool IsKilled(pid_t process) {
    constexpr uint64_t kEnds = 0x4 | 0x400;    // PF_EXITING, PF_SIGNALED
    constexpr uint64_t kSigkill = 1 << (SIGKILL - 1);
    std::error_code failed;
    std::filesystem::directory_iterator thread("/proc/" + std::to_string(process) + "/task", failed), end;
    if (failed) return false;
    for (; thread != end; thread.increment(failed)) {
        std::string text;
        std::getline(std::ifstream(thread->path() / "stat"), text);
        if (text.empty()) continue;                                     // it has just ended
        std::istringstream fields(text.substr(text.rfind(')') + 1));    // from the third one on
        std::string state, other;
        uint64_t flags = 0, pending = 0;
        fields >> state;
        for (int i = 4; i < 9; ++i) fields >> other;
        fields >> flags;
        for (int i = 10; i < 31; ++i) fields >> other;
        fields >> pending;
        if (state != "Z" && state != "X" && !(flags & kEnds) && !(pending & kSigkill)) return false;
    }
    return true;
}

}    // namespace

NameClaim::NameClaim(Descriptor folder, std::string entry, Descriptor lock)
    : folder_(std::move(folder)), entry_(std::move(entry)), lock_(std::move(lock)) {}

NameClaim::~NameClaim() {
    for (const char* kind : {kSocket, kLock}) unlinkat(folder_.Get(), (entry_ + kind).c_str(), 0);
}

Descriptor NameClaim::Listen() {
    unlinkat(folder_.Get(), (entry_ + kSocket).c_str(), 0);
    Descriptor listener = MakeSocket(folder_, entry_, bind);
    if (!listener || listen(listener.Get(), SOMAXCONN) != 0) return {};
    fchmodat(folder_.Get(), (entry_ + kSocket).c_str(), kKept, 0);
    return listener;
}

UserFolder::UserFolder(Missing missing) {
    const std::string path = FolderPath();
    if (missing == kMake) mkdir(path.c_str(), 0700);    // a failure shows in the opening
    Descriptor folder(open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
    const bool isMissing = !folder && errno == ENOENT;
    struct stat found{};
    if (folder && fstat(folder.Get(), &found) == 0 && found.st_uid == geteuid() && (found.st_mode & 0077) == 0)
        folder_ = std::move(folder);
    static std::atomic<bool> hasWarned{false};
    if (!folder_ && missing == kMake && !hasWarned.exchange(true))
        PrintError("nolvaret: %s %s: other programs can't play lists by name\n", path.c_str(),
                   isMissing ? "can't be made" : "isn't a folder of this user alone");
}

std::string UserFolder::EntryOf(std::string_view name) {
    uint64_t hash = 0xCBF29CE484222325;    // FNV-1a: the same in every build
    for (const char c : name) hash = (hash ^ static_cast<uint8_t>(c)) * 0x100000001B3;
    char text[17];
    std::snprintf(text, sizeof text, "%016" PRIx64, hash);
    return text;
}

HRESULT UserFolder::Claim(const std::string& entry, std::unique_ptr<NameClaim>* claim) const {
    if (!folder_) return E_ACCESSDENIED;
    for (int triesLeft = kTries;;) {
        Descriptor lock(
            openat(folder_.Get(), (entry + kLock).c_str(), O_RDWR | O_CREAT | O_NOFOLLOW | O_CLOEXEC, 0600));
        if (!lock) return ResultOfErrno(errno);
        if (flock(lock.Get(), LOCK_EX | LOCK_NB) != 0) {
            if (errno != EWOULDBLOCK) return E_FAIL;
            if (--triesLeft <= 0 && !TakeFromKilled(entry)) return Z_E_EXISTS;
            SleepMillisecond();
            continue;
        }
        struct stat file{};
        if (fstat(lock.Get(), &file) != 0) return ResultOfErrno(errno);
        if (file.st_nlink == 0) continue;    // its owner removed it just now
        fchmod(lock.Get(), kKept);
        Descriptor folder(fcntl(folder_.Get(), F_DUPFD_CLOEXEC, 0));
        if (!folder) return ResultOfErrno(errno);
        *claim = std::make_unique<NameClaim>(std::move(folder), entry, std::move(lock));
        return S_OK;
    }
}

// Removes its files. Only one program does that at a time, or it might remove those of the next owner.
bool UserFolder::TakeFromKilled(const std::string& entry) const {
    if (flock(folder_.Get(), LOCK_EX | LOCK_NB) != 0) return false;
    ucred owner{};
    socklen_t size = sizeof owner;
    const Descriptor socket = MakeSocket(folder_, entry, connect);
    const bool isKilled =
        socket && getsockopt(socket.Get(), SOL_SOCKET, SO_PEERCRED, &owner, &size) == 0 && IsKilled(owner.pid);
    if (isKilled)    // the lock last: the next owner may come at once
        for (const char* kind : {kSocket, kLock}) unlinkat(folder_.Get(), (entry + kind).c_str(), 0);
    flock(folder_.Get(), LOCK_UN);
    return isKilled;
}

std::vector<std::string> UserFolder::ListEntries() const {
    std::vector<std::string> entries;
    if (!folder_) return entries;
    std::error_code failed;
    for (std::filesystem::directory_iterator file(PathOf(folder_), failed), end; file != end; file.increment(failed))
        if (file->path().extension() == kSocket) entries.push_back(file->path().stem());
    return entries;
}

Descriptor UserFolder::Connect(const std::string& entry) const {
    if (!folder_) return {};
    Descriptor socket = MakeSocket(folder_, entry, connect);
    if (socket || errno != ECONNREFUSED) return socket;
    std::unique_ptr<NameClaim> left;    // by a process that has ended: goes with this claim
    Claim(entry, &left);
    return {};
}

}    // namespace nolvaret
