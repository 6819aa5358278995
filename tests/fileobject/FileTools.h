// A file object with an owner that takes its frames and hears its events, as a playlist does for its items.
#pragma once
#include <nolvaret/BStr.h>
#include <nolvaret/ClientObjects.h>

#include <condition_variable>
#include <functional>
#include <mutex>
#include <string>
#include <vector>

#include "family/decoder/ZDecoderReader.h"
#include "family/frames/FrameFactory.h"
#include "fileobject/FileCreation.h"
#include "fileobject/PlayPhase.h"
#include "foundation/FrameRuntime.h"
#include "platform/com/ClassTable.h"
#include "tests/media/Clips.h"

namespace nolvaret {

inline const bool kClassesRegistered =
    (RegisterClasses({{CLSID_ZFFactory, CreateFrameFactory}, {CLSID_ZDecoderReader, CreateObject<ZDecoderReader>}}),
     true);

// Tests allow for a slow machine; those of this limit put it back.
inline const std::chrono::milliseconds kUsualOpening = usualOpening.exchange(std::chrono::seconds(120));

// What came, in order. Copies share it, since an object may still tell it something when a test is over.
class Record {
public:
    struct Entry {
        std::string event;    // "EOF loop"; empty for a frame
        int number = -1;      // in the picture
        double start = 0;     // seconds
        uint32_t flags = 0;
        int aspect = 0;        // its width
        int channels = 0;      // of its sound
        std::string path{};    // with which a client gets it
    };

    void Add(Entry entry) {
        std::lock_guard hold(state_->lock);
        state_->entries.push_back(std::move(entry));
        state_->changed.notify_all();
    }
    std::vector<Entry> Entries() const {
        std::lock_guard hold(state_->lock);
        return state_->entries;
    }
    std::vector<Entry> Frames() const {
        std::vector<Entry> frames = Entries();
        std::erase_if(frames, [](const Entry& entry) { return !entry.event.empty(); });
        return frames;
    }
    std::vector<std::string> Events() const {
        std::vector<std::string> events;
        for (const Entry& entry : Entries())
            if (!entry.event.empty()) events.push_back(entry.event);
        return events;
    }
    void Forget() {
        std::lock_guard hold(state_->lock);
        state_->entries.clear();
    }

    // The condition sees no empty record, so it may ask for the last entry. From now on each entry has its moment as
    // the last one, also where this thread wakes late.
    template <class Condition>
    void WaitUntil(Condition holds) const {
        std::unique_lock hold(state_->lock);
        std::vector<Entry> seen = state_->entries;
        while (seen.empty() || !holds(seen)) {
            state_->changed.wait(hold, [&] { return state_->entries.size() != seen.size(); });
            if (state_->entries.size() < seen.size()) seen.clear();    // it was told to forget them
            if (!state_->entries.empty()) seen.push_back(state_->entries[seen.size()]);
        }
    }
    void WaitForFrames(size_t count) const {
        WaitUntil([&](const std::vector<Entry>& entries) {
            return std::count_if(entries.begin(), entries.end(), [](auto& entry) { return entry.event.empty(); }) >=
                   static_cast<ptrdiff_t>(count);
        });
    }
    void WaitForEvent(std::string_view event, int times = 1) const {
        WaitUntil([&](const std::vector<Entry>& entries) {
            return std::count_if(entries.begin(), entries.end(), [&](auto& entry) { return entry.event == event; }) >=
                   times;
        });
    }

private:
    struct State {
        std::mutex lock;
        std::condition_variable changed;
        std::vector<Entry> entries;
    };
    std::shared_ptr<State> state_ = std::make_shared<State>();
};

inline Record::Entry Describe(IUnknown* frame) {
    Record::Entry entry;
    ComPtr<IZFrame> shown = QueryFor<IZFrame>(frame);
    Z_TIME time{};
    shown->FrameTimeGet(&time);
    entry.number = NumberOf(shown.Get());
    entry.start = ToSeconds(time.rtStartTime);
    entry.flags = time.eFFlags;
    Z_AV_PROPS props{};
    shown->FrameAVPropsGet(&props);
    entry.aspect = props.vidProps.nAspectX;
    int32_t soundBytes = 0;
    shown->FrameAudioGetBytes(&soundBytes, nullptr);
    entry.channels = soundBytes ? props.audProps.nChannels : 0;
    return entry;
}

// Takes the frames through the packer.
class FrameOwner final : public ComObject<FrameOwner, IZReceiver_I> {
public:
    using Exposes = Interfaces<IZReceiver_I>;
    explicit FrameOwner(Record record) : record_(std::move(record)) {}

