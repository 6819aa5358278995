/*
 * Runs a small reader object between test senders and a recording player, and checks what reaches
 * the player. In push mode senders call the reader's channels, and the frames go on to the player
 * on one timeline; in pull mode a thread of the reader asks a source for frames instead. Both ways
 * end in the player's onFrame, which notes times and gives a chosen answer unless a test replaces
 * it, and in the journal. Tests that involve another thread wait on journals, latches or futures
 * before they look at results.
 */
#include <gmock/gmock.h>

#include <future>
#include <latch>

#include "exchange/IZReceiverImpl.h"
#include "tests/exchange/ExchangeTools.h"

namespace nolvaret {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::Not;
using testing::UnorderedElementsAre;

// A reader of other objects' frames, as far as the exchange goes.
class TestReader final : public ComObject<TestReader, IZPackerImpl, IZReceiverImpl> {
public:
    using Exposes = Interfaces<IZPacker_I, IZReceiver, IZReceiver_I>;
    TestReader() {
        InitPacker(true);
        InitReceiver();
    }
    IUnknown* Identity() override { return ComObject::Identity(); }
    PropertyTree& Tree() override { return tree; }
    IZPackerImpl& Packer() override { return *this; }
    std::u16string InputTarget() override { return u"cam"; }

    HRESULT ReceiverPutFrame_I(const char16_t* channel, IUnknown* sender, IZFFrame_I* frame) override {
        return InputPutFrame_I(channel, sender, frame);
    }
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown* sender, uint32_t flags) override {
        return InputPutEOS_I(channel, sender, flags);
    }
    HRESULT ReceiverPutFlush_I(const char16_t* channel, IUnknown* sender, uint32_t flags) override {
        return InputPutFlush_I(channel, sender, flags);
    }

    PropertyTree tree;

private:
    // The last release closes both sides itself, which is what lets tests drop the reader without
    // closing it first.
    void FinalRelease() override {
        PackerClose_I();
        ReceiverClose_I();
    }
};

// Both senders run without pacing and the reader accepts several senders, unless a test changes
// that. Whatever opening the reader wrote is taken out of the journal before the test begins.
struct ReceiverTest : testing::Test {
    ReceiverTest() {
        a->tree.Set("rate_control", 0);
        b->tree.Set("rate_control", 0);
        reader->tree.Set("multiple-senders", true);
        // In pull mode this runs on the reader's thread while the test reads the list, hence the
        // lock and the atomic answer.
        player->onFrame = [this](IUnknown*, IZFFrame_I* frame) {
            std::lock_guard hold(lock);
            times.push_back(TimeOf(frame));
            return answer.load();
        };
        reader->PackerOpen_I(player.Get());
        journal.Take();
    }
    // Needs a reader, so a test that drops its reader has to put a new one in its place.
    ~ReceiverTest() override {
        reader->PackerClose_I();
        reader->ReceiverClose_I();
    }

    // The id goes in and out: a null id makes a null BSTR, and the reader then writes the name it
    // chose into it. The string is freed here after the call, whoever allocated it.
    HRESULT Add(TestSender& sender, const char16_t* id, const char16_t* params = nullptr, std::string* got = nullptr) {
        BSTR text = SysAllocString(id);
        HRESULT hr = reader->ReceiverChannelAdd(sender.Identity(), &text, params);
        if (got) *got = ToUtf8(text);
        SysFreeString(text);
        return hr;
    }
    // "id sender previous"
    std::string Channel(int index) {
        BStr id, sender, previous;
        if (reader->ReceiverChannelGetByIndex(index, id.Put(), sender.Put(), previous.Put(), nullptr) != S_OK)
            return "";
        return id.Utf8() + " " + sender.Utf8() + " " + previous.Utf8();
    }
    int ChannelsOf(TestSender& sender) {
        int32_t count = -1;
        sender.SenderChannelGetCount_I(&count);
        return count;
    }
    // Empties the list, so a call returns only what has come since the one before.
    std::vector<Z_TIME> Times() {
        std::lock_guard hold(lock);
        return std::exchange(times, {});
    }

    // Members go in reverse order, so the reader is released first, and the journal, the lock and
    // the list outlive the objects that write to them.
    Journal journal;
    std::mutex lock;
    std::vector<Z_TIME> times;
    std::atomic<HRESULT> answer = S_OK;
    ComPtr<TestReceiver> player = MakeObject<TestReceiver>(journal);
    ComPtr<TestSender> a = MakeObject<TestSender>(), b = MakeObject<TestSender>();
    ComPtr<TestReader> reader = MakeObject<TestReader>();
};

