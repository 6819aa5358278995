// One list that plays another running one by its name.
#include "tests/playlist/ListTools.h"

using namespace nolvaret;

// Pulled by default, pushed with "rate_control".
TEST(PlaylistRelay, GoesOnThroughTheItemsOfTheOtherList) {
    for (std::string_view params : {"duration=1", "duration=1 rate_control=1"}) {
        SCOPED_TRACE(params);
        TestList cam, list;
        cam.Set("rate_control", "3");
        cam.object->ObjectNameSet(u"relayed");
        cam.Add("colorbars-pal", "duration=0.3");
        cam.Add("blue", "duration=0.3");
        ASSERT_EQ(cam.Start(), S_OK);

        list.Set("loop", "false");
        list.Add("red", "duration=0.2");
        list.Add("nr://relayed", std::string(params));
        double end = 0;
        list.Watch([&](IZFrame* frame) {
            Z_TIME time{};
            frame->FrameTimeGet(&time);
            if (list.State() > eZS_Stopped) end = ToSeconds(time.rtEndTime);
        });
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForEvent("EOL");
        EXPECT_NEAR(end, 1.2, 0.05);
    }
}
