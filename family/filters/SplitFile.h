// The file of a splitter: its demuxer, and what there is to know of each stream before any is played.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "family/decoder/Demuxer.h"
#include "family/filters/StreamTypes.h"
#include "foundation/SimpleThread.h"
#include "platform/filters/LoadTerms.h"

namespace nolvaret {

struct SplitStream {
    std::string name;    // of its pin
    StreamDescription description;
    // As the media reader finds them when it plays this stream, or for sound its program
    int64_t origin = 0;      // media time 0 in the file's time
    int64_t duration = 0;    // 0: unknown
};

// Nothing changes once it is open. The file is closed with the object.
class SplitFile {
public:
    ~SplitFile();

    // Starts the demuxer's thread, and decodes the first picture of every stream.
    HRESULT Open(const std::string& path, const LoadTerms& terms);

    // All pictures, then the first 16 streams of sound.
    const std::vector<SplitStream>& Streams() const { return streams_; }
    const std::shared_ptr<Demuxer>& GetDemuxer() const { return demuxer_; }
    const std::string& StartTimecode() const { return timecode_; }    // of the first picture; empty without one

private:
    HRESULT FindStreams();
    HRESULT AddProgram(int number, std::vector<SplitStream>* sound);
    HRESULT Probe(int program, int videoTrack, SplitStream* stream);
    void Add(SplitStream stream, const MediaProgram& program, std::vector<SplitStream>* list) const;

    std::shared_ptr<ReaderOptions> options_;
    std::shared_ptr<Demuxer> demuxer_;
    std::shared_ptr<const MediaInfo> info_;
    std::vector<SplitStream> streams_;
    std::string timecode_;
    bool isAtStart_ = true;    // nothing was read yet
    CSimpleThread<SplitFile> reading_;
};

}    // namespace nolvaret
