// The row functions as plain loops. Included once for PlainRows and once for each kind of processor, where the compiler
// makes vector code of those that stay without a hand-made version.

// How YUV becomes RGB and back, in 1/256. The factors are chosen so that all sums fit into 16 bits:
// R = y + 2v + (more + rv v) / 256, G = y - v + (more + gu u + gv v) / 256, B = y + 2u + (more + bu u) / 256.
struct ColourMatrix {
    // Parts of 256 that correct the whole factors: for kBt601, V counts 2 - 103 / 256 = 1.598 in
    // red, and U counts 2 + 4 / 256 = 2.016 in blue.
    int16_t rv, gu, gv, bu;
    // White gives 220 * 255 = 56100, which kLumaShare brings to 56064 = 219 * 256, so that luma
    // ends at 235. A new set of factors has to keep the sum of 220.
    int16_t yb, yg, yr;                // Y = 16 + (yb b + yg g + yr r) / 256; their sum is 220
    // The factors of one output add up to 0, as in 56 - 37 - 19. The largest one is 56: with sums
    // of two bytes up to 510 the result stays between 16 and 240, and with the bias it fits into
    // 16 unsigned bits.
    int16_t ub, ug, ur, vb, vg, vr;    // of two pixels: U = 128 + (ub b + ug g + ur r) / 256; grey has to give 0
};
inline constexpr ColourMatrix kBt601{-103, -100, 48, 4, 25, 129, 66, 56, -37, -19, -9, -47, 56};
inline constexpr ColourMatrix kBt709{-53, -55, 119, 30, 16, 157, 47, 56, -43, -13, -5, -51, 56};
// Half a step is part of both biases, so the shift by 8 that follows rounds to the nearest value.
inline constexpr uint16_t kRounding = 128, kLumaBias = (16 << 8) + kRounding, kChromaBias = (128 << 8) + kRounding;

// Whole factors are too coarse for greys, whose luma has 219 steps for 255.
inline constexpr uint16_t kLumaShare = 65494;    // 219 / 255 * 256 / 220, in 1/65536
// Twice as fine as the other factors, hence the shift by 9 where it is used. For white, 219 *
// 21546 >> 9 is 9215, and with rounding that adds 36 to 219, which makes 255.
inline constexpr int16_t kLumaMore = 21546;      // "more" for each step of luma: (255 / 219 - 1) * 256, in 1/512

inline uint8_t ToByte(int value) { return static_cast<uint8_t>(value < 0 ? 0 : value > 255 ? 255 : value); }
// Two pixels share one Cb and one Cr, so an odd last pixel still takes a whole group: 5 pixels
// make 3 pairs, 12 bytes of UYVY.
inline int Pairs(int width) { return (width + 1) / 2; }

inline void SwapBytes(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    // Goes on to the end of the last pair, as its second chroma byte lies with the pixel after an
    // odd width. memcpy allows rows at any address.
    for (int i = 0; i < Pairs(width) * 2; ++i) {
        uint16_t pixel;
        std::memcpy(&pixel, in + 2 * i, 2);
        pixel = static_cast<uint16_t>(pixel << 8 | pixel >> 8);
        std::memcpy(out + 2 * i, &pixel, 2);
    }
}

// Rotates each group of four bytes to the next higher (1) or lower (3) place.
template <int places>
void RotateGroups(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    for (int i = 0; i < Pairs(width); ++i) {
        uint32_t group;
        std::memcpy(&group, in + 4 * i, 4);
        // The first byte in memory is the lowest one of the number. With 1 place, Y0 V Y1 U
        // becomes U Y0 V Y1; with 3 places each byte moves one place back, which undoes it.
        group = group << 8 * places | group >> (32 - 8 * places);
        std::memcpy(out + 4 * i, &group, 4);
    }
}

