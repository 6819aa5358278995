// Films of any format in lists with any output format, against what must come out: frames without gaps, each with the
// picture and the sound of its time, in memory of the size that its record tells.
#include <algorithm>
#include <cmath>
#include <cstdio>
#include <cstring>
#include <future>
#include <random>
#include <span>
#include <thread>

#include "formats/AudioProps.h"
#include "formats/PixelFormats.h"
#include "formats/VideoFormats.h"
#include "foundation/FrameFlags.h"
#include "tests/playlist/ListTools.h"
#include "tests/soak/Chance.h"
#include "video/FrameContent.h"
#include "video/Geometry.h"
#include "video/ImageView.h"

using namespace nolvaret;

namespace {

// All below zero, because a number read from sixteen columns lies between 0 and 65535.
constexpr int kUnreadable = -1, kNoPicture = -2, kBlack = -3;    // instead of a picture's number

struct Film {
    Clip clip;
    // Rate() still counts numbers here: a film with Rate() 50 then has 25 frames a second.
    bool hasFields = false;                                                 // of two numbers each
    double Rate() const { return double(clip.rate) / clip.rateDivisor; }    // of the numbers
    // A film without pictures has no frames to count, so the length of its sound stands in. 100
    // frames at 50 make 2 seconds.
    double Seconds() const { return clip.frames ? clip.frames / Rate() : clip.soundSeconds; }
};

Film MakeFilm(Chance& chance) {
    static const std::pair<int, int> rates[] = {{24000, 1001}, {24, 1}, {25, 1},       {30000, 1001},
                                                {30, 1},       {50, 1}, {60000, 1001}, {60, 1}};
    static const std::pair<int, int> sizes[] = {{320, 192}, {320, 240}, {720, 576}, {640, 360}, {1280, 720}};
    Film film;
    Clip& clip = film.clip;
    std::tie(clip.rate, clip.rateDivisor) = chance.Any(rates);
    std::tie(clip.width, clip.height) = chance.Any(sizes);
    clip.name = "film.mov";
    clip.video = "-c:v mpeg2video -qscale:v 3 -g 12";
    // The division is in whole numbers, so 24000/1001 counts as 23 and gives 46 frames, which last
    // 1.919 s and not 2. Lengths must therefore come from Seconds().
    clip.frames = clip.rate / clip.rateDivisor * 2;
    clip.sound = "-c:a pcm_s16le";
    const int soundRates[] = {8000, 22050, 32000, 44100, 48000, 48000};
    const int channels[] = {1, 2, 2, 6, 8};
    clip.sampleRate = chance.Any(soundRates);
    clip.channels = chance.Any(channels);
    // Only 50, 60000/1001 and 60 get here, since two of their pictures go into one frame, which
    // leaves 25 to 30 frames a second.
    if (chance.Once(3) && clip.rate / clip.rateDivisor >= 50) {
        film.hasFields = true;
        // tinterlace takes the upper lines from one picture and the lower lines from the next, at
        // half the frame rate; setfield and -top mark the upper field as the earlier one.
        clip.video = "-vf tinterlace=interleave_top,setfield=tff -flags +ildct+ilme -top 1 " + clip.video;
    }
    // The two cases exclude each other, so a film may lack sound or pictures but never both.
    if (chance.Once(6)) {
        clip.soundSeconds = 0;
    } else if (chance.Once(6)) {
        clip.frames = 0;
        clip.soundSeconds = 2;
        clip.name = "film.wav";
    }
    return film;
}

// What came out. The frames themselves are let go.
struct Shown {
    Z_TIME time;
    Z_VID_PROPS video;
    Z_AUD_PROPS audio;
    size_t item = 0;
    int64_t samples = 0;
    // The earlier field comes first. A progressive frame holds the same number twice, and a frame
    // without a picture keeps kNoPicture.
    int numbers[2] = {kNoPicture, kNoPicture};    // of the two fields
    std::vector<double> beeps;                    // their beginnings, in seconds
    std::string fault;

