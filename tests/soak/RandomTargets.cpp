// One file object whose client changes its mind at any time. What it says of itself must hold: one that runs gives
// frames, one that loops or has a queued target doesn't end, and after whatever came before a start brings pictures.
#include <sstream>

#include "tests/fileobject/FileTools.h"
#include "tests/soak/ShortFilms.h"
#include "tests/soak/Soak.h"

using namespace nolvaret;
using namespace std::chrono_literals;

namespace {

// How long an object may claim to run or open without giving a frame.
constexpr auto kLongestSilence = 5s;

Watch watch;
std::string note;    // what the present action does

// Each value gets a space before it, so the text can be appended to the name of the action as it
// is.
template <class... Values>
void Note(Values... values) {
    std::ostringstream text;
    ((text << ' ' << values), ...);
    note = text.str();
}

struct Player : TestFile {
    explicit Player(Chance& dice) {
        Set("rate_control", "0");
        Set("object::on_event.sync", dice.Once(2) ? "true" : "false");
        // The chance is asked before the environment, so that NOBUF leaves the later draws of a
        // seed as they were.
        if (dice.Once(3) && !std::getenv("NOBUF")) Set("object::experimental.buffers", "5");
        Set("object::external_process", dice.Once(3) ? "true" : "false");
        owner->onFrame = [this](const Record::Entry&) {
            ++frames;
            // Holds up each frame for at least 1 ms, which keeps a film from rushing past between
            // two actions.
            std::this_thread::sleep_for(1ms);
            return S_OK;
        };
    }