inline void PlanesToUyvy(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t *y = from.planes[0], *u = from.planes[1], *v = from.planes[2];
    uint8_t* out = to.planes[0];
    for (int i = 0; i < width / 2; ++i) {
        out[4 * i] = u[i];
        out[4 * i + 1] = y[2 * i];
        out[4 * i + 2] = v[i];
        out[4 * i + 3] = y[2 * i + 1];
    }
    // The last pixel has a chroma pair of its own. Its luma fills both places, so the group is
    // complete: for 5 pixels these are bytes 8 to 11.
    if (width % 2) {
        uint8_t* last = out + 2 * (width - 1);
        last[0] = u[width / 2];
        last[2] = v[width / 2];
        last[1] = last[3] = y[width - 1];
    }
}

inline void UyvyToPlanes(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t *y = to.planes[0], *u = to.planes[1], *v = to.planes[2];
    // Luma and chroma have separate loops, since an odd width has one luma sample fewer than the
    // pairs hold. The repeated luma of the last group is dropped.
    for (int i = 0; i < width; ++i) y[i] = in[2 * i + 1];
    for (int i = 0; i < Pairs(width); ++i) {
        u[i] = in[4 * i];
        v[i] = in[4 * i + 2];
    }
}

inline void Nv12ToUyvy(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t *y = from.planes[0], *uv = from.planes[1];
    uint8_t* out = to.planes[0];
    for (int i = 0; i < width; ++i) {
        // Cb and Cr already alternate as UYVY wants them, so sample i of the chroma plane goes in
        // front of luma i, whichever of the two it is.
        out[2 * i] = uv[i];
        out[2 * i + 1] = y[i];
    }
    // The loop ended on a Cb. Its Cr and a second copy of the last luma complete the group.
    if (width % 2) {
        out[2 * width] = uv[width];
        out[2 * width + 1] = y[width - 1];
    }
}

inline void UyvyToNv12(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t *y = to.planes[0], *uv = to.planes[1];
    for (int i = 0; i < width; ++i) {
        uv[i] = in[2 * i];
        y[i] = in[2 * i + 1];
    }
    // An odd width ends the loop on Cb; the Cr of that pair follows here, so the chroma plane gets
    // width + 1 bytes.
    if (width % 2) uv[width] = in[2 * width];
}

inline void SplitPairs(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t *first = to.planes[0], *second = to.planes[1];
    // One step takes two bytes of input, as width counts the samples of one output plane and not
    // those of the pairs.
    for (int i = 0; i < width; ++i) {
        first[i] = in[2 * i];
        second[i] = in[2 * i + 1];
    }
}

inline void MergePairs(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t *first = from.planes[0], *second = from.planes[1];
    uint8_t* out = to.planes[0];
    for (int i = 0; i < width; ++i) {
        out[2 * i] = first[i];
        out[2 * i + 1] = second[i];
    }
}

// Six pixels are four words of three samples, in the order of UYVY.
inline void V210ToUyvy(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    // Counts output bytes, three for each word. Two pixels need 4 bytes: three come from the first
    // word and one from the second.
    for (int sample = 0, bytes = Pairs(width) * 4; sample < bytes; sample += 3, in += 4) {
        uint32_t word;
        std::memcpy(&word, in, 4);
        // Samples start at bits 0, 10 and 20. Shifting by two more drops their lowest two bits,
        // and the cast removes the neighbours above.
        const uint8_t samples[3] = {static_cast<uint8_t>(word >> 2), static_cast<uint8_t>(word >> 12),
                                    static_cast<uint8_t>(word >> 22)};
        for (int i = 0; i < 3 && sample + i < bytes; ++i) out[sample + i] = samples[i];
    }
}

// The last group is filled up with 0.
inline void UyvyToV210(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    // Output is always whole groups of 16 bytes: 7 pixels have 16 bytes of UYVY but fill 8 words,
    // which is 32 bytes.
    const int bytes = Pairs(width) * 4, words = (width + 5) / 6 * 4;
    for (int word = 0; word < words; ++word) {
        uint32_t value = 0;
        // A byte becomes the upper 8 of 10 bits, so 235 is stored as 940 and the lowest two bits
        // are 0.
        for (int i = 0; i < 3 && 3 * word + i < bytes; ++i) value |= uint32_t{in[3 * word + i]} << (10 * i + 2);
        std::memcpy(out + 4 * word, &value, 4);
    }
}

