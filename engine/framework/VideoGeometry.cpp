#include "framework/VideoGeometry.h"

#include "formats/FormatCompare.h"
#include "foundation/FrameInterfaces.h"
#include "video/PictureOptions.h"

namespace nolvaret {
namespace {

bool UpdateSource(GeometryCache* cache, int64_t pictureId, const Z_VID_PROPS& source, const Z_VID_PROPS* target) {
    if (cache->hasFrame && cache->pictureId == pictureId && VideoPropsEqual(&cache->source, &source) &&
        (!target || VideoPropsEqual(&cache->target, target)))
        return true;
    cache->hasFrame = true;
    cache->pictureId = pictureId;
    cache->source = source;
    cache->target = target ? *target : Z_VID_PROPS{};
    return false;
}

bool UpdateOption(const XMLParse::XMLNodePtr& options, std::string_view name, std::string* seen) {
    std::string text = GetNodeAttribute(options, name, std::string_view());
    if (text == *seen) return true;
    *seen = std::move(text);
    return false;
}

}    // namespace

bool ReadVideoGeometryOptions(GeometryCache* cache, IUnknown* object, const Z_VID_PROPS* target,
                              const XMLParse::XMLNodePtr& options) {
    ComPtr<IZFFrame_I> frame = QueryFor<IZFFrame_I>(object);
    if (!frame) return false;
    Z_AV_PROPS props{};
    int64_t pictureId = 0;
    frame->FrameAVPropsGet(&props);
    frame->FrameVideoIdGet_I(&pictureId);

    bool same = UpdateSource(cache, pictureId, props.vidProps, target);
    if (!options) return same;
    same &= UpdateOption(options, picture_options::kCrop.path, &cache->crop);
    same &= UpdateOption(options, picture_options::kMirror.path, &cache->mirror);
    same &= UpdateOption(options, picture_options::kRotate.path, &cache->rotate);
    same &= UpdateOption(options, picture_options::kScalingQuality.path, &cache->scalingQuality);
    return same;
}

}    // namespace nolvaret
