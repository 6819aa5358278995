// What may happen to a film on its way to the player: damage, a recorder that still writes it, a bad server.
#pragma once
#include <arpa/inet.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <fstream>
#include <string>
#include <thread>
#include <vector>

#include "tests/media/Clips.h"
#include "tests/soak/Chance.h"

namespace nolvaret {

// Does something to a film that happens to files, and tells what.
inline void Damage(std::string* film, Chance& chance, std::string* story) {
    // The size is taken once, before the change, and passes through an int, so films have to stay
    // below 2 GiB.
    const size_t size = film->size(), at = size_t(chance.Below(static_cast<int>(size)));
    switch (const int kind = chance.Below(7)) {
        case 0:
            *story += " cut";
            film->resize(at);
            break;
        case 1:
            *story += " headless";
            film->erase(0, at);
            break;
        case 2:
            *story += " zeroed";
            // Only the start is wiped, where many formats keep their header. The length is a power
            // of two from 16 bytes on, and no more than the film has.
            std::fill_n(film->begin(), std::min<size_t>(size, 16 << chance.Below(10)), '\0');
            break;
        case 3:
            *story += " joined";
            // substr makes a copy first, so the film can be inserted into itself. It takes the
            // tail from a second random place, and the film grows.
            film->insert(at, film->substr(size_t(chance.Below(static_cast<int>(size)))));
            break;
        case 4:
            *story += " hole";
            // erase stops at the end by itself: a hole of 100 bytes that starts 40 before the end
            // takes 40.
            film->erase(at, size_t(chance.Below(100'000)));
            break;
        default:
            *story += kind == 5 ? " bytes" : " blocks";
            // The number of places doubles with each step of the draw, so small and heavy damage
            // are equally likely. The film keeps its size.
            for (int i = 1 << chance.Below(8); i > 0; --i) {
                const size_t from = size_t(chance.Below(static_cast<int>(size)));
                // A block ends with the film: in one of 10,500 bytes a block from 10,000 on
                // changes 500.
                for (size_t k = from; k < std::min(size, from + (kind == 5 ? 1 : 1000)); ++k)
                    (*film)[k] = static_cast<char>(chance.Below(256));
            }
    }
}

// Writes a film as a recorder does, with short pauses.
class Writer {
public:
    // path_ is declared before thread_, so the first third is in the file before film is moved
    // into the thread. Of 3,000 bytes the reader finds 1,000 at once, and the thread goes on at
    // 1,000.
    Writer(std::string film, Chance chance)
        : path_(MakeFile("growing", film.substr(0, film.size() / 3))),
          thread_([this, film = std::move(film), chance = std::move(chance)]() mutable {
              std::ofstream file(path_, std::ios::binary | std::ios::app);
              for (size_t at = film.size() / 3; at < film.size();) {
                  const size_t size = size_t(chance.Below(60'000));
                  // Flushed piece by piece, so that a reader sees the file grow. substr cuts the
                  // last piece to what is left, and at may then pass the end, which ends the loop.
                  file << film.substr(at, size) << std::flush;
                  at += size;
                  std::this_thread::sleep_for(std::chrono::milliseconds(chance.Below(chance.Once(10) ? 400 : 60)));
              }
          }) {}
    // Waits until the whole film is written, however early the reader is done.
    ~Writer() { thread_.join(); }
    const std::string& Path() const { return path_; }

private:
    const std::string path_;
    std::thread thread_;
};

// Serves one file on the local machine, as badly as chance will have it: it stalls, and hangs up in the middle.
class BadServer {
public:
    BadServer(std::string film, Chance chance) : film_(std::move(film)), chance_(std::move(chance)) {
        sockaddr_in address{};
        address.sin_family = AF_INET;
        // The port is left at 0, so the system picks a free one and getsockname tells which.
        // Servers can thus run side by side.
        address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
        socklen_t size = sizeof address;
        bind(socket_, reinterpret_cast<sockaddr*>(&address), size);
        listen(socket_, 8);
        getsockname(socket_, reinterpret_cast<sockaddr*>(&address), &size);
        port_ = ntohs(address.sin_port);
        // Started last, when the socket already listens: callers who come earlier wait in its
        // queue.
        thread_ = std::thread([this] {
            for (int caller; (caller = accept(socket_, nullptr, nullptr)) >= 0;)
                callers_.emplace_back([this, caller, chance = chance_.Another()]() mutable {
                    Serve(caller, chance);
                    close(caller);
                });
        });
    }
    ~BadServer() {
        // Wakes the accept, which then fails and ends the loop. Only after that join is callers_
        // ours to walk through, and the socket is closed last, so that its number can't be given
        // to another file while the thread still uses it.
        shutdown(socket_, SHUT_RDWR);
        thread_.join();
        for (std::thread& caller : callers_) caller.join();
        close(socket_);
    }
    std::string Url(const std::string& name) const { return "http://127.0.0.1:" + std::to_string(port_) + "/" + name; }

private:
    void Serve(int caller, Chance& chance) {
        std::string request;
        char buffer[4096];
        // A request may come in pieces, so it is read up to the blank line that ends its head.
        while (request.find("\r\n\r\n") == request.npos) {
            const ssize_t got = recv(caller, buffer, sizeof buffer, 0);
            if (got <= 0) return;
            request.append(buffer, size_t(got));
        }
        const size_t range = request.find("bytes=");
        // Only the start of the range counts, the answer runs to the end of the film. For a film
        // of 5,000 bytes "bytes=1000-1999" gives a length of 4,000 and the range 1000-4999/5000.
        size_t at = range == request.npos ? 0 : std::strtoull(request.c_str() + range + 6, nullptr, 10);
        at = std::min(at, film_.size());
        const std::string size = std::to_string(film_.size());
        const std::string head =
            "HTTP/1.1 206 Partial Content\r\nAccept-Ranges: bytes\r\nConnection: close\r\nContent-Length: " +
            std::to_string(film_.size() - at) + "\r\nContent-Range: bytes " + std::to_string(at) + "-" +
            std::to_string(film_.size() - 1) + "/" + size + "\r\n\r\n";
        // Without MSG_NOSIGNAL a client that has hung up would end the process with SIGPIPE.
        send(caller, head.data(), head.size(), MSG_NOSIGNAL);
        // The head has promised the whole rest, so a client can tell from the missing bytes that
        // the line was cut. It may happen before the first piece.
        while (at < film_.size() && !chance.Once(20)) {
            const ssize_t sent =
                send(caller, film_.data() + at, std::min<size_t>(film_.size() - at, 20'000), MSG_NOSIGNAL);
            if (sent <= 0) return;
            // send may take less than it was offered, so the place moves by what was really sent.
            at += size_t(sent);
            if (chance.Once(20)) std::this_thread::sleep_for(std::chrono::milliseconds(chance.Below(300)));
        }
    }

    const std::string film_;
    Chance chance_;
    const int socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int port_ = 0;
    std::vector<std::thread> callers_;
    std::thread thread_;
};

}    // namespace nolvaret