    HRESULT ReceiverPutFrame_I(const char16_t*, IUnknown*, IZFFrame_I* frame) override {
        Record::Entry entry = Describe(frame);
        if (HRESULT hr = onFrame ? onFrame(entry) : S_OK; hr != S_OK) return hr;
        record_.Add(entry);
        return S_OK;
    }
    HRESULT ReceiverPutEOS_I(const char16_t* channel, IUnknown*, uint32_t) override {
        if (!channel) return S_OK;
        record_.Add({"end"});
        return onEnd ? onEnd() : S_OK;
    }
    HRESULT ReceiverPutFlush_I(const char16_t*, IUnknown*, uint32_t) override { return S_OK; }

    std::function<HRESULT(const Record::Entry&)> onFrame;    // anything but S_OK goes back, and nothing is recorded
    std::function<HRESULT()> onEnd;

private:
    Record record_;
};

// Hears the events, and the frames too when the object feeds nobody.
class Listener final : public ClientObject<IZCallback> {
public:
    explicit Listener(Record record) : record_(std::move(record)) {}

    HRESULT OnEvent(int64_t, const char16_t* path, const char16_t* event, const char16_t* param, IUnknown*) override {
        std::string text = ToUtf8(event);
        if (param && *param) text += " " + ToUtf8(param);
        record_.Add({.event = text, .path = ToUtf8(path)});
        if (onEvent) onEvent(text);
        return S_OK;
    }
    HRESULT OnFrame(int64_t, const char16_t* path, IUnknown* frame) override {
        if (!takesFrames) return S_OK;
        Record::Entry entry = Describe(frame);
        entry.path = ToUtf8(path);
        record_.Add(entry);
        if (onFrame) onFrame(entry);
        return S_OK;
    }

    bool takesFrames = false;
    std::function<void(const std::string&)> onEvent;
    std::function<void(const Record::Entry&)> onFrame;

private:
    Record record_;
};

struct TestFile {
    enum Feeds { Owner, Client };

    explicit TestFile(Feeds feeds = Owner) {
        CreateZFileInstance(object.Put());
        file = object.As<IZFile>();
        props = object.As<IZProps>();
        Set("object::on_event.sync", "true");
        Set("file::read_file.max_wait", "120000");    // the machine may be busy
        object->ObjectCallbackSet(listener.Get(), 0);
        if (feeds == Client) {
            Set("internal_receiver", "0");
            Set("rate_control", "0");
            Set("object::on_frame.sync", "true");
            listener->takesFrames = true;
        }
    }
    ~TestFile() {
        if (object) object->ObjectClose();
    }

    void Set(const std::string& name, const std::string& value) { props->PropsSet(BStr(name), BStr(value)); }
    std::string Get(const std::string& name) {
        BStr value;
        props->PropsGet(BStr(name), value.Put());
        return value.Utf8();
    }
    HRESULT Load(const std::string& path, const std::string& params = {}) {
        return file->FileNameSet(BStr(path), BStr(params));
    }
    // As the item that is on air.
    HRESULT Play() {
        HRESULT hr = file->FilePlayStart();
        Connect();
        return hr;
    }
    void Connect() { object.As<IZPacker_I>()->PackerReceiverSet_I(owner.Get(), 0); }
    eZState State() {
        eZState state = eZS_Error;
        object->ObjectStateGet(&state);
        return state;
    }
    ePlayPhase Phase(uint64_t* stretch = nullptr) {
        ePlayPhase phase = ePP_Failed;
        object.As<IZPlayPhase_I>()->PlayPhaseGet_I(&phase, stretch);
        return phase;
    }
    double Position() {
        double position = -1;
        file->FilePosGet(&position);
        return position;
    }

    ComPtr<IZObject> object;
    ComPtr<IZFile> file;
    ComPtr<IZProps> props;
    Record record;
    ComPtr<FrameOwner> owner = MakeObject<FrameOwner>(record);
    ComPtr<Listener> listener = ComPtr<Listener>::Attach(new Listener(record));
};

}    // namespace nolvaret
