// Films of all kinds, steered at random, against what they must show: the right picture with its time and its sound.
#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <cmath>
#include <cstdio>
#include <future>
#include <mutex>
#include <optional>
#include <thread>

extern "C" {
#include <libavutil/log.h>
}

#include "formats/AudioProps.h"
#include "tests/decoder/Player.h"
#include "tests/media/Clips.h"
#include "tests/soak/Trouble.h"

using namespace nolvaret;

namespace {

// Pictures in each film that has any, and the actions after which a run is over.
constexpr int kFrames = 150, kActions = 40;

const std::string kH264 = "-c:v libx264 -preset ultrafast -pix_fmt yuv420p ";
// The seed picks the film by its remainder, so adding or moving an entry gives other films to the
// same seeds. An entry with frames = 0 has sound only, and one with soundSeconds = 0 has no sound.
const Clip kFilms[] = {
    {.name = "long.mp4", .video = kH264 + "-g 250 -bf 3"},
    {.name = "pyramid.mp4",
     .rate = 30000,
     .rateDivisor = 1001,
     .video = kH264 + "-g 40 -bf 7 -x264-params b-pyramid=normal"},
    {.name = "open.mp4", .rate = 50, .video = kH264 + "-g 25 -bf 3 -x264-params open-gop=1"},
    {.name = "open.ts", .rate = 24000, .rateDivisor = 1001, .video = kH264 + "-g 24 -bf 3 -x264-params open-gop=1"},
    {.name = "fields.ts", .video = kH264 + "-g 30 -bf 2 -flags +ilme+ildct -vf setfield=tff"},
    {.name = "mpeg2.ts", .video = "-c:v mpeg2video -g 15 -bf 2 -b:v 4M -flags +ildct+ilme -top 1", .sound = "-c:a mp2"},
    {.name = "mpeg2.mpg",
     .rate = 30000,
     .rateDivisor = 1001,
     .video = "-c:v mpeg2video -g 15 -bf 2 -b:v 4M -vf noise=alls=20:allf=t",
     .sound = "-c:a mp2"},
    {.name = "mpeg2.mxf", .video = "-c:v mpeg2video -g 12 -bf 2 -b:v 4M", .sound = "-c:a pcm_s16le"},
    {.name = "prores.mov", .rate = 60000, .rateDivisor = 1001, .video = "-c:v prores_ks", .sound = "-c:a pcm_s24le"},
    {.name = "hevc.mkv",
     .rate = 60,
     .video = "-c:v libx265 -preset ultrafast -x265-params log-level=error:keyint=60:bframes=4"},
    {.name = "h264.mkv", .rate = 24000, .rateDivisor = 1001, .video = kH264 + "-g 100 -bf 3", .sampleRate = 44100},
    {.name = "mpeg4.avi", .video = "-c:v mpeg4 -g 50 -b:v 4M", .sound = "-c:a pcm_s16le"},
    {.name = "mjpeg.avi", .rate = 30, .video = "-c:v mjpeg -q:v 3", .sound = "-c:a pcm_s16le"},
    {.name = "silent.mp4", .video = kH264 + "-g 50 -bf 2", .soundSeconds = 0},
    {.name = "large.mp4", .width = 3840, .height = 2160, .video = kH264 + "-g 60 -bf 2"},
    {.name = "music.mov", .video = kH264 + "-g 50 -bf 2", .soundSeconds = 9, .sound = "-c:a pcm_s16le"},
    {.name = "late.ts", .rate = 50, .video = kH264 + "-g 50 -bf 2", .more = "-output_ts_offset 95440"},
    {.name = "intra.mov", .video = kH264 + "-g 1", .sampleRate = 44100, .sound = "-c:a pcm_s16le"},
    {.name = "vp9.mkv",
     .rate = 120,
     .video = "-c:v libvpx-vp9 -deadline realtime -cpu-used 8 -g 90 -b:v 2M",
     .sound = "-c:a pcm_s16le"},
    {.name = "sound.wav", .frames = 0, .soundSeconds = 6, .sound = "-c:a pcm_s16le"},
    {.name = "sound.mp3", .frames = 0, .soundSeconds = 6, .sampleRate = 44100, .sound = "-c:a libmp3lame"},
};

// Damaged loosens the checks and Growing keeps positions within what is written; Remote changes
// only where the film is read from, and is checked as strictly as Whole.
enum class Kind { Whole, Damaged, Growing, Remote };

// Steers from inside the puts, where it is known which frame was the last.
class Steering {
public:
    // Of a damaged film only the times can be right.
    Steering(const Clip& clip, const std::string& path, Chance chance, Kind kind)
        : clip_(clip),
          chance_(std::move(chance)),
          isDamaged_(kind == Kind::Damaged),
          isGrowing_(kind == Kind::Growing),
          player_(path) {
        // Seconds for one picture; sound without pictures is counted in steps of 0.04 s.
        step_ = clip.frames ? double(clip.rateDivisor) / clip.rate : 0.04;
        // The longer of pictures and sound decides: sound.wav with 6 s has 6 / 0.04 = 150 steps.
        // Where the sound goes on after the pictures, Check() expects the last picture to stay.
        count_ = std::max(clip.frames, static_cast<int>(std::lround(clip.soundSeconds / step_)));
    }

