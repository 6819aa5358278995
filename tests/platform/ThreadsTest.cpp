/*
 * Checks the parallel loop and the pool of threads beneath it: that each part runs once, which
 * failure is reported, and that waiting or failing work doesn't hold up other work. The tests
 * count with atomics and meet at latches, so some faults would show as a test that hangs.
 */
#include <fenv.h>
#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <memory>
#include <stdexcept>
#include <vector>

#include "platform/system/ParallelFor.h"
#include "platform/system/WorkPool.h"

namespace nolvaret {
namespace {

// Long enough to bring in the pool, whatever the machine.
void Spin() {
    // Shared by all callers and atomic, so the additions can't be dropped as without effect.
    static std::atomic<int> sum;
    for (int i = 0; i < 2000; ++i) sum.fetch_add(i, std::memory_order_relaxed);
}

TEST(ParallelFor, RunsEachPartOnceAlsoWhenNested) {
    for (int parts : {0, 1, 2, 7, 64}) {
        // One counter for each pair of outer and inner part. With 0 parts the vector is empty and
        // the loop must still return S_OK.
        std::vector<std::atomic<int>> runs(parts * 8);
        EXPECT_EQ(ParallelFor(parts,
                              [&](int outer) {
                                  Spin();
                                  return ParallelFor(8, [&](int inner) {
                                      Spin();
                                      ++runs[outer * 8 + inner];
                                      return S_OK;
                                  });
                              }),
                  S_OK);
        for (auto& count : runs) EXPECT_EQ(count, 1) << parts;
    }
}

TEST(ParallelFor, ReturnsTheLowestFailureAfterAllPartsHaveRun) {
    for (int round = 0; round < 50; ++round) {
        std::atomic<int> runs = 0;
        HRESULT hr = ParallelFor(40, [&](int part) -> HRESULT {
            Spin();
            ++runs;
            // Parts 21, 30 and 35 fail. The lowest is 21, whose bad_alloc becomes E_OUTOFMEMORY;
            // part 3 returns S_FALSE, which is a success. All 40 parts must have run even so.
            if (part == 30) return E_ABORT;
            if (part == 21) throw std::bad_alloc();
            if (part == 35) throw std::runtime_error("part");
            return part == 3 ? S_FALSE : S_OK;
        });
        EXPECT_EQ(hr, E_OUTOFMEMORY);
        EXPECT_EQ(runs, 40);
    }
}

TEST(ParallelFor, ServesManyCallersAtOnce) {
    // Shared, because the last count_down may still be at work in the latch when the wait below
    // returns. Each piece of work holds its own reference.
    auto done = std::make_shared<std::latch>(8);
    std::atomic<int> sum = 0;
    for (int caller = 0; caller < 8; ++caller)
        QueueWork([&, done] {
            for (int round = 0; round < 50; ++round)
                ParallelFor(10, [&](int part) {
                    Spin();
                    sum += part;
                    return S_OK;
                });
            done->count_down();
        });
    done->wait();
    // Eight callers, 50 rounds each, and 0 to 9 add up to 45.
    EXPECT_EQ(sum, 8 * 50 * 45);
}

// Programs in some languages let them do so from their start.
TEST(WorkPool, TakesNoTrapsForFloatingPointErrorsOverFromItsClient) {
    // Set before the work starts, since a new thread inherits the floating point environment of
    // the one that creates it. The pool's work must find no traps enabled.
    feenableexcept(FE_DIVBYZERO | FE_OVERFLOW);
    int traps = -1;
    StartWork([&] { traps = fegetexcept(); }).wait();
    fedisableexcept(FE_ALL_EXCEPT);
    EXPECT_EQ(traps, 0);
}

TEST(WorkPool, BeginsAtOnceWhileOthersBlock) {
    constexpr int kCount = 40;
    // Passes only when all of them run at the same time.
    auto together = std::make_shared<std::latch>(kCount + 1);
    // Forty pieces of work block until all of them and this thread have arrived, so a pool with a
    // fixed smaller number of threads would hang here.
    for (int i = 0; i < kCount; ++i) QueueWork([=] { together->arrive_and_wait(); });
    together->arrive_and_wait();
}

TEST(WorkPool, DelayedWorkWaitsForNeitherLaterWorkNorAFailedOne) {
    auto done = std::make_shared<std::latch>(1);
    // Work due in an hour must not hold up what is due in 2 ms, nor may the exception from the
    // piece queued last.
    QueueWorkAfter(std::chrono::hours(1), [=] { ADD_FAILURE() << "too early"; });
    QueueWorkAfter(std::chrono::milliseconds(2), [=] { done->count_down(); });
    QueueWork([] { throw std::runtime_error("expected by this test"); });
    done->wait();
}

}    // namespace
}    // namespace nolvaret
