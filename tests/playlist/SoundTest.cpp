// Tracks, gains and captured sound, as a client of a playlist has them.
#include <cmath>
#include <mutex>

#include "tests/decoder/StreamServer.h"
#include "tests/playlist/ListTools.h"
#include "tests/sound_devices/FakeSoundDevices.h"

namespace nolvaret {
namespace {

using testing::Each;
using testing::ElementsAre;
using testing::Property;

// `level` is an expression for channel ch, in steps of 16 bits.
std::string SteadyFilm(int channels, const std::string& level, int frames = 10,
                       const std::string& name = "steady.mov") {
    // The level is divided by 32768 because aeval works with samples from -1 to 1; pcm_s16le turns
    // the result back into the whole number. "100*(ch+1)" thus gives 100 in channel 0 and 400 in
    // channel 3.
    return MakeClip({.name = name,
                     .frames = frames,
                     .channels = channels,
                     .sound = "-af 'aeval=(" + level + ")/32768:c=same' -c:a pcm_s16le"});
}

// The object is asked for its IZAudio, so this serves a list as well as an item. A number it has
// no track for fails the expectation but doesn't end the test.
ComPtr<IZAudioTrack> TrackOf(IUnknown* object, int32_t number) {
    ComPtr<IZAudioTrack> track;
    EXPECT_EQ(QueryFor<IZAudio>(object)->AudioTrackGetByIndex(number, nullptr, track.Put()), S_OK);
    return track;
}

// One frame as the client got it: its properties and a copy of its samples, interleaved by channel
// and read as 16 bits. A test with wider samples has to take `sound` apart itself.
struct Heard {
    Z_AV_PROPS props{};
    std::vector<int16_t> sound;

    // The final nChannels samples, which are the level of each channel at the end of the frame. A
    // fade is thus seen where it has got to by then. The frame must have at least that many
    // samples.
    std::vector<int> Channels() const { return {sound.end() - props.audProps.nChannels, sound.end()}; }
};

// Plays once, without a background, and keeps the sound.
struct SoundList : TestList {
    SoundList() {
        Set("loop", "false");
        Set("object::background", "");
        // The length comes in bytes, so it is added to the byte pointer before the cast. The lock
        // is held only for the push, not while the samples are copied.
        Watch([this](IZFrame* frame) {
            Heard now;
            int32_t bytes = 0;
            uint8_t* sound = nullptr;
            frame->FrameAVPropsGet(&now.props);
            frame->FrameAudioGetBytes(&bytes, &sound);
            now.sound.assign(reinterpret_cast<int16_t*>(sound), reinterpret_cast<int16_t*>(sound + bytes));
            std::lock_guard hold(lock);
            heard.push_back(std::move(now));
        });
    }
    // The callback uses `lock` and `heard`, which are destroyed before the base class is, so the
    // list is closed here, while both still exist.
    ~SoundList() { Close(); }
    // Waits for the EOL event, for which the constructor has turned the loop off, and returns a
    // copy of the frames in the order they came.
    std::vector<Heard> Play() {
        EXPECT_EQ(Start(), S_OK);
        record.WaitForEvent("EOL");
        std::lock_guard hold(lock);
        return heard;
    }
    void Command(const char16_t* name, const char16_t* param) {
        EXPECT_EQ(object->ObjectCommandExecute(name, param, nullptr, nullptr), S_OK);
    }