TEST_F(ReceiverTest, ChannelsAndTheirRefusals) {
    std::string nameA = "cam-a", nameB = "cam-b", id;
    a->SenderNameSet_I(&nameA, true);
    b->SenderNameSet_I(&nameB, true);
    EXPECT_EQ(Add(*a, nullptr, nullptr, &id), S_OK);
    EXPECT_EQ(id, "auto-ch-000");
    EXPECT_EQ(Add(*b, u"x", u"transition-type=wipe", &id), S_OK);
    EXPECT_EQ(id, "x");
    EXPECT_EQ(Channel(0), "auto-ch-000 cam-a ");
    EXPECT_EQ(Channel(1), "x cam-b ");
    EXPECT_EQ(Channel(2), "");

    reader->tree.Set("multiple-senders", false);
    EXPECT_EQ(Add(*a, u"y"), EXCHANGE_E_CONNECTED);
    auto frame = StreamFrame(0);
    EXPECT_EQ(reader->ReceiverChannelAdd(frame.Get(), nullptr, nullptr), E_NOINTERFACE);
    // Channel x exists but belongs to b, so a is a foreign sender there. An unknown channel gives
    // a different answer, and an object that is no sender a third.
    EXPECT_EQ(reader->ReceiverPutFrame_I(u"x", a->Identity(), frame.Get()), EXCHANGE_E_FOREIGN_SENDER);
    EXPECT_EQ(reader->ReceiverPutFrame_I(u"z", a->Identity(), frame.Get()), Z_E_NO_ENTRY);
    EXPECT_EQ(reader->ReceiverPutFrame_I(u"x", frame.Get(), frame.Get()), E_NOINTERFACE);
    EXPECT_EQ(reader->ReceiverPutFrame_I(nullptr, a->Identity(), frame.Get()), E_INVALIDARG);

    EXPECT_EQ(reader->ReceiverChannelRemove(nullptr), E_NOTIMPL);
    EXPECT_EQ(reader->ReceiverChannelRemove(u"z"), Z_E_NO_ENTRY);
    EXPECT_EQ(reader->ReceiverPutEOS(u"x", 1), S_OK);    // removes it
    EXPECT_EQ(ChannelsOf(*b), 0);
    EXPECT_EQ(ChannelsOf(*a), 1);
    reader->ReceiverClose_I();
    EXPECT_EQ(ChannelsOf(*a), 0);
}

TEST_F(ReceiverTest, FramesOfManySendersTakeOneLine) {
    Add(*a, u"x");
    for (int i : {100, 101, 102}) a->Put(i, 0);
    a->ChannelsPutFlush_I();
    a->Put(7, eZFF_Break);    // a loop or a seek
    Add(*b, u"x");            // another sender, without transition: the first one leaves
    EXPECT_EQ(ChannelsOf(*a), 0);
    b->Put(5000, 0);
    b->Put(5001, eZFF_Last);
    auto got = Times();
    ASSERT_EQ(got.size(), 6u);
    for (int i = 0; i < 6; ++i) {
        EXPECT_EQ(got[i].rtStartTime, i * kFrame);
        EXPECT_EQ(got[i].rtEndTime, (i + 1) * kFrame);
        EXPECT_FALSE(got[i].eFFlags & eZFF_Last);
    }
    // The first frame was put without flags; the break was added on the way.
    EXPECT_EQ(got[0].eFFlags, eZFF_Break);
    EXPECT_THAT(journal.Take(), Not(Contains("flush 0")));    // the player would drop what it holds

    // An opening begins a new line.
    reader->TimelineReset_I();
    b->Put(5002, 0);
    EXPECT_EQ(Times()[0].rtStartTime, 0);
}

TEST_F(ReceiverTest, DurationEndsWithLastFrames) {
    reader->tree.Set("duration", 1.0);
    reader->tree.Set("audio_track", -1);
    // The capture is copied before the assignment, so the new function can check the frame and
    // still call the fixture's recorder.
    player->onFrame = [next = player->onFrame](IUnknown* sender, IZFFrame_I* frame) {
        uint8_t *audio, *video;
        frame->FrameAudioGetBytes(nullptr, &audio);
        frame->FrameVideoGetBytes(nullptr, &video);
        EXPECT_FALSE(audio);
        EXPECT_TRUE(video);
        return next(sender, frame);
    };
    Add(*a, u"x");
    for (int i = 0; i < 27; ++i) a->Put(i);
    auto got = Times();
    ASSERT_EQ(got.size(), 27u);
    // Frame 0 carries the break. With a duration of 1.0 the frames 1 to 23 are plain, 24 is the
    // first marked with 2, and 25 and 26 lie past the end and carry 0x23.
    for (int i = 0; i < 27; ++i)
        EXPECT_EQ(got[i].eFFlags & 0x23u, i == 0 ? 1u : i < 24 ? 0u : i == 24 ? 2u : 0x23u) << i;
}

