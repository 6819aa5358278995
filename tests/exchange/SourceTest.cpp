/*
 * Puts numbered frames into a sender and checks what its readers get back through IZSource. A
 * reader is an id that the caller holds: a call with 0 registers a new one and writes its id back,
 * later calls take from that reader's own queue, and eFGT_Remove ends it. A frame that was put
 * before a reader registered does not reach it, so a test usually calls Take once before it puts.
 * Where a put has to wait until a reader acts, it runs on a second thread while the test takes the
 * frames.
 */
#include <gmock/gmock.h>
#include <poll.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <future>

#include "tests/exchange/ExchangeTools.h"

namespace nolvaret {
namespace {

struct SourceTest : testing::Test {
    // What a reader gets: the frame's number, 100 more for a break, or the failure.
    int64_t Take(int64_t& reader, int64_t maxWait = 0, int32_t flags = eFGT_Normal) {
        ComPtr<IZFrame> frame;
        HRESULT hr = source->SourceFrameGetEx(&reader, maxWait, frame.Put(), flags);
        // E_ABORT and its like are negative and cannot be taken for a frame, but S_FALSE is 1,
        // just as frame 1 would be.
        if (hr != S_OK) return hr;
        Z_TIME time = TimeOf(frame.Get());
        // A start of 8 * kFrame gives 8, or 108 with a break. The two stay apart only for numbers
        // below 100.
        return time.rtStartTime / kFrame + (time.eFFlags & eZFF_Break ? 100 : 0);
    }
    HRESULT Put(int number, uint32_t flags = 0, bool wait = false) {
        return sender->SourcePutFrame(StreamFrame(number, flags).Get(), wait);
    }

