#include "platform/system/File.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <system_error>
#include <utility>

namespace nolvaret {
namespace {

class OpenFile {
public:
    explicit OpenFile(int descriptor) : descriptor_(descriptor) {}
    ~OpenFile() {
        if (descriptor_ >= 0) close(descriptor_);
    }
    OpenFile(const OpenFile&) = delete;
    OpenFile& operator=(const OpenFile&) = delete;

    operator int() const { return descriptor_; }
    // Some file systems tell only now that a write has failed.
    bool Close() { return close(std::exchange(descriptor_, -1)) == 0; }

private:
    int descriptor_;
};

bool WriteAll(int file, std::string_view content) {
    while (!content.empty()) {
        ssize_t written = write(file, content.data(), content.size());
        if (written < 0 && errno == EINTR) continue;
        if (written < 0) return false;
        content.remove_prefix(static_cast<size_t>(written));
    }
    return true;
}

// A name beside another that is free and short: the other one may be as long as can be. `take`: the system's answer
// when it gets that name.
template <class Take>
int TakeNameBeside(const std::filesystem::path& target, std::string& path, const Take& take) {
    static std::atomic<unsigned> count{0};
    for (;;) {
        std::string name = ".nolvaret-" + std::to_string(getpid()) + "-" + std::to_string(++count);
        path = target.parent_path() / name;
        int result = take(path.c_str());
        if (result >= 0 || errno != EEXIST) return result;
    }
}

int CreateBeside(const std::filesystem::path& target, std::string& path) {
    return TakeNameBeside(target, path,
                          [](const char* name) { return open(name, O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666); });
}

// Nothing is left of a file without a name when the process is killed. Below 0 where there is none, as in network
// folders.
int CreateNameless(const std::filesystem::path& target) {
    if (access("/proc/self/fd", X_OK) != 0) return -1;
    return open(target.parent_path().c_str(), O_WRONLY | O_TMPFILE | O_CLOEXEC, 0666);
}

bool GiveName(int file, const std::filesystem::path& target, std::string& path) {
    const std::string own = "/proc/self/fd/" + std::to_string(file);
    return TakeNameBeside(target, path, [&](const char* name) {
               return linkat(AT_FDCWD, own.c_str(), AT_FDCWD, name, AT_SYMLINK_FOLLOW);
           }) == 0;
}

// The new file gets the old one's rights, and its owner where we may give files away.
bool TakeRights(int file, const std::filesystem::path& old) {
    struct stat rights;
    if (stat(old.c_str(), &rights) != 0) return errno == ENOENT;
    if (!S_ISREG(rights.st_mode)) {
        errno = EINVAL;
        return false;
    }
    if (access(old.c_str(), W_OK) != 0) return false;
    (void)!fchown(file, rights.st_uid, rights.st_gid);
    return fchmod(file, rights.st_mode & 07777) == 0;
}

// Or a power cut brings the old file back. Some file systems can't do it, and the new one is in place all the same.
void KeepNames(const std::filesystem::path& folder) {
    const OpenFile opened(open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    if (opened >= 0) fsync(opened);
}

// Where the file lies, or will when it is made: also that which a link leads to.
std::filesystem::path FollowLinks(const std::filesystem::path& path, std::error_code& error) {
    std::filesystem::path target = std::filesystem::weakly_canonical(path, error);
    std::error_code isNone;
    for (std::filesystem::path next; !error && !(next = std::filesystem::read_symlink(target, isNone)).empty();)
        target = std::filesystem::weakly_canonical(target.parent_path() / next, error);
    return target;
}

}    // namespace

HRESULT ResultOfErrno(int error) {
    switch (error) {
        case 0:
            return S_OK;
        case ENOENT:
        case ENOTDIR:
        case ENAMETOOLONG:
        case ELOOP:
            return Z_E_NO_ENTRY;
        case EACCES:
        case EPERM:
        case EROFS:
            return E_ACCESSDENIED;
        case EEXIST:
            return Z_E_EXISTS;
        case EBUSY:
        case ETXTBSY:
            return Z_E_BUSY;
        case ENOMEM:
        case EAGAIN:    // no more threads or processes
        case EMFILE:
        case ENFILE:
            return E_OUTOFMEMORY;
        case EINVAL:
        case EISDIR:
            return E_INVALIDARG;
        case ENOSPC:
        case EDQUOT:
            return HRESULT_FROM_WIN32(112);    // the disk is full
        case EFBIG:
            return HRESULT_FROM_WIN32(223);    // the file gets larger than it may be
        case EIO:
            return HRESULT_FROM_WIN32(1117);    // the device failed
        default:
            return E_FAIL;
    }
}

std::string FullPath(const std::string& path) {
    const std::filesystem::path file = path;
    if (file.empty() || file.is_absolute()) return path;
    std::error_code error;    // only the system knows where ".." leads from a linked folder
    const auto folder = std::filesystem::weakly_canonical(std::filesystem::absolute(file, error).parent_path(), error);
    return error ? path : (folder / file.filename()).native();
}

bool IsSpecialFile(const std::string& path) {
    struct stat about;
    return stat(path.c_str(), &about) == 0 && !S_ISREG(about.st_mode);
}

std::optional<FileStamp> StampFile(const std::string& path) {
    if (IsSpecialFile(path)) return std::nullopt;    // who writes into a pipe would take us for its reader
    // Opened, since a network's file system may remember for seconds how the file was.
    OpenFile file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));
    struct stat about;
    if (file < 0 || fstat(file, &about) != 0 || !S_ISREG(about.st_mode)) return std::nullopt;
    const int64_t changed = about.st_ctim.tv_sec * 1'000'000'000 + about.st_ctim.tv_nsec;
    return FileStamp{about.st_dev, about.st_ino, about.st_size, changed};
}

