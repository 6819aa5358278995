// A sender of this process, for those who play it by name.
#pragma once
#include "platform/com/Object.h"

Z_INTERFACE(IZStandIn_I, "0C5D7E1B-6A43-4B0E-9D52-7F18A3C4E6D9")

// Whoever finds a sender may keep its stand-in as long as he likes.
struct IZStandIn_I : IUnknown {
    virtual IZLink_I* Sender_I() = 0;    // lent; null for one of another program
    // How long that program has left a reader without any answer, also that there is no frame yet. 100 ns.
    virtual int64_t Unanswered_I() = 0;
    // Whether it still has the name by which it was found.
    virtual bool HasItsName_I() = 0;
    virtual bool IsGone_I() = 0;    // closed, released or killed: others may have the name
};

namespace nolvaret {

// Stands in for the sender without keeping it alive: that is its client's affair. Once it has gone, or begins
// anew under another name, its stream is at its end (Z_E_END_OF_MEDIA). Null for a stand-in, and for an object that
// gives no link and can only be held by reference.
ComPtr<IUnknown> LendSender(IUnknown* sender);

// Whether `lent` stands in for that sender.
bool StandsFor(IUnknown* lent, IUnknown* sender);

}    // namespace nolvaret
