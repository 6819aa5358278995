// Channels that never stand still. Random lists with breaks at every edge, commands, pauses, start times, nested lists,
// live sources, objects that other lists play too, lists by name and transitions play in real time, and an operator
// skips, edits, stops and closes. What must hold: a list that should play sends frames, and moves; a pause and a stop
// end when they should; and a call takes effect soon.
#include <nolvaret/nolvaret.h>

#include <algorithm>
#include <deque>
#include <functional>
#include <sstream>

#include "tests/media/Clips.h"
#include "tests/soak/Soak.h"

using namespace nolvaret;
using namespace std::chrono_literals;

namespace {

constexpr auto kLongestSilence = 1s, kLongestHold = 3s;    // no pause or stop here is asked for longer
constexpr auto kSoon = 200ms, kOwnHolds = 400ms;
constexpr int kFilms = 5;         // that a call may have to open or close: a time of the list needs their lengths
constexpr int kHandOvers = 10;    // threads that take part in a call, each of which may have to wait for its processor

// Shared by the threads of all channels, except that films is filled before they start and only
// read afterwards.
Watch watch;
std::vector<std::string> films;
std::atomic<int> findings{0};
std::atomic<int64_t> slowest{0};

// Unlike std::to_string it drops trailing zeros and rounding noise: 3 * 0.2 becomes "0.6".
std::string Number(double value) {
    std::ostringstream text;
    text << value;
    return text.str();
}

ComPtr<IZPlaylist> MakeList() {
    ComPtr<IZPlaylist> list;
    CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list.PutVoid());
    return list;
}

// Gives local time, with the milliseconds taken from the same moment. localtime_r fills a
// structure of the caller, since several channels come here at once.
Z_DATETIME After(std::chrono::milliseconds delay) {
    const auto when = std::chrono::system_clock::now() + delay;
    const std::time_t seconds = std::chrono::system_clock::to_time_t(when);
    std::tm local{};
    localtime_r(&seconds, &local);
    return {local.tm_year + 1900,
            local.tm_mon + 1,
            local.tm_mday,
            local.tm_hour,
            local.tm_min,
            local.tm_sec,
            static_cast<int32_t>(when.time_since_epoch() / 1ms % 1000)};
}

// Null when the list is empty, as the neighbour can be; callers have to cope with that.
ComPtr<IZItem> AnyItem(IZPlaylist* list, Chance& chance) {
    ComPtr<IZItem> item;
    int32_t count = 0;
    list->PlaylistGetCount(&count, nullptr);
    if (count) list->PlaylistGetByIndex(chance.Below(count), nullptr, nullptr, item.Put());
    return item;
}

// What this machine can do just now: how long a thread waits for its processor, and how long a film takes to open.
class Bystander {
public:
    // Not done in the constructor, as this object is global and Run needs films[1], which main
    // makes first.
    void Start() {
        thread_ = std::thread([this] { Run(); });
    }
    // Needs a Start before it, for join throws without a thread. It may take as long as the
    // opening of a film under way.
    void Stop() {
        runs_ = false;
        thread_.join();
    }
    Clock::duration Late() const { return late_; }
    Clock::duration Opening() const { return opening_; }

private:
    // Each round opens one film and then measures short sleeps until a second has passed since its
    // beginning. An opening longer than that leaves no sleeps in its round.
    void Run() {
        while (runs_) {
            const auto begin = Clock::now();
            const ComPtr<IZPlaylist> list = MakeList();
            list->PlaylistAdd(nullptr, BStr(films[1]));
            // Keeps the larger of the new time and nine tenths of the old worst. After one opening
            // of 100 ms, quick rounds bring it to 90, 81 and about 73 ms.
            opening_ = std::max(Clock::now() - begin, Fade(opening_));
            list.As<IZObject>()->ObjectClose();
            late_ = Fade(late_);
            while (runs_ && Clock::now() - begin < 1s) {
                const auto asleep = Clock::now();
                std::this_thread::sleep_for(2ms);
                // No other thread takes this lock. The clock is read after it, so a delay inside
                // the locking counts as lateness too.
                std::lock_guard hold(lock_);
                late_ = std::max(late_.load(), Clock::now() - asleep - 2ms);
            }
        }
    }
    // A busy machine is so in bursts, most of which come between two looks.
    static Clock::duration Fade(Clock::duration worst) { return worst * 9 / 10; }

