/*
 * Holds the built-in table of file types and copies it into a property tree. BuiltInTypes makes
 * the rows, and AddBuiltInFileTypes turns each into a child of the given root, with the marks as
 * its text and the settings as its attributes. Nothing is interpreted here: marks, lists and class
 * ids stay plain text until a reader takes them from the tree. Names of rows and attributes are
 * looked up as text, so renaming one means changing its readers too.
 */
#include "graph/FileTypes.h"

#include <string_view>
#include <vector>

namespace nolvaret {

namespace {

// A type is recognised by a file's extension, by a URL's scheme with or without an extension, and else by what stands
// at an offset of the file: "0x00:0x000001BA" are the bytes 00 00 01 BA, "0x08:AVI" is that text.
//
// Lists of filters are tried in their order, and may name filters that aren't installed. An attribute that is named by
// a four-character code lists the decoders for that code. A type without any of the three general lists, empty ones
// included, is left to the graph's manager. "FCC" and "DV" are no types: the builder reads them by name.
struct FileType {
    // An attribute is either a general setting, such as "Splitter", or a four-character code with
    // its own decoder list, such as "XVID" under "AVI". The views point at string literals, which
    // outlive the table.
    struct Attribute {
        std::string_view name, value;
    };
    // The marks are one text with commas between them. "FCC" and "DV" leave it empty, so they have
    // no mark for a file to match.
    std::string_view name, marks;
    // Leaving an attribute out and giving it an empty value say different things: "WAV" has an
    // empty "VideoDecoder" and still counts as described by its lists, while "MKV" has none of the
    // three general ones.
    std::vector<Attribute> attributes;
};

// Shared by the codes "H264", "x264" and "avc1" of the "FCC" row, so that a change reaches all
// three.
constexpr std::string_view kH264Decoders =
    "Brimlecore H.264/AVC Decoder, IVS H264 Decoder, Microsoft DTV-DVD Video Decoder";
// For the five codes from "dv25" to "dvh6" in the "FCC" row.
constexpr std::string_view kDvcProDecoders = "Brimlecore DVCPRO-HD Video Decoder, MainConcept DVCPro HD Video Decoder";
// The same two decoders in the same order as in kDvcProDecoders; just the space after the comma
// differs. "AVI" uses this list for "DVH1" and "DV50", while its "DV25" names the first decoder
// alone.
constexpr std::string_view kAviDvcProDecoders =
    "Brimlecore DVCPRO-HD Video Decoder,MainConcept DVCPro HD Video Decoder";
// Shared by "MP4" and "F4V"; "MOV" has a list of its own.
constexpr std::string_view kMp4Splitters = "Brimlecore MPEG-4 Splitter,Brimlecore QT Source,Haali Media Splitter";
// The adjacent literals are joined, so the space after "Audio" at the end of the first belongs to
// the name "Microsoft DTV-DVD Audio Decoder" and must stay. Names and class ids in braces may be
// mixed in one list, as FilterCatalogue::ParseFilterSpec takes either.
constexpr std::string_view kMp4AudioDecoders =
    "Brimlecore Audio Decoder,Microsoft DTV-DVD Audio "
    "Decoder,{17E782B1-64AC-4105-9023-E418CF50FBA0},{A753A1EC-973E-4718-AF8E-A3F554D45C44}";

// The "FCC" row isn't tied to one file type: a stream whose subtype CodeOf turns into "MPG2" finds
// "Brimlecore MPEG-2 Decoder" there, and DecoderList puts that before the general list unless
// "fcc-first" is off. When the settings have a list for the code themselves, this row isn't asked.
// The "DV" row takes the place of the options once AddDvSplitter has found interleaved data to
// split, so its decoder lists then serve the whole file.
std::vector<FileType> BuiltInTypes() {
    return {
        {"WAV",
         ".wav",
         {{"Decode", "ffmpeg"},
          {"Splitter", "Wave Parser"},
          {"VideoDecoder", ""},
          {"AudioDecoder", ""},
          {"Parameters", ""}}},
        {"MP3",
         ".mp3",
         {{"Decode", "ffmpeg"},
          {"Splitter", "MPEG-I Stream Splitter"},
          {"VideoDecoder", ""},
          {"AudioDecoder", "MPEG Audio Decoder"},
          {"Parameters", ""}}},
        {"ASF",
         ".wmv, .wma, .asf, mms://, http://*.wmv, http://*.asf",
         {{"Decode", "ffmpeg"}, {"Parameters", "BCASFReader=0"}}},
        {"BCBRIDGE", "bcbridge://", {{"Decode", "dshow"}, {"Parameters", ""}}},
        {"BC-TSE", ".tse, .sbe, .bc-tse, .bc-sbe", {{"Decode", "ffmpeg"}, {"Parameters", ""}}},
        {"FCC",
         "",
         {{"MPG2", "Brimlecore MPEG-2 Decoder"},
          {"MJPG", "Brimlecore MJPEG Decoder, MJPEG Decompressor"},
          {"H264", kH264Decoders},
          {"x264", kH264Decoders},
          {"avc1", kH264Decoders},
          {"dv25", kDvcProDecoders},
          {"dv50", kDvcProDecoders},
          {"dvh1", kDvcProDecoders},
          {"dvh5", kDvcProDecoders},
          {"dvh6", kDvcProDecoders}}},
        {"MXF",
         ".mxf",
         {{"Decode", "ffmpeg"},
          {"Splitter", "Brimlecore MXF Reader"},
          {"VideoDecoder",
           "Brimlecore DVCPRO-HD Video Decoder, Brimlecore MPEG-2 Decoder, Brimlecore H.264/AVC Decoder"},
          {"AudioDecoder", "Brimlecore Audio Decoder"},
          {"Parameters", ""}}},
        {"MPEG-PS",
         ".mpg, .mpeg, .mpg2, .mp2, .m2v, .m2p, .vob, 0x00:0x000001BA",
         {{"Decode", "ffmpeg"},
          {"Splitter", "IVS MPEG2 Splitter PRO, MPEG-2 Demultiplexer, MPEG-2 Splitter, Haali Media Splitter"},
          {"VideoDecoder", "Brimlecore MPEG-2 Decoder, Brimlecore H.264/AVC Decoder, Microsoft DTV-DVD Video Decoder"},
          {"AudioDecoder",
           "Brimlecore Audio Decoder, IVS MP3 Decoder,{17E782B1-64AC-4105-9023-E418CF50FBA0},Microsoft DTV-DVD Audio "
           "Decoder, MPEG Audio Decoder, AC3 Filter"},
          {"Parameters", ""}}},
        {"MPEG-TS",
         ".ts, .trp",
         {{"Decode", "ffmpeg"},
          {"Splitter",
           "IVS MPEG2 Splitter PRO,IVS MPEG2 Splitter For H264,MainConcept MPEG "
           "Demultiplexer,{79DF8A70-E7D5-49DB-ADC4-A4BE0E193AA2},Haali Media Splitter,MPEG-2 Splitter"},
          {"VideoDecoder",
           "Brimlecore MPEG-2 Decoder, Brimlecore H.264/AVC Decoder,IVS H264 Decoder, Microsoft DTV-DVD Video "
           "Decoder,{6F513D27-97C3-453C-87FE-B24AE50B1601}"},
          {"AudioDecoder",
           "Brimlecore Audio Decoder, IVS MP3 Decoder,{17E782B1-64AC-4105-9023-E418CF50FBA0},Microsoft DTV-DVD Audio "
           "Decoder,MPEG Audio Decoder,{A753A1EC-973E-4718-AF8E-A3F554D45C44}"},
          {"Parameters", ""}}},
        {"MPEG-TS-H264",
         ".m2t, .m2ts, .mts",
         {{"Decode", "ffmpeg"},
          {"Splitter",
           "IVS MPEG2 Splitter For H264, MainConcept MPEG Demultiplexer,{79DF8A70-E7D5-49DB-ADC4-A4BE0E193AA2},Haali "
           "Media Splitter, IVS MPEG2 Splitter PRO,MPEG-2 Splitter"},
          {"VideoDecoder",
           "Brimlecore H.264/AVC Decoder, Brimlecore MPEG-2 Decoder, IVS H264 Decoder, Microsoft DTV-DVD Video "
           "Decoder,IVS H264 Decoder, Microsoft DTV-DVD Video Decoder,{6F513D27-97C3-453C-87FE-B24AE50B1601}"},
          {"AudioDecoder",
           " Brimlecore Audio Decoder, {17E782B1-64AC-4105-9023-E418CF50FBA0},IVS MP3 Decoder,Microsoft DTV-DVD Audio "
           "Decoder,MPEG Audio Decoder,{A753A1EC-973E-4718-AF8E-A3F554D45C44}"},
          {"Parameters", ""}}},
        {"MP4",
         ".mp4, .m4v, 0x08:mp42, 0x08:isom",
         {{"Decode", "ffmpeg"},
          {"Splitter", kMp4Splitters},
          {"VideoDecoder",
           "Brimlecore H.264/AVC Decoder,{6F513D27-97C3-453C-87FE-B24AE50B1601},Brimlecore MPEG-4 Decoder,Brimlecore "
           "MPEG-2 Decoder, Microsoft DTV-DVD Video Decoder"},
          {"AudioDecoder", kMp4AudioDecoders},
          {"Parameters", ""}}},
        {"F4V",
         ".f4v",
         {{"Decode", "ffmpeg"},
          {"Splitter", kMp4Splitters},
          {"VideoDecoder",
           "Brimlecore H.264/AVC Decoder,{6F513D27-97C3-453C-87FE-B24AE50B1601},Brimlecore MPEG-4 Decoder,Brimlecore "
           "MPEG-2 Decoder,Microsoft DTV-DVD Video Decoder"},
          {"AudioDecoder", kMp4AudioDecoders},
          {"Parameters", ""},
          {"avc1", "Microsoft DTV-DVD Video Decoder"}}},
        {"MOV",
         ".mov, 0x04:moov, 0x08:qt",
         {{"Decode", "ffmpeg"},
          {"Splitter", "Brimlecore MPEG-4 Splitter, Vantreel MPEG-4 Splitter, Brimlecore QT Source"},
          {"VideoDecoder",
           "Brimlecore H.264/AVC Decoder, Vantreel H.264/AVC Decoder, Brimlecore DVCPRO-HD Video "
           "Decoder,{6F513D27-97C3-453C-87FE-B24AE50B1601},Brimlecore MPEG-4 Decoder,Brimlecore MPEG-2 Decoder, "
           "Microsoft DTV-DVD Video Decoder"},
          {"AudioDecoder",
           "Brimlecore Audio Decoder, Vantreel Audio Decoder, Microsoft DTV-DVD Audio "
           "Decoder,{17E782B1-64AC-4105-9023-E418CF50FBA0},{A753A1EC-973E-4718-AF8E-A3F554D45C44}"},
          {"Parameters", ""}}},
        {"QT",
         ".qt, .dv, .dif, .3gp, .3gpp, .3gp2",
         {{"Decode", "ffmpeg"},
          {"Splitter", "Brimlecore QT Source,Brimlecore DV File Parser,Brimlecore MPEG-4 Decoder"},
          {"VideoDecoder", "Brimlecore H.264/AVC Decoder,Brimlecore DVCPRO-HD Video Decoder"},
          {"AudioDecoder", ""},
          {"Parameters", ""}}},
        {"AVI",
         ".avi, 0x08:AVI",
         {{"Decode", "ffmpeg"},
          {"Splitter", "AVI Splitter"},
          {"VideoDecoder",
           "AVI Decompressor,Brimlecore DVCPRO-HD Video Decoder,{78766964-0000-0010-8000-00AA00389B71}"},
          {"AudioDecoder", "ACM Wrapper,{A753A1EC-973E-4718-AF8E-A3F554D45C44}"},
          {"Parameters", ""},
          {"XVID", "{78766964-0000-0010-8000-00AA00389B71},{64697678-0000-0010-8000-00AA00389B71}"},
          {"DX50", "{78766964-0000-0010-8000-00AA00389B71}"},
          {"DIV4", "{78766964-0000-0010-8000-00AA00389B71}"},
          {"DVSD", "DV Video Decoder"},
          {"DV25", "Brimlecore DVCPRO-HD Video Decoder"},
          {"DVH1", kAviDvcProDecoders},
          {"DV50", kAviDvcProDecoders}}},
        {"DV",
         "",
         {{"Decode", "ffmpeg"},
          {"Splitter", "DV Splitter,Brimlecore DV Splitter"},
          {"VideoDecoder", "DV Video Decoder,Brimlecore DVCPRO-HD Video Decoder"},
          {"AudioDecoder", ""},
          {"Parameters", ""}}},
        {"MKV", ".mkv", {{"Decode", "ffmpeg"}, {"Parameters", ""}, {"XVID", "{64697678-0000-0010-8000-00AA00389B71}"}}},
    };
}

}    // namespace

// The root must not be null. Children are created in the order of the table, one CreateChildNode
// call for each row, without a look at what the root already holds.
void AddBuiltInFileTypes(const XMLParse::XMLNodePtr& root) {
    // The loop keeps the returned vector alive until it ends, so the references to rows and
    // attributes stay valid throughout.
    for (const FileType& type : BuiltInTypes()) {
        const XMLParse::XMLNodePtr node = root->CreateChildNode(type.name, type.marks);
        // Empty values are written too, since readers tell a missing list from an empty one: "WAV"
        // gets five attributes, three of them empty.
        for (const FileType::Attribute& attribute : type.attributes)
            SetNodeAttribute(node, attribute.name, attribute.value);
    }
}

}    // namespace nolvaret
