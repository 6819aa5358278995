// The loops in plain C++. Included once for PlainPlanes and once for each kind of processor.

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
inline void BlendManyRows(const uint8_t* in, ptrdiff_t pitch, const int16_t* weights, int taps, uint8_t* out,
                          int bytes) {
    constexpr int kChunk = 256;
    for (int x = 0; x < bytes; x += kChunk) {
        const int count = bytes - x < kChunk ? bytes - x : kChunk;
        int32_t sums[kChunk];
        for (int i = 0; i < count; ++i) sums[i] = 1 << 13;
        for (int t = 0; t < taps; ++t)
            for (int i = 0; i < count; ++i) sums[i] += in[t * pitch + x + i] * weights[t];
        for (int i = 0; i < count; ++i) {
            const int sum = sums[i] >> 14;
            out[x + i] = static_cast<uint8_t>(sum < 0 ? 0 : sum > 255 ? 255 : sum);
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
            BlendManyRows(first, in.pitch, weights, filter.taps, out.data, bytes);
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