    std::atomic<Clock::duration> late_{}, opening_{};    // the worst of the last seconds
    std::atomic<bool> runs_{true};
    std::mutex lock_;
    std::thread thread_;
};
Bystander bystander;

#ifdef __SANITIZE_ADDRESS__
// Soon and LongestSilence turn to wider limits when this is true.
const bool isHeldUp = true;    // what opens a film takes many times as long: here it is about memory
#else
const bool isHeldUp = std::getenv("LD_PRELOAD");    // by tests/jitter, at any lock: then only frames count
#endif

// How long a call may take until it has its effect. With threads 5 ms late and a film opening in
// 20 ms, it is 200 + 50 + 100 = 350 ms. It is worked out anew at each check, so the limit grows
// with the load of the machine.
Clock::duration Soon() {
    return isHeldUp ? kLongestCall : kSoon + kHandOvers * bystander.Late() + kFilms * bystander.Opening();
}
// The longest gap between two frames, repeated ones included: 1025 ms with the same 5 and 20 ms,
// or 2025 when held up.
Clock::duration LongestSilence() {
    return (isHeldUp ? 2 : 1) * kLongestSilence + bystander.Late() + bystander.Opening();
}

// Adds something to a list, or as a break to an item, and tells what.
class Content {
public:
    // Holds the chance by reference, so its draws continue the sequence of the channel. The shared
    // list isn't kept alive from here; a Content must not outlive its channel.
    Content(Chance& chance, const std::string& studio, IZPlaylist* shared)
        : chance_(chance), studio_(studio), shared_(shared) {}

