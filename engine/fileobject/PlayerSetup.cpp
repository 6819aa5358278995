/*
 * Fills the property tree of a new player with its options, copies them to and from a document,
 * and derives the output formats from them. SetUpOptions gathers everything in the node "object"
 * first and only then spreads it over the nodes "file" and root. Saving and loading share one
 * filter, so an option that it holds back is neither written nor taken over.
 */
#include "fileobject/PlayerSetup.h"

#include "formats/VideoFormats.h"
#include "framework/PreviewOptions.h"
#include "framework/PropsRoutes.h"
#include "framework/StoredOptions.h"
#include "output/OutputOptions.h"
#include "readers/ServerLaunch.h"

namespace nolvaret {
namespace {

bool StaysHere(std::string_view option) {
    using namespace output_options;
    using namespace server_options;
    return Names{"device_sharing",  kExternalProcess.path, kExternalAccess.path, kFrameSync.path,
                 kFrameData.path,   kEventSync.path,       kEventsWindow.path,   preview_options::kPull.path,
                 kLockMaxTime.path, kCheckTime.path,       kFrameGetMaxTime.path}
               .Find(option) >= 0;
}

void CopyOptions(const XMLParse::XMLNodePtr& from, const XMLParse::XMLNodePtr& to) {
    for (auto& [name, text] : from->GetAttributes())
        if (!StaysHere(name)) to->SetAttributeT(name, text);
}

}    // namespace

// The order matters: stored values replace the table's because they are loaded later, and options
// leave for their own nodes only after that, since the settings are loaded into "object" alone.
void SetUpOptions(PropertyTree& tree, std::span<const PlayerOption> options, std::string_view storedAs) {
    const XMLParse::XMLNodePtr root = tree.GetPropsNode(), file = tree.GetPropsNode("file");
    const XMLParse::XMLNodePtr object = tree.GetPropsNode("object");
    auto move = [&](std::string_view name, const XMLParse::XMLNodePtr& to) {
        std::string text;
        // A row without a value that the settings lack too ends here, and its node gets nothing.
        if (!object->GetAttribute(name, &text)) return;
        to->SetAttributeT(name, text);
        object->RemoveAttribute(name);
    };
    for (const PlayerOption& option : options)
        if (option.value) object->SetAttributeT(option.name, *option.value);
    LoadOptionsFromRegistry(object, storedAs);
    for (const PlayerOption& option : options)
        if (option.node != OptionNode::Object) move(option.name, option.node == OptionNode::File ? file : root);
    for (std::string_view name : kPreviewOptions) move(name, root);
}

void SaveOptions(const XMLParse::XMLNodePtr& document, PropertyTree& tree) {
    const XMLParse::XMLNodePtr options = GetNode(document, "object", true);
    // Else an option that the object no longer has would stay from an earlier save.
    options->RemoveAttributes();
    CopyOptions(tree.GetPropsNode("object"), options);
}

void LoadOptions(const XMLParse::XMLNodePtr& document, PropertyTree& tree) {
    if (const XMLParse::XMLNodePtr options = GetNode(document, "object"))
        CopyOptions(options, tree.GetPropsNode("object"));
}

// Without `video` no format name is read, and the result is false. The sound defaults fill only
// fields that are 0, and only beside a named format. The rate option comes last and wins: 0
// becomes 48000, then 44100 if audio-rate says so.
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
