// The sound of frames.
#include <cmath>
#include <cstring>
#include <numbers>
#include <numeric>

#include "tests/frames/FrameTools.h"

namespace nolvaret::test {
namespace {

// Makes a frame without a picture. A null sound is allowed too, and the tests then set or fill it
// themselves.
FramePtr SoundFrame(const Z_AUD_PROPS& format, int samples, const void* sound) {
    Z_AV_PROPS props{};
    props.audProps = format;
    return MakeFrame(props, nullptr, samples, sound);
}

TEST(FrameSound, IsTheFramesOwn) {
    std::vector<int16_t> block{1, 2, 3, 4};
    FramePtr frame = SoundFrame(Sound(2), 0, nullptr);
    EXPECT_EQ(frame->FrameAudioSet_I(8, block.data()), S_OK);
    FramePtr clone = Clone(frame, eZFC_Reference);
    block.assign(4, 0);
    uint8_t* sound;
    clone->FrameAudioGetBytes(nullptr, &sound);
    std::memset(sound, 0, 8);
    // Neither clearing the block nor writing into the clone's sound may reach the frame. So
    // setting copies the block, and a clone by reference gets bytes of its own once they are asked
    // for.
    EXPECT_EQ(SoundOf<int16_t>(frame), (std::vector<int16_t>{1, 2, 3, 4}));

    // A size without bytes gives silence. Six bytes are three 16-bit values, so the size need not
    // be a whole number of stereo samples.
    frame->FrameAudioSet_I(6, nullptr);
    EXPECT_EQ(SoundOf<int16_t>(frame), (std::vector<int16_t>{0, 0, 0}));
    // Size 0 takes the sound away, and its address is null from then on.
    frame->FrameAudioSet_I(0, nullptr);
    frame->FrameAudioGetBytes(nullptr, &sound);
    EXPECT_EQ(sound, nullptr);
}

TEST(FrameSound, IsSetWithItsFormat) {
    ComPtr<IZFFrame> frame = SoundFrame(Sound(2), 4, nullptr).As<IZFFrame>();
    Z_AUD_PROPS format = Sound(6, 24);
    EXPECT_EQ(frame->ZFAudioAlloc(&format, 5), S_OK);
    int32_t size, samples;
    Z_AV_PROPS props;
    frame->ZFAudioGetBytes(&size, nullptr);
    frame->ZFAVPropsGet(&props, &samples);
    // Five samples of 6 channels with 3 bytes each make 90 bytes. The old stereo format must not
    // enter into this.
    EXPECT_EQ(size, 5 * 6 * 3);
    EXPECT_EQ(samples, 5);
    EXPECT_EQ(props.audProps.nChannels, 6);

    format.nBitsPerSample = 7;
    EXPECT_EQ(frame->ZFAudioSet(&format, 10, nullptr), E_INVALIDARG);
    EXPECT_EQ(frame->ZFAudioSet(nullptr, -1, nullptr), E_INVALIDARG);
    format = Sound(32, 32);
    // 32 channels of 4 bytes times INT32_MAX samples is nearly 2^38 bytes. The product must be
    // seen as too large and not wrap round to a small size.
    EXPECT_EQ(frame->ZFAudioAlloc(&format, INT32_MAX), E_OUTOFMEMORY);
    // An empty format removes the sound, whatever size comes with it.
    format = {};
    EXPECT_EQ(frame->ZFAudioSet(&format, 10, nullptr), S_OK);
    frame->ZFAudioGetBytes(&size, nullptr);
    EXPECT_EQ(size, 0);
}

TEST(FrameSound, UpdateTouchesOnlyThePlanesThatWereAskedFor) {
    constexpr int kSamples = 50;
    std::vector<uint8_t> sound(kSamples * 4 * 3);
    std::iota(sound.begin(), sound.end(), uint8_t(1));
    FramePtr frame = SoundFrame(Sound(4, 24), kSamples, sound.data());
    auto planes = frame.As<IZFFrame>();
    int32_t size;
    uint8_t* plane;
    ASSERT_EQ(planes->ZFAudioChannelGetBytes(1, &size, &plane), S_OK);
    // The planes of 24-bit sound hold floats, so 50 samples take 200 bytes here but 150 in the
    // frame.
    ASSERT_EQ(size, kSamples * 4);
    for (int i = 0; i < kSamples; ++i) reinterpret_cast<float*>(plane)[i] = 0.5f;
    EXPECT_EQ(planes->ZFAudioChannelsUpdate(), S_OK);

    const auto changed = SoundOf<uint8_t>(frame);
    for (size_t i = 0; i < sound.size(); ++i) {
        // Byte i belongs to channel i / 3 % 4. In channel 1, 0.5 becomes 0x3FFFFF, stored as FF FF
        // 3F: byte 5 is the third of its sample, so 0x3F. The other channels must keep their exact
        // bytes, with no rounding on a way through floats.
        const int wanted = i / 3 % 4 != 1 ? sound[i] : i % 3 == 2 ? 0x3F : 0xFF;
        ASSERT_EQ(changed[i], wanted) << i;
    }
}

TEST(FrameSound, AskingForAChannelMakesIt) {
    const int16_t sound[] = {1, 2, 3, 4};
    FramePtr frame = SoundFrame(Sound(2), 2, sound);
    auto planes = frame.As<IZFFrame>();
    uint8_t *first, *fourth, *again;
    int32_t size;
    planes->ZFAudioChannelGetBytes(0, nullptr, &first);
    // This write is still only in the plane when channel 3 is asked for, and must outlast the
    // growth to four channels.
    reinterpret_cast<int16_t*>(first)[1] = 30;
    ASSERT_EQ(planes->ZFAudioChannelGetBytes(3, &size, &fourth), S_OK);
    ASSERT_EQ(size, 4);
    EXPECT_EQ(reinterpret_cast<int16_t*>(fourth)[0], 0);
    reinterpret_cast<int16_t*>(fourth)[0] = 9;
    planes->ZFAudioChannelsUpdate();
    // Channel 2 came into being along with channel 3 and is silent. The samples are 1, 2, 0, 9 and
    // 30, 4, 0, 0.
    EXPECT_EQ(SoundOf<int16_t>(frame), (std::vector<int16_t>{1, 2, 0, 9, 30, 4, 0, 0}));

    // What is changed elsewhere meanwhile shows when a plane is asked for anew.
    uint8_t* block;
    frame->FrameAudioGetBytes(nullptr, &block);
    reinterpret_cast<int16_t*>(block)[0] = 77;
    planes->ZFAudioChannelGetBytes(0, nullptr, &again);
    EXPECT_EQ(reinterpret_cast<int16_t*>(again)[0], 77);
    // Number 32 is refused and does not make the sound grow to 33 channels.
    EXPECT_EQ(planes->ZFAudioChannelGetBytes(32, nullptr, &again), E_INVALIDARG);
}

TEST(FrameSound, ChannelsAreRemapped) {
    const int16_t sound[] = {1, 2, 3, 4};
    FramePtr frame = SoundFrame(Sound(2), 2, sound);
    // Each number names the old channel that a new one is copied from, so the sample 1, 2 becomes
    // 1, 1, 1, 2.
    EXPECT_EQ(frame.As<IZFFrame>()->ZFAVPropsSet(nullptr, u"0, 0, 0, 1"), S_OK);
    EXPECT_EQ(SoundOf<int16_t>(frame), (std::vector<int16_t>{1, 1, 1, 2, 3, 3, 3, 4}));
    EXPECT_EQ(PropsOf(frame).audProps.nChannels, 4);
    // There is no channel 5 among the four, so the one new channel is silent.
    EXPECT_EQ(frame.As<IZFFrame>()->ZFAVPropsSet(nullptr, u"5"), S_OK);
    EXPECT_EQ(SoundOf<int16_t>(frame), (std::vector<int16_t>{0, 0}));
    EXPECT_EQ(frame.As<IZFFrame>()->ZFAVPropsSet(nullptr, nullptr), E_INVALIDARG);
}

TEST(FrameSound, GainIsAnEvenRamp) {
    const std::vector<float> ones(20, 1.0f);
    FramePtr frame = SoundFrame(Sound(2, -32), 10, ones.data());
    EXPECT_EQ(frame.As<IZFFrame>()->ZFAudioGain(u"1", 0, -200), S_OK);
    const auto sound = SoundOf<float>(frame);
    for (size_t i = 0; i < 10; ++i) {
        EXPECT_EQ(sound[2 * i], 1.0f);
        // The ramp is even in amplitude, not in decibels. -200 dB is practically 0, so sample 3 is
        // multiplied by 0.7, and the last one by 0.1, as the end value lies just past the block.
        EXPECT_NEAR(sound[2 * i + 1], 1 - double(i) / 10, 1e-6);
    }
}

TEST(FrameSound, GainMeasures) {
    std::vector<int16_t> sine;
    for (int i = 0; i < 1920; ++i) {
        // A period has 48 samples, so the 1920 hold 40 whole periods and the mean is not bent by a
        // cut one.
        sine.push_back(int16_t(std::lround(32767 * std::sin(2 * std::numbers::pi * i / 48))));
        sine.push_back(0);
    }
    FramePtr frame = SoundFrame(Sound(2), 1920, sine.data());
    Z_AV_PROPS props = PropsOf(frame);
    // A mark to show that measuring leaves this field alone.
    props.ancData.audOutput.arrEBUMode_M[0] = -23;
    frame->FrameAVPropsSet(&props);
    auto gain = frame.As<IZFFrame>();

    EXPECT_EQ(gain->ZFAudioGain(nullptr, 0, 0), S_OK);
    EXPECT_EQ(SoundOf<int16_t>(frame), sine);
    Z_AUDIO_LOUDNESS output = PropsOf(frame).ancData.audOutput;
    EXPECT_EQ(output.nValidChannels, 2);
    // A sine at full scale reads as 0 dB, so the level is relative to such a sine and not to a
    // constant full value.
    EXPECT_NEAR(output.arrRMS[0], 0, 0.02);
    EXPECT_NEAR(output.arrVUMeter[0], -0.15, 0.02);
    EXPECT_NEAR(output.arrVUPeaks[0], -0.07, 0.02);
    EXPECT_EQ(output.arrRMS[1], -100);
    EXPECT_EQ(output.arrEBUMode_M[0], -23);

    gain->ZFAudioGain(nullptr, -20, -20);
    EXPECT_NEAR(PropsOf(frame).ancData.audOutput.arrRMS[0], -20, 0.05);
    // audOriginal holds the levels before the gain and audOutput those after it.
    EXPECT_NEAR(PropsOf(frame).ancData.audOriginal.arrRMS[0], 0, 0.02);
}

TEST(FrameSound, IsConvertedWithTheFrame) {
    const int16_t sound[] = {16384, -16384};
    FramePtr frame = SoundFrame(Sound(1), 2, sound);
    Z_AV_PROPS target{};
    target.audProps = Sound(2, -32);
    ComPtr<IZFFrame> converted;
    ASSERT_EQ(frame.As<IZFFrame>()->ZFConvert(converted.Put(), &target), S_OK);
    const auto floats = SoundOf<float>(converted.As<IZFFrame_I>());
    ASSERT_EQ(floats.size(), 4u);
    // 16384 / 32768 is 0.5. The mono sound goes to the first channel and the second is silent.
    EXPECT_NEAR(floats[0], 0.5, 1e-4);
    EXPECT_EQ(floats[1], 0);
    EXPECT_NEAR(floats[2], -0.5, 1e-4);

    target.audProps.nSamplesPerSec = 44100;
    ComPtr<IZFFrame> asItWas;
    // The sampling rate is not converted. S_FALSE tells so, and the result keeps 48000.
    EXPECT_EQ(frame.As<IZFFrame>()->ZFConvert(asItWas.Put(), &target), S_FALSE);
    EXPECT_EQ(PropsOf(asItWas.As<IZFFrame_I>()).audProps.nSamplesPerSec, 48000);
}

}    // namespace
}    // namespace nolvaret::test
