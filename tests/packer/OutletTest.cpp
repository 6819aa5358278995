/*
 * Checks how the packer inside TestPlayer passes frames, ends and flushes to its receiver, and
 * what it answers when it can't. A frame goes in through Put, or through PutAside on a second
 * thread, and comes out at a TestReceiver, whose hooks act the receiver's part and whose Journal
 * keeps what it was told. Latches, promises and the journal bring the threads into the wanted
 * order, so a packer that waits where it shouldn't shows as a test that hangs. Hooks are replaced
 * only while no delivery runs, since they are plain std::function objects without a lock.
 */
#include <gmock/gmock.h>

#include <future>
#include <latch>
#include <set>

#include "tests/packer/TestObjects.h"

namespace nolvaret {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

ComPtr<TestFrame> Frame(uint32_t flags = 0) {
    auto frame = MakeObject<TestFrame>();
    frame->time = {0, 400'000, {}, flags};
    frame->video.assign(16, 0);
    frame->audio.assign(16, 0);
    frame->props.vidProps.eVideoFormat = eZVF_PAL;
    frame->props.audProps = {2, 48000, 16, 0};
    return frame;
}

struct OutletTest : testing::Test {
    // The frame is a temporary that lives until the call returns. The call runs on the caller's
    // thread, so a delivery that has to wait for a receiver needs PutAside instead.
    HRESULT Put(uint32_t flags = 0, IUnknown* sender = nullptr) {
        return player->ReceiverPutFrame_I(nullptr, sender, Frame(flags).Get());
    }
    // On a thread of its own.
    std::future<HRESULT> PutAside(uint32_t flags = 0, IUnknown* sender = nullptr) {
        // The sender is captured as a raw pointer and must outlive the call. A future from
        // std::async waits in its destructor, so the thread is done before the fixture goes.
        return std::async(std::launch::async, [=, this] { return Put(flags, sender); });
    }

    Journal journal;
    ComPtr<TestPlayer> player = MakeObject<TestPlayer>();
    ComPtr<TestReceiver> receiver = MakeObject<TestReceiver>(journal);
};

// A new receiver hears flush 0, after the one it replaces has heard eos 0. Detaching with 1 tells
// the old receiver nothing, and setting what is already set answers S_FALSE.
TEST_F(OutletTest, TellsOldAndNewReceivers) {
    auto a = MakeObject<TestReceiver>(journal, "a "), b = MakeObject<TestReceiver>(journal, "b ");
    EXPECT_EQ(player->PackerReceiverSet_I(a.Get(), 0), S_OK);
    EXPECT_THAT(journal.Take(), ElementsAre("a flush 0"));
    EXPECT_EQ(player->PackerReceiverSet_I(b.Get(), 0), S_OK);
    EXPECT_THAT(journal.Take(), ElementsAre("a eos 0", "b flush 0"));
    EXPECT_EQ(player->PackerReceiverSet_I(b.Get(), 0), S_FALSE);
    EXPECT_EQ(player->PackerReceiverSet_I(nullptr, 1), S_OK);
    EXPECT_EQ(player->PackerReceiverSet_I(nullptr, 0), S_FALSE);
    EXPECT_THAT(journal.Take(), IsEmpty());

    // An object that takes no frames detaches as null does.
    player->PackerReceiverSet_I(a.Get(), 0);
    auto frame = Frame();
    EXPECT_EQ(player->PackerReceiverSet_I(frame.Get(), 0), S_OK);
    EXPECT_EQ(player->PackerReceiverGet_I(nullptr, nullptr), S_FALSE);
    EXPECT_THAT(journal.Take(), ElementsAre("a flush 0", "a eos 0"));
}

// The first frame after connecting arrives as 1: here 0x21 loses its 0x20, and elsewhere a frame
// sent with 0 gains the 1. The next ones pass unchanged, 0x11 as 17 and 0 as 0.
TEST_F(OutletTest, FirstFrameAfterConnectingIsABreak) {
    player->PackerOpen_I(receiver.Get());
    for (uint32_t flags : {0x21, 0x11, 0}) EXPECT_EQ(Put(flags), S_OK);
    EXPECT_THAT(journal.Take(), ElementsAre("flush 0", "frame 1", "frame 17", "frame 0"));
}

// These calls run on the test's own thread, so one that waited would hang it. Without a receiver,
// another sender's frame is refused, while a frame with eZFF_Live or eZFF_Net gets S_FALSE at
// once.
TEST_F(OutletTest, AnswersAtOnceWhatNeedsNoWaiting) {
    EXPECT_EQ(Put(), PACKER_E_STOPPED);    // never opened
    player->PackerOpen_I(nullptr);
    auto wanted = Frame(), other = Frame();
    player->PackerCurrentSourceSet_I(0, nullptr, wanted.Get(), u"wanted");
    EXPECT_EQ(Put(0, other.Get()), PACKER_E_NOT_CURRENT);
    EXPECT_EQ(Put(eZFF_Live, other.Get()), S_FALSE);
    EXPECT_EQ(Put(eZFF_Net), S_FALSE);
    EXPECT_EQ(player->ReceiverPutEOS_I(nullptr, nullptr, 0), PACKER_E_NO_RECEIVER);
    EXPECT_TRUE(player->PackerIsCurrentSource_I(wanted.Get()));
    EXPECT_FALSE(player->PackerIsCurrentSource_I(other.Get()));
    EXPECT_FALSE(player->PackerSourceAbort_I(other.Get()));
    EXPECT_EQ(player->PackerSourceNameGet_I(), u"wanted");

    player->PackerReceiverSet_I(receiver.Get(), 0);
    EXPECT_EQ(Put(0, wanted.Get()), S_OK);
    player->PackerClose_I();
    EXPECT_EQ(Put(0, wanted.Get()), PACKER_E_STOPPED);
    EXPECT_THAT(journal.Take(), ElementsAre("flush 0", "frame 1", "eos 0"));
    eZState state;
    EXPECT_EQ(player->PackerReceiverGet_I(&state, nullptr), S_FALSE);
    EXPECT_EQ(state, eZS_Stopped);
}

// As that of a list inside another one, which plays something else.
TEST_F(OutletTest, NobodyWaitsUntilAnOwnEndIsTaken) {
    // The offered callable holds a copy of this pointer, so the use count stays above 1 while the
    // packer keeps the offer and falls to 1 once it lets go. The ways capture by reference and
    // don't count.
    auto isOver = std::make_shared<std::atomic<bool>>();
    const std::pair<const char*, std::function<void()>> ways[] = {
        {"taken", [&] { receiver->endAnswer = S_OK; }},
        {"begun again", [&] { *isOver = false; }},
        {"sent elsewhere", [&] { player->ReceiverPutFlush_I(nullptr, nullptr, 0); }},
        {"left", [&] { player->PackerReceiverSet_I(nullptr, 1); }},
        {"closed", [&] { player->PackerClose_I(); }},
    };
    for (const auto& [name, ends] : ways) {
        SCOPED_TRACE(name);
        receiver->endAnswer = PACKER_E_NOT_NOW;
        *isOver = true;
        player->PackerOpen_I(receiver.Get());
        // Drops what the open wrote, so that the three lines awaited below are three refused
        // offers of the end.
        journal.Take();
        player->PackerOfferEOS_I([isOver] { return isOver->load(); });
        journal.WaitFor(3);
        ends();
        while (isOver.use_count() > 1) std::this_thread::yield();    // until it isn't offered any more
    }
}

// A delivery that waits for a receiver ends in each of these ways, and in no other.
TEST_F(OutletTest, WaitingDeliveryEnds) {
    auto source = Frame(), next = Frame();
    struct Case {
        const char* name;
        HRESULT want;
        std::function<void()> act;
    } cases[] = {
        {"connected", S_OK, [&] { player->PackerReceiverSet_I(receiver.Get(), 0); }},
        {"another source", PACKER_E_NOT_CURRENT,
         [&] { player->PackerCurrentSourceSet_I(0, nullptr, next.Get(), nullptr); }},
        {"source aborted", PACKER_E_NOT_CURRENT, [&] { EXPECT_TRUE(player->PackerSourceAbort_I(source.Get())); }},
        {"flush begins", E_ABORT, [&] { player->ReceiverPutFlush_I(nullptr, nullptr, 1); }},
        {"flush ends", E_ABORT, [&] { player->ReceiverPutFlush_I(nullptr, nullptr, 0); }},
        {"closed", PACKER_E_STOPPED, [&] { player->PackerClose_I(); }},
    };
    for (Case& test : cases) {
        SCOPED_TRACE(test.name);
        player->PackerOpen_I(nullptr);
        player->PackerReceiverSet_I(nullptr, 1);
        player->PackerCurrentSourceSet_I(0, nullptr, source.Get(), nullptr);
        auto put = PutAside(0, source.Get());
        // Whether the delivery waits already or comes a moment later, it must give the same answer; a flush that ends
        // frees only those that wait.
        if (std::string_view(test.name) == "flush ends")
            while (put.wait_for(std::chrono::milliseconds(0)) != std::future_status::ready) test.act();
        else
            test.act();
        // Waits for the delivery to return, so the next case starts with no thread left in the
        // packer.
        EXPECT_EQ(put.get(), test.want);
        player->PackerClose_I();
    }
}

TEST_F(OutletTest, OffersAgainWhatTheReceiverCantTakeNow) {
    int offers = 0;
    // Refuses offers 1 to 4 and takes the fifth. The receiver writes a line only for S_OK, so five
    // offers leave a single frame 1.
    receiver->onFrame = [&](IUnknown*, IZFFrame_I*) { return ++offers < 5 ? PACKER_E_NOT_NOW : S_OK; };
    player->PackerOpen_I(receiver.Get());
    EXPECT_EQ(Put(), S_OK);
    EXPECT_EQ(offers, 5);
    EXPECT_THAT(journal.Take(), ElementsAre("flush 0", "frame 1"));

    // A flush ends the offers even when it is over at once, as that of a position is.
    std::latch offered{1};
    // Counts down from 5, so the latch falls on the first offer only; a second count_down would
    // take it below zero, which std::latch forbids.
    receiver->onFrame = [&](IUnknown*, IZFFrame_I*) {
        if (offers-- == 5) offered.count_down();
        return PACKER_E_NOT_NOW;
    };
    auto put = PutAside();
    offered.wait();
    player->ReceiverPutFlush_I(nullptr, nullptr, 1);
    player->ReceiverPutFlush_I(nullptr, nullptr, 0);
    EXPECT_EQ(put.get(), E_ABORT);

    std::latch again{1};
    offers = 5;
    receiver->onFrame = [&](IUnknown*, IZFFrame_I*) {
        if (offers-- == 5) again.count_down();
        return PACKER_E_NOT_NOW;
    };
    put = PutAside();
    again.wait();
    // Taking the receiver away ends the offers with PACKER_E_NO_RECEIVER, where a flush gives
    // E_ABORT.
    player->PackerReceiverSet_I(nullptr, 1);
    EXPECT_EQ(put.get(), PACKER_E_NO_RECEIVER);
}

// A close waits for running deliveries but must leave out the one it is called from, or it would
// wait for itself. The eos 0 precedes frame 1 because the receiver writes its frame after onFrame,
// and so after the close.
TEST_F(OutletTest, ReceiverMayCloseItsPacker) {
    receiver->onFrame = [&](IUnknown*, IZFFrame_I*) { return player->PackerClose_I(); };
    player->PackerOpen_I(receiver.Get());
    EXPECT_EQ(Put(), S_OK);
    EXPECT_THAT(journal.Take(), ElementsAre("flush 0", "eos 0", "frame 1"));
}

// Deliveries nest on one thread: player hands to outer, and outer to receiver. In the innermost
// call the thread delivers for all three, but not for a player outside the chain.
TEST_F(OutletTest, AThreadKnowsForWhomItDelivers) {
    // A player that plays another one: both are closed only when the thread has returned.
    auto outer = MakeObject<TestPlayer>();
    receiver->onFrame = [&](IUnknown*, IZFFrame_I*) {
        EXPECT_TRUE(IsDeliveringThread());
        EXPECT_TRUE(IsDeliveringThread(player->Identity()));
        EXPECT_TRUE(IsDeliveringThread(outer->Identity()));
        EXPECT_TRUE(IsDeliveringThread(receiver.Get()));
        EXPECT_FALSE(IsDeliveringThread(MakeObject<TestPlayer>()->Identity()));
        EXPECT_FALSE(std::async(std::launch::async, [] { return IsDeliveringThread(); }).get());
        return S_OK;
    };
    outer->PackerOpen_I(receiver.Get());
    player->PackerOpen_I(outer->Identity());
    EXPECT_EQ(Put(), S_OK);
    EXPECT_FALSE(IsDeliveringThread());
}

// An object also closes at its last release, and nobody may have a reference after that.
TEST_F(OutletTest, WhoAsksWhatIsBeingClosedHoldsNoneOfIt) {
    std::atomic<bool> isOver = false;
    std::atomic<int> asked = 0;
    receiver->onFrame = [&](IUnknown*, IZFFrame_I*) {
        for (; !isOver; ++asked) IsDeliveryClosedOn();
        return S_OK;
    };
    player->PackerOpen_I(receiver.Get());
    std::future<HRESULT> put = PutAside();
    std::set<uint32_t> counts;
    for (int round = 0; round < 1000; ++round) {
        const auto closing = MakeObject<TestPlayer>();
        // Takes a raw pointer, since a ComPtr in the object's own callback would keep its last
        // release from coming.
        closing->onEnd = [&, object = closing.Get()] {
            {
                const ClosingScope scope({ComPtr<IUnknown>(object->Identity())});
                // Waits for two answers: the first may belong to a call begun before the scope,
                // but the second comes from a call that ran wholly inside it.
                for (const int before = asked; asked < before + 2;) std::this_thread::yield();
            }
            // Release returns the remaining count, so this pair reads it without changing it. A
            // reference held by the asking thread would put a second number into counts.
            object->AddRef();
            counts.insert(object->Release());
        };
    }
    isOver = true;
    EXPECT_EQ(put.get(), S_OK);
    EXPECT_EQ(counts.size(), 1u);
}

// Frames go from player through step to outer. Outer isn't told of player's flush, yet must refuse
// the frame that step hands on, even with the flush already over.
TEST_F(OutletTest, AFlushAlsoStopsWhatHasPassedAPacker) {
    auto outer = MakeObject<TestPlayer>();
    auto step = MakeObject<TestReceiver>(journal);    // stands between the two
    step->onFrame = [&](IUnknown*, IZFFrame_I* frame) {
        EXPECT_FALSE(IsDeliveryRecalled());
        player->ReceiverPutFlush_I(nullptr, nullptr, 1);
        player->ReceiverPutFlush_I(nullptr, nullptr, 0);
        EXPECT_TRUE(IsDeliveryRecalled());
        return outer->ReceiverPutFrame_I(nullptr, nullptr, frame);
    };
    outer->PackerOpen_I(receiver.Get());
    player->PackerOpen_I(step.Get());
    journal.Take();
    EXPECT_EQ(Put(), E_ABORT);
    EXPECT_THAT(journal.Take(), ElementsAre("flush 1", "flush 0"));

    step->onFrame = [&](IUnknown*, IZFFrame_I* frame) {
        // Detaches on another thread and waits for it, so a detach that waited for the running
        // delivery would hang here.
        std::async(std::launch::async, [&] { player->PackerReceiverSet_I(nullptr, 0); }).get();
        return outer->ReceiverPutFrame_I(nullptr, nullptr, frame);
    };
    EXPECT_EQ(Put(), E_ABORT);

    // Nor does it wait for a receiver, while the one who closes its source waits for it.
    player->PackerReceiverSet_I(step.Get(), 0);
    // step keeps the hook from above, which detaches player during the delivery. With no receiver,
    // outer would wait if the delivery weren't recalled.
    outer->PackerReceiverSet_I(nullptr, 0);
    EXPECT_EQ(Put(), E_ABORT);
}

TEST_F(OutletTest, CloseWaitsForOtherThreads) {
    std::latch inside{1};
    std::promise<void> leave;
    std::atomic<bool> left = false;
    receiver->onFrame = [&](IUnknown*, IZFFrame_I*) {
        inside.count_down();
        leave.get_future().wait();
        left = true;
        return S_OK;
    };
    player->PackerOpen_I(receiver.Get());
    auto put = PutAside();
    inside.wait();
    // Gives true only if the close came back after the receiver had set left, so only if it
    // waited.
    auto close = std::async(std::launch::async, [&] {
        player->PackerClose_I();
        return left.load();
    });
    // The two lines are flush 0 and eos 0; frame 1 can't be one of them, since the receiver writes
    // it after leave is set.
    journal.WaitFor(2);    // the receiver has heard of the end: the close waits, or is about to
    leave.set_value();
    EXPECT_TRUE(close.get());
    EXPECT_EQ(put.get(), S_OK);
}

TEST_F(OutletTest, TwoReceiversMayCloseAtOnce) {
    // Holds both deliveries inside the receiver until neither can finish before the closes start.
    // Each close then meets a delivery that is itself closing, and waiting for it would block
    // both.
    std::latch both{2};
    receiver->onFrame = [&](IUnknown*, IZFFrame_I*) {
        both.arrive_and_wait();
        return player->PackerClose_I();
    };
    player->PackerOpen_I(receiver.Get());
    auto one = PutAside(), other = PutAside();
    EXPECT_EQ(one.get(), S_OK);
    EXPECT_EQ(other.get(), S_OK);
}

// Delivery i closes player i + 1, and the last closes player 0: with 3 players, 0 closes 1, 1
// closes 2 and 2 closes 0. Waiting for one another would never end.
TEST_F(OutletTest, ReceiversMayCloseEachOthersPackerInARing) {
    for (size_t count : {2, 3, 5}) {
        SCOPED_TRACE(count);
        std::latch all{static_cast<ptrdiff_t>(count)};
        std::vector<ComPtr<TestPlayer>> players;
        std::vector<ComPtr<TestReceiver>> receivers;
        for (size_t i = 0; i < count; ++i) players.push_back(MakeObject<TestPlayer>());
        std::vector<std::future<HRESULT>> puts;
        for (size_t i = 0; i < count; ++i) {
            receivers.push_back(MakeObject<TestReceiver>(journal));
            receivers[i]->onFrame = [&all, next = players[(i + 1) % count].Get()](IUnknown*, IZFFrame_I*) {
                all.arrive_and_wait();
                return next->PackerClose_I();
            };
            players[i]->PackerOpen_I(receivers[i].Get());
            puts.push_back(std::async(std::launch::async, [from = players[i].Get()] {
                return from->ReceiverPutFrame_I(nullptr, nullptr, Frame().Get());
            }));
        }
        for (auto& put : puts) EXPECT_EQ(put.get(), S_OK);
    }
}

// While the new receiver hears its flush, another thread may want the packer.
TEST_F(OutletTest, NobodyIsCalledUnderTheLock) {
    // The receiver waits for a thread that calls into the packer, so a lock held during the flush
    // would stop both. That thread also detaches the receiver, hence S_FALSE at the end.
    receiver->onFlush = [&] {
        std::async(std::launch::async, [&] {
            Z_VID_PROPS video;
            player->PackerFormatGet_I(&video, nullptr);
            player->PackerReceiverGet_I(nullptr, nullptr);
            player->PackerReceiverSet_I(nullptr, 0);    // a later call wins
        }).wait();
    };
    EXPECT_EQ(player->PackerReceiverSet_I(receiver.Get(), 0), S_OK);
    EXPECT_EQ(player->PackerReceiverGet_I(nullptr, nullptr), S_FALSE);
}

// An object owns its sources, not the other way round: its last Release comes, from outside or from inside a delivery.
TEST_F(OutletTest, ReceiversAreNotKeptAlive) {
    for (bool inside : {false, true}) {
        SCOPED_TRACE(inside);
        auto upper = MakeObject<TestPlayer>();
        std::atomic<int> ended = 0;
        upper->onEnd = [&] { ++ended; };
        upper->PackerOpen_I(receiver.Get());
        upper->PackerCurrentSourceSet_I(0, upper->Identity(), player->Identity(), u"self");
        player->PackerOpen_I(upper->Identity());
        receiver->onFrame = [&](IUnknown*, IZFFrame_I*) {
            // A delivery may hold upper while it runs, so the end is checked after Put has
            // returned.
            if (inside) upper.Reset();
            return S_OK;
        };
        EXPECT_EQ(Put(), S_OK);
        if (!inside) upper.Reset();
        EXPECT_EQ(ended, 1);
        EXPECT_EQ(player->PackerReceiverGet_I(nullptr, nullptr), S_FALSE);
        EXPECT_EQ(Put(eZFF_Live), S_FALSE);
    }
}

// As a playlist switches, over and over, while both senders deliver: nobody gets a frame of the other's source.
TEST_F(OutletTest, ReceiversGetOnlyTheirOwnSource) {
    struct Side {
        ComPtr<TestFrame> source = Frame();
        ComPtr<TestReceiver> receiver;
        std::atomic<int> frames = 0, wrong = 0;
    } sides[2];
    for (Side& side : sides) {
        side.receiver = MakeObject<TestReceiver>(journal);
        side.receiver->onFrame = [&](IUnknown*, IZFFrame_I* frame) {
            Z_TIME time;
            frame->FrameTimeGet(&time);
            // rtStartTime carries the number of the sending side, which tells whose frame this is.
            if (&sides[time.rtStartTime] != &side) ++side.wrong;
            ++side.frames;
            // Anything but S_OK keeps the journal from growing with the endless frames.
            return E_FAIL;
        };
    }
    std::atomic<bool> done = false;
    player->PackerOpen_I(nullptr);
    auto send = [&](int number) {
        auto frame = Frame();
        frame->time.rtStartTime = number;
        while (!done) player->PackerDeliverFrame_I(sides[number].source->Identity(), frame.Get());
    };
    std::thread first(send, 0), second(send, 1);
    for (int round = 0; round < 300; ++round) {
        Side& next = sides[round % 2];
        // The order matters: the old receiver goes, the source changes, and then the new receiver
        // comes. Otherwise a receiver would be connected along with the other side's source.
        player->PackerReceiverSet_I(nullptr, 1);
        player->PackerCurrentSourceSet_I(0, nullptr, next.source->Identity(), nullptr);
        int before = next.frames;
        player->PackerReceiverSet_I(next.receiver.Get(), 1);
        while (next.frames == before) std::this_thread::yield();
    }
    // Set before the close, so that a sender freed by the close leaves its loop.
    done = true;
    player->PackerClose_I();
    first.join();
    second.join();
    EXPECT_EQ(sides[0].wrong + sides[1].wrong, 0);
}

}    // namespace
}    // namespace nolvaret
