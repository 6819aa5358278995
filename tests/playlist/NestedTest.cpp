// A list that plays as one item of another.
#include "tests/playlist/ListTools.h"

using namespace nolvaret;

TEST(NestedPlaylist, PlaysAsOneItem) {
    TestList list;
    list.Set("loop", "false");
    const std::string clip = MakeClip({.frames = 50});
    list.Add(clip, "out=0.4");
    ComPtr<IZItem> nested = list.Add(clip, "playlist");
    EXPECT_EQ(nested.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(clip), u"in=1 out=1.4"), S_OK);
    list.Add(clip, "in=0.8 out=1.2");
    double duration = 0;
    list.playlist->PlaylistGetCount(nullptr, &duration);
    EXPECT_NEAR(duration, 0.4 + 2 + 0.4 + 0.4, 0.01);

    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("EOL");
    std::vector<int> numbers;
    for (auto& frame : list.record.Frames())
        if (frame.number >= 0) numbers.push_back(frame.number);
    std::vector<int> want;
    auto add = [&](int from, int to) {
        for (int i = from; i < to; ++i) want.push_back(i);
    };
    add(0, 10);
    add(0, 50);
    add(25, 35);
    add(20, 30);
    EXPECT_EQ(numbers, want);
}
