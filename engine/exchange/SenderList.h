// The senders that others can play by name: those of this process, then those of the user's other programs.
#pragma once
#include <nolvaret/Records.h>

#include <functional>
#include <string_view>
#include <vector>

#include "exchange/RemoteSender.h"
#include "platform/com/Object.h"

namespace nolvaret {

class PropertyTree;

// Looks them up anew at each call, so that closed ones are neither found nor kept alive. `owner` is never in the list.
class SenderList {
public:
    // Options of the owner: "external_access.prefix", "senders.enum_only_sources".
    SenderList(PropertyTree& options, IUnknown* owner) : options_(options), owner_(owner) {}

    HRESULT SendersGetCount(int32_t* count) const;    // S_FALSE: none
    HRESULT SendersGetByIndex(int32_t index, std::string* name, Z_VID_PROPS* video, Z_AUD_PROPS* audio) const;
    // In any case, with or without a slash at its end. Z_E_NO_ENTRY: no such sender. Z_E_TIMEOUT: it is in a program
    // that hangs. That is waited for while `waits`, or a second.
    HRESULT SendersGet(std::string_view name, IUnknown** sender, const std::function<bool()>& waits = {}) const;
    ComPtr<IUnknown> FindHere(std::string_view name) const;    // the same, only in this process; never waits
    // Whether an object with that name of its own is found by this one, if no other has it.
    static bool MayMean(std::string_view name, std::string_view own);

private:
    using Entry = FoundSender;
    std::string Prefix() const;
    std::vector<Entry> FindAllHere() const;
    std::vector<Entry> Find() const;

    PropertyTree& options_;
    IUnknown* owner_;
};

}    // namespace nolvaret
