/*
 * Fills two tables: one leads from class IDs to the functions that create the splitter and the two
 * decoders, the other from filter names to those class IDs and a role. Several names share one
 * class ID, so whichever of them is asked for, the same class is created.
 */
#include "family/filters/MediaFilters.h"

#include "family/filters/DecoderFilter.h"
#include "family/filters/Splitter.h"
#include "platform/com/ClassTable.h"
#include "platform/filters/DeviceList.h"

namespace nolvaret {

void RegisterMediaFilters() {
    // CLSID_WMAsfReader creates the same Splitter, whose ClassId() still answers CLSID_ZSplitter.
    RegisterClasses({
        {CLSID_ZSplitter, CreateObject<Splitter>},
        {CLSID_WMAsfReader, CreateObject<Splitter>},
        {CLSID_ZVideoDecoder, CreateObject<VideoDecoderFilter>},
        {CLSID_ZAudioDecoder, CreateObject<AudioDecoderFilter>},
    });
    // A class ID named here needs its entry in the table above.
    RegisterFilters({
        {"Brimlecore MPEG-4 Splitter", CLSID_ZSplitter, FilterRole::Splitter},
        {"Brimlecore MXF Reader", CLSID_ZSplitter, FilterRole::Splitter},
        {"Brimlecore QT Source", CLSID_ZSplitter, FilterRole::Splitter},
        {"MPEG-2 Splitter", CLSID_ZSplitter, FilterRole::Splitter},
        {"MPEG-I Stream Splitter", CLSID_ZSplitter, FilterRole::Splitter},
        {"AVI Splitter", CLSID_ZSplitter, FilterRole::Splitter},
        {"Wave Parser", CLSID_ZSplitter, FilterRole::Splitter},
        {"Brimlecore H.264/AVC Decoder", CLSID_ZVideoDecoder, FilterRole::Decoder},
        {"AVI Decompressor", CLSID_ZVideoDecoder, FilterRole::Decoder},
        {"Brimlecore Audio Decoder", CLSID_ZAudioDecoder, FilterRole::Decoder},
        {"MPEG Audio Decoder", CLSID_ZAudioDecoder, FilterRole::Decoder},
        {"ACM Wrapper", CLSID_ZAudioDecoder, FilterRole::Decoder},
    });
}

}    // namespace nolvaret
