// How others find a sender: by its name, and in the table of running objects.
#pragma once
#include <nolvaret/Results.h>

#include "exchange/UniqueNames.h"
#include "platform/com/RunningObjects.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Senders stand in the table as this text, behind the option "external_access.prefix" and before their numbers.
inline constexpr std::string_view kSenderEntry = "Brimlecore_ZSender";

class SenderName {
public:
    ~SenderName() { Revoke(); }

    std::string Get();
    HRESULT Set(std::string* name, bool exact);

    // Once for each object: a second entry takes the place of the first.
    HRESULT Register(IUnknown* object, const std::string& prefix);
    HRESULT Revoke();

private:
    Lock lock_;
    UniqueName name_ GUARDED_BY(lock_){"ZObject", UniqueName::Rule::Numbered};
    uint32_t cookie_ GUARDED_BY(lock_) = 0;
};

}    // namespace nolvaret
