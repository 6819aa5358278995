// A playlist as a client has it, and what it tells.
#pragma once
#include <gmock/gmock.h>

#include <future>

#include "family/preview/ZPreview.h"
#include "playlist/CCoZPlaylist.h"
#include "tests/fileobject/FileTools.h"
#include "transitions/RunningTransition.h"

namespace nolvaret {

inline const bool kPreviewRegistered = (RegisterClasses({{CLSID_ZPreview, CreateObject<ZPreview>}}), true);

// Tests allow for a slow machine; those of these limits put them back.
inline const std::chrono::milliseconds kLongestStall =
    RunningTransition::longestStall.exchange(std::chrono::seconds(120));
inline const std::chrono::milliseconds kLongestPictureWait =
    ThroughPicture::longestWait.exchange(std::chrono::seconds(120));

// Every frame that leaves the list, as a plug-in sees it.
class FrameWatcher final : public Plugin {
public:
    explicit FrameWatcher(std::function<void(IZFrame*)> watch) : Plugin(Frames), watch_(std::move(watch)) {}
    HRESULT OnMediaReceive(int64_t, IUnknown*, IUnknown* frame, IUnknown**) override {
        watch_(QueryFor<IZFrame>(frame).Get());
        return S_OK;
    }

private:
    std::function<void(IZFrame*)> watch_;
};

// By default everything comes synchronously, as fast as it can, and without the converter's thread.
struct TestList {
    TestList() {
        Set("object::on_event.sync", "true");
        Set("object::on_frame.sync", "true");
        Set("active_frc", "0");
        Set("rate_control", "0");
        listener->takesFrames = true;
        object->ObjectCallbackSet(listener.Get(), 0);
    }
    ~TestList() { Close(); }
    void Close() {
        if (object) object->ObjectClose();
    }

    void Set(const std::string& name, const std::string& value) { props->PropsSet(BStr(name), BStr(value)); }
    std::string Get(const std::string& name) {
        BStr value;
        return props->PropsGet(BStr(name), value.Put()) == S_OK ? value.Utf8() : "(none)";
    }
    ComPtr<IZItem> Add(const std::string& path, const std::string& params = {}, int32_t index = -1) {
        ComPtr<IZItem> item;
        EXPECT_EQ(playlist->PlaylistAdd(nullptr, BStr(path), BStr(params), &index, item.Put()), S_OK) << path;
        return item;
    }
    void Watch(std::function<void(IZFrame*)> watch) {
        playlist.As<IZPlugins>()->PluginsAdd(ComPtr<IZPlugin>::Attach(new FrameWatcher(std::move(watch))).Get());
    }
    HRESULT Start() { return file->FilePlayStart(); }
    // With "rate_control" 2 nobody sees a picture before there is a receiver.
    void WaitUntilItAwaitsReceiver() {
        while (Get("stat::rate_control") != "direct_wait") std::this_thread::yield();
        EXPECT_TRUE(record.Frames().empty());
    }
    // The frames between events, as their number: "start", "50", "EOF".
    std::vector<std::string> Story() {
        std::vector<std::string> story;
        int frames = 0;
        for (const Record::Entry& entry : record.Entries()) {
            if (!entry.event.empty() && frames) story.push_back(std::to_string(std::exchange(frames, 0)));
            if (entry.event.empty())
                ++frames;
            else
                story.push_back(entry.event);
        }
        return story;
    }
    // From the last event `from` on to the next event `to`.
    std::vector<Record::Entry> FramesFrom(std::string_view from, std::string_view to) {
        std::vector<Record::Entry> frames;
        for (const Record::Entry& entry : record.Entries()) {
            if (entry.event == to) break;
            if (entry.event == from) frames.clear();
            if (entry.event.empty()) frames.push_back(entry);
        }
        return frames;
    }
    int FramesBetween(std::string_view from, std::string_view to) {
        return static_cast<int>(FramesFrom(from, to).size());
    }
    eZState State() {
        eZState state = eZS_Error;
        file->FileStateGet(&state, nullptr);
        return state;
    }
    int Index() {
        int32_t index = -2;
        playlist->PlaylistPosGet(&index, nullptr, nullptr, nullptr);
        return index;
    }

    Record record;
    ComPtr<Listener> listener = ComPtr<Listener>::Attach(new Listener(record));
    ComPtr<IZPlaylist> playlist = MakeObject<CCoZPlaylist>();
    ComPtr<IZObject> object = playlist.As<IZObject>();
    ComPtr<IZFile> file = playlist.As<IZFile>();
    ComPtr<IZProps> props = playlist.As<IZProps>();
};

// From another thread, while the picture is being shown for the first time.
inline void AtPicture(TestList& list, int number, std::function<void()> act) {
    list.listener->onFrame = [number, act, isDone = false](const Record::Entry& frame) mutable {
        if (frame.number == number && !std::exchange(isDone, true)) std::async(std::launch::async, act).get();
    };
}

}    // namespace nolvaret
