// What happens at random here comes from a seed, and so comes back with it.
#pragma once
#include <cstdint>
#include <iterator>
#include <random>

namespace nolvaret {

class Chance {
public:
    explicit Chance(uint64_t seed) : engine_(seed) {}
    int Below(int count) { return std::uniform_int_distribution<int>(0, count - 1)(engine_); }
    bool Once(int times) { return Below(times) == 0; }
    double Between(double low, double high) { return std::uniform_real_distribution<double>(low, high)(engine_); }
    template <class List>
    const auto& Any(const List& list) {
        return list[Below(static_cast<int>(std::size(list)))];
    }
    Chance Another() { return Chance(engine_()); }    // for another thread

private:
    std::mt19937_64 engine_;
};

}    // namespace nolvaret
