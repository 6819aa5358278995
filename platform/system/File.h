// Files as a whole. A path is UTF-8 and goes to the system unchanged.
#pragma once
#include <nolvaret/Results.h>

#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

namespace nolvaret {

// What an errno means to a client.
HRESULT ResultOfErrno(int error);

// The same file from any folder. An absolute path stays as it is.
std::string FullPath(const std::string& path);

// Something is there, but no regular file: a folder, a pipe, a device.
bool IsSpecialFile(const std::string& path);

// Tells whether a file is still what it was.
struct FileStamp {
    uint64_t device, file;
    int64_t size, changed;    // ns
    friend bool operator==(const FileStamp&, const FileStamp&) = default;
};
std::optional<FileStamp> StampFile(const std::string& path);    // none: no regular file

// Makes a folder, and those above it that are missing, for this user alone.
void MakeOwnFolder(const std::filesystem::path& folder);

// With a limit only that many bytes from the start; without one, more than 2 GB are E_OUTOFMEMORY. Anything but a
// regular file is E_INVALIDARG: a pipe or a device may never end.
HRESULT ReadFile(const std::string& path, std::string& content, size_t limit = 0);

// Gives a file a new content, or leaves it as it was: written beside it, checked, and renamed. Makes the file when
// there is none, but no folder; keeps the owner and the access rights of one that is there, and follows a link to it.
HRESULT ReplaceFile(const std::string& path, std::string_view content);

}    // namespace nolvaret
