/*
 * Turns the option node of an object into PictureOptions; a word that isn't in the lists below
 * leaves its optional field unset.
 */
#include "video/PictureOptions.h"

#include "proptree/OptionAccess.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {

using namespace picture_options;

namespace {

// Positions are enum values: "vert" at 2 becomes Mirror(2), and index 0 means no mirroring, so the
// order has to stay.
constexpr std::string_view kMirrorWords[] = {"", "horz", "vert", "both"};
constexpr std::string_view kRotateWords[] = {"right", "left"};

}    // namespace

PictureOptions ReadPictureOptions(const XMLParse::XMLNodePtr& options) {
    PictureOptions result;
    result.crop = ReadOption(options, kCrop);
    if (int index = GetOptionIndex(options, kMirror.path, kMirrorWords); index > 0) result.mirror = Mirror(index);
    if (int index = GetOptionIndex(options, kRotate.path, kRotateWords); index >= 0) result.rotate = QuarterTurn(index);
    result.scalingQuality = GetNodeAttribute(options, kScalingQuality.path, result.scalingQuality);
    return result;
}

}    // namespace nolvaret