    // The story is what Fail prints to tell how the list was made. The number of entries is drawn
    // once, before the first is added, and nested lists are kept shorter.
    std::string Fill(IZPlaylist* list, int depth) {
        std::string story = "[";
        for (int i = 1 + chance_.Below(depth ? 3 : 5); i > 0; --i) story += AddEntry(list, depth) + " ";
        return story + "]";
    }
    std::string AddEntry(IZPlaylist* list, int depth) {
        ComPtr<IZItem> item;
        if (chance_.Once(4)) return AddCommand(list);
        // Add knows only this function, so it serves entries and breaks alike. For an entry the
        // new item comes back through the captured pointer; without one there is nothing to dress.
        const std::string story = Add(depth, [&](IUnknown* object, const std::string& path, const std::string& params) {
            return list->PlaylistAdd(object, BStr(path), BStr(params), nullptr, item.Put());
        });
        return item ? story + Dress(item.Get(), depth) : story;
    }

private:
    using Adder = std::function<HRESULT(IUnknown*, const std::string&, const std::string&)>;
    // Chooses the content and leaves it to add where it goes. The range always has a length: in is
    // at most 0.6 and out at least 0.8, so a film plays from 0.2 to 1.12 s.
    std::string Add(int depth, const Adder& add) {
        const std::string range =
            "in=" + Number(chance_.Below(4) * 0.2) + " out=" + Number(0.8 + chance_.Below(5) * 0.08);
        // Nested lists are cases 8 and 9, which can't be drawn from depth 2 on. That ends the
        // recursion, as nested lists and breaks both go one deeper. Numbers without a case of
        // their own give a film.
        switch (chance_.Below(depth < 2 ? 11 : 8)) {
            case 0:
                add(nullptr, "red", "duration=0.2");
                return "red";
            case 1:
                add(nullptr, "/nowhere.mp4", "");
                return "missing";
            case 2:
                add(nullptr, studio_, "duration=0.4");
                return "studio";
            case 3:
                add(nullptr, "Test Signal", "live");
                return "camera";
            case 4:
                // The same object then belongs to this list and to the neighbour. It is null when
                // the neighbour has no items.
                add(AnyItem(shared_, chance_).Get(), "", "");
                return "shared";
            case 8:
            case 9: {
                const ComPtr<IZPlaylist> nested = MakeList();
                // A nested list that went round would never hand over to the entry behind it.
                nested.As<IZProps>()->PropsSet(u"loop", u"false");
                const std::string story = Fill(nested.Get(), depth + 1);
                add(nested.Get(), "", "");
                return story;
            }
            default:
                add(nullptr, chance_.Any(films), range);
                return "film";
        }
    }
    // Without a target the command is for the list it stands in. The name goes into the story in
    // angle brackets, and Move looks for "<stop" there.
    std::string AddCommand(IZPlaylist* list) {
        static const std::pair<const char*, const char*> kCommands[] = {
            {"pause", "0.2"}, {"pause_last", "0.2"}, {"pause-out", "0.2"}, {"stop", "0.2"}, {"skip", "0.2"},
            {"skip", "-0.1"}, {"seek", "0.1"},       {"loop", "2"},        {"mark", ""}};
        auto& [command, param] = chance_.Any(kCommands);
        // Now and then it acts on something else than its list.
        const ComPtr<IZItem> target = chance_.Once(3) ? AnyItem(list, chance_) : nullptr;
        list->PlaylistCommandAdd(BStr(command), BStr(param), target.Get());
        return std::string("<") + command + (target ? " item" : "") + ">";
    }
    // Gives the item random properties, a start time and breaks. The words added to the story are
    // more than a description: Move looks for "pause" and Stop for ".starts", so a change of
    // wording here changes what they tolerate.
    std::string Dress(IZItem* item, int depth) {
        std::string story;
        const auto props = QueryFor<IZProps>(item);
        eZItemType type = eZPIT_File;
        item->ItemTypeGet(&type);
        // A live source has no end of its own, so without a duration the list would stay on it.
        if (type == eZPIT_Live) props->PropsSet(u"duration", u"0.4");
        if (chance_.Once(6)) story += ".pause_out", props->PropsSet(u"pause_out", u"0.2");
        if (chance_.Once(8)) story += ".pause_in", props->PropsSet(u"pause_in", u"0.2");
        if (chance_.Once(5)) {
            story += ".fade";
            props->PropsSet(u"transition_in::type", u"fade");
            props->PropsSet(u"transition_in::time", u"0.2");
        }
        if (chance_.Once(8)) story += ".backwards", item->FileRateSet(-1);
        if (chance_.Once(12)) {
            const char* const rules[] = {"stop", "pause-in", "pause-out", "skip"};
            const char* rule = chance_.Any(rules);
            story += std::string(".starts ") + rule;
            props->PropsSet(u"schedule_waitstart", BStr(rule));
            // Between now and 1.9 s from now. By the time the item has its turn, the moment may
            // lie ahead or be past, and both are wanted.
            const Z_DATETIME time = After(chance_.Below(20) * 100ms);
            item->ItemStartTimeSet(&time, eZST_Specified);
        }
        const auto breaks = QueryFor<IZBreaks>(item);
        // One or two breaks, or none. Not every object has the interface for them, hence the test
        // of the pointer in the condition.
        for (int i = chance_.Once(3) ? 1 + chance_.Below(2) : 0; breaks && i > 0; --i) {
            // The beginning and the far end stand here twice to be drawn more often. 100 lies
            // behind the end of any range made by Add, which is 1.12 s at most, and -0.02 lies
            // below zero.
            const double times[] = {0, 0, 0.2, 0.28, -0.02, 100, 100};
            const double time = chance_.Any(times);
            story += "(" + Number(time) + " ";
            if (chance_.Once(4)) {
                breaks->BreaksCommandAdd(time, u"pause", u"0.1", nullptr, nullptr);
                story += "<pause>";
            } else {
                // One level deeper, so that a break may hold a nested list, but not without end.
                story += Add(depth + 1, [&](IUnknown* object, const std::string& path, const std::string& params) {
                    return breaks->BreaksAdd(time, object, BStr(path), BStr(params), nullptr);
                });
            }
            story += ")";
        }
        return story;
    }
    Chance& chance_;
    const std::string studio_;
    IZPlaylist* const shared_;    // whose items others play too
};

