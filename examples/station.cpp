// A small channel, steered by typing: station FOLDER ITEM... then reads these lines. docs/guide.md explains its parts.
//   list               what is on air, what is left of it, and when the others begin
//   day FILE           adds a schedule, and goes to where it should be by now
//   live ITEM          goes to it at once
//   next               goes to the next item
//   news ITEM, back    interrupts the film on air, and returns to it
//   advert TIME ITEM   puts it into the film on air, at so many seconds
//   fade SECONDS       fades into each item of the list
//   title TEXT         shows a text; none without one
//   gain DB            makes the sound louder or quieter
//   end
// The folder keeps the list, the place in it, and the log. If it has a list already, that goes on.
#include <nolvaret/nolvaret.h>

#include <chrono>
#include <cmath>
#include <cstdio>
#include <cstdlib>
#include <ctime>
#include <filesystem>
#include <fstream>
#include <iostream>
#include <mutex>
#include <set>
#include <string>
#include <thread>

using namespace nolvaret;

static bool Succeeds(HRESULT hr, const std::string& what) {
    if (FAILED(hr)) std::fprintf(stderr, "%s: error 0x%08X\n", what.c_str(), static_cast<unsigned>(hr));
    return SUCCEEDED(hr);
}

// Only until the channel is on air.
static void Check(HRESULT hr, const std::string& what) {
    if (!Succeeds(hr, what)) std::exit(1);
}

constexpr double kDay = 24 * 3600;

static double SecondsOf(const Z_DATETIME& time) {    // since midnight
    return time.nHour * 3600 + time.nMinute * 60 + time.nSecond + time.nMilliseconds / 1000.0;
}

static double Now() {    // in seconds since 1970, like all moments here
    timespec now{};
    clock_gettime(CLOCK_REALTIME, &now);
    return static_cast<double>(now.tv_sec) + static_cast<double>(now.tv_nsec) / 1e9;
}

static double AheadOfUtc(double moment) {    // the clock here, by so many seconds
    const auto seconds = static_cast<std::time_t>(moment);
    std::tm local{};
    localtime_r(&seconds, &local);
    return static_cast<double>(local.tm_gmtoff);
}

static double ClockAt(double moment) {    // in seconds since midnight
    return std::fmod(moment + AheadOfUtc(moment), kDay);
}

// When the clock shows that. A time without a date is the last one that has come, and of an hour that comes twice the
// first one counts.
static double MomentOf(const Z_DATETIME& time) {
    using std::chrono::sys_days, std::chrono::year;
    double day = std::floor((Now() + AheadOfUtc(Now())) / kDay);
    if (time.nYear > 0) day = sys_days(year(time.nYear) / time.nMonth / time.nDay).time_since_epoch().count();
    for (double shown = day * kDay + SecondsOf(time);; shown -= kDay) {
        const double unchanged = shown - AheadOfUtc(shown - kDay);    // if the clock is as it was the day before
        const double moment = shown - AheadOfUtc(unchanged);
        if (time.nYear > 0 || moment <= Now()) return moment;
    }
}

// A text for an attribute between quotation marks.
static std::string Escaped(const std::string& text) {
    std::string escaped;
    for (const char c : text) escaped += c == '&' ? "&amp;" : c == '"' ? "&quot;" : std::string(1, c);
    return escaped;
}

class Title : public Plugin {
public:
    Title() : Plugin(Frames) {}

    void Set(const std::string& text) {
        const std::lock_guard hold(lock_);
        text_ = text;
    }
    HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown**) override {
        const std::lock_guard hold(lock_);
        const ZF_RECT place{1, 17, 18, 2, eZFRT_Fixed20};    // in twentieths of the picture
        if (text_.empty()) return S_OK;
        QueryFor<IZFFrame>(frame)->ZFPrint(BStr(text_), 1.5, &place, eZFTF_TopLeft, u"bg-color=navy");
        return S_OK;
    }

private:
    std::mutex lock_;
    std::string text_;
};

