// The sound of one track while a frame passes: its channels taken out of the frame, folded, mixed, levelled and
// measured.
#pragma once
#include <nolvaret/Records.h>
#include <nolvaret/Results.h>

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "audio/LevelMeters.h"
#include "audio/ZChannelsBuffer.h"
#include "formats/ChannelSides.h"

namespace nolvaret {

// Linear gains of a track's places, each on its way to a target.
struct TrackGains {
    static constexpr size_t kPlaces = 32;
    std::array<double, kPlaces> current, step{}, target;    // steps per sample

    TrackGains() {
        current.fill(1);
        target.fill(1);
    }
};

// Planes here keep 32-bit integers as they are, so that sound which is only carried through keeps every bit; 16 bits
// are integers, all others floats. One thread at a time. Memory is kept from frame to frame.
class TrackAudioBuffer {
public:
    // Takes the listed channels of a frame; one that the frame lacks is silent. `sides` are those of the whole frame.
    HRESULT TrackSamplesCopy(const Z_AUD_PROPS& format, const void* interleaved, int64_t bytes,
                             std::span<const int> channels, const ChannelSides& sides = {});
    void Reset();

    bool IsEmpty() const { return samples_ == 0; }
    const Z_AUD_PROPS& Format() const { return format_; }
    uint8_t* GetChannelPtr(int channel);    // null for a channel that isn't there

    // `mix` folds surplus channels into the others. A second channel is a copy of a single one; further ones are
    // silent.
    void SetChannelCount(int count, bool mix);
    void ReorderChannels(std::span<const int> order);    // place p gets channel order[p]

    // Adds another track's channels, with surplus ones folded into the others. Returns the samples that both have.
    int32_t MixFrom(TrackAudioBuffer& source, double gain);

    // Measures, applies the gains if there are any, and measures again. Either record may be null. `silent`: the output
    // record shows -100 dB, since nothing of this is heard.
    void TrackMetersProcess(TrackGains* gains, Z_AUDIO_TRACK_LOUDNESS* input, Z_AUDIO_TRACK_LOUDNESS* output,
                            bool silent = false);

private:
    struct ChannelLevels {
        Levels before, after;
    };

    size_t SampleBytes() const { return format_.nBitsPerSample == 16 ? 2 : 4; }
    void AddPlane(const void* source, void* destination, size_t samples) const;
    const void* Scaled(const void* plane, double gain, size_t samples);
    ChannelLevels TrackChannelMeters(int channel, double& gain, double step);
    template <class Sample>
    ChannelLevels MeasureAndApply(Sample* plane, double& gain, double step) const;

    Z_AUD_PROPS format_{};
    int32_t samples_ = 0;
    ChannelSides sides_;    // none for a part of the frame: that may be 5.1 beside a pair
    ZChannelsBuffer planes_, spare_;
    std::vector<uint8_t> scratch_;
};

// A frame's interleaved samples and planes of the kind above. Planes that are null are left out.
void DeinterleaveSamples(int32_t bits, size_t channels, const void* interleaved, size_t samples, void* const* planes);
void InterleaveSamples(int32_t bits, size_t channels, const void* const* planes, size_t samples, void* interleaved);

}    // namespace nolvaret