    bool Run() {
        // Damage may leave nothing that can be opened, so a refusal counts as right here.
        if (player_.opened != S_OK && isDamaged_) return true;
        if (player_.opened != S_OK) return Wrong("doesn't open"), false;
        player_.receiver->keepsFrames = true;
        player_.receiver->onFrame = [this](const Taken& frame) { return OnFrame(frame); };
        player_.receiver->onEnd = [this] { return OnEnd(); };
        player_.Start();
        // The promise may be fulfilled already, as frames come since the start; the future sees
        // that as well.
        auto done = done_.get_future();
        // Only ten seconds without a single call count as a hang, however long the whole run
        // takes. As seen begins at -1, the first wait that runs out just notes the count, so a
        // hang is reported after 20 seconds at the earliest.
        for (int seen = -1; done.wait_for(std::chrono::seconds(10)) != std::future_status::ready;) {
            if (std::exchange(seen, calls_) != calls_) continue;
            // The story goes out here, as main can't print it after an abort, which needn't flush
            // the output either.
            std::printf("%s\n", story.c_str());
            std::fflush(stdout);
            std::fprintf(stderr, "HANG, process %d\n", getpid());
            // Keeps the process, whose number was just printed, for a debugger.
            if (std::getenv("SOAK_STAY")) pause();
            std::abort();
        }
        return !isWrong_;
    }
    std::string story;

private:
    void Wrong(const std::string& what) {
        // Only the first error is told, since later ones may merely follow from it.
        if (!isWrong_) story += " WRONG: " + what;
        isWrong_ = true;
    }
    void Finish() {
        // A promise takes its value once, and a second set_value would throw. From here on calls
        // return at once and nothing is checked.
        if (!std::exchange(isDone_, true)) done_.set_value();
    }

    // The picture that a position leads to, where up to 1 ms before its start still counts as that
    // picture. With a step of 0.04 s, 0.3991 gives 0.4001 / 0.04 and so 10. With a step of 1/120
    // s, 10.9 steps give 11.02 and so picture 11.
    int At(double seconds) const { return static_cast<int>(std::floor((seconds + 0.001) / step_ + 1e-6)); }

    HRESULT OnFrame(const Taken& frame) {
        player_.receiver->Forget();
        // Counted even after the run is done, because Run() takes a standing count for a hang.
        ++calls_;
        if (isDone_) return S_OK;
        // This may move next_ to a place that another thread asked for, so it has to come before
        // the check.
        FindPlace(frame);
        Check(frame);
        if (isWrong_) return Finish(), S_OK;
        // Times are in units of 100 ns. Number and end are kept apart because a last frame may be
        // longer than one step, and play goes on forwards from its end.
        number_ = static_cast<int>(std::lround(double(frame.start) / 1e7 / step_));
        after_ = static_cast<int>(std::lround(double(frame.end) / 1e7 / step_));
        next_ = isReverse_ ? number_ - 1 : after_;
        isBreak_ = false;
        // Wait goes on falling during a race, so an action that became due meanwhile comes with
        // the first frame after it.
        return --wait_ < 0 && !IsRacing() ? Act() : S_OK;
    }

