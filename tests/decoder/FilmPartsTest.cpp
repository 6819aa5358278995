#include <gtest/gtest.h>

#include "family/decoder/FilmParts.h"

namespace nolvaret {
namespace {

// A film of 800 s, a byte for each. In the middle it pauses for a minute, or has a part with another clock.
TEST(FilmParts, APauseIsToldFromAPartWithAClockOfItsOwn) {
    const auto even = [](int64_t byte) { return byte; };
    const auto pauses = [](int64_t byte) { return byte < 300 ? byte : byte + 60; };
    const auto hasPart = [](int64_t byte) { return byte < 300 || byte >= 340 ? byte : byte - 300; };
    const struct {
        const char* name;
        int64_t (*timeFrom)(int64_t byte);
        int64_t time, found, first, last;    // between these it may begin
    } cases[] = {
        {"found", even, 320, 319, 319, 319},
        {"in the pause", pauses, 350, 299, 299, 299},
        {"behind it", pauses, 370, 309, 309, 309},
        {"before the part", hasPart, 295, 339, 200, 295},
        {"just behind the part", hasPart, 341, 340, 340, 340},
    };
    for (const auto& test : cases) {
        const auto timeFrom = [&](int64_t byte) { return test.timeFrom(byte) * kSecond; };
        const int64_t byte = PassShortPart(test.found, test.time * kSecond, {800, 800 * kSecond}, timeFrom);
        EXPECT_TRUE(byte >= test.first && byte <= test.last) << test.name << " " << byte;
    }
}

}    // namespace
}    // namespace nolvaret
