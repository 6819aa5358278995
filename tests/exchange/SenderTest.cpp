/*
 * Drives a TestSender with numbered frames and checks what its channels, its plugins and the
 * readers that pull from it get, and who sets the pace. Put shows a frame to the plugins and then
 * hands it to the channels, whose receivers are called on threads of their own; their answers
 * decide whether the sender follows a receiver or the clock. The rate_control statistic shows that
 * choice. Where Put is expected to block, it runs in std::async while the test watches the
 * statistic, connects a receiver or ends the wait.
 */
#include <gmock/gmock.h>

#include <future>
#include <latch>
#include <set>

#include "exchange/COutputChannel.h"
#include "exchange/UniqueNames.h"
#include "foundation/FrameFlags.h"
#include "packer/Passage.h"
#include "platform/com/RunningObjects.h"
#include "tests/exchange/ExchangeTools.h"

namespace nolvaret {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;
using testing::UnorderedElementsAre;

// A plugin whose reaction to a frame is set by the test as a function; without one it lets frames
// pass with S_OK. Ends are counted, flushes ignored.
class TestPlugin final : public ComObject<TestPlugin, IZPlugin> {
public:
    using Exposes = Interfaces<IZPlugin>;
    HRESULT OnMediaReceive(int64_t userData, IUnknown*, IUnknown* frame, IUnknown** changed) override {
        return onFrame ? onFrame(userData, frame, changed) : S_OK;
    }
    HRESULT OnMediaEnd(int64_t, IUnknown*, uint32_t) override { return ++ends, S_OK; }
    HRESULT OnMediaFlush(int64_t, IUnknown*, uint32_t) override { return S_OK; }

    std::function<HRESULT(int64_t, IUnknown*, IUnknown**)> onFrame;
    int ends = 0;
};

struct SenderTest : testing::Test {
    // Mode 0 leaves the pace to the caller, so tests that aren't about timing run at full speed.
    SenderTest() { sender->tree.Set("rate_control", 0); }

    // The channel's id and a space go before each journal entry, as in "a frame 1". The channel
    // holds the receiver itself, so a caller may drop the returned pointer.
    ComPtr<TestReceiver> Connect(const char16_t* channel, const char16_t* params = nullptr) {
        auto receiver = MakeObject<TestReceiver>(journal, ToUtf8(channel) + " ");
        EXPECT_EQ(sender->SenderChannelAdd_I(receiver.Get(), channel, params, nullptr), S_OK);
        return receiver;
    }
    int Channels() {
        int32_t count = -1;
        sender->SenderChannelGetCount_I(&count);
        return count;
    }

    // For one player, which keeps the sender's pace.
    HRESULT Pull(int64_t maxWait) { return sender->SourceFrameGetEx(&puller, maxWait, pulled.Put(), kFollowsPace); }

