// What the server process costs, against "external_process" false in the same run.
//   bench_server FILM...                    frame rate, 500 adds, and the time until a new picture after a crash
//   bench_server --lists N SECONDS FILM     so many lists at once in real time: late frames
#include <nolvaret/BStr.h>
#include <nolvaret/ClientObjects.h>
#include <nolvaret/Ids.h>
#include <unistd.h>

#include <algorithm>
#include <chrono>
#include <condition_variable>
#include <csignal>
#include <cstdio>
#include <cstdlib>
#include <filesystem>
#include <list>
#include <mutex>
#include <string>
#include <thread>
#include <vector>

#include "family/decoder/ZDecoderReader.h"
#include "family/frames/FrameFactory.h"
#include "foundation/FrameRuntime.h"
#include "framework/StoredOptions.h"
#include "platform/com/ClassTable.h"
#include "platform/system/Settings.h"
#include "playlist/CCoZPlaylist.h"

namespace nolvaret {
namespace {

using Clock = std::chrono::steady_clock;

double MillisecondsSince(Clock::time_point start, Clock::time_point end = Clock::now()) {
    return std::chrono::duration<double, std::milli>(end - start).count();
}

// Callers do this before they make a list. The value goes to the settings file that main has
// placed in a temporary folder.
void UseServers(bool use) {
    Settings::OfUser().Write(kFileKey, {{"external_process", std::string(use ? "true" : "false")}});
}

// When each frame left a list.
class Arrivals final : public ClientObject<IZCallback> {
public:
    // The end is remembered for good, and the notification releases a Wait that asks for more
    // frames than the film has.
    HRESULT OnEvent(int64_t, const char16_t*, const char16_t* event, const char16_t*, IUnknown*) override {
        std::lock_guard hold(lock_);
        hasEnded_ = hasEnded_ || ToUtf8(event) == "EOL";
        changed_.notify_all();
        return S_OK;
    }
    HRESULT OnFrame(int64_t, const char16_t*, IUnknown*) override {
        std::lock_guard hold(lock_);
        // Without looping, a frame that comes after the end is not counted, so the last time stays
        // that of the film's own last frame.
        if (!hasEnded_ || loops) times_.push_back(Clock::now());
        changed_.notify_all();
        return S_OK;
    }
    // Until so many have come, or the list has ended.
    std::vector<Clock::time_point> Wait(size_t count) {
        // The result is a copy made under the lock, since frames may go on arriving. A count of
        // SIZE_MAX waits for the end of the list, and 0 returns at once with what is there. When
        // the list loops, its end does not release the wait, only the count does.
        std::unique_lock hold(lock_);
        changed_.wait(hold, [&] { return times_.size() >= count || (hasEnded_ && !loops); });
        return times_;
    }

    bool loops = false;

private:
    std::mutex lock_;
    std::condition_variable changed_;
    std::vector<Clock::time_point> times_;
    bool hasEnded_ = false;
};

struct List {
    // In real time the film repeats, so that it can be shorter than the measurement. Otherwise it
    // plays once with both rate options at 0, and the intervals between frames show the cost of
    // making them.
    explicit List(bool inRealTime) {
        arrivals->loops = inRealTime;
        PropsSetAny(list.Get(), "loop", inRealTime ? "true" : "false");
        PropsSetAny(list.Get(), "object::on_frame.sync", "true");
        PropsSetAny(list.Get(), "object::on_event.sync", "true");
        if (!inRealTime)
            for (const char* option : {"rate_control", "active_frc"}) PropsSetAny(list.Get(), option, "0");
        // Comes last, so that "loops" and the options are set before the first callback can read
        // them.
        list.As<IZObject>()->ObjectCallbackSet(arrivals.Get(), 0);
    }
    ~List() { list.As<IZObject>()->ObjectClose(); }
    void Add(const std::string& film, const std::string& params = {}) {
        // As an index -1 means the end of the list. A film that can't be added ends the program,
        // for a time without it would mean nothing.
        int32_t index = -1;
        ComPtr<IZItem> item;
        if (FAILED(list->PlaylistAdd(nullptr, BStr(film), BStr(params), &index, item.Put()))) std::exit(EXIT_FAILURE);
    }
    void Start() { list.As<IZFile>()->FilePlayStart(); }
    // Text that is empty or not a number gives 0, which callers take as "no server".
    pid_t Server() {
        std::string text;
        PropsGetAny(list.Get(), "object::zserver_pid", &text);
        return std::atoi(text.c_str());
    }

