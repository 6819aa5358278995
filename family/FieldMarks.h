// How a picture's fields are marked: FFmpeg 6.1 moved the marks from members of the picture to its flags.
#pragma once
extern "C" {
#include <libavutil/frame.h>
}

namespace nolvaret {

#ifdef AV_FRAME_FLAG_INTERLACED
inline bool IsInterlaced(const AVFrame& picture) { return picture.flags & AV_FRAME_FLAG_INTERLACED; }
inline bool IsTopFieldFirst(const AVFrame& picture) { return picture.flags & AV_FRAME_FLAG_TOP_FIELD_FIRST; }
inline void MarkFields(AVFrame& picture, bool isInterlaced, bool isTopFirst) {
    picture.flags &= ~(AV_FRAME_FLAG_INTERLACED | AV_FRAME_FLAG_TOP_FIELD_FIRST);
    if (isInterlaced) picture.flags |= AV_FRAME_FLAG_INTERLACED;
    if (isTopFirst) picture.flags |= AV_FRAME_FLAG_TOP_FIELD_FIRST;
}
#else
inline bool IsInterlaced(const AVFrame& picture) { return picture.interlaced_frame; }
inline bool IsTopFieldFirst(const AVFrame& picture) { return picture.top_field_first; }
inline void MarkFields(AVFrame& picture, bool isInterlaced, bool isTopFirst) {
    picture.interlaced_frame = isInterlaced;
    picture.top_field_first = isTopFirst;
}
#endif

}    // namespace nolvaret
