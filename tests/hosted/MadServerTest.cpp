// A server whose messages are spoilt on their way: the client plays on or breaks, and neither crashes nor hangs.
#include <gtest/gtest.h>
#include <nolvaret/Ids.h>

#include <atomic>
#include <cstddef>
#include <cstring>
#include <functional>
#include <random>
#include <thread>

#include "family/decoder/MediaMessages.h"
#include "packer/ReaderHost.h"
#include "platform/com/ClassTable.h"
#include "platform/com/Registration.h"
#include "readers/ServerKeeper.h"
#include "readers/ServerLaunch.h"
#include "tests/decoder/Player.h"
#include "tests/media/Clips.h"

namespace nolvaret {
namespace {

using namespace std::chrono_literals;
using Spoil = std::function<void(Message& message, std::vector<uint8_t>& body)>;

// Stands between a reader and a real server. The reader gets another process to kill.
class Middleman final : public ReaderHost {
public:
    explicit Middleman(Spoil spoil) : spoil_(std::move(spoil)) {}
    ~Middleman() override {
        for (Link* link : {&*toReader_, &real_->link}) link->Shutdown();
        for (std::thread* thread : {&up_, &down_}) thread->join();
        standIn_->process.Kill();
        while (!standIn_->process.Reap()) std::this_thread::sleep_for(1ms);
    }

