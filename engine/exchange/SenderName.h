// How others find a sender: by its name, in the table of running objects, and from other programs through its gate.
#pragma once
#include <nolvaret/Results.h>

#include <memory>
#include <optional>

#include "exchange/SenderGate.h"
#include "exchange/UniqueNames.h"
#include "platform/com/RunningObjects.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Senders stand in the table as this text, behind the option "external_access.prefix" and before their numbers.
inline constexpr std::string_view kSenderEntry = "Brimlecore_ZSender";

// The name is unique in the process, and while the sender is registered also among those of the user's other programs.
class SenderName {
public:
    ~SenderName() { Revoke(); }

    std::string Get();
    HRESULT Set(std::string* name, bool exact);

    // Once for each object: a second entry takes the place of the first. A name that another program has gets a number.
    HRESULT Register(IUnknown* object, const std::string& prefix, OfferedSender offered);
    HRESULT Revoke();
    void Free();    // and others may have the name, until it is set again

private:
    bool Claim(const std::string& name, UniqueName::Rule rule) REQUIRES(registration_);

    Lock registration_;    // > lock_, which the gate's threads take
    uint32_t cookie_ GUARDED_BY(registration_) = 0;
    std::optional<OfferedSender> offered_ GUARDED_BY(registration_);
    std::shared_ptr<NameClaim> claim_ GUARDED_BY(registration_);
    std::unique_ptr<SenderGate> gate_ GUARDED_BY(registration_);
    std::string wanted_ GUARDED_BY(registration_) = "ZObject";    // without a number

    Lock lock_;
    UniqueName name_ GUARDED_BY(lock_){"ZObject", UniqueName::Rule::Numbered};
};

}    // namespace nolvaret
