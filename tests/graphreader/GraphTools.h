// Real files through the real filters.
#pragma once
#include <filesystem>
#include <iterator>
#include <numeric>
#include <string>
#include <thread>
#include <vector>

#include "family/filters/MediaFilters.h"
#include "graph/CDecodeParser.h"
#include "platform/com/RunningObjects.h"
#include "platform/filters/GraphClasses.h"
#include "tests/media/Clips.h"

namespace nolvaret {

inline void UseFilters() {
    RegisterGraphClasses();
    RegisterMediaFilters();
    CDecodeParser::Get().InitDecoderDefaults("Test");
}

inline std::vector<int> Sequence(int first, int count) {
    std::vector<int> numbers(static_cast<size_t>(count));
    std::iota(numbers.begin(), numbers.end(), first);
    return numbers;
}

template <class Frames>
std::vector<int> NumbersOf(const Frames& frames) {
    std::vector<int> numbers;
    for (const auto& frame : frames) numbers.push_back(frame.number);
    while (!numbers.empty() && numbers.back() == -1) numbers.pop_back();    // the background, after a list's end
    return numbers;
}

// The threads of graphs end a moment after a close that one of them has made, and the file closes with them.
inline void WaitUntilNoGraphIsLeft(const std::string& path) {
    const auto isLeft = [&] {
        namespace fs = std::filesystem;
        std::error_code gone;
        for (const auto& file : fs::directory_iterator("/proc/self/fd"))
            if (fs::read_symlink(file, gone) == path) return true;
        for (const auto& thread : fs::directory_iterator("/proc/self/task")) {
            const std::string name = ReadWholeFile(thread.path() / "comm");
            if (name.starts_with("graph") || name.starts_with("split")) return true;
        }
        return !ListRunning("FilterGraph").empty();
    };
    while (isLeft()) std::this_thread::sleep_for(std::chrono::milliseconds(1));
}

}    // namespace nolvaret
