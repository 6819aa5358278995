#include "video/PictureOptions.h"

#include "proptree/TypedAccess.h"

namespace nolvaret {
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
    result.crop = GetNodeAttribute(options, "crop", "");
    if (result.crop.empty()) result.crop = GetNodeAttribute(fallback, "crop", "");
    if (int index = FindWord(options, fallback, "mirror", kMirrorWords); index > 0) result.mirror = Mirror(index);
    if (int index = FindWord(options, fallback, "rotate", kRotateWords); index >= 0) result.rotate = QuarterTurn(index);
    result.scalingQuality = GetNodeAttribute(options, "scaling_quality", result.scalingQuality);
    return result;
}

}    // namespace nolvaret
