// Closed captions from a file of their own.
#pragma once
#include <nolvaret/Results.h>

#include <cstdint>
#include <string>
#include <vector>

namespace nolvaret {

class Captions;

class CaptionFile {
public:
    // MEDIA_E_NOT_PLAYABLE when it holds no captions for television, as ".scc" files do.
    HRESULT Open(const std::string& path);
    // Gives those that begin in a span of media time. `start` is the time code of the film's beginning, in 100 ns:
    // caption files count as the film does. `rate`: its frames per second.
    void Feed(int64_t from, int64_t to, int64_t start, double rate, Captions& captions);

private:
    struct Entry {
        int64_t told, time;    // by the file, and in the film at its rate
        std::vector<uint8_t> triplets;
    };
    std::vector<Entry> entries_;
    bool isDropFrame_ = false;
    double rate_ = 0;
};

}    // namespace nolvaret
