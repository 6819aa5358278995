// A list that plays once, and the pictures that it has shown.
#pragma once
#include <string>

#include "tests/playlist/ListTools.h"

namespace nolvaret {

struct OnePass : TestList {
    OnePass() {
        Set("object::background", "");    // whose frames may come first
        Set("loop", "false");
    }

    // The numbers in the pictures so far: "0-9 30-34 7". A repeat in a pause doesn't count.
    std::string Runs() {
        std::vector<int> numbers;
        for (const Record::Entry& frame : record.Frames())
            if (frame.number >= 0 && (frame.flags & eZFF_Pause) != eZFF_Pause) numbers.push_back(frame.number);
        std::string runs;
        for (size_t first = 0, last = 0; first < numbers.size(); first = ++last) {
            const int step = first + 1 < numbers.size() && numbers[first + 1] < numbers[first] ? -1 : 1;
            while (last + 1 < numbers.size() && numbers[last + 1] == numbers[last] + step) ++last;
            runs += (first ? " " : "") + std::to_string(numbers[first]);
            if (last > first) runs += "-" + std::to_string(numbers[last]);
        }
        return runs;
    }
    std::string Play() {
        EXPECT_EQ(Start(), S_OK);
        record.WaitForEvent("EOL");
        return Runs();
    }
    int Count(std::string_view event) { return static_cast<int>(std::ranges::count(record.Events(), event)); }
    double Duration() {
        double seconds = -1;
        playlist->PlaylistGetCount(nullptr, &seconds);
        return seconds;
    }
};

// Ten seconds, each picture with its number.
inline const std::string& LongFilm() {
    static const std::string path = MakeClip({.frames = 250});
    return path;
}

// The parameters that play these pictures of it, both included.
inline std::string Pictures(int first, int last) {
    return "in=" + std::to_string(first / 25.0) + " out=" + std::to_string((last + 1) / 25.0);
}

}    // namespace nolvaret
