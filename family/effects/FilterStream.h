// The frames of one source on their way through a chain.
#pragma once
#include <nolvaret/ComPtr.h>

#include <string>
#include <utility>
#include <vector>

#include "video/FrameContent.h"

namespace nolvaret {

// For one thread.
class FilterStream {
public:
    using Frames = std::vector<ComPtr<IZFFrame_I>>;

    virtual ~FilterStream() = default;

    // Gives new frames; none for an input that lacks the medium. The input is not changed. One that is offered again
    // isn't filtered twice, since filters have a memory.
    virtual HRESULT Filter(const std::string& chain, IZFFrame_I* frame, Frames* results) = 0;

    // It begins now, where this one was the last; that may go on beside it.
    virtual void GoOnBehind(FilterStream&) {}

protected:
    // Notes the frame as the last one, and tells whether it was that already.
    bool NoteFrame(IZFFrame_I* frame, const Z_TIME& time) {
        Stamp stamp{0, time.rtStartTime, time.rtEndTime};
        frame->FrameVideoIdGet_I(&stamp.picture);
        return std::exchange(last_, stamp) == stamp;
    }

private:
    struct Stamp {
        int64_t picture = -1, start = 0, end = 0;
        bool operator==(const Stamp&) const = default;
    };
    Stamp last_;
};

}    // namespace nolvaret
