// What a reader makes of the answer to a frame or an end.
#pragma once
#include <nolvaret/Results.h>

#include <cstdint>
#include <optional>

namespace nolvaret {

// To rest is to deliver nothing until the next start, seek or receiver.
enum class ReceiverAnswer {
    Taken,
    HandledEnd,    // rest; after the last frame send no end of stream, or "EOF" comes twice
    NotTaken,      // rest, then offer the same again
    Lost,          // go on after the frame's own time: a plug-in that fails at once would make the file race through
};

constexpr ReceiverAnswer UnderstandAnswer(HRESULT hr, bool isLast) {
    switch (hr) {
        case OUTPUT_E_HANDLED:
            return ReceiverAnswer::HandledEnd;
        case PLAYLIST_S_IN_TRANSITION:    // the item has ended, and plays on into the next one while there is media
            return isLast ? ReceiverAnswer::HandledEnd : ReceiverAnswer::Taken;
        case PACKER_E_NOT_NOW:
        case PACKER_E_NOT_CURRENT:
        case PACKER_E_NO_RECEIVER:
        case PACKER_E_STOPPED:
        case E_ABORT:
            return ReceiverAnswer::NotTaken;
        default:
            return SUCCEEDED(hr) ? ReceiverAnswer::Taken : ReceiverAnswer::Lost;
    }
}

// A plain value. Each start, seek and receiver is a moment, and ends the rest.
class Rest {
public:
    uint64_t WakeUp() { return ++moment_; }
    uint64_t Moment() const { return moment_; }
    // since: the moment before the call that was answered so. Another one that came during the call has ended it.
    void Begin(uint64_t since) { since_ = since; }
    void End() { since_.reset(); }
    bool Lasts() const { return since_ == moment_; }

private:
    uint64_t moment_ = 0;
    std::optional<uint64_t> since_;
};

}    // namespace nolvaret
