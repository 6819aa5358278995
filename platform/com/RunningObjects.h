// The running objects of this process by name: senders, filter graphs. The table holds no reference: a look-up takes
// one while the object is alive, and an object that has gone is no longer found.
#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "platform/com/Object.h"

namespace nolvaret {

// Several objects may share a name; the first is found. The cookie, never 0, takes the entry back. E_NOINTERFACE for an
// object that wasn't made with ComObject.
HRESULT RegisterRunning(std::string_view name, IUnknown* object, uint32_t* cookie);
void RevokeRunning(uint32_t cookie);

// Names are compared without regard to the case of ASCII letters.
ComPtr<IUnknown> FindRunning(std::string_view name);
std::vector<std::string> ListRunning(std::string_view prefix = {});

}    // namespace nolvaret
