/*
 * Reads the options of a compressor and an amplifier for each frame and runs those that are on
 * over the frame's planes. The effects keep state between frames; a copy of it is taken before
 * each run, so that Rewind can let the same frame pass again with the same start.
 */
#include "audio/AudioProcessors.h"

#include "proptree/OptionAccess.h"

namespace nolvaret {
namespace {

// The options take their defaults from the effects' own settings, so a default is changed in one
// place.
constexpr CCompressor::Settings kCompressor;
constexpr CDynamicAmplify::Settings kAmplifier;

constexpr Option<bool> kCompress{"audio::compressor::enabled", false};
constexpr Option<double> kAttack{"audio::compressor::attack_time", kCompressor.attackSeconds};
constexpr Option<double> kDecay{"audio::compressor::decay_time", kCompressor.decaySeconds};
constexpr Option<double> kThreshold{"audio::compressor::threshold_db", kCompressor.thresholdDb};
constexpr Option<double> kRatio{"audio::compressor::ratio", kCompressor.ratio};
constexpr Option<double> kGain{"audio::compressor::gain_db", kCompressor.gainDb};
constexpr Option<bool> kAmplify{"audio::dyn_amplify::enabled", false};
constexpr Option<int32_t> kRise{"audio::dyn_amplify::attack_time", kAmplifier.attack};
constexpr Option<int32_t> kHold{"audio::dyn_amplify::release_time", kAmplifier.releaseMs};
constexpr Option<int32_t> kMost{"audio::dyn_amplify::max_amplification", kAmplifier.maxAmplification};

// Idle channels get the settings too: one that makes no sense leaves the value before it.
template <class Effect>
void RunAudioProcessor(std::vector<Effect>& effects, const typename Effect::Settings& settings,
                       const Z_AUD_PROPS& format, void* const* planes, size_t samples) {
    // Made for the largest number of channels at once, so that channels that appear later find an
    // effect and the others keep their state. The format must not have more.
    if (effects.empty()) effects.resize(kMaxAudioChannels);
    for (Effect& effect : effects) effect.Set(settings);
    for (int c = 0; c < format.nChannels; ++c) effects[size_t(c)].Process(format, planes[c], samples);
}

}    // namespace

void AudioProcessors::DeclareOptions(PropertyTree& tree) {
    // The options differ in type, hence the fold: it declares each one in the order of the list.
    const auto declare = [&](const auto&... options) { (DeclareOption(tree, options), ...); };
    declare(kCompress, kAttack, kDecay, kThreshold, kRatio, kGain, kAmplify, kRise, kHold, kMost);
}

AudioProcessors::AudioProcessors(PropertyTree& tree)
    : compress_(tree, kCompress),
      attack_(tree, kAttack),
      decay_(tree, kDecay),
      threshold_(tree, kThreshold),
      ratio_(tree, kRatio),
      gain_(tree, kGain),
      amplify_(tree, kAmplify),
      rise_(tree, kRise),
      hold_(tree, kHold),
      most_(tree, kMost) {}

void AudioProcessors::AudioProcessorsRun(const Z_AUD_PROPS& format, void* const* planes, size_t samples) {
    // Also when both effects are off; otherwise Rewind would go back to an older frame.
    before_ = effects_;
    // The values fill Settings by position. All five are doubles, so a swapped pair would compile
    // and act wrongly.
    if (compress_.Get())
        RunAudioProcessor(effects_.compressors,
                          {attack_.Get(), decay_.Get(), threshold_.Get(), ratio_.Get(), gain_.Get()}, format, planes,
                          samples);
    if (amplify_.Get())
        RunAudioProcessor(effects_.amplifiers, {rise_.Get(), hold_.Get(), most_.Get()}, format, planes, samples);
}

// The copy stays, so a frame can be repeated more than once. The options aren't taken back.
void AudioProcessors::Rewind() { effects_ = before_; }

}    // namespace nolvaret
