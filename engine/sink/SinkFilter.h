// The sink as the builder of a graph sees it.
#pragma once
#include <nolvaret/Records.h>

#include <string>
#include <utility>
#include <vector>

#include "platform/filters/FilterInterfaces.h"
#include "proptree/Node.h"
#include "sink/SinkInterface.h"

namespace nolvaret {

// A new sink with the pins "Video" and "Audio 1"; it also answers IZSinkDS, IZProps and IMediaSeeking. It reads its
// options from `props`; without a node from a tree of its own, which has the user's stored settings.
HRESULT CreateSinkFilter(IBaseFilter** filter, XMLParse::XMLNodePtr props = nullptr);

// What the frames without media will carry that the sink sends when it starts. E_INVALIDARG for another filter.
HRESULT SinkFormatGet(IBaseFilter* sink, std::vector<std::pair<std::string, Z_AV_PROPS>>& byPinName);

}    // namespace nolvaret
