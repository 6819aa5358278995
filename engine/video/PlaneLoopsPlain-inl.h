// The loops in plain C++. Included once for PlainPlanes and once for each kind of processor.

template <class Sample>
inline int SampleAt(const uint8_t* at) {
    Sample sample;
    std::memcpy(&sample, at, sizeof sample);
    return sample;
}
template <class Sample>
inline void SetSample(uint8_t* at, int sample) {
    const auto stored = static_cast<Sample>(sample);
    std::memcpy(at, &stored, sizeof stored);
}

// Every share is rounded by itself, to 1/64, as the vector versions do.
inline uint8_t BlendSample(const uint8_t* in, ptrdiff_t pitch, const int16_t* weights, int taps) {
    int sum = 32;
    for (int t = 0; t < taps; ++t) sum += ((in[t * pitch] << 7) * weights[t] + (1 << 14)) >> 15;
    sum >>= 6;
    return static_cast<uint8_t>(sum < 0 ? 0 : sum > 255 ? 255 : sum);
}

// Weights in bytes: up to three lines are rounded down, more of them up.
inline uint8_t BlendSampleInBytes(const uint8_t* in, ptrdiff_t pitch, const int16_t* weights, int taps) {
    int sum = taps > 3 ? 255 : 0;
    for (int t = 0; t < taps; ++t) sum += in[t * pitch] * weights[t];
    return static_cast<uint8_t>(sum >> 8);
}

// Rounding so many shares would add up to visible steps.
constexpr int kMostRoundedShares = 48;

// For pictures that become tiny.
template <class Sample>
inline void BlendMany(const uint8_t* in, ptrdiff_t pitch, const int16_t* weights, int taps, uint8_t* out, int samples) {
    constexpr int kChunk = 256, size = sizeof(Sample), kMost = size == 1 ? 255 : 32767;
    for (int x = 0; x < samples; x += kChunk, in += size * kChunk, out += size * kChunk) {
        const int count = samples - x < kChunk ? samples - x : kChunk;
        int32_t sums[kChunk];
        for (int i = 0; i < count; ++i) sums[i] = 1 << 13;
        for (int t = 0; t < taps; ++t)
            for (int i = 0; i < count; ++i) sums[i] += SampleAt<Sample>(in + t * pitch + size * i) * weights[t];
        for (int i = 0; i < count; ++i) {
            const int sum = sums[i] >> 14;
            SetSample<Sample>(out + size * i, sum < 0 ? 0 : sum > kMost ? kMost : sum);
        }
    }
}

inline void Blend(const FilterTable& filter, int begin, int end, PlaneIn in, PlaneOut out, int bytes) {
    for (int row = begin; row < end; ++row, out.data += out.pitch) {
        const uint8_t* first = in.data + in.pitch * filter.first[row];
        const int16_t* weights = &filter.weights[size_t(row) * filter.taps];
        if (filter.taps == 1) {
            std::memcpy(out.data, first, bytes);
            continue;
        }
        if (filter.taps > kMostRoundedShares) {
            BlendMany<uint8_t>(first, in.pitch, weights, filter.taps, out.data, bytes);
            continue;
        }
        for (int x = 0; x < bytes; ++x)
            out.data[x] = filter.inBytes ? BlendSampleInBytes(first + x, in.pitch, weights, filter.taps)
                                         : BlendSample(first + x, in.pitch, weights, filter.taps);
    }
}

inline void Transpose(PlaneIn in, PlaneOut out, int width, int height) {
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) out.data[x * out.pitch + y] = in.data[y * in.pitch + x];
}

// ---- Words ----

// Every share is rounded to a whole word, as the vector versions do: the last bits of it are there for that.
inline int BlendWord(const uint8_t* in, ptrdiff_t pitch, const int16_t* weights, int taps) {
    int sum = 0;
    for (int t = 0; t < taps; ++t) sum += (SampleAt<uint16_t>(in + t * pitch) * weights[t] + (1 << 14)) >> 15;
    return sum < 0 ? 0 : sum > 16383 ? 32767 : 2 * sum;
}

// Rounding so many shares would add up to a step.
constexpr int kMostRoundedWords = 12;

inline void BlendWords(const FilterTable& filter, int begin, int end, PlaneIn in, PlaneOut out, int samples) {
    for (int row = begin; row < end; ++row, out.data += out.pitch) {
        const uint8_t* first = in.data + in.pitch * filter.first[row];
        const int16_t* weights = &filter.weights[size_t(row) * filter.taps];
        if (filter.taps == 1)
            std::memcpy(out.data, first, 2 * size_t(samples));
        else if (filter.taps > kMostRoundedWords)
            BlendMany<uint16_t>(first, in.pitch, weights, filter.taps, out.data, samples);
        else
            for (int x = 0; x < samples; ++x)
                SetSample<uint16_t>(out.data + 2 * x, BlendWord(first + 2 * x, in.pitch, weights, filter.taps));
    }
}

inline void TransposeWords(PlaneIn in, PlaneOut out, int width, int height) {
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x)
            SetSample<uint16_t>(out.data + x * out.pitch + 2 * y, SampleAt<uint16_t>(in.data + y * in.pitch + 2 * x));
}
