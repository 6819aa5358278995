// Frames with steady sound, and an object that has nothing but tracks.
#pragma once
#include <nolvaret/BStr.h>

#include <cstring>
#include <vector>

#include "audio/IZAudioImpl.h"
#include "family/frames/FrameFactory.h"
#include "formats/AudioProps.h"
#include "foundation/FrameRuntime.h"
#include "platform/com/ClassTable.h"
#include "platform/com/Object.h"

namespace nolvaret {

// The comma expression registers the frame factory while statics are set up, before a test runs,
// and gives the constant its value.
inline const bool kFramesRegistered = (RegisterClasses({{CLSID_ZFFactory, CreateFrameFactory}}), true);

// 40 ms holds at 48000 samples per second; other rates give frames of another length.
inline constexpr int kFrameSamples = 1920;

// 40 ms without a picture; null samples are silence.
inline ComPtr<IZFFrame_I> FrameOfSound(const Z_AUD_PROPS& format, const void* samples) {
    Z_AV_PROPS props{};
    props.audProps = format;
    ComPtr<IZFFrame_I> frame;
    // A format without channels gets no samples at all, which makes a frame without sound.
    FactoryCreateFrameFromMem(props, nullptr, format.nChannels > 0 ? kFrameSamples : 0, samples, frame.Put());
    // From 0 to 400'000 in units of 100 ns.
    const Z_TIME time{0, 400'000, {}, {}};
    frame->FrameTimeSet(&time);
    return frame;
}

// Channel c stays at c + 1.
inline ComPtr<IZFFrame_I> CountingFrame(int channels) {
    std::vector<int16_t> sound(size_t(kFrameSamples * channels));
    // The value depends on the channel alone, so a channel can still be recognised after it was
    // moved.
    for (size_t i = 0; i < sound.size(); ++i) sound[i] = int16_t(int(i) % channels + 1);
    return FrameOfSound({channels, 48000, 16, 0}, sound.data());
}

inline Z_AV_PROPS PropsOfFrame(const ComPtr<IZFFrame_I>& frame) {
    Z_AV_PROPS props{};
    frame->FrameAVPropsGet(&props);
    return props;
}

template <class Sample>
std::vector<Sample> SoundOf(const ComPtr<IZFFrame_I>& frame) {
    // Both start empty, so a frame that hands out no sound gives an empty vector. Sample must
    // match the frame's format, as the bytes are copied unconverted.
    int32_t bytes = 0;
    uint8_t* sound = nullptr;
    frame->FrameAudioGetBytes(&bytes, &sound);
    std::vector<Sample> samples(size_t(bytes) / sizeof(Sample));
    if (bytes > 0) std::memcpy(samples.data(), sound, size_t(bytes));
    return samples;
}

// The last 16-bit sample of each channel.
inline std::vector<int> ChannelsOf(const ComPtr<IZFFrame_I>& frame) {
    const std::vector<int16_t> sound = SoundOf<int16_t>(frame);
    // The two iterators select the last nChannels values, so the frame needs at least one sample
    // per channel.
    return {sound.end() - PropsOfFrame(frame).audProps.nChannels, sound.end()};
}

class TrackOwner final : public ComObject<TrackOwner, IZAudioImpl> {
public:
    using Exposes = Interfaces<IZAudio, IZAudio_I>;
    // The tree is a member and therefore exists by the time the constructor's body runs, but not
    // yet while the bases are built.
    TrackOwner() { InitAudio(tree); }

    ComPtr<IZAudioTrack> Track(int32_t number) {
        ComPtr<IZAudioTrack> track;
        AudioTrackGetByIndex(number, nullptr, track.Put());
        return track;
    }
    ComPtr<IZFFrame_I> Play(ComPtr<IZFFrame_I> frame, bool silent = false) {
        // Whatever frame Audio_Process leaves in the local pointer is returned, which need not be
        // the one that came in.
        Audio_Process(&frame, silent);
        return frame;
    }

    PropertyTree tree;
};

}    // namespace nolvaret