inline void R210ToBgra(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    for (int i = 0; i < width; ++i) {
        uint32_t pixel;
        std::memcpy(&pixel, in + 4 * i, 4);
        // Blue lies in bits 2 to 11, green in 12 to 21 and red in 22 to 31. Each shift moves the
        // upper 8 bits of one sample straight to its byte, and alpha is set on top.
        pixel = (pixel >> 4 & 0xFF) | (pixel >> 6 & 0xFF00) | (pixel >> 8 & 0xFF0000) | 0xFF000000;
        std::memcpy(out + 4 * i, &pixel, 4);
    }
}

inline void BgraToR210(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    for (int i = 0; i < width; ++i) {
        uint32_t pixel;
        std::memcpy(&pixel, in + 4 * i, 4);
        // The masks leave alpha out. The lowest two bits of each sample and the two spare bits at
        // the bottom stay 0.
        pixel = (pixel & 0xFF) << 4 | (pixel & 0xFF00) << 6 | (pixel & 0xFF0000) << 8;
        std::memcpy(out + 4 * i, &pixel, 4);
    }
}

// ---- Planes of words ----

inline const uint16_t* WordsIn(const RowPointers& row, int plane) {
    // The words are read directly and not through memcpy, so planes of words have to start at an
    // even address.
    return reinterpret_cast<const uint16_t*>(row.planes[plane]);
}
inline uint16_t* WordsOut(const RowPointers& row, int plane) { return reinterpret_cast<uint16_t*>(row.planes[plane]); }

// 2048, 16384 and 32736. White stays below 32768, so a sample also fits into a signed 16-bit lane.
constexpr int kWordBlack = 64 << kWordFraction, kWordGrey = 512 << kWordFraction, kWordWhite = 1023 << kWordFraction;
constexpr int kWordHalf = 1 << (kWordFraction - 1);

inline void V210ToWords(const RowPointers& from, const RowPointers& to, int width) {
    uint16_t *y = WordsOut(to, 0), *cb = WordsOut(to, 1), *cr = WordsOut(to, 2);
    // Walks through the samples in the order of UYVY. Sample 5 is in word 1 at bit 20; being odd,
    // it is luma number 2.
    for (int sample = 0; sample < Pairs(width) * 4; ++sample) {
        uint32_t word;
        std::memcpy(&word, from.planes[0] + sample / 3 * 4, 4);
        const auto value = static_cast<uint16_t>((word >> sample % 3 * 10 & 1023) << kWordFraction);
        // Even samples alternate between Cb (0, 4, 8) and Cr (2, 6, 10), hence the index of a
        // quarter.
        uint16_t* plane = sample % 2 ? y : sample % 4 ? cr : cb;
        const int x = sample % 2 ? sample / 2 : sample / 4;
        // With an odd width the last group holds one luma sample more than the plane has room for;
        // it is skipped.
        if (plane != y || x < width) plane[x] = value;
    }
}

// The last group is filled up with 0.
inline void WordsToV210(const RowPointers& from, const RowPointers& to, int width) {
    const uint16_t *y = WordsIn(from, 0), *cb = WordsIn(from, 1), *cr = WordsIn(from, 2);
    const int samples = Pairs(width) * 4, words = (width + 5) / 6 * 4;
    for (int word = 0; word < words; ++word) {
        uint32_t packed = 0;
        for (int i = 0; i < 3 && 3 * word + i < samples; ++i) {
            const int sample = 3 * word + i;
            // For an odd width the index is held at the last luma, which is thus written twice.
            // For 5 pixels, sample 11 would be luma 5 and takes luma 4.
            const int value = sample % 2        ? y[std::min(sample / 2, width - 1)]
                              : sample % 4 == 0 ? cb[sample / 4]
                                                : cr[sample / 4];
            // Rounds here, when the fraction is dropped: 2063 gives 64 and 2064 gives 65. The
            // limits keep 0 to 3 and 1020 to 1023 out of the stream, so full white from words
            // arrives as 1019.
            packed |= static_cast<uint32_t>(std::clamp((value + kWordHalf) >> kWordFraction, 4, 1019)) << 10 * i;
        }
        std::memcpy(to.planes[0] + 4 * word, &packed, 4);
    }
}

