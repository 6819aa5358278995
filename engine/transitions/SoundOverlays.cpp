/*
 * Draws a frame's own sound into its picture, in place: one level bar for each channel, or the
 * first channel's waveform in a darkened box. Both drawing functions start from the same canvas,
 * which is empty when the frame has no measured channels. They read their geometry from the
 * options as fractions of that canvas, turn it into pixels and ask RegionView for the part to draw
 * into; an empty part is skipped. Nothing is kept from one frame to the next.
 */
#include "transitions/SoundOverlays.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "formats/AudioProps.h"
#include "proptree/OptionAccess.h"
#include "transitions/OverlayOptions.h"
#include "video/Convert.h"

namespace nolvaret {
namespace {

using namespace overlay_options;
using XMLParse::XMLNodePtr;

constexpr double kLeastSpan = 0.1, kShortestBar = 2, kShortestInV210 = 12;    // that holds a whole group of pixels
constexpr double kBarOpacity = 0.5, kBoxOpacity = 0.3;
constexpr double kRightMargin = 0.05;

// A negative position counts from the bottom edge: -0.25 becomes 0.75 of the height.
double FromTop(double position) { return position < 0 ? position + 1 : position; }

// Drops the fraction. Clamped, so that no value of an option overflows the sums.
int32_t Pixels(double value) { return std::isnan(value) ? 0 : static_cast<int32_t>(std::clamp(value, -1e8, 1e8)); }
int32_t NearestPixel(double value) { return Pixels(std::round(value)); }

// Empty when no overlay is drawn on this frame.
ImageView Canvas(const FrameContent& frame) {
    if (frame.props.ancData.audOutput.nValidChannels <= 0) return {};
    return MakeImageView(frame.props.vidProps, frame.video);
}

// A sample as a part of its whole range, in 32 bits.
uint32_t UnsignedSample(const uint8_t* sample, int bytes) {
    uint32_t bits = 0;
    // The sample fills the upper bytes of the word, so a 16-bit 0x8000 becomes 0x80000000 and both
    // sizes share one scale.
    std::memcpy(reinterpret_cast<uint8_t*>(&bits) + sizeof bits - bytes, sample, bytes);
    // Flipping the sign bit puts signed values in unsigned order: the lowest becomes 0, and
    // silence the middle, 0x80000000.
    return bits ^ 0x80000000;
}

}    // namespace

void DrawRmsOverlay(const FrameContent& frame, const XMLNodePtr& options) {
    const ImageView canvas = Canvas(frame);
    if (!canvas) return;
    const Z_AUDIO_LOUDNESS& levels = frame.props.ancData.audOutput;
    const int channels = std::min(levels.nValidChannels, kMaxAudioChannels);
    const double span = std::max(kLeastSpan, ReadOption(options, kBarsSpan)),
                 position = FromTop(ReadOption(options, kBarsTop));
    const auto colour = static_cast<uint32_t>(ReadOption(options, kBarColour));
    // Half of each channel's share, since a gap as thick as the bar follows it. From the middle of
    // 1080 rows, two channels get 540 / 2 / 2 = 135 each, which the next step rounds up to an even
    // 136.
    const int32_t room = Pixels((1 - position) * canvas.height / channels / 2);
    const int32_t thickness = (std::min(Pixels(canvas.height * ReadOption(options, kBarThickness)), room) + 1) & ~1;

    const double shortest = canvas.format == eZFCC_v210 ? kShortestInV210 : kShortestBar;
    const int32_t left = canvas.width / 20;
    for (int i = 0; i < channels && thickness > 0; ++i) {
        // A level of 0 fills nine tenths of the width and one of -span nothing, which is raised to
        // the shortest bar. With a span of 60, a level of -15 on 1920 pixels gives 45 / 60 * 1728
        // = 1296.
        const double length = std::max(shortest, (levels.arrRMS[i] + span) / span * canvas.width * 9 / 10);
        const int32_t top = Pixels(canvas.height * position + 2.0 * i * thickness);
        if (const ImageView bar = RegionView(canvas, {left, top, left + NearestPixel(length), top + thickness}))
            FillImage(bar, colour, kBarOpacity);
    }
}

void DrawWaveformOverlay(const FrameContent& frame, const XMLNodePtr& options) {
    const ImageView canvas = Canvas(frame);
    const Z_AUD_PROPS& audio = frame.props.audProps;
    if (canvas.format != eZFCC_UYVY && canvas.format != eZFCC_HDYC && canvas.format != eZFCC_YUY2) return;
    if (audio.nBitsPerSample != 16 && audio.nBitsPerSample != 32) return;
    const double position = FromTop(ReadOption(options, kBoxTop));
    const ImageView box =
        RegionView(canvas, {NearestPixel(canvas.width * (1 - ReadOption(options, kBoxWidth) - kRightMargin)),
                            NearestPixel(canvas.height * position), NearestPixel(canvas.width * (1 - kRightMargin)),
                            NearestPixel(canvas.height * (position + ReadOption(options, kBoxHeight)))});
    if (!box) return;
    FillImage(box, kOpaqueBlack, kBoxOpacity);

    // Luma is the second byte of each pixel in UYVY and HDYC, and the first in YUY2.
    const int luma = box.format == eZFCC_YUY2 ? 0 : 1, bytes = AudioBytesPerSample(audio.nBitsPerSample);
    const int64_t samples = AudioPropsBytesToSamples(&audio, frame.audioBytes), block = AudioBlockAlign(&audio);
    for (int64_t i = 0; i < samples; ++i) {
        const int64_t x = i * box.width / samples;
        // The product needs 64 bits; its upper half is a row from 0 to height - 1. Silence in a
        // box of 200 rows lands on row 100.
        const int64_t y = int64_t{UnsignedSample(frame.audio + i * block, bytes)} * box.height >> 32;
        uint8_t* pixel = box.planes[0].data + box.planes[0].pitch * y + 2 * x;
        pixel[luma] = 0xFF;
        // The other byte is one of the two colour values that a pair of pixels shares; 0x80 is its
        // neutral middle.
        pixel[1 - luma] = 0x80;
    }
}

}    // namespace nolvaret
