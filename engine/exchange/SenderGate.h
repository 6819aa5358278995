// Lets the same user's other programs read a sender's frames.
#pragma once
#include <list>
#include <memory>
#include <string>

#include "exchange/ExchangeInterfaces.h"
#include "foundation/SimpleThread.h"
#include "platform/link/Link.h"
#include "platform/link/UserFolder.h"

namespace nolvaret {

class PropertyTree;

// The parts of a sender that others may see. All are lent, and no reference is ever taken to them: the sender destroys
// its gate before it ends.
struct OfferedSender {
    IZSender_I* sender = nullptr;
    IZSource_I* source = nullptr;
    IZObject* object = nullptr;    // may be null
    PropertyTree* options = nullptr;
    std::string entry;                     // in the table of running objects
    const IUnknown* identity = nullptr;    // only compared
};

// One thread accepts, and one for each link answers. A link reads like any slow reader of this process, so the sender
// never waits for it, unless it keeps no pace of its own. A process that keeps too many pictures gets no more, and then
// loses its links. The destructor ends all links and waits for the threads, which wait for no peer.
class SenderGate {
public:
    struct Visit;    // one link

    SenderGate(std::shared_ptr<NameClaim> claim, OfferedSender offered);
    ~SenderGate();

    // Before that, when the sender has closed: players have a moment for what is still queued for them.
    void GiveLastFrames();

private:
    void StopAccepting();
    void Accept(ThreadControl& thread);
    void Admit(Descriptor caller);
    bool MakeRoom();

    const std::shared_ptr<NameClaim> claim_;
    const OfferedSender offered_;
    const OwnDescriptor listener_;
    std::list<Visit> visits_;    // the accepting thread's
    CSimpleThread<SenderGate> accepting_;
};

}    // namespace nolvaret
