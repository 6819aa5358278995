/*
 * Makes the graph, its device enumerator, the file source and the renderers available by class id.
 */
#include "platform/filters/GraphClasses.h"

#include "platform/com/ClassTable.h"
#include "platform/filters/FileSource.h"
#include "platform/filters/FilterGraph.h"
#include "platform/filters/Renderer.h"

namespace nolvaret {

void RegisterGraphClasses() {
    // Both graph ids create the same class, since FilterGraph has no thread that could make a
    // difference.
    RegisterClasses({
        {CLSID_FilterGraph, CreateObject<FilterGraph>},
        {CLSID_FilterGraphNoThread, CreateObject<FilterGraph>},
        {CLSID_SystemDeviceEnum, CreateDeviceEnumerator},
        {CLSID_AsyncReader, CreateObject<FileSource>},
        {CLSID_VideoRenderer, CreateObject<VideoRenderer>},
        {CLSID_AudioRenderer, CreateObject<AudioRenderer>},
    });
    // Under these names a graph file can ask for them, as in filter = "Video Renderer".
    RegisterFilters({
        {"Video Renderer", CLSID_VideoRenderer, FilterRole::Renderer},
        {"Audio Renderer", CLSID_AudioRenderer, FilterRole::Renderer},
    });
}

}    // namespace nolvaret