    // Counted where frames arrive and read by the thread that steers, hence atomic.
    std::atomic<int> frames{0};
};

struct Action {
    const char* name;
    std::function<void(Player&, Chance&)> run;
};

std::string AnyTarget(Chance& dice) {
    const std::string others[] = {"red", "colorbars-hd", "/missing.mp4", "", ShortFilms()[0], ShortFilms()[1]};
    return dice.Once(3) ? dice.Any(others) : dice.Any(ShortFilms());
}

void Seek(Player& player, Chance& dice) {
    const double position = dice.Once(3) ? -1 : dice.Between(0, 2.2);
    Note(position);
    player.file->FilePosSet(position, 0);
}

// Entries that stand twice are there to be drawn more often, as are repeated values in the lists
// inside. Adding or moving one changes what a seed does.
const Action kActions[] = {
    {"FileNameSet",
     [](Player& p, Chance& d) {
         const char* const types[] = {"", "", "next", "next", "break", "replace", "next_no_cache"};
         const char* const ranges[] = {"", "out=0.2", "in=0.4 out=0.6", "in=1.8", "loop=true out=0.2", "loop=false"};
         std::string params = std::string("change_type=") + d.Any(types) + " " + d.Any(ranges);
         if (d.Once(4)) params += " force_close=true";
         const std::string target = AnyTarget(d);
         Note(target, params);
         p.Load(target, params);
     }},
    {"FilePlayStart", [](Player& p, Chance&) { p.file->FilePlayStart(); }},
    {"FilePlayPause",
     [](Player& p, Chance& d) {
         const double seconds = d.Once(2) ? 0 : 0.1;
         Note(seconds);
         p.file->FilePlayPause(seconds);
     }},
    {"FilePlayStop", [](Player& p, Chance&) { p.file->FilePlayStop(0); }},
    {"ObjectStart", [](Player& p, Chance&) { p.object->ObjectStart(nullptr); }},
    {"ObjectClose", [](Player& p, Chance&) { p.object->ObjectClose(); }},
    {"FilePosSet", Seek},
    {"FilePosSet", Seek},
    {"FileInOutSet",
     [](Player& p, Chance& d) {
         // The two are drawn apart, so the out point may lie before the in point, as with 0.8 and
         // 0.3.
         const double in = d.Between(0, 1), out = d.Once(3) ? 0 : d.Between(0, 2);
         Note(in, out);
         p.file->FileInOutSet(in, out);
     }},
    {"FileRateSet",
     [](Player& p, Chance& d) {
         const double rates[] = {1, 1, -1, 2, 0, -0.5};
         const double rate = d.Any(rates);
         Note(rate);
         p.file->FileRateSet(rate);
     }},
    {"loop", [](Player& p, Chance&) { p.Set("loop", "true"); }},
    {"no loop", [](Player& p, Chance&) { p.Set("loop", "false"); }},
    {"_fast_rewind_", [](Player& p, Chance&) { p.Set("_fast_rewind_", "true"); }},
    {"file::audio_track", [](Player& p, Chance& d) { p.Set("file::audio_track", d.Once(2) ? "0" : "-1"); }},
    {"disconnect",
     [](Player& p, Chance&) {
         p.object.As<IZPacker_I>()->PackerReceiverSet_I(nullptr, 0);
         p.Connect();
     }},
};

const char* NameOf(ePlayPhase phase) {
    const char* const names[] = {"failed", "closed", "stopped", "opening", "running", "ended"};
    // Relies on phases that begin at -1 and keep this order: -1 is "failed", 3 is "running".
    return names[phase + 1];
}

// Until a frame comes, or the object says why none does.
bool SaysTheTruth(Player& player, bool mustPlay, std::string* why) {
    const auto until = Clock::now() + kLongestSilence;
    // Counted from here on, so frames from before the call prove nothing.
    const int frames = player.frames;
    for (;;) {
        if (player.frames != frames) return true;
        const eZState state = player.State();
        const ePlayPhase phase = player.Phase();
        // Failed, closed, stopped, ended or paused is a fair answer to why no frame comes, unless
        // it must play. Then only a new frame will do. Both are read anew in each pass, as an
        // object that is opening may still change.
        if (!mustPlay && (phase != ePP_Running && phase != ePP_Opening)) return true;
        if (!mustPlay && state == eZS_Paused) return true;
        if (Clock::now() > until) {
            *why = std::string("is ") + NameOf(phase) + " (state " + std::to_string(state) + "), yet gives no frame";
            return false;
        }
        std::this_thread::sleep_for(2ms);
    }
}

bool PlayOne(uint64_t seed) {
    Chance dice(seed);
    Player player(dice);
    // Each run begins with a film that exists, whatever the actions do to it afterwards.
    player.Load(ShortFilms()[0]);
    std::vector<std::string> done;
    std::string why;
    // Prints the seed with all steps so far and returns false, so callers can return its result
    // directly.
    auto fails = [&] {
        std::printf("seed %llu: %s\n", static_cast<unsigned long long>(seed), why.c_str());
        for (const std::string& step : done) std::printf("    %s\n", step.c_str());
        std::fflush(stdout);
        if (std::getenv("SOAK_STAY")) pause();
        return false;
    };
    for (int i = 0; i < 30; ++i) {
        const Action& action = dice.Any(kActions);
        // Many actions note nothing, and would otherwise show the values of the one before.
        note.clear();
        {
            const Watch::Scope call(watch, action.name);
            action.run(player, dice);
        }
        done.push_back(action.name + note);
        // Whatever the action did to the connection, frames need a receiver before the object can
        // be judged.
        player.Connect();
        // Both the pause and the check are left out at times, so that actions also follow each
        // other at once, while the last is still at work.
        if (dice.Once(2)) std::this_thread::sleep_for(std::chrono::microseconds(dice.Below(50000)));
        if (dice.Once(2) && !SaysTheTruth(player, false, &why)) return fails();
    }
    // A client that wants it to play again.
    const Watch::Scope call(watch, "again");
    // A rate of 0 or a narrow range left from before could rightly keep pictures away, so both are
    // reset. Loop and sound track stay as they were.
    player.file->FileRateSet(1);
    player.file->FileInOutSet(0, 0);
    done.push_back("again");
    if (FAILED(player.Load(ShortFilms()[0]))) why = "can't be given a film";
    if (const HRESULT hr = player.file->FilePlayStart(); FAILED(hr)) why = "can't be started";
    player.Connect();
    // An error from loading or starting is reported without waiting for a frame. Otherwise one
    // must come, and being paused or ended is no excuse here.
    if (!why.empty() || !SaysTheTruth(player, true, &why)) return fails();
    return true;
}

}    // namespace

int main(int argc, char** argv) {
    // The first seed is fixed unless given, so plain runs repeat the same choices.
    const uint64_t first = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : 1;
    const int count = argc > 2 ? std::atoi(argv[2]) : 1000;
    int wrong = 0;
    for (int i = 0; i < count; ++i) wrong += !PlayOne(first + i);
    std::printf("%d of %d went wrong\n", wrong, count);
    // EndsClean is asked only if no run went wrong.
    return wrong > 0 || !EndsClean([] { return true; });
}