    // Declared before the list and therefore released after it.
    ComPtr<Arrivals> arrivals = ComPtr<Arrivals>::Attach(new Arrivals);
    ComPtr<IZPlaylist> list = MakeObject<CCoZPlaylist>();
};

double MillisecondsPerFrame(const std::string& film) {
    List player(false);
    player.Add(film);
    player.Start();
    // Waits for the end of the film. The time runs from the first frame to the last, so opening
    // the film is not in it: 101 frames within 1,000 ms are 100 intervals of 10 ms.
    const std::vector<Clock::time_point> times = player.arrivals->Wait(SIZE_MAX);
    return MillisecondsSince(times.front(), times.back()) / double(times.size() - 1);
}

double MillisecondsFor500Adds(const std::string& film) {
    List player(false);
    const Clock::time_point start = Clock::now();
    for (int i = 0; i < 500; ++i) player.Add(film);
    return MillisecondsSince(start);
}

// The best of some rounds in turn, so that other load hits both alike.
void Compare(const char* what, double (*measure)(const std::string&), const std::string& film, int rounds) {
    double best[2] = {1e18, 1e18};
    for (int i = 0; i < 2 * rounds; ++i) {
        // Even rounds run in process and fill best[0], odd ones use a server and fill best[1].
        // With 3 rounds that makes six runs in alternation.
        UseServers(i % 2);
        best[i % 2] = std::min(best[i % 2], measure(film));
    }
    std::printf("  %s: %.2f ms in process, %.2f ms with a server, %.2f times\n", what, best[0], best[1],
                best[1] / best[0]);
}

void MeasureCrash(const std::string& film) {
    UseServers(true);
    constexpr size_t kKilledAt = 30;
    List player(false);
    player.Add(film);
    player.Start();
    // May be more than 30, as frames go on arriving while this thread wakes up. The search for the
    // gap starts from this number.
    const size_t before = player.arrivals->Wait(kKilledAt).size();
    const pid_t server = player.Server();
    // This check must come before the kill: a process id of 0 would signal the whole process group
    // of the benchmark, and -1 every process it may signal.
    if (server <= 0) {
        std::puts("  NO SERVER");
        return;
    }
    kill(server, SIGKILL);
    const Clock::time_point killed = Clock::now();
    // The successor begins with the last picture shown, behind the longest gap.
    const std::vector<Clock::time_point> times = player.arrivals->Wait(before + 12);
    // Finds the frame with the longest wait before it. If frames 31, 32 and 33 come after 8, 300
    // and 9 ms, this is 32: the old picture again, and 33 is the first new one. The loop stops one
    // short of the end so that this next frame exists.
    size_t resumed = before;
    for (size_t i = before; i + 1 < times.size(); ++i)
        if (times[i] - times[i - 1] > times[resumed] - times[resumed - 1]) resumed = i;

    // Not opened at the add, so that it gets an unused server as the successor did: fresh memory is most of the cost.
    List other(false);
    PropsSetAny(other.list.Get(), "object::file.check_at_add", "false");
    // The position is in seconds at 25 frames a second: frame 32 gives 1.28. The second list thus
    // opens the film about where the successor had to.
    other.Add(film, "in=" + std::to_string(double(resumed) / 25));
    // Taken before the start because the add has not opened the film, so opening and positioning
    // both fall into the measured time.
    const Clock::time_point start = Clock::now();
    other.Start();
    std::printf("  a new picture %.0f ms after a crash; one opening and position take %.0f ms\n",
                MillisecondsSince(killed, times.at(resumed + 1)),
                MillisecondsSince(start, other.arrivals->Wait(1).at(0)));
}

// Of a film with 25 frames a second. Late: more than a frame behind the best time that its list has kept.
void PlayManyLists(int count, int seconds, const std::string& film) {
    for (bool useServers : {false, true}) {
        UseServers(useServers);
        // A std::list builds each player in place and doesn't move it later. The destructor closes
        // the playlist, so a temporary copy would close one that is in use.
        std::list<List> players;
        for (int i = 0; i < count; ++i) players.emplace_back(true).Add(film);
        // Started in a loop of its own, so that the adds, which take time, don't spread the
        // starts.
        for (List& player : players) player.Start();
        std::this_thread::sleep_for(std::chrono::seconds(seconds));
        size_t frames = 0, late = 0, lastLate = 0;
        double worst = 0;
        for (List& player : players) {
            const std::vector<Clock::time_point> times = player.arrivals->Wait(0);
            double best = 1e18;
            for (size_t i = 25; i < times.size(); ++i, ++frames) {    // the first second has the others' starts
                // How far the frame is from its place at 40 ms a frame, counted from the first. If
                // frame 25 comes after 1,003 ms its offset is 3, and if frame 30 comes after 1,250
                // ms it is 50. With 3 as the best so far, that one is 47 ms behind and counts as
                // late.
                const double offset = MillisecondsSince(times[0], times[i]) - 40.0 * double(i);
                best = std::min(best, offset);
                if (offset - best > 40) {
                    ++late;
                    lastLate = std::max(lastLate, i);
                }
                worst = std::max(worst, offset - best);
            }
        }
        // The label comes from the process id that the first list reports, not from the setting,
        // so it shows what really ran.
        std::printf("%d lists %s: %zu frames, %zu late, at worst by %.0f ms, none after frame %zu\n", count,
                    players.front().Server() ? "with servers" : "in process", frames, late, worst, lastLate);
        std::fflush(stdout);
    }
}

}    // namespace
}    // namespace nolvaret

int main(int count, char** arguments) {
    using namespace nolvaret;
    const auto folder = std::filesystem::temp_directory_path() / ("nolvaret-bench-" + std::to_string(getpid()));
    // Must be set before anything reads or writes settings, so that the user's own file stays as
    // it is. The process id in the folder name keeps simultaneous runs apart.
    setenv("NOLVARET_SETTINGS", (folder / "settings.ini").c_str(), 1);
    RegisterClasses({{CLSID_ZFFactory, CreateFrameFactory}, {CLSID_ZDecoderReader, CreateObject<ZDecoderReader>}});
    if (count == 5 && arguments[1] == std::string("--lists")) {
        PlayManyLists(std::atoi(arguments[2]), std::atoi(arguments[3]), arguments[4]);
    } else {
        for (int i = 1; i < count; ++i) {
            std::printf("%s\n", arguments[i]);
            // The order is free as far as the setting goes: each measurement chooses for itself
            // whether servers are used.
            Compare("a frame", MillisecondsPerFrame, arguments[i], 3);
            MeasureCrash(arguments[i]);
            std::fflush(stdout);
            Compare("500 adds", MillisecondsFor500Adds, arguments[i], 1);
        }
    }
    std::filesystem::remove_all(folder);
}
