#include "exchange/SenderName.h"

#include <unistd.h>

#include <cstdio>

namespace nolvaret {

std::string SenderName::Get() {
    Hold hold(lock_);
    return name_.Get();
}

HRESULT SenderName::Set(std::string* name, bool exact) {
    if (!name) return E_INVALIDARG;
    Hold hold(lock_);
    if (!name_.Change(*name, exact ? UniqueName::Rule::Exact : UniqueName::Rule::Free)) return Z_E_EXISTS;
    *name = name_.Get();
    return S_OK;
}

HRESULT SenderName::Register(IUnknown* object, const std::string& prefix) {
    char numbers[40];
    std::snprintf(numbers, sizeof numbers, " [PID=0x%08X, Ptr=0x%08X]", static_cast<unsigned>(getpid()),
                  static_cast<unsigned>(reinterpret_cast<uintptr_t>(object)));
    uint32_t cookie = 0;
    HRESULT hr = RegisterRunning(prefix + std::string(kSenderEntry) + numbers, object, &cookie);
    if (FAILED(hr)) return hr;
    {
        Hold hold(lock_);
        std::swap(cookie, cookie_);
    }
    if (cookie) RevokeRunning(cookie);
    return S_OK;
}

HRESULT SenderName::Revoke() {
    uint32_t cookie;
    {
        Hold hold(lock_);
        cookie = std::exchange(cookie_, 0);
    }
    if (cookie) RevokeRunning(cookie);
    return S_OK;
}

}    // namespace nolvaret