inline void R210ToWords(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint16_t *b = WordsOut(to, 0), *g = WordsOut(to, 1), *r = WordsOut(to, 2);
    for (int i = 0; i < width; ++i) {
        uint32_t pixel;
        std::memcpy(&pixel, in + 4 * i, 4);
        b[i] = static_cast<uint16_t>((pixel >> 2 & 1023) << kWordFraction);
        g[i] = static_cast<uint16_t>((pixel >> 12 & 1023) << kWordFraction);
        // Red needs no mask, because nothing lies above it.
        r[i] = static_cast<uint16_t>((pixel >> 22) << kWordFraction);
    }
}

inline void WordsToR210(const RowPointers& from, const RowPointers& to, int width) {
    const uint16_t *b = WordsIn(from, 0), *g = WordsIn(from, 1), *r = WordsIn(from, 2);
    uint8_t* out = to.planes[0];
    // Rounding could carry into the neighbouring sample: from 32752 on the result would be 1024,
    // an eleventh bit. The limit prevents that.
    auto sample = [](int word) { return std::min<uint32_t>((word + kWordHalf) >> kWordFraction, 1023); };
    for (int i = 0; i < width; ++i) {
        const uint32_t pixel = sample(b[i]) << 2 | sample(g[i]) << 12 | sample(r[i]) << 22;
        std::memcpy(out + 4 * i, &pixel, 4);
    }
}

// Factors count in 16384ths.
constexpr int InFactors(double value) { return static_cast<int>(value * 16384 + (value < 0 ? -0.5 : 0.5)); }
// Takes off the 14 bits of the factor, rounded, and limits to what a word of 10 bits may hold.
// Samples up to kWordWhite keep the sums in this code within an int.
inline uint16_t ToWord(int product) { return static_cast<uint16_t>(std::clamp((product + 8192) >> 14, 0, kWordWhite)); }

// White is 1020 in RGB, as it comes from 8 bits.
constexpr double kLumaRange = 255 / 219.0, kChromaRange = 255 / 224.0;

// One of the three planes: with all at once the compiler would find too many that might overlap.
inline void YuvToOnePlane(const RowPointers& yuv, int ofLuma, int ofCb, int ofCr, uint16_t* out, int width) {
    const uint16_t *y = WordsIn(yuv, 0), *cb = WordsIn(yuv, 1), *cr = WordsIn(yuv, 2);
    // Both pixels of a pair share one colour term. White luma, 940 << 5 = 30080, gives 28032 *
    // 19077, which ToWord turns into 32640 = 1020 << 5.
    for (int i = 0; i < width / 2; ++i) {
        const int colour = ofCb * (cb[i] - kWordGrey) + ofCr * (cr[i] - kWordGrey);
        out[2 * i] = ToWord(ofLuma * (y[2 * i] - kWordBlack) + colour);
        out[2 * i + 1] = ToWord(ofLuma * (y[2 * i + 1] - kWordBlack) + colour);
    }
    // The single last pixel has its own chroma sample at width / 2; there is no second luma to
    // read or place to write.
    if (width % 2 == 0) return;
    const int colour = ofCb * (cb[width / 2] - kWordGrey) + ofCr * (cr[width / 2] - kWordGrey);
    out[width - 1] = ToWord(ofLuma * (y[width - 1] - kWordBlack) + colour);
}

template <const YuvMatrix& m>
void YuvToRgbWords(const RowPointers& from, const RowPointers& to, int width) {
    // Cb is a scaled difference of blue and luma, and Cr one of red and luma. The factors undo
    // that scaling and widen the 224 steps of chroma to 255.
    constexpr double kBlueOfCb = kChromaRange * 2 * (1 - m.blue), kRedOfCr = kChromaRange * 2 * (1 - m.red);
    constexpr double kGreen = 1 - m.red - m.blue;
    constexpr int kLuma = InFactors(kLumaRange);
    YuvToOnePlane(from, kLuma, InFactors(kBlueOfCb), 0, WordsOut(to, 0), width);
    // Green has no difference of its own. It follows from luma being the weighted sum of all three
    // colours: what blue and red are above luma, green must be below, in proportion to the
    // weights.
    YuvToOnePlane(from, kLuma, InFactors(-m.blue * kBlueOfCb / kGreen), InFactors(-m.red * kRedOfCr / kGreen),
                  WordsOut(to, 1), width);
    YuvToOnePlane(from, kLuma, 0, InFactors(kRedOfCr), WordsOut(to, 2), width);
}

