// Levels, gain and sums of one plane of samples.
#pragma once
#include <cstddef>
#include <cstdint>

namespace nolvaret {

// In dB, at least -100. A full-scale sine has an RMS of 0 dB.
struct Levels {
    float rms;
    float vu;        // the same behind a short smoothing filter
    float vuPeak;    // 10 log10 of the smoothed amplitude; floats read 3 dB lower than 16-bit samples
};

// Each block is measured by itself, without memory of the one before.
Levels MeasureLevels(const int16_t* samples, size_t count);
Levels MeasureLevels(const float* samples, size_t count);
Levels MeasureLevelsPlain(const int16_t* samples, size_t count);
Levels MeasureLevelsPlain(const float* samples, size_t count);

// Multiplies in place by a gain (1.0 changes nothing) that moves by `step` from sample to sample, and leaves in `gain`
// what the next block begins with. 16-bit samples take the gain in steps of 1/256, at most 127.99.
void ApplyGain(int16_t* samples, size_t count, double& gain, double step = 0);
void ApplyGain(float* samples, size_t count, double& gain, double step = 0);

// The same in other steps: `one` is the factor for 1.0, in 1/2^bits.
void ApplyFixedGain(int16_t* samples, size_t count, double gain, double step, double one, int bits);

// Shortens a step that would reach or pass `target` within `count` samples, so that the ramp lands on it exactly.
// True when it does: the gain is then `target` and the step 0 from the next block on.
bool LandOnTarget(double gain, double& step, double target, size_t count);

// Adds the source onto the destination; integers saturate.
void AddPlane16s(const int16_t* source, int16_t* destination, size_t count);
void AddPlane32s(const int32_t* source, int32_t* destination, size_t count);
void AddPlane32f(const float* source, float* destination, size_t count);

}    // namespace nolvaret
