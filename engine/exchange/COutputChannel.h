// One receiver of a sender, with a thread of its own.
#pragma once
#include <chrono>
#include <condition_variable>
#include <memory>
#include <string>

#include "foundation/SimpleThread.h"
#include "packer/PackerInterfaces.h"
#include "platform/system/Lock.h"
#include "proptree/Node.h"

namespace nolvaret {

// Which receivers of a sender still owe it an answer. Channels hold it too: a receiver may still be in its call when
// the sender has gone.
class Answers : public std::enable_shared_from_this<Answers> {
public:
    // A frame on its way: every channel that has it holds this, and answers by letting go. So no answer can be lost,
    // whatever becomes of the channel. Let go with the lock free.
    using Round = std::shared_ptr<void>;
    Round Begin(std::chrono::nanoseconds patience = std::chrono::hours(1));
    // Until all have answered, or the patience with them is over; false: a stop came first, or the frame isn't wanted
    // any more.
    bool WaitAll();
    void Stop();
    void Start();    // forgets the answers that are missing since the stop
    void Wake();     // a WaitAll for a recalled frame gives up

private:
    friend class COutputChannel;
    Lock lock_;    // also guards what the channels share with their threads
    std::condition_variable_any arrived_;
    uint64_t round_ GUARDED_BY(lock_) = 0;
    bool isOpen_ GUARDED_BY(lock_) = false;    // somebody holds it
    std::chrono::steady_clock::time_point latest_ GUARDED_BY(lock_);
    bool stopped_ GUARDED_BY(lock_) = false;
};

class COutputChannel {
public:
    COutputChannel(std::u16string_view id, std::shared_ptr<Answers> answers);
    ~COutputChannel();
    COutputChannel(const COutputChannel&) = delete;
    COutputChannel& operator=(const COutputChannel&) = delete;

    const std::u16string& Id() const;

    // What a client gave along with the receiver.
    struct Options {
        explicit Options(const char16_t* text, bool pacesByDefault);
        std::string Text() const;    // " a='1' b='two words'"

        XMLParse::XMLNodePtr all;
        bool video, audio;
        bool paces;           // the receiver sets the sender's pace
        uint32_t endFlags;    // what the receiver before is told
    };
    // Frames go to this receiver from now on. Returns the one before.
    ComPtr<IZReceiver_I> SetReceiver(IZReceiver_I* receiver, const std::shared_ptr<const Options>& options);
    void GiveUp();    // the sender waits no longer for the answer to the frame that is on its way
    ComPtr<IZReceiver_I> Receiver() const;
    std::shared_ptr<const Options> GetOptions() const;

    bool IsOffAir() const;    // the receiver's last answer, also while it keeps a frame for which nobody waits any more

    static constexpr uint32_t kVideo = 1, kAudio = 2;    // media of a frame
    // Those that the receiver has not yet been given with success.
    uint32_t Unstarted() const;

    // Hands the frame to the channel's thread, which gives it to the receiver. One at a time: E_UNEXPECTED while the
    // receiver is still busy, E_NOINTERFACE without one.
    HRESULT Start(IUnknown* sender, IZFFrame_I* frame, uint32_t media, Answers::Round round);
    // What the receiver answered, and who that was; when it hasn't yet, it counts as off air.
    HRESULT Answer(ComPtr<IZReceiver_I>* receiver);

private:
    struct Post;
    std::shared_ptr<Post> post_;    // the thread holds it too
    CSimpleThread<COutputChannel> thread_;
};

}    // namespace nolvaret
