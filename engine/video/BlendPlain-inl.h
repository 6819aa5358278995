// The blend loops in plain C++. Included once for each processor that Blend.cpp is compiled for, so without a guard.

inline void Mix(const uint8_t* source, int share, uint8_t* target, int bytes) {
    for (int i = 0; i < bytes; ++i)
        target[i] = static_cast<uint8_t>((source[i] * share + target[i] * (128 - share) + 64) >> 7);
}

// Three samples of 10 bits in each word, the first `shift` bits up. What lies beside them stays the target's.
template <int shift>
inline void MixWords(const uint8_t* source, int share, uint8_t* target, int bytes) {
    for (int i = 0; i + 4 <= bytes; i += 4) {
        uint32_t from, to;
        std::memcpy(&from, source + i, 4);
        std::memcpy(&to, target + i, 4);
        uint32_t mixed = to & ~(0x3FFFFFFFu << shift);
        for (int at = shift; at < 30 + shift; at += 10) {
            const uint32_t sum = (from >> at & 1023) * uint32_t(share) + (to >> at & 1023) * uint32_t(128 - share);
            mixed |= (sum + 64) >> 7 << at;
        }
        std::memcpy(target + i, &mixed, 4);
    }
}
