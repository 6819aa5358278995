/*
 * Plays frames through a TrackOwner, the list that cuts the channels of the input into tracks, and
 * compares what comes out with one number per channel. Counting frames hold 1, 2, 3 and so on, so
 * an output of 51 tells which channels were added and with what gain (1 + 10 * 5); frames of full
 * scale show the gain itself. Tracks go and come back with the channels of the input, and several
 * tests therefore change the list, save it, load it into a second owner and hold both to the same
 * expectation.
 */
#include <gmock/gmock.h>

#include <cmath>
#include <functional>
#include <random>
#include <thread>

#include "proptree/XmlReader.h"
#include "proptree/XmlWriter.h"
#include "tests/audio/SoundTools.h"

namespace nolvaret {
namespace {

using testing::ElementsAre;

// The split belongs to the client and outlasts the input: with "2, 2, 2" a stereo input shows one
// track, and one of six channels shows three.
ComPtr<TrackOwner> Owner(int channels, const char16_t* split = nullptr) {
    ComPtr<TrackOwner> owner = MakeObject<TrackOwner>();
    owner->SetInputProps({channels, 48000, 16, 0});
    if (split) owner->AudioSplitStringSet(split);
    return owner;
}

// A source of -1 takes the channels from the whole input, another number from that track; null for
// the channels takes those that the source has.
ComPtr<IZAudioTrack> AddVirtual(TrackOwner& owner, int32_t source, const char16_t* channels, eZAudioTrackMode mode) {
    ComPtr<IZAudioTrack> track;
    EXPECT_EQ(owner.AudioTrackAdd(source, channels, u"extra", track.Put()), S_OK);
    track->TrackModeSet(mode, 0, 0);
    return track;
}

int TrackCount(TrackOwner& owner) {
    int32_t count = -1;
    owner.AudioTracksGetCount(&count);
    return count;
}

ComPtr<IZFFrame_I> FullScale(int channels) {
    const std::vector<float> ones(size_t(kFrameSamples * channels), 1);
    return FrameOfSound({channels, 48000, -32, 0}, ones.data());
}

XMLParse::XMLNodePtr Document(const std::string& audio) {
    XMLParse::XMLNodePtr document = XMLParse::CreateNode("file");
    EXPECT_EQ(ParseText(document, "<file>" + audio + "</file>"), S_OK);
    return document;
}

TEST(Tracks, UntouchedSoundKeepsEveryBit) {
    std::mt19937 random(1);
    for (int32_t bits : {16, 20, 24, 32, -32})
        for (int32_t channels : {1, 2, 7, 32}) {
            const Z_AUD_PROPS format{channels, 48000, bits, 0};
            std::vector<uint8_t> noise(size_t(AudioPropsSamplesToBytes(&format, kFrameSamples)));
            // Random bytes make NaNs and values beyond 1 in the float format. Therefore bytes are
            // compared, and clipping or converting on the way would show.
            for (uint8_t& byte : noise) byte = uint8_t(random());
            const ComPtr<IZFFrame_I> out = MakeObject<TrackOwner>()->Play(FrameOfSound(format, noise.data()));
            EXPECT_TRUE(SoundOf<uint8_t>(out) == noise) << bits << " bits, " << channels << " channels";
            // A set bit marks the last channel of a track: one track of 7 channels gives 1 << 6,
            // and three stereo tracks give 0x2A, the bits 1, 3 and 5.
            EXPECT_EQ(uint32_t(PropsOfFrame(out).audProps.nTrackSplitBits), 1u << (channels - 1));
        }
}

// Also of a film that has left its item, and fades out while a client changes the item's tracks.
TEST(Tracks, DecideWhichChannelsLeave) {
    auto mode = [](TrackOwner& owner, int number, eZAudioTrackMode value, int to = 0, double db = 0) {
        EXPECT_EQ(owner.Track(number)->TrackModeSet(value, to, db), S_OK);
    };
    // A gain of 20 dB multiplies by 10, so adding the third track to the first gives 1 + 50 and 2
    // + 60. Folding to two channels sends the third and fourth to both sides: six channels become
    // 1 + 3 + 4 + 5 = 13 and 2 + 3 + 4 + 6 = 15. Of the counts "0, 1, -3, 2, 40, 1" zero and the
    // negative one are passed over and 40 shrinks to the three channels left, which makes tracks
    // of 1, 2 and 3 channels and the bits 0x25.
    const struct {
        const char* name;
        // An exclusive track silences the others, and of two the last one wins; one without
        // channels does not count. A target that does not exist takes nothing, and a place outside
        // the list becomes its nearest end.
        std::function<void(TrackOwner&)> change;
        std::vector<int> channels;
        int32_t split;
    } cases[] = {
        {"as split", [](auto&) {}, {1, 2, 3, 4, 5, 6}, 0x2A},
        {"disabled", [&](auto& o) { mode(o, 1, eZAT_Disabled); }, {1, 2, 5, 6}, 0xA},
        {"the last exclusive one", [&](auto& o) { mode(o, 0, eZAT_Exclusive), mode(o, 2, eZAT_Exclusive); }, {5, 6}, 2},
        {"all in one", [&](auto& o) { mode(o, 1, eZAT_Mix_Exclusive); }, {9, 12}, 2},
        {"added", [&](auto& o) { mode(o, 2, eZAT_Enabled_AddTo, 0, 20); }, {51, 62, 3, 4, 5, 6}, 0x2A},
        {"only added", [&](auto& o) { mode(o, 0, eZAT_Disabled_AddTo, 2); }, {3, 4, 6, 8}, 0xA},
        {"four in two", [&](auto& o) { o.AudioSplitStringSet(u"2, 4"), mode(o, 0, eZAT_Mix_Exclusive); }, {15, 17}, 2},
        {"four added to two",
         [&](auto& o) { o.AudioSplitStringSet(u"2, 4"), mode(o, 1, eZAT_Disabled_AddTo, 0); },
         {15, 17},
         2},
        {"added to itself", [&](auto& o) { mode(o, 0, eZAT_Enabled_AddTo, 0); }, {2, 4, 3, 4, 5, 6}, 0x2A},
        {"added to none", [&](auto& o) { mode(o, 0, eZAT_Disabled_AddTo, 3); }, {3, 4, 5, 6}, 0xA},
        {"added one through the other",
         [&](auto& o) { mode(o, 2, eZAT_Disabled_AddTo, 1), mode(o, 1, eZAT_Disabled_AddTo, 0); },
         {9, 12},
         2},
        {"to the front", [](auto& o) { o.Track(2)->TrackOrderSet(-5); }, {5, 6, 1, 2, 3, 4}, 0x2A},
        {"in front of the last", [](auto& o) { o.Track(0)->TrackOrderSet(2); }, {3, 4, 1, 2, 5, 6}, 0x2A},
        {"beyond the end", [](auto& o) { o.Track(0)->TrackOrderSet(3); }, {3, 4, 1, 2, 5, 6}, 0x2A},
        {"sides swapped", [](auto& o) { o.Track(1)->TrackChannelOrderSet(0, 0, 1); }, {1, 2, 4, 3, 5, 6}, 0x2A},
        {"mono tracks", [](auto& o) { o.AudioChannelsPerTrackSet(1); }, {3, 7, 11}, 7},
        {"six into two", [](auto& o) { o.AudioSplitStringSet(u"6"), o.Track(0)->TrackChannelsSet(2); }, {13, 15}, 2},
        {"odd counts", [](auto& o) { o.AudioSplitStringSet(u"0, 1, -3, 2, 40, 1"); }, {1, 2, 3, 4, 5, 6}, 0x25},
        {"an exclusive one without channels",
         [&](auto& o) { o.AudioTracksSetCount(5), mode(o, 4, eZAT_Exclusive); },
         {1, 2, 3, 4, 5, 6},
         0x2A},
        {"empty tracks", [](auto& o) { o.AudioTracksSetCount(5); }, {1, 2, 3, 4, 5, 6}, 0x2A},
        {"virtual", [](auto& o) { AddVirtual(o, 1, u"1, 0, 9, -7", eZAT_Exclusive); }, {4, 3, 0, 0}, 8},
        {"the exclusive one has left",
         [](auto& o) { o.AudioTrackRemove(AddVirtual(o, -1, nullptr, eZAT_Exclusive).Get()); },
         {1, 2, 3, 4, 5, 6},
         0x2A},
        {"nothing", [&](auto& o) { o.AudioSplitStringSet(u"6"), mode(o, 0, eZAT_Disabled); }, {}, 0},
    };
    for (const auto& c : cases)
        for (const bool fadesOut : {false, true}) {
            SCOPED_TRACE(c.name + std::string(fadesOut ? ", fades out" : ""));
            const ComPtr<TrackOwner> owner = Owner(6, u"2, 2, 2"), successor = MakeObject<TrackOwner>();
            // The successor takes the tracks over and the change is made through it, while Play is
            // still called on the old owner, which must follow.
            if (fadesOut) successor->TakeTracksOf(*owner.Get());
            c.change(fadesOut ? *successor.Get() : *owner.Get());
            const ComPtr<IZFFrame_I> in = CountingFrame(6), out = owner->Play(in);
            EXPECT_EQ(ChannelsOf(out), c.channels);
            EXPECT_EQ(PropsOfFrame(out).audProps.nTrackSplitBits, c.split);
            EXPECT_EQ(SoundOf<int16_t>(out).size(), c.channels.size() * kFrameSamples);
            EXPECT_THAT(ChannelsOf(in), ElementsAre(1, 2, 3, 4, 5, 6));    // it may come again
        }
}

TEST(Tracks, ComeBackAsTheyWereWhenTheInputLackedThem) {
    using Change = std::function<void(IZAudioTrack&)>;
    // The mute asks for a ramp of five seconds, yet silence is expected in the first frame after
    // the channels are back: a ramp is not resumed after an absence.
    const Change none = [](auto&) {}, mute = [](auto& track) { track.TrackMuteSet(-1, true, 5); };
    const struct {
        const char* name;
        Change before, meanwhile;
        std::vector<int> channels;
    } cases[] = {
        {"muted", mute, none, {1, 2, 0, 0, 5, 6}},
        {"muted meanwhile", none, mute, {1, 2, 0, 0, 5, 6}},
        {"louder", [](auto& track) { track.TrackGainSet(0, 20, 0); }, none, {1, 2, 30, 4, 5, 6}},
        {"disabled", [](auto& track) { track.TrackModeSet(eZAT_Disabled, 0, 0); }, none, {1, 2, 5, 6}},
        {"exclusive", [](auto& track) { track.TrackModeSet(eZAT_Exclusive, 0, 0); }, none, {3, 4}},
        {"in front", [](auto& track) { track.TrackOrderSet(0); }, none, {3, 4, 1, 2, 5, 6}},
        {"folded", [](auto& track) { track.TrackChannelsSet(1); }, none, {1, 2, 7, 5, 6}},
    };
    for (const auto& c : cases)
        for (int channels : {0, 2}) {
            const ComPtr<TrackOwner> owner = Owner(6, u"2, 2, 2"), loaded = MakeObject<TrackOwner>();
            const ComPtr<IZAudioTrack> track = owner->Track(1);
            c.before(*track.Get());
            owner->SetInputProps({channels, 48000, 16, 0});
            EXPECT_EQ(TrackCount(*owner), channels / 2);
            // The mode cannot be set on a track that is off the list, whereas the mute in
            // meanwhile is kept by the track itself.
            EXPECT_EQ(track->TrackModeSet(eZAT_Enabled, 0, 0), E_NOINTERFACE);
            c.meanwhile(*track.Get());
            // The snapshot is taken while the track is away and restored after it is back, so it
            // has to carry the absent track too.
            const std::shared_ptr<const KeptTracks> kept = owner->KeepTracks();
            owner->SetInputProps({6, 48000, 16, 0});
            owner->RestoreTracks(*kept);

            const XMLParse::XMLNodePtr document = Document("");
            owner->SaveAudioSettings(document);
            loaded->LoadAudioSettings(document);
            loaded->SetInputProps({6, 48000, 16, 0});
            for (const auto& heard : {owner, loaded})
                EXPECT_EQ(ChannelsOf(heard->Play(CountingFrame(6))), c.channels) << c.name << ", " << channels;
            // Clients may hold on to the pointer, so the returning track must be the same object.
            // Its number is 1 even where its order has become 0.
            EXPECT_EQ(owner->Track(1), track);
        }

    const ComPtr<TrackOwner> owner = Owner(6, u"2, 4");
    const ComPtr<IZAudioTrack> track = owner->Track(1);
    track->TrackMuteSet(-1, true, 0);
    owner->AudioSplitStringSet(u"6");    // the client has taken it away
    // A track lost to the input waits for its channels, but one lost to the client's split is
    // gone: the same split now makes a new track without the mute, and the old pointer stays off
    // the list.
    owner->AudioSplitStringSet(u"2, 4");
    EXPECT_THAT(ChannelsOf(owner->Play(CountingFrame(6))), ElementsAre(1, 2, 3, 4, 5, 6));
    EXPECT_EQ(track->TrackModeSet(eZAT_Enabled, 0, 0), E_NOINTERFACE);
}

TEST(Tracks, WhatIsSetForAllHoldsForThoseThatComeLater) {
    const struct {
        const char* name;
        // Both calls take a track, a channel, the value and the seconds of a ramp, and -1 stands
        // for all tracks or all channels. Track 1 may be named while the list holds just track 0.
        std::function<void(TrackOwner&)> change;
        std::vector<int> channels;
    } cases[] = {
        {"muted", [](auto& o) { o.TracksMuteSet_I(-1, -1, true, 0); }, {0, 0, 0, 0, 0, 0}},
        {"only one side", [](auto& o) { o.TracksMuteSet_I(-1, 1, true, 0); }, {1, 0, 3, 0, 5, 0}},
        {"louder", [](auto& o) { o.TracksGainSet_I(-1, -1, 20, 0); }, {10, 20, 30, 40, 50, 60}},
        {"as before",
         [](auto& o) { o.TracksMuteSet_I(-1, -1, true, 0), o.TracksMuteSet_I(-1, -1, false, 0); },
         {1, 2, 3, 4, 5, 6}},
        {"but one",
         [](auto& o) { o.TracksMuteSet_I(-1, -1, true, 0), o.Track(0)->TrackMuteSet(-1, false, 0); },
         {1, 2, 0, 0, 0, 0}},
        {"only one that comes later",
         [](auto& o) { o.TracksMuteSet_I(1, 0, true, 0), o.TracksGainSet_I(1, -1, 20, 0); },
         {1, 2, 0, 40, 5, 6}},
        {"one that was set by itself",
         [](auto& o) {
             o.SetInputProps({4, 48000, 16, 0});
             o.Track(1)->TrackMuteSet(-1, true, 0);
             o.SetInputProps({2, 48000, 16, 0});
             // A gain for all leaves the absent track's own mute alone, hence 0 and not 30.
             o.TracksGainSet_I(-1, -1, 20, 0);
         },
         {10, 20, 0, 0, 50, 60}},
        {"one that is away",
         [](auto& o) {
             o.SetInputProps({4, 48000, 16, 0});
             o.Track(1)->TrackMuteSet(-1, true, 0);
             o.SetInputProps({2, 48000, 16, 0});
             // The unmute for all does reach the absent track, although its mute was set on the
             // track itself.
             o.TracksMuteSet_I(-1, -1, false, 0);
         },
         {1, 2, 3, 4, 5, 6}},
    };
    for (const auto& c : cases) {
        // With two channels of input, two of the three tracks of the split are not there yet when
        // the change is made. They appear with the first frame of six channels.
        const ComPtr<TrackOwner> owner = Owner(2, u"2, 2, 2"), loaded = MakeObject<TrackOwner>();
        c.change(*owner.Get());
        const XMLParse::XMLNodePtr document = Document("");
        owner->SaveAudioSettings(document);
        loaded->LoadAudioSettings(document);
        for (const auto& heard : {owner, loaded}) {
            EXPECT_EQ(ChannelsOf(heard->Play(CountingFrame(6))), c.channels) << c.name;
            // This track is made after the change and reads channels 4 and 5, as the third track
            // does. It must sound the same, which it does if it takes over what was set for all.
            AddVirtual(*heard.Get(), -1, u"4, 5", eZAT_Exclusive);
            EXPECT_THAT(ChannelsOf(heard->Play(CountingFrame(6))), ElementsAre(c.channels[4], c.channels[5])) << c.name;
        }
    }
}

// The first track is added to A, of two that the client has made.
TEST(Tracks, StayAddedToTheSameOne) {
    const struct {
        const char* name;
        std::function<void(TrackOwner&, IZAudioTrack* a, IZAudioTrack* b)> change;
        int32_t input;
        std::vector<int> channels;
        // A target is given as a place in the order, not as the number of a track: moving B to the
        // front pushes A from 3 to 4. It reads -1 once A is gone.
        int32_t target;
    } cases[] = {
        {"as they are", [](auto&, auto, auto) {}, 6, {1, 2, 3, 4, 5, 6, 1, 2, 0, 0}, 3},
        {"fewer tracks", [](auto&, auto, auto) {}, 4, {1, 2, 3, 4, 1, 2, 0, 0}, 2},
        {"a single one", [](auto&, auto, auto) {}, 2, {1, 2, 1, 2, 0, 0}, 1},
        {"another order", [](auto&, auto, auto b) { b->TrackOrderSet(0); }, 6, {0, 0, 1, 2, 3, 4, 5, 6, 1, 2}, 4},
        {"A in front", [](auto&, auto a, auto) { a->TrackOrderSet(0); }, 2, {1, 2, 1, 2, 0, 0}, 0},
        {"a smaller split", [](auto& o, auto, auto) { o.AudioSplitStringSet(u"6"); }, 2, {1, 2, 1, 2, 0, 0}, 1},
        {"without A", [](auto& o, auto a, auto) { o.AudioTrackRemove(a); }, 6, {1, 2, 3, 4, 5, 6, 0, 0}, -1},
        {"set anew",
         [](auto& o, auto, auto) {
             int32_t target = 0;
             o.SetInputProps({2, 48000, 16, 0});
             o.Track(0)->TrackModeGet(nullptr, &target, nullptr);
             // With two channels the target reads 1. Setting that again must bind to A itself,
             // because place 1 belongs to the second track of the input once six channels are
             // back.
             o.Track(0)->TrackModeSet(eZAT_Enabled_AddTo, target, 0);
         },
         6,
         {1, 2, 3, 4, 5, 6, 1, 2, 0, 0},
         3},
    };
    for (const auto& c : cases) {
        const ComPtr<TrackOwner> owner = Owner(6, u"2, 2, 2"), loaded = MakeObject<TrackOwner>();
        // Channel 9 lies beyond the input, so A and B are silent by themselves, and a 1, 2 in the
        // place of A comes from the first track.
        const auto a = AddVirtual(*owner.Get(), -1, u"9, 9", eZAT_Enabled);
        const auto b = AddVirtual(*owner.Get(), -1, u"9, 9", eZAT_Enabled);
        owner->Track(0)->TrackModeSet(eZAT_Enabled_AddTo, 3, 0);
        c.change(*owner.Get(), a.Get(), b.Get());
        owner->SetInputProps({c.input, 48000, 16, 0});
        const std::shared_ptr<const KeptTracks> kept = owner->KeepTracks();
        owner->AudioTrackRemove(a.Get());
        // Brings A back after its removal, and the first track has to be bound to it again. In the
        // case without A the snapshot holds none, and the target stays lost.
        owner->RestoreTracks(*kept);
        const XMLParse::XMLNodePtr document = Document("");
        owner->SaveAudioSettings(document);
        loaded->LoadAudioSettings(document);
        for (const auto& heard : {owner, loaded}) {
            int32_t target = -2;
            EXPECT_EQ(ChannelsOf(heard->Play(CountingFrame(c.input))), c.channels) << c.name;
            heard->Track(0)->TrackModeGet(nullptr, &target, nullptr);
            EXPECT_EQ(target, c.target) << c.name;
        }
    }
}

// A mono film plays when the list is saved.
TEST(Tracks, KeepTheOrderAndTheMutesOfChannelsThatTheInputLacks) {
    const ComPtr<TrackOwner> owner = Owner(3), loaded = MakeObject<TrackOwner>();
    // The second argument is a channel and the third the place it moves to: 1, 2, 3 becomes 2, 1,
    // 3.
    owner->Track(0)->TrackChannelOrderSet(0, 0, 1);
    owner->Track(0)->TrackMuteSet(2, true, 0);
    owner->Play(CountingFrame(1));
    const XMLParse::XMLNodePtr document = Document("");
    owner->SaveAudioSettings(document);
    loaded->LoadAudioSettings(document);
    for (const auto& heard : {owner, loaded}) {
        EXPECT_THAT(ChannelsOf(heard->Play(CountingFrame(1))), ElementsAre(1));
        EXPECT_THAT(ChannelsOf(heard->Play(CountingFrame(3))), ElementsAre(2, 1, 0));
        EXPECT_EQ(heard->Track(0)->TrackChannelOrderSet(0, 2, 0), S_OK);
        EXPECT_THAT(ChannelsOf(heard->Play(CountingFrame(2))), ElementsAre(2, 1));
        EXPECT_EQ(heard->Track(0)->TrackChannelOrderSet(0, 0, 0), S_OK);
        // The third channel was absent during the last change and kept its place 0, so the full
        // order is 3, 1, 2. The mute belongs to the third place, not to the third channel, and so
        // falls on the 2.
        EXPECT_THAT(ChannelsOf(heard->Play(CountingFrame(3))), ElementsAre(3, 1, 0));
    }
}

TEST(Tracks, StayWithinThirtyTwoChannels) {
    const ComPtr<TrackOwner> full = Owner(32, u"2,2,2,2,2,2,2,2,2,2,2,2,2,2,2,2");
    // The 16 stereo tracks use up the 32 channels. This copy of the first track joins the list but
    // adds nothing to the frame until a narrower input makes room.
    const ComPtr<IZAudioTrack> tooMuch = AddVirtual(*full.Get(), 0, nullptr, eZAT_Enabled);
    EXPECT_EQ(PropsOfFrame(full->Play(CountingFrame(32))).audProps.nChannels, 32);
    EXPECT_THAT(ChannelsOf(full->Play(CountingFrame(2))), ElementsAre(1, 2, 1, 2));    // now there is room for it
    full->Play(CountingFrame(32));
    tooMuch->TrackModeSet(eZAT_Disabled, 0, 0);
    EXPECT_EQ(full->AudioTrackAdd(-1, u"0, 1", nullptr, nullptr), AUDIO_E_NO_ROOM);
    EXPECT_EQ(full->Track(0)->TrackChannelsSet(5), AUDIO_E_NO_ROOM);
    // 16 tracks of 3 channels would need 48, so that call is refused and the width before it
    // stays; -1 returns to the width that the tracks have by themselves.
    for (auto [perTrack, answer, channels] :
         {std::tuple(2, S_OK, 32), {3, AUDIO_E_TOO_MANY_TRACKS, 32}, {1, S_OK, 16}, {-1, S_OK, 32}}) {
        EXPECT_EQ(full->AudioChannelsPerTrackSet(perTrack), answer);
        EXPECT_EQ(PropsOfFrame(full->Play(CountingFrame(32))).audProps.nChannels, channels);
    }
    full->AudioChannelsPerTrackSet(2);
    EXPECT_EQ(full->Track(0)->TrackChannelsSet(1), AUDIO_E_CHANNELS_FIXED);

    const ComPtr<TrackOwner> owner = Owner(8);
    owner->Track(0)->TrackModeSet(eZAT_Disabled, 0, 0);
    EXPECT_EQ(owner->Track(0)->TrackChannelsSet(40), AUDIO_E_NO_ROOM);
    // A check that adds this wish to other widths before it compares would overflow and let it
    // pass.
    EXPECT_EQ(owner->Track(0)->TrackChannelsSet(INT32_MAX), AUDIO_E_NO_ROOM);
    EXPECT_EQ(owner->AudioChannelsPerTrackSet(33), AUDIO_E_TOO_MANY_TRACKS);
    EXPECT_EQ(owner->AudioTracksSetCount(257), E_INVALIDARG);
    EXPECT_EQ(owner->AudioTracksSetCount(-1), S_OK);
    EXPECT_EQ(TrackCount(*owner.Get()), 1);
}

TEST(Tracks, VirtualOnesAreNumberedAfterThoseOfTheInput) {
    const ComPtr<TrackOwner> owner = Owner(4);
    const auto first = AddVirtual(*owner.Get(), 0, u"1", eZAT_Enabled);
    const auto second = AddVirtual(*owner.Get(), -1, u"3", eZAT_Enabled);
    EXPECT_EQ(owner->AudioTrackAdd(1, nullptr, nullptr, nullptr), E_INVALIDARG);
    EXPECT_EQ(owner->AudioTrackAdd(7, nullptr, nullptr, nullptr), Z_E_INDEX);
    EXPECT_EQ(owner->AudioTrackRemove(owner->Track(0).Get()), AUDIO_E_NOT_VIRTUAL);
    EXPECT_EQ(owner->AudioTrackRemove(nullptr), Z_E_NO_ENTRY);
    EXPECT_EQ(owner->AudioTrackRemove(first.Get()), S_OK);
    EXPECT_EQ(owner->AudioTrackRemove(first.Get()), Z_E_NO_ENTRY);

    const auto third = AddVirtual(*owner.Get(), 0, u"0", eZAT_Enabled);
    // The newer track takes number 1, ahead of second. Both move up by one when the split makes
    // another track of the input.
    EXPECT_EQ(owner->Track(1), third);
    owner->AudioSplitStringSet(u"2, 2");
    EXPECT_EQ(owner->Track(2), third);
    EXPECT_EQ(owner->Track(3), second);
    // The sound follows the order and not the numbers: second (4) comes before third (1), and the
    // new track of the input (3, 4) is at the end.
    EXPECT_THAT(ChannelsOf(owner->Play(CountingFrame(4))), ElementsAre(1, 2, 4, 1, 3, 4));

    BStr channels;
    int32_t source = 0;
    EXPECT_EQ(second->TrackIsVirtual(nullptr, &source, channels.Put()), S_OK);
    EXPECT_EQ(source, -1);
    EXPECT_EQ(channels.Utf8(), "3");
    EXPECT_EQ(owner->Track(0)->TrackIsVirtual(nullptr, nullptr, nullptr), S_FALSE);
}

// Also those that were made before the list had any sound.
TEST(Tracks, VirtualOnesFollowTheirSource) {
    const struct {
        int32_t source;
        const char16_t* channels;
        // Expected with the splits "2", "2, 2" and "4, 2". Without a channel list a virtual track
        // has the width of its source: from the first track it gets two channels, or four in the
        // wide split.
        std::vector<int> ofOneTrack, ofTwo, ofWide;
    } cases[] = {
        {-1, nullptr, {1, 2}, {1, 2, 3, 4}, {1, 2, 3, 4, 5, 6}},
        {-1, u"1", {2}, {2}, {2}},
        {0, nullptr, {1, 2}, {1, 2}, {1, 2, 3, 4}},
        {1, u"1, 0", {1, 2}, {4, 3}, {6, 5}},    // without its source the others are heard
    };
    for (const auto& c : cases) {
        const ComPtr<TrackOwner> owner = MakeObject<TrackOwner>();
        owner->AudioTracksSetCount(2);
        AddVirtual(*owner.Get(), c.source, c.channels, eZAT_Exclusive);
        auto play = [&](int channels, const char16_t* split) {
            owner->AudioSplitStringSet(split);
            return ChannelsOf(owner->Play(CountingFrame(channels)));
        };
        // The second round starts after a split without track 1, so a source that was missing must
        // be found again.
        for (int i = 0; i < 2; ++i) {
            EXPECT_EQ(play(4, u"2, 2"), c.ofTwo);
            EXPECT_EQ(play(6, u"4, 2"), c.ofWide);
            EXPECT_EQ(play(2, u"2"), c.ofOneTrack);
        }
    }
}

TEST(Tracks, FollowTheInputAgainWithoutASplitOfTheClient) {
    const ComPtr<TrackOwner> owner = MakeObject<TrackOwner>();
    owner->SetInputProps({6, 48000, 16, 0x2A});
    // The client's split outranks the bits of the input: "4, 2" makes two tracks although 0x2A
    // marks three.
    for (const auto& [split, tracks] : {std::pair(u"4, 2", 2), {u"", 3}}) {
        owner->AudioSplitStringSet(split);
        EXPECT_EQ(TrackCount(*owner.Get()), tracks);
    }
    owner->SetInputProps({6, 48000, 16, 0});
    EXPECT_EQ(TrackCount(*owner.Get()), 1);
}

TEST(Tracks, ARampIsOneStraightLineAlsoWhenFramesComeAgain) {
    const ComPtr<TrackOwner> owner = Owner(1);
    owner->Track(0)->TrackGainSet(0, -20, 1.0);
    int sample = 0;
    for (int frame = 0; frame < 27; ++frame) {
        // Each fifth frame is first played and rewound. The rewind has to put the ramp back to
        // where the frame began, or the next play would be a frame ahead.
        if (frame % 5 == 0) owner->Play(FullScale(1)), owner->Audio_Rewind();
        for (float value : SoundOf<float>(owner->Play(FullScale(1)))) {
            // -20 dB is a factor of 0.1, reached after 48000 samples: sample 24000 must be at
            // 0.55.
            ASSERT_NEAR(value, std::max(1 - 0.9 * sample / 48000, 0.1), 1e-6) << sample;
            ++sample;
        }
    }
    EXPECT_EQ(sample, 27 * kFrameSamples);
}

TEST(Tracks, EffectsPassOverFramesThatComeAgain) {
    const ComPtr<TrackOwner> once = Owner(1), often = Owner(1);
    for (const auto& owner : {once, often})
        for (const char* option : {"compressor::enabled", "dyn_amplify::enabled", "dyn_amplify::release_time"})
            owner->tree.Set(std::string("audio::") + option, 200);
    for (int frame = 0; frame < 20; ++frame) {
        // These effects carry a state from frame to frame. Five plays that are rewound must leave
        // it as it was, so that the sixth equals exactly that of the owner that played once.
        for (int i = 0; i < 5; ++i) often->Play(FullScale(1)), often->Audio_Rewind();
        ASSERT_EQ(SoundOf<float>(often->Play(FullScale(1))), SoundOf<float>(once->Play(FullScale(1)))) << frame;
    }
}

TEST(Tracks, AMuteKeepsTheGainAndCoversChannelsThatComeLater) {
    const ComPtr<TrackOwner> owner = Owner(2);
    const ComPtr<IZAudioTrack> track = owner->Track(0);
    track->TrackMuteSet(-1, true, 0.04);
    owner->Play(FullScale(2));
    // The mute was set with -1 while the track was stereo; the four channels that join now must be
    // silent too.
    EXPECT_THAT(SoundOf<float>(owner->Play(FullScale(6))), testing::Each(0.0f));

    EXPECT_EQ(track->TrackMuteSet(1, true, 0), S_FALSE);
    // The gain changes unheard beneath the mute and shows once that is lifted: 2 * 10 = 20.
    track->TrackGainSet(1, 20, 0);
    EXPECT_THAT(ChannelsOf(owner->Play(CountingFrame(2))), ElementsAre(0, 0));
    EXPECT_EQ(track->TrackMuteSet(1, false, 0), S_OK);
    EXPECT_THAT(ChannelsOf(owner->Play(CountingFrame(2))), ElementsAre(0, 20));

    for (const double none : {HUGE_VAL, double(NAN)}) EXPECT_EQ(track->TrackGainSet(1, none, 0), E_INVALIDARG);
    EXPECT_THAT(ChannelsOf(owner->Play(CountingFrame(2))), ElementsAre(0, 20));
    track->TrackGainSet(1, 1e300, NAN);    // leaves nothing behind
    // A ramp starts from the gain in force, so an infinite or undefined value left by the call
    // above would spoil this one.
    track->TrackGainSet(1, 0, 0.04);
    owner->Play(FullScale(2));
    EXPECT_THAT(ChannelsOf(owner->Play(CountingFrame(2))), ElementsAre(0, 2));
}

TEST(Tracks, MeasureBeforeAndAfterTheGain) {
    const ComPtr<TrackOwner> owner = Owner(2);
    owner->Track(0)->TrackGainSet(1, -6, 0);
    const Z_AUDIO_LOUDNESS onFrame = PropsOfFrame(owner->Play(FullScale(2))).ancData.audOutput;
    Z_AUDIO_TRACK_LOUDNESS in{}, out{};
    owner->Track(0)->TrackLoudnessGet(&in, &out);
    EXPECT_NEAR(in.arrRMS[1], 3.01, 0.01);    // a sine would be 0
    EXPECT_NEAR(out.arrRMS[1], -2.99, 0.01);
    EXPECT_EQ(onFrame.arrRMS[1], out.arrRMS[1]);
    EXPECT_EQ(onFrame.nValidChannels, 2);

    // The second argument silences what leaves. The input is measured all the same, and -100 is
    // the reading for silence.
    owner->Play(FullScale(2), true);
    owner->Track(0)->TrackLoudnessGet(&in, &out);
    EXPECT_NEAR(in.arrRMS[0], 3.01, 0.01);
    EXPECT_EQ(out.arrRMS[0], -100);
}

TEST(Tracks, OutliveTheirOwnerWhileAnotherThreadUsesThem) {
    ComPtr<TrackOwner> owner = Owner(2);
    const ComPtr<IZAudioTrack> track = owner->Track(0);
    std::thread client([&] {
        // The client walks through 1 to 8 channels until the owner is gone and the track no longer
        // answers S_OK. If it still did, the join below would wait for ever.
        for (int32_t channels = 1; track->TrackChannelsSet(channels) == S_OK; channels = channels % 8 + 1)
            track->TrackGainSet(-1, -channels, 0.1);
    });
    for (int frame = 0; frame < 50; ++frame) owner->Play(CountingFrame(2));
    owner = nullptr;
    client.join();

    double gain = 0;
    EXPECT_EQ(track->TrackModeSet(eZAT_Enabled, 0, 0), E_NOINTERFACE);
    EXPECT_EQ(track->TrackLoudnessGet(nullptr, nullptr), E_NOINTERFACE);
    // The gains live in the track and can be set and read without an owner; the mode and the
    // loudness need one.
    EXPECT_EQ(track->TrackGainSet(0, -6, 0), S_OK);
    EXPECT_EQ(track->TrackGainGet(0, &gain), S_OK);
    EXPECT_EQ(gain, -6);
    EXPECT_EQ(track->TrackGainGet(32, &gain), Z_E_INDEX);
}

TEST(Tracks, TellTheirOrderTheirChannelsPlacesAndMutes) {
    const ComPtr<TrackOwner> owner = Owner(6, u"2, 4");
    const ComPtr<IZAudioTrack> first = owner->Track(0), second = owner->Track(1);
    ASSERT_EQ(second->TrackOrderSet(0), S_OK);
    ASSERT_EQ(second->TrackChannelOrderSet(0, 0, 1), S_OK);
    ASSERT_EQ(second->TrackMuteSet(2, true, 0), S_OK);

    int32_t orders[2] = {-1, -1}, places[4] = {}, mutes[4] = {};
    EXPECT_EQ(first->TrackOrderGet(&orders[0]), S_OK);
    EXPECT_EQ(second->TrackOrderGet(&orders[1]), S_OK);
    for (int32_t channel = 0; channel < 4; ++channel) {
        EXPECT_EQ(second->TrackChannelOrderGet(0, channel, &places[channel]), S_OK);
        EXPECT_EQ(second->TrackMuteGet(channel, &mutes[channel]), S_OK);
    }
    EXPECT_THAT(orders, ElementsAre(1, 0));
    EXPECT_THAT(places, ElementsAre(1, 0, 2, 3));
    EXPECT_THAT(mutes, ElementsAre(0, 0, 1, 0));
    EXPECT_EQ(second->TrackChannelOrderGet(0, 4, places), Z_E_INDEX);
    EXPECT_EQ(second->TrackMuteGet(32, mutes), E_INVALIDARG);
}

TEST(Tracks, TakeTheStoredNumberOfChannels) {
    for (const char* option : {"object::channels_per_track", "object::default_channels"}) {
        const ComPtr<TrackOwner> owner = Owner(1);
        PropertyTree stored;
        stored.Set("object::default_tracks", 2);
        stored.Set(option, 4);
        owner->ApplyDefaultTracks(stored);
        ASSERT_EQ(TrackCount(*owner), 2) << option;
        // The input forms one track that is widened or folded to four channels; the second track
        // is empty and adds none.
        for (int input : {1, 2, 6}) EXPECT_EQ(ChannelsOf(owner->Play(CountingFrame(input))).size(), 4u) << option;
    }
}

TEST(AudioSettings, ComeBack) {
    const ComPtr<TrackOwner> saved = MakeObject<TrackOwner>(), loaded = MakeObject<TrackOwner>();
    saved->SetInputProps({6, 48000, 16, 0x2A});
    saved->Track(0)->TrackGainSet(1, 20, 5);
    saved->Track(1)->TrackMuteSet(0, true, 5);
    saved->Track(1)->TrackChannelOrderSet(0, 0, 1);
    saved->Track(2)->TrackOrderSet(0);
    // Track 2 stands at place 0 by now, so target 1 is the first track: 1 + 50 = 51, and with that
    // track's own gain 20 + 60 = 80.
    saved->Track(2)->TrackModeSet(eZAT_Enabled_AddTo, 1, 20);
    AddVirtual(*saved.Get(), 1, nullptr, eZAT_Enabled)->TrackChannelsSet(1);
    const XMLParse::XMLNodePtr document = Document("");
    saved->SaveAudioSettings(document);
    EXPECT_EQ(GetNodeAttribute(document, "audio::track_split", ""), "2, 2, 2");
    EXPECT_EQ(GetNodeAttribute(document, "audio::track[1]::gain", ""), "0.0, 20.0");

    // The settings are written out and parsed anew, so whatever the text did not hold would be
    // lost here.
    loaded->LoadAudioSettings(Document(SaveToString(GetNode(document, "audio"))));
    const ComPtr<IZFFrame_I> frame = CountingFrame(6);
    Z_AV_PROPS props = PropsOfFrame(frame);
    props.audProps.nTrackSplitBits = 0x2A;
    frame->FrameAVPropsSet(&props);
    // The mute stays on the first place after the swap, hence 0, 3. The virtual track is not
    // touched by the mute of its source and folds 3 + 4 into 7.
    EXPECT_THAT(ChannelsOf(loaded->Play(frame)), ElementsAre(5, 6, 51, 80, 0, 3, 7));
}

TEST(AudioSettings, OfABrokenDocumentAreMadeSafe) {
    // From the output channels '2,-1,2,99' the bad and repeated entries are dropped and the
    // channels not named follow: 3, 1, 2. In the last case the virtual track holds silence and 3;
    // the input, whose third channel folds into both sides, adds 1 + 3 and 2 + 3, which makes 4
    // and 8.
    const struct {
        const char* audio;
        std::vector<int> channels;
    } cases[] = {
        {"<audio channels='3'><track source_index='-1' mode='disabled'/></audio>", {1, 2, 3}},
        {"<audio channels='3'><x input_channels='0,1,2' output_channels='2,-1,2,99'/></audio>", {3, 1, 2}},
        {"<audio channels='3'><track input_channels='0,1,2' gain='20' mute='0,1'/></audio>", {10, 0, 3}},
        {"<audio channels='2000000000' track_split='1,1'/>", {1, 2, 3}},
        {"<audio channels='3' channels_per_track='-4'/>", {1, 2, 3}},
        {"<audio channels='3'><track source_index='2147483647' mode='MIX-EXCLUSIVE' virtual_track_source='-1' "
         "virtual_track_channels='2147483647,2'/></audio>",
         {4, 8}},
    };
    for (const auto& c : cases) {
        const ComPtr<TrackOwner> owner = MakeObject<TrackOwner>();
        owner->LoadAudioSettings(Document(c.audio));
        EXPECT_EQ(ChannelsOf(owner->Play(CountingFrame(3))), c.channels) << c.audio;
    }
    const ComPtr<TrackOwner> wide = MakeObject<TrackOwner>();
    wide->LoadAudioSettings(Document("<audio channels='3' channels_per_track='1000'/>"));
    for (const char* audio : {"<audio channels='3'/>", "<audio><track channels='2'/></audio>"}) {
        EXPECT_EQ(ChannelsOf(wide->Play(CountingFrame(3))).size(), 32u) << audio;
        wide->LoadAudioSettings(Document(audio));    // says nothing of that, and so it stays
    }
    EXPECT_EQ(ChannelsOf(wide->Play(CountingFrame(3))).size(), 32u);
}

}    // namespace
}    // namespace nolvaret
