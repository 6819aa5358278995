// Has media read and decoded in a server process (family/server), so that a crash or a hang there ends nothing here.
#pragma once
#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "family/decoder/MediaSource.h"
#include "packer/ReaderHost.h"

namespace nolvaret {

// It has no thread of its own: the decoding thread listens while a request is open, and between requests a call that
// asks for the status reads what has come. A server that dies, hangs or sends nonsense is killed, and the source is
// broken from then on. The server goes back to its keeper with Close.
class RemoteSource final : public MediaSource {
public:
    RemoteSource(ServerLease server, std::shared_ptr<const ReaderHost> host, const std::string& target,
                 std::shared_ptr<ReaderOptions> options, const WantedFormat& wanted, bool waitsForGrowth,
                 const LiveEdge::Known& known);

    HRESULT Open() override;    // Z_E_PEER_FAILED: it broke
    ReadStatus Next(const Steering& steering, ReadyFrame* next) override;
    void WaitForBuffer(int64_t duration) override;
    bool Close() override;

    void Stop() override;
    void Interrupt(bool interrupt) override;
    void OptionsChanged() override;
    bool IsNetwork() override { return isNetwork_; }
    MediaStatus Status() override;
    bool IsBroken() override;

    // ---- Any thread ----
    uint32_t ProcessId();    // 0 once it is broken or closed
    void Kill();
    bool HasHung() const { return hasHung_; }              // it is broken, since its server made no more step
    bool IsUnreadable() const { return isUnreadable_; }    // the same, since its disk gives nothing but errors
    // After an opening that broke: the file may not be to blame, since the server had served others or never began.
    bool DeservesAnotherTry() const { return wasUsed_ || !wasHeard_; }

private:
    using Clock = std::chrono::steady_clock;

    // The answer stands behind its status. False: broken.
    bool Ask(Message request, Message* answer) REQUIRES(listening_);
    bool SendRequest(Message request) REQUIRES(listening_);
    bool AwaitAnswer(uint32_t number, Message* answer) REQUIRES(listening_);
    bool IsOverdue(Clock::time_point lastStep);
    bool NoteStatus(Message& message) REQUIRES(listening_);
    bool TakeFrame(Message& answer, ReadyFrame* next) REQUIRES(listening_);
    void CatchUp();
    void Tell(Message message) REQUIRES(lock_);

    const std::shared_ptr<const ReaderHost> host_;
    const std::shared_ptr<ReaderOptions> options_;
    const bool wasUsed_;
    std::atomic<bool> isNetwork_{false}, isBroken_{false}, hasHung_{false}, wasHeard_{false};
    std::atomic<bool> isUnreadable_{false};

    Lock listening_;    // held for a whole request; others only try it. listening_ > lock_
    Message opening_ GUARDED_BY(listening_);
    uint32_t requests_ GUARDED_BY(listening_) = 0;
    uint64_t steps_ GUARDED_BY(listening_) = 0;

    Lock lock_;
    ServerLease server_;    // emptied with both locks held, so either will do to use it
    MediaStatus status_ GUARDED_BY(lock_);
    bool isAsking_ GUARDED_BY(lock_) = false, interrupt_ GUARDED_BY(lock_) = false;
    bool hasBegun_ GUARDED_BY(lock_) = false;
    std::optional<Message> earlyOptions_ GUARDED_BY(lock_);    // changed before it had begun
    std::optional<Clock::time_point> closeBy_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
