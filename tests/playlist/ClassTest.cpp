// What lists, items and file objects tell of their class, and the stores for their state beside files.
#include "framework/StoredOptions.h"
#include "platform/system/Settings.h"
#include "tests/playlist/ListTools.h"
#include "tests/playlist/MemoryStream.h"

namespace nolvaret {
namespace {

// The cast goes through the concrete class because a list doesn't give its IPersistStream when
// asked for it, as the test below checks with As.
IPersistStream* StreamSide(TestList& list) { return static_cast<CCoZPlaylist*>(list.playlist.Get()); }

uint64_t PositionOf(IStream* stream) {
    uint64_t position = 0;
    stream->Seek(0, IStream::kCurrent, &position);
    return position;
}

TEST(ClassInfo, NamesTheClassOfEachObject) {
    TestList list;
    TestFile file;
    const std::tuple<ComPtr<IUnknown>, GUID, std::string> cases[] = {{list.playlist, CLSID_ZPlaylist, "ZPlaylist"},
                                                                     {list.Add("red"), CLSID_ZItem, "ZItem"},
                                                                     {file.object, CLSID_ZFile, "ZFile"}};
    for (const auto& [object, id, name] : cases) {
        ComPtr<ITypeInfo> info;
        ASSERT_EQ(object.As<IProvideClassInfo>()->GetClassInfo(info.Put()), S_OK);
        TYPEATTR* attributes = nullptr;
        ASSERT_EQ(info->GetTypeAttr(&attributes), S_OK);
        // The guid has to be compared before ReleaseTypeAttr, since the attributes belong to the
        // type info and may be gone after it.
        EXPECT_TRUE(attributes->guid == id);
        info->ReleaseTypeAttr(attributes);
        BStr told;
        // Member -1 asks for the name of the type itself rather than of one of its members.
        EXPECT_EQ(info->GetDocumentation(-1, told.Put(), nullptr, nullptr, nullptr), S_OK);
        EXPECT_EQ(told.Utf8(), name);
        EXPECT_FALSE(object.As<IPersistStream>());
    }
}

TEST(PersistStream, AListOfAnyLengthComesBack) {
    TestList list, other;
    list.Add("red", "duration=2");
    list.Add("blue");
    // The note makes the saved text millions of characters long, so a fixed buffer or a short
    // length field on either side would show.
    list.Add("green", "note=" + std::string(2'000'000, 'x'));
    const ComPtr<IStream> stream = MakeObject<MemoryStream>();
    ASSERT_EQ(StreamSide(list)->Save(stream.Get(), 1), S_OK);
    uint64_t most = 0;
    EXPECT_EQ(StreamSide(list)->GetSizeMax(&most), S_OK);
    // The size told is a bound, yet the test pins it at exactly 10 bytes above what Save wrote, so
    // a change to either has to keep the two in step.
    EXPECT_EQ(PositionOf(stream.Get()), most - 10);

    stream->Seek(0, IStream::kStart, nullptr);
    ASSERT_EQ(StreamSide(other)->Load(stream.Get()), S_OK);
    int32_t count = 0;
    other.playlist->PlaylistGetCount(&count, nullptr);
    EXPECT_EQ(count, 3);
}

TEST(PersistStream, AStreamThatHoldsNoTextStaysWhereItWas) {
    // The first row ends before a four-byte length is complete, and the third promises 6 but
    // brings two bytes. Read with the low byte first, {2, 0, 0, 64} is 0x40000002, which is
    // refused with a code of its own.
    const std::pair<std::vector<uint8_t>, HRESULT> cases[] = {
        {{6, 0}, E_FAIL},
        {{1, 0, 0, 0, 0}, E_FAIL},
        {{6, 0, 0, 0, 'a', 0}, E_FAIL},
        {{4, 0, 0, 0, 'a', 0, 'b', 0}, E_FAIL},
        {{2, 0, 16, 0}, E_FAIL},
        {{2, 0, 0, 64}, E_ACCESSDENIED},
        {{0, 0, 0, 0}, E_INVALIDARG},
    };
    TestList list;
    for (const auto& [bytes, result] : cases) {
        const ComPtr<IStream> stream = MakeObject<MemoryStream>();
        stream->Write(bytes.data(), static_cast<uint32_t>(bytes.size()), nullptr);
        stream->Seek(0, IStream::kStart, nullptr);
        EXPECT_EQ(StreamSide(list)->Load(stream.Get()), result);
        // A failed Load puts the stream back to where it began. A length of zero is the exception:
        // its four bytes stay consumed.
        EXPECT_EQ(PositionOf(stream.Get()), result == E_INVALIDARG ? 4 : 0);
    }
}

// What a host has saved stays for the life of its process.
TEST(HostOptionsDeathTest, TakeThePlaceOfTheUsersSettings) {
    auto check = [] {
        const auto config = QueryFor<IZFConfig>(FrameFactory());
        BStr saved;
        EXPECT_EQ(config->LoadSettings(BStr(kPlaylistKey), saved.Put()), S_FALSE);
        // The host's text doesn't name mirror, so "(none)" further down shows that its options
        // replace the user's as a whole and aren't merged one by one.
        Settings::OfUser().Write(kPlaylistKey, {{"default_name", "User"}, {"mirror", "vertical"}});
        const SettingsKey before = *Settings::OfUser().Read(kPlaylistKey);
        ASSERT_EQ(config->SaveSettings(BStr(kPlaylistKey), u"default_name=Host deep::down=7"), S_OK);
        // The second list shows that the first one doesn't use the options up.
        for (int i = 0; i < 2; ++i) {
            TestList list;
            EXPECT_EQ(list.Get("object::default_name"), "Host");
            EXPECT_EQ(list.Get("object::deep::down"), "7");
            EXPECT_EQ(list.Get("object::mirror"), "(none)");
        }
        EXPECT_EQ(config->LoadSettings(BStr(kPlaylistKey), saved.Put()), S_OK);
        EXPECT_THAT(saved.Utf8(), testing::HasSubstr(" on_frame.sync="));
        EXPECT_TRUE(*Settings::OfUser().Read(kPlaylistKey) == before);
    };
    // In this style the child process runs the test program anew instead of going on from a fork
    // of one that may have threads.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    // Failures inside the child don't reach the parent by themselves, so the exit code carries
    // them: HasFailure() gives 0 when each check held.
    EXPECT_EXIT((check(), std::exit(HasFailure())), testing::ExitedWithCode(0), "");
}

}    // namespace
}    // namespace nolvaret
