/*
 * Checks the properties that players share through one process-wide factory object, and the text
 * that an analytics report leaves with that object. A player's names that begin with the word
 * runtime end up in the factory's tree, so the test writes through a player and describes an
 * option straight in the factory. The fixture registers the factory's class, and the object makes
 * itself known through a static pointer, which is null until one has been made. The reports are
 * read back as the last text that was set.
 */
#include <gmock/gmock.h>
#include <nolvaret/BStr.h>
#include <nolvaret/Ids.h>

#include "framework/IZPropsImpl.h"
#include "framework/UsageRecords.h"
#include "platform/com/ClassTable.h"
#include "proptree/Schema.h"

namespace nolvaret {
namespace {

// What a frame factory does beside making frames: it keeps the properties and the named values of the process.
class Factory final : public ComObject<Factory, IZFFactory, IZFSideData, IZPropsImpl> {
public:
    using Exposes = Interfaces<IZFFactory, IZFSideData, IZFProps, IZProps>;
    inline static Factory* made = nullptr;
    Factory() { made = this; }

    HRESULT ZFFrameCreatePlain(int32_t, IZFFrame**) override { return E_NOTIMPL; }
    HRESULT ZFFrameCreateFromFile(const char16_t*, IZFFrame**, const char16_t*) override { return E_NOTIMPL; }
    HRESULT ZFFrameCreateFromMem(const Z_AV_PROPS*, const void*, int32_t, const void*, IZFFrame**,
                                 const char16_t*) override {
        return E_NOTIMPL;
    }
    HRESULT ZFFrameClone(IUnknown*, IZFFrame**, uint32_t, eZFCC) override { return E_NOTIMPL; }
    HRESULT ZFFrameMakeLocal(IUnknown*, IZFFrame**, int32_t) override { return E_NOTIMPL; }

    HRESULT ZFDataGetByIndex(int32_t, BSTR*, int32_t*, int64_t*) override { return E_NOTIMPL; }
    HRESULT ZFDataGet(const char16_t*, int32_t*, int64_t*) override { return E_NOTIMPL; }
    HRESULT ZFDataSet(const char16_t*, int32_t, int64_t) override { return E_NOTIMPL; }
    HRESULT ZFObjGetByIndex(int32_t, BSTR*, IUnknown**, int32_t) override { return E_NOTIMPL; }
    HRESULT ZFObjGet(const char16_t*, IUnknown**, int32_t) override { return E_NOTIMPL; }
    HRESULT ZFObjSet(const char16_t*, IUnknown*) override { return E_NOTIMPL; }
    HRESULT ZFStrGetByIndex(int32_t, BSTR*, BSTR*) override { return E_NOTIMPL; }
    HRESULT ZFStrGet(const char16_t*, BSTR*) override { return E_NOTIMPL; }
    // Holds only the last text, as "name: text", so a case has to take it before the next report
    // is made.
    HRESULT ZFStrSet(const char16_t* name, const char16_t* text) override {
        text_ = ToUtf8(name) + ": " + ToUtf8(text);
        return S_OK;
    }
    // Leaves an empty text behind, so a report that sets nothing shows as "" and not as the text
    // of the case before.
    std::string TakeText() { return std::exchange(text_, {}); }

private:
    std::string text_;
};

class Player final : public ComObject<Player, IZPropsImpl> {
public:
    using Exposes = Interfaces<IZProps>;
};

class Process : public testing::Test {
protected:
    Process() {
        // The constructor of Factory sets made, so once an object exists later fixtures don't
        // register the class again.
        if (!Factory::made) RegisterClasses({{CLSID_ZFFactory, CreateObject<Factory>}});
    }
};

TEST_F(Process, KeepsTheRuntimeProperties) {
    auto player = MakeObject<Player>();
    auto get = [&](const char16_t* name) {
        BStr value;
        player->PropsGet(name, value.Put());
        return value.Utf8();
    };
    // Written with a capital and read without one: the leading word is matched in either case.
    EXPECT_EQ(player->PropsSet(u"Runtime::mode::a", u"1"), S_OK);
    EXPECT_EQ(get(u"runtime::mode::a"), "1");
    EXPECT_EQ(get(u"runtime"), "");    // this word alone is read here
    // A write to the word alone is taken as a list of attributes, so "b=2" becomes the attribute
    // b, which is then read as runtime::b.
    EXPECT_EQ(player->PropsSet(u"runtime", u"b=2"), S_OK);
    EXPECT_EQ(get(u"runtime::b"), "2");
    int32_t count = 0;
    EXPECT_EQ(player->PropsGetCount(u"runtime::mode", &count), S_OK);
    EXPECT_EQ(count, 1);
    // The option is described as plain b in the factory's tree and counted by the player as
    // runtime::b, which shows that the first word is cut off on the way.
    DescribeOption(Factory::made->Tree().GetPropsNode(), "b", {"1", "2", "3"});
    EXPECT_EQ(player->PropsOptionGetCount(u"runtime::b", &count), S_OK);
    EXPECT_EQ(count, 3);
    EXPECT_EQ(player->PropsOptionSetByIndex(u"runtime::b", 9), S_FALSE);    // a failure there
}

TEST_F(Process, NamesTheLastThingThatWasUsed) {
    // The detail is joined to the action with "_" after its other characters are dropped: ".mp4"
    // gives addfile_mp4, and "my file_1" loses both blank and underscore and gives
    // addfile_myfile1. An empty detail adds no "_", and an empty category leaves its attribute
    // out.
    struct {
        const char *action, *detail, *category, *want;
    } cases[] = {{"addfile", ".mp4", "Feature", "action='addfile_mp4' category='Feature' "},
                 {"addfile", "my file_1", "", "action='addfile_myfile1' "},
                 {"openfailed", "", "Feature", "action='openfailed' category='Feature' "}};
    for (auto& c : cases) {
        EXPECT_EQ(ReportAnalyticsEvent(c.action, c.detail, c.category), S_OK);
        EXPECT_EQ(Factory::made->TakeText(), std::string("__BC_ANALYTICS_EVENT__: ") + c.want);
    }
    EXPECT_EQ(GetCounterPrefix("zfile"), "zfile");    // the tests are no module
    EXPECT_EQ(GetCounterPrefix("other"), "zfile");
}

}    // namespace
}    // namespace nolvaret
