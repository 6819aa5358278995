// zplay: plays what it is given, prints what happens, and records it. The whole road of a client is in Play.
#include <nolvaret/nolvaret.h>

#include <iostream>
#include <optional>

#include "Check.h"
#include "FFmpeg.h"
#include "Options.h"
#include "Viewer.h"

using namespace nolvaret;

namespace {

ComPtr<IZPlaylist> MakePlaylist(const Options& options) {
    ComPtr<IZPlaylist> playlist;
    Check(CoCreateInstance(CLSID_ZPlaylist, nullptr, 0, IID_IZPlaylist, playlist.PutVoid()), "making a playlist");

    auto formats = playlist.As<IZFormat>();
    if (options.video.eVideoFormat) Check(formats->FormatVideoSet(eZFT_Convert, &options.video), "setting the format");
    if (options.audio.nChannels) Check(formats->FormatAudioSet(eZFT_Convert, &options.audio), "setting the sound");

    auto properties = playlist.As<IZProps>();
    auto set = [&](const std::string& path, const std::string& value) {
        Check(properties->PropsSet(BStr(path), BStr(value)), "setting " + path);
    };
    set("loop", "false");
    set("object::background", "");           // nothing but the items
    set("object::on_frame.sync", "true");    // called for each frame, with its picture, while the engine waits
    if (options.isFast) set("rate_control", "0");
    for (auto& [path, value] : options.properties) set(path, value);
    return playlist;
}

void AddItems(IZPlaylist* playlist, const Options& options) {
    ComPtr<IZBreaks> breaks;    // of the last entry
    for (const Options::Item& item : options.items) {
        const BStr path(item.path), params(item.params);
        ComPtr<IZItem> added;
        if (item.breakTime) {
            Check(breaks ? breaks->BreaksAdd(*item.breakTime, nullptr, path, params, added.Put()) : Z_E_EMPTY,
                  item.path);
        } else {
            Check(playlist->PlaylistAdd(nullptr, path, params, nullptr, added.Put()), item.path);
            breaks = added.As<IZBreaks>();    // none after a saved list without items
        }
        for (auto& [name, value] : item.properties)
            Check(added ? added.As<IZProps>()->PropsSet(BStr(name), BStr(value)) : Z_E_EMPTY, "setting " + name);
    }
    if (const std::string& path = options.document; !path.empty())
        Check(QueryFor<IZPersist>(playlist)->PersistSaveToFile(nullptr, BStr(path), nullptr), "saving " + path);
}

// A second playlist that plays the output of the first: any running playlist can be played by its name.
ComPtr<IZPlaylist> PlayOutputOf(IZPlaylist* first, const Options& options) {
    BStr name;
    QueryFor<IZProps>(first)->PropsSet(u"rate_control", u"2");    // nothing goes out until the second one plays it
    Check(QueryFor<IZFile>(first)->FilePlayStart(), "starting the first playlist");
    QueryFor<IZObject>(first)->ObjectNameGet(name.Put());
    ComPtr<IZPlaylist> second = MakePlaylist(options);
    const std::string url = "nolvaret://" + name.Utf8();
    Check(second->PlaylistAdd(nullptr, BStr(url)), url);
    return second;
}

// Goes on without the half that this machine lacks.
void Show(IZPlaylist* playlist) {
    const ComPtr<IZPreview> preview = QueryFor<IZPreview>(playlist);
    int32_t hasSound = 0, hasPicture = 0;
    if (SUCCEEDED(preview->PreviewEnable(nullptr, true, true))) return;
    preview->PreviewIsEnabled(nullptr, &hasSound, &hasPicture);
    if (!hasPicture) std::cerr << "zplay: no display, so nothing is shown\n";
    if (!hasSound) std::cerr << "zplay: no sound device, so nothing is heard\n";
}

// Takes the frames at its own pace, as a client does that has a clock of its own. Made before the playlist starts, so
// that no frame is lost.
class FramePuller {
public:
    explicit FramePuller(IZPlaylist* playlist) : source_(QueryFor<IZSource>(playlist)) {
        source_->SourceFrameGetEx(&reader_, 0, nullptr, eFGT_Sync);
    }
    ~FramePuller() { source_->SourceFrameGetEx(&reader_, 0, nullptr, eFGT_Remove); }

    void Run(Viewer* viewer) {
        while (!viewer->HasEnough()) {
            const bool hasEnded = viewer->HasEnded();    // then there may still be frames to take
            ComPtr<IZFrame> frame;
            if (source_->SourceFrameGetEx(&reader_, kMaxWait, frame.Put(), eFGT_Sync) == S_OK)
                viewer->OnFrame(Viewer::Frames, nullptr, frame.Get());
            else if (hasEnded)
                break;
        }
    }

private:
    static constexpr int64_t kMaxWait = 1'000'000;    // 0.1 s
    const ComPtr<IZSource> source_;
    int64_t reader_ = 0;    // the first call makes one
};

void Play(const Options& options) {
    auto viewer = MakeObject<Viewer>(options);
    ComPtr<IZPlaylist> playlist = MakePlaylist(options), shown = playlist;
    AddItems(playlist.Get(), options);
    playlist.As<IZObject>()->ObjectCallbackSet(viewer.Get(),
                                               options.relays ? int64_t{Viewer::Events} : Viewer::Events | Viewer::End);
    if (options.relays) shown = PlayOutputOf(playlist.Get(), options);

    if (options.shows) Show(shown.Get());

    std::optional<FramePuller> puller;
    if (options.pulls)
        puller.emplace(shown.Get());
    else
        shown.As<IZObject>()->ObjectCallbackSet(viewer.Get(),
                                                options.relays ? Viewer::Frames | Viewer::End : Viewer::All);
    Check(shown.As<IZFile>()->FilePlayStart(), "starting");
    if (puller) puller->Run(viewer.Get());
    viewer->Wait();
    puller.reset();

    for (const std::string& path : options.results) {
        BStr value;
        playlist.As<IZProps>()->PropsGet(BStr(path), value.Put());
        std::cout << path << '=' << value.Utf8() << '\n';
    }
    shown.As<IZObject>()->ObjectClose();
    playlist.As<IZObject>()->ObjectClose();
    viewer->PrintTotal();
    viewer->Finish();
}

}    // namespace

int main(int argc, char** argv) {
    av_log_set_level(AV_LOG_QUIET);    // one line says what went wrong
    try {
        const Options options = ParseOptions({argv + 1, argv + argc});
        if (options.items.empty()) {
            std::cerr << kUsage;
            return 1;
        }
        Play(options);
        return 0;
    } catch (const std::exception& error) {
        std::cerr << "zplay: " << error.what() << '\n';
        return 1;
    }
}
