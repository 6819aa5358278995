/*
 * Keeps a reader's target as UTF-8 under a lock and converts it at the interface.
 */
#include "readers/ReaderFile.h"

#include <nolvaret/BStr.h>

#include "platform/system/ComCall.h"

namespace nolvaret {

HRESULT ReaderFile::FileNameSet(const char16_t* path, const char16_t*) {
    return ComCall([&] {
        // Converted before the lock is taken. After the swap `target` holds the old name, which is
        // freed once the lock is released.
        std::string target = ToUtf8(path);
        Hold hold(lock_);
        target_.swap(target);
        return S_OK;
    });
}

HRESULT ReaderFile::FileNameGet(BSTR* path) {
    if (!path) return E_POINTER;
    return ComCall([&] {
        *path = BStr(FileTarget()).Detach();
        return *path ? S_OK : E_OUTOFMEMORY;
    });
}

std::string ReaderFile::FileTarget() {
    Hold hold(lock_);
    return target_;
}

}    // namespace nolvaret
