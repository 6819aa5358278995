// The sound of frames that are converted, of those that pass, and of those that have nothing else. Without the pacing
// thread, so that each frame has left when its call returns.
#include <latch>
#include <sstream>
#include <thread>

#include "output/ConverterSound.h"
#include "packer/IZPackerImpl.h"
#include "tests/output/ConvertTools.h"

namespace nolvaret::convert {
namespace {

// Every test on this fixture gets a fresh player, fed through Put and read back through WaitFor as
// a list of Sent. Several tests use ConverterSound directly or make their own player where they
// loop over formats, because formats, speed and leftover sound would otherwise pass from one case
// to the next. Those players don't inherit the setting made here and have to set active_frc
// themselves if they need it.
struct ConvertSound : testing::Test {
    ConvertSound() { player->tree.Set("active_frc", 0); }
    // The source is a copy, so a call begins at that source's next picture. The result holds what
    // the player has sent since it was made, not just the frames of this call, so a second call
    // has to skip the earlier ones by their count.
    std::vector<Sent> Run(Source source, int frames) {
        for (int i = 0; i < frames; ++i) player->Put(source.Next().Get());
        return player->WaitFor(0);
    }
    ComPtr<Player> player = MakeObject<Player>();
};

TEST_F(ConvertSound, FollowsThePlaybackRate) {
    player->rate = 2;
    auto sent = Run(Source(Video(25)), 20);
    // At double speed two inputs of 40 ms share one output of 40 ms, so 20 go in and 10 come out.
    // Each still carries 48000 / 25 = 1920 samples; the sound is squeezed, not made longer.
    ASSERT_EQ(sent.size(), 10u);
    for (const Sent& frame : sent) EXPECT_EQ(frame.Sound().size(), 1920u);
    EXPECT_EQ(player->Statistic("audio.overflow"), -1);

    // When it may not, it wouldn't fit: silence, and the normal speed has all of it again.
    player->tree.Set("object::audio.variable_rate", false);
    // Twenty inputs give 20 / 2.0 = 10, 20 / 0.5 = 40 and 20 / 1.0 = 20 frames. Normal speed comes
    // last to show that nothing of the silent stretches is left in the way of the sound.
    for (double rate : {2.0, 0.5, 1.0}) {
        const size_t before = sent.size();
        player->rate = rate;
        sent = Run(Source(Video(25)), 20);
        ASSERT_EQ(sent.size() - before, static_cast<size_t>(20 / rate));
        for (size_t i = before; i < sent.size(); ++i) {
            const std::vector<int16_t> sound = sent[i].Sound();
            EXPECT_EQ(sound.size(), 1920U);
            // The source's own samples hold no zero here, so the count tells silence from sound:
            // 1920 zeros at the two other speeds, none at normal speed, from the first frame after
            // the change.
            EXPECT_EQ(std::ranges::count(sound, 0), rate == 1 ? 0 : 1920) << rate << ' ' << i - before;
        }
    }
    EXPECT_EQ(player->Statistic("audio.overflow"), -1);
}

// A list at another speed would use up what it sends.
TEST_F(ConvertSound, AStreamKeepsItsPace) {
    // The source's pictures pass unchanged at width 64 and are converted at 128, so both ways
    // through the converter are covered.
    for (int width : {64, 128}) {
        auto own = MakeObject<Player>();
        own->tree.Set("active_frc", 0);
        own->Want(Video(25, eZI_Progressive, width, width / 2));
        own->rate = 2;
        Source source(Video(25));
        // With eZFF_Net the rate of 2 must have no effect: ten inputs give ten outputs, and
        // picture i still begins with sample i * 1920. Without the flag the same rate halves the
        // number of frames, as the first test expects.
        for (int i = 0; i < 10; ++i) own->Put(source.Next(eZFF_Net).Get());
        const auto sent = own->WaitFor(10);
        ASSERT_EQ(sent.size(), 10u) << width;
        for (int i = 0; i < 10; ++i) {
            EXPECT_EQ(sent[i].Picture(), i);
            EXPECT_EQ(sent[i].Sound()[0], Source::ValueAt(i * 1920));
        }
    }
}

TEST_F(ConvertSound, PassingFramesGetTheWantedFormat) {
    // In each case a single frame is sent with the source's sound format and the wanted one.
    // Sound() counts one value for each sampling instant, not for each channel, so stereo and mono
    // both give 1920. In the mono case the first value is 2, as both channels hold 1 there and are
    // added.
    struct {
        Z_AUD_PROPS source, wanted;
        size_t samples;
        int16_t first;
    } cases[] = {
        {{2, 48000, 16, 0}, {}, 1920, 1},                   // as it is
        {{2, 48000, 16, 0}, {1, 48000, 16, 0}, 1920, 2},    // both channels in one
        {{2, 48000, 16, 0}, {2, 48000, 8, 0}, 1920, 1},     // which nothing can become
        {{0, 0, 0, 0}, {2, 48000, 16, 0}, 1920, 0},         // silence
        {{2, 48000, 16, 0}, {-1, 0, 0, 0}, 0, 0},           // none
    };
    for (auto& c : cases) {
        auto own = MakeObject<Player>();
        own->Want(c.wanted);
        // Zero channels mean a frame without sound. The source still needs a real format to build
        // its frame, so it gets a stereo one, and the sound is taken off the finished frame
        // afterwards.
        Source source(Video(25), c.source.nChannels ? c.source : Z_AUD_PROPS{2, 48000, 16, 0});
        ComPtr<IZFFrame_I> frame = source.Next();
        if (!c.source.nChannels) frame->FrameAudioSet_I(0, nullptr);
        own->Put(frame.Get());
        const Sent sent = own->WaitFor(1)[0];
        EXPECT_EQ(sent.Sound().size(), c.samples);
        // Where no sound is wanted the vector is empty and must not be indexed, so the expected 0
        // is then compared with a constant.
        EXPECT_EQ(c.samples ? sent.Sound()[0] : 0, c.first);
        EXPECT_EQ(sent.content.props.audProps.nBitsPerSample, 16);
        // A change of the sound alone must not start the converter of pictures. The very frame
        // that was put goes out, with its sound replaced in place.
        EXPECT_FALSE(own->converter.IsRunning());
        EXPECT_EQ(sent.frame == frame, true);
    }
}

// While one waits to be sent, the sound of the next input comes.
TEST_F(ConvertSound, RepeatsInAPauseLeaveTheFilmItsSound) {
    const ComPtr<IZFFrame_I> held = Source(Video(25)).Next();
    ConverterSound sound;
    // This drives ConverterSound without a player. The same held frame is read anew each time with
    // just its flags changed, so the times and samples of all inputs are equal and only the flags
    // can tell a repeat from the film going on.
    auto put = [&](uint32_t flags) {
        FrameContent input;
        input.Read(held.Get());
        input.time.eFFlags = flags;
        sound.Put(input, input.props, 1, input.time.rtEndTime, {});
    };
    auto take = [&](uint32_t flags) {
        // Take writes the sound into the frame, while this Sent was read before that. The frame is
        // therefore read a second time for the returned samples.
        Sent sent(Source(Video(25)).Next().Get());
        sent.content.time.eFFlags = flags;
        EXPECT_EQ(sound.Take(sent.content.time, sent.frame.Get(), &sent.content.props, {}), S_OK);
        return Sent(sent.frame.Get()).Sound();
    };
    const std::vector<int16_t> whole = Sent(held.Get()).Sound();
    // One input is put ahead, so that in each round one is waiting while another is taken. Five
    // puts meet five takes in all: four with eZFF_Pause and one without. The last take finds a
    // whole frame only if the repeats have used up nothing that belongs to the film.
    put(eZFF_Pause);
    for (int repeat = 0; repeat < 3; ++repeat) {
        put(eZFF_Pause);
        EXPECT_EQ(take(eZFF_Pause), whole);
    }
    put(0);
    EXPECT_EQ(take(eZFF_Pause), whole);
    EXPECT_EQ(take(0), whole);
}

// The last picture goes out again for lack of a new one, whose sound may have come already.
TEST_F(ConvertSound, ALatePictureKeepsItsSound) {
    // The words are played in order: "in" puts the sound of the next input, "out" takes it for a
    // new picture, "again" sends the last picture once more. Each line has as many "in" as "out",
    // and an "again" needs an "out" before it, since there is no frame to repeat until then.
    for (const std::string_view steps : {"in out again in out in out", "in out in again out in out in out",
                                         "in in out again again out in in again out out"}) {
        SCOPED_TRACE(steps);
        ConverterSound sound;
        Source inputs(Video(25)), outputs(Video(25));
        ComPtr<IZFFrame_I> frame;
        int pictures = 0;
        std::istringstream words{std::string(steps)};
        for (std::string step; words >> step;) {
            if (step == "in") {
                const Sent input(inputs.Next().Get());
                sound.Put(input.content, input.content.props, 1, input.content.time.rtEndTime, {});
                continue;
            }
            const bool isNew = step == "out";
            if (isNew) frame = outputs.Next();
            Z_AV_PROPS props = Sent(frame.Get()).content.props;
            const Z_TIME time = Sent(frame.Get()).content.time;
            // Take moves on in the sound, whereas Stand has to fill the frame without using up
            // what has been put. In the second line of steps the second input has come before the
            // repeat, and its sound must still be there for the next "out".
            EXPECT_EQ(isNew ? sound.Take(time, frame.Get(), &props, {}) : sound.Stand(time, frame.Get(), &props, {}),
                      S_OK);
            const std::vector<int16_t> samples = Sent(frame.Get()).Sound();
            ASSERT_EQ(samples.size(), 1920U);
            // A repeat begins with silence, a new picture with its own first sample: 0, 1920, 3840
            // and so on. The counter advances only in the branch for new pictures, so a repeat
            // doesn't shift the values expected later.
            EXPECT_EQ(samples[0], isNew ? Source::ValueAt(pictures++ * 1920) : 0);
        }
    }
}

// A film of twice the output's rate: its first frame of a stretch goes out while the next one is held.
TEST_F(ConvertSound, AStepBehindABreakLeavesNoRepeatSilent) {
    // One frame lasts 20 ms and has 960 samples, the other 40 ms and 1920. The output format is
    // taken from the longer one, so the first input fills just half of what a Take needs.
    const ComPtr<IZFFrame_I> half = Source(Video(50)).Next(), whole = Source(Video(25)).Next();
    Z_AV_PROPS output{};
    whole->FrameAVPropsGet(&output);
    ConverterSound sound;
    auto put = [&](IZFFrame_I* frame, uint32_t flags) {
        FrameContent input;
        input.Read(frame);
        input.time.eFFlags = flags;
        sound.Put(input, output, 1, input.time.rtEndTime, {});
    };
    put(half.Get(), eZFF_Break);
    // Four takes ask for 4 * 1920 = 7680 samples, but only 960 + 3 * 1920 = 6720 are put, as the
    // last round puts nothing. The missing 960 must not turn up as silence in any of the repeats;
    // fewer than ten zeros allow for a wave that passes through zero.
    for (int repeat = 0; repeat < 4; ++repeat) {
        if (repeat < 3) put(whole.Get(), eZFF_Pause);
        Sent sent(Source(Video(25)).Next().Get());
        sent.content.time.eFFlags = repeat == 0 ? eZFF_Break : eZFF_Pause;
        EXPECT_EQ(sound.Take(sent.content.time, sent.frame.Get(), &sent.content.props, {}), S_OK);
        EXPECT_LT(std::ranges::count(Sent(sent.frame.Get()).Sound(), 0), 10);
    }
}

// 44.1 kHz for a client that wants 48, with and without a change of the picture.
TEST_F(ConvertSound, AnotherSampleRateLeavesNoSeams) {
    for (int width : {64, 128}) {
        auto own = MakeObject<Player>();
        own->tree.Set("active_frc", 0);
        own->Want(Video(25, eZI_Progressive, width, width / 2));
        own->Want(Z_AUD_PROPS{1, 48000, 16, 0});
        std::vector<int16_t> heard;
        for (int i = 0; i < 20; ++i) {
            // A new source is made for each frame, so its picture, time and sound would begin at
            // the start again. Sound and time are therefore overwritten below. The sine is
            // computed from i * 1764 + k and so runs on across the frames, which makes a seam in
            // the output the converter's doing.
            const ComPtr<IZFFrame_I> frame = Source(Video(25), {1, 44100, 16, 0}).Next(i == 0 ? eZFF_Break : 0u);
            std::vector<int16_t> sine(1764);
            for (int k = 0; k < 1764; ++k) sine[k] = int16_t(std::lround(10000 * std::sin((i * 1764 + k) * 0.1)));
            frame->FrameAudioSet_I(int32_t(sine.size() * 2), sine.data());
            // The last member holds the flags. For the first frame i == 0 yields 1, which is
            // eZFF_Break; later frames get 0.
            const Z_TIME time{i * 400000, (i + 1) * 400000, {}, i == 0};
            frame->FrameTimeSet(&time);
            own->Put(frame.Get());
            const std::vector<int16_t> sound = own->WaitFor(size_t(i) + 1)[i].Sound();
            // 1764 samples at 44.1 kHz become 1764 * 48000 / 44100 = 1920. A single frame may be
            // one off, as the resampler doesn't give back its samples in step with the frames.
            EXPECT_NEAR(double(sound.size()), 1920, 1);
            heard.insert(heard.end(), sound.begin(), sound.end());
        }
        EXPECT_NEAR(*std::max_element(heard.begin(), heard.end()), 9800, 20);
        EXPECT_NEAR(heard[0], 0, 100);    // as it begins
        // The sine rises by at most 10000 * 0.1 = 1000 for each sample at 44.1 kHz, which is 1000
        // * 44100 / 48000 = 918.75 at 48 kHz. The limit lies just above that, so a dropped or
        // doubled sample near a zero crossing is enough to break it.
        for (size_t k = 1; k < heard.size(); ++k) ASSERT_LT(std::abs(heard[k] - heard[k - 1]), 920) << k;
    }
}

// At another rate a tone gets steeper or flatter, but it neither jumps nor turns back. The picture passes, or it is
// converted as well.
TEST_F(ConvertSound, AnotherPlaybackRateLeavesNoSeams) {
    const struct {
        int sampleRate, width;
        bool isSteady;
    } cases[] = {{48000, 64, false}, {48000, 64, true}, {48000, 128, true}, {44100, 64, true}, {44100, 128, true}};
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::Message() << c.sampleRate << " Hz, " << c.width << ' ' << c.isSteady);
        auto own = MakeObject<Player>();
        own->tree.Set("active_frc", 0);
        // With fixed formats the sound is brought to 48 kHz mono, and the pictures pass at width
        // 64 or are scaled at 128. Without them nothing is wanted, and just the speed alters the
        // sound.
        if (c.isSteady) {
            own->Want(Video(25, eZI_Progressive, c.width, c.width / 2));
            own->Want(Z_AUD_PROPS{1, 48000, 16, 0});
        }
        // Each speed is held for 16 frames. The steps go both up and down, and each lands in the
        // middle of the running tone, since its phase is counted from the input samples and knows
        // nothing of the speed.
        const double rates[] = {1, 0.5, 2, 1, 0.75, 1.25, 0.25, 1};
        const int samples = c.sampleRate / 25;
        Source source(Video(25), {1, c.sampleRate, 16, 0});
        for (int i = 0; i < 16 * 8; ++i) {
            own->rate = rates[i / 16];
            const ComPtr<IZFFrame_I> frame = source.Next();
            std::vector<int16_t> tone(static_cast<size_t>(samples));
            for (int k = 0; k < samples; ++k)
                tone[k] = int16_t(std::lround(10000 * std::sin((i * samples + k) * 2400.0 / c.sampleRate)));
            frame->FrameAudioSet_I(int32_t(tone.size() * 2), tone.data());
            own->Put(frame.Get());
        }
        std::vector<int16_t> heard;
        for (const Sent& sent : own->WaitFor(0)) {
            const std::vector<int16_t> sound = sent.Sound();
            EXPECT_EQ(sound.size(), 1920u);
            heard.insert(heard.end(), sound.begin(), sound.end());
        }
        // The stretches last 16 / rate frames each, about 186 together, because the slow ones add
        // more than the fast ones save. Falling to 128 or below would mean that sound was lost,
        // which the check for smoothness might not show.
        ASSERT_GT(heard.size(), 128 * 1920u);
        int sharpest = 0;
        // The second difference measures how sharply the tone bends. At normal speed it is about
        // 10000 * 0.05 * 0.05 = 25. Going from double to normal speed changes the slope from up to
        // 1000 to up to 500, so one bend of up to 500 is legitimate. The loop starts at 1922 to
        // leave the first frame out, with its two predecessors.
        for (size_t k = 1922; k < heard.size(); ++k)
            sharpest = std::max(sharpest, std::abs(heard[k] - 2 * heard[k - 1] + heard[k - 2]));
        EXPECT_LT(sharpest, 700);    // from double to normal speed; a lost millisecond would make it several thousand
    }
}