    double Start() const { return ToSeconds(time.rtStartTime); }
    double Length() const { return ToSeconds(time.rtEndTime - time.rtStartTime); }
    // Without samples the rate may be zero too, so it is not divided by.
    double SoundLength() const { return samples ? double(samples) / audio.nSamplesPerSec : 0; }
    // Whether it is what the client asked for; 0 leaves it open.
    bool IsWanted(const Z_VID_PROPS& wanted, const Z_AUD_PROPS& sound) const {
        const auto fits = [](auto value, auto want) { return want == 0 || value == want; };
        // A width of 0 means that no video format was asked for. A frame without a picture has
        // nothing to compare, so it goes on to the sound.
        if (wanted.nWidth > 0 && numbers[0] != kNoPicture &&
            (video.nWidth != wanted.nWidth || video.nHeight != wanted.nHeight || video.dblRate != wanted.dblRate ||
             GetFieldOrder(&video) != GetFieldOrder(&wanted) || !fits(video.fccType, wanted.fccType)))
            return false;
        return samples == 0 ||
               (fits(audio.nChannels, sound.nChannels) && fits(audio.nSamplesPerSec, sound.nSamplesPerSec) &&
                fits(audio.nBitsPerSample, sound.nBitsPerSample));
    }
};

// The changes made to the picture, as the values given to the playlist. Empty means that the
// change is not made.
struct Look {
    std::string crop, mirror, rotate;
    // From a place in the picture as shown to the one in the film.
    void Back(double* x, double* y) const {
        // std::pair copies both values before either is overwritten. For a turn to the right, the
        // upper right corner (1, 0) goes back to (0, 0), the film's upper left. Turning is undone
        // first, then mirroring, then cropping, and this order matters.
        if (rotate == "right") std::tie(*x, *y) = std::pair(*y, 1 - *x);
        if (rotate == "left") std::tie(*x, *y) = std::pair(1 - *y, *x);
        if (mirror == "horz" || mirror == "both") *x = 1 - *x;
        if (mirror == "vert" || mirror == "both") *y = 1 - *y;
        // Holds only for the crop that Play sets, a quarter off the left: 0 becomes 0.25 and 1
        // stays 1. Another crop there needs another formula here.
        if (!crop.empty()) *x = 0.25 + 0.75 * *x;
    }
};

// Reads frames as they come.
class Eye {
public:
    // Keeps a reference, so the look must outlive the eye.
    explicit Eye(const Look& look) : look_(look) {}

    // Fills `shown` from one frame. Frames must come in playing order and all to the same eye,
    // because a beep may run on from one frame into the next.
    void See(IZFrame* frame, Shown* shown) {
        FrameContent content;
        content.Read(QueryFor<IZFFrame_I>(frame).Get());
        shown->time = content.time;
        shown->video = content.props.vidProps;
        shown->audio = content.props.audProps;
        // Comes before the picture, whose checks may return early; a frame with sound alone must
        // still be heard.
        Hear(content, shown);
        if (!content.video || content.videoBytes <= 4) return;
        const Z_VID_PROPS& video = content.props.vidProps;
        const int64_t bytes = GetVideoFrameBytes(&video, false);
        const int64_t rowBytes = GetFourCCRowBytes(video.fccType, video.nWidth);
        // The last row may go without its padding, but nothing else may be missing. With rows of
        // 966 bytes set 968 apart, the memory may be 2 bytes short of the full size.
        if (video.nRowBytes < rowBytes || content.videoBytes > bytes ||
            content.videoBytes < bytes - video.nRowBytes + rowBytes)
            shown->fault = "picture memory " + std::to_string(content.videoBytes) + " for " + std::to_string(bytes);
        ComPtr<IZFFrame_I> rgb;
        // One pixel layout of 4 bytes for all formats lets Light and IsGrey read any picture the
        // same way.
        if (FAILED(CloneFrame(frame, rgb.Put(), eZFC_VideoRef, eZFCC_ARGB32))) {
            shown->fault = "no clone";
            return;
        }
        FrameContent pixels;
        pixels.Read(rgb.Get());
        const ImageView image = MakeImageView(pixels.props.vidProps, pixels.video);
        const bool hasFields = GetFieldOrder(&video) != 0;
        // Without fields, the whole picture is read both times, so the two numbers are equal.
        for (int field = 0; field < 2; ++field)
            shown->numbers[field] = Number(hasFields ? FieldView(image, field) : image, shown);
        // A negative order means that the second field is shown first. After the swap the numbers
        // stand in order of time, which ComparePicture relies on when it lets no number go back.
        if (GetFieldOrder(&video) < 0) std::swap(shown->numbers[0], shown->numbers[1]);
    }

private:
    static int Light(const ImageView& image, int x, int y) {
        return image.planes[0].data[image.planes[0].pitch * y + 4 * x + 1];
    }
    // The three colour bytes may differ a little after compression and conversion, but by less
    // than 24.
    static bool IsGrey(const ImageView& image, int x, int y) {
        const uint8_t* pixel = image.planes[0].data + image.planes[0].pitch * y + 4 * x;
        return std::abs(pixel[0] - pixel[1]) < 24 && std::abs(pixel[2] - pixel[1]) < 24;
    }

