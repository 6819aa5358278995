// What a SenderGate and a RemoteSender say to each other, after both have greeted. One request at a time, each answered
// by a message of the same kind. None of them steers the sender.
#pragma once
#include <cstdint>

namespace nolvaret {

// Contents, and behind the arrow those of the answer.
enum class SenderMessage : uint32_t {
    // -> name, entry in the table of running objects, "duration", "rate_control", Z_VID_PROPS, Z_AUD_PROPS
    Describe = 1,
    CurrentFrame,    // returned pictures -> HRESULT, with S_OK a frame
    NextFrame,       // returned pictures, wait in 100 ns, only the newest -> the same. The link is the reader
    TakesNone,       // -> nothing. The reader takes no frame for now
};

}    // namespace nolvaret
