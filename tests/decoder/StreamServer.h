// A server of streams and files on this machine.
#pragma once
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <chrono>
#include <functional>
#include <latch>
#include <optional>
#include <string>
#include <thread>
#include <vector>

namespace nolvaret::stream_server {

inline sockaddr_in Local(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

inline constexpr int kPictures = 0x100, kSound = 0x101;    // as ffmpeg numbers them

// Of the packet that begins there.
inline int IdOf(const std::string& film, size_t at) {
    return (film[at + 1] & 0x1F) << 8 | static_cast<uint8_t>(film[at + 2]);
}

// The film without the packets of one stream between two shares of it: the tables name it all the same.
inline std::string Without(int id, const std::string& film, double from, double to) {
    constexpr size_t kPacket = 188;
    std::string rest;
    for (size_t at = 0; at + kPacket <= film.size(); at += kPacket) {
        const double share = double(at) / double(film.size());
        if (IdOf(film, at) != id || share < from || share >= to) rest.append(film, at, kPacket);
    }
    return rest;
}

// The film with the packets of one stream so much later between the others.
inline std::string Later(int id, const std::string& film, double share) {
    constexpr size_t kPacket = 188;
    const size_t by = static_cast<size_t>(share * double(film.size()));
    std::string sent;
    size_t late = 0;
    const auto sendLate = [&](size_t end) {
        for (; late < end; late += kPacket)
            if (IdOf(film, late) == id) sent.append(film, late, kPacket);
    };
    for (size_t at = 0; at + kPacket <= film.size(); at += kPacket) {
        if (at > by) sendLate(at - by);
        if (IdOf(film, at) != id) sent.append(film, at, kPacket);
    }
    sendLate(film.size() / kPacket * kPacket);
    return sent;
}

// The film with a later clock for some of its streams, from a share of it on.
inline std::string Ahead(double seconds, std::initializer_list<int> ids, std::string film, double from = 0) {
    constexpr size_t kPacket = 188;
    const auto add = [&](size_t at) {
        auto* bytes = reinterpret_cast<uint8_t*>(&film[at]);
        const int64_t time = (int64_t(bytes[0] & 0x0E) << 29 | bytes[1] << 22 | (bytes[2] & 0xFE) << 14 |
                              bytes[3] << 7 | bytes[4] >> 1) +
                             int64_t(seconds * 90000);
        bytes[0] = uint8_t((bytes[0] & 0xF1) | (time >> 29 & 0x0E));
        bytes[1] = uint8_t(time >> 22);
        bytes[2] = uint8_t(time >> 14 | 1);
        bytes[3] = uint8_t(time >> 7);
        bytes[4] = uint8_t(time << 1 | 1);
    };
    for (size_t at = size_t(from * double(film.size())) / kPacket * kPacket; at < film.size(); at += kPacket) {
        if (!(film[at + 1] & 0x40) || std::ranges::find(ids, IdOf(film, at)) == ids.end()) continue;
        const size_t head = at + 4 + (film[at + 3] & 0x20 ? 1 + static_cast<uint8_t>(film[at + 4]) : 0);
        if (film[head + 7] & 0x80) add(head + 9);     // when it is shown or heard
        if (film[head + 7] & 0x40) add(head + 14);    // when it is decoded
    }
    return film;
}

// What to say to a request. Nothing: the caller waits in vain.
using Answer = std::function<std::string(const std::string&)>;

// Gives each caller the content, then hangs up, or says no more.
class Server {
public:
    explicit Server(std::string content, bool hangsUp = true, Answer answer = nullptr)
        : content_(std::move(content)), answer_(std::move(answer)), hangsUp_(hangsUp) {
        sockaddr_in address = Local(0);
        socklen_t size = sizeof address;
        bind(socket_, reinterpret_cast<sockaddr*>(&address), size);
        listen(socket_, 8);
        getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
        thread_ = std::thread([this] { Run(); });
    }
    ~Server() {
        shutdown(socket_, SHUT_RDWR);
        thread_.join();
        for (int caller : callers_) close(caller);
        close(socket_);
    }
    std::string Url(const std::string& scheme = "tcp") const {
        return scheme + "://127.0.0.1:" + std::to_string(port_);
    }
    int Callers() const { return count_; }
    void WaitForCaller() { called_.wait(); }
    std::string forLaterCallers;                              // if the second and all others get something else
    std::atomic<double> seconds{0};                           // that the content takes on its way
    std::atomic<int> pieces{200};                             // in which it comes then
    std::function<void()> atHalf;                             // called in the middle of the content
    std::atomic<bool> hasHungUp{false};                       // on one of them
    void StopListening() { shutdown(socket_, SHUT_RDWR); }    // those who are connected stay so

private:
    void Run() {
        for (;;) {
            const int caller = accept(socket_, nullptr, nullptr);
            if (caller < 0) return;
            if (++count_ == 1) called_.count_down();
            const std::string& sent = count_ > 1 && !forLaterCallers.empty() ? forLaterCallers : content_;
            const std::string content = answer_ ? answer_(Request(caller)) : sent;
            const size_t most = seconds > 0 ? content.size() / pieces + 1 : (content.size() + 1) / 2;
            for (size_t at = 0; at < content.size();) {
                std::this_thread::sleep_for(std::chrono::duration<double>(seconds / pieces));
                const ssize_t part =
                    send(caller, content.data() + at, std::min(most, content.size() - at), MSG_NOSIGNAL);
                if (part <= 0) break;
                if (atHalf && at < content.size() / 2 && at + part >= content.size() / 2) atHalf();
                at += part;
            }
            if (!hangsUp_ || (answer_ && content.empty())) {
                callers_.push_back(caller);
                continue;
            }
            close(caller);
            hasHungUp = true;
            hasHungUp.notify_all();
        }
    }

    static std::string Request(int caller) {
        std::string request;
        char next = 0;
        while (!request.ends_with("\r\n\r\n") && recv(caller, &next, 1, 0) == 1) request += next;
        return request;
    }

    const std::string content_;
    const Answer answer_;
    const bool hangsUp_;
    const int socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int port_ = 0;
    std::atomic<int> count_{0};
    std::latch called_{1};
    std::vector<int> callers_;
    std::thread thread_;
};

// Sends a film to a port, as fast as its times say, again and again.
class DatagramSender {
public:
    // `rtp`: its name and the number of its first packet, both the same; without it the film is sent as it is.
    DatagramSender(std::string film, int port, double seconds, std::optional<uint16_t> rtp = {})
        : film_(std::move(film)), seconds_(seconds), rtp_(rtp) {
        const sockaddr_in address = Local(port);
        connect(socket_, reinterpret_cast<const sockaddr*>(&address), sizeof address);
        thread_ = std::thread([this] { Run(); });
    }
    ~DatagramSender() {
        stop_ = true;
        thread_.join();
        close(socket_);
    }

    std::atomic<bool> saysGoodbye{false};    // by RTP

private:
    void Run() {
        constexpr size_t kDatagram = 7 * 188;
        auto next = std::chrono::steady_clock::now();
        const auto step = std::chrono::duration<double>(seconds_ * kDatagram / double(film_.size()));
        for (size_t at = 0; !stop_; at = at + kDatagram < film_.size() ? at + kDatagram : 0) {
            Send({0x80, 33}, film_.substr(at, kDatagram));
            next += std::chrono::duration_cast<std::chrono::nanoseconds>(step);
            std::this_thread::sleep_until(next);
        }
        if (saysGoodbye) Send({0x81, 203, 0, 1}, "");
    }
    // Only a packet of the film has a number and a time.
    void Send(std::vector<int> head, const std::string& payload) {
        const auto add = [&](uint32_t value, int bytes) {
            while (bytes > 0) head.push_back(value >> --bytes * 8 & 0xFF);
        };
        if (!payload.empty()) add(number_++, 2), add(0, 4);
        add(rtp_.value_or(0), 4);
        const std::string datagram = (rtp_ ? std::string(head.begin(), head.end()) : std::string()) + payload;
        send(socket_, datagram.data(), datagram.size(), 0);
    }

    const std::string film_;
    const double seconds_;
    const std::optional<uint16_t> rtp_;
    uint16_t number_ = rtp_.value_or(0);
    const int socket_ = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    std::atomic<bool> stop_{false};
    std::thread thread_;
};

inline int FreePort() {
    const int probe = socket(AF_INET, SOCK_DGRAM | SOCK_CLOEXEC, 0);
    sockaddr_in address = Local(0);
    socklen_t size = sizeof address;
    bind(probe, reinterpret_cast<sockaddr*>(&address), size);
    getsockname(probe, reinterpret_cast<sockaddr*>(&address), &size);
    close(probe);
    return ntohs(address.sin_port);
}

}    // namespace nolvaret::stream_server
