// What clients can ask for with every picture of an object: options "crop", "mirror", "rotate" and "scaling_quality".
#pragma once
#include <optional>
#include <string>

#include "proptree/Option.h"
#include "video/Convert.h"

namespace nolvaret {

namespace picture_options {
inline constexpr Option<std::string> kCrop{"crop", ""}, kMirror{"mirror", ""}, kRotate{"rotate", ""};
inline constexpr Option<std::string> kScalingQuality{"scaling_quality", "auto"};
}    // namespace picture_options

enum class QuarterTurn { Right = 0, Left = 1 };

struct PictureOptions {
    std::string crop{};                // what is cut off the edges, in pixels or "%"; empty: nothing
    std::optional<Mirror> mirror{};    // before the turn
    std::optional<QuarterTurn> rotate{};
    int scalingQuality = 2;
    bool isDrawnOn = false;    // what comes of it: then no other frame has the same picture
};

// An unknown word counts as none.
PictureOptions ReadPictureOptions(const XMLParse::XMLNodePtr& options);    // without a node: the defaults

}    // namespace nolvaret
