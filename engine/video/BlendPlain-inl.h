// The blend loops in plain C++. Included once for each processor that Blend.cpp is compiled for, so without a guard.

inline int Weighted(int byte, int share) { return (byte * share + 64) >> 7; }

inline void Mix(const uint8_t* source, int share, uint8_t* target, int bytes) {
    for (int i = 0; i < bytes; ++i)
        target[i] = static_cast<uint8_t>(std::min(Weighted(source[i], share) + Weighted(target[i], 128 - share), 255));
}

inline void Over(const uint8_t* source, int share, uint8_t* target, int bytes) {
    for (int i = 0; i < bytes; ++i) {
        const int showsThrough = 255 - Weighted(source[i | 3], share);
        const int below = (target[i] * showsThrough + 127) / 255;
        target[i] = static_cast<uint8_t>(std::min(Weighted(source[i], share) + below, 255));
    }
}
