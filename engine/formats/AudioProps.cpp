/*
 * Checks and completes audio records and converts amounts of sound between bytes, samples and
 * time. AudioPropsCheckFormat decides which formats can be handled, and AudioPropsIsValid builds
 * on it. The byte conversions go through AudioBlockAlign, whose 0 for an unusable record keeps
 * them from dividing by zero. The usual time conversions calculate in double and round to the
 * nearest, while the two exact ones share Scale and stay in integers. No state is kept.
 */
#include "formats/AudioProps.h"

#include <cstdlib>

#include "foundation/RefTime.h"

namespace nolvaret {
namespace {

// amount * rate / divisor, rounded down or up.
int64_t Scale(int64_t amount, int64_t rate, int64_t divisor, bool roundUp) {
    // Whole divisors are scaled apart from the remainder, so the product stays far smaller than
    // amount * rate. 48001 samples at 48000 Hz give 10000000 + 208 units of 100 ns, or + 209
    // rounded up.
    return amount / divisor * rate + (amount % divisor * rate + (roundUp ? divisor - 1 : 0)) / divisor;
}

// Read as unsigned, so only a null record or a rate of 0 gives the 0 that callers take as
// unusable.
int64_t SampleRate(const Z_AUD_PROPS* props) { return props ? static_cast<uint32_t>(props->nSamplesPerSec) : 0; }

std::string BinaryDigits(uint32_t bits) {
    std::string digits;
    for (; bits != 0; bits >>= 1) digits.insert(digits.begin(), bits & 1 ? '1' : '0');
    return digits.empty() ? "0" : digits;
}

}    // namespace

bool AudioPropsCheckFormat(const Z_AUD_PROPS* props) {
    if (!props) return false;
    // "No sound" passes before rate and bits are looked at, so these may hold anything.
    if (props->nChannels < 0) return true;
    if (props->nChannels == 0 || props->nChannels > kMaxAudioChannels || props->nSamplesPerSec <= 800) return false;
    switch (props->nBitsPerSample) {
        case -32:
        case 16:
        case 20:
        case 24:
        case 32:
            return true;
        default:
            return false;
    }
}

bool AudioPropsIsValid(const Z_AUD_PROPS* props, bool strict) {
    // "No sound" passes the format check, so the channels are tested again. Only real sound is
    // valid here.
    if (strict) return AudioPropsCheckFormat(props) && props->nChannels > 0;
    return props && (props->nChannels > 0 || props->nSamplesPerSec > 0 || props->nBitsPerSample != 0);
}

bool AudioPropsMatch(const Z_AUD_PROPS* a, const Z_AUD_PROPS* b) {
    if (!a || !b) return a == b;
    return a->nChannels == b->nChannels && a->nBitsPerSample == b->nBitsPerSample &&
           a->nSamplesPerSec == b->nSamplesPerSec;
}

Z_AUD_PROPS AudioPropsResolve(const Z_AUD_PROPS* request, const Z_AUD_PROPS* fallback) {
    if (!request) return fallback ? *fallback : Z_AUD_PROPS{};
    Z_AUD_PROPS result = *request;
    // "No sound" is a complete request. Otherwise {0, 44100, 0} with a default of {2, 48000, 16}
    // becomes {2, 44100, 16}.
    if (result.nChannels < 0 || !AudioPropsIsValid(fallback)) return result;
    if (result.nSamplesPerSec < 1) result.nSamplesPerSec = fallback->nSamplesPerSec;
    if (result.nBitsPerSample == 0) result.nBitsPerSample = fallback->nBitsPerSample;
    if (result.nChannels == 0) result.nChannels = fallback->nChannels;
    return result;
}

int AudioBytesPerSample(int32_t bitsPerSample) { return (std::abs(bitsPerSample) + 7) / 8; }

int32_t AudioBlockAlign(const Z_AUD_PROPS* props) {
    return AudioPropsIsValid(props) ? AudioBytesPerSample(props->nBitsPerSample) * props->nChannels : 0;
}

int64_t AudioPropsBytesToSamples(const Z_AUD_PROPS* props, int64_t bytes) {
    int32_t block = AudioBlockAlign(props);
    return block ? bytes / block : 0;
}

int64_t AudioPropsSamplesToBytes(const Z_AUD_PROPS* props, int64_t samples) { return samples * AudioBlockAlign(props); }

int64_t AudioPropsBytesToTime(const Z_AUD_PROPS* props, int64_t bytes) {
    int32_t block = AudioBlockAlign(props);
    // The block is a double so that its product with the rate can't overflow 32 bits.
    return block ? RoundToInt64(static_cast<double>(bytes) * kSecond / (props->nSamplesPerSec * double(block))) : 0;
}

int64_t AudioPropsSamplesToTime(const Z_AUD_PROPS* props, int64_t samples) {
    return AudioPropsIsValid(props) ? RoundToInt64(static_cast<double>(samples) * kSecond / props->nSamplesPerSec) : 0;
}

int64_t AudioPropsTimeToSamples(const Z_AUD_PROPS* props, int64_t time) {
    return AudioPropsIsValid(props) ? RoundToInt64(static_cast<double>(props->nSamplesPerSec) * time / kSecond) : 0;
}

int64_t AudioPropsTimeToBytes(const Z_AUD_PROPS* props, int64_t time) {
    // By way of whole samples, so the result never ends inside a block.
    return AudioPropsTimeToSamples(props, time) * AudioBlockAlign(props);
}

int64_t AudioSamplesToTimeExact(int64_t samples, const Z_AUD_PROPS* props, bool roundUp) {
    int64_t rate = SampleRate(props);
    return rate ? Scale(samples, kSecond, rate, roundUp) : 0;
}

int64_t AudioTimeToSamplesExact(int64_t time, const Z_AUD_PROPS* props, bool roundUp) {
    int64_t rate = SampleRate(props);
    return rate ? Scale(time, rate, kSecond, roundUp) : 0;
}

std::string AudioPropsToText(const Z_AUD_PROPS* props) {
    if (!AudioPropsCheckFormat(props)) return "";
    if (props->nChannels < 0) return "disabled";
    // Float samples have negative bits: -32 is shown as "32f".
    return std::to_string(props->nChannels) + "," + std::to_string(props->nSamplesPerSec) + "," +
           std::to_string(std::abs(props->nBitsPerSample)) + (props->nBitsPerSample < 0 ? "f:" : "i:") +
           BinaryDigits(static_cast<uint32_t>(props->nTrackSplitBits));
}

}    // namespace nolvaret
