// Finds the pictures that are torn, since a part of them was lost, or of what they refer to.
#pragma once
#include <cstdint>
#include <deque>

#include "family/decoder/PacketHead.h"
#include "family/decoder/PacketSource.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Of a feed the packets tell. FFmpeg shows torn pictures of H.264 like others, whatever has damaged them; but its
// decoder tells of all rows that it has decoded, on its own threads.
class TornPictures {
public:
    void Watch(AVCodecContext& decoder);    // before that is opened
    // For each packet, before it is decoded.
    void Send(const MediaPacket& packet, const AVCodecParameters& codec);
    void Clear();
    bool Contain(const AVFrame& picture);    // once it is given out

private:
    struct Rows {
        int count = 0;
        int ends = 0;    // the last one was among them
    };
    struct Picture {
        int64_t shown;       // in the stream's time
        int64_t byte;        // where it lies
        bool isImage;        // whole by itself, or with what has come before
        bool isReference;    // for others
        bool isTorn;         // as its packet told
        bool isTold;         // by the decoder: which of its rows it has
        bool hasHole;        // which the decoder may take for a picture
        Rows frame{}, fields{};

        bool IsEmpty() const { return frame.count == 0 && fields.count == 0; }
        bool LacksRows(int height) const;
    };

    static void Note(AVCodecContext* decoder, const AVFrame* picture, int*, int from, int structure, int rows);
    std::deque<Picture>::reverse_iterator Find(int64_t shown) REQUIRES(lock_);
    bool IsTorn(std::deque<Picture>::reverse_iterator picture, int height) REQUIRES(lock_);

    Lock lock_;
    std::deque<Picture> pictures_ GUARDED_BY(lock_);    // as they are decoded
    Renewal renewal_ GUARDED_BY(lock_);
    bool wasTorn_ GUARDED_BY(lock_) = false;    // the last one that was given out
};

}    // namespace nolvaret
