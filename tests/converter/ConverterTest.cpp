/*
 * Checks the frame converter from two sides. Some tests play clips through a list with
 * `object::zfconverter` on and off and compare sound, times and pictures; others call
 * `ZFrameConverter` or `OutsideConverter` directly on frames made in memory. Lists find the
 * converter by `CLSID_ZFrameConverter`, so a test that uses it registers a class under that id
 * before it plays: the real one, or `Tripler`, which multiplies frames or fails on request. What
 * such a class tells the tests stands in static or namespace variables, since the list makes the
 * object itself.
 */
#include <atomic>
#include <cstdlib>
#include <thread>

#include "family/converter/ZFrameConverter.h"
#include "formats/VideoFormats.h"
#include "output/OutsideConverter.h"
#include "tests/playlist/KeptFrames.h"

namespace nolvaret {
namespace {

using testing::ElementsAre;
using testing::SizeIs;

// A clip of 25 frames comes out as 50, so size and rate both have to change on the way.
std::vector<KeptFrame> PlayAs720p50(bool usesConverter) {
    KeepingList list;
    list.Set("object::zfconverter", usesConverter ? "true" : "false");
    const Z_VID_PROPS format = MakeVideoProps(eZVF_HD720_50p);
    list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
    list.Add(MakeClip({.frames = 25, .height = 180}));
    return list.PlayToEnd();
}

// Counts what the class factory makes. It must read 0 after the run without the option and 1 after
// the other, so one converter serves the whole clip.
int realConverters = 0;

TEST(Converter, GivesWhatThePlayersOwnConversionGives) {
    RegisterClasses({{CLSID_ZFrameConverter, [](IUnknown* outer, const GUID& id, void** object) {
                          ++realConverters;
                          return CreateObject<ZFrameConverter>(outer, id, object);
                      }}});
    const std::vector<KeptFrame> without = PlayAs720p50(false);
    EXPECT_EQ(realConverters, 0);
    const std::vector<KeptFrame> with = PlayAs720p50(true);
    EXPECT_EQ(realConverters, 1);
    // The loop below indexes both lists up to 49, so a wrong size has to end the test here.
    ASSERT_THAT(with, SizeIs(50));
    ASSERT_THAT(without, SizeIs(50));
    for (int i = 0; i < 50; ++i) {
        EXPECT_EQ(with[i].props.vidProps.eVideoFormat, eZVF_HD720_50p) << i;
        // At twice the rate each picture stands for two frames: 0, 0, 1, 1 and so on to 24, 24.
        EXPECT_EQ(with[i].Number(), i / 2);
        EXPECT_EQ(with[i].time.rtStartTime, without[i].time.rtStartTime) << i;
        // One frame lasts 1/50 s: 48000 / 50 = 960 samples for each of two channels.
        EXPECT_THAT(with[i].Samples(), SizeIs(2 * 960)) << i;
        // Compared inside EXPECT_TRUE, so that a failure doesn't print both sample lists.
        EXPECT_TRUE(with[i].Samples() == without[i].Samples()) << i;
    }
}

TEST(Converter, APictureBehindAFilmHasItsSilence) {
    RegisterClasses({{CLSID_ZFrameConverter, CreateObject<ZFrameConverter>}});
    // The first film has to be converted in rate and size, while the second already has 1280 x 720
    // at 50. The still picture must get its sound after either. What is checked is the amount of
    // samples, not that they are zero.
    const std::string small = MakeClip({.frames = 10}),
                      fits = MakeClip({.name = "fits.mkv", .frames = 10, .rate = 50, .width = 1280, .height = 720});
    for (bool usesConverter : {false, true}) {
        for (const std::string& film : {small, fits}) {
            SCOPED_TRACE(film + (usesConverter ? " with the converter" : ""));
            KeepingList list;
            list.Set("object::zfconverter", usesConverter ? "true" : "false");
            const Z_VID_PROPS format = MakeVideoProps(eZVF_HD720_50p);
            list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
            list.Add(film);
            list.Add("red", "duration=0.2");
            for (const KeptFrame& frame : list.PlayToEnd()) EXPECT_THAT(frame.Samples(), SizeIs(2 * 960));
        }
    }
}

TEST(Converter, APictureIsCroppedAndTurnedBeforeItIsFittedAlsoInAFade) {
    RegisterClasses({{CLSID_ZFrameConverter, CreateObject<ZFrameConverter>}});
    // Brightness rises at different rates across and down, from 40 to about 209, so a wrong turn,
    // side or crop changes the picture.
    const std::string film = MakeClip({.name = "slope.mkv",
                                       .frames = 10,
                                       .width = 320,
                                       .height = 180,
                                       .video = "-vf geq=lum='40+X/4+Y/2':cb=128:cr=128 -c:v ffv1"});
    for (auto [option, value] : {std::pair("object::rotate", "left"), {"object::crop", "10%,10%,0,0"}}) {
        const auto play = [&](const char* usesConverter) {
            KeepingList list;
            list.Set("object::zfconverter", usesConverter);
            list.Set(option, value);
            const Z_VID_PROPS format = MakeVideoProps(eZVF_HD720_50p);
            list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
            list.Add(film);
            // The second item fades in over the first, so mixed frames are compared too.
            list.Add(film).As<IZProps>()->PropsSet(u"transition_in::time", u"0.2");
            return list.PlayToEnd();
        };
        const std::vector<KeptFrame> with = play("true"), without = play("false");
        ASSERT_EQ(with.size(), without.size());
        for (size_t i = 0; i < with.size(); ++i) {
            ASSERT_EQ(with[i].videoBytes, without[i].videoBytes);
            int64_t difference = 0;
            for (int at = 0; at < with[i].videoBytes; ++at)
                difference += std::abs(with[i].video[at] - without[i].video[at]);
            // The mean difference of a byte, rounded down, may be 0 or 1: the two ways needn't
            // agree to the bit.
            EXPECT_LT(difference / with[i].videoBytes, 2) << option << ' ' << i;
        }
    }
}

// The film gets brighter from left to right.
TEST(Converter, APauseShowsANewCrop) {
    RegisterClasses({{CLSID_ZFrameConverter, CreateObject<ZFrameConverter>}});
    TestList list;
    list.Set("object::zfconverter", "true");
    list.Set("object::crop", "0,0,50%,0");
    const Z_VID_PROPS format = MakeVideoProps(eZVF_HD720_50p);
    list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &format);
    list.Add(MakeClip({.name = "slope.mkv",
                       .frames = 50,
                       .width = 320,
                       .height = 180,
                       .video = "-vf geq=lum='50+X/2':cb=128:cr=128 -c:v ffv1"}));
    // Written by the watcher while the test waits in a loop, hence atomic. It begins at 0, which
    // is more than 8 away from 50, so the first wait needs a real frame.
    std::atomic<int> left{0};
    list.Watch([&](IZFrame* frame) {
        FrameContent content;
        content.Read(QueryFor<IZFFrame_I>(frame).Get());
        // With two bytes a pixel a row has 2560 bytes, so 720 * 1280 begins row 360, and the byte
        // after it is the luma of the first pixel.
        if (list.State() == eZS_Paused) left = content.video[720 * 1280 + 1];    // in the middle row
    });
    ASSERT_EQ(list.Start(), S_OK);
    list.file->FilePlayPause(0);
    const auto waitFor = [&](int luma) {
        while (std::abs(left - luma) > 8) std::this_thread::yield();
    };
    // The left half is kept, so the left edge shows X = 0: 50 + 0 / 2 = 50.
    waitFor(50);
    list.Set("object::crop", "50%,0,0,0");
    // Now the right half is kept and its edge is X = 160: 50 + 160 / 2 = 130.
    waitFor(130);
    // `left` is destroyed before `list`, so the list is closed while the watcher's reference still
    // holds.
    list.Close();
}

ComPtr<IZFFrame_I> MakeFrame(eZVideoFormat format) {
    Z_AV_PROPS props{};
    props.vidProps = MakeVideoProps(format);
    props.audProps = {2, 48000, 16, 0};
    ComPtr<IZFFrame_I> frame;
    // 1920 samples are the sound of one PAL frame: 48000 / 25.
    FactoryCreateFrameFromMem(props, nullptr, 1920, nullptr, frame.Put());
    return frame;
}

// What stays zero, here the sound, is not asked for, and the source's own is kept.
Z_AV_PROPS Target(const Z_VID_PROPS& video) {
    Z_AV_PROPS target{};
    target.vidProps = video;
    return target;
}

TEST(Converter, ChangesOnlyWhatTheTargetAsksOfThePicture) {
    const ComPtr<IZFFrame_I> source = MakeFrame(eZVF_PAL);
    SideDataSet(source.Get(), "mine", 5);
    auto convert = [&](const Z_VID_PROPS& video) {
        const Z_AV_PROPS target = Target(video);
        ComPtr<IZFFrame> result;
        // Begins at 1, so that the 0 expected below must come from Convert.
        int32_t more = 1;
        EXPECT_EQ(
            MakeObject<ZFrameConverter>()->Convert(0, source.As<IZFFrame>().Get(), &target, result.Put(), &more, u""),
            S_OK);
        EXPECT_EQ(more, 0);
        return KeptFrame(result.Get());
    };
    const KeptFrame large = convert(MakeVideoProps(eZVF_HD720_50p));
    EXPECT_EQ(large.props.vidProps.nWidth, 1280);
    // The target has 50 progressive frames, but the converter changes the size alone: rate and
    // fields stay those of PAL.
    EXPECT_EQ(large.props.vidProps.dblRate, 25);
    EXPECT_EQ(large.props.vidProps.eInterlace, eZI_Field1First);
    EXPECT_EQ(large.audioBytes, 1920 * 4);
    EXPECT_EQ(SideDataGet(large.frame.Get(), "mine").value, 5);

    Z_VID_PROPS onlyPixels{};
    onlyPixels.fccType = eZFCC_v210;
    const KeptFrame deep = convert(onlyPixels);
    EXPECT_EQ(deep.props.vidProps.fccType, eZFCC_v210);
    EXPECT_EQ(deep.props.vidProps.nWidth, 720);
}

// Makes three frames of one, or fails.
class Tripler final : public ComObject<Tripler, IZFrameConverter> {
public:
    using Exposes = Interfaces<IZFrameConverter>;
    // The answer is static and so holds for converters made later by the list. Call it before the
    // list plays.
    static void Register(HRESULT answer) {
        result = answer;
        RegisterClasses({{CLSID_ZFrameConverter, CreateObject<Tripler>}});
    }
    Tripler() { ++alive; }
    ~Tripler() { --alive; }