    HRESULT OnEnd() {
        ++calls_;
        if (isDone_) return S_OK;
        story += " end";
        // An end is right once next_ has left the film: at count_ forwards, at -1 in reverse.
        // Forwards with key pictures only, the last key may lie well before the end; in reverse
        // picture 0 must still come.
        if (!isDamaged_ && next_ >= 0 && next_ < count_ && (isReverse_ || !keysOnly_)) {
            Wrong("the end comes before " + std::to_string(next_));
            return Finish(), S_OK;
        }
        if (IsRacing()) return S_OK;
        // Nothing comes after an end until something changes.
        const bool wasReverse = isReverse_;
        if (chance_.Once(4)) Turn();
        // A turn that keeps the direction would bring no more frames, and the run would seem to
        // hang, so a position follows it.
        if (isReverse_ == wasReverse) Position();
        return S_OK;
    }

    void Check(const Taken& frame) {
        const double start = double(frame.start) / 1e7, end = double(frame.end) / 1e7;
        const int number = static_cast<int>(std::lround(start / step_));
        char text[200];
        std::snprintf(text, sizeof text, "picture %d from %.4f to %.4f flags %x samples %d, expected %d", frame.number,
                      start, end, frame.flags, frame.samples, next_);
        // Times must still move one way without overlap, except after a break. The mark before
        // last is kept because Again() refuses the frame, which then has to pass this check a
        // second time.
        if (isDamaged_) {
            const bool isOrdered =
                isBreak_ || frame.IsBreak() || (isReverse_ ? frame.end <= last_ : frame.start >= last_);
            before_ = std::exchange(last_, isReverse_ ? frame.start : frame.end);
            if (frame.start < 0 || frame.start >= frame.end || !isOrdered)
                Wrong("damaged after " + std::to_string(before_) + ": " + text);
            return;
        }
        if (clip_.frames && frame.number != std::min(number, clip_.frames - 1))
            return Wrong(std::string("other picture: ") + text);
        if (std::abs(start - number * step_) > 2e-6) return Wrong(std::string("time: ") + text);
        if (!!(frame.flags & eZFF_Reverse) != isReverse_) return Wrong(std::string("direction: ") + text);
        if (isBreak_ && !frame.IsBreak()) return Wrong(std::string("no break: ") + text);
        // Key pictures may skip others but not go back past the expected one. After a position
        // even that is allowed, as the nearest key may lie on the other side. Flags for the last
        // frame, length and sound aren't checked at these rates.
        if (keysOnly_) {
            if (!isBreak_ && (isReverse_ ? number > next_ : number < next_)) return Wrong(std::string("key: ") + text);
            return;
        }
        if (number != next_) return Wrong(std::string("order: ") + text);
        const bool isLast = number == (isReverse_ ? 0 : count_ - 1);
        if (isLast != !!(frame.flags & eZFF_Last)) return Wrong(std::string("last: ") + text);
        // Only the last frame, or any frame of a film without pictures, may have another length.
        if (std::abs(end - start - step_) > 2e-6 && !(isLast || !clip_.frames))
            return Wrong(std::string("length: ") + text);
        CheckSound(frame, text);
    }