// However often the speed has changed, and though few of its frames begin with a picture.
TEST_F(ConvertSound, AtNormalSpeedEachPictureHasItsOwnSoundAgain) {
    for (int width : {0, 64, 128}) {
        SCOPED_TRACE(width);
        auto own = MakeObject<Player>();
        own->tree.Set("active_frc", 0);
        if (width) own->Want(Video(25, eZI_Progressive, width, width / 2));
        Source source(Video(25));
        for (int round = 0; round < 10; ++round) {
            // Six speeds with three frames each make 18 frames a round, and the last stretch is at
            // normal speed. So the last frame of a round has the index round * 18 + 17: 17, 35, up
            // to 179.
            for (double rate : {0.25, 1.0, 1.37, 0.7, 1.37, 1.0}) {
                own->rate = rate;
                for (int i = 0; i < 3; ++i) own->Put(source.Next().Get());
            }
            const Sent last = own->WaitFor(1).back();
            const std::vector<int16_t> sound = last.Sound();
            ASSERT_EQ(sound.size(), 1920u);
            EXPECT_EQ(last.Picture(), (round * 18 + 17) % 200);
            EXPECT_EQ(sound[0], Source::ValueAt((round * 18 + 17) * 1920)) << round;
            // The start is counted in the source's time, whatever the speed was before: in round 3
            // the index is 3 * 18 + 17 = 71, which gives 71 * 400000 = 28400000, in units of 100
            // ns.
            EXPECT_EQ(last.Start(), (round * 18 + 17) * 400000);
        }
    }
}

