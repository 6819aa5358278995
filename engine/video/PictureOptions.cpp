#include "video/PictureOptions.h"

#include "proptree/OptionAccess.h"
#include "proptree/TypedAccess.h"

namespace nolvaret {

using namespace picture_options;

namespace {

constexpr std::string_view kMirrorWords[] = {"", "horz", "vert", "both"};
constexpr std::string_view kRotateWords[] = {"right", "left"};

int FindWord(const XMLParse::XMLNodePtr& options, const XMLParse::XMLNodePtr& fallback, std::string_view name,
             Names words) {
    const int index = GetOptionIndex(options, name, words);
    return index < 0 ? GetOptionIndex(fallback, name, words) : index;
}

}    // namespace

PictureOptions ReadPictureOptions(const XMLParse::XMLNodePtr& options, const XMLParse::XMLNodePtr& fallback) {
    PictureOptions result;
    result.crop = ReadOption(options, kCrop);
    if (result.crop.empty()) result.crop = ReadOption(fallback, kCrop);
    if (int index = FindWord(options, fallback, kMirror.path, kMirrorWords); index > 0) result.mirror = Mirror(index);
    if (int index = FindWord(options, fallback, kRotate.path, kRotateWords); index >= 0)
        result.rotate = QuarterTurn(index);
    result.scalingQuality = GetNodeAttribute(options, kScalingQuality.path, result.scalingQuality);
    return result;
}

}    // namespace nolvaret
