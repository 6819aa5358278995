/*
 * Makes small films with ffmpeg for the tests and reads the number of a picture back out of a
 * decoded frame. MakeClip turns the settings into a file name, gives back the film of that name if
 * it is there, and otherwise has Write pipe raw pictures and a sound file into the tool.
 * DrawNumber and NumberOf are two sides of one layout, 16 columns and two opposite halves, so they
 * have to change together. The films lie in one temporary folder per user and are shared by test
 * processes.
 */
#include "tests/media/Clips.h"

#include <unistd.h>

#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <functional>
#include <iterator>
#include <stdexcept>
#include <vector>

#include "video/ImageView.h"

namespace nolvaret {
namespace {

namespace fs = std::filesystem;

constexpr int kBits = 16;
// KeyOf puts it first, so another value gives every film a new name. Without that, a change in
// DrawNumber or MakeSound would go unseen wherever a film is already there.
constexpr const char* kVersion = "1";    // of what is drawn: old films are made anew

fs::path Folder() {
    const fs::path folder = fs::temp_directory_path() / ("nolvaret-media-" + std::to_string(getuid()));
    fs::create_directories(folder);
    return folder;
}

// 16 columns are the bits of the number, from the highest on. The lower half shows the opposite, so that a torn picture
// has no number.
void DrawNumber(std::vector<uint8_t>& picture, int width, int height, int number) {
    for (int y = 0; y < height; ++y)
        for (int x = 0; x < width; ++x) {
            // With a width of 320 a column is 20 pixels wide: x = 0 to 19 shows bit 15, and x =
            // 300 to 319 shows bit 0.
            const bool bit = number >> (kBits - 1 - x * kBits / width) & 1;
            picture[size_t(y) * width + x] = bit == (y < height / 2) ? 215 : 35;
        }
}

std::vector<int16_t> MakeSound(const Clip& clip, double seconds) {
    // The vector starts as silence, and the loop fills just the first fiftieth of each second: 960
    // samples at 48000.
    const int samples = static_cast<int>(seconds * clip.sampleRate);
    std::vector<int16_t> sound(size_t(samples) * clip.channels);
    for (int i = 0; i < samples; ++i) {
        const int inSecond = i % clip.sampleRate;
        if (inSecond >= clip.sampleRate / 50) continue;
        // The sign changes after 24 samples, so the pitch follows the sample rate and is 1 kHz at
        // 48000.
        for (int c = 0; c < clip.channels; ++c)
            sound[size_t(i) * clip.channels + c] =
                static_cast<int16_t>(inSecond / 24 % 2 ? -BeepLevel(c) : BeepLevel(c));    // 1 kHz
    }
    return sound;
}

void Write(const Clip& clip, const fs::path& target) {
    // 100 frames at 30000 / 1001 last about 3.34 seconds.
    const double length = double(clip.frames) * clip.rateDivisor / clip.rate;
    const double soundLength = clip.soundSeconds < 0 ? length : clip.soundSeconds;
    const fs::path soundFile = target.string() + ".pcm";
    std::string command = "ffmpeg -y -v error -nostdin";
    // ffmpeg applies options to the input or output that follows them, so the raw formats stand
    // before their own -i and the codecs come after the inputs.
    if (clip.frames > 0)
        command += " -f rawvideo -pix_fmt yuv420p -s " + std::to_string(clip.width) + "x" +
                   std::to_string(clip.height) + " -r " + std::to_string(clip.rate) + "/" +
                   std::to_string(clip.rateDivisor) + " -i pipe:0";
    if (soundLength > 0) {
        const std::vector<int16_t> sound = MakeSound(clip, soundLength);
        std::ofstream(soundFile, std::ios::binary).write(reinterpret_cast<const char*>(sound.data()), sound.size() * 2);
        command += " -f s16le -ar " + std::to_string(clip.sampleRate) + " -ac " + std::to_string(clip.channels) +
                   " -i " + soundFile.string() + " " + clip.sound;
    }
    if (clip.frames > 0) command += " " + clip.video;
    command += " " + clip.more + " " + target.string();

    FILE* tool = popen(command.c_str(), "w");
    if (!tool) throw std::runtime_error("can't start ffmpeg");
    // yuv420p takes one and a half bytes per pixel. DrawNumber changes the brightness plane alone,
    // and the 128 left in the colour planes means grey.
    std::vector<uint8_t> picture(size_t(clip.width) * clip.height * 3 / 2, 128);
    for (int i = 0; i < clip.frames; ++i) {
        DrawNumber(picture, clip.width, clip.height, clip.firstNumber + i);
        if (fwrite(picture.data(), 1, picture.size(), tool) != picture.size()) break;
    }
    const int result = pclose(tool);
    // It goes before the result is looked at, so a failed run leaves no sound behind either.
    // Without sound there is nothing to remove, which is no error.
    fs::remove(soundFile);
    if (result != 0) throw std::runtime_error("failed: " + command);
}

// Whatever changes the content must be in this text, or MakeClip would return a film made with
// other settings. The name isn't in it, as MakeClip appends it.
std::string KeyOf(const Clip& clip) {
    std::string all = kVersion;
    for (double number : {double(clip.frames), double(clip.rate), double(clip.rateDivisor), double(clip.width),
                          double(clip.height), clip.soundSeconds, double(clip.sampleRate), double(clip.channels)})
        all += " " + std::to_string(number);
    if (clip.firstNumber) all += " from " + std::to_string(clip.firstNumber);
    return std::to_string(std::hash<std::string>()(all + clip.video + clip.sound + clip.more));
}

// Files of this test alone go with it.
struct OwnFiles {
    ~OwnFiles() {
        std::error_code ignored;    // a test may have moved one
        for (const fs::path& path : paths) fs::remove(path, ignored);
    }
    std::vector<fs::path> paths;
};

}    // namespace

std::string MakeClip(const Clip& clip) {
    const fs::path path = Folder() / (KeyOf(clip) + "-" + clip.name);
    if (fs::exists(path)) return path;
    // Other tests may make the same film at this moment: each writes its own, and the last one stays.
    const fs::path own = Folder() / (std::to_string(getpid()) + "-" + path.filename().string());
    Write(clip, own);
    // What was written just now could still be growing, so its reader waits for more at its end.
    fs::last_write_time(own, fs::file_time_type::clock::now() - std::chrono::minutes(1));
    // A rename within one folder replaces the target in one step, so the path that other tests
    // look for never shows half a film.
    fs::rename(own, path);
    return path;
}

std::string MakeFile(const std::string& name, const std::string& content) {
    const fs::path path = Folder() / (std::to_string(getpid()) + "-" + name);
    // It is made at the first call and destroyed when the process exits normally, which removes
    // the files.
    static OwnFiles files;
    files.paths.push_back(path);
    std::ofstream(path, std::ios::binary) << content;
    return path;
}

std::string ReadWholeFile(const std::string& path) {
    std::ifstream file(path, std::ios::binary);
    return {std::istreambuf_iterator<char>(file), {}};
}

int NumberOf(IZFrame* frame) {
    Z_AV_PROPS props{};
    int32_t size = 0;
    uint8_t* pixels = nullptr;
    frame->FrameAVPropsGet(&props);
    frame->FrameVideoGetBytes(&size, &pixels);
    const ImageView image = MakeImageView(props.vidProps, pixels);
    if (!image) return -2;
    // The byte read is green in the RGB formats, at 4 * x + 1, and otherwise the brightness of a
    // two-byte pixel, at 2 * x + 1.
    const bool isRgb = image.format == eZFCC_ARGB32 || image.format == eZFCC_RGB32;
    // The middle of a column, in the middle of each half.
    auto isBright = [&](int bit, int half) {
        const ImagePlane& plane = image.planes[0];
        // At 320 x 192, bit 0 is read at x = 10, and the halves at y = 48 and y = 144. The limit
        // of 125 lies midway between the 35 and 215 that were drawn.
        const int x = (2 * bit + 1) * image.width / (2 * kBits), y = (2 * half + 1) * image.height / 4;
        return plane.data[plane.pitch * y + (isRgb ? 4 * x + 1 : 2 * x + 1)] > 125;
    };
    int number = 0;
    for (int bit = 0; bit < kBits; ++bit) {
        // The halves were drawn as opposites, so equal ones mean a torn or foreign picture.
        if (isBright(bit, 0) == isBright(bit, 1)) return -1;
        number = 2 * number + isBright(bit, 0);
    }
    return number;
}

}    // namespace nolvaret
