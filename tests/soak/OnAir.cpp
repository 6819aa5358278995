// Channels that never stand still. Random lists with breaks at every edge, commands, pauses, nested lists, shared
// objects, lists by name and transitions play in real time, and an operator skips, edits, stops and closes. What must
// hold: a list that should play sends frames, a pause and a stop end when they should, and a call takes effect soon.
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
constexpr auto kSoon = 200ms;

Watch watch;
std::vector<std::string> films;
std::atomic<int> findings{0};
std::atomic<int64_t> slowestCall{0};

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

// Adds something to a list, or as a break to an item, and tells what.
class Content {
public:
    Content(Chance& chance, const std::string& studio) : chance_(chance), studio_(studio) {}

    std::string Fill(IZPlaylist* list, int depth) {
        std::string story = "[";
        for (int i = 1 + chance_.Below(depth ? 3 : 5); i > 0; --i) story += AddEntry(list, depth) + " ";
        return story + "]";
    }
    std::string AddEntry(IZPlaylist* list, int depth) {
        ComPtr<IZItem> item;
        if (chance_.Once(4)) return AddCommand(list);
        const std::string story = Add(depth, [&](IUnknown* object, const std::string& path, const std::string& params) {
            return list->PlaylistAdd(object, BStr(path), BStr(params), nullptr, item.Put());
        });
        return item ? story + Dress(item.Get(), depth) : story;
    }

private:
    using Adder = std::function<HRESULT(IUnknown*, const std::string&, const std::string&)>;
    std::string Add(int depth, const Adder& add) {
        const std::string range =
            "in=" + Number(chance_.Below(4) * 0.2) + " out=" + Number(0.8 + chance_.Below(5) * 0.08);
        switch (chance_.Below(depth < 2 ? 9 : 6)) {
            case 0:
                add(nullptr, "red", "duration=0.2");
                return "red";
            case 1:
                add(nullptr, "/nowhere.mp4", "");
                return "missing";
            case 2:
                add(nullptr, studio_, "duration=0.4");
                return "studio";
            case 6:
            case 7: {
                const ComPtr<IZPlaylist> nested = MakeList();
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
    std::string AddCommand(IZPlaylist* list) {
        static const std::pair<const char*, const char*> kCommands[] = {
            {"pause", "0.2"}, {"pause_last", "0.2"}, {"pause-out", "0.2"}, {"stop", "0.2"},
            {"skip", "0.2"},  {"skip", "-0.1"},      {"seek", "0.1"},      {"mark", ""}};
        auto& [command, param] = chance_.Any(kCommands);
        // Now and then it acts on something else than its list.
        ComPtr<IZItem> target;
        int32_t count = 0;
        list->PlaylistGetCount(&count, nullptr);
        if (count && chance_.Once(3)) list->PlaylistGetByIndex(chance_.Below(count), nullptr, nullptr, target.Put());
        list->PlaylistCommandAdd(BStr(command), BStr(param), target.Get());
        return std::string("<") + command + (target ? " item" : "") + ">";
    }
    std::string Dress(IZItem* item, int depth) {
        std::string story;
        const auto props = QueryFor<IZProps>(item);
        if (chance_.Once(6)) story += ".pause_out", props->PropsSet(u"pause_out", u"0.2");
        if (chance_.Once(8)) story += ".pause_in", props->PropsSet(u"pause_in", u"0.2");
        if (chance_.Once(5)) {
            story += ".fade";
            props->PropsSet(u"transition_in::type", u"fade");
            props->PropsSet(u"transition_in::time", u"0.2");
        }
        const auto breaks = QueryFor<IZBreaks>(item);
        for (int i = chance_.Once(3) ? 1 + chance_.Below(2) : 0; breaks && i > 0; --i) {
            const double times[] = {0, 0, 0.2, 0.28, -0.02, 100, 100};
            const double time = chance_.Any(times);
            story += "(" + Number(time) + " ";
            if (chance_.Once(4)) {
                breaks->BreaksCommandAdd(time, u"pause", u"0.1", nullptr, nullptr);
                story += "<pause>";
            } else {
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
};

class Channel {
public:
    Channel(uint64_t seed, const std::string& studio) : seed_(seed), chance_(seed), studio_(studio) {
        Set("object::on_frame.sync", "true");
        if (chance_.Once(2)) Set("object::background", "");
        if (chance_.Once(4)) Set("active_frc", "0");
        list_.As<IZObject>()->ObjectCallbackSetFunc(OnEvent, OnFrame, reinterpret_cast<int64_t>(this));
        Fill();
    }
    ~Channel() {
        Call("ObjectClose", [&] { return file_->FilePlayStop(0), list_.As<IZObject>()->ObjectClose(); });
        list_.As<IZObject>()->ObjectCallbackSetFunc(nullptr, nullptr);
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
    static HRESULT OnEvent(int64_t self, const char16_t* channel, const char16_t* event, const char16_t* param,
                           IUnknown*) {
        const std::string path = ToUtf8(channel ? channel : u"");
        reinterpret_cast<Channel*>(self)->Note("  " + ToUtf8(event) + " " + ToUtf8(param ? param : u"") + " " +
                                               path.substr(path.rfind('/') + 1));
        return S_OK;
    }
    static HRESULT OnFrame(int64_t self, const char16_t*, IUnknown*) {
        reinterpret_cast<Channel*>(self)->lastFrame_ = Clock::now();
        return S_OK;
    }
    void Note(std::string what) {
        std::lock_guard hold(lock_);
        notes_.push_back({Clock::now(), std::move(what)});
        if (notes_.size() > 60) notes_.pop_front();
    }
    void Set(const char* name, const char* value) { list_.As<IZProps>()->PropsSet(BStr(name), BStr(value)); }

    HRESULT Call(const std::string& name, const std::function<HRESULT()>& call) {
        Note("> " + name);
        const auto begin = Clock::now();
        HRESULT hr;
        {
            Watch::Scope scope(watch, "a call of the operator");
            hr = call();
        }
        const auto took = Clock::now() - begin;
        Note("< " + name + " " + std::to_string(took / 1ms) + " ms, " + Hex(hr));
        slowestCall = std::max<int64_t>(slowestCall, took / 1ms);
        if (took > kSoon) std::printf("SLOW %s: %d ms (seed %llu)\n", name.c_str(), int(took / 1ms), Seed());
        return hr;
    }
    static std::string Hex(HRESULT hr) {
        char text[16];
        std::snprintf(text, sizeof text, "%08X", static_cast<unsigned>(hr));
        return text;
    }
    unsigned long long Seed() const { return seed_; }

    bool Fail(const std::string& what) {
        ++findings;
        std::lock_guard hold(lock_);
        std::printf("\nFOUND %s (seed %llu)\n%s\n", what.c_str(), Seed(), story_.c_str());
        const auto now = Clock::now();
        for (auto& [when, note] : notes_) std::printf("%7d ms %s\n", -int((now - when) / 1ms), note.c_str());
        std::fflush(stdout);
        if (std::getenv("SOAK_STAY")) std::printf("process %d stays\n", getpid()), std::fflush(stdout), pause();
        return false;
    }
    void Fill() {
        // One entry always plays, so the list always can.
        list_->PlaylistAdd(nullptr, BStr(films[0]), u"out=0.4", nullptr, anchor_.Put());
        anchorId_ = QueryFor<IUnknown>(anchor_.Get());
        story_ = "anchor " + Content(chance_, studio_).Fill(list_.Get(), 0);
    }
    bool Start() {
        HRESULT hr = Call("start", [&] { return file_->FilePlayStart(); });
        started_ = heldSince_ = Clock::now();
        return SUCCEEDED(hr) || Fail("a start that fails: " + Hex(hr));
    }
    bool IsWell() {
        eZState state = eZS_Error;
        double remaining = 0;
        file_->FileStateGet(&state, &remaining);
        const auto now = Clock::now();
        if (state != lastState_) lastState_ = state, heldSince_ = now;
        if (state >= eZS_Running && now - std::max(lastFrame_.load(), started_) > kLongestSilence)
            return Fail("a running list without frames");
        if (state != eZS_Running && state != eZS_Break && now - heldSince_ > kLongestHold)
            return Fail("state " + std::to_string(state) + " for too long");
        return true;
    }
    bool Operate() {
        ComPtr<IZItem> item;
        int32_t count = 0;
        list_->PlaylistGetCount(&count, nullptr);
        list_->PlaylistGetByIndex(chance_.Once(2) ? -1 : chance_.Below(count), nullptr, nullptr, item.Put());
        const int32_t index = chance_.Below(count);
        const double time = chance_.Below(12) * 0.1;
        switch (chance_.Below(16)) {
            case 0:
            case 1:
                Call("PlaylistPosSet " + Number(index) + " " + Number(time),
                     [&] { return list_->PlaylistPosSet(index, time, 0); });
                break;
            case 2:
                Call("FilePosSet " + Number(time * 3), [&] { return file_->FilePosSet(time * 3, 0); });
                break;
            case 3:
                Call("skip",
                     [&] { return list_.As<IZObject>()->ObjectCommandExecute(u"skip", u"0.3", nullptr, nullptr); });
                break;
            case 4:
                Call("pause 0.2", [&] { return file_->FilePlayPause(0.2); });
                break;
            case 5:
                Call("pause", [&] { return file_->FilePlayPause(0); });
                std::this_thread::sleep_for(std::chrono::milliseconds(chance_.Below(300)));
                return Start();
            case 6:
                Call("stop", [&] { return file_->FilePlayStop(0); });
                std::this_thread::sleep_for(std::chrono::milliseconds(chance_.Below(300)));
                return Start();
            case 7:
                Call("stop 0.2", [&] { return file_->FilePlayStop(0.2); });
                break;
            case 8:
                if (!chance_.Once(3)) break;
                Call("close", [&] { return list_.As<IZObject>()->ObjectClose(); });
                Fill();    // a close empties the list
                return Start();
            case 9:
                if (count < 9) story_ += " + " + Content(chance_, studio_).AddEntry(list_.Get(), 0);
                Note("added");
                break;
            case 10:
            case 11:
                if (!item || QueryFor<IUnknown>(item.Get()).Get() == anchorId_.Get() || count < 3) break;
                Call("PlaylistRemove", [&] { return list_->PlaylistRemove(item.Get()); });
                break;
            case 12:
                Call("PlaylistReorder", [&] { return list_->PlaylistReorder(index, chance_.Below(5) - 2); });
                break;
            case 13:
                if (item) Call("item's ObjectClose", [&] { return item.As<IZObject>()->ObjectClose(); });
                break;
            case 14:
                if (item) Call("item's FilePosSet", [&] { return item->FilePosSet(time, 0); });
                break;
            case 15:
                Call("FileRateSet", [&] { return file_->FileRateSet(chance_.Once(3) ? -1 : 1); });
                break;
        }
        return true;
    }

    const uint64_t seed_;
    Chance chance_;
    const std::string studio_;
    const ComPtr<IZPlaylist> list_ = MakeList();
    const ComPtr<IZFile> file_ = list_.As<IZFile>();
    ComPtr<IZItem> anchor_;
    ComPtr<IUnknown> anchorId_;
    std::string story_;
    std::atomic<Clock::time_point> lastFrame_{Clock::now()};
    Clock::time_point started_{}, heldSince_{};
    eZState lastState_ = eZS_Closed;
    std::mutex lock_;
    std::deque<std::pair<Clock::time_point, std::string>> notes_;
};

}    // namespace

int main(int argc, char** argv) {
    const uint64_t seed = argc > 1 ? std::strtoull(argv[1], nullptr, 10) : std::random_device()();
    const auto end = Clock::now() + std::chrono::seconds(argc > 2 ? std::atoi(argv[2]) : 60);
    const int channels = argc > 3 ? std::atoi(argv[3]) : static_cast<int>(std::thread::hardware_concurrency());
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
    if (FAILED(studio.As<IZFile>()->FilePlayStart())) return std::puts("no studio"), 1;
    BStr name;
    studio.As<IZObject>()->ObjectNameGet(name.Put());
    const std::string address = "nolvaret://" + name.Utf8();

    std::atomic<uint64_t> next{seed};
    std::vector<std::thread> threads;
    for (int i = 0; i < channels; ++i)
        threads.emplace_back([&] {
            while (Clock::now() < end) Channel(next++, address).Run(std::min<Clock::duration>(12s, end - Clock::now()));
        });
    for (std::thread& thread : threads) thread.join();
    studio.As<IZObject>()->ObjectClose();
    std::printf("%d lists from seed %llu on, %d findings, slowest call %d ms\n", int(next - seed),
                static_cast<unsigned long long>(seed), findings.load(), int(slowestCall));
    return findings ? 1 : 0;
}