    // Guards `heard`, which the callback fills while a test may be looking at its newest frame.
    std::mutex lock;
    std::vector<Heard> heard;
};

TEST(ListSound, AnItemIsSplitAndTheListHearsOfIt) {
    SoundList list;
    const ComPtr<IZItem> item = list.Add(SteadyFilm(12, "100*(ch+1)"));
    ASSERT_EQ(item.As<IZAudio>()->AudioSplitStringSet(u"2, 6, 4"), S_OK);
    // Tracks of 2, 6 and 4 channels begin at channels 0, 2 and 8.
    for (auto [number, want] : {std::pair(0, 0), {1, 2}, {2, 8}}) {
        int32_t first = -1;
        TrackOf(item.Get(), number)->TrackChannelsGet(nullptr, &first, nullptr);
        EXPECT_EQ(first, want);
    }
    // Takes out channels 2 to 7, so the levels 300 to 800 are missing below.
    TrackOf(item.Get(), 1)->TrackModeSet(eZAT_Disabled, 0, 0);

    const Heard last = list.Play().back();
    EXPECT_THAT(last.Channels(), ElementsAre(100, 200, 900, 1000, 1100, 1200));
    // A bit is set for the last channel of each track: tracks of 2 and 4 channels end at channels
    // 1 and 5, and 0x02 + 0x20 is 0x22.
    EXPECT_EQ(last.props.audProps.nTrackSplitBits, 0x22);
    // The meter tells dB with 3.01 added, so a constant 900 reads about -31.22 + 3.01 = -28.21.
    EXPECT_NEAR(last.props.ancData.audOutput.arrRMS[2], 20 * std::log10(900 / 32767.0) + 3.01, 0.01);
    BStr split;
    list.playlist.As<IZAudio>()->AudioSplitStringGet(split.Put(), nullptr);
    EXPECT_EQ(split.Utf8(), "2, 4");
    item.As<IZAudio>()->AudioSplitStringGet(split.Put(), nullptr);    // how its input comes
    EXPECT_EQ(split.Utf8(), "12");
}

TEST(ListSound, CommandsActFromInsideACallback) {
    SoundList list;
    list.Add(SteadyFilm(4, "100*(ch+1)")).As<IZAudio>()->AudioSplitStringSet(u"2, 2");
    // A command given while one frame is handed over acts from the next one on, so heard[0] is
    // still as the film has it.
    list.listener->onFrame = [&](const Record::Entry& frame) {
        // 20 dB are a factor of 10, and ramp=0 lets it act at once: 300 becomes 3000 in frame 1.
        if (frame.number == 0) list.Command(u"gain", u"gain=20 track=1 channel=0 ramp=0");
        if (frame.number == 1) list.Command(u"audio-track", u"1");
        if (frame.number == 2) list.Command(u"mute", u"true");
        if (frame.number == 7) list.Command(u"audio", u"mute=0 gain=0 ramp=0");
    };
    const std::vector<Heard> heard = list.Play();
    ASSERT_EQ(heard.size(), 10u);
    EXPECT_THAT(heard[0].Channels(), ElementsAre(100, 200, 300, 400));
    EXPECT_THAT(heard[1].Channels(), ElementsAre(100, 200, 3000, 400));
    EXPECT_THAT(heard[2].Channels(), ElementsAre(3000, 400));
    // Frame 3 is the first with the mute, which fades over 100 ms when no ramp is given. After its
    // 40 ms, 60 % of 400 are left, which is 240. The fade ends within frame 5, so frame 6 is
    // silent throughout.
    EXPECT_NEAR(heard[3].Channels()[1], 240, 2);    // 40 of 100 ms
    EXPECT_THAT(heard[6].sound, Each(0));
    // A gain without a track also undoes the one set for a single channel, while the choice of
    // track 1 stays.
    EXPECT_THAT(heard[8].Channels(), ElementsAre(300, 400));
}

TEST(ListSound, AMuteHasNoClickWhereANestedListIsEdited) {
    SoundList list;
    ComPtr<IZItem> item;
    list.playlist->PlaylistAdd(nullptr, u"", u"playlist", nullptr, item.Put());
    const auto nested = item.As<IZPlaylist>();
    const std::string film = SteadyFilm(1, "25600", 20);
    for (int i = 0; i < 2; ++i) nested->PlaylistAdd(nullptr, BStr(film), u"");
    int shown = 0;
    // The films have 20 frames each, so the 25th picture is in the second one, and what gets
    // removed is the film that has already played.
    list.listener->onFrame = [&](const Record::Entry&) {
        if (++shown != 25) return;
        list.Command(u"mute", u"true");
        nested->PlaylistRemoveByIndex(0, 0);    // its time jumps, and its film goes on
    };
    int last = 25600;
    // Each sample is compared with the one before it, which exchange returns while it stores the
    // new one. A fade of 100 ms takes 25600 down over 4800 samples, about 5 at a time, so 200 lets
    // it pass but not a jump.
    for (const Heard& frame : list.Play())
        for (const int sample : frame.sound) ASSERT_NEAR(sample, std::exchange(last, sample), 200);
    EXPECT_EQ(last, 0);
}

// -100 dB bring 25600 down to 0.256, which is 0 in 16 bits, so both commands can expect the same
// silence. All samples are checked, since a ramp would be heard in the first frame. Where the
// second item has the command, the first ten frames must keep their full level.
TEST(ListSound, ACommandBeforeTheStartHoldsFromTheFirstSampleOn) {
    for (const bool ofItem : {false, true})
        for (const auto& [command, param] : {std::pair(u"mute", u"true"), std::pair(u"gain", u"-100")}) {
            SoundList list;
            const std::string film = SteadyFilm(1, "25600");
            list.Add(film);
            const ComPtr<IZItem> second = list.Add(film);
            const ComPtr<IZObject> object = ofItem ? second.As<IZObject>() : list.object;
            ASSERT_EQ(object->ObjectCommandExecute(command, param, nullptr, nullptr), S_OK);
            const std::vector<Heard> heard = list.Play();
            ASSERT_EQ(heard.size(), 20u);
            for (size_t i = 0; i < heard.size(); ++i)
                EXPECT_THAT(heard[i].sound, Each(ofItem && i < 10 ? 25600 : 0)) << ofItem << " " << i;
        }
}

// The command is an entry of the list, ahead of the film with two tracks. Before it comes either
// nothing or a film with one stereo track, so track 1 isn't there yet when the command is reached,
// and the command has to hold until it is.
TEST(ListSound, ACommandForATrackComesAheadOfTheFilmThatBringsIt) {
    const std::string one = SteadyFilm(2, "25600"), two = SteadyFilm(4, "100*(ch+1)", 10, "four.mov");
    // The film has 100 and 200 in track 0, 300 and 400 in track 1. Adding track 0 to track 1 gives
    // 100 + 300 and 200 + 400; 20 dB make 3000 of 300. Neither film has a track 2, and choosing it
    // leaves all channels as they are.
    const struct {
        const char16_t *command, *param;
        std::vector<int> channels;
    } cases[] = {{u"audio-track", u"1", {300, 400}},
                 {u"audio-track", u"track=0 mode=disabled-add add-to=1", {400, 600}},
                 {u"gain", u"gain=20 track=1 ramp=0", {100, 200, 3000, 4000}},
                 {u"mute", u"mute=true track=1", {100, 200, 0, 0}},
                 {u"audio-track", u"2", {100, 200, 300, 400}}};    // which it hasn't either
    for (const bool isFirst : {true, false})
        for (const auto& [command, param, channels] : cases) {
            SoundList list;
            if (!isFirst) list.Add(one);
            list.playlist->PlaylistCommandAdd(command, param);
            ASSERT_EQ(list.Add(two).As<IZAudio>()->AudioSplitStringSet(u"2, 2"), S_OK);
            const std::vector<Heard> heard = list.Play();
            ASSERT_EQ(heard.size(), isFirst ? 10u : 20u);
            // Just the ten frames of the last film count, from its first one on.
            for (size_t i = heard.size() - 10; i < heard.size(); ++i)
                EXPECT_EQ(heard[i].Channels(), channels) << ToUtf8(command) << ' ' << ToUtf8(param) << ", " << i;
        }
}

TEST(ListSound, AMuteHoldsForFilmsWithMoreTracks) {
    const std::string one = SteadyFilm(2, "25600"), two = SteadyFilm(4, "25600", 10, "four.mov");
    for (const std::string comesWith : {"the next item", "news", "a nested list"}) {
        SCOPED_TRACE(comesWith);
        SoundList list;
        const bool isNested = comesWith == "a nested list", isNews = comesWith == "news";
        const ComPtr<IZItem> first = isNested ? list.Add("", "playlist") : list.Add(one);
        // Where the item's file is exchanged there is no second item, so this stays the first one,
        // and the split is set on it before it has four channels.
        ComPtr<IZItem> second = first;
        if (isNested) first.As<IZPlaylist>()->PlaylistAdd(nullptr, BStr(one), nullptr);
        if (!isNews)
            (isNested ? first.As<IZPlaylist>() : list.playlist)
                ->PlaylistAdd(nullptr, BStr(two), nullptr, nullptr, second.Put());
        ASSERT_EQ(second.As<IZAudio>()->AudioSplitStringSet(u"2, 2"), S_OK);
        // The check for two channels keeps the file from being exchanged again once the film with
        // four is playing.
        list.listener->onFrame = [&](const Record::Entry& frame) {
            if (isNews && frame.number == 3 && frame.channels == 2)
                first.As<IZFile>()->FileNameSet(BStr(two), u"change_type=break");
        };
        // The mute goes to what outlasts the change: the nested list, the item that gets another
        // file, or else the whole list.
        const ComPtr<IZObject> muted = isNested || isNews ? first.As<IZObject>() : list.object;
        ASSERT_EQ(muted->ObjectCommandExecute(u"mute", u"true", nullptr, nullptr), S_OK);
        std::vector<int> channels;
        for (const Heard& frame : list.Play()) {
            channels.push_back(frame.props.audProps.nChannels);
            EXPECT_THAT(frame.sound, Each(0));
        }
        // Silence alone would also be found if the second film never came, so its ten frames with
        // four channels are counted.
        EXPECT_EQ(std::ranges::count(channels, 4), 10);
    }
}

TEST(ListSound, AMuteAlsoSilencesThePictureOfAPause) {
    const std::string film = SteadyFilm(1, "25600", 50, "steady.nut");
    stream_server::Server sender(ReadWholeFile(film), false);
    for (const auto& [target, ofItem] :
         {std::pair(film, false), {film, true}, {sender.Url(), false}, {sender.Url(), true}}) {
        SoundList list;
        const ComPtr<IZItem> item = list.Add(target);
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(3);
        list.file->FilePlayPause(0);
        const ComPtr<IZObject> object = ofItem ? item.As<IZObject>() : list.object;
        // Mutes first and then takes the mute back, both within the same pause.
        for (const int level : {0, 25600}) {
            object->ObjectCommandExecute(u"mute", level ? u"false" : u"true", nullptr, nullptr);
            // True once the newest frame has the level in all its samples, so a frame that is
            // still fading doesn't count. The loop below goes on until the paused list has sent
            // such a frame.
            auto stands = [&] {
                std::lock_guard hold(list.lock);
                return std::ranges::all_of(list.heard.back().sound, [&](int sample) { return sample == level; });
            };
            while (!stands()) std::this_thread::yield();
        }
        // Neither command may set the list running again.
        EXPECT_EQ(list.State(), eZS_Paused);
    }
}

TEST(ListSound, APauseHearsWhatIsSetInIt) {
    const std::string film = SteadyFilm(4, "4000*(ch+1)", 50, "four.nut");
    for (const bool ofItem : {false, true}) {
        SoundList list;
        const ComPtr<IZItem> item = list.Add(film);
        item.As<IZAudio>()->AudioSplitStringSet(u"2, 2");
        ASSERT_EQ(list.Start(), S_OK);
        list.record.WaitForFrames(3);
        list.file->FilePlayPause(0);
        const ComPtr<IZObject> object = ofItem ? item.As<IZObject>() : list.object;
        const auto waitFor = [&](const std::vector<int>& channels) {
            const auto isHeard = [&] {
                std::lock_guard hold(list.lock);
                return list.heard.back().Channels() == channels;
            };
            while (!isHeard()) std::this_thread::yield();
        };
        // The steps add up. Track 1 leaves 12000 and 16000, -20 dB make a tenth of them, and "1,1"
        // takes channel 1 twice, counted among the two that are left and not among the film's
        // four.
        waitFor({4000, 8000, 12000, 16000});
        object->ObjectCommandExecute(u"audio-track", u"1", nullptr, nullptr);
        waitFor({12000, 16000});
        object.As<IZProps>()->PropsSet(u"object::audio_gain", u"-20");
        waitFor({1200, 1600});
        object.As<IZProps>()->PropsSet(u"object::audio_channels", u"1,1");
        waitFor({1600, 1600});
        EXPECT_EQ(list.State(), eZS_Paused);
    }
}

TEST(ListSound, FadesOfListAndItemRunStraightThroughASwitch) {
    for (bool ofItem : {false, true}) {
        SoundList list;
        const std::string film = SteadyFilm(1, "25600");
        list.Add(film);
        const ComPtr<IZItem> second = list.Add(film);
        // Two films of 10 frames with 1920 samples each make 38400. The list's fade takes all of
        // them, 0.8 s; the item's begins with its own first sample, at 19200, and takes 0.4 s.
        const size_t begin = ofItem ? 19200 : 0, length = 38400 - begin;
        TrackOf(ofItem ? static_cast<IUnknown*>(second.Get()) : list.playlist.Get(), 0)
            ->TrackMuteSet(-1, true, double(length) / 48000);
        std::vector<int16_t> sound;
        for (const Heard& frame : list.Play()) sound.insert(sound.end(), frame.sound.begin(), frame.sound.end());
        ASSERT_EQ(sound.size(), 38400u);
        // Steps of the gain are 25600 / 256 = 100 apart here, so the nearest one is at most 50
        // off; 51 leaves one more for rounding the sample.
        for (size_t i = 0; i < length; ++i)    // 16 bits take the gain in steps of 1/256
            ASSERT_NEAR(sound[begin + i], 25600 * (1 - double(i) / double(length)), 51) << ofItem << " " << i;
    }
}

// The owner refuses 19 offers and takes the twentieth. The fade of 0.4 s spans ten frames, so it
// would be over by then if refused offers moved it on.
TEST(ListSound, AFadeWaitsWhileAnItemsFrameIsRefused) {
    int offers = 0;
    Z_AUDIO_TRACK_LOUDNESS in{}, out{};
    TestFile item;
    item.Load(SteadyFilm(1, "25600"));
    ASSERT_EQ(item.file->FilePlayStart(), S_OK);
    const ComPtr<IZAudioTrack> track = TrackOf(item.object.Get(), 0);
    track->TrackMuteSet(-1, true, 0.4);
    item.owner->onFrame = [&, track](const Record::Entry&) {
        if (++offers == 20) track->TrackLoudnessGet(&in, &out);
        return offers < 20 ? E_ABORT : S_OK;
    };
    // The fade and the handler are set before this, so that the first offer meets both.
    item.Connect();
    item.record.WaitForFrames(1);
    // In the first 40 ms the gain goes from 1 to 0.9, on average 0.95 or about -0.45 dB. Taking
    // the difference of output and input keeps the film's own level out of it.
    EXPECT_NEAR(out.arrRMS[0] - in.arrRMS[0], 20 * std::log10(0.95), 0.05);    // the first tenth of it
}

TEST(ListSound, TracksOfListAndItemsAreSaved) {
    BStr document;
    {
        SoundList list;
        const ComPtr<IZItem> item = list.Add(SteadyFilm(4, "100*(ch+1)"));
        // Brings channel 3 to the front and moves the others back: 400, 100, 200, 300. The mute
        // below counts in this new order, so it is the 100 that falls silent.
        TrackOf(item.Get(), 0)->TrackChannelOrderSet(0, 3, 0);
        TrackOf(item.Get(), 0)->TrackMuteSet(1, true, 0);
        list.Play();
        // Set after the playing, so it can be heard only by way of the document. The list's
        // channel 2 is the 200 of the item, which becomes 2000.
        TrackOf(list.playlist.Get(), 0)->TrackGainSet(2, 20, 0);
        ASSERT_EQ(list.playlist.As<IZPersist>()->PersistSaveToString(nullptr, document.Put(), nullptr), S_OK);
    }
    SoundList list;
    ASSERT_EQ(list.playlist.As<IZPersist>()->PersistLoad(nullptr, document, nullptr), S_OK);
    EXPECT_THAT(list.Play().front().Channels(), ElementsAre(400, 0, 2000, 300));
}

// The compressor is enabled with 20 dB both times. With izaudio off it has no effect, and 100
// comes through as it is.
TEST(ListSound, EffectsRunUnlessTheStepIsOff) {
    for (bool isOn : {true, false}) {
        SoundList list;
        list.Set("audio::compressor::enabled", "true");
        list.Set("audio::compressor::gain_db", "20");
        list.Set("object::izaudio.enabled", isOn ? "true" : "false");
        list.Add(SteadyFilm(1, "100"));
        EXPECT_THAT(list.Play().back().sound, Each(isOn ? 1000 : 100));
    }
}

// The centre is heard on both sides. What a file doesn't name, or a client has put elsewhere, are pairs for the output.
// Tracks take that for surround sound.
TEST(ListSound, AFilmsChannelsFindTheirSidesInStereo) {
    // Channel ch has the level 100 * 2^ch, so a sum tells which channels are in it: 1300 is 100 +
    // 400 + 800. The backslash keeps the comma of pow from ending the filter.
    const std::string levels = "aeval=100*pow(2\\,ch)/32768:c=same", named = "-af '" + levels + "' -c:a flac",
                      counted = "-af '" + levels + "' -c:a pcm_s16le",
                      monos = "-filter_complex '[1:a]" + levels + ",channelsplit=4.0[a][b][c][d]' -c:a pcm_s16le " +
                              "-map 0:v -map [a] -map [b] -map [c] -map [d]";
    // Five named channels are left, right, centre and two at the back: 100 + 400 + 800 and 200 +
    // 400 + 1600. Four unnamed ones are pairs, 100 + 400 and 200 + 800, but in tracks the third
    // and fourth go to both sides, 100 + 400 + 800 and 200 + 400 + 800. Bringing the third of five
    // to the front gives 400, 100, 200, 800, 1600, whose pairs are 400 + 200 + 1600 and 100 + 800.
    const struct {
        const std::string& sound;
        int channels;
        int32_t firstPlace;    // of the first channel
        std::vector<int> sides, inTracks;
    } cases[] = {{named, 5, 0, {1300, 2200}, {1300, 2200}},
                 {named, 8, 0, {9300, 17400}, {9300, 17400}},
                 {counted, 4, 0, {500, 1000}, {1300, 1400}},
                 {monos, 4, 0, {500, 1000}, {500, 1000}},
                 {named, 5, 2, {2200, 900}, {3000, 1100}}};
    for (const auto& c : cases)
        for (const bool hasStereoTracks : {false, true}) {
            SoundList list;
            const Z_AUD_PROPS stereo{2, 48000, 16, 0};
            if (hasStereoTracks)
                list.playlist.As<IZAudio>()->AudioChannelsPerTrackSet(2);
            else
                list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &stereo);
            const ComPtr<IZItem> film =
                list.Add(MakeClip({.name = "sides.mkv", .frames = 10, .channels = c.channels, .sound = c.sound}));
            if (c.firstPlace > 0) TrackOf(film.Get(), 0)->TrackChannelOrderSet(0, c.firstPlace, 0);
            EXPECT_EQ(list.Play().back().Channels(), hasStereoTracks ? c.inTracks : c.sides) << c.sound << c.channels;
        }
}

TEST(ListSound, WiderSamplesAreRounded) {
    SoundList list;
    const Z_AUD_PROPS narrow{2, 48000, 16, 0};
    list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &narrow);
    // The channels hold 1.75 and -1.25 steps of 16 bits, which 24 bits can keep. Cutting off the
    // fraction would give 1 and -1 instead.
    const std::string levels = "-af 'aeval=(1.75-3*ch)/32768:c=same' -c:a pcm_s24le";
    list.Add(MakeClip({.name = "wide.mkv", .frames = 10, .sound = levels}));
    EXPECT_THAT(list.Play().back().Channels(), ElementsAre(2, -1));
}

