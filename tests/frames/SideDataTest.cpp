// What frames and the process carry by name.
#include <unistd.h>

#include "tests/frames/FrameTools.h"

namespace nolvaret::test {
namespace {

// The bytes of these codes, lowest first, are the letters of the names: 0x43, 0x36, 0x30, 0x38
// spell "C608".
constexpr uint32_t kC608 = 0x38303643, kHwtm = 0x6D747768;

FramePtr EmptyFrame() { return MakeFrame(Z_AV_PROPS{}); }

// With a size above 0 the value is the address of that many bytes, with size 0 it is a plain
// number.
TEST(SideData, KeepsValuesBytesAndTexts) {
    FramePtr frame = EmptyFrame();
    auto store = frame.As<IZFSideData>();
    char bytes[] = "12345";
    EXPECT_EQ(store->ZFDataSet(u"block", 5, reinterpret_cast<int64_t>(bytes)), S_OK);
    EXPECT_EQ(store->ZFDataSet(u"value", 0, -7), S_OK);
    EXPECT_EQ(store->ZFStrSet(u"text", u"grün"), S_OK);
    // The store must have copied the five bytes: the look-up still wants "12345", not "x2345".
    bytes[0] = 'x';

    int32_t size;
    int64_t value;
    EXPECT_EQ(store->ZFDataGet(u"block", &size, &value), S_OK);
    EXPECT_EQ(std::string(reinterpret_cast<char*>(value), size_t(size)), "12345");
    EXPECT_EQ(store->ZFDataGet(u"value", &size, &value), S_OK);
    EXPECT_EQ(size, 0);
    EXPECT_EQ(value, -7);
    BStr text, name;
    // Texts are counted apart from data. So the text is number 0 although it was set last, and
    // "value" is number 1 of the data, after "block".
    EXPECT_EQ(store->ZFStrGetByIndex(0, name.Put(), text.Put()), S_OK);
    EXPECT_EQ(name.View(), u"text");
    EXPECT_EQ(text.View(), u"grün");
    EXPECT_EQ(store->ZFDataGetByIndex(1, name.Put(), &size, &value), S_OK);
    EXPECT_EQ(name.View(), u"value");

    // Size -1 removes an entry. A look-up that fails still writes its outputs, so nothing of the
    // last success stays in them.
    EXPECT_EQ(store->ZFDataSet(u"value", -1, 0), S_OK);
    EXPECT_EQ(store->ZFDataGet(u"value", &size, &value), Z_E_NOT_FOUND);
    EXPECT_EQ(size, -1);
    EXPECT_EQ(value, 0);
    EXPECT_EQ(store->ZFDataGetByIndex(1, name.Put(), &size, &value), Z_E_NOT_FOUND);
    // A null text removes the entry, and the failed look-up leaves a null string behind.
    EXPECT_EQ(store->ZFStrSet(u"text", nullptr), S_OK);
    EXPECT_EQ(store->ZFStrGet(u"text", text.Put()), Z_E_NOT_FOUND);
    EXPECT_EQ(text.Get(), nullptr);
    // Five bytes at a null address are refused when they are set.
    EXPECT_EQ(store->ZFDataSet(u"bad", 5, 0), E_INVALIDARG);
}

TEST(SideData, TagsAreSeenByCodeAndByName) {
    FramePtr frame = EmptyFrame();
    auto store = frame.As<IZFSideData>();
    store->ZFDataSet(u"hwtm", 0, 12345);
    store->ZFDataSet(u"longer", 2, reinterpret_cast<int64_t>("ab"));
    frame->FrameDataSet(kC608, 4, "abcd");

    int32_t size;
    int64_t value;
    const uint8_t* data;
    uint32_t tag;
    EXPECT_EQ(frame.As<IZFFrame>()->ZFDataGet(kHwtm, &size, &value), S_OK);
    EXPECT_EQ(value, 12345);
    EXPECT_EQ(store->ZFDataGet(u"C608", &size, &value), S_OK);
    EXPECT_EQ(size, 4);
    // The list by code passes over "hwtm", a number without bytes, and "longer", whose name does
    // not fit a code of four letters. So C608 is number 0 and there is no number 1.
    EXPECT_EQ(frame->FrameDataGetByIndex(0, &tag, &size, &data), S_OK);
    EXPECT_EQ(tag, kC608);
    EXPECT_EQ(data[3], 'd');
    EXPECT_EQ(frame->FrameDataGetByIndex(1, &tag, &size, &data), Z_E_NOT_FOUND);
    // Here size 0 with no bytes removes the entry, unlike ZFDataSet, where size 0 stores a number.
    EXPECT_EQ(frame->FrameDataSet(kC608, 0, nullptr), S_OK);
    EXPECT_EQ(frame->FrameDataGet(kC608, &size, &data), Z_E_NOT_FOUND);
    EXPECT_EQ(size, -1);
    EXPECT_EQ(data, nullptr);
}

// A null name stands for all attachments together: ZFObjGet hands them out as one object, and
// ZFObjSet adds that object to what the target has.
TEST(SideData, AllAttachmentsGoOverAtOnce) {
    FramePtr from = EmptyFrame(), to = EmptyFrame(), hisMask = EmptyFrame(), ownMask = EmptyFrame();
    auto source = from.As<IZFSideData>(), target = to.As<IZFSideData>();
    ComPtr<IUnknown> all, mask;
    EXPECT_EQ(source->ZFObjGet(nullptr, all.Put(), 0), Z_E_NOT_FOUND);
    from->FrameDataSet(kC608, 4, "abcd");
    source->ZFStrSet(u"SCTE-35", u"cue");
    source->ZFObjSet(u"mask", hisMask.Get());
    target->ZFObjSet(u"mask", ownMask.Get());

    ASSERT_EQ(source->ZFObjGet(nullptr, all.Put(), 0), S_OK);
    source->ZFStrSet(u"later", u"");    // not in what was taken
    EXPECT_EQ(target->ZFObjSet(nullptr, all.Get()), S_OK);
    // What the target already has under a name stays: it keeps ownMask and does not get hisMask.
    ASSERT_EQ(target->ZFObjGet(u"mask", mask.Put(), 0), S_OK);
    EXPECT_TRUE(IsSameObject(mask.Get(), ownMask.Get()));
    BStr text;
    EXPECT_EQ(target->ZFStrGet(u"SCTE-35", text.Put()), S_OK);
    EXPECT_EQ(target->ZFStrGet(u"later", text.Put()), Z_E_NOT_FOUND);
    int32_t size;
    EXPECT_EQ(to->FrameDataGet(kC608, &size, nullptr), S_OK);

    EXPECT_EQ(target->ZFObjSet(nullptr, nullptr), S_OK);    // and so they go
    EXPECT_EQ(target->ZFObjGet(nullptr, all.Put(), 0), Z_E_NOT_FOUND);
    // Clearing the target leaves the source as it was, although the attachments came from there.
    EXPECT_EQ(source->ZFStrGet(u"SCTE-35", text.Put()), S_OK);
}

TEST(SideData, CaptionsAreTakenFromAnotherFrame) {
    FramePtr from = EmptyFrame(), to = EmptyFrame();
    from->FrameDataSet(kC608, 4, "abcd");
    from.As<IZFSideData>()->ZFDataSet(u"hwtm", 0, 1);
    from.As<IZFSideData>()->ZFStrSet(u"text", u"stays");
    to.As<IZFSideData>()->ZFDataSet(u"hwtm", 0, 2);
    EXPECT_EQ(to->FrameDataTake_I(from.Get()), S_OK);
    ZF_FRAME_INFO info;
    to.As<IZFFrame>()->ZFAllGet(&info);
    // The two are the C608 bytes taken over and the target's own "hwtm", which keeps its 2 against
    // the other frame's 1. Texts are not taken.
    EXPECT_EQ(info.nDataCount, 2);
    EXPECT_EQ(info.nStringsCount, 0);
    int64_t value;
    to.As<IZFSideData>()->ZFDataGet(u"hwtm", nullptr, &value);
    EXPECT_EQ(value, 2);
    EXPECT_EQ(to->FrameDataTake_I(nullptr), E_INVALIDARG);
}

TEST(SideData, SomeValuesAreWorkedOut) {
    // The CRC-32 of "123456789" is known.
    Z_AV_PROPS props = Props(eZFCC_RGB24, 3, -1);
    props.audProps = Sound(1);
    // A row of 3 pixels has 9 bytes and is filled up to 12, so the three x lie outside the picture
    // and must not count. The sound is one 16-bit sample, "ab".
    FramePtr frame = MakeFrame(props, "123456789xxx", 1, "ab");
    auto store = frame.As<IZFSideData>();
    int64_t value;
    int32_t size;
    EXPECT_EQ(store->ZFDataGet(u"__crc32_", &size, &value), S_OK);
    EXPECT_EQ(size, 0);
    // The top bit of this sum is set. It must come as a positive 64-bit number, not widened with
    // its sign.
    EXPECT_EQ(value, 0xCBF43926);
    EXPECT_EQ(store->ZFDataGet(u"__crc32a_", nullptr, &value), S_OK);
    // The sum of the sound stands in the upper 32 bits, that of the picture in the lower.
    EXPECT_EQ(uint64_t(value), 0x9E83486DCBF43926);
    EXPECT_EQ(store->ZFDataGet(u"_process_pid_", nullptr, &value), S_OK);
    EXPECT_EQ(value, getpid());
    EXPECT_EQ(EmptyFrame().As<IZFSideData>()->ZFDataGet(u"__crc32_", nullptr, &value), Z_E_NOT_FOUND);
}

TEST(SideData, FieldIsFoundByItsAddress) {
    FramePtr frame = MakeFrame(Props(eZFCC_UYVY, 16, 8, eZI_Field1First));
    int64_t whole;
    uint8_t* pixels;
    FramePtr second = Cut(frame, 2);
    second->FrameVideoGetBytes(nullptr, &pixels);
    EXPECT_EQ(second.As<IZFSideData>()->ZFDataGet(u"__vptr_", nullptr, &whole), S_OK);
    // The name gives the start of the whole picture, even when asked of a field. The second field
    // begins one row further on, and a row is 16 pixels of 2 bytes.
    EXPECT_EQ(reinterpret_cast<int64_t>(pixels) - whole, 32);
}

TEST(SideData, ProcessHasAStoreToo) {
    auto store = QueryFor<IZFSideData>(FrameFactory());
    EXPECT_EQ(store->ZFDataSet(u"zfile.playlist.open", 0, 3), S_OK);
    int64_t value;
    EXPECT_EQ(QueryFor<IZFSideData>(FrameFactory())->ZFDataGet(u"zfile.playlist.open", nullptr, &value), S_OK);
    EXPECT_EQ(value, 3);
    // The store lives as long as the process, so the entry is removed lest later tests find it.
    store->ZFDataSet(u"zfile.playlist.open", -1, 0);
}

}    // namespace
}    // namespace nolvaret::test
