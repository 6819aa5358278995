// Another file that plays along with the pictures: their sound, or what the second eye sees.
#pragma once
#include <nolvaret/Results.h>

#include <atomic>
#include <chrono>
#include <memory>
#include <string>
#include <utility>

#include "family/decoder/SpanReader.h"
#include "foundation/SimpleThread.h"

namespace nolvaret {

// How long each such file may hold up the film's own opening.
std::chrono::milliseconds LongestHoldUp(const ReaderOptions& options);

// It reads on a thread of its own, whose waits end together with those of the main file. What can't be opened joins in
// later: its disk may be well again by then, or the file there. On the decoding thread.
class CompanionFile {
public:
    CompanionFile(std::string target, Demuxer& main, std::shared_ptr<ReaderOptions> options);
    virtual ~CompanionFile();

    void Open();
    bool IsOpen() const { return WhyMissing() == S_OK; }
    // From time to time while it isn't open. True: it has just been opened, and is to be started.
    bool JoinsIn();
    HRESULT WhyMissing() const { return whyMissing_; }    // any thread; S_OK: it is there

protected:
    virtual HRESULT OpenStreams() = 0;    // once the file is open

    Demuxer& main_;
    const std::shared_ptr<ReaderOptions> options_;
    const std::shared_ptr<Demuxer> demuxer_;
    SoundReader sound_;

private:
    bool TakeConnection(std::chrono::milliseconds maxWait);

    bool isOpening_ = false;
    std::chrono::steady_clock::time_point tryAgain_{};
    std::atomic<HRESULT> whyMissing_{Z_E_TIMEOUT};
    CSimpleThread<CompanionFile> reading_;
};

class ExternalSound : public CompanionFile {
public:
    ExternalSound(std::string target, Demuxer& main, std::shared_ptr<ReaderOptions> options, int wantedBits)
        : CompanionFile(std::move(target), main, std::move(options)), wantedBits_(wantedBits) {}
    void Start(int64_t time, int64_t lead);
    SoundReader& Sound();    // silence until it is open

private:
    HRESULT OpenStreams() override;

    const int wantedBits_;
    int64_t origin_ = 0;    // media time 0 in the file's time
};

class RightEye : public CompanionFile {
public:
    RightEye(std::string target, Demuxer& main, std::shared_ptr<ReaderOptions> options);
    void Start(int64_t time, int64_t lead, bool keysOnly);
    PicturePtr PictureAt(int64_t time);    // of rising times; empty while its disk keeps it waiting

private:
    HRESULT OpenStreams() override;

    SpanReader spans_;
    Span shown_;
    bool isLate_ = false;
};

}    // namespace nolvaret