// One random list and its operator. The thread that calls Run makes the calls and the checks; the
// callbacks only store times in atomics and add notes under lock_. The first finding ends the run.
class Channel {
public:
    Channel(uint64_t seed, const std::string& studio) : seed_(seed), chance_(seed), studio_(studio) {
        Set("object::on_frame.sync", "true");
        if (chance_.Once(2)) Set("object::background", "");
        if (chance_.Once(4)) Set("active_frc", "0");
        if (chance_.Once(4)) Set("loop", "false");
        list_.As<IZObject>()->ObjectCallbackSetFunc(OnEvent, OnFrame, reinterpret_cast<int64_t>(this));
        // Before Fill, which takes its shared items from the neighbour.
        FillNeighbour();
        Fill();
    }
    // Close checks once more for late frames, so a finding can still come after Run has returned.
    // The callbacks are taken away before the members go, as they hold the address of this object.
    ~Channel() {
        Close();
        list_.As<IZObject>()->ObjectCallbackSetFunc(nullptr, nullptr);
        neighbour_.As<IZObject>()->ObjectClose();
    }
    // False: something was found.
    bool Run(Clock::duration time) {
        if (!Start()) return false;
        const auto end = Clock::now() + time;
        auto next = Clock::now() + 500ms;
        while (Clock::now() < end) {
            std::this_thread::sleep_for(10ms);
            if (!IsWell()) return false;
            if (Clock::now() < next) continue;
            if (!Operate()) return false;
            next = Clock::now() + std::chrono::milliseconds(chance_.Once(3) ? chance_.Below(100) : chance_.Below(1500));
        }
        return true;
    }

private:
    using Time = Clock::time_point;

    static HRESULT OnEvent(int64_t self, const char16_t* channel, const char16_t* event, const char16_t* param,
                           IUnknown*) {
        // The two spaces set events apart from the operator's calls, which begin with > and <.
        reinterpret_cast<Channel*>(self)->Note("  " + EventText(channel, event, param));
        return S_OK;
    }
    static HRESULT OnFrame(int64_t self, const char16_t*, IUnknown* frame) {
        Z_TIME time{};
        QueryFor<IZFrame>(frame)->FrameTimeGet(&time);
        reinterpret_cast<Channel*>(self)->TakeFrame(time.eFFlags);
        return S_OK;
    }
    // Any frame shows that the list is alive, but only one that isn't a repeat shows that it
    // moves. The flag is compared with its whole mask, so a frame with just a part of those bits
    // would count as a move.
    void TakeFrame(uint32_t flags) {
        lastFrame_ = Clock::now();
        if ((flags & eZFF_Pause) != eZFF_Pause) lastMove_ = lastFrame_.load();
    }
    // Keeps the newest 60. The time is read under the lock, so the notes stand in the order of
    // their times even when a callback and the operator meet.
    void Note(std::string what) {
        std::lock_guard hold(lock_);
        notes_.push_back({Clock::now(), std::move(what)});
        if (notes_.size() > 60) notes_.pop_front();
    }
    void Set(const char* name, const char* value) { list_.As<IZProps>()->PropsSet(BStr(name), BStr(value)); }

