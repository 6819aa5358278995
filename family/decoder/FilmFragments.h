// How much there is of an MP4 or MOV film that is recorded in fragments.
#pragma once
#include <string>

#include "family/decoder/FileInput.h"

namespace nolvaret {

class FilmFragments {
public:
    // Since the last call, or at all: whole ones.
    bool HaveCome(FileInput& file);

private:
    int64_t readTo_ = 0;
    std::string before_;    // what kind of box lies there
};

}    // namespace nolvaret
