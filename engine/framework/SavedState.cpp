/*
 * Writes the parts that saved files and playlists share into an XML node, and reads the input
 * formats back from it. Correction formats sit on the node itself, input formats in its children.
 */
#include "framework/SavedState.h"

#include "formats/FormatNodes.h"
#include "proptree/Merge.h"

namespace nolvaret {

using XMLParse::XMLNodePtr;

void SaveFileNode(const XMLNodePtr& document, PropertyTree& tree, std::string_view path) {
    MergeNodes(tree.GetPropsNode("file"), document, false, eZUT_ClearDest);
    // Set after the merge, so that nothing merged can replace it.
    SetNodeAttribute(document, "path", path);
}

void SaveFormats(const XMLNodePtr& document, FormatSlots& formats) {
    const Z_VID_PROPS correction = formats.GetVideo(eZFT_Override), input = formats.GetVideo(eZFT_Input);
    VideoPropsToNode(document, &correction, true);
    VideoPropsToNode(GetNode(document, "video", true), &input);
    const Z_AUD_PROPS sound = formats.GetAudio(eZFT_Input);
    AudioPropsToNode(GetNode(document, "audio", true), &sound);
}

void LoadInputFormats(const XMLNodePtr& document, FormatSlots& formats) {
    // Zeroed, because a missing node leaves its format untouched and the zeros then stand for not
    // known.
    Z_VID_PROPS video{};
    Z_AUD_PROPS audio{};
    if (XMLNodePtr node = GetNode(document, "video")) VideoPropsFromNode(node, &video);
    if (XMLNodePtr node = GetNode(document, "audio")) AudioPropsFromNode(node, &audio);
    FormatSlots::Stored<Z_VID_PROPS> oldVideo;
    FormatSlots::Stored<Z_AUD_PROPS> oldAudio;
    formats.SetVideo(eZFT_Input, nullptr, &oldVideo);    // or the old ones would complete them
    formats.SetAudio(eZFT_Input, nullptr, &oldAudio);
    // Set only after both old formats were taken out above.
    formats.SetVideo(eZFT_Input, &video, &oldVideo);
    formats.SetAudio(eZFT_Input, &audio, &oldAudio);
}

}    // namespace nolvaret
