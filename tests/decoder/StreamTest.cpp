// Streams from a server that is not always what one hopes for.
#include <arpa/inet.h>
#include <gtest/gtest.h>
#include <sys/socket.h>
#include <unistd.h>

#include <atomic>
#include <chrono>
#include <latch>
#include <thread>

#include "tests/decoder/Player.h"
#include "tests/media/Clips.h"

namespace nolvaret {
namespace {

constexpr HRESULT kTimeout = HRESULT(0x800705B4);

sockaddr_in Local(int port) {
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_port = htons(static_cast<uint16_t>(port));
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    return address;
}

// Gives each caller the content, then hangs up, or says no more.
class Server {
public:
    explicit Server(std::string content, bool hangsUp = true) : content_(std::move(content)), hangsUp_(hangsUp) {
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
    std::string Url() const { return "tcp://127.0.0.1:" + std::to_string(port_); }
    int Callers() const { return count_; }
    void WaitForCaller() { called_.wait(); }

private:
    void Run() {
        for (;;) {
            const int caller = accept(socket_, nullptr, nullptr);
            if (caller < 0) return;
            if (++count_ == 1) called_.count_down();
            for (size_t sent = 0; sent < content_.size();) {
                const ssize_t part = send(caller, content_.data() + sent, content_.size() - sent, MSG_NOSIGNAL);
                if (part <= 0) break;
                sent += part;
            }
            if (hangsUp_)
                close(caller);
            else
                callers_.push_back(caller);
        }
    }

    const std::string content_;
    const bool hangsUp_;
    const int socket_ = socket(AF_INET, SOCK_STREAM | SOCK_CLOEXEC, 0);
    int port_ = 0;
    std::atomic<int> count_{0};
    std::latch called_{1};
    std::vector<int> callers_;
    std::thread thread_;
};

std::string Film() {
    return ReadWholeFile(MakeClip({.name = "stream.ts", .video = "-c:v libx264 -preset ultrafast -g 25 -b:v 2M"}));
}

TEST(Stream, PlaysAndConnectsAnewAfterItsEnd) {
    Server server(Film());
    Player player(server.Url());
    ASSERT_EQ(player.opened, S_OK);
    EXPECT_EQ(player.Get(u"info::network"), "true");
    EXPECT_LT(player.Duration(), 0);
    const std::vector<Taken> frames = player.PlayToEnd();
    ASSERT_EQ(frames.size(), 100);
    EXPECT_EQ(frames[99].number, 99);
    EXPECT_TRUE(frames[50].flags & eZFF_Net);
    EXPECT_GE(frames[1].flags >> 24 & 127, 1);

    player.receiver->Forget();
    player.file->FilePosSet(0, 0);
    player.receiver->WaitForEnd();
    EXPECT_EQ(player.receiver->Frames().size(), 100);
    EXPECT_EQ(server.Callers(), 2);
    ComPtr<IZFrame> frame;
    EXPECT_EQ(player.file->FileFrameGet(0, 0, frame.Put()), HRESULT(0x80070032));
}

TEST(Stream, ASilentServerIsGivenUp) {
    Server server("", false);
    Player player(server.Url(), "open_url.max_wait=300");
    EXPECT_EQ(player.opened, kTimeout);
}

TEST(Stream, ASilentServerDoesNotHoldAClose) {
    Server server("", false);
    ComPtr<IZPacker_I> packer = Player("").packer;
    packer.As<IZFile>()->FileNameSet(BStr(server.Url()), u"open_url.max_wait=60000");
    HRESULT opened = S_OK;
    std::thread opener([&] { opened = packer->PackerOpen_I(nullptr); });
    server.WaitForCaller();
    packer->PackerClose_I();
    opener.join();
    EXPECT_EQ(opened, E_ABORT);
}

TEST(Stream, WithoutDataItConnectsOnceMoreAndGoesOn) {
    Server server(Film(), false);
    Player player(server.Url(), "read_url.max_wait=200 network.buffer_min=0.1");
    ASSERT_EQ(player.opened, S_OK);
    // Each connection brings the film; the test ends with the second.
    player.Start();
    const Taken last = player.receiver->WaitFor(150);
    EXPECT_GE(server.Callers(), 2);
    EXPECT_GT(last.start, 4 * kSecond);
    const std::vector<Taken> frames = player.receiver->Frames();
    for (size_t i = 1; i < 150; ++i) EXPECT_GE(frames[i].start, frames[i - 1].end - 1) << i;
}

TEST(Stream, WithoutAReceiverThePictureStaysCurrent) {
    Server server(Film(), false);
    Player player(server.Url(), "network.buffer_min=0.5 read_url.max_wait=60000");
    player.file->FilePlayStart();
    while (std::stod(player.Get(u"info::buffer_video")) > 0.6) std::this_thread::yield();
    player.Start();
    EXPECT_GT(player.receiver->WaitFor(1).number, 60);
}

}    // namespace
}    // namespace nolvaret
