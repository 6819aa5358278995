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

TEST(PlaylistDocument, KeepsWhatACommandIsGiven) {
    const struct {
        const char *element, *name, *param;
    } cases[] = {
        {"<command param='0.4'>pause</command>", "pause", "0.4"},
        {"<command>\n    mute\n  </command>", "mute", ""},
        {"<command param=''>mute</command>", "mute", ""},
        {"<command param='0.4' skip='false'>pause</command>", "pause", "0.4"},
        {"<command time='0.4' param='x'>pause</command>", "pause", "time='0.4' param='x'"},
    };
    for (const auto& c : cases) {
        TestList list, again;
        ASSERT_EQ(Load(list, std::string("<list>") + c.element + "</list>"), S_OK);
        auto expect = [&](TestList& in) {
            BStr name, param;
            EXPECT_EQ(At(in, 0)->ItemCommandGet(name.Put(), param.Put(), nullptr), S_OK);
            EXPECT_EQ(name.Utf8(), c.name) << c.element;
            EXPECT_EQ(param.Utf8(), c.param) << c.element;
        };
        expect(list);
        const ComPtr<IZProps> props = At(list, 0).As<IZProps>();
        for (const char16_t* value : {u"true", u"false"}) props->PropsSet(u"skip", value);
        props->PropsSet(u"schedule_waitstart", u"play");
        expect(list);
        ASSERT_EQ(Load(again, Save(list)), S_OK);
        expect(again);
        BStr rule;
        EXPECT_EQ(At(again, 0).As<IZProps>()->PropsGet(u"schedule_waitstart", rule.Put()), S_OK);
        EXPECT_EQ(rule.Utf8(), "play");
    }
}

// Of the films there, of their breaks and of those in a nested list.
TEST(PlaylistDocument, NeedNotTellLengths) {
    const std::string film = "<file path='" + MakeClip({.frames = 50}) + "'/>";
    const std::string owner = "<file path='" + MakeClip({.frames = 50}) + "'><breaks>" + film + "</breaks></file>";
    TestList list;
    ASSERT_EQ(Load(list, "<list><playlist>" + film + film + "</playlist>" + owner + film + "</list>"), S_OK);
    const struct {
        double offset, time;
        int index;
    } cases[] = {{9, 1, 2}, {7, 3, 1}, {3, 3, 0}};
    for (const auto& c : cases) {
        int32_t index = -1;
        double time = 0;
        EXPECT_EQ(list.file->FilePosSet(c.offset, 0), S_OK);
        EXPECT_EQ(list.playlist->PlaylistPosGet(&index, nullptr, &time, nullptr), S_OK);
        EXPECT_EQ(index, c.index) << c.offset;
        EXPECT_NEAR(time, c.time, 0.001) << c.offset;
    }
}