    HRESULT Convert(int32_t, IZFFrame* source, const Z_AV_PROPS*, IZFFrame** frame, int32_t* stillToCome,
                    const char16_t* text) override {
        // Kept before the failure is returned, so the settings of a failed call can be read too.
        settings = ToUtf8(text);
        if (FAILED(result)) return result;
        // Later calls for the same picture pass no source, so it is held for them. The count goes
        // 2, 1, 0, which makes three frames.
        if (source) source_ = source;
        *stillToCome = left_ = source ? 2 : left_ - 1;
        return CloneFrame(source_.Get(), frame, eZFC_Reference);
    }

    inline static HRESULT result = S_OK;
    inline static int alive = 0;
    inline static std::string settings;

private:
    ComPtr<IZFFrame> source_;
    int left_ = 0;
};

TEST(OutsideConverter, LivesOnlyWhileFramesNeedIt) {
    Tripler::Register(S_OK);
    PropertyTree options;
    OutsideConverter converter(options);
    OutsideConverter::Frames frames;
    const ComPtr<IZFFrame_I> pal = MakeFrame(eZVF_PAL);
    const Z_AV_PROPS ntsc = Target(MakeVideoProps(eZVF_NTSC));

    // An empty target asks for nothing, so no converter is even created.
    EXPECT_EQ(converter.SetupConverter(pal.Get(), {}, &frames, true, 1), S_FALSE);
    EXPECT_EQ(Tripler::alive, 0);
    EXPECT_EQ(converter.SetupConverter(pal.Get(), ntsc, &frames, true, 0), S_OK);
    EXPECT_THAT(frames, SizeIs(3));
    // A rate of 0 is passed on as 1, while -2 below goes through unchanged.
    EXPECT_EQ(Tripler::settings, "async='true' scaling_quality='auto' rate='1.000000'");
    // Changed after the converter was made: the options are read again at each setup.
    options.Set("object::scaling_quality", 4);
    converter.SetupConverter(pal.Get(), ntsc, &frames, false, -2);
    EXPECT_EQ(Tripler::settings, "async='false' scaling_quality='4' rate='-2.000000'");
    EXPECT_EQ(Tripler::alive, 1);
    // The frame already has the target's format, so the converter is let go.
    EXPECT_EQ(converter.SetupConverter(MakeFrame(eZVF_NTSC).Get(), ntsc, &frames, true, 1), S_FALSE);
    EXPECT_EQ(Tripler::alive, 0);
    EXPECT_EQ(converter.SetupConverter(nullptr, ntsc, &frames, true, 1), E_NOINTERFACE);
}

TEST(OutsideConverter, AllItsFramesGoOutAndAFailureLetsTheInputThrough) {
    auto play = [](HRESULT answer) {
        Tripler::Register(answer);
        KeepingList list;
        list.Set("object::zfconverter", "true");
        // Mono sound alone makes the conversion necessary.
        const Z_AUD_PROPS mono{1, 48000, 16, 0};
        list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &mono);
        // 0.08 s are two frames at 25 a second. Tripled they give six, and with a failing
        // converter the two come out as they are.
        list.Add(MakeClip({.frames = 25}), "out=0.08");
        std::vector<int> numbers;
        for (const KeptFrame& frame : list.PlayToEnd()) numbers.push_back(frame.Number());
        return numbers;
    };
    EXPECT_THAT(play(S_OK), ElementsAre(0, 0, 0, 1, 1, 1));
    EXPECT_THAT(play(E_FAIL), ElementsAre(0, 1));
}

}    // namespace
}    // namespace nolvaret
