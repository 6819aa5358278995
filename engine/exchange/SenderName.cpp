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
    Hold hold(registration_);
    if (!Claim(*name, exact ? UniqueName::Rule::Exact : UniqueName::Rule::Free)) return Z_E_EXISTS;
    wanted_ = std::exchange(*name, Get());
    return S_OK;
}

// Without a usable folder the sender is known to this process only.
bool SenderName::Claim(const std::string& name, UniqueName::Rule rule) {
    std::optional<UserFolder> folder;
    if (offered_) folder.emplace(UserFolder::kMake);
    std::shared_ptr<NameClaim> claim;
    const auto isFreeElsewhere = [&, held = claim_](const std::string& key) {
        if (!folder) return true;
        const std::string entry = UserFolder::EntryOf(key);
        std::unique_ptr<NameClaim> made;
        const bool isOurs = held && held->Entry() == entry;
        if (!isOurs && folder->Claim(entry, &made) == Z_E_EXISTS) return false;
        claim = isOurs ? held : std::move(made);
        return true;
    };
    {
        Hold hold(lock_);
        if (!name_.Change(name, rule, isFreeElsewhere)) return false;
    }
    if (claim != claim_) gate_.reset();
    claim_ = std::move(claim);
    if (claim_ && !gate_) gate_ = std::make_unique<SenderGate>(claim_, *offered_);
    return true;
}

HRESULT SenderName::Register(IUnknown* object, const std::string& prefix, OfferedSender offered) {
    char numbers[40];
    std::snprintf(numbers, sizeof numbers, " [PID=0x%08X, Ptr=0x%08X]", static_cast<unsigned>(getpid()),
                  static_cast<unsigned>(reinterpret_cast<uintptr_t>(object)));
    offered.entry = prefix + std::string(kSenderEntry) + numbers;
    offered.identity = QueryFor<IUnknown>(object).Get();
    Hold hold(registration_);
    uint32_t cookie = 0;
    if (HRESULT hr = RegisterRunning(offered.entry, object, &cookie); FAILED(hr)) return hr;
    if (const uint32_t before = std::exchange(cookie_, cookie)) RevokeRunning(before);
    if (offered_ && offered_->entry != offered.entry) gate_.reset();
    offered_ = std::move(offered);
    if (!Claim(Get(), UniqueName::Rule::Exact)) Claim(wanted_, UniqueName::Rule::Free);
    return S_OK;
}

HRESULT SenderName::Revoke() {
    Hold hold(registration_);
    if (const uint32_t cookie = std::exchange(cookie_, 0)) RevokeRunning(cookie);
    gate_.reset();
    claim_.reset();
    offered_.reset();
    return S_OK;
}

void SenderName::Free() {
    Revoke();
    Hold hold(lock_);
    name_.Release();
}

}    // namespace nolvaret
