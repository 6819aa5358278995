/*
 * Carries whole messages over a stream socket without ever blocking in a send or a read. Senders
 * queue under sendLock_, and SendWhatFits writes from the front of the queue; Send, HasUnsent and,
 * through the latter, Flush and Receive all drive it. The receiving side keeps its place in
 * received_, header_ and incoming_, so a message may arrive over many calls. Waiting is done in
 * WaitFor alone, apart from a short sleep when descriptors run out.
 */
#include "platform/link/Link.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>

#include <algorithm>
#include <cerrno>
#include <thread>

namespace nolvaret {
namespace {

using Clock = std::chrono::steady_clock;

// Raise the last number whenever the contents of any message change.
constexpr std::string_view kStamp = "nolvaret " NOLVARET_VERSION " link 4";

constexpr size_t kBodyStep = 1 << 20;    // memory is taken as the bytes come, not as the header claims

// Room for two, though a message may have one: a second is then received, owned and closed, and
// TakeDescriptors can report it.
struct alignas(cmsghdr) Control {
    char bytes[CMSG_SPACE(2 * sizeof(int))];
};

// False once the time is over.
bool WaitFor(int socket, short events, Clock::time_point deadline) {
    // Rounded up: with 0.3 ms left poll waits 1 ms, where 0 would make the caller's loop spin
    // until the deadline.
    const auto left = std::chrono::ceil<Link::Timeout>(deadline - Clock::now()).count();
    if (left <= 0) return false;
    pollfd wanted{socket, events, 0};
    poll(&wanted, 1, static_cast<int>(std::min<int64_t>(left, INT32_MAX)));    // the caller tries in any case
    return true;
}

// Whether one comes with the next byte, or right behind it; nothing: no byte has come.
std::optional<bool> HasDescriptor(int socket) {
    char first;
    iovec part{&first, 1};
    msghdr packet{};    // without room for a descriptor, which stays where it is
    packet.msg_iov = &part;
    packet.msg_iovlen = 1;
    // At the end of the stream, or on another error, the answer is false, and the read that
    // follows finds out.
    if (recvmsg(socket, &packet, MSG_DONTWAIT | MSG_PEEK) < 0 && errno == EAGAIN) return std::nullopt;
    return (packet.msg_flags & MSG_CTRUNC) != 0;
}

bool HasRoomForDescriptor() { return static_cast<bool>(Descriptor(eventfd(0, EFD_CLOEXEC))); }

// False when it is more than the one that a message may have.
bool TakeDescriptors(msghdr& received, Descriptor* descriptor) {
    bool fits = !(received.msg_flags & MSG_CTRUNC);
    for (cmsghdr* part = CMSG_FIRSTHDR(&received); part; part = CMSG_NXTHDR(&received, part)) {
        if (part->cmsg_level != SOL_SOCKET || part->cmsg_type != SCM_RIGHTS) continue;
        for (size_t at = 0; CMSG_LEN(at + sizeof(int)) <= part->cmsg_len; at += sizeof(int)) {
            int number;
            std::memcpy(&number, CMSG_DATA(part) + at, sizeof number);
            // The assignment below closes the former one, so none leaks. It may also have come
            // with earlier bytes of the same message.
            if (*descriptor) fits = false;
            *descriptor = Descriptor(number);
        }
    }
    return fits;
}

}    // namespace

bool Link::MakePair(Descriptor* one, Descriptor* other) {
    int ends[2];
    if (socketpair(AF_UNIX, SOCK_STREAM | SOCK_CLOEXEC, 0, ends) != 0) return false;
    *one = Descriptor(ends[0]);
    *other = Descriptor(ends[1]);
    return true;
}

// The socket isn't closed here: its number stays ours, so a thread that is still polling or
// sending can't hit another file.
void Link::Shutdown() { shutdown(socket_.Get(), SHUT_RDWR); }

std::optional<pid_t> Link::PeerOfSameUser() const {
    ucred peer{};
    socklen_t size = sizeof peer;
    // Noted by the system when the ends were connected: after MakePair it is the process that made
    // the pair, whoever holds the other end now.
    if (getsockopt(socket_.Get(), SOL_SOCKET, SO_PEERCRED, &peer, &size) != 0 || peer.uid != geteuid()) return {};
    return peer.pid;
}

// ---- Sending ----

void Link::Send(Message message) {
    // Tested before the size is cast to 32 bits. Nothing of this message is queued.
    if (message.body_.size() > kLargestBody) return Shutdown();    // the peer would refuse it
    const Header header{static_cast<uint32_t>(message.body_.size()), message.kind, message.number};
    Hold hold(sendLock_);
    outgoing_.push_back({header, std::move(message)});
    SendWhatFits();
}

void Link::SendWhatFits() {
    while (!outgoing_.empty()) {
        Outgoing& first = outgoing_.front();
        const ssize_t sent = SendRest(first);
        if (sent < 0 && errno == EINTR) continue;
        if (sent < 0 && errno == EAGAIN) return;
        if (sent < 0) {
            // Emptied, so that HasUnsent turns false and Flush returns true at once instead of
            // waiting; the failure shows in Receive.
            outgoing_.clear();
            return Shutdown();    // the stream has a hole now
        }
        // Sent again with the rest, it would reach the peer as a second one and end the link
        // there.
        first.message.descriptor = Descriptor();    // it went with the first byte
        first.sent += static_cast<size_t>(sent);
        if (first.sent == sizeof(Header) + first.header.size) outgoing_.pop_front();
    }
}

ssize_t Link::SendRest(Outgoing& outgoing) {
    // With a header of 12 bytes, sent = 5 leaves 7 of the header and the whole body; sent = 40
    // leaves nothing of the header and the body from byte 28.
    const size_t ofHeader = std::min(outgoing.sent, sizeof(Header)), ofBody = outgoing.sent - ofHeader;
    iovec parts[] = {{reinterpret_cast<char*>(&outgoing.header) + ofHeader, sizeof(Header) - ofHeader},
                     {outgoing.message.body_.data() + ofBody, outgoing.header.size - ofBody}};
    msghdr packet{};
    packet.msg_iov = parts;
    packet.msg_iovlen = 2;
    Control control{};
    if (const int number = outgoing.message.descriptor.Get(); number >= 0) {
        packet.msg_control = &control;
        packet.msg_controllen = CMSG_SPACE(sizeof number);
        cmsghdr* part = CMSG_FIRSTHDR(&packet);
        part->cmsg_len = CMSG_LEN(sizeof number);
        part->cmsg_level = SOL_SOCKET;
        part->cmsg_type = SCM_RIGHTS;
        std::memcpy(CMSG_DATA(part), &number, sizeof number);
    }
    // Without MSG_NOSIGNAL a peer that has gone would raise SIGPIPE, which by default ends the
    // whole process.
    return sendmsg(socket_.Get(), &packet, MSG_DONTWAIT | MSG_NOSIGNAL);
}

bool Link::HasUnsent() {
    Hold hold(sendLock_);
    SendWhatFits();
    return !outgoing_.empty();
}

bool Link::Flush(Timeout timeout) {
    const Clock::time_point deadline = Clock::now() + timeout;
    // Tries before it looks at the time, so a time-out of 0 still sends what fits.
    while (HasUnsent())
        if (!WaitFor(socket_.Get(), POLLOUT, deadline)) return false;
    return true;
}

// ---- Receiving ----

Link::Received Link::Receive(Message* message, Timeout timeout) {
    const Clock::time_point deadline = Clock::now() + timeout;
    for (;;) {
        const Received result = hasEnded_ ? Received::Ended : ReceiveWhatCame();
        // Kept for good: after a failure the place in the stream is lost, and later bytes could be
        // misread as a header.
        hasEnded_ = result == Received::Ended;
        if (result == Received::Message) *message = std::exchange(incoming_, {});
        if (result != Received::Nothing) return result;
        // Sending goes on while we wait, so two peers with full sockets don't block each other.
        // POLLOUT is asked for only with something unsent, or a writable socket would end each
        // poll at once.
        if (!WaitFor(socket_.Get(), HasUnsent() ? POLLIN | POLLOUT : POLLIN, deadline)) return result;
    }
}

Link::Received Link::ReceiveWhatCame() {
    // A descriptor travels with the first byte of its message, so this is checked only before that
    // byte is read.
    if (received_ == 0) {
        const std::optional<bool> hasDescriptor = HasDescriptor(socket_.Get());
        if (!hasDescriptor) return Received::Nothing;
        // The system drops a descriptor that is taken while this process can't have another one.
        if (*hasDescriptor && !HasRoomForDescriptor()) {
            // The bytes stay in the socket, so poll would return at once; the sleep keeps Receive
            // from spinning until a descriptor is free.
            std::this_thread::sleep_for(Timeout(1));
            return Received::Nothing;
        }
    }
    while (received_ < sizeof header_) {
        const Received result = ReceiveBytes(reinterpret_cast<char*>(&header_) + received_, sizeof header_ - received_);
        if (result != Received::Message) return result;
    }
    if (header_.size > largestIncoming_) return Received::Ended;
    std::vector<uint8_t>& body = incoming_.body_;
    // For a body of 1,500,000 bytes the vector grows to 1,048,576 and, once these are filled, to
    // 1,500,000. A later call resumes at `have`; no read goes beyond this message.
    for (size_t have; (have = received_ - sizeof header_) < header_.size;) {
        if (have == body.size()) body.resize(std::min<size_t>(header_.size, have + kBodyStep));
        if (const Received result = ReceiveBytes(body.data() + have, body.size() - have); result != Received::Message)
            return result;
    }
    incoming_.kind = header_.kind;
    incoming_.number = header_.number;
    received_ = 0;
    return Received::Message;
}

// Received::Message: some have come.
Link::Received Link::ReceiveBytes(void* bytes, size_t size) {
    iovec part{bytes, size};
    Control control{};
    msghdr packet{};
    packet.msg_iov = &part;
    packet.msg_iovlen = 1;
    packet.msg_control = &control;
    packet.msg_controllen = sizeof control;
    const ssize_t got = recvmsg(socket_.Get(), &packet, MSG_DONTWAIT | MSG_CMSG_CLOEXEC);
    if (got < 0) return errno == EAGAIN || errno == EINTR ? Received::Nothing : Received::Ended;
    // Descriptors are taken first, so that they have an owner even when the link ends. The callers
    // ask for at least one byte, so 0 means that the peer has closed.
    if (!TakeDescriptors(packet, &incoming_.descriptor) || got == 0) return Received::Ended;
    received_ += static_cast<size_t>(got);
    return Received::Message;
}

// ---- The first message ----

Message MakeGreeting() {
    Message greeting;
    greeting.PutText(kStamp);
    return greeting;
}

// Takes the text out, so a second call on the same message gives false.
bool IsGreeting(Message& message) { return message.kind == 0 && message.TakeText() == kStamp; }

}    // namespace nolvaret
