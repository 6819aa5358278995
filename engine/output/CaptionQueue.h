// Carries captions and cues through a change of the frame rate, which drops and repeats pictures.
#pragma once
#include <iterator>
#include <string>
#include <vector>

#include "foundation/CaptionPairs.h"
#include "foundation/FrameAttachments.h"
#include "foundation/FrameInterfaces.h"

namespace nolvaret {

// For one thread at a time.
class CaptionQueue {
public:
    // What one output frame gets.
    class Share {
    public:
        void Attach(IZFFrame_I* frame) const;    // in place of those that the frame has

    private:
        friend CaptionQueue;
        std::vector<uint8_t> tags_[3];
        std::u16string cues_[std::size(kCueTexts)];
    };

    void Push(IZFFrame_I* frame);
    Share Take();
    void Clear() { *this = {}; }
    void EndFilm();    // its captions end with it, while a cue is still due

private:
    void PushPair(int field, CaptionPairs::Pair pair);

    CaptionPairs pairs_[2];                                     // of "C608": those that say something
    Share rest_;                                                // what needs no spreading
    std::vector<std::u16string> cues_[std::size(kCueTexts)];    // one for each frame
    bool packetBroken_ = false;                                 // a part of the second field's data was left out
};

}    // namespace nolvaret
