// How others find a sender: by its name, in the table of running objects, and from other programs through its gate.
#pragma once
#include <nolvaret/Results.h>

#include <memory>
#include <string>
#include <vector>

#include "exchange/SenderGate.h"
#include "exchange/UniqueNames.h"
#include "platform/com/RunningObjects.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Senders stand in the table as this text, behind the option "external_access.prefix" and before their numbers.
inline constexpr std::string_view kSenderEntry = "Brimlecore_ZSender";

// The name is unique in the process, and while a sender is registered also among those of the user's other programs.
//
// The objects of one item share it, since one of them may fade out while the next one is open already. Others find the
// first of them until it is closed, and then the next. Each names itself in its calls.
class SenderName {
public:
    std::string Get(const IZSender_I* sender);    // empty: others find another one by it
    HRESULT Set(const IZSender_I* sender, std::string* name, bool exact);

    // Once for each object: a second entry takes the place of the first. A name that another program has gets a number.
    HRESULT Register(IUnknown* object, const std::string& prefix, OfferedSender offered);
    HRESULT Revoke(const IZSender_I* sender);
    // Once all have done so others may have the name, until it is set again.
    void Free(const IZSender_I* sender);

private:
    struct Entry {
        const IZSender_I* Sender() const { return offered.sender; }

        OfferedSender offered;
        uint32_t cookie;
    };

    bool Claim(const std::string& name, UniqueName::Rule rule) REQUIRES(registration_);
    void LetFirstAnswer() REQUIRES(registration_);
    std::string Present();

    Lock registration_;    // > lock_, which the gate's threads take
    std::vector<const IZSender_I*> users_ GUARDED_BY(registration_);
    std::vector<Entry> entries_ GUARDED_BY(registration_);
    std::shared_ptr<NameClaim> claim_ GUARDED_BY(registration_);
    std::unique_ptr<SenderGate> gate_ GUARDED_BY(registration_);
    std::string wanted_ GUARDED_BY(registration_) = "ZObject";    // without a number

    Lock lock_;
    UniqueName name_ GUARDED_BY(lock_){"ZObject", UniqueName::Rule::Numbered};
    const IZSender_I* answering_ GUARDED_BY(lock_) = nullptr;    // the first entry's
};

}    // namespace nolvaret