class Station {
public:
    explicit Station(const std::filesystem::path& folder)
        : document_(folder / "list.xml"), place_(folder / "place"), log_(folder / "as-run.log", std::ios::app) {
        Check(CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list_.PutVoid()), "the engine");
        for (const char16_t* option : {u"object::on_event.sync", u"object::on_frame.sync", u"setpos_transition"})
            Check(list_.As<IZProps>()->PropsSet(option, u"true"), "an option");
        Check(list_.As<IZObject>()->ObjectCallbackSetFunc(OnEvent, OnFrame, reinterpret_cast<int64_t>(this)), "events");
        Check(list_.As<IZPlugins>()->PluginsAdd(title_.Get()), "the title");
    }
    ~Station() {
        list_.As<IZObject>()->ObjectClose();
        Show("");
    }

    void Begin(int count, char** items) {
        Check(list_.As<IZObject>()->ObjectStart(), "the output");    // the background, until something plays
        if (std::filesystem::exists(document_)) return Resume();
        for (int i = 0; i < count; ++i) Check(list_->PlaylistAdd(nullptr, BStr(items[i])), items[i]);
        Save();
        Check(list_.As<IZFile>()->FilePlayStart(), "start");
    }

    // After each change of the list.
    void Save() {
        Succeeds(list_.As<IZPersist>()->PersistSaveToFile(nullptr, BStr(document_.string()), nullptr), "saving");
    }

    // Now and then.
    void SavePlace() {
        int32_t index = 0;
        double time = 0;
        if (FAILED(list_->PlaylistPosGet(&index, nullptr, &time, nullptr))) return;
        std::ofstream(place_.string() + ".new") << index << ' ' << std::to_string(time) << ' ' << ShowsBackground();
        std::error_code error;
        std::filesystem::rename(place_.string() + ".new", place_, error);
    }

    void Resume() {
        Check(list_.As<IZPersist>()->PersistLoad(nullptr, BStr(document_.string()), nullptr), "the saved list");
        int32_t index = 0;
        double time = 0;
        bool waited = false;
        if (std::ifstream(place_) >> index >> time >> waited) {
            if (waited) return JoinDay();             // or it would begin ahead of its start time
            list_->PlaylistPosSet(index, time, 0);    // if its film is there
        }
        Succeeds(list_.As<IZFile>()->FilePlayStart(), "start");
    }

    // A line of the schedule is a start time, a length in seconds and an item, as in "20:15:00 5400 film.mkv". With "-"
    // for the time the item follows the one before it, and with "+600" it is an advert in that, at its second 600.
    void AddDay(const std::string& schedule) {
        std::ifstream lines(schedule);
        std::string day = "<m_config>", end, start, length, path;
        while (lines >> start >> length && std::getline(lines >> std::ws, path)) {
            const std::string file = "<file path=\"" + Escaped(path) + "\" out='" + length + "'";
            if (start[0] == '+') {
                day += file + " break_pos='" + start.substr(1) + "'/>";
            } else {
                day += end + file + (start == "-" ? "" : " start_time='" + start + "'") + "><breaks>";
                end = "</breaks></file>";
            }
        }
        day += end + "</m_config>";
        Succeeds(list_.As<IZPersist>()->PersistLoad(nullptr, BStr(day), u"add=true"), schedule);
        Save();
    }

    // Goes to where the day should be by now. If that is nowhere, the list begins by itself at the next start time.
    void JoinDay() {
        int32_t place = -1;
        double position = HUGE_VAL, offset = 0, begin = 0;
        ComPtr<IZItem> item;
        for (int32_t i = 0; list_->PlaylistGetByIndex(i, &offset, nullptr, item.Put()) == S_OK; ++i) {
            Z_DATETIME start{};
            eZStartType type{};
            double length = 0;
            item->ItemTimesGet(&start, nullptr, &type);
            item->ItemPlayTimeGet(&length);
            if (i == 0 || type == eZST_Specified) begin = MomentOf(start) - offset;    // those behind it follow
            const double since = Now() - begin - offset;
            if (since < 0 || since >= length) continue;    // it is still to come, or over
            if (since >= position) continue;               // a later start time has cut it off
            place = i;
            position = since;
        }
        if (place >= 0 && Succeeds(list_->PlaylistPosSet(place, position, 0), "the place in the day"))
            Succeeds(list_.As<IZFile>()->FilePlayStart(), "start");
    }

    void PrintList() {
        BStr path;
        const ComPtr<IZItem> onAir = OnAir();
        if (ShowsBackground()) {
            std::puts("the background");
        } else if (onAir) {
            onAir->FileNameGet(path.Put());
            std::printf("%s, %.0f s left, sound %.0f dB\n", path.Utf8().c_str(), Left(onAir), Level());
        }
        PrintStartTimes(news_.contains(path.Utf8()) ? Left(onAir) : 0);
        std::fflush(stdout);
    }

    // It opens at the end of the list, which may go on meanwhile.
    void GoLive(const std::string& feed) {
        int32_t last = -1, index = 0;
        ComPtr<IZItem> live;
        if (!Succeeds(list_->PlaylistAdd(nullptr, BStr(feed), nullptr, &last, live.Put()), feed)) return;
        list_->PlaylistPosGet(&index, nullptr, nullptr, nullptr);
        list_->PlaylistReorder(last, ++index - last);
        if (!GoTo(index)) list_->PlaylistRemove(live.Get());    // nobody sends, or a start time has come first
        Save();
    }

    void GoOn() {
        int32_t next = 0;
        ComPtr<IZItem> item;
        if (FAILED(list_->PlaylistPosGet(nullptr, &next, nullptr, nullptr))) return;
        if (list_->PlaylistGetByIndex(next, nullptr, nullptr, item.Put()) != S_OK) return;
        if (!GoTo(next)) return;
        item->ItemStartTimeSet(nullptr, eZST_Off);    // or it begins again at that
        Save();
    }

    // Starts it too: it may have stopped, or wait for a start time.
    bool GoTo(int32_t index) {
        return Succeeds(list_->PlaylistPosSet(index, 0, 0), "the place") &&
               Succeeds(list_.As<IZFile>()->FilePlayStart(), "start");
    }

    void AddAdvert(double time, const std::string& advert) {
        ComPtr<IZItem> film;
        if (list_->PlaylistGetByIndex(-3, nullptr, nullptr, film.Put()) == S_OK)
            film.As<IZBreaks>()->BreaksAdd(time, nullptr, BStr(advert), nullptr, nullptr);
        Save();
    }

    void Fade(const std::string& seconds) {
        ComPtr<IZItem> item;
        for (int32_t i = 0; list_->PlaylistGetByIndex(i, nullptr, nullptr, item.Put()) == S_OK; ++i)
            item.As<IZProps>()->PropsSet(u"transition_in::time", BStr(seconds));
        Save();
    }

    void SetTitle(const std::string& text) { title_->Set(text); }

    void SetGain(const std::string& gain) {
        list_.As<IZObject>()->ObjectCommandExecute(u"gain", BStr(gain), nullptr, nullptr);
        Save();
    }

    void BreakIn(const std::string& news) {
        ComPtr<IZItem> film = OnAir();
        if (!film) return;
        news_.insert(news);
        film->FileNameSet(BStr(news), u"change_type=break");
    }

    // The range of what plays is that of the news. What they interrupted goes on with its next picture, or begins if
    // none was shown.
    void GoBack() {
        const ComPtr<IZItem> news = OnAir();
        BStr path;
        if (news) news->FileNameGet(path.Put());
        // Just before their end it might hit the film, and they end by themselves.
        if (news_.contains(path.Utf8()) && Left(news) > 0.5) news->FileInOutSet(0, 0.001);
    }

