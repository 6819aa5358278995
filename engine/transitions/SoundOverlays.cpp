#include "transitions/SoundOverlays.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "formats/AudioProps.h"
#include "proptree/Option.h"
#include "video/Convert.h"

namespace nolvaret {
namespace {

using XMLParse::XMLNodePtr;

// Places and sizes are fractions of the picture. A negative place counts from the bottom.
constexpr Undeclared<double> kBarsSpan{"overlay_rms.db_start", 40.0};    // dB
constexpr Undeclared<double> kBarsTop{"overlay_rms.pos", 0.05};
constexpr Undeclared<double> kBarThickness{"overlay_rms.height", 0.03};
constexpr Undeclared<Color> kBarColour{"overlay_rms.color", Color{0xFF00A000}};
constexpr Undeclared<double> kBoxTop{"overlay_waveform.pos", 0.1};
constexpr Undeclared<double> kBoxWidth{"overlay_waveform.width", 0.3};
constexpr Undeclared<double> kBoxHeight{"overlay_waveform.height", 0.2};

constexpr double kLeastSpan = 0.1, kShortestBar = 2;
constexpr double kBarOpacity = 0.5, kBoxOpacity = 0.3;
constexpr double kRightMargin = 0.05;

template <class T>
T Read(const XMLNodePtr& options, const Undeclared<T>& option) {
    return GetNodeAttribute(options, option.path, option.absent);
}

double FromTop(double place) { return place < 0 ? place + 1 : place; }

// Drops the fraction. Whatever an option says, the result is far from overflowing.
int32_t Pixels(double value) { return std::isnan(value) ? 0 : static_cast<int32_t>(std::clamp(value, -1e8, 1e8)); }
int32_t NearestPixel(double value) { return Pixels(std::round(value)); }

// Empty when no overlay is drawn on this frame.
ImageView Canvas(const FrameContent& frame) {
    if (frame.props.ancData.audOutput.nValidChannels <= 0 || frame.props.vidProps.fccType == eZFCC_v210) return {};
    return MakeImageView(frame.props.vidProps, frame.video);
}

// A sample as a part of its whole range, in 32 bits.
uint32_t UnsignedSample(const uint8_t* sample, int bytes) {
    uint32_t bits = 0;
    std::memcpy(reinterpret_cast<uint8_t*>(&bits) + sizeof bits - bytes, sample, bytes);
    return bits ^ 0x80000000;
}

}    // namespace

void DrawRmsOverlay(const FrameContent& frame, const XMLNodePtr& options) {
    const ImageView canvas = Canvas(frame);
    if (!canvas) return;
    const Z_AUDIO_LOUDNESS& levels = frame.props.ancData.audOutput;
    const int channels = std::min(levels.nValidChannels, kMaxAudioChannels);
    const double span = std::max(kLeastSpan, Read(options, kBarsSpan)), place = FromTop(Read(options, kBarsTop));
    const auto colour = static_cast<uint32_t>(Read(options, kBarColour));
    const int32_t room = Pixels((1 - place) * canvas.height / channels / 2);
    const int32_t thickness = (std::min(Pixels(canvas.height * Read(options, kBarThickness)), room) + 1) & ~1;

    const int32_t left = canvas.width / 20;
    for (int i = 0; i < channels && thickness > 0; ++i) {
        const double length = std::max(kShortestBar, (levels.arrRMS[i] + span) / span * canvas.width * 9 / 10);
        const int32_t top = Pixels(canvas.height * place + 2.0 * i * thickness);
        if (const ImageView bar = RegionView(canvas, {left, top, left + NearestPixel(length), top + thickness}))
            FillImage(bar, colour, kBarOpacity);
    }
}

void DrawWaveformOverlay(const FrameContent& frame, const XMLNodePtr& options) {
    const ImageView canvas = Canvas(frame);
    const Z_AUD_PROPS& audio = frame.props.audProps;
    if (canvas.format != eZFCC_UYVY && canvas.format != eZFCC_HDYC && canvas.format != eZFCC_YUY2) return;
    if (audio.nBitsPerSample != 16 && audio.nBitsPerSample != 32) return;
    const double place = FromTop(Read(options, kBoxTop));
    const ImageView box =
        RegionView(canvas, {NearestPixel(canvas.width * (1 - Read(options, kBoxWidth) - kRightMargin)),
                            NearestPixel(canvas.height * place), NearestPixel(canvas.width * (1 - kRightMargin)),
                            NearestPixel(canvas.height * (place + Read(options, kBoxHeight)))});
    if (!box) return;
    FillImage(box, kOpaqueBlack, kBoxOpacity);

    const int luma = box.format == eZFCC_YUY2 ? 0 : 1, bytes = AudioBytesPerSample(audio.nBitsPerSample);
    const int64_t samples = AudioPropsBytesToSamples(&audio, frame.audioBytes), block = AudioBlockAlign(&audio);
    for (int64_t i = 0; i < samples; ++i) {
        const int64_t x = i * box.width / samples;
        const int64_t y = int64_t{UnsignedSample(frame.audio + i * block, bytes)} * box.height >> 32;
        uint8_t* pixel = box.planes[0].data + box.planes[0].pitch * y + 2 * x;
        pixel[luma] = 0xFF;
        pixel[1 - luma] = 0x80;
    }
}

}    // namespace nolvaret