TEST(ListSound, TellsOfTracksOnlyWhereItHasChannels) {
    for (const bool isConverted : {false, true}) {
        SoundList list;
        const Z_AUD_PROPS stereo{2, 48000, 16, 0};
        if (isConverted) list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &stereo);
        if (!isConverted) list.Set("object::audio_channels", "7,6");
        list.Add(SteadyFilm(8, "100*(ch+1)"));
        const Z_AUD_PROPS last = list.Play().back().props.audProps;
        EXPECT_EQ(last.nChannels, 2);
        // Two channels have bits 0 and 1, so a value below 4 has no bit for a channel that is
        // gone.
        EXPECT_LT(last.nTrackSplitBits, 4) << isConverted;
    }
}

// The first two items are open before they hear of the list's format.
TEST(ListSound, EveryStillHasTheSameTone) {
    SoundList list;
    const Z_AUD_PROPS stereo{2, 48000, 16, 0};
    list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &stereo);
    for (int i = 0; i < 4; ++i) list.Add("colorbars-ntsc", "duration=0.2 img.tone=1000");
    const std::vector<Heard> heard = list.Play();
    ASSERT_GE(heard.size(), 20u);
    // 1000 Hz are 40 whole periods in a frame of 40 ms, so each frame reaches the peak, about a
    // tenth of full scale.
    for (size_t i = 0; i < heard.size(); ++i) EXPECT_NEAR(std::ranges::max(heard[i].sound), 3276, 2) << i;
}