// Whatever picture an output frame shows when the change comes.
TEST_F(ConvertSound, AtItsOwnRateAgainEachPictureHasItsOwnSound) {
    for (double other : {24.0, 25.0, 30000.0 / 1001, 60.0}) {
        SCOPED_TRACE(other);
        auto own = MakeObject<Player>();
        own->tree.Set("active_frc", 0);
        Source source(Video(50));
        int pictures = 0;
        auto play = [&](const Z_VID_PROPS& output, int count) {
            own->Want(output);
            for (int i = 0; i < count; ++i, ++pictures) own->Put(source.Next().Get());
        };
        // The count grows from 1 to 12 so that the change back comes at differing places within an
        // output frame. Four frames at the source's own rate follow, and by then picture and sound
        // must match again. The source isn't restarted between the rounds, so an error that piled
        // up would show in later ones.
        for (int count = 1; count <= 12; ++count) {
            play(Video(other), count);
            play({}, 4);
            const Sent last = own->WaitFor(1).back();
            EXPECT_EQ(last.Picture(), pictures - 1);
            EXPECT_NEAR(last.Sound().at(0), Source::ValueAt((pictures - 1) * 960), 2) << count;
        }
    }
}

// The last one before the change may still wait for the pacing thread.
TEST_F(ConvertSound, AnotherPaceLeavesOutNoPictureAndNoSound) {
    player->Want(Video(5, eZI_Progressive, 128, 64));    // slow: nothing is repeated for lack of input
    // The receiver is slow on purpose. Where frames leave on the pacing thread, the mode is
    // changed while an earlier frame may still be on its way.
    player->onFrame = [](IUnknown*, IZFFrame_I*) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));    // meanwhile the next one comes
        return S_OK;
    };
    Source source(Video(5));
    // The order takes each of the six changes between the modes 0, 1 and 2 once. It ends with 0,
    // where a frame has left when Put returns, so that WaitFor(0) below finds the full 7 * 3 = 21
    // frames.
    for (int mode : {0, 2, 1, 2, 0, 1, 0}) {
        player->tree.Set("active_frc", mode);
        for (int i = 0; i < 3; ++i) player->Put(source.Next().Get());
    }
    const std::vector<Sent> sent = player->WaitFor(0);
    ASSERT_EQ(sent.size(), 21u);
    for (int i = 0; i < 21; ++i) {
        EXPECT_EQ(sent[i].Picture(), i);
        EXPECT_EQ(sent[i].Sound().at(0), Source::ValueAt(i * 9600)) << i;
    }
}

