// Conversion of the sample rate as a stream: blocks follow each other without a seam.
#pragma once
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

#include "audio/PolyphaseFilter.h"
#include "audio/SampleRows.h"

namespace nolvaret {

// Output is 0.98 times the input, which leaves room for overshoot. It begins at the time of the first input sample; the
// last 32 input samples wait for the next block. Past its ends the sound is taken to go on as it came, turned about the
// outermost sample: after silence it would begin with a click. One thread at a time.
class Resampler {
public:
    // Another pair of rates or another type starts a new stream; otherwise nothing happens.
    void Configure(int32_t fromRate, int32_t toRate, SampleType type);    // Int16 or Float
    bool Has(int32_t fromRate, int32_t toRate, SampleType type) const;    // Configure would change nothing
    void Reset();                                                         // a new stream at the same rates

    // The most that Process and Drain can give for so many samples, per channel.
    size_t OutputRoom(size_t samples) const;

    // Returns the samples written to each of the `channels` planes. Equal rates copy. A channel that joins a running
    // stream begins with silence.
    size_t Process(const void* const* input, size_t samples, void* const* output, size_t channels);

    // By so many output samples the output is behind the input; 0 before a stream and behind it.
    size_t Delay() const;
    double Waiting() const;    // the same exactly, as of now

    // The end of the stream: what was still held back. The next Process starts a new one.
    size_t Drain(void* const* output, size_t channels);

private:
    void Append(const void* const* input, size_t samples, size_t channels);
    void LeadUp(size_t samples);
    size_t Run(void* const* output, size_t channels);

    SampleType type_ = SampleType::Float;
    uint32_t from_ = 0, to_ = 0;
    std::unique_ptr<const PolyphaseFilter> filter_;    // null for equal rates
    FilterPosition position_;
    size_t held_ = 0;    // samples in each channel of work_
    std::vector<std::vector<float>> work_;
    std::vector<float> scratch_;    // output of two channels on its way to 16 bits
};

}    // namespace nolvaret