    ComPtr<TestSender> sender = MakeObject<TestSender>();
    ComPtr<IZSource> source = QueryFor<IZSource>(sender->Identity());
    int64_t reader = 0;
};

TEST_F(SourceTest, SlowReaderKeepsTheNewestFrames) {
    EXPECT_EQ(Put(0), S_FALSE);    // nobody reads
    // Without a place for a frame the call still registers the reader and fills in its id.
    EXPECT_EQ(source->SourceFrameGetEx(&reader, 0, nullptr, eFGT_Normal), S_OK);
    EXPECT_NE(reader, 0);
    EXPECT_EQ(Take(reader), Z_E_TIMEOUT);
    // Ten frames for a reader that takes none: the last three stay. Frame 8 is the first after the
    // gap and so comes with a break, as 108.
    for (int i = 1; i <= 10; ++i) EXPECT_EQ(Put(i), S_OK);
    EXPECT_EQ(Take(reader), 108);
    EXPECT_EQ(Take(reader), 9);
    EXPECT_EQ(Take(reader), 10);
    EXPECT_EQ(Take(reader), Z_E_TIMEOUT);

    // Frame 11 makes room for 14, so 12 bears the break. The flush then skips 13 and hands out the
    // newest, again with a break.
    for (int i = 11; i <= 14; ++i) Put(i);    // one is lost
    EXPECT_EQ(Take(reader), 112);
    EXPECT_EQ(Take(reader, 0, eFGT_FlushBuffers), 114);
    EXPECT_EQ(Take(reader), Z_E_TIMEOUT);

    int64_t unknown = reader + 1000;
    EXPECT_EQ(Take(unknown), Z_E_NOT_FOUND);
    // A removed id stays unknown: only 0 registers a reader, so the next call does not bring it
    // back.
    EXPECT_EQ(Take(reader, 0, eFGT_Remove), S_FALSE);
    EXPECT_EQ(Take(reader), Z_E_NOT_FOUND);
}

TEST_F(SourceTest, DefaultReaderHidesFailures) {
    ComPtr<IZFrame> frame;
    // The 5 above the low byte of the flags is the depth of the queue. An empty queue gives
    // S_FALSE here, where SourceFrameGetEx gives Z_E_TIMEOUT.
    EXPECT_EQ(source->SourceFrameGet(0, frame.Put(), 5 << 8), S_FALSE);
    for (int i = 0; i < 7; ++i) Put(i);
    int got = 0;
    while (source->SourceFrameGet(0, frame.Put(), eFGT_Normal) == S_OK && frame) ++got;
    // Of seven frames the newest five were kept, so the depth from the first call holds although
    // the later ones pass eFGT_Normal.
    EXPECT_EQ(got, 5);
    // Both begin at -1, so the checks below also show that the call has written them.
    int32_t size = -1;
    int64_t waited = -1;
    Put(7);
    EXPECT_EQ(source->SourceFrameGet(0, frame.Put(), eFGT_Normal), S_OK);
    // The four letters form one key, the first in the lowest byte. A size of 0 comes with a number
    // that is written straight into the last argument.
    EXPECT_EQ(frame.As<IZFFrame>()->ZFDataGet('W' | 'A' << 8 | 'I' << 16 | 'T' << 24, &size, &waited), S_OK);
    EXPECT_EQ(size, 0);
    EXPECT_GE(waited, 0);
    EXPECT_EQ(source->SourceFrameGet(0, nullptr, eFGT_Remove), S_FALSE);
}

TEST_F(SourceTest, ReadersShareThePicture) {
    int64_t other = 0;
    Take(reader), Take(other);
    // Held until the end, so that its picture's address stays valid for the comparison.
    auto frame = StreamFrame(0);
    sender->SourcePutFrame(frame.Get(), false);
    uint8_t *original, *first, *second;
    frame->FrameVideoGetBytes(nullptr, &original);
    ComPtr<IZFrame> a, b;
    source->SourceFrameGetEx(&reader, 0, a.Put(), 0);
    source->SourceFrameGetEx(&other, 0, b.Put(), 0);
    a->FrameVideoGetBytes(nullptr, &first);
    b->FrameVideoGetBytes(nullptr, &second);
    EXPECT_EQ(first, original);
    EXPECT_EQ(second, original);
    // Each reader has a frame object of its own, though both point at the same picture bytes.
    EXPECT_FALSE(IsSameObject(a.Get(), b.Get()));
}

// What is queued still comes; then the reason, until a frame begins a new stretch.
TEST_F(SourceTest, EndsAndFlushesUntilTheNextBreak) {
    struct {
        std::function<void()> end;
        HRESULT want;
    } cases[] = {{[&] { sender->SignalStop_I(); }, Z_E_END_OF_MEDIA}, {[&] { sender->ReadersFlush_I(); }, E_ABORT}};
    for (auto& test : cases) {
        // Each round registers a new reader, which knows nothing of the end in the round before.
        reader = 0;
        Take(reader);
        Put(1, eZFF_Break);
        test.end();
        EXPECT_EQ(Take(reader), 101);
        // The reason comes instead of a timeout, even for a reader that is ready to wait.
        EXPECT_EQ(Take(reader, kSecond), test.want);
        // A closed object refuses frames without a break, repeated ones too. They are not queued:
        // after frame 4 has opened it again, the reader gets 104 next.
        EXPECT_EQ(Put(2), EXCHANGE_E_CLOSED);
        EXPECT_EQ(Put(3, eZFF_Dup), EXCHANGE_E_CLOSED);
        EXPECT_EQ(Put(4, eZFF_Break), S_OK);
        EXPECT_EQ(Put(5), S_OK);
        EXPECT_EQ(Take(reader), 104);
    }
}

// A list that has ended goes on with its background at once.
TEST_F(SourceTest, NoBreakHidesAnEnd) {
    Take(reader);
    Put(1, eZFF_Break);
    sender->SignalStop_I();
    for (int i = 4; i < 8; ++i) Put(i, i == 4 ? uint32_t{eZFF_Break} : 0);    // more than the reader keeps
    // Frames 4 to 7 overfill a queue of three, so 1 and 4 are gone. The end is still told first,
    // and 5 takes over the break, as 105.
    EXPECT_EQ(Take(reader), Z_E_END_OF_MEDIA);
    EXPECT_EQ(Take(reader), 105);
}

// What follows its programme is for those who show its frames, and not for those who play it. Those who are off air
// then have no use for its last ones either.
TEST_F(SourceTest, PlayersGetNoBackground) {
    int64_t player = 0, offAir = 0;
    // Both players register with the same flags. What sets them apart below is the wait: one
    // second for the player, none for the one off air.
    Take(reader), Take(player, 0, kFollowsPace), Take(offAir, 0, kFollowsPace);
    Put(1, eZFF_Break);
    sender->ProgrammeSetOver_I(true);
    Put(2);
    EXPECT_EQ(Take(player, kSecond, kFollowsPace), 101);
    EXPECT_EQ(Take(player, kSecond, kFollowsPace), Z_E_END_OF_MEDIA);
    // Frame 1 was queued for this one too, but a call that does not wait goes straight to the end.
    EXPECT_EQ(Take(offAir, 0, kFollowsPace), Z_E_END_OF_MEDIA);
    int64_t late = 0;
    // A player that registers while the programme is over gets the end at once, not frame 2.
    EXPECT_EQ(Take(late, kSecond, kFollowsPace), Z_E_END_OF_MEDIA);
    EXPECT_EQ(Take(reader), 101);
    EXPECT_EQ(Take(reader), 2);
    sender->ProgrammeSetOver_I(false);
    Put(3);
    // Frame 3 needs no break to bring the players back. The remainder drops the 100, since only
    // the number matters here.
    for (int64_t* again : {&player, &offAir, &late}) EXPECT_EQ(Take(*again, 0, kFollowsPace) % 100, 3);
}

// A waiting reader wakes for each of these at once, long before its time is over.
TEST_F(SourceTest, WakesWaitingReaders) {
    struct {
        std::function<void()> wake;
        std::vector<int64_t> want;
    } cases[] = {{[&] { Put(1, eZFF_Break); }, {101}},
                 {[&] { sender->ReadersFlush_I(); }, {E_ABORT}},
                 {[&] { sender->SignalStop_I(); }, {Z_E_END_OF_MEDIA}},
                 {[&] { sender->SourceReaderDetach_I(reader); }, {E_ABORT, Z_E_NOT_FOUND}}};    // gone before it waits
    for (auto& test : cases) {
        // Opens the object again after a flush or a stop. The new reader registers afterwards, so
        // its queue is empty when it begins to wait.
        Put(0, eZFF_Break);
        reader = 0;
        Take(reader);
        // The thread works on its own copy of the id, because Take writes to it while the
        // detaching case reads the member.
        auto take = std::async(std::launch::async, [&, id = reader]() mutable { return Take(id, 3600 * kSecond); });
        test.wake();
        EXPECT_THAT(test.want, testing::Contains(take.get()));
    }
}

TEST_F(SourceTest, SyncReadersHoldTheObjectBack) {
    // A limit that this test never reaches, so a put returns because the frame was taken and not
    // because time ran out.
    sender->tree.Set("pull_mode.wait_till_get", 3'600'000);
    Take(reader, 0, eFGT_Sync);
    // These puts stand still until the reader takes, so on one thread the test would block itself.
    auto puts = std::async(std::launch::async, [&] {
        for (int i = 0; i < 50; ++i) Put(i, 0, true);
    });
    EXPECT_EQ(Take(reader, 60 * kSecond), 100);
    // No later frame bears a break, which shows that none was lost on the way.
    for (int i = 1; i < 50; ++i) EXPECT_EQ(Take(reader, 60 * kSecond), i);
    puts.get();
}

// Another list plays the object, whose pace a client takes away meanwhile.
TEST_F(SourceTest, ItWaitsForThoseWhoFollowItsPaceOnceItHasNone) {
    sender->tree.Set("pull_mode.wait_till_get", 3'600'000);
    int number = 0;
    for (int32_t pace : {0, 4}) {
        sender->tree.Set("rate_control", 3);
        Take(reader, 0, kFollowsPace);
        for (int i = 0; i < 6; ++i) sender->Put(number++);    // some are lost, and nobody waits
        sender->tree.Set("rate_control", pace);
        // The thread gets the first number as a copy, since the counter moves on while it runs.
        auto puts = std::async(std::launch::async, [&, first = number] {
            for (int i = 0; i < 20; ++i) sender->Put(first + i);
        });
        number += 20;
        // In the first round number is 26, so i starts at 3: frames 3 to 5 are what the queue kept
        // of the first six, and 6 to 25 follow without a gap.
        for (int i = number - 23; i < number; ++i) EXPECT_EQ(Take(reader, 60 * kSecond, kFollowsPace) % 100, i);
        puts.get();
    }
}

// Others set the pace meanwhile, or the clock.
TEST_F(SourceTest, APlayerThatPausesHoldsNothingBack) {
    sender->tree.Set("pull_mode.wait_till_get", 3'600'000);
    sender->tree.Set("rate_control", 0);
    int64_t other = 0;
    Take(reader, 0, kFollowsPace), Take(other, 0, kFollowsPace);
    // Three frames fill both queues, so the puts on the thread have to wait for both players.
    for (int i = 0; i < 3; ++i) sender->Put(i);
    auto puts = std::async(std::launch::async, [&] {
        for (int i = 3; i < 20; ++i) sender->Put(i);
    });
    // From here on this player no longer counts. Without the call the other one would soon wait in
    // vain, as the puts would stand still for a full queue.
    source->SourceFrameGetEx(&reader, 0, nullptr, kFollowsPace | kTakesNone);
    for (int i = 0; i < 20; ++i) EXPECT_EQ(Take(other, 60 * kSecond, kFollowsPace) % 100, i);
    puts.get();
    source->SourceFrameGetEx(&other, 0, nullptr, kFollowsPace | kTakesNone);
    ZClock clock;
    for (int i = 20; i < 30; ++i) sender->Put(i);
    // With both players paused the clock takes over. Ten puts last at least nine frames, which
    // leaves room for one that returns at once.
    EXPECT_GE(clock.GetTime(), 9 * kFrame);
}

// Its frames wait for it instead, and it loses none.
TEST_F(SourceTest, NobodyWaitsForAPlayerThatIsLate) {
    sender->tree.Set("pull_mode.wait_till_get", 20'000);
    for (const int32_t pace : {0, 4}) {
        SCOPED_TRACE(pace);
        sender->tree.Set("rate_control", pace);
        int64_t late = 0, other = 0;
        Take(late, 0, kFollowsPace), Take(other, 0, kFollowsPace);
        auto puts = std::async(std::launch::async, [&] {
            for (int i = 0; i < 30; ++i) sender->Put(i);
        });
        // The late player has ten frames waiting by now, more than the three that a queue
        // otherwise keeps. If a check fails here, the future still waits for the thread when it is
        // destroyed.
        for (int i = 0; i < 10; ++i) ASSERT_EQ(Take(other, 10 * kSecond, kFollowsPace) % 100, i);
        for (int i = 0; i < 30; ++i) {
            ASSERT_EQ(Take(late, 10 * kSecond, kFollowsPace) % 100, i);
            if (i >= 10) {
                ASSERT_EQ(Take(other, 10 * kSecond, kFollowsPace) % 100, i);
            }
        }
        puts.get();
        // Otherwise these two would still be readers in the next round, where nobody takes their
        // frames.
        Take(late, 0, eFGT_Remove), Take(other, 0, eFGT_Remove);
    }
}

TEST_F(SourceTest, AFlushDropsTheFrameThatWaits) {
    sender->tree.Set("pull_mode.wait_till_get", 3'600'000);
    Take(reader, 0, eFGT_Sync);
    Put(0, eZFF_Break);
    // Nothing tells when the put has begun to wait, so the flushes go on until it returns. A flush
    // that comes first closes the object and one that comes later drops the waiting frame; the
    // result is the same.
    auto put = std::async(std::launch::async, [&] { return Put(1, 0, true); });
    while (put.wait_for(std::chrono::milliseconds(1)) != std::future_status::ready) sender->ReadersFlush_I();
    EXPECT_EQ(put.get(), EXCHANGE_E_CLOSED);
    // Frame 0 was queued before the flush and still comes, but frame 1 never does.
    EXPECT_EQ(Take(reader), 100);
    EXPECT_EQ(Take(reader), E_ABORT);
}

TEST_F(SourceTest, ReaderThatTakesNothingIsNotWaitedForLong) {
    sender->tree.Set("pull_mode.wait_till_get", 0);
    sender->tree.Set("pull_mode.cycles_before_disconnect", 3);
    Take(reader, 0, eFGT_Sync);
    for (int i = 0; i < 4; ++i) Put(i, 0, true);    // three are lost, each after two thirds of its duration
    auto longFrame = StreamFrame(4);
    // It starts as frame 4, so Take reads 4, and lasts nearly an hour. Were the reader still
    // waited for, two thirds of that would pass before the put returned.
    Z_TIME time{4 * kFrame, 3600 * kSecond, {}, 0};
    longFrame->FrameTimeSet(&time);
    sender->SourcePutFrame(longFrame.Get(), true);
    // The reader was not removed: its id still works and gives the newest frame, with a break for
    // the lost ones.
    EXPECT_EQ(Take(reader), 104);
}

TEST_F(SourceTest, TheClockSetsThePaceWhileNoReaderDoes) {
    sender->tree.Set("rate_control", 4);
    sender->tree.Set("pull_mode.wait_till_get", 0);
    sender->tree.Set("pull_mode.cycles_before_disconnect", 1);
    for (const int32_t flags : {eFGT_Normal, eFGT_Sync}) {    // one that never does, and one that takes nothing
        reader = 0;
        Take(reader, 0, flags);
        ZClock clock;
        for (int i = 0; i < 12; ++i) sender->Put(i);
        // Twelve puts must last at least nine frames, so up to three may return early.
        EXPECT_GE(clock.GetTime(), 9 * kFrame) << flags;
        Take(reader, 0, eFGT_Remove);
    }
}

// In pull mode the object stands still until somebody reads, or until it stops: also when a Break frame is on its way.
TEST_F(SourceTest, WaitsForTheFirstReader) {
    auto put = std::async(std::launch::async, [&] { return Put(0, eZFF_Break, true); });
    // The result is left open, since the frame may or may not be there yet. It is the registration
    // that lets the put go on.
    Take(reader);
    EXPECT_EQ(put.get(), S_OK);
    source->SourceFrameGetEx(&reader, 0, nullptr, eFGT_Remove);

    put = std::async(std::launch::async, [&] { return Put(1, eZFF_Break, true); });
    sender->SenderStop_I();
    // A put that a stop ends gives S_FALSE, whether it was already waiting or only came
    // afterwards.
    EXPECT_EQ(put.get(), S_FALSE);
    EXPECT_EQ(Put(2, eZFF_Break, true), S_FALSE);
    sender->SenderOpen_I();
}

// Processes that use the object: one that ends without a word is found out.
TEST_F(SourceTest, ExternalClients) {
    pid_t child = fork();
    if (child == 0) {
        // The child only waits for its signal. It leaves with _exit so that it never runs the rest
        // of the tests.
        pause();
        _exit(0);
    }
    auto clients = QueryFor<IZFExternal>(sender->Identity());
    int32_t none = -1;
    EXPECT_EQ(clients->ClientsCheck(&none), S_FALSE);
    pollfd nobody{none, POLLIN, 0};
    // The descriptor is readable while there are no clients, so others can poll for that moment.
    EXPECT_EQ(poll(&nobody, 1, 0), 1);
    EXPECT_EQ(clients->ClientAttach(child), S_OK);
    // A second attach gives S_FALSE but counts, so one detach leaves the client in place and the
    // descriptor quiet.
    EXPECT_EQ(clients->ClientAttach(child), S_FALSE);
    EXPECT_EQ(clients->ClientDetach(child), S_OK);
    EXPECT_EQ(poll(&nobody, 1, 0), 0);
    EXPECT_EQ(clients->ClientsCheck(nullptr), S_OK);
    kill(child, SIGKILL);
    // Waits without a limit until the object has noticed the death by itself.
    EXPECT_EQ(poll(&nobody, 1, -1), 1);
    EXPECT_EQ(clients->ClientDetach(child), Z_E_NOT_FOUND);
    // Comes last, so the dead child keeps its process id during the checks and no other process
    // can get it.
    waitpid(child, nullptr, 0);
}

}    // namespace
}    // namespace nolvaret