    // What opens a target may take as long as that does, but the list goes on.
    void Edit(const std::string& name, const std::function<HRESULT()>& call) {
        Note("> " + name);
        const HRESULT hr = call();
        Note("< " + name + " " + Text(hr));
    }
    // The first note is made before the call, so one that never returns is seen as a > without its
    // <. A failed result is just handed back: whether it is a finding is for the caller to say.
    HRESULT Call(const std::string& name, const std::function<HRESULT()>& call) {
        Note("> " + name);
        const Time begin = Clock::now();
        HRESULT hr;
        {
            // The scope ends with the call, so notes and checks don't count as part of it.
            Watch::Scope scope(watch, "a call of the operator");
            hr = call();
        }
        Note("< " + name + " " + Text(hr));
        TookEffect(name, begin);
        return hr;
    }
    // Tells of a late effect through isWell_ alone, which is why the methods that use Call return
    // that field afterwards.
    void TookEffect(const std::string& name, Time since) {
        const auto took = Clock::now() - since;
        slowest = std::max<int64_t>(slowest, took / 1ms);
        if (took > Soon()) Fail(name + " took " + std::to_string(took / 1ms) + " ms");
    }
    static std::string Text(HRESULT hr) {
        char text[16];
        std::snprintf(text, sizeof text, "%08X", static_cast<unsigned>(hr));
        return text;
    }

    // Always returns false, so a check can end with "return Fail". It takes lock_, which isn't
    // recursive, so it must not be called with the lock held. During a stay the lock remains held,
    // and a callback with a note waits.
    bool Fail(const std::string& what) {
        isWell_ = false;
        ++findings;
        std::lock_guard hold(lock_);
        std::printf("\nFOUND %s (seed %llu; threads wait %d ms, a film opens in %d)\n%s\n", what.c_str(),
                    static_cast<unsigned long long>(seed_), int(bystander.Late() / 1ms), int(bystander.Opening() / 1ms),
                    story_.c_str());
        const Time now = Clock::now();
        for (auto& [when, note] : notes_) std::printf("%7d ms %s\n", -int((now - when) / 1ms), note.c_str());
        std::fflush(stdout);
        if (std::getenv("SOAK_STAY")) std::printf("process %d stays\n", getpid()), std::fflush(stdout), pause();
        return false;
    }
    void Fill() {
        // One entry always plays, so the list always can.
        list_->PlaylistAdd(nullptr, BStr(films[0]), u"out=0.4", nullptr, anchor_.Put());
        // Two interface pointers to one object may differ, but COM promises the same IUnknown for
        // it each time. Operate compares this one to spare the anchor.
        anchorId_ = QueryFor<IUnknown>(anchor_.Get());
        // Replaces the old story, since the list is empty here: it is new or has just been closed.
        // What is added later is appended.
        story_ = "anchor " + Content(chance_, studio_, neighbour_.Get()).Fill(list_.Get(), 0);
    }
    void FillNeighbour() {
        for (const std::string& film : films) neighbour_->PlaylistAdd(nullptr, BStr(film), u"out=0.6");
    }
    // Used for the first start and to end a pause, a stop or the end of the list. Both times are
    // set anew, so that the silence before the start isn't held against the list.
    bool Start() {
        const HRESULT hr = Call("start", [&] { return file_->FilePlayStart(); });
        started_ = heldSince_ = Clock::now();
        return SUCCEEDED(hr) ? isWell_ : Fail("a start that fails: " + Text(hr));
    }
    // Stays at the error state if the call gives none.
    eZState State(double* remaining = nullptr) {
        eZState state = eZS_Error;
        file_->FileStateGet(&state, remaining);
        return state;
    }
    // Judges by the state and the time of the last frames. It relies on the order of the states:
    // from eZS_Paused up frames must come, and from eZS_Running up they must also move.
    bool IsWell() {
        double remaining = 0;
        const eZState state = State(&remaining);
        const Time now = Clock::now();
        // The time is that of the look which found the change, about 10 ms late at most while Run
        // is waiting.
        if (state != lastState_) lastState_ = state, heldSince_ = now;
        if (state >= eZS_Paused && now - std::max(lastFrame_.load(), started_) > LongestSilence())
            return Fail("no frames in state " + std::to_string(state));
        // The latest of three moments counts. Without heldSince_, a list that has just come out of
        // a pause would be blamed for the time it was held.
        if (state >= eZS_Running && now - std::max({lastMove_.load(), started_, heldSince_}) > kLongestHold)
            return Fail("a running list that stands");
        // Pauses and stops are asked for 0.2 s or ended by the operator, so 3 s below eZS_Running
        // mean that one didn't end.
        if (state < eZS_Running && now - std::max(lastMove_.load(), heldSince_) > kLongestHold)
            return Fail("state " + std::to_string(state) + " for too long");
        // At its end, or where a position has put an end to a timed stop, a list waits for its operator.
        if (state == eZS_Stopped && remaining <= 0 && now - heldSince_ > 300ms) return Start();
        return isWell_;
    }