    // What the picture shows, also when it was cropped, mirrored or turned.
    int Number(const ImageView& image, Shown* shown) {
        // The picture may have black around it.
        int left = image.width, right = -1, top = image.height, bottom = -1;
        // A column belongs to the picture if it is lit on both sides of the middle line. One half
        // of each stripe is dark, so that dark must still be above 10, or it would pass for the
        // border.
        for (int x = 0; x < image.width; ++x)
            if (Light(image, x, image.height * 3 / 8) > 10 && Light(image, x, image.height * 5 / 8) > 10)
                left = std::min(left, x), right = x;
        // The same for rows, probed at the middles of stripes 7 and 8 of an upright, uncropped
        // picture.
        for (int y = 0; y < image.height; ++y)
            if (Light(image, image.width * 15 / 32, y) > 10 && Light(image, image.width * 17 / 32, y) > 10)
                top = std::min(top, y), bottom = y;
        if (right < 0 || bottom < 0) return kBlack;
        const int width = right + 1 - left, height = bottom + 1 - top;
        // The borders on opposite sides may differ by 4 pixels. In a width of 1920, a picture from
        // 240 to 1679 has 240 on either side.
        if (std::abs(left - (image.width - 1 - right)) > 4 || std::abs(top - (image.height - 1 - bottom)) > 4)
            shown->fault = "black on one side: " + std::to_string(left) + " " + std::to_string(top) + " " +
                           std::to_string(right) + " " + std::to_string(bottom);

        // For each of the film's 16 stripes, the votes for a zero and for a one.
        int votes[16][2] = {};
        for (int i = 0; i < 64; ++i)
            for (int k = 0; k < 64; ++k) {
                double x = (i + 0.5) / 64, y = (k + 0.5) / 64;
                // The pixel is looked up at its place as shown, so this must come before Back
                // turns x and y into the place in the film.
                const int column = left + int(x * width), row = top + int(y * height);
                look_.Back(&x, &y);
                // Stripe edges and the middle line are blurred by scaling and compression, so only
                // the inner half of a stripe counts, and nothing within a tenth of the middle. An
                // upright, uncropped picture leaves 2 by 52 votes for a stripe.
                const double place = x * 16 - std::floor(x * 16);
                if (place < 0.25 || place > 0.75 || std::abs(y - 0.5) < 0.1) continue;
                if (!IsGrey(image, column, row)) {
                    shown->fault = "colour at " + std::to_string(column) + "," + std::to_string(row);
                    return kUnreadable;
                }
                // A stripe that is light above and dark below means one, the reverse zero. Either
                // half votes for the same digit, so a mirrored or turned picture needs no case of
                // its own once Back has run.
                ++votes[int(x * 16)][(Light(image, column, row) > 125) == (y < 0.5)];
            }
        int number = 0;
        for (auto& [zeros, ones] : votes) {
            // More than one vote in twenty against the rest means a mixed or damaged picture: of
            // 104 votes, 5 may differ and 6 may not. Stripes cropped away have no votes, pass here
            // and count as zero, which is right while the numbers stay below 4096.
            if (std::min(zeros, ones) * 20 > zeros + ones) return kUnreadable;
            // The leftmost stripe is the highest digit: ones in stripes 13 and 15 alone give 4 + 1
            // = 5.
            number = 2 * number + (ones > zeros);
        }
        return number;
    }

