// Closed captions of one field that wait for frames, each of which has room for one pair of bytes.
#pragma once
#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <utility>

namespace nolvaret {

// For one thread at a time.
class CaptionPairs {
public:
    using Pair = std::array<uint8_t, 2>;

    // A command is sent twice, for receivers that lose one. While pairs wait, as those of 29.97 frames a second do in
    // 25, once is enough, or they would come later and later. Four in a row are two commands, and stay so.
    void Put(const Pair& pair) {
        const bool isCommand = (pair[0] & 0x70) == 0x10;
        if (std::exchange(leftOut_, std::nullopt) == pair) {
            waiting.push_back(pair);
        } else if (isCommand && !waiting.empty() && waiting.back() == pair) {
            leftOut_ = pair;
            return;
        }
        waiting.push_back(pair);
    }

    std::deque<Pair> waiting;

private:
    std::optional<Pair> leftOut_;    // the last one, whose first time still waits or has gone
};

}    // namespace nolvaret
