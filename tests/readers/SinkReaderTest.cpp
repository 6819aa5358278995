/*
 * Frames that a test sender in this process puts are taken over by the reader under test, which
 * finds the sender by the name in its target and passes them on to a recording receiver. A test
 * sets options and target, opens the reader, then usually sends from a second thread while the
 * main one waits for the records. Without rate control the reader pulls and is no channel of the
 * sender; with it, the sender counts it as a channel and pushes. Options and target must be set
 * before PackerOpen_I, while the receiver may also be given afterwards.
 */
#include <future>
#include <thread>

#include "exchange/FrameRoute.h"
#include "exchange/SenderEnd.h"
#include "foundation/AutoObj.h"
#include "foundation/FrameFlags.h"
#include "proptree/XmlReader.h"
#include "readers/ReaderCreation.h"
#include "tests/readers/ReaderTools.h"

namespace nolvaret {
namespace {

// The sender is named and registered before a test begins, so a target made of its name can be
// opened at once. At the end the reader is closed first, while the sender is still registered.
struct SinkReaderTest : testing::Test {
    SinkReaderTest() {
        sender->tree.Set("rate_control", 0);
        sender->SenderOpen_I();
        sender->SenderNameSet_I(&name, false);    // one of an earlier test may still be ending
        sender->SenderRegister_I(true);
        // The reader is tied to the node of owner here, yet tests set options in owner later on:
        // these take effect at the next PackerOpen_I.
        EXPECT_EQ(CreateSinkReader(owner.GetPropsNode(), &packer), S_OK);
        file = packer.As<IZFile>();
    }
    ~SinkReaderTest() override {
        packer->PackerClose_I();
        sender->SenderRegister_I(false);
    }
    int Channels() {
        // Begins at -1, so a call that leaves the count untouched isn't mistaken for a sender
        // without channels.
        int32_t count = -1;
        sender->SenderChannelGetCount_I(&count);
        return count;
    }
    // Frames of a looping file that pauses in each round, until the reader has passed on so many.
    std::vector<Taken> Play(size_t count) {
        std::atomic<bool> enough{false};
        std::thread sending([&] {
            // Numbers run from 0 to 9 in each round, with a Break at 0 and a Pause at 5: i = 25
            // puts picture 5 as a Pause.
            for (int i = 0; !enough; ++i)
                sender->Put(i % 10, i % 10 == 0 ? eZFF_Break : i % 10 == 5 ? eZFF_Pause : eZFrameFlags{});
        });
        std::vector<Taken> frames = receiver->WaitFor(count);
        // Sending must go on until WaitFor has returned, and the thread has to be joined before
        // the locals that it refers to are gone.
        enough = true;
        sending.join();
        return frames;
    }

    HRESULT SetTarget(const std::string& scheme) { return file->FileNameSet(ToUtf16(scheme + name).c_str()); }

