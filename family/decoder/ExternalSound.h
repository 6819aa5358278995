// Sound that comes from another file than the pictures.
#pragma once
#include <nolvaret/Results.h>

#include <memory>
#include <string>

#include "family/decoder/SoundReader.h"
#include "foundation/SimpleThread.h"

namespace nolvaret {

// On the decoding thread. It reads on a thread of its own, whose waits end together with those of `pictures`.
class ExternalSound {
public:
    ExternalSound(std::string target, Demuxer& pictures, std::shared_ptr<ReaderOptions> options);
    ~ExternalSound();

    HRESULT Open(int wantedBits);
    void Start(int64_t time, int64_t lead);
    SoundReader& Sound() { return sound_; }

private:
    Demuxer& pictures_;
    const std::shared_ptr<ReaderOptions> options_;
    const std::shared_ptr<Demuxer> demuxer_;
    SoundReader sound_;
    int64_t origin_ = 0;    // media time 0 in the file's time
    CSimpleThread<ExternalSound> reading_;
};

}    // namespace nolvaret