    // A position shows its picture, when frames come at all.
    bool Move(const std::string& name, const std::function<HRESULT()>& call) {
        const Time begin = Clock::now();
        if (FAILED(Call(name, call))) return isWell_;
        const Time answered = Clock::now();
        // Waits for a frame later than the answer, since one sent during the call may show the old
        // place. It gives up when the list is in a state without frames or the longest silence has
        // passed.
        while (lastFrame_.load() < answered && State() >= eZS_Paused && Clock::now() - begin < LongestSilence())
            std::this_thread::sleep_for(1ms);
        // The list may have come to a pause or a stop of its own there.
        const bool holds = story_.find("pause") != story_.npos || story_.find("<stop") != story_.npos;
        // A later beginning makes the time shorter: 500 ms until the picture count as 100 in a
        // list with holds of its own.
        TookEffect(name + " with its picture", begin + (holds ? kOwnHolds : 0ms));
        return isWell_;
    }
    // A stop without a time has to last until somebody starts the list, so the state is looked at
    // after a random rest of up to 300 ms.
    bool Stop() {
        Call("stop", [&] { return file_->FilePlayStop(0); });
        const Time begin = Clock::now();
        std::this_thread::sleep_for(std::chrono::milliseconds(chance_.Below(300)));
        if (story_.find(".starts") != story_.npos) return isWell_;    // it may just have
        if (State() != eZS_Stopped) return Fail("a stop without effect");
        BStr path;
        ComPtr<IZItem> background;
        list_->PlaylistBackgroundGet(path.Put(), background.Put());
        // A background may go on sending frames while the list is stopped. Without one, frames on
        // their way get the time of Soon, and later ones are a finding.
        if (!background && lastFrame_.load() > begin + Soon()) return Fail("frames behind a stop");
        return isWell_;
    }
    // Here no time is allowed: once the call has returned, no further frame may come in the 50 ms
    // of the rest.
    bool Close() {
        Call("close", [&] { return list_.As<IZObject>()->ObjectClose(); });
        const Time closed = Clock::now();
        std::this_thread::sleep_for(50ms);
        return lastFrame_.load() > closed ? Fail("frames of a closed list") : isWell_;
    }