void MakeOwnFolder(const std::filesystem::path& folder) {
    if (mkdir(folder.c_str(), 0700) == 0 || errno != ENOENT || folder.empty()) return;
    MakeOwnFolder(folder.parent_path());
    mkdir(folder.c_str(), 0700);
}

HRESULT ReadFile(const std::string& path, std::string& content, size_t limit) {
    constexpr size_t kMaxSize = 0x7FFFFFFF;
    OpenFile file(open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK));    // a pipe would wait for its writer
    struct stat about;
    if (file < 0 || fstat(file, &about) != 0) return ResultOfErrno(errno);
    if (!S_ISREG(about.st_mode)) return E_INVALIDARG;
    if (limit == 0 && about.st_size > static_cast<off_t>(kMaxSize)) return E_OUTOFMEMORY;
    content.clear();
    const size_t end = limit ? limit : kMaxSize;
    for (char block[65536]; content.size() < end;) {
        ssize_t size = read(file, block, std::min(sizeof block, end - content.size()));
        if (size == 0) break;
        if (size > 0)
            content.append(block, static_cast<size_t>(size));
        else if (errno != EINTR)
            return ResultOfErrno(errno);
    }
    return S_OK;
}

HRESULT ReplaceFile(const std::string& path, std::string_view content) {
    std::error_code error;
    const std::filesystem::path target = FollowLinks(path, error);
    if (error) return ResultOfErrno(error.value());
    std::string beside;
    const int nameless = CreateNameless(target);
    OpenFile file(nameless >= 0 ? nameless : CreateBeside(target, beside));
    if (file < 0) return ResultOfErrno(errno);
    if (TakeRights(file, target) && WriteAll(file, content) && fsync(file) == 0 &&
        (nameless < 0 || GiveName(file, target, beside)) && file.Close() &&
        rename(beside.c_str(), target.c_str()) == 0) {
        KeepNames(target.parent_path());
        return S_OK;
    }
    HRESULT hr = ResultOfErrno(errno);
    if (!beside.empty()) unlink(beside.c_str());
    return hr;
}

}    // namespace nolvaret
