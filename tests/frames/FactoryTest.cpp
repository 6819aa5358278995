// What the factory makes, and how memory is used again.
#include <cstdlib>
#include <new>

#include "family/frames/Pool.h"
#include "tests/frames/FrameTools.h"

namespace {
// Counted per thread, so that allocations on other threads do not disturb the comparisons below.
thread_local int allocations = 0, largeAllocations = 0;

void* Allocate(size_t size, size_t alignment) {
    ++allocations;
    if (size > 1 << 20) ++largeAllocations;
    // aligned_alloc wants a multiple of the alignment, so the size is rounded up: 100 bytes at 16
    // become 112.
    void* block = std::aligned_alloc(alignment, (size + alignment - 1) / alignment * alignment);
    if (!block) throw std::bad_alloc();
    return block;
}
}    // namespace

// Replaces the global operator, so that containers and the code under test are counted as well.
// Each form of delete below has to match and return the block with free.
void* operator new(size_t size) { return Allocate(size, 16); }
void* operator new(size_t size, std::align_val_t alignment) { return Allocate(size, size_t(alignment)); }
[[gnu::noinline]] void operator delete(void* block) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, std::align_val_t) noexcept { std::free(block); }
[[gnu::noinline]] void operator delete(void* block, size_t, std::align_val_t) noexcept { std::free(block); }

