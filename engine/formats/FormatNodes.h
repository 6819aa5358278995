// Formats as the attributes of one property node: "video_format", "width", "rate", "pixel_format"... An attribute that
// isn't there leaves its field as it is; a field that says nothing isn't written.
#pragma once
#include <nolvaret/Records.h>

#include <optional>
#include <string_view>

#include "proptree/Node.h"

namespace nolvaret {

// "channels", "rate", "bits". The width of float samples isn't stored.
HRESULT AudioPropsFromNode(const XMLParse::XMLNodePtr& node, Z_AUD_PROPS* props);
HRESULT AudioPropsToNode(const XMLParse::XMLNodePtr& node, const Z_AUD_PROPS* props);

// The record comes out normalised. Without `skipFormat`, "video_format" comes first: the others correct it.
HRESULT VideoPropsFromNode(const XMLParse::XMLNodePtr& node, Z_VID_PROPS* props, bool skipFormat = false);
HRESULT VideoPropsToNode(const XMLParse::XMLNodePtr& node, const Z_VID_PROPS* props, bool skipFormat = false);

// What an attribute calls "letter-box", "crop"...; nothing when it isn't there or says something else.
std::optional<eZScaleType> ReadScaleType(const XMLParse::XMLNodePtr& node, std::string_view attribute);

// Only what says how a picture is shown: scale type, aspect ratio and interlace mode. S_FALSE when none is there.
HRESULT VideoPropsFromNodeFull(const XMLParse::XMLNodePtr& node, Z_VID_PROPS* props);

}    // namespace nolvaret
