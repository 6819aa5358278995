// A stream of a file, and its media types before and after decoding.
#pragma once
#include <nolvaret/Records.h>

#include <memory>

#include "family/decoder/MediaInfo.h"
#include "family/decoder/ReaderOptions.h"
#include "platform/com/MediaType.h"

namespace nolvaret {

// All that a decoder needs to know. It doesn't keep the file open.
struct StreamDescription {
    std::shared_ptr<const MediaInfo> info;
    std::shared_ptr<const ReaderOptions> options;
    int streamIndex = 0;    // in `info->streams`
    // What comes out: the first picture, or all sound
    Z_VID_PROPS video{};
    Z_AUD_PROPS audio{};

    const MediaStream& Stream() const { return info->streams[streamIndex]; }
    bool IsPictures() const { return Stream().codec->codec_type == AVMEDIA_TYPE_VIDEO; }
    bool IsPcm() const;
};

// The type of the stream's packets, which carries the description.
CAMMediaType PacketType(const StreamDescription& stream);
// Lent by the type; null when that isn't one of ours.
const StreamDescription* DescriptionIn(const AM_MEDIA_TYPE& type);

// Without a major type when there can be no such picture.
CAMMediaType PictureType(const Z_VID_PROPS& format);
CAMMediaType DecodedType(const StreamDescription& stream);

}    // namespace nolvaret