    // One random act of the operator. The item, index and time are drawn before the act is chosen,
    // whether it needs them or not. count stays above 0, as nothing here removes the anchor except
    // a close, and Fill puts it back.
    bool Operate() {
        ComPtr<IZItem> item;
        int32_t count = 0;
        list_->PlaylistGetCount(&count, nullptr);
        list_->PlaylistGetByIndex(chance_.Once(2) ? -1 : chance_.Below(count), nullptr, nullptr, item.Put());
        // A missing item counts as the anchor. So the cases that spare the anchor need no test for
        // null of their own.
        const bool isAnchor = !item || QueryFor<IUnknown>(item.Get()).Get() == anchorId_.Get();
        const int32_t index = chance_.Below(count);
        const double time = chance_.Below(12) * 0.1;
        switch (chance_.Below(24)) {
            // Three numbers for one act make positions in the list the most frequent.
            case 0:
            case 1:
            case 2:
                return Move("PlaylistPosSet " + Number(index) + " " + Number(time),
                            [&] { return list_->PlaylistPosSet(index, time, 0); });
            case 3:
                return Move("FilePosSet " + Number(time * 3), [&] { return file_->FilePosSet(time * 3, 0); });
            case 4:
                return Move("skip", [&] {
                    return list_.As<IZObject>()->ObjectCommandExecute(u"skip", u"0.3", nullptr, nullptr);
                });
            case 5:
                // A pause with a time ends by itself, so nobody starts the list again; IsWell
                // finds out if it doesn't end.
                Call("pause 0.2", [&] { return file_->FilePlayPause(0.2); });
                break;
            case 6:
                Call("pause", [&] { return file_->FilePlayPause(0); });
                std::this_thread::sleep_for(std::chrono::milliseconds(chance_.Below(300)));
                // A pause without a time lasts until this start. Left alone, it would be reported
                // as too long after 3 s.
                return Start();
            // The start follows only if the stop was well.
            case 7:
                return Stop() && Start();
            case 8:
                Call("stop 0.2", [&] { return file_->FilePlayStop(0.2); });
                break;
            case 9:
                if (!chance_.Once(3)) break;
                if (!Close()) return false;
                Fill();    // a close empties the list
                return Start();
            case 10:
                // No more entries from nine on, or the list would grow with the length of the run.
                if (count < 9) story_ += " + " + Content(chance_, studio_, neighbour_.Get()).AddEntry(list_.Get(), 0);
                Note("added");
                break;
            case 11:
            case 12:
                // The anchor stays, so that the list can always play.
                if (!isAnchor && count > 2) Call("PlaylistRemove", [&] { return list_->PlaylistRemove(item.Get()); });
                break;
            case 13:
                // Moves the item by -2 to 2 places, 0 included.
                Call("PlaylistReorder", [&] { return list_->PlaylistReorder(index, chance_.Below(5) - 2); });
                break;
            case 14:
                if (item) Call("item's ObjectClose", [&] { return item.As<IZObject>()->ObjectClose(); });
                break;
            case 15:
                if (item) return Move("item's FilePosSet", [&] { return item->FilePosSet(time, 0); });
                break;
            case 16:
                Call("FileRateSet", [&] { return file_->FileRateSet(chance_.Once(3) ? -1 : 1); });
                break;
            case 17:
                if (item) Call("item's FileRateSet", [&] { return item->FileRateSet(chance_.Once(2) ? -1 : 1); });
                break;
            case 18:
                if (item) return Move("item's FilePlayStart", [&] { return item->FilePlayStart(); });
                break;
            case 19:
                if (item) Call("item's FilePlayStop", [&] { return item->FilePlayStop(0); });
                break;
            case 20:
                if (item) Call("item's FilePlayPause", [&] { return item->FilePlayPause(0.2); });
                break;
            case 21:
                if (isAnchor) break;
                // Gives the item a file that doesn't exist. The anchor is spared, as it must
                // remain playable.
                Edit("item's FileNameSet", [&] { return item->FileNameSet(u"/nowhere.mp4", u"force_close=true"); });
                break;
            case 22:
                return OperateNeighbour();
            case 23:
                SetBackground(item.Get());
                break;
        }
        return isWell_;
    }
    // It plays objects that our list plays too.
    bool OperateNeighbour() {
        switch (chance_.Below(4)) {
            case 0:
                Edit("neighbour's close", [&] { return neighbour_.As<IZObject>()->ObjectClose(); });
                // A close empties the list, and without new items the shared entries would have
                // nothing to draw from.
                FillNeighbour();
                break;
            case 1:
                Edit("neighbour's PlaylistRemove", [&] { return neighbour_->PlaylistRemoveByIndex(0, 0); });
                break;
            default:
                Edit("neighbour's start", [&] { return neighbour_.As<IZFile>()->FilePlayStart(); });
        }
        return isWell_;
    }
    // Draws the object and the path apart, so an item may come along with a path or an empty one.
    // The item may also be null, which leaves just the path.
    void SetBackground(IUnknown* item) {
        IUnknown* const object = chance_.Once(3) ? item : nullptr;
        const char16_t* const path = chance_.Once(2) ? u"blue" : u"";
        Edit(object ? "an item as background" : "background " + ToUtf8(path),
             [&] { return list_->PlaylistBackgroundSet(object, path, nullptr, nullptr); });
    }

