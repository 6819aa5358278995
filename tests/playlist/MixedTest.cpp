// Films of all kinds in one list, as a channel has them: in one format, without a gap, with their sound in place.
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <future>
#include <iostream>
#include <map>
#include <optional>

#include "tests/playlist/ListTools.h"

using namespace nolvaret;

namespace {

constexpr double kRate = 25;
constexpr int kSampleRate = 48000;

const char* const kMpeg2 = "-c:v mpeg2video -g 12 -bf 2 -b:v 4M -maxrate 4M -bufsize 1M -flags +ildct+ilme -top 1";
// The rate is a fraction, 24000/1001 for film.mkv. No frames means sound alone, which lasts 4 s
// here, as Showing::End takes for granted. The viewer keeps pointers to these entries.
const Clip kClips[] = {
    {.name = "long-gop.mp4", .video = "-c:v libx264 -preset ultrafast -g 250 -bf 3 -pix_fmt yuv420p"},
    {.name = "interlaced.ts", .video = kMpeg2, .sound = "-c:a mp2"},
    {.name = "50p.mkv", .frames = 200, .rate = 50},
    {.name = "film.mkv", .frames = 96, .rate = 24000, .rateDivisor = 1001, .sampleRate = 44100, .sound = "-c:a flac"},
    {.name = "prores.mov", .video = "-c:v prores_ks", .sound = "-c:a pcm_s24le"},
    {.name = "ntsc.mp4", .frames = 120, .rate = 30000, .rateDivisor = 1001},
    {.name = "dnxhr.mxf",
     .width = 1280,
     .height = 720,
     .video = "-c:v dnxhd -profile:v dnxhr_lb",
     .sound = "-c:a pcm_s16le"},
    {.name = "sound.wav", .frames = 0, .soundSeconds = 4, .sampleRate = 44100, .sound = "-c:a pcm_s16le"},
    {.name = "sound.mp3", .frames = 0, .soundSeconds = 4, .sound = "-c:a libmp3lame"},
    {.name = "program.mpg", .video = kMpeg2, .sound = "-c:a ac3"},
};

// What one item showed, against what its film holds.
class Showing {
public:
    explicit Showing(const Clip& clip) : clip_(clip) {}

    void Take(IZFrame* frame) {
        if (clip_.frames > 0) TakePicture(NumberOf(frame));
        TakeSound(frame);
        ++frames_;
    }
    void End() const {
        // film.mkv has 96 * 1001 / 24000 = 4.004 s, thus 100 pictures at 25 a second, give or take
        // one. Its sound must then have 1920 samples for each picture shown, and at least three
        // beeps must be heard.
        const double seconds = clip_.frames > 0 ? double(clip_.frames) * clip_.rateDivisor / clip_.rate : 4;
        EXPECT_NEAR(frames_, seconds * kRate, 1) << clip_.name;
        EXPECT_NEAR(samples_, frames_ * kSampleRate / kRate, 2) << clip_.name;
        EXPECT_GE(beeps_, static_cast<int>(seconds - 0.2)) << clip_.name;
    }

private:
    // The picture that belongs to this time; the rates may lie half a frame apart.
    void TakePicture(int number) {
        // At 50 a second, picture 10 of the output is number 20 of the film, and may be off by
        // two. At 25 both numbers must be equal.
        const double ideal = frames_ / kRate * clip_.rate / clip_.rateDivisor;
        EXPECT_NEAR(number, ideal, std::max(1.0, clip_.rate / clip_.rateDivisor / kRate)) << clip_.name << frames_;
        if (clip_.rate == kRate) {
            EXPECT_EQ(number, frames_) << clip_.name;
        }
    }
    // Each second begins with a beep, which comes a frame late where the rates differ.
    void TakeSound(IZFrame* frame) {
        int32_t bytes = 0;
        uint8_t* data = nullptr;
        frame->FrameAudioGetBytes(&bytes, &data);
        const auto* sound = reinterpret_cast<const int16_t*>(data);
        // Four bytes are one moment of sound, two channels of 16 bits as the test sets them; only
        // the first channel is examined.
        for (int i = 0; i < bytes / 4; ++i, ++samples_) {
            if (std::abs(sound[2 * i]) < 2500) continue;
            // A tone also passes through quiet samples, so a beep is new only after a tenth of a
            // second, 4800 samples, without a loud one. lastLoud_ starts a second before zero, so
            // that a beep at the very start counts.
            if (samples_ - lastLoud_ > kSampleRate / 10) {
                const double time = double(samples_) / kSampleRate;
                EXPECT_NEAR(time, std::round(time), 1.001 / kRate) << clip_.name;
                ++beeps_;
            }
            lastLoud_ = samples_;
        }
    }

