// When a media file is played through a filter graph, and what that reader is told. `options` are the target's.
#pragma once
#include <string>

#include "proptree/Node.h"

namespace nolvaret {

// When "decode", or else the file's type, says "dshow" for a file of a known type; always without the media reader.
bool WantsFilterGraph(const XMLParse::XMLNodePtr& options, const std::string& target);

// An attribute list: what the table of types has for the file, the options over that, and "file-type".
std::string GraphReaderParameters(const XMLParse::XMLNodePtr& options, const std::string& target);

}    // namespace nolvaret