TEST_F(ConvertSound, SoundAloneTellsItsPlaceBehindAnotherSpeed) {
    player->Want(Z_AUD_PROPS{1, 48000, 16, 0});
    Z_AV_PROPS props{};
    props.audProps = {1, 48000, 16, 0};
    for (int i = 0; i < 15; ++i) {
        // Ten frames run at double speed, then five at normal speed. There is no picture whose
        // number could tell the place, so the samples have to: 15 * 1920 = 28800 values in a
        // rising row still fit into 16 bits.
        player->rate = i < 10 ? 2 : 1;
        std::vector<int16_t> samples(1920);
        for (int k = 0; k < 1920; ++k) samples[k] = Source::ValueAt(i * 1920 + k);
        ComPtr<IZFFrame_I> frame;
        ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, 1920, samples.data(), frame.Put()), S_OK);
        const Z_TIME time{i * 400000, (i + 1) * 400000, {}, i == 0};
        frame->FrameTimeSet(&time);
        player->Put(frame.Get());
    }
    const Sent last = player->WaitFor(1).back();
    // The value of the first sample, less one, is its place in the input. Divided by 48000 it must
    // agree with the frame's start to a millisecond; a start counted from the output frames would
    // fall behind, because two inputs went into one output at first.
    EXPECT_NEAR(ToSeconds(last.Start()), (last.Sound()[0] - 1) / 48000.0, 0.001);
}

// A recorder counts both: after many short films of all kinds there are as many samples as the frames last, and nowhere
// is a hole between two films.
TEST_F(ConvertSound, EachFrameHasExactlyItsSound) {
    const double ntsc = 1000.0 / 1001;
    for (double rate : {25.0, 30 * ntsc, 50.0, 60 * ntsc}) {
        SCOPED_TRACE(rate);
        auto own = MakeObject<Player>();
        own->tree.Set("active_frc", 0);
        own->Want(Video(rate));
        own->Want(Z_AUD_PROPS{1, 48000, 16, 0});
        // Picture rate, sample rate and speed repeat after 5, 3 and 7 films. These share no
        // factor, so each combination has come up after 105 of the 120 films. The lengths run from
        // 4 to 14 frames, so the films end at various places within an output frame.
        for (int film = 0; film < 120; ++film) {
            const double rates[] = {rate, 25, 30 * ntsc, rate, 60 * ntsc};
            own->rate = film % 7 == 6 ? 1.1 : 1;
            Source source(Video(rates[film % 5]), {1, film % 3 == 2 ? 44100 : 48000, 16, 0});
            const int frames = 4 + film % 11;
            for (int i = 0; i < frames; ++i) own->Put(source.Next(i == frames - 1 ? 1u * eZFF_Last : 0u).Get());
        }
        double samples = 0, silent = 0;
        const std::vector<Sent> sent = own->WaitFor(0);
        for (size_t i = 0; i < sent.size(); ++i) {
            EXPECT_NEAR(double(sent[i].Length()), 1e7 / rate, 1);
            const std::vector<int16_t> sound = sent[i].Sound();
            samples += double(sound.size());
            // The running sum is checked instead of the single frame. At 29.97 a frame needs
            // 1601.6 samples, so the frames must differ in size, but five of them have to make
            // 8008. The sum may stray by about one sample and must not drift.
            ASSERT_NEAR(samples, double(i + 1) * 48000 / rate, 1.01) << i;
            // Padding with silence would leave the sum right, so the zeros are counted too.
            silent += double(std::ranges::count(sound, 0));
        }
        EXPECT_LT(silent, 5);    // where a change of the sample rate swings through it
    }
}

// The last frame of 15 at 29.97 lasts for half a frame longer than they do. A tone neither jumps nor turns back there.
TEST_F(ConvertSound, AnItemsSoundGoesOnUntilItsLastFrameIsOver) {
    player->Want(Video(25));
    Source source(Video(30000.0 / 1001), {1, 48000, 16, 0});
    // Fifteen frames last 500.5 ms and hold about 24024 samples. Twelve outputs of 1920 use 23040,
    // so the thirteenth has some 984 of its own and lacks about 936. What fills them must carry
    // the tone on.
    for (int i = 0, place = 0; i < 15; ++i) {
        const ComPtr<IZFFrame_I> frame = source.Next(i == 14 ? 1u * eZFF_Last : 0u);
        std::vector<int16_t> tone = Sent(frame.Get()).Sound();
        // The frames at this rate don't have the same number of samples, so the tone is written
        // over whatever the frame brought, with one running place. It bends by about 10000 * 0.05
        // * 0.05 = 25, well under the limit of 100 below.
        for (int16_t& sample : tone) sample = int16_t(std::lround(10000 * std::sin(place++ * 0.05)));
        frame->FrameAudioSet_I(int32_t(tone.size() * 2), tone.data());
        player->Put(frame.Get());
    }
    const auto sent = player->WaitFor(13);
    ASSERT_EQ(sent.size(), 13u);
    const std::vector<int16_t> end = sent.back().Sound();
    ASSERT_EQ(end.size(), 1920u);
    for (size_t k = 2; k < end.size(); ++k) ASSERT_LT(std::abs(end[k] - 2 * end[k - 1] + end[k - 2]), 100) << k;
}

