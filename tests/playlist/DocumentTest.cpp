// A list that is saved and comes back.
#include "tests/playlist/ListTools.h"

using namespace nolvaret;
using testing::HasSubstr;
using testing::Not;

namespace {

std::string Save(TestList& list, const std::string& params = {}) {
    BStr xml;
    EXPECT_EQ(list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, xml.Put(), BStr(params)), S_OK);
    return xml.Utf8();
}

HRESULT Load(TestList& list, const std::string& document, const std::string& params = {}) {
    return list.playlist.As<IZPersist>()->PersistLoad(nullptr, BStr(document), BStr(params));
}

ComPtr<IZItem> At(TestList& list, int index) {
    ComPtr<IZItem> item;
    list.playlist->PlaylistGetByIndex(index, nullptr, nullptr, item.Put());
    return item;
}

std::string PathOf(TestList& list, int index) {
    BStr path;
    list.playlist->PlaylistGetByIndex(index, nullptr, path.Put(), nullptr);
    return path.Utf8();
}

}    // namespace

TEST(PlaylistDocument, BringsBackItemsAndBackground) {
    TestList saved;
    saved.playlist->PlaylistBackgroundSet(nullptr, u"blue", nullptr, nullptr);
    saved.Add(MakeClip({.frames = 50}), "in=0.4 out=1.2").As<IZProps>()->PropsSet(u"pause_in", u"2");
    saved.playlist->PlaylistCommandAdd(u"skip", u"time=3 x='a b'");
    saved.playlist->PlaylistCommandAdd(u"pause", u"2.5");
    saved.Add("green", "out=3");
    const std::string document = Save(saved);

    TestList list;
    list.Add("red");
    EXPECT_EQ(Load(list, document), S_OK);
    int32_t count = 0;
    list.playlist->PlaylistGetCount(&count, nullptr);
    EXPECT_EQ(count, 4);
    EXPECT_EQ(PathOf(list, 0), MakeClip({.frames = 50}));
    double in = 0, out = 0;
    At(list, 0)->FileInOutGet(&in, &out, nullptr);
    EXPECT_DOUBLE_EQ(in, 0.4);
    EXPECT_DOUBLE_EQ(out, 1.2);
    BStr text;
    At(list, 0).As<IZProps>()->PropsGet(u"pause_in", text.Put());
    EXPECT_EQ(text.Utf8(), "2");
    for (auto& [index, want] : {std::pair{1, "time='3' x='a b'"}, {2, "2.5"}}) {
        EXPECT_EQ(At(list, index)->ItemCommandGet(nullptr, text.Put(), nullptr), S_OK);
        EXPECT_THAT(text.Utf8(), HasSubstr(want));
    }
    list.playlist->PlaylistBackgroundGet(text.Put(), nullptr);
    EXPECT_EQ(text.Utf8(), "blue");

    EXPECT_EQ(Load(list, document, "add=1"), S_OK);
    list.playlist->PlaylistGetCount(&count, nullptr);
    EXPECT_EQ(count, 8);
    list.playlist->PlaylistRemoveByIndex(1, 1);
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(1);
}

TEST(PlaylistDocument, MayBeShort) {
    TestList list;
    list.Add("red", "out=3");
    EXPECT_THAT(Save(list), HasSubstr("zitem_props"));
    const std::string text = Save(list, "short_xml=1");
    EXPECT_THAT(text, HasSubstr("<file path='red' out='3.0' in='0.0'/>"));
    EXPECT_THAT(text, Not(HasSubstr("ref_id")));
}
