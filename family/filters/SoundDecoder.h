// Packets of a sound stream into blocks of integer PCM without gaps: the packer drops a picture whose sound is missing.
#pragma once
#include "family/decoder/SoundStream.h"
#include "family/filters/StreamDecoder.h"

namespace nolvaret {

inline constexpr int64_t kSoundBlock = 40 * kMillisecond;

// Blocks lie on a grid from media time 0. Only the first of a segment, which begins before that, may be longer.
class SoundDecoder final : public StreamDecoder {
public:
    SoundDecoder(const StreamDescription& stream, OutputPin& output)
        : StreamDecoder(stream, output), sound_(*this, stream.streamIndex, stream.audio) {}

private:
    HRESULT Open() override;
    void Restart(const StreamPosition& position) override;
    HRESULT SendAll(int64_t reached) override;
    HRESULT SendUpTo(int64_t end);

    int64_t SampleAt(int64_t time) const;
    int64_t BlockEnd() const;

    SoundStream sound_;
    int64_t sent_ = 0;    // the next sample to go out, counted from media time 0
};

}    // namespace nolvaret
