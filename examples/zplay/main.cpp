// zplay: plays what it is given, prints what happens, and records it. The whole road of a client is in Play.
#include <nolvaret/nolvaret.h>

#include <iostream>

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
    auto documents = QueryFor<IZPersist>(playlist);
    for (const auto& [path, params] : options.items) {
        if (path.ends_with(".zpl"))    // saved with all its items
            Check(documents->PersistLoad(nullptr, BStr(path), u"add=true"), path);
        else
            Check(playlist->PlaylistAdd(nullptr, BStr(path), BStr(params)), path);
    }
    if (const std::string& path = options.document; !path.empty())
        Check(documents->PersistSaveToFile(nullptr, BStr(path), nullptr), "saving " + path);
}

// A second playlist that plays the output of the first: any running playlist can be played by its name.
ComPtr<IZPlaylist> PlayOutputOf(IZPlaylist* first, const Options& options) {
    auto object = QueryFor<IZObject>(first);
    BStr name;
    Check(object->ObjectStart(), "opening the first playlist");
    object->ObjectNameGet(name.Put());

    ComPtr<IZPlaylist> second = MakePlaylist(options);
    const std::string url = "nolvaret://" + name.Utf8();
    Check(second->PlaylistAdd(nullptr, BStr(url)), url);
    return second;
}

// Takes the frames at its own pace, as a client does that has a clock of its own.
void PullFrames(IZPlaylist* playlist, Viewer* viewer) {
    auto source = QueryFor<IZSource>(playlist);
    constexpr int64_t kMaxWait = 1'000'000;    // 0.1 s
    int64_t reader = 0;                        // the first call makes one
    while (!viewer->IsDone()) {
        ComPtr<IZFrame> frame;
        if (source->SourceFrameGetEx(&reader, kMaxWait, frame.Put(), eFGT_Sync) == S_OK)
            viewer->OnFrame(Viewer::EventsAndFrames, nullptr, frame.Get());
    }
    source->SourceFrameGetEx(&reader, 0, nullptr, eFGT_Remove);
}

void Play(const Options& options) {
    auto viewer = MakeObject<Viewer>(options);
    ComPtr<IZPlaylist> playlist = MakePlaylist(options), shown = playlist;
    AddItems(playlist.Get(), options);
    playlist.As<IZObject>()->ObjectCallbackSet(viewer.Get(), Viewer::Events);
    if (options.relays) shown = PlayOutputOf(playlist.Get(), options);
    if (!options.pulls) shown.As<IZObject>()->ObjectCallbackSet(viewer.Get(), Viewer::EventsAndFrames);

    if (options.relays) Check(shown.As<IZFile>()->FilePlayStart(), "starting the second playlist");
    Check(playlist.As<IZFile>()->FilePlayStart(), "starting");
    if (options.pulls) PullFrames(shown.Get(), viewer.Get());
    viewer->WaitUntilDone();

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
