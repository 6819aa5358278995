// The "type" of a transition, as clients write it:
//
//   fade                     a cross-fade, as is the empty text
//   fade('black')            through a colour or a picture file
//   barn                     a wipe; also DXImageTransform.Microsoft.Barn
//   blinds(bands=4 direction='up')
//   dxname=blinds bands=4
//
// Names and values may have any letter case.
#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "transitions/Wipes.h"

namespace nolvaret {

bool IsCrossFade(std::string_view type);

// What stands in the parentheses of "fade(...)", without its quotes: a part of `type`.
std::optional<std::string_view> ThroughPictureText(std::string_view type);

// Empty when the name is none of these, or a setting has a value that the wipe doesn't take. Settings that it
// doesn't have are ignored.
Wipe CreateDXTransform(std::string_view type);

}    // namespace nolvaret
