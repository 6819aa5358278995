// A list plays faster than the clock while its servers are killed and stopped at random moments. Every pass must show
// every item, memory must stay flat, and nothing may be left: dying_servers SEED SECONDS
#include <atomic>
#include <bitset>
#include <cstdio>

#include "framework/StoredOptions.h"
#include "platform/system/Settings.h"
#include "tests/server/ServerTools.h"
#include "tests/soak/Chance.h"
#include "tests/soak/Soak.h"

using namespace nolvaret;
using namespace std::chrono_literals;

namespace {

// The items are the pieces of one film, so a picture's number tells its item.
constexpr int kItems = 5, kFramesOfItem = 100;

double ResidentMegabytes() {
    long size = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> size >> resident;
    return double(resident * sysconf(_SC_PAGESIZE)) / (1 << 20);
}

// On the list's delivering thread.
struct Audience {
    void OnPicture(int number) {
        lastFrame = Clock::now().time_since_epoch().count();
        if (number < 0) {
            ++red;    // or the background, before the start
            return;
        }
        if (number / kFramesOfItem < last / kFramesOfItem) OnEndOfList();
        if (number < last) ++backwards;
        if (number > last + 1) leftOut += number - last - 1;
        last = number;
        shown.set(size_t(number / kFramesOfItem));
        ++pictures;
    }
    void OnEndOfList() {
        if (!shown.all()) std::fprintf(stderr, "MISSING in pass %d: %s\n", passes.load(), (~shown).to_string().c_str());
        incomplete += !shown.all();
        shown.reset();
        last = -1;
        ++passes;
    }

    std::bitset<kItems> shown;
    int last = -1;
    std::atomic<int> passes{0}, incomplete{0}, backwards{0};
    std::atomic<long> pictures{0}, leftOut{0}, red{0};
    std::atomic<Clock::rep> lastFrame{Clock::now().time_since_epoch().count()};
};

void FailWhenStill(const Audience& audience) {
    if (Clock::now() - Clock::time_point(Clock::duration(audience.lastFrame)) < kLongestCall + 10s) return;
    std::fprintf(stderr, "HANG after picture %d, process %d\n", audience.last, getpid());
    if (std::getenv("SOAK_STAY")) pause();
    std::abort();
}

}    // namespace

int main(int count, char** arguments) {
    Chance chance(count > 1 ? std::strtoull(arguments[1], nullptr, 10) : 1);
    const std::chrono::seconds length(count > 2 ? std::atoi(arguments[2]) : 600);
    const std::string film = MakeClip({.frames = kItems * kFramesOfItem});
    Settings::OfUser().Write(kFileKey, {{"watch_dog.lock_maxtime", std::string("700")}});

    Audience audience;
    int kills = 0, stops = 0;
    double settled = 0, atEnd = 0;
    {
        TestList list;
        list.listener->onFrame = [&](const Record::Entry& frame) { audience.OnPicture(frame.number); };
        for (int seconds = 0; seconds < kItems * kFramesOfItem / 25; seconds += kFramesOfItem / 25)
            list.Add(film, "in=" + std::to_string(seconds) + " out=" + std::to_string(seconds + kFramesOfItem / 25));
        list.Start();
        for (const Clock::time_point start = Clock::now(); Clock::now() - start < length;) {
            std::this_thread::sleep_for(std::chrono::milliseconds(chance.Below(600)));
            list.record.Forget();
            if (Clock::now() - start < length / 4) settled = std::max(settled, ResidentMegabytes());
            FailWhenStill(audience);
            const std::vector<pid_t> servers = Children();    // playing, next, spare, starting and ending ones
            if (servers.empty()) continue;
            const bool stopsIt = chance.Once(5);
            kill(chance.Any(servers), stopsIt ? SIGSTOP : SIGKILL);
            ++(stopsIt ? stops : kills);
        }
        atEnd = ResidentMegabytes();
        WaitUntil([&, passes = audience.passes.load()] {
            FailWhenStill(audience);
            return audience.passes > passes;
        });
    }
    const bool isClean = EndsClean([] { return Children().empty() && MappedPictures() == 0; });
    const bool isFlat = atEnd < settled * 1.2 + 10;
    std::printf("%d kills, %d stops; %d passes, %d incomplete; %ld pictures, %ld left out, %ld red, %d steps back; ",
                kills, stops, audience.passes.load(), audience.incomplete.load(), audience.pictures.load(),
                audience.leftOut.load(), audience.red.load(), audience.backwards.load());
    std::printf("%.0f MB in the first quarter, %.0f MB at the end\n", settled, atEnd);
    return isClean && isFlat && audience.incomplete == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}
