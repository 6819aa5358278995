// The command "cg".
#include <gtest/gtest.h>

#include "tests/fileobject/CgRecorder.h"
#include "tests/fileobject/FileTools.h"

using namespace nolvaret;

TEST(CgCommand, BecomesCallsOfTheFirstGenerator) {
    TestFile file;
    // A relative path in "load" is taken from the folder of the clip, so the expected calls need
    // it.
    const std::string clip = MakeClip({.frames = 50}), folder = clip.substr(0, clip.rfind('/'));
    ASSERT_EQ(file.Load(clip), S_OK);
    EXPECT_EQ(file.object->ObjectCommandExecute(u"cg", u"display=Logo", nullptr, nullptr), S_OK);    // there is none

    const auto engine = CgRecorder::Make(), second = CgRecorder::Make();
    // Only this name is a composition. "display" therefore plays Credits but sets the timing of
    // Logo, which is an item.
    engine->compositions = {"Credits"};
    for (const auto& plugin : {engine, second}) file.object.As<IZPlugins>()->PluginsAdd(plugin->AsPlugin());
    // The ramp serves both ways: 1 with a show time of 9 becomes Play 1, 9, 1. Hiding turns it
    // negative, and without a ramp it is -0.0001, as a plain 0 would lose the sign. Set counts in
    // milliseconds, so 0.5 becomes 500, and only the first of two calls gets it. A time-in of 5
    // starts the timeline at -5.
    const struct {
        const char* param;
        Calls want;
    } cases[] = {
        {"display", {}},
        {"other=1", {}},
        {"load=news.cg clear=1 display=Logo",
         {"Load(" + folder + "/news.cg, 1,  load='0' clear='1' display='Logo')",
          "Timing(Logo, 1, null, 0, 0, 0, 0, 0)"}},
        {"display=Logo cg-show=false set=Name text=x", {"Timing(Logo, 1, null, 0, 0, 0, 0, -1)"}},
        {"display=Logo cg-show=true param=p cg-time-in=1 cg-time-ramp=2 cg-time-show=3",
         {"Timing(Logo, 1, p, 1, 2, 3, 2, 1)"}},
        {"display=Credits cg-time-ramp=1 cg-time-show=9", {"Play(Credits, null, 1, 9, 1)"}},
        {"display=Credits cg-show=false cg-time-ramp=1 cg-time-show=9 param=p", {"Play(Credits, p, -1, 0, 0)"}},
        {"display=Credits cg-show=false", {"Play(Credits, null, -0.0001, 0, 0)"}},
        {"display=Credits cg-time-in=2", {"Timing(Credits, 0, null, 2, 0, 0, 0, 0)"}},
        {"set=Name param=p text=Ann cg-time-ramp=0.5", {"Set(Name, null, p, 500)", "Set(Name, text, Ann, 0)"}},
        {"set=Name text=Ann cg-time-ramp=0.5", {"Set(Name, text, Ann, 500)"}},
        {"timeline-start=''", {}},
        {"timeline-start=Day cg-time-in=5 cg-time-cycle=60 stop-other=1", {"Timeline(Day, -5, 60, 1)"}},
        {"timeline-start=Day timeline-path='/day.cg'",
         {"Load(/day.cg, 0,  timeline-start='Day' timeline-path='/day.cg' load-items='false' "
          "load-compositions='false' load-schedule='true')",
          "Timeline(Day, 0, 0, 0)"}},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(file.object->ObjectCommandExecute(u"CG", BStr(c.param), nullptr, nullptr), S_OK);
        // Take also empties the record, so each case sees just its own calls.
        EXPECT_EQ(engine->Take(), c.want) << c.param;
    }
    // A plugin without ICgEngineTiming gets no call, and the second generator does not step in for
    // it. The command succeeds all the same.
    engine->hasTiming = false;
    EXPECT_EQ(file.object->ObjectCommandExecute(u"cg", u"load=news.cg", nullptr, nullptr), S_OK);
    EXPECT_EQ(engine->Take(), Calls());
    EXPECT_EQ(second->Take(), Calls());
}
