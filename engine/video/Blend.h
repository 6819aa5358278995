// One picture blended into another, as a cross-fade needs it.
#pragma once
#include "video/ImageView.h"

namespace nolvaret {

// Blends `source` into `target` in place, over the part that both sizes share. The weight is the source's, from 0 to 1,
// and counts in 128ths. Colours are premultiplied, so alpha fades as they do. FORMAT_E_NOT_ACCEPTED for pictures whose
// bytes differ in meaning. Any thread may call; the source is never written.
HRESULT BlendVideoFrames(const ImageView& target, const ImageView& source, double weight);

// The loops behind it, for one row. `share` is the source's, from 0 to 128.
struct BlendLoops {
    using Row = void (*)(const uint8_t* source, int share, uint8_t* target, int bytes);
    Row mix;        // every byte alike
    Row mixV210;    // samples of 10 bits, three in a word
    Row mixR210;
};

BlendLoops ChooseBlendLoops();    // the fastest for this processor
BlendLoops PlainBlendLoops();     // the same in plain C++, which the fast ones are tested against

}    // namespace nolvaret