    void CheckSound(const Taken& frame, const char* text) {
        const bool hasSound = clip_.soundSeconds != 0;
        // One unit more makes up for the rounding of times. Picture 5 at 30000/1001 starts at
        // 1668333 units, which at 48000 Hz would give sample 8007.998 and be cut to 8007; with the
        // one it is 8008. Neighbouring frames share an edge, so no sample is lost or counted
        // twice.
        const int64_t first = (frame.start + 1) * clip_.sampleRate / kSecond;
        const int64_t last = (frame.end + 1) * clip_.sampleRate / kSecond;
        if (frame.samples != (hasSound ? last - first : 0)) return Wrong(std::string("samples: ") + text);
        if (!hasSound) return;
        Z_AV_PROPS props{};
        int32_t size = 0;
        uint8_t* data = nullptr;
        frame.frame->FrameAVPropsGet(&props);
        frame.frame->FrameAudioGetBytes(&size, &data);
        // Offset of the two upper bytes in a sample of the first channel, so that one comparison
        // serves several sample sizes: stereo with 24 bits has blocks of 6 bytes, and 6 / 2 - 2 =
        // 1.
        const int block = AudioBlockAlign(&props.audProps), high = block / props.audProps.nChannels - 2;
        for (int from = 0; from + 96 <= frame.samples; from += 96) {
            int most = 0;
            for (int i = from; i < from + 96; ++i) {
                // In reverse the samples come backwards, so they are read from the end to match
                // times that count up.
                const uint8_t* sample = data + (isReverse_ ? frame.samples - 1 - i : i) * block + high;
                most = std::max(most, std::abs(int16_t(sample[0] | sample[1] << 8)));
            }
            // The loud part is expected at the beginning of each second and silence in the rest of
            // it. The stretches between the two limits aren't judged. Sample 48480 at 48000 Hz
            // lies at 0.01 and must be loud, unless the track is off.
            const double at = std::fmod(double(first + from) / clip_.sampleRate, 1.0);
            const bool isLoud = !isMute_ && at > 0.003 && at < 0.015;
            const bool isQuiet = isMute_ || (at > 0.05 && at < 0.97);
            if ((isLoud && most < 3000) || (isQuiet && most > 1500))
                return Wrong("sound " + std::to_string(most) + " at " + std::to_string(at) + ": " + text);
        }
    }

    // ---- What clients do ----

    HRESULT Act() {
        if (++actions_ > kActions) return Finish(), S_OK;
        // With 0 the next action comes on the very next frame.
        wait_ = chance_.Once(3) ? 0 : chance_.Below(30);
        story += " @" + std::to_string(number_);
        switch (chance_.Below(10)) {
            case 0:
            case 1:
            case 2:
                Position();
                break;
            case 3:
            case 4:
                Turn();
                break;
            case 5:
                story += " stop";
                player_.file->FilePlayStop(0);
                return Again();
            case 6:
                story += " leave";
                player_.packer->PackerReceiverSet_I(nullptr, 0);
                return Again();
            case 7:
                Grab();
                break;
            case 8:
                if (clip_.soundSeconds != 0) {
                    // The next frame is checked against the new state already, so the change has
                    // to work without delay.
                    isMute_ = !isMute_;
                    story += isMute_ ? " mute" : " sound";
                    player_.props->PropsSet(u"audio_track", isMute_ ? u"-1" : u"0");
                }
                break;
            case 9:
                Race();
        }
        return S_OK;
    }

    // The frame isn't taken, and comes again once somebody starts.
    HRESULT Again() {
        // Picture 42 was refused, say, so 42 is expected again and not 43.
        next_ = number_;
        last_ = before_;
        // The start comes from another thread, as this call has yet to return. Assigning also
        // waits for the task that the future held before.
        starter_ = std::async(std::launch::async, [this] { player_.Start(); });
        return E_ABORT;
    }

    void Position() {
        for (int burst = chance_.Once(3) ? 3 : 1; burst > 0; --burst) {
            // From -1 to count_, so both a negative position and one just past the end occur.
            const int number = isGrowing_ ? chance_.Below(Written()) : chance_.Below(count_ + 2) - 1;
            // Parts of a picture. The last is 0.9 ms before its start, just within what At()
            // allows.
            const double shift[] = {0, 0, 0.3, 0.9, -0.0009 / step_};
            GoTo(number < 0 ? -1 : (number + shift[chance_.Below(5)]) * step_, chance_.Once(4) ? 1 : 0);
        }
        // However many positions came in the burst, only the last one counts, and its first frame
        // must carry a break.
        isBreak_ = true;
    }