    const Clip& clip_;
    int frames_ = 0, beeps_ = 0;
    int64_t samples_ = 0, lastLoud_ = -kSampleRate;
};

// What the process holds.
struct Usage {
    Usage() {
        long pages = 0, resident = 0;
        std::ifstream("/proc/self/statm") >> pages >> resident;
        // The second number in statm counts resident pages, taken as 4096 bytes each. Each entry
        // of the task directory is a thread.
        megabytes = resident * 4096 / 1'000'000;
        const std::filesystem::directory_iterator tasks("/proc/self/task");
        threads = std::distance(begin(tasks), end(tasks));
    }
    long megabytes, threads;
};

class Viewer final : public ClientObject<IZCallback> {
public:
    Viewer(std::map<std::string, const Clip*> clips, int items) : clips_(std::move(clips)), itemsLeft_(items) {}

    // The check of an item begins when the list switches to it and ends at the next switch. With
    // 20 items the 21st switch ends the last one, fulfils the promise and leaves itemsLeft_ at -1,
    // which turns away what comes later, so the promise isn't set twice.
    HRESULT OnEvent(int64_t, const char16_t* path, const char16_t* event, const char16_t* param, IUnknown*) override {
        EXPECT_NE(ToUtf8(event), "openfailed") << ToUtf8(path);
        if (ToUtf8(event) != "switch" || ToUtf8(param) != "to" || itemsLeft_ < 0) return S_OK;
        if (showing_) showing_->End();
        if (itemsLeft_-- == 0) return done_.set_value(), S_OK;
        showing_.emplace(*clips_.at(ToUtf8(path)));
        if (itemsLeft_ % 100 == 0) usage.emplace_back();
        return S_OK;
    }
    HRESULT OnFrame(int64_t, const char16_t*, IUnknown* frame) override {
        if (showing_ && itemsLeft_ >= 0) showing_->Take(QueryFor<IZFrame>(frame).Get());
        return S_OK;
    }
    // To be called once, since a promise gives its future only once.
    void Wait() { done_.get_future().wait(); }

    std::vector<Usage> usage;

private:
    const std::map<std::string, const Clip*> clips_;
    int itemsLeft_;
    std::optional<Showing> showing_;
    std::promise<void> done_;
};

}    // namespace

// NOLVARET_ROUNDS=90 plays for an hour, and shows what that took.
TEST(PlaylistMixed, FilmsOfAllKindsFollowEachOtherInOneFormat) {
    TestList list;
    list.Set("active_frc", "1");
    list.Set("object::background", "");
    Z_VID_PROPS video{};
    video.eVideoFormat = eZVF_PAL;
    const Z_AUD_PROPS audio{2, kSampleRate, 16, 0};
    list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &video);
    list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &audio);

    std::map<std::string, const Clip*> clips;
    for (const Clip& clip : kClips) {
        const std::string path = MakeClip(clip);
        clips[path] = &clip;
        list.Add(path);
    }
    const char* rounds = std::getenv("NOLVARET_ROUNDS");
    // Two rounds of ten films by default. 90 rounds of ten films of 4 s are 3600 s. The list isn't
    // told to end after a pass, so the switch that ends the last film comes too.
    const int items = (rounds ? std::atoi(rounds) : 2) * static_cast<int>(clips.size());
    auto viewer = ComPtr<Viewer>::Attach(new Viewer(clips, items));
    list.object->ObjectCallbackSet(viewer.Get(), 0);
    ASSERT_EQ(list.Start(), S_OK);
    viewer->Wait();
    if (!rounds) return;
    for (const Usage& usage : viewer->usage) std::cout << usage.megabytes << " MB, " << usage.threads << " threads\n";
    std::cout << list.Get("stat") << '\n';
}