// The same with a tone that ends so many samples before its last picture. Repeated, that end would be heard as a buzz.
TEST_F(ConvertSound, ASoundThatEndsBeforeTheLastPictureIsNotHeardAgain) {
    player->Want(Video(25));
    int frames = 0;
    // Each film has 5 * 960 = 4800 samples, which is two and a half outputs, so three frames go
    // out. The tone stops the given number of samples before the end of the film.
    for (const int silence : {20, 50, 120, 170, 230}) {
        Source source(Video(50), {1, 48000, 16, 0});
        for (int i = 0, place = 0; i < 5; ++i) {
            const ComPtr<IZFFrame_I> frame = source.Next(i == 4 ? 1u * eZFF_Last : 0u);
            std::vector<int16_t> tone(960);
            for (int16_t& sample : tone)
                sample = place < 4800 - silence ? int16_t(std::lround(10000 * std::sin(place++ * 0.13))) : int16_t(0);
            frame->FrameAudioSet_I(1920, tone.data());
            player->Put(frame.Get());
        }
        // The count is carried over the rounds, since WaitFor looks at what the player has sent in
        // all.
        const std::vector<int16_t> end = player->WaitFor(frames += 3).back().Sound();
        ASSERT_EQ(end.size(), 1920u);
        EXPECT_GT(std::ranges::max(end), 9000);
        // The third output begins at sample 3840, so the tone in it ends at 960 - silence. For 20
        // that leaves 940 samples of tone and then 20 + 960 = 980 zeros: the film's own silence
        // and the half frame behind its end. The check of the maximum above makes sure that the
        // tone itself hasn't been silenced.
        EXPECT_EQ(std::vector(end.begin() + 960 - silence, end.end()), std::vector<int16_t>(960 + silence, 0));
    }
}

// What a film leaves in the resampler is too short for a frame, and would be heard as a buzz.
TEST_F(ConvertSound, AFilmWithoutSoundBeginsInSilence) {
    player->Want(Video(25, eZI_Progressive, 32, 16));
    player->Want(Z_AUD_PROPS{1, 48000, 16, 0});
    Source loud(Video(25), {1, 44100, 16, 0}), mute(Video(25));
    for (int i = 0; i < 5; ++i) player->Put(loud.Next(i == 4 ? 1u * eZFF_Last : 0u).Get());
    for (int i = 0; i < 5; ++i) {
        const ComPtr<IZFFrame_I> frame = mute.Next();
        frame->FrameAudioSet_I(0, nullptr);
        player->Put(frame.Get());
    }
    const auto sent = player->WaitFor(9);
    ASSERT_GE(sent.size(), 9u);
    for (size_t i = 0; i < 9; ++i) {
        const std::vector<int16_t> sound = sent[i].Sound();
        EXPECT_EQ(sound.size(), 1920u) << i;
        // Both directions are tested at once: the first five frames must not be wholly silent, and
        // the later ones must be, down to the last sample. A few resampled samples left from the
        // first film would already fail it.
        EXPECT_EQ(std::ranges::count(sound, 0) == 1920, i >= 5) << i;
    }
}

// Each repeat brings as much sound as an output frame needs.
TEST_F(ConvertSound, APauseSoundsLikeItsFrame) {
    player->Want(Video(50));
    Source source(Video(25));
    player->Put(source.Next().Get());
    const ComPtr<IZFFrame_I> held = source.Next();
    for (int i = 0; i < 10; ++i) {
        ComPtr<IZFFrame_I> repeat;
        CloneFrame(held.Get(), repeat.Put(), eZFC_Reference);
        // The value 7 marks the sound of the repeats. There are 960 stereo samples of 4 bytes, 20
        // ms, which is one output frame at 50, although the held picture comes from a source at
        // 25.
        std::vector<int16_t> sound(960 * 2, 7);
        repeat->FrameAudioSet_I(960 * 4, sound.data());
        const Z_TIME time{400000, 600000, {}, eZFF_Pause};
        repeat->FrameTimeSet(&time);
        player->Put(repeat.Get());
    }
    // The first frame lasts 40 ms and gives two outputs, then each of the ten repeats gives one.
    // The repeats must keep eZFF_Pause and must not be marked with eZFF_Dup, which the check of
    // both flags together covers.
    const auto sent = player->WaitFor(12);
    ASSERT_EQ(sent.size(), 12u);
    for (size_t i = 2; i < 12; ++i) {
        EXPECT_EQ(sent[i].Sound(), std::vector<int16_t>(960, 7));
        EXPECT_EQ(sent[i].Flags() & (eZFF_Dup | eZFF_Pause), eZFF_Pause);
    }
}

TEST_F(ConvertSound, SoundAloneIsCutIntoFrames) {
    player->Want(Video(25));
    Z_AV_PROPS props{};
    props.audProps = {1, 48000, 16, 0};
    std::vector<int16_t> second(48000);
    for (size_t i = 0; i < second.size(); ++i) second[i] = Source::ValueAt(int64_t(i));
    ComPtr<IZFFrame_I> frame;
    ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, 48000, second.data(), frame.Put()), S_OK);
    // The second of sound begins at 0.5 s, not at zero, so the frames cut from it have to count
    // their starts from the input's time. Only the first of them may carry the break.
    const Z_TIME time{5000000, 15000000, {}, eZFF_Break};
    frame->FrameTimeSet(&time);
    player->Put(frame.Get());
    const auto sent = player->WaitFor(25);
    ASSERT_EQ(sent.size(), 25u);
    for (int i = 0; i < 25; ++i) {
        EXPECT_EQ(sent[i].Start(), 5000000 + i * 400000);
        EXPECT_EQ(sent[i].Length(), 400000);
        EXPECT_EQ(sent[i].Sound().size(), 1920u);
        EXPECT_EQ(sent[i].Sound()[0], Source::ValueAt(i * 1920));
        EXPECT_EQ(sent[i].Picture(), -4);    // black
        EXPECT_EQ(sent[i].Flags() & eZFF_Break, i == 0 ? 1u : 0u);
    }
}