    // Pictures that are surely there already.
    int Written() { return std::clamp(static_cast<int>(player_.Duration() / step_) - 30, 1, count_); }

    void GoTo(double seconds, double preroll) {
        char text[40];
        std::snprintf(text, sizeof text, " =%.4f", seconds);
        story += text;
        player_.file->FilePosSet(seconds, preroll);
        // Whoever turns round before a frame came does so there.
        after_ = seconds < 0 ? 0 : std::min(At(seconds), count_ - 1);
        // One past the target, so that both directions begin with it: for picture 10, after_ is 10
        // and number_ 11, which gives 10 either way. A negative position means the first picture
        // forwards and the last one in reverse.
        number_ = seconds < 0 ? count_ : after_ + 1;
        next_ = isReverse_ ? number_ - 1 : after_;
    }

    // Another thread does things while frames pass: none may be lost or come twice. The last thing is a position.
    void Race() {
        // With key pictures only, the exact picture asked for needn't come, so FindPlace()
        // couldn't recognise it.
        if (keysOnly_) return;
        story += " race";
        isRacing_ = true;
        // The thread gets a chance of its own, drawn here, so the two threads don't share one.
        starter_ = std::async(std::launch::async, [this, chance = chance_.Another()]() mutable {
            for (int i = chance.Below(6); i >= 0; --i) {
                std::this_thread::sleep_for(std::chrono::microseconds(chance.Below(5000)));
                const int what = i ? chance.Below(4) : 0,
                          number = 1 + chance.Below(isGrowing_ ? Written() : count_ - 2);
                if (what == 0) {
                    {
                        // The place is listed before the position is set, so its frame can't come
                        // too early to be known. The lock is released first, because frames take
                        // it too and the call might wait for one. The flag falls together with the
                        // last entry, which keeps IsRacing() true until that place is reached.
                        std::lock_guard hold(lock_);
                        places_.push_back(number);
                        isRacing_ = i > 0;
                    }
                    player_.file->FilePosSet(number * step_, 0);
                }
                if (what == 1) player_.file->FilePlayStop(0);
                if (what == 2) player_.packer->PackerReceiverSet_I(nullptr, 0);
                if (what) player_.Start();
            }
        });
    }
    // One of the places that others asked for was reached; those before it are out of date.
    void FindPlace(const Taken& frame) {
        std::lock_guard hold(lock_);
        if (isDamaged_) places_.clear();
        const int number = static_cast<int>(std::lround(double(frame.start) / 1e7 / step_));
        // Searched from the newest, in case a number was asked for twice. base() points one past
        // the match, so that is erased too: of 12, 40, 77 a break at 40 leaves 77. Without a break
        // the frame is just the next one in play.
        auto found = std::find(places_.rbegin(), places_.rend(), number);
        if (!frame.IsBreak() || found == places_.rend()) return;
        places_.erase(places_.begin(), found.base());
        next_ = number;
    }
    bool IsRacing() {
        std::lock_guard hold(lock_);
        // Pictures of a damaged film may never arrive, so their places aren't waited for.
        return isRacing_ || (!isDamaged_ && !places_.empty());
    }

    void Turn() {
        const double rates[] = {1, 1, 2, -1, -1, -2, 8, -8};
        const double rate = rates[chance_.Below(8)];
        story += " x" + std::to_string(int(rate));
        player_.file->FileRateSet(rate);
        isReverse_ = rate < 0;
        keysOnly_ = std::abs(rate) == 8;
        // The picture being shown isn't repeated: a turn at 42 expects 41 in reverse and 43
        // forwards. If the direction stays, so does next_.
        next_ = isReverse_ ? number_ - 1 : after_;
    }

