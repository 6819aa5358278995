// Messages to and from another process, over a stream socket.
#pragma once
#include <sys/types.h>

#include <chrono>
#include <cstdint>
#include <deque>
#include <optional>

#include "platform/link/Message.h"
#include "platform/link/OwnDescriptor.h"
#include "platform/system/Lock.h"

namespace nolvaret {

// Any thread may send; one at a time may receive. A peer that is stopped, gone or sends nonsense blocks no call beyond
// its time-out.
class Link {
public:
    using Timeout = std::chrono::milliseconds;

    static constexpr uint32_t kLargestBody = 256 << 20;    // bytes

    // A peer that announces a larger message than that has sent nonsense.
    explicit Link(Descriptor socket, uint32_t largestIncoming = kLargestBody)
        : socket_(std::move(socket)), largestIncoming_(largestIncoming) {}
    static bool MakePair(Descriptor* one, Descriptor* other);

    // Never waits: what the socket has no room for goes out during later calls. A peer that has gone shows in Receive.
    void Send(Message message);
    // Waits until all has gone out; false after the time-out.
    bool Flush(Timeout timeout);
    bool HasUnsent();

    enum class Received {
        Message,
        Nothing,    // within the time; a part of one stays for the next call
        Ended,      // for good: the peer has closed its end, or what it sent is no message
    };
    Received Receive(Message* message, Timeout timeout);

    // Ends the link for both sides and wakes a Receive.
    void Shutdown();

    int Socket() const { return socket_.Get(); }    // to poll it among others
    // The process at the other end, if it is one of our own user.
    std::optional<pid_t> PeerOfSameUser() const;

private:
    struct Header {
        uint32_t size, kind, number;
    };
    struct Outgoing {
        Header header;
        Message message;
        size_t sent = 0;    // bytes, with the header
    };

    void SendWhatFits() REQUIRES(sendLock_);
    ssize_t SendRest(Outgoing& outgoing);
    Received ReceiveWhatCame();
    Received ReceiveBytes(void* bytes, size_t size);

    const OwnDescriptor socket_;
    const uint32_t largestIncoming_;
    Lock sendLock_;
    std::deque<Outgoing> outgoing_ GUARDED_BY(sendLock_);

    // The receiving thread's
    Header header_{};
    Message incoming_;
    size_t received_ = 0;    // bytes, with the header
    bool hasEnded_ = false;
};

// What each end says first, so that programs of different builds don't misread each other. Its kind is 0.
Message MakeGreeting();
bool IsGreeting(Message& message);

}    // namespace nolvaret