// However little is left for it: the frames before it have the rest of the period.
TEST_F(ConvertSound, SoundAloneGoesOnUntilItsLastFrameIsOver) {
    player->Want(Z_AUD_PROPS{1, 48000, 16, 0});
    Z_AV_PROPS props{};
    props.audProps = {1, 48000, 16, 0};
    props.vidProps.dblRate = 30000.0 / 1001;
    // The rate of 29.97 comes with the input, though it has no pictures, and ten such frames take
    // 10 * 1601.6 = 16016 samples. The rest is shorter than one more frame in each case, even
    // 1500, and must still bring an eleventh.
    for (int rest : {1, 100, 500, 1500}) {
        std::vector<int16_t> tone(16016 + rest);    // of ten frames
        for (size_t i = 0; i < tone.size(); ++i) tone[i] = int16_t(std::lround(10000 * std::sin(double(i) * 0.05)));
        ComPtr<IZFFrame_I> frame;
        ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, int(tone.size()), tone.data(), frame.Put()), S_OK);
        const Z_TIME time{0, AudioPropsSamplesToTime(&props.audProps, int(tone.size())), {}, eZFF_Break | eZFF_Last};
        frame->FrameTimeSet(&time);
        const size_t before = player->WaitFor(0).size();
        player->Put(frame.Get());
        const auto sent = player->WaitFor(0);
        ASSERT_EQ(sent.size(), before + 11) << rest;
        std::vector<int16_t> heard;
        for (size_t i = before; i < sent.size(); ++i)
            for (int16_t sample : sent[i].Sound()) heard.push_back(sample);
        // The samples of all frames are joined first, so the seams between them are tested like
        // any other place. The tone bends by about 25 on its own; a jump to silence or back would
        // exceed 300 unless it fell close to a zero crossing.
        for (size_t k = 2; k < heard.size(); ++k)
            ASSERT_LT(std::abs(heard[k] - 2 * heard[k - 1] + heard[k - 2]), 300) << rest << ' ' << k;
    }
}

TEST_F(ConvertSound, SoundAloneEndsWithAWholeFrameAlsoForASingleSample) {
    player->Want(Z_AUD_PROPS{1, 48000, 16, 0});
    Z_AV_PROPS props{};
    props.audProps = {1, 48000, 16, 0};
    props.vidProps.dblRate = 50;
    const std::vector<int16_t> tone(960, 1000);
    int64_t start = 0;
    // The first input fills one frame at 50 exactly and begins the stretch. The second has a
    // single sample and ends it. Since start is above 0 only for the second one, it also chooses
    // the flags.
    for (const int samples : {960, 1}) {
        ComPtr<IZFFrame_I> frame;
        ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, samples, tone.data(), frame.Put()), S_OK);
        const int64_t end = start + AudioPropsSamplesToTime(&props.audProps, samples);
        const Z_TIME time{start, end, {}, start > 0 ? eZFF_Last : eZFF_Break};
        frame->FrameTimeSet(&time);
        player->Put(frame.Get());
        start = end;
    }
    const auto sent = player->WaitFor(2);
    ASSERT_EQ(sent.size(), 2u);
    for (const auto& frame : sent) EXPECT_EQ(frame.Sound().size(), tone.size());
}

// It goes on behind that with what follows. Only its last milliseconds pass into what fills the frame.
TEST_F(ConvertSound, SoundAloneIsHeardUpToWhatInterruptsIt) {
    constexpr size_t kSamples = 3 * 1920, kFade = 120;    // of three and a half frames
    // The film that interrupts is either sound alone or has pictures, and both have to leave the
    // old film its sound. 5760 samples are about 3.6 frames of 1601.6, so the fourth frame is
    // incomplete when the other film comes.
    for (double rate : {0.0, 25.0}) {                     // of the other film's pictures; 0: it has none
        const auto own = MakeObject<Player>(), other = MakeObject<Player>();
        own->Want(Z_AUD_PROPS{1, 48000, 16, 0});
        Z_AV_PROPS props{};
        props.audProps = {1, 48000, 16, 0};
        props.vidProps.dblRate = 30000.0 / 1001;
        std::vector<int16_t> film(kSamples);
        for (size_t i = 0; i < kSamples; ++i) film[i] = Source::ValueAt(int64_t(i));
        ComPtr<IZFFrame_I> frame, news;
        ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, int(kSamples), film.data(), frame.Put()), S_OK);
        const Z_TIME time{0, 1200000, {}, eZFF_Break};
        frame->FrameTimeSet(&time);
        own->Put(frame.Get());
        ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, 1920, film.data(), news.Put()), S_OK);
        news->FrameTimeSet(&time);
        if (rate > 0) news = Source(Video(rate)).Next();
        // The other film comes under another name and with another player's identity, straight
        // into this player's converter. That change is what makes the unfinished frame go out.
        own->converter.ConvertAndOutputFrame(u"news", other->Identity(), news.Get());
        std::vector<int16_t> heard;
        for (const Sent& sent : own->WaitFor(4))
            for (int16_t sample : sent.Sound()) heard.push_back(sample);
        // The mismatch finds the first heard sample that differs from the film. It may come no
        // sooner than 5760 - 120 = 5640, so at most the last 2.5 ms may be blended into what
        // follows.
        const auto [left, right] = std::ranges::mismatch(film, heard);
        EXPECT_GE(left - film.begin(), int(kSamples - kFade)) << rate;
    }
}

// Neither do their lengths fit into 100 ns, nor does a converter of sample rates give back at once all that it gets.
TEST_F(ConvertSound, SoundAloneHasNoGapsInItsTimes) {
    for (int rate : {44100, 48000}) {
        auto own = MakeObject<Player>();
        own->Want(Z_AUD_PROPS{1, rate, 16, 0});
        Z_AV_PROPS props{};
        props.audProps = {1, 44100, 16, 0};
        for (int i = 0; i < 100; ++i) {
            ComPtr<IZFFrame_I> frame;
            ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, 1024, nullptr, frame.Put()), S_OK);
            // Each boundary is rounded from its own index instead of adding up rounded lengths, so
            // the error doesn't grow. 1024 samples take 232199.55 units, so the first two inputs
            // last 232200 and 232199.
            const Z_TIME time{std::llround(i * 1024e7 / 44100), std::llround((i + 1) * 1024e7 / 44100), {}, i == 0};
            frame->FrameTimeSet(&time);
            own->Put(frame.Get());
        }
        const auto sent = own->WaitFor(69);
        for (size_t i = 1; i < sent.size(); ++i) EXPECT_EQ(sent[i].Start(), sent[i - 1].Start() + sent[i - 1].Length());
    }
}

// Its repeats last as long as one of the other frames, and not always to the sample.
TEST_F(ConvertSound, SoundAloneKeepsItsPlaceInAPause) {
    player->Want(Z_AUD_PROPS{1, 48000, 16, 0});
    Z_AV_PROPS props{};
    props.audProps = {1, 48000, 16, 0};
    for (int i = 0; i < 40; ++i) {
        const bool isHeld = i >= 5;
        ComPtr<IZFFrame_I> frame;
        // The repeats bring from 1905 to 1939 samples, some fewer and some more than the 1920 of
        // 40 ms. Their start stays at 5 * 400000 = 2000000, and the surplus or lack must not move
        // the outputs away from it.
        ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, isHeld ? 1900 + i : 1920, nullptr, frame.Put()), S_OK);
        const int64_t start = std::min(i, 5) * 400000;
        const Z_TIME time{start, start + 400000, {}, isHeld ? uint32_t{eZFF_Pause} : i == 0};
        frame->FrameTimeSet(&time);
        player->Put(frame.Get());
    }
    const auto sent = player->WaitFor(39);
    for (size_t i = 5; i < sent.size(); ++i) EXPECT_EQ(sent[i].Start(), 2000000) << i;
}

