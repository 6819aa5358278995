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

    // A command is sent twice, for receivers that lose one. For pairs that are late, as those of 29.97 frames a second
    // are in 25, once is enough, or they would come later and later. Four in a row are two commands, and stay so.
    void Put(const Pair& pair) {
        const bool isCommand = (pair[0] & 0x70) == 0x10;
        if (std::exchange(leftOut_, std::nullopt) == pair) {
            waiting.push_back(pair);
            ++late_;
        } else if (isCommand && late_ > 0 && waiting.back() == pair) {
            leftOut_ = pair;
            --late_;
            return;
        }
        waiting.push_back(pair);
    }
    // What the next frame shows.
    std::optional<Pair> Take() {
        if (waiting.empty()) return {};
        const Pair next = waiting.front();
        waiting.pop_front();
        late_ = waiting.size();
        return next;
    }

    std::deque<Pair> waiting;

private:
    size_t late_ = 0;                // pairs for which the last frame had no room, less those left out since
    std::optional<Pair> leftOut_;    // the last one, whose first time still waits or has gone
};

}    // namespace nolvaret
