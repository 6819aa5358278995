// Graphs written by hand, in the syntax of the settings file. A key for each filter:
//
//   [ActiveMovieGraph\Film]
//   filter = "AVI Splitter"        a name of the device list, or a class id in braces
//   file = "a.mp4"                 is loaded; relative to the graph file
//   [ActiveMovieGraph\Screen]
//   filter = "Video Renderer"
//   from = "Film"                  the filter that feeds its first input, if need be through a decoder
//   pin = "Video 2"                without it the first free output that can be connected
#pragma once
#include <string>

#include "platform/filters/GraphInterfaces.h"

namespace nolvaret {

// Adds the filters in the order of their names, then connects them. E_FAIL for any other kind of file. Every failure
// leaves the graph empty.
HRESULT LoadGraphFile(IGraphBuilder* graph, const std::string& path);

}    // namespace nolvaret
