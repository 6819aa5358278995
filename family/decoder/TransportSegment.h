// HLS segments in fragments of MP4, read as transport streams. FFmpeg takes all segments of a playlist for one film,
// and of one in MP4 only the first header, and times that go on. A transport stream may change both.
#pragma once
#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

extern "C" {
#include <libavcodec/bsf.h>
}

#include "family/decoder/FFmpeg.h"

namespace nolvaret {

class TransportSegment {
public:
    // What fragments lack. They stay as they are if a transport stream can't have their codecs.
    struct Header {
        std::string bytes;
        bool isConverted = false;
    };

    // Each reads `size` bytes of a connection through another one then, which is given back. `header` outlives that.
    static AVIOContext* OpenHeader(AVIOContext* connection, int64_t size, Header& header,
                                   const AVIOInterruptCB& cancelled);
    static AVIOContext* Open(AVIOContext* connection, int64_t size, const Header& header,
                             const AVIOInterruptCB& cancelled);
    // Gives back the connection itself.
    static AVIOContext* Close(AVIOContext* connection);

private:
    struct FreeBytes {
        void operator()(AVIOContext* bytes) const;
    };
    struct FreeStream {
        void operator()(AVFormatContext* stream) const { avformat_free_context(stream); }
    };
    struct Track {
        int number = 0;                                                 // in the transport stream
        std::unique_ptr<AVBSFContext, FreeWith<av_bsf_free>> filter;    // none: it is left out
    };

    TransportSegment(AVIOContext* connection, int64_t size, const Header& header, const AVIOInterruptCB& cancelled)
        : connection_(connection), left_(size), header_(header), cancelled_(cancelled) {}

    static AVIOContext* OpenBytes(void* self, int (*read)(void*, uint8_t*, int));
    static AVIOContext* Release(std::unique_ptr<TransportSegment> segment);
    static int Read(void* self, uint8_t* buffer, int size);
    static int ReadFragments(void* self, uint8_t* buffer, int size);
    int ReadOn(uint8_t* buffer, int size);
    bool OpenFragments();
    bool AddTrack(const AVStream& from);
    void TakeWritten();
    int Fill();
    void Send(AVPacket& packet);

    AVIOContext* const connection_;
    int64_t left_;
    const Header& header_;
    const AVIOInterruptCB cancelled_;
    size_t headerAt_ = 0;
    std::unique_ptr<AVIOContext, FreeBytes> bytes_;    // before what reads them
    MediaFilePtr fragments_;
    std::unique_ptr<AVFormatContext, FreeStream> stream_;
    std::vector<Track> tracks_;
    std::map<AVMediaType, int> count_;
    std::string ready_;
    size_t at_ = 0;
    bool isOver_ = false;
};

}    // namespace nolvaret