    std::string name = "cam";
    ComPtr<TestSender> sender = MakeObject<TestSender>();
    PropertyTree owner;
    ComPtr<IZPacker_I> packer;
    ComPtr<IZFile> file;
    ComPtr<FrameReceiver> receiver = MakeObject<FrameReceiver>();
};

TEST_F(SinkReaderTest, PullsWithoutGapsInTime) {
    // A target without a scheme is turned down as soon as it is set, while the case of the scheme
    // makes no difference.
    EXPECT_EQ(file->FileNameSet(u"/a.mp4"), E_INVALIDARG);
    EXPECT_EQ(SetTarget("NR://"), S_OK);
    ComPtr<IUnknown> noReceiver = MakeObject<AutoObjBase>();
    EXPECT_EQ(packer->PackerOpen_I(noReceiver.Get()), E_NOINTERFACE);
    // The open needs no receiver: the format can be read and the position set before
    // PackerReceiverSet_I lets frames through.
    ASSERT_EQ(packer->PackerOpen_I(nullptr), S_OK);
    Z_VID_PROPS video{};
    packer->PackerFormatGet_I(&video, nullptr);
    EXPECT_EQ(video.nWidth, 64);    // the sender's
    file->FilePosSet(2);
    packer->PackerReceiverSet_I(receiver.Get(), 0);
    const std::vector<Taken> frames = Play(30);
    EXPECT_EQ(Channels(), 0);
    EXPECT_EQ(frames[0].Start(), 2.0);
    EXPECT_TRUE(frames[0].IsBreak());
    for (size_t i = 1; i < 30; ++i) {
        // The sender's numbers fall back to 0 after every ten frames. The reader gives times of
        // its own, which run on from position 2 across each Break and Pause in steps of exactly
        // one kFrame.
        EXPECT_EQ(frames[i].time.rtStartTime, frames[i - 1].time.rtEndTime);
        EXPECT_EQ(frames[i].time.rtEndTime - frames[i].time.rtStartTime, kFrame);
        EXPECT_FALSE(frames[i].time.eFFlags & eZFF_Pause) << i;    // nor a Break
    }
}

// As while a break plays in its item.
TEST_F(SinkReaderTest, ItsTimeStandsStillOffAir) {
    SetTarget("nr://");
    // Calls 6 to 15, which bring frames 5 to 14, are answered as off air. An answer acts on the
    // start of the frame after it: frames 5 to 15 all start at 5 frame lengths, and frame 16 is
    // the first to move on, to 5 + 16 - 15 = 6.
    receiver->OnFrame([count = 0](const Taken&, IUnknown*) mutable {
        return ++count > 5 && count <= 15 ? EXCHANGE_S_OFF_AIR : S_OK;
    });
    ASSERT_EQ(packer->PackerOpen_I(receiver.Get()), S_OK);
    const std::vector<Taken> frames = Play(20);
    for (size_t i = 0; i < 20; ++i)
        EXPECT_EQ(frames[i].time.rtStartTime, int64_t(std::min<size_t>(i, 5) + (i > 15 ? i - 15 : 0)) * kFrame) << i;
}

TEST_F(SinkReaderTest, IsPushedWithRateControl) {
    // With this option the reader counts as a channel of the sender from the open on, even before
    // it has a receiver.
    owner.Set("file::rate_control", true);
    SetTarget("nolvaret://");
    ASSERT_EQ(packer->PackerOpen_I(nullptr), S_OK);
    EXPECT_EQ(Channels(), 1);
    for (int i = 0; i < 5; ++i) sender->Put(i);    // nobody takes them, and nothing stands still
    packer->PackerReceiverSet_I(receiver.Get(), 0);
    EXPECT_FALSE(Play(5)[0].time.eFFlags & eZFF_Live);

    // Taking the receiver away also takes the reader out of the sender's channels, and a new
    // receiver brings it back without another open.
    packer->PackerReceiverSet_I(nullptr, 0);
    EXPECT_EQ(Channels(), 0);
    packer->PackerReceiverSet_I(receiver.Get(), 0);
    EXPECT_EQ(Channels(), 1);
    Play(10);

    // A sender keeps its receivers alive: closed, the reader has left all of them.
    auto other = MakeObject<TestSender>();
    EXPECT_EQ(packer.As<IZReceiver>()->ReceiverChannelAdd(other->Identity(), nullptr, nullptr), S_OK);
    packer->PackerClose_I();
    int32_t count = -1;
    other->SenderChannelGetCount_I(&count);
    EXPECT_EQ(count, 0);
}

// Whether it is closed or its client lets go of it, and whatever follows the end at once.
TEST_F(SinkReaderTest, EndsWithItsSender) {
    for (const bool isPushed : {false, true}) {
        for (const bool isReleased : {false, true}) {
            SCOPED_TRACE(testing::Message() << isPushed << isReleased);
            auto other = MakeObject<TestSender>();
            std::string itsName = "other";
            other->tree.Set("rate_control", 0);
            other->SenderNameSet_I(&itsName, false);
            other->SenderRegister_I(true);
            owner.Set("file::rate_control", isPushed);
            auto relay = MakeObject<FrameReceiver>();
            EXPECT_EQ(file->FileNameSet(ToUtf16("nr://" + itsName).c_str()), S_OK);
            ASSERT_EQ(packer->PackerOpen_I(relay.Get()), S_OK);
            std::atomic<bool> plays{false};
            relay->OnFrame([&](const Taken&, IUnknown*) { return plays = true, S_OK; });
            // The end has to come after at least one frame has got through, so this goes on until
            // the relay has been called.
            for (int i = 0; !plays; ++i) other->Put(i, i == 0 ? uint32_t{eZFF_Break} : 0);
            if (isReleased) {
                other.Reset();
            } else {
                EndSender(*other.Get());
                // A frame that comes right behind the end must not keep the relay from being told
                // of the end.
                other->Put(0, eZFF_Break);    // a background
            }
            relay->WaitForEnd();
            packer->PackerClose_I();
        }
    }
}

// They are opened while it plays, and what follows them is opened later.
TEST_F(SinkReaderTest, IsLeftAloneByTheOptionsOfOtherTargets) {
    // Opens a second reader on the same owner with attributes of its own, and returns the result
    // of the open. The duration is checked even if the open fails: it comes from the attributes,
    // or is 3600 without them.
    auto open = [&](const std::string& target, std::string_view options, double duration) {
        const XMLParse::XMLNodePtr node = XMLParse::CreateNode("file");
        XMLParse::ParseAttributes(node, options);
        ComPtr<IZPacker_I> other;
        EXPECT_EQ(CreateSinkReader(owner.GetPropsNode(), &other, node), S_OK);
        other.As<IZFile>()->FileNameSet(ToUtf16("nr://" + target).c_str());
        const HRESULT hr = other->PackerOpen_I(nullptr);
        double found = 0;
        other.As<IZFile>()->FileInOutGet(nullptr, nullptr, &found);
        EXPECT_EQ(found, duration) << target << options;
        other->PackerClose_I();
        return hr;
    };
    SetTarget("nr://");
    ASSERT_EQ(packer->PackerOpen_I(receiver.Get()), S_OK);
    Play(3);
    EXPECT_EQ(open("nobody", "duration=0.2 audio_track=-1", 0.2), Z_E_NO_ENTRY);
    EXPECT_EQ(open(name, "duration=0.1 audio_track=-1 rate_control=true", 0.1), S_OK);
    EXPECT_EQ(open(name, "", 3600), S_OK);
    // Drops what was recorded before the other readers were opened, so the ten frames below show
    // their influence, if there is any: a foreign duration as a last frame, a foreign audio_track
    // as missing sound.
    receiver->Forget();
    for (const Taken& taken : Play(10)) {
        EXPECT_FALSE(taken.IsLast());
        EXPECT_GT(taken.audioSize, 0);
    }
    std::string pulls;
    EXPECT_EQ(PropsGetAny(packer.Get(), "pull_mode", &pulls), S_OK);
    EXPECT_EQ(pulls, "true");
}

// Its program hangs, or plays us: then all that comes has been ours.
TEST_F(SinkReaderTest, EndsWhenNoFrameComesForTooLong) {
    for (const auto& [isPushed, playsUs] : {std::pair(false, false), {false, true}, {true, false}, {true, true}}) {
        SCOPED_TRACE(testing::Message() << isPushed << playsUs);
        owner.Set("file::rate_control", isPushed);
        owner.Set("file::read_url.max_wait", 200);
        SetTarget("nr://");
        auto relay = MakeObject<FrameReceiver>();
        ASSERT_EQ(packer->PackerOpen_I(relay.Get()), S_OK);
        std::atomic<bool> plays{false};
        relay->OnFrame([&](const Taken&, IUnknown*) { return plays = true, S_OK; });
        for (int i = 0; !plays; ++i) sender->Put(i, i == 0 ? uint32_t{eZFF_Break} : 0);
        std::atomic<bool> isOver{false};
        // Plays the part of a receiver that feeds its own output back to the sender. These frames
        // carry the relay in their route, so they mustn't count as a sign of life, and the end has
        // to come while they still arrive.
        std::thread ring([&, playsUs = playsUs] {
            for (int i = 0; playsUs && !isOver; ++i) {
                const ComPtr<IZFFrame_I> frame = StreamFrame(i);
                AddToRoute(*frame.Get(), relay.As<IUnknown>().Get());
                sender->ChannelsPutFrame_I(sender->Identity(), frame.Get(), IZSenderImpl::Serve::All, 0);
                std::this_thread::yield();
            }
        });
        relay->WaitForEnd();
        isOver = true;
        ring.join();
        packer->PackerClose_I();
    }
}

// It comes back while its player is being told of its end, and hangs again.
TEST_F(SinkReaderTest, EndsAgainWhenItHangsAgain) {
    owner.Set("file::rate_control", true);
    owner.Set("file::read_url.max_wait", 200);
    SetTarget("nr://");
    std::atomic<bool> plays{false};
    receiver->OnFrame([&](const Taken&, IUnknown*) { return plays = true, S_OK; });
    auto play = [&] {
        plays = false;
        // At the second call this runs inside onEnd and returns only when a frame has reached the
        // receiver. A reader that passed nothing on during its end call would hang here.
        for (int i = 0; !plays; ++i) sender->Put(i, i == 0 ? uint32_t{eZFF_Break} : 0);
    };
    receiver->onEnd = [&, isFirst = true]() mutable {
        if (std::exchange(isFirst, false)) play();
    };
    ASSERT_EQ(packer->PackerOpen_I(receiver.Get()), S_OK);
    play();
    receiver->WaitForEnd(2);
}

// It was prepared for another one of that name.
TEST_F(SinkReaderTest, TakesTheSenderThatIsThereAtItsTurn) {
    owner.Set("file::rate_control", false);
    // Held in an optional so that reset drops the test's reference, which lets this sender go
    // while the reader is open but has no receiver yet.
    auto first = std::make_optional(MakeObject<TestSender>());
    std::string itsName = "studio";
    (*first)->SenderNameSet_I(&itsName, false);
    (*first)->SenderRegister_I(true);
    file->FileNameSet(ToUtf16("nr://" + itsName).c_str());
    ASSERT_EQ(packer->PackerOpen_I(nullptr), S_OK);
    first.reset();
    while (sender->SenderNameSet_I(&itsName, true) != S_OK) std::this_thread::yield();    // until that one has gone
    // By now the fixture's sender bears the name, and Play sends through that one alone: its
    // frames arrive only if the reader looks the name up again at this point.
    packer->PackerReceiverSet_I(receiver.Get(), 0);
    Play(3);
}

TEST_F(SinkReaderTest, NeedsARunningSender) {
    file->FileNameSet(u"nr://nobody");
    EXPECT_EQ(packer->PackerOpen_I(nullptr), Z_E_NO_ENTRY);
    ComPtr<IZFrame> frame;
    // Asking for a single frame gives E_NOINTERFACE here, not the missing entry that the open
    // reports.
    EXPECT_EQ(file->FileFrameGet(0, 0, frame.Put()), E_NOINTERFACE);
}

// At an out point the file object lets go of its reader inside the put.
TEST_F(SinkReaderTest, MayBeLeftFromInsideThePut) {
    SetTarget("nr://");
    std::promise<void> left;
    // The fifth call takes the receiver away and closes the reader while the reader's own put is
    // still running, so neither call may wait for that put to end. The promise is fulfilled after
    // both have returned.
    receiver->OnFrame([&, count = 0](const Taken&, IUnknown*) mutable {
        if (++count != 5) return S_OK;
        packer->PackerReceiverSet_I(nullptr, 1);
        packer->PackerClose_I();
        left.set_value();
        return OUTPUT_E_HANDLED;
    });
    ASSERT_EQ(packer->PackerOpen_I(receiver.Get()), S_OK);
    Play(4);
    std::atomic<bool> done{false};
    // The fifth frame may already have come while Play was sending. If so, the wait below returns
    // at once, and otherwise this thread brings it.
    std::thread sending([&] {
        for (int i = 0; !done; ++i) sender->Put(i);
    });
    left.get_future().wait();
    done = true;
    sending.join();
}

}    // namespace
}    // namespace nolvaret
