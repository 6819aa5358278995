// Every class of this module. This is the one place where they are entered.
#include <nolvaret/Ids.h>

#include "family/converter/ZFrameConverter.h"
#include "family/decoder/ZDecoderReader.h"
#include "family/decoder/ZPacketDecoder.h"
#include "family/delay/ZDelay.h"
#include "family/effects/ZFilters.h"
#include "family/filters/MediaFilters.h"
#include "family/frames/FrameFactory.h"
#include "family/live/ZLive.h"
#include "family/preview/ZPreview.h"
#include "platform/com/ClassTable.h"
#include "platform/filters/GraphClasses.h"
#include "playlist/CCoZPlaylist.h"

namespace nolvaret {
namespace {

// CreateObject<Class> serves a class whose constructor takes no arguments.
const struct Classes {
    Classes() {
        RegisterGraphClasses();
        RegisterMediaFilters();
        RegisterClasses({
            {CLSID_ZPlaylist, CreateObject<CCoZPlaylist>},
            {CLSID_ZFFactory, CreateFrameFactory},
            {CLSID_ZDecoderReader, CreateObject<ZDecoderReader>},
            {CLSID_ZPacketDecoder, CreateObject<ZPacketDecoder>},
            {CLSID_ZPreview, CreateObject<ZPreview>},
            {CLSID_ZLive, CreateObject<ZLive>},
            {CLSID_ZAudioFilter, CreateObject<ZAudioFilter>},
            {CLSID_ZVideoFilter, CreateObject<ZVideoFilter>},
            {CLSID_ZFrameConverter, CreateObject<ZFrameConverter>},
            {CLSID_ZDelay, CreateObject<ZDelay>},
        });
    }
} classes;

}    // namespace
}    // namespace nolvaret
