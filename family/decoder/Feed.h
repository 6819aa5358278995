// A target that can't be positioned: it goes on as its sender does.
#pragma once
#include <memory>
#include <optional>

#include "family/decoder/ArrivalClock.h"
#include "family/decoder/OpenMedia.h"
#include "family/decoder/PacketTape.h"

namespace nolvaret {

// Packets that Take accepts go onto the tape, and Read plays them from there before it asks the
// connection for new ones. Once the queues drop packets, the tape is erased.
class Feed final : public OpenMedia {
public:
    Feed(Reading& reading, MediaConnection connection, std::shared_ptr<const MediaInfo> info);

    void FindStart(const SeekTo& to) override;
    void KeepBeginning() override { tape_.StartRecording(); }

private:
    Result Read(AVPacket* packet, bool mayWait) override;
    std::optional<Result> Judge(Attempt& now) override;
    bool Take(AVPacket& packet) override;

    bool IsSilent(const Attempt& now);
    bool LacksPlaylist(const Attempt& now);
    // False once nothing is buffered or LongestRead() has passed since the first failure.
    bool AwaitPlaylist(Attempt& now);
    bool IsBroken(const Attempt& now);
    bool SendsOther(const Attempt& now);

    bool HasOverflowed();
    bool HasOtherStreams();
    bool WillJoinIn(const MediaProgram& program, int streamIndex) const;
    void AwaitPlayed();
    Arrival ArrivalOf(const AVStream& stream);

    PacketTape tape_;
    // Set only for mpjpeg, whose packets get both times from the milliseconds since openedAt_.
    std::optional<ArrivalClock> arrivals_;    // of a camera that tells no times
    const int64_t openedAt_ = NowMs();
};

}    // namespace nolvaret