// What the last stretch left behind doesn't count: it is dropped there.
TEST_F(ConvertSound, AStretchBeginsWithAllItsSound) {
    player->Want(Video(30000.0 / 1001, eZI_Field1First));
    for (int stretch = 0; stretch < 5; ++stretch) {
        Source source(Video(50));
        // The stretches last from 200 to 280 ms and mostly end within an output frame, so a
        // differing rest is left behind. If it were kept, it would add up over the five stretches.
        for (int i = 0; i < 10 + stretch; ++i) player->Put(source.Next().Get());
    }
    EXPECT_EQ(player->Statistic("audio.overflow"), -1);
}

// A jump comes while the first frame of the stretch before still waits for its second half.
TEST(ConvertStretch, AFrameThatWaitsKeepsItsSoundWhenAnotherOneBegins) {
    // The mode goes to active_frc, the second member holds the flags of the frame that waits, and
    // the third those of the film that cuts in.
    struct Case {
        int mode;
        uint32_t before, flags;
    };
    const auto sender = MakeObject<Player>();
    for (const auto& [mode, before, flags] :
         {Case{1, 0, 0}, Case{0, 0, 0}, Case{0, 0, eZFF_Live}, Case{0, eZFF_Live, eZFF_Live}}) {
        SCOPED_TRACE(testing::Message() << mode << ' ' << before << ' ' << flags);
        auto player = MakeObject<Player>();
        player->tree.Set("active_frc", mode);
        player->Want(Video(25));
        Source left(Video(50)), next(Video(50));
        // Ten pictures are skipped so that the second film's sound begins at 10 * 960 = 9600. Its
        // samples can then be told from those of the first film, which has just 960.
        for (int i = 0; i < 10; ++i) next.Next();
        player->Put(left.Next(before).Get());
        for (uint32_t begins : {1u * eZFF_Break, 0u})
            player->converter.ConvertAndOutputFrame(u"next", sender->Identity(), next.Next(flags | begins).Get());
        const auto sent = player->WaitFor(2);
        EXPECT_EQ(sent[0].Sound().at(0), Source::ValueAt(0));
        // The first output has only 20 ms of its own for 40 ms. What fills it may be anything up
        // to the end of that film, but a sample of 9600 or more would have come from the next one.
        EXPECT_LE(std::ranges::max(sent[0].Sound()), Source::ValueAt(960));
        EXPECT_EQ(sent[1].Sound().at(0), Source::ValueAt(9600));
    }
}

// The other one is recalled before the frame that waits, which begins a stretch too, can go out.
TEST(ConvertStretch, AFrameThatWaitsKeepsItsSoundWhenTheNextOneIsRecalled) {
    std::latch holds(1), letGo(1);
    auto player = MakeObject<Player>();
    player->Want(Video(25));
    // The first call blocks until letGo is counted down, which this thread does much later. It
    // therefore has to come on another thread, so the player is left with its default for
    // active_frc; with each frame sent from within Put, the test would wait for itself.
    player->onFrame = [&, isFirst = true](IUnknown*, IZFFrame_I*) mutable {
        if (std::exchange(isFirst, false)) {
            holds.count_down();
            letGo.wait();
        }
        return S_OK;
    };
    Source first(Video(50)), second(Video(50)), third(Video(50));
    for (int i = 0; i < 10; ++i) second.Next();
    for (int i = 0; i < 20; ++i) third.Next();
    for (int i = 0; i < 2; ++i) player->Put(first.Next().Get());
    // From here the receiver is known to hold the first frame, so what is put next has to queue
    // behind it.
    holds.wait();
    player->Put(second.Next(eZFF_Break).Get());
    const ComPtr<IZFFrame_I> next = third.Next(eZFF_Break);
    {
        // While this scope lasts, the wait in Put is told that its frame is recalled, and Put
        // gives up with E_ABORT. The scope must have ended before the same frame is put again
        // below, or that call would be given up too.
        const std::function<bool()> isRecalled = [] { return true; };
        const KeptFrameScope recalled(isRecalled);
        EXPECT_EQ(player->Put(next.Get()), E_ABORT);
    }
    letGo.count_down();
    player->Put(next.Get());
    player->Put(third.Next().Get());
    const auto sent = player->WaitFor(3);
    // The second film begins at picture 10 and the third at picture 20, so their sound starts at
    // 9600 and 19200. The attempt that was given up must neither take the waiting frame's sound
    // nor leave its own behind twice.
    EXPECT_EQ(sent[1].Sound().at(0), Source::ValueAt(9600));
    EXPECT_EQ(sent[2].Sound().at(0), Source::ValueAt(19200));
}

// The same where it waits for its second field.
TEST(ConvertStretch, AFirstFieldHasOnlyItsOwnSoundWhenAnotherFilmBegins) {
    // The first film has at most ten pictures, at 23.976 about 20020 samples, and the next one
    // begins at 25 * 960 = 24000. So the value of a sample tells which film it belongs to.
    constexpr int kBegins = 25;    // the next film, with this picture
    const auto sender = MakeObject<Player>();
    for (int mode : {0, 1})
        for (double rate : {24000.0 / 1001, 30000.0 / 1001, 60000.0 / 1001})
            for (int pictures = 1; pictures <= 10; ++pictures) {
                SCOPED_TRACE(testing::Message() << mode << ' ' << rate << ' ' << pictures);
                auto player = MakeObject<Player>();
                player->tree.Set("active_frc", mode);
                player->Want(Video(25, eZI_Field1First));
                std::vector<bool> isNext;
                player->onFrame = [&](IUnknown* from, IZFFrame_I*) {
                    // The pointer is kept as a mere yes or no. It is expected to be null for
                    // frames put through the player itself, and set for those sent with the
                    // sender's identity.
                    isNext.push_back(from);
                    return S_OK;
                };
                Source left(Video(rate)), next(Video(50));
                for (int i = 0; i < kBegins; ++i) next.Next();
                for (int i = 0; i < pictures; ++i) player->Put(left.Next().Get());
                for (int i = 0; i < 6; ++i)
                    player->converter.ConvertAndOutputFrame(u"next", sender->Identity(),
                                                            next.Next(i == 0 ? 1u * eZFF_Break : 0u).Get());
                // How many frames come before the next film depends on the rate and the count, so
                // the wait grows by one frame at a time until picture 27 or a later one has gone
                // out.
                std::vector<Sent> sent;
                while (sent.empty() || sent.back().Picture() < kBegins + 2) sent = player->WaitFor(sent.size() + 1);
                // The callback writes to isNext, so the player is closed before that is read. It
                // also has to end before isNext goes out of scope, which happens earlier than the
                // release of the player declared above it.
                player->Close();
                int samples = 0;    // of the next film
                for (size_t i = 0; i < sent.size(); ++i) {
                    // Picture, sender and sound must agree about the film. For the next film each
                    // sample is checked against a count that runs on over the frames, so its sound
                    // must begin at 24000 and have no gap; for the first film it is enough that
                    // the value lies below that.
                    const bool isOfNext = sent[i].Picture() >= kBegins;
                    EXPECT_EQ(isNext[i], isOfNext) << i;
                    const std::vector<int16_t> sound = sent[i].Sound();
                    ASSERT_EQ(sound.size(), 1920U);
                    for (int16_t sample : sound) {
                        const bool fits = isOfNext ? sample == Source::ValueAt(kBegins * 960 + samples++)
                                                   : sample < Source::ValueAt(kBegins * 960);
                        ASSERT_TRUE(fits) << i << ' ' << sample;
                    }
                }
            }
}

