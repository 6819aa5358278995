// Fetches the frames of a source at the pace of its owner's receiver.
#pragma once
#include <atomic>
#include <chrono>
#include <functional>
#include <memory>

#include "exchange/ExchangeInterfaces.h"
#include "exchange/HeardSender.h"
#include "foundation/SimpleThread.h"
#include "platform/com/Object.h"

namespace nolvaret {

// One source at a time, on a thread that lasts as long as the connection.
class CPullImpl {
public:
    // What happens with the frames, on the pulling thread. It holds the owner's object meanwhile, and may drop its last
    // reference.
    class Owner {
    public:
        // Z_E_END_OF_MEDIA: no more until the next Connect. PACKER_E_NOT_NOW: this one is for our turn.
        virtual HRESULT PutFrame_I(IZFFrame_I* frame) = 0;
        virtual HRESULT PutEnd_I() = 0;    // E_ABORT: it has to come again
        // One that the owner's player has sent itself, and that has come back, counts as none.
        virtual bool HasComeBack_I(IZFrame&) { return false; }
        virtual int32_t ReaderFlags_I() { return eFGT_Normal; }    // of the next source
        virtual bool TakesEnd_I() { return true; }                 // false: no receiver would get it yet
        // Without a frame for longer a source counts as ended, if the receiver would get that.
        virtual std::chrono::milliseconds MaxSilence_I() { return std::chrono::hours(24); }
        virtual void SourceIsOver_I() {}    // for one of these reasons, until a frame comes
        // It has hung for so long, also before the receiver would get its end: it won't play at its turn.
        virtual bool HasHung_I() { return false; }
        // Until one does, if nothing has played, and once the end is told, another source may take the place of the one
        // that has ended: the receiver may be waiting for it. Null: there is none.
        virtual ComPtr<IZSource> FindSuccessor_I() { return nullptr; }

    protected:
        ~Owner() = default;
    };

    ~CPullImpl() { Disconnect(); }

    // Another source takes the place of the present one, and the thread goes on. No source: Disconnect.
    HRESULT Connect(IZSource* source, IUnknown* object, Owner* owner);
    // Returns when the thread has left the owner, at once on that thread itself.
    void Disconnect() { Detach(); }
    // The same for a caller that must not wait: the thread is joined where the result is dropped.
    std::shared_ptr<void> Detach();

private:
    struct Link;
    struct Connection {
        std::shared_ptr<Link> link;    // the thread holds it too
        CSimpleThread<CPullImpl> thread;
        ~Connection() { thread.Stop(); }
    };
    static void InputThreadProc(Link& link, ThreadControl& thread);

    Lock lock_;
    std::shared_ptr<Connection> connection_ GUARDED_BY(lock_);
};

}    // namespace nolvaret
