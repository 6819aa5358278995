// What a packet tells before its picture: where decoding may begin, and what can be left out.
#pragma once
#include <optional>

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

struct PacketHead {
    bool hasSequence = false, hasPictureSet = false, isIdr = false;
    bool isReference = true;
    // A film without key frames renews its image part by part. What begins here is whole with the reference picture so
    // many behind this one.
    int refresh = 0;
    size_t slice = 0;    // where the data of its first one begins; 0: there is none
};

// Other codecs than H.264 only tell whether it is a reference.
PacketHead ReadHead(const AVPacket& packet, const AVCodecParameters& codec);

// A part of a packet was lost, and came as zeros: pictures of H.264, HEVC and MPEG-2 never have so many in a row.
bool HasHole(const AVPacket& packet, const AVCodecParameters& codec);

// A packet that has no picture in it; empty for codecs that have none.
PacketPtr MakeEmptyPacket(const AVCodecParameters& codec);

// No other picture of an MPEG-2 or HEVC stream needs this packet. Of other codecs that isn't told.
bool IsDisposable(const AVPacket& packet, const AVCodecParameters& codec);

// A key frame of H.264 or HEVC behind which nothing refers to a picture before it, and the count of pictures begins
// anew.
bool BeginsSequence(const AVPacket& packet, const AVCodecParameters& codec);

// MPEG-2 numbers its pictures from the start of their group, in the order in which they are shown; a group tells by a
// timecode where it begins.
class GroupCount {
public:
    // For each packet. `rate`: pictures in a second.
    int64_t Read(const AVPacket& packet, AVRational rate);

private:
    int64_t group_ = 0;
};

// Finds where an image is whole again, also one that is renewed part by part.
class Renewal {
public:
    // For each packet, as they are decoded. True: from its picture on.
    bool IsWholeAt(const AVPacket& packet, const AVCodecParameters& codec);
    bool IsUnderWay() const { return toCome_ > 0; }

private:
    int toCome_ = 0;    // reference pictures
};

// H.264 counts its reference pictures, so that a decoder sees when some are missing.
struct PictureNumber {
    bool isFresh;     // it refers to none before it, and the count begins anew
    int own, next;    // the next picture in a row has that one
};

// How the present film of a feed does that.
struct PictureCounting {
    int bits = 0;    // of the number; 0: not known
    bool hasPlanes = false;
};

class PictureCount {
public:
    // For each packet, as they are decoded. Empty: it isn't told.
    std::optional<PictureNumber> Read(const AVPacket& packet, const AVCodecParameters& codec);

private:
    PictureCounting counting_;
};

}    // namespace nolvaret
