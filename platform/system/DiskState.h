// Whether a disk answers at all.
#pragma once
#include <sys/stat.h>
#include <sys/statvfs.h>

#include <algorithm>
#include <cerrno>
#include <string>

namespace nolvaret {

// It answers with errors for this folder too, as that of a network may while its server is away. That may take long.
inline bool IsDiskOut(const std::string& folder) {
    // What the system remembers of the folder says nothing, so this asks the disk first.
    struct statvfs disk;
    struct stat about;
    if (statvfs(folder.c_str(), &disk) == 0 && stat(folder.c_str(), &about) == 0) return false;
    constexpr int kOut[] = {EIO,       ENXIO,        ENODEV,   ESTALE,      ENOTCONN,   ETIMEDOUT,
                            EHOSTDOWN, EHOSTUNREACH, ENETDOWN, ENETUNREACH, ECONNRESET, ECONNREFUSED};
    return std::ranges::find(kOut, errno) != std::end(kOut);
}

}    // namespace nolvaret