TEST_F(ReceiverTest, TransitionKeepsThePreviousSender) {
    Add(*a, u"x");
    a->Put(0);
    Add(*b, u"x", u"transition_time=1.5");
    EXPECT_THAT(Channel(0), testing::MatchesRegex("x ZObject-.* ZObject-.*"));
    a->Put(1);
    b->Put(0);
    EXPECT_EQ(Times().size(), 3u);
    answer = Z_E_END_OF_MEDIA;    // the transition is over: the previous sender isn't told, but its frames are refused
    b->Put(1);
    answer = S_OK;
    // The refused frame was noted before the answer was given, so it is dropped here and can't
    // spoil the count below.
    Times();
    a->Put(2);
    EXPECT_EQ(Times().size(), 0u);
    EXPECT_EQ(ChannelsOf(*a), 1);

    // The end of the current sender empties the channel and, by its flags, tells the player or doesn't.
    journal.Take();
    EXPECT_EQ(reader->ReceiverPutEOS_I(u"x", b->Identity(), 0), S_OK);
    EXPECT_THAT(journal.Take(), ElementsAre("eos 0"));
    // Flags 2 end b without a word to the player. After that b is no longer the channel's sender,
    // so a further end from it is foreign.
    EXPECT_EQ(reader->ReceiverPutEOS_I(u"x", b->Identity(), 2), S_OK);
    EXPECT_EQ(reader->ReceiverPutEOS_I(u"x", b->Identity(), 1), EXCHANGE_E_FOREIGN_SENDER);
    EXPECT_THAT(journal.Take(), ElementsAre());
}

// One sender feeds a reader that pulls, at its own pace, across the end of the stream and a change of source.
TEST_F(ReceiverTest, PullsFromSources) {
    reader->tree.Set("pull_mode", true);
    reader->tree.Set("pull_mode.live_flag", false);
    a->tree.Set("rate_control", 4);    // a waits until somebody reads
    EXPECT_EQ(Add(*a, u"x"), S_OK);
    EXPECT_EQ(Channel(0), "");
    for (int i = 10; i < 13; ++i) a->Put(i, i == 10);
    // The stop gives the fourth entry, an end, but the reader keeps pulling from a, and so frame
    // 50 still arrives.
    a->SignalStop_I();
    journal.WaitFor(4);
    a->Put(50, eZFF_Break);
    journal.WaitFor(5);
    EXPECT_THAT(journal.Take(), ElementsAre("frame 1", "frame 0", "frame 0", "eos 0", "frame 1"));

    b->tree.Set("rate_control", 4);
    // b takes the place of a. Its frame 0 comes fifth on the player's line, where the times run
    // from 0 to 4 frame lengths across both sources.
    EXPECT_EQ(Add(*b, u"x"), S_OK);
    b->Put(0, eZFF_Break);
    journal.WaitFor(1);
    auto got = Times();
    ASSERT_EQ(got.size(), 5u);
    for (int i = 0; i < 5; ++i) EXPECT_EQ(got[i].rtStartTime, i * kFrame);
    reader->ReceiverChannelRemove(nullptr);

    // Nobody reads from either any more.
    auto put = std::async(std::launch::async, [&] { return a->SourcePutFrame(StreamFrame(0).Get(), false); });
    EXPECT_EQ(put.get(), S_FALSE);
    EXPECT_EQ(b->SourcePutFrame(StreamFrame(0).Get(), false), S_FALSE);
}

class EndedSource final : public ComObject<EndedSource, IZSource> {
public:
    using Exposes = Interfaces<IZSource>;
    HRESULT SourceFrameGet(int64_t, IZFrame**, int32_t) override { return S_FALSE; }
    HRESULT SourceFrameGetEx(int64_t*, int64_t, IZFrame**, int32_t flags) override {
        // A reader that takes its leave asks with eFGT_Remove, and that isn't counted as a
        // question.
        if (flags != eFGT_Remove) journal.Add("asked");
        return Z_E_END_OF_MEDIA;
    }
    Journal journal;
};