// Some sound always waits, whose samples may be of the width that was wanted before.
TEST_F(ConvertSound, AnotherWidthCountsAtOnce) {
    for (int width : {0, 64}) {    // without pictures, and with converted ones
        auto own = MakeObject<Player>();
        if (width) own->Want(Video(25, eZI_Progressive, 2 * width, width));
        Z_AV_PROPS props{width ? Video(25) : Z_VID_PROPS{}, {1, 48000, 16, 0}, {}, 0};
        // 16384 is half of the 16-bit range, so it reads 0.5 as a float. Samples of the earlier
        // width taken for floats would hardly give that value.
        const std::vector<int16_t> half(1920, 16384);
        for (int i = 0; i < 10; ++i) {
            // Five frames are wanted with 24 bits, the others with -32, which means 32-bit floats,
            // as the reading below shows.
            own->Want(Z_AUD_PROPS{1, 48000, i < 5 ? 24 : -32, 0});
            ComPtr<IZFFrame_I> frame;
            ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, 1920, half.data(), frame.Put()), S_OK);
            const Z_TIME time{i * 400000, (i + 1) * 400000, {}, i == 0};
            frame->FrameTimeSet(&time);
            own->Put(frame.Get());
        }
        const Sent last = own->WaitFor(10)[9];
        EXPECT_EQ(last.content.props.audProps.nBitsPerSample, -32);
        ASSERT_GE(last.content.audioBytes, 1600 * 4);
        float sample = 0;
        // Byte 4000 is sample 1000, well inside the frame. Copying the bytes avoids reading a
        // float through a pointer that may not be aligned for it.
        std::memcpy(&sample, last.content.audio + 4000, 4);
        EXPECT_NEAR(sample, 0.5, 0.001);
    }
}

TEST_F(ConvertSound, SilenceFollowsSoundAlone) {
    for (int width : {64, 32}) {    // passes, or is converted
        const auto own = MakeObject<Player>();
        own->tree.Set("active_frc", 0);
        own->Want(Video(25, eZI_Progressive, width, width / 2));
        Z_AV_PROPS props{};
        props.audProps = {1, 44100, 16, 0};
        ComPtr<IZFFrame_I> alone;
        ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, 1764, nullptr, alone.Put()), S_OK);
        const Z_TIME time{0, 400000, {}, eZFF_Break | eZFF_Last};
        alone->FrameTimeSet(&time);
        own->Put(alone.Get());
        const ComPtr<IZFFrame_I> mute = Source(Video(25)).Next();
        // The properties are read back from the picture's frame, then only the sound format is
        // cleared. With its samples removed too, the frame says nothing about sound, so the
        // silence must take the format of the sound before it: 44100 / 25 = 1764 samples.
        mute->FrameAVPropsGet(&props);
        props.audProps = {};
        mute->FrameAVPropsSet(&props);
        mute->FrameAudioSet_I(0, nullptr);
        own->Put(mute.Get());
        EXPECT_EQ(own->WaitFor(2).at(1).Sound(), std::vector<int16_t>(1764)) << width;
    }
}

// The rest of it would make the sound of all pictures late.
TEST_F(ConvertSound, SoundAloneLeavesNothingForPictures) {
    player->Want(Z_AUD_PROPS{1, 48000, 16, 0});
    Z_AV_PROPS props{};
    props.audProps = {1, 48000, 16, 0};
    ComPtr<IZFFrame_I> alone;
    ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, 4000, nullptr, alone.Put()), S_OK);
    const Z_TIME time{0, 833333, {}, eZFF_Break};
    alone->FrameTimeSet(&time);
    player->Put(alone.Get());
    player->Put(Source(Video(25)).Next().Get());
    const std::vector<int16_t> sound = player->WaitFor(3).back().Sound();
    EXPECT_EQ(sound.size(), 1920u);
    // The input of sound alone was made without samples, and a rest of it would put zeros in
    // front. The picture's own sound begins with a value other than zero, so that must be the
    // first one heard.
    EXPECT_NE(sound.front(), 0);
}

TEST_F(ConvertSound, ABreakWaitsForSoundThatFillsAFrame) {
    player->Want(Video(25));
    Z_AV_PROPS props{};
    props.audProps = {1, 48000, 16, 0};
    // Four inputs of 1440 samples make 5760, exactly three outputs of 1920. The first input is too
    // short for a frame, so its break has to be remembered until the second one completes it, and
    // must then appear just once.
    for (int i = 0; i < 4; ++i) {    // of 30 ms
        ComPtr<IZFFrame_I> frame;
        ASSERT_EQ(FactoryCreateFrameFromMem(props, nullptr, 1440, nullptr, frame.Put()), S_OK);
        const Z_TIME time{i * 300000, (i + 1) * 300000, {}, i == 0 ? 1U * eZFF_Break : 0U};
        frame->FrameTimeSet(&time);
        player->Put(frame.Get());
    }
    const auto sent = player->WaitFor(3);
    ASSERT_EQ(sent.size(), 3u);
    for (int i = 0; i < 3; ++i) EXPECT_EQ(sent[i].Flags() & eZFF_Break, i == 0 ? 1u : 0u);
}

}    // namespace
}    // namespace nolvaret::convert