    void Hear(const FrameContent& content, Shown* shown) {
        const Z_AUD_PROPS& format = content.props.audProps;
        // Sound starts afresh here, so a loud first sample counts as a new beep even if one was
        // sounding before.
        if (StartsStretch(content.time.eFFlags)) beeps_ = false;
        if (content.audioBytes == 0) return;
        const int align = AudioBlockAlign(&format);
        // The sound must be a whole number of blocks. Otherwise `samples` stays 0 and nothing is
        // listened to.
        if (align == 0 || content.audioBytes % align) {
            shown->fault = "sound of " + std::to_string(content.audioBytes) + " bytes as " + AudioPropsToText(&format);
            return;
        }
        shown->samples = content.audioBytes / align;
        for (int64_t i = 0; i < shown->samples; ++i) {
            // Only the first channel is heard, as Value reads at the beginning of the block.
            const uint8_t* sample = content.audio + i * align;
            const bool isLoud = std::abs(Value(sample, format.nBitsPerSample)) > 0.05;
            quiet_ = isLoud ? 0 : quiet_ + 1.0 / format.nSamplesPerSec;
            if (isLoud && !beeps_)
                shown->beeps.push_back(ToSeconds(shown->time.rtStartTime) + double(i) / format.nSamplesPerSec);
            // A tone passes through zero many times, so a beep is over only after 0.1 s of quiet.
            // Without that, each swing would count as another beep.
            beeps_ = isLoud || (beeps_ && quiet_ < 0.1);
        }
    }
    // Returns -1 to 1 for whole numbers. Shorter ones are copied into the upper bytes of the 32
    // bits, so the sign falls into place on a little-endian machine: 0x4000 in 16 bits becomes
    // 0.5. Depth -32 stands for float.
    static double Value(const uint8_t* sample, int bits) {
        int32_t value = 0;
        float real = 0;
        switch (bits) {
            case -32:
                std::memcpy(&real, sample, 4);
                return real;
            case 32:
                std::memcpy(&value, sample, 4);
                break;
            case 16:
                std::memcpy(reinterpret_cast<uint8_t*>(&value) + 2, sample, 2);
                break;
            default:
                std::memcpy(reinterpret_cast<uint8_t*>(&value) + 1, sample, 3);
        }
        return value / 2147483648.0;
    }

    const Look& look_;
    double quiet_ = 0;
    bool beeps_ = false;
};

Z_VID_PROPS AnyVideo(Chance& chance, bool isTurned) {
    const eZVideoFormat formats[] = {eZVF_PAL,        eZVF_NTSC,         eZVF_HD720_50p,    eZVF_HD1080_25p,
                                     eZVF_HD1080_50i, eZVF_HD1080_5994i, eZVF_HD1080_2398p, eZVF_HD720_5994p,
                                     eZVF_HD1080_60p, eZVF_Custom};
    const eZFCC pixels[] = {eZFCC_Default, eZFCC_UYVY, eZFCC_YUY2,  eZFCC_v210,  eZFCC_NV12,
                            eZFCC_I420,    eZFCC_YV12, eZFCC_RGB24, eZFCC_RGB32, eZFCC_ARGB32};
    Z_VID_PROPS video{};
    video.eVideoFormat = chance.Any(formats);
    video.fccType = isTurned ? eZFCC_Default : chance.Any(pixels);    // not all can be mirrored
    // Only a custom format needs its size and rate from here; for the others SetVideo reads them
    // back from the playlist.
    if (video.eVideoFormat == eZVF_Custom) {
        const std::pair<int, int> sizes[] = {{400, 300}, {322, 242}, {854, 480}};
        const double rates[] = {10, 12.5, 24, 25, 30, 48, 50};
        std::tie(video.nWidth, video.nHeight) = chance.Any(sizes);
        video.dblRate = chance.Any(rates);
        video.eInterlace = chance.Once(3) ? eZI_Field2First : eZI_Progressive;
    }
    return video;
}

Z_AUD_PROPS AnySound(Chance& chance) {
    const int rates[] = {0, 48000, 44100, 32000, 8000}, channels[] = {0, 1, 2, 6, 8}, bits[] = {0, 16, 24, 32, -32};
    // Values in braces are evaluated from left to right, so the same seed draws the same sound
    // format everywhere.
    return {chance.Any(channels), chance.Any(rates), chance.Any(bits), 0};
}

std::string Text(const Z_VID_PROPS& video) {
    char text[100];
    const char* fcc = reinterpret_cast<const char*>(&video.fccType);
    const bool isRgb = video.fccType == eZFCC_RGB24 || video.fccType == eZFCC_RGB32 || video.fccType == eZFCC_ARGB32;
    // The code in fccType has no closing zero, so the precision of 4 keeps the read inside it.
    std::snprintf(text, sizeof text, "%dx%d%s%.5g/%.4s", video.nWidth, video.nHeight,
                  GetFieldOrder(&video) > 0   ? "i"
                  : GetFieldOrder(&video) < 0 ? "b"
                                              : "p",
                  video.dblRate,
                  !video.fccType ? ""
                  : isRgb        ? "rgb"
                                 : fcc);
    return text;
}

// The film with the part of it that is played, in seconds of the film.
struct Item {
    Film film;
    double in, out;
};

// Plays one list drawn from a seed and judges it. Settings and items are drawn before the start,
// the watcher then turns each frame into a Shown, and Compare goes through them once the list has
// ended. Fault counts what is wrong, and the story tells what was drawn.
class Round {
public:
    explicit Round(uint64_t seed) : chance_(seed) {}

