#include "fileobject/PlayerSetup.h"

#include "formats/VideoFormats.h"
#include "framework/PropsRoutes.h"
#include "framework/StoredOptions.h"

namespace nolvaret {
namespace {

void MoveOptions(const XMLParse::XMLNodePtr& from, const XMLParse::XMLNodePtr& to,
                 std::span<const std::string_view> names) {
    for (std::string_view name : names) {
        std::string text;
        if (!from->GetAttribute(name, &text)) continue;
        to->SetAttributeT(name, text);
        from->RemoveAttribute(name);
    }
}

}    // namespace

void SetUpOptions(PropertyTree& tree, const PlayerOptions& options) {
    XMLParse::XMLNodePtr root = tree.GetPropsNode(), file = tree.GetPropsNode("file");
    XMLParse::XMLNodePtr object = tree.GetPropsNode("object");
    for (const PlayerOption& option : options.table) object->SetAttributeT(option.name, option.value);
    LoadOptionsFromRegistry(object, options.storedAs);
    MoveOptions(object, file, options.forFile);
    MoveOptions(object, root, options.forClient);
    MoveOptions(object, root, kPreviewOptions);
}

bool MakeOutputFormats(PropertyTree& tree, Z_VID_PROPS* video, Z_AUD_PROPS* audio) {
    const eZVideoFormat format =
        video ? ParseVideoFormatName(tree.Get("object::output.video_format", ""), eZVF_Custom) : eZVF_Custom;
    if (format != eZVF_Custom) {
        *video = MakeVideoProps(format);
        if (audio) {
            if (!audio->nChannels) audio->nChannels = 2;
            if (!audio->nSamplesPerSec) audio->nSamplesPerSec = 48000;
            if (!audio->nBitsPerSample) audio->nBitsPerSample = 16;
        }
    }
    const int32_t rate = tree.Get("object::output.audio-rate", 0);
    if (audio && rate > 0) audio->nSamplesPerSec = rate;
    return format != eZVF_Custom;
}

}    // namespace nolvaret