    Journal journal;
    ComPtr<TestSender> sender = MakeObject<TestSender>();
    int64_t puller = 0;
    ComPtr<IZFrame> pulled;
};

// Only its answer to a frame tells whether a receiver is on air, and sets the pace.
TEST_F(SenderTest, InDirectModeFramesAlsoComeToAReceiverOffAir) {
    sender->tree.Set("rate_control", 2);
    auto relay = Connect(u"relay");
    std::vector<std::string> paces;
    HRESULT answer = EXCHANGE_S_OFF_AIR;
    relay->onFrame = [&](IUnknown*, IZFFrame_I*) {
        // Read inside the call, so it shows the pace set by the answers before this frame. The
        // first frame finds direct_out; the off-air answers to 0, 1 and 2 make frames 1, 2 and 3
        // find clock; the S_OK to 3 gives direct_out back at 4.
        paces.push_back(sender->Stat("rate_control"));
        return answer;
    };
    for (int i = 0; i < 3; ++i) EXPECT_EQ(sender->Put(i), S_OK);
    answer = S_OK;
    for (int i = 3; i < 5; ++i) EXPECT_EQ(sender->Put(i), S_OK);
    EXPECT_THAT(paces, ElementsAre("direct_out", "clock", "clock", "clock", "direct_out"));
}

// Another list plays it by name, and takes the frames at its own pace.
TEST_F(SenderTest, InDirectModeItBeginsWhenSomebodyPullsToPlay) {
    sender->tree.Set("rate_control", 2);
    int64_t reader = 0, player = 0;
    // A reader that doesn't ask to follow the pace is no player: Put still waits with direct_wait
    // after this.
    sender->SourceFrameGetEx(&reader, 0, nullptr, eFGT_Normal);
    sender->SenderOpen_I();
    auto put = std::async(std::launch::async, [&] { return sender->Put(0, eZFF_Break); });
    while (sender->Stat("rate_control") != "direct_wait") std::this_thread::yield();
    ComPtr<IZFrame> frame;
    EXPECT_EQ(sender->SourceFrameGetEx(&player, 60 * kSecond, frame.Put(), kFollowsPace), S_OK);
    EXPECT_EQ(TimeOf(frame.Get()).rtStartTime, 0);
    EXPECT_EQ(put.get(), S_OK);

    // That one is for its turn. It may be opened anew until then, and asks for the next when it is on air.
    sender->SourceFrameGetEx(&player, 0, nullptr, eFGT_Remove);
    player = 0;
    EXPECT_EQ(sender->SourceFrameGetEx(&player, 0, frame.Put(), kFollowsPace), S_OK);
    EXPECT_EQ(TimeOf(frame.Get()).rtStartTime, 0);
    put = std::async(std::launch::async, [&] { return sender->Put(1); });
    while (sender->Stat("rate_control") != "direct_wait") std::this_thread::yield();
    EXPECT_EQ(sender->SourceFrameGetEx(&player, 0, frame.Put(), kFollowsPace), Z_E_TIMEOUT);    // only looks
    // A wait of 0 leaves Put blocked. The long one says that the player is on air, takes frame 1
    // and lets Put return.
    EXPECT_EQ(sender->SourceFrameGetEx(&player, 60 * kSecond, frame.Put(), kFollowsPace), S_OK);
    EXPECT_EQ(TimeOf(frame.Get()).rtStartTime, kFrame);
    EXPECT_EQ(put.get(), S_OK);

    sender->SourceFrameGetEx(&player, 0, nullptr, eFGT_Remove);
    put = std::async(std::launch::async, [&] { return sender->Put(2); });
    while (sender->Stat("rate_control") != "direct_wait") std::this_thread::yield();
    sender->SenderStop_I();
    EXPECT_EQ(put.get(), E_ABORT);
}

// Differs from SenderTest only in its suite name, so a gtest filter can pick the tests under it or
// leave them out.
struct TimedSender : SenderTest {};

// It is interrupted while the next frame waits for its time.
TEST_F(TimedSender, InDirectModeItSendsNothingToAPlayerThatHasGoneOffAir) {
    sender->tree.Set("rate_control", 2);
    sender->SenderOpen_I();
    // Makes the player known before there is a frame; Put would otherwise wait for somebody to
    // pull.
    EXPECT_EQ(Pull(0), Z_E_TIMEOUT);
    EXPECT_EQ(sender->Put(0, eZFF_Break), S_OK);
    EXPECT_EQ(Pull(0), S_OK);
    EXPECT_EQ(Pull(1), Z_E_TIMEOUT);    // it is on air
    auto put = std::async(std::launch::async, [&] { return sender->Put(1); });
    std::this_thread::sleep_for(ToDuration(kFrame / 4));
    // With the sleep above, the looks go on for at least a quarter and 20 eighths, that is 2.75
    // frame lengths. The time of frame 1 has long passed by then, and still none of them gets it.
    for (int i = 0; i < 20; ++i) {
        ASSERT_EQ(Pull(0), Z_E_TIMEOUT) << i;
        std::this_thread::sleep_for(ToDuration(kFrame / 8));
    }
    EXPECT_EQ(Pull(60 * kSecond), S_OK);
    EXPECT_EQ(TimeOf(pulled.Get()).rtStartTime, kFrame);
    EXPECT_EQ(put.get(), S_OK);
}

// It is cued to another place before the turn of the list that plays it.
TEST_F(SenderTest, InDirectModeItWaitsAgainWithWhatFollowsAFlush) {
    sender->tree.Set("rate_control", 2);
    sender->SenderOpen_I();
    EXPECT_EQ(Pull(0), Z_E_TIMEOUT);
    // The second round, with frame 10, shows that after a flush the sender takes a break and waits
    // for its player as it did at first.
    for (int number : {0, 10}) {
        EXPECT_EQ(sender->Put(number, eZFF_Break), S_OK);
        EXPECT_EQ(Pull(0), S_OK);
        EXPECT_EQ(TimeOf(pulled.Get()).rtStartTime, number * kFrame);
        auto put = std::async(std::launch::async, [&] { return sender->Put(number + 1); });
        // Without this check a Put that returns early would leave the loop below spinning for
        // ever.
        auto isOver = [&] { return put.wait_for(std::chrono::seconds(0)) == std::future_status::ready; };
        while (sender->Stat("rate_control") != "direct_wait" && !isOver()) std::this_thread::yield();
        sender->ChannelsPutFlush_I();
        EXPECT_EQ(put.get(), E_ABORT);
        for (int64_t maxWait : {int64_t{0}, kSecond}) EXPECT_EQ(Pull(maxWait), E_ABORT);
    }
}

TEST_F(SenderTest, TheClockSetsThePaceOnceTheModeIsGoneOrMakesNoSense) {
    sender->SenderOpen_I();
    int number = 0;
    // One round removes the attribute, the others set a number that is no mode. The change comes
    // while Put waits, and has to wake it.
    for (const char* senseless : {"", "8", "-1"}) {
        sender->tree.Set("rate_control", 2);
        auto put = std::async(std::launch::async, [&] { return sender->Put(number++, eZFF_Break); });
        while (sender->Stat("rate_control") != "direct_wait") std::this_thread::yield();
        if (*senseless)
            sender->tree.Set("rate_control", senseless);
        else
            sender->tree.GetPropsNode()->RemoveAttributes({"rate_control"});
        // Also makes sure that the other thread is done with number before it is raised here.
        EXPECT_EQ(put.get(), S_OK) << senseless;
        EXPECT_EQ(sender->Put(number++), S_OK);
        EXPECT_EQ(sender->Stat("rate_control"), "clock") << senseless;
    }
}

TEST_F(SenderTest, InDirectModeAFrameLastsNoLongerForItsDelivery) {
    sender->tree.Set("rate_control", 2);
    auto relay = Connect(u"relay");
    relay->onFrame = [](IUnknown*, IZFFrame_I*) {
        // Each delivery takes three quarters of a frame. Added to the frame's own time, 20 frames
        // would take 35 frame lengths; the limit of 28 is kept only if the delivery counts within
        // the frame.
        std::this_thread::sleep_for(ToDuration(kFrame * 3 / 4));
        return EXCHANGE_S_OFF_AIR;
    };
    sender->Put(0);
    ZClock clock;
    for (int i = 1; i <= 20; ++i) EXPECT_EQ(sender->Put(i), S_OK);
    EXPECT_LT(clock.GetTime(), 28 * kFrame);
}

// It is in a pause that tells so, or just slow. The clock sets the pace until it answers, also after a new start.
TEST_F(SenderTest, AReceiverThatKeepsAFrameHoldsNobodyUp) {
    for (const bool isHeld : {true, false}) {
        for (int32_t mode : {0, 3}) {
            SCOPED_TRACE(testing::Message() << "held: " << isHeld << ", mode " << mode);
            sender->tree.Set("rate_control", mode);
            std::promise<void> leave;
            // The second receiver has its own rate_control=0 and so sets no pace; only slow could.
            auto slow = Connect(u"slow"), other = Connect(u"other", u"rate_control=0");
            slow->onFrame = [&, left = leave.get_future().share()](IUnknown*, IZFFrame_I*) {
                if (isHeld) Passage::TellHeld();
                left.wait();
                return S_OK;
            };
            EXPECT_EQ(sender->Put(0), S_OK);
            ZClock clock;
            for (int i = 1; i < 5; ++i) EXPECT_EQ(sender->Put(i), S_OK);
            sender->SenderStop_I();
            sender->SenderOpen_I();
            for (int i = 5; i < 10; ++i) EXPECT_EQ(sender->Put(i), S_OK);
            // The clock started behind frame 0, so frames 1 to 9 should take nine lengths; one is
            // left as slack.
            EXPECT_GE(clock.GetTime(), 8 * kFrame);
            EXPECT_EQ(sender->Stat("rate_control"), "clock");
            EXPECT_EQ(journal.Take().size(), 10u);    // all of them to the other one
            leave.set_value();
            // Goes on until the statistic changes, which needs the answer that slow can give only
            // now.
            for (int i = 10; sender->Stat("rate_control") == "clock"; ++i) EXPECT_EQ(sender->Put(i), S_OK);
            sender->SenderChannelRemove_I(u"slow");
            sender->SenderChannelRemove_I(u"other");
            journal.Take();
        }
    }
}

TEST_F(SenderTest, FirstFrameIsABreakAndEndedReceiversLeave) {
    auto a = Connect(u"a"), b = Connect(u"b");
    // Only the break is left of the flags 0x31 on a first frame, while 0x21 on the next one
    // arrives whole as 33.
    EXPECT_EQ(sender->Put(0, 0x31), S_OK);
    EXPECT_THAT(journal.Take(), UnorderedElementsAre("a frame 1", "b frame 1"));
    EXPECT_EQ(sender->Put(1, 0x21), S_OK);
    EXPECT_THAT(journal.Take(), UnorderedElementsAre("a frame 33", "b frame 33"));
    a->onFrame = [](IUnknown*, IZFFrame_I*) { return Z_E_END_OF_MEDIA; };
    EXPECT_EQ(sender->Put(2), S_OK);
    EXPECT_EQ(Channels(), 1);
    EXPECT_THAT(journal.Take(), ElementsAre("b frame 0"));

    // A receiver that fails keeps its channel and gets another break.
    b->onFrame = [](IUnknown*, IZFFrame_I*) { return E_FAIL; };
    auto c = Connect(u"c");
    c->onFrame = b->onFrame;
    sender->Put(3);
    c->onFrame = b->onFrame = nullptr;
    // b took its first frame long ago and goes on with 0. c refused the only one it was given, so
    // its break is still due.
    sender->Put(4);
    EXPECT_THAT(journal.Take(), UnorderedElementsAre("b frame 0", "c frame 1"));
    EXPECT_EQ(Channels(), 2);
}

TEST_F(SenderTest, ChannelsShareThePicture) {
    std::mutex lock;
    std::set<IUnknown*> frames;
    std::set<uint8_t*> pictures;
    std::vector<ComPtr<TestReceiver>> receivers;
    // Holding each frame keeps its address from being used again, so eight different pointers do
    // mean eight frames.
    std::vector<ComPtr<IZFFrame_I>> kept;
    for (const char16_t* id : {u"1", u"2", u"3", u"4", u"5", u"6", u"7", u"8"}) {
        receivers.push_back(Connect(id));
        receivers.back()->onFrame = [&](IUnknown*, IZFFrame_I* frame) {
            uint8_t* picture;
            frame->FrameVideoGetBytes(nullptr, &picture);
            std::lock_guard hold(lock);
            kept.push_back(frame);
            frames.insert(frame);
            pictures.insert(picture);
            return S_OK;
        };
    }
    sender->Put(0);
    EXPECT_EQ(frames.size(), 8u);
    EXPECT_EQ(pictures.size(), 1u);
}

TEST_F(SenderTest, TableOfChannels) {
    int32_t streaming = -1;
    auto first = MakeObject<TestReceiver>(journal, "1 "), second = MakeObject<TestReceiver>(journal, "2 ");
    EXPECT_EQ(sender->SenderChannelAdd_I(first.Get(), u"x", u"a=1 video='0'", &streaming), S_OK);
    // Tells whether frames have been put yet: 0 here, 1 for the addition after the first Put.
    EXPECT_EQ(streaming, 0);
    sender->Put(0);
    BStr id, params;
    EXPECT_EQ(sender->SenderChannelGetByIndex_I(0, id.Put(), params.Put()), S_OK);
    EXPECT_EQ(id.Utf8(), "x");
    EXPECT_THAT(params.Utf8(), testing::HasSubstr("video="));
    EXPECT_EQ(sender->SenderChannelGetByIndex_I(1, nullptr, nullptr), E_INVALIDARG);
    EXPECT_EQ(sender->SenderChannelGetByIndex_I(-1, nullptr, nullptr), E_INVALIDARG);
    journal.Take();

    // The same id: another receiver, other parameters. The same receiver again hears nothing.
    EXPECT_EQ(sender->SenderChannelAdd_I(second.Get(), u"x", u"disconnect-type=3", &streaming), S_OK);
    EXPECT_EQ(streaming, 1);
    EXPECT_EQ(sender->SenderChannelAdd_I(second.Get(), u"x", nullptr, nullptr), S_OK);
    // The end goes to the receiver that is replaced, with the disconnect-type from the new
    // parameters.
    EXPECT_THAT(journal.Take(), ElementsAre("1 eos 3"));
    sender->SenderChannelGetByIndex_I(0, nullptr, params.Put());
    EXPECT_EQ(params.Utf8(), "");
    EXPECT_EQ(Channels(), 1);

    EXPECT_EQ(sender->SenderChannelAdd_I(sender->Identity(), u"x", nullptr, nullptr), E_NOINTERFACE);
    // Channel ids are matched with their letter case, unlike the names of senders.
    EXPECT_EQ(sender->SenderChannelRemove_I(u"X"), Z_E_NO_ENTRY);
    EXPECT_EQ(sender->SenderChannelRemove_I(u"x"), S_OK);
    EXPECT_THAT(journal.Take(), IsEmpty());
}

TEST_F(SenderTest, EndAndFlush) {
    auto a = Connect(u"a");
    sender->ChannelsPutFlush_I();
    EXPECT_EQ(sender->Put(0, 0, 0), S_OK);       // an object of its own goes on
    EXPECT_EQ(sender->Put(1, 0, 1), S_FALSE);    // one that feeds another waits for a break
    EXPECT_EQ(sender->Put(2, eZFF_Dup, 1), S_OK);
    auto plugin = MakeObject<TestPlugin>();
    sender->SenderPluginAdd_I(plugin.Get(), 0);
    EXPECT_EQ(sender->ChannelsPutEOS_I(nullptr, 0), S_OK);
    EXPECT_EQ(plugin->ends, 0);
    EXPECT_EQ(sender->Put(3, 0, 1), S_FALSE);
    // Given the sender itself, the end reaches the plugin; given null, it only reached the
    // channel. Flags 1 also empty the table of channels.
    EXPECT_EQ(sender->ChannelsPutEOS_I(sender->Identity(), 1), S_OK);
    EXPECT_EQ(plugin->ends, 1);
    EXPECT_THAT(journal.Take(), ElementsAre("a flush 0", "a frame 1", "a frame 17", "a eos 0", "a eos 1"));
    EXPECT_EQ(Channels(), 0);
}

TEST_F(SenderTest, PluginsSeeFramesBetweenReadersAndChannels) {
    ComPtr<IZSource> source = QueryFor<IZSource>(sender->Identity());
    int64_t reader = 0;
    source->SourceFrameGetEx(&reader, 0, nullptr, 0);
    auto a = Connect(u"a");
    std::vector<int64_t> starts;
    a->onFrame = [&](IUnknown*, IZFFrame_I* frame) {
        int32_t size;
        frame->FrameVideoGetBytes(&size, nullptr);
        starts.push_back(size);
        return S_OK;
    };
    auto plugin = MakeObject<TestPlugin>();
    // With user data 1 the plugin holds a frame back from the channels, and Put returns S_FALSE.
    // With 2 it gives out another frame of 4096 bytes and hands over its own reference to it.
    plugin->onFrame = [&](int64_t userData, IUnknown*, IUnknown** changed) {
        if (userData == 1) return S_FALSE;
        ComPtr<IZFFrame_I> other;
        CreatePlainFrame(4096, other.Put());
        *changed = other.Detach();
        return S_OK;
    };
    sender->SenderPluginAdd_I(plugin.Get(), 1);
    EXPECT_EQ(sender->Put(0), S_FALSE);
    sender->SenderPluginAdd_I(plugin.Get(), 2);    // only changes the user data
    EXPECT_EQ(sender->Put(1), S_OK);
    EXPECT_THAT(starts, ElementsAre(4096));
    // The reader gets both frames with their own times, also the one that the plugin held back.
    for (int want : {0, 1}) {
        ComPtr<IZFrame> frame;
        EXPECT_EQ(source->SourceFrameGetEx(&reader, 0, frame.Put(), 0), S_OK);
        EXPECT_EQ(TimeOf(frame.Get()).rtStartTime, want * kFrame);
    }
    EXPECT_EQ(sender->SenderPluginRemove_I(plugin.Get()), S_OK);
    EXPECT_EQ(sender->SenderPluginRemove_I(plugin.Get()), Z_E_NO_ENTRY);
    EXPECT_EQ(sender->SenderPluginRemove_I(a.Get()), E_NOINTERFACE);

    // An object that only feeds readers shows its frames to nobody else.
    starts.clear();
    EXPECT_EQ(sender->Put(2, 0, -1), S_OK);
    EXPECT_THAT(starts, IsEmpty());
}

// Receivers call back into the sender: from a frame, from an end, and to close it for good.
TEST_F(SenderTest, ReceiversMayCallBack) {
    auto a = Connect(u"a");
    // The call comes on the channel's thread while Put waits for the answer, so Put must not hold
    // a lock that adding or removing a channel needs.
    a->onFrame = [&](IUnknown*, IZFFrame_I*) {
        Connect(u"b");
        return sender->SenderChannelRemove_I(u"a");
    };
    sender->Put(0);
    EXPECT_EQ(Channels(), 1);

    auto c = Connect(u"c");
    c->onFrame = [&](IUnknown*, IZFFrame_I*) {
        sender->SenderStop_I();
        return S_OK;
    };
    sender->Put(1);
    journal.WaitFor(3);    // nobody waited for the last of them
}

TEST_F(SenderTest, StoppingEndsTheWaitForAReceiver) {
    std::latch inside{1};
    std::promise<void> leave;
    auto left = leave.get_future().share();
    auto a = Connect(u"a");
    a->onFrame = [&](IUnknown*, IZFFrame_I*) {
        inside.count_down();
        left.wait();
        return S_OK;
    };
    auto put = std::async(std::launch::async, [&] { return sender->Put(0); });
    inside.wait();
    sender->SenderStop_I();
    // Put comes back though the receiver hasn't answered yet; it can't before leave is set below.
    put.get();
    // The receiver still holds frame and sender. It is told the end while it is in its call, and the last reference to
    // the sender may go on its thread.
    sender.Reset();
    leave.set_value();
    journal.WaitFor(2);
    EXPECT_THAT(journal.Take(), ElementsAre("a frame 1", "a eos 1"));
}

// Also when it is removed before its thread has the frame.
TEST_F(SenderTest, ARemovedChannelOwesNoAnswer) {
    auto receiver = MakeObject<TestReceiver>(journal, "a ");
    const auto answers = std::make_shared<Answers>();
    const auto options = std::make_shared<const COutputChannel::Options>(nullptr, false);
    // Even rounds destroy the channel right behind the start, perhaps before its thread has the
    // frame. Odd rounds wait for the first answer, so the thread is already there when the second
    // frame and the removal meet.
    for (int i = 0; i < 500; ++i) {
        COutputChannel channel(u"a", answers);
        channel.SetReceiver(receiver.Get(), options);
        channel.Start(sender->Identity(), StreamFrame(0).Get(), COutputChannel::kVideo, answers->Begin());
        if (i % 2 == 0) continue;
        EXPECT_TRUE(answers->WaitAll());    // its thread runs when the next frame comes
        channel.Start(sender->Identity(), StreamFrame(1).Get(), COutputChannel::kVideo, answers->Begin());
    }
    // One Answers object serves all 500 rounds, so an answer that a destroyed channel left open
    // would show here.
    EXPECT_TRUE(answers->WaitAll());
}

TEST_F(SenderTest, LastReleaseTellsTheReceivers) {
    auto a = Connect(u"a"), b = Connect(u"b");
    sender->Put(0);
    journal.Take();
    sender.Reset();
    // Read without waiting: both ends have been delivered by the time the release returns.
    EXPECT_THAT(journal.Take(), UnorderedElementsAre("a eos 1", "b eos 1"));
}

TEST_F(SenderTest, ReceiverOrClockSetsThePace) {
    sender->tree.Set("rate_control", 3);
    ZClock clock;
    for (int i = 0; i < 11; ++i) EXPECT_EQ(sender->Put(i), S_OK);
    EXPECT_GE(clock.GetTime(), 9 * kFrame);
    EXPECT_EQ(sender->Stat("rate_control"), "clock");
    EXPECT_THAT(sender->Stat("out_time"), testing::HasSubstr("Avg:"));

    auto a = Connect(u"a");
    // Mode 3 lets a receiver lead once there is one, and a live frame changes the pace to live_in.
    // Mode 1 forces the clock in spite of the receiver.
    sender->Put(11);
    EXPECT_EQ(sender->Stat("rate_control"), "direct_out");
    sender->Put(12, eZFF_Live);
    EXPECT_EQ(sender->Stat("rate_control"), "live_in");
    sender->tree.Set("rate_control", 1);
    sender->Put(13);
    EXPECT_EQ(sender->Stat("rate_control"), "clock_force");
    sender->SenderChannelRemove_I(u"a");
    sender->tree.Set("rate_control", 0);
    sender->Put(14);
    EXPECT_EQ(sender->Stat("rate_control"), "off");

    // Mode 2 waits for a receiver that sets the pace; a flush ends the wait.
    sender->tree.Set("rate_control", 2);
    // b has its own rate_control=0, so it can't end the wait of Put; c can.
    Connect(u"b", u"rate_control=0");
    auto put = std::async(std::launch::async, [&] { return sender->Put(15, eZFF_Break); });
    auto c = Connect(u"c");
    EXPECT_EQ(put.get(), S_OK);
    sender->SenderChannelRemove_I(u"c");
    put = std::async(std::launch::async, [&] { return sender->Put(16); });
    sender->ChannelsPutFlush_I();
    EXPECT_EQ(put.get(), E_ABORT);

    // Mode 4 waits for a reader, or for a receiver to push to, and once that has gone for the next one.
    sender->tree.Set("rate_control", 4);
    put = std::async(std::launch::async, [&] { return sender->Put(17, eZFF_Break); });
    auto d = Connect(u"d");
    EXPECT_EQ(put.get(), S_OK);
    EXPECT_EQ(sender->Stat("rate_control"), "direct_out");
    sender->SenderChannelRemove_I(u"d");
    put = std::async(std::launch::async, [&] { return sender->Put(18); });
    // Staying blocked for 200 ms shows that the sender doesn't go on without d but waits for a new
    // receiver.
    EXPECT_EQ(put.wait_for(std::chrono::milliseconds(200)), std::future_status::timeout);
    auto e = Connect(u"e");
    EXPECT_EQ(put.get(), S_OK);
}

// Then no frame goes to a receiver, and none could hold the sender back.
TEST_F(SenderTest, WhileItsProgrammeIsOverTheClockSetsThePace) {
    sender->tree.Set("rate_control", 3);
    // Two frames, because the pace that follows from an answer shows with the frame behind it.
    // number lives in the function and counts on over the calls.
    auto putFrames = [&, number = 0]() mutable {
        for (int i = 0; i < 2; ++i) sender->Put(number++);
        return sender->Stat("rate_control");
    };
    EXPECT_EQ(putFrames(), "clock");
    HRESULT answer = S_OK;
    sender->ProgrammeSetOver_I(true);
    // Takes the answer by reference, so later changes of it reach a receiver that only its channel
    // still holds.
    Connect(u"late")->onFrame = [&](IUnknown*, IZFFrame_I*) { return answer; };
    EXPECT_EQ(putFrames(), "clock");
    sender->ProgrammeSetOver_I(false);
    EXPECT_EQ(putFrames(), "direct_out");

    // What a receiver answered before doesn't count behind it.
    answer = EXCHANGE_S_OFF_AIR;
    EXPECT_EQ(putFrames(), "clock");
    sender->ProgrammeSetOver_I(true);
    EXPECT_EQ(putFrames(), "clock");
    answer = S_OK;
    sender->ProgrammeSetOver_I(false);
    EXPECT_EQ(putFrames(), "direct_out");
}

TEST_F(SenderTest, AFlushLeavesAFrameItsTime) {
    sender->tree.Set("rate_control", 3);
    ZClock clock;
    // Flushes hit the waiting frame about every millisecond. None of them may cut its time short.
    auto put = std::async(std::launch::async, [&] { return sender->Put(0, eZFF_Break); });
    while (put.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) sender->ChannelsPutFlush_I();
    EXPECT_GE(clock.GetTime(), kFrame - kMillisecond);
}

TEST_F(SenderTest, CatchesUpWithNothingFromBeforeItsStart) {
    sender->tree.Set("rate_control", 3);
    sender->SenderOpen_I();
    EXPECT_EQ(sender->Put(0), S_OK);
    sender->SenderStop_I();
    std::this_thread::sleep_for(ToDuration(5 * kFrame));
    sender->SenderOpen_I();
    ZClock clock;
    // Five frame lengths have passed since the stop. Were they made up for, this frame would go at
    // once.
    EXPECT_EQ(sender->Put(1), S_OK);
    EXPECT_GE(clock.GetTime(), kFrame - kMillisecond);
}

TEST_F(SenderTest, NamesAreUnique) {
    auto other = MakeObject<TestSender>(), third = MakeObject<TestSender>();
    auto name = [](TestSender& sender) {
        BStr text;
        sender.SenderNameGet_I(text.Put());
        return text.Utf8();
    };
    EXPECT_THAT(name(*other), testing::StartsWith("ZObject-"));
    std::string cam = "Cam/1", same = "cam\\1";
    EXPECT_EQ(sender->SenderNameSet_I(&cam, false), S_OK);
    EXPECT_EQ(sender->SenderNameSet_I(&cam, true), S_OK);    // its own
    EXPECT_EQ(cam, "Cam/1");
    // Names that differ only in letter case and the kind of slash are the same. With false the
    // sender gets a number added and the string tells which; with true the call fails and leaves
    // the string alone.
    EXPECT_EQ(other->SenderNameSet_I(&same, false), S_OK);
    EXPECT_EQ(same, "cam\\1-001");

    // A refused name costs nobody the present one.
    std::string taken = "CAM/1", again = same;
    EXPECT_EQ(other->SenderNameSet_I(&taken, true), Z_E_EXISTS);
    EXPECT_EQ(taken, "CAM/1");
    EXPECT_EQ(name(*other), "cam\\1-001");
    EXPECT_EQ(third->SenderNameSet_I(&again, true), Z_E_EXISTS);

    // The release frees the name, so third may have it now, in its own spelling.
    sender.Reset();
    EXPECT_EQ(third->SenderNameSet_I(&taken, true), S_OK);
}

TEST(UniqueName, GetsTheLowestFreeNumber) {
    constexpr auto kFree = UniqueName::Rule::Free;
    // CLIP-002 takes the number 2 whatever its letter case; clip-3 hasn't three digits and so
    // leaves clip-003 free.
    const UniqueName given("CLIP-002", UniqueName::Rule::Exact), unlike("clip-3", UniqueName::Rule::Exact);
    std::vector<UniqueName> names;
    for (const char* want : {"clip", "clip-001", "clip-003", "clip-004", "clip-005"})
        EXPECT_EQ(names.emplace_back("clip", kFree).Get(), want);
    EXPECT_TRUE(names[3].Change("clip", kFree));
    // 001 to 003 are taken, and 004 counts as free for the name that has it, so it comes out
    // again.
    EXPECT_EQ(names[3].Get(), "clip-004");    // its own

    names[1].Release();
    names[2].Release();
    // 001 and 003 are free now. The condition turns 001 down, so 003 is taken and 005 comes free,
    // which the loop below hands out after 001.
    EXPECT_TRUE(names[4].Change("clip", kFree, [](const std::string& key) { return !key.ends_with("001"); }));
    EXPECT_EQ(names[4].Get(), "clip-003");
    for (const char* want : {"clip-001", "clip-005", "clip-006"})
        EXPECT_EQ(names.emplace_back("clip", kFree).Get(), want);
}

TEST_F(SenderTest, RegistersOnce) {
    sender->tree.Set("external_access.prefix", "studio_");
    EXPECT_EQ(sender->SenderRegister_I(true), S_OK);
    EXPECT_EQ(sender->SenderRegister_I(true), S_OK);
    // The registered name begins with the prefix, and the second registration has added no second
    // entry.
    auto names = ListRunning("studio_Brimlecore_ZSender [PID=0x");
    ASSERT_EQ(names.size(), 1u);
    EXPECT_TRUE(IsSameObject(FindRunning(names[0]).Get(), sender->Identity()));
    EXPECT_EQ(sender->SenderRegister_I(false), S_OK);
    EXPECT_EQ(sender->SenderRegister_I(false), S_OK);
    EXPECT_THAT(ListRunning("studio_"), IsEmpty());

    sender->SenderRegister_I(true);    // the table keeps nobody alive
    // Were the table to count as a reference, the sender would stay in the list.
    sender.Reset();
    EXPECT_THAT(ListRunning("studio_"), IsEmpty());
}

}    // namespace
}    // namespace nolvaret
