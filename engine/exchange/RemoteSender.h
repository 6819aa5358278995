// Senders of the same user's other programs, as objects of this process.
#pragma once
#include <nolvaret/ComPtr.h>

#include <functional>
#include <string>
#include <string_view>
#include <vector>

namespace nolvaret {

struct FoundSender {
    std::string name;
    ComPtr<IUnknown> object;
};

// Those whose entry in their table of running objects begins with the prefix. One that doesn't answer within a second
// is left out.
//
// Each comes as a stand-in that answers IZSender_I and IZSource, IZObject for name and current frame, and IZProps for
// "duration". For a pushed channel it pulls and puts. A sender that has gone is at its end: Z_E_END_OF_MEDIA.
std::vector<FoundSender> FindRemoteSenders(std::string_view prefix);

// Only the one with that name. Z_E_NO_ENTRY: there is none. Z_E_TIMEOUT: it hasn't answered while `waits`, or without
// that within a second.
HRESULT FindRemoteSender(std::string_view prefix, std::string_view name, const std::function<bool()>& waits,
                         ComPtr<IUnknown>* sender);

}    // namespace nolvaret
