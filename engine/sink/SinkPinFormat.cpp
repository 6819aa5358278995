/*
 * Turns a media type into the engine's picture or sound properties, or into nothing when the sink
 * can't take it. Both readers check the type before they use it, and they respect how the samples
 * lie in memory: the row size follows the incoming stride, and 8-bit sound is noted before its
 * properties are raised to 16 bits.
 */
#include "sink/SinkPinFormat.h"

#include "formats/AudioProps.h"
#include "formats/MediaTypes.h"

namespace nolvaret {

constexpr GUID kMjpegSubtype = SubtypeFromCode(0x47504A4D);    // "MJPG"

std::optional<SinkPinFormat> SinkPinFormat::FromVideoType(const AM_MEDIA_TYPE& type) {
    SinkPinFormat format;
    if (FAILED(CheckVideoInfoMediaType(&type)) || FAILED(VideoPropsFromMediaType(&type, &format.video)))
        return std::nullopt;
    format.isMjpeg = type.subtype == kMjpegSubtype;
    // Compressed pictures have no rows of pixels, so the checks and the row size below don't apply
    // to them.
    if (format.isMjpeg) return format;

    VideoImageInfo image;
    if (GetPixelFormatEntry(&type, &image) < 0 || !IsSupportedFourCC(image.code) || IsPlanarFourCC(image.code))
        return std::nullopt;
    format.video.nRowBytes = GetFourCCRowBytes(image.code, image.stride != 0 ? image.stride : image.width);
    return format;
}

std::optional<SinkPinFormat> SinkPinFormat::FromAudioType(const AM_MEDIA_TYPE& type) {
    if (FAILED(CheckAudioMediaType(&type, WAVE_FORMAT_PCM)) &&
        FAILED(CheckAudioMediaType(&type, WAVE_FORMAT_EXTENSIBLE)))
        return std::nullopt;
    WAVEFORMATEXTENSIBLE wave;
    GetWaveFormatEx(&type, &wave);
    SinkPinFormat format;
    AudioPropsFromMediaType(&type, &format.audio);
    // For 8-bit stereo this flag makes InputBlockAlign give 2, which matches the incoming blocks;
    // the raised properties alone would give 4.
    format.isEightBit = format.audio.nBitsPerSample == 8;
    if (format.isEightBit) format.audio.nBitsPerSample = 16;
    // Samples are copied as they lie, so there must be no filling between them.
    const bool fits = AudioPropsIsValid(&format.audio) && format.InputBlockAlign() == wave.Format.nBlockAlign;
    if (!fits || format.audio.nBitsPerSample < 0) return std::nullopt;
    return format;
}

int32_t SinkPinFormat::InputBlockAlign() const { return isEightBit ? audio.nChannels : AudioBlockAlign(&audio); }

Z_AV_PROPS SinkPinFormat::Props() const {
    Z_AV_PROPS props{};
    props.vidProps = video;
    props.audProps = audio;
    return props;
}

}    // namespace nolvaret
