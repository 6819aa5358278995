// The allocator that the sink's pins offer, and its samples.
#include <cstring>
#include <thread>

#include "platform/filters/MemoryAllocator.h"
#include "tests/sink/SinkTools.h"

namespace nolvaret {
namespace {

using namespace testing;

// The one struct serves as request and as result, so the sizes the allocator settles on land in
// this local copy and are dropped. Sizes must be set before Commit, which otherwise fails.
ComPtr<IMemAllocator> Committed(ALLOCATOR_PROPERTIES properties) {
    ComPtr<IMemAllocator> allocator = CreateMemoryAllocator();
    EXPECT_EQ(allocator->SetProperties(&properties, &properties), S_OK);
    EXPECT_EQ(allocator->Commit(), S_OK);
    return allocator;
}

// AM_GBF_NOWAIT makes an empty pool answer VFW_E_TIMEOUT at once instead of hanging the test. A
// caller that ignores the result gives the sample back at the end of that statement.
ComPtr<IMediaSample> Take(const ComPtr<IMemAllocator>& allocator, HRESULT wanted = S_OK) {
    ComPtr<IMediaSample> sample;
    EXPECT_EQ(allocator->GetBuffer(sample.Put(), nullptr, nullptr, AM_GBF_NOWAIT), wanted);
    return sample;
}

TEST(MemoryAllocator, RoundsSizesUpAndRefusesImpossibleOnes) {
    // Prefix and size together are rounded up to the alignment, then the prefix is taken off: 100
    // at 16 gives 112, and 100 with a prefix of 2 at 4 gives 104 - 2 = 102. An alignment of 3
    // becomes 4, and 0 becomes 1.
    const struct {
        ALLOCATOR_PROPERTIES request;
        HRESULT result;
        int32_t size, alignment;
    } cases[] = {
        {{1, 100, 16, 0}, S_OK, 112, 16},        {{1, 100, 3, 2}, S_OK, 102, 4},
        {{1, 100, 0, 0}, S_OK, 100, 1},          {{0, 100, 1, 0}, VFW_E_SIZENOTSET, 0, 0},
        {{1, 100, -4, 0}, VFW_E_BADALIGN, 0, 0}, {{1, 100, INT32_MAX, 0}, VFW_E_BADALIGN, 0, 0},
        {{1, 100, 1, -8}, E_INVALIDARG, 0, 0},   {{1, INT32_MAX, 16, 0}, E_INVALIDARG, 0, 0},
    };
    const ComPtr<IMemAllocator> allocator = CreateMemoryAllocator();
    EXPECT_EQ(allocator->Commit(), E_FAIL);
    for (const auto& c : cases) {
        // Starts with ones, so that the zeros expected after a refusal show that the call cleared
        // them.
        ALLOCATOR_PROPERTIES actual{1, 1, 1, 1};
        EXPECT_EQ(allocator->SetProperties(&c.request, &actual), c.result) << &c - cases;
        EXPECT_THAT(actual, FieldsAre(_, c.size, c.alignment, _)) << &c - cases;
    }
    // 1025 buffers of 4 MiB are 2^32 + 4 MiB bytes, which 32 bits would cut to 4 MiB.
    ALLOCATOR_PROPERTIES huge{1025, 4 << 20, 1, 0};    // a small number in 32 bits
    allocator->SetProperties(&huge, &huge);
    EXPECT_EQ(allocator->Commit(), E_OUTOFMEMORY);
}

struct Callback final : ComObject<Callback, IMemAllocatorNotifyCallbackTemp> {
    using Exposes = Interfaces<IMemAllocatorNotifyCallbackTemp>;
    // Calls back into the allocator while it reports the release, which is why its lock must be
    // free by then.
    HRESULT NotifyRelease() override { return allocator->GetFreeCount(&freeCounts.emplace_back()); }
    IMemAllocatorCallbackTemp* allocator = nullptr;
    std::vector<int32_t> freeCounts;
};

TEST(MemoryAllocator, TellsOfASampleThatIsBackWithItsLockFree) {
    const ComPtr<IMemAllocator> allocator = Committed({2, 100, 1, 0});
    const ComPtr<Callback> callback = MakeObject<Callback>();
    callback->allocator = allocator.As<IMemAllocatorCallbackTemp>().Get();
    callback->allocator->SetNotify(callback.Get());
    ComPtr<IMediaSample> kept = Take(allocator);
    // This sample returns at once while the other is still out, so the first count is 1. The count
    // already includes the sample that is reported.
    Take(allocator);
    kept.Reset();
    EXPECT_THAT(callback->freeCounts, ElementsAre(1, 2));
}

TEST(MemoryAllocator, SamplesThatAreOutOutlastADecommitAndTheAllocatorsOwner) {
    ComPtr<IMemAllocator> allocator = Committed({2, 100, 128, 8});
    ComPtr<IMediaSample> first = Take(allocator), second = Take(allocator);
    Take(allocator, VFW_E_TIMEOUT);
    ALLOCATOR_PROPERTIES other{1, 1, 1, 0}, actual;
    EXPECT_EQ(allocator->SetProperties(&other, &actual), VFW_E_ALREADY_COMMITTED);
    allocator->Decommit();
    Take(allocator, VFW_E_NOT_COMMITTED);
    // No longer committed, but both samples are still out, so the sizes stay fixed.
    EXPECT_EQ(allocator->SetProperties(&other, &actual), VFW_E_BUFFERS_OUTSTANDING);

    uint8_t *bytes = nullptr, *again = nullptr;
    first->GetPointer(&bytes);
    first->SetDiscontinuity(true);
    first.Reset();
    allocator->Commit();
    // The second sample is still out, so this can only be the buffer that came back. Its memory
    // must have stayed in place, and the old discontinuity mark must be gone.
    first = Take(allocator);
    first->GetPointer(&again);
    EXPECT_EQ(again, bytes);
    EXPECT_EQ(first->IsDiscontinuity(), S_FALSE);

    allocator.Reset();
    second->GetPointer(&bytes);
    // The alignment holds for the start of the prefix, 8 bytes before the data.
    EXPECT_EQ(reinterpret_cast<uintptr_t>(bytes - 8) % 128, 0u);
    // Touches the whole block, 8 + 120 = 128 bytes, which the sample alone now keeps alive.
    std::memset(bytes - 8, 0, second->GetSize() + 8);
}

TEST(MemoryAllocator, AWaitEndsWithAReturnedSampleOrADecommit) {
    const ComPtr<IMemAllocator> allocator = Committed({1, 100, 1, 0});
    ComPtr<IMediaSample> held = Take(allocator), next;
    std::thread returning([&] { held.Reset(); });
    EXPECT_EQ(allocator->GetBuffer(next.Put(), nullptr, nullptr, 0), S_OK);
    // The thread must be done with this pointer before the next wait writes to it.
    returning.join();
    std::thread stopping([&] { allocator->Decommit(); });
    // The only sample is now in the other pointer, so nothing but the decommit can end this wait.
    EXPECT_EQ(allocator->GetBuffer(held.Put(), nullptr, nullptr, 0), VFW_E_NOT_COMMITTED);
    stopping.join();
}

TEST(MediaSample, ReadsAndWritesOnlyAsMuchOfARecordAsIsThere) {
    const ComPtr<IMemAllocator> allocator = Committed({1, 100, 1, 0});
    const CAMMediaType type = VideoType();
    allocator.As<IMemAllocatorEx>()->SetMediaType(&type);
    const ComPtr<IMediaSample2> sample = Take(allocator).As<IMediaSample2>();
    int64_t start = 5, stop = 0;
    sample->SetTime(&start, nullptr);
    EXPECT_EQ(sample->GetTime(&start, &stop), VFW_S_NO_STOP_TIME);
    // Without a stop time the sample reports its start plus one.
    EXPECT_EQ(stop, 6);
    EXPECT_EQ(sample->SetActualDataLength(101), VFW_E_BUFFER_OVERFLOW);

    AM_SAMPLE2_PROPERTIES all{};
    const auto set = [&](uint32_t size) { return sample->SetProperties(size, reinterpret_cast<uint8_t*>(&all)); };
    // Asks for more than the record has. Only its 64 bytes are filled, and cbData tells so.
    sample->GetProperties(100, reinterpret_cast<uint8_t*>(&all));
    EXPECT_EQ(all.cbData, 64u);
    EXPECT_EQ(all.dwSampleFlags, AM_SAMPLE_TIMEVALID | AM_SAMPLE_TYPECHANGED);
    all.lActual = 40;
    all.tStart = 9;
    EXPECT_EQ(set(24), E_INVALIDARG);    // a start without a stop
    all.dwSampleFlags = AM_SAMPLE_PREROLL;
    // 20 bytes end in the middle of tStart, so the flags and the length are taken and the half
    // time is left alone.
    EXPECT_EQ(set(20), S_OK);
    EXPECT_EQ(sample->IsPreroll(), S_OK);
    EXPECT_EQ(set(64), S_OK);    // with the sample's own type
    all.lActual = 101;
    // 16 bytes end just after lActual, and 101 is more than the buffer holds. The refusal leaves
    // the 40 in place, as the next read shows.
    EXPECT_EQ(set(16), E_INVALIDARG);
    sample->GetProperties(64, reinterpret_cast<uint8_t*>(&all));
    EXPECT_EQ(all.lActual, 40);
    EXPECT_EQ(all.tStart, 9);
    EXPECT_EQ(all.pMediaType->subtype, type.subtype);
}

}    // namespace
}    // namespace nolvaret
