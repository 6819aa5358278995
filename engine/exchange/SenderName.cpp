/*
 * Keeps the one name that the objects of an item share, and makes them known under it. Set and
 * Register both go through Claim, which changes the name and the claim in the user's folder
 * together and then provides the gate. The first entry answers for all; when it is revoked,
 * LetFirstAnswer passes name and gate to the next. Whole operations run under `registration_`,
 * while `lock_` is taken inside it and only briefly, for the name and `answering_`.
 */
#include "exchange/SenderName.h"

#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <optional>
#include <utility>

namespace nolvaret {

std::string SenderName::Present() {
    Hold hold(lock_);
    return name_.Get();
}

std::string SenderName::Get(const IZSender_I* sender) {
    Hold hold(lock_);
    // Until an object is registered, whoever asks gets the name.
    return !answering_ || answering_ == sender ? name_.Get() : std::string();
}

HRESULT SenderName::Set(const IZSender_I* sender, std::string* name, bool exact) {
    if (!name) return E_INVALIDARG;
    Hold hold(registration_);
    if (!Claim(*name, exact ? UniqueName::Rule::Exact : UniqueName::Rule::Free)) return Z_E_EXISTS;
    if (std::ranges::find(users_, sender) == users_.end()) users_.push_back(sender);
    // The caller gets back the name that was really claimed, and `wanted_` keeps the one asked
    // for: if "Cam" is taken, `*name` becomes "Cam-001" and `wanted_` is "Cam".
    wanted_ = std::exchange(*name, Present());
    return S_OK;
}

// Without a usable folder the sender is known to this process only.
bool SenderName::Claim(const std::string& name, UniqueName::Rule rule) {
    std::optional<UserFolder> folder;
    if (!entries_.empty()) folder.emplace(UserFolder::kMake);
    std::shared_ptr<NameClaim> claim;
    // Runs inside UniqueName::Change, with `lock_` held. An entry that we hold already is accepted
    // without asking the folder, and only Z_E_EXISTS turns a candidate down.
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
    // The gate was made with the old claim, so it ends before that claim is let go. If the claim
    // is the same, the gate runs on.
    if (claim != claim_) gate_.reset();
    claim_ = std::move(claim);
    // A claim can only come from the folder, which is opened only if there are entries, so front()
    // exists here.
    if (claim_ && !gate_) gate_ = std::make_unique<SenderGate>(claim_, entries_.front().offered);
    return true;
}

HRESULT SenderName::Register(IUnknown* object, const std::string& prefix, OfferedSender offered) {
    char numbers[40];
    // This takes 33 characters and the closing null, as both numbers are cut to eight digits.
    std::snprintf(numbers, sizeof numbers, " [PID=0x%08X, Ptr=0x%08X]", static_cast<unsigned>(getpid()),
                  static_cast<unsigned>(reinterpret_cast<uintptr_t>(object)));
    offered.entry = prefix + std::string(kSenderEntry) + numbers;
    offered.identity = QueryFor<IUnknown>(object).Get();
    Hold hold(registration_);
    uint32_t cookie = 0;
    if (HRESULT hr = RegisterRunning(offered.entry, object, &cookie); FAILED(hr)) return hr;
    const auto before = std::ranges::find(entries_, offered.sender, &Entry::Sender);
    if (before == entries_.end()) {
        entries_.push_back({std::move(offered), cookie});
    } else {
        // The new registration stands before the old one is revoked, so a failure above leaves the
        // old entry as it was, and the object is never out of the table.
        RevokeRunning(std::exchange(before->cookie, cookie));
        if (before == entries_.begin() && before->offered.entry != offered.entry) gate_.reset();
        before->offered = std::move(offered);
    }
    {
        Hold own(lock_);
        answering_ = entries_.front().offered.sender;
    }
    // Now the name must be free in other programs too. If "Cam-001" isn't, the search begins again
    // from the wanted "Cam", not from the numbered name.
    if (!Claim(Present(), UniqueName::Rule::Exact)) Claim(wanted_, UniqueName::Rule::Free);
    return S_OK;
}

HRESULT SenderName::Revoke(const IZSender_I* sender) {
    Hold hold(registration_);
    const auto entry = std::ranges::find(entries_, sender, &Entry::Sender);
    if (entry == entries_.end()) return S_OK;
    RevokeRunning(entry->cookie);
    const bool hasAnswered = entry == entries_.begin();
    entries_.erase(entry);
    if (hasAnswered) LetFirstAnswer();
    return S_OK;
}

void SenderName::LetFirstAnswer() {
    {
        Hold hold(lock_);
        answering_ = entries_.empty() ? nullptr : entries_.front().offered.sender;
    }
    // The next gate is there before the last one ends, whose callers may look for it at once.
    const std::unique_ptr<SenderGate> last = std::exchange(
        gate_, claim_ && !entries_.empty() ? std::make_unique<SenderGate>(claim_, entries_.front().offered) : nullptr);
    if (last) last->GiveLastFrames();
    // Only now, since the last gate used the claim until it ended. The name itself stays taken in
    // this process until Free.
    if (entries_.empty()) claim_.reset();
}

void SenderName::Free(const IZSender_I* sender) {
    // Revoke takes `registration_` itself, so it comes before the hold.
    Revoke(sender);
    Hold hold(registration_);
    std::erase(users_, sender);
    if (!users_.empty()) return;
    Hold own(lock_);
    name_.Release();
}

}    // namespace nolvaret
