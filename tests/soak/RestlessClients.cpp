// Clients that do anything at any time, on several threads and from inside the playlist's own calls. What must hold: no
// call hangs, nothing is left behind, and a list that plays sends frames. Build it with the sanitizers too.
#include <nolvaret/nolvaret.h>

#include <ctime>
#include <functional>

#include "tests/media/Clips.h"
#include "tests/soak/Soak.h"

using namespace nolvaret;

namespace {

// Client threads per round. With 150 calls from each, a round makes 3 * 150 = 450 calls, besides
// those of the listener.
constexpr int kThreads = 3;

// One watch for the whole run: its thread starts before main and goes on through the rounds. It
// ends the process when a Scope has been open for kLongestCall, so a wait inside a Scope needs no
// limit of its own.
Watch watch;
// Filled by main before the first list exists and only read after that, which is why the threads
// share it without a lock.
std::vector<std::string> targets;

// What one round shares between the clients, the listener and PlaysStill. It lives in main's loop
// and the listener keeps a plain reference to it, so it has to stay until the callback is taken
// off the list.
struct Player {
    ComPtr<IZPlaylist> list;
    std::atomic<int> frames{0};
    // Set once by PlaysStill and not cleared again: the next round gets a new Player. It holds
    // back the listener only, the clients don't look at it.
    std::atomic<bool> closing{false};
};

// The name is what Watch prints when the call hangs. The Chance comes from the caller, so that
// threads don't draw from a shared one.
struct Action {
    const char* name;
    std::function<void(Player&, Chance&)> run;
};

// Null when the list is empty, and other threads may change the list between the count and the
// get, so callers must be ready for null. The ComPtr holds the item, so it can be used even if
// another thread removes it from the list meanwhile.
ComPtr<IZItem> AnyItem(Player& player, Chance& dice) {
    ComPtr<IZItem> item;
    int32_t count = 0;
    player.list->PlaylistGetCount(&count, nullptr);
    if (count > 0) player.list->PlaylistGetByIndex(dice.Below(count), nullptr, nullptr, item.Put());
    return item;
}

void Set(Player& player, const std::string& name, const std::string& value) {
    player.list.As<IZProps>()->PropsSet(BStr(name), BStr(value));
}

// On the local clock, within the next half second.
Z_DATETIME Soon(Chance& dice) {
    // The shift is added before the time is split into fields, so carries come out right:
    // 14:59:59.800 and 450 ms give 15:00:00.250.
    const auto when = std::chrono::system_clock::now() + std::chrono::milliseconds(dice.Below(500));
    const std::time_t seconds = std::chrono::system_clock::to_time_t(when);
    std::tm local{};
    // localtime_r fills our own struct; localtime would share one buffer among the threads.
    localtime_r(&seconds, &local);
    // Only the part below a second: 12,345 ms since the epoch would give 345. The whole seconds
    // are already in the fields of local.
    const auto milliseconds = static_cast<int32_t>(when.time_since_epoch() / std::chrono::milliseconds(1) % 1000);
    return {0, 0, 0, local.tm_hour, local.tm_min, local.tm_sec, milliseconds};
}

const char* const kParams[] = {"", "out=0.4", "in=0.2 out=0.6", "in=1 out=1.2", "loop=true out=0.5", "playlist"};
// A value that is written twice gets a larger share: with an even draw "0" comes in 2 of 6 cases
// for rate_control. PlaysStill has to put back those options that could keep a list from playing,
// so look there when you add one.
const std::pair<const char*, std::vector<const char*>> kOptions[] = {
    {"loop", {"true", "false"}},
    {"active_frc", {"0", "1"}},
    {"rate_control", {"0", "0", "1", "2", "3", "4"}},
    {"object::background", {"", "red", "colorbars-pal"}},
    {"object::on_frame.sync", {"true", "false"}},
    {"object::on_frame.data", {"true", "false"}},
    {"object::on_event.sync", {"true", "false"}},
    {"object::speed_up", {"1", "2"}},
    {"object::mirror", {"", "horz", "both"}},
    {"object::crop", {"", "10%"}},
    {"playlist.on_next", {"", "pause_in", "stop", "pause_out"}},
    {"dynamic", {"false", "false", "true"}},
    {"output.enabled", {"true", "true", "false"}},
    {"current::object::mirror", {"", "vert"}},
    {"current::loop", {"true", "false"}},
    {"current::file::audio_track", {"0", "-1"}},
    {"object::overlay_timecode", {"true", "false"}},
    {"object::overlay_rms", {"true", "false"}},
    {"object::overlay_waveform", {"true", "false"}},
    {"object::schedule_waitstart", {"stop", "pause-in", "pause-out", "skip", "play"}},
    {"setpos_transition", {"true", "true", "false"}},
    {"background_transition", {"true", "true", "false"}},
};

// No action looks at the HRESULT: a call may refuse, it only has to come back. FilePlayStart is
// here three times to be drawn more often, as the stops, pauses and closes would otherwise keep
// the list idle for much of the round.
const Action kActions[] = {
    {"PlaylistAdd",
     [](Player& p, Chance& d) {
         int32_t index = d.Below(6) - 1, count = 0;
         // The limit is a soft one: the count and the add are two calls, so three threads that see
         // 11 at once can bring the list to 14.
         p.list->PlaylistGetCount(&count, nullptr);
         if (count < 12) p.list->PlaylistAdd(nullptr, BStr(d.Any(targets)), BStr(d.Any(kParams)), &index, nullptr);
     }},
    {"PlaylistCommandAdd",
     [](Player& p, Chance& d) {
         const std::pair<const char16_t*, const char16_t*> commands[] = {
             {u"stop", u""}, {u"pause", u"0.1"}, {u"skip", u"files=1"}, {u"loop", u"files=1"}, {u"pause_last", u"0.1"}};
         auto& [name, params] = d.Any(commands);
         if (d.Once(3)) p.list->PlaylistCommandAdd(name, params);
     }},
    {"PlaylistRemoveByIndex", [](Player& p, Chance& d) { p.list->PlaylistRemoveByIndex(d.Below(8) - 1, d.Below(2)); }},
    {"PlaylistRemove", [](Player& p, Chance& d) { p.list->PlaylistRemove(AnyItem(p, d).Get()); }},
    {"PlaylistReorder", [](Player& p, Chance& d) { p.list->PlaylistReorder(d.Below(6), d.Below(7) - 3); }},
    {"PlaylistPosSet", [](Player& p, Chance& d) { p.list->PlaylistPosSet(d.Below(8) - 1, d.Between(-1, 3), 0); }},
    {"PlaylistPosGet",
     [](Player& p, Chance&) {
         int32_t index, next;
         double file, list;
         p.list->PlaylistPosGet(&index, &next, &file, &list);
     }},
    {"PlaylistBackgroundSet",
     [](Player& p, Chance& d) { p.list->PlaylistBackgroundSet(nullptr, BStr(d.Any(targets)), nullptr, nullptr); }},
    {"FilePlayStart", [](Player& p, Chance&) { p.list.As<IZFile>()->FilePlayStart(); }},
    {"FilePlayStart", [](Player& p, Chance&) { p.list.As<IZFile>()->FilePlayStart(); }},
    {"FilePlayStart", [](Player& p, Chance&) { p.list.As<IZFile>()->FilePlayStart(); }},
    {"FilePlayPause", [](Player& p, Chance& d) { p.list.As<IZFile>()->FilePlayPause(d.Once(2) ? 0 : 0.1); }},
    {"FilePlayStop", [](Player& p, Chance& d) { p.list.As<IZFile>()->FilePlayStop(d.Once(2) ? 0 : 0.1); }},
    {"FilePosSet", [](Player& p, Chance& d) { p.list.As<IZFile>()->FilePosSet(d.Between(-1, 5)); }},
    {"FileInOutSet",
     [](Player& p, Chance& d) { p.list.As<IZFile>()->FileInOutSet(0, d.Once(2) ? 0 : d.Between(0, 5)); }},
    {"FileRateSet",
     [](Player& p, Chance& d) {
         // Three of the nine are 1, so normal speed comes back more often than any other rate.
         const double rates[] = {1, 1, 1, -1, 2, 0, -4, 8, 0.5};
         p.list.As<IZFile>()->FileRateSet(d.Any(rates));
     }},
    {"FileFrameGet",
     [](Player& p, Chance& d) {
         ComPtr<IZFrame> frame;
         p.list.As<IZFile>()->FileFrameGet(d.Between(0, 5), 0, frame.Put());
     }},
    {"ObjectFrameGet",
     [](Player& p, Chance&) {
         ComPtr<IZFrame> frame;
         p.list.As<IZObject>()->ObjectFrameGet(frame.Put(), u"max_wait=50");
     }},
    {"SourceFrameGet",
     [](Player& p, Chance& d) {
         // The same variable goes into all six calls, so that they count as one reader and not as
         // six.
         int64_t reader = 0;
         ComPtr<IZFrame> frame;
         auto source = p.list.As<IZSource>();
         source->SourceFrameGetEx(&reader, 0, nullptr, d.Below(2));
         // The frame is let go before the next one is asked for, so this action holds one at most.
         for (int i = 0; i < 5; ++i) source->SourceFrameGetEx(&reader, 500'000, frame.Put(), 0), frame.Reset();
     }},
    {"ObjectClose",
     [](Player& p, Chance& d) {
         // Drawn once more, because a close undoes what the other threads have built up. They go
         // on calling the closed list, which is part of the test.
         if (d.Once(6)) p.list.As<IZObject>()->ObjectClose();
     }},
    {"PropsSet",
     [](Player& p, Chance& d) {
         auto& [name, values] = d.Any(kOptions);
         Set(p, name, d.Any(values));
     }},
    {"PropsGet",
     [](Player& p, Chance& d) {
         BStr all;
         const char16_t* const names[] = {u"", u"stat", u"current::file::info", u"next::file::path", u"stat::breaks"};
         p.list.As<IZProps>()->PropsGet(d.Any(names), all.Put());
     }},
    {"FormatVideoSet",
     [](Player& p, Chance& d) {
         Z_VID_PROPS format{};
         const eZVideoFormat formats[] = {eZVF_Custom, eZVF_PAL, eZVF_HD720_50p, eZVF_NTSC, eZVF_HD1080_50i};
         format.eVideoFormat = d.Any(formats);
         // A format whose value is 0 goes in as null instead of a struct. For the others the
         // remaining fields stay zero from the initializer.
         p.list.As<IZFormat>()->FormatVideoSet(eZFT_Convert, format.eVideoFormat ? &format : nullptr);
     }},
    {"PersistSaveToString",
     [](Player& p, Chance& d) {
         BStr document;
         p.list.As<IZPersist>()->PersistSaveToString(nullptr, document.Put(), nullptr);
         // Other threads may have changed the list since the save, so the load can bring back
         // items that were removed in between.
         if (d.Once(4)) p.list.As<IZPersist>()->PersistLoad(nullptr, document, nullptr);
     }},
    {"transitions",
     [](Player& p, Chance& d) {
         const char* const types[] = {"", "fade('red')", "barn", "pixelate", "slide(bands=0)"};
         const char* const times[] = {"0.2", "0.2", "1", "30", "-1"};
         for (int i = 0; i < 4; ++i) {
             // A new item is drawn in each of the four turns. The check comes after As, so it
             // covers an empty list as well as an item without properties.
             const auto item = AnyItem(p, d).As<IZProps>();
             if (!item) return;
             const std::string node = d.Once(2) ? "transition_in::" : "transition_out::";
             // Type and time are set in two calls, so the list may play the item with a new type
             // and the old time.
             item->PropsSet(BStr(node + "type"), BStr(d.Any(types)));
             item->PropsSet(BStr(node + "time"), BStr(d.Any(times)));
         }
     }},
    {"BreaksAdd",
     [](Player& p, Chance& d) {
         const auto breaks = AnyItem(p, d).As<IZBreaks>();
         const char16_t* const commands[] = {u"stop", u"pause", u"seek", u"loop", u"mute"};
         const double times[] = {0, 0.1, 0.2, 0.2, -0.1, 100};
         // The item that BreaksAdd may get is a temporary, which lives to the end of the whole
         // statement and so outlasts the call that takes its raw pointer.
         if (breaks && d.Once(3))
             breaks->BreaksCommandAdd(d.Any(times), d.Any(commands), u"0.1", nullptr, nullptr);
         else if (breaks)
             breaks->BreaksAdd(d.Any(times), d.Once(5) ? AnyItem(p, d).Get() : nullptr, BStr(d.Any(targets)),
                               BStr(d.Any(kParams)), nullptr);
     }},
    {"breaks",
     [](Player& p, Chance& d) {
         ComPtr<IZItem> current;
         p.list->PlaylistGetByIndex(-3, nullptr, nullptr, current.Put());
         const auto breaks = current.As<IZBreaks>();
         if (!breaks) return;
         if (d.Once(2))
             breaks->BreaksAdd(d.Between(0, 0.5), nullptr, BStr(d.Any(targets)), u"out=0.3", nullptr);
         else if (d.Once(2))
             breaks->BreaksTimeSet(d.Below(3), d.Between(-1, 1));
         else
             breaks->BreaksRemoveByIndex(d.Below(3), d.Below(2));
     }},
    {"ItemStartTimeSet",
     [](Player& p, Chance& d) {
         const eZStartType types[] = {eZST_Specified, eZST_Specified, eZST_Auto, eZST_Off};
         const Z_DATETIME time = Soon(d);
         // The item is held by the condition's variable for the length of the call.
         if (const ComPtr<IZItem> item = AnyItem(p, d)) item->ItemStartTimeSet(&time, d.Any(types));
     }},
    {"tasks",
     [](Player& p, Chance& d) {
         const char16_t* const commands[] = {u"start", u"start", u"stop", u"pause", u"seek", u"skip"};
         const auto scheduler = p.list.As<IZScheduler>();
         // Less than half a second ahead, so that tasks fall due while the clients are still busy.
         // What is left over is removed by PlaysStill.
         const Z_DATETIME time = Soon(d);
         if (d.Once(4))
             scheduler->SchedulerRemoveByIndex(d.Below(3) - 1, d.Below(2));
         else
             scheduler->SchedulerCommandAdd(&time, d.Any(commands), u"0.1", nullptr, nullptr);
     }},
    {"item",
     [](Player& p, Chance& d) {
         ComPtr<IZItem> item = AnyItem(p, d);
         if (!item) return;
         double value = 0;
         switch (d.Below(6)) {
             case 0:
                 item->FilePosSet(d.Between(0, 2));
                 break;
             case 1:
                 item->FileInOutSet(0, d.Between(0, 2));
                 break;
             case 2:
                 item->FilePlayStart();
                 break;
             case 3:
                 item->ItemPlayTimeGet(&value);
                 break;
             case 4:
                 item->FileNameSet(BStr(d.Any(targets)), d.Once(2) ? u"change_type=next" : nullptr);
                 break;
             case 5:
                 item.As<IZProps>()->PropsSet(u"pause_in", d.Once(3) ? u"0.1" : u"");
         }
     }},
};

// Runs on client threads and, through Listener, inside callbacks. A call made from a callback gets
// its own Scope while the outer one stays open, so both are timed.
void DoSomething(Player& player, Chance& dice) {
    const Action& action = dice.Any(kActions);
    Watch::Scope call(watch, action.name);
    action.run(player, dice);
}

// Now and then it does something itself, from inside the call.
class Listener final : public ClientObject<IZCallback> {
public:
    Listener(Player& player, uint64_t seed) : player_(player), dice_(seed) {}
    HRESULT OnEvent(int64_t, const char16_t*, const char16_t*, const char16_t*, IUnknown*) override { return Act(60); }
    HRESULT OnFrame(int64_t, const char16_t*, IUnknown*) override {
        // Counted before Act, so that a frame counts even when the lock is taken or the list is
        // closing; PlaysStill waits on this number.
        ++player_.frames;
        return Act(400);
    }

private:
    HRESULT Act(int times) {
        // Waiting here could deadlock: this thread may hold something in the list that the lock's
        // owner needs. So a second thread gives up at once, while the same thread gets in again,
        // as when an event leads to a start and that to another event. The lock also guards dice_,
        // so hold must be tested before the draw.
        std::unique_lock hold(lock_, std::try_to_lock);    // a call may lead to others
        if (hold && !player_.closing && dice_.Once(times)) DoSomething(player_, dice_);
        return S_OK;
    }
    Player& player_;
    std::recursive_mutex lock_;
    Chance dice_;
};

// A list that has been through all that must still play.
bool PlaysStill(Player& player) {
    Watch::Scope call(watch, "the last start");
    // Must come first, or the listener could add items and tasks behind the cleaning below. The
    // clients have been joined by now.
    player.closing = true;
    // Tasks go before the pause, so that none falls due after it.
    player.list.As<IZScheduler>()->SchedulerRemoveByIndex(0, INT32_MAX);
    player.list->PlaylistRemoveByIndex(0, -1);
    std::this_thread::sleep_for(std::chrono::milliseconds(200));    // a task that has begun runs to its end
    player.list.As<IZObject>()->ObjectClose();
    // Each of these can have been left at another value by PropsSet, such as output.enabled at
    // "false".
    for (auto& [name, value] : {std::pair{"rate_control", "0"},
                                {"output.enabled", "true"},
                                {"playlist.on_next", ""},
                                {"loop", "true"},
                                {"dynamic", "false"},
                                {"object::speed_up", "1"}})
        Set(player, name, value);
    // Once more, for what a task or a late callback has added since the first time.
    player.list->PlaylistRemoveByIndex(0, -1);
    player.list.As<IZFile>()->FileInOutSet(0, 0);
    player.list.As<IZFile>()->FileRateSet(1);
    player.list->PlaylistAdd(nullptr, u"red");
    // Anything but S_OK counts as a failure here, other success codes too.
    if (player.list.As<IZFile>()->FilePlayStart() != S_OK) return false;
    // Read after the start, so that frames from before don't count. The wait has no limit: if
    // three more don't come, the Scope above grows too old and Watch ends the process.
    const int before = player.frames;
    while (player.frames < before + 3) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    return true;
}

}    // namespace

int main(int argc, char** argv) {
    // Giving a printed seed as the first argument repeats the draws of that round, though not the
    // order in which the threads meet.
    uint64_t seed = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : std::random_device()();
    // Looked at between rounds only, so the last round runs to its end.
    const auto end = Clock::now() + std::chrono::seconds(argc > 2 ? std::atoi(argv[2]) : 60);
    const std::string clip = MakeClip({.frames = 50});
    targets = {clip,
               clip,
               clip,
               MakeClip({.name = "sound.wav", .frames = 0, .soundSeconds = 1, .sound = "-c:a pcm_s16le"}),
               "colorbars-pal",
               "red",
               "#80FF8040",
               "/nowhere.mp4",
               "colorbars-hd"};
    int rounds = 0;
    for (; Clock::now() < end; ++rounds, ++seed) {
        Player player;
        if (CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, player.list.PutVoid()) != S_OK) return 1;
        std::printf("seed %llu\n", static_cast<unsigned long long>(seed));
        // Flushed before the round begins, since abort doesn't write out what stdio still holds
        // and the seed would be lost.
        std::fflush(stdout);
        ComPtr<Listener> listener = ComPtr<Listener>::Attach(new Listener(player, seed));
        player.list.As<IZObject>()->ObjectCallbackSet(listener.Get());
        std::vector<std::thread> clients;
        for (int i = 0; i < kThreads; ++i)
            clients.emplace_back([&, i] {
                // Seeds of neighbouring rounds don't meet: seed 7 gives 217, 218 and 219, and seed
                // 8 begins at 248. This holds for up to 31 threads.
                Chance dice(seed * 31 + static_cast<uint64_t>(i));
                for (int calls = 0; calls < 150; ++calls) {
                    DoSomething(player, dice);
                    if (dice.Once(3)) std::this_thread::sleep_for(std::chrono::milliseconds(dice.Below(20)));
                }
            });
        // All clients must be done before PlaysStill, because closing doesn't stop them.
        for (std::thread& client : clients) client.join();
        if (!PlaysStill(player)) return std::puts("it doesn't play any more"), 1;
        player.list.As<IZObject>()->ObjectClose();
        // The callback goes before the list is released and before player ends, as the listener
        // refers to player.
        player.list.As<IZObject>()->ObjectCallbackSet(nullptr);
        player.list.Reset();
        // Our listener is still held here, so the check is about the list's threads alone. It
        // gives them about five seconds, 100 looks 50 ms apart.
        if (!EndsClean([] { return true; })) return 1;
    }
    std::printf("%d rounds\n", rounds);
    return 0;
}
