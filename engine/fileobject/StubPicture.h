// The picture that shows in place of a film's own, as "img_stub" names it.
#pragma once
#include <nolvaret/Frames.h>

#include <optional>
#include <string>

#include "foundation/AutoObj.h"
#include "platform/system/File.h"

namespace nolvaret {

// The pool reads it, since its disk may not answer; until it has, black stands in.
struct StubPicture {
    const std::string path;
    CAutoObj<IZFFrame> picture{};    // once it is read; none without a path
    bool IsRead() const { return path.empty() || picture.Get(); }

    // For the pool alone. What has changed since the last look may still be being written; else it is read, and also
    // once more when it has been replaced.
    void Look();
    std::optional<FileStamp> found{}, read{};    // by the last look, and when it was read
};

}    // namespace nolvaret
