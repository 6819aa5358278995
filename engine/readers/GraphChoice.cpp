/*
 * Decides whether a media file is played through a filter graph, and writes the attribute list
 * which that reader gets. Both functions take the file's type from the same lookup, so the choice
 * and the parameters rest on one entry of the table.
 */
#include "readers/GraphChoice.h"

#include "graph/CDecodeParser.h"
#include "graph/GraphOptions.h"
#include "packer/TargetOptions.h"
#include "proptree/Merge.h"
#include "proptree/OptionAccess.h"
#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"
#include "readers/ReaderCreation.h"

namespace nolvaret {

namespace {

using namespace graph_options;
using XMLParse::XMLNodePtr;

bool NamesReader(const XMLNodePtr& node, std::string_view reader) {
    return EqualNoCase(ReadOption(node, target_options::kDecoder), reader);
}

// A client who asks for the media reader gets it whatever the table says.
XMLNodePtr FindFileType(const XMLNodePtr& options, const std::string& target) {
    // Without the media reader, the wish for it can't be met, so the table is asked in spite of
    // "ffmpeg".
    return IsDecoderAvailable() && NamesReader(options, "ffmpeg") ? nullptr
                                                                  : CDecodeParser::Get().ParseOpenTarget(target);
}

}    // namespace

bool WantsFilterGraph(const XMLNodePtr& options, const std::string& target) {
    if (!IsDecoderAvailable()) return true;
    const XMLNodePtr type = FindFileType(options, target);
    // A file without a type gives false here, even if the options say "dshow".
    return type && (NamesReader(options, "dshow") || NamesReader(type, "dshow"));
}

std::string GraphReaderParameters(const XMLNodePtr& options, const std::string& target) {
    const XMLNodePtr parameters = XMLParse::CreateNode("decode"), type = FindFileType(options, target);
    if (type) {
        ParseAttributes(parameters, GetNodeAttribute(type, "parameters", ""));
        MergeAttributes(type, parameters, eZUT_AddNew);
        SetNodeAttribute(parameters, kFileType, type->GetName());
    }
    // Decoders that the client names go before those that the table lists for the stream's code.
    if (NodeAttributeExists(options, kVideoDecoder)) SetNodeAttribute(parameters, kFccFirst.path, false);
    if (NodeAttributeExists(options, kAudioDecoder)) SetNodeAttribute(parameters, kTagFirst.path, false);
    // Merged last, so that a client's value replaces the table's, and also the two switches above
    // if the options name them.
    MergeAttributes(options, parameters, eZUT_Update);
    return SaveToStream(parameters);
}

}    // namespace nolvaret