// An item is connected before it is on air. Its source may still be stopped then.
TEST_F(ReceiverTest, AnEndWaitsForNobody) {
    auto item = MakeObject<TestPlayer>();
    item->PackerOpen_I(nullptr);
    reader->PackerReceiverSet_I(item->Identity(), 0);
    journal.Take();
    auto source = MakeObject<EndedSource>();
    EXPECT_EQ(reader->ReceiverChannelAdd(source.Get(), nullptr, nullptr), S_OK);
    // Three questions show that the reader goes on asking after an end that it couldn't deliver
    // yet.
    source->journal.WaitFor(3);
    item->PackerReceiverSet_I(player.Get(), 0);
    journal.WaitFor(2);
    EXPECT_THAT(journal.Take(), ElementsAre("flush 0", "eos 0"));
    source->journal.Take();
    // Three more questions are waited for, so the journal is judged only after the puller has met
    // the same end again.
    source->journal.WaitFor(3);
    EXPECT_THAT(journal.Take(), ElementsAre());    // once is enough
    reader->ReceiverChannelRemove(nullptr);
}

// The player lets go of the reader from inside a frame, on the pulling thread.
TEST_F(ReceiverTest, PullingThreadMayEndItsReader) {
    reader->tree.Set("pull_mode", true);
    std::latch ended{1};
    player->onFrame = [&](IUnknown*, IZFFrame_I*) {
        // Drops the test's reference, so the reader may be closed from within its own call to the
        // player.
        reader.Reset();
        ended.count_down();
        return S_OK;
    };
    reader->ReceiverChannelAdd(a->Identity(), nullptr, nullptr);
    while (a->SourcePutFrame(StreamFrame(0, eZFF_Break).Get(), false) == S_FALSE) std::this_thread::yield();
    // The loop above runs until somebody reads, the one below until nobody does, which shows that
    // the pulling has ended.
    ended.wait();
    while (a->SourcePutFrame(StreamFrame(0, eZFF_Break).Get(), false) != S_FALSE) std::this_thread::yield();
    reader = MakeObject<TestReader>();
}

// Its first reader goes while it is asked for a frame, and is forgotten then.
class ForgetfulSource final : public ComObject<ForgetfulSource, IZSource> {
public:
    using Exposes = Interfaces<IZSource>;
    HRESULT SourceFrameGet(int64_t, IZFrame**, int32_t) override { return S_FALSE; }
    // Holds the pulling thread inside the source until the test has replaced the reader, then
    // answers that the reader is unknown.
    HRESULT SourceFrameGetEx(int64_t*, int64_t, IZFrame**, int32_t) override {
        journal.Add("asked");
        hasGone.wait();
        return Z_E_NOT_FOUND;
    }
    std::latch hasGone{1};
    Journal journal;
};

TEST_F(ReceiverTest, PullingThreadMayOutliveItsReader) {
    auto source = MakeObject<ForgetfulSource>();
    EXPECT_EQ(reader->ReceiverChannelAdd(source.Get(), nullptr, nullptr), S_OK);
    source->journal.WaitFor(1);
    const std::shared_ptr<void> pulling = reader->PullDetach_I();
    reader = MakeObject<TestReader>();
    source->hasGone.count_down();
    // Two more questions after that answer show that the thread still runs without its reader.
    source->journal.WaitFor(3);
}

TEST_F(ReceiverTest, FindsSendersByName) {
    SenderList senders = reader->Senders();
    reader->tree.Set("external_access.prefix", "find_");
    int32_t count = -1;
    EXPECT_EQ(senders.SendersGetCount(&count), S_FALSE);
    EXPECT_EQ(count, 0);
    for (auto& sender : {a, b}) {
        std::string name = sender == a ? "Studio/1" : "other/";
        sender->tree.Set("external_access.prefix", "find_");
        sender->SenderNameSet_I(&name, false);
        sender->SenderRegister_I(true);
    }
    ComPtr<IUnknown> found;
    // Letter case and a slash at the end don't count, but the name has to be whole: studio alone
    // finds nothing.
    EXPECT_EQ(senders.SendersGet("STUDIO/1/", found.Put()), S_OK);
    EXPECT_TRUE(IsSameObject(found.Get(), a->Identity()));
    EXPECT_EQ(senders.SendersGet("studio", nullptr), Z_E_NO_ENTRY);
    std::string name;
    Z_VID_PROPS video{};
    EXPECT_EQ(senders.SendersGetByIndex(0, &name, &video, nullptr), S_OK);
    EXPECT_EQ(video.nWidth, 64);
    EXPECT_EQ(senders.SendersGetByIndex(2, &name, nullptr, nullptr), E_INVALIDARG);

    EXPECT_EQ(reader->ReceiverChannelAddByName(u"other/", nullptr, nullptr), S_OK);
    EXPECT_EQ(ChannelsOf(*b), 1);
    // found still refers to a, and with it the reset below wouldn't free the sender.
    found.Reset();
    a.Reset();    // gone, and found no more
    EXPECT_EQ(senders.SendersGet("studio/1", nullptr), Z_E_NO_ENTRY);
}

}    // namespace
}    // namespace nolvaret
