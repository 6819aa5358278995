// The end of a whole sender, which isn't just that of one item in a list.
#pragma once
#include "exchange/IZSenderImpl.h"

namespace nolvaret {

// Goes along with the flags of ReceiverPutEOS_I.
inline constexpr uint32_t kWholeSenderEnds = 4;

// The object is closed, or a list has ended: those who play it by name go on to something else.
inline void EndSender(IZSenderImpl& sender) {
    sender.ProgrammeSetOver_I(true);
    sender.SignalStop_I();
    sender.ChannelsPutEOS_I(nullptr, kWholeSenderEnds, false);
}

}    // namespace nolvaret
