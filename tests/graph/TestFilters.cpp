/*
 * Provides a splitter and decoders that connect by media type but process no data, and enters them
 * into class table and device list. A letter stands for a media type throughout: the splitter
 * turns the letters of a loaded file's name into output pins, and a decoder is made from the
 * letter it takes and the one it gives.
 */
#include "tests/graph/TestFilters.h"

#include <filesystem>
#include <map>

#include "formats/MediaTypes.h"

namespace nolvaret {

namespace {

CAMMediaType TypeOfLetter(char letter) {
    const std::map<char, CAMMediaType> types = {
        {'v', Packets(MEDIATYPE_Video, kCodedVideo)},
        {'y', PictureType()},
        {'x', Packets(MEDIATYPE_Video, kUnknownCode)},
        {'a', SoundType(kCodedAudio)},
        {'p', SoundType()},
        {'z', SoundType(0x1234)},
        {'i', Packets(MEDIATYPE_Interleaved, 1234)},
    };
    // A letter not in the table throws.
    return types.at(letter);
}

ComPtr<LoadingFilter> MakeSplitter() {
    const ComPtr<LoadingFilter> splitter = MakeObject<LoadingFilter>();
    // The filter is held by a plain pointer: a counted one, kept in its own callback, would never
    // let it be freed.
    splitter->onLoad = [filter = splitter.Get()](const std::string& path) {
        const std::string letters = std::filesystem::path(path).stem();
        if (letters == "bad") return Z_E_NO_ENTRY;
        int number = 0;
        // The number counts all letters, not those of a kind: "xvp" gives x1, v2 and p3.
        for (char letter : letters) filter->AddPins({}, {{letter + std::to_string(++number), TypeOfLetter(letter)}});
        return S_OK;
    };
    return splitter;
}

ComPtr<PlainFilter> MakeDecoder(char from, char to) {
    return MakeFilter({TypeOfLetter(from)}, {{"Out", TypeOfLetter(to)}});
}

}    // namespace

CAMMediaType PictureType() {
    CAMMediaType type;
    CreateVideoMediaType(&type, eZFCC_UYVY, FORMAT_VideoInfo2, 64, 48, 0, false);
    return type;
}

CAMMediaType SoundType(uint16_t tag) {
    // Two channels of 16 bits make 4 bytes a block, and 48000 blocks make 192000 bytes a second.
    const WAVEFORMATEX wave{tag, 2, 48000, 192000, 4, 16, 0};
    return {MEDIATYPE_Audio, SubtypeFromCode(tag), FORMAT_WaveFormatEx, sizeof wave, &wave};
}

void InstallTestFilters() {
    RegisterGraphClasses();
    InstallFilter("Test Splitter", CLSID_WMAsfReader, FilterRole::Splitter, [] { return MakeSplitter(); });
    InstallFilter("Test Video Decoder", GUID{1, 0, 0, {}}, FilterRole::Decoder, [] { return MakeDecoder('v', 'y'); });
    InstallFilter("Other Video Decoder", GUID{2, 0, 0, {}}, FilterRole::Decoder, [] { return MakeDecoder('v', 'y'); });
    InstallFilter("Test Audio Decoder", GUID{3, 0, 0, {}}, FilterRole::Decoder, [] { return MakeDecoder('a', 'p'); });
    InstallFilter("DV Splitter", GUID{4, 0, 0, {}}, FilterRole::Other,
                  [] { return MakeFilter({TypeOfLetter('i')}, {{"DV", PictureType()}}); });
}

}    // namespace nolvaret
