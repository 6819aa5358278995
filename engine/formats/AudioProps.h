// What a Z_AUD_PROPS means, and sound counted in bytes, samples and time (100 ns). An unusable record gives 0; a null
// one is unusable. Samples are counted per channel.
#pragma once
#include <nolvaret/Records.h>

#include <string>

namespace nolvaret {

inline constexpr int kMaxAudioChannels = 32;

// A format that we can handle, or "no sound".
bool AudioPropsCheckFormat(const Z_AUD_PROPS* props);

// Strict: sound of a format that we can handle. Loose: any field is set, so a request may be completed from a default.
bool AudioPropsIsValid(const Z_AUD_PROPS* props, bool strict = true);

// Equal apart from the split into tracks.
bool AudioPropsMatch(const Z_AUD_PROPS* a, const Z_AUD_PROPS* b);

// The request, with what it leaves open taken from a valid default.
Z_AUD_PROPS AudioPropsResolve(const Z_AUD_PROPS* request, const Z_AUD_PROPS* fallback);

int AudioBytesPerSample(int32_t bitsPerSample);       // of one channel: 20 and 24 bits take 3, float (-32) takes 4
int32_t AudioBlockAlign(const Z_AUD_PROPS* props);    // one sample of every channel; 0 for an invalid record

int64_t AudioPropsBytesToSamples(const Z_AUD_PROPS* props, int64_t bytes);
int64_t AudioPropsSamplesToBytes(const Z_AUD_PROPS* props, int64_t samples);
int64_t AudioPropsBytesToTime(const Z_AUD_PROPS* props, int64_t bytes);
int64_t AudioPropsSamplesToTime(const Z_AUD_PROPS* props, int64_t samples);
int64_t AudioPropsTimeToSamples(const Z_AUD_PROPS* props, int64_t time);    // to the nearest
int64_t AudioPropsTimeToBytes(const Z_AUD_PROPS* props, int64_t time);

// In integers, rounded down or up instead of to the nearest. Only the sample rate has to be set.
int64_t AudioSamplesToTimeExact(int64_t samples, const Z_AUD_PROPS* props, bool roundUp);
int64_t AudioTimeToSamplesExact(int64_t time, const Z_AUD_PROPS* props, bool roundUp);

std::string AudioPropsToText(const Z_AUD_PROPS* props);    // "2,48000,16i:0", as statistics show it

}    // namespace nolvaret
