/*
 * Converts a stream between sample rates, block by block. Process appends each block as floats to
 * the samples held in work_, and Run filters as far as they reach and keeps what later outputs
 * still need. At the end Drain adds made-up samples so that the filter gets to the last real one,
 * then resets for another stream. Equal rates have no filter, and Process merely copies.
 */
#include "audio/Resampler.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <utility>

namespace nolvaret {
namespace {

constexpr size_t kAhead = PolyphaseFilter::kTaps / 2;    // input samples that the filter reads past its place
// 31, the filter's centre tap: this many samples lie before the place of an output.
constexpr size_t kBehind = PolyphaseFilter::kTaps - kAhead - 1;

// Without a common factor.
std::pair<uint32_t, uint32_t> Ratio(int32_t from, int32_t to) {
    // Rates that make no sense count as equal, which leads to plain copying.
    if (from <= 0 || to <= 0) return {1, 1};
    const int32_t common = std::gcd(from, to);
    return {uint32_t(from / common), uint32_t(to / common)};
}

}    // namespace

bool Resampler::Has(int32_t fromRate, int32_t toRate, SampleType type) const {
    return Ratio(fromRate, toRate) == std::pair(from_, to_) && type == type_;
}

void Resampler::Configure(int32_t fromRate, int32_t toRate, SampleType type) {
    // The same settings leave a running stream alone. The reduced ratio is compared, so 96000 to
    // 88200 counts as 48000 to 44100.
    if (Has(fromRate, toRate, type)) return;
    const auto [from, to] = Ratio(fromRate, toRate);
    filter_ = from == to ? nullptr : std::make_unique<PolyphaseFilter>(from, to);
    from_ = from;
    to_ = to;
    type_ = type;
    Reset();
}

void Resampler::Reset() {
    work_.clear();
    position_ = {};
    // Leaves free the places in front of the first sample, which LeadUp fills.
    held_ = kBehind;
}

size_t Resampler::OutputRoom(size_t samples) const {
    // Covers the samples that Drain appends too. From 160 to 147, with 31 held and 480 new ones,
    // it gives 500.
    return filter_ ? (held_ + samples + kAhead) * to_ / from_ + 2 : samples;
}

size_t Resampler::Delay() const { return !work_.empty() ? (kAhead * to_ + from_ - 1) / from_ : 0; }

double Resampler::Waiting() const {
    if (work_.empty() || !filter_) return 0;
    const double input = static_cast<double>(held_) - static_cast<double>(position_.start + kBehind);
    return (input * to_ - position_.phase) / from_;
}

size_t Resampler::Process(const void* const* input, size_t samples, void* const* output, size_t channels) {
    if (channels == 0) return 0;
    if (filter_) {
        // Has to be asked before Append, which fills work_.
        const bool begins = work_.empty() && samples > 0;
        Append(input, samples, channels);
        if (begins) LeadUp(samples);
        return Run(output, channels);
    }
    for (size_t c = 0; c < channels; ++c) std::memcpy(output[c], input[c], samples * SampleBytes(type_));
    return samples;
}

size_t Resampler::Drain(void* const* output, size_t channels) {
    if (!filter_ || channels == 0 || work_.empty()) return 0;
    Append(nullptr, kAhead, channels);
    size_t count = Run(output, channels);
    // Another stream may follow without a seam, so the length is rounded to the nearest sample.
    const int64_t past = int64_t(position_.start + kBehind + kAhead) - int64_t(held_);
    // `past` and the phase tell how far the next output would lie behind the end; over half an
    // output step, the last one goes. From 160 to 147, 105 samples make 96.47: 97 come out, and
    // one is dropped.
    if (count > 0 && 2 * (past * to_ + position_.phase) > from_) --count;
    Reset();
    return count;
}

// Mirrors the start through its first sample, so that value and slope continue: 10 followed by 12
// gets 8 in front. A short block repeats its last sample, and an empty one isn't allowed.
void Resampler::LeadUp(size_t samples) {
    for (auto& work : work_)
        for (size_t i = 1; i <= kBehind; ++i)
            work[kBehind - i] = 2 * work[kBehind] - work[kBehind + std::min(i, samples - 1)];
}

// Without input: the end.
void Resampler::Append(const void* const* input, size_t samples, size_t channels) {
    work_.resize(channels);
    for (size_t c = 0; c < channels; ++c) {
        work_[c].resize(std::max(work_[c].size(), held_ + samples));
        if (input)
            ConvertRow(type_, input[c], SampleType::Float, work_[c].data() + held_, samples, FullScale::PowerOfTwo);
        else
            for (size_t i = 0, last = held_ - 1; i < samples; ++i)
                work_[c][held_ + i] = 2 * work_[c][last] - work_[c][last - std::min(i + 1, last)];
    }
    held_ += samples;
}

size_t Resampler::Run(void* const* output, size_t channels) {
    const FilterPosition begin = position_;
    size_t count = 0;
    const size_t room = type_ == SampleType::Float ? 0 : OutputRoom(0);
    scratch_.resize(std::max(scratch_.size(), 2 * room));
    for (size_t c = 0; c < channels; c += 2) {
        const bool two = c + 1 < channels;
        auto target = [&](size_t i) { return room ? &scratch_[i * room] : static_cast<float*>(output[c + i]); };
        // RunFilter moves the position, so each pair has to start again from the same place.
        position_ = begin;
        count = RunFilter(*filter_, position_, held_, work_[c].data(), two ? work_[c + 1].data() : nullptr, target(0),
                          two ? target(1) : nullptr);
        for (size_t i = 0; room && i <= size_t(two); ++i)
            ConvertRow(SampleType::Float, target(i), type_, output[c + i], count, FullScale::PowerOfTwo);
    }
    // A large step can lead past the held samples. What remains stays in position_.start and skips
    // input of the next block.
    const size_t used = std::min(position_.start, held_);
    for (auto& work : work_) std::copy(work.data() + used, work.data() + held_, work.data());
    position_.start -= used;
    held_ -= used;
    return count;
}

}    // namespace nolvaret