    // Borrows a real server, then gives the reader the near end of a new link as if it were the
    // server's own. The two forwarding threads start last, because they use both links.
    ServerLease Launch(bool, const std::function<bool()>&) override {
        // A reader that asks again after a break gets no second server, so all frames counted come
        // from the first.
        if (real_) return nullptr;
        static const auto keeper = std::make_shared<ServerKeeper>(
            GetServerExePath(), std::vector<std::string>{ToText(CLSID_ZDecoderReader), std::to_string(getpid())});
        real_ = keeper->Lend(60s, false);
        Descriptor ours, theirs;
        Link::MakePair(&ours, &theirs);
        toReader_.emplace(std::move(ours));
        standIn_ = std::make_shared<ServerProcess>(std::move(theirs));
        standIn_->frames = MakeFrameImporter();
        // Start wants a descriptor to pass on as the child's link. sleep never uses it, so a copy
        // of stderr will do.
        standIn_->process.Start("/bin/sleep", {"120"}, Descriptor(dup(STDERR_FILENO)));
        up_ = std::thread([this] { Forward(*toReader_, real_->link, [](auto&, auto&) {}); });
        // Only what the server sends is spoilt; the reader's requests go up unchanged.
        down_ = std::thread([this] { Forward(real_->link, *toReader_, spoil_); });
        return standIn_;
    }
    int32_t HangLimit() const override { return 20'000; }
    bool IsWatched() const override { return false; }

private:
    // Takes the body byte by byte, so it needn't know any message's layout, and builds a new
    // message in which spoil may change kind, number, descriptor and body. It ends when Receive
    // gives anything but a message, be it a closed link or an hour's silence.
    static void Forward(Link& from, Link& to, const Spoil& spoil) {
        for (Message in; from.Receive(&in, 1h) == Link::Received::Message;) {
            std::vector<uint8_t> body;
            while (!in.IsTakenWhole()) body.push_back(in.Take<uint8_t>());
            Message out(in.kind, in.number);
            out.descriptor = std::move(in.descriptor);
            spoil(out, body);
            for (uint8_t byte : body) out.Put(byte);
            to.Send(std::move(out));
            // Send doesn't wait for the peer, so what the socket has not yet taken is pushed out
            // here before the next message is awaited.
            to.Flush(1h);
        }
    }

    const Spoil spoil_;
    ServerLease real_, standIn_;
    std::optional<Link> toReader_;
    std::thread up_, down_;
};

// Gives the number of frames that came before the end, each of which is read whole; -1 when it didn't open.
int PlayThrough(Spoil spoil) {
    auto packer = CreateClass<IZPacker_I>(CLSID_ZDecoderReader);
    // The reader gets its server from this host, so it must be set before the opening.
    packer.As<IZHosted_I>()->HostSet_I(std::make_shared<Middleman>(std::move(spoil)));
    packer.As<IZFile>()->FileNameSet(BStr(MakeClip({.frames = 12})), u"open_file.max_wait=60000");
    auto receiver = MakeObject<Receiver>();
    receiver->keepsFrames = true;
    const bool isOpen = SUCCEEDED(packer->PackerOpen_I(receiver.Get()));
    if (isOpen) {
        packer.As<IZFile>()->FilePlayStart();
        receiver->WaitForEnd();
    }
    packer->PackerClose_I();
    // Converting to ARGB32 has to read the picture, so a frame that pointed outside its memory
    // would crash here.
    for (const Taken& taken : receiver->Frames()) {
        ComPtr<IZFrame> copy;
        taken.frame->FrameClone(copy.Put(), eZFC_Full, eZFCC_ARGB32);
    }
    return isOpen ? static_cast<int>(receiver->Frames().size()) : -1;
}

// Where a frame's record begins in an answer, with the times first.
size_t FrameRecordAt(const std::vector<uint8_t>& body) {
    // Takes a copy of the body apart up to the record and counts the bytes left. The list of
    // dropped entries varies in length, so no fixed offset would do. With 1000 bytes in all and
    // 700 left, the record begins at 300.
    Message message;
    for (uint8_t byte : body) message.Put(byte);
    uint64_t steps = 0;
    MediaStatus status;
    TakeStatus(message, &steps, &status);
    message.Take<ReadStatus>();
    for (uint32_t dropped = message.TakeCount(); dropped > 0; --dropped) message.Take<uint64_t>();
    size_t rest = 0;
    for (; !message.IsTakenWhole(); ++rest) message.Take<uint8_t>();
    return body.size() - rest;
}

Spoil MovesEnd(int64_t by) {
    return [by](Message&, std::vector<uint8_t>& body) {
        const size_t at = FrameRecordAt(body) + offsetof(Z_TIME, rtEndTime);
        int64_t end;
        // The bytes need not be aligned for an int64_t, hence memcpy both ways.
        std::memcpy(&end, &body[at], sizeof end);
        end += by;
        std::memcpy(&body[at], &end, sizeof end);
    };
}

// Spoils the message with the fourth frame.
Spoil AtFourthFrame(Spoil spoil) {
    // The count lives in the closure, so every spoiler made here starts at zero.
    return [spoil, frames = 0](Message& message, std::vector<uint8_t>& body) mutable {
        // Smaller bodies are answers without a frame and don't move the count.
        if (body.size() > sizeof(Z_AV_PROPS) && ++frames == 4) spoil(message, body);
    };
}

TEST(MadServer, NonsenseEndsTheStreamAfterTheGoodFrames) {
    // With nothing spoilt all 12 frames must come, which shows that the Middleman itself loses
    // none.
    EXPECT_EQ(PlayThrough([](auto&, auto&) {}), 12);
    const std::pair<const char*, Spoil> cases[] = {
        {"kind", [](Message& message, auto&) { message.kind = 99; }},
        {"number", [](Message& message, auto&) { ++message.number; }},
        {"short", [](Message&, auto& body) { body.resize(body.size() / 2); }},
        {"long", [](Message&, auto& body) { body.push_back(0); }},
        {"endless", MovesEnd(3600 * kSecond)},
        {"backwards", MovesEnd(-kSecond)},
        {"no memory", [](Message& message, auto&) { message.descriptor = Descriptor(dup(STDERR_FILENO)); }},
    };
    for (const auto& [name, spoil] : cases) EXPECT_EQ(PlayThrough(AtFourthFrame(spoil)), 3) << name;
    // Here the answers to the opening are emptied too, so it fails.
    EXPECT_EQ(PlayThrough([](Message&, auto& body) { body.clear(); }), -1);
}

TEST(MadServer, NoNumberInAFrameIsBelieved) {
    constexpr uint32_t kWild[] = {0, 1, 0x7FFFFFFF, 0x80000000, 0xFFFFFFFF, 0x10000, 641};
    constexpr size_t kHead = 280, kTail = 2340;    // status, time and formats; behind the levels: buffer and sizes
    // The fixed seed gives the same row of numbers in each run. The generator goes on from round
    // to round, so the rounds differ.
    std::mt19937 random(17);
    int refused = 0;
    for (int round = 0; round < 12; ++round) {
        const Spoil spoil = [&](Message&, std::vector<uint8_t>& body) {
            // Messages too small to hold a frame pass without a draw, and about half of the others
            // are left alone.
            if (body.size() < kTail + 64 || random() % 2) return;
            // Three times in four the offset falls in 130 to 279, otherwise in 2340 to 2387. Four
            // bytes from 2387 on end at 2390, within the 2404 that the size check asks for.
            const size_t at = random() % 4 ? 130 + random() % (kHead - 130) : kTail + random() % 48;
            std::memcpy(&body[at], &kWild[random() % std::size(kWild)], 4);
        };
        // An opening that fails gives -1 and counts as refused as well.
        refused += PlayThrough(spoil) < 12;
    }
    // If hardly any round were cut short, the wild numbers wouldn't be reaching fields that
    // matter.
    EXPECT_GT(refused, 3);
}

}    // namespace
}    // namespace nolvaret
