/*
 * These tests cover a holder whose object can be replaced while others read it, a lock for many
 * readers or one writer that can be taken again by its owner, and a call made aside with a limited
 * wait. Many of them would hang rather than fail if a rule were broken, since they set up the very
 * order of locks that leads to a deadlock. Their scopes matter: guards and threads end in reverse
 * order of declaration, and that order lets the threads finish.
 */
#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <latch>
#include <memory>
#include <thread>
#include <vector>

#include "foundation/AutoObj.h"
#include "foundation/CallAside.h"
#include "foundation/RWSynchro.h"

namespace nolvaret {
namespace {

// Counts those alive. Its end uses the holder that held it, which would hang if the holder were still locked.
class Watched : public AutoObjBase {
public:
    Watched(std::atomic<int>& alive, CAutoObj<Watched>* holder) : alive_(alive), holder_(holder) { ++alive_; }
    ~Watched() override {
        // Swaps the current object with itself, only to take the holder's lock. The holder already
        // has its new object, or none, so this doesn't end another one.
        if (holder_) holder_->Exchange(holder_->Get());
        --alive_;
    }
    int Alive() const { return alive_; }

private:
    std::atomic<int>& alive_;
    CAutoObj<Watched>* holder_;
};

TEST(CAutoObj, IsReadWhileItIsReplaced) {
    std::atomic<int> alive{0};
    std::atomic<bool> stop{false};
    CAutoObj<Watched> holder(MakeObject<Watched>(alive, nullptr));
    {
        std::vector<std::jthread> readers;
        // Get gives a counted pointer that lasts to the end of the expression, so the object stays
        // alive even if it is replaced in between.
        for (int i = 0; i < 8; ++i)
            readers.emplace_back([&] {
                while (!stop) EXPECT_GT(holder.Get()->Alive(), 0);
            });
        for (int i = 0; i < 2000; ++i) holder = MakeObject<Watched>(alive, nullptr);
        // Must come before the closing brace, where the threads are joined; they loop until they
        // see it.
        stop = true;
    }
    holder.Release();
    EXPECT_EQ(alive, 0);
}

TEST(CAutoObj, ReleasesOutsideItsLock) {
    std::atomic<int> alive{0};
    CAutoObj<Watched> holder;
    holder = MakeObject<Watched>(alive, &holder);
    // This replaces the first object, whose destructor then calls back into the holder.
    holder = MakeObject<Watched>(alive, &holder);
    EXPECT_EQ(alive, 1);
    ComPtr<Watched> last = holder.Detach();
    EXPECT_FALSE(holder.Get());
    last.Reset();
    EXPECT_EQ(alive, 0);
}

TEST(CAutoObj, HoldsTheInterfaceOrNothing) {
    CAutoObj<IUnknown> holder;
    std::atomic<int> alive{0};
    auto object = MakeObject<Watched>(alive, nullptr);
    holder.AssignQI(object.Get());
    EXPECT_TRUE(IsSameObject(holder.Get().Get(), object.Get()));
    holder.AssignQI(nullptr);
    EXPECT_FALSE(holder.Get());
}

TEST(CRWSynchroLiteRW, LetsTheWriterInAgain) {
    CRWSynchroLiteRW lock;
    EXPECT_TRUE(lock.LockWrite(true, "ObjectStart"));
    // Write locks nest, so two unlocks are needed. After the first one below, the thread still
    // finds the lock taken.
    EXPECT_TRUE(lock.LockWrite(false, "ObjectStart"));
    EXPECT_TRUE(lock.LockRead(false));
    lock.UnlockRead();
    lock.UnlockWrite();
    std::thread([&] {
        EXPECT_FALSE(lock.LockRead(false));
        EXPECT_FALSE(lock.LockWrite(false));
        EXPECT_NE(lock.GetOwnerThreadId(), 0);
        bool asked = false;
        // The callback tells the guard when to give up. It says no the first time and yes the
        // second, so the guard tries again before it ends without the lock.
        LockGuard given(lock, nullptr, [&] { return std::exchange(asked, true); });
        EXPECT_FALSE(given);
    }).join();
    lock.UnlockWrite();
    EXPECT_EQ(lock.GetOwnerThreadId(), 0);
    std::thread([&] {
        // A reader can't become a writer: even its own thread is refused.
        ReadGuard hold(lock);
        EXPECT_FALSE(lock.LockWrite(false));
    }).join();
    EXPECT_TRUE(lock.LockWrite(false));
    lock.UnlockWrite();
}

// The writer arrives at any moment; sooner or later it waits when the reader asks again.
TEST(CRWSynchroLiteRW, LetsAReaderInAgainWhileAWriterWaits) {
    CRWSynchroLiteRW lock;
    for (int round = 0; round < 100; ++round) {
        std::latch reading{1};
        bool written = false;
        std::jthread writer([&] {
            reading.wait();
            LockGuard hold(lock);
            written = true;
        });
        // Declared after the writer, so it is released before the writer is joined. The other way
        // round the join would wait for a thread that waits for this lock.
        ReadGuard outer(lock);
        reading.count_down();
        // If a waiting writer kept new readers out, this would wait for the writer, which waits
        // for the outer guard.
        for (int i = 0; i < 200; ++i) ReadGuard inner(lock);
        EXPECT_FALSE(written);
    }
}

TEST(CallAside, WaitsForTheEndUnlessItIsNeededThere) {
    constexpr std::chrono::hours kLongest{1};
    const auto owned = std::make_shared<int>(0);
    EXPECT_TRUE(CallAside([owned] { ++*owned; }, kLongest));
    // The function and what it captured are gone when the call returns, not some time later.
    EXPECT_EQ(owned.use_count(), 1);
    EXPECT_EQ(*owned, 1);

    struct Shared {
        CRWSynchroLiteRW lock;
        std::latch done{3};
    };
    // A call that isn't waited for goes on after CallAside has returned, so each function shares
    // ownership of the lock and the latch.
    const auto shared = std::make_shared<Shared>();
    auto read = [shared] {
        {
            ReadGuard hold(shared->lock);
        }
        // Counted after the guard's block, so no function still holds the lock when the latch
        // opens.
        shared->done.count_down();
    };
    auto write = [shared] {
        {
            LockGuard hold(shared->lock);
        }
        shared->done.count_down();
    };
    auto writeElsewhere = [=] { EXPECT_TRUE(CallAside(write, kLongest)); };    // which waits for that, and we for it
    {
        LockGuard hold(shared->lock);
        // This thread holds the lock that the function needs, so the answer has to be false long
        // before the hour is over.
        EXPECT_FALSE(CallAside(read, kLongest));
        EXPECT_FALSE(CallAside(write, kLongest));
        EXPECT_FALSE(CallAside(writeElsewhere, kLongest));
    }
    shared->done.wait();
}

TEST(CRWSynchroLiteRW, KeepsReadersAndWritersApart) {
    CRWSynchroLiteRW lock;
    int64_t a = 0, b = 0;
    constexpr int kThreads = 8, kRounds = 5000;
    {
        std::vector<std::jthread> threads;
        for (int i = 0; i < kThreads; ++i)
            threads.emplace_back([&, i] {
                for (int round = 0; round < kRounds; ++round) {
                    if (i % 2) {
                        ReadGuard hold(lock);
                        EXPECT_EQ(a, b);
                    } else {
                        LockGuard hold(lock);
                        ReadGuard again(lock);
                        // Two separate steps, so a reader let in between them would see different
                        // values.
                        ++a, ++b;
                    }
                }
            });
    }
    EXPECT_EQ(a, kThreads / 2 * kRounds);
}

}    // namespace
}    // namespace nolvaret
