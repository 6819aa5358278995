// One way in of a receiver: the sender whose frames it takes, and during a transition the one before it too.
#pragma once
#include <functional>
#include <optional>
#include <string>

#include "exchange/ExchangeInterfaces.h"
#include "exchange/UniqueNames.h"
#include "platform/com/Object.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Senders are called with the lock free.
class CInputChannel {
public:
    // No id: the first free one of "auto-ch-000" and so on, which is kept from others in any case.
    explicit CInputChannel(std::u16string_view id);
    ~CInputChannel() { Disconnect(true, false); }
    CInputChannel(const CInputChannel&) = delete;
    CInputChannel& operator=(const CInputChannel&) = delete;

    const std::u16string& Id() const { return id_; }

    enum class Side { None, Current, Previous };
    Side SideOf(IUnknown* sender) const;

    // Asks the sender for a channel to `receiver`. The option "transition_time" in `params` keeps the present sender as
    // the previous one; `endTransition` is called first when that cuts another transition short. `isNew`, unless null:
    // the sender's stream begins with this call.
    HRESULT Connect(IZSender_I* sender, IUnknown* receiver, const char16_t* params, bool* isNew,
                    const std::function<void()>& endTransition);
    // tellSenders: they drop their channels. keepCurrent: only the previous sender goes. S_FALSE: nothing was
    // connected.
    HRESULT Disconnect(bool tellSenders, bool keepCurrent);

    struct Description {
        std::optional<std::string> sender, previousSender;
        std::string params;
    };
    Description Describe() const;

private:
    const UniqueName reservation_{"auto-ch", UniqueName::Rule::Numbered};
    const std::u16string id_;
    mutable Lock lock_;
    ComPtr<IZSender_I> current_ GUARDED_BY(lock_);
    ComPtr<IZSender_I> previous_ GUARDED_BY(lock_);    // only with a current one, perhaps the same
    std::string params_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
