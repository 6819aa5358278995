// What a frame of FFmpeg tells about itself. Debian 13's FFmpeg 7.1 has some of it elsewhere than the 5.1 of Debian 12.
#pragma once
extern "C" {
#include <libavutil/frame.h>
}

namespace nolvaret {

#ifdef AV_FRAME_FLAG_INTERLACED
inline bool IsKey(const AVFrame& picture) { return picture.flags & AV_FRAME_FLAG_KEY; }
inline bool IsInterlaced(const AVFrame& picture) { return picture.flags & AV_FRAME_FLAG_INTERLACED; }
inline bool IsTopFieldFirst(const AVFrame& picture) { return picture.flags & AV_FRAME_FLAG_TOP_FIELD_FIRST; }
inline void MarkFields(AVFrame& picture, bool isInterlaced, bool isTopFirst) {
    picture.flags &= ~(AV_FRAME_FLAG_INTERLACED | AV_FRAME_FLAG_TOP_FIELD_FIRST);
    if (isInterlaced) picture.flags |= AV_FRAME_FLAG_INTERLACED;
    if (isTopFirst) picture.flags |= AV_FRAME_FLAG_TOP_FIELD_FIRST;
}
inline int64_t LengthOf(const AVFrame& frame) { return frame.duration; }
#else
inline bool IsKey(const AVFrame& picture) { return picture.key_frame; }
inline bool IsInterlaced(const AVFrame& picture) { return picture.interlaced_frame; }
inline bool IsTopFieldFirst(const AVFrame& picture) { return picture.top_field_first; }
inline void MarkFields(AVFrame& picture, bool isInterlaced, bool isTopFirst) {
    picture.interlaced_frame = isInterlaced;
    picture.top_field_first = isTopFirst;
}
inline int64_t LengthOf(const AVFrame& frame) { return frame.pkt_duration; }
#endif

// Where its packet begins in the file; below 0: not known. FFmpeg 7.1 still tells it, but wants to leave it to its
// users.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wdeprecated-declarations"
inline int64_t ByteOf(const AVFrame& frame) { return frame.pkt_pos; }
#pragma GCC diagnostic pop

}    // namespace nolvaret