namespace nolvaret::test {
namespace {

TEST(FrameFactory, IsOneObject) {
    ComPtr<IUnknown> made;
    EXPECT_EQ(CreateFrameFactory(nullptr, IID_IZFFactory, made.PutVoid()), S_OK);
    // COM compares objects by their IUnknown, so different interface pointers can still be the
    // same object.
    EXPECT_TRUE(IsSameObject(made.Get(), FrameFactory()));
    for (const GUID& id : {IID_IZFBuffersAllocator, IID_IZFSideData, IID_IZFProps, IID_IZProps, IID_IZFHelper_I}) {
        ComPtr<IUnknown> other;
        EXPECT_EQ(FrameFactory()->QueryInterface(id, other.PutVoid()), S_OK);
    }
    // The first argument asks for aggregation into an outer object, which the factory refuses.
    EXPECT_EQ(CreateFrameFactory(made.Get(), IID_IZFFactory, ComPtr<IUnknown>().PutVoid()), E_INVALIDARG);
}

TEST(FrameFactory, FrameAnswersItsInterfaces) {
    FramePtr frame = MakeFrame(Z_AV_PROPS{});
    EXPECT_TRUE(frame.As<IZFrame>() && frame.As<IZFFrame>() && frame.As<IZFSideData>());
    EXPECT_FALSE(frame.As<IZFAttached_I>());
    EXPECT_TRUE(IsSameObject(frame.As<IZFFrame>().Get(), frame.Get()));
}

TEST(FrameFactory, FillsWhatIsNotGiven) {
    Z_AV_PROPS props{};
    // Only the format is named. The size of 720 by 576 and the black picture have to come from it,
    // and the missing sound becomes silence: 3 samples of 2 channels, 6 zeros.
    props.vidProps.eVideoFormat = eZVF_PAL;
    props.audProps = Sound(2);
    FramePtr frame = MakeFrame(props, nullptr, 3);
    EXPECT_EQ(PropsOf(frame).vidProps.nWidth, 720);
    EXPECT_EQ(PropsOf(frame).vidProps.nHeight, 576);
    EXPECT_EQ(Seen(frame)[575][719], 0xFF000000);
    EXPECT_EQ(SoundOf<int16_t>(frame), std::vector<int16_t>(6));

    // At two bytes a pixel this would take 20,000,000,000 bytes, more than a 32-bit size can hold.
    props = Props(eZFCC_UYVY, 100000, 100000);
    ComPtr<IZFFrame> none;
    EXPECT_EQ(Factory()->ZFFrameCreateFromMem(&props, nullptr, 0, nullptr, none.Put(), nullptr), E_INVALIDARG);
    EXPECT_EQ(Factory()->ZFFrameCreateFromMem(nullptr, nullptr, 0, nullptr, none.Put(), nullptr), E_INVALIDARG);
    EXPECT_EQ(Factory()->ZFFrameCreatePlain(-1, none.Put()), E_INVALIDARG);
    EXPECT_EQ(none.Get(), nullptr);
}

TEST(FrameFactory, CopiesPaddedRows) {
    // A row of 4 UYVY pixels has 8 bytes, and the other 12 of the 20 are filled with 99. The frame
    // must drop them, so its second row begins at byte 8 with the value 16.
    std::vector<uint8_t> rows(20 * 2, 99);
    for (size_t y = 0; y < 2; ++y)
        for (size_t x = 0; x < 8; ++x) rows[20 * y + x] = uint8_t(16 * y + x);
    Z_AV_PROPS props = Props(eZFCC_UYVY, 4, 2);
    props.vidProps.nRowBytes = 20;
    FramePtr frame = MakeFrame(props, rows.data());
    uint8_t* pixels;
    int32_t size;
    frame->FrameVideoGetBytes(&size, &pixels);
    EXPECT_EQ(size, 16);
    EXPECT_EQ(pixels[8], 16);
    EXPECT_EQ(PropsOf(frame).vidProps.nRowBytes, 8);
}

TEST(FrameFactory, MakesPicturesFromTexts) {
    auto helper = QueryFor<IZFHelper_I>(FrameFactory());
    ComPtr<IZFFrame> frame;
    ASSERT_EQ(helper->FrameCreateFromText_I(u"Red(128)", frame.Put(), u""), S_OK);
    FramePtr red = frame.As<IZFFrame_I>();
    // The colour comes out multiplied by its alpha: 255 * 128 / 255 is 0x80.
    EXPECT_EQ(Seen(red)[0][0], 0x80800000);
    EXPECT_EQ(PropsOf(red).vidProps.nWidth % 2, 0);
    ASSERT_EQ(helper->FrameCreateFromText_I(u"transparent", frame.Put(), u""), S_OK);
    EXPECT_EQ(Seen(frame.As<IZFFrame_I>())[0][0], 0u);
    EXPECT_EQ(helper->FrameCreateFromText_I(u"no colour", frame.Put(), u""), Z_E_NO_ENTRY);
    // The pointer still held the last picture before the call, so a failure has to clear it.
    EXPECT_EQ(frame.Get(), nullptr);
}

TEST(FrameFactory, HandsFramesOn) {
    FramePtr frame = MakeFrame(Props(eZFCC_UYVY, 16, 8));
    ComPtr<IZFFrame> local;
    EXPECT_EQ(Factory()->ZFFrameMakeLocal(frame.Get(), local.Put(), 0), S_OK);
    EXPECT_TRUE(IsSameObject(local.Get(), frame.Get()));
    // With 0 the same frame is handed back, with 1 a new object is made.
    EXPECT_EQ(Factory()->ZFFrameMakeLocal(frame.Get(), local.Put(), 1), S_OK);
    EXPECT_FALSE(IsSameObject(local.Get(), frame.Get()));
    EXPECT_EQ(Factory()->ZFFrameClone(nullptr, local.Put(), eZFC_Full, eZFCC_Default), E_INVALIDARG);
    // The factory is a valid object but no frame, which gives another error than a null pointer.
    EXPECT_EQ(Factory()->ZFFrameClone(FrameFactory(), local.Put(), eZFC_Full, eZFCC_Default), E_NOINTERFACE);
}

TEST(FrameFactory, KeepsPackets) {
    auto allocator = QueryFor<IZFBuffersAllocator>(FrameFactory());
    Z_STREAM_INFO stream{};
    Z_PACKET_INFO info{};
    ComPtr<IZFPacket> packet;
    {
        std::string data = "packet", codec = "head";
        BStr name(u"h264");
        stream.bsCodecNameOrTag = name.Get();
        stream.cbCodecData = 4;
        stream.lpCodecData = reinterpret_cast<int64_t>(codec.data());
        info.cbPacketData = 6;
        info.lpPacketData = reinterpret_cast<int64_t>(data.data());
        info.rtPresentationTime = 100;
        info.rtDuration = 40;
        ASSERT_EQ(allocator->ZFBufferAllocPacket(&stream, &info, packet.Put()), S_OK);
        data = "xxxxxx";
    }
    packet->PacketInfoGet(&info);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(info.lpPacketData), 6), "packet");
    packet->PacketStreamInfoGet(&stream);
    EXPECT_EQ(std::u16string(stream.bsCodecNameOrTag), u"h264");
    // The packet hands out a string that the caller has to free.
    SysFreeString(stream.bsCodecNameOrTag);
    Z_TIME time;
    packet->PacketTimeGet(&time);
    // The end is worked out from the start and the duration, 100 + 40.
    EXPECT_EQ(time.rtEndTime, 140);
    info.cbPacketData = -1;
    EXPECT_EQ(allocator->ZFBufferAllocPacket(&stream, &info, packet.Put()), E_INVALIDARG);
}

