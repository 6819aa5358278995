// A list plays faster than the clock while its servers are killed and stopped at random moments. Every pass must show
// every item, memory must stay flat, and nothing may be left:
// dying_servers SEED SECONDS [the longest time between two signals, ms]
#include <atomic>
#include <bitset>
#include <cstdio>
#include <deque>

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

// Takes the second number of statm, the resident pages, and turns it into megabytes. It covers
// this process alone, not the server processes it starts.
double ResidentMegabytes() {
    long size = 0, resident = 0;
    std::ifstream("/proc/self/statm") >> size >> resident;
    return double(resident * sysconf(_SC_PAGESIZE)) / (1 << 20);
}

// The latest signals, events and jumps of the picture, to be printed when something goes wrong. Any thread.
class Diary {
public:
    // Keeps the newest 70 lines and drops the oldest first. The time is in seconds since the diary
    // was made, so lines from different threads share one scale.
    void Note(const std::string& what) {
        std::lock_guard hold(lock_);
        if (lines_.size() == kLines) lines_.pop_front();
        lines_.emplace_back(std::chrono::duration<double>(Clock::now() - start_).count(), what);
    }
    // Holds the lock while it prints, so a thread that calls Note waits meanwhile. The lines stay,
    // and a later print can show them again.
    void Print() {
        std::lock_guard hold(lock_);
        for (const auto& [time, what] : lines_) std::fprintf(stderr, "%9.3f %s\n", time, what.c_str());
    }

private:
    static constexpr size_t kLines = 70;
    const Clock::time_point start_ = Clock::now();
    std::mutex lock_;
    std::deque<std::pair<double, std::string>> lines_;
};
Diary diary;

// The local reference ends with this function; from then on the listener lives by the reference
// the object holds. Other events are dropped, since they would push the signals and jumps out of
// the 70 lines.
void NoteEvents(IZObject& object, const std::string& name) {
    const auto listener = ComPtr<Listener>::Attach(new Listener({}));
    listener->onEvent = [name](const std::string& event) {
        if (event.starts_with("watch-dog")) diary.Note(name + ": " + event);
    };
    object.ObjectCallbackSet(listener.Get(), 0);
}

// The answer holds for the moment of asking: a switch can change the roles before the signal
// arrives. "other" takes in spare, starting and ending servers.
std::string RoleOf(pid_t server, IUnknown* list) {
    if (server == ServerOf(list)) return "on air";
    return server == ServerOf(list, "object::zserver_pid.next") ? "next" : "other";
}

// On the list's delivering thread.
struct Audience {
    // Red pictures count as a sign of life, but leave the place in the pass alone. So 250, red,
    // 260 adds 9 to leftOut, just as 250, 260 would.
    void OnPicture(int number) {
        lastFrame = Clock::now().time_since_epoch().count();
        if (number != previous + 1 && number != previous)
            diary.Note("picture " + std::to_string(number) + " after " + std::to_string(previous));
        previous = number;
        if (number < 0) {
            ++red;    // or the background, before the start
            return;
        }
        // A pass ends when the item number falls, as from 499 to 0 (item 4 to 0). A step from 250
        // to 240 stays in item 2 and counts as backwards instead. With last at -1 the division
        // gives 0, so the first picture never ends a pass.
        if (number / kFramesOfItem < last / kFramesOfItem) OnEndOfList();
        if (number < last) ++backwards;
        if (number > last + 1) leftOut += number - last - 1;
        last = number;
        // Numbers must stay below 500, as set throws for an item outside the bitset.
        shown.set(size_t(number / kFramesOfItem));
        ++pictures;
    }
    // Judges the pass just ended and makes ready for the next. With last back at -1, a pass that
    // begins with picture 3 has 3 left out.
    void OnEndOfList() {
        for (size_t item = 0; item < kItems; ++item)
            if (!shown[item]) std::fprintf(stderr, "MISSING in pass %d: item %zu\n", passes.load(), item);
        if (!shown.all()) diary.Print();
        incomplete += !shown.all();
        shown.reset();
        last = -1;
        // Comes last, because main waits for this counter and then reads incomplete, which must
        // hold this pass by then.
        ++passes;
    }
    Clock::duration StillFor() const { return Clock::now().time_since_epoch() - Clock::duration(lastFrame); }

    std::bitset<kItems> shown;
    int last = -1, previous = -1;    // the second may be red
    std::atomic<int> passes{0}, incomplete{0}, backwards{0};
    std::atomic<long> pictures{0}, leftOut{0}, red{0};
    // Begins with the time of construction, so a list that never shows a picture is found to be
    // still as well.
    std::atomic<Clock::rep> lastFrame{Clock::now().time_since_epoch().count()};
};