template <const YuvMatrix& m>
void RgbToYuvWords(const RowPointers& from, const RowPointers& to, int width) {
    // Green takes the rest instead of being rounded by itself, so the three add up to exactly
    // 14071. Grey then gives the same luma with either matrix: 32640 becomes 30080.
    constexpr int kRed = InFactors(m.red / kLumaRange), kBlue = InFactors(m.blue / kLumaRange),
                  kGreen = InFactors(1 / kLumaRange) - kRed - kBlue;
    // A quarter and not a half, because the chroma lambda below adds up two pixels.
    constexpr double kToCb = 0.25 / (1 - m.blue) / kChromaRange, kToCr = 0.25 / (1 - m.red) / kChromaRange;
    constexpr int kCbOfRed = InFactors(-m.red * kToCb), kCbOfBlue = InFactors((1 - m.blue) * kToCb);
    constexpr int kCrOfBlue = InFactors(-m.blue * kToCr), kCrOfRed = InFactors((1 - m.red) * kToCr);
    const uint16_t *b = WordsIn(from, 0), *g = WordsIn(from, 1), *r = WordsIn(from, 2);
    uint16_t *y = WordsOut(to, 0), *cb = WordsOut(to, 1), *cr = WordsOut(to, 2);
    for (int x = 0; x < width; ++x) y[x] = ToWord(kBlue * b[x] + kGreen * g[x] + kRed * r[x] + (kWordBlack << 14));
    auto chroma = [&](int i, int first, int second) {    // grey has none
        // The factors for red, green and blue add up to 0, so green can be taken off the other two
        // instead of having its own factor. Equal colours give exactly 0, whatever the rounding of
        // the factors.
        const int green = g[first] + g[second], blue = b[first] + b[second] - green, red = r[first] + r[second] - green;
        cb[i] = ToWord(kCbOfBlue * blue + kCbOfRed * red + (kWordGrey << 14));
        cr[i] = ToWord(kCrOfBlue * blue + kCrOfRed * red + (kWordGrey << 14));
    };
    for (int i = 0; i < width / 2; ++i) chroma(i, 2 * i, 2 * i + 1);
    // The last pixel of an odd width counts twice, as the factors expect a sum of two.
    if (width % 2) chroma(width / 2, width - 1, width - 1);
}

inline void ChangeWords(const RowPointers& planes, int width, const MatrixChange& change) {
    uint16_t *y = WordsOut(planes, 0), *cb = WordsOut(planes, 1), *cr = WordsOut(planes, 2);
    auto changed = [](int sample, const MatrixChange::Gain& gain, int blue, int red) {
        // Gains count in 512ths and give only the difference to the old sample. Without colour it
        // is 256 >> 9 = 0, so grey within the limits stays as it is.
        const int more = (gain.ofCb * blue + gain.ofCr * red + 256) >> 9;
        return static_cast<uint16_t>(std::clamp(sample + more, 0, kWordWhite));
    };
    for (int i = 0; i < Pairs(width); ++i) {
        // Taken before anything is written: the new Cb and the new Cr both depend on the old
        // values of both.
        const int blue = cb[i] - kWordGrey, red = cr[i] - kWordGrey;
        y[2 * i] = changed(y[2 * i], change.y, blue, red);
        // An odd width has no second luma in its last pair, and the plane may end there.
        if (2 * i + 1 < width) y[2 * i + 1] = changed(y[2 * i + 1], change.y, blue, red);
        cb[i] = changed(cb[i], change.cb, blue, red);
        cr[i] = changed(cr[i], change.cr, blue, red);
    }
}

