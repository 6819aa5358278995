/*
 * Remembers the path of a source file once access() finds it readable; a failed Load leaves the
 * former path in place.
 */
#include "platform/filters/FileSource.h"

#include <nolvaret/Text.h>
#include <unistd.h>

#include <cerrno>

#include "platform/system/File.h"

namespace nolvaret {

HRESULT FileSource::Load(const char16_t* path, const AM_MEDIA_TYPE*) {
    if (!path) return E_POINTER;
    return ComCall([&] {
        std::string name = ToUtf8(path);
        if (access(name.c_str(), R_OK) != 0) return ResultOfErrno(errno);    // opening a pipe would wait for a writer
        Hold hold(lock_);
        path_ = std::move(name);
        return S_OK;
    });
}

HRESULT FileSource::GetCurFile(char16_t** path, AM_MEDIA_TYPE* type) {
    // The type is filled in even if no path is set and E_FAIL follows.
    if (type) *type = CAMMediaType(MEDIATYPE_Stream);
    Hold hold(lock_);
    return path_.empty() ? E_FAIL : GiveTaskText(path_, path);
}

}    // namespace nolvaret
