// Packets of a picture stream into pictures, with the times and in the formats that the media reader gives them.
#pragma once
#include <optional>

#include "family/decoder/FrameBuilder.h"
#include "family/decoder/PictureTimeline.h"
#include "family/filters/StreamDecoder.h"

namespace nolvaret {

class PictureDecoder final : public StreamDecoder {
public:
    PictureDecoder(const StreamDescription& stream, OutputPin& output)
        : StreamDecoder(stream, output), reader_(*this, stream.streamIndex) {}

private:
    HRESULT Open() override;
    void Restart(const StreamPosition& position) override;
    HRESULT SendAll(int64_t reached) override;
    HRESULT SendLastPicture(int64_t reached);
    HRESULT SendPicture(const Span& span);

    VideoReader reader_;
    PictureTimeline timeline_;
    FrameBuilder builder_{eZFCC_Default};
    std::optional<Z_VID_PROPS> told_;    // downstream, in this segment: a flush may have dropped an earlier change
};

}    // namespace nolvaret
