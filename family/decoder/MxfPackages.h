// Finds the pictures of an MXF film that is still being written: its own index comes last.
#pragma once
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "family/decoder/FileInput.h"

namespace nolvaret {

class MxfPackages {
public:
    // A picture with all that belongs to it. They are numbered as they lie in the file.
    struct Package {
        int64_t number, byte;
    };
    // The last one in place of one that isn't there yet. None where each stream lies by itself.
    std::optional<Package> Find(FileInput& file, int64_t number);

    // Reading begins at that time with a package. FFmpeg may count on from where it was, or tell no times.
    void Begin(int64_t time);
    void Correct(AVPacket& packet, const AVStream& stream);

private:
    struct Line {
        int64_t correction = 0, next = 0;    // in the stream's own time
    };

    std::optional<int64_t> time_;    // 100 ns
    std::map<int, Line> lines_;      // what came since then
    std::string firstKey_;           // with which each of them begins
    std::vector<int64_t> begins_;    // bytes
    int64_t readTo_ = 0;
};

}    // namespace nolvaret