// Ends the whole process when no picture has come for kLongestCall and 10 s more. With SOAK_STAY
// set it waits first, with its threads and servers in place for a debugger.
void FailWhenStill(const Audience& audience) {
    if (audience.StillFor() < kLongestCall + 10s) return;
    std::fprintf(stderr, "HANG after picture %d, process %d\n", audience.last, getpid());
    diary.Print();
    if (std::getenv("SOAK_STAY")) pause();
    std::abort();
}

}    // namespace

int main(int count, char** arguments) {
    Chance chance(count > 1 ? std::strtoull(arguments[1], nullptr, 10) : 1);
    const std::chrono::seconds length(count > 2 ? std::atoi(arguments[2]) : 600);
    const int longestRest = count > 3 ? std::atoi(arguments[3]) : 600;
    const std::string film = MakeClip({.frames = kItems * kFramesOfItem});
    Settings::OfUser().Write(kFileKey, {{"watch_dog.lock_maxtime", std::string("700")}});

    // Lives outside the block of the list, whose callback holds a reference to it.
    Audience audience;
    int kills = 0, stops = 0;
    double settled = 0, atEnd = 0;
    {
        TestList list;
        list.listener->onFrame = [&](const Record::Entry& frame) { audience.OnPicture(frame.number); };
        list.listener->onEvent = [](const std::string& event) { diary.Note("list: " + event); };
        for (int item = 0; item < kItems; ++item) {
            // Gives whole seconds at 25 pictures a second: item 1 runs from 4 to 8 and shows
            // pictures 100 to 199. The division leaves no rest as long as kFramesOfItem is a
            // multiple of 25.
            const auto start = [](int index) { return std::to_string(index * kFramesOfItem / 25); };
            const ComPtr<IZItem> added = list.Add(film, "in=" + start(item) + " out=" + start(item + 1));
            NoteEvents(*added.As<IZObject>(), "item " + std::to_string(item));
        }
        list.Start();
        for (const Clock::time_point start = Clock::now(); Clock::now() - start < length;) {
            std::this_thread::sleep_for(std::chrono::milliseconds(chance.Below(longestRest)));
            // What the list has recorded must not pile up, or the memory check would measure the
            // test itself.
            list.record.Forget();
            // The highest value of the first quarter is the measure for the end: the first 150 s
            // of 600. The quarter is in whole seconds, so 10 s give 2.
            if (Clock::now() - start < length / 4) settled = std::max(settled, ResidentMegabytes());
            FailWhenStill(audience);
            const std::vector<pid_t> servers = Children();    // playing, next, spare, starting and ending ones
            if (servers.empty()) continue;
            const bool stopsIt = chance.Once(5);
            const pid_t server = chance.Any(servers);
            if (audience.StillFor() < 4s)    // or the beginning of a hang would scroll out
                diary.Note((stopsIt ? "stop " : "kill ") + RoleOf(server, list.object.Get()));
            // A server can neither catch nor ignore these two signals. A stopped one stays a child
            // and gets no SIGCONT here, so the list has to get rid of it, or the check for
            // children at the end fails.
            kill(server, stopsIt ? SIGSTOP : SIGKILL);
            ++(stopsIt ? stops : kills);
        }
        // Taken while the list still plays, as settled was; after the close the two could not be
        // compared.
        atEnd = ResidentMegabytes();
        // Lets the pass under way at the last signal come to its end, so that it is judged too.
        WaitUntil([&, passes = audience.passes.load()] {
            FailWhenStill(audience);
            return audience.passes > passes;
        });
    }
    // The list is gone by now, so any child or mapped picture that stays is a leftover.
    const bool isClean = EndsClean([] { return Children().empty() && MappedPictures() == 0; });
    // Allows a fifth and 10 MB more: 100 MB in the first quarter permit just under 130 at the end.
    const bool isFlat = atEnd < settled * 1.2 + 10;
    std::printf("%d kills, %d stops; %d passes, %d incomplete; %ld pictures, %ld left out, %ld red, %d steps back; ",
                kills, stops, audience.passes.load(), audience.incomplete.load(), audience.pictures.load(),
                audience.leftOut.load(), audience.red.load(), audience.backwards.load());
    std::printf("%.0f MB in the first quarter, %.0f MB at the end\n", settled, atEnd);
    // Pictures left out, red ones and steps back are printed but don't fail the run, since a
    // killed server may cost some. A whole item missing from a pass does.
    return isClean && isFlat && audience.incomplete == 0 ? EXIT_SUCCESS : EXIT_FAILURE;
}
