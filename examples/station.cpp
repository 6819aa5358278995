// A small channel that takes breaking news, logs what it has sent, and is on air again after a restart:
// station FOLDER ITEM... then reads lines: "news ITEM" interrupts the film on air, "back" returns to it, "end" ends.
// The folder keeps the list, the place in it, and the log. If it has a list already, that goes on.
#include <nolvaret/nolvaret.h>

#include <chrono>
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

static void Check(HRESULT hr, const std::string& what) {
    if (SUCCEEDED(hr)) return;
    std::fprintf(stderr, "%s: error 0x%08X\n", what.c_str(), static_cast<unsigned>(hr));
    std::exit(1);
}

class Station {
public:
    explicit Station(const std::filesystem::path& folder)
        : document_(folder / "list.xml"), place_(folder / "place"), log_(folder / "as-run.log", std::ios::app) {
        Check(CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, list_.PutVoid()), "the engine");
        for (const char16_t* option : {u"object::on_event.sync", u"object::on_frame.sync"})
            Check(list_.As<IZProps>()->PropsSet(option, u"true"), "an option");
        Check(list_.As<IZObject>()->ObjectCallbackSetFunc(OnEvent, OnFrame, reinterpret_cast<int64_t>(this)), "events");
    }
    ~Station() {
        list_.As<IZObject>()->ObjectClose();
        Show("");
    }

    void Begin(int count, char** items) {
        if (std::filesystem::exists(document_)) {
            Resume();
        } else {
            for (int i = 0; i < count; ++i) Check(list_->PlaylistAdd(nullptr, BStr(items[i])), items[i]);
            Save();
        }
        Check(list_.As<IZFile>()->FilePlayStart(), "start");
    }

    // After each change of the list.
    void Save() {
        Check(list_.As<IZPersist>()->PersistSaveToFile(nullptr, BStr(document_.string()), nullptr), "saving");
    }

    // Now and then.
    void SavePlace() {
        int32_t index = 0;
        double time = 0;
        if (FAILED(list_->PlaylistPosGet(&index, nullptr, &time, nullptr))) return;
        std::ofstream(place_.string() + ".new") << index << ' ' << time << '\n';
        std::filesystem::rename(place_.string() + ".new", place_);
    }

    void Resume() {
        Check(list_.As<IZPersist>()->PersistLoad(nullptr, BStr(document_.string()), nullptr), "the saved list");
        int32_t index = 0;
        double time = 0;
        if (std::ifstream(place_) >> index >> time) Check(list_->PlaylistPosSet(index, time, 0), "the place");
    }

    void BreakIn(const std::string& news) {
        ComPtr<IZItem> film = OnAir();
        if (!film) return;
        news_.insert(news);
        film->FileNameSet(BStr(news), u"change_type=break");
    }

    // Before the news end by themselves: the range of what plays is theirs. What they interrupted goes on with its next
    // picture, or begins if none was shown.
    void GoBack() {
        const ComPtr<IZItem> news = OnAir();
        BStr path;
        if (news) news->FileNameGet(path.Put());
        if (news_.contains(path.Utf8())) news->FileInOutSet(0, 0.001);
    }

private:
    // Of a nested list the item that plays there.
    ComPtr<IZItem> OnAir() {
        ComPtr<IZItem> item, inner;
        for (ComPtr<IZPlaylist> list = list_; list; list = inner.As<IZPlaylist>()) {
            if (list->PlaylistGetByIndex(-1, nullptr, nullptr, inner.Put()) != S_OK) break;
            item = inner;
        }
        return item;
    }

    // The same film may follow itself.
    static HRESULT OnEvent(int64_t station, const char16_t*, const char16_t* event, const char16_t*, IUnknown*) {
        if (ToUtf8(event) == "switch") reinterpret_cast<Station*>(station)->Show("");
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
    for (std::string line; std::getline(std::cin, line) && line != "end";) {
        if (line.starts_with("news ")) station.BreakIn(line.substr(5));
        if (line == "back") station.GoBack();
    }
}