    const uint64_t seed_;
    Chance chance_;
    const std::string studio_;
    // Must stand before file_, which is made from list_ in the order of declaration.
    const ComPtr<IZPlaylist> list_ = MakeList(), neighbour_ = MakeList();
    const ComPtr<IZFile> file_ = list_.As<IZFile>();
    ComPtr<IZItem> anchor_;
    ComPtr<IUnknown> anchorId_;
    // Used only on the channel's own thread, so it needs no lock, unlike notes_.
    std::string story_;
    std::atomic<Time> lastFrame_{Clock::now()}, lastMove_{Clock::now()};    // any, and one that isn't a repeat
    Time started_{}, heldSince_{};
    eZState lastState_ = eZS_Closed;
    // Once false it stays so: Fail clears it and nothing sets it again.
    bool isWell_ = true;
    std::mutex lock_;
    std::deque<std::pair<Time, std::string>> notes_;
};

}    // namespace

int main(int argc, char** argv) {
    std::setvbuf(stdout, nullptr, _IOLBF, 0);    // a crash takes no finding along
    const uint64_t seed = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : std::random_device()();
    const auto end = Clock::now() + std::chrono::seconds(argc > 2 ? std::atoi(argv[2]) : 60);
    const int channels = argc > 3 ? std::atoi(argv[3]) : static_cast<int>(std::thread::hardware_concurrency());
    // Two films with different codecs. Both are needed, as the anchor plays films[0] and the
    // bystander opens films[1].
    for (const char* video : {"-c:v mpeg2video -g 12 -bf 2 -b:v 1M", "-c:v libx264 -preset ultrafast -g 25 -bf 0"})
        films.push_back(MakeClip({.name = "on_air_" + std::to_string(films.size()) + ".mov",
                                  .frames = 50,
                                  .width = 160,
                                  .height = 96,
                                  .video = video,
                                  .sound = "-c:a pcm_s16le"}));
    // A list of its own that the others play by name.
    const ComPtr<IZPlaylist> studio = MakeList();
    studio->PlaylistAdd(nullptr, BStr(films[0]));
    // Has to play before the first channel exists, since lists ask for it by name from the
    // beginning.
    if (FAILED(studio.As<IZFile>()->FilePlayStart())) return std::puts("no studio"), 1;
    BStr name;
    studio.As<IZObject>()->ObjectNameGet(name.Put());
    const std::string address = "nolvaret://" + name.Utf8();

    bystander.Start();
    // Hands each list a seed of its own: from 7 on, four threads take 7, 8, 9 and 10, and whoever
    // is ready first takes 11. To repeat the choices of list 9, start with seed 9 and one channel.
    std::atomic<uint64_t> next{seed};
    std::vector<std::thread> threads;
    for (int i = 0; i < channels; ++i)
        threads.emplace_back([&] {
            while (Clock::now() < end) Channel(next++, address).Run(std::min<Clock::duration>(12s, end - Clock::now()));
        });
    for (std::thread& thread : threads) thread.join();
    // After the channels, whose limits read its measurements to the end. The studio closes last,
    // since lists may play it until then.
    bystander.Stop();
    studio.As<IZObject>()->ObjectClose();
    // The difference is the number of seeds handed out, and so of lists played.
    std::printf("%d lists from seed %llu on, %d findings, slowest effect %d ms\n", int(next - seed),
                static_cast<unsigned long long>(seed), findings.load(), int(slowest));
    return findings ? 1 : 0;
}