template <const ColourMatrix& m>
void UyvyToBgra(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    for (int i = 0; i < width; ++i, out += 4) {
        const uint8_t* pair = in + i / 2 * 4;
        // Bytes 1 and 3 of a group are the luma of the even and the odd pixel; bytes 0 and 2
        // belong to both.
        const int y = pair[i % 2 * 2 + 1] - 16, u = pair[0] - 128, v = pair[2] - 128;
        // The part of luma beyond the whole y, shared by all three colours, with the rounding
        // already in it.
        const int base = (y * kLumaMore >> 9) + kRounding;
        // With kBt601, Y 41, U 240, V 110 gives y = 25, u = 112, v = -18 and base = 1180: blue is
        // 25 + 224 + 6 = 255, while green and red come to 0.
        out[0] = ToByte(y + 2 * u + ((base + m.bu * u) >> 8));
        out[1] = ToByte(y - v + ((base + m.gu * u + m.gv * v) >> 8));
        out[2] = ToByte(y + 2 * v + ((base + m.rv * v) >> 8));
        out[3] = 255;
    }
}

template <const ColourMatrix& m>
void BgraToUyvy(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    for (int x = 0; x < width; x += 2, out += 4) {
        const uint8_t* first = in + 4 * x;
        // An odd last pixel is its own partner. Nothing is read behind the row, but a whole group
        // is written.
        const uint8_t* second = x + 1 < width ? first + 4 : first;
        const int b = first[0] + second[0], g = first[1] + second[1], r = first[2] + second[2];
        auto luma = [](const uint8_t* p) {
            // Unsigned, because the product with kLumaShare reaches 56100 * 65494, which is more
            // than an int can hold.
            const auto sum = static_cast<uint32_t>(m.yb * p[0] + m.yg * p[1] + m.yr * p[2]);
            return static_cast<uint8_t>(((sum * kLumaShare >> 16) + kLumaBias) >> 8);
        };
        // Pure blue twice gives b = 510 and 56 * 510 + 32896 = 61456, so U is 240. The luma of
        // that pixel is 41 and V is 110, with kBt601.
        out[0] = ToByte((m.ub * b + m.ug * g + m.ur * r + kChromaBias) >> 8);
        out[1] = luma(first);
        out[2] = ToByte((m.vb * b + m.vg * g + m.vr * r + kChromaBias) >> 8);
        out[3] = luma(second);
    }
}

inline void Bgr24ToBgra(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    for (int i = 0; i < width; ++i) {
        for (int c = 0; c < 3; ++c) out[4 * i + c] = in[3 * i + c];
        out[4 * i + 3] = 255;
    }
}

inline void BgraToBgr24(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    for (int i = 0; i < width; ++i)
        for (int c = 0; c < 3; ++c) out[3 * i + c] = in[4 * i + c];
}

inline void SetOpaque(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    for (int i = 0; i < width; ++i) {
        uint32_t pixel;
        std::memcpy(&pixel, in + 4 * i, 4);
        // The highest byte of the number is the fourth in memory, which is alpha; the colours pass
        // unchanged.
        pixel |= 0xFF000000;
        std::memcpy(out + 4 * i, &pixel, 4);
    }
}

inline void BgraToPlanes(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    for (int i = 0; i < width; ++i)
        for (int c = 0; c < 4; ++c) to.planes[c][i] = in[4 * i + c];
}

inline void PlanesToBgra(const RowPointers& from, const RowPointers& to, int width) {
    uint8_t* out = to.planes[0];
    for (int i = 0; i < width; ++i)
        for (int c = 0; c < 4; ++c) out[4 * i + c] = from.planes[c][i];
}

inline void UyvyToGrey(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    for (int i = 0; i < width; ++i) {
        // Blacker than black counts as black, so y is never negative.
        const int y = in[2 * i + 1] < 16 ? 0 : in[2 * i + 1] - 16;
        // 149 / 128 is close to 255 / 219. Luma 235 gives 219 * 149 + 64 >> 7 = 255; luma above
        // that would give more and is cut off by ToByte.
        out[i] = ToByte((y * 149 + 64) >> 7);
    }
}

inline void BgraToGrey(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    for (int i = 0; i < width; ++i) {
        const uint32_t sum = in[4 * i] + in[4 * i + 1] + in[4 * i + 2];
        // The plain mean of the three colours, not a weighted luma. White has a sum of 765 and
        // gives 255245 / 1000 = 255.
        out[i] = static_cast<uint8_t>((sum * 333 + 500) / 1000);
    }
}