    void Grab() {
        const int number = chance_.Below(isGrowing_ ? Written() : count_);
        story += " grab" + std::to_string(number);
        if (!clip_.frames) return;
        ComPtr<IZFrame> frame;
        const HRESULT hr = player_.file->FileFrameGet(number * step_, 0, frame.Put());
        // The call is made for damaged films too, but what it returns can't be judged. For whole
        // ones next_ stays as it is, so play must go on undisturbed.
        if (isDamaged_) return;
        if (hr != S_OK || NumberOf(frame.Get()) != std::min(number, clip_.frames - 1))
            Wrong("grabbed " + (frame ? std::to_string(NumberOf(frame.Get())) : "nothing"));
    }

    const Clip clip_;
    Chance chance_;
    const bool isDamaged_, isGrowing_;
    int64_t last_ = 0, before_ = 0;    // where the last frame ended, and the one before it
    Player player_;
    double step_ = 0;
    int count_ = 0;

    // The picture expected next, the one shown last, and the one that follows it forwards.
    int next_ = 0, number_ = 0, after_ = 0;
    bool isBreak_ = true, isReverse_ = false, keysOnly_ = false, isMute_ = false;
    int wait_ = 10, actions_ = 0;
    // Atomic, as Run() reads it on its own thread while frames come on others.
    std::atomic<int> calls_{0};
    bool isWrong_ = false, isDone_ = false;
    std::promise<void> done_;

    // What other threads do
    std::mutex lock_;
    std::vector<int> places_;
    bool isRacing_ = false;
    // Declared last and so destroyed first: the destructor waits for the task, which uses the
    // player, the lock and the places above.
    std::future<void> starter_;
};

}    // namespace

int main(int argc, char** argv) {
    uint64_t seed = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : std::random_device()();
    const int rounds = argc > 2 ? std::atoi(argv[2]) : 100;
    const std::string_view word = argc > 3 ? argv[3] : "";
    const Kind kind = word == "damaged"   ? Kind::Damaged
                      : word == "growing" ? Kind::Growing
                      : word == "remote"  ? Kind::Remote
                                          : Kind::Whole;
    int bad = 0;
    av_log_set_level(AV_LOG_QUIET);
    for (int round = 0; round < rounds; ++round, ++seed) {
        Clip clip = kFilms[seed % std::size(kFilms)];
        if (clip.frames) clip.frames = kFrames;
        Chance chance(seed);
        std::string path = MakeClip(clip), story = "seed " + std::to_string(seed) + " " + clip.name + ":";
        if (kind == Kind::Damaged) {
            std::string film = ReadWholeFile(path);
            for (int i = 1 + chance.Below(2); i > 0 && !film.empty(); --i) Damage(&film, chance, &story);
            path = MakeFile(clip.name, film);
            // Printed before playing, as a crash would take the story with it.
            std::printf("%s\n", story.c_str());
            std::fflush(stdout);
        }
        // Writer and server stand outside their branches and before steering, so they last until
        // it is gone.
        std::optional<Writer> writer;
        if (kind == Kind::Growing) {
            // Transport and program streams can be read without an index at the end, so they can
            // be played while they grow. The other films are passed over but still counted as
            // rounds.
            if (!clip.name.ends_with(".ts") && !clip.name.ends_with(".mpg")) continue;
            path = writer.emplace(ReadWholeFile(path), chance).Path();
        }
        std::optional<BadServer> server;
        if (kind == Kind::Remote) path = server.emplace(ReadWholeFile(path), chance).Url(clip.name);
        Steering steering(clip, path, std::move(chance), kind);
        steering.story = story;
        if (steering.Run()) continue;
        ++bad;
        std::printf("%s\n", steering.story.c_str());
        std::fflush(stdout);
    }
    rusage used{};
    // The peak of resident memory, which Linux gives in kilobytes.
    getrusage(RUSAGE_SELF, &used);
    std::printf("%d films, %d of them wrong, %ld MB\n", rounds, bad, used.ru_maxrss >> 10);
    return bad != 0;
}