// 20 bits lie in 24, which hold the film's own samples.
TEST(ListSound, WiderSamplesAreTheFilmsOwn) {
    for (int bits : {20, 24}) {
        SoundList list;
        const Z_AUD_PROPS wide{1, 48000, bits, 0};
        list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &wide);
        list.Add(SteadyFilm(1, "5000"));
        // 5000 is 0x1388, which in 24 bits is 0x138800, stored as the bytes 00 88 13. Two of them
        // in a row, read as words of 16 bits, are 0x8800, 0x0013 and 0x1388.
        const std::vector<int16_t> sound = list.Play().back().sound;    // two samples are three of these
        EXPECT_THAT(std::vector(sound.begin(), sound.begin() + 3), ElementsAre(int16_t(0x8800), 0x0013, 0x1388))
            << bits;
    }
}

TEST(ListSound, CapturedSoundJoinsTheFrames) {
    // Declared ahead of the lists, so it outlives them.
    FakeSoundDevices devices;
    devices.AddMicrophone("mic", {3000, -3000}, 60 * 48000);
    for (bool ofList : {true, false}) {
        SoundList list;
        const ComPtr<IZItem> item = list.Add(SteadyFilm(2, "8000"));
        const ComPtr<IZProps> props = ofList ? list.props : item.As<IZProps>();
        props->PropsSet(u"object::external_audio", u"mic");
        props->PropsSet(u"object::external_audio.enabled", u"true");

        const std::vector<Heard> heard = list.Play();
        ASSERT_EQ(heard.size(), 10u);
        // The microphone's channels come after the film's and are there from the first frame on,
        // silent until its sound arrives. As that moment isn't fixed, one frame that has the sound
        // is enough.
        EXPECT_THAT(heard.front().Channels(), ElementsAre(8000, 8000, 0, 0));
        EXPECT_THAT(heard, testing::Contains(Property(&Heard::Channels, ElementsAre(8000, 8000, 3000, -3000))));
        BStr format;
        props->PropsGet(u"object::stat::wasapi.format", format.Put());
        EXPECT_EQ(format.Utf8(), "48000 Hz, 2 Ch, 16-bit");
    }
}

