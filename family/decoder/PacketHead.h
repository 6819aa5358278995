// What an H.264 packet tells before its picture, for where decoding may begin.
#pragma once
#include "family/decoder/FFmpeg.h"

namespace nolvaret {

struct PacketHead {
    bool hasSequence = false, hasPictureSet = false, isIdr = false;
    bool isReference = true;
    // A film without key frames renews its image part by part. What begins here is whole with the reference picture so
    // many behind this one.
    int refresh = 0;
};

// Other codecs tell nothing.
PacketHead ReadHead(const AVPacket& packet, const AVCodecParameters& codec);

}    // namespace nolvaret
