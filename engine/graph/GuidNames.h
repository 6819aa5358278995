// Readable names for the ids of filters, interfaces and media types.
#pragma once
#include <nolvaret/Com.h>

#include <string>
#include <string_view>

namespace nolvaret {

// Empty for an id that the engine doesn't define.
std::string_view GuidToName(const GUID& id);

// Its name, else "TAG_0x55(MP3)" for a wave tag, "FCC_H264" for a four-character code, or the id in braces.
std::string GuidToText(const GUID& id);

}    // namespace nolvaret
