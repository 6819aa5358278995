// Another file that plays along with the pictures: their sound, or what the second eye sees.
#pragma once
#include <nolvaret/Results.h>

#include <memory>
#include <string>

#include "family/decoder/SpanReader.h"
#include "foundation/SimpleThread.h"

namespace nolvaret {

// It reads on a thread of its own, whose waits end together with those of the main file. On the decoding thread.
class CompanionFile {
public:
    CompanionFile(std::string target, Demuxer& main, std::shared_ptr<ReaderOptions> options);
    ~CompanionFile();

protected:
    HRESULT Connect();

    Demuxer& main_;
    const std::shared_ptr<ReaderOptions> options_;
    const std::shared_ptr<Demuxer> demuxer_;
    SoundReader sound_;

private:
    CSimpleThread<CompanionFile> reading_;
};

class ExternalSound : public CompanionFile {
public:
    using CompanionFile::CompanionFile;
    HRESULT Open(int wantedBits);
    void Start(int64_t time, int64_t lead);
    SoundReader& Sound() { return sound_; }

private:
    int64_t origin_ = 0;    // media time 0 in the file's time
};

class RightEye : public CompanionFile {
public:
    RightEye(std::string target, Demuxer& main, std::shared_ptr<ReaderOptions> options);
    HRESULT Open();
    void Start(int64_t time, int64_t lead, bool keysOnly);
    PicturePtr PictureAt(int64_t time);    // of rising times

private:
    SpanReader spans_;
    Span shown_;
};

}    // namespace nolvaret