inline void AlphaToGrey(const RowPointers& from, const RowPointers& to, int width) {
    const uint8_t* in = from.planes[0];
    uint8_t* out = to.planes[0];
    for (int i = 0; i < width; ++i) out[i] = in[4 * i + 3];
}

inline void CopyBytes(const RowPointers& from, const RowPointers& to, int width) {
    std::memcpy(to.planes[0], from.planes[0], width);
}

inline void Mix(const uint8_t* first, const uint8_t* second, int eighths, uint8_t* out, int bytes) {
    // Expects 0 to 8 eighths. At either end one row comes out unchanged; with 2 eighths, 100 and
    // 200 give (600 + 400 + 4) >> 3 = 125.
    const auto ofSecond = static_cast<uint16_t>(eighths), ofFirst = static_cast<uint16_t>(8 - eighths);
    for (int i = 0; i < bytes; ++i)
        out[i] = static_cast<uint8_t>(static_cast<uint16_t>(first[i] * ofFirst + second[i] * ofSecond + 4) >> 3);
}

inline void ChangeMatrix(uint8_t* row, int width, const MatrixChange& change) {
    for (int i = 0; i < Pairs(width); ++i, row += 4) {
        // Read before the loop below overwrites both bytes, as all four results depend on the old
        // chroma.
        const int cb = row[0] - 128, cr = row[2] - 128;
        // In the order of the bytes in a group, so that s picks the sample and its gain together.
        // Both luma bytes use the same one.
        const MatrixChange::Gain gains[] = {change.cb, change.y, change.cr, change.y};
        for (int s = 0; s < 4; ++s) {
            const int gain = (gains[s].ofCb * cb + gains[s].ofCr * cr + 256) >> 9;
            row[s] = static_cast<uint8_t>(std::clamp(row[s] + gain, 1, 254));
        }
    }
}

inline RowFunctions PlainFunctions() {
    // Names have to follow the order of the fields in RowFunctions. A field left out here compiles
    // but holds a null pointer.
    return {
        .swapBytes = SwapBytes,
        .yvyuToUyvy = RotateGroups<1>,
        .uyvyToYvyu = RotateGroups<3>,
        .planesToUyvy = PlanesToUyvy,
        .uyvyToPlanes = UyvyToPlanes,
        .nv12ToUyvy = Nv12ToUyvy,
        .uyvyToNv12 = UyvyToNv12,
        .splitPairs = SplitPairs,
        .mergePairs = MergePairs,
        .v210ToUyvy = V210ToUyvy,
        .uyvyToV210 = UyvyToV210,
        .r210ToBgra = R210ToBgra,
        .bgraToR210 = BgraToR210,
        .v210ToWords = V210ToWords,
        .wordsToV210 = WordsToV210,
        .r210ToWords = R210ToWords,
        .wordsToR210 = WordsToR210,
        .yuvToRgbWords601 = YuvToRgbWords<kMatrix601>,
        .rgbToYuvWords601 = RgbToYuvWords<kMatrix601>,
        .yuvToRgbWords709 = YuvToRgbWords<kMatrix709>,
        .rgbToYuvWords709 = RgbToYuvWords<kMatrix709>,
        .uyvyToBgra601 = UyvyToBgra<kBt601>,
        .bgraToUyvy601 = BgraToUyvy<kBt601>,
        .uyvyToBgra709 = UyvyToBgra<kBt709>,
        .bgraToUyvy709 = BgraToUyvy<kBt709>,
        .bgr24ToBgra = Bgr24ToBgra,
        .bgraToBgr24 = BgraToBgr24,
        .setOpaque = SetOpaque,
        .bgraToPlanes = BgraToPlanes,
        .planesToBgra = PlanesToBgra,
        .uyvyToGrey = UyvyToGrey,
        .bgraToGrey = BgraToGrey,
        .alphaToGrey = AlphaToGrey,
        .copyBytes = CopyBytes,
        .mix = Mix,
        .changeMatrix = ChangeMatrix,
        .changeWords = ChangeWords,
    };
}
