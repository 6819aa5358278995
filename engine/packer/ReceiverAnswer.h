// What a reader makes of the answer to a frame or an end.
#pragma once
#include <nolvaret/Results.h>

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

}    // namespace nolvaret