    // Returns the number of faults, 0 for a list that came out right.
    int Play() {
        TestList list;
        list.listener->takesFrames = false;
        list.Set("loop", "false");
        list.Set("object::background", "");
        const int frc = chance_.Below(3);
        list.Set("active_frc", std::to_string(frc));
        story_ = "frc=" + std::to_string(frc);
        // The look keeps the very value that the playlist gets; if the two differed, Back would
        // lead to wrong places.
        if (chance_.Once(4)) list.Set("object::crop", look_.crop = "25%,0,0,0");
        const char* const mirrors[] = {"horz", "vert", "both"};
        if (chance_.Once(4)) list.Set("object::mirror", look_.mirror = chance_.Any(mirrors));
        if (chance_.Once(6)) list.Set("object::rotate", look_.rotate = chance_.Once(2) ? "left" : "right");
        story_ += " " + look_.crop + look_.mirror + look_.rotate;
        // wantedVideo_ then stays zero, and IsWanted takes pictures of any format until a change
        // sets one.
        if (chance_.Once(4)) {
            story_ += " source format";
        } else {
            SetVideo(list);
        }
        if (chance_.Once(2)) SetSound(list);
        changes_ = chance_.Once(3);
        for (int i = 1 + chance_.Below(3); i > 0; --i) Add(list);
        const bool isSlow = chance_.Once(3);
        if (isSlow) story_ += " slow";
        // Made once for the whole list and after the look is drawn, because its state runs on over
        // frames and items.
        Eye eye(look_);
        list.Watch([&](IZFrame* frame) {
            Shown shown;
            eye.See(frame, &shown);
            if (isSlow && chance_.Once(10)) std::this_thread::sleep_for(std::chrono::milliseconds(chance_.Below(100)));
            // The item is the number of films that have ended so far, so the end of one must be on
            // record before the first frame of the next arrives.
            for (const std::string& event : list.record.Events()) shown.item += event == "EOF";
            // Needs the item, and what See found, so it stands after both and before the frame is
            // moved away.
            CheckFormat(&shown);
            shown_.push_back(std::move(shown));
            // The change runs on another thread while this one waits for it. So chance_, story_
            // and the wanted formats are not touched from both at once.
            if (changes_ && chance_.Once(30)) std::async(std::launch::async, [&] { Change(list); }).get();
        });
        list.Start();
        list.record.WaitForEvent("EOL");
        list.Close();
        // Stands after the end and the closing, since it walks through shown_, which the watcher
        // fills.
        Compare();
        return faults_;
    }

