// An item that was faded out keeps its sound tracks, and a client's handles still steer them.
#include <mutex>

#include "tests/playlist/ListTools.h"

using namespace nolvaret;
using testing::Each;
using testing::ElementsAre;

TEST(TransitionTracks, GoOnWithTheItemAndTheirHandles) {
    TestList list;
    list.Set("loop", "true");
    list.Set("object::background", "");
    std::mutex lock;
    std::vector<std::vector<int16_t>> heard;    // the last sample of each channel
    list.Watch([&](IZFrame* frame) {
        Z_AV_PROPS format{};
        int32_t bytes = 0;
        uint8_t* sound = nullptr;
        frame->FrameAVPropsGet(&format);
        frame->FrameAudioGetBytes(&bytes, &sound);
        // Samples are interleaved 16-bit values, so the last nChannels values before the end hold
        // one sample of each channel.
        const auto* end = reinterpret_cast<const int16_t*>(sound + bytes);
        // The watcher and the test body both touch heard, so each takes the lock while the list
        // runs.
        std::lock_guard hold(lock);
        heard.emplace_back(end - format.audProps.nChannels, end);
    });
    // Each channel holds a constant level of 100*(ch+1) in 16-bit steps: 100, 200, 300 and 400.
    const std::string film = MakeClip({.name = "four.mov",
                                       .frames = 50,
                                       .channels = 4,
                                       .sound = "-af 'aeval=100*(ch+1)/32768:c=same' -c:a pcm_s16le"});
    std::vector<ComPtr<IZAudioTrack>> heardTracks, otherTracks;
    for (int i = 0; i < 2; ++i) {
        const ComPtr<IZItem> item = list.Add(film, "out=1.2");
        item.As<IZProps>()->PropsSet(u"transition_in::type", u"fade");
        item.As<IZProps>()->PropsSet(u"transition_in::time", u"0.4");
        const auto audio = item.As<IZAudio>();
        // The split puts levels 100 and 200 in track 0, and 300 and 400 in track 1. With track 1
        // disabled below, a frame should carry two channels, which is why the limits are 90 and
        // 190.
        ASSERT_EQ(audio->AudioSplitStringSet(u"2, 2"), S_OK);
        ASSERT_EQ(audio->AudioTrackGetByIndex(0, nullptr, heardTracks.emplace_back().Put()), S_OK);
        ASSERT_EQ(audio->AudioTrackGetByIndex(1, nullptr, otherTracks.emplace_back().Put()), S_OK);
        ASSERT_EQ(otherTracks.back()->TrackModeSet(eZAT_Disabled, 0, 0), S_OK);
    }
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForEvent("switch to", 6);
    {
        std::lock_guard hold(lock);
        for (const auto& channels : heard) ASSERT_EQ(channels.size(), 2u);    // the other track is never heard
        EXPECT_THAT(heard.back(), ElementsAre(testing::Gt(90), testing::Gt(190)));
    }
    // These handles were taken before the start, and the looping items have faded in and out
    // since, yet the calls must still succeed.
    for (const auto& track : otherTracks) EXPECT_EQ(track->TrackChannelsGet(nullptr, nullptr, nullptr), S_OK);
    for (const auto& track : heardTracks) EXPECT_EQ(track->TrackMuteSet(-1, true, 0), S_OK);
    // The higher count makes the list switch again after the mute, so the last frame shows that
    // the mute outlives a transition.
    list.record.WaitForEvent("switch to", 8);
    list.Close();
    EXPECT_THAT(heard.back(), Each(0));
}
