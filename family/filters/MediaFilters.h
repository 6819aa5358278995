// The splitter and the decoders of the filter graph.
#pragma once
#include <nolvaret/Com.h>

inline constexpr GUID CLSID_ZSplitter = Guid("A3F1C6D0-52B7-4E19-8D4A-7C90E5B21F01");
inline constexpr GUID CLSID_ZVideoDecoder = Guid("A3F1C6D0-52B7-4E19-8D4A-7C90E5B21F02");
inline constexpr GUID CLSID_ZAudioDecoder = Guid("A3F1C6D0-52B7-4E19-8D4A-7C90E5B21F03");

namespace nolvaret {

// Enters them into the class table, and into the device list under the names that the preference lists ask for.
void RegisterMediaFilters();

}    // namespace nolvaret
