/*
 * Checks chains of filters, written as text, on pictures and on sound, from the parser up to
 * playback in a list. The list tests play steady clips to the end and read the number in each kept
 * picture, so a mirrored number or a halved sample shows which frames went through a chain. The
 * tests of a filter alone build frames in memory, drain the results of each through Pass or call
 * OnMediaReceive themselves, and look at single samples. A filter object keeps its state between
 * frames, so where a test sends several through one object, their order and their thread are part
 * of the test.
 */
#include <stdlib.h>
#include <unistd.h>

#include <clocale>
#include <filesystem>
#include <fstream>
#include <future>
#include <thread>
#include <tuple>

#include "family/effects/FilterChain.h"
#include "family/effects/ZFilters.h"
#include "formats/FrameProps.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameFlags.h"
#include "tests/effects/MissingLibrary.h"
#include "tests/playlist/KeptFrames.h"

extern "C" {
#include <libavfilter/version.h>
}

namespace nolvaret {
namespace {

using testing::AllOf;
using testing::Each;
using testing::SizeIs;

// The comma expression is there for its side effect: both classes are registered while the globals
// are initialised, before a test runs, and the constant itself is just true.
const bool kFiltersRegistered = (RegisterClasses({{CLSID_ZAudioFilter, CreateObject<ZAudioFilter>},
                                                  {CLSID_ZVideoFilter, CreateObject<ZVideoFilter>}}),
                                 true);

// What the number in a picture reads as in the mirror.
int Mirrored(int number) {
    // Reverses the order of the low 16 bits, as a horizontal flip does to a number drawn as a row
    // of bits. Bit 0 moves to bit 15, so 1 becomes 32768 and 3 becomes 49152; higher bits are
    // dropped.
    int mirrored = 0;
    for (int bit = 0; bit < 16; ++bit) mirrored |= (number >> bit & 1) << (15 - bit);
    return mirrored;
}

// From picture 1 on, since 0 is its own mirror image.
ComPtr<IZItem> AddSecond(KeepingList& list) { return list.Add(MakeSteadyClip(26), "in=0.04"); }

// Without repeats, as of a picture that stands while the next film opens.
std::vector<int> PlayNumbers(KeepingList& list) {
    std::vector<int> numbers;
    for (const KeptFrame& frame : list.PlayToEnd())
        if (!IsPauseRepeat(frame.time.eFFlags)) numbers.push_back(frame.Number());
    return numbers;
}

// One bad step refuses the whole text: "hflip," gives no steps at all, not the hflip before the
// comma. Quotes and backslashes keep a comma inside the arguments and are gone from the result, so
// 'min(iw,8)':8 arrives as min(iw,8):8. A sound filter such as volume is refused because the
// medium is a picture.
TEST(FilterChain, TakesOnlyListedFilters) {
    const struct {
        const char* text;
        std::string want;
    } cases[] = {{"hflip", "hflip() "},
                 {" hflip , crop=160:120", "hflip() crop(160:120) "},
                 {"crop='min(iw,8)':8,scale=max(iw\\,2):2", "crop(min(iw,8):8) scale(max(iw,2):2) "},
                 {"", ""},
                 {"hflip,", ""},
                 {"volume=1", ""},
                 {"hflip;movie=x", ""},
                 {"[in]hflip", ""},
                 {"hflip,'sendcmd'=f=x", ""}};
    for (const auto& c : cases) {
        std::string got;
        for (const FilterStep& step : ParseFilterChain(c.text, FilterMedium::Picture))
            got += step.name + "(" + step.arguments + ") ";
        EXPECT_EQ(got, c.want) << c.text;
    }
}

// ---- In a list ----

struct FiltersOn : testing::TestWithParam<const char*> {
    // The parameter is a bare pointer, so it is compared with a std::string to compare the letters
    // and not the addresses.
    bool IsList() const { return GetParam() == std::string("list"); }
    void Set(const char16_t* option, const char16_t* chain) {
        (IsList() ? list.props : first.As<IZProps>())->PropsSet(option, chain);
    }
    // Must stay declared before the item: members are initialised in the order of declaration, and
    // AddSecond already needs the list.
    KeepingList list;
    ComPtr<IZItem> first = AddSecond(list);
};
// Runs each test of the fixture twice, with the chain set on the whole list and then on its first
// item alone.
INSTANTIATE_TEST_SUITE_P(Both, FiltersOn, testing::Values("list", "item"));

// Two items of 25 frames each, both with the pictures 1 to 25. A chain on the list must reach
// both, one on the first item must stop exactly at the border between them.
TEST_P(FiltersOn, EveryFrameIsFiltered) {
    AddSecond(list);
    Set(u"object::vfilter", u"hflip");
    Set(u"object::afilter", u"volume=0.5");
    const std::vector<KeptFrame> frames = list.PlayToEnd();
    ASSERT_THAT(frames, SizeIs(50));
    for (int i = 0; i < 50; ++i) {
        // Frames 0 to 24 belong to the item that has the chain in both runs. Frame 30 is picture
        // 30 % 25 + 1 = 6 of the other item and is mirrored only in the run for the list.
        const bool isFiltered = i < 25 || IsList();
        EXPECT_EQ(frames[i].Number(), isFiltered ? Mirrored(i % 25 + 1) : i % 25 + 1) << i;
        // A frame lasts 1/25 s, which is 1920 samples for each of two channels at 48000 Hz. The
        // clip's steady 8000 becomes 4000 at half the volume.
        EXPECT_THAT(frames[i].Samples(), AllOf(SizeIs(2 * 1920), Each(isFiltered ? 4000 : 8000))) << i;
    }
}

// With yadif=1 each of the 25 frames becomes two, so the rate doubles to 50, and the length and
// the sound of a frame are halved, from 1920 to 960 samples a channel. Otherwise picture and sound
// would drift apart.
TEST_P(FiltersOn, FieldsBecomeFramesWithHalfOfTheSound) {
    Set(u"object::vfilter", u"yadif=1,hflip");
    const std::vector<KeptFrame> frames = list.PlayToEnd();
    ASSERT_THAT(frames, SizeIs(50));
    for (int i = 0; i < 50; ++i) {
        EXPECT_EQ(frames[i].props.vidProps.dblRate, 50) << i;
        EXPECT_EQ(frames[i].time.rtEndTime - frames[i].time.rtStartTime, kSecond / 50) << i;
        EXPECT_THAT(frames[i].Samples(), SizeIs(2 * 960)) << i;
        // Frames 0 and 1 both come from picture 1, frames 2 and 3 from picture 2.
        EXPECT_EQ(frames[i].Number(), Mirrored(i / 2 + 1)) << i;
    }
}

// The first item is a single frame long. While it is shown, the first frame of the next item is
// fetched and only then the chain is set, so that frame was ready before there was a filter and
// must still come out mirrored. With the two calls the other way round the test would prove
// nothing.
TEST(Filters, ReachTheFrameThatWaitsInTheNextItem) {
    KeepingList list;
    list.Add(MakeSteadyClip(26), "out=0.04");
    const ComPtr<IZItem> next = AddSecond(list);
    list.OnFrame([&](size_t index) {
        if (index > 0) return;
        ComPtr<IZFrame> waiting;
        EXPECT_EQ(next.As<IZObject>()->ObjectFrameGet(waiting.Put(), u"max_wait=60000"), S_OK);
        next.As<IZProps>()->PropsSet(u"object::vfilter", u"hflip");
    });
    const std::vector<KeptFrame> frames = list.PlayToEnd();
    list.Close();
    // One frame of the first item and 25 of the second.
    ASSERT_THAT(frames, SizeIs(26));
    EXPECT_EQ(frames[1].Number(), Mirrored(1));
}

// An advert comes behind both, and so does the out point in the middle of the last frame.
TEST(Filters, NothingPartsTheTwoPicturesOfAFrame) {
    // At 25 frames a second the out point 0.37 lies in frame 9, which begins at 0.36 and whose
    // second picture begins at 0.38. Both pictures of it must still be shown.
    const BStr file(MakeSteadyClip(26));
    for (const std::string where : {"list", "film", "film of a nested list"}) {
        SCOPED_TRACE(where);
        KeepingList list;
        const bool isNested = where == "film of a nested list";
        // The break is always added to item, the entry of the outer list. The chain goes to the
        // list itself or to film, which for a nested list is replaced by the first entry inside
        // it.
        ComPtr<IZItem> item = list.Add(file.Utf8(), isNested ? "playlist out=0.37" : "out=0.37"), film = item;
        if (isNested) item.As<IZPlaylist>()->PlaylistGetByIndex(0, nullptr, nullptr, film.Put());
        (where == "list" ? list.props : film.As<IZProps>())->PropsSet(u"object::vfilter", u"yadif=1");
        item.As<IZBreaks>()->BreaksAdd(0.2, nullptr, file, u"in=0.8 out=0.88 read_file.max_wait=3600000", nullptr);
        // The advert runs from 0.8 to 0.88, which are pictures 20 and 21. Film pictures come twice
        // in every case, those of the advert only if the chain is on the list and so covers it
        // too: 24 numbers for the list, 22 for the film.
        std::vector<int> want;
        for (const int picture : {0, 1, 2, 3, 4, 5, 20, 21, 6, 7, 8, 9})
            want.insert(want.end(), picture < 20 || where == "list" ? 2 : 1, picture);
        EXPECT_EQ(PlayNumbers(list), want);
    }
}

// The break comes in two ways, planned at a time in the film or sent during playback as news. In
// both the film must go on after it without showing a picture again or leaving one out.
TEST(Filters, ABreakBetweenTheTwoPicturesOfAFrameRepeatsNeither) {
    for (const bool isNews : {false, true}) {
        SCOPED_TRACE(isNews);
        KeepingList list;
        list.Set("object::vfilter", "yadif=1");
        const BStr film(MakeSteadyClip(10));
        const ComPtr<IZItem> item = list.Add(MakeSteadyClip(10));
        if (!isNews) item.As<IZBreaks>()->BreaksAdd(0.2, nullptr, film, u"out=0.08", nullptr);
        list.OnFrame([&](size_t index) {
            // With two pictures to a frame and no repeats before it, index 10 is the first picture
            // of frame 5, so the news arrives exactly between the two halves.
            if (!isNews || index != 10) return;
            // The call comes from a thread of its own, as from a client, and get() holds the
            // callback until it has returned.
            auto send = [&] { return item.As<IZFile>()->FileNameSet(film, u"change_type=break out=0.08"); };
            EXPECT_EQ(std::async(std::launch::async, send).get(), S_OK);
        });
        // Ten frames of film and two of the break, which ends at 0.08, each as two pictures: (10 +
        // 2) * 2 = 24.
        EXPECT_THAT(PlayNumbers(list), SizeIs(24));
    }
}

TEST(Filters, BackwardsAFrameBeginsWithItsSecondHalf) {
    // Declared before the list, and so destroyed after it, because the watcher inside the list
    // writes into it.
    std::vector<int64_t> starts;
    KeepingList list;
    const ComPtr<IZItem> film = list.Add(MakeSteadyClip(10));
    film.As<IZProps>()->PropsSet(u"object::vfilter", u"yadif=1");
    const auto watcher = ComPtr<IZPlugin>::Attach(
        new FrameWatcher([&](IZFrame* frame) { starts.push_back(FrameTimeGet(frame).rtStartTime); }));
    film.As<IZPlugins>()->PluginsAdd(watcher.Get());
    list.file->FileRateSet(-1);
    list.PlayToEnd();
    list.Close();
    ASSERT_FALSE(starts.empty());
    // Equal neighbours pass, a step forwards doesn't. Frame 9 has to come as 0.38 and then 0.36;
    // halves in forward order would give 0.36 and then 0.38 and fail.
    EXPECT_TRUE(std::ranges::is_sorted(starts, std::greater())) << testing::PrintToString(starts);
}

// Upside down the fields change their order.
TEST(Filters, GetTheFilmAsTheClientCorrectsIt) {
    // The property overrides the field order of the clip, and the chain must see the corrected
    // one. In a picture of even height a vertical flip moves row 0 to the last row, which is odd,
    // so "top" has to come out as eZI_Field2First.
    for (const char16_t* order : {u"top", u"bottom"}) {
        KeepingList list;
        const auto item = list.Add(MakeSteadyClip(5)).As<IZProps>();
        item->PropsSet(u"file::interlace", order);
        item->PropsSet(u"object::vfilter", u"vflip");
        const std::vector<KeptFrame> frames = list.PlayToEnd();
        ASSERT_THAT(frames, SizeIs(5));
        EXPECT_EQ(frames[2].props.vidProps.eInterlace, order[0] == 't' ? eZI_Field2First : eZI_Field1First);
    }
}

TEST(Filters, ATextThatDoesntWorkLeavesTheFramesUnfiltered) {
    // The metadata filter would print into this file, so its absence at the end shows that the
    // step was never run.
    const std::string file = MakeFile("metadata", "") + ".written";
    const std::string texts[] = {"hflip,nosuchfilter", "hflip,metadata=mode=print:file=" + file, "hflip,crop=9999:9999",
                                 "hflip", ""};
    KeepingList list;
    AddSecond(list);
    list.Set("object::vfilter", texts[0]);
    // A text set at frame index counts from the next frame on. Frame 4 sets texts[(4 + 1) / 5],
    // which is texts[1], for frame 5, so frame i plays under texts[i / 5] and only frames 15 to 19
    // under the working "hflip".
    list.OnFrame([&](size_t index) { list.Set("object::vfilter", texts[std::min<size_t>((index + 1) / 5, 4)]); });
    const std::vector<KeptFrame> frames = list.PlayToEnd();
    list.Close();
    ASSERT_THAT(frames, SizeIs(25));
    for (int i = 0; i < 25; ++i) EXPECT_EQ(frames[i].Number(), i / 5 == 3 ? Mirrored(i + 1) : i + 1) << i;
    EXPECT_FALSE(std::filesystem::exists(file));
}

// ---- Alone ----

template <class Filter>
std::vector<KeptFrame> Pass(const ComPtr<Filter>& filter, IUnknown* frame) {
    // The frame goes in with the first call only; the calls after it pass null to ask for further
    // results of the same frame, such as the second picture of a deinterlacer. Anything but S_OK
    // ends the loop, so a refused frame gives an empty vector.
    std::vector<KeptFrame> results;
    for (ComPtr<IUnknown> result; filter->OnMediaReceive(0, nullptr, frame, result.Put()) == S_OK; frame = nullptr)
        results.emplace_back(result.Get());
    return results;
}

// Makes a 64 x 48 picture with the same value in every byte. The buffer has four bytes for a
// pixel, enough for ARGB32 and more than UYVY reads. Each picture has the same time, so only its
// flags can announce a break.
ComPtr<IZFFrame_I> MakePicture(eZFCC format, uint8_t fill = 128, uint32_t flags = 0) {
    Z_AV_PROPS props{};
    props.vidProps = {eZVF_Custom, format, 64, 48, 0, eZI_Field2First, 16, 9, 25.0, eZST_Default, eZ3D_None};
    ComPtr<IZFFrame_I> frame;
    FactoryCreateFrameFromMem(props, std::vector<uint8_t>(64 * 48 * 4, fill).data(), 0, nullptr, frame.Put());
    const Z_TIME time{0, kSecond / 25, {}, flags};
    frame->FrameTimeSet(&time);
    return frame;
}

// Cropping to half the width halves the aspect, 16:9 to 8:9, while scaling keeps it. I420 comes
// out as UYVY, bottom-up ARGB32 with a negative height, and a width of 33 as 32, since UYVY stores
// its pixels in pairs.
TEST(PictureFilter, TheFormatIsTheChains) {
    const struct {
        eZFCC input;
        const char16_t* chain;
        eZFCC format;
        int width, height, aspectX, aspectY;
        eZInterlace interlace;
    } cases[] = {{eZFCC_HDYC, u"negate", eZFCC_HDYC, 64, 48, 16, 9, eZI_Field2First},
                 {eZFCC_ARGB32, u"crop=32:48", eZFCC_ARGB32, 32, -48, 8, 9, eZI_Field2First},
                 {eZFCC_v210, u"crop=32:48", eZFCC_v210, 32, 48, 8, 9, eZI_Field2First},
                 {eZFCC_I420, u"yadif,transpose", eZFCC_UYVY, 48, 64, 9, 16, eZI_Progressive},
                 {eZFCC_UYVY, u"scale=33:20", eZFCC_UYVY, 32, 20, 16, 9, eZI_Field2First}};
    // One object for all cases, so a new chain and a new format must also take effect in a filter
    // that has already worked.
    const auto filter = MakeObject<ZVideoFilter>();
    for (const auto& c : cases) {
        filter->PropsSet(u"vfilter", c.chain);
        const std::vector<KeptFrame> results = Pass(filter, MakePicture(c.input).Get());
        ASSERT_THAT(results, SizeIs(1)) << ToUtf8(c.chain);
        const Z_VID_PROPS& got = results[0].props.vidProps;
        EXPECT_EQ(std::tie(got.fccType, got.nWidth, got.nHeight, got.nAspectX, got.nAspectY, got.eInterlace),
                  std::tie(c.format, c.width, c.height, c.aspectX, c.aspectY, c.interlace))
            << ToUtf8(c.chain);
    }
}

// The field shown first is white, the other one black.
TEST(PictureFilter, KnowsFields) {
    // An odd shift makes even rows odd, so the reported field order has to change with it.
    // crop=64:46 is centred and so begins at row (48 - 46) / 2 = 1, and the pad puts 5 rows above
    // the picture.
    const char16_t* const chains[] = {u"vflip",         u"vflip,vflip", u"crop=64:40:0:3",        u"crop=64:46",
                                      u"pad=64:60:0:5", u"scale=64:30", u"crop=64:46,scale=32:20"};
    for (eZFCC format : {eZFCC_UYVY, eZFCC_ARGB32})
        for (const char16_t* chain : chains) {
            const ComPtr<IZFFrame_I> frame = MakePicture(format);
            const int bytes = format == eZFCC_ARGB32 ? 256 : 128;
            // The second field comes first here, which is the odd rows counted from the top.
            // Bottom-up, row y of the picture lies at 47 - y in memory, so the odd rows are the
            // even ones there.
            const int white = format == eZFCC_ARGB32 ? 0 : 1;    // these rows lie bottom-up
            uint8_t* video = nullptr;
            frame->FrameVideoGetBytes(nullptr, &video);
            for (int y = 0; y < 48; ++y)
                for (int x = 0; x < bytes; ++x)
                    video[y * bytes + x] = x % 2 == 0 && format == eZFCC_UYVY ? 128 : y % 2 == white ? 235 : 16;
            const auto filter = MakeObject<ZVideoFilter>();
            filter->PropsSet(u"vfilter", chain);
            const std::vector<KeptFrame> results = Pass(filter, frame.Get());
            ASSERT_THAT(results, SizeIs(1)) << ToUtf8(chain);
            const Z_VID_PROPS& got = results[0].props.vidProps;
            // Without a field order the rows below would have nothing to be compared with.
            ASSERT_NE(GetFieldOrder(&got), 0) << ToUtf8(chain);
            // A row near the middle stays clear of the black that pad adds: 60 rows give 60 / 4 *
            // 2 = 30.
            const int first = GetFieldOrder(&got) > 0 ? 0 : 1, middle = std::abs(got.nHeight) / 4 * 2;
            for (int y = middle; y < middle + 4; ++y) {
                // Byte 33 is odd and so a luma sample in UYVY; in ARGB32 it is one of the colour
                // bytes.
                const int luma = results[0].video[size_t(y) * got.nRowBytes + 33];
                // A scaler that mixed the two fields would give a grey far from both 235 and 16.
                EXPECT_NEAR(luma, y % 2 == first ? 235 : 16, 6) << ToUtf8(chain) << ", row " << y;
            }
        }
}

// What YUV samples mean depends on the size, which the chain changes.
TEST(PictureFilter, KeepsColours) {
    const struct {
        int width, height;
        const char16_t* chain;
    } cases[] = {{720, 576, u"scale=1920:1080"},
                 {1920, 1080, u"scale=720:576"},
                 {1920, 1080, u"crop=960:540"},
                 {720, 576, u"transpose"},
                 {720, 576, u"scale=1920:1080:out_color_matrix=bt709"},
                 {1920, 1080, u"scale=1920:1080:out_color_matrix=bt709"}};
    for (const auto& c : cases) {
        // Opaque with red 200, green 40 and blue 60. A strong colour shifts visibly if it is
        // written with one YUV matrix and read with another.
        const std::vector<uint32_t> colour(size_t(c.width) * c.height, 0xFFC8283C);
        Z_AV_PROPS props{};
        props.vidProps = {eZVF_Custom, eZFCC_ARGB32, c.width,      -c.height, 0, eZI_Progressive, 16,
                          9,           25.0,         eZST_Default, eZ3D_None};
        ComPtr<IZFFrame_I> rgb, yuv, back;
        FactoryCreateFrameFromMem(props, colour.data(), 0, nullptr, rgb.Put());
        // The matrix follows from the size of the picture on the way to YUV and again on the way
        // back, so the colour survives only if the filter's output suits its new size.
        ASSERT_EQ(CloneFrame(rgb.Get(), yuv.Put(), eZFC_Full, eZFCC_UYVY), S_OK);
        const auto filter = MakeObject<ZVideoFilter>();
        filter->PropsSet(u"vfilter", c.chain);
        ComPtr<IUnknown> result;
        ASSERT_EQ(filter->OnMediaReceive(0, nullptr, yuv.Get(), result.Put()), S_OK);
        ASSERT_EQ(CloneFrame(result.As<IZFFrame_I>().Get(), back.Put(), eZFC_Full, eZFCC_ARGB32), S_OK);
        const KeptFrame kept(back.Get());
        // The first pixel of the middle row: half the number of pixels, times four bytes.
        const size_t middle = size_t(kept.props.vidProps.nWidth) * std::abs(kept.props.vidProps.nHeight) / 2 * 4;
        // The bytes lie in the order blue, green, red, so i = 0, 1, 2 expects 0x3C, 0x28 and 0xC8.
        for (int i = 0; i < 3; ++i) EXPECT_NEAR(kept.video[middle + i], 0xC8283C >> 8 * i & 0xFF, 4) << ToUtf8(c.chain);
    }
}

// A ramp in which each pixel differs from the next by the last bit.
TEST(PictureFilter, KeepsTenBits) {
    constexpr int kWidth = 64;
    const ComPtr<IZFFrame_I> frame = MakePicture(eZFCC_v210);
    const KeptFrame input(frame.Get());
    // v210 packs three samples of ten bits into a 32-bit word, chroma and luma in turn, so the
    // luma of pixel x is sample 2x + 1. For x = 4 that is sample 9: word 3, shift 0.
    auto word = [](const KeptFrame& in, int row, int x) {
        return reinterpret_cast<uint32_t*>(in.video + ptrdiff_t{in.props.vidProps.nRowBytes} * row) + (2 * x + 1) / 3;
    };
    auto shift = [](int x) { return (2 * x + 1) % 3 * 10; };
    for (int row = 0; row < 48; ++row) {
        // Six pixels take four words, so 64 pixels take (64 + 5) / 6 * 4 = 44. Every sample starts
        // at 512, which is neutral for chroma.
        for (int i = 0; i < (kWidth + 5) / 6 * 4; ++i) word(input, row, 0)[i] = 512 | 512 << 10 | 512 << 20;
        // The luma is still 512, so the exclusive or with 512 ^ (401 + x) leaves just 401 + x and
        // doesn't touch the other two samples of the word.
        for (int x = 0; x < kWidth; ++x) *word(input, row, x) ^= (512U ^ (401U + x)) << shift(x);
    }
    const auto filter = MakeObject<ZVideoFilter>();
    filter->PropsSet(u"vfilter", u"hflip");
    const std::vector<KeptFrame> results = Pass(filter, frame.Get());
    ASSERT_THAT(results, SizeIs(1));
    // In the mirror pixel 0 has the value of pixel 63, 401 + 63 = 464. With eight bits 401 and 402
    // would both become 100 and the ramp would turn into steps.
    for (int row : {0, 47})
        for (int x = 0; x < kWidth; ++x)
            EXPECT_EQ(*word(results[0], row, x) >> shift(x) & 1023, 401 + kWidth - 1 - x) << row << ", " << x;
}

TEST(PictureFilter, GivesNoResultWithoutItsLibrary) {
    // Has to exist before EXPECT_EXIT starts the child, which inherits the changed search path and
    // reads it when it is loaded.
    const MissingLibrary missing("libavfilter", LIBAVFILTER_VERSION_MAJOR);
    auto isRefused = [] {
        const auto filter = MakeObject<ZVideoFilter>();
        filter->PropsSet(u"vfilter", u"hflip");
        ComPtr<IUnknown> result;
        const HRESULT hr = filter->OnMediaReceive(0, nullptr, MakePicture(eZFCC_UYVY).Get(), result.Put());
        return hr == REGDB_E_CLASSNOTREG && !result;
    };
    // The check runs in the child process, where a failed expectation wouldn't reach this one, so
    // the exit code carries the answer.
    EXPECT_EXIT(std::exit(isRefused() ? 0 : 1), testing::ExitedWithCode(0), "");
}

// The deinterlacer makes two results of one frame. Captions on both would be shown twice, so
// "C608" may be on the first only, while other side data such as "mine" goes with each.
TEST(PictureFilter, LeavesTheInputAloneAndGivesCaptionsOnce) {
    const auto filter = MakeObject<ZVideoFilter>();
    filter->PropsSet(u"vfilter", u"drawbox=c=white:t=fill,yadif=1");
    const ComPtr<IZFFrame_I> frame = MakePicture(eZFCC_ARGB32, 7);
    SideDataSet(frame.Get(), "C608", "abcd", 4);
    SideDataSet(frame.Get(), "mine", 5);
    const std::vector<KeptFrame> results = Pass(filter, frame.Get());
    ASSERT_THAT(results, SizeIs(2));
    // The box paints the whole picture white, so the 7 is still there only if the filter drew on
    // memory of its own.
    EXPECT_EQ(KeptFrame(frame.Get()).video[0], 7);
    EXPECT_GT(results[0].video[0], 240);
    EXPECT_TRUE(SideDataGet(results[0].frame.Get(), "C608"));
    EXPECT_FALSE(SideDataGet(results[1].frame.Get(), "C608"));
    EXPECT_EQ(SideDataGet(results[1].frame.Get(), "mine").value, 5);
}

// A deinterlacer also looks at earlier pictures. Frames from another thread count as another
// stream, and a break begins a new stretch, so the 200 and the 90 must come out exactly, with
// nothing of their predecessors in them.
TEST(PictureFilter, ADeinterlacerMixesNoStreamsAndNoStretches) {
    const auto filter = MakeObject<ZVideoFilter>();
    filter->PropsSet(u"vfilter", u"yadif");
    auto shade = [&](const ComPtr<IZFFrame_I>& frame) { return Pass(filter, frame.Get()).at(0).video[1]; };
    EXPECT_EQ(shade(MakePicture(eZFCC_UYVY, 50)), 50);
    std::thread([&] { EXPECT_EQ(shade(MakePicture(eZFCC_UYVY, 200)), 200); }).join();
    const ComPtr<IZFFrame_I> second = MakePicture(eZFCC_UYVY, 60);
    EXPECT_NEAR(shade(second), 60, 1);
    EXPECT_NEAR(shade(second), 60, 1) << "offered again";
    EXPECT_EQ(shade(MakePicture(eZFCC_UYVY, 90, eZFF_Break)), 90);
}

// It sees each picture once, also where a deinterlacer sees it twice.
TEST(PictureFilter, DenoisesAsMuchWithADeinterlacer) {
    // The two spatial strengths are 0, so only the previous pictures pull on a shade. If the
    // denoiser saw a picture twice, the result would be closer to the input and the lists would
    // differ.
    auto denoised = [](const char16_t* chain) {
        const auto filter = MakeObject<ZVideoFilter>();
        filter->PropsSet(u"vfilter", chain);
        std::vector<int> shades;
        for (uint8_t fill : {100, 108, 108, 116}) {
            const ComPtr<IZFFrame_I> frame = MakePicture(eZFCC_UYVY, fill);
            Z_AV_PROPS props = KeptFrame(frame.Get()).props;
            // With deint=interlaced the deinterlacer passes progressive pictures on unchanged, so
            // a difference can come only from how often the denoiser runs.
            props.vidProps.eInterlace = eZI_Progressive;
            frame->FrameAVPropsSet(&props);
            shades.push_back(Pass(filter, frame.Get()).at(0).video[24 * 128 + 33]);
        }
        return shades;
    };
    const std::vector<int> alone = denoised(u"hqdn3d=0:0:40:40");
    // Shows that the denoiser works at all: the 100 before it holds the 108 back.
    EXPECT_LT(alone[1], 106);
    EXPECT_EQ(denoised(u"hqdn3d=0:0:40:40,yadif=deint=interlaced"), alone);
    EXPECT_EQ(denoised(u"yadif=deint=interlaced,hqdn3d=0:0:40:40"), alone);
}

// In the second picture only one field has become light.
TEST(PictureFilter, DeinterlacesWhatMoves) {
    for (const char16_t* chain : {u"yadif", u"bwdif=0", u"yadif,bwdif=0", u"negate"}) {
        const auto filter = MakeObject<ZVideoFilter>();
        filter->PropsSet(u"vfilter", chain);
        // Gives the deinterlacer a past to compare with; its own result isn't needed.
        Pass(filter, MakePicture(eZFCC_UYVY, 50).Get());
        const ComPtr<IZFFrame_I> moved = MakePicture(eZFCC_UYVY, 50);
        uint8_t* video = nullptr;
        moved->FrameVideoGetBytes(nullptr, &video);
        for (int y = 0; y < 48; y += 2) std::fill_n(video + y * 128, 128, uint8_t{200});
        const std::vector<KeptFrame> results = Pass(filter, moved.Get());
        ASSERT_THAT(results, SizeIs(1)) << ToUtf8(chain);
        // The difference in luma between two neighbouring rows, one from each field.
        const int comb = std::abs(results[0].video[24 * 128 + 1] - results[0].video[25 * 128 + 1]);
        // negate is the counter-check: it leaves the rows 150 apart, so a comb is expected there
        // and nowhere else.
        EXPECT_EQ(comb > 20, chain == std::u16string(u"negate")) << ToUtf8(chain) << ": " << comb;
    }
}

// A bar moves on from field to field. The second field's picture shows it only where that field has it.
TEST(PictureFilter, MakesAPictureOfEachField) {
    // Five ways to ask for a picture per field; bwdif does so by default, unlike yadif.
    for (const char16_t* chain : {u"yadif=1", u"bwdif", u"bwdif=1", u"bwdif=mode=send_field", u"bwdif=parity=tff"}) {
        const auto filter = MakeObject<ZVideoFilter>();
        filter->PropsSet(u"vfilter", chain);
        std::vector<KeptFrame> results;
        for (const int left : {8, 16}) {
            const ComPtr<IZFFrame_I> picture = MakePicture(eZFCC_UYVY, 50);
            uint8_t* video = nullptr;
            picture->FrameVideoGetBytes(nullptr, &video);
            // Two bytes a pixel. The bar is 24 pixels wide and begins 4 pixels further right in
            // the odd rows: at 8 and 12 in the first picture, at 16 and 20 in the second.
            for (int y = 0; y < 48; ++y) std::fill_n(video + y * 128 + 2 * (left + y % 2 * 4), 2 * 24, uint8_t{200});
            // Only the results of the second picture are kept, since by then the filter knows an
            // earlier one.
            results = Pass(filter, picture.Get());
        }
        ASSERT_THAT(results, SizeIs(2)) << ToUtf8(chain);
        for (const KeptFrame& result : results)
            for (int x = 0; x < 64; ++x) {
                // pixel[128] is the same column one row down, in the other field. Where only one
                // field has the bar, woven rows would differ by 150.
                const uint8_t* pixel = result.video + 24 * 128 + 2 * x + 1;
                EXPECT_NEAR(pixel[0], pixel[128], 20) << ToUtf8(chain) << " at " << x;
            }
    }
}

TEST(SoundFilter, KeepsWidthAndLengthWithEveryFilter) {
    const struct {
        const char16_t* chain;
        int channelsIn, bits, channelsOut;
    } cases[] = {{u"pan=mono|c0=c1", 2, 16, 1},
                 {u"volume=1", 12, 24, 12},
                 {u"bass=3,treble=3", 16, -32, 16},
                 {u"equalizer=f=500:g=3", 6, 32, 6},
                 {u"highpass,lowpass", 1, 20, 1},
                 {u"acompressor,agate", 2, 16, 2},
                 {u"alimiter", 2, 16, 2}};
    const auto filter = MakeObject<ZAudioFilter>();
    for (const auto& c : cases) {
        Z_AV_PROPS props{};
        props.audProps = {c.channelsIn, 44100, c.bits, 0};
        ComPtr<IZFFrame_I> frame;
        // 64 bytes a sample cover the widest case, 16 channels of 32 bits. The fill isn't zero, so
        // that silence in the result would be noticed.
        FactoryCreateFrameFromMem(props, nullptr, 1471, std::vector<uint8_t>(1471 * 64, 0x3C).data(), frame.Put());
        filter->PropsSet(u"afilter", c.chain);
        const std::vector<KeptFrame> results = Pass(filter, frame.Get());
        ASSERT_THAT(results, SizeIs(1)) << ToUtf8(c.chain);
        EXPECT_THAT(results[0].props.audProps, testing::FieldsAre(c.channelsOut, 44100, c.bits, 0));
        // The same number of samples at the same width: for the pan 1471 * 2 * 2 = 5884 bytes
        // become 2942.
        EXPECT_EQ(results[0].audioBytes, KeptFrame(frame.Get()).audioBytes / c.channelsIn * c.channelsOut);
        EXPECT_THAT(results[0].Samples(), testing::Contains(testing::Ne(0))) << ToUtf8(c.chain);
    }
    // A frame without sound gives no result.
    EXPECT_THAT(Pass(filter, MakePicture(eZFCC_UYVY).Get()), SizeIs(0));
}

// User interfaces set the locale of their process, so in many countries numbers have a comma.
TEST(SoundFilter, ReadsNumbersInEveryLocale) {
    constexpr unsigned char kDecimalComma[] = {
        0x14, 0x11, 3, 0x20, 6, 0,   0, 0,   32, 0, 0, 0, 34, 0,   0, 0, 36, 0,   0, 0, 40, 0,   0,   0,   44,  0,   0,
        0,    48,   0, 0,    0, ',', 0, '.', 0,  3, 3, 0, 0,  ',', 0, 0, 0,  '.', 0, 0, 0,  'U', 'T', 'F', '-', '8', 0};
    // The process id keeps test programs that run at the same time out of each other's folder.
    const std::filesystem::path folder = testing::TempDir() + "locales" + std::to_string(getpid());
    std::filesystem::create_directories(folder / "comma");
    std::ofstream(folder / "comma/LC_NUMERIC", std::ios::binary)
        .write(reinterpret_cast<const char*>(kDecimalComma), sizeof kDecimalComma);
    // setlocale searches this folder for "comma", so the variable must be set first, and the
    // machine needs no such locale installed.
    setenv("LOCPATH", folder.c_str(), 1);
    std::setlocale(LC_NUMERIC, "comma");
    // Proves that the locale is in force; without it the rest would pass for the wrong reason.
    EXPECT_EQ(FormatText("%.1f", 0.5), "0,5");

    Z_AV_PROPS props{};
    props.audProps = {1, 48000, 16, 0};
    ComPtr<IZFFrame_I> frame;
    FactoryCreateFrameFromMem(props, nullptr, 1920, std::vector<int16_t>(1920, 8000).data(), frame.Put());
    const auto filter = MakeObject<ZAudioFilter>();
    filter->PropsSet(u"afilter", u"volume=0.5");
    const std::vector<KeptFrame> results = Pass(filter, frame.Get());
    // Undone before the first ASSERT, which leaves the test when it fails and would pass the comma
    // on to later tests.
    std::setlocale(LC_NUMERIC, "C");
    unsetenv("LOCPATH");
    std::filesystem::remove_all(folder);
    ASSERT_THAT(results, SizeIs(1));
    // Half of 8000. A reader that stopped at the point would take the volume as 0 and give
    // silence.
    EXPECT_EQ(results[0].Samples()[1000], 4000);
}

// Each item of a list comes on a thread of its own.
TEST(SoundFilter, IsTheSameBehindASwitch) {
    std::vector<int16_t> tone(2 * 1920);
    // A square wave with a period of 48 samples, equal in both channels. 1920 samples are 40 whole
    // periods, so frames join without a jump.
    for (size_t i = 0; i < tone.size(); ++i) tone[i] = static_cast<int16_t>(i / 2 % 48 < 24 ? 20000 : -20000);
    for (const char16_t* chain : {u"acompressor=threshold=0.03:ratio=20:attack=300:release=1000", u"alimiter"}) {
        const auto filter = MakeObject<ZAudioFilter>();
        filter->PropsSet(u"afilter", chain);
        // Sends the frames from a new thread, as after a switch, and returns the level of the last
        // one only, since the sum starts again with each frame.
        auto levelBehind = [&](int frames) {
            int64_t sum = 0;
            std::thread([&] {
                for (int i = 0; i < frames; ++i) {
                    Z_AV_PROPS props{};
                    props.audProps = {2, 48000, 16, 0};
                    ComPtr<IZFFrame_I> frame;
                    FactoryCreateFrameFromMem(props, nullptr, 1920, reinterpret_cast<uint8_t*>(tone.data()),
                                              frame.Put());
                    sum = 0;
                    for (const int sample : Pass(filter, frame.Get()).at(0).Samples()) sum += std::abs(sample);
                }
            }).join();
            return static_cast<double>(sum);
        };
        // 50 frames are two seconds, well beyond the attack of 300 ms, so the level has settled.
        const double before = levelBehind(50);
        // A compressor that started afresh on the new thread would let its first frame through
        // louder.
        EXPECT_NEAR(levelBehind(1) / before, 1, 0.02) << ToUtf8(chain);
    }
}

}    // namespace
}    // namespace nolvaret