    std::string story_;

private:
    void Change(TestList& list) {
        story_ += " @" + std::to_string(shown_.size());
        // Gives the next five frames that are not added ones time to arrive in the old format.
        sinceChange_ = 0;
        chance_.Once(3) ? SetSound(list) : SetVideo(list);
    }
    void SetVideo(TestList& list) {
        const Z_VID_PROPS video = AnyVideo(chance_, !look_.mirror.empty() || !look_.rotate.empty());
        list.playlist.As<IZFormat>()->FormatVideoSet(eZFT_Convert, &video);
        // The format is read back because AnyVideo leaves size and rate at zero for named formats,
        // while IsWanted compares them.
        list.playlist.As<IZFormat>()->FormatVideoGet(eZFT_Convert, &wantedVideo_, nullptr, nullptr);
        story_ += " " + Text(wantedVideo_);
    }
    void SetSound(TestList& list) {
        const Z_AUD_PROPS audio = AnySound(chance_);
        list.playlist.As<IZFormat>()->FormatAudioSet(eZFT_Convert, &audio);
        list.playlist.As<IZFormat>()->FormatAudioGet(eZFT_Convert, &wantedAudio_, nullptr, nullptr);
        story_ += " " + std::to_string(audio.nChannels) + "," + std::to_string(audio.nSamplesPerSec) + "," +
                  std::to_string(audio.nBitsPerSample);
    }
    void Add(TestList& list) {
        Item item{MakeFilm(chance_), 0, 0};
        const double length = item.film.Seconds();
        item.out = length;
        char params[100] = "";
        if (chance_.Once(2)) {
            // Even the latest end, 0.9 + 0.5 + 0.4 = 1.8 s, lies within the shortest film of 1.919
            // s.
            item.in = chance_.Below(10) / 10.0;
            item.out = item.in + 0.5 + chance_.Below(5) / 10.0;
            std::snprintf(params, sizeof params, "in=%.2f out=%.2f", item.in, item.out);
        }
        const Clip& clip = item.film.clip;
        char text[200];
        std::snprintf(text, sizeof text, " [%dx%d%s%.5g %d,%d %s%s%s]", clip.width, clip.height,
                      item.film.hasFields ? "i" : "p", item.film.Rate(), clip.channels, clip.sampleRate, params,
                      clip.frames ? "" : " only sound", clip.soundSeconds ? "" : " silent");
        story_ += text;
        list.Add(MakeClip(clip), params);
        items_.push_back(std::move(item));
    }

    // A change takes effect with the frames that come in; some others are on their way.
    void CheckFormat(Shown* shown) {
        // Added frames do not count. The sixth other frame after the start or a change is the
        // first to be checked.
        sinceChange_ += !(shown->time.eFFlags & eZFF_AddedFrame);
        // For a silent film an empty format is passed, which leaves the sound open.
        const bool isSilent = items_[shown->item].film.clip.soundSeconds == 0;
        if (sinceChange_ > 5 && !shown->IsWanted(wantedVideo_, isSilent ? Z_AUD_PROPS{} : wantedAudio_))
            shown->fault = "it is " + Text(shown->video) + " " + AudioPropsToText(&shown->audio);
    }

    template <class... Values>
    void Fault(const char* text, Values... values) {
        // All faults count, but only the first six are printed, so one bad list cannot flood the
        // output.
        if (++faults_ > 6) return;
        std::printf("   ");
        std::printf(text, values...);
        std::puts("");
    }

    // Cuts the frames into runs of the same item. An item that never showed gets an empty run, and
    // CompareItem then finds its length missing.
    void Compare() {
        double begin = 0;
        auto first = shown_.cbegin();
        for (size_t i = 0; i < items_.size(); ++i) {
            const auto end = std::find_if(first, shown_.cend(), [i](const Shown& shown) { return shown.item != i; });
            CompareItem(items_[i], begin, {first, end});
            // Only the played part moves the next item on: one from 0.5 to 1.2 s takes up 0.7 s.
            begin += items_[i].out - items_[i].in;
            first = end;
        }
    }

    // Times are those of the film, moved to the item's place in the list: `begin`.
    void CompareItem(const Item& item, double begin, std::span<const Shown> frames) {
        const Film& film = item.film;
        const double pictureTime = 1 / film.Rate();
        double length = 0, longest = 0, soundLength = 0, seams = 0;
        // Below zero, so that the film's first picture, number 0, does not look like a step back.
        int number = -1;
        const Shown* before = nullptr;
        for (const Shown& shown : frames) {
            if (!shown.fault.empty()) Fault("%.4f: %s", shown.Start(), shown.fault.c_str());
            if (shown.time.eFFlags & eZFF_AddedFrame) continue;    // in between, with the time of the one before
            longest = std::max(longest, shown.Length());
            length += shown.Length();
            soundLength += shown.SoundLength();
            if (film.clip.soundSeconds && shown.samples == 0) Fault("%.4f: no sound", shown.Start());
            if (before) {
                // Another rate begins a grid of its own.
                const bool isOther = shown.video.dblRate != before->video.dblRate ||
                                     shown.audio.nSamplesPerSec != before->audio.nSamplesPerSec;
                const double gap = ToSeconds(shown.time.rtStartTime - before->time.rtEndTime);
                // On the same grid frames must join exactly. After a change of rate, the new grid
                // may begin off by up to a frame and a picture.
                if (std::abs(gap) > (isOther ? longest + pictureTime : 0))
                    Fault("%.4f: begins %.7f after the one before", shown.Start(), gap);
                // Each seam loosens the checks of total length below by its own gap and 5 ms.
                if (isOther) seams += std::abs(gap) + 0.005;
            }
            before = &shown;
            ComparePicture(film, begin, shown, &number);
        }
        // Cuts fall on whole frames, so the ends may be off. With film and output both at 25 a
        // second, 0.04 + 0.08 + 0.002 = 0.122 s is allowed.
        if (std::abs(length - (item.out - item.in)) > longest + 2 * pictureTime + seams + 0.002)
            Fault("item of %.4f s: %zu frames, %.4f s", item.out - item.in, frames.size(), length);
        if (!film.clip.soundSeconds) return;
        if (std::abs(soundLength - length) > seams + 0.006)
            Fault("pictures of %.4f s, sound of %.4f s", length, soundLength);
        CompareBeeps(item, begin, frames, 2 * std::max(longest, pictureTime) + 0.01);
    }

