// The sound that belongs to a span of time: all chosen tracks side by side.
#pragma once
#include <memory>
#include <string>
#include <vector>

#include "family/decoder/Demuxer.h"
#include "family/decoder/SoundStream.h"
#include "formats/ChannelSides.h"

namespace nolvaret {

// Uncompressed sound of 24 bits keeps them; anything else has no more than 16 that matter.
int SoundBitsOf(const AVCodecParameters& codec);

// On the decoding thread. Times are media times.
class SoundReader {
public:
    explicit SoundReader(Demuxer& demuxer) : demuxer_(demuxer) {}

    // Opens the tracks that a list names ("0,1"; -1: none). The first opening decides the format of a film, while a
    // feed always has that of its tracks; `bits` other than 0 are wanted. No tracks is no failure.
    HRESULT Open(const std::string& tracks, int bits, const ReaderOptions& options);
    // The same on air: what goes on has no gap.
    HRESULT OpenAgain(const std::string& tracks, int bits, const ReaderOptions& options);
    // The same after the streams have changed. If the list names others by now, they follow those that play.
    void FindLate(const std::string& tracks, int bits, const ReaderOptions& options);
    // Before what ends at that time, the file's own, is read. True: others play from now on, in their own format.
    bool TakeLate(int64_t end, const ReaderOptions& options);

    void SetFormat(const Z_AUD_PROPS& format) { format_ = format; }    // of the silence before the first opening
    bool HasSound() const { return format_.nChannels > 0; }
    const Z_AUD_PROPS& Format() const { return format_; }
    const ChannelSides& Sides() const { return sides_; }                  // of its channels, if the file tells
    const std::vector<int>& Streams() const { return streamIndexes_; }    // indexes into MediaInfo::streams
    const std::vector<int>& LateStreams() const { return late_.streams; }

    void SetOrigin(int64_t origin);
    void Restart();

    // Every sample from one time to the other, counted so that nothing drifts. What isn't there is silence;
    // Nothing: all of it.
    ReadStatus Read(int64_t start, int64_t end, std::vector<uint8_t>* sound);
    std::vector<uint8_t> Silence(int64_t start, int64_t end) const;
    bool Reaches(int64_t time) const;    // all of it up to then has come

    // Where the sound is over, as far as it is known: `time`, when there is more after it.
    ReadStatus FindEnd(int64_t time, int64_t* end);
    // For files without pictures: the first sound that comes gets this time, which gives the origin.
    ReadStatus FindStart(int64_t time, int64_t* origin);

private:
    struct Choice {
        std::vector<int> streams;    // indexes into MediaInfo::streams
        Z_AUD_PROPS format{};
    };
    Choice Choose(const std::string& tracks, int bits, const ReaderOptions& options) const;
    HRESULT OpenStreams(const Choice& choice, const ReaderOptions& options);
    int64_t SampleAt(int64_t time) const;

    Demuxer& demuxer_;
    Z_AUD_PROPS format_{};
    ChannelSides sides_;
    std::vector<int> streamIndexes_;
    std::vector<std::unique_ptr<SoundStream>> streams_;
    Choice late_;                 // none: no stream
    int64_t endsAt_ = kNoTime;    // what plays until then, in the file's time; none: not known yet
    std::vector<std::unique_ptr<SoundStream>> ending_;    // it ends within the frame that is read next
};

}    // namespace nolvaret
