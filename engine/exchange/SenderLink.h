// The reading end of a link to a sender of another program.
#pragma once
#include <nolvaret/ComPtr.h>

#include <chrono>
#include <memory>
#include <optional>
#include <string>

#include "foundation/FrameTransfer.h"
#include "platform/link/Link.h"

namespace nolvaret {

struct SenderDescription {
    std::string name;
    std::string entry;                    // in its table of running objects
    std::string duration, rateControl;    // its options
    Z_VID_PROPS video{};
    Z_AUD_PROPS audio{};
};

// One thread at a time. A call that reaches its deadline gives Z_E_TIMEOUT and leaves its request open for the next.
// Once the sender has gone, or has sent nonsense, every call gives Z_E_END_OF_MEDIA.
class SenderLink {
public:
    using Deadline = std::chrono::steady_clock::time_point;

    // `entry`: in the user's folder. Doesn't wait. Null unless another process of this user listens there.
    static std::unique_ptr<SenderLink> Connect(const std::string& entry);
    SenderLink(Descriptor socket, std::string entry);

    const std::string& Entry() const { return entry_; }
    pid_t Process() const { return link_.PeerOfSameUser().value_or(0); }

    HRESULT Describe(Deadline deadline, SenderDescription* description);
    HRESULT CurrentFrame(Deadline deadline, IZFrame** frame);
    // `wait`: for a frame at the sender, 100 ns.
    HRESULT NextFrame(int64_t wait, bool onlyNewest, Deadline deadline, IZFrame** frame);
    // Until the next frame is asked for. Doesn't wait.
    void TakeNone();
    bool IsAnswered() const { return !open_; }
    bool HasEnded() const { return hasEnded_; }

private:
    struct Answer {
        HRESULT result = S_OK;
        SenderDescription description;
        ComPtr<IZFFrame_I> frame;
    };
    template <class Fill>
    HRESULT Ask(uint32_t kind, Fill fill, Deadline deadline, Answer* answer);
    HRESULT AwaitAnswer(Deadline deadline, Answer* answer);
    bool Read(Message& message, Answer* answer);

    Link link_;
    const std::string entry_;
    const std::unique_ptr<FrameImporter> frames_ = MakeFrameImporter();
    std::optional<uint32_t> open_;    // the kind of the request that has no answer yet
    bool isGreeted_ = false, hasEnded_ = false;
};

}    // namespace nolvaret