TEST(FrameFactory, KeepsTheProcesssProperties) {
    auto props = QueryFor<IZFProps>(FrameFactory());
    BStr text;
    EXPECT_EQ(props->PropsGet(u"test.name", text.Put()), S_FALSE);
    EXPECT_EQ(props->PropsSet(u"test.name", u"value"), S_OK);
    EXPECT_EQ(props->PropsGet(u"test.name", text.Put()), S_OK);
    EXPECT_EQ(text.View(), u"value");
    // The properties belong to the one factory, so the entry is removed and not left for other
    // tests. Removing it again gives S_FALSE, which is still a success code.
    EXPECT_EQ(props->PropsRemove(u"test.name"), S_OK);
    EXPECT_EQ(props->PropsRemove(u"test.name"), S_FALSE);
}

TEST(FramePool, NothingIsAllocatedOnceRunning) {
    Z_AV_PROPS props = Props(eZFCC_UYVY, 320, 180, eZI_Field1First);
    props.audProps = Sound(2);
    ComPtr<IZFFactory> factory = Factory();
    int before = 0;
    for (int i = 0; i < 10000; ++i) {
        // The first 100 rounds may fill the pool. In the 9,900 after them the count must not move.
        if (i == 100) before = allocations;
        ComPtr<IZFFrame> plain, clone;
        ComPtr<IZFrame> cut;
        factory->ZFFrameCreatePlain(320 * 2 * 180, plain.Put());
        plain->ZFAVPropsSet(&props, nullptr);
        // The length changes between 1600 and 1602 samples of 4 bytes, so reuse must not depend on
        // equal sizes.
        plain->ZFAudioSet(&props.audProps, 4 * (1600 + i % 3), nullptr);
        plain->ZFDataSet(0x38303643, 4, reinterpret_cast<int64_t>("abcd"));
        // Every tenth round makes a full copy, the others share the picture.
        plain->ZFClone(clone.Put(), i % 10 ? eZFC_Reference : eZFC_Full, eZFCC_Default);
        const Z_TIME time{i, i + 1, {}, 0};
        clone->ZFDataSet(0x544D5253, sizeof time, reinterpret_cast<int64_t>(&time));
        clone.As<IZFrame>()->FrameCut(cut.Put(), 1, nullptr);
        ASSERT_TRUE(cut);
    }
    EXPECT_EQ(allocations, before);
}

TEST(FramePool, IdleMemoryGoesBack) {
    auto use = [](size_t bytes) { PoolGive(PoolTake(bytes), bytes); };
    // Empties the pool of what earlier tests left, which could otherwise serve the request below.
    while (PoolTrim()) {
    }
    const int before = largeAllocations;
    use(12345678);
    // Slightly smaller, yet served by the block just given back: one large allocation for both.
    use(12345670);    // the same block
    EXPECT_EQ(largeAllocations, before + 1);
    while (PoolTrim()) {
    }
    // The trimming has released the block, so this request needs a new one.
    use(12345678);
    EXPECT_EQ(largeAllocations, before + 2);
}

TEST(FramePool, ExpectedMemoryStays) {
    constexpr size_t kBytes = 23456789;
    // Holds all blocks at the same time, so that none can serve twice within a call.
    const auto useAll = [] {
        std::vector<uint8_t, PoolAllocator<uint8_t>> blocks[kPoolExpects];
        for (auto& block : blocks) block.reserve(kBytes);
    };
    EXPECT_TRUE(PoolExpect(kBytes));
    useAll();
    int before = largeAllocations;
    for (int i = 0; i < 10; ++i) {
        // False means that the size was already expected. Repeating the call before each trim
        // keeps the idle blocks in the pool.
        EXPECT_FALSE(PoolExpect(kBytes));
        PoolTrim();
    }
    useAll();
    EXPECT_EQ(largeAllocations, before);
    // Without further calls of PoolExpect the trimming releases the blocks, and each has to be
    // allocated anew.
    while (PoolTrim()) {
    }
    before = largeAllocations;
    useAll();
    EXPECT_EQ(largeAllocations, before + kPoolExpects);
}

TEST(FramePool, ThereIsRoomBehindThePicture) {
    FramePtr frame = MakeFrame(Props(eZFCC_UYVY, 720, 576));
    uint8_t* pixels;
    frame->FrameVideoGetBytes(nullptr, &pixels);
    EXPECT_EQ(reinterpret_cast<uintptr_t>(pixels) % 64, 0u);
    // A row is 720 * 2 = 1440 bytes. This writes two rows and 64 bytes past the end of the
    // picture, which must still belong to the block.
    std::memset(pixels + 1440 * 576, 1, 2 * 1440 + 64);    // the address sanitizer would tell
}

}    // namespace
}    // namespace nolvaret::test
