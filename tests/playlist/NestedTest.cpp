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

TEST(NestedPlaylist, GoesFromOneListToAnother) {
    ComPtr<IZPlaylist> nested = MakeObject<CCoZPlaylist>();
    ASSERT_EQ(nested->PlaylistAdd(nullptr, u"red", u"out=0.4"), S_OK);
    TestList first, second;
    ComPtr<IZItem> old, once;
    ASSERT_EQ(first.playlist->PlaylistAdd(nested.Get(), nullptr, nullptr, nullptr, old.Put()), S_OK);
    ASSERT_EQ(first.playlist->PlaylistRemove(old.Get()), S_OK);

    ASSERT_EQ(second.playlist->PlaylistAdd(nested.Get(), nullptr), S_OK);
    ASSERT_EQ(second.playlist->PlaylistAdd(nested.Get(), nullptr, nullptr, nullptr, once.Put()), S_OK);
    ASSERT_EQ(nested->PlaylistAdd(nullptr, u"green", u"out=0.6"), S_OK);
    int32_t index = -1;
    EXPECT_EQ(second.playlist->PlaylistGetByOffset(1.5, &index, nullptr, nullptr, nullptr), S_OK);    // it was told
    EXPECT_EQ(index, 1);

    // Nobody who has let go of the nested list takes it off air.
    EXPECT_EQ(second.playlist->PlaylistRemove(once.Get()), S_OK);
    once = old = nullptr;
    ASSERT_EQ(second.Start(), S_OK);
    second.record.WaitForEvent("EOF", 3);
}
