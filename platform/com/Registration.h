// Classes of other modules, which the user's settings register as every COM system does it:
//
//   [Software\Classes\CLSID\{34CE4E54-20ED-4811-A3A2-80738A171F20}\InprocServer32]
//   "" = "/usr/lib/ZPlaylist.so"
#pragma once
#include <nolvaret/Com.h>

#include <optional>
#include <string>
#include <string_view>

namespace nolvaret {

inline constexpr char kClassesRoot[] = "Software\\Classes\\";

// {34CE4E54-20ED-4811-A3A2-80738A171F20}
std::string ToText(const GUID& id);
// The way back, in either case; nothing for any other text.
std::optional<GUID> ClassIdFromText(std::string_view text);

// Makes an object of a registered class, whose module then stays loaded. REGDB_E_CLASSNOTREG when it is not
// registered: this answer is remembered until a change of the settings is seen, so asking again for every frame costs
// next to nothing.
HRESULT CreateRegistered(const GUID& classId, IUnknown* outer, const GUID& id, void** object);

}    // namespace nolvaret