    void ComparePicture(const Film& film, double begin, const Shown& shown, int* last) {
        // A picture may be off by one frame of the output or of the film, whichever is longer. A
        // film frame with fields spans two numbers.
        const double slot = std::max(shown.Length(), (film.hasFields ? 2 : 1) / film.Rate());
        for (int number : shown.numbers) {
            if (!film.clip.frames) {
                if (number != kNoPicture && number != kBlack) Fault("%.4f: shows %d", shown.Start(), number);
                continue;
            }
            // Pictures are numbered from the film's beginning, also when the item starts later. At
            // rate 50 and `begin` 4, number 25 belongs at 4.5, the first moment of an item with
            // in=0.50.
            const double time = begin + number / film.Rate();
            if (number < *last || std::abs(time - shown.Start()) > slot + 0.002)
                Fault("%.4f: shows %d, of %.4f, after %d", shown.Start(), number, time, *last);
            *last = std::max(*last, number);
        }
    }

    // Expects a beep at each full second of the film within the played part and pairs them with
    // those heard, in order.
    void CompareBeeps(const Item& item, double begin, std::span<const Shown> frames, double late) {
        std::vector<double> beeps;
        for (const Shown& shown : frames) beeps.insert(beeps.end(), shown.beeps.begin(), shown.beeps.end());
        size_t next = 0;
        // An item from 0.3 s expects its first beep at 1. The small margins keep rounding from
        // losing a beep right at the start, and let one at the very end count if it is heard.
        for (double second = std::ceil(item.in - 0.0001); second < item.out + 0.05; ++second, ++next) {
            const double want = begin + second;
            if (next < beeps.size() && std::abs(beeps[next] - want) > late)
                Fault("beep at %.4f instead of %.4f", beeps[next], want);
            // A beep closer to the end than `late` may be cut off, so it is not missed.
            if (next >= beeps.size() && second <= item.out - late) Fault("no beep at %.4f", want);
        }
        if (next < beeps.size()) Fault("one more beep at %.4f", beeps[next]);
    }

    Chance chance_;
    Look look_;
    bool changes_ = false;
    Z_VID_PROPS wantedVideo_{};
    Z_AUD_PROPS wantedAudio_{};
    int sinceChange_ = 0;    // frames
    // Filled before the start and only read while the list plays, since CheckFormat looks items up
    // from the watcher.
    std::vector<Item> items_;
    std::vector<Shown> shown_;
    int faults_ = 0;
};

}    // namespace

int main(int argc, char** argv) {
    // Given a seed from an earlier report and 1 as the second argument, the program draws that one
    // list again.
    uint64_t seed = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : std::random_device()();
    const int rounds = argc > 2 ? std::atoi(argv[2]) : 100;
    int bad = 0;
    for (int i = 0; i < rounds; ++i, ++seed) {
        Round round(seed);
        if (round.Play() == 0) continue;
        ++bad;
        std::printf("seed %llu %s\n", static_cast<unsigned long long>(seed), round.story_.c_str());
        // Written out at once, so that the report is kept if a later list hangs or crashes.
        std::fflush(stdout);
    }
    std::printf("%d lists, %d of them wrong\n", rounds, bad);
    // The exit code is 1 as soon as one list was wrong.
    return bad != 0;
}
