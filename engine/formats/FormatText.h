// Formats as clients read them in lists, statistics and traces. Clients match on these texts: change no character.
#pragma once
#include <nolvaret/Records.h>

#include <span>
#include <string>
#include <string_view>

namespace nolvaret {

std::string_view Get3DFormatName(eZ3DFormat format);    // "3D-HSbS"; empty for none

std::string VideoFormatText(const Z_VID_PROPS* props, bool verbose = false);    // "PAL UYVY 720x576@25.00iT 4:3"
std::string VideoPropsText(const Z_VID_PROPS* props);                           // "720(1440)x576(UYVY)@25.000iT (4:3)"
std::string AudioPropsText(const Z_AUD_PROPS* props);                           // "48000 Hz, 2 Ch, 16-bit"
std::string StreamInfoText(const Z_STREAM_INFO* info);
std::string FormatFrameLabel(const Z_TIME& time);

}    // namespace nolvaret
