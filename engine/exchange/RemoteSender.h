// Senders of the same user's other programs, as objects of this process.
#pragma once
#include <nolvaret/ComPtr.h>

#include <string>
#include <string_view>
#include <vector>

namespace nolvaret {

struct FoundSender {
    std::string name;
    ComPtr<IUnknown> object;
};

// Those whose entry in their table of running objects begins with the prefix; with a name, only the one that has it.
// One that doesn't answer within a second is left out.
//
// Each comes as a stand-in that answers IZSender_I and IZSource, IZObject for name and current frame, and IZProps for
// "duration". For a pushed channel it pulls and puts. A sender that has gone is at its end: Z_E_END_OF_MEDIA.
std::vector<FoundSender> FindRemoteSenders(std::string_view prefix, std::string_view name = {});

}    // namespace nolvaret
