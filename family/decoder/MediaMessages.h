// What a RemoteSource and its server say to each other. The client makes one request at a time.
#pragma once
#include "family/decoder/MediaSource.h"
#include "platform/link/Message.h"

namespace nolvaret {

// Contents, and behind the arrow those of the answer. Kind 0 is the server's greeting.
enum class MediaMessage : uint32_t {
    // Requests
    // Target, WantedFormat, waits for growth, how far the stream was known, options; the client's folder as descriptor
    // -> HRESULT
    Open = 1,
    Next,      // returned pictures, steering -> ReadStatus, with Ok a frame, and whether it is a filler
    Buffer,    // duration ->
    Close,     // returned pictures -> fit for another opening, pictures given up
    // Without an answer; they act during a request
    Interrupt,    // this request only, or the frame that is read ahead of the next
    Stop,         // all but Close
    Options,      // options
    // From the server; both begin with the step count and the status
    Answer,
    Status,    // as soon as an opening begins, then every 100 ms while it changes
};

void PutOptions(const ReaderOptions::List& options, Message& message);
ReaderOptions::List TakeOptions(Message& message);

void PutSteering(const Steering& steering, Message& message);
Steering TakeSteering(Message& message);

void PutStatus(uint64_t steps, const MediaStatus& status, Message& message);
// False for nonsense.
bool TakeStatus(Message& message, uint64_t* steps, MediaStatus* status);

}    // namespace nolvaret