private:
    // In seconds.
    static double Left(const ComPtr<IZItem>& item) {
        double in = 0, out = 0, length = 0, position = 0;
        item->FileInOutGet(&in, &out, &length);
        item->FilePosGet(&position);
        if (length > 0 && out > length) out = length;    // it has more time than it needs
        return (out > 0 ? out : length + out) - position;
    }

    // The list waits for a start time, has ended, or was stopped.
    bool ShowsBackground() {
        eZState state{};
        return FAILED(list_.As<IZFile>()->FileStateGet(&state, nullptr)) || state == eZS_Stopped;
    }

    // Of what follows: it will be as late as what is on air, until the next start time.
    void PrintStartTimes(double leftOfNews) {
        const bool waits = ShowsBackground();
        int32_t index = 0;
        double position = 0, late = 0;
        list_->PlaylistPosGet(&index, nullptr, &position, nullptr);
        BStr path;
        ComPtr<IZItem> item;
        for (int32_t i = index; list_->PlaylistGetByIndex(i, nullptr, path.Put(), item.Put()) == S_OK; ++i) {
            Z_DATETIME start{};
            eZStartType type{};
            item->ItemTimesGet(&start, nullptr, &type);
            if (i == index) late = ClockAt(Now() + leftOfNews - position) - SecondsOf(start);
            const bool isOnAir = i == index && !waits;
            if (isOnAir) continue;
            if (type == eZST_Specified) late = 0;
            const int at = static_cast<int>(SecondsOf(start) + late + kDay);
            std::printf("%02d:%02d:%02d %s\n", at / 3600 % 24, at / 60 % 60, at % 60, path.Utf8().c_str());
        }
    }

    // Of the first channel that goes out: 0 is full scale, -100 silence.
    double Level() {
        ComPtr<IZFrame> frame;
        Z_AV_PROPS props{};
        if (list_.As<IZObject>()->ObjectFrameGet(frame.Put(), u"pixel_format=default") == S_OK)
            frame->FrameAVPropsGet(&props);
        const Z_AUDIO_LOUDNESS& sound = props.ancData.audOutput;
        return sound.nValidChannels > 0 ? sound.arrVUMeter[0] : -100;
    }

    // Of a nested list the item that plays there.
    ComPtr<IZItem> OnAir() {
        ComPtr<IZItem> item, inner;
        for (ComPtr<IZPlaylist> list = list_; list; list = inner.As<IZPlaylist>()) {
            if (list->PlaylistGetByIndex(-1, nullptr, nullptr, inner.Put()) != S_OK) break;
            item = inner;
        }
        return item;
    }

    static HRESULT OnEvent(int64_t station, const char16_t* path, const char16_t* event, const char16_t* param,
                           IUnknown*) {
        const std::string name = ToUtf8(event);
        const bool repeats = name == "start" && ToUtf8(param) == "loop";
        if (name == "switch" || repeats)
            reinterpret_cast<Station*>(station)->Show("");    // the same film may come again
        if (name == "openfailed") std::fprintf(stderr, "%s can't be played\n", ToUtf8(path).c_str());
        return S_OK;
    }

    static HRESULT OnFrame(int64_t station, const char16_t* path, IUnknown*) {
        reinterpret_cast<Station*>(station)->Show(ToUtf8(path));
        return S_OK;
    }

    void Show(const std::string& path) {
        const std::lock_guard hold(lock_);
        if (path == onAir_) return;
        if (onAir_.empty() && path == left_ && ++late_ <= 2) return;    // pictures of what was left
        if (!onAir_.empty()) Log("from", onAir_);
        if (!path.empty()) Log("to", path);
        left_ = onAir_;
        late_ = 0;
        onAir_ = path;
    }

    void Log(const std::string& what, const std::string& path) {
        const std::time_t now = std::time(nullptr);
        char time[32];
        std::strftime(time, sizeof time, "%F %T", std::localtime(&now));
        log_ << time << ' ' << what << ' ' << path << std::endl;
    }

    const std::filesystem::path document_, place_;
    std::mutex lock_;    // of the four below
    std::ofstream log_;
    std::string onAir_;    // empty: the next picture begins a line
    std::string left_;     // what was on air before
    int late_ = 0;         // pictures of that behind its "switch"
    ComPtr<IZPlaylist> list_;
    const ComPtr<Title> title_ = MakeObject<Title>();
    std::set<std::string> news_;    // so far
};

int main(int argc, char** argv) {
    if (argc < 2) return std::fputs("station FOLDER ITEM...\n", stderr), 1;
    std::filesystem::create_directories(argv[1]);
    Station station(argv[1]);
    station.Begin(argc - 2, argv + 2);
    std::jthread keeper([&](const std::stop_token& stop) {
        while (!stop.stop_requested()) {
            station.SavePlace();
            std::this_thread::sleep_for(std::chrono::milliseconds(200));
        }
    });
    for (std::string word, rest; std::cin >> word && word != "end";) {
        if (std::cin.peek() == ' ') std::cin.get();
        std::getline(std::cin, rest);
        if (word == "list") station.PrintList();
        if (word == "day") station.AddDay(rest), station.JoinDay();
        if (word == "live") station.GoLive(rest);
        if (word == "next") station.GoOn();
        if (word == "news") station.BreakIn(rest);
        if (word == "back") station.GoBack();
        if (word == "advert") station.AddAdvert(std::stod(rest), rest.substr(rest.find(' ') + 1));
        if (word == "fade") station.Fade(rest);
        if (word == "title") station.SetTitle(rest);
        if (word == "gain") station.SetGain(rest);
    }
}