TEST(ListSound, AFeedOnAirTakesThatOfAFile) {
    stream_server::Server sender(ReadWholeFile(MakeClip({.name = "signal.ts", .frames = 250})), false);
    SoundList list;
    list.Set("rate_control", "1");
    const ComPtr<IZItem> item = list.Add(sender.Url());
    ASSERT_EQ(list.Start(), S_OK);
    list.record.WaitForFrames(25);
    // Set while the feed is already playing. This film lasts 12 s, longer than the 10 s of the
    // signal.
    item.As<IZProps>()->PropsSet(u"file::external_audio", BStr(SteadyFilm(2, "5000", 300)));
    list.record.WaitUntil([&](auto&) {
        std::lock_guard hold(list.lock);
        return list.heard.back().Channels() == std::vector{5000, 5000};
    });
}

// What is drawn can't, and the client hears of it.
TEST(ListSound, AStillTakesThatOfAFile) {
    const std::string sound = SteadyFilm(2, "5000", 50);
    const std::string picture = MakeClip({.name = "still.png", .frames = 1, .video = "-c:v png", .soundSeconds = 0});
    SoundList list;
    // The sound would last 2 s, but the duration decides: 0.4 s are ten frames.
    list.Add(picture, "duration=0.4 external_audio='" + sound + "'");
    const std::vector<Heard> heard = list.Play();
    EXPECT_EQ(heard.size(), 10U);
    EXPECT_THAT(heard, Each(Property(&Heard::Channels, ElementsAre(5000, 5000))));

    SoundList drawn;
    drawn.Add("red", "duration=0.4 external_audio='" + sound + "'");
    drawn.Play();
    // The code is E_NOTIMPL.
    EXPECT_THAT(drawn.record.Events(), testing::Contains("openfailed 0x80004001"));
}

// Without a device the first choice is still offered, and the frames keep the film's two channels,
// with no silent pair added for the missing sound.
TEST(ListSound, PlaysOnWithoutAnyDevice) {
    FakeSoundDevices none;
    SoundList list;
    list.Set("object::external_audio", "default");
    list.Set("object::external_audio.enabled", "true");
    BStr choice;
    list.props->PropsOptionGetByIndex(u"object::external_audio", 0, choice.Put(), nullptr);
    EXPECT_EQ(choice.Utf8(), "PC Sounds (Loopback)");
    list.Add(SteadyFilm(2, "8000"));
    EXPECT_THAT(list.Play().back().Channels(), ElementsAre(8000, 8000));
}

}    // namespace
}    // namespace nolvaret
