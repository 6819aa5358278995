// Reads and decodes media in this process. A server process runs one of these too.
#pragma once
#include <atomic>
#include <memory>
#include <string>

#include "family/decoder/MediaSource.h"
#include "foundation/SimpleThread.h"

namespace nolvaret {

class LocalSource final : public MediaSource {
public:
    // Without `waitsForGrowth` a growing file ends where it ends now.
    LocalSource(std::string target, std::shared_ptr<ReaderOptions> options, const WantedFormat& wanted,
                bool waitsForGrowth);
    ~LocalSource() override { Close(); }

    // Before Open
    void EndWhereOverwritten() { demuxer_->EndWhereOverwritten(); }
    void BeginBehind(const LiveEdge::Known& known) { demuxer_->BeginBehind(known); }

    HRESULT Open() override;
    ReadStatus Next(const Steering& steering, ReadyFrame* next) override;
    void WaitForBuffer(int64_t duration) override { demuxer_->WaitForBuffer(duration); }
    bool Close() override;

    void Stop() override { demuxer_->Stop(); }
    void Interrupt(bool interrupt) override { demuxer_->Interrupt(interrupt); }
    bool IsNetwork() override { return demuxer_->IsNetwork(); }
    MediaStatus Status() override;

private:
    void SetDuration(int64_t duration);
    int64_t Duration();

    const std::shared_ptr<Demuxer> demuxer_;    // the reading thread's too, which is left behind when it hangs
    FrameReader frames_;

    std::atomic<bool> isOpen_{false};
    std::atomic<int64_t> knownDuration_{0}, knownSize_{0};    // of the file when it had that duration
    Lock lock_;
    std::string timecode_ GUARDED_BY(lock_), captionType_ GUARDED_BY(lock_);

    CSimpleThread<LocalSource> reading_;
};

}    // namespace nolvaret
