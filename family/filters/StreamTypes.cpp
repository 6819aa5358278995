/*
 * Builds the media types of a stream before and after decoding. Both come from the same picture
 * and sound builders; a packet type then carries a compressed code, has no fixed sample size, and
 * takes the whole description along in an object behind `pUnk`. DescriptionIn asks that object for
 * a private interface to get the description back. Codes that would name raw pixels or samples are
 * replaced on the way.
 */
#include "family/filters/StreamTypes.h"

#include <utility>

#include "formats/FrameDuration.h"
#include "formats/MediaTypes.h"
#include "platform/com/Object.h"

Z_INTERFACE(IZStreamDescription_I, "A3F1C6D0-52B7-4E19-8D4A-7C90E5B21F10")
struct IZStreamDescription_I : IUnknown {
    virtual const nolvaret::StreamDescription& Description_I() const = 0;
};

namespace nolvaret {
namespace {

// Lives by reference count, so the pointer that DescriptionIn gives is good only while a type
// still refers to the holder. The description is const and needs no lock.
class DescriptionHolder final : public ComObject<DescriptionHolder, IZStreamDescription_I> {
public:
    using Exposes = Interfaces<IZStreamDescription_I>;
    explicit DescriptionHolder(StreamDescription stream) : stream_(std::move(stream)) {}
    const StreamDescription& Description_I() const override { return stream_; }

private:
    const StreamDescription stream_;
};

// The codes that the preference lists know these by.
constexpr std::pair<AVCodecID, uint32_t> kVideoCodes[] = {
    {AV_CODEC_ID_H264, MKTAG('H', '2', '6', '4')},
    {AV_CODEC_ID_MPEG1VIDEO, MKTAG('M', 'P', 'G', '2')},
    {AV_CODEC_ID_MPEG2VIDEO, MKTAG('M', 'P', 'G', '2')},
    {AV_CODEC_ID_MJPEG, MKTAG('M', 'J', 'P', 'G')},
};
constexpr uint32_t kAnyVideo = MKTAG('F', 'F', 'M', 'P');

// av_codec_get_tag wants a list of tables that ends with null. It gives 0 for a codec that is in
// none of them.
uint32_t CodeIn(const AVCodecTag* table, AVCodecID codec) {
    const AVCodecTag* const tables[] = {table, nullptr};
    return av_codec_get_tag(tables, codec);
}

// Packets must never pass for pixels.
uint32_t VideoCode(AVCodecID codec) {
    // This list wins over the RIFF table: MPEG-1 goes out as MPG2, just like MPEG-2.
    for (const auto& [id, code] : kVideoCodes)
        if (id == codec) return code;
    const uint32_t code = CodeIn(avformat_get_riff_video_tags(), codec);
    // The general code stands in for two cases: a codec without a tag, and a tag that is also the
    // code of a pixel format.
    return code == 0 || FindPixelFormatRow(static_cast<eZFCC>(code)) >= 0 ? kAnyVideo : code;
}

// Nor for samples.
uint16_t WaveTag(AVCodecID codec) {
    const uint32_t tag = CodeIn(avformat_get_riff_audio_tags(), codec);
    // From WAVE_FORMAT_EXTENSIBLE, 0xFFFE, on, a tag would need a longer header than SoundType
    // writes, or more than 16 bits. MP3's 0x55 passes; a refused tag becomes 0.
    return tag == WAVE_FORMAT_PCM || tag >= WAVE_FORMAT_EXTENSIBLE ? 0 : static_cast<uint16_t>(tag);
}

CAMMediaType SoundType(const Z_AUD_PROPS& format, uint16_t tag) {
    WAVEFORMATEX wave = AudioPropsToWaveFormat(&format);
    wave.wFormatTag = tag;
    return CAMMediaType(MEDIATYPE_Audio, SubtypeFromCode(tag), FORMAT_WaveFormatEx, sizeof wave, &wave);
}

// Only for a type whose format block PictureType has filled; nothing is checked here.
VIDEOINFOHEADER2& HeaderOf(CAMMediaType& type) { return *reinterpret_cast<VIDEOINFOHEADER2*>(type.pbFormat); }

CAMMediaType PicturePacketType(const StreamDescription& stream) {
    const uint32_t code = VideoCode(stream.Stream().codec->codec_id);
    CAMMediaType type = PictureType(stream.video);
    type.subtype = SubtypeFromCode(code);
    // PictureType gives an empty type for an impossible picture, and then there is no header to
    // write to.
    if (type.pbFormat) HeaderOf(type).bmiHeader.biCompression = code;
    return type;
}

}    // namespace

bool StreamDescription::IsPcm() const {
    const AVCodecID codec = Stream().codec->codec_id;
    return codec >= AV_CODEC_ID_PCM_S16LE && codec < AV_CODEC_ID_ADPCM_IMA_QT;    // FFmpeg's range for them
}

CAMMediaType PacketType(const StreamDescription& stream) {
    CAMMediaType type = stream.IsPictures() ? PicturePacketType(stream)
                                            : SoundType(stream.audio, WaveTag(stream.Stream().codec->codec_id));
    // Packets differ in length, so the sample size of raw pictures or sound doesn't hold for them.
    type.bFixedSizeSamples = false;
    type.lSampleSize = 0;
    // Detach hands the holder's one reference to the type, which releases it with the rest.
    type.pUnk = MakeObject<DescriptionHolder>(stream).Detach();
    return type;
}

const StreamDescription* DescriptionIn(const AM_MEDIA_TYPE& type) {
    const ComPtr<IZStreamDescription_I> holder = QueryFor<IZStreamDescription_I>(type.pUnk);
    // The local reference ends here; the result lives on through the one in `type.pUnk`.
    return holder ? &holder->Description_I() : nullptr;
}

CAMMediaType PictureType(const Z_VID_PROPS& format) {
    CAMMediaType type;
    if (FAILED(CreateVideoMediaType(&type, format.fccType, FORMAT_VideoInfo2, format.nWidth, format.nHeight, 0, false)))
        return CAMMediaType();
    VIDEOINFOHEADER2& header = HeaderOf(type);
    // The header counts in units of 100 ns: 25 pictures a second are 400000.
    header.AvgTimePerFrame = FpsToFrameDuration(format.dblRate, 0);
    header.dwPictAspectRatioX = format.nAspectX;
    header.dwPictAspectRatioY = format.nAspectY;
    if (format.eInterlace == eZI_Field1First)
        header.dwInterlaceFlags = AMINTERLACE_IsInterlaced | AMINTERLACE_Field1First;
    // Field 2 first has no flag of its own; it is interlaced without Field1First.
    if (format.eInterlace == eZI_Field2First) header.dwInterlaceFlags = AMINTERLACE_IsInterlaced;
    return type;
}

CAMMediaType DecodedType(const StreamDescription& stream) {
    return stream.IsPictures() ? PictureType(stream.video) : SoundType(stream.audio, WAVE_FORMAT_PCM);
}

}    // namespace nolvaret
